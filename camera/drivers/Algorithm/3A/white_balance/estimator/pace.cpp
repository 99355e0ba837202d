/*
 * Slows the white point's movement from frame to frame in two independent ways. limited_step moves
 * each axis from the applied point towards the estimate by a bounded stride, or returns nothing
 * when both axes are near enough. CoherenceFilter blends the two points by how far a coarse
 * histogram has shifted since its last call, so it has to see the histograms in order.
 */
#include "camera/drivers/Algorithm/3A/white_balance/estimator/pace.h"

namespace awb {

std::optional<Point> limited_step(const Tuning& tuning, Point applied, Point estimate,
                                  u16 frameRate) {
    static constexpr Curve yLimitByCCT = {{2500, 0.5f}, {4000, 0.25f}, {6500, 0.125f}};
    const Locus locus = tuning.locus();
    const u32 cct = Locus::limited(locus.GetCCTFromColorRatio(estimate.x));
    const float slightlyCooler = locus.GetColorRatioXFromCCT(cct + Tuning::cctStepOffset);
    const Point limit = {within(estimate.x - slightlyCooler, 0.125f, 0.5f),
                         yLimitByCCT(float(cct))};
    if (std::abs(estimate.x - applied.x) <= limit.x && std::abs(estimate.y - applied.y) <= limit.y)
        return std::nullopt;

    const float stride = 0.125f * within(nominalFrameRate / frameRate, 0.25f, 2);
    // An axis within its tolerance lands exactly on the estimate. Otherwise the smaller of
    // tolerance and stride is used: at 15 frames a second the stride is 0.25, but a tolerance of
    // 0.125 still holds the step to 0.125.
    const auto step = [=](float from, float to, float tolerance) {
        if (std::abs(to - from) <= tolerance) return to;
        return from + std::copysign(std::min(tolerance, stride), to - from);
    };
    return Point{step(applied.x, estimate.x, limit.x), step(applied.y, estimate.y, limit.y)};
}

/// No cell is empty, so that the logarithms exist.
void CoherenceFilter::MakeHalfResProbHist(const Histogram& histogram, Distribution& cells) {
    u64 total = 0;
    for (u32 cell = 0; cell < cells.size(); ++cell) {
        const u32* const corner = &histogram[cell / (side / 2) * 2 * side + cell % (side / 2) * 2];
        const u64 sum =
            std::max<u64>(u64{corner[0]} + corner[1] + corner[side] + corner[side + 1], 1);
        cells[cell] = float(sum);
        total += sum;
    }
    for (float& cell : cells)
        cell /= float(total);
}

Point CoherenceFilter::TemporalCoherenceGainFiltering(const Histogram& histogram, u16 lux,
                                                      Point applied, Point estimate) {
    const bool first = !latest;
    // Gives 0 on the first call and then 1, 0, 1 in turn, so the previous distribution survives
    // without a copy.
    latest = 1 - latest.value_or(1);
    Distribution &probHistCur = probHistBuf[*latest], &probHistPrev = probHistBuf[1 - *latest];
    MakeHalfResProbHist(histogram, probHistCur);
    if (first) {
        iirStrength = 128;
        relEntropyQ12 = 0;
        return estimate;
    }

    float entropy = 0;
    for (std::size_t cell = 0; cell < probHistCur.size(); ++cell)
        entropy += probHistPrev[cell] * aaa::logarithm(probHistPrev[cell] / probHistCur[cell]);
    relEntropyQ12 = rounded<u32>(entropy * 4096);

    const u8 change = rounded<u8>((entropy - relEntropyThreshold) * 255);
    const s32 brightness = (std::clamp<s32>(lux, 100, 5000) - 100) * 4096 / 4900;
    const s32 dim = relativeEntropy2IIRFilterStrengthLowLux[change];
    const s32 bright = relativeEntropy2IIRFilterStrengthHighLux[change];
    const s32 strength = ((bright - dim) * brightness + (dim << 12)) >> 12;
    // Three quarters new and one quarter old: from 128, a steady strength of 19 gives 46, 25, 20
    // and then 19.
    iirStrength = (3 * strength + iirStrength) >> 2;
    return mix(applied, estimate, float(iirStrength) / 256);
}

} // namespace awb
