/*
 * Ties the names of traced syntax elements to the fields of the H.264 and H.265 records. One
 * function per header or part of a header calls a visitor with a name and a field; the visitor
 * splits arrays into single elements, looks each up in the trace of one NAL unit and either stores
 * the value or checks it. Both directions thus share one list of names. Elements missing from the
 * trace are skipped without a failure, so a caller must give the record its starting values and
 * should look at the count of comparisons.
 */
#pragma once

#include "encoder/bits/h264_parameter_sets.h"
#include "encoder/records/h264_slice.h"
#include "encoder/records/hevc_parameter_sets.h"
#include "encoder/records/hevc_reference_sets.h"
#include "encoder/records/hevc_slice.h"
#include "encoder/test/judge.h"

#include <algorithm>
#include <cstdint>
#include <gtest/gtest.h>
#include <string>
#include <type_traits>

// Which syntax element of the judge's trace belongs to which field of our records. A visitor goes
// through all of them: Fill takes the values over, Compare demands that they agree.
namespace traced {

// Goes down through nested arrays to the single values and builds the trace's name for each on the
// way: a field x of type int[2][2] calls leaf with x[0][0], x[0][1], x[1][0] and x[1][1]. A plain
// field keeps its bare name. Just built-in arrays are taken apart; a std::array would reach leaf
// as a whole.
template <typename Field, typename Leaf>
void eachElement(const std::string& name, Field& field, Leaf leaf) {
    // The choice must be made at compile time, as a plain number has no elements to loop over and
    // leaf is written for single values.
    if constexpr (std::is_array_v<Field>) {
        std::size_t i = 0;
        for (auto& element : field)
            eachElement(name + "[" + std::to_string(i++) + "]", element, leaf);
    } else {
        leaf(name, field);
    }
}

/// Saves looking for each of 2,048 entry points where there are none.
inline bool mentions(const judge::Unit& unit, std::string_view name) {
    // Comparing the beginning lets an array's bare name find its indexed elements. It may also
    // find a longer name, as luma_weight_l0 finds luma_weight_l0_flag[0], so a hit is just a hint
    // and the visitors still ask for the exact element.
    return std::ranges::any_of(unit.elements, [&](const judge::Element& element) {
        return element.name.starts_with(name);
    });
}

// Writes traced values into a record. Fields whose elements are absent keep what they held, which
// lets a caller set defaults first, but also lets old values live on in a record that is used
// again. It holds a reference, so the unit must outlive it.
struct Fill {
    const judge::Unit& unit;

    template <typename Field>
    void operator()(const char* name, Field& field) const {
        if (!mentions(unit, name)) return;
        eachElement(name, field, [&](const std::string& element, auto& leaf) {
            // The exact name decides here, so an array may be filled in part: if the trace has
            // just elements 0 and 1, the later ones stay as they were.
            if (unit.has(element))
                leaf = static_cast<std::remove_reference_t<decltype(leaf)>>(unit.value(element));
        });
    }
};

// Checks a record against the trace and changes nothing in it. An element that the trace has and
// the field contradicts fails the test without ending it, so one run shows all the differences.
struct Compare {
    const judge::Unit& unit;
    // The caller's own counter, which goes up per compared element and is not reset here. Visitors
    // are passed by value, yet copies still count into the same place. A count of 0 tells that no
    // name matched and nothing was proved.
    std::size_t& compared;

    template <typename Field>
    void operator()(const char* name, const Field& field) const {
        if (!mentions(unit, name)) return;
        eachElement(name, field, [&](const std::string& element, const auto& leaf) {
            if (!unit.has(element)) return;
            // The field is widened as its own type says, so -2 in a signed field stays -2, while
            // an unsigned 32-bit field with the same bits would become 4294967294 and differ.
            EXPECT_EQ(unit.value(element), static_cast<std::int64_t>(leaf)) << element;
            ++compared;
        });
    }
};

// The field's name is also the text that is looked up. Renaming a field in a record therefore
// changes the search as well, and a name unknown to the trace is skipped silently; such a field
// needs FIELD_AS with the old text. Both macros need a visitor called visit in scope.
#define FIELD(record, name) visit(#name, (record).name)
// For fields whose name differs from the trace's, and for single elements of an array whose value
// the trace lists without an index.
#define FIELD_AS(record, name, element) visit(element, (record).name)

// Takes two records, as some elements of the sequence set are kept in more instead of sps. The
// parameters are templates, so that Fill can get records it may write and Compare constant ones.
inline void h264Sps(auto visit, auto& sps, auto& more) {
    FIELD(sps, profile_idc);
    // The standard has six separate flags where the record has one array. The plain macro would
    // look for constraint_set_flag[0] and find nothing.
    FIELD_AS(sps, constraint_set_flag[0], "constraint_set0_flag");
    FIELD_AS(sps, constraint_set_flag[1], "constraint_set1_flag");
    FIELD_AS(sps, constraint_set_flag[2], "constraint_set2_flag");
    FIELD_AS(sps, constraint_set_flag[3], "constraint_set3_flag");
    FIELD_AS(sps, constraint_set_flag[4], "constraint_set4_flag");
    FIELD_AS(sps, constraint_set_flag[5], "constraint_set5_flag");
    FIELD(sps, level_idc);
    FIELD(sps, seq_parameter_set_id);
    FIELD(sps, chroma_format_idc);
    FIELD(sps, separate_colour_plane_flag);
    FIELD(sps, bit_depth_luma_minus8);
    FIELD(sps, bit_depth_chroma_minus8);
    FIELD(sps, qpprime_y_zero_transform_bypass_flag);
    FIELD(sps, seq_scaling_matrix_present_flag);
    FIELD(sps, seq_scaling_list_present_flag);
    FIELD(sps, log2_max_frame_num_minus4);
    // The type decides which of the following elements are coded: type 0 has the size of the lsb,
    // type 1 the delta flag and the offsets, type 2 none of them. What is not coded leaves its
    // field untouched.
    FIELD(sps, pic_order_cnt_type);
    FIELD(sps, log2_max_pic_order_cnt_lsb_minus4);
    FIELD(sps, delta_pic_order_always_zero_flag);
    FIELD(more, offset_for_non_ref_pic);
    FIELD(more, offset_for_top_to_bottom_field);
    FIELD(more, num_ref_frames_in_pic_order_cnt_cycle);
    FIELD(more, offset_for_ref_frame);
    FIELD(sps, max_num_ref_frames);
    // The trace uses a shorter name than the record, without the word value.
    FIELD_AS(sps, gaps_in_frame_num_value_allowed_flag, "gaps_in_frame_num_allowed_flag");
    FIELD(sps, pic_width_in_mbs_minus1);
    FIELD(sps, pic_height_in_map_units_minus1);
    FIELD(sps, frame_mbs_only_flag);
    FIELD(more, mb_adaptive_frame_field_flag);
    FIELD(sps, direct_8x8_inference_flag);
    // The trace knows no nesting: the parts of a record are reached by their path, but the names
    // looked up stay flat.
    FIELD(sps.CropParams, frame_cropping_flag);
    FIELD(sps.CropParams, frame_crop_left_offset);
    FIELD(sps.CropParams, frame_crop_right_offset);
    FIELD(sps.CropParams, frame_crop_top_offset);
    FIELD(sps.CropParams, frame_crop_bottom_offset);
    FIELD(sps.VUI, vui_parameters_present_flag);
    FIELD(sps.VUI, video_signal_type_present_flag);
    FIELD(sps.VUI, video_format);
    FIELD(sps.VUI, video_full_range_flag);
    FIELD(sps.VUI, colour_description_present_flag);
    FIELD(sps.VUI, colour_primaries);
    FIELD(sps.VUI, transfer_characteristics);
    FIELD(sps.VUI, matrix_coefficients);
    FIELD(sps.VUI, chroma_loc_info_present_flag);
    FIELD(sps.VUI, chroma_sample_loc_type_top_field);
    FIELD(sps.VUI, chroma_sample_loc_type_bottom_field);
    FIELD(sps.VUI, pic_struct_present_flag);
    FIELD(sps.VUI, bitstream_restriction_flag);
    FIELD(sps.VUI, motion_vectors_over_pic_boundaries_flag);
    FIELD(sps.VUI, max_bytes_per_pic_denom);
    FIELD(sps.VUI, max_bits_per_mb_denom);
    FIELD(sps.VUI, log2_max_mv_length_horizontal);
    FIELD(sps.VUI, log2_max_mv_length_vertical);
    FIELD(sps.VUI, max_num_reorder_frames);
    FIELD(sps.VUI, max_dec_frame_buffering);
}

// Like the sequence set this one is spread over two records, with the details of slice groups and
// the scaling list flags in more.
inline void h264Pps(auto visit, auto& pps, auto& more) {
    FIELD(pps, pic_parameter_set_id);
    FIELD(pps, seq_parameter_set_id);
    FIELD(pps, entropy_coding_mode_flag);
    FIELD(pps, bottom_field_pic_order_in_frame_present_flag);
    FIELD(pps, num_slice_groups_minus1);
    FIELD(pps, slice_group_map_type);
    // The elements from here to the change rate describe slice groups and are coded just when
    // num_slice_groups_minus1 is above 0, and then according to the map type.
    FIELD(more, run_length_minus1);
    FIELD(more, top_left);
    FIELD(more, bottom_right);
    FIELD(more, slice_group_change_direction_flag);
    FIELD(more, slice_group_change_rate_minus1);
    FIELD(pps, num_ref_idx_l0_default_active_minus1);
    FIELD(pps, num_ref_idx_l1_default_active_minus1);
    FIELD(pps, weighted_pred_flag);
    FIELD(pps, weighted_bipred_idc);
    FIELD(pps, pic_init_qp_minus26);
    FIELD(pps, pic_init_qs_minus26);
    // The picture set codes one value, but the field is an array. Element 0 alone is visited, so
    // the others are neither filled nor compared.
    FIELD_AS(pps, chroma_qp_index_offset[0], "chroma_qp_index_offset");
    FIELD(pps, deblocking_filter_control_present_flag);
    FIELD(pps, constrained_intra_pred_flag);
    FIELD(pps, redundant_pic_cnt_present_flag);
    FIELD(pps, transform_8x8_mode_flag);
    FIELD(pps, pic_scaling_matrix_present_flag);
    FIELD(more, pic_scaling_list_present_flag);
    FIELD_AS(pps, second_chroma_qp_index_offset[0], "second_chroma_qp_index_offset");
}

// Covers the slice header together with two elements of the NAL unit header in front of it,
// nal_ref_idc and nal_unit_type.
inline void h264Slice(auto visit, auto& slice) {
    FIELD(slice, nal_ref_idc);
    FIELD(slice, nal_unit_type);
    FIELD(slice, first_mb_in_slice);
    // The coded number itself counts. H.264 lets 5 to 9 stand for the same types as 0 to 4, so a P
    // slice written as 5 does not agree with a record that says 0.
    FIELD(slice, slice_type);
    FIELD(slice, pic_parameter_set_id);
    FIELD(slice, colour_plane_id);
    FIELD(slice, frame_num);
    FIELD(slice, field_pic_flag);
    FIELD(slice, bottom_field_flag);
    FIELD(slice, idr_pic_id);
    FIELD(slice, pic_order_cnt_lsb);
    FIELD(slice, delta_pic_order_cnt_bottom);
    FIELD(slice, delta_pic_order_cnt);
    FIELD(slice, redundant_pic_cnt);
    FIELD(slice, direct_spatial_mv_pred_flag);
    FIELD(slice, num_ref_idx_active_override_flag);
    // Coded just when the override flag is set. Otherwise the picture set's defaults hold and
    // these fields are passed over.
    FIELD(slice, num_ref_idx_l0_active_minus1);
    FIELD(slice, num_ref_idx_l1_active_minus1);
    FIELD(slice.wp, luma_log2_weight_denom);
    FIELD(slice.wp, chroma_log2_weight_denom);
    FIELD(slice.wp, luma_weight_l0_flag);
    FIELD(slice.wp, luma_weight_l1_flag);
    FIELD(slice.wp, chroma_weight_l0_flag);
    FIELD(slice.wp, chroma_weight_l1_flag);
    // The record holds the whole weight as H.264 codes it, unlike the H.265 record, which holds
    // differences.
    FIELD_AS(slice.wp, LumaWeightL0, "luma_weight_l0");
    FIELD_AS(slice.wp, LumaWeightL1, "luma_weight_l1");
    FIELD(slice.wp, luma_offset_l0);
    FIELD(slice.wp, luma_offset_l1);
    // Chroma has a second index for Cb and Cr, so the trace's names look like
    // chroma_weight_l0[1][0], the Cb weight of reference 1.
    FIELD_AS(slice.wp, ChromaWeightL0, "chroma_weight_l0");
    FIELD_AS(slice.wp, ChromaWeightL1, "chroma_weight_l1");
    FIELD_AS(slice.wp, ChromaOffsetL0, "chroma_offset_l0");
    FIELD_AS(slice.wp, ChromaOffsetL1, "chroma_offset_l1");
    // An IDR picture codes the first two flags and other reference pictures the third, so a single
    // slice never fills all of them.
    FIELD(slice.dec_ref_pic_marking, no_output_of_prior_pics_flag);
    FIELD(slice.dec_ref_pic_marking, long_term_reference_flag);
    FIELD(slice.dec_ref_pic_marking, adaptive_ref_pic_marking_mode_flag);
    FIELD(slice, cabac_init_idc);
    FIELD(slice, slice_qp_delta);
    FIELD(slice, disable_deblocking_filter_idc);
    FIELD(slice, slice_alpha_c0_offset_div2);
    FIELD(slice, slice_beta_offset_div2);
}

// Profile, tier and level have the same syntax in the video and the sequence set, so hevcVps and
// hevcSps both come here with their own PTL part.
inline void hevcPtl(auto visit, auto& ptl) {
    FIELD(ptl, general_profile_space);
    FIELD(ptl, general_tier_flag);
    FIELD(ptl, general_profile_idc);
    FIELD(ptl, general_profile_compatibility_flag);
    // Four flags with names of their own share one array. The index is their order in the
    // bitstream, and swapping two lines would exchange their meanings without any error from the
    // compiler.
    FIELD_AS(ptl, general_source_flag[0], "general_progressive_source_flag");
    FIELD_AS(ptl, general_source_flag[1], "general_interlaced_source_flag");
    FIELD_AS(ptl, general_source_flag[2], "general_non_packed_constraint_flag");
    FIELD_AS(ptl, general_source_flag[3], "general_frame_only_constraint_flag");
    // The same holds for these nine flags, from the 12-bit limit at index 0 to the lower bit rate
    // at index 8.
    FIELD_AS(ptl, general_constraint_flag[0], "general_max_12bit_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[1], "general_max_10bit_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[2], "general_max_8bit_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[3], "general_max_422chroma_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[4], "general_max_420chroma_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[5], "general_max_monochrome_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[6], "general_intra_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[7], "general_one_picture_only_constraint_flag");
    FIELD_AS(ptl, general_constraint_flag[8], "general_lower_bit_rate_constraint_flag");
    FIELD(ptl, general_level_idc);
    FIELD(ptl, sub_layer_profile_present_flag);
    FIELD(ptl, sub_layer_level_present_flag);
    FIELD(ptl, sub_layer_profile_space);
    FIELD(ptl, sub_layer_tier_flag);
    FIELD(ptl, sub_layer_profile_idc);
    FIELD(ptl, sub_layer_profile_compatibility_flag);
    FIELD(ptl, sub_layer_level_idc);
}

// The lines follow the order of the syntax for the reader's sake alone: values are found by name,
// so the order does not affect the result.
inline void hevcVps(auto visit, auto& vps) {
    FIELD(vps, vps_video_parameter_set_id);
    FIELD(vps, vps_base_layer_internal_flag);
    FIELD(vps, vps_base_layer_available_flag);
    FIELD(vps, vps_max_layers_minus1);
    FIELD(vps, vps_max_sub_layers_minus1);
    FIELD(vps, vps_temporal_id_nesting_flag);
    hevcPtl(visit, vps.PTL);
    FIELD(vps, vps_sub_layer_ordering_info_present_flag);
    // Without the ordering flag just the highest sub-layer is coded. With
    // vps_max_sub_layers_minus1 = 2 that is element [2], and Fill leaves [0] and [1] as they were.
    FIELD(vps, vps_max_dec_pic_buffering_minus1);
    FIELD(vps, vps_max_num_reorder_pics);
    FIELD(vps, vps_max_latency_increase_plus1);
    FIELD(vps, vps_max_layer_id);
    FIELD(vps, vps_num_layer_sets_minus1);
    FIELD(vps, vps_timing_info_present_flag);
    FIELD(vps, vps_num_units_in_tick);
    FIELD(vps, vps_time_scale);
    FIELD(vps, vps_poc_proportional_to_timing_flag);
    FIELD(vps, vps_num_ticks_poc_diff_one_minus1);
    FIELD(vps, vps_extension_flag);
}

// Sequence and picture sets can both carry scaling lists in this form. Their element names are the
// same, which causes no mix-up because a visitor looks at one NAL unit.
inline void hevcScalingList(auto visit, auto& lists) {
    FIELD(lists, scaling_list_pred_mode_flag);
    FIELD(lists, scaling_list_pred_matrix_id_delta);
    FIELD(lists, scaling_list_dc_coef_minus8);
    // The trace spells coeff with two f, the record with one.
    FIELD_AS(lists, scaling_list_delta_coef, "scaling_list_delta_coeff");
}

// The reference set fields go to a record of their own, rps, which the slices need again later.
inline void hevcSps(auto visit, auto& sps, auto& rps) {
    FIELD(sps, sps_video_parameter_set_id);
    FIELD(sps, sps_max_sub_layers_minus1);
    FIELD(sps, sps_temporal_id_nesting_flag);
    hevcPtl(visit, sps.PTL);
    FIELD(sps, sps_seq_parameter_set_id);
    FIELD(sps, chroma_format_idc);
    FIELD(sps, separate_colour_plane_flag);
    FIELD(sps, pic_width_in_luma_samples);
    FIELD(sps, pic_height_in_luma_samples);
    FIELD(sps.ConfWindowParams, conformance_window_flag);
    FIELD(sps.ConfWindowParams, conf_win_left_offset);
    FIELD(sps.ConfWindowParams, conf_win_right_offset);
    FIELD(sps.ConfWindowParams, conf_win_top_offset);
    FIELD(sps.ConfWindowParams, conf_win_bottom_offset);
    FIELD(sps, bit_depth_luma_minus8);
    FIELD(sps, bit_depth_chroma_minus8);
    FIELD(sps, log2_max_pic_order_cnt_lsb_minus4);
    FIELD(sps, sps_sub_layer_ordering_info_present_flag);
    FIELD(sps, sps_max_dec_pic_buffering_minus1);
    FIELD(sps, sps_max_num_reorder_pics);
    FIELD(sps, sps_max_latency_increase_plus1);
    FIELD(sps, log2_min_luma_coding_block_size_minus3);
    FIELD(sps, log2_diff_max_min_luma_coding_block_size);
    // Here and in the next entry the record leaves out the word luma.
    FIELD_AS(sps, log2_min_transform_block_size_minus2,
             "log2_min_luma_transform_block_size_minus2");
    FIELD_AS(sps, log2_diff_max_min_transform_block_size,
             "log2_diff_max_min_luma_transform_block_size");
    FIELD(sps, max_transform_hierarchy_depth_inter);
    FIELD(sps, max_transform_hierarchy_depth_intra);
    // Lists may be enabled without data of their own, which means the default lists. The elements
    // of hevcScalingList are then absent and their fields keep their values.
    FIELD(sps, scaling_list_enabled_flag);
    FIELD(sps, sps_scaling_list_data_present_flag);
    hevcScalingList(visit, sps.scaling_list);
    FIELD(sps, amp_enabled_flag);
    FIELD(sps, sample_adaptive_offset_enabled_flag);
    FIELD(sps, pcm_enabled_flag);
    FIELD(sps, pcm_sample_bit_depth_luma_minus1);
    FIELD(sps, pcm_sample_bit_depth_chroma_minus1);
    FIELD(sps, log2_min_pcm_luma_coding_block_size_minus3);
    FIELD(sps, log2_diff_max_min_pcm_luma_coding_block_size);
    FIELD(sps, pcm_loop_filter_disabled_flag);
    // Just the number of sets is visited here; a set itself goes through hevcShortTermSet.
    // HevcRehead::slice uses this number as the index of the slice's own set, so the sequence must
    // be filled before its slices.
    FIELD(rps.strps, num_short_term_ref_pic_sets);
    FIELD(rps.ltrps, long_term_ref_pics_present_flag);
    FIELD(rps.ltrps, num_long_term_ref_pics_sps);
    FIELD(rps.ltrps, lt_ref_pic_poc_lsb_sps);
    FIELD(rps.ltrps, used_by_curr_pic_lt_sps_flag);
    FIELD(sps, sps_temporal_mvp_enabled_flag);
    FIELD(sps, strong_intra_smoothing_enabled_flag);
    FIELD(sps.VUI, vui_parameters_present_flag);
    FIELD(sps.VUI, aspect_ratio_info_present_flag);
    // The width and height that follow are coded just for the value 255, which says that the ratio
    // is given explicitly.
    FIELD(sps.VUI, aspect_ratio_idc);
    FIELD(sps.VUI, sar_width);
    FIELD(sps.VUI, sar_height);
    FIELD(sps.VUI, video_signal_type_present_flag);
    FIELD(sps.VUI, video_format);
    FIELD(sps.VUI, video_full_range_flag);
    FIELD(sps.VUI, colour_description_present_flag);
    FIELD(sps.VUI, colour_primaries);
    FIELD(sps.VUI, transfer_characteristics);
    // The H.265 record shortens this name, while the H.264 record has it in full.
    FIELD_AS(sps.VUI, matrix_coeffs, "matrix_coefficients");
    FIELD(sps.VUI, chroma_loc_info_present_flag);
    FIELD(sps.VUI, chroma_sample_loc_type_top_field);
    FIELD(sps.VUI, chroma_sample_loc_type_bottom_field);
    FIELD(sps.VUI, neutral_chroma_indication_flag);
    FIELD(sps.VUI, field_seq_flag);
    FIELD(sps.VUI, frame_field_info_present_flag);
    FIELD(sps.VUI, default_display_window_flag);
    FIELD(sps.VUI, def_disp_win_left_offset);
    FIELD(sps.VUI, def_disp_win_right_offset);
    FIELD(sps.VUI, def_disp_win_top_offset);
    FIELD(sps.VUI, def_disp_win_bottom_offset);
    FIELD(sps.VUI, bitstream_restriction_flag);
    FIELD(sps.VUI, tiles_fixed_structure_flag);
    FIELD(sps.VUI, motion_vectors_over_pic_boundaries_flag);
    FIELD(sps.VUI, restricted_ref_pic_lists_flag);
    FIELD(sps.VUI, min_spatial_segmentation_idc);
    FIELD(sps.VUI, max_bytes_per_pic_denom);
    FIELD(sps.VUI, max_bits_per_min_cu_denom);
    FIELD(sps.VUI, log2_max_mv_length_horizontal);
    FIELD(sps.VUI, log2_max_mv_length_vertical);
}

// Takes one record, whose fields include those of the range extension near the end.
inline void hevcPps(auto visit, auto& pps) {
    FIELD(pps, pps_pic_parameter_set_id);
    FIELD(pps, pps_seq_parameter_set_id);
    FIELD(pps, dependent_slice_segments_enabled_flag);
    FIELD(pps, output_flag_present_flag);
    FIELD(pps, num_extra_slice_header_bits);
    FIELD(pps, sign_data_hiding_enabled_flag);
    FIELD(pps, cabac_init_present_flag);
    FIELD(pps, num_ref_idx_l0_default_active_minus1);
    FIELD(pps, num_ref_idx_l1_default_active_minus1);
    // Fields keep the coded form and nothing is converted: 4 in this field means a starting QP of
    // 30.
    FIELD(pps, init_qp_minus26);
    FIELD(pps, constrained_intra_pred_flag);
    FIELD(pps, transform_skip_enabled_flag);
    FIELD(pps, cu_qp_delta_enabled_flag);
    FIELD(pps, diff_cu_qp_delta_depth);
    // One coded value each for Cb and Cr, stored in element 0 of an array; further elements are
    // not visited.
    FIELD_AS(pps, pps_cb_qp_offset[0], "pps_cb_qp_offset");
    FIELD_AS(pps, pps_cr_qp_offset[0], "pps_cr_qp_offset");
    FIELD(pps, pps_slice_chroma_qp_offsets_present_flag);
    FIELD(pps, weighted_pred_flag);
    FIELD(pps, weighted_bipred_flag);
    FIELD(pps, transquant_bypass_enabled_flag);
    FIELD(pps, tiles_enabled_flag);
    FIELD(pps, entropy_coding_sync_enabled_flag);
    FIELD(pps, num_tile_columns_minus1);
    FIELD(pps, num_tile_rows_minus1);
    FIELD(pps, uniform_spacing_flag);
    // Sizes are coded just for tiles without uniform spacing, and never for the last column or
    // row. With num_tile_columns_minus1 = 2 the trace has elements 0 and 1, and the third width is
    // what remains of the picture.
    FIELD(pps, column_width_minus1);
    FIELD(pps, row_height_minus1);
    FIELD(pps, loop_filter_across_tiles_enabled_flag);
    FIELD(pps, pps_loop_filter_across_slices_enabled_flag);
    FIELD(pps, deblocking_filter_control_present_flag);
    FIELD(pps, deblocking_filter_override_enabled_flag);
    FIELD(pps, pps_deblocking_filter_disabled_flag);
    FIELD(pps, pps_beta_offset_div2);
    FIELD(pps, pps_tc_offset_div2);
    FIELD(pps, pps_scaling_list_data_present_flag);
    hevcScalingList(visit, pps.scaling_list);
    FIELD(pps, lists_modification_present_flag);
    FIELD(pps, log2_parallel_merge_level_minus2);
    FIELD(pps, slice_segment_header_extension_present_flag);
    // The trace's name has the word present in it. The elements of the range extension after it
    // appear just when pps_range_extension_flag is set.
    FIELD_AS(pps, pps_extension_flag, "pps_extension_present_flag");
    FIELD(pps, pps_range_extension_flag);
    FIELD(pps, log2_max_transform_skip_block_size_minus2);
    FIELD(pps, cross_component_prediction_enabled_flag);
    FIELD(pps, chroma_qp_offset_list_enabled_flag);
    FIELD(pps, diff_cu_chroma_qp_offset_depth);
    FIELD(pps, chroma_qp_offset_list_len_minus1);
    // Holds chroma_qp_offset_list_len_minus1 + 1 coded entries, so a length field of 0 still means
    // one.
    FIELD(pps, cb_qp_offset_list);
    FIELD(pps, cr_qp_offset_list);
    FIELD(pps, log2_sao_offset_scale_luma);
    FIELD(pps, log2_sao_offset_scale_chroma);
}

// A set has two forms, and a trace shows one of them: changes to another set, with the elements up
// to use_delta_flag, or a plain list of distances, with the rest. Clear the set before filling it,
// or parts of the other form may remain.
inline void hevcShortTermSet(auto visit, auto& set) {
    FIELD(set, inter_ref_pic_set_prediction_flag);
    FIELD(set, delta_idx_minus1);
    FIELD(set, delta_rps_sign);
    FIELD(set, abs_delta_rps_minus1);
    FIELD(set, used_by_curr_pic_flag);
    // Coded just where used_by_curr_pic_flag of the same index is 0.
    FIELD(set, use_delta_flag);
    FIELD(set, num_negative_pics);
    FIELD(set, num_positive_pics);
    // Steps from one picture to the next, less 1: the values 0 and 1 lead to the distances -1 and
    // -3. The s1 list counts upwards in the same way, so a first value of 1 there means +2.
    FIELD(set, delta_poc_s0_minus1);
    FIELD(set, used_by_curr_pic_s0_flag);
    FIELD(set, delta_poc_s1_minus1);
    FIELD(set, used_by_curr_pic_s1_flag);
}

// Leaves out slice_type and the temporal id, which HevcRehead::slice sets itself because the
// record's values have to be derived from the coded ones. The reference set fields go to the slice
// part of rps.
inline void hevcSlice(auto visit, auto& slice, auto& rps) {
    FIELD(slice, nal_unit_type);
    FIELD(slice, first_slice_segment_in_pic_flag);
    FIELD(slice, no_output_of_prior_pics_flag);
    FIELD(slice, slice_pic_parameter_set_id);
    FIELD(slice, dependent_slice_segment_flag);
    FIELD(slice, slice_segment_address);
    FIELD(slice, pic_output_flag);
    FIELD(slice, colour_plane_id);
    FIELD(slice, slice_pic_order_cnt_lsb);
    // With 1 the slice names a set of the sequence by its index; with 0 it carries its own, which
    // hevcShortTermSet reads from the same unit.
    FIELD(rps.slice.strps, short_term_ref_pic_set_sps_flag);
    FIELD(rps.slice.strps, short_term_ref_pic_set_idx);
    FIELD(rps.slice.ltrps, num_long_term_sps);
    FIELD(rps.slice.ltrps, num_long_term_pics);
    // Entries below num_long_term_sps name a picture listed in the sequence through lt_idx_sps,
    // and the later ones give poc_lsb_lt. With counts of 1 and 2, poc_lsb_lt is coded for elements
    // 1 and 2.
    FIELD(rps.slice.ltrps, poc_lsb_lt);
    FIELD(rps.slice.ltrps, lt_idx_sps);
    FIELD(rps.slice.ltrps, used_by_curr_pic_lt_flag);
    FIELD(rps.slice.ltrps, delta_poc_msb_present_flag);
    FIELD(rps.slice.ltrps, delta_poc_msb_cycle_lt);
    FIELD(slice, slice_temporal_mvp_enabled_flag);
    FIELD(slice, slice_sao_luma_flag);
    FIELD(slice, slice_sao_chroma_flag);
    FIELD(slice, num_ref_idx_active_override_flag);
    FIELD(slice, num_ref_idx_l0_active_minus1);
    FIELD(slice, num_ref_idx_l1_active_minus1);
    FIELD(slice.ref_pic_list_mod, ref_pic_list_modification_flag_l0);
    FIELD(slice.ref_pic_list_mod, list_entry_l0);
    FIELD(slice.ref_pic_list_mod, ref_pic_list_modification_flag_l1);
    FIELD(slice.ref_pic_list_mod, list_entry_l1);
    FIELD(slice, mvd_l1_zero_flag);
    FIELD(slice, cabac_init_flag);
    // Coded just in B slices, and 1 is meant where it is absent. Fill does not supply that, so the
    // caller sets it beforehand.
    FIELD(slice, collocated_from_l0_flag);
    FIELD(slice, collocated_ref_idx);
    FIELD(slice.wp, luma_log2_weight_denom);
    // Relative to the luma value: 6 there and -1 here make a chroma denominator of 5.
    FIELD(slice.wp, delta_chroma_log2_weight_denom);
    FIELD(slice.wp, luma_weight_l0_flag);
    FIELD(slice.wp, luma_weight_l1_flag);
    FIELD(slice.wp, chroma_weight_l0_flag);
    FIELD(slice.wp, chroma_weight_l1_flag);
    // A difference from the weight 1, which is 1 << luma_log2_weight_denom: with a denominator of
    // 6, a delta of -4 means 64 - 4 = 60.
    FIELD(slice.wp, delta_luma_weight_l0);
    FIELD(slice.wp, delta_luma_weight_l1);
    FIELD(slice.wp, luma_offset_l0);
    FIELD(slice.wp, luma_offset_l1);
    FIELD(slice.wp, delta_chroma_weight_l0);
    FIELD(slice.wp, delta_chroma_weight_l1);
    // The record's name starts with delta, the trace's does not. Without the alias these offsets
    // would be skipped.
    FIELD_AS(slice.wp, delta_chroma_offset_l0, "chroma_offset_l0");
    FIELD_AS(slice.wp, delta_chroma_offset_l1, "chroma_offset_l1");
    FIELD(slice, five_minus_max_num_merge_cand);
    FIELD(slice, slice_qp_delta);
    FIELD(slice, slice_cb_qp_offset);
    FIELD(slice, slice_cr_qp_offset);
    FIELD(slice, cu_chroma_qp_offset_enabled_flag);
    // The three deblocking elements after it are coded just when this flag is set.
    FIELD(slice, deblocking_filter_override_flag);
    FIELD(slice, slice_deblocking_filter_disabled_flag);
    FIELD(slice, slice_beta_offset_div2);
    FIELD(slice, slice_tc_offset_div2);
    FIELD(slice, slice_loop_filter_across_slices_enabled_flag);
    FIELD(slice, num_entry_point_offsets);
    FIELD(slice, offset_len_minus1);
    // Grows with the number of substreams and is absent without them, in which case mentions
    // spares building all the indexed names. HevcRehead::slice adds 1 to get the size in bytes, so
    // 99 becomes 100.
    FIELD(slice, entry_point_offset_minus1);
    FIELD(slice, slice_segment_header_extension_length);
    FIELD(slice, slice_segment_header_extension_data_byte);
}

#undef FIELD
#undef FIELD_AS

} // namespace traced
