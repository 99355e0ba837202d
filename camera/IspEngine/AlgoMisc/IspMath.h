#pragma once
// Small matrices, row after row, and curves of straight pieces.

#include "pellum/check.h"

#include <array>
#include <cstdint>
#include <span>

namespace IspMath {

using Matrix3x3 = std::array<float, 9>;

/// Zeros for a matrix that has none.
constexpr Matrix3x3 Get3x3MatrixInverse(const Matrix3x3& m) {
    const auto at = [&](int row, int column) { return m[row % 3 * 3 + column % 3]; };
    const auto cofactor = [&](int r, int c) {
        return at(r + 1, c + 1) * at(r + 2, c + 2) - at(r + 1, c + 2) * at(r + 2, c + 1);
    };
    const float determinant = m[0] * cofactor(0, 0) + m[1] * cofactor(0, 1) + m[2] * cofactor(0, 2);
    Matrix3x3 inverse = {};
    for (int i = 0; i < 9 && determinant != 0; ++i)
        inverse[i] = cofactor(i % 3, i / 3) / determinant;
    return inverse;
}

constexpr Matrix3x3 MatrixDiag(float a, float b, float c) { return {a, 0, 0, 0, b, 0, 0, 0, c}; }

constexpr Matrix3x3 MatrixMultiply(const Matrix3x3& a, const Matrix3x3& b) {
    Matrix3x3 product = {};
    for (int i = 0; i < 9; ++i)
        for (int k = 0; k < 3; ++k)
            product[i] += a[i / 3 * 3 + k] * b[k * 3 + i % 3];
    return product;
}

/// The curve through at least two knots, at places that don't descend from call to call. Its first
/// and last piece go on beyond the knots. Integers are divided toward zero.
template <typename Value>
class LinearInterpolate {
  public:
    LinearInterpolate(std::span<const Value> x, std::span<const Value> y) : x_(x), y_(y) {}

    Value operator()(Value place) {
        using Wide = std::conditional_t<std::is_integral_v<Value>, std::int64_t, Value>;
        while (left_ + 2 < x_.size() && x_[left_ + 1] < place)
            ++left_;
        const Wide x0 = x_[left_], x1 = x_[left_ + 1], y0 = y_[left_], y1 = y_[left_ + 1];
        PELLUM_CHECK_TEXT(ASSERT, "p0.nX != p1.nX", x0 != x1);
        return static_cast<Value>(y0 + (y1 - y0) * (place - x0) / (x1 - x0));
    }

  private:
    const std::span<const Value> x_, y_;
    std::size_t left_ = 0;
};

/// Likewise with `count` knots that lie 2 to the `shift` apart, from 0 on, at any place from 0 on.
template <std::size_t count, int shift, typename Value>
constexpr std::int32_t EvenlySpaced(const Value* y, std::int32_t place) {
    const std::int32_t left = std::min<std::int32_t>(place >> shift, count - 2);
    const std::int64_t y0 = y[left], y1 = y[left + 1];
    return static_cast<std::int32_t>(y0 + (y1 - y0) * (place - (left << shift)) / (1 << shift));
}

/// The curve through a value for each of the gains 1, 8, 64 and 512.
inline float OverGain(const std::array<float, 4>& values, float gain) {
    static constexpr float gains[] = {1, 8, 64, 512};
    return LinearInterpolate<float>(gains, values)(gain);
}

} // namespace IspMath
