#pragma once

#include "camera/records/lens/place.h"

/// In pixels of the stabiliser's input, for a logical position of the focus actuator.
inline float focal_length(const sLensCharacterizationData& lens, float position) {
    const float* const line = &lens.lensCoefficients[position < lens.lensCoefficients[0] ? 1 : 3];
    return (line[0] + line[1] * position) * lens.lensPositionScalingFactor;
}
