// An H.264 frame's way through search and pipe.

#include "encoder/avc/CAVCController.h"

#include "encoder/avc/slice_preparation.h"
#include "encoder/bits/h264_slice_header.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <utility>

namespace reg = encoder_reg;

namespace {

bool isIntraType(std::uint32_t frameType) {
    return frameType == FRAME_TYPE_I || frameType == FRAME_TYPE_IDR;
}

// Widened before the sum, so that an extreme delta in the record can't overflow before IsCodable
// compares the result with 0 to 51.
std::int64_t qpOf(const H264_SLICE_HEADER_PARAMS& slice, const H264_PICTURE_HEADER_PARAMS& pps) {
    return std::int64_t{slice.slice_qp_delta} + pps.pic_init_qp_minus26 + 26;
}

} // namespace

// A short run becomes 6 rows, which can reach below the picture's last row. Both callers here
// allow for that: one loops only up to heightInMbs, the other compares with >=.
std::uint32_t CAVCController::RunRows(std::uint32_t startRow, std::uint32_t contextHeight) const {
    const std::uint32_t rows = contextRows(heightInMbs, startRow, contextHeight);
    return rows < 8 ? 6 : rows;
}

// --- a frame's preparation ---

/// Whether the pipe has a type, a QP and reference slots for it.
bool CAVCController::IsCodable(const H264_SLICE_HEADER_PARAMS& slice) const {
    return HasSlotsForReferences(slice) && qpOf(slice, pps) >= 0 && qpOf(slice, pps) <= 51;
}

/// Where the firmware manages references: chooses them and completes the slice record. False for a
/// frame that can't be coded.
bool CAVCController::PrepareSlice(H264VideoEncoderDPB* dpb, H264_SLICE_HEADER_PARAMS& slice,
                                  MIREL_PICMGMT_PARAMS& picture, std::uint32_t context,
                                  bool forSearch) {
    // These are references into the context's own state, so the frame's information and the chosen
    // references stay there for the later stages. The information is stored even when the picture
    // is refused below.
    auto& [frame, references] = EncCommParams.contexts[context];
    frame = picture.FrameInfo();
    if (!IsSound(picture) || !staticAreas.Accepts(picture)) return false;
    // Without rate control the record is taken with the references it brings, and dpb isn't
    // touched, so it may be null. Past this branch it is dereferenced.
    if (video.rc.ui32RCFlag == MIREL_RC_OFF) {
        references.nonReference = slice.nal_ref_idc == 0;
        return IsCodable(slice);
    }
    if (!isKnownType(frame.frameType)) return false;

    encoderDebug(" + CAVCController::ProcessManageDPB thread:%ld\n", long{encoderTaskId()});
    const Pass& pass = CurrentPass();
    MIREL_PICMGMT_RC_UPDATE_DATA update = picture.RateControlUpdate();
    dpb->SelectPass(EncCommParams.dpbPassIndex);
    const std::uint32_t first =
        dpb->ManageDPBBuffer({.rateControl = rateControl,
                              .frame = &frame,
                              .update = &update,
                              .result = &references,
                              .picture = &picture,
                              .idrPeriod = video.rc.ui32IdrPeriod,
                              .passIndex = EncCommParams.lookAheadPassRcIndex,
                              .currentComplexity = pass.intraCount});
    encoderDebug(" - CAVCController::ProcessManageDPB\n");
    if (first == NO_REFERENCE && !isIntraType(frame.frameType)) return false;

    // The references go into the record after its header fields are prepared, and IsCodable comes
    // last because it has to judge the completed record.
    MIREL_H264_PrepareSliceHeader(&EncCommParams, &pps, &slice, context, forSearch);
    H264VideoEncoderDPB::CompleteSliceRecord(references, slice);
    return IsCodable(slice);
}

bool CAVCController::RefersToReconstruction(const MIREL_PICMGMT_PARAMS& picture) const {
    // One match in either list is enough. Surfaces with address 0 are skipped, or an unused one
    // would match an empty list entry.
    for (const auto& [luma, chroma] : video.p_apsReconPictures[EncCommParams.dpbPassIndex])
        if (luma != 0 && std::ranges::count(picture.l0.lumaMsb, luma) +
                                 std::ranges::count(picture.l1.lumaMsb, luma) >
                             0)
            return true;
    encoderDebug("Reference buffers are not in recon buffers!\n");
    return false;
}

std::uint32_t CAVCController::ChooseQp(const Run& run, std::uint32_t frameNumber) {
    H264_SLICE_HEADER_PARAMS& slice = *run.slice;
    if (video.rc.ui32RCFlag != MIREL_RC_OFF) {
        const std::uint32_t qp =
            rateControl->RateControl({.isNotB = slice.nal_ref_idc != 0,
                                      .sliceType = static_cast<SliceType>(slice.slice_type),
                                      .encodeOrder = run.encodeOrder,
                                      .displayOrder = frameNumber,
                                      .useIntraQpForAll = video.rc.bQPModOption != 0});
        // Stored as a delta, so that qpOf gives the chosen QP back: 30 with pic_init_qp_minus26 =
        // 2 becomes a delta of 2. A QP above 51 is cut to 51 first.
        slice.slice_qp_delta =
            static_cast<std::int32_t>(std::min(qp, 51u)) - 26 - pps.pic_init_qp_minus26;
    }
    // Fits the byte, since IsCodable has checked the record's own QP and the one from rate control
    // is capped.
    const auto qp = static_cast<std::uint8_t>(qpOf(slice, pps));
    // The QP of the frame before moves to previousQp while the new one takes its place, so this
    // may run only once for each frame.
    CurrentPass().previousQp =
        std::exchange(EncCommParams.currentQp[EncCommParams.lookAheadPassRcIndex], qp);
    encoderDebug("=========== Qp = %d, init qpm26 = %d, slice_qp_delta = %d, rc flag = %d \n", qp,
                 pps.pic_init_qp_minus26, slice.slice_qp_delta, video.rc.ui32RCFlag);
    return qp;
}

/// Whether the host's table and the entropy coder have room for the frame's slices and their
/// headers.
bool CAVCController::HasRoomForSlices(const Run& run) const {
    constexpr std::uint32_t preambleBits =
        128; // with the NAL header and the longest first_mb_in_slice
    const H264_SLICE_HEADER_PARAMS& slice = *run.slice;
    const std::uint32_t perSlice = slice.macroblocksPerSlice;
    // Rounds up: 8160 macroblocks with 1000 for each slice make 9 slices.
    std::uint32_t slices = perSlice ? (Macroblocks() - 1) / perSlice + 1 : 0;
    // With a fixed slice size a run that begins inside a slice adds one more. At a width of 120
    // and 1000 macroblocks for each slice, a run from row 10 starts at macroblock 1200 and adds
    // one, while one from row 25 starts at 3000, on a border, and adds none. Without a fixed size,
    // rows count where a run or a slice of the map begins.
    for (std::uint32_t row = 0, nextRun = 0; row < heightInMbs; ++row) {
        const bool beginsRun = row == nextRun;
        if (beginsRun) nextRun += RunRows(row, run.contextHeight);
        slices += perSlice ? beginsRun && row * widthInMbs % perSlice != 0
                           : beginsRun || BeginsSlice(slice, row);
    }

    const bool hasWholeHeaders = !bUseMcpuController || pSliceWriter;
    // Summed in 64 bits, so that a huge header_len can't wrap round and pass the check below.
    const std::uint64_t bits =
        std::uint64_t{slice.header_len} + (hasWholeHeaders ? preambleBits : 0);
    // CavlcSliceHeader holds 512 bits, which leaves 384 for the header when the preamble is
    // counted. A length of 0 means that there is no header to send.
    if (slice.header_len == 0 || bits > 8 * sizeof(CavlcSliceHeader::bytes)) return false;
    // Each header takes whole words: 100 header bits with the preamble are 228 bits, so 8 words
    // for every slice.
    if (!bUseMcpuController && slices * ((bits + 31) / 32) > reg::avc::headerFifoWords)
        return false;
    const bool preparesHeaders = bUseMcpuController && pSliceWriter;
    return slices <=
           (preparesHeaders ? reg::avc::preparedHeaders.count : CODED_DATA_HDR::kMaxSlices);
}

// The order matters: the references and the QP must be settled before the header is generated,
// because the header codes them, and HasRoomForSlices needs the header's final length. A false
// return can leave the DPB and the frame counters already moved on; ProcessPipeStart deals with
// that.
bool CAVCController::BeginFrame(sCMirelCmdAvcEncode& command, Run& run) {
    H264_SLICE_HEADER_PARAMS& slice = command.slice;
    MIREL_PICMGMT_PARAMS& picture = command.picture;
    Pass& pass = CurrentPass();
    run = {.picture = &picture,
           .slice = &slice,
           .encodeOrder = pass.pipedFrames,
           .contextHeight = command.context.context_height_in_mb};
    if (pDpb) pDpb->BeginFrame(EncCommParams.dpbPassIndex);
    if (!PrepareSlice(pDpb.get(), slice, picture, pipeContext, false)) return false;
    if (slice.slice_type != SLICE_TYPE_I && !RefersToReconstruction(picture)) return false;
    run.qp = ChooseQp(run, picture.sFrameInfo.frameNumber);
    if (slice.bFWCreatesHeader) {
        slice.cabac_init_idc = 0; // the coder has no other tables
        codeNeutralWeights(slice, slice.wp.chroma_log2_weight_denom);
        slice.header_len = Slice(slice).generateSliceHeaderInKF(sps, pps);
    }
    if (!HasRoomForSlices(run)) return false;

    // Bounded by the map's size as well as by the picture. The map numbers its slices upwards from
    // 0, so the last row's entry plus one is their count.
    const std::uint32_t lastRow =
        std::min<std::uint32_t>(heightInMbs, std::size(slice.slice_map)) - 1;
    sliceCount = slice.macroblocksPerSlice ? (Macroblocks() - 1) / slice.macroblocksPerSlice + 1
                                           : slice.slice_map[lastRow] + 1u;
    // The transcode stage may still be counting the frame before.
    rcStatsParam.bitsFromTranscode = std::exchange(rcStatsParam, {}).bitsFromTranscode;
    // The sum of the frame before was already moved to previousVarianceSum in ProcessPipeDone. The
    // minimum starts at the largest value, so that the first variance replaces it.
    pass.varianceSum = varianceMax = 0;
    varianceMin = ~0u;
    TakeWorkingBuffers(picture);
    hasLumaVariance[0] = IsPerMbStatsLumaVarEnForCurFrame(video.EnableSelStatsFlags >> 27 & 1);
    hasLumaVariance[1] = IsPerMbStatsLumaVarEnForCurFrame(video.EnableSelStatsFlags >> 1 & 1);
    return true;
}

// --- the search ---

void CAVCController::ProcessLRMEStart(void* record) {
    auto& request = *static_cast<StageRecord*>(record);
    sCMirelCmdAvcEncode& command = request.Encode().avc;
    encoderDebug(" + CAVCController::ProcessLRMEStart thread :%ld pipe_context_id %d\n",
                 long{encoderTaskId()}, pipeContext);
    hw::write(reg::common::pipeStart, PipeStartWord(pipeContext, pipeContext));
    if (bLrmeEnabled) {
        SelectPass(command.picture);
        search.context = request.context;
        // Row 0 means a new frame. Later runs of the same frame skip the preparation and go on
        // with the kept search.slice, or the DPB would take one frame several times.
        if (search.startRow == 0) {
            // A copy, so that the preparation for the search leaves the command's record as it was
            // for BeginFrame, which prepares it again for the pipe.
            search.slice = command.slice;
            if (pLrmeDpb) pLrmeDpb->BeginFrame(EncCommParams.dpbPassIndex);
            if (!PrepareSlice(pLrmeDpb.get(), search.slice, command.picture, search.context,
                              true)) {
                request.status = MIREL_STATUS_INVALID_PARAMETERS;
                return;
            }
        }
        setLRME(search.slice, command.picture, command.context.context_height_in_mb,
                static_cast<std::uint32_t>(qpOf(search.slice, pps)), true);
    }
    encoderDebug(" - CAVCController::ProcessLRMEStart\n");
}

void CAVCController::ProcessLRMEDone() {
    encoderDebug("+ CAVCommonController::ProcessLRMEDone thread:%ld, contextID:%d\n",
                 long{encoderTaskId()}, search.context);
    const std::uint32_t lastRow = reg::dma::source::lastRow.of(hw::read(reg::dma::lrmeProgress));
    // For a large frame the pipe's run in the same context decides; otherwise the search has to
    // have reached its own last row.
    const bool frameDone =
        bLargeFrame ? runs[search.context].frameDone : lastRow == lastSearchRow(heightInMbs);
    if (bLrmeEnabled) {
        encoderDebug("frame done : %d, currMbRow:%d, pic_height_in_mbs:%d\n ", frameDone, lastRow,
                     heightInMbs);
        // Each channel has one 4-byte counter for each context. The values are added up, because a
        // frame can take several runs.
        for (std::uint32_t channel = 0;
             std::uint32_t & counter : search.counters[search.frames % 4])
            counter += hw::read(reg::dma::lrmeResultsOut[channel++] + reg::dma::contextCount +
                                4 * search.context);
        // Four sets take turns. Only the set for the next frame is cleared, so the finished one
        // stays readable while the following three frames are searched.
        if (frameDone) std::ranges::fill(search.counters[++search.frames % 4], 0);
    }
    // The 0 is what tells ProcessLRMEStart to prepare a new frame.
    search.startRow = frameDone ? 0 : lastRow + 1;
    Report(STAGE_LRME, {.frameNumber = EncCommParams.contexts[search.context].frame.frameNumber,
                        .frameDone = frameDone});
}

// --- the pipe ---

void CAVCController::ProcessPipeReset() {
    encoderDebug(" + CMIRELCommonController::ProcessPipeReset thread:%ld codec_type %d\n",
                 long{encoderTaskId()}, EncCommParams.codecType);
    // Runs before setPipe in ProcessPipeStart, so whatever the run needs is written over these
    // neutral values afterwards.
    resetSourceChannels();
    resetPipe();
    resetReferenceSlots(video.bGlobalMotionEn);
    // Each of these units has its own copy of the reference slots at the same offsets, so all of
    // them are cleared, or one would keep a reference of the run before.
    for (const std::uint32_t unit : {0x120A000, 0x124A000, 0x126A000, 0x127A000, 0x128A000,
                                     0x129A000, 0x12AA000, 0x12BA000, 0x12DA000, 0x12EA000})
        for (std::uint32_t slot = 0; slot < reg::referenceSlots; ++slot)
            hw::write(unit + reg::avc::references[slot], 0);
    // Starts at word 2; the first two words aren't written here.
    for (std::uint32_t word = 2; word < reg::avc::candidates.count; ++word)
        hw::write(reg::avc::candidates[word], H264ModeDecisionTables::kDefaultCandidate);
    if (!bLrmeEnabled) resetSearch();
    for (std::uint32_t channel = 0; channel < reg::dma::lrmeResultsIn.count; ++channel)
        hw::write(reg::dma::lrmeResultsIn[channel], 0);
    if (bLargeFrame) {
        switchOffReconstruction(video);
        switchOffSearch();
        hw::write(reg::avc::DeblockControl, 0);
    }
    encoderDebug(" - CAVCommonController::ProcessPipeReset\n");
}

void CAVCController::ProcessPipeStart(void* record) {
    auto& request = *static_cast<StageRecord*>(record);
    sCMirelCmdAvcEncode& command = request.Encode().avc;
    encoderDebug(" + CAVCController::ProcessPipeStart thread :%ld pipe_context_id %d\n",
                 long{encoderTaskId()}, request.context);
    SelectPass(command.picture);
    encoderDebug("laDebug: lookAheadPassRcIndex %d\n", EncCommParams.lookAheadPassRcIndex);
    // The old context is kept because a frame that goes on in another context takes its run and
    // its references from there.
    const std::uint32_t before = std::exchange(pipeContext, request.context);
    Run& run = runs[pipeContext];
    // Copied before BeginFrame, which can advance these counts for a frame that is then refused.
    const H264SliceState counts = EncCommParams.h264;
    // Any row but 0 was left by ProcessPipeDone for a frame that isn't finished, so the frame
    // isn't begun a second time: its QP, header and references stay the same for all its runs.
    if (encode_row_init != 0) {
        encoderDebug("restart frame contextID %d encode_row_init %d force_context_stop %d "
                     "context_height_in_mb %d picHeightInMb %d\n",
                     pipeContext, encode_row_init, command.context.force_context_stop,
                     command.context.context_height_in_mb, heightInMbs);
        // The run's pointers still lead to the records of the frame's first command, so that
        // command has to stay in place until the last stage has used them.
        run = runs[before];
        EncCommParams.contexts[pipeContext] = EncCommParams.contexts[before];
    } else if (!BeginFrame(command, run)) {
        // Both DPBs have begun this frame, the search's one in ProcessLRMEStart and only with the
        // search enabled, so both are told, or they would disagree about the next frame's
        // references.
        if (pDpb) pDpb->RefuseFrame();
        if (pLrmeDpb && bLrmeEnabled) pLrmeDpb->RefuseFrame();
        EncCommParams.h264 = counts; // a decoder would miss the frame's number
        search.startRow = 0;         // it won't go on with this frame either
        // search.frames hasn't moved on, so the next frame adds to this same set and must not find
        // the refused frame's counts in it.
        std::ranges::fill(search.counters[search.frames % 4], 0);
        request.status = MIREL_STATUS_INVALID_PARAMETERS;
        return;
    }
    run.startRow = encode_row_init;
    run.rows = RunRows(run.startRow, run.contextHeight);
    // Only a forecast from the planned rows, which ProcessPipeDone replaces with the real
    // progress. A run of 6 from row 64 reaches 70 and so finishes a picture of 68 rows.
    run.frameDone = run.startRow + run.rows >= heightInMbs;

    // The processors are halted before the registers are reset and started last, when setPipe has
    // written the whole run. Started earlier, they could work on half of the settings.
    if (Mcpus()) Mcpus()->WriteMCPUCtrl(true, reg::mcpu::halt);
    ProcessPipeReset();
    if (Mcpus()) Mcpus()->WriteMCPUCtrl(true, reg::mcpu::initialise);
    setPipe(run);
    if (Mcpus()) Mcpus()->Start(true, false, video.bPipeStartOption);
    encoderDebug(" - CAVCController::ProcesPipeStart\n");
}

void CAVCController::ProcessPipeDone() {
    encoderDebug("+ CAVCController::ProcessPipeDone thread:%ld, contextID:%d\n",
                 long{encoderTaskId()}, pipeContext);
    Run& run = runs[pipeContext];
    // Another stage may have selected a different pass since this run started, and CurrentPass
    // below depends on the selection.
    SelectPass(*run.picture);
    const std::uint32_t lastRow = reg::dma::source::lastRow.of(hw::read(reg::dma::pipeProgress));
    run.frameDone = lastRow + 1 >= heightInMbs;
    hw::readWords(reg::dma::reconLuma + reg::dma::recon_luma::resume, reconstructionResume);
    encoderDebug("ProcessAvcPipeDone currMbRow %d pic_height_in_mbs %d frame_enc_state.frame_done "
                 "%d\n",
                 lastRow, heightInMbs, run.frameDone);

    // Joined with &= rather than &&, so that the later steps run even after a failure and their
    // results aren't lost.
    bool isReached = stitchColoData(run); // before the results replace what it needs
    isReached &= CollectDataFromCpus(run);
    isReached &= KeepLastHistoryEntry(run);
    encoderDebug(run.frameDone ? "frame done!\n" : "frame not done!\n");
    // Where the next start goes on: in a picture of 68 rows a last row of 33 gives 34, and a last
    // row of 67 gives 0 for a new frame.
    encode_row_init = run.frameDone ? 0 : lastRow + 1;
    if (run.frameDone) {
        // These values carry over to the pass's next frame: pipedFrames becomes its encodeOrder,
        // and intraCount its currentComplexity when the references are chosen. The variance sum is
        // saved before BeginFrame clears it.
        Pass& pass = CurrentPass();
        ++pass.pipedFrames;
        pass.previousVarianceSum = pass.varianceSum;
        pass.intraCount = 4 * rcStatsParam.intraCount;
        if (video.rc.ui32RCFlag != MIREL_RC_OFF && video.rc.bUseCAVLCBits)
            ProcessRateControlAccumulateBits();
    }
    // A failure is only reported here. The row and the pass have moved on already, so the next
    // start doesn't repeat this run.
    Report(STAGE_PIPE, {.frameNumber = run.picture->sFrameInfo.frameNumber,
                        .frameDone = run.frameDone,
                        .error = isReached ? MIREL_STATUS_SUCCESS : MIREL_STATUS_INVALID_PARAMETERS,
                        .lrmeDone = static_cast<std::uint8_t>(bLargeFrame   ? 1
                                                              : bNoMcpuMode ? 3
                                                                            : 0)});
    encoderDebug("- CAVCController::ProcessPipeDone thread:%ld\n", long{encoderTaskId()});
}

// --- rate control ---

/// The parameter sets count once, with the first IDR frame.
std::uint32_t CAVCController::CountBits(std::uint32_t bits, CRateControl::Engine engine,
                                        std::uint32_t context) {
    const bool isIdr = EncCommParams.contexts[context].frame.frameType == FRAME_TYPE_IDR;
    // The flag is only exchanged for an IDR frame, so other frames don't use it up. Each engine
    // has its own: with a headerLength of 300, its first IDR frame of 50000 bits counts as 50300
    // and the next one as 50000.
    const bool countsHeaders = isIdr && !std::exchange(CurrentPass().headersCounted[engine], true);
    return bits + (countsHeaders ? headerLength : 0);
}

/// Once a frame: after the pipe with bUseCAVLCBits, else after the transcode stage.
void CAVCController::ProcessRateControlAccumulateBits() {
    encoderDebug("+ CMIRELCommonController::ProcessRateControlAccumulateBits\n");
    const bool isEstimate = video.rc.bUseCAVLCBits;
    // The transcode stage can lag behind the pipe, so each kind of count has to take the run of
    // its own context.
    const Run& run = runs[isEstimate ? pipeContext : transcodeContext];
    SelectPass(*run.picture);
    if (pps.entropy_coding_mode_flag > 1) encoderDebug("wrong entropy_coding_mode_flag\n");
    // Any value but 1 counts as CAVLC.
    if (pps.entropy_coding_mode_flag == 1)
        rcStatsParam.statisticsMode =
            isEstimate ? STATISTICS_ESTIMATE_CABAC : STATISTICS_FINAL_CABAC;
    else
        rcStatsParam.statisticsMode =
            isEstimate ? STATISTICS_ESTIMATE_CAVLC : STATISTICS_FINAL_CAVLC;
    // The encode order was fixed in BeginFrame and is the one that ChooseQp passed on, as is the
    // frame number, so the bits are booked under the same frame that the QP was chosen for.
    rateControl->Accumulate(static_cast<SliceType>(run.slice->slice_type), run.encodeOrder,
                            run.picture->sFrameInfo.frameNumber, rcStatsParam);
    encoderDebug("- CMIRELCommonController::ProcessRateControlAccumulateBits\n");
}
