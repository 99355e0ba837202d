#pragma once

#include <array>
#include <optional>
#include <span>

namespace lens {

struct SurfacePoint {
    double x, y, value;
};
/// The coefficients of 1, x, x², y, xy and y².
using Surface = std::array<double, 6>;

/// The one that comes nearest to nine points, by least squares. None if they lie badly for that.
std::optional<Surface> surface_through(std::span<const SurfacePoint, 9> points);

} // namespace lens
