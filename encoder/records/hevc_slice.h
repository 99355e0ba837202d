/*
 * Fixes the byte layout of a slice record that carries H.265 slice header syntax, reference
 * scaling data for the hardware and the rules for cutting a frame into slices. The list
 * modifications and the weight table are embedded by value, so one flat block holds everything.
 * There are no initialisers: a plain local object starts with indeterminate bytes. The assertions
 * at the end stop the build when a change of type, order or array size moves a checked field.
 */
#pragma once

#include "encoder/records/pred_weight_table.h"

#include <cstddef>
#include <cstdint>

// Three padding bytes follow each flag, so list_entry_l1 starts at byte 68, which is 292 + 68 =
// 360 in the slice record.
struct HEVC_REF_PIC_LIST_MOD {
    std::uint8_t ref_pic_list_modification_flag_l0;
    std::uint32_t list_entry_l0[15];
    std::uint8_t ref_pic_list_modification_flag_l1;
    std::uint32_t list_entry_l1[15];
};

/// One frame's slice record: it comes with the host's encode command, the firmware completes it.
struct HEVC_SLICE_HEADER_PARAMS {
    std::uint32_t SizeOfStructure;
    std::uint32_t nal_unit_type;
    std::uint8_t first_slice_segment_in_pic_flag;
    std::uint8_t no_output_of_prior_pics_flag;
    std::uint32_t slice_pic_parameter_set_id;
    std::uint8_t dependent_slice_segment_flag;
    std::uint32_t slice_segment_address;
    std::uint32_t slice_type; ///< SliceType; coded differently
    std::uint8_t pic_output_flag;
    std::uint32_t colour_plane_id;
    std::uint32_t slice_pic_order_cnt_lsb;
    std::uint8_t short_term_ref_pic_set_sps_flag;
    std::uint32_t short_term_ref_pic_set_idx;
    std::uint32_t num_long_term_sps;
    std::uint32_t num_long_term_pics;
    // Here lt_idx_sps comes before poc_lsb_lt, while HEVC_SLICE_LONG_TERM_RPS has them the other
    // way round, so copy field by field and not as a block.
    std::uint32_t lt_idx_sps[16];
    std::uint32_t poc_lsb_lt[16];
    std::uint8_t used_by_curr_pic_lt_flag[16];
    std::uint8_t delta_poc_msb_present_flag[16];
    std::uint32_t delta_poc_msb_cycle_lt[16];
    std::uint8_t slice_temporal_mvp_enabled_flag;
    std::uint8_t slice_sao_luma_flag;
    std::uint8_t slice_sao_chroma_flag;
    std::uint8_t num_ref_idx_active_override_flag;
    // Signed so that -1 fits; the number of active references is the value plus one, so 0 means
    // one reference.
    std::int32_t num_ref_idx_l0_active_minus1; ///< -1: none
    std::int32_t num_ref_idx_l1_active_minus1;
    HEVC_REF_PIC_LIST_MOD ref_pic_list_mod;
    std::uint8_t mvd_l1_zero_flag;
    std::uint8_t cabac_init_flag;
    std::uint8_t collocated_from_l0_flag;
    std::uint32_t collocated_ref_idx;
    MIREL_PRED_WEIGHT_TABLE wp;
    std::uint32_t five_minus_max_num_merge_cand;

    /// For the hardware: two bits a reference, and motion-vector scale factors of 13 bits.
    std::uint32_t mb_ref_id_map;
    std::uint32_t collocated_ref_id_map;
    // Thirteen signed bits span -4096 to 4095, which an int16_t holds.
    std::int16_t distance_scale[16];
    std::int16_t collocated_distance_scale[16];
    // Keeps slice_qp_delta at byte 1056.
    std::uint32_t reserved1052;

    std::int32_t slice_qp_delta;
    std::int32_t slice_cb_qp_offset;
    std::int32_t slice_cr_qp_offset;
    std::uint8_t cu_chroma_qp_offset_enabled_flag;
    std::uint8_t deblocking_filter_override_flag;
    std::uint8_t slice_deblocking_filter_disabled_flag;
    std::int32_t slice_beta_offset_div2;
    std::int32_t slice_tc_offset_div2;
    std::uint8_t slice_loop_filter_across_slices_enabled_flag;
    std::int32_t num_entry_point_offsets;
    std::int32_t offset_len_minus1;
    std::int32_t slice_segment_header_extension_length;
    std::uint8_t slices_map_rows[256]; ///< slice number of each row of coding tree blocks
    std::uint32_t slices_map_in_use;
    std::uint32_t slice_count;
    // A slice may end inside a row: with 60 blocks a row, 90 makes slices of one and a half rows.
    std::uint32_t sliceInsertionCtuNum; ///< coding tree blocks a slice; 0: slices_map_rows decides
    std::uint32_t rowsPerSlice;         ///< 0: no limit
    std::uint8_t bFWCreatesHeader;
    std::uint32_t rowsPerSegment;        ///< 0: no limit
    std::uint32_t header_addresses[256]; ///< where each slice's header goes
    std::uint32_t temporal_id;
    std::uint8_t header_bytes[1024];
    std::uint32_t slice_segment_header_extension_data_byte[256];
    // Coded as the length less one: 100 bytes give 99, which needs 7 bits, so offset_len_minus1
    // must be at least 6.
    std::uint32_t entry_point_offset_minus1[2048];
    std::int32_t entry_point_size[2048]; ///< bytes
};
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, slice_pic_order_cnt_lsb) == 36);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, num_ref_idx_l0_active_minus1) == 284);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, ref_pic_list_mod.list_entry_l1) == 360);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, wp) == 428);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, mb_ref_id_map) == 980);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, collocated_distance_scale) == 1020);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, slice_qp_delta) == 1056);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, slices_map_rows) == 1096);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, sliceInsertionCtuNum) == 1360);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, bFWCreatesHeader) == 1368);
static_assert(offsetof(HEVC_SLICE_HEADER_PARAMS, temporal_id) == 2400);
// From temporal_id on: 2400 + 4 + 1024 + 1024 + 8192 + 8192 = 20836.
static_assert(sizeof(HEVC_SLICE_HEADER_PARAMS) == 20836);
