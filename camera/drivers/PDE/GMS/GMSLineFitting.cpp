/*
 * Unpacks the engine's matched points and fits a straight line of dy over the row to 300 of them.
 * The 30 samples farthest from that line are dropped, and the rest are fitted again if they cover
 * enough of the picture. Slope, mean dy and crowding of dx at two places then become scale, shift
 * and step, each left empty while it stays under its threshold. The samples live in a member that
 * a call fills anew, so one object can't serve two calls at once.
 */
#include "camera/drivers/PDE/GMS/GMSLineFitting.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float most_slope = 0.03f, most_offset = 4.5f;
constexpr float least_slope = 0.0005f, least_offset = 0.3f;
constexpr double step = 4.5;

double limited(double value, double limit) { return std::clamp(value, -limit, limit); }

} // namespace

// dx counts in 1/32 pixel with 56 added, dy in two's complement. A raw dx of 1792 gives 1792 / 32
// - 56 - 0.5 = -0.5, a raw dy of 8191 gives -1 / 32 - 0.5 = -0.53125.
sUnpackedGMSPoint sUnpackedGMSPoint::of(sCIspGMSPoint point) {
    const auto bits = [point](unsigned first, unsigned count) {
        return static_cast<int>(point.word >> first & ((1u << count) - 1));
    };
    const int dy = bits(42, 13); // the last bit may repeat the sign
    return {static_cast<float>(2 * bits(0, 16)), static_cast<float>(2 * bits(16, 12)),
            static_cast<float>(bits(28, 14) / 32.0 - 56 - 0.5),
            static_cast<float>((dy < 4096 ? dy : dy - 8192) / 32.0 - 0.5)};
}

/// Least squares. Points that all lie in one row have no slope.
GMSLineFitting::Line GMSLineFitting::LineThrough(std::span<const Sample> samples) {
    double y = 0, dy = 0;
    for (const Sample& sample : samples) {
        y += sample.point.y;
        dy += sample.point.dy;
    }
    y /= static_cast<double>(samples.size());
    dy /= static_cast<double>(samples.size());
    double together = 0, spread = 0;
    for (const Sample& sample : samples) {
        together += (sample.point.y - y) * (sample.point.dy - dy);
        spread += (sample.point.y - y) * (sample.point.y - y);
    }
    const double slope = spread > 0 ? together / spread : 0;
    return {slope, dy - slope * y};
}

/// Whether enough points lie in three of five regions: the quarters, and the centre.
bool GMSLineFitting::Covers(std::span<const Sample> samples, float cx, float cy, float threshold) {
    unsigned regions[5] = {};
    for (const auto& [point, distance] : samples) {
        ++regions[2 * (point.x >= cx) + (point.y >= cy)];
        regions[4] +=
            point.x > cx / 2 && point.x < 1.5 * cx && point.y > cy / 2 && point.y < 1.5 * cy;
    }
    return std::ranges::count_if(regions, [threshold](unsigned count) {
               return static_cast<float>(count) > threshold;
           }) >= 3;
}

GMSFit GMSLineFitting::CalcScaleOffset(std::span<const sCIspGMSPoint> points, double pixelScale,
                                       std::uint32_t x0, std::uint32_t y0) {
    if (points.size() <= too_few) return {};
    const float ratio = static_cast<float>(points.size()) / samples;
    for (std::size_t i = 0; i < samples; ++i) {
        // With the fewest points, 540, the last place is 1.8 * 299 + 0.5 = 538.7, so the index
        // stays in range.
        const double place = double{ratio * static_cast<float>(i)} + 0.5;
        samples_[i].point = sUnpackedGMSPoint::of(points[static_cast<std::size_t>(place)]);
    }

    // Wrong matches lie far from the line through all.
    const Line first = LineThrough(samples_);
    const double length = std::hypot(first.slope, 1);
    for (auto& [point, distance] : samples_)
        distance = arch::saturate<std::uint32_t>(
            std::fabs(first.slope * point.y - point.dy + first.offset) / length * 1e6);
    std::ranges::nth_element(samples_, samples_.begin() + inliers, {}, &Sample::distance);
    const std::span<const Sample> good(samples_.data(), inliers);
    // The limit stands for 180 of the points given: with 3000 the ratio is 10, and a region needs
    // more than 18 samples.
    if (!Covers(good, static_cast<float>(x0 + 8), static_cast<float>(y0 + 8), 180 / ratio))
        return {};

    const double slope = LineThrough(good).slope;
    double offset = 0;
    unsigned low = 0, high = 0;
    for (const auto& [point, distance] : good) {
        // The mean is the shift in the middle of the matches; the line's own offset would be that
        // at row 0.
        offset += point.dy;
        low += std::fabs(point.dx + 35) < 5;
        high += std::fabs(point.dx - 50) < 5;
    }
    offset = limited(offset / inliers, most_offset);

    constexpr double share = 0.05f * inliers;
    GMSFit fit;
    // The share is 13.5, so at least 14 of the 270 matches have to be less than 5 from -35 or from
    // 50.
    if (low > share)
        fit.step = step * pixelScale;
    else if (high > share)
        fit.step = -step * pixelScale;
    // Limits and thresholds are in the engine's pixels, so the shift is converted only after them.
    if (std::fabs(slope) >= least_slope) fit.scale = limited(slope, most_slope) + 1;
    if (std::fabs(offset) >= least_offset) fit.meanDy = offset * pixelScale;
    return fit;
}
