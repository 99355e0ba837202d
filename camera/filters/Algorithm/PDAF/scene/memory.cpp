/*
 * Averages each new histogram into a remembered one, bin by bin, with a weight in frames that
 * frames_of picks for the bin. Two functions read the remembered histogram to steer this. change
 * helps to set the least memory, and noise_floor finds how many tiles remove_noise takes from the
 * new histogram before the averaging.
 */
#include "camera/filters/Algorithm/PDAF/scene/memory.h"

#include "camera/records/focus_pixels/curve.h"

#include <cmath>

namespace PDAF {
namespace {

constexpr CurvePoint confidence_memory[] = {{0, 15}, {1000, 10}, {10000, 5}, {50000, 3}};
constexpr float few = 4; // tiles in a bin

/// Around focus most of the scene is steady.
struct SteadyBand {
    explicit SteadyBand(const Histogram& it)
        : from(it.getLocationOfPercentile(60, nullptr, Histogram::TILES)),
          to(it.getLocationOfPercentile(80, nullptr, Histogram::TILES)) {}
    // The band counts only if focus lies within it: from -12 to 8 it holds the bins at -8, -4, 0
    // and 4.
    bool contains(float x) const { return from < 0 && to > 0 && from < x && x < to; }
    float from, to;
};

/// The frames that a bin is remembered.
float frames_of(const Memory& memory, const Histogram::Bin& old, const Histogram::Bin& now,
                bool steady) {
    constexpr float most = 16, many = 3;
    if (memory.frames == 0) return 0;
    // A bin that empties, or fills from nothing with more than 3 tiles, is followed at once. This
    // precedes the fixed count and overrides it.
    if (memory.adaptive && memory.floor == 0 &&
        (now.confidence == 0 || (old.confidence == 0 && now.value[0] > many)))
        return 0;
    if (memory.frames > 0) return static_cast<float>(memory.frames);
    if (!memory.adaptive) return memory.floor;
    const float a = old.value[0], b = now.value[0];
    const float difference = a + b > 0 ? std::abs(a - b) / (a + b) : 0;
    // With 2 tiles before, 6 now and a confidence of 10000, the difference is 0.5 and the bin gets
    // 1 / 1.5 * 5 = 3.3 frames, or 6.7 in the steady band.
    const float frames = (1.5f - difference) / 1.5f *
                         EstimateCurve(confidence_memory, now.confidence) * (steady ? 2.0f : 1.0f);
    return std::min(std::max(frames, memory.floor), most);
}

} // namespace

void accumulateHistogram(const Memory& memory, const Histogram& current, Histogram& accumulated) {
    const SteadyBand band(accumulated);
    for (int i = 0; i < Histogram::NBINS; ++i) {
        Histogram::Bin& old = accumulated.bins[i];
        const Histogram::Bin& now = current.bins[i];
        const float frames = frames_of(memory, old, now, band.contains(Histogram::location(i)));
        Histogram::Mass sum = old * frames;
        sum += now;
        // With 3 frames the old mass keeps three quarters. The running sums in cumulative aren't
        // touched here; refresh derives them.
        static_cast<Histogram::Mass&>(old) = sum * (1 / (frames + 1));
    }
    accumulated.refresh();
    accumulated.tileCount = std::max(current.tileCount, accumulated.total[0]);
}

float change(const Histogram& accumulated, const Histogram& current) {
    float difference = 0, all = 0;
    for (int i = 0; i < Histogram::NBINS; ++i) {
        const float a = accumulated.bins[i].value[0], d = a - current.bins[i].value[0];
        difference += d * d;
        all += a * a;
    }
    return all == 0 ? 1 : std::sqrt(difference / all);
}

int noise_floor(const Histogram& accumulated) {
    constexpr int most = 3;
    bool found[2][most + 1] = {}; // on both sides of focus, above each floor
    for (int i = 0; i < Histogram::NBINS; ++i) {
        if (i == Histogram::zeroBin) continue;
        for (int floor = 0; floor <= most; ++floor) {
            const float above = accumulated.bins[i].value[0] - static_cast<float>(floor);
            // Bins of 2.5 tiles on both sides are found above the floors 0, 1 and 2, not 3, and so
            // give a floor of 2.
            if (above > 0 && above < few) found[i > Histogram::zeroBin][floor] = true;
        }
    }
    const auto both = [&](int floor) { return found[0][floor] && found[1][floor]; };
    int floor = 0;
    if (both(0))
        while (floor < most && both(floor + 1))
            ++floor;
    return floor;
}

void remove_noise(int floor, Histogram& histogram) {
    for (Histogram::Bin& bin : histogram.bins) {
        float& tiles = bin.value[0];
        // With a floor of 2, 3.5 tiles become 1.5, 1 becomes 0, and 4 stay 4.
        if (tiles > 0 && tiles < few) tiles = std::max(tiles - static_cast<float>(floor), 0.0f);
    }
}

} // namespace PDAF
