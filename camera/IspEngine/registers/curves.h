#pragma once
// The pipeline's levels, and the curves that its tables hold after a reset. A curve has 257 points,
// 256 apart.

#include "camera/numerics/curves.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace isp {

// Between the black-level stage and the colour matrix, black is 0 and there is room below it.
inline constexpr std::int32_t white_level = 57087, floor_level = -8448;
inline constexpr std::int32_t grey_chroma = 32768;
inline constexpr std::int32_t unit_gain = 4096; ///< of gain stages and matrices

namespace curves {

inline constexpr std::uint32_t points = 257;
using Curve = std::array<std::uint32_t, points>;

/// Samples a function from 0..1 to 0..1, where 1 is white.
consteval Curve sampled(auto function) {
    Curve curve = {};
    for (std::uint32_t i = 0; i < points; ++i) {
        const double level = function(256.0 * i / white_level) * white_level + 0.5;
        curve[i] = std::min(static_cast<std::uint32_t>(level), i + 1 < points ? 65535u : 65536u);
    }
    return curve;
}

/// The transfer function of BT.709, and its inverse.
inline constexpr Curve bt709 = sampled(camera::bt709);
inline constexpr Curve inverse_bt709 = sampled(
    [](double y) { return y < 0.081 ? y / 4.5 : __builtin_pow((y + 0.099) / 1.099, 1 / 0.45); });

// For Table::initial.
constexpr std::uint32_t encoding(std::uint32_t, std::uint32_t i) { return bt709[i]; }
constexpr std::uint32_t decoding(std::uint32_t, std::uint32_t i) { return inverse_bt709[i]; }
constexpr std::uint32_t straight(std::uint32_t, std::uint32_t i) {
    return std::min(256 * i, 65535u);
}
constexpr std::uint32_t straight_65(std::uint32_t, std::uint32_t i) { return straight(0, 4 * i); }
constexpr std::uint32_t unit_gains(std::uint32_t, std::uint32_t) { return unit_gain; }

} // namespace curves
} // namespace isp
