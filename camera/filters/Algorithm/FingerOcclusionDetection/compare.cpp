// The arithmetic: pictures of a few cells, and how much two of them differ.

#include "arch/saturate.h"
#include "camera/filters/Algorithm/FingerOcclusionDetection/FOD.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float negligible = 1e-5f;

/// One direction of the resampling.
struct Axis {
    // Both are in source cells. The part from 0.13 to 0.77 of 16 cells, made into 4, starts at
    // 2.08 with a step of 2.56.
    float start, step;
    std::uint16_t source, result;

    float Boundary(std::size_t j) const { return start + step * static_cast<float>(j); }
    /// The source's cells from which a cell of the result is made; the last isn't one of them.
    std::size_t First(std::size_t j) const { return arch::saturate<std::size_t>(Boundary(j)); }
    // The cell that holds the upper boundary still belongs. Between 2.08 and 4.64 these are cells
    // 2, 3 and 4, with weights 0.92, 1 and 0.64, which add up to the step. The limit matters for
    // the last result cell, whose boundary may be the source's edge.
    std::size_t End(std::size_t j) const { return std::min<std::size_t>(First(j + 1) + 1, source); }
    /// How much of a source cell belongs to a cell of the result.
    float Weight(std::size_t cell, std::size_t j) const {
        const float from = std::max(Boundary(j), static_cast<float>(cell));
        const float to = std::min(Boundary(j + 1), static_cast<float>(cell + 1));
        // A cell that just touches the boundary has a width of zero or less, or a rounding
        // remainder, and counts for nothing.
        return to - from >= negligible ? to - from : 0;
    }
};

using Colours = std::array<float*, 3>;

float largest_difference(const Colours& a, std::size_t i, const Colours& b, std::size_t j) {
    float largest = 0;
    for (std::size_t plane = 0; plane < a.size(); ++plane)
        largest = std::max(largest, std::fabs(a[plane][i] - b[plane][j]));
    return largest;
}

void normalise_brightness(const Colours& planes, const float* brightness, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        // Dark cells are raised against bright ones: the factor is 4 at brightness 0, 1.6 at 32768
        // and about 1 at 65535.
        const auto factor = static_cast<float>(4 / (brightness[i] * 3.0 / 65536 + 1));
        for (float* const plane : planes)
            plane[i] *= factor;
    }
}

/// Answers what it was.
float remove_mean(float* plane, std::size_t count) {
    float mean = 0;
    for (std::size_t i = 0; i < count; ++i)
        mean += plane[i];
    mean /= static_cast<float>(count);
    for (std::size_t i = 0; i < count; ++i)
        plane[i] -= mean;
    return mean;
}

} // namespace

int FOD::Resize2(const float* src, std::uint16_t srcWidth, std::uint16_t srcHeight,
                 std::uint16_t dstHeight, std::uint16_t dstWidth, float* dst,
                 float corners[4][2]) const {
    // The caller's array is changed. TakeGrid passes the same corners for each plane, which is
    // harmless as limiting them twice changes nothing.
    for (std::size_t i = 0; i < 4; ++i)
        for (float& coordinate : std::span(corners[i], 2))
            coordinate = std::clamp(coordinate, 0.0f, 1.0f);
    const auto apart = [&](std::size_t a, std::size_t b, std::size_t axis) {
        // A NaN difference counts as apart, and so gets refused.
        return !(std::fabs(corners[a][axis] - corners[b][axis]) <= negligible);
    };
    // Corners 0 and 2 are the left side, 1 and 3 the right, 0 and 1 the top, 2 and 3 the bottom.
    if (apart(0, 2, 0) || apart(1, 3, 0) || apart(0, 1, 1) || apart(2, 3, 1)) {
        PELLUM_MESSAGE(debugLevel_, "%s: Coordinates not a rectangle.", NameGet());
        return 0;
    }
    const auto axis = [](float from, float to, std::uint16_t source, std::uint16_t result) {
        return Axis{from * source, (to - from) / result * source, source, result};
    };
    const Axis x = axis(corners[0][0], corners[1][0], srcWidth, dstWidth);
    const Axis y = axis(corners[0][1], corners[2][1], srcHeight, dstHeight);
    // A fifth of 16 cells made into 4 has a step of 0.8 and is refused. So are corners in reversed
    // order, whose step is negative.
    if (!(x.step >= 1 && y.step >= 1)) {
        PELLUM_MESSAGE(debugLevel_, "%s: Output image too small.", NameGet());
        return 0;
    }
    for (std::size_t j = 0; j < dstHeight; ++j)
        for (std::size_t row = y.First(j); row < y.End(j); ++row)
            for (std::size_t i = 0; i < dstWidth; ++i)
                for (std::size_t column = x.First(i); column < x.End(i); ++column)
                    dst[j * dstWidth + i] +=
                        y.Weight(row, j) * x.Weight(column, i) * src[row * srcWidth + column];
    // The weights of a result cell add up to its area in source cells, so this makes the sum a
    // mean: 16 x 12 cells made into 4 x 4 have steps of 4 and 3, and each sum is divided by 12.
    const float area = 1 / (x.step * y.step);
    for (float& value : std::span(dst, std::size_t{dstWidth} * dstHeight))
        value *= area;
    return 1;
}

std::uint32_t FOD::OcclusionDetection(float* a0, float* a1, float* a2, float* aL, float* b0,
                                      float* b1, float* b2, float* bL, std::uint8_t width,
                                      std::uint8_t height) {
    const Colours a = {a0, a1, a2}, b = {b0, b1, b2};
    if (std::ranges::count(a, nullptr) + std::ranges::count(b, nullptr) != 0 || aL == nullptr ||
        bL == nullptr)
        return 0;
    const std::size_t count = std::size_t{width} * height;
    normalise_brightness(a, aL, count);
    normalise_brightness(b, bL, count);

    // The second picture may lie a row lower.
    for (std::size_t i = count; i-- > width;) {
        if (largest_difference(a, i, b, i - width) >= largest_difference(a, i, b, i)) continue;
        for (float* const plane : b)
            plane[i] = plane[i - width];
    }

    float global = 0;
    for (std::size_t plane = 0; plane < a.size(); ++plane) {
        // Taking the means out leaves the pattern for the sum below; the shift of a whole colour
        // counts separately, through `global`.
        const float meanA = remove_mean(a[plane], count), meanB = remove_mean(b[plane], count);
        global = std::max(global, std::fabs(meanA - meanB));
    }
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < count; ++i)
        sum += arch::saturate<std::uint32_t>(largest_difference(a, i, b, i));
    // A pure shift still counts, at 40 percent: with equal patterns and means 10000 apart the
    // score is 4000.
    return arch::saturate<std::uint32_t>(
        std::max(static_cast<float>(sum) / static_cast<float>(count), 0.4f * global));
}
