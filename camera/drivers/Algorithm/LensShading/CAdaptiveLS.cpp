/*
 * Multiplies a profile's red gains by a factor worked out at each node from its distance to the
 * picture's centre. SetParamsFullImage stores the centre from which SetParamsCroppedImage measures
 * the distances, so it comes first, and a new size needs both again. For each frame UpdateT moves
 * the caller's temperature towards that of TargetFor, and UpdateALS then changes the gains through
 * Shaped. Setters that want the next UpdateT to act regardless set forceUpdate_.
 */
#include "camera/drivers/Algorithm/LensShading/CAdaptiveLS.h"

#include "arch/saturate.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <utility>

// --- settings ------------------------------------------------------------------------------------

void CAdaptiveLS::SetParamsFullImage(std::uint32_t width, std::uint32_t height) {
    // A width of 4000 gives 1000: the middle counted in pairs of pixels, as the grid's offsets and
    // intervals must be.
    centreX_ = std::int32_t(width / 4);
    centreY_ = std::int32_t(height / 4);
}

void CAdaptiveLS::SetParamsCroppedImage(const sLensShadingLayout& layout, const sLSCChannel& grid) {
    // A grid for halved lines has every other node.
    const int halved = layout.columns < grid.gridCountX;
    nodes_ = 0;
    for (std::int32_t row = 0; row < layout.rows; ++row) {
        const double y = grid.gridOffsetY + grid.gridIntervalY * row - centreY_;
        for (std::int32_t column = 0; column < layout.columns; ++column) {
            const double x = grid.gridOffsetX + grid.gridIntervalX * (column << halved) - centreX_;
            // With 15 bits a fourth power times any coefficient fits 128.
            distances_[nodes_++] = arch::saturate<std::int16_t>(std::sqrt(x * x + y * y) + 0.5);
        }
    }
    // Unless suspended, the next UpdateT with stable white balance then answers true, even if the
    // temperature is on target already.
    previousValid_ = false;
}

bool CAdaptiveLS::SetCCTTableForALS(std::span<const std::uint32_t> ccts) {
    if (ccts.size() > NUM_CCT_REFERENCE) return false;
    for (std::size_t i = 0; i < ccts.size(); ++i)
        anchors_[i].cct = ccts[i];
    return true;
}

// A count of 2 replaces the coefficients of the two highest powers and leaves the others as they
// were; Shaped uses all four regardless.
bool CAdaptiveLS::SetALSPolynomialTable(std::size_t anchor, const sALSPolynomial& polynomial) {
    if (anchor >= NUM_CCT_REFERENCE || polynomial.count > ALS_DEGREE_POLYNOMIALS) return false;
    coefficientCount_ = polynomial.count;
    anchors_[anchor].cct = polynomial.cct;
    std::copy_n(polynomial.coefficients, polynomial.count, anchors_[anchor].coefficients);
    return true;
}

bool CAdaptiveLS::GetALSPolynomialTable(std::size_t anchor, sALSPolynomial& polynomial) const {
    if (anchor >= NUM_CCT_REFERENCE) return false;
    polynomial = {coefficientCount_, anchors_[anchor].cct, {}};
    std::copy_n(anchors_[anchor].coefficients, coefficientCount_, polynomial.coefficients);
    return true;
}

bool CAdaptiveLS::SetCCTLimits(std::uint32_t minimum, std::uint32_t maximum) {
    // A maximum of 0 passes with any minimum, as it turns the limits off. Otherwise the clamp in
    // TargetFor needs them in order.
    if (maximum != 0 && minimum >= maximum) return false;
    minimumCct_ = minimum;
    maximumCct_ = maximum;
    return true;
}

bool CAdaptiveLS::SetCCTConvSpeed(std::uint32_t numerator, std::uint32_t denominator) {
    if (numerator > denominator) return false;
    // In 255ths, rounded down: 1/4 becomes 63. 0/0 is accepted and gives 0, at which a filtered
    // temperature stands still.
    speed_ =
        denominator != 0 ? std::uint32_t(std::uint64_t{numerator} * full_speed / denominator) : 0;
    return true;
}

void CAdaptiveLS::SetEnable(bool enable, eCIspALSMethod method) {
    if (enable && !enabled_) forceUpdate_ = true;
    if (!enable) previousValid_ = false;
    enabled_ = enable;
    method_ = method;
}

void CAdaptiveLS::SuspendALSUpdates(bool suspend) {
    if (suspended_ && !suspend) forceUpdate_ = true;
    suspended_ = suspend;
}

void CAdaptiveLS::ALSFastmodeEnable(bool enable) {
    CLogger::Print("CAdaptiveLS::%s(%d) line %d: setting fastModeEn = %d \n", __func__, enable,
                   __LINE__, enable);
    fastMode_ = enable;
}

// --- the temperature -----------------------------------------------------------------------------

std::uint32_t CAdaptiveLS::TargetFor(std::uint16_t lux) const {
    constexpr std::uint64_t daylight = 20000, brightest = 65535;
    if (!manual_) return neutral_cct;
    if (minimumCct_ == 0 || maximumCct_ == 0) return manualCct_;
    // The brighter the day, the closer both limits come to the calibration's temperature.
    const std::uint64_t pull = std::max<std::uint64_t>(lux, daylight) - daylight,
                        range = brightest - daylight;
    // Up to a lux of 20000 a limit holds as it is; at 65535 both are 4000. At 42767 a minimum of
    // 2000 becomes 2999.
    const auto pulled = [&](std::uint64_t limit) {
        return std::uint32_t(((range - pull) * limit + pull * neutral_cct) / range);
    };
    return std::clamp(manualCct_, pulled(minimumCct_), pulled(maximumCct_));
}

bool CAdaptiveLS::UpdateT(std::uint16_t lux, std::uint16_t stable, std::uint32_t& cct) {
    // Used up here whatever follows. A forced call passes even while suspended or with white
    // balance unstable.
    const bool forced = std::exchange(forceUpdate_, false);
    const bool wasValid = std::exchange(previousValid_, stable != 0);
    if (!forced && (suspended_ || stable != 1)) return false;
    const std::uint64_t target = TargetFor(lux), old = cct;
    const bool far = forced || std::max(target, old) - std::min(target, old) > threshold_;
    if (!far && wasValid && old == target) return false;
    // Changes within the threshold are made whole. Filtered at a speed of 63, a far step from 4000
    // towards 5000 gives 4247.
    const std::uint32_t speed = far && filter_ == ALSC_CCT_FILTER_IIR ? speed_ : full_speed;
    cct = std::uint32_t((speed * target + (full_speed - speed) * old) / full_speed);
    return true;
}

// --- the red gains -------------------------------------------------------------------------------

std::uint32_t CAdaptiveLS::Shaped(std::size_t anchor, std::size_t node, std::uint32_t gain) const {
    __extension__ using Wide = __int128;
    const auto [fourth, third, second, first] = anchors_[anchor].coefficients;
    const std::int64_t d = distances_[node], squared = d * d;
    const Wide sum = Wide{fourth} * (squared * squared) + Wide{third} * (squared * d) +
                     Wide{second} * squared + Wide{first} * d;
    // 59 fraction bits less 47 leave 12, so 4096 is 1 and the polynomial is the deviation from it:
    // a sum of 0.25 gives 5120, and a gain of 32768 becomes 40960.
    const auto factor = std::uint64_t(std::clamp<Wide>((sum >> 47) + 4096, 0, 1 << 28));
    return std::uint32_t(std::min<std::uint64_t>(factor * gain >> 12, 65535));
}

void CAdaptiveLS::UpdateALS(std::uint32_t cct, sLensShadingProfile& profile) const {
    constexpr std::size_t neutral_anchor = 1, last = NUM_CCT_REFERENCE - 1;
    const sLensShadingLayout& layout = profile.layout;
    if (!enabled_ || layout.nodes() != nodes_) return;

    std::size_t lower = opMode_ == ALSC_OP_MODE_OUTER ? 0 : 1, upper = last - lower;
    if (opMode_ == ALSC_OP_MODE_ALL) {
        // Stops at the first anchor not below the temperature, so the anchors have to rise. With
        // the built-in ones 5000 lies between anchors 1 and 2.
        for (upper = 1; upper < last && cct > anchors_[upper].cct;)
            ++upper;
        lower = upper - 1;
    }
    const std::uint64_t from = anchors_[lower].cct, to = anchors_[upper].cct;
    // Outside the pair, or if both share a temperature, one anchor serves alone. This also keeps
    // the blend from dividing by 0.
    if (cct <= from)
        upper = lower;
    else if (cct >= to)
        lower = upper;

    const std::size_t adapted = layout.columns >> halfShift_;
    for (std::size_t row = 0, node = 0; row < layout.rows; ++row)
        for (std::size_t column = 0; column < layout.columns; ++column, ++node) {
            // Changed in place: a second call on the same profile would multiply the gains again.
            std::uint16_t& gain = profile.gains[LS_PLANE_R][node];
            if (column >= adapted || lower == upper)
                gain =
                    std::uint16_t(Shaped(column >= adapted ? neutral_anchor : lower, node, gain));
            else
                gain = std::uint16_t((Shaped(upper, node, gain) * (cct - from) +
                                      Shaped(lower, node, gain) * (to - cct)) /
                                     (to - from));
        }
}
