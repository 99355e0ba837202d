#pragma once

#include "encoder/records/pred_weight_table.h"

#include <cstddef>
#include <cstdint>

/// Changes to one reference list, in coding order; modification_of_pic_nums_idc 3 ends them. A
/// frame has up to 16 references, so 16 changes and the end.
struct H264_REF_PIC_LIST_MODIFICATION {
    std::uint8_t ref_pic_list_modification_flag;
    std::uint32_t modification_of_pic_nums_idc[17];
    std::uint32_t abs_diff_pic_num_minus1[17];
    std::uint32_t long_term_pic_num[17];
};

/// Marking of the decoder's reference pictures; memory_management_control_operation 0 ends the
/// list.
struct H264_DEC_REF_PIC_MARKING {
    std::uint8_t no_output_of_prior_pics_flag;
    std::uint8_t long_term_reference_flag;
    std::uint8_t adaptive_ref_pic_marking_mode_flag;
    std::uint32_t memory_management_control_operation[16];
    std::uint32_t difference_of_pic_nums_minus1[16];
    std::uint32_t long_term_pic_num[16];
    std::uint32_t long_term_frame_idx[16];
    std::uint32_t max_long_term_frame_idx_plus1[16];
};

/// One frame's slice record: it comes with the host's encode command, the firmware completes it.
struct H264_SLICE_HEADER_PARAMS {
    std::uint32_t SizeOfStructure;
    std::uint32_t nal_ref_idc;
    std::uint32_t nal_unit_type;
    std::uint32_t reserved12;
    std::uint32_t first_mb_in_slice;
    std::uint32_t slice_type; ///< SliceType
    std::uint32_t pic_parameter_set_id;
    std::uint32_t colour_plane_id;
    std::uint32_t frame_num;
    std::uint8_t field_pic_flag;
    std::uint8_t bottom_field_flag;
    std::uint8_t IdrPicFlag;
    std::uint32_t idr_pic_id;
    std::uint32_t pic_order_cnt_lsb;
    std::int32_t delta_pic_order_cnt_bottom;
    std::int32_t delta_pic_order_cnt[2];
    std::uint32_t redundant_pic_cnt;
    std::uint8_t direct_spatial_mv_pred_flag;
    std::uint32_t num_ref_idx_active_override_flag;
    std::int32_t num_ref_idx_l0_active_minus1; ///< -1: none
    std::int32_t num_ref_idx_l1_active_minus1;
    std::uint32_t cabac_init_idc;
    std::int32_t slice_qp_delta;
    std::uint32_t sp_for_switch_flag;
    std::int32_t slice_qs_delta;
    std::uint32_t disable_deblocking_filter_idc;
    std::int32_t slice_alpha_c0_offset_div2;
    std::int32_t slice_beta_offset_div2;
    std::uint32_t reserved108;
    std::uint16_t
        direct_mode[8]; ///< [0] temporal distance scale factor, [4] what spatial mode takes
    H264_REF_PIC_LIST_MODIFICATION ref_pic_list_modification_l0;
    H264_REF_PIC_LIST_MODIFICATION ref_pic_list_modification_l1;
    H264_DEC_REF_PIC_MARKING dec_ref_pic_marking;
    std::uint32_t reserved868[4];
    MIREL_PRED_WEIGHT_TABLE wp;
    std::uint8_t slice_map[256];       ///< slice number of each macroblock row
    std::uint32_t macroblocksPerSlice; ///< 0: slice_map decides
    std::uint8_t bFWCreatesHeader;
    std::uint32_t header_len;        ///< bits
    std::uint8_t header_bytes[1024]; ///< what follows first_mb_in_slice, most significant bit first
};
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, IdrPicFlag) == 38);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, direct_spatial_mv_pred_flag) == 64);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, slice_qp_delta) == 84);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, disable_deblocking_filter_idc) == 96);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, direct_mode) == 112);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, wp) == 884);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, slice_map) == 1432);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, bFWCreatesHeader) == 1692);
static_assert(offsetof(H264_SLICE_HEADER_PARAMS, header_bytes) == 1700);
static_assert(sizeof(H264_SLICE_HEADER_PARAMS) == 2724);
