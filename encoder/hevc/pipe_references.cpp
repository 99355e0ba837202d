// The pipe's registers for the pictures that an H.265 run reads and reconstructs.

#include "encoder/hevc/CHEVCController.h"

#include "encoder/print.h"
#include "encoder/window.h"

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;

namespace {

// The chroma denominator is stored as a difference from luma: 7 with a delta of -1 gives 6. The
// descriptor itself tells which list and entry the weights belong to.
ReferenceWeights weightsInSlot(const MIREL_PRED_WEIGHT_TABLE& wp, std::uint32_t descriptor) {
    return weightsOf(wp, wp.luma_log2_weight_denom + wp.delta_chroma_log2_weight_denom,
                     reg::reference::list.of(descriptor), reg::reference::index.of(descriptor));
}

} // namespace

/// For a slice whose references the slots have room for.
CHEVCController::ReferenceWords CHEVCController::FillSlots(const HEVC_SLICE_HEADER_PARAMS& slice,
                                                           std::uint32_t searchRange) {
    // List 0 fills the slots first and list 1 follows. Slots left over stay 0, which SetReferences
    // and SetWeights take as empty; a used one can't be 0 because of its valid bit.
    ReferenceWords slots = {};
    std::uint32_t used = 0;
    for (const std::uint32_t list : {0, 1})
        for (std::uint32_t i = 0; i < ReferenceCount(slice, list); ++i)
            slots[used++] =
                reg::reference::valid | reg::reference::index(i) | reg::reference::list(list);
    // Turns the order L0 0, L0 1, L1 0 into L0 0, L1 0, L0 1, so that the lists alternate. Each
    // descriptor carries its list and index, so the lookups of planes and weights still find the
    // right picture.
    if (searchRange == kFourReferences && ReferenceCount(slice, 0) == 2 && used == kSlots)
        std::swap(slots[1], slots[2]);
    // A lone reference is entered twice, list and index included, so both slots get the same
    // planes.
    if ((searchRange == 4 || searchRange == 5) && used == 1) slots[1] = slots[0];
    return slots;
}

// Strides are for a whole row of macroblocks, not for a line of pixels: a picture 120 macroblocks
// wide has a luma stride of 256 * 120 = 30720 and, in 4:2:0, a chroma stride of 15360. The header
// stride is rounded up to 128, so 86 macroblocks give 2816 and not 2752.
PictureLayout CHEVCController::Layout() const {
    constexpr std::uint32_t chromaBytes[] = {0, 128, 256, 512}; // of a macroblock
    // The multiplications bind before the mask, so the whole product is cut to 25 bits. Times 16
    // it still fits a 32-bit word.
    const std::uint32_t units = picWidthInMb * BitDepth() * (2 * picHeightInMb + 1) & 0x1FFFFFF;
    return {.lumaStride = 256 * picWidthInMb,
            .chromaStride = chromaBytes[sps.chroma_format_idc] * picWidthInMb,
            .attributes = dmaAttributes,
            .isCompressed = video.PipeFlags.compressedReferences != 0,
            .headerStride = roundUp(32 * picWidthInMb, 128),
            .bodySize = roundUp(16 * units, 512),
            .compressionLevel = video.PipeFlags.compressionLevel};
}

/// The stride of the plane that has the two low bits of deep chroma; 0 where there is none.
std::uint32_t CHEVCController::LowBitsStride() const {
    // Two bits against the eight of the main plane make a quarter of its stride: 15360 becomes
    // 3840.
    return IsDeep() ? Layout().chromaStride / 4 : 0;
}

// Nothing here depends on the run, so setPipe writes it and setPipe4PFrame can leave it out.
void CHEVCController::PlaceReferenceChannels() {
    static constexpr hw::Word words[] = {
        {0x113025C, 0x0480014}, {0x1130260, 0x05C0014}, {0x1130264, 0x0700004},
        {0x1130268, 0x0740004}, {0x1130344, 0x0E80028}, {0x1130348, 0x31E001E},
        {0x11203C8, 0x5A80064}, {0x1120408, 0x60C0050}, {0x1120448, 0x65C003C},
        {0x1120488, 0x698003C}, {0x11204C8, 0x6D40064}, {0x1120508, 0x7380050},
        {0x1120548, 0x788003C}, {0x1120588, 0x7C4003C},
    };
    hw::writeAll(words);
}

// Hands each slot's descriptor to the units that use it and opens the channels for its planes.
// Expects refDescriptor to be filled already.
void CHEVCController::SetReferences(const Run& run) const {
    encoderDebug("HEVC COMMON:: slice->num_ref_idx_l0_active_minus1 %d "
                 "slice->num_ref_idx_l1_active_minus1 %d\n",
                 run.slice->num_ref_idx_l0_active_minus1, run.slice->num_ref_idx_l1_active_minus1);
    const PictureLayout layout = Layout();
    const std::uint32_t lowBitsStride = LowBitsStride();
    if (!run.IsIntra()) hw::write(reg::common::interPreset, 0xDD3FEC);
    for (std::uint32_t slot = 0; slot < kSlots; ++slot) {
        std::uint32_t descriptor = run.refDescriptor[slot];
        // Written for empty slots too, so that a reference of the last run doesn't linger. The
        // common and motion registers get the descriptor before global motion is added to it
        // below.
        hw::write(reg::common::references[slot], descriptor);
        for (const std::uint32_t unit : MotionUnits()) {
            hw::write(unit + reg::motion::unitReferences + 4 * slot, descriptor);
            hw::write(unit + reg::motion::startVectors + 4 * slot, 0);
        }
        // Global motion goes in as two's complement, five bits across and four bits down: 3 across
        // and -1 down give 0xF << 5 | 3 = 0x1E3. A slot without a detector keeps its plain
        // descriptor.
        if (descriptor != 0 && bLrmeEnabled) {
            if (slot < detectors.size())
                descriptor |=
                    reg::reference::globalMotion((detectors[slot].gmvCoarseY & 0xFu) << 5 |
                                                 (detectors[slot].gmvCoarseX & 0x1Fu));
            hw::write(reg::decision::references + 4 * slot, descriptor);
        }
        hw::write(reg::hevc::references[slot], descriptor);
        if (descriptor == 0) continue;

        const std::uint32_t list = reg::reference::list.of(descriptor);
        const std::uint32_t i = reg::reference::index.of(descriptor);
        const PICMGMT_REFERENCE_LIST& planes = list ? run.picture->l1 : run.picture->l0;
        // Msb and lsb are planes with the high and the low bits of the samples, not halves of one
        // address.
        encoderDebug("HEVC COMMON:: encoder_ref_addr_luma_msb[%d][%d] = 0x%08x lsb = 0x%08x\n",
                     list, i, planes.lumaMsb[i], planes.lumaLsb[i]);
        encoderDebug("HEVC COMMON:: encoder_ref_addr_chroma_msb[%d][%d] = 0x%08x lsb = 0x%08x\n",
                     list, i, planes.chromaMsb[i], planes.chromaLsb[i]);
        programReference(slot, planes, i, layout, 0x2000503);
        if (lowBitsStride != 0)
            openChannel(dma::referenceChromaLsb[slot], planes.chromaLsb[i], lowBitsStride);
    }
    if (layout.isCompressed) hw::write(dma::referenceLuma[0] + dma::placement, 0xFE);
    if (bLrmeEnabled && video.bGlobalMotionEn)
        units.program_async_gmv_params(detectors, run.refDescriptor, true);
}

// The counters are kept for four frames in turn. With search.frames at 6 the entry is 2 while the
// search is still within a frame, and 1 once startRow is back at 0.
void CHEVCController::SetSearchResultInputs(const Run& run) const {
    // The search has begun the next frame's counters if it is through with this one.
    const auto& counted = search.counters[(search.frames - (search.startRow == 0)) % 4];
    const std::uint32_t size = SearchResultSize();
    // Results come in pairs, two for each reference that HasResults is asked about: k of 0 and 1
    // ask for 0, 2 and 3 for 1. k moves on only in the last write, after the channel and its
    // counter have used it. That write also switches the channel on, so address, size and counts
    // have to come before it.
    for (std::uint32_t k = 0; const std::uint32_t address : SearchResults(*run.picture)) {
        const std::uint32_t channel = dma::lrmeResultsIn[k];
        encoderDebug("HEVC COMMON:: low_res_results_addr[%d]:%08x\n", k, address);
        if (address != 0) hw::write(channel + dma::address, address);
        hw::write(channel + dma::size, size);
        hw::write(channel + dma::contextCount + 4 * pipeContext, counted[k]);
        hw::write(channel + dma::contextOffset + 4 * pipeContext, 0);
        hw::write(channel, HasResults(run.refDescriptor, k++ / 2) ? dma::enabled : 0);
    }
}

void CHEVCController::SetReconstruction(const Run& run) const {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    encoderDebug("HEVC COMMON:: encoder_addr_dst_luma_msb= 0x%08x lsb = 0x%08x\n",
                 picture.reconstructedLumaMsb, picture.reconstructedLumaLsb);
    encoderDebug("HEVC COMMON:: encoder_addr_dst_chroma_msb = 0x%08x lsb = 0x%08x\n",
                 picture.reconstructedChromaMsb, picture.reconstructedChromaLsb);
    if (bLargeFrame) switchOffSearch();
    // Without a luma address nothing is reconstructed. Large frames go the same way, whatever
    // addresses they bring.
    if (bLargeFrame || picture.reconstructedLumaMsb == 0) return switchOffReconstruction(video);

    // Whole groups of four macroblock rows count as they are, and the table replaces the
    // remainder. A height of 1080 has 67 full rows: 64 and a remainder of 3, which becomes 4, so
    // 68. A height of 720 has 45: 44 and 3, so 47.
    constexpr std::uint32_t lastGroup[] = {0, 3, 5, 4};
    const std::uint32_t rows = video.ui32Height / 16;
    const std::uint32_t fromTop[2] = {0, video.ui32Width * ((rows & ~3u) + lastGroup[rows % 4]) *
                                             BitDepth()};
    // A resumed run goes on from reconstructionResume; the offsets computed here fit only a run
    // from the top.
    programReconstruction(picture, Layout(), run.IsRestart() ? reconstructionResume : fromTop);
    if (const std::uint32_t stride = LowBitsStride())
        openChannel(dma::reconChromaLsb, picture.reconstructedChromaLsb, stride);
}

// The flags and denominators are written for each run, but the weights only for slots in use.
void CHEVCController::SetWeights(const Run& run) const {
    const MIREL_PRED_WEIGHT_TABLE& wp = run.slice->wp;
    hw::write(reg::hevc::weighting,
              reg::hevc::weightedPred(pps.weighted_pred_flag != 0) |
                  reg::hevc::weightedBipred(pps.weighted_bipred_flag != 0) |
                  reg::hevc::lumaDenom(wp.luma_log2_weight_denom) |
                  reg::hevc::chromaDenomDelta(asWord(wp.delta_chroma_log2_weight_denom)));
    for (std::uint32_t slot = 0; slot < kSlots; ++slot) {
        const std::uint32_t descriptor = run.refDescriptor[slot];
        if (descriptor == 0) continue;
        hw::writeWords(reg::hevc::weights[slot], weightsInSlot(wp, descriptor).Words());
        hw::write(reg::motion::inverseWeights[slot], inverseWeight(wp, descriptor));
        // Narrowed to 16 bits before the test, so the divisor is what was tested. A factor of 256
        // gives 0x40000 / 256 = 1024, and a factor of 0 gives 0 where the division would have no
        // result.
        const auto inverse = static_cast<std::int16_t>(inverseFactor(wp, descriptor));
        hw::write(reg::decision::satdScaling + 4 * slot, inverse ? asWord(0x40000 / inverse) : 0);
    }
}
