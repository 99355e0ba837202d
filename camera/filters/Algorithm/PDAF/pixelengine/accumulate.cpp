/*
 * Sums up the cells of each tile, in bins and as a whole, for the later steps to judge. The rows
 * are cut into runs that stay within one tile; a decoder turns each run into cells, and add() puts
 * these into packed bins, where one addition updates several sums at once. unpack() moves the bins
 * into the wider tile statistics before a packed field can overflow, and once more at the end.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/vectors.h"

#include <algorithm>

namespace PDAF::PixelEngine {
namespace {

/// A tile's bins while its cells come in, packed. They lie in the scratch memory.
using PackedBin [[gnu::may_alias, gnu::aligned(4)]] = std::uint64_t;
using PackedBins = PackedBin[NBINS];
static_assert(NTILES * sizeof(PackedBins) <= sizeof(Context::mem));

void unpack(PackedBins& from, TileStats& to) {
    constexpr std::uint64_t sum = (1 << Packed::s0) - 1;
    for (int k = 0; k < NBINS; ++k) {
        const std::uint64_t it = from[k];
        from[k] = 0;
        // The sum for s1 lies lowest, then s0, then the count, which needs no mask as nothing lies
        // above it. The packed bin is cleared as it is read, so no cell is counted twice.
        to.bins[k].s1 += static_cast<std::int64_t>(it & sum);
        to.bins[k].s0 += static_cast<std::int64_t>(it >> Packed::s0 & sum);
        to.bins[k].n += static_cast<std::int64_t>(it >> Packed::n);
    }
}

void add_plain(const Row& row, int first, int count, const Cells& cells, TileStats& tile) {
    for (int i = 0; i < count; ++i) {
        if (cells.plain[i] == 0) continue;
        auto& sums = tile.phase[row.phase_of(first + i)];
        ++sums.count;
        sums.sumMean += cells.mean[i];
        sums.sumPhase += cells.phase[i];
    }
}

/// At most a run of records.
void add(const Decoder& decoder, int valueShift, const Row& row, int first, int count,
         PackedBins& bins, TileStats& tile) {
    Cells cells;
    decoder.cells(row, first, count, valueShift, cells);
    std::uint16_t plain = 0;
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
        bins[cells.bin[i]] += cells.measure[i];
        plain |= cells.plain[i];
    }
    if (plain != 0) add_plain(row, first, count, cells, tile);

    Moments means;
    for (int i = 0; i < count; i += LANES)
        means.add(load(cells.mean + i));
    tile.sumMean += static_cast<std::int64_t>(means.sum());
    tile.sumMean2 += static_cast<std::int64_t>(means.squares());

    // In the worst case all cells fall into one bin, so the bins are emptied whenever the tile's
    // count passes a multiple of 512. A run of 16 that takes it from 500 to 516 does so. Up to a
    // run more than 512 can gather before that, which the capacity has to allow for.
    constexpr std::uint32_t often = 512; // cells
    static_assert(often + RUN <= Packed::capacity);
    const std::uint32_t before = tile.cells;
    tile.cells += static_cast<std::uint32_t>(count);
    if (before / often != tile.cells / often) unpack(bins, tile);
}

} // namespace

void accumulate(const Rows& rows, const Decoder& decoder, Context& context) {
    const auto& tile = context.geometry.tile;
    const int width = static_cast<int>(tile.cellCountX) * rows.recordsPerCell,
              height = static_cast<int>(tile.cellCountY) * rows.rowsPerCell,
              tiles = context.geometry.tiles();
    auto* const packed = reinterpret_cast<PackedBins*>(context.mem);
    std::fill_n(context.tileStats, tiles, TileStats{});
    // The memory also serves as profile buffers, so it may hold what an earlier run left.
    std::memset(context.mem, 0, static_cast<std::size_t>(tiles) * sizeof(PackedBins));
    for (int y = 0; y < std::min(rows.count(), height * tile.countY); ++y) {
        // What is left of a tile carries over from the first input to the second, so a tile may
        // lie across both. With a width of 16 and 24 records in the first input, the second tile
        // takes 8 from each.
        int t = y / height * tile.countX, left = width;
        const int end = t + tile.countX;
        for (int input = 0; input < 2; ++input) {
            const Row row = rows.row(y, input);
            for (int first = 0; first < row.records && t < end;) {
                const int count = std::min({RUN, row.records - first, left});
                add(decoder, context.afeValueShift, row, first, count, packed[t],
                    context.tileStats[t]);
                first += count;
                left -= count;
                if (left != 0) continue;
                ++t;
                left = width;
            }
        }
    }
    // Most tiles still hold cells gathered since their last multiple of 512, and small ones have
    // never been unpacked.
    for (int t = 0; t < tiles; ++t)
        unpack(packed[t], context.tileStats[t]);
}

} // namespace PDAF::PixelEngine
