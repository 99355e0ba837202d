#pragma once

#include "encoder/records/frame.h"
#include "encoder/records/pred_weight_table.h"
#include "encoder/registers.h"

#include <array>
#include <cstdint>

// What the slice records of both codecs say alike of their references.

constexpr std::uint32_t asWord(std::int32_t value) { return static_cast<std::uint32_t>(value); }

/// `list` is 0 or 1.
constexpr std::uint32_t ReferenceCount(const auto& slice, std::uint32_t list) {
    if (slice.slice_type == SLICE_TYPE_I || (list == 1 && slice.slice_type != SLICE_TYPE_B))
        return 0;
    return asWord(list == 0 ? slice.num_ref_idx_l0_active_minus1
                            : slice.num_ref_idx_l1_active_minus1) +
           1;
}

/// Whether the pipe knows the slice's type and has slots for its references.
constexpr bool HasSlotsForReferences(const auto& slice) {
    if (slice.slice_type > SLICE_TYPE_I) return false;
    const std::uint64_t l0 = ReferenceCount(slice, 0), l1 = ReferenceCount(slice, 1);
    return l0 + l1 <= encoder_reg::referenceSlots && (l0 > 0 || slice.slice_type == SLICE_TYPE_I) &&
           (l1 > 0 || slice.slice_type != SLICE_TYPE_B);
}

struct ReferenceWeights {
    std::int32_t factor[3]; ///< luma, Cb, Cr
    std::int32_t offset[3];

    /// As the pipe takes them.
    std::array<std::uint32_t, 3> Words() const {
        const auto word = [this](std::uint32_t plane) {
            return encoder_reg::weight::factor(asWord(factor[plane])) |
                   encoder_reg::weight::offset(asWord(offset[plane]));
        };
        return {word(0), word(1), word(2)};
    }
};

/// A decoder takes references whose weights aren't coded as they are, so the pipe must too,
/// whatever the table holds for them.
inline ReferenceWeights weightsOf(const MIREL_PRED_WEIGHT_TABLE& wp, std::int32_t chromaDenominator,
                                  std::uint32_t list, std::uint32_t i) {
    const bool hasLuma = (list ? wp.luma_weight_l1_flag : wp.luma_weight_l0_flag)[i] != 0;
    const bool hasChroma = (list ? wp.chroma_weight_l1_flag : wp.chroma_weight_l0_flag)[i] != 0;
    ReferenceWeights weights = {{neutralWeight(wp.luma_log2_weight_denom),
                                 neutralWeight(chromaDenominator),
                                 neutralWeight(chromaDenominator)},
                                {}};
    if (hasLuma) {
        weights.factor[0] = (list ? wp.LumaWeightL1 : wp.LumaWeightL0)[i];
        weights.offset[0] = (list ? wp.luma_offset_l1 : wp.luma_offset_l0)[i];
    }
    for (std::uint32_t j = 0; j < 2 && hasChroma; ++j) {
        weights.factor[1 + j] = (list ? wp.ChromaWeightL1 : wp.ChromaWeightL0)[i][j];
        weights.offset[1 + j] = (list ? wp.ChromaOffsetL1 : wp.ChromaOffsetL0)[i][j];
    }
    return weights;
}

/// The searches compare with the source divided by the reference's weight. 1024 stands for 1.
inline std::int32_t inverseFactor(const MIREL_PRED_WEIGHT_TABLE& wp, std::uint32_t descriptor) {
    namespace reference = encoder_reg::reference;
    const std::int32_t factor =
        weightsOf(wp, 0, reference::list.of(descriptor), reference::index.of(descriptor)).factor[0];
    return factor ? (1024 << (wp.luma_log2_weight_denom & 7)) / factor : 1024;
}

/// The same with the offset, as the searches take it.
inline std::uint32_t inverseWeight(const MIREL_PRED_WEIGHT_TABLE& wp, std::uint32_t descriptor) {
    namespace reference = encoder_reg::reference;
    const std::int32_t offset =
        weightsOf(wp, 0, reference::list.of(descriptor), reference::index.of(descriptor)).offset[0];
    return (asWord(-offset) & 0xFF) << 16 | (asWord(inverseFactor(wp, descriptor)) & 0x3FFF);
}

/// A weight of 1 with seven fractional bits fits neither the table nor the pipe. References that
/// the slice header would leave out are coded with the nearest weight then, so that a decoder sees
/// what the pipe does.
inline void codeNeutralWeights(auto& slice, std::int32_t chromaDenominator) {
    constexpr std::int32_t tooFine = 7;
    MIREL_PRED_WEIGHT_TABLE& wp = slice.wp;
    for (const std::uint32_t list : {0, 1})
        for (std::uint32_t i = 0; i < ReferenceCount(slice, list); ++i) {
            std::uint8_t& hasLuma = (list ? wp.luma_weight_l1_flag : wp.luma_weight_l0_flag)[i];
            std::uint8_t& hasChroma =
                (list ? wp.chroma_weight_l1_flag : wp.chroma_weight_l0_flag)[i];
            if (wp.luma_log2_weight_denom == tooFine && !hasLuma) {
                hasLuma = 1;
                (list ? wp.LumaWeightL1 : wp.LumaWeightL0)[i] = neutralWeight(tooFine);
                (list ? wp.luma_offset_l1 : wp.luma_offset_l0)[i] = 0;
                (list ? wp.delta_luma_weight_l1 : wp.delta_luma_weight_l0)[i] = -1;
            }
            if (chromaDenominator != tooFine || hasChroma) continue;
            hasChroma = 1;
            for (std::uint32_t j = 0; j < 2; ++j) {
                (list ? wp.ChromaWeightL1 : wp.ChromaWeightL0)[i][j] = neutralWeight(tooFine);
                (list ? wp.ChromaOffsetL1 : wp.ChromaOffsetL0)[i][j] = 0;
                (list ? wp.delta_chroma_weight_l1 : wp.delta_chroma_weight_l0)[i][j] = -1;
                (list ? wp.delta_chroma_offset_l1 : wp.delta_chroma_offset_l0)[i][j] = -1;
            }
        }
}
