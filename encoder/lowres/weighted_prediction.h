#pragma once

#include "encoder/records/frame.h"
#include "encoder/records/hevc_slice.h"
#include "encoder/records/pred_weight_table.h"

#include <cstdint>
#include <span>

/// Weighted prediction of luma, from the histograms of the last sixteen pictures. Fades and flashes
/// change the brightness of a whole picture: a weight and an offset make a reference fit again.
///
/// References are counted as in slice headers: their number less one, -1 for an empty list.
class WeightedPrediction {
  public:
    static constexpr std::uint32_t bins = 256;
    static constexpr std::uint32_t slots = 16; ///< by the low bits of the picture order count

    /// Slots of the first two references of list 0 and of the first one of list 1.
    using ReferenceSlots = std::span<const std::uint32_t, 3>;

    /// Keeps the statistics of the picture that has just passed.
    void derive_async_wp_params(std::span<const std::uint32_t, bins> lowResHistogram,
                                std::uint32_t slot, std::uint32_t bitDepth);

    /// Weights that change nothing.
    static void initWeights(MIREL_PRED_WEIGHT_TABLE& table, std::int32_t numRefL0Minus1,
                            std::int32_t numRefL1Minus1);

    /// Weights that bring each reference closer to the picture. Offsets are on the 8-bit scale,
    /// unless `keepOffsetScale` leaves those of 10-bit pictures as they are.
    void computeWeights(std::uint32_t bitDepth, bool keepOffsetScale, ReferenceSlots refHistSlot,
                        std::uint32_t curHistSlot, MIREL_PRED_WEIGHT_TABLE& table,
                        std::int32_t numRefL0Minus1, std::int32_t numRefL1Minus1,
                        SliceType sliceType) const;

    /// What the slice header codes in place of the weights.
    static void finalizeWeightsSEs(HEVC_SLICE_HEADER_PARAMS& slice);

  private:
    struct Luma {
        std::uint32_t histogram[bins];
        std::uint32_t valuesOfBin; ///< 0: nothing is known
        double mean;
        double meanAbsDev;
    };
    struct Weight {
        std::int32_t weight;
        std::int32_t offset;
    };

    static Weight Suggest(const Luma& picture, const Luma& reference,
                          std::uint32_t log2Denominator);
    static bool IsFarther(const Weight& weight, const Luma& picture, const Luma& reference,
                          std::int32_t denominator);

    Luma pictures[slots] = {};
};
