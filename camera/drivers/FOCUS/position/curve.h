#pragma once

#include <cmath>
#include <cstddef>

namespace focus {

inline constexpr int um = 256; ///< a height of 1 µm, where 8 bits are its fraction

/// The upper bound wins where they cross, as calibrations can make them.
template <typename T>
constexpr T limit(T value, T low, T high) {
    value = value < low ? low : value;
    return value > high ? high : value;
}

struct Cubic {
    float c[4] = {};

    static constexpr Cubic of(const float (&terms)[4]) {
        return {{terms[0], terms[1], terms[2], terms[3]}};
    }

    constexpr float at(float x) const { return c[0] + x * (c[1] + x * (c[2] + x * c[3])); }
    constexpr float slope(float x) const { return c[1] + x * (2 * c[2] + x * 3 * c[3]); }
    /// The same curve, of the distance from a place.
    constexpr Cubic around(float x) const { return {{at(x), slope(x), c[2] + 3 * c[3] * x, c[3]}}; }
    /// The slope of the line from the curve's place at 0 to that at `x`.
    constexpr float secant(float x) const { return c[1] + x * (c[2] + x * c[3]); }
};

/// c[0] x + c[1] x² + ...
template <std::size_t count>
constexpr float without_constant(const float (&c)[count], float x) {
    float sum = 0;
    for (std::size_t i = count; i-- > 0;)
        sum = x * (c[i] + sum);
    return sum;
}

/// Where c0 + c1 x + c2 x² is 0, on the branch that goes on to a straight line as c2 vanishes.
inline float quadratic_root(float c0, float c1, float c2) {
    const float root = std::sqrt(std::fmax(c1 * c1 - 4 * c2 * c0, 0.0f));
    const float divisor = c1 > 0 ? c1 + root : c1 - root;
    return divisor == 0 ? 0 : -2 * c0 / divisor;
}

} // namespace focus
