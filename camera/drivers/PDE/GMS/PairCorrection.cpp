/*
 * Moves the pair's shift and focal ratio by 0.6 of what a fit reports, within limits, or replaces
 * them with a result worked out elsewhere.
 */
#include "camera/drivers/PDE/GMS/PairCorrection.h"

#include <algorithm>
#include <cmath>

bool PairCorrection::Update(const GMSFit& fit) {
    constexpr double gain = 0.6, most_offset = 28;
    if (!fit) return false;
    // 65535 is followed by 1, since 0 means none.
    if (++corrId == 0) ++corrId;
    if (fit.meanDy) PPY = std::clamp(PPY + gain * *fit.meanDy, -most_offset, most_offset);
    if (fit.scale)
        EFL = std::clamp(EFL * (1 + gain * (*fit.scale - 1)), double{0.9f}, double{1.1f});
    return true;
}

bool PairCorrection::Adopt(const sPDE_GMSOutputConfig& result) {
    // A focal of 0 gives infinity, which is refused below.
    const double ratio = 1 / result.focal;
    if (result.corrId == corrId || !std::isfinite(result.x) || !std::isfinite(result.y) ||
        !std::isfinite(ratio))
        return false;
    *this = {result.corrId, result.x, result.y, ratio};
    return true;
}
