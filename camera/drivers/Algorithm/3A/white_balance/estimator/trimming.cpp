// The spill is worked out in the result's own memory: first it holds what lies outside the mask,
// then that smeared downwards, and at last the histogram without it.

#include "camera/drivers/Algorithm/3A/white_balance/estimator/estimator.h"

namespace awb {

namespace {

constexpr u32 smearRows = 6;

constexpr u32 without_fraction(u64 sum) { return capped<u32>((sum + 128) >> 8); }

/// False: nothing lies outside.
bool take_outside(Histogram& outside, const Histogram& histogram, const Mask& mask) {
    u32 any = 0;
    for (u32 bin = 0; bin < bins; ++bin)
        any |= outside[bin] = mask[bin] == 0 ? histogram[bin] : 0;
    return any != 0;
}

/// What lies left and right of the polygon is the colour of a lamp, and no spill.
void clear_flanks(Histogram& outside, const Polygon& p) {
    const auto bin_of = [](s64 place) { return (place - 128) >> 8; };
    const auto clear = [&](s64 lastRow, s64 firstColumn, s64 lastColumn) {
        constexpr s64 last = side - 1;
        for (s64 row = std::clamp<s64>(bin_of(p[3].y), 0, last); row <= std::min(lastRow, last);
             ++row)
            for (s64 column = std::max<s64>(firstColumn, 0); column <= std::min(lastColumn, last);
                 ++column)
                outside[std::size_t(row * side + column)] = 0;
    };
    clear(bin_of(p[0].y), 0, bin_of(p[0].x));
    clear(bin_of(p[1].y), bin_of(std::min(p[1].x, p[2].x)), side);
}

/// A row of what the rows above it shed, with an empty column at each end.
using SmearedRow = std::array<u64, side + 2>;

SmearedRow smear_from_above(const Histogram& outside, u32 row, const std::array<u16, 13>& taps) {
    SmearedRow sums = {};
    for (u32 up = 1; up <= std::min(smearRows, row); ++up)
        for (u32 column = 0; column < side; ++column)
            sums[column + 1] += u64{taps[smearRows + up]} * outside[(row - up) * side + column];
    std::ranges::transform(sums, sums.begin(), without_fraction);
    return sums;
}

} // namespace

void TrimHistogram(const Tuning& tuning, u16 lux, const Mask& trimMask,
                   const AWBProjectionPoints& polygons, const Histogram& histogram,
                   Histogram& trimmed) {
    if (!take_outside(trimmed, histogram, trimMask)) {
        trimmed = histogram;
        return;
    }
    if (const LuxNodes& nodes = tuning.luxNodes; nodes.count >= 3) {
        const u16 level = std::max(std::min(lux, nodes.last_but_one()), nodes[1]);
        clear_flanks(trimmed, polygon_at(polygons, nodes.blend(level)));
    }

    const auto [left, centre, right] = tuning.histTrimFilterH;
    for (u32 row = side; row-- > 0;) {
        const SmearedRow shed = smear_from_above(trimmed, row, tuning.histTrimFilterV);
        for (u32 column = 0, bin = row * side; column < side; ++column, ++bin) {
            trimmed[bin] = histogram[bin];
            if (trimMask[bin] == 0 || histogram[bin] == 0) continue;
            const u64 spread = without_fraction(shed[column] * left + shed[column + 1] * centre +
                                                shed[column + 2] * right);
            const u32 spill = without_fraction(spread * tuning.histTrimScaleProfile[column]);
            trimmed[bin] -= std::min(spill, histogram[bin]);
        }
    }
}

} // namespace awb
