// The low-resolution search of an H.265 frame: a stage of its own, or started by the pipe.

#include "encoder/hevc/CHEVCController.h"

#include "encoder/hevc/cost_tables.h"
#include "encoder/print.h"
#include "encoder/references/hevc_slice_preparation.h"
#include "encoder/window.h"

#include <algorithm>

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;

namespace {

/// What a vector costs, in three ranges.
void setVectorCosts(std::uint32_t ME_LowResLambda, std::uint32_t qp) {
    const std::uint32_t lambda = ME_LowResLambda * hevc_cost::searchScale(qp);
    const std::uint32_t a = (lambda + 512) >> 10 & 0xFF, b = (lambda / 2 + 512) >> 10 & 0x1FF,
                        c = ((lambda << 5 & 0x7FFFF80) + 0x10000) >> 17 & 0x3FF;
    const auto cost = [](std::uint32_t x, std::uint32_t mask) {
        return ((11 * x + 8) & mask) << 12 | (x + 8) >> 4;
    };
    for (std::uint32_t kind = 0; const std::uint32_t word : {a | b << 8 | c << 17, cost(a, 0x3FF),
                                                             cost(b, 0x7FF), cost(c, 0xFFF)})
        hw::fill(reg::lrme::lambdas[reg::referenceSlots * kind++], reg::referenceSlots, word);
}

/// A result channel hangs at the end of a transfer of an odd number of 64-byte units that its
/// divisor doesn't divide, unless the buffer begins at an odd one. Answers what to add to the
/// address.
std::uint32_t avoidHang(std::uint32_t units, std::uint32_t divisor, const char* indent) {
    if (divisor != 0 && units % divisor == 0) {
        encoderDebug("  PASS case.\n");
        return 0;
    }
    if (units % 2 == 0) {
        encoderDebug(" HANG case. Program Base Address to an even 64B alignment (BaseAddr[6] == 0) "
                     "to work around.\n");
        return 0;
    }
    encoderDebug(
        "%s HANG case. Program BaseAddr to an odd 64B alignment (BaseAddr[6] == 1) to work "
        "around.\n",
        indent);
    return 64;
}

std::uint32_t scaledStride(std::uint32_t width) { return roundUp(4 * roundUp(width, 32), 256); }

} // namespace

std::uint32_t CHEVCController::SearchResultSize() const {
    return roundUp(96 * WidthInCtbs(), 64) * ((HeightInCtbs() + 1) / 2);
}

/// Even channels have the even rows of coding tree blocks, odd channels the odd ones.
std::array<std::uint32_t, 8>
CHEVCController::SearchResults(const MIREL_PICMGMT_PARAMS& picture) const {
    const std::uint32_t rowUnits = (96 * WidthInCtbs() + 63) / 64, divisor = rowUnits & 0x7F;
    encoderDebug("EVEN-NUMBERED DMA CHANNELS\n");
    const std::uint32_t even = avoidHang(rowUnits * ((HeightInCtbs() + 1) / 2), divisor, "");
    encoderDebug("ODD-NUMBERED DMA CHANNELS\n");
    const std::uint32_t odd = avoidHang(rowUnits * (HeightInCtbs() / 2), divisor, " ");

    std::array<std::uint32_t, 8> addresses = std::to_array(picture.lowResolutionResults);
    for (std::uint32_t k = 0; k < addresses.size(); ++k)
        if (addresses[k] != 0) addresses[k] += k % 2 ? odd : even;
    return addresses;
}

// --- a frame's preparation ---

/// False for a frame that has to refer to others and finds none: then its record doesn't say where
/// the scaled picture goes, either.
bool CHEVCController::ManageLrmeDPB(MIREL_PICMGMT_PARAMS& picture) {
    encoderDebug(" + CHEVCController::ManageLrmeDPB\n");
    auto& [frame, references] = EncCommParams.contexts[search.context];
    const Pass& pass = CurrentPass();
    MIREL_PICMGMT_RC_UPDATE_DATA update = picture.RateControlUpdate();
    int leftOut = 0;
    std::int32_t firstReference = 0;
    bool found[2] = {};
    references = {};
    pLrmeDpb->SelectPass(EncCommParams.dpbPassIndex);
    const std::uint32_t first =
        pLrmeDpb->ManageLrmeDPBBuffer({{.rateControl = rateControl,
                                        .frame = &frame,
                                        .update = &update,
                                        .result = &references,
                                        .picture = &picture,
                                        .idrPeriod = video.rc.ui32IdrPeriod,
                                        .passIndex = EncCommParams.lookAheadPassRcIndex,
                                        .currentComplexity = pass.intraCount},
                                       &leftOut,
                                       &firstReference},
                                      found);
    encoderDebug(" - CHEVCController::ManageLrmeDPB\n");
    return first != NO_REFERENCE || frame.frameType == FRAME_TYPE_I ||
           frame.frameType == FRAME_TYPE_IDR;
}

bool CHEVCController::BeginSearch(const sCmdInformation& request) {
    HEVC_SLICE_HEADER_PARAMS& slice = request.Encode().hevc.slice;
    MIREL_PICMGMT_PARAMS& picture = request.Encode().hevc.picture;
    if (!TakeFrame(request, search.context)) return false;
    if (ManagesPictures()) {
        MIREL_HEVC_Update_POClsb_SliceType(EncCommParams, slice, search.context, hierarchicalMode,
                                           16u << sps.log2_max_pic_order_cnt_lsb_minus4);
        // The low bits are all that the search needs; the pipe works out the rest.
        EncCommParams.contexts[search.context].frame.PicOrderCntVal =
            static_cast<std::int32_t>(slice.slice_pic_order_cnt_lsb);
        if (!ManageLrmeDPB(picture) ||
            PrepareHevcSliceHeaderForSearch(EncCommParams, &pps, &slice, search.context,
                                            video.bFrameTypeOption) != 0 ||
            !HasSlotsForReferences(slice))
            return false;
    }

    // The motion of the whole picture is looked for in the first reference of each list.
    bGlobalMotion = bGlobalMotion || picture.bGlobalMotion;
    if (bGlobalMotion && slice.num_ref_idx_l0_active_minus1 > 0) ShortenList(slice, 0, 0);
    // Where the firmware chooses the pipe's references, there will be as many as last time.
    const std::uint32_t searchRange = video.search_range == kFourReferences && ManagesPictures()
                                          ? runs[pipeContext].searchRange
                                          : ChooseSearchRange(slice);
    // The firmware's own QPs have the bit depth's offset already.
    const std::int64_t qp = std::int64_t{slice.slice_qp_delta} + pps.init_qp_minus26 + 26 +
                            (ManagesPictures() ? 0 : QpBdOffset());
    AimSearch(slice, picture, FillSlots(slice, searchRange), searchRange,
              static_cast<std::uint8_t>(qp));
    return true;
}

/// The pipe may give the picture's record other references before the search is through with it.
void CHEVCController::AimSearch(const HEVC_SLICE_HEADER_PARAMS& slice,
                                const MIREL_PICMGMT_PARAMS& picture, const ReferenceWords& slots,
                                std::uint32_t searchRange, std::uint32_t qp) {
    search.slice = &slice;
    search.sliceType = slice.slice_type;
    search.searchRange = searchRange;
    search.qp = qp;
    search.curHistSlot = slice.slice_pic_order_cnt_lsb % WeightedPrediction::slots;
    search.scaled = picture.reconstructedLowResolution;
    search.refCtrl = slots;
    for (std::uint32_t slot = 0; slot < kSlots; ++slot)
        search.references[slot] = (reg::reference::list.of(slots[slot]) ? picture.l1 : picture.l0)
                                      .lowResolution[reg::reference::index.of(slots[slot])];
}

// --- registers ---

void CHEVCController::SetSearchReferences() const {
    for (std::uint32_t slot = 0; slot < kSlots; ++slot) {
        const std::uint32_t word = search.refCtrl[slot], channel = dma::lrmeReference[slot];
        if (!reg::reference::active.of(word)) continue;
        encoderDebug("HEVC COMMON:: low_res_ref_addr_luma[%d][%d]:%08x\n",
                     reg::reference::list.of(word), reg::reference::index.of(word),
                     search.references[slot]);
        if (HasResults(search.refCtrl, slot))
            hw::write(reg::lrme::references[slot], reg::reference::valid);
        hw::write(channel, dma::enabled | dma::attributes(lowResolutionDmaAttributes));
        hw::write(channel + dma::address, search.references[slot]);
        hw::write(channel + dma::stride, scaledStride(video.ui32Width));
        // Weights that follow from this search can't be known yet.
        const bool isUnweighted = bLrmeEnabled && video.LowResOption;
        hw::write(reg::lrme::inverseWeights[slot],
                  isUnweighted ? 1024 : inverseWeight(search.slice->wp, word));
    }
}

/// Each reference has two result channels. A resumed run goes on where the last one stopped.
void CHEVCController::SetSearchResults(const MIREL_PICMGMT_PARAMS& picture) const {
    const std::uint32_t size = SearchResultSize();
    for (std::uint32_t k = 0; const std::uint32_t address : SearchResults(picture)) {
        const std::uint32_t channel = dma::lrmeResultsOut[k];
        hw::write(channel + dma::placement, (8 + 8 * k) << 16 | 8);
        hw::write(channel + dma::placement2, 0x2D60004 + (k << 18));
        if (address != 0) hw::write(channel + dma::address, address);
        hw::write(channel + dma::size, size);
        hw::write(channel + 0x24, 0);
        hw::write(channel + dma::contextCount + 4 * search.context, 0);
        hw::write(channel + dma::contextOffset + 4 * search.context,
                  search.counters[search.frames % 4][k]);
        if (HasResults(search.refCtrl, k++ / 2)) hw::write(channel, dma::enabled);
    }
}

/// From the search's own start row on. Without `start` the pipe starts it.
void CHEVCController::setLRME(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t contextHeight,
                              bool start) {
    encoderDebug("+ CHEVCController::setLRME\n");
    if (start) {
        encoderDebug("MIRELCOMMON_LOWRESMECONFIG_SOURCEGO = %x\n", hw::read(reg::lrme::sourceGo));
        resetSearch();
    }
    hw::write(reg::lrme::enable, 1);
    placeSearchChannels();
    hw::write(reg::common::lrmePictureSize, picSizeInMbs);
    hw::write(reg::lrme::pictureSize, picSizeInMbs);
    SetSearchReferences();
    SetSearchResults(picture);

    encoderDebug("setLRME EncCommParams.context_height_in_mb = %d \n", contextHeight);
    const std::uint32_t rows = narrowRows(RunRows(search.startRow, contextHeight));
    hw::write(reg::lrme::startRow, search.startRow);
    hw::write(reg::lrme::rows, rows);
    hw::write(reg::common::startRowByte, search.startRow & 0xFF);
    hw::write(reg::common::rows, rows);
    hw::write(reg::motion::rows + 4, rows);

    programSearchSource(picture, Source());
    hw::write(dma::lrmeSource + dma::source::order, video.LrmeFlags[2] & 3);
    const std::uint32_t stride = scaledStride(video.ui32Width);
    const std::uint32_t scaled = search.scaled ? search.scaled + stride * (search.startRow / 4) : 0;
    encoderDebug("HEVC COMMON:: low_res_scaled_luma_addr :%08x\n", scaled);
    hw::write(dma::lrmeScaled + dma::address, scaled);
    hw::write(dma::lrmeScaled + dma::stride, stride);
    hw::write(dma::lrmeScaled,
              scaled ? dma::enabled | dma::attributes(lowResolutionDmaAttributes) : 0);
    hw::write(dma::lrmeScaled + dma::contextOffset, 0);
    setVectorCosts(video.rc.ME_LowResLambda, search.qp);

    const bool isWide =
        bLrmeEnabled && (bGlobalMotion || search.searchRange == kAroundGlobalMotion);
    const std::uint32_t mode =
        reg::lrme::hevc(1) | reg::lrme::deep((video.input_bitdepth & 0xFF) == 10) |
        reg::lrme::sliceType(search.sliceType) | reg::lrme::searchRange(search.searchRange) |
        (video.LrmeFlags[0] & 0x3Fu) << 21 | (isWide ? 0x103000 : 0x100000);
    hw::write(reg::lrme::mode, mode);
    hw::write(reg::common::lrmeMode, mode);

    hw::set(reg::common::interruptEnable, reg::common::done::lrme);
    if (start) StartSearch();
    encoderDebug("- CHEVCController::setLRME\n");
}

void CHEVCController::StartSearch() const {
    hw::write(reg::common::lrmeStart,
              reg::common::start::run(1) | reg::common::start::context(search.context));
    hw::write(reg::lrme::sourceGo, reg::go);
}

// --- the stage ---

void CHEVCController::ProcessLRMEStart(void* record) {
    auto& request = *static_cast<StageRecord*>(record);
    const sCMirelCmdHevcEncode& command = request.Encode().hevc;
    encoderDebug(" + CMIRELController::ProcessLRMEStart thread :%ld pipe_context_id %d, %d\n",
                 long{encoderTaskId()}, pipeContext, request.context);
    hw::write(reg::common::pipeStart, PipeStartWord(pipeContext, request.context));
    if (bLrmeEnabled) {
        SelectPass(command.picture);
        search.context = request.context;
        search.pass = video.lookaheadDepth != 0 ? EncCommParams.dpbPassIndex : 0;
        if (search.startRow == 0 && !BeginSearch(request)) return RefuseFrame(request);
        setLRME(command.picture, ContextHeight(command.context), true);
    }
    encoderDebug(" - CMIRELController::ProcessLRMEStart\n");
}

/// The hardware counts what fills the scaled picture up to whole blocks as black.
void CHEVCController::processLowResMeStats() {
    constexpr std::uint32_t countBits = 0xFFFFF;
    std::uint32_t lowResHistogram[WeightedPrediction::bins];
    hw::readWords(reg::lrme::histogram.first, lowResHistogram);
    const std::uint32_t width = video.ui32Width / 4, height = video.ui32Height / 4;
    const std::uint32_t padding = roundUp(width, 16) * roundUp(height, 16) - width * height;
    if ((lowResHistogram[0] & countBits) >= padding) lowResHistogram[0] -= padding;
    weightedPrediction[search.pass]->derive_async_wp_params(lowResHistogram, search.curHistSlot,
                                                            BitDepth());
}

void CHEVCController::DetectGlobalMotion() {
    for (std::uint32_t slot = 0; slot < detectors.size(); ++slot) {
        if (!reg::reference::active.of(search.refCtrl[slot])) continue;
        if (!HasResults(search.refCtrl, slot)) {
            detectors[slot] = detectors[0];
            continue;
        }
        GlobalMotionSummary summary = {hw::read(reg::lrme::sumX[slot]),
                                       hw::read(reg::lrme::sumY[slot]),
                                       hw::read(reg::lrme::vectors[slot]),
                                       {}};
        hw::readWords(reg::lrme::candidates[slot].first, summary.candidate);
        _globalMotionDetector_t& detector = detectors[slot];
        detector.picWidth = static_cast<std::int32_t>(roundUp(video.ui32Width, 16));
        detector.picHeight = static_cast<std::int32_t>(roundUp(video.ui32Height, 16));
        detector.searchRangeMode = static_cast<std::int32_t>(search.searchRange);
        load_parameters(detector, summary);
        get_global_mv_params(detector);
    }
}

void CHEVCController::ProcessLRMEDone() {
    encoderDebug("+ CMIRELCommonController::ProcessLRMEDone thread:%ld\n", long{encoderTaskId()});
    const std::uint32_t lastRow = dma::source::lastRow.of(hw::read(dma::lrmeProgress));
    const bool frameDone =
        bLargeFrame ? runs[search.context].frameDone : lastRow == lastSearchRow(picHeightInMb);
    if (bLrmeEnabled) {
        for (std::uint32_t channel = 0;
             std::uint32_t & counter : search.counters[search.frames % 4])
            counter +=
                hw::read(dma::lrmeResultsOut[channel++] + dma::contextCount + 4 * search.context);
        search.startRow = frameDone ? 0 : lastRow + 1;
        if (frameDone) std::ranges::fill(search.counters[++search.frames % 4], 0);
        if (frameDone && video.LowResOption) processLowResMeStats();
        if (bGlobalMotion) DetectGlobalMotion();
    }
    const std::uint32_t slice = SliceAt(*search.slice, lastRow);
    encoderDebug("lrmddone: currCtuRow = %d, curr_slice_number = %d \n",
                 std::min(lastRow, picHeightInMb - 1) / 2, slice);
    Report(STAGE_LRME, {.frameNumber = EncCommParams.contexts[search.context].frame.frameNumber,
                        .frameDone = frameDone,
                        .slice = slice});
}
