// An H.264 session's start.

#include "encoder/avc/CAVCController.h"

#include "encoder/avc/parameter_dump.h"
#include "encoder/avc/parameter_sets.h"
#include "encoder/bits/h264_parameter_sets.h"
#include "encoder/codec/fingerprint.h"
#include "encoder/control/MappedMemory.h"
#include "encoder/print.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace {

constexpr MirelStatus kInvalid = MIREL_STATUS_INVALID_PARAMETERS;

/// A set that is written here is the only one of its stream. Its header has the first chroma QP
/// offsets, and the pipe looks them up by the set's id: so both come first.
void putWrittenSetFirst(H264_PICTURE_HEADER_PARAMS& pps, std::span<std::uint32_t> ids) {
    // Only ids that have offsets at the same place are searched. With ids 3 and 7 and a set whose
    // id is 7, the offsets at place 1 are copied to place 0. If the id isn't found, place 0 keeps
    // its offsets.
    const auto named = ids.first(std::size(pps.chroma_qp_index_offset));
    const auto id = std::ranges::find(named, pps.pic_parameter_set_id);
    if (id != named.end()) {
        const std::ptrdiff_t place = id - named.begin();
        pps.chroma_qp_index_offset[0] = pps.chroma_qp_index_offset[place];
        pps.second_chroma_qp_index_offset[0] = pps.second_chroma_qp_index_offset[place];
    }
    // This has to follow the search, which would otherwise find the id at place 0 and leave the
    // wrong offsets there.
    ids[0] = pps.pic_parameter_set_id;
}

} // namespace

CAVCController::CAVCController(const char* name, CObject* parent, int taskPriority,
                               std::size_t stackSize)
    : CCodecController(name, parent, taskPriority, stackSize, "CAVCommonController") {}

/// All else comes with the INIT.
void CAVCController::SetDefaultParameters() {
    encoderDebug("+ CAVCommonController::SetDefaultParameters\n");
    // Only the first call sets the defaults, so a second INIT doesn't put the current QPs back to
    // 26.
    if (std::exchange(defaultsSet, true)) return;
    std::ranges::fill(EncCommParams.currentQp, 26);
    encoderDebug("- CAVCommonController::SetDefaultParameters\n");
}

// Takes the parameters, checks them, then starts the parts that depend on them. The first failure
// ends it with that status, and what was already taken or started isn't rolled back here.
MirelStatus CAVCController::InitEncodingParameters(void* record) {
    const auto& request = *static_cast<const InitRecord*>(record);
    SetDefaultParameters();
    encoderDebug(" + CAVCController::InitAvcEncodingParameters\n");
    MirelStatus status = TakeVideoParameters(request, MIREL_CODEC_AVC);
    if (status != MIREL_STATUS_SUCCESS) return status;
    TakeRecord(sps, request, offsetof(sCMirelCmdAvcInit, sps));
    TakeRecord(pps, request, offsetof(sCMirelCmdAvcInit, pps));
    // This comes before the checks and the later steps, which read the sequence set as if
    // complete.
    inferAbsentFields(sps);
    // The sizes are carried as one less: 119 and 67 stand for 120 by 68 macroblocks, or 1920 by
    // 1088 samples. CheckParameters relies on both being set.
    widthInMbs = sps.pic_width_in_mbs_minus1 + 1;
    heightInMbs = sps.pic_height_in_map_units_minus1 + 1;

    if ((status = CheckParameters()) != MIREL_STATUS_SUCCESS) return status;
    if (!staticAreas.Start(video.rc, widthInMbs, heightInMbs, priority - 2)) return kInvalid;
    if ((status = StartDecisions()) != MIREL_STATUS_SUCCESS) return status;
    // In the other usage modes, a writer left by an earlier INIT is dropped.
    pSliceWriter = video.rc.usageMode == 1 ? std::make_unique<WriteBits>(true) : nullptr;

    // The picture set has to be rearranged before the headers are prepared from it.
    if (pps.bFWCreatesHeader) putWrittenSetFirst(pps, video.pps_ids);
    SessionHeaders headers;
    if ((status = prepareH264ParameterSets(sps, pps, headers)) != MIREL_STATUS_SUCCESS)
        return status;
    if ((status = PublishHeaders(headers)) != MIREL_STATUS_SUCCESS) return status;
    // A decoder wouldn't expect them.
    if (!pps.transform_8x8_mode_flag) video.mode_8x8_transform = 0;
    GetPicCropInfoFlag();
    // The tables come last because they read the 8x8 transform setting, which may only just have
    // been cleared.
    BuildTables();
    encoderDebug(" - CAVCController::InitEncodingParameters\n");
    return MIREL_STATUS_SUCCESS;
}

// Refuses settings without changing them or turning options off, so a conflict fails the whole
// INIT.
MirelStatus CAVCController::CheckParameters() const {
    constexpr std::uint32_t mostMacroblocks = 511; // a side has nine bits in the pipe's words
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    encoderDebug("brask_debug: eStaticAreasLowQpSel=%d bLowerQP4MbEn=%d\n", rc.eStaticAreasLowQpSel,
                 rc.bLowerQP4MbEn);
    encoderDebug("brask_debug: bFlatAreaLowQpEn=%d bPerceptualQualityOptimization=%d "
                 "bExtremeLumaQPModEn=%d\n",
                 rc.bFlatAreaLowQpEn, rc.bPerceptualQualityOptimization,
                 rc.bPerceptualQualityOptimization ? rc.bFlatAreaLowQpEn : 0);
    // Low QP for flat areas needs rate control fully on, and QP modulation without its refresh.
    if (rc.bFlatAreaLowQpEn &&
        (rc.ui32RCFlag != MIREL_RC_ON || !rc.bEnableQPMod || rc.bEnableQPModRefresh))
        return kInvalid;
    encoderDebug("lumo_debug: bFlatAreaLowQpEn=%d\n", rc.bFlatAreaLowQpEn);
    encoderDebug("brask_debug: EncCommParams.skip_mode = %d EncCommParams.skip_coeff_cancel = %d\n",
                 video.skip_mode, video.skip_coeff_cancel);
    if (rc.eStaticAreasLowQpSel && !rc.bEnableQPMod) return kInvalid;

    // Subtracting 1 makes a size of 0 wrap to a huge value, so one comparison refuses both 0 and
    // anything above 511. An offset from -26 to 25 keeps the initial QP within 0 to 51.
    if (widthInMbs - 1 >= mostMacroblocks || heightInMbs - 1 >= mostMacroblocks ||
        sps.chroma_format_idc > 3 || pps.pic_init_qp_minus26 < -26 || pps.pic_init_qp_minus26 > 25)
        return kInvalid;
    // 4:2:0 at 8 bits passes with any profile here; monochrome, the other chroma formats and
    // deeper samples need a High one.
    const bool isOrdinary = sps.chroma_format_idc == 1 && sps.bit_depth_luma_minus8 == 0 &&
                            sps.bit_depth_chroma_minus8 == 0;
    if (!isOrdinary && !isHighProfile(sps.profile_idc)) return kInvalid; // the stream can't say it
    if (pps.num_slice_groups_minus1 != 0) return kInvalid;               // the hardware has one
    // If the largest of the three is in range, all are. They are checked for fixed QP alone.
    if (rc.ui32RCFlag == MIREL_RC_FIXQP &&
        std::max({rc.ui32InitialQpI, rc.ui32InitialQpP, rc.ui32InitialQpB}) > 51)
        return kInvalid;
    // A history buffer needs four bytes a macroblock, 32640 for 120 by 68. One unsuitable buffer
    // refuses the session, but only if the history is used.
    const auto canTakeHistory = [&](std::uint32_t buffer) {
        return Mapped<std::uint32_t>::IsPossible(buffer, 4 * Macroblocks());
    };
    if (rc.bMacroblockHistory && !std::ranges::all_of(video.historyBuffers, canTakeHistory))
        return kInvalid;
    return MIREL_STATUS_SUCCESS;
}

/// Rate control, frame types and references. A second INIT starts rate control again; the stream
/// goes on unless its pictures or their buffers are others.
MirelStatus CAVCController::StartDecisions() {
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    // Stays 0 unless rate control is fully on; the flat-area setup below gets it either way.
    std::int32_t step = 0;
    if (rc.ui32RCFlag != MIREL_RC_OFF) {
        sCRCInitParams params = RateControlParameters();
        params.unused1 = pps.num_ref_idx_l0_default_active_minus1 != 0;
        params.lowerInitialBitsRatio = pps.entropy_coding_mode_flag != 0;
        encoderDebug("laDebug: cqp %d lookaheadDepth %d enableStaticAreasLowQP %d\n", params.cqp,
                     params.lookaheadDepth, params.staticAreasLowQp);
        if (const MirelStatus status = StartRateControl(params); status != MIREL_STATUS_SUCCESS)
            return status;
        // Read once StartRateControl has succeeded. An initial QP of 26 gives 5; below 24 it stays
        // at 3 and above 30 at 9.
        if (rc.ui32RCFlag == MIREL_RC_ON)
            step = std::clamp(rateControl->Pass(0).initialQp - 21, 3, 9);
    }
    // The passes start afresh on each INIT, even when the stream goes on.
    for (Pass& pass : passes) {
        pass = {};
        pass.flatAreas.InitFlatMbLowQPParams(rc, {Macroblocks(), sps.chroma_format_idc}, step);
    }

    // Combines what the reference pictures depend on, such as size, number, buffers and sample
    // format. While it stays the same, the picture buffers are kept and ProvideReferences has
    // nothing to replace.
    const std::uint64_t pictures =
        fingerprint(rc.ui32RCFlag != MIREL_RC_OFF, video.ui32Width, video.ui32Height,
                    sps.max_num_ref_frames, video.lookaheadDepth, video.p_apsReconPictures,
                    video.coLocatedBuffers, video.lowResolutionPictures, video.PipeFlags,
                    bLrmeEnabled, sps.chroma_format_idc, IsDeep());
    // Storing and comparing in one step means that the next INIT is measured against this one.
    const bool isAnotherStream = std::exchange(dpbFingerprint, pictures) != pictures;
    if (isAnotherStream) pDpb.reset(), pLrmeDpb.reset();

    sCFrameTypeInitParams types = {};
    types.keyInterval = rc.keyInterval;
    types.idrPeriod = types.idrPeriodCopy = rc.ui32IdrPeriod;
    types.bFrames = video.BFrames;
    types.allIntraAreIdr = 1;
    types.lowDelay = video.LowDelay;
    types.frameRate = rc.ui32ExpectedFrameRate;
    types.baseFrameRate = rc.ui32AverageNonDroppableFrameRate;
    if (const MirelStatus status = StartFrameTypes(types, isAnotherStream);
        status != MIREL_STATUS_SUCCESS)
        return status;
    // With rate control off, no reference pictures are provided here.
    return rc.ui32RCFlag == MIREL_RC_OFF ? MIREL_STATUS_SUCCESS : ProvideReferences();
}

// Makes whichever of the two picture buffers is missing; one that StartDecisions kept is left as
// it is.
MirelStatus CAVCController::ProvideReferences() {
    for (std::unique_ptr<H264VideoEncoderDPB>* const dpb : {&pDpb, &pLrmeDpb}) {
        if (*dpb) continue;
        auto made = std::make_unique<H264VideoEncoderDPB>(
            video.ui32Width, video.ui32Height, sps.profile_idc, sps.level_idc,
            sps.chroma_format_idc, EncCommParams.clientId, bLrmeEnabled,
            video.PipeFlags.compressedReferences, IsDeep() ? 10 : 8);
        const MirelStatus status =
            made->ProvideForSession(sps.max_num_ref_frames, &video, video.lookaheadDepth);
        // The member is set only after success, so a failed buffer is freed and a later INIT can
        // try again.
        if (status != MIREL_STATUS_SUCCESS) return status;
        *dpb = std::move(made);
    }
    return MIREL_STATUS_SUCCESS;
}

// Finds the visible size in macroblocks and whether the right and bottom edges fall inside one.
// Uncropped pictures, monochrome and separately coded planes keep the full size.
void CAVCController::GetPicCropInfoFlag() {
    const H264_CROP_PARAMS& crop = sps.CropParams;
    visible = {widthInMbs, heightInMbs, 0, 0};
    if (!crop.frame_cropping_flag || sps.chroma_format_idc == 0 ||
        sps.separate_colour_plane_flag == 1)
        return;
    // Crop offsets count in chroma samples: two luma samples across for 4:2:0 and 4:2:2, but two
    // down for 4:2:0 alone.
    const std::uint32_t right = crop.frame_crop_right_offset << (sps.chroma_format_idc < 3);
    const std::uint32_t bottom = crop.frame_crop_bottom_offset << (sps.chroma_format_idc < 2);
    // A partly visible macroblock counts as visible. With 68 rows and 8 lines cropped, (1103 - 8)
    // >> 4 is still 68 and bit 1 of cropFlags is set; 16 lines give 67 and no flag.
    visible = {.width = ((widthInMbs * 16 | 15) - right) >> 4,
               .height = ((heightInMbs * 16 | 15) - bottom) >> 4,
               .cropFlags = std::uint32_t{right % 16 != 0} | std::uint32_t{bottom % 16 != 0} << 1,
               .isCropped = 1};
}

void CAVCController::BuildTables() {
    // The QP modulation option selects the wide costs, which also hands luma and chroma
    // cancellation to the skip mode.
    quantisers.InitCoeffCancelCostRegs(cancellation(video.skip_mode, video.skip_coeff_cancel,
                                                    video.qcoeff_cancel, video.rc.bQPModOption));
    quantisers.SetRoundingOffsetRegs(video.MdSearchOption);
    quantisers.InitScalingListRegs(sps);
    // The defaults go first, so that build works on top of them.
    modeDecision.SetDefaultParameters();
    modeDecision.build({.restrictMotionVectors = RestrictsVectors(),
                        .disable_skip_mode = video.disable_skip_mode,
                        .disable_intra_mode = video.disable_intra_mode,
                        .enable_IPCM_in_IntraSlice = video.enable_IPCM_in_IntraSlice,
                        .mode_8x8_transform = video.mode_8x8_transform,
                        .MD_IntraOffset = video.rc.MD_IntraOffset});
}

void CAVCController::DumpParameters() const {
    H264DumpedSession session = {.verbose = video.verbose,
                                 .slices = sliceCount,
                                 .ui32RCFlag = video.rc.ui32RCFlag,
                                 .skip_mode = video.skip_mode,
                                 .qcoeff_cancel = video.qcoeff_cancel,
                                 .search_range = video.search_range,
                                 .enable_IPCM_in_IntraSlice = video.enable_IPCM_in_IntraSlice,
                                 .p_apsCavlc = {},
                                 .p_apsSrcNbrInfo = video.p_apsSrcNbrInfo,
                                 .p_apsSrcNbrPixels = video.p_apsSrcNbrPixels,
                                 .p_apsSrcNbrData = video.p_apsSrcNbrData};
    // An array can't be initialised from another, so it starts empty and is copied here. The size
    // is the destination's, so the source must be at least as large.
    std::memcpy(session.p_apsCavlc, video.p_apsCavlc, sizeof(session.p_apsCavlc));
    DebugInit(session, video, sps, pps);
}
