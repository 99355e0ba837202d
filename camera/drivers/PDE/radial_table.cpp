/*
 * Fills a lens table with the relative change of radius at each entry's squared radius, and
 * returns the fixed-point scale that turns squared pixels into indices. The scale comes first, as
 * the loop inverts it to find each entry's radius.
 */
#include "camera/drivers/PDE/radial_table.h"

#include <algorithm>

double RegsUpdate_buildLUTForDUC1100(const RadialTable& form, const CamParams& camera,
                                     double pixelSize, Lens direction, std::span<double> table) {
    constexpr double most = 0.7;
    const std::uint32_t n = camera.lutSize;
    const auto ideal = [n](const double* radii) {
        return n == 2 && std::equal(radii, radii + n, CamParams::undistorted);
    };
    if (ideal(camera.lutRadius) && ideal(camera.lutScale)) {
        std::ranges::fill(table, 0.0);
        return 1024;
    }
    const double* from = direction == Lens::undistort ? camera.lutScale : camera.lutRadius;
    const double* to = direction == Lens::undistort ? camera.lutRadius : camera.lutScale;
    const double largest = from[n - 1], pixels = largest / pixelSize;
    const double last = form.last != 0 ? form.last : form.last_index();
    const double one = 1u << form.fractionBits;
    // Rounded down, so that the largest radius can't land past `last`. The loop divides by this
    // rounded value to agree with what the caller gets.
    const double scale = std::floor(last / (pixels * pixels) * one);
    for (unsigned i = 0; i < form.entries; ++i) {
        const double radius = pixelSize * std::sqrt(form.index(i) / (scale / one));
        // Radii past the lens's last knot keep its ratio.
        const double ratio =
            radius > 0 ? RegsUpdate_ApplyRadialTable(from, to, n, std::min(radius, largest)) : 1;
        table[i] = std::clamp(ratio - 1, -most, most);
    }
    return scale;
}
