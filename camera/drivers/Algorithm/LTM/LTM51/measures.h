#pragma once
// From a frame's thumbnail and histograms to a few measures of the scene.

#include "camera/drivers/Algorithm/LTM/LTM51/types.h"

namespace ltm {

/// The luma of an area's brightest pixel, and the level that it may get without losing its colour.
struct Highlight {
    float level, target;
};
struct Highlights {
    Highlight mean;
    PerBlock<Highlight> local;
};
/// The targets are values of the `perceptual` curve.
void calculateThumbRGB(Thumbnail thumbnail, const sImageMetaData& frame, const Knots& perceptual,
                       Highlights& out);

struct LumaHistograms {
    Bins plain;
    Bins lifted;       ///< after the exposure ratio; what it clips hardly counts
    float shadowRatio; ///< the share of the darkest bin that stays there
    Knots meanCurve;   ///< the second luma against the first
};
/// `side` is the outer weight of the kernel that smooths the curve.
void generateGlobalHistFromThumbnail(Thumbnail thumbnail, const sImageMetaData& frame, float side,
                                     LumaHistograms& out);

/// Stray light, which lifts the blacks.
struct Flare {
    float level;    ///< in 32nds of the range
    float strength; ///< how much of it to take away
    float p99;      ///< the luma below which 99 % of the pixels lie
};
Flare calculateSceneFlare(const GlobalHistograms& histograms, bool forRgbCurve, Lut& scratch);

/// In tenths: how far the colours reach beyond those of BT.709.
std::uint16_t gamutBoundaryRatio(Thumbnail thumbnail, bool halfScale);

} // namespace ltm
