/*
 * Turns the decision about a frame into the fields of its H.264 slice header. The outer function
 * picks the frame's type and QP from the common parameters; the inner one checks its input, fills
 * the header and moves on the numbering kept for each pass. That numbering depends on the previous
 * frame and on the last IDR frame, so frames must come in coding order. A call with
 * noFrameNumAdvance reads it but leaves it as it was.
 */
#include "encoder/avc/slice_preparation.h"

#include "encoder/print.h"

#include <algorithm>
#include <cstdlib>
#include <span>

namespace {

constexpr std::uint32_t kNalSlice = 1;
constexpr std::uint32_t kNalIdrSlice = 5;

/// One less than the references in the list, as headers have it. A frame that found none still
/// says 1.
std::int32_t lastIndex(std::span<const ReferencePicture> list) {
    // An entry without a luma address isn't counted. Three references give 2; none gives -1, which
    // is raised to 0.
    const auto present = [](const ReferencePicture& picture) { return picture.buffers.luma != 0; };
    return std::max(std::int32_t(std::ranges::count_if(list, present)) - 1, 0);
}

/// The host's frame numbers may wrap.
std::int32_t orderDistance(std::int32_t to, std::int32_t from) {
    // Unsigned subtraction may wrap where signed would be undefined: from 0x7FFFFFFF to the bits
    // 0x80000000 the distance is 1.
    return std::int32_t(std::uint32_t(to) - std::uint32_t(from));
}

/// How far the picture lies between its references, in 1/256: what temporal prediction scales
/// motion by.
std::int32_t distanceScaleFactor(std::int32_t current, std::int32_t before, std::int32_t after) {
    const std::int32_t tb = std::clamp(orderDistance(current, before), -128, 127);
    const std::int32_t td = std::clamp(orderDistance(after, before), -128, 127);
    // References at the same position would otherwise cause a division by zero.
    if (td == 0) return 0;
    // For frame 2 between 0 and 4, tb = 2 and td = 4, so tx = 16386 / 4 = 4096 and (8192 + 32) >>
    // 6 = 128, which is halfway.
    const std::int32_t tx = (16384 + std::abs(td / 2)) / td;
    return std::clamp((tb * tx + 32) >> 6, -1024, 1023);
}

/// frame_num counts references: a frame after one that isn't keeps its number.
std::uint32_t nextFrameNum(H264SliceState::Pass& pass, bool noFrameNumAdvance) {
    // After an IDR frame with 0, a P frame gets 1, a non-reference B frame 2, and the frame after
    // that 2 again.
    if (!noFrameNumAdvance && !pass.previousNonReference) ++pass.frame_num;
    return pass.frame_num;
}

// Restarts the pass's numbering. idr_pic_id is 0 when poc is 0 and otherwise flips between 0 and
// 1.
void setupIdrFrame(H264SliceState::Pass& pass, H264_SLICE_HEADER_PARAMS& slice, std::int32_t poc) {
    slice.nal_unit_type = kNalIdrSlice;
    slice.IdrPicFlag = 1;
    slice.frame_num = pass.frame_num = 0;
    // Two IDR pictures in a row must differ.
    slice.idr_pic_id = pass.idr_pic_id = poc != 0 && pass.idr_pic_id == 0;
    // Later frames' order counts are measured from here.
    pass.idrPicOrderCnt = poc;
}

void Setup_B_Frame(H264_SLICE_HEADER_PARAMS& slice, const ReferenceFrameInfoData& references,
                   std::int32_t poc) {
    slice.slice_type = SLICE_TYPE_B;
    slice.num_ref_idx_l0_active_minus1 = lastIndex(references.l0);
    slice.num_ref_idx_l1_active_minus1 = lastIndex(references.l1);
    // Only the first reference of each list is used. Its identifier must count like the frame
    // numbers, as the two are subtracted.
    slice.direct_mode[0] = std::uint16_t(
        distanceScaleFactor(poc, references.l0[0].identifier, references.l1[0].identifier));
}

} // namespace

int MIREL_H264_PrepareSliceHeader(sCommonParams* common, const H264_PICTURE_HEADER_PARAMS* pps,
                                  H264_SLICE_HEADER_PARAMS* slice, std::uint32_t context,
                                  bool noFrameNumAdvance) {
    if (!common) {
        encoderPrint("MIREL ERROR: MIREL_H264_PrepareSliceHeader pEncParams == NULL\n");
        return 1;
    }
    const auto& [frame, references] = common->contexts[context];
    SlicePerFrameFields s{};
    s.frameType = frame.frameType;
    s.frameNumber = std::int32_t(frame.frameNumber);
    s.nonReference = references.nonReference;
    switch (frame.frameType) {
    case FRAME_TYPE_P:
        s.qp = std::uint8_t(common->ui32InitialQpP);
        break;
    case FRAME_TYPE_B:
    case FRAME_TYPE_B_NON_REFERENCE:
        s.qp = std::uint8_t(common->ui32InitialQpB);
        break;
    default:
        s.qp = std::uint8_t(common->ui32InitialQpI);
    }
    // In this mode the current QP of a rate control pass replaces the initial one chosen above.
    if (common->ui32RCFlag == 1) s.qp = common->currentQp[common->lookAheadPassRcIndex];

    // Called even when slice is null, since it reports that itself; the check therefore comes
    // after.
    prepareSliceHeaderForFW(*common, pps, slice, &s, context, noFrameNumAdvance);
    if (!slice) return 0;
    slice->bFWCreatesHeader = 1;
    return 0;
}

int prepareSliceHeaderForFW(sCommonParams& common, const H264_PICTURE_HEADER_PARAMS* pps,
                            H264_SLICE_HEADER_PARAMS* slice, const SlicePerFrameFields* s,
                            std::uint32_t context, bool noFrameNumAdvance) {
    // A missing argument or an unknown frame type is printed but still returns 0, with header and
    // pass state untouched.
    const char* missing = !pps ? "pps" : !slice ? "slice_header" : !s ? "s" : nullptr;
    if (missing) {
        encoderPrint("MIREL ERROR: prepareSliceHeaderForFW with %s = NULL \n", missing);
        return 0;
    }
    const std::uint32_t type = s->frameType;
    const bool isB = type == FRAME_TYPE_B || type == FRAME_TYPE_B_NON_REFERENCE;
    if (type > FRAME_TYPE_IDR && !isB) {
        encoderPrint("MIREL ERROR: prepareSliceHeaderForFW frametype not recognized\n");
        return 0;
    }
    const bool isIntra = type == FRAME_TYPE_I || type == FRAME_TYPE_IDR;
    // Intra frames count as references whatever the flag says.
    const bool nonReference = !isIntra && s->nonReference;
    const ReferenceFrameInfoData& references = common.contexts[context].references;
    // Works on a copy, so that a call that must not advance the numbering can drop its changes at
    // the end.
    H264SliceState::Pass pass = common.h264.pass[common.dpbPassIndex];

    slice->direct_mode[4] = 0xFF;
    slice->nal_ref_idc = nonReference ? 0 : 1;
    // -1 stands for an unused list; P frames replace the first, B frames both.
    slice->num_ref_idx_l0_active_minus1 = -1;
    slice->num_ref_idx_l1_active_minus1 = -1;
    if (type == FRAME_TYPE_IDR) {
        setupIdrFrame(pass, *slice, s->frameNumber);
    } else {
        slice->nal_unit_type = kNalSlice;
        slice->IdrPicFlag = 0;
        slice->frame_num = nextFrameNum(pass, noFrameNumAdvance);
    }
    if (isIntra) slice->slice_type = SLICE_TYPE_I;
    if (type == FRAME_TYPE_P) {
        slice->slice_type = SLICE_TYPE_P;
        slice->num_ref_idx_l0_active_minus1 = lastIndex(references.l0);
    }
    if (isB) Setup_B_Frame(*slice, references, s->frameNumber);

    // An IDR frame gets 0, since setupIdrFrame has just stored its own number. Frame 34 after an
    // IDR frame at 30 gets 4.
    slice->pic_order_cnt_lsb = std::uint32_t(orderDistance(s->frameNumber, pass.idrPicOrderCnt));
    // The QP is sent relative to the picture set's: QP 30 with an initial offset of 2 gives 2.
    slice->slice_qp_delta = s->qp - 26 - pps->pic_init_qp_minus26;
    // List 1 is compared for B frames alone; in other frames it is -1, which as unsigned would
    // differ from a normal default.
    slice->num_ref_idx_active_override_flag =
        std::uint32_t(slice->num_ref_idx_l0_active_minus1) !=
            pps->num_ref_idx_l0_default_active_minus1 ||
        (isB && std::uint32_t(slice->num_ref_idx_l1_active_minus1) !=
                    pps->num_ref_idx_l1_default_active_minus1);
    // nextFrameNum reads this for the following frame.
    pass.previousNonReference = nonReference;
    // The search may be a frame ahead of the pipe, whose frame still counts from the old IDR frame.
    if (!noFrameNumAdvance) common.h264.pass[common.dpbPassIndex] = pass;
    return 0;
}
