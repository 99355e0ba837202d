/*
 * Keeps a distribution over locations in bins of equal width and answers questions about its
 * percentiles. A value is split between the two bins around it, and reading interpolates in the
 * same way. Totals, cumulative sums and the occupied range are derived from the bins by refresh().
 * offset() and WeightedSum() call it themselves, but after add() or filter() the caller has to do
 * so before asking for percentiles.
 */
#include "camera/filters/Algorithm/PDAF/scene/Histogram.h"

#include <algorithm>

namespace PDAF {

Histogram::Place Histogram::GetBinsForLocation(float x) {
    constexpr float ends = zeroBin;
    const float steps = std::clamp(x / binWidth, -ends, ends);
    // Casting cuts towards zero, so negative steps need their own case: -2.5 gives the third bin
    // below zeroBin and a fraction of 0.5.
    const int bin =
        steps < 0 ? zeroBin - 1 - static_cast<int>(-steps) : zeroBin + static_cast<int>(steps);
    // The bin after the first must exist, as callers use both. Locations out of range end up in
    // the outermost bins.
    const int first = std::clamp(bin, 0, NBINS - 2);
    return {first, steps - static_cast<float>(first - zeroBin)};
}

void Histogram::reset() {
    std::ranges::fill(bins, Bin());
    minLocation = maxLocation = tileCount = totalConfidence = total[0] = total[1] = 0;
}

void Histogram::refresh() {
    totalConfidence = total[0] = total[1] = 0;
    int first = -1, last = -1;
    for (int i = 0; i < NBINS; ++i) {
        Bin& bin = bins[i];
        totalConfidence += bin.confidence;
        // The sum includes the bin itself.
        for (const Channel channel : {TILES, WEIGHTED})
            bin.cumulative[channel] = total[channel] += bin.value[channel];
        if (bin.value[TILES] == 0) continue;
        if (first < 0) first = i;
        last = i;
    }
    minLocation = first < 0 ? 0 : location(first);
    maxLocation = first < 0 ? 0 : location(last);
}

void Histogram::add(float x, const Mass& mass) {
    const auto [bin, fraction] = GetBinsForLocation(x);
    bins[bin] += mass * (1 - fraction);
    bins[bin + 1] += mass * fraction;
}

void Histogram::WeightedSum(std::span<const Histogram> from, std::span<const float> weights,
                            Histogram& out) {
    // This empties out first, so it must not be one of the inputs.
    out.reset();
    for (std::size_t k = 0; k < from.size(); ++k) {
        if (weights[k] == 0) continue;
        for (int i = 0; i < NBINS; ++i)
            out.bins[i] += from[k].bins[i] * weights[k];
        out.tileCount += weights[k] * from[k].tileCount;
    }
    out.refresh();
}

// Each occupied bin gives a quarter to each occupied neighbour and keeps the rest, so empty bins
// stay empty. Tile values 0, 4, 8, 0 become 0, 5, 7, 0, with the same sum.
void Histogram::filter() {
    constexpr float share = 0.25f;
    Mass before;
    bool left = false,
         here = bins[0].value[TILES] != 0; // whether there is a bin that takes a share
    for (int i = 0; i < NBINS; ++i) {
        const Mass now = bins[i], next = i + 1 < NBINS ? bins[i + 1] : Mass();
        const bool right = next.value[TILES] != 0;
        Mass sum = now * (1 - share * static_cast<float>(left + right));
        if (here) {
            sum += before * share;
            sum += next * share;
        }
        static_cast<Mass&>(bins[i]) = sum;
        // The bin has been overwritten, but its neighbour needs the old value.
        before = now;
        left = here;
        here = right;
    }
}

void Histogram::offset(float delta) {
    if (delta == 0) return;
    // Bins are refilled from a copy, because moved mass may land in bins not yet read.
    Mass from[NBINS];
    std::ranges::copy(bins, from);
    std::ranges::fill(bins, Bin());
    for (int i = 0; i < NBINS; ++i)
        if (from[i].confidence != 0) add(location(i) + delta, from[i]);
    refresh();
}

Histogram::Passed Histogram::pass(float target, Channel channel) const {
    float below = 0;
    for (int i = 0; i < NBINS; ++i) {
        const float value = bins[i].value[channel];
        // Being strict skips empty bins, so the divisor isn't 0. For values 2, 0, 6 and a target
        // of 5 the answer is bin 2, with 2 below and a fraction of 0.5. A target that reaches the
        // total gives NBINS.
        if (below + value > target) return {i, below, (target - below) / value};
        below += value;
    }
    return {NBINS, below, 0};
}

float Histogram::getLocationOfPercentile(float percent, float* tail, Channel channel) const {
    if (tail != nullptr) *tail = 0;
    if (total[channel] == 0) return 0;
    const auto [bin, below, fraction] =
        pass(total[channel] * std::clamp(percent, 0.0f, 100.0f) / 100, channel);
    if (bin == NBINS) return std::max(minLocation, maxLocation);
    const float lower = below + fraction * bins[bin].value[channel];
    if (tail != nullptr) *tail = std::min(lower, total[channel] - lower);
    // A bin's mass counts as spread over the width before its location, which matches
    // getPercentileForLocation(). The limits keep the first bin from answering with a place below
    // minLocation.
    const float place = location(bin) - binWidth * (1 - fraction);
    return std::max(std::min(place, maxLocation), minLocation);
}

float Histogram::getPercentileForLocation(float x, Channel channel) const {
    if (total[channel] == 0) return 50;
    const auto [bin, fraction] = GetBinsForLocation(x);
    return ((1 - fraction) * bins[bin].cumulative[channel] +
            fraction * bins[bin + 1].cumulative[channel]) *
           100 / total[channel];
}

float Histogram::getLocationOfTruncatedAverage(float percent, Channel channel) const {
    if (total[channel] == 0) return 0;
    // Only the low end is cut off: the given percent is skipped, and the rest is averaged with
    // confidence as a further weight.
    const auto [first, below, fraction] = pass(total[channel] * percent / 100, channel);
    float weights = 0, sum = 0;
    for (int i = first; i < NBINS; ++i) {
        const float share = i == first ? 1 - fraction : 1;
        const float weight = bins[i].value[channel] * share * bins[i].confidence;
        weights += weight;
        sum += weight * location(i);
    }
    // At 100 percent no bin is left, and the answer is 0.
    return weights > 0 ? sum / weights : 0;
}

} // namespace PDAF
