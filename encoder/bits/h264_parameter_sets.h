#pragma once

#include "encoder/bits/h264_scaling_list.h"
#include "encoder/bits/write_bits.h"
#include "encoder/records/h264_parameter_sets.h"

#include <cstdint>

// Writers of H.264 parameter sets. Each writes a whole NAL unit with start code into its record's
// header bytes and returns the number of bytes, or 0 when the record can't be coded or doesn't fit;
// WriteBits::status tells which.

/// Only these profiles code the chroma format, scaling lists, 8x8 transforms and a QP offset of
/// Cr's own; the others are 4:2:0.
bool isHighProfile(std::uint32_t profile_idc);

/// Three monochrome pictures in place of one in colour.
inline bool hasSeparatePlanes(const H264_SEQUENCE_HEADER_PARAMS& sps) {
    return isHighProfile(sps.profile_idc) && sps.chroma_format_idc == 3 &&
           sps.separate_colour_plane_flag;
}

/// Gives the fields that the profile leaves out of the stream the values that a decoder infers. The
/// hardware codes by the record, so this comes before everything else.
void inferAbsentFields(H264_SEQUENCE_HEADER_PARAMS& sps);

class SPS {
  public:
    SPS(H264_SEQUENCE_HEADER_PARAMS& params, WriteBits& writer)
        : params_(params), writer_(writer) {}

    std::uint32_t seq_parameter_set_rbsp();

    /// The host's record has no place for these: picture order count type 1 and field pairs.
    std::int32_t offset_for_non_ref_pic = 0;
    std::int32_t offset_for_top_to_bottom_field = 0;
    std::uint32_t num_ref_frames_in_pic_order_cnt_cycle = 0;
    std::int32_t offset_for_ref_frame[256] = {};
    std::uint8_t mb_adaptive_frame_field_flag = 0;

    std::uint32_t chroma_format_idc() const { return params_.chroma_format_idc; }
    std::uint32_t profile_idc() const { return params_.profile_idc; }

  private:
    H264ScalingLists scalingLists();
    void high_profile_fields();
    void picture_order_count();
    void vui_parameters();

    H264_SEQUENCE_HEADER_PARAMS& params_;
    WriteBits& writer_;
};

class PPS {
  public:
    PPS(H264_PICTURE_HEADER_PARAMS& params, WriteBits& writer) : params_(params), writer_(writer) {}

    std::uint32_t pic_parameter_set_rbsp(const SPS& sps);

    /// The host's record has no place for these: slice groups and scaling lists.
    std::uint32_t run_length_minus1[8] = {};
    std::uint32_t top_left[8] = {};
    std::uint32_t bottom_right[8] = {};
    std::uint8_t slice_group_change_direction_flag = 0;
    std::uint32_t slice_group_change_rate_minus1 = 0;
    std::uint8_t pic_scaling_list_present_flag[12] = {};
    std::uint8_t UseDefaultScalingMatrixFlag[12] = {};
    std::int16_t ScalingList4x4[6][16] = {};
    std::int16_t ScalingList8x8[6][64] = {};

  private:
    void slice_groups();
    void high_profile_fields(const SPS& sps);

    H264_PICTURE_HEADER_PARAMS& params_;
    WriteBits& writer_;
};
