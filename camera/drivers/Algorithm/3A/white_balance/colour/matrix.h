/*
 * Small matrix arithmetic that also works at compile time. A product is built from transformed(),
 * one column of the right matrix at a time, so the right matrix acts on a colour first.
 * Chromaticity and tristimulus convert between XYZ and its x and y.
 */
#pragma once
// Matrices of three by three, row after row.

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"

namespace awb {

using Matrix = std::array<float, 9>;
using FixedMatrix = std::array<s32, 9>; ///< 12 fraction bits

constexpr Rgb transformed(const Matrix& m, Rgb v) {
    const auto row = [&](std::size_t at) {
        return m[at] * v.r + m[at + 1] * v.g + m[at + 2] * v.b;
    };
    return {row(0), row(3), row(6)};
}

constexpr Matrix product(const Matrix& left, const Matrix& right) {
    Matrix result = {};
    for (std::size_t column = 0; column < 3; ++column) {
        const Rgb it = transformed(left, {right[column], right[3 + column], right[6 + column]});
        result[column] = it.r;
        result[3 + column] = it.g;
        result[6 + column] = it.b;
    }
    return result;
}

constexpr Matrix diagonal(Rgb v) { return {v.r, 0, 0, 0, v.g, 0, 0, 0, v.b}; }

// Needs a matrix that isn't singular, as the determinant is divided by unchecked.
constexpr Matrix inverse(const Matrix& m) {
    const auto cofactor = [&](std::size_t row, std::size_t column) {
        const auto at = [&](std::size_t down, std::size_t across) {
            // Wrapping the indices round gives each cofactor its sign: for row 0, column 1 it is
            // m[5] * m[6] - m[3] * m[8].
            return double{m[(row + down) % 3 * 3 + (column + across) % 3]};
        };
        return at(1, 1) * at(2, 2) - at(1, 2) * at(2, 1);
    };
    const double determinant =
        m[0] * cofactor(0, 0) + m[1] * cofactor(0, 1) + m[2] * cofactor(0, 2);
    Matrix result = {};
    // Row and column are swapped here, because the inverse takes the transposed cofactors.
    for (std::size_t i = 0; i < result.size(); ++i)
        result[i] = static_cast<float>(cofactor(i % 3, i / 3) / determinant);
    return result;
}

/// Each entry times a factor.
constexpr Matrix scaled(const FixedMatrix& m, float factor) {
    Matrix result = {};
    std::ranges::transform(m, result.begin(), [=](s32 entry) { return float(entry) * factor; });
    return result;
}

/// CIE x and y of a colour in XYZ.
constexpr Point chromaticity(Rgb xyz) {
    // Black has no chromaticity: the sum must not be 0.
    const float sum = xyz.r + xyz.g + xyz.b;
    return {xyz.r / sum, xyz.g / sum};
}

/// The way back.
constexpr Rgb tristimulus(Point xy, float luminance = 1) {
    // Needs a y other than 0. For 0.3127 and 0.3290 the scale is 3.04, which gives about 0.95, 1
    // and 1.09.
    const float scale = luminance / xy.y;
    return {xy.x * scale, luminance, static_cast<float>((1.0 - xy.x - xy.y) * scale)};
}

} // namespace awb
