#pragma once

#include <cstddef>
#include <cstdint>

// H.265 reference picture sets, as the host sends them and the firmware completes them.

struct HEVC_SHORT_TERM_RPS {
    std::uint8_t inter_ref_pic_set_prediction_flag;
    std::uint32_t delta_idx_minus1;
    std::uint8_t delta_rps_sign;
    std::uint32_t abs_delta_rps_minus1;
    std::uint8_t used_by_curr_pic_flag[16];
    std::uint8_t use_delta_flag[16];
    std::uint32_t num_negative_pics;
    std::uint32_t num_positive_pics;
    std::uint32_t delta_poc_s0_minus1[16];
    std::uint8_t used_by_curr_pic_s0_flag[16];
    std::uint32_t delta_poc_s1_minus1[16];
    std::uint8_t used_by_curr_pic_s1_flag[16];

    /// Derived, as a decoder derives them.
    std::uint32_t NumNegativePics;
    std::uint32_t NumPositivePics;
    std::uint8_t UsedByCurrPicS0[16];
    std::uint8_t UsedByCurrPicS1[16];
    std::int32_t DeltaPocS0[16];
    std::int32_t DeltaPocS1[16];
    std::uint32_t NumDeltaPocs;
};
static_assert(offsetof(HEVC_SHORT_TERM_RPS, num_negative_pics) == 48);
static_assert(offsetof(HEVC_SHORT_TERM_RPS, used_by_curr_pic_s1_flag) == 200);
static_assert(offsetof(HEVC_SHORT_TERM_RPS, DeltaPocS0) == 256);
static_assert(sizeof(HEVC_SHORT_TERM_RPS) == 388);

struct HEVC_SPS_SHORT_TERM_RPS {
    /// The standard's 64 sets and one more for the slice's own.
    static constexpr std::uint32_t kMaxSets = 64;

    std::uint32_t num_short_term_ref_pic_sets;
    HEVC_SHORT_TERM_RPS rps[kMaxSets + 1];
};

struct HEVC_SPS_LONG_TERM_RPS {
    std::uint8_t long_term_ref_pics_present_flag;
    std::uint32_t num_long_term_ref_pics_sps;
    std::uint32_t lt_ref_pic_poc_lsb_sps[16];
    std::uint8_t used_by_curr_pic_lt_sps_flag[16];
};
static_assert(sizeof(HEVC_SPS_LONG_TERM_RPS) == 88);

struct HEVC_SLICE_SHORT_TERM_RPS {
    std::uint8_t short_term_ref_pic_set_sps_flag;
    std::uint32_t short_term_ref_pic_set_idx;
};
static_assert(sizeof(HEVC_SLICE_SHORT_TERM_RPS) == 8);

struct HEVC_SLICE_LONG_TERM_RPS {
    std::uint32_t num_long_term_sps;
    std::uint32_t num_long_term_pics;
    std::uint32_t poc_lsb_lt[16];
    std::uint32_t lt_idx_sps[16];
    std::uint8_t used_by_curr_pic_lt_flag[16];
    std::uint8_t delta_poc_msb_present_flag[16];
    std::uint32_t delta_poc_msb_cycle_lt[16];

    /// Derived, as a decoder derives them.
    std::uint32_t UsedByCurrPicLt[16];
    std::uint32_t PocLsbLt[16];
    std::uint32_t DeltaPocMsbCycleLt[16];
};
static_assert(offsetof(HEVC_SLICE_LONG_TERM_RPS, delta_poc_msb_cycle_lt) == 168);
static_assert(sizeof(HEVC_SLICE_LONG_TERM_RPS) == 424);

/// The reference sets of one picture.
struct HEVC_SLICE_RPS {
    HEVC_SLICE_SHORT_TERM_RPS strps;
    HEVC_SHORT_TERM_RPS own; ///< used when short_term_ref_pic_set_sps_flag is 0
    HEVC_SLICE_LONG_TERM_RPS ltrps;
};
static_assert(sizeof(HEVC_SLICE_RPS) == 820);

/// The reference sets of a stream and those of its current picture.
struct HEVC_RPS_PARAMS {
    HEVC_SPS_SHORT_TERM_RPS strps;
    HEVC_SPS_LONG_TERM_RPS ltrps;
    HEVC_SLICE_RPS slice;
};
static_assert(sizeof(HEVC_RPS_PARAMS) == 0x6614);
