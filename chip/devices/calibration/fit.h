#pragma once
// Polynomials through what a station has measured.

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace chip::calibration {

/// The polynomial through as many points as it has terms.
template <std::size_t terms>
std::array<double, terms> through(const std::array<double, terms>& xs,
                                  std::array<double, terms> ys) {
    for (std::size_t order = 1; order < terms; ++order)
        for (std::size_t i = terms; i-- > order;)
            ys[i] = (ys[i] - ys[i - 1]) / (xs[i] - xs[i - order]);
    std::array<double, terms> result = {};
    for (std::size_t i = terms; i-- > 0;) {
        for (std::size_t power = terms; power-- > 1;)
            result[power] = result[power - 1] - xs[i] * result[power];
        result[0] = ys[i] - xs[i] * result[0];
    }
    return result;
}

/// Where such a polynomial departs least from a smooth curve.
template <std::size_t count>
std::array<double, count> best_points(double from, double to) {
    std::array<double, count> points;
    for (std::size_t i = 0; i < count; ++i)
        points[i] =
            (from + to) / 2 +
            (to - from) / 2 *
                std::cos(std::numbers::pi * (2.0 * static_cast<double>(i) + 1) / (2.0 * count));
    return points;
}

template <std::size_t count>
std::array<double, count> each(std::array<double, count> values, auto measure) {
    std::ranges::transform(values, values.begin(), measure);
    return values;
}

} // namespace chip::calibration
