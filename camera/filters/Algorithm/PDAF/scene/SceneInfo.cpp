/*
 * Estimates how far the lens has to go from the tiles of all active regions. For all tiles and
 * again for the inner ones, update sorts them into a histogram per region class, mixes the classes
 * by objectWeight, smooths the mix and folds it into the accumulated histogram. A percentile of
 * that gives the defocus. The steps depend on their order, and objectWeight, the accumulated
 * histograms and the flare levels carry over from frame to frame until clear.
 */
#include "camera/filters/Algorithm/PDAF/scene/SceneInfo.h"

#include "arch/saturate.h"
#include "camera/filters/Algorithm/PDAF/scene/memory.h"
#include "camera/records/focus_pixels/curve.h"
#include "pellum/check.h"

#include <cmath>

namespace PDAF {
namespace {

using PixelEngine::Measure;
constexpr auto TILES = Histogram::TILES, WEIGHTED = Histogram::WEIGHTED;

// Frames of memory, by Intent where there are two: over the noise, over how steady an object's size
// is, and over how much the scene has changed.
constexpr CurvePoint noise_memory[2][6] = {
    {{2.6f, 0}, {3.7f, 2.5f}, {4.4f, 5}, {6.1f, 6}, {8.9f, 6}, {10, 6}},
    {{2.6f, 0}, {3.7f, 0}, {4.4f, 0}, {6.1f, 0}, {8.9f, 2.5f}, {10, 5}}};
constexpr CurvePoint object_memory[] = {{0, 0}, {0.5f, 0}, {0.75f, 3}, {1, 6}};
// Over the result of change. What exceeds 16 frames is cut to that in frames_of, so a still scene
// gets 16.
constexpr CurvePoint change_memory[] = {{0, 32},   {0.05f, 16}, {0.1f, 8},
                                        {0.2f, 0}, {0.5f, 0},   {1, 0}};
constexpr CurvePoint shift_map_memory[2][2] = {{{0.2f, 48}, {0.4f, 0}}, {{0.1f, 36}, {0.25f, 0}}};

// Over the share of inner tiles that have a defocus.
constexpr CurvePoint inner_percentile[] = {{0.5f, 50}, {1, 60}};
constexpr CurvePoint inner_blend[] = {{0.5f, 0}, {1, 1}};

constexpr CurvePoint low_light_bias[] = {{0, 0.5f}, {5, 0.5f}, {10, 0.25f}, {15, 0}}; // over lux
constexpr CurvePoint object_tiles[] = {{0, 0}, {2, 0}, {4, 0.5f}, {6, 1}, {8, 1}};
constexpr CurvePoint object_confidence[] = {
    {0, 0}, {10000, 0}, {20000, 0.66f}, {30000, 1}, {40000, 1}};
constexpr CurvePoint tail_trust[] = {{0, 0}, {5, 1}, {10, 1}, {20, 1}};

void fillClassHistograms(std::span<const Region> regions, bool innerOnly, int measure,
                         Histogram (&classes)[ROI_CLASSES]) {
    for (Histogram& histogram : classes)
        histogram.reset();
    for (const Region& region : regions) {
        if (!region.active) continue;
        PELLUM_CHECK_TEXT(ASSERT, "false", class_of(region.roiType) < ROI_CLASSES);
        Histogram& histogram = classes[class_of(region.roiType)];
        for (const Region::Tile& tile : region.used()) {
            if (innerOnly && !tile.inner) continue;
            // Tiles without a valid defocus count here too, which lets estimate tell the known
            // share.
            ++histogram.tileCount;
            const Measure& it = tile.measures[measure];
            // A weight8 of 64 makes the tile count double in the weighted channel, 0 makes it
            // count once.
            if ((it.flags & PixelEngine::VALID) != 0)
                histogram.add(it.defocus, {static_cast<float>(it.confidence),
                                           {1, 1 + static_cast<float>(tile.weight8) / 64}});
        }
    }
    for (Histogram& histogram : classes)
        histogram.refresh();
}

/// What the middle of the picture says about where to look.
struct Middle {
    float bias;       ///< that low light gives the defocus
    float percentile; ///< of the inner tiles
    float blend;      ///< their share
};

/// A percentile of the tiles, with more say for the inner ones where they know enough.
float locate(const Histogram& inner, const Histogram& all, float percentile, const Middle& middle,
             bool object, Histogram::Channel channel) {
    if (percentile < 0) return all.getLocationOfTruncatedAverage(0, TILES);
    // This is where the inner tiles' percentile falls among all tiles. With a percentile of 70, a
    // sharp of 90 and a blend of 0.5, the answer is the 80th percentile; a sharp of 70 or less
    // changes nothing.
    const float sharp = all.getPercentileForLocation(
        inner.getLocationOfPercentile(middle.percentile, nullptr, channel), channel);
    if (!object && middle.blend > 0 && sharp > percentile)
        return all.getLocationOfPercentile((1 - middle.blend) * percentile + middle.blend * sharp,
                                           nullptr, channel);
    // With fewer than 5 tiles on the thinner side a percentile rests on very little, so the answer
    // moves toward the tiles' median, and at 0 it is the median.
    float tail;
    const float place = all.getLocationOfPercentile(percentile, &tail, channel);
    const float trust = EstimateCurve(tail_trust, tail);
    if (trust >= 1) return place;
    return trust * place + (1 - trust) * all.getLocationOfPercentile(50, nullptr, TILES);
}

void estimateDefocus(const SceneInfo& info, float percentile, const Middle& middle,
                     Histogram::Channel channel, RoiType type, std::uint32_t flare,
                     float meanDefocus, SceneDefocus& out) {
    constexpr std::uint32_t strong = 127;
    const Histogram &inner = info.inner.accumulated, &all = info.all.accumulated;
    const bool object = class_of(type) == OBJECT_CLASS;
    // The level from the last frame is read back from out, three parts old to one part new. From
    // level 0, a flare of 32 gives 128, over the limit, and the region's mean replaces the
    // percentile; the stored level is 8. A frame without flare then gives 96, and the percentile
    // is back.
    const std::uint32_t flared = out.flareLevel * 12 + flare * 4;
    const float place =
        flared > strong ? meanDefocus : locate(inner, all, percentile, middle, object, channel);
    out.flareLevel = flared >> 4;
    out.defocus = place - middle.bias;
    // Both candidates are ranked on the plain tile count, even the one found by weight, so that
    // estimate can compare them. The bias is already in.
    out.percentile = all.getPercentileForLocation(out.defocus, TILES);
    out.roiType = type;
    // Averaging over frames leaves fractions of tiles, so the counts are rounded.
    out.total = arch::saturate<std::int32_t>(all.tileCount + 0.5f);
    out.totalValid = arch::saturate<std::int32_t>(all.total[TILES] + 0.5f);
    out.totalConf = arch::saturate<std::int32_t>(all.totalConfidence);
}

} // namespace

void SceneInfo::clear() {
    focusPos = -1;
    for (Spread* const spread : {&all, &inner}) {
        for (Histogram& histogram : spread->classes)
            histogram.reset();
        spread->combined.reset();
        spread->accumulated.reset();
    }
    objectWeight = 0;
    primaryDefocus = secondaryDefocus = defocus = {};
}

void SceneInfo::update(const Frame& frame, const Method& method) {
    PELLUM_CHECK_TEXT(ASSERT, "false", frame.intent <= PHOTO);
    focusPos = frame.info.focusPosition;
    fillClassHistograms(frame.regions, false, method.measure, all.classes);
    fillClassHistograms(frame.regions, true, method.measure, inner.classes);
    const RoiType type = weighObjects(frame.regions);
    remember(frame, method);
    estimate(frame, method, type);
}

/// Objects count against the default region as soon as enough is known about them. Answers what
/// most of the scene is then about.
RoiType SceneInfo::weighObjects(std::span<const Region> regions) {
    const RoiType type = regions[0].roiType;
    const Histogram& objects = all.classes[OBJECT_CLASS];
    // A main region of another class than the default settles the weight at once. Otherwise the
    // old weight keeps one part in eleven: 6 object tiles with a total confidence of 30000 give (0
    // + 10) / 11 = 0.91 in the first frame. Without a valid object tile it drops to 0 with no
    // delay.
    if (class_of(type) != DEFAULT_CLASS)
        objectWeight = class_of(type) == OBJECT_CLASS ? 1 : 0;
    else if (objects.total[TILES] > 0)
        objectWeight =
            (objectWeight + 10 * EstimateCurve(object_tiles, objects.total[TILES]) *
                                EstimateCurve(object_confidence, objects.totalConfidence)) /
            11;
    else
        objectWeight = 0;

    if (objectWeight <= 0.5f) return type;
    const auto object = std::ranges::find_if(regions, [](const Region& it) {
        return it.active && class_of(it.roiType) == OBJECT_CLASS;
    });
    return object != regions.end() ? object->roiType : type;
}

void SceneInfo::remember(const Frame& frame, const Method& method) {
    constexpr float noisy = 10, steady = 15;
    const float noise = frame.info.noise();
    const bool shiftMap = frame.info.hasShiftMap();
    float least = EstimateCurve(object_memory, frame.objectStability) * objectWeight;
    if (!shiftMap) least = std::max(least, EstimateCurve(noise_memory[frame.intent], noise));

    float weights[ROI_CLASSES] = {};
    weights[class_of(frame.regions[0].roiType)] = 1 - objectWeight;
    // This has to come second: with an object as the main region both lines write the same weight,
    // and the 0 from the line above must give way to 1.
    weights[OBJECT_CLASS] = objectWeight;
    // Taken once from the memory of all tiles, before the loop changes it, so that both spreads
    // lose the same floor.
    const int lost = method.removeNoise ? noise_floor(all.accumulated) : 0;
    for (Spread* const spread : {&all, &inner}) {
        Histogram::WeightedSum(spread->classes, weights, spread->combined);
        // Noise goes before the smoothing, which would spread it to neighbours; bins emptied here
        // stay empty, as filter doesn't fill empty bins.
        if (lost > 0) remove_noise(lost, spread->combined);
        spread->combined.filter();
        spread->combined.refresh();
        Memory memory = {method.adaptive, steady, frame.memory};
        if (method.adaptive) {
            const float changed = change(spread->accumulated, spread->combined);
            const bool noisyMap = spread == &all && shiftMap && noise > noisy;
            memory.floor =
                std::max(least, noisyMap ? EstimateCurve(shift_map_memory[frame.intent], changed)
                                         : EstimateCurve(change_memory, changed));
        }
        accumulateHistogram(memory, spread->combined, spread->accumulated);
    }
}

void SceneInfo::estimate(const Frame& frame, const Method& method, RoiType type) {
    constexpr int dark = 16; // lux
    const Histogram& now = inner.combined;
    // The share comes from this frame's inner tiles, not the remembered ones; the check avoids a
    // division by 0.
    const float known =
        now.total[TILES] > 0 && now.tileCount > 0 ? now.total[TILES] / now.tileCount : 0;
    const auto lux = static_cast<float>(frame.info.lux);
    Middle middle = {
        .bias = method.lowLightBias ? EstimateCurve(low_light_bias, lux) * frame.biasScale : 0,
        .percentile = std::floor(EstimateCurve(inner_percentile, known) + 0.5f),
        .blend = frame.info.lux >= dark ? EstimateCurve(inner_blend, known) : 0};
    const float meanDefocus = frame.regions[0].summary.defocus;
    estimateDefocus(*this, static_cast<float>(method.percentile), middle, TILES, type, frame.flare,
                    meanDefocus, primaryDefocus);
    if (frame.weighted) {
        middle.percentile = 50;
        estimateDefocus(*this, 60, middle, WEIGHTED, type, frame.flare, meanDefocus,
                        secondaryDefocus);
    } else {
        // The copy takes the flare level along, so a later weighted frame carries on from it.
        secondaryDefocus = primaryDefocus;
    }
    // The higher percentile wins; on a tie the primary one stays.
    defocus =
        secondaryDefocus.percentile > primaryDefocus.percentile ? secondaryDefocus : primaryDefocus;
}

} // namespace PDAF
