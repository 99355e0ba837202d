#pragma once

#include <cstddef>
#include <cstdint>

// The host's H.265 parameter sets. Fields bear the names of the standard's syntax elements; flags
// are 0 or anything else.

struct HEVC_PROFILE_TIER_LEVEL {
    std::uint32_t general_profile_space;
    std::uint8_t general_tier_flag;
    std::uint32_t general_profile_idc;
    std::uint8_t general_profile_compatibility_flag[32];
    /// progressive source, interlaced source, non-packed, frame only
    std::uint8_t general_source_flag[4];
    /// max 12, 10 and 8 bit, max 4:2:2, 4:2:0 and monochrome, intra, one picture only, lower bit
    /// rate
    std::uint8_t general_constraint_flag[9];
    std::uint32_t general_level_idc;

    /// The same for the lower temporal sub-layers, which come last in each array.
    std::uint8_t sub_layer_profile_present_flag[8];
    std::uint8_t sub_layer_level_present_flag[8];
    std::uint32_t sub_layer_profile_space[8];
    std::uint8_t sub_layer_tier_flag[8];
    std::uint32_t sub_layer_profile_idc[8];
    std::uint8_t sub_layer_profile_compatibility_flag[8][32];
    std::uint8_t sub_layer_source_flag[4][8];
    std::uint8_t sub_layer_constraint_flag[9][8];
    std::uint32_t sub_layer_level_idc[8];
};
static_assert(sizeof(HEVC_PROFILE_TIER_LEVEL) == 544);

/// The second layer's part of the video parameter set. Arrays hold two layers.
struct HEVC_VPS_EXTENSION {
    std::uint8_t splitting_flag;
    std::uint16_t scalability_mask; ///< bit i: scalability_mask_flag[i]
    std::uint8_t dimension_id_len_minus1[16];
    std::uint8_t dimension_id[2][16];
    std::uint8_t vps_nuh_layer_id_present_flag;
    std::uint8_t layer_id_in_nuh[2];
    std::uint8_t view_id_len;
    std::uint8_t direct_dependency_flag[2][2];
    std::uint8_t num_add_layer_sets;
    std::uint8_t highest_layer_idx_plus1[2][2];
    std::uint8_t vps_sub_layers_max_minus1_present_flag;
    std::uint8_t max_tid_ref_present_flag;
    std::uint8_t default_ref_layers_active_flag;
    std::uint8_t vps_num_profile_tier_level_minus1;
    std::uint8_t num_add_olss;
    std::uint8_t default_output_layer_idc;
    std::uint8_t vps_num_rep_formats_minus1;
    std::uint8_t max_one_active_ref_layer_flag;
    std::uint8_t vps_poc_lsb_aligned_flag;
    std::uint16_t sub_layer_flag_info; ///< bit i: sub_layer_flag_info_present_flag[i]
    std::uint8_t direct_dep_type_len_minus2;
    std::uint8_t direct_dependency_all_layers_flag;
    std::uint8_t vps_non_vui_extension_length;
    std::uint8_t vps_vui_present_flag;
    std::int16_t pic_width_vps_in_luma_samples;
    std::int16_t pic_height_vps_in_luma_samples;
    std::uint8_t chroma_and_bit_depth_vps_present_flag;
    std::uint8_t conformance_window_vps_flag;
};

struct HEVC_VIDEO_HEADER_PARAMS {
    std::uint32_t SizeOfStructure;
    std::uint32_t vps_video_parameter_set_id;
    std::uint8_t vps_base_layer_internal_flag;
    std::uint8_t vps_base_layer_available_flag;
    std::uint32_t vps_max_layers_minus1;
    std::uint32_t vps_max_sub_layers_minus1;
    std::uint8_t vps_temporal_id_nesting_flag;
    HEVC_PROFILE_TIER_LEVEL PTL;
    std::uint8_t vps_sub_layer_ordering_info_present_flag;
    std::uint32_t vps_max_dec_pic_buffering_minus1[8];
    std::uint32_t vps_max_num_reorder_pics[8];
    std::uint32_t vps_max_latency_increase_plus1[8];
    std::uint32_t vps_max_layer_id;
    std::uint32_t vps_num_layer_sets_minus1;
    std::uint8_t layer_id_included_flag[1024][64];
    std::uint8_t vps_timing_info_present_flag;
    std::uint32_t vps_num_units_in_tick;
    std::uint32_t vps_time_scale;
    std::uint8_t vps_poc_proportional_to_timing_flag;
    std::uint32_t vps_num_ticks_poc_diff_one_minus1;
    std::uint32_t vps_num_hrd_parameters;
    std::uint32_t hrd_layer_set_idx[1024];
    std::uint8_t cprms_present_flag[1024];
    std::uint8_t vps_extension_flag;
    HEVC_VPS_EXTENSION extension;
    std::uint32_t reserved71444;
    std::uint32_t header_len; ///< bits
    std::uint8_t header_bytes[256];
    std::uint32_t epc; ///< bits of the NAL unit that are not payload
};
static_assert(offsetof(HEVC_VIDEO_HEADER_PARAMS, header_len) == 0x11718);
static_assert(offsetof(HEVC_VIDEO_HEADER_PARAMS, header_bytes) == 0x1171C);
static_assert(sizeof(HEVC_VIDEO_HEADER_PARAMS) == 0x11820);

/// scaling_list_data(): [sizeId][matrixId], with sizes 4x4, 8x8, 16x16, 32x32 and the matrices
/// intra Y, Cb, Cr, inter Y, Cb, Cr.
struct HEVC_SCALING_LIST_PARAMS {
    std::int32_t scaling_list_dc_coef_minus8[2][6]; ///< 16x16 and 32x32 only
    std::uint32_t scaling_list_pred_matrix_id_delta[4][6];
    std::uint8_t scaling_list_pred_mode_flag[4][6];
    std::int16_t scaling_list_delta_coef[4][6][64];
};
static_assert(sizeof(HEVC_SCALING_LIST_PARAMS) == 3240);

struct HEVC_VUI_PARAMS {
    std::uint8_t vui_parameters_present_flag;
    std::uint8_t aspect_ratio_info_present_flag;
    std::uint32_t aspect_ratio_idc;
    std::uint32_t sar_width;
    std::uint32_t sar_height;
    std::uint8_t overscan_info_present_flag;
    std::uint8_t video_signal_type_present_flag;
    std::uint32_t video_format;
    std::uint32_t video_full_range_flag;
    std::uint8_t colour_description_present_flag;
    std::uint32_t colour_primaries;
    std::uint32_t transfer_characteristics;
    std::uint32_t matrix_coeffs;
    std::uint8_t chroma_loc_info_present_flag;
    std::uint32_t chroma_sample_loc_type_top_field;
    std::uint32_t chroma_sample_loc_type_bottom_field;
    std::uint8_t neutral_chroma_indication_flag;
    std::uint8_t field_seq_flag;
    std::uint8_t frame_field_info_present_flag;
    std::uint8_t default_display_window_flag;
    std::uint32_t def_disp_win_left_offset;
    std::uint32_t def_disp_win_right_offset;
    std::uint32_t def_disp_win_top_offset;
    std::uint32_t def_disp_win_bottom_offset;
    std::uint8_t vui_timing_info_present_flag;
    std::uint8_t bitstream_restriction_flag;
    std::uint8_t tiles_fixed_structure_flag;
    std::uint8_t motion_vectors_over_pic_boundaries_flag;
    std::uint8_t restricted_ref_pic_lists_flag;
    std::uint32_t min_spatial_segmentation_idc;
    std::uint32_t max_bytes_per_pic_denom;
    std::uint32_t max_bits_per_min_cu_denom;
    std::uint32_t log2_max_mv_length_horizontal;
    std::uint32_t log2_max_mv_length_vertical;
};

struct HEVC_CONF_WINDOW_PARAMS {
    std::uint8_t conformance_window_flag;
    std::uint32_t conf_win_left_offset;
    std::uint32_t conf_win_right_offset;
    std::uint32_t conf_win_top_offset;
    std::uint32_t conf_win_bottom_offset;
};

struct HEVC_SEQUENCE_HEADER_PARAMS {
    std::uint32_t SizeOfStructure;
    std::uint32_t sps_video_parameter_set_id;
    std::uint32_t sps_max_sub_layers_minus1;
    std::uint8_t sps_temporal_id_nesting_flag;
    HEVC_PROFILE_TIER_LEVEL PTL;
    std::uint32_t sps_seq_parameter_set_id;
    std::uint32_t chroma_format_idc;
    std::uint32_t separate_colour_plane_flag;
    std::uint32_t pic_width_in_luma_samples;
    std::uint32_t pic_height_in_luma_samples;
    std::uint32_t picWidthInCtbsY;
    std::uint32_t picHeightInCtbsY;
    HEVC_CONF_WINDOW_PARAMS ConfWindowParams;
    std::uint32_t bit_depth_luma_minus8;
    std::uint32_t bit_depth_chroma_minus8;
    std::uint32_t log2_max_pic_order_cnt_lsb_minus4;
    std::uint8_t sps_sub_layer_ordering_info_present_flag;
    std::uint32_t sps_max_dec_pic_buffering_minus1[7];
    std::uint32_t sps_max_num_reorder_pics[7];
    std::uint32_t sps_max_latency_increase_plus1[7];
    std::uint32_t log2_min_luma_coding_block_size_minus3;
    std::uint32_t log2_diff_max_min_luma_coding_block_size;
    std::uint32_t log2_min_transform_block_size_minus2;
    std::uint32_t log2_diff_max_min_transform_block_size;
    std::uint32_t max_transform_hierarchy_depth_inter;
    std::uint32_t max_transform_hierarchy_depth_intra;
    HEVC_SCALING_LIST_PARAMS scaling_list;
    std::uint8_t reserved3972[3074];
    std::uint8_t scaling_list_enabled_flag;
    std::uint8_t sps_scaling_list_data_present_flag;
    std::uint8_t amp_enabled_flag;
    std::uint8_t sample_adaptive_offset_enabled_flag;
    std::uint8_t pcm_enabled_flag;
    std::uint32_t pcm_sample_bit_depth_luma_minus1;
    std::uint32_t pcm_sample_bit_depth_chroma_minus1;
    std::uint32_t log2_min_pcm_luma_coding_block_size_minus3;
    std::uint32_t log2_diff_max_min_pcm_luma_coding_block_size;
    std::uint8_t pcm_loop_filter_disabled_flag;
    std::uint8_t reserved7069[135];
    std::uint8_t sps_temporal_mvp_enabled_flag;
    std::uint8_t strong_intra_smoothing_enabled_flag;
    HEVC_VUI_PARAMS VUI;
    std::uint8_t sps_extension_flag;
    std::uint8_t bFWCreatesHeader;
    std::uint32_t header_len; ///< bits
    std::uint8_t header_bytes[512];
    std::uint32_t epc; ///< bits of the NAL unit that are not payload
};
static_assert(offsetof(HEVC_SEQUENCE_HEADER_PARAMS, sps_seq_parameter_set_id) == 0x230);
static_assert(offsetof(HEVC_SEQUENCE_HEADER_PARAMS, ConfWindowParams) == 0x24C);
static_assert(offsetof(HEVC_SEQUENCE_HEADER_PARAMS, log2_max_pic_order_cnt_lsb_minus4) == 0x268);
static_assert(offsetof(HEVC_SEQUENCE_HEADER_PARAMS, pcm_enabled_flag) == 0x1B8A);
static_assert(offsetof(HEVC_SEQUENCE_HEADER_PARAMS, strong_intra_smoothing_enabled_flag) == 0x1C25);
static_assert(offsetof(HEVC_SEQUENCE_HEADER_PARAMS, bFWCreatesHeader) == 0x1C91);
static_assert(offsetof(HEVC_SEQUENCE_HEADER_PARAMS, header_bytes) == 0x1C98);
static_assert(sizeof(HEVC_SEQUENCE_HEADER_PARAMS) == 0x1E9C);

struct HEVC_PICTURE_HEADER_PARAMS {
    std::uint32_t SizeOfStructure;
    std::uint32_t pps_pic_parameter_set_id;
    std::uint32_t pps_seq_parameter_set_id;
    std::uint8_t dependent_slice_segments_enabled_flag;
    std::uint8_t output_flag_present_flag;
    std::uint32_t num_extra_slice_header_bits;
    std::uint8_t sign_data_hiding_enabled_flag;
    std::uint8_t cabac_init_present_flag;
    std::uint32_t num_ref_idx_l0_default_active_minus1;
    std::uint32_t num_ref_idx_l1_default_active_minus1;
    std::int32_t init_qp_minus26;
    std::uint8_t constrained_intra_pred_flag;
    std::uint8_t transform_skip_enabled_flag;
    std::uint8_t cu_qp_delta_enabled_flag;
    std::uint32_t diff_cu_qp_delta_depth;
    std::int32_t pps_cb_qp_offset[8];
    std::int32_t pps_cr_qp_offset[8];
    std::uint8_t pps_slice_chroma_qp_offsets_present_flag;
    std::uint8_t weighted_pred_flag;
    std::uint8_t weighted_bipred_flag;
    std::uint8_t transquant_bypass_enabled_flag;
    std::uint8_t tiles_enabled_flag;
    std::uint8_t entropy_coding_sync_enabled_flag;
    std::uint32_t num_tile_columns_minus1;
    std::uint32_t num_tile_rows_minus1;
    std::uint8_t uniform_spacing_flag;
    std::uint32_t column_width_minus1[256];
    std::uint32_t row_height_minus1[256];
    std::uint8_t loop_filter_across_tiles_enabled_flag;
    std::uint8_t pps_loop_filter_across_slices_enabled_flag;
    std::uint8_t deblocking_filter_control_present_flag;
    std::uint8_t deblocking_filter_override_enabled_flag;
    std::uint8_t pps_deblocking_filter_disabled_flag;
    std::int32_t pps_beta_offset_div2;
    std::int32_t pps_tc_offset_div2;
    std::uint8_t pps_scaling_list_data_present_flag;
    HEVC_SCALING_LIST_PARAMS scaling_list;
    std::uint8_t reserved5436[3068];
    std::uint8_t lists_modification_present_flag;
    std::uint32_t log2_parallel_merge_level_minus2;
    std::uint8_t slice_segment_header_extension_present_flag;
    std::uint8_t pps_extension_flag;
    std::uint8_t pps_range_extension_flag;
    std::uint8_t pps_multilayer_extension_flag;
    std::uint32_t pps_extension_6bits;
    std::uint32_t log2_max_transform_skip_block_size_minus2;
    std::uint8_t cross_component_prediction_enabled_flag;
    std::uint8_t chroma_qp_offset_list_enabled_flag;
    std::uint32_t diff_cu_chroma_qp_offset_depth;
    std::uint32_t chroma_qp_offset_list_len_minus1;
    std::int32_t cb_qp_offset_list[6];
    std::int32_t cr_qp_offset_list[6];
    std::uint32_t log2_sao_offset_scale_luma;
    std::uint32_t log2_sao_offset_scale_chroma;
    std::uint8_t bFWCreatesHeader;
    std::uint32_t header_len; ///< bits
    std::uint8_t header_bytes[1024];
    std::uint32_t epc; ///< bits of the NAL unit that are not payload
};
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, num_ref_idx_l0_default_active_minus1) == 0x18);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, pps_cr_qp_offset) == 0x4C);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, entropy_coding_sync_enabled_flag) == 0x71);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, pps_scaling_list_data_present_flag) == 0x890);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, scaling_list) == 0x894);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, chroma_qp_offset_list_enabled_flag) == 0x214D);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, chroma_qp_offset_list_len_minus1) == 0x2154);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, bFWCreatesHeader) == 0x2190);
static_assert(offsetof(HEVC_PICTURE_HEADER_PARAMS, header_bytes) == 0x2198);
static_assert(sizeof(HEVC_PICTURE_HEADER_PARAMS) == 0x259C);
