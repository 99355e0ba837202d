/*
 * Fits a quadratic surface to nine points through a singular value decomposition. The points fill
 * a matrix with a column for each term; its factors then turn the nine values into six
 * coefficients.
 */
#include "camera/drivers/LensCtrlDrv/quadratic_surface.h"

#include "camera/numerics/svd.h"
#include "pellum/make.h"

#include <algorithm>
#include <cmath>

std::optional<lens::Surface> lens::surface_through(std::span<const SurfacePoint, 9> points) {
    constexpr std::size_t order = points.size(), terms = std::tuple_size<Surface>();
    // 252 doubles are about 2 KB, so they are allocated rather than put on the stack.
    struct Factors {
        double a[order][order] = {}; ///< column after column, as are the others
        double u[order][order], s[order], vt[order][order];
    };
    const auto it = pellum::try_make<Factors>();
    if (it == nullptr) return std::nullopt;
    // Columns 6 to 8 stay 0 and add three singular values of 0. The sums below use the first six,
    // so they rely on svd_os putting those zeros last.
    for (std::size_t k = 0; k < order; ++k) {
        const auto [x, y, _] = points[k];
        const double row[terms] = {1, x, x * x, y, x * y, y * y};
        for (std::size_t i = 0; i < terms; ++i)
            it->a[i][k] = row[i];
    }
    if (svd_os(order, *it->a, *it->u, it->s, *it->vt) != 0) return std::nullopt;

    Surface surface = {};
    for (std::size_t i = 0; i < terms; ++i) {
        double along = 0;
        for (std::size_t k = 0; k < order; ++k)
            along += it->u[i][k] * points[k].value;
        // Points that don't determine a term can give a singular value of 0. The quotient is then
        // infinite or NaN, and the check below returns none.
        for (std::size_t j = 0; j < terms; ++j)
            surface[j] += it->vt[j][i] * along / it->s[i];
    }
    const bool isFit =
        std::ranges::all_of(surface, [](double value) { return std::isfinite(value); });
    return isFit ? std::optional(surface) : std::nullopt;
}
