#pragma once
// The region in which a white point may lie: a pentagon for each lux node, y growing downwards.
//
//             3
//         4       2
//         0       1

#include "camera/drivers/Algorithm/3A/white_balance/estimator/lux_nodes.h"

namespace awb {

inline constexpr std::size_t corners = 5;

/// Bins with 8 fraction bits.
struct Corner {
    s64 x, y;
};
using Polygon = std::array<Corner, corners>;

Polygon polygon_at(const AWBProjectionPoints& points, LuxBlend blend);

struct Projection {
    Point point;     ///< one that was inside is exactly as it was
    float leftBound; ///< of the polygon at that height
};
/// Moves a point into the polygon, along x or y.
Projection ComputeProjection(const Polygon& polygon, Point point);

/// The polygons on the way to those of daylight, rounded.
AWBProjectionPoints towards_daylight(const AWBProjectionPoints& ordinary,
                                     const AWBProjectionPoints& daylight, float share);

/// Snow is bluer than any other white: the left edges move.
void widen_for_snow(AWBProjectionPoints& points,
                    const std::array<u16, MAX_WEIGHT_MASK_LUXNODES>& leftEdges);

} // namespace awb
