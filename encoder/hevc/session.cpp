// An H.265 session's start.

#include "encoder/hevc/CHEVCController.h"

#include "encoder/codec/fingerprint.h"
#include "encoder/control/piodma.h"
#include "encoder/hevc/parameter_dump.h"
#include "encoder/hevc/parameter_sets.h"
#include "encoder/print.h"

#include <algorithm>
#include <utility>

namespace {
constexpr MirelStatus kInvalid = MIREL_STATUS_INVALID_PARAMETERS;

/// A decoder would take what the host has never set for offsets.
void settleOffsets(HEVC_PICTURE_HEADER_PARAMS& pps) {
    // Just the entries that equal NOT_GIVEN become 0; offsets that the host did set, negative ones
    // included, stay as they are.
    const auto settle = [](auto& offsets) {
        std::ranges::replace(offsets, static_cast<std::int32_t>(NOT_GIVEN), 0);
    };
    settle(pps.pps_cb_qp_offset);
    settle(pps.pps_cr_qp_offset);
    settle(pps.cb_qp_offset_list);
    settle(pps.cr_qp_offset_list);
}
} // namespace

CHEVCController::CHEVCController(const char* name, CObject* parent, int taskPriority,
                                 std::size_t stackSize)
    : CCodecController(name, parent, taskPriority, stackSize, "CMIRELCommonController") {
    EncCommParams.codecType = MIREL_CODEC_HEVC;
}

// The global may point at another session's buffer by now, so it is cleared only when it points at
// this one's. The test must run in the body, since the members, and the buffer with them, are
// released after it.
CHEVCController::~CHEVCController() {
    if (g_LastBlkSSDBuffer == pBlkSsdBuffers.get()) g_LastBlkSSDBuffer = nullptr;
}

/// All else comes with the INIT.
void CHEVCController::SetDefaultParameters() {
    encoderDebug("+ CMIRELCommonController::SetDefaultParameters\n");
    // One round per object: a second INIT leaves currentQp as the encoding so far has made it.
    if (std::exchange(defaultsSet, true)) return;
    std::ranges::fill(EncCommParams.currentQp, 26);
    encoderDebug("- CHEVCController::SetDefaultParameters\n");
}

// Takes the host's records first and then derives from them in a fixed order: geometry,
// modulation, decisions, parameter sets. TakeModulation needs the valid area that TakeGeometry
// finds, and StartDecisions sets the pattern of the static areas that TakeModulation has started.
// The first failure ends the INIT, and what was stored until then stays stored.
MirelStatus CHEVCController::InitEncodingParameters(void* record) {
    const auto& request = *static_cast<const InitRecord*>(record);
    SetDefaultParameters();
    InitPIODMA();
    encoderDebug(" + CHEVCController::InitEncodingParameters\n");
    MirelStatus status = TakeVideoParameters(request, MIREL_CODEC_HEVC);
    if (status != MIREL_STATUS_SUCCESS) return status;
    TakeRecord(sps, request, offsetof(sCMirelCmdHevcInit, sps));
    TakeRecord(pps, request, offsetof(sCMirelCmdHevcInit, pps));
    // Must follow the copy of the PPS, which would bring the unset values back, and precede
    // WriteParameterSets, which codes them.
    settleOffsets(pps);
    TakeRecord(rps, request, offsetof(sCMirelCmdHevcInit, rps));
    // A second INIT meets the state of the frames before it, so what belongs to single frames and
    // passes is emptied here.
    isFrameDropped = bGlobalMotion = false;
    std::ranges::fill(passes, Pass{});
    search = {};
    detectors = {};
    // The bound is 0 or 1: with a lookaheadDepth of 0 the loop runs for pass 0 alone, with a depth
    // of 8 for passes 0 and 1. An object from an earlier INIT is kept.
    for (std::uint32_t pass = 0; pass <= std::uint32_t{video.lookaheadDepth != 0}; ++pass)
        if (bLrmeEnabled && video.LowResOption && !weightedPrediction[pass])
            weightedPrediction[pass] = std::make_unique<WeightedPrediction>();

    if ((status = TakeGeometry()) != MIREL_STATUS_SUCCESS) return status;
    if ((status = TakeModulation()) != MIREL_STATUS_SUCCESS) return status;
    if ((status = StartDecisions()) != MIREL_STATUS_SUCCESS) return status;
    if ((status = WriteParameterSets(request)) != MIREL_STATUS_SUCCESS) return status;
    encoderDebug(" - CHEVCController::InitEncodingParameters\n");
    return MIREL_STATUS_SUCCESS;
}

// Checks the picture's size and formats, then derives the sizes in macroblocks that later steps
// use. Nothing is derived from a size that failed the check.
MirelStatus CHEVCController::TakeGeometry() {
    constexpr std::uint32_t largest = 16384, likeTheStream = 4;
    const std::uint32_t width = sps.pic_width_in_luma_samples,
                        height = sps.pic_height_in_luma_samples;
    // The subtraction is unsigned, so a size of 0 wraps to the largest number and fails too, while
    // 16384 gives 16383 and passes. The lowest QP falls with the bit depth: with a QpBdOffset of
    // 12, init_qp_minus26 may go down to -38. The cast keeps that sum signed.
    if (width - 1 >= largest || height - 1 >= largest || sps.chroma_format_idc > 3 ||
        sps.bit_depth_luma_minus8 > 2 || sps.log2_max_pic_order_cnt_lsb_minus4 > 12 ||
        pps.init_qp_minus26 < -26 - static_cast<std::int32_t>(QpBdOffset()) ||
        pps.init_qp_minus26 > 25)
        return kInvalid;
    if (pps.tiles_enabled_flag) return kInvalid; // the hardware has none

    // Width and height are padded to 32 luma samples, so both counts are even: a height of 720
    // becomes 736 and gives 46.
    picWidthInMb = roundUp(width, 32) / 16;
    picHeightInMb = roundUp(height, 32) / 16;
    // Here the padding is to 16 samples only, so the same height of 720 gives 45 rows, not 46.
    picSizeInMbs =
        encoder_reg::size::width((width + 15) / 16) | encoder_reg::size::height((height + 15) / 16);
    valid = GetPicCropInfoFlag(sps, picWidthInMb, picHeightInMb);
    // The shift comes before the mask, so this reads bits 2 to 4. A value of 4 means that the
    // input has the chroma format of the stream.
    inputFormat = video.FormatWord >> 2 & 7;
    if (inputFormat == likeTheStream) inputFormat = sps.chroma_format_idc;

    // The steps follow the padded height: 720 lines are 46 rows and get 20, 1080 lines are 68 rows
    // and get 40, 2160 lines are 136 rows and get 60.
    contextHeightMB = !video.bContextRows   ? 0
                      : picHeightInMb < 68  ? 20
                      : picHeightInMb < 135 ? 40
                                            : 60;
    if (video.bContextRows)
        encoderDebug("contextHeightMB = %d, pic_height_in_MB = %d \n", contextHeightMB,
                     picHeightInMb);
    return MIREL_STATUS_SUCCESS;
}

// Turns the rate control record into switches and refuses combinations that can't work together.
// It also starts the static area maps, whose size depends on the valid area from TakeGeometry.
MirelStatus CHEVCController::TakeModulation() {
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    const bool isFlat = rc.bFlatAreaLowQpEn != 0;
    // Both sets begin equal. faQPModOption and bExtremeLumaQPModEn refine the flat area switch, so
    // they stay off without it whatever the host asks.
    switches = askedSwitches = {.enable_qp_mod = rc.bEnableQPMod != 0,
                                .staticAreas = rc.eStaticAreasLowQpSel != 0,
                                .bFlatAreaLowQpEn = isFlat,
                                .faQPModOption = isFlat && rc.faQPModOption,
                                .bExtremeLumaQPModEn = isFlat && rc.bPerceptualQualityOptimization,
                                .vQPMod = rc.vQPMod != 0,
                                .lvQPMod = rc.lvQPMod != 0,
                                .deRQPMod = rc.deRQPMod != 0};
    // Static areas are lowered by means of QP modulation, so asking for them without it is an
    // error.
    if (switches.staticAreas && !switches.enable_qp_mod) return kInvalid;
    // Called even with a selector of 0, which succeeds and clears the maps and the task of an
    // earlier INIT.
    if (!staticAreas.Start(rc.eStaticAreasLowQpSel, sps, valid, priority - 2)) return kInvalid;
    // Allocated once, zeroed, and kept over later INITs, even when those turn static areas off.
    // The destructor compares this pointer with the global one.
    if (switches.staticAreas && !pBlkSsdBuffers)
        pBlkSsdBuffers = std::make_unique<std::uint32_t[]>(hevc_block::rcrState.count);

    encoderDebug("staticAreaDebug: eStaticAreasLowQpSel=%d \n", rc.eStaticAreasLowQpSel);
    encoderDebug("staticAreaDebug: bFlatAreaLowQpEn=%d bPerceptualQualityOptimization=%d "
                 "bExtremeLumaQPModEn=%d\n",
                 isFlat, rc.bPerceptualQualityOptimization, switches.bExtremeLumaQPModEn);
    // Flat areas need rate control that is on and QP modulation without refresh; one miss refuses
    // the INIT.
    if (isFlat && (rc.ui32RCFlag != MIREL_RC_ON || !rc.bEnableQPMod || rc.bEnableQPModRefresh)) {
        encoderDebug("flatAreaDebug: bFlatAreaLowQpEn=%d rc_flag=%d enable_qp_mod=%d "
                     "enable_qp_mod_refresh=%d\n",
                     isFlat, rc.ui32RCFlag, rc.bEnableQPMod, rc.bEnableQPModRefresh);
        return kInvalid;
    }
    encoderDebug("qpModDebug: vQPMod %d lvQPMod %d deRQPMod %d saQPMod %d faQPMod %d elQPMod %d\n",
                 rc.vQPMod, rc.lvQPMod, rc.deRQPMod, rc.eStaticAreasLowQpSel, rc.bFlatAreaLowQpEn,
                 rc.bPerceptualQualityOptimization);
    encoderDebug("flatAreaDebug: enable_qp_mod %d eStaticAreasLowQpSel %d bFlatAreaLowQpEn %d "
                 "bExtremeLumaQPModEn %d\n",
                 rc.bEnableQPMod, rc.eStaticAreasLowQpSel, isFlat, switches.bExtremeLumaQPModEn);
    return MIREL_STATUS_SUCCESS;
}

/// Rate control, frame types and references. A second INIT starts rate control again; the stream
/// goes on unless its pictures, their buffers or their pattern are others.
MirelStatus CHEVCController::StartDecisions() {
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    // The layer mode counts only when there are temporal layers, so a leftover HierParam2 has no
    // effect without them.
    const std::uint32_t layerMode = video.HierParam1 ? video.HierParam2 : 0;
    // Testing the highest of the three QPs covers them all. The limit grows with the bit depth:
    // with an offset of 12 it is 63.
    if (rc.ui32RCFlag == MIREL_RC_FIXQP &&
        std::max({rc.ui32InitialQpI, rc.ui32InitialQpP, rc.ui32InitialQpB}) > 51 + QpBdOffset())
        return kInvalid;
    // Rate control may not be started below, and then the mode of an earlier INIT must not remain.
    hierarchicalMode = HIERARCHY_NONE;
    if (ManagesPictures() || video.bDataRateLimit) {
        sCRCInitParams params = RateControlParameters();
        params.qpOffset = static_cast<std::int32_t>(QpBdOffset());
        params.unused1 = pps.num_ref_idx_l0_default_active_minus1 != 0;
        params.allowFrameReordering = rc.bAllowFrameReordering != 0;
        // Needs reordering, exactly three B frames and an RpsOption of 0 in all its bits;
        // extendedGop further down looks at the low byte alone.
        params.hierarchicalB = rc.bAllowFrameReordering && video.BFrames == 3 && !video.RpsOption;
        params.bFrames = video.BFrames;
        params.temporalLayerCount = video.HierParam1;
        params.temporalLayerMode = layerMode;
        params.dataRateLimitMode = video.bDataRateLimit != 0;
        encoderDebug(
            "laDebug: cqp %d lookaheadDepth %d enableStaticAreasLowQP %d lookAheadPassRcIndex %d\n",
            params.cqp, params.lookaheadDepth, params.staticAreasLowQp,
            params.lookAheadPassRcIndex);
        if (const MirelStatus status = StartRateControl(params); status != MIREL_STATUS_SUCCESS)
            return status;
        // Rate control settles the mode while it starts, so this can't be read sooner. The static
        // areas, the fingerprint, the frame types and the reference sets all use it.
        hierarchicalMode = rateControl->getHierarchicalMode();
    }
    // Needs the selector that Start has stored, because the sampling plan differs when a task does
    // the counting.
    staticAreas.SetPattern({video.BFrames + 1, rc.ui32ExpectedFrameRate, rc.ui32IdrPeriod,
                            hierarchicalMode != HIERARCHY_NONE, video.bDataRateLimit != 0});
    // BeginWithQp works on the 8-bit QP scale, so the bit depth's offset is taken off: an
    // initialQp of 40 with an offset of 12 is passed as 28.
    if (ManagesPictures())
        staticAreas.BeginWithQp(rateControl->Pass(EncCommParams.lookAheadPassRcIndex).initialQp -
                                static_cast<std::int32_t>(QpBdOffset()));

    // Covers what the stored references depend on: sizes, buffers, formats and pattern. Rate
    // values such as the frame rate are left out, so an INIT that changes just those keeps the
    // references and the stream goes on. A new setting that alters the buffers or their use
    // belongs in this list.
    const std::uint64_t pictures = fingerprint(
        ManagesPictures(), video.ui32Width, video.ui32Height, video.max_num_ref_frames,
        video.lookaheadDepth, video.p_apsReconPictures, video.coLocatedBuffers,
        video.lowResolutionPictures, video.PipeFlags, bLrmeEnabled, hierarchicalMode,
        video.bHierRef, sps.log2_max_pic_order_cnt_lsb_minus4, sps.chroma_format_idc, BitDepth());
    const bool isAnotherStream = std::exchange(dpbFingerprint, pictures) != pictures;
    if (isAnotherStream) {
        // Empty pointers make ProvideReferences build new picture buffers; without this it would
        // keep those of the former stream.
        pDpb.reset(), pLrmeDpb.reset();
        referenceSets = {};
        EncCommParams.hevc = {};
    }
    // Set after the block above, which would clear it, and at every INIT, also when the stream
    // goes on.
    EncCommParams.hevc.plainFirstLayer = video.HierParam1 == 3 && layerMode != 0;

    // maxPicOrderCntLsb is 16 for a field of 0 and 65536 for 12, the highest that TakeGeometry
    // lets through. The reference options below take the same value, so that both count pictures
    // alike.
    const sCFrameTypeInitParams types = {.keyInterval = rc.keyInterval,
                                         .idrPeriod = rc.ui32IdrPeriod,
                                         .idrPeriodCopy = rc.ui32IdrPeriod,
                                         .bFrames = video.BFrames,
                                         .allIntraAreIdr = video.bFrameTypeOption,
                                         .lowDelay = video.LowDelay,
                                         .temporalLayerCount = video.HierParam1,
                                         .temporalLayerMode = layerMode,
                                         .frameRate = rc.ui32ExpectedFrameRate,
                                         .baseFrameRate = rc.ui32AverageNonDroppableFrameRate,
                                         .hierMode = hierarchicalMode,
                                         .maxPicOrderCntLsb =
                                             16u << sps.log2_max_pic_order_cnt_lsb_minus4};
    if (const MirelStatus status = StartFrameTypes(types, isAnotherStream);
        status != MIREL_STATUS_SUCCESS)
        return status;

    const HevcReferenceOptions options = {.GOP_M = video.BFrames + 1,
                                          .MaxPicOrderCntLsb = types.maxPicOrderCntLsb,
                                          .ui32IdrPeriod = rc.ui32IdrPeriod,
                                          .hierarchicalMode = hierarchicalMode,
                                          .ltPeriod = video.long_term_ref,
                                          .bDpbDrivenRps = video.bHierRef != 0,
                                          .bIntraAsTrailing = video.bFrameTypeOption != 0,
                                          .firstReferenceOnly = rc.bQPModOption != 0,
                                          .extendedGop = (video.RpsOption & 0xFF) != 0,
                                          .temporalLayerQp = video.HierParam1 != 0};
    if (!referenceSets.Init(options, rps)) return kInvalid;
    return ManagesPictures() ? ProvideReferences() : MIREL_STATUS_SUCCESS;
}

// Makes the picture buffers that are missing and keeps those that StartDecisions has left in
// place.
MirelStatus CHEVCController::ProvideReferences() {
    const auto provide = [&](std::unique_ptr<H265VideoEncoderDPB>& dpb, bool drivenByPocs) {
        if (dpb) return true;
        dpb = std::make_unique<H265VideoEncoderDPB>(
            video.ui32Width, video.ui32Height, sps.chroma_format_idc, EncCommParams.clientId,
            bLrmeEnabled, video.PipeFlags.compressedReferences, BitDepth(), drivenByPocs);
        // A buffer that couldn't be filled is dropped again, so that a later INIT doesn't take it
        // for a usable one.
        if (dpb->ProvideForSession(video.max_num_ref_frames, &video, video.lookaheadDepth) !=
            MIREL_STATUS_SUCCESS)
            dpb.reset();
        return dpb != nullptr;
    };
    // The second set is for bLrmeEnabled alone and is tried only after the first has succeeded.
    const bool isProvided = provide(pDpb, hierarchicalMode != HIERARCHY_NONE || video.bHierRef) &&
                            (!bLrmeEnabled || provide(pLrmeDpb, false));
    return isProvided ? MIREL_STATUS_SUCCESS : kInvalid;
}

// Codes the parameter sets and publishes them. It comes last because it relies on the checked SPS
// and PPS, and on the switches that decide whether blocks carry their own QP.
MirelStatus CHEVCController::WriteParameterSets(const InitRecord& request) {
    // Too large for a stack, and of no use later.
    struct Scratch {
        HEVC_VIDEO_HEADER_PARAMS vps;
        HevcParameterSets sets;
    };
    const auto scratch = std::make_unique<Scratch>();
    auto& [vps, sets] = *scratch;
    // The VPS is needed here alone, so it goes into the scratch memory and not into a member.
    TakeRecord(vps, request, offsetof(sCMirelCmdHevcInit, vps));
    // Without it a decoder takes all blocks to have the slice's QP.
    if (pps.bFWCreatesHeader && ModulatesQp()) pps.cu_qp_delta_enabled_flag = 1;
    MirelStatus status =
        sets.prepare(vps, sps, pps, rps, video.pps_ids, video.num_pps, video.rc.bQPModOption != 0);
    // Headers are published only when all sets could be coded.
    if (status == MIREL_STATUS_SUCCESS) status = PublishHeaders(sets.headers());
    // Takes the three epc counts off the length: 80 bytes with counts that add up to 3 leave 77.
    // The minimum keeps the unsigned result from wrapping when the counts exceed the length; it is
    // 0 then.
    headerPayload = headerLength - std::min(headerLength, vps.epc + sps.epc + pps.epc);
    return status;
}

void CHEVCController::DumpParameters() const { DebugInit(video, sps, pps, rps); }
