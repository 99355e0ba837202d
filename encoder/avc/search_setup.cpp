// The low-resolution search's registers for one H.264 run.

#include "encoder/avc/CAVCController.h"

#include "encoder/print.h"
#include "encoder/window.h"

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;

namespace {

/// What a vector costs, in three ranges.
void setSearchLambda(std::uint32_t lambda, std::uint32_t qp) {
    // b is the product of step and lambda, rounded from 1/1024 to whole units. At QP 26 the step
    // is 5, so a lambda of 1024 makes a = 5120 + 512 = 5632 and b = 5.
    const std::uint32_t a = (nQuant(qp) * lambda & 0xFFFFFFF) + 512, b = a >> 10;
    const auto cost = [](std::uint32_t low, std::uint32_t high, std::uint32_t mask) {
        return (low + 512) >> 10 | ((high * 0xB000 + 0x8000) & mask);
    };
    // The first word holds b three times, cut to 8, 9 and 10 bits; for b = 5 it is 0xA0505. The
    // other words take these widths in turn: a >> 4 & 0xFFC0 is just b's low ten bits times 64.
    const std::uint32_t words[] = {(b & 0xFF) | (a >> 2 & 0x1FF00) | (b & 0x3FF) << 17,
                                   cost((b & 0xFF) * 64, b & 0xFF, 0x3FF000),
                                   cost((b & 0x1FF) * 64, b & 0x1FF, 0x7FF000),
                                   cost(a >> 4 & 0xFFC0, b & 0x3FF, 0xFFF000)};
    // Each word is repeated for all reference slots, so a vector costs the same whichever
    // reference it points to.
    for (std::uint32_t kind = 0; kind < std::size(words); ++kind)
        hw::fill(reg::lrme::lambdas[reg::referenceSlots * kind], reg::referenceSlots, words[kind]);
}

} // namespace

// A row of results takes 24 bytes a macroblock, padded to 64, and serves four macroblock rows. 120
// by 68 macroblocks need 2880 * 17 = 48960 bytes.
std::uint32_t CAVCController::SearchResultSize() const {
    return roundUp(24 * widthInMbs, 64) * ((heightInMbs + 3) / 4);
}

/// From the search's own start row on. Without `start` the pipe starts it.
void CAVCController::setLRME(const H264_SLICE_HEADER_PARAMS& slice,
                             const MIREL_PICMGMT_PARAMS& picture, std::uint32_t contextHeight,
                             std::uint32_t qp, bool start) {
    encoderDebug("+ CAVCController::setLRME\n");
    if (bLrmeEnabled) resetSearch();
    placeSearchChannels();
    const std::uint32_t pitch = roundUp(64 * widthInMbs, 256);
    const std::uint32_t enabled = dma::enabled | dma::attributes(video.LrmeFlags[2]);

    // List 1 follows straight after list 0: with two references in list 0, the first of list 1
    // takes slot 2. The final total decides below which result channels are enabled.
    std::uint32_t slots = 0;
    for (const std::uint32_t list : {0, 1})
        for (std::uint32_t i = 0; i < ReferenceCount(slice, list); ++i, ++slots) {
            const std::uint32_t address = (list ? picture.l1 : picture.l0).lowResolution[i];
            encoderDebug("AVC COMMON:: low_res_ref_addr_luma[%d][%d]:%08x\n", list, i, address);
            // Address and pitch go in before the word that enables the channel, so that it isn't
            // enabled with an earlier run's.
            hw::write(dma::lrmeReference[slots] + dma::address, address);
            hw::write(dma::lrmeReference[slots] + dma::stride, pitch);
            hw::write(dma::lrmeReference[slots], enabled);
            const std::uint32_t descriptor = reg::reference::list(list) | reg::reference::index(i);
            hw::write(reg::lrme::references[slots], reg::reference::valid);
            hw::write(reg::lrme::inverseWeights[slots], inverseWeight(slice.wp, descriptor));
        }

    // Each reference has two result channels. A resumed run goes on where the last one stopped.
    const std::uint32_t resultSize = SearchResultSize();
    for (std::uint32_t k = 0; k < dma::lrmeResultsOut.count; ++k) {
        const std::uint32_t channel = dma::lrmeResultsOut[k],
                            address = picture.lowResolutionResults[k];
        encoderDebug("AVC COMMON:: low_res_results_saddr[%d]:%08x\n", k, address);
        // Counts are kept for four frames in turn. The output side starts at this offset with a
        // count of 0; the input side gets it as its count, from offset 0.
        const std::uint32_t before = search.counters[search.frames % 4][k];
        hw::write(channel + dma::contextCount + 4 * search.context, 0);
        hw::write(channel + dma::contextOffset + 4 * search.context, before);
        hw::write(dma::lrmeResultsIn[k] + dma::contextCount + 4 * search.context, before);
        hw::write(dma::lrmeResultsIn[k] + dma::contextOffset + 4 * search.context, 0);
        hw::write(channel + dma::size, resultSize);
        // A channel without a buffer has its counters and size set but isn't enabled here. With
        // three slots in use, channels 0 to 5 are enabled if they have buffers.
        if (address == 0) continue;
        hw::write(channel + dma::address, address);
        if (k / 2 < slots) hw::write(channel, dma::enabled);
    }

    const std::uint32_t rows = RunRows(search.startRow, contextHeight);
    encoderDebug("AVC COMMON:: Adjusting contextHeight new = %d old = %d\n", rows,
                 contextHeight ? contextHeight : heightInMbs);
    hw::write(reg::lrme::startRow, search.startRow);
    // The mask clears bit 0 and the bits from 9 up, so the registers get an even row count of at
    // most 510.
    hw::write(reg::lrme::rows, rows & 0x1FE);
    hw::write(reg::common::startRowByte, search.startRow & 0xFF);
    hw::write(reg::common::rows, rows & 0x1FE);
    // The search's own width is rounded up to an even number of macroblocks, 45 becoming 46; the
    // common register keeps the exact one.
    hw::write(reg::lrme::pictureSize,
              reg::size::width((widthInMbs + 1) & ~1u) | reg::size::height(heightInMbs));
    hw::write(reg::common::lrmePictureSize,
              reg::size::width(widthInMbs) | reg::size::height(heightInMbs));
    const std::uint32_t mode =
        reg::lrme::sliceType(slice.slice_type) | reg::lrme::searchRange(video.search_range);
    hw::write(reg::common::lrmeMode,
              mode | reg::lrme::deep(IsDeep()) | (bLrmeEnabled ? 0x1000 : 0));
    // For deep samples the search itself works as it does for H.265.
    hw::write(reg::lrme::mode, mode | reg::lrme::hevc(IsDeep()) | 0x100000);

    programSearchSource(picture, Source(picture));
    const std::uint32_t scaled = picture.reconstructedLowResolution;
    // One pitch spans four macroblock rows, so a run from row 32 starts 8 pitches in. Without a
    // scaled picture the address stays 0 rather than gaining that offset, and the channel is
    // switched off.
    hw::write(dma::lrmeScaled + dma::address, scaled ? scaled + pitch * (search.startRow / 4) : 0);
    hw::write(dma::lrmeScaled + dma::stride, pitch);
    hw::write(dma::lrmeScaled, scaled ? enabled : 0);
    setSearchLambda(video.rc.ME_LowResLambda, qp);

    hw::set(reg::common::interruptEnable, reg::common::done::lrme);
    // Starting comes last, as the run uses what is programmed above, including the counters of
    // this context.
    if (start) {
        hw::write(reg::common::lrmeStart,
                  reg::common::start::run(1) | reg::common::start::context(search.context));
        hw::write(reg::lrme::sourceGo, reg::go);
    }
    encoderDebug("- CAVCController::setLRME\n");
}
