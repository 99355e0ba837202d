/*
 * Carries a range of rows through the work that both codecs share. The constructor reads the
 * common registers, and a codec's own constructor then takes its references and hands over a coder
 * with use, in that order. Each code_row reads source and references, codes, stores the
 * reconstruction and passes the symbols on, while finish writes statistics and the zero map and
 * may filter the completed picture. Faults collect in the handover, and a row counts as done only
 * if there is none.
 */
#include "chip/devices/encoder/pipe_run.h"

#include <algorithm>

namespace chip::video {

PipeRun::PipeRun(Fabric& fabric, Handover& handover, reg::Array entropy, const ZeroMap& zero_map,
                 bool has_blocks)
    : fabric_(fabric), handover_(handover), fault_(handover.fault),
      width_(reg::size::width.of(fabric[reg::common::pictureSize])),
      height_(reg::size::height.of(fabric[reg::common::pictureSize])), entropy_(fabric, entropy),
      zero_map_(zero_map.words), is_half_size_map_(has_blocks && fabric[zero_map.half_size]) {
    using namespace reg;
    const std::uint32_t rows =
        fabric[common::rows] ? fabric[common::rows] : fabric[common::rowsWide];
    handover.next_row = handover.first_row = fabric[common::startRow];
    // Rows past the bottom are cut off: 20 rows from row 60 of a 68-row picture end at 68. The
    // check below then refuses an empty range, whether it comes from a row count of zero or a
    // start beyond the picture.
    handover.end_row = std::min(handover.first_row + rows, height_);
    fault_.require(width_ > 0 && width_ <= 1024 && handover.first_row < handover.end_row,
                   common::pictureSize);

    namespace format = common::format;
    const std::uint32_t control = fabric[common::control];
    fault_.require(!format::deepLuma.of(control) && !format::deepChroma.of(control) &&
                       !format::monochrome.of(control) && format::chromaFormat.of(control) == 1,
                   common::control);
    source_ = {Plane::source(fabric, dma::sourceLuma, 1, fault_),
               Plane::source(fabric, dma::sourceChroma, 2, fault_)};
    reconstruction_ = {{fabric, dma::reconLuma, dma::recon_luma::address, dma::recon_luma::stride},
                       Plane::plain(fabric, dma::reconChroma)};
    const std::uint32_t compression = dma::reconLuma + dma::recon_luma::compression;
    // Compression matters only when the reconstruction is written at all.
    fault_.require(!reconstruction_.luma.is_on || fabric[compression] == 0, compression);

    if (!has_blocks) return;
    wants_intra_ = !mcpu::noIntraInInterSlices.of(fabric[mcpu::features]);
    blocks_per_slice_ = fabric[mcpu::blocksPerSlice];
    // With a single slice the map stays empty, and map_changes_at is then false for every entry.
    if (fabric[mcpu::sliceCount] > 1)
        for (std::uint32_t i = 0; i < 4 * mcpu::sliceMap.count; ++i)
            slice_map_.push_back(fabric.byte(mcpu::sliceMap.first + i));
}

SliceKind PipeRun::take_kind(std::uint32_t slice_type, std::uint32_t cause) {
    fault_.require(slice_type <= static_cast<std::uint32_t>(SliceKind::i), cause);
    // The bad type is recorded as a fault, but the value is still limited so that callers hold a
    // valid kind until they check.
    return std::min(static_cast<SliceKind>(slice_type), SliceKind::i);
}

std::vector<std::pair<Reference, unsigned>>
PipeRun::take_references(reg::Array descriptors, std::uint32_t base, SliceKind kind,
                         const std::array<unsigned, 2>& active) {
    namespace luma = reg::dma::reference_luma;
    std::vector<std::pair<Reference, unsigned>> taken;
    if (kind == SliceKind::i) return taken;
    for (unsigned slot = 0; slot < descriptors.count; ++slot) {
        const std::uint32_t word = fabric_[base + descriptors[slot]];
        const int list = reg::reference::list.of(word), index = reg::reference::index.of(word);
        // Wide searches have one picture in two slots.
        const bool is_again = std::ranges::any_of(taken, [&](const auto& other) {
            return other.first.list == list && other.first.index == index;
        });
        // The bound on the index also keeps it inside addresses_, whose lists have
        // Prediction::unused entries.
        if (!reg::reference::active.of(word) || is_again || (list == 1 && kind != SliceKind::b) ||
            static_cast<unsigned>(index) >= std::min<unsigned>(active[list], Prediction::unused))
            continue;
        const std::uint32_t channel = reg::dma::referenceLuma[slot];
        fault_.require(fabric_[channel + luma::compression] == 0, channel + luma::compression);
        // references_ grows in step with taken, so the rows that code_row reads are in the order
        // of the references given to the coder.
        references_.push_back({{fabric_, channel, luma::address, luma::stride},
                               Plane::plain(fabric_, reg::dma::referenceChroma[slot])});
        addresses_[list][index] = references_.back().luma.address;
        taken.push_back({{.list = list, .index = index}, slot});
    }
    // A P or B slice without a usable reference cannot be coded.
    fault_.require(!taken.empty(), base + descriptors.first);
    return taken;
}

void PipeRun::weigh(Reference& reference, std::uint32_t words) {
    for (int plane = 0; plane < Samples::planes; ++plane) {
        reference.weight[plane] = reg::weight::factor.signed_of(fabric_[words + 4 * plane]);
        reference.offset[plane] = reg::weight::offset.signed_of(fabric_[words + 4 * plane]);
    }
}

bool PipeRun::map_changes_at(std::uint32_t entry) const {
    return entry > 0 && entry < slice_map_.size() && slice_map_[entry] != slice_map_[entry - 1];
}

// Called from the codec's constructor and not from this class's, since it needs the overridden
// begins. It must follow take_references, which determines how many reference rows are allotted.
void PipeRun::use(std::unique_ptr<MacroblockCoder> coder) {
    coder_ = std::move(coder);
    rows_.emplace(*coder_, width_);
    source_row_.resize(width_);
    reference_rows_.assign(references_.size(), source_row_);
    // A run that does not open a slice continues one from above, even if it opens a segment, so
    // the coder needs the reconstructed row over it. In H.265 row 0 always begins a slice, which
    // keeps the subtraction below from wrapping.
    if (begins(handover_.first_row * width_) == Symbols::slice) return;
    reconstruction_.read(handover_.first_row - 1, source_row_, fault_);
    rows_->continue_below(source_row_);
}

void PipeRun::code_row() {
    const std::uint32_t row = handover_.next_row;
    source_.read(row, source_row_, fault_);
    for (std::size_t i = 0; i < references_.size(); ++i)
        references_[i].read(row, reference_rows_[i], fault_);
    if (fault_) return;

    std::vector<Symbols> symbols(width_);
    for (std::uint32_t address = row * width_; Symbols & macroblock : symbols) {
        macroblock.begins = begins(address++);
        // address already points to the next macroblock here, so this one ends where the run ends
        // or where the next begins something. At a width of 120 and an end row of 68, macroblock
        // 8159 sees 8160 and ends.
        macroblock.ends = address == handover_.end_row * width_ || begins(address);
    }
    const Row& coded = rows_->code(source_row_, reference_rows_, symbols);
    if (reconstruction_.luma.is_on) reconstruction_.write(row, coded, fault_);
    if (reconstruction_.luma.is_on && has_filter_) note_blocks(row, symbols);
    pass_on(row, symbols);
    measure(symbols);
    // Progress is published last, so a row whose storing or passing on failed is not offered to
    // others.
    if (!fault_) ++handover_.next_row;
}

void PipeRun::measure(std::span<const Symbols> symbols) {
    for (std::uint32_t x = 0; x < width_; ++x) {
        const std::uint32_t spread = variance(source_row_[x]);
        variance_sum_ += spread;
        least_variance_ = std::min(least_variance_, spread);
        most_variance_ = std::max(most_variance_, spread);
        // H.265 has a prediction for each quarter of a macroblock, while otherwise the first one
        // stands for the whole.
        const auto units = std::span(symbols[x].units).first(handover_.hevc ? 4 : 1);
        has_residual_.push_back(any(symbols[x].levels) ||
                                std::ranges::any_of(units, &Prediction::is_intra));
    }
}

void PipeRun::finish() {
    fabric_[reg::mcpu::varianceSum] = variance_sum_;
    // Without a coder there are no statistics, and zeros are reported.
    report(rows_ ? rows_->statistics() : Statistics{});
    report_zero_map();
    fabric_[reg::dma::pipeProgress] = reg::dma::source::lastRow(handover_.end_row - 1);
    // Only the run that reaches the bottom completes the picture; earlier runs leave their notes
    // in the fabric for it.
    if (!fault_ && handover_.end_row == height_) complete_picture();
}

void PipeRun::note_blocks(std::uint32_t row, std::span<const Symbols> symbols) {
    std::vector<FilterBlock>& blocks = fabric_.unfiltered[reconstruction_.luma.address];
    // There are four blocks to a macroblock, in lines of twice the width. Resizing to the same
    // size keeps what earlier runs of the picture noted.
    blocks.resize(std::size_t{4} * width_ * height_);
    const auto first_of = [&](std::uint32_t address) {
        // At a width of 120, macroblock 121 starts at 480 + 2 = 482, and its last quarter is 240 +
        // 1 further on, at 723.
        return address / width_ * 4 * width_ + address % width_ * 2;
    };
    for (std::uint32_t address = row * width_; const Symbols& macroblock : symbols) {
        const bool begins_slice = macroblock.begins == Symbols::slice || address == 0;
        // A slice is known by the address of its first macroblock, handed on from left neighbour
        // to right and across row ends. The notes must therefore be made in address order.
        const std::uint32_t slice = begins_slice ? address : blocks[first_of(address - 1)].slice;
        for (unsigned quarter = 0; quarter < 4; ++quarter) {
            const Prediction& unit = macroblock.units[handover_.hevc ? quarter : 0];
            FilterBlock& block = blocks[first_of(address) + quarter / 2 * 2 * width_ + quarter % 2];
            block = {.mode = unit.mode, .slice = slice};
            // One bit for each 4x4 block of 16 levels: bit 2 of quarter 1 covers levels 96 to 111.
            for (unsigned i = 0; i < 4; ++i)
                block.levels |= any({&macroblock.levels[64 * quarter + 16 * i], 16}) << i;
            for (const int list : {0, 1})
                if (unit.uses(list)) block.references[list] = addresses_[list][unit.index(list)];
            // Sorting makes two blocks with the same pictures in opposite lists compare equal.
            std::ranges::sort(block.references);
        }
        ++address;
    }
}

void PipeRun::complete_picture() {
    // Extracting removes the notes even if nothing is filtered, so they cannot leak into a later
    // picture at the same address.
    const auto notes = fabric_.unfiltered.extract(reconstruction_.luma.address);
    const bool filters = has_filter_ && !notes.empty();
    if (!filters && !fabric_.witness) return;
    const HeldTime held(fabric_.clock());
    std::vector<Row> picture(height_, Row(width_));
    // A fault of its own: if the picture cannot be read back, filtering and witness are skipped
    // and the run does not fail.
    Fault fault;
    for (std::uint32_t row = 0; row < height_; ++row)
        reconstruction_.read(row, picture[row], fault);
    if (fault) return;
    if (filters) {
        filter(picture, notes.mapped());
        for (std::uint32_t row = 0; row < height_; ++row)
            reconstruction_.write(row, picture[row], fault_);
    }
    if (fabric_.witness) fabric_.witness(source_.luma.address, picture);
}

void PipeRun::report_zero_map() {
    // Only the run at the top clears the map, as later runs add to the same picture's bits.
    if (handover_.first_row == 0) fabric_.clear(zero_map_);
    const unsigned shift = is_half_size_map_;
    // At a width of 120 a row takes 4 words, or 2 in the half-size map, where it has 60 bits.
    const std::uint32_t words_in_row = (((width_ + shift) >> shift) + 31) / 32;
    for (std::size_t i = 0; i < has_residual_.size(); ++i) {
        const std::uint32_t x = i % width_, y = handover_.first_row + i / width_;
        // In that half-size map, x = 66 and y = 3 give word 1 * 2 + 1 = 3 and bit 1.
        const std::uint32_t index = (y >> shift) * words_in_row + (x >> shift) / 32;
        if (index >= zero_map_.count) return;
        // The first macroblock of a bit sets it, and any may clear it.
        const std::uint32_t bit = 1u << (x >> shift) % 32;
        if (((x | y) & shift) == 0) fabric_[zero_map_[index]] |= bit;
        if (has_residual_[i]) fabric_[zero_map_[index]] &= ~bit;
    }
}

} // namespace chip::video
