/*
 * Fills the firmware's H.265 commands: the session's with video, sequence and picture parameters,
 * the frame's with its slice header and references. Who plans the references decides where their
 * sets go. With rate control a table of sets is handed over once with the session, otherwise each
 * frame brings a set of its own. Sizes arrive in macroblocks of 16 samples and are turned into
 * coding tree blocks of 32 where H.265 counts in those.
 */
#include "chip/host/encoder/codec_commands.h"
#include "chip/host/encoder/reference_plan.h"

#include <algorithm>

namespace chip {
namespace {

// The set is the picture parameter set a slice names, the weights are the mode that goes with it.
// `describe_frame` must switch both together.
constexpr std::uint32_t own_scaling_set = 1, own_scaling_weights = 2;
constexpr std::uint8_t weight_denominator_bits = 6;

void describe_layers(const SessionSettings& settings, HEVC_VIDEO_HEADER_PARAMS& vps,
                     HEVC_SEQUENCE_HEADER_PARAMS& sps) {
    vps.SizeOfStructure = sizeof(vps);
    vps.vps_base_layer_internal_flag = vps.vps_base_layer_available_flag = 1;
    // Profile 1 is Main, and a stream has to declare itself compatible with its own profile.
    vps.PTL.general_profile_idc = vps.PTL.general_profile_compatibility_flag[1] = 1;
    vps.PTL.general_source_flag[0] = vps.PTL.general_source_flag[3] = 1; // whole frames
    // The level is written as thirty times its number: 153 is 5.1.
    vps.PTL.general_level_idc = 153;
    sps.PTL = vps.PTL;
    // `temporal_layers` counts the layers above the first, so it already is the "minus 1" value.
    // The standard demands the nesting flag when there is a single layer.
    sps.sps_max_sub_layers_minus1 = vps.vps_max_sub_layers_minus1 = settings.temporal_layers;
    sps.sps_temporal_id_nesting_flag = vps.vps_temporal_id_nesting_flag =
        settings.temporal_layers == 0;
    // B frames with one layer above the first make a pyramid.
    const unsigned reordered =
        settings.temporal_layers == 1 && settings.b_frames ? 2 : std::min(settings.b_frames, 2u);
    // The bound is inclusive because layer 0 counts too. One B frame gives a reorder depth of 1
    // without extra layers but 2 with one extra layer, and three B frames give 2 either way.
    for (unsigned layer = 0; layer <= settings.temporal_layers; ++layer) {
        sps.sps_max_dec_pic_buffering_minus1[layer] = vps.vps_max_dec_pic_buffering_minus1[layer] =
            settings.held_pictures();
        sps.sps_max_num_reorder_pics[layer] = vps.vps_max_num_reorder_pics[layer] = reordered;
    }
}

void describe_sequence(const SessionSettings& settings, HEVC_SEQUENCE_HEADER_PARAMS& sps) {
    sps.SizeOfStructure = sizeof(sps);
    sps.chroma_format_idc = 1;
    // The hardware knows sizes in macroblocks only.
    sps.pic_width_in_luma_samples = 16 * settings.columns();
    sps.pic_height_in_luma_samples = 16 * settings.rows();
    // Rounds up, since an odd macroblock still needs a tree block: 45 rows make 23.
    sps.picWidthInCtbsY = (settings.columns() + 1) / 2;
    sps.picHeightInCtbsY = (settings.rows() + 1) / 2;
    HEVC_CONF_WINDOW_PARAMS& window = sps.ConfWindowParams;
    // Takes away what rounding to macroblocks has added, in steps of two luma samples. For a
    // height of 1080 that is (1088 - 1080) / 2 = 4.
    window.conf_win_right_offset = (sps.pic_width_in_luma_samples - settings.width) / 2;
    window.conf_win_bottom_offset = (sps.pic_height_in_luma_samples - settings.height) / 2;
    window.conformance_window_flag = window.conf_win_right_offset || window.conf_win_bottom_offset;
    sps.log2_max_pic_order_cnt_lsb_minus4 = order_count_bits - 4;
    // Its blocks: coding from 8 to 32, transforms from 4 to 32.
    sps.log2_diff_max_min_luma_coding_block_size = 2;
    // These fields hold differences of logarithms: 8 << 2 and 4 << 3 both reach 32.
    sps.log2_diff_max_min_transform_block_size = 3;
    sps.max_transform_hierarchy_depth_inter = 1;
    sps.scaling_list_enabled_flag = settings.own_scaling;
    sps.bFWCreatesHeader = 1;
}

} // namespace

void describe_session(const SessionSettings& settings, sCMirelCmdHevcInit& init) {
    init.header.id = CMIREL_CMD_HEVC_INIT;
    init.priority = settings.priority;
    describe_layers(settings, init.vps, init.sps);
    describe_sequence(settings, init.sps);

    HEVC_PICTURE_HEADER_PARAMS& pps = init.pps;
    pps.SizeOfStructure = sizeof(pps);
    // Wavefront coding: each row of tree blocks takes its entropy state from the row above, and
    // dependent segments let a slice be split at such rows.
    pps.entropy_coding_sync_enabled_flag = pps.dependent_slice_segments_enabled_flag = 1;
    pps.deblocking_filter_control_present_flag = 1;
    pps.pps_deblocking_filter_disabled_flag = !settings.deblocking;
    pps.weighted_pred_flag = pps.weighted_bipred_flag = settings.weighted_prediction;
    pps.bFWCreatesHeader = 1;

    MIREL_VIDEO_PARAMS& video = init.video;
    video.pps_ids[1] = own_scaling_set;
    // The second parameter set counts only with own scaling, so this is 1 or 2.
    video.num_pps = 1 + settings.own_scaling;
    video.FormatWord = 1 << 2; // 4:2:0
    video.input_bitdepth = 8;
    video.RpsOption = 1;        // B frames are no pyramid
    video.bFrameTypeOption = 1; // every intra frame is an IDR frame
    video.HierParam1 = static_cast<std::uint16_t>(settings.temporal_layers);
    video.HierParam2 = settings.temporal_layers > 0 && settings.b_frames > 0;
    video.LowResOption = settings.weighted_prediction;
    video.long_term_ref = settings.long_term_period;

    init.rps.ltrps.long_term_ref_pics_present_flag = settings.long_term_period != 0;
    // Anchors are `b_frames + 1` pictures apart. Distances above 5 have no plan, and the sets then
    // stay as they were.
    if (settings.rate_control != MIREL_RC_OFF)
        PlanReferenceSets(init.rps.strps, settings.b_frames + 1, settings.held_pictures());
}

void describe_frame(const SessionSettings& settings, const PlannedFrame& frame,
                    sCMirelCmdHevcEncode& encode) {
    encode.header.id = CMIREL_CMD_HEVC_ENCODE;
    encode.context.context_height_in_mb = settings.context_rows;
    encode.picture.scalingWeightMode = settings.own_scaling ? own_scaling_weights : 0;
    HEVC_SLICE_HEADER_PARAMS& slice = encode.slice;
    slice.SizeOfStructure = sizeof(slice);
    slice.slice_pic_parameter_set_id = settings.own_scaling ? own_scaling_set : 0;
    slice.pic_output_flag = slice.collocated_from_l0_flag = 1;
    slice.slice_deblocking_filter_disabled_flag = !settings.deblocking;
    slice.wp.luma_log2_weight_denom = slice.wp.chroma_log2_weight_denom = weight_denominator_bits;
    slice.slice_qp_delta = settings.qp - 26;
    slice.rowsPerSegment = settings.segment_rows;
    // The map counts rows of tree blocks here, not macroblock rows as for H.264.
    fill_slice_map(slice.slices_map_rows, (settings.rows() + 1) / 2, settings.slices);
    if (settings.rate_control != MIREL_RC_OFF) return;

    // Type 20 is an IDR frame without leading pictures. That holds because `FrameOrder` lets no B
    // frame wait for an IDR frame.
    constexpr std::uint32_t trailing_unreferenced = 0, trailing = 1, idr = 20;
    slice.nal_unit_type = frame.type == FRAME_TYPE_IDR ? idr
                          : frame.type == FRAME_TYPE_B ? trailing_unreferenced
                                                       : trailing;
    slice.slice_type = slice_type_of(frame.type);
    slice.slice_pic_order_cnt_lsb = frame.order % (1 << order_count_bits);
    // List lengths change from frame to frame, for instance after an IDR frame, so the defaults of
    // the parameter set can't serve.
    slice.num_ref_idx_active_override_flag = 1;
    slice.num_ref_idx_l0_active_minus1 = static_cast<int>(frame.l0.size()) - 1;
    slice.num_ref_idx_l1_active_minus1 = static_cast<int>(frame.l1.size()) - 1;
    // Names every picture the decoder holds, not just those in `l0` and `l1`. A decoder drops what
    // the set leaves out, and later frames could no longer refer to it.
    NamedPictures named;
    for (const PlannedFrame::Reference& reference : frame.held)
        named.Add(reference.order, true);
    encode.rps.own = ShortTermSet(frame.order, named);
}

} // namespace chip
