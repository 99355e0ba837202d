#pragma once
// PLACEHOLDERS. The tables of which only a few values come from measurements; placeholders.cpp says
// for each where the rest comes from. Measure them anew for a real module.

#include "camera/drivers/Algorithm/3A/white_balance/assists/CDualLEDsWhitePointProjector.h"

namespace awb {

struct LampColour {
    float mired, x, y;
};
extern const std::array<LampColour, 31> CCT2xyTable; ///< of black bodies
extern const std::array<LampColour, 14> CCT2xyDaylightTable;

extern const AWBMatrixCoefficients ccm2DCoefficientDefault;
extern const AWBSkinTable skin2whiteLUTDefault;
extern const AWBProjectionPoints dayProjPosDefault;

/// How much of a new estimate is taken, of 256, by how much the histogram has changed.
extern const std::array<u16, 256> relativeEntropy2IIRFilterStrengthLowLux,
    relativeEntropy2IIRFilterStrengthHighLux;

extern const sDualLEDsWhitePointProjectionConfig ledWhitePointProjectionConfigClassic,
    ledWhitePointProjectionConfigDeepRed, ledWhitePointProjectionConfigW43DualFlash,
    ledWhitePointProjectionConfigDisplay, ledWhitePointProjectionConfigW867;

} // namespace awb
