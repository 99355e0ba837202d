/*
 * Turns tile brightness and a histogram into the numbers that face metering steers by: a trimmed
 * mean, a target that follows the histogram's shape, and a brightness raised for a lit stage.
 * Shares and weights are counted in 1,024ths. The target's ratio of marks in `debug` and the
 * stage's counters build on earlier frames, so the caller has to keep both between calls.
 */
#include "camera/drivers/Algorithm/3A/exposure/scene_shape.h"

namespace aaa::exposure {

namespace {

// histogram_shape reads bin `position >> 16` for positions up to this count cubed, which stays
// inside the histogram only for counts up to 256.
constexpr u32 bin_count = FE_HISTOGRAM_BINS;

/// The first bin at which the running sum reaches a share, of 1,024, of the total.
u32 mark_at(std::span<const u32> histogram, s64 total, s64 share) {
    s64 sum = 0;
    for (u32 bin = 0; bin < bin_count; ++bin)
        if ((sum += histogram[bin]) >= total * share >> 10) return bin;
    return bin_count - 1;
}

/// The histogram's mean on a scale of cube roots, over that mean with its peaks flattened: 1,024
/// where they agree. Bright light flattens more.
s64 histogram_shape(std::span<const u32> histogram, s64 total, u32 lux) {
    // The exponent is 1 at 0 lux, which leaves counts as they are, and 1/4 from 511 lux on, where
    // a count of 10,000 shrinks to about 10.
    const float flattening = 1 / (3 * std::min(logarithm2(float(lux) + 1) / 9, 1.0f) + 1);
    const u64 least = u64(double(total) * 0.0005);
    double mass = 0, moment = 0, flatMass = 0, flatMoment = 0;
    // Positions among the input's bins have 16 fraction bits.
    u32 position = 0;
    for (u32 i = 0; i < bin_count; ++i) {
        const u32 end = (i + 1) * (i + 1) * (i + 1);
        u64 part = 0;
        // Output bin i gathers the positions from i cubed up to (i + 1) cubed, split at the
        // borders of the input's bins. Bin 40 runs from 64,000 to 68,921: it takes 1,536 of 65,536
        // parts of input bin 0 and 3,385 of bin 1.
        while (position < end) {
            const u32 stop = std::min(end, (position | 0xffff) + 1);
            part += u64{histogram[position >> 16]} * (stop - position);
            position = stop;
        }
        const u64 count = part >> 16;
        if (count == 0 || count < least) continue;
        const double flat = std::trunc(power(float(count), flattening));
        mass += double(count);
        moment += double(count) * i;
        flatMass += flat;
        flatMoment += flat * i;
    }
    const s64 mean = s64(quotient(moment, mass) + 0.5);
    return mean * whole_weight / std::max<s64>(s64(quotient(flatMoment, flatMass) + 0.5), 1);
}

/// Where the largest sum of eight neighbours starts, and that sum.
std::pair<int, u32> brightest_run(const u32 (&values)[grid_side]) {
    constexpr int length = 8;
    std::pair<int, u32> best = {0, 0};
    for (int start = 0; start + length <= grid_side; ++start) {
        u32 sum = 0;
        for (int i = 0; i < length; ++i)
            sum += values[start + i];
        if (sum > best.second) best = {start, sum};
    }
    return best;
}

} // namespace

s64 trimmed_mean(Grid grid, const TileMap& luma, const TileMap& weights,
                 const sCAEFDExposureParameters& params, bool flash,
                 sFDAEExposureDebugParams& debug) {
    constexpr u32 highlight = 650;
    u32 tiles[grid_side * grid_side], *end = tiles;
    s64 allWeights = 0; // the host's have any scale
    grid.each([&](u32 y, u32 x) {
        u32 weight = weights[y][x];
        allWeights += weight;
        if (flash && luma[y][x] > highlight)
            weight = u32((float(luma[y][x] - highlight) / 374 * 1.5f + 1) * float(weight));
        *end++ = luma[y][x] << 16 | limit16(weight);
    });
    // The luma is in the upper half of each word, so plain integer order is order of brightness. A
    // weight of more than 16 bits would spill into it.
    std::ranges::sort(tiles, end);

    // A tile that straddles either border is dropped whole. With 100 tiles of weight 10 and both
    // trims at 102, the borders are 99 and 901, and ten tiles go at each end.
    const s64 low = allWeights * params.trimLow / whole_weight;
    const s64 high = allWeights - allWeights * params.trimHigh / whole_weight;
    s64 passed = 0, sum = 0, counted = 0;
    debug.trimmedLow = debug.trimmedHigh = 0;
    for (const u32 tile : std::span(tiles, end)) {
        const s64 weight = tile & 0xffff, before = std::exchange(passed, passed + weight);
        if (before < low) {
            ++debug.trimmedLow;
        } else if (!flash && passed > high) {
            ++debug.trimmedHigh;
        } else {
            sum += weight * (tile >> 16);
            counted += weight;
        }
    }
    // Of one or two tiles none is left, nor are any without weights.
    return counted != 0 ? sum / counted : tiles[(end - tiles) / 2] >> 16;
}

s64 shaped_target(std::span<const u32> histogram, u32 lux, const sCAEFDExposureParameters& params,
                  sFDAEExposureDebugParams& debug) {
    s64 total = 0;
    for (const u32 count : histogram)
        total += count;
    debug.lowMark = debug.midMark = debug.highMark = 0;
    if (total == 0) return params.sceneTarget;

    debug.lowMark = mark_at(histogram, total, params.pctLow);
    debug.midMark = mark_at(histogram, total, params.pctMid);
    debug.highMark = mark_at(histogram, total, params.pctHigh);
    const u32 ratio = quotient(debug.midMark << 11, debug.lowMark + debug.highMark);
    // An eighth of the new ratio enters each frame: 853 after 1,024 gives 1,002.
    debug.markRatio = (ratio + 7 * debug.markRatio) / 8;

    s64 shape = histogram_shape(histogram, total, lux);
    shape += std::max<s64>(debug.markRatio - shape, 0) / 4;
    const s64 lean = bounded<s64>(shape, params.shapeMin, params.shapeMax) - whole_weight;
    const s64 slope = lean > 0 ? params.contrastSlopeHigh : params.contrastSlopeLow;
    // A slope of 1,024 passes the lean on in full. A lean of 100 with a slope of 512 lifts a
    // target of 200 to 209.
    const s64 target = ((1 << 20) + lean * slope) * params.sceneTarget >> 20;
    if (lean <= 0) return std::max<s64>(target, 0);

    // From 5 % of clipped pixels on, the rise is taken back.
    const s64 clipped = s64(double(histogram.back()) * whole_weight / double(total) - 51.2);
    // With 10 % clipped this is 204, about a fifth of the rise; from roughly 30 % on, all of it is
    // taken back.
    const s64 back = std::clamp<s64>(4 * clipped, 0, whole_weight);
    return std::max<s64>(blend(back, params.sceneTarget, target), 0);
}

s64 calculateStageAverage(Grid grid, const TileMap& luma) {
    u32 columns[grid_side] = {}, rows[grid_side] = {};
    Grid{}.each([&](u32 y, u32 x) { columns[x] += grid.stretched(luma, y, x); });
    const int left = brightest_run(columns).first;
    Grid{8, grid_side}.each([&](u32 y, u32 x) { rows[y] += grid.stretched(luma, y, left + x); });
    return brightest_run(rows).second / 64;
}

s64 Stage::Meter(float confidence, Grid grid, const TileMap& luma, u32 lux, s64 brightness,
                 s64 faceLuma) {
    const bool strong = confidence > (stageState ? 0.055f : 0.172f);
    if (!strong && !stageState) return brightness;
    constexpr int enough = 3, most = 8;
    stageCount = s16(std::clamp(stageCount + (strong ? 1 : -1), 0, most));
    // The fourth strong frame starts the stage, and 32 such frames bring the full weight. At a
    // count of exactly 3 nothing moves either way, which keeps a wavering confidence from
    // switching it.
    if (strong && stageCount > enough) {
        stageWeight = s16(std::min<s64>(stageWeight + 32, whole_weight));
        stageState = true;
    } else if (!strong && stageCount < enough) {
        // Tested before the weight falls, so the state lasts through the frame that brings the
        // weight to 0 and ends with the next weak one.
        stageState = stageWeight >= 4;
        stageWeight = s16(std::max(stageWeight - 4, 0));
    }

    s64 average = stageWeight > 0 ? calculateStageAverage(grid, luma) : 0;
    if (brightness < average) {
        // In the dark it may count up to twice as bright as the rest.
        const float reach = 1 + std::max((16 - logarithm2(float(lux) + 1)) / 16, 0.0f);
        // The reach is 2 at 0 lux, 1.5 at 255 and 1 from 65,535 on. With a brightness of 100, a
        // darker face and 255 lux, a stage of 400 counts as 150.
        average = std::min(average, s64(reach * float(std::max(faceLuma, brightness))));
        brightness = blend(stageWeight, average, brightness);
    }
    stageAverage = s16(average);
    return brightness;
}

} // namespace aaa::exposure
