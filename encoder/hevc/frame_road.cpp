// An H.265 frame's way through the pipe.

#include "encoder/hevc/CHEVCController.h"

#include "arch/processor.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/control/MappedMemory.h"
#include "encoder/hevc/parameter_dump.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <utility>

namespace reg = encoder_reg;

namespace {

/// Primes the reconstruction stage before a stream's first frame.
void RcrFifoPush() {
    constexpr std::uint32_t unit = reg::mcpu::units[reg::mcpu::rcr5].registers;
    static constexpr hw::Word words[] = {
        {0x137000C, 1}, {0x1370208, 2},          {0x13709F8, 11}, {0x1374304, 0},
        {0x13743B0, 0}, {0x13743B4, 0xF0000000}, {0x1370200, 1},
    };
    encoderDebug("+ CHEVCController::RcrFifoPush\n");
    hw::writeAll(words);
    hw::write(unit + reg::mcpu::request, reg::mcpu::fifoPush);
    // Blocks until the status word shows the push. The write after it may come only then, as it
    // touches the same status word.
    while (!(hw::read(unit + reg::mcpu::status) & reg::mcpu::fifoPush))
        arch::relax();
    hw::write(unit + reg::mcpu::status, ~0u);
    encoderDebug("- CHEVCController::RcrFifoPush\n");
}

/// The reference patterns may ask for more pictures than the pipe has slots.
void LeaveOutWhatHasNoSlot(HEVC_SLICE_HEADER_PARAMS& slice) {
    // Both counts are taken anew in each round. List 1 gives way first, down to one entry, and
    // only then list 0, so the nearest pictures of list 0 last longest. With four slots, 3 + 3
    // references become 3 + 1.
    for (std::uint32_t l1;
         (l1 = ReferenceCount(slice, 1)) + ReferenceCount(slice, 0) > reg::referenceSlots;)
        --(l1 > 1 ? slice.num_ref_idx_l1_active_minus1 : slice.num_ref_idx_l0_active_minus1);
}

} // namespace

// --- rows and slices ---

std::uint32_t CHEVCController::ContextHeight(const MIREL_CONTEXT_PARAMS& asked) const {
    constexpr std::uint32_t least = 8, most = 508; // the units count a run's rows in nine bits
    // A height of 0, or one that reaches the picture's, means one run for the whole picture. For a
    // picture of 68 rows, 0 gives 68 and 4 is raised to 8.
    const std::uint32_t height = video.bContextRows ? contextHeightMB : asked.context_height_in_mb;
    return std::max(height == 0 || height >= picHeightInMb ? picHeightInMb : std::min(height, most),
                    least);
}

std::uint32_t CHEVCController::RunRows(std::uint32_t startRow, std::uint32_t contextHeight) const {
    // At least 8 rows even where fewer are left, so a run may reach past the picture's end.
    // Callers therefore compare its end with >= and not with ==.
    return std::max(contextRows(picHeightInMb, startRow, contextHeight), 8u);
}

/// Only the sub-processors' blocks tell the hardware of slices: without them a run is a segment.
SliceLayout CHEVCController::Slices(const Run& run) const {
    if (!bUseMcpuController) return {.widthInCtbs = WidthInCtbs()};
    const HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    return {.widthInCtbs = WidthInCtbs(),
            .map = run.sliceCount > 1 ? slice.slices_map_rows : nullptr,
            .rowsPerEntry = RowsPerMapEntry(),
            .rowsPerSegment = slice.rowsPerSegment,
            .blocksPerSegment = slice.sliceInsertionCtuNum};
}

std::uint32_t CHEVCController::SliceAt(const HEVC_SLICE_HEADER_PARAMS& slice,
                                       std::uint32_t macroblockRow) const {
    // An entry covers RowsPerMapEntry() rows of coding tree blocks, each two macroblock rows high,
    // hence the division by 2. The row is limited first because the last one the hardware reports
    // may lie below the picture.
    return slice
        .slices_map_rows[std::min(macroblockRow, picHeightInMb - 1) / 2 / RowsPerMapEntry()];
}

void CHEVCController::ChooseSlices(Run& run) const {
    HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    slice.slices_map_in_use = std::ranges::any_of(slice.slices_map_rows, std::identity());
    const std::uint32_t perSlice = slice.sliceInsertionCtuNum;
    // With a fixed number of blocks per slice the division rounds up: 60 x 34 = 2040 blocks at 500
    // each give 2039 / 500 + 1 = 5 slices. Otherwise the map decides, and its entries must count
    // up from 0, since the last row's number plus one is taken as the total.
    run.sliceCount = perSlice ? (WidthInCtbs() * HeightInCtbs() - 1) / perSlice + 1
                              : SliceAt(slice, picHeightInMb - 1) + 1;
}

// --- a frame's preparation ---

/// B frames whose closing frame was lost are passed by the IDR frame that follows it. Nothing that
/// is shown before an IDR frame can be coded behind it.
bool CHEVCController::IsOvertaken(const _sMIRELFrameInfo& frame) const {
    const std::uint32_t idr = EncCommParams.hevc.pass[EncCommParams.dpbPassIndex].idrBase;
    const bool isB =
        frame.frameType == FRAME_TYPE_B || frame.frameType == FRAME_TYPE_B_NON_REFERENCE;
    // The signed view of the difference keeps the order right when the frame numbers wrap around.
    // Frame 7 against an IDR base of 8 gives -1 and is overtaken; frame 9 gives 1 and is not.
    return isB && static_cast<std::int32_t>(frame.frameNumber - idr) < 0;
}

/// Makes the frame the context's. False for one that neither search nor pipe can take.
bool CHEVCController::TakeFrame(const sCmdInformation& request, std::uint32_t context) {
    constexpr std::uint32_t highestTemporalId = 6, nonReferenceLimit = 16;
    HEVC_SLICE_HEADER_PARAMS& slice = request.Encode().hevc.slice;
    const MIREL_PICMGMT_PARAMS& picture = request.Encode().hevc.picture;
    auto& [frame, references] = EncCommParams.contexts[context];
    frame = picture.FrameInfo();
    if (hierarchicalMode != HIERARCHY_NONE) {
        frame.temporalId = request.temporalId;
        frame.hierarchyLevel = request.virtualTemporalId;
    }
    // An IDR frame ends the wait before it has passed the checks below. If it fails them,
    // RefuseFrame starts the wait again for a hierarchy.
    if (frame.frameType == FRAME_TYPE_IDR)
        CurrentPass().awaitsIdr = false;
    else if (ManagesPictures() && (CurrentPass().awaitsIdr || IsOvertaken(frame)))
        return false;
    if (!IsSound(picture) || !staticAreas.Accepts(picture) ||
        picture.regionCount > picture.kMaxRegions || slice.temporal_id > highestTemporalId)
        return false;
    // The host's map is replaced so that the slice number rises every contextHeightMB rows. With 8
    // rows and one block row per entry, entries 0 to 3 get 0 and entries 4 to 7 get 1. This needs
    // a contextHeightMB of at least 2.
    if (video.bContextRows)
        for (std::uint32_t entry = 0; entry < std::size(slice.slices_map_rows); ++entry)
            slice.slices_map_rows[entry] =
                static_cast<std::uint8_t>(entry * RowsPerMapEntry() / (contextHeightMB / 2));
    // With managed pictures the references aren't known yet; ChooseReferences picks them and
    // checks the slots later. Below, the host's slice header already names them.
    if (ManagesPictures()) return isKnownType(frame.frameType);

    frame.temporalId = static_cast<std::uint16_t>(slice.temporal_id);
    // In H.265 the even NAL unit types below 16 are pictures that no other picture of their
    // temporal sub-layer refers to.
    references.nonReference =
        slice.nal_unit_type < nonReferenceLimit && slice.nal_unit_type % 2 == 0;
    return HasSlotsForReferences(slice);
}

/// The frames of a hierarchy are counted from the IDR frame before them. Without it a decoder would
/// take them for earlier ones.
void CHEVCController::RefuseFrame(StageRecord& request) {
    // From here TakeFrame turns away everything but an IDR frame where pictures are managed,
    // because frames counted from the refused one would have no valid start.
    if (hierarchicalMode != HIERARCHY_NONE &&
        request.Encode().hevc.picture.sFrameInfo.frameType == FRAME_TYPE_IDR)
        CurrentPass().awaitsIdr = true;
    request.status = MIREL_STATUS_INVALID_PARAMETERS;
}

bool CHEVCController::ChooseReferences(const sCmdInformation& request, const Run& run) {
    const Pass& pass = CurrentPass();
    MIREL_PICMGMT_RC_UPDATE_DATA update = run.picture->RateControlUpdate();
    const MirelStatus status =
        referenceSets.PrepareFrame(EncCommParams, *pDpb,
                                   {.context = pipeContext,
                                    .refOverrideRequest = request.referenceWord != 0,
                                    .searchedBefore = bLrmeEnabled,
                                    .pps = &pps,
                                    .slice = run.slice,
                                    .sets = run.sets,
                                    .rateControl = rateControl,
                                    .update = &update,
                                    .picture = run.picture,
                                    .currentComplexity = pass.intraCount});
    // Trimming comes before the slot check in the return statement, so a pattern with too many
    // references is shortened rather than refused.
    if (status == MIREL_STATUS_SUCCESS) LeaveOutWhatHasNoSlot(*run.slice);
    const auto& [frame, references] = EncCommParams.contexts[pipeContext];
    encoderDebug("pPicParams->sFrameInfo.PicOrderCntVal %d\n", frame.PicOrderCntVal);
    const auto& colocated = run.slice->collocated_from_l0_flag ? references.l0 : references.l1;
    // A 0 here, as for each intra frame, is also what BeginFrame looks at when it switches off
    // temporal motion prediction for the other frames.
    run.picture->coLocatedSource = run.IsIntra() ? 0 : pDpb->MotionDataOf(colocated[0].buffers);
    return status == MIREL_STATUS_SUCCESS && HasSlotsForReferences(*run.slice) &&
           (run.IsIntra() || references.l0[0].buffers.luma != 0);
}

/// Keeps the references up to this index. The host's motion data may be those of a picture that is
/// left out, which no header can name: then the frame does without any.
void CHEVCController::ShortenList(HEVC_SLICE_HEADER_PARAMS& slice, std::uint32_t list,
                                  std::int32_t last) {
    (list ? slice.num_ref_idx_l1_active_minus1 : slice.num_ref_idx_l0_active_minus1) = last;
    // A P slice has no list 1, so its co-located picture is in list 0 whatever the flag says.
    const bool isInL1 = slice.slice_type == SLICE_TYPE_B && !slice.collocated_from_l0_flag;
    if (isInL1 == (list == 1) && slice.collocated_ref_idx > asWord(last))
        slice.slice_temporal_mvp_enabled_flag = 0;
}

/// Four references in four small windows pay only when there are four.
std::uint32_t CHEVCController::ChooseSearchRange(HEVC_SLICE_HEADER_PARAMS& slice) const {
    const bool isInPyramid = hierarchicalMode != HIERARCHY_NONE && slice.slice_type == SLICE_TYPE_B;
    const std::uint32_t range = isInPyramid ? 0 : video.search_range;
    const std::uint32_t l0 = ReferenceCount(slice, 0), l1 = ReferenceCount(slice, 1);
    if (range != kFourReferences || l0 + l1 == kSlots) return range;
    // Three references always come down to two: 1 + 2 and 2 + 1 become 1 + 1, and 3 + 0 becomes 2
    // + 0. This changes the slice header, so FillSlots and ChooseWeights must run after it.
    if (l0 + l1 == 3) ShortenList(slice, l1 == 2, l0 == 3 ? 1 : 0);
    return 0;
}

/// False for a QP that the tables don't have.
bool CHEVCController::ChooseQp(Run& run) {
    HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    Pass& pass = CurrentPass();
    const _sMIRELFrameInfo& frame = EncCommParams.contexts[pipeContext].frame;
    const std::uint32_t highest = 51 + QpBdOffset();
    // The QP scale here starts at 0 and includes the bit depth's offset. With an offset of 12 and
    // init_qp_minus26 of 0, highest is 63 and neutral is 38, so a rate control QP of 70 is capped
    // to 63 and coded as a delta of 25.
    const std::int32_t neutral = 26 + pps.init_qp_minus26 + static_cast<std::int32_t>(QpBdOffset());
    if (ManagesPictures()) {
        // The layer must be set first, since RateControl isn't told of it in its arguments.
        if (hierarchicalMode != HIERARCHY_NONE)
            rateControl->updateTempID(frame.temporalId, frame.hierarchyLevel);
        const std::uint32_t qp =
            rateControl->RateControl({.isNotB = slice.slice_type != SLICE_TYPE_B,
                                      .sliceType = static_cast<SliceType>(slice.slice_type),
                                      .encodeOrder = run.encodeOrder,
                                      .displayOrder = frame.frameNumber,
                                      .useIntraQpForAll = video.rc.bQPModOption != 0,
                                      .dSSD = pass.distortion});
        slice.slice_qp_delta = static_cast<std::int32_t>(std::min(qp, highest)) - neutral;
    } else if (video.HierParam1 != 0) {
        // TakeFrame has put the slice's temporal_id there, so each temporal layer is coded one QP
        // step above the one below it.
        slice.slice_qp_delta = frame.temporalId;
    }
    // Without rate control the delta may be the host's own, so the sum is formed in 64 bits, where
    // no 32-bit value can overflow it before the range check.
    const std::int64_t qp = std::int64_t{neutral} + slice.slice_qp_delta;
    if (qp < 0 || qp > highest) return false;
    run.qp = static_cast<std::uint32_t>(qp);
    // Happens only after the check, so a refused QP doesn't replace the last one used. The old
    // value is kept as the pass's previousQp.
    pass.previousQp = std::exchange(EncCommParams.currentQp[EncCommParams.lookAheadPassRcIndex],
                                    static_cast<std::uint8_t>(qp));
    return true;
}

/// From the search's histograms, for the references that the pipe really has. A frame has one table
/// for all its runs, so one that the search hasn't seen whole gets weights that change nothing.
void CHEVCController::ChooseWeights(const Run& run) const {
    HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    if (!bLrmeEnabled || run.IsIntra()) return;
    const auto type = static_cast<SliceType>(slice.slice_type);
    const std::int32_t l0 = slice.num_ref_idx_l0_active_minus1,
                       l1 = slice.num_ref_idx_l1_active_minus1;
    if (video.LowResOption &&
        (type == SLICE_TYPE_B ? pps.weighted_bipred_flag : pps.weighted_pred_flag)) {
        const ReferenceFrameInfoData& chosen = EncCommParams.contexts[pipeContext].references;
        // The histogram slot of a reference: the identifier stored with it where pictures are
        // managed, else the position that the host gave.
        const auto slotOf = [&](std::uint32_t list, std::uint32_t i) {
            return ManagesPictures()
                       ? static_cast<std::uint32_t>((list ? chosen.l1 : chosen.l0)[i].identifier)
                       : run.picture->referencePositions[list][i];
        };
        // Only the first two references of list 0 and the first of list 1 are looked up.
        const std::uint32_t refHistSlot[] = {slotOf(0, 0), slotOf(0, 1), slotOf(1, 0)};
        WeightedPrediction::initWeights(slice.wp, l0, l1);
        if (search.startRow == 0)
            weightedPrediction[search.pass]->computeWeights(
                BitDepth(), false, refHistSlot, search.curHistSlot, slice.wp, l0, l1, type);
    }
    WeightedPrediction::finalizeWeightsSEs(slice);
}

bool CHEVCController::BeginFrame(const sCmdInformation& request, Run& run) {
    sCMirelCmdHevcEncode& command = request.Encode().hevc;
    Pass& pass = CurrentPass();
    run = {.picture = &command.picture,
           .slice = &command.slice,
           .sets = &command.rps,
           .encodeOrder = pass.pipedFrames,
           .contextHeight = ContextHeight(command.context)};
    // Both are opened before anything can fail. On false ProcessPipeStart calls RefuseFrame on
    // both, so an early return below needs no clean-up of its own.
    if (pDpb) {
        pDpb->BeginFrame(EncCommParams.dpbPassIndex);
        referenceSets.BeginFrame(EncCommParams);
    }
    if (!TakeFrame(request, pipeContext)) return false;
    if (ManagesPictures() && !ChooseReferences(request, run)) return false;
    HEVC_Slice(command.slice).inferAbsentFields(sps, pps); // which depend on the slice's type
    // The pipe knows the picture's chroma offsets only.
    command.slice.slice_cb_qp_offset = command.slice.slice_cr_qp_offset = 0;
    // A decoder must not take over motion that the pipe hasn't got.
    if (!run.IsIntra() && command.picture.coLocatedSource == 0)
        command.slice.slice_temporal_mvp_enabled_flag = 0;
    if (!ChooseQp(run)) return false;
    // May drop references, so it goes before the slots are filled and the weights are computed;
    // both must see the final counts.
    run.searchRange = ChooseSearchRange(command.slice);
    run.refDescriptor = FillSlots(command.slice, run.searchRange);
    ChooseWeights(run);
    const MIREL_PRED_WEIGHT_TABLE& wp = command.slice.wp;
    // The chroma denominator is coded as a difference from the luma one, so the sum is the real
    // chroma exponent.
    codeNeutralWeights(command.slice,
                       wp.luma_log2_weight_denom + wp.delta_chroma_log2_weight_denom);
    ChooseSlices(run);
    regions = scaleRegions(command.picture, video.ui32Width, video.ui32Height);
    if (!bLrmeEnabled) bGlobalMotion = command.picture.bGlobalMotion;
    TakeWorkingBuffers(command.picture);

    // The transcode stage may still be counting the frame before.
    rcStatsParam.bitsFromTranscode = std::exchange(rcStatsParam, {}).bitsFromTranscode;
    // The sums are cleared here and not in ResumeFrame, because the runs of one frame add up in
    // them.
    pass.varianceSum = 0;
    sums = {};
    return true;
}

/// A run that begins where the host's map didn't expect one begins a slice, unless the host has
/// fixed their number.
void CHEVCController::ResumeFrame(Run& run, std::uint32_t before) {
    // A later run of a frame may use another pipe context, so the state of the run before is
    // copied into the current one.
    run = runs[before];
    EncCommParams.contexts[pipeContext] = EncCommParams.contexts[before];
    ++run.sliceCount;
    HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    if (encode_row_init % run.contextHeight == 0 ||
        (slice.slice_count != 0 && slice.slice_count != ~0u))
        return;
    // Everything from this row to the picture's end gets the number after that of the row above.
    // With one block row per entry, a restart at row 24 below slice 0 sets entries 12 and up to 1.
    // A later unexpected restart splits the remainder again.
    std::ranges::fill(
        std::span(slice.slices_map_rows).subspan(encode_row_init / 2 / RowsPerMapEntry()),
        static_cast<std::uint8_t>(SliceAt(slice, encode_row_init - 1) + 1));
    slice.slices_map_in_use = 1;
}

/// Whether the units are set up for such a frame already. The scaling weights come with the
/// parameter set.
bool CHEVCController::IsLikePrevious(const Run& run) const {
    // The comparison is with the run that was set up last, which ProcessPipeStart records after
    // this test.
    return run.picture->codingMode == previous.codingMode &&
           run.picture->mergeOption == previous.mergeOption &&
           run.slice->slice_pic_parameter_set_id == previous.slice_pic_parameter_set_id &&
           PipeSlice(*run.slice) == previous.slice;
}

/// For a frame that the units are set up for.
bool CHEVCController::TakesFastPath(const Run& run) const {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    // The caller must have checked IsLikePrevious as well. Both this frame and the last one have
    // to be P frames, and a run that resumes a frame doesn't qualify.
    return picture.bAllowPipe4PFrame && !bNoMcpuMode && !bLrmeEnabled && !run.IsRestart() &&
           picture.sFrameInfo.frameType == FRAME_TYPE_P && previous.frameType == FRAME_TYPE_P &&
           run.searchRange != kAroundGlobalMotion && !bGlobalMotion;
}

// --- the pipe ---

void CHEVCController::ProcessPipeStart(void* record) {
    auto& request = *static_cast<StageRecord*>(record);
    const sCMirelCmdHevcEncode& command = request.Encode().hevc;
    const MIREL_PICMGMT_PARAMS& picture = command.picture;
    encoderDebug(" + CHEVCController::ProcessPipeStart thread :%ld pipe_context_id %d\n",
                 long{encoderTaskId()}, request.context);
    // A primed pipe never counts as set up, so isSetUp below excludes it and the full path is
    // taken.
    const bool primes =
        !bNoMcpuMode && (picture.sFrameInfo.frameNumber == 0 || picture.bFirstFrame);
    if (primes) RcrFifoPush(); // which also leaves other settings there
    // Must come before BeginFrame and its helpers, which reach the pass's state through
    // CurrentPass().
    SelectPass(picture);
    encoderDebug("laDebug: ProcessPipeStart EncCommParams.lookAheadPassRcIndex %d\n",
                 EncCommParams.lookAheadPassRcIndex);
    const std::uint32_t before = std::exchange(pipeContext, request.context);
    if (!bLrmeEnabled) search.context = pipeContext;
    Run& run = runs[pipeContext];
    // A row other than 0 was left by ProcessPipeDone when the last run ended inside its frame. The
    // request then continues that frame, and its QP, references and weights aren't chosen again.
    if (encode_row_init != 0) {
        encoderDebug("restart frame contextID %d encode_row_init %d force_context_stop %d "
                     "context_height_in_mb %d picHeightInMb %d\n",
                     pipeContext, encode_row_init, command.context.force_context_stop,
                     runs[before].contextHeight, picHeightInMb);
        ResumeFrame(run, before);
    } else if (!BeginFrame(request, run)) {
        if (pDpb) {
            pDpb->RefuseFrame();
            referenceSets.RefuseFrame(EncCommParams);
        }
        search.startRow = 0; // it won't go on with this frame either
        std::ranges::fill(search.counters[search.frames % 4], 0);
        return RefuseFrame(request);
    }
    if (video.verbose) DebugEncode(video.verbose, command.slice, rps);
    run.startRow = encode_row_init;
    run.rows = RunRows(run.startRow, run.contextHeight);
    // A forecast only: ProcessPipeDone replaces it with what the hardware really reached. For 68
    // rows, a run of 8 from row 64 ends at 72 and counts as the last.
    run.frameDone = run.startRow + run.rows >= picHeightInMb;

    const bool isSetUp = request.continuation && !primes && IsLikePrevious(run);
    const bool bPipe4PFrame = isSetUp && TakesFastPath(run);
    run.holdsSettings = isSetUp && video.rc.ui32IdrPeriod == 1 && !picture.bFullReset;
    // Recorded only now, because IsLikePrevious and TakesFastPath have just compared the run with
    // the old values. Any earlier, the frame would be compared with itself.
    previous = {picture.sFrameInfo.frameType, picture.codingMode, picture.mergeOption,
                command.slice.slice_pic_parameter_set_id, PipeSlice(command.slice)};

    // The sub-processors are halted while the pipe is reset, initialised after it, and started
    // last, when the run's settings are in place.
    if (Mcpus()) Mcpus()->WriteMCPUCtrl(false, reg::mcpu::halt);
    ResetPipe(bPipe4PFrame || run.holdsSettings);
    if (Mcpus()) Mcpus()->WriteMCPUCtrl(false, reg::mcpu::initialise);
    if (bPipe4PFrame)
        setPipe4PFrame(run);
    else
        setPipe(run);
    if (Mcpus()) Mcpus()->Start(false, video.rc.bQPModOption, video.bPipeStartOption);
    encoderDebug(" - CHEVCController::ProcessPipeStart\n");
}

void CHEVCController::ProcessPipeDone() {
    encoderDebug("+ CHEVCController::ProcessPipeDone thread:%ld, contextID:%d\n",
                 long{encoderTaskId()}, pipeContext);
    PrintPipeCRCs(1);
    Run& run = runs[pipeContext];
    // The stages share the pass selection and another one may have changed it since the start, so
    // it is set again before CurrentPass() is used.
    SelectPass(*run.picture);
    const std::uint32_t lastRow = reg::dma::source::lastRow.of(hw::read(reg::dma::pipeProgress));
    // Rounds up to a whole coding tree block of two macroblock rows: a last row of 14 or 15 both
    // give 16 as the next.
    const std::uint32_t nextRow = (lastRow | 1) + 1;
    run.frameDone = nextRow >= picHeightInMb;
    encoderDebug("ProcessPipeDone currMbRow %d pic_height_in_mbs %d frame_done %d\n", lastRow,
                 picHeightInMb, run.frameDone);
    hw::readWords(reg::dma::reconLuma + reg::dma::recon_luma::resume, reconstructionResume);

    bool isReached = CollectDataFromCpus(run);
    // The &= makes sure that this call happens even when the one before reported a failure; &&
    // would skip it.
    isReached &= stitchColoData(run);
    encoderDebug(run.frameDone ? "frame done!\n" : "frame not done!\n");
    // This is how the next ProcessPipeStart learns whether to begin a frame or to resume this one.
    encode_row_init = run.frameDone ? 0 : nextRow;
    if (run.frameDone) {
        Pass& pass = CurrentPass();
        // Counted once a frame and not once a run. BeginFrame takes the number as the next frame's
        // encodeOrder, and ChooseReferences hands intraCount on as its complexity.
        ++pass.pipedFrames;
        pass.intraCount = rcStatsParam.intraCount;
        if (ManagesPictures() && video.rc.bUseCAVLCBits) ProcessRateControlAccumulateBits();
    }
    const std::uint32_t slice = SliceAt(*run.slice, lastRow);
    encoderDebug("PipeDone: currCtuRow = %d, curr_slice_number = %d \n", lastRow / 2, slice);
    Report(STAGE_PIPE, {.frameNumber = run.FrameNumber(),
                        .frameDone = run.frameDone,
                        .error = isReached ? MIREL_STATUS_SUCCESS : MIREL_STATUS_INVALID_PARAMETERS,
                        .lrmeDone = bLargeFrame,
                        .slice = slice});
    encoderDebug("- CHEVCController::ProcessPipeDone thread:%ld\n", long{encoderTaskId()});
}

// --- rate control ---

bool CHEVCController::IsDataRateLimitMode() {
    // With bUseCAVLCBits the rate control is fed right after the pipe from an estimate, and no
    // frame is dropped on the strength of that.
    return video.bDataRateLimit && ManagesPictures() && !video.rc.bUseCAVLCBits;
}

/// Once a frame: after the pipe with bUseCAVLCBits, else after the transcode stage.
void CHEVCController::ProcessRateControlAccumulateBits() {
    encoderDebug("+ CMIRELController::ProcessRateControlAccumulateBits\n");
    const bool isEstimate = video.rc.bUseCAVLCBits;
    // The frame in question is the pipe's when the bits are estimated and the transcode stage's
    // when they are final; the two contexts may differ.
    const Run& run = runs[isEstimate ? pipeContext : transcodeContext];
    SelectPass(*run.picture);
    rcStatsParam.statisticsMode = isEstimate ? STATISTICS_ESTIMATE_CAVLC : STATISTICS_FINAL_CAVLC;
    rateControl->Accumulate(static_cast<SliceType>(run.slice->slice_type), run.encodeOrder,
                            run.FrameNumber(), rcStatsParam);
    if (IsDataRateLimitMode()) HandleDPBForFrameDrop(run);
    encoderDebug("- CMIRELController::ProcessRateControlAccumulateBits\n");
}

/// No later frame has been prepared: such sessions have one frame in the hardware at a time.
void CHEVCController::HandleDPBForFrameDrop(const Run& run) {
    // Reads the flag after Accumulate has taken in this frame's bits, so the order in
    // ProcessRateControlAccumulateBits matters. Intra frames are never dropped.
    isFrameDropped = video.rc.bUseFrameDrop && !run.IsIntra() &&
                     rateControl->Pass(EncCommParams.lookAheadPassRcIndex).dropFlag;
    if (isFrameDropped)
        if (const Mapped<CODED_DATA_HDR> header{run.picture->sOutput.CodedDataHeader})
            header->frameType = FRAME_TYPE_DROPPED;
    // Runs for kept frames too, with the flag false. All the bookkeepers must get the same answer,
    // or their views of the stored pictures would drift apart.
    referenceSets.Bookkeeping(EncCommParams, isFrameDropped);
    pDpb->DPBContextBookkeeping(isFrameDropped);
    if (pLrmeDpb) pLrmeDpb->DPBContextBookkeeping(isFrameDropped);
}
