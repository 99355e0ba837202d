// A run of the pipe for H.264.

#include "chip/devices/encoder/coding/h264_coder.h"
#include "chip/devices/encoder/pipe_run.h"
#include "chip/devices/encoder/slice_headers.h"
#include "chip/devices/encoder/writer_settings.h"

namespace chip::video {
namespace {

// Gives the common run its H.264 side. The constructor turns registers into settings for the coder
// and the filter; the overrides decide where slices begin, hand each row over and fill the
// counters. What can't be coded is noted in fault_, and in that case neither coder nor counter is
// made.
class H264Run final : public PipeRun {
  public:
    // A null fifo means that the slice headers come from registers, and that other registers
    // decide where slices begin.
    H264Run(Fabric& fabric, Handover& handover, const std::vector<std::uint32_t>* fifo)
        : PipeRun(fabric, handover, reg::dma::avcEntropyOut,
                  {reg::avc::zeroCbpMap, reg::avc::halfSizeMap}, !fifo),
          headers_(fifo ? SliceHeaders(*fifo, fault_) : SliceHeaders(fabric, fault_)),
          headers_begin_slices_(fifo) {
        const H264Writer::Settings syntax = h264_writer_settings(fabric, reg::avc::pipe);
        fault_.require(syntax.width == width_, reg::avc::pipe + reg::avc::PicSizeInMbs);
        const H264Coder::Settings settings = coder_settings(syntax);
        // Both the writer and the coder rely on settings that passed the checks above. On this way
        // out counter_ stays null, which report allows for.
        if (fault_) return;
        qp_ = settings.qp;
        counter_ = H264Writer::create(syntax);
        use(std::make_unique<H264Coder>(settings));
    }

  private:
    H264Coder::Settings coder_settings(const H264Writer::Settings& syntax) {
        using namespace reg::avc;
        using reg::avc::pipe;
        const std::uint32_t picture = fabric_[pipe + PPS];
        const SliceKind kind =
            take_kind(slice::type.of(fabric_[pipe + SliceHeader]), pipe + SliceHeader);
        fault_.require(syntax.qp <= 51, pipe + SliceHeader);
        // H.264 codes without loss where the bypass is allowed and QP is 0. That is refused here,
        // while the flag with a higher QP changes nothing.
        fault_.require(!sps::transformBypass.of(fabric_[pipe + SPS]) || syntax.qp > 0, pipe + SPS);
        const std::uint32_t deblocking = fabric_[DeblockControl];
        // 1 turns the filter off, 0 lets it cross the edges of slices and 2 keeps it within them.
        // 3 has no meaning and becomes a fault.
        has_filter_ = deblockIdc.of(deblocking) != 1;
        fault_.require(deblockIdc.of(deblocking) <= 2, DeblockControl);

        // The fields hold half of each offset, as slice headers do, so -3 gives -6.
        filter_ = {.qp = syntax.qp,
                   .chroma_qp_offsets = {pps::cbQpOffset.signed_of(picture),
                                         pps::crQpOffset.signed_of(picture)},
                   .strength_offset = 2 * deblockAlpha.signed_of(deblocking),
                   .threshold_offset = 2 * deblockBeta.signed_of(deblocking),
                   .across_slices = deblockIdc.of(deblocking) == 0};
        H264Coder::Settings settings{
            .kind = kind,
            .qp = syntax.qp,
            .chroma_qp_offsets = filter_.chroma_qp_offsets,
            .intra =
                (fabric_[intraModes[0]] | fabric_[intraModes[1]] | fabric_[intraModes[2]]) % 2 == 1,
            .skip = pSkip.of(fabric_[pipe + SkipDirectEnable]) != 0};
        // Without intra macroblocks, none can lean on an inter one.
        if (kind != SliceKind::i && (!wants_intra_ || pps::constrainedIntra.of(picture)))
            settings.intra = false;
        // Luma has one list for intra and one for inter. Of the four for chroma, 0 and 2 serve
        // intra, 1 and 3 inter.
        for (const unsigned inter : {0, 1})
            settings.scaling[inter] = {weights(lumaScaling[inter]), weights(chromaScaling[inter]),
                                       weights(chromaScaling[2 + inter])};
        // Implicit weights are for predictions from two pictures.
        const bool is_weighted = kind == SliceKind::p   ? pps::weightedPred.of(picture) != 0
                                 : kind == SliceKind::b ? pps::weightedBipred.of(picture) == 1
                                                        : false;
        // The denominators are exponents: with 5, a weight of 32 stands for 1. Both chroma planes
        // share one. Unweighted references keep their weight of 1.
        if (is_weighted) {
            const std::uint32_t header = fabric_[pipe + SliceHeader];
            const int chroma = slice::chromaDenom.of(header);
            settings.weight_shifts = {static_cast<int>(slice::lumaDenom.of(header)), chroma,
                                      chroma};
        }
        // Each pair is a copy, so weights have to be set before the reference is pushed. The slot
        // finds its weight registers.
        for (auto [reference, slot] : take_references(references, pipe, kind, syntax.references)) {
            if (is_weighted) weigh(reference, pipe + reg::avc::weights[slot]);
            settings.references.push_back(reference);
        }
        return settings;
    }

    H264Coder::Weights weights(std::uint32_t list) {
        H264Coder::Weights all;
        for (unsigned i = 0; i < all.size(); ++i) {
            all[i] = fabric_.byte(list + 4 * (i % 4 * 4 + i / 4));
            fault_.require(all[i] != 0, list);
        }
        return all;
    }

    // Headers from the fifo decide alone if there are any. Otherwise a fixed length does: 100
    // macroblocks in a picture 40 wide start the second slice at row 2, x = 20. Without a length,
    // slices begin only at the start of rows where the map changes.
    Symbols::Begins begins(std::uint32_t address) const override {
        const bool is_asked_for = headers_begin_slices_ ? headers_.has_whole_header(address)
                                  : blocks_per_slice_
                                      ? address % blocks_per_slice_ == 0
                                      : address % width_ == 0 && map_changes_at(address / width_);
        // The run's first macroblock begins a slice even if nothing asks for it, since the
        // transcode accepts no symbols outside a slice.
        return is_asked_for || address == handover_.first_row * width_ ? Symbols::slice
                                                                       : Symbols::nothing;
    }

    void pass_on(std::uint32_t row, std::span<const Symbols> symbols) override {
        for (std::uint32_t x = 0; x < width_; ++x) {
            // The symbols go before the header because the transcode reads them in that order: it
            // learns from begins whether a header follows.
            entropy_.put(row, symbols[x], fault_);
            if (symbols[x].begins) {
                const H264SliceHeader header = headers_.at(row * width_ + x);
                entropy_.put(row, header, fault_);
                counter_->begin_slice(header, x);
            }
            counter_->write(symbols[x]);
        }
        // The bits are dropped here. This writer exists for its counts, and the real stream is
        // written by the transcode.
        counter_->take();
    }

    void report(const Statistics& statistics) override {
        using namespace reg::avc;
        const std::uint32_t residual = counter_ ? counter_->residual_bits() : 0;
        fabric_.clear(counters);
        // QP is the same for the whole run, so its sums are products: 300 intra macroblocks at 28
        // give 8400. Skipped ones are part of the inter sums and have to be subtracted where only
        // the others count.
        for (const auto& [counter, value] :
             {std::pair{intraCount, statistics.intra},
              {interCount, statistics.inter},
              {skippedCount, statistics.skipped},
              {bestInterSatd, statistics.best_inter_satd},
              {bestIntraSatd, statistics.best_intra_satd},
              {interNonSkippedSatd, statistics.inter_satd - statistics.skipped_satd},
              {interSatd, statistics.inter_satd},
              {intraSatd, statistics.intra_satd},
              {cavlcHeaderBits, counter_ ? counter_->bits() - residual : 0},
              {cavlcResidualBits, residual},
              {interQpSum, statistics.inter * qp_},
              {intraQpSum, statistics.intra * qp_}})
            fabric_[counters[counter]] = value;
        fabric_[varianceMax] = most_variance_;
        fabric_[varianceMin] = least_variance_;
    }

    void filter(std::vector<Row>& picture, std::span<const FilterBlock> blocks) const override {
        filter_h264(picture, blocks, filter_);
    }

    const SliceHeaders headers_;
    const bool headers_begin_slices_;
    std::uint32_t qp_ = 0;
    FilterSettings filter_;
    std::unique_ptr<H264Writer> counter_; ///< of CAVLC bits, whatever the transcode will write
};

} // namespace

std::unique_ptr<PipeRun> PipeRun::h264(Fabric& fabric, Handover& handover,
                                       const std::vector<std::uint32_t>* fifo) {
    return std::make_unique<H264Run>(fabric, handover, fifo);
}

} // namespace chip::video
