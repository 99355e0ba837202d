#pragma once
// Transfer functions, and look-ups in curves that are given by points.

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>
#include <cstdint>
#include <span>

namespace camera {

/// From linear light to the signal of BT.709; 1 is white. A float of 0.018 is above the knee.
constexpr double bt709(double x) {
    return x < 0.018f ? 4.5 * x : 1.099 * __builtin_pow(x, 0.45) - 0.099;
}

/// BT.709 at i / 256, up to 65280.
inline constexpr auto baseGammaTable1 = [] {
    std::array<std::uint16_t, 257> table = {};
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i] = static_cast<std::uint16_t>(bt709(double(i) / 256) * 65280 + 0.5);
    return table;
}();

/// The curve through the points (x[i], y[i]) at a place; it is flat beyond its ends. The x rise,
/// and there is at least one. Integers are cut towards zero.
template <typename X, typename Y, typename Place>
constexpr Y look_up(const X* x, const Y* y, std::size_t count, Place at) {
    if (!(at > x[0])) return y[0];
    if (at >= x[count - 1]) return y[count - 1];
    std::size_t upper = 1;
    while (at > x[upper])
        ++upper;
    if constexpr (std::floating_point<Y>) {
        const Y share = Y(at - x[upper - 1]) / Y(x[upper] - x[upper - 1]);
        return y[upper - 1] + share * (y[upper] - y[upper - 1]);
    } else {
        const std::int64_t below = at - x[upper - 1], above = x[upper] - at;
        return static_cast<Y>((y[upper - 1] * above + y[upper] * below) / (below + above));
    }
}

/// The same for points at 0, 1, 2 and so on.
constexpr float look_up(std::span<const float> y, float at) {
    if (!(at > 0)) return y.front();
    if (at >= float(y.size() - 1)) return y.back();
    const auto lower = static_cast<std::size_t>(at);
    return y[lower] + (at - float(lower)) * (y[lower + 1] - y[lower]);
}

/// The reverse: where such a curve, which doesn't fall, reaches a value.
constexpr float place_of(std::span<const float> y, float value) {
    if (!(value > y.front())) return 0;
    if (value >= y.back()) return float(y.size() - 1);
    const std::size_t upper = std::lower_bound(y.begin() + 1, y.end() - 1, value) - y.begin();
    return float(upper - 1) + (value - y[upper - 1]) / (y[upper] - y[upper - 1]);
}

/// The logarithm to base 2 with 4 fraction bits, by repeated squaring; 0 gives 0.
constexpr std::uint8_t EstimateLog2(std::uint16_t value) {
    if (value < 2) return 0;
    const unsigned whole = std::bit_width(value) - 1;
    std::uint32_t square = std::uint32_t{value} * value, power = 1u << 2 * whole, bits = 0;
    for (int i = 0; i < 5; ++i) {
        const bool set = power <= square / 2;
        bits = bits << 1 | set;
        power <<= set;
        // The next squares must fit 32 bits.
        const int shift = power >= 1 << 24 ? 16 : power > 0xFFFF ? 12 : 0;
        square = (square >> shift) * (square >> shift);
        power = (power >> shift) * (power >> shift);
    }
    return static_cast<std::uint8_t>(whole << 4 | std::min((bits + 1) >> 1, 15u));
}

} // namespace camera
