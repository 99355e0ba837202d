/*
 * Turns the packed defect entries of a module's memory into a sorted list of pixels, and that list
 * into a table for one mode. Load expands each entry into the pixels of its cluster and adds them
 * in the coordinates of the readout's windows. MapTo converts them to the mode's output in a
 * temporary set, which Pack writes as words into memory that the list owns. Reset has to come
 * first: it sets the capacity, without which Load drops each pixel, and allocates the table's
 * memory.
 */
#include "camera/drivers/SENSOR/family/DefectList.h"

#include "arch/round_up.h"
#include "camera/records/pipeline/defect_list.h"
#include "rtxc/arm.h"

#include <algorithm>

namespace imx {

namespace {

constexpr unsigned row_bits = 12;
constexpr std::size_t table_alignment = 64;

struct Step {
    int right, down;
};

unsigned pixels_in(Cluster cluster) {
    return cluster == Cluster::single ? 1 : cluster == Cluster::block_2x4 ? 8 : 2;
}

/// From an entry's own pixel to another of its cluster.
Step GetDerivedDefect(Cluster cluster, unsigned index, unsigned flag) {
    // Indexed by the flag, so a pair's section may have at most 2 flag bits: right, down right,
    // down, down left.
    constexpr Step directions[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}};
    const int i = static_cast<int>(index);
    // A block is two columns by four rows: index 5 is one right and two down. Index 0 gives no
    // step for any cluster.
    if (index == 0 || cluster == Cluster::block_2x4) return {i % 2, i / 2};
    const bool isStraight =
        cluster == Cluster::straight_4_apart || cluster == Cluster::straight_6_apart;
    const int gap = cluster == Cluster::straight_4_apart ? 4 : 6;
    if (isStraight) return flag != 0 ? Step{gap, 0} : Step{0, gap};
    const int distance = cluster == Cluster::pair_2_apart ? 2 : 4;
    return {directions[flag].right * distance, directions[flag].down * distance};
}

// A count of 0 gives 0, which is the flag of a section without flag bits. The count must be below
// 32.
int bits_of(std::uint32_t value, unsigned first, unsigned count) {
    return static_cast<int>(value >> first & ((1u << count) - 1));
}

/// A coordinate of the array in a mode's output; negative before its start. Binning joins two
/// pixels of the same colour.
int output_position(int position, int windowStart, bool binned, int scopeStart) {
    const int read = position - windowStart;
    // Returned before the binning, whose division rounds towards zero: -2 would become 0 and pass
    // for a pixel of the picture.
    if (read < 0) return read;
    // Four pixels become two and keep their parity: 4, 5, 6 and 7 give 2, 3, 2 and 3.
    return (binned ? read / 4 * 2 + read % 2 : read) - scopeStart;
}

} // namespace

std::uint32_t BitReader::GetNBitsFromNVM(unsigned bitCnt) {
    PELLUM_CHECK(ASSERT, bitCnt <= 32);
    const std::size_t end = position_ + bitCnt;
    // 32 bits that start inside a byte touch five bytes, too many for a 32-bit buffer.
    std::uint64_t bits = 0;
    for (std::size_t byte = position_ / 8; 8 * byte < end; ++byte)
        bits = bits << 8 | nvm_[byte];
    position_ = end;
    // Shifts out what lies behind the field in its last byte. For 7 bits from position 3, end is
    // 10: two bytes are read and shifted by 6. The outer % 8 makes the shift 0 when the field ends
    // with a byte.
    return static_cast<std::uint32_t>(bits >> (8 - end % 8) % 8 & ((1ull << bitCnt) - 1));
}

void DefectList::Set::Add(int column, int row) {
    // Below capacity there is a free place at the end, which move_backward needs.
    if (column < 0 || row < 0 || count == capacity) return;
    const Pixel pixel = {static_cast<std::uint16_t>(row), static_cast<std::uint16_t>(column)};
    Pixel* const end = pixels.get() + count;
    // Pixels compare by row, then column. This order finds duplicates and lets Pack split the
    // table by rows.
    Pixel* const place = std::lower_bound(pixels.get(), end, pixel);
    if (place != end && *place == pixel) return;
    std::move_backward(place, end, end + 1);
    *place = pixel;
    ++count;
}

void DefectList::Reset(std::size_t capacity) {
    list_.count = 0;
    if (capacity == list_.capacity) return;
    list_ = {{capacity, "pDefectList != 0"}, capacity};
    const std::size_t words = capacity + 1; // with the separator
    // The extra 64 bytes leave room for Pack to move the start up to an aligned address, by 63 at
    // most.
    tableMemory_ = {words * sizeof(std::uint32_t) + table_alignment, "defectTableMem != 0"};
}

void DefectList::Load(Nvm nvm, std::span<const DefectSection> sections, const DefectOrigin& origin,
                      std::size_t base) {
    const int sense = origin.rotated ? -1 : 1;
    BitReader reader(nvm);
    // One reader serves all the sections, as one that follows starts where the reader has stopped.
    for (const DefectSection& section : sections) {
        if (section.entriesAt == DefectSection::follows)
            reader.MoveToNextByte();
        else
            reader.MoveTo(base + section.entriesAt, section.firstBit);
        // Tested after the move, so a section that follows a disabled one starts from this place.
        if (section.enabledAt != 0 && !nvm.bit(base + section.enabledAt, 0)) continue;
        const std::size_t countAt = base + section.countAt;
        const std::uint16_t stated = section.wideCount ? nvm.be16(countAt) : nvm[countAt];
        for (int left = std::min(stated, section.maximum); left > 0; --left) {
            // Ends the whole load, later sections included; pixels added so far stay.
            if (!reader.Has(section.entryBits)) return;
            const std::uint32_t entry = reader.GetNBitsFromNVM(section.entryBits);
            // Fields count from the lowest bit: with 2 flag bits the row starts at bit 2 and the
            // column at bit 14.
            const int flag = bits_of(entry, 0, section.flagBits);
            const int row = bits_of(entry, section.flagBits, row_bits);
            const int column = bits_of(entry, section.flagBits + row_bits, origin.columnBits);
            for (unsigned i = 0; i < pixels_in(section.cluster); ++i) {
                const Step step = GetDerivedDefect(section.cluster, i, flag);
                // Rotated, with the origin at column 4000, an entry's 3990 gives 10. The step is
                // added after the sign and isn't reversed.
                const int x = sense * (column - origin.column) + step.right;
                const int y = sense * (row - origin.row) + step.down;
                // Checked before the window's offset is added, which could turn a pixel outside
                // the array into a valid position.
                if (x >= 0 && y >= 0) list_.Add(x + origin.windowColumn, y + origin.windowRow);
            }
        }
    }
}

unsigned DefectList::MapTo(const sSensorModeConfig& mode, const Readout& readout,
                           sCImageSensorStaticDefecTableInfo* table,
                           sCIspStaticDPCData* records) const {
    // One more than needed, so that an empty list doesn't ask for an array of size 0.
    Set shown = {{list_.count + 1, "pDefectList != 0"}, list_.count};
    for (const Pixel& pixel : list_.All()) {
        const int column =
            output_position(pixel.column, readout.xStart, mode.binW != 0, readout.digScopeXStart);
        const int row =
            output_position(pixel.row, readout.yStart, mode.binH != 0, readout.digScopeYStart);
        // Add drops negative positions. It also has to sort again and merge, since binning can put
        // two defects on one output pixel.
        if (column < mode.width && row < mode.height) shown.Add(column, row);
    }
    if (table != nullptr) *table = Pack(shown.All());
    if (records == nullptr) return table != nullptr ? table->count : shown.count;
    // The caller's array needs room for all shown pixels, at most as many as the list has; no size
    // is passed in.
    for (const Pixel& pixel : shown.All())
        *records++ = {pixel.column, pixel.row, {0, 255, 255}};
    return static_cast<unsigned>(shown.count);
}

sCImageSensorStaticDefecTableInfo DefectList::Pack(std::span<const Pixel> pixels) const {
    if (list_.count == 0) return {};
    const auto memory = reinterpret_cast<std::uintptr_t>(tableMemory_.get());
    auto* const words = reinterpret_cast<std::uint32_t*>(arch::round_up(memory, table_alignment));
    std::uint32_t count = 0;
    bool separated = false;
    for (const Pixel& pixel : pixels) {
        // Since rows ascend, one separator goes before the first pixel of the second part. Without
        // such a pixel there is none.
        if (pixel.row >= defect_list::rows_in_part && !std::exchange(separated, true))
            words[count++] = defect_list::separator;
        words[count++] = defect_list::word(pixel.column, pixel.row);
    }
    const std::size_t size = count * sizeof(*words);
    // The words may still be in the data cache; this brings them to memory, where the ISP reads
    // them.
    if (size != 0) WriteBackDataCacheRange(words, size);
    return {words, size, count};
}

} // namespace imx
