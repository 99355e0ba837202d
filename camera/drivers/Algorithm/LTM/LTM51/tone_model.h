#pragma once
// How much of the output's range each part of the input deserves, by a model of perceived
// brightness, and the global curves that are built on it.

#include "camera/drivers/Algorithm/LTM/LTM51/measures.h"

namespace ltm {

/// The curve through (x, y) at the queries, from 0 to 1.
Knots interpLTC(std::span<const float> x, const Knots& y, const Knots& queries);
/// With the kernel (side, 1 - 2 side, side), between two outer neighbours.
void smooth(std::span<float> values, float side, float before, float behind);

/// How bright each level of a display looks against backgrounds of all levels; its luminance goes
/// from `black` over `range`.
Knots perceptualAdp(float range, float black);
/// The same for the scene against its own backgrounds, as a gradient. `white` is the luminance
/// that the eye is adapted to; the picture reaches `headroom` times as far.
Bins perceptualAdp2(float white, float headroom, float black, const LumaHistograms& scene);
/// The gradient times `gainB`, and where highlights would look steeper `gainA` times that more.
Bins calculateHighlightSceneModel(const Bins& gradient, float white, float headroom, float gainB,
                                  float gainA);

/// Lowers a curve's value at `knee` by the share `drop`: a parabola below, a straight line above.
void makeScaleGTC(Lut& curve, float knee, float drop);
/// The curve for all three colours, with BT.709 in it. `toe` is the level that flare reaches after
/// the local curves, `luxFactor` goes from 0 in the dark to 1.
void generateRGBToneCurve(Lut& out, float toe, float drop, float luxFactor);
void modifyGlobalCurvesForHLGEncoding(Lut& scale, Lut& rgb, Lut& scratch);

/// Hybrid log-gamma.
float hlg(float x);
extern const Lut default_rgb_curve, hlg_auxiliary_curve;

} // namespace ltm
