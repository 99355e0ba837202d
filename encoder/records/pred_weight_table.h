#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

/// Explicit prediction weights of one slice, the same for both codecs. [i] is the reference index,
/// [j] the chroma component: 0 Cb, 1 Cr.
struct MIREL_PRED_WEIGHT_TABLE {
    std::uint8_t luma_log2_weight_denom;
    std::uint8_t chroma_log2_weight_denom;
    std::int8_t delta_chroma_log2_weight_denom;
    std::uint8_t luma_weight_l0_flag[16];
    std::uint8_t luma_weight_l1_flag[16];
    std::uint8_t chroma_weight_l0_flag[16];
    std::uint8_t chroma_weight_l1_flag[16];

    /// What the encoder multiplies and adds. H.264 codes these values themselves.
    std::int8_t LumaWeightL0[16];
    std::int8_t LumaWeightL1[16];
    std::int8_t luma_offset_l0[16];
    std::int8_t luma_offset_l1[16];
    std::int8_t ChromaWeightL0[16][2];
    std::int8_t ChromaWeightL1[16][2];
    std::int16_t ChromaOffsetL0[16][2];
    std::int16_t ChromaOffsetL1[16][2];

    /// What H.265 codes in their place.
    std::int8_t delta_luma_weight_l0[16];
    std::int8_t delta_luma_weight_l1[16];
    std::int8_t delta_chroma_weight_l0[16][2];
    std::int8_t delta_chroma_weight_l1[16][2];
    std::int16_t delta_chroma_offset_l0[16][2];
    std::int16_t delta_chroma_offset_l1[16][2];
};
static_assert(offsetof(MIREL_PRED_WEIGHT_TABLE, LumaWeightL0) == 67);
static_assert(offsetof(MIREL_PRED_WEIGHT_TABLE, ChromaOffsetL0) == 196);
static_assert(offsetof(MIREL_PRED_WEIGHT_TABLE, delta_luma_weight_l0) == 324);
static_assert(offsetof(MIREL_PRED_WEIGHT_TABLE, delta_chroma_offset_l1) == 484);
static_assert(sizeof(MIREL_PRED_WEIGHT_TABLE) == 548);

/// The weight that changes nothing, as near as the table can hold it.
constexpr std::int8_t neutralWeight(std::int32_t log2Denominator) {
    return static_cast<std::int8_t>(std::min(1 << std::clamp(log2Denominator, 0, 7), INT8_MAX));
}
