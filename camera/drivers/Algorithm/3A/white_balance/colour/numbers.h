#pragma once
// The units of white balance, and the ways from floating point to them.

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"

#include <algorithm>
#include <array>

namespace awb {

using aaa::power, aaa::quotient, aaa::saturate;
using aaa::s16, aaa::s32, aaa::s64, aaa::u16, aaa::u32, aaa::u64, aaa::u8;

inline constexpr u32 unityGain = 4096; ///< of white balance and of the colour matrix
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

/// How bright a scene is, and its darker and its brighter quarter.
struct LuxLevels {
    u16 mean = 0, low = 0, high = 0;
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

constexpr u32 fixed_gain(float gain, u32 lowest = lowestGain) {
    return std::clamp(rounded<u32>(gain * unityGain), lowest, highestGain);
}
constexpr FixedGains fixed_gains(Gains gains, u32 lowest = lowestGain) {
    return {fixed_gain(gains.red, lowest), unityGain, fixed_gain(gains.blue, lowest)};
}

} // namespace awb
