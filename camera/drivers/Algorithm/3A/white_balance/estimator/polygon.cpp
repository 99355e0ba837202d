/*
 * Blends pentagons between lux nodes and pushes points into them, in integers with 8 fraction
 * bits. polygon_at mixes the corners of two neighbouring nodes; ComputeProjection takes such a
 * polygon, converts the point and lets moved_inside find the edge or corner that applies. The last
 * two functions work on the table of all nodes, from which polygon_at reads.
 */
#include "camera/drivers/Algorithm/3A/white_balance/estimator/polygon.h"

#include <optional>

namespace awb {

namespace {

s64 x_on_edge(Corner a, Corner b, s64 y) {
    return a.x + quotient((y - a.y) * (b.x - a.x), b.y - a.y);
}
s64 y_on_edge(Corner a, Corner b, s64 x) {
    return a.y + quotient((x - a.x) * (b.y - a.y), b.x - a.x);
}

/// Nothing for a point that is clear of all edges.
std::optional<Corner> moved_inside(const Polygon& p, Corner it) {
    // The order of the cases matters: later tests rely on y lying above the bottom edge, and the
    // last line gets what the right edge and both roof slopes have left over.
    if (it.y >= p[0].y) return Corner{std::min(std::max(it.x, p[0].x), p[1].x), p[0].y};
    if (it.x >= std::min(p[1].x, p[2].x) && it.y >= p[2].y)
        return Corner{std::min(it.x, x_on_edge(p[1], p[2], it.y)), it.y};
    if (it.x >= p[3].x && it.y < p[2].y)
        return it.x < p[2].x ? Corner{it.x, std::max(it.y, y_on_edge(p[3], p[2], it.x))} : p[2];
    if (it.x < p[3].x && it.y < p[4].y)
        return it.x > p[4].x ? Corner{it.x, std::max(it.y, y_on_edge(p[3], p[4], it.x))} : p[4];
    if (it.x > std::max(p[0].x, p[4].x) || it.y < p[4].y) return std::nullopt;
    return Corner{std::max(it.x, x_on_edge(p[0], p[4], it.y)), it.y};
}

} // namespace

Polygon polygon_at(const AWBProjectionPoints& points, LuxBlend blend) {
    const s32 share = blend.fixed_share();
    // The shift rounds down. With a share of 1024, corners at 1000 and 1400 give 1100.
    const auto between = [=](s32 a, s32 b) { return (share * b + (4096 - share) * a) >> 12; };
    Polygon polygon;
    for (std::size_t i = 0; i < corners; ++i) {
        const auto a = points[blend.lower * corners + i], b = points[blend.upper * corners + i];
        polygon[i] = {between(a.x, b.x), between(a.y, b.y)};
    }
    return polygon;
}

Projection ComputeProjection(const Polygon& p, Point point) {
    const auto fixed = [](float value) { return saturate<s32>(std::floor(value * 256 + 0.5f)); };
    const auto real = [](s64 value) { return float(value) / 256; };
    const Corner given = {fixed(point.x), fixed(point.y)};
    const std::optional<Corner> moved = moved_inside(p, given);
    const s64 y = moved.value_or(given).y;
    // Above corner 4 the left bound follows the roof slope up to corner 3; from there down it is
    // corner 4's x.
    return {moved ? Point{real(moved->x), real(moved->y)} : point,
            real(y < p[4].y ? x_on_edge(p[4], p[3], y) : p[4].x)};
}

AWBProjectionPoints towards_daylight(const AWBProjectionPoints& ordinary,
                                     const AWBProjectionPoints& daylight, float share) {
    const auto between = [=](s16 a, s16 b) {
        return std::max<s16>(rounded<s16>(mix(a, b, share)), 0);
    };
    AWBProjectionPoints points;
    for (std::size_t i = 0; i < points.size(); ++i)
        points[i] = {between(ordinary[i].x, daylight[i].x), between(ordinary[i].y, daylight[i].y)};
    return points;
}

void widen_for_snow(AWBProjectionPoints& points,
                    const std::array<u16, MAX_WEIGHT_MASK_LUXNODES>& leftEdges) {
    // Corners 0 and 4 get the same x, so the left edge stays upright.
    for (std::size_t node = 0; node < leftEdges.size(); ++node)
        points[node * corners].x = points[node * corners + 4].x = s16(leftEdges[node]);
}

} // namespace awb
