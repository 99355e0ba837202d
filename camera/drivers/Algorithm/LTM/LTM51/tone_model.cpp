/*
 * Turns luminance into perceived brightness and builds global curves from it. `response` compares
 * a level with a background; the two perceptual functions add it up over many backgrounds, and the
 * highlight model works on the gradient from the second. Global curves are changed in place: one
 * bend at a knee serves for both toe and shoulder, and the HLG step rewrites two finished curves
 * together. The functions keep no state between calls.
 */
#include "camera/drivers/Algorithm/LTM/LTM51/tone_model.h"

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "camera/numerics/curves.h"

#include <cmath>
#include <utility>

namespace ltm {

namespace {

/// The model's points lie closer in the dark.
using Points = std::array<float, 17>;
constexpr Points model_levels = [] {
    Points levels = {};
    for (std::size_t j = 0; j < levels.size(); ++j)
        levels[j] = float(j * j) / 256;
    return levels;
}();

float at_level(const Points& values, float level) {
    return camera::look_up(model_levels.data(), values.data(), values.size(), level);
}

/// How much brighter a luminance looks than its background.
float response(float probe, float background) {
    // At equal luminances d is 0 and so is the logarithm, so the two branches meet without a jump.
    // The 0.39 keeps the divisors above 0 on a black background.
    const float d = std::abs(probe - background);
    const bool lighter = background <= probe;
    const float contrast =
        lighter ? d / (background + 0.39f) : 0.945f * d / (probe + 0.39f + 0.055f * d);
    return (lighter ? 8.22f : -7.07f) * aaa::logarithm10(1 + 6.58f * contrast);
}

} // namespace

// Placeholder: BT.709 stands for a tuned curve.
constexpr Lut default_rgb_curve = [] {
    Lut curve = {};
    for (std::size_t i = 0; i < curve.size(); ++i)
        curve[i] = float(camera::bt709(double(i) / 256));
    return curve;
}();

// Placeholder: only the first values are known. A parabola goes on from them to 1.
constexpr Lut hlg_auxiliary_curve = [] {
    Lut curve = {0, 0.001785f, 0.003052f, 0.004089f};
    constexpr double slope = 0.001, steps = 253;
    // Solved for the last point: at i = 253 the parabola gives curve[3] + 0.253 + 253 * 253 *
    // bend, which has to be 1.
    const double bend = (1 - curve[3] - slope * steps) / (steps * steps);
    for (std::size_t i = 1; i <= steps; ++i)
        curve[3 + i] = float(curve[3] + double(i) * (slope + double(i) * bend));
    return curve;
}();

Knots interpLTC(std::span<const float> x, const Knots& y, const Knots& queries) {
    // The loop leaves out both ends, which stay at the straight curve's 0 and 1 whatever the
    // points say.
    Knots out = straight<Knots>;
    for (std::size_t k = 1; k < bins; ++k)
        out[k] = camera::look_up(x.data(), y.data(), x.size(), queries[k]);
    return out;
}

void smooth(std::span<float> values, float side, float before, float behind) {
    for (std::size_t i = 0; i < values.size(); ++i) {
        const float next = i + 1 < values.size() ? values[i + 1] : behind;
        // The exchange hands on the old value, so the left neighbour is as unfiltered as the right
        // one. With side 0.25 and outer zeros, 0, 4, 0 becomes 1, 2, 1.
        before = std::exchange(values[i], side * before + (1 - 2 * side) * values[i] + side * next);
    }
}

// --- perceived brightness ------------------------------------------------------------------------

Knots perceptualAdp(float range, float black) {
    Knots curve = {};
    for (std::size_t i = 1; i <= bins; ++i)
        for (std::size_t j = 0; j <= bins; ++j)
            curve[j] +=
                response(range / bins * float(j) + black, range / bins * float(i) + black) / bins;
    // The copy is needed, as the first pass sets curve[0] itself to 0.
    for (const float first = curve[0]; float& value : curve)
        value -= first;
    return curve;
}

Bins perceptualAdp2(float white, float headroom, float black, const LumaHistograms& scene) {
    constexpr float boost_limit = 3;
    Points seen = {};
    for (std::size_t i = 0; i < bins; ++i) {
        if (!(scene.lifted[i] > 0)) continue;
        const float background = float(i + 1) * (white / bins) + black;
        for (std::size_t j = 0; j < seen.size(); ++j)
            seen[j] += scene.lifted[i] *
                       response(model_levels[j] * (white * headroom) + black, background);
    }
    Bins gradient;
    for (std::size_t k = 0; k < bins; ++k) {
        const auto rise = [&](const Knots& levels) {
            return at_level(seen, levels[k + 1]) - at_level(seen, levels[k]);
        };
        // The result lies between the plain rise and three times that. With a plain rise of 0.2, a
        // rise of 0.9 along the mean curve counts as 0.6 and one of 0.1 as 0.2.
        const float plain = rise(straight<Knots>);
        gradient[k] =
            std::max(plain, std::min(boost_limit * plain, std::abs(rise(scene.meanCurve))));
    }
    return gradient;
}

Bins calculateHighlightSceneModel(const Bins& gradient, float white, float headroom, float gainB,
                                  float gainA) {
    static constexpr Points first = {0,   10,  33,  58,  84,  111, 141, 183, 223,
                                     257, 287, 312, 334, 353, 369, 384, 396};
    static constexpr Points second = {0,   101, 262, 366, 409,  408,  375,  315, 234,
                                      149, 69,  -4,  -70, -129, -182, -229, -270};
    const float p = (178.4236f / (white + 12.1314f) + 184.3381f) / 1024;
    const float q = (-285.5299f / (white + 10.5532f) + 3.1761f) / 1024;
    Points model;
    for (std::size_t j = 0; j < model.size(); ++j)
        model[j] = p * first[j] + q * second[j];

    // The model reaches eight times the white. A picture without headroom still ends at white.
    const float reach = std::min(1.0f, headroom / 8), atWhite = at_level(model, 1.0f / 8);
    Bins out;
    float below = 0;
    for (std::size_t k = 0; k < bins; ++k) {
        const float s = straight<Knots>[k + 1];
        float above = at_level(model, s * reach);
        // At s = 1 the first term vanishes and the last edge is `atWhite`; at s = 0.5 the weights
        // are 0.75 and 0.125.
        if (headroom < 1) above = (1 - s * s) * above + s * s * s * atWhite;
        out[k] = gainA * std::max(0.0f, above - below - gradient[k]) + gainB * gradient[k];
        below = above;
    }
    return out;
}

// --- global curves -------------------------------------------------------------------------------

void makeScaleGTC(Lut& curve, float knee, float drop) {
    const float from = camera::look_up(curve, 256 * knee), to = (1 - drop) * from;
    // A knee of 0 or NaN leaves the curve as it is, and `from` can be a divisor below.
    if (!(knee > 0 && from > 0)) return;
    const bool allToe = from >= 1;
    const float slope = allToe ? 0 : (1 - to) / (1 - from);
    // The parabola meets the line with its slope, unless it would dip below 0 for that.
    const float linear = allToe ? 0 : std::max(2 * to / from - slope, 0.0f);
    // Makes the parabola pass through (from, to). On a straight curve with knee 0.5 and drop 0.2,
    // `to` is 0.4, the slope 1.2, `linear` 0.4 and `square` 0.8, so 0.25 becomes 0.15 and 0.75
    // becomes 0.7.
    const float square = (to - linear * from) / (from * from);
    curve[0] = 0;
    for (std::size_t i = 1; i < curve.size(); ++i)
        curve[i] = allToe || float(i) < 256 * knee ? curve[i] * (linear + square * curve[i])
                                                   : slope * curve[i] - (slope - 1);
}

void generateRGBToneCurve(Lut& out, float toe, float drop, float luxFactor) {
    // A toe, mirrored, is a shoulder: dark scenes get one.
    out = straight<Lut>;
    // The knee falls from 0.42 at a factor of 0 to 0 at a factor of 1, where this call changes
    // nothing.
    makeScaleGTC(out, (2.8f - 0.8f * luxFactor) * (1 - (0.85f + 0.15f * std::sqrt(luxFactor))),
                 0.1f);
    // Reversed, the curve falls from 1 to 0. Taking it from 1 makes it rise again, with the bend
    // now at the bright end.
    std::ranges::reverse(out);
    for (float& value : out)
        value = aaa::power(std::max(1 - value, 0.0f), 1.11f);
    makeScaleGTC(out, toe, drop);
    for (float& value : out)
        value = float(camera::bt709(value));
}

float hlg(float x) {
    if (x < 0.0833f) return std::sqrt(3 * std::max(x, 0.0f));
    return 0.1788327693939209f * aaa::logarithm(12 * x - 0.2847f) + 0.5598999857902527f;
}

void modifyGlobalCurvesForHLGEncoding(Lut& scale, Lut& rgb, Lut& scratch) {
    const auto auxiliary = [](float x) { return camera::look_up(hlg_auxiliary_curve, 256 * x); };
    const auto srgb_decoded = [](float x) {
        return x >= 0.04045f ? aaa::power(0.9478673f * x + 0.0521327f, 2.4f) : 0.07739938f * x;
    };
    // `scratch` has to be complete before the next loop, which reads it out of order and
    // overwrites `rgb`, its source.
    for (std::size_t i = 0; i < rgb.size(); ++i) {
        scale[i] = auxiliary(scale[i]);
        scratch[i] = auxiliary(srgb_decoded(rgb[i]));
    }
    // `scale` now gives values that went through the auxiliary curve. So this finds the place
    // where that curve has the level, and reads the old colour curve there before HLG.
    for (std::size_t i = 0; i < rgb.size(); ++i)
        rgb[i] =
            hlg(camera::look_up(scratch, camera::place_of(hlg_auxiliary_curve, straight<Lut>[i])));
}

} // namespace ltm
