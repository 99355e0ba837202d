// A scene of blue sky or of candle light has nothing inside the grey region. Its white point
// creeps to the edge next to what there is.

#include "camera/drivers/Algorithm/3A/white_balance/estimator/estimator.h"

#include "camera/drivers/Algorithm/3A/white_balance/colour/curve.h"

namespace awb {

namespace {

constexpr u16 flankLeastLux = 61, leftFlankLuxEnd = 20000, rightFlankLuxEnd = 400;

// Counts are 256ths of what is needed, distances 256ths of a bin.
constexpr sTuningCurvePoint byGreyCount = {2, {128, 256}, {256, 0}};
// A flank has no pull until it holds as much as the grey that is needed, and reaches its greatest
// at twice that.
constexpr sTuningCurvePoint byFlankCount = {2, {256, 512}, {0, 128}};
constexpr sTuningCurvePoint leftByDistance = {3, {0, 1024, 2048}, {128, 128, 51}};
constexpr sTuningCurvePoint leftByLux = {2, {60, 20000}, {255, 255}};
constexpr sTuningCurvePoint rightByDistance = {3, {0, 512, 2048}, {255, 255, 0}};
// Falls to 0 at 400 lux, where the right flank stops being considered, so the white point doesn't
// jump there.
constexpr sTuningCurvePoint rightByLux = {3, {60, 300, 400}, {255, 96, 0}};

float weight_by_256ths(const sTuningCurvePoint& curve, float value) {
    return calculateWeightFromTuningTable(curve, rounded<u32>(value * 256));
}

// The point on the edge at height y, with `top` the corner of smaller y. From (10, 12) to (12,
// 22), y = 17 gives (11, 17); heights beyond the corners are clamped to them.
Point on_edge_at(Point top, Point bottom, float y) {
    const float height = within(y, top.y, bottom.y);
    return {top.x + quotient(bottom.x - top.x, bottom.y - top.y) * (height - top.y), height};
}

} // namespace

std::optional<Point> calculateWPNoEnoughStats(const Tuning& tuning, u16 lux,
                                              const Histogram& trimmed, u64 count, u32 need,
                                              Point applied) {
    if (lux < flankLeastLux) return std::nullopt;
    const LuxBlend blend = tuning.luxNodes.blend(lux);
    Point p[corners];
    for (std::size_t i = 0; i < corners; ++i) {
        const auto at = [&](std::size_t node) {
            const auto corner = tuning.projectionPoints[node * corners + i];
            return Point{corner.x / 256.f, corner.y / 256.f};
        };
        // Corners 0 and 4 bound the left edge and 1 and 2 the right one, with the smaller y at 4
        // and 2. The tests below rely on this order.
        p[i] = mix(at(blend.lower), at(blend.upper), blend.share());
    }

    Centroid left, right;
    u64 total = 0;
    for (u32 bin = 0; bin < bins; ++bin) {
        if (trimmed[bin] == 0) continue;
        const u32 row = bin / side, column = bin % side;
        total += trimmed[bin];
        // The left flank only counts rows strictly between its corners; the right one takes every
        // row.
        if (float(row) > p[4].y && float(row) < p[0].y && float(column) < (p[0].x + p[4].x) / 2)
            left.add(row, column, trimmed[bin]);
        if (float(column) > (p[1].x + p[2].x) / 2) right.add(row, column, trimmed[bin]);
    }

    // Six tenths of everything, rounded. A flank has to exceed it, so an empty one never passes
    // and its centroid can be taken without a check.
    const u64 most = (total * 6 + 5) / 10;
    // Less grey and a fuller flank make a longer step. Grey at 0.75 of the need gives 0.5, a flank
    // at 1.5 times the need gives 0.25, together 0.125.
    const auto by_counts = [&](const Centroid& flank) {
        return weight_by_256ths(byGreyCount, float(count) / float(need)) *
               weight_by_256ths(byFlankCount, float(flank.weight) / float(need));
    };
    if (lux < rightFlankLuxEnd && right.weight > most) {
        const Point edge = on_edge_at(p[2], p[1], right.point().y);
        return mix(applied, edge,
                   by_counts(right) *
                       weight_by_256ths(rightByDistance, std::abs(edge.x - applied.x)) *
                       calculateWeightFromTuningTable(rightByLux, lux));
    }
    if (lux < leftFlankLuxEnd && left.weight > most) {
        const Point edge = on_edge_at(p[4], p[0], left.point().y);
        // The smaller x keeps this step from ever moving the point to the right, even if the edge
        // lies there.
        return mix(applied, {std::min(edge.x, applied.x), edge.y},
                   by_counts(left) * weight_by_256ths(leftByDistance, distance(edge, applied)) *
                       calculateWeightFromTuningTable(leftByLux, lux));
    }
    return std::nullopt;
}

} // namespace awb
