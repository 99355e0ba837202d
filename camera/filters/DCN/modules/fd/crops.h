#pragma once
// What the image pipe has to cut out and scale for a network.

#include "camera/filters/DCN/modules/fd/platforms.h"

/// Factors are from 1/4 to 4.
struct FwDetectorCropResizeCfg {
    std::int32_t srcInitX, srcInitY;  ///< 3 fraction bits
    std::uint32_t srcStepX, srcStepY; ///< from pixel to pixel; 16 fraction bits
    std::uint32_t scaleX, scaleY;     ///< the same way round as the factors; 16 fraction bits
    std::uint32_t dstInitX, dstInitY, dstWidth, dstHeight; ///< what is written
    std::uint8_t rsModeX, rsModeY;                         ///< 1: enlarge

    void SetFactors(float x, float y);
};
inline constexpr float kFwDetectorMaxFactor = 4, kFwDetectorMinFactor = 0.25f;
