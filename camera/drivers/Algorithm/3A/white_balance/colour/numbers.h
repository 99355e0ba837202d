#pragma once
// The units of white balance, and the ways from floating point to them.

#include "arch/saturate.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

namespace awb {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using s16 = std::int16_t;
using s32 = std::int32_t;
using s64 = std::int64_t;
using arch::saturate;

inline constexpr u32 unityGain = 4096;   ///< of white balance and of the colour matrix
inline constexpr u16 unityCalibration = 16384;
inline constexpr u32 lowestGain = 2048, highestGain = 65535;

/// A place on the chroma plane, in bins. Warm light lies to the right.
struct Point {
    float x = 0, y = 0;
};

struct Rgb {
    float r = 0, g = 0, b = 0;
};

/// The gains of red and blue where that of green is 1.
struct Gains {
    float red = 1, blue = 1;
};

/// The gains of red, green and blue with 12 fraction bits.
using FixedGains = std::array<u32, 3>;

/// Adds a half and cuts the fraction off: meant for values that aren't negative.
template <typename Integer>
constexpr Integer rounded(float value) {
    return saturate<Integer>(value + 0.5f);
}

constexpr s32 rounded_away_from_zero(float value) {
    return saturate<s32>(value > 0 ? value + 0.5f : value - 0.5f);
}

template <typename Integer>
constexpr Integer capped(u64 value) {
    return static_cast<Integer>(std::min<u64>(value, std::numeric_limits<Integer>::max()));
}

/// 0 for a divisor of 0.
template <typename Number>
constexpr Number quotient(Number dividend, std::type_identity_t<Number> divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}

/// Not-a-number gives the lower end.
constexpr float within(float value, float low, float high) {
    return value > low ? std::min(value, high) : low;
}
constexpr float unit(float value) { return within(value, 0, 1); }

constexpr float mix(float from, float to, float share) { return (1 - share) * from + share * to; }
constexpr Point mix(Point from, Point to, float share) {
    return {mix(from.x, to.x, share), mix(from.y, to.y, share)};
}

inline float distance(Point a, Point b) {
    return std::sqrt((a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y));
}

/// In double precision, since the C libraries differ in the last bit of single precision.
inline float power(double base, double exponent) {
    return static_cast<float>(std::pow(base, exponent));
}

constexpr u32 fixed_gain(float gain, u32 lowest = lowestGain) {
    return std::clamp(rounded<u32>(gain * unityGain), lowest, highestGain);
}
constexpr FixedGains fixed_gains(Gains gains, u32 lowest = lowestGain) {
    return {fixed_gain(gains.red, lowest), unityGain, fixed_gain(gains.blue, lowest)};
}

} // namespace awb
