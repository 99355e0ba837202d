/*
 * Writes the H.264 sequence and picture parameter sets from their parameter records into a bit
 * writer. Fields that a profile doesn't send are set in the record to what a decoder infers, so
 * that whoever codes by the record agrees with the stream. Writing therefore changes the records,
 * which also receive the length of the header. A picture parameter set needs its sequence
 * parameter set at hand, since the profile and chroma format there decide which fields follow.
 */
#include "encoder/bits/h264_parameter_sets.h"

#include "encoder/bits/video_signal.h"

#include <algorithm>

namespace {

constexpr std::uint32_t kNalSps = 7;
constexpr std::uint32_t kNalPps = 8;

} // namespace

bool isHighProfile(std::uint32_t profile_idc) {
    // The profiles whose sequence parameter set carries chroma format, bit depths and scaling
    // lists. The same test decides whether a picture parameter set gets its optional tail.
    constexpr std::uint32_t kHighProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128};
    return std::ranges::find(kHighProfiles, profile_idc) != std::end(kHighProfiles);
}

void inferAbsentFields(H264_SEQUENCE_HEADER_PARAMS& sps) {
    if (!hasSeparatePlanes(sps)) sps.separate_colour_plane_flag = 0;
    // High profiles send the fields below themselves, so their values stay, including a chroma
    // format of 0, which means monochrome there.
    if (isHighProfile(sps.profile_idc)) return;
    // Without the field a decoder assumes 4:2:0, which is 1.
    if (sps.chroma_format_idc == 0) sps.chroma_format_idc = 1;
    sps.qpprime_y_zero_transform_bypass_flag = sps.seq_scaling_matrix_present_flag = 0;
}

std::uint32_t SPS::seq_parameter_set_rbsp() {
    // Must come before the first field is written, as the code below reads the corrected record.
    inferAbsentFields(params_);
    writer_.startUnit();
    writer_.nal_header(1, kNalSps);
    writer_.write_u(params_.profile_idc, 8);
    for (const std::uint32_t flag : params_.constraint_set_flag)
        writer_.write_flag(flag);
    // The two reserved zero bits between the constraint flags and the level.
    writer_.write_u(0, 2);
    writer_.write_u(params_.level_idc, 8);
    writer_.write_ue(params_.seq_parameter_set_id);
    // A decoder of another profile doesn't expect these fields and would read them as the frame
    // number length that follows.
    if (isHighProfile(params_.profile_idc)) high_profile_fields();
    writer_.write_ue(params_.log2_max_frame_num_minus4);
    picture_order_count();
    writer_.write_ue(params_.max_num_ref_frames);
    writer_.write_flag(params_.gaps_in_frame_num_value_allowed_flag);
    writer_.write_ue(params_.pic_width_in_mbs_minus1);
    writer_.write_ue(params_.pic_height_in_map_units_minus1);
    writer_.write_flag(params_.frame_mbs_only_flag);
    // Sent just for streams that may hold fields or interlaced frames; with frame_mbs_only_flag
    // set, a decoder takes it as 0.
    if (!params_.frame_mbs_only_flag) writer_.write_flag(mb_adaptive_frame_field_flag);
    writer_.write_flag(params_.direct_8x8_inference_flag);

    const H264_CROP_PARAMS& crop = params_.CropParams;
    writer_.write_flag(crop.frame_cropping_flag);
    if (crop.frame_cropping_flag) {
        writer_.write_ue(crop.frame_crop_left_offset);
        writer_.write_ue(crop.frame_crop_right_offset);
        writer_.write_ue(crop.frame_crop_top_offset);
        writer_.write_ue(crop.frame_crop_bottom_offset);
    }
    writer_.write_flag(params_.VUI.vui_parameters_present_flag);
    if (params_.VUI.vui_parameters_present_flag) vui_parameters();
    // Comes after the lists are written and takes no writer: it concerns the record, not the
    // stream.
    scalingLists().inferAbsent(params_.seq_scaling_matrix_present_flag);

    const std::uint32_t bytes = writer_.RbspTrailingBits(params_.header_bytes);
    // The record keeps the length in bits and the caller gets bytes: a header of 30 bytes leaves
    // 240 here.
    params_.header_len = bytes * 8;
    return bytes;
}

H264ScalingLists SPS::scalingLists() {
    return {params_.seq_scaling_list_present_flag, params_.UseDefaultScalingMatrixFlag,
            params_.ScalingList4x4, params_.ScalingList8x8};
}

void SPS::high_profile_fields() {
    writer_.write_ue(params_.chroma_format_idc);
    if (params_.chroma_format_idc == 3) writer_.write_flag(params_.separate_colour_plane_flag);
    writer_.write_ue(params_.bit_depth_luma_minus8);
    writer_.write_ue(params_.bit_depth_chroma_minus8);
    writer_.write_flag(params_.qpprime_y_zero_transform_bypass_flag,
                       params_.seq_scaling_matrix_present_flag);
    // Six 4 x 4 lists come first, then the 8 x 8 ones: two as a rule, six for 4:4:4, where the
    // chroma planes have their own. This gives 8 or 12.
    if (params_.seq_scaling_matrix_present_flag)
        scalingLists().write(writer_, params_.chroma_format_idc == 3 ? 12 : 8);
}

void SPS::picture_order_count() {
    writer_.write_ue(params_.pic_order_cnt_type);
    if (params_.pic_order_cnt_type == 0)
        writer_.write_ue(params_.log2_max_pic_order_cnt_lsb_minus4);
    // Type 0 is done with its one field and type 2 has none, so just type 1 goes on to the
    // offsets.
    if (params_.pic_order_cnt_type != 1) return;
    writer_.write_flag(params_.delta_pic_order_always_zero_flag);
    writer_.write_se(offset_for_non_ref_pic);
    writer_.write_se(offset_for_top_to_bottom_field);
    writer_.write_ue(num_ref_frames_in_pic_order_cnt_cycle);
    // The count sets how many offsets follow, and H.264 allows up to 255. If the check fails, no
    // offset is read from the array.
    if (writer_.within(num_ref_frames_in_pic_order_cnt_cycle, 255))
        for (std::uint32_t i = 0; i < num_ref_frames_in_pic_order_cnt_cycle; ++i)
            writer_.write_se(offset_for_ref_frame[i]);
}

/// The record has no aspect ratio, overscan, timing or buffering contents: their flags are 0
/// whatever it says, as a decoder would read contents behind them.
void SPS::vui_parameters() {
    const H264_VUI_PARAMS& vui = params_.VUI;
    writer_.write_flag(0); // aspect_ratio_info_present_flag
    writer_.write_flag(0); // overscan_info_present_flag
    write_video_signal(writer_, vui, vui.matrix_coefficients);
    writer_.write_flag(0); // timing_info_present_flag
    writer_.write_flag(0); // nal_hrd_parameters_present_flag
    // With both of these flags 0, the low delay flag that would follow them is absent too.
    writer_.write_flag(0); // vcl_hrd_parameters_present_flag
    writer_.write_flag(vui.pic_struct_present_flag, vui.bitstream_restriction_flag);
    if (vui.bitstream_restriction_flag) {
        writer_.write_flag(vui.motion_vectors_over_pic_boundaries_flag);
        writer_.write_ue(vui.max_bytes_per_pic_denom);
        writer_.write_ue(vui.max_bits_per_mb_denom);
        writer_.write_ue(vui.log2_max_mv_length_horizontal);
        writer_.write_ue(vui.log2_max_mv_length_vertical);
        writer_.write_ue(vui.max_num_reorder_frames);
        writer_.write_ue(vui.max_dec_frame_buffering);
    }
}

// Besides writing the stream, this may change the record: for profiles without the optional tail
// it sets the fields that the tail would carry.
std::uint32_t PPS::pic_parameter_set_rbsp(const SPS& sps) {
    writer_.startUnit();
    writer_.nal_header(1, kNalPps);
    writer_.write_ue(params_.pic_parameter_set_id);
    writer_.write_ue(params_.seq_parameter_set_id);
    writer_.write_flag(params_.entropy_coding_mode_flag,
                       params_.bottom_field_pic_order_in_frame_present_flag);
    writer_.write_ue(params_.num_slice_groups_minus1);
    if (params_.num_slice_groups_minus1 > 0) slice_groups();
    writer_.write_ue(params_.num_ref_idx_l0_default_active_minus1);
    writer_.write_ue(params_.num_ref_idx_l1_default_active_minus1);
    writer_.write_flag(params_.weighted_pred_flag);
    writer_.write_u(params_.weighted_bipred_idc, 2);
    writer_.write_se(params_.pic_init_qp_minus26);
    writer_.write_se(params_.pic_init_qs_minus26);
    // Just the first entry is sent here. It serves both chroma planes unless the tail brings a
    // second offset.
    writer_.write_se(params_.chroma_qp_index_offset[0]);
    writer_.write_flag(params_.deblocking_filter_control_present_flag,
                       params_.constrained_intra_pred_flag, params_.redundant_pic_cnt_present_flag);
    if (isHighProfile(sps.profile_idc())) {
        high_profile_fields(sps);
    } else {
        // The pipe codes by the record, and a decoder as if these were so.
        params_.transform_8x8_mode_flag = params_.pic_scaling_matrix_present_flag = 0;
        // Without the tail, a decoder uses the first chroma offset for the second plane as well.
        std::ranges::copy(params_.chroma_qp_index_offset, params_.second_chroma_qp_index_offset);
    }

    const std::uint32_t bytes = writer_.RbspTrailingBits(params_.header_bytes);
    params_.header_len = bytes * 8;
    return bytes;
}

void PPS::slice_groups() {
    // The field counts minus one, so 2 stands for three groups. It is already in the stream when
    // the checks below run; if one fails, neither the type nor its fields follow.
    const std::uint32_t groups = params_.num_slice_groups_minus1 + 1;
    const std::uint32_t type = params_.slice_group_map_type;
    // Type 6 lists the group of every map unit, which nothing here holds.
    if (!writer_.within(params_.num_slice_groups_minus1, 7) || !writer_.within(type, 5)) return;
    writer_.write_ue(type);
    if (type == 0)
        for (std::uint32_t group = 0; group < groups; ++group)
            writer_.write_ue(run_length_minus1[group]);
    // Each group but the last has a rectangle, and the last takes what is left: three groups write
    // two pairs of corners.
    if (type == 2)
        for (std::uint32_t group = 0; group + 1 < groups; ++group) {
            writer_.write_ue(top_left[group]);
            writer_.write_ue(bottom_right[group]);
        }
    // Types 3 to 5 describe groups that change over time and share these two fields. Type 1 needs
    // nothing beyond the number of groups.
    if (type >= 3) {
        writer_.write_flag(slice_group_change_direction_flag);
        writer_.write_ue(slice_group_change_rate_minus1);
    }
}

void PPS::high_profile_fields(const SPS& sps) {
    writer_.write_flag(params_.transform_8x8_mode_flag, params_.pic_scaling_matrix_present_flag);
    if (params_.pic_scaling_matrix_present_flag) {
        // The 8 x 8 lists are sent only if the 8 x 8 transform is on: 6 lists without it, 6 + 2 =
        // 8 with it, and 6 + 6 = 12 for 4:4:4.
        const std::uint32_t lists8x8 = sps.chroma_format_idc() == 3 ? 6 : 2;
        H264ScalingLists{pic_scaling_list_present_flag, UseDefaultScalingMatrixFlag, ScalingList4x4,
                         ScalingList8x8}
            .write(writer_, params_.transform_8x8_mode_flag ? 6 + lists8x8 : 6);
    }
    // The offset for the second chroma plane; the first was sent before the tail.
    writer_.write_se(params_.second_chroma_qp_index_offset[0]);
}
