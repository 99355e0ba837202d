#pragma once
// The curves of highlight recovery. It sets in at `start`, a fraction of the level that clips.

#include "arch/saturate.h"

#include <array>
#include <cstdint>
#include <numbers>

namespace highlight_curves {

/// Rises from 0 at `start` to 1 at 1, along two parabolas.
constexpr double weight(double x, double start) {
    if (x <= start) return 0;
    const double t = 2 * (x - start) / (1 - start);
    return t <= 1 ? t * t / 2 : 1 - (2 - t) * (2 - t) / 2;
}

/// From (0, 0) to (1, 1), with these slopes at its ends.
constexpr double rational_quadratic(double t, double first_slope, double last_slope) {
    const double bulge = t * (1 - t);
    return (t * t + first_slope * bulge) / (1 + (first_slope + last_slope - 2) * bulge);
}

/// How much of the input stays; 4096 is all.
constexpr std::array<std::uint16_t, 129> in_blend(double start) {
    std::array<std::uint16_t, 129> curve = {};
    for (int i = 0; i <= 128; ++i)
        curve[i] = arch::saturate<std::uint16_t>(4096 * (1 - weight(i / 128.0, start)) + 0.5);
    return curve;
}

/// How much of a colour is replaced: 17 equal rows.
constexpr std::array<std::uint16_t, 289> recovery(double start) {
    std::array<std::uint16_t, 289> curve = {};
    for (int i = 0; i < 289; ++i)
        curve[i] = i < 17 ? arch::saturate<std::uint16_t>(4096 * weight(i / 16.0, start) + 0.5)
                          : curve[i - 17];
    return curve;
}

/// Five curves of 65 points, for the gains 1, 2, 4, 8 and 16; 32768 is 1.
constexpr std::array<std::uint16_t, 325> soft_clip(double start) {
    // The slopes at the end over those at the start: e to the 1, -2, -6, -14 and -30.
    constexpr double flattening[] = {std::numbers::e, 0.1353352832366127, 2.478752176666358e-3,
                                     8.315287191035679e-7, 9.357622968840175e-14};
    std::array<std::uint16_t, 325> curves = {};
    for (int m = 0; m < 5; ++m) {
        const double slope = m == 0 ? (1 - start) / (2 - start) : ((1 << m) - start) / (1 - start);
        for (int i = 0; i <= 64; ++i)
            curves[65 * m + i] = arch::saturate<std::uint16_t>(
                32768 * rational_quadratic(i / 64.0, slope, flattening[m] * slope) + 0.5);
    }
    return curves;
}

} // namespace highlight_curves
