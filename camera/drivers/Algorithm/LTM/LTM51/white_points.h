#pragma once
// Blocks near a face, or in the light of a flash, may have a white point of their own.

#include "camera/drivers/Algorithm/LTM/LTM51/types.h"
#include "camera/records/faces/faces.h"

namespace ltm {

/// Row after row, with 12 fraction bits.
using ColourMatrix = std::array<std::int32_t, 9>;

/// For colours that have been through `ccm`: what changes their white balance by two ratios. No
/// change if that matrix has no inverse.
ColourMatrix ccmWithNewWhitePoint(const std::array<float, 9>& ccm, float red, float blue);

// How much of that change each block gets.
void calculateSpatialCCMWeightMap(std::span<const sCIspFDRect> faces, const sBTRect& grid,
                                  PerBlock<float>& weights);
void calculateSpatialCCMWeightMapForSlowSyncFlash(const std::array<std::int16_t, 256>& map,
                                                  const sFloatRect& mapArea,
                                                  PerBlock<float>& weights);

} // namespace ltm
