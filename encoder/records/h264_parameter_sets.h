#pragma once

#include <cstddef>
#include <cstdint>

// The host's H.264 parameter sets. Fields bear the names of the standard's syntax elements; flags
// are 0 or anything else.

struct H264_VUI_PARAMS {
    std::uint8_t vui_parameters_present_flag;
    std::uint8_t aspect_ratio_info_present_flag;
    std::uint8_t overscan_info_present_flag;
    std::uint8_t video_signal_type_present_flag;
    std::uint32_t video_format;
    std::uint32_t video_full_range_flag;
    std::uint8_t colour_description_present_flag;
    std::uint32_t colour_primaries;
    std::uint32_t transfer_characteristics;
    std::uint32_t matrix_coefficients;
    std::uint8_t chroma_loc_info_present_flag;
    std::uint32_t chroma_sample_loc_type_top_field;
    std::uint32_t chroma_sample_loc_type_bottom_field;
    std::uint8_t timing_info_present_flag;
    std::uint8_t nal_hrd_parameters_present_flag;
    std::uint8_t vcl_hrd_parameters_present_flag;
    std::uint8_t pic_struct_present_flag;
    std::uint8_t bitstream_restriction_flag;
    std::uint32_t motion_vectors_over_pic_boundaries_flag;
    std::uint32_t max_bytes_per_pic_denom;
    std::uint32_t max_bits_per_mb_denom;
    std::uint32_t log2_max_mv_length_horizontal;
    std::uint32_t log2_max_mv_length_vertical;
    std::uint32_t max_num_reorder_frames;
    std::uint32_t max_dec_frame_buffering;
};

struct H264_CROP_PARAMS {
    std::uint8_t frame_cropping_flag;
    std::uint32_t frame_crop_left_offset;
    std::uint32_t frame_crop_right_offset;
    std::uint32_t frame_crop_top_offset;
    std::uint32_t frame_crop_bottom_offset;
};

struct H264_SEQUENCE_HEADER_PARAMS {
    std::uint32_t SizeOfStructure;
    std::uint32_t profile_idc;
    std::uint32_t constraint_set_flag[6];
    std::uint32_t level_idc;
    std::uint32_t seq_parameter_set_id;
    std::uint32_t chroma_format_idc;
    std::uint32_t separate_colour_plane_flag;
    std::uint32_t bit_depth_luma_minus8;
    std::uint32_t bit_depth_chroma_minus8;
    std::uint8_t reserved56;
    std::uint8_t qpprime_y_zero_transform_bypass_flag;
    std::uint32_t scaling_matrix;
    /// Lists 0 to 5 are those of 4x4 blocks, 6 to 11 those of 8x8 blocks.
    std::uint8_t seq_scaling_matrix_present_flag;
    std::uint8_t seq_scaling_list_present_flag[12];
    std::uint8_t UseDefaultScalingMatrixFlag[12];
    std::int16_t ScalingList4x4[6][16];
    std::int16_t ScalingList8x8[6][64];
    std::uint32_t log2_max_frame_num_minus4;
    std::uint32_t pic_order_cnt_type;
    std::uint32_t log2_max_pic_order_cnt_lsb_minus4;
    std::uint32_t delta_pic_order_always_zero_flag;
    std::uint32_t max_num_ref_frames;
    std::uint8_t gaps_in_frame_num_value_allowed_flag;
    std::uint32_t pic_width_in_mbs_minus1;
    std::uint32_t pic_height_in_map_units_minus1;
    std::uint32_t frame_mbs_only_flag;
    std::uint32_t direct_8x8_inference_flag;
    H264_VUI_PARAMS VUI;
    H264_CROP_PARAMS CropParams;
    std::uint8_t bFWCreatesHeader;
    std::uint32_t header_len; ///< bits
    std::uint8_t header_bytes[512];
};
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, qpprime_y_zero_transform_bypass_flag) == 57);
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, seq_scaling_matrix_present_flag) == 64);
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, log2_max_frame_num_minus4) == 1052);
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, direct_8x8_inference_flag) == 1088);
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, VUI.timing_info_present_flag) == 1132);
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, CropParams) == 1168);
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, bFWCreatesHeader) == 1188);
static_assert(offsetof(H264_SEQUENCE_HEADER_PARAMS, header_bytes) == 1196);
static_assert(sizeof(H264_SEQUENCE_HEADER_PARAMS) == 1708);

struct H264_PICTURE_HEADER_PARAMS {
    std::uint32_t SizeOfStructure;
    std::uint32_t pic_parameter_set_id;
    std::uint32_t seq_parameter_set_id;
    std::uint32_t entropy_coding_mode_flag;
    std::uint8_t bottom_field_pic_order_in_frame_present_flag;
    std::uint32_t num_slice_groups_minus1;
    std::uint32_t slice_group_map_type;
    std::uint32_t num_ref_idx_l0_default_active_minus1;
    std::uint32_t num_ref_idx_l1_default_active_minus1;
    std::uint8_t weighted_pred_flag;
    std::uint32_t weighted_bipred_idc;
    std::int32_t pic_init_qp_minus26;
    std::int32_t pic_init_qs_minus26;
    std::int32_t chroma_qp_index_offset[8];
    std::uint8_t deblocking_filter_control_present_flag;
    std::uint8_t constrained_intra_pred_flag;
    std::uint8_t redundant_pic_cnt_present_flag;
    std::uint8_t transform_8x8_mode_flag;
    std::uint8_t pic_scaling_matrix_present_flag;
    std::int32_t second_chroma_qp_index_offset[8];
    std::uint8_t bFWCreatesHeader;
    std::uint32_t header_len; ///< bits
    std::uint8_t header_bytes[256];
};
static_assert(offsetof(H264_PICTURE_HEADER_PARAMS, num_ref_idx_l0_default_active_minus1) == 28);
static_assert(offsetof(H264_PICTURE_HEADER_PARAMS, chroma_qp_index_offset) == 52);
static_assert(offsetof(H264_PICTURE_HEADER_PARAMS, deblocking_filter_control_present_flag) == 84);
static_assert(offsetof(H264_PICTURE_HEADER_PARAMS, second_chroma_qp_index_offset) == 92);
static_assert(offsetof(H264_PICTURE_HEADER_PARAMS, bFWCreatesHeader) == 124);
static_assert(offsetof(H264_PICTURE_HEADER_PARAMS, header_bytes) == 132);
static_assert(sizeof(H264_PICTURE_HEADER_PARAMS) == 388);
