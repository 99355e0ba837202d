// The corrections for mixed light, for outliers and for the warmth of lamps.

#include "camera/drivers/Algorithm/3A/white_balance/estimator/estimator.h"

namespace awb {

namespace {

/// The bins that a window covers along one axis.
class WindowSpan {
  public:
    // Clamped to the plane, so that the loops over rows and columns can't index past the histogram
    // when the estimate lies near an edge.
    WindowSpan(float centre, u16 halfWidth)
        : low_(std::max(centre - halfWidth, 0.f)), high_(std::min(centre + halfWidth, side - 1.f)) {
    }

    u32 begin() const { return saturate<u32>(low_); }
    u32 end() const { return saturate<u32>(high_ + 1); }
    // The part of a bin that the window covers, with bin n reaching from n to n + 1. A centre of
    // 10.5 and a half width of 1 give 9.5 to 11.5, so bins 9, 10 and 11 count by 0.5, 1 and 0.5.
    float coverage(u32 bin) const {
        const float start = float(bin);
        return low_ > start ? start + 1 - low_ : std::min(high_ - start, 1.f);
    }

  private:
    float low_, high_;
};

/// The less lies outside the grey region on the cool side, the more of the node's tint applies.
float tint_at_node(const Tuning& tuning, std::size_t node, const Histogram& histogram, float x) {
    const auto& line = tuning.postTintParam[node];
    const float whole = (line.a - x * line.b) / 256;
    if (!(whole > 0)) return 0;

    const s32 lastColumn = saturate<s32>(x - 0.5f);
    u64 inside = 0, cooler = 0;
    for (u32 bin = 0; bin < bins; ++bin) {
        // Bins with any weight count as inside wherever they lie; the others count only up to the
        // column of x, so warm colours outside the region don't weaken the tint.
        if (tuning.histWeightMask[node][bin] != 0)
            inside += histogram[bin];
        else if (s32(bin % side) <= lastColumn)
            cooler += histogram[bin];
    }
    // With 30 cooler and 120 inside, three quarters of the tint remain. The comparison also keeps
    // an empty inside from becoming a divisor.
    return cooler < inside ? (1 - float(cooler) / float(inside)) * whole : 0;
}

} // namespace

float calcMixLightingScore(const Histogram& trimmed, const Mask& mask,
                           const std::array<u16, 3>& xLoc) {
    struct Column {
        u64 count, grey, weight;
    } columns[side] = {};
    for (u32 bin = 0; bin < bins; ++bin) {
        if (trimmed[bin] == 0) continue;
        Column& column = columns[bin % side];
        column.count += trimmed[bin];
        if (mask[bin] != 0) column.grey += trimmed[bin];
        column.weight += u64{trimmed[bin]} * mask[bin];
    }

    const u32 valley = valley_column(xLoc);
    const u64 peak = std::ranges::max(columns, {}, &Column::count).count;
    const u64 floor =
        std::min({columns[valley - 1].count, columns[valley].count, columns[valley + 1].count});
    // No valley unless the lowest of the three columns stays below half the peak. An empty
    // histogram leaves here too, as 0 >= 0, so `total` and `peak` can be divisors below.
    if (2 * floor >= peak) return 0;

    const u32 daylightEnd = xLoc[0], warmStart = xLoc[1], neutralStart = xLoc[2],
              middle = valley << 8;
    u64 total = 0, grey = 0, neutral = 0, extremes = 0, daylight = 0, warm = 0;
    for (u32 column = 0; column < side; ++column) {
        const u32 x = 256 * column + 128;
        const u64 weight = columns[column].weight;
        total += columns[column].count;
        grey += columns[column].grey;
        // Columns are judged by their centres in 256ths of a bin. With the default positions the
        // valley is column 14, daylight takes columns 0 to 12, neutral 17 and 18, and warm 19 and
        // up.
        if (x > std::max(middle, neutralStart) && x < warmStart) neutral += weight;
        if (x < daylightEnd || x > warmStart) extremes += weight;
        if (x < std::min(middle, daylightEnd)) daylight += weight;
        if (x > std::max(middle, warmStart)) warm += weight;
    }
    if (extremes == 0) return 0;

    const float daylightPart = std::min(1.f, std::sqrt(float(daylight) / float(extremes)));
    // Warm light has to outweigh neutral. An excess of a tenth of the extremes is already enough
    // for the full factor.
    const float warmPart = unit((float(warm) - float(neutral)) / float(extremes) * 10);
    const float depth = 1 - 2 * float(floor) / float(peak);
    return unit(float(grey) / float(total) * warmPart * depth * daylightPart);
}

Point blendGrayWorldforMixLighting(const Histogram& trimmed, const Mask& mask, Point estimate,
                                   float share) {
    // The mask only admits bins here and doesn't weigh them, so rarely grey colours pull as
    // strongly as typical ones.
    const Point all = centroid_of(trimmed, [&](u64 count, u32 bin) {
                          return mask[bin] != 0 ? count : 0;
                      }).point_or(estimate);
    return all.x > estimate.x ? mix(estimate, all, share) : estimate;
}

void ComputePriorCCMResidualTileGains(const Histogram& histogram, std::array<u16, 2> halfWidths,
                                      u64 greyCount, bool steady, Point& estimate, Point& prior) {
    const WindowSpan across(estimate.x, halfWidths[0]), down(estimate.y, halfWidths[1]);
    Centroid window;
    for (u32 row = down.begin(); row < down.end(); ++row)
        for (u32 column = across.begin(); column < across.end(); ++column) {
            const float coverage = down.coverage(row) * across.coverage(column);
            window.add(row, column, rounded<u32>(coverage * float(histogram[row * side + column])));
        }

    const Point centre = window.point_or(estimate);
    // A prior with y at 0 counts as not yet set. Otherwise a steady scene averages the old prior
    // and the new centre half and half.
    prior = steady && prior.y > 0 ? mix(prior, centre, 0.5f) : centre;
    if (!window) {
        estimate = prior;
        return;
    }
    // Full trust once the window holds a tenth of the grey count, which the caller has to make
    // sure isn't 0. The estimate then takes the prior's y, but its x only if this frame's centre
    // lies to the left.
    const float trust = std::min(1.f, float(window.weight) * 10 / float(greyCount));
    estimate = mix(estimate, {centre.x < estimate.x ? prior.x : estimate.x, prior.y}, trust);
}

float postWPCalcTinting(const Tuning& tuning, u16 lux, const Histogram& histogram, float x,
                        float mixScore) {
    const LuxBlend blend = tuning.luxNodes.blend(lux);
    const float lower = tint_at_node(tuning, blend.lower, histogram, x);
    // Where the level sits on a node or beyond the ends, the upper node has no share, so its pass
    // over the histogram is skipped.
    const float upper = blend.above != 0 ? tint_at_node(tuning, blend.upper, histogram, x) : lower;
    return (1 - mixScore) * mix(lower, upper, blend.share());
}

} // namespace awb
