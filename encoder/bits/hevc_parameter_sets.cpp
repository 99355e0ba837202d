#include "encoder/bits/hevc_parameter_sets.h"

#include "encoder/bits/hevc_scaling_list_data.h"
#include "encoder/bits/video_signal.h"

namespace {
constexpr std::uint32_t kNalSps = 33;
constexpr std::uint32_t kNalPps = 34;
} // namespace

std::uint32_t HEVC_SPS::seq_parameter_set_rbsp(const HEVC_RPS& rps) {
    writer_.startUnit();
    writer_.hevc_nal_header(kNalSps, 0, 1);
    writer_.write_u(params_.sps_video_parameter_set_id, 4);
    writer_.write_u(params_.sps_max_sub_layers_minus1, 3);
    writer_.write_flag(params_.sps_temporal_id_nesting_flag);
    ptl_.ptl_parameters(writer_, true, params_.sps_max_sub_layers_minus1);
    pictureFormat();
    coding_tools();
    reference_sets(rps);
    writer_.write_flag(params_.sps_temporal_mvp_enabled_flag,
                       params_.strong_intra_smoothing_enabled_flag,
                       params_.VUI.vui_parameters_present_flag);
    if (params_.VUI.vui_parameters_present_flag) vui_parameters();
    writer_.write_flag(0); // sps_extension_present_flag: the record has no extension

    const std::uint32_t bytes = writer_.RbspTrailingBits(params_.header_bytes);
    params_.header_len = bytes * 8;
    params_.epc = bytes ? 32 + writer_.emulationBits() : 0;
    return bytes;
}

void HEVC_SPS::pictureFormat() {
    writer_.write_ue(params_.sps_seq_parameter_set_id);
    writer_.write_ue(params_.chroma_format_idc);
    if (params_.chroma_format_idc == 3) writer_.write_flag(params_.separate_colour_plane_flag);
    writer_.write_ue(params_.pic_width_in_luma_samples);
    writer_.write_ue(params_.pic_height_in_luma_samples);
    const HEVC_CONF_WINDOW_PARAMS& window = params_.ConfWindowParams;
    writer_.write_flag(window.conformance_window_flag);
    if (window.conformance_window_flag) {
        writer_.write_ue(window.conf_win_left_offset);
        writer_.write_ue(window.conf_win_right_offset);
        writer_.write_ue(window.conf_win_top_offset);
        writer_.write_ue(window.conf_win_bottom_offset);
    }
    writer_.write_ue(params_.bit_depth_luma_minus8);
    writer_.write_ue(params_.bit_depth_chroma_minus8);
    writer_.write_ue(params_.log2_max_pic_order_cnt_lsb_minus4);

    const std::uint32_t maxSubLayer = params_.sps_max_sub_layers_minus1;
    writer_.write_flag(params_.sps_sub_layer_ordering_info_present_flag);
    if (!writer_.within(maxSubLayer, 6)) return;
    for (std::uint32_t i = params_.sps_sub_layer_ordering_info_present_flag ? 0 : maxSubLayer;
         i <= maxSubLayer; ++i) {
        writer_.write_ue(params_.sps_max_dec_pic_buffering_minus1[i]);
        writer_.write_ue(params_.sps_max_num_reorder_pics[i]);
        writer_.write_ue(params_.sps_max_latency_increase_plus1[i]);
    }
}

void HEVC_SPS::coding_tools() {
    writer_.write_ue(params_.log2_min_luma_coding_block_size_minus3);
    writer_.write_ue(params_.log2_diff_max_min_luma_coding_block_size);
    writer_.write_ue(params_.log2_min_transform_block_size_minus2);
    writer_.write_ue(params_.log2_diff_max_min_transform_block_size);
    writer_.write_ue(params_.max_transform_hierarchy_depth_inter);
    writer_.write_ue(params_.max_transform_hierarchy_depth_intra);
    writer_.write_flag(params_.scaling_list_enabled_flag);
    if (params_.scaling_list_enabled_flag) {
        writer_.write_flag(params_.sps_scaling_list_data_present_flag);
        if (params_.sps_scaling_list_data_present_flag)
            write_scaling_list_data(writer_, params_.scaling_list);
    }
    writer_.write_flag(params_.amp_enabled_flag, params_.sample_adaptive_offset_enabled_flag,
                       params_.pcm_enabled_flag);
    if (params_.pcm_enabled_flag) {
        writer_.write_u(params_.pcm_sample_bit_depth_luma_minus1, 4);
        writer_.write_u(params_.pcm_sample_bit_depth_chroma_minus1, 4);
        writer_.write_ue(params_.log2_min_pcm_luma_coding_block_size_minus3);
        writer_.write_ue(params_.log2_diff_max_min_pcm_luma_coding_block_size);
        writer_.write_flag(params_.pcm_loop_filter_disabled_flag);
    }
}

void HEVC_SPS::reference_sets(const HEVC_RPS& rps) {
    const std::uint32_t sets = rps.params().strps.num_short_term_ref_pic_sets;
    writer_.write_ue(sets);
    if (!writer_.within(sets, HEVC_SPS_SHORT_TERM_RPS::kMaxSets)) return;
    for (std::uint32_t set = 0; set < sets; ++set)
        rps.short_term_ref_pic_set(set, sets, set - 1, writer_);

    const HEVC_SPS_LONG_TERM_RPS& longTerm = rps.params().ltrps;
    writer_.write_flag(longTerm.long_term_ref_pics_present_flag);
    if (!longTerm.long_term_ref_pics_present_flag) return;
    writer_.write_ue(longTerm.num_long_term_ref_pics_sps);
    if (!writer_.within(longTerm.num_long_term_ref_pics_sps,
                        std::size(longTerm.lt_ref_pic_poc_lsb_sps)) ||
        !writer_.within(params_.log2_max_pic_order_cnt_lsb_minus4, 12))
        return;
    for (std::uint32_t i = 0; i < longTerm.num_long_term_ref_pics_sps; ++i) {
        writer_.write_u(longTerm.lt_ref_pic_poc_lsb_sps[i],
                        params_.log2_max_pic_order_cnt_lsb_minus4 + 4);
        writer_.write_flag(longTerm.used_by_curr_pic_lt_sps_flag[i]);
    }
}

/// The record has no overscan or timing contents: their flags are 0 whatever it says, as a decoder
/// would read contents behind them.
void HEVC_SPS::vui_parameters() {
    const HEVC_VUI_PARAMS& vui = params_.VUI;
    constexpr std::uint32_t kExtendedSar = 255;

    writer_.write_flag(vui.aspect_ratio_info_present_flag);
    if (vui.aspect_ratio_info_present_flag) {
        writer_.write_u(vui.aspect_ratio_idc, 8);
        if (vui.aspect_ratio_idc == kExtendedSar) {
            writer_.write_u(vui.sar_width, 16);
            writer_.write_u(vui.sar_height, 16);
        }
    }
    writer_.write_flag(0); // overscan_info_present_flag
    write_video_signal(writer_, vui, vui.matrix_coeffs);
    writer_.write_flag(vui.neutral_chroma_indication_flag, vui.field_seq_flag,
                       vui.frame_field_info_present_flag, vui.default_display_window_flag);
    if (vui.default_display_window_flag) {
        writer_.write_ue(vui.def_disp_win_left_offset);
        writer_.write_ue(vui.def_disp_win_right_offset);
        writer_.write_ue(vui.def_disp_win_top_offset);
        writer_.write_ue(vui.def_disp_win_bottom_offset);
    }
    writer_.write_flag(0); // vui_timing_info_present_flag
    writer_.write_flag(vui.bitstream_restriction_flag);
    if (vui.bitstream_restriction_flag) {
        writer_.write_flag(vui.tiles_fixed_structure_flag,
                           vui.motion_vectors_over_pic_boundaries_flag,
                           vui.restricted_ref_pic_lists_flag);
        writer_.write_ue(vui.min_spatial_segmentation_idc);
        writer_.write_ue(vui.max_bytes_per_pic_denom);
        writer_.write_ue(vui.max_bits_per_min_cu_denom);
        writer_.write_ue(vui.log2_max_mv_length_horizontal);
        writer_.write_ue(vui.log2_max_mv_length_vertical);
    }
}

std::uint32_t HEVC_PPS::pic_parameter_set_rbsp(std::uint32_t offsets) {
    writer_.startUnit();
    writer_.hevc_nal_header(kNalPps, 0, 1);
    writer_.write_ue(params_.pps_pic_parameter_set_id);
    writer_.write_ue(params_.pps_seq_parameter_set_id);
    writer_.write_flag(params_.dependent_slice_segments_enabled_flag,
                       params_.output_flag_present_flag);
    writer_.write_u(params_.num_extra_slice_header_bits, 3);
    writer_.write_flag(params_.sign_data_hiding_enabled_flag, params_.cabac_init_present_flag);
    writer_.write_ue(params_.num_ref_idx_l0_default_active_minus1);
    writer_.write_ue(params_.num_ref_idx_l1_default_active_minus1);
    writer_.write_se(params_.init_qp_minus26);
    writer_.write_flag(params_.constrained_intra_pred_flag, params_.transform_skip_enabled_flag,
                       params_.cu_qp_delta_enabled_flag);
    if (params_.cu_qp_delta_enabled_flag) writer_.write_ue(params_.diff_cu_qp_delta_depth);
    const bool hasOffsets = offsets < std::size(params_.pps_cb_qp_offset);
    writer_.write_se(hasOffsets ? params_.pps_cb_qp_offset[offsets] : 0);
    writer_.write_se(hasOffsets ? params_.pps_cr_qp_offset[offsets] : 0);
    writer_.write_flag(params_.pps_slice_chroma_qp_offsets_present_flag, params_.weighted_pred_flag,
                       params_.weighted_bipred_flag, params_.transquant_bypass_enabled_flag,
                       params_.tiles_enabled_flag, params_.entropy_coding_sync_enabled_flag);
    if (params_.tiles_enabled_flag) tiles();
    writer_.write_flag(params_.pps_loop_filter_across_slices_enabled_flag);
    deblocking();
    writer_.write_flag(params_.pps_scaling_list_data_present_flag);
    if (params_.pps_scaling_list_data_present_flag)
        write_scaling_list_data(writer_, params_.scaling_list);
    writer_.write_flag(params_.lists_modification_present_flag);
    writer_.write_ue(params_.log2_parallel_merge_level_minus2);
    writer_.write_flag(params_.slice_segment_header_extension_present_flag);
    extension();

    const std::uint32_t used = params_.header_len / 8;
    if (used > area_.size()) {
        writer_.fail(MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
        return 0;
    }
    const std::uint32_t bytes = writer_.RbspTrailingBits(area_.subspan(used));
    params_.header_len += bytes * 8;
    params_.epc = bytes ? 32 + writer_.emulationBits() : 0;
    return bytes;
}

void HEVC_PPS::tiles() {
    writer_.write_ue(params_.num_tile_columns_minus1);
    writer_.write_ue(params_.num_tile_rows_minus1);
    writer_.write_flag(params_.uniform_spacing_flag);
    if (!params_.uniform_spacing_flag &&
        writer_.within(params_.num_tile_columns_minus1, std::size(params_.column_width_minus1)) &&
        writer_.within(params_.num_tile_rows_minus1, std::size(params_.row_height_minus1))) {
        for (std::uint32_t i = 0; i < params_.num_tile_columns_minus1; ++i)
            writer_.write_ue(params_.column_width_minus1[i]);
        for (std::uint32_t i = 0; i < params_.num_tile_rows_minus1; ++i)
            writer_.write_ue(params_.row_height_minus1[i]);
    }
    writer_.write_flag(params_.loop_filter_across_tiles_enabled_flag);
}

void HEVC_PPS::deblocking() {
    writer_.write_flag(params_.deblocking_filter_control_present_flag);
    if (!params_.deblocking_filter_control_present_flag) return;
    writer_.write_flag(params_.deblocking_filter_override_enabled_flag,
                       params_.pps_deblocking_filter_disabled_flag);
    if (!params_.pps_deblocking_filter_disabled_flag) {
        writer_.write_se(params_.pps_beta_offset_div2);
        writer_.write_se(params_.pps_tc_offset_div2);
    }
}

/// Of the extensions the record has only the one for more colour ranges.
void HEVC_PPS::extension() {
    writer_.write_flag(params_.pps_extension_flag);
    if (!params_.pps_extension_flag) return;
    writer_.write_flag(params_.pps_range_extension_flag);
    writer_.write_flag(0); // pps_multilayer_extension_flag
    writer_.write_u(0, 6); // pps_extension_6bits
    if (!hasRangeExtension(params_)) return;
    if (params_.transform_skip_enabled_flag)
        writer_.write_ue(params_.log2_max_transform_skip_block_size_minus2);
    writer_.write_flag(params_.cross_component_prediction_enabled_flag,
                       params_.chroma_qp_offset_list_enabled_flag);
    if (params_.chroma_qp_offset_list_enabled_flag) {
        writer_.write_ue(params_.diff_cu_chroma_qp_offset_depth);
        writer_.write_ue(params_.chroma_qp_offset_list_len_minus1);
        if (writer_.within(params_.chroma_qp_offset_list_len_minus1, 5))
            for (std::uint32_t i = 0; i <= params_.chroma_qp_offset_list_len_minus1; ++i) {
                writer_.write_se(params_.cb_qp_offset_list[i]);
                writer_.write_se(params_.cr_qp_offset_list[i]);
            }
    }
    writer_.write_ue(params_.log2_sao_offset_scale_luma);
    writer_.write_ue(params_.log2_sao_offset_scale_chroma);
}
