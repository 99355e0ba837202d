// A run of the pipe for H.265.

#include "chip/devices/encoder/coding/hevc_coder.h"
#include "chip/devices/encoder/pipe_run.h"
#include "chip/devices/encoder/writer_settings.h"

namespace chip::video {
namespace {

// Reads the H.265 registers once, in the constructor, and turns them into settings for a bit
// counter and a macroblock coder. After that the base class drives the run row by row and calls
// back: begins says where slices and segments start, pass_on stores and counts the symbols, and
// filter and report serve the end of the run.
class HevcRun final : public PipeRun {
  public:
    HevcRun(Fabric& fabric, Handover& handover, bool has_blocks)
        : PipeRun(fabric, handover, reg::dma::hevcEntropyOut,
                  {reg::hevc::zeroCbpMap, reg::hevc::halfSizeMap}, has_blocks),
          segment_rows_(has_blocks ? fabric[reg::hevc::segmentRows] : 0) {
        const HevcWriter::Settings syntax = writer_settings();
        refuse_what_is_not_built();
        const HevcCoder::Settings settings = coder_settings(syntax);
        // A run with a fault gets neither counter_ nor a coder. It can still be finished, which is
        // why report tests counter_ before using it.
        if (fault_) return;
        counter_.emplace(syntax);
        use(std::make_unique<HevcCoder>(settings));
    }

  private:
    HevcWriter::Settings writer_settings() {
        using namespace reg::hevc;
        auto syntax =
            hevc_writer_settings(fabric_, PicSizeInMbs, SPS, PPS, referenceCounts, fault_);
        const std::uint32_t header = fabric_[SliceHeader];
        syntax.kind = take_kind(slice::type.of(header), SliceHeader);
        syntax.qp = fabric_[qp] & 0x3F;
        syntax.cabac_init = slice::cabacInit.of(header);
        syntax.mvd_l1_zero = slice::mvdL1Zero.of(header);
        syntax.sao_luma = slice::saoLuma.of(header);
        syntax.sao_chroma = slice::saoChroma.of(header);
        fault_.require(syntax.width == width_, PicSizeInMbs);
        fault_.require(syntax.qp <= 51, qp);
        return syntax;
    }

    void refuse_what_is_not_built() {
        using namespace reg::hevc;
        namespace source = reg::dma::source;
        const std::uint32_t header = fabric_[SliceHeader];
        const std::uint32_t format = reg::dma::sourceLuma + source::format;
        fault_.require(source::pixelFormat.of(fabric_[format]) == source::eightBit420, format);
        fault_.require(!slice::signHiding.of(header) && !slice::chromaQpOffset.of(header),
                       SliceHeader);
        // A coding tree block spans two rows of macroblocks, so a run has to start on an even row.
        fault_.require(handover_.first_row % 2 == 0, reg::common::startRow);
        // A slice must be made of whole rows of coding tree blocks, because begins divides by the
        // same width. With 120 macroblocks across, a row has 60, so 240 passes and 250 does not; 0
        // passes as well. The lower bound of 1 avoids a division by zero when the width is 0,
        // since that fault is only recorded, not thrown.
        fault_.require(blocks_per_slice_ % std::max(tree_blocks(), 1u) == 0,
                       reg::mcpu::blocksPerSlice);
    }

    HevcCoder::Settings coder_settings(const HevcWriter::Settings& syntax) {
        using namespace reg::hevc;
        const std::uint32_t picture = fabric_[PPS], flags = fabric_[weighting];
        const std::uint32_t deblocking = fabric_[reg::hevc::deblocking];
        has_filter_ = !deblockingOff.of(deblocking);
        // The register fields hold half of each offset, so they are doubled: a field of -3 becomes
        // -6.
        filter_ = {.qp = syntax.qp,
                   .chroma_qp_offsets = {pps::cbQpOffset.signed_of(picture),
                                         pps::crQpOffset.signed_of(picture)},
                   .strength_offset = 2 * tcOffset.signed_of(deblocking),
                   .threshold_offset = 2 * betaOffset.signed_of(deblocking),
                   .across_slices = deblockingAcrossSlices.of(deblocking) != 0};
        HevcCoder::Settings settings{.qp = syntax.qp,
                                     .chroma_qp_offsets = filter_.chroma_qp_offsets,
                                     .intra = wants_intra_ && !pps::constrainedIntra.of(picture)};
        // The index steps through the lists in pairs: intra takes 8x8 list 0 and 4x4 list 1, inter
        // takes lists 2 and 3.
        for (const unsigned inter : {0, 1})
            settings.scaling[inter] = {scaling(scaling8x8[2 * inter], 64),
                                       scaling(scaling4x4[2 * inter + 1], 16)};

        const bool is_weighted = syntax.kind == SliceKind::p   ? weightedPred.of(flags)
                                 : syntax.kind == SliceKind::b ? weightedBipred.of(flags)
                                                               : false;
        if (is_weighted) {
            // The chroma denominator is stored as a signed difference from luma's. Luma 6 with a
            // difference of -2 gives 4, and a sum outside 0 to 7 is a fault.
            const int luma = lumaDenom.of(flags), chroma = luma + chromaDenomDelta.signed_of(flags);
            fault_.require(chroma >= 0 && chroma <= 7, weighting);
            settings.weight_shifts = {luma, chroma, chroma};
        }
        for (auto [reference, slot] :
             take_references(references, 0, syntax.kind, syntax.references)) {
            // Weights belong to the descriptor slot, not to the position among the references
            // taken, because skipped slots leave gaps between the two.
            if (is_weighted) weigh(reference, weights[slot]);
            settings.references.push_back(reference);
        }
        return settings;
    }

    HevcCoder::Weights scaling(std::uint32_t list, unsigned count) {
        HevcCoder::Weights all{};
        for (unsigned i = 0; i < count; ++i) {
            // Every list entry occupies a 32-bit word of its own, of which one byte is read. An
            // entry of zero is a fault.
            all[i] = fabric_.byte(list + 4 * i);
            fault_.require(all[i] != 0, list);
        }
        return all;
    }

    // In a row of the picture. An odd width is rounded up, so 45 macroblocks need 23 blocks.
    std::uint32_t tree_blocks() const { return (width_ + 1) / 2; }

    Symbols::Begins begins(std::uint32_t address) const override {
        // Only the first macroblock of an even row can begin anything. From here on, row counts
        // rows of coding tree blocks: at a width of 120, address 480 is row 2.
        if (address % (2 * width_) != 0) return Symbols::nothing;
        const std::uint32_t row = address / (2 * width_);
        // The map of a very tall picture has an entry for two rows.
        const std::uint32_t rows_per_entry = height_ > 512 ? 2 : 1;
        if (row == 0 || (row % rows_per_entry == 0 && map_changes_at(row / rows_per_entry)))
            return Symbols::slice;
        // The limit is in rows of coding tree blocks: 240 blocks per slice at 60 to a row make 4.
        // Zero means that no regular division takes place.
        const std::uint32_t limit =
            blocks_per_slice_ ? blocks_per_slice_ / tree_blocks() : segment_rows_;
        // The run's first row always starts at least a segment, even if the limit would not place
        // one there.
        return 2 * row == handover_.first_row || (limit != 0 && row % limit == 0)
                   ? Symbols::segment
                   : Symbols::nothing;
    }

    void pass_on(std::uint32_t row, std::span<const Symbols> symbols) override {
        for (const Symbols& macroblock : symbols)
            entropy_.put(row, macroblock, fault_);
        uncounted_.insert(uncounted_.end(), symbols.begin(), symbols.end());
        // The counter takes a whole row of coding tree blocks, so an even row waits for the odd
        // one below it. In a run of rows 0 to 2, row 1 writes the first pair and row 2, having no
        // partner, is written alone.
        if (row % 2 == 0 && row + 1 < handover_.end_row) return;
        counter_->write_row(uncounted_);
        uncounted_.clear();
    }

    void report(const Statistics& statistics) override {
        using namespace reg::hevc;
        const std::uint32_t residual = counter_ ? counter_->residual_bits() : 0;
        // The other words hold the program's parameters, which stay.
        for (const auto& [counter, value] :
             {std::pair{headerBits, counter_ ? counter_->bits() - residual : 0},
              {residualBits, residual},
              {intraSatd, statistics.intra_satd},
              {interSatd, statistics.inter_satd},
              {intraCount, statistics.intra},
              {interCount, statistics.inter},
              {bestIntraSatd, statistics.best_intra_satd},
              {bestInterSatd, statistics.best_inter_satd},
              {skippedCount, statistics.skipped}})
            fabric_[counters[counter]] = value;
    }

    void filter(std::vector<Row>& picture, std::span<const FilterBlock> blocks) const override {
        filter_hevc(picture, blocks, filter_);
    }

    const std::uint32_t segment_rows_;
    FilterSettings filter_;
    std::optional<HevcWriter> counter_;
    std::vector<Symbols> uncounted_; ///< of a row of coding tree blocks
};

} // namespace

std::unique_ptr<PipeRun> PipeRun::h265(Fabric& fabric, Handover& handover, bool has_blocks) {
    return std::make_unique<HevcRun>(fabric, handover, has_blocks);
}

} // namespace chip::video
