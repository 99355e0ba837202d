/*
 * Fills the firmware's H.264 commands: one opens a session with its sequence and picture
 * parameters, the other describes a frame through its slice header. With rate control the slice
 * header stays without type, order and references, as the planned frame doesn't carry them. The
 * counters in a slice header are cut to the widths that the sequence header announces, so both
 * must use the same constants.
 */
#include "chip/host/encoder/codec_commands.h"

#include <algorithm>

namespace chip {
namespace {

constexpr unsigned frame_num_bits = 8;

void describe_sequence(const SessionSettings& settings, H264_SEQUENCE_HEADER_PARAMS& sps) {
    sps.SizeOfStructure = sizeof(sps);
    sps.profile_idc = 100;
    sps.level_idc = 51;
    sps.chroma_format_idc = 1;
    // The hardware takes the lists whether the stream has them or not.
    for (auto& list : sps.ScalingList4x4)
        std::ranges::fill(list, 16);
    // A weight of 16 everywhere is the flat list, which leaves the quantiser as it is.
    for (auto& list : sps.ScalingList8x8)
        std::ranges::fill(list, 16);
    sps.log2_max_frame_num_minus4 = frame_num_bits - 4;
    sps.log2_max_pic_order_cnt_lsb_minus4 = order_count_bits - 4;
    sps.max_num_ref_frames = settings.held_pictures();
    sps.pic_width_in_mbs_minus1 = settings.columns() - 1;
    sps.pic_height_in_map_units_minus1 = settings.rows() - 1;
    sps.frame_mbs_only_flag = sps.direct_8x8_inference_flag = 1;

    H264_VUI_PARAMS& vui = sps.VUI;
    vui.vui_parameters_present_flag = vui.bitstream_restriction_flag = 1;
    vui.motion_vectors_over_pic_boundaries_flag = 1;
    vui.log2_max_mv_length_horizontal = vui.log2_max_mv_length_vertical = 10;
    // B frames aren't references in the host's order, so just the anchor behind them is decoded
    // early: a depth of one.
    vui.max_num_reorder_frames = settings.b_frames > 0;
    vui.max_dec_frame_buffering = settings.held_pictures();

    H264_CROP_PARAMS& crop = sps.CropParams;
    // Cropping counts in steps of two luma samples because chroma has half the size. A height of
    // 1080 in 68 rows gives (1088 - 1080) / 2 = 4.
    crop.frame_crop_right_offset = (16 * settings.columns() - settings.width) / 2;
    crop.frame_crop_bottom_offset = (16 * settings.rows() - settings.height) / 2;
    crop.frame_cropping_flag = crop.frame_crop_right_offset || crop.frame_crop_bottom_offset;
    sps.bFWCreatesHeader = 1;
}

} // namespace

void describe_session(const SessionSettings& settings, sCMirelCmdAvcInit& init) {
    init.header.id = CMIREL_CMD_AVC_INIT;
    init.priority = settings.priority;
    describe_sequence(settings, init.sps);
    init.pps.SizeOfStructure = sizeof(init.pps);
    init.pps.entropy_coding_mode_flag = settings.cabac;
    init.pps.deblocking_filter_control_present_flag = 1;
    init.pps.bFWCreatesHeader = 1;
}

void describe_frame(const SessionSettings& settings, const PlannedFrame& frame,
                    sCMirelCmdAvcEncode& encode) {
    encode.header.id = CMIREL_CMD_AVC_ENCODE;
    encode.context.context_height_in_mb = settings.context_rows;
    H264_SLICE_HEADER_PARAMS& slice = encode.slice;
    slice.SizeOfStructure = sizeof(slice);
    slice.disable_deblocking_filter_idc = !settings.deblocking;
    slice.direct_spatial_mv_pred_flag = 1;
    slice.bFWCreatesHeader = 1;
    // The QP is sent as its distance from 26: 30 becomes 4, and 20 becomes -6.
    slice.slice_qp_delta = settings.qp - 26;
    fill_slice_map(slice.slice_map, settings.rows(), settings.slices);
    if (settings.rate_control != MIREL_RC_OFF) return;

    slice.IdrPicFlag = frame.type == FRAME_TYPE_IDR;
    slice.nal_unit_type = slice.IdrPicFlag ? 5 : 1;
    slice.nal_ref_idc = frame.type != FRAME_TYPE_B;
    slice.slice_type = slice_type_of(frame.type);
    slice.idr_pic_id = frame.idr_id;
    // Wraps at the announced width, so frame 256 after an IDR frame is 0 again.
    slice.frame_num = frame.frame_num % (1 << frame_num_bits);
    slice.pic_order_cnt_lsb = frame.order % (1 << order_count_bits);
    // The size is made signed first, since an empty list, as in an IDR frame, has to give -1.
    slice.num_ref_idx_l0_active_minus1 = static_cast<int>(frame.l0.size()) - 1;
    slice.num_ref_idx_l1_active_minus1 = static_cast<int>(frame.l1.size()) - 1;
}

} // namespace chip
