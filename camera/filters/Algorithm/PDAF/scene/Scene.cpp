/*
 * Turns what the pixel engine measures in up to three regions into one defocus per kind of
 * measure. setRegions places the regions, getNextRegionToUpdate picks the one to measure, and
 * update takes the result in. There, what is remembered is first shifted to the new lens position,
 * then the measured region takes its new tiles, and then both SceneInfos rebuild their histograms
 * from the active regions. The in-focus rectangle comes last, from the main region.
 */
#include "camera/filters/Algorithm/PDAF/scene/Scene.h"

#include "camera/filters/Algorithm/PDAF/axes.h"
#include "pellum/check.h"

namespace PDAF {
namespace {

/// Which percentile of the tiles' defocus the lens follows. In good light what is near matters
/// most.
int percentile(Intent intent, const FrameInfo& frame, bool shiftMap) {
    // The mean isn't a percentile: -1 goes through to locate, which takes a negative value as a
    // call for the average by confidence.
    constexpr int near_things = 70, median = 50, mean = -1, dark = 15; // lux
    if (shiftMap || frame.lux >= dark) return near_things;
    return intent == VIDEO ? mean : median;
}

/// Whether the tiles agree, if only on which side of focus they are.
bool agree(const Histogram& histogram) {
    constexpr float many = 2, some = 0.05f; // tiles in the largest bin; a share of it
    constexpr int spread = 11;              // bins
    float largest = 0;
    for (const Histogram::Bin& bin : histogram.bins)
        largest = std::max(largest, bin.value[0]);
    int used[2] = {};
    for (int i = 0; i < Histogram::NBINS; ++i)
        if (histogram.bins[i].value[0] > some * largest) ++used[i >= Histogram::zeroBin];
    // Only a flat histogram with wide wings on both sides fails. With 1.5 tiles in the largest
    // bin, bins over 0.075 count, and it takes 11 of them on each side, the zero bin counting as
    // upper, to answer false.
    return largest >= many || used[0] < spread || used[1] < spread;
}

} // namespace

void Scene::clear() {
    for (Region& region : regions)
        region.clear();
    // This sets focusPos to -1, so the next followLens has no old position to shift from.
    for (SceneInfo& info : sceneInfo)
        info.clear();
    objectSizeSmoothed_ = {};
    objectSizeStability_ = 0;
}

// --- the regions ---------------------------------------------------------------------------------

void Scene::setRegions(const Sensor& sensor, unsigned int afeIndex, const Rect& clipRectMax,
                       const ROIManager& roiManager, Rect& clipRectRequest) {
    const FocusTuning& tuning = sensor.pDescr->focusTuning;
    const auto& afeTuning = tuning.afeTuning[afeIndex];
    ROIManager::Roi rois[regionsMax];
    const int count = roiManager.get(tuning, afeIndex, clipRectMax, rois, clipRectRequest);
    PELLUM_CHECK(ASSERT, count >= 1);
    PELLUM_CHECK(ASSERT, clipRectMax.containsRect(clipRectRequest));
    PELLUM_CHECK(ASSERT, !afeTuning.sizeMaxX || (clipRectRequest.size.x <= afeTuning.sizeMaxX));
    PELLUM_CHECK(ASSERT, !afeTuning.sizeMaxY || (clipRectRequest.size.y <= afeTuning.sizeMaxY));
    for (int k = 0; k < regionsMax; ++k) {
        Region& region = regions[k];
        if (k < count) {
            place(region, sensor, clipRectRequest, rois[k]);
        } else {
            region.unset();
            region.setSensorClipRect(sensor, clipRectRequest);
        }
    }
}

void Scene::place(Region& region, const Sensor& sensor, const Rect& clipRect,
                  const ROIManager::Roi& roi) {
    // What was measured elsewhere says nothing about what the user has tapped.
    if (region.active && roi.type == RoiType::TAP && region.roiType != RoiType::TAP) region.unset();

    const FocusTuning& tuning = sensor.pDescr->focusTuning;
    const Vector2 tile = {tuning.tileSizeX, tuning.tileSizeY};
    constexpr int smallest_object = 320; // pixels; as tuned
    Rect rect = roi.rect;
    for (const auto axis : axes) {
        std::int32_t& size = rect.size.*axis;
        const int whole =
            tile.*axis == 0 ? size : (size + tile.*axis - 1) / (tile.*axis) * (tile.*axis);
        // Objects grow to at least 320 pixels and aren't rounded; others are rounded up to whole
        // tiles. With tiles of 64, a size of 100 becomes (100 + 63) / 64 * 64 = 128. A tile size
        // of 0 leaves the size alone.
        const int least = class_of(roi.type) == OBJECT_CLASS ? smallest_object : whole;
        if (size < least) resize(rect.start.*axis, size, least);
    }
    region.set(sensor, clipRect, rect, roi.type);
    // A region that was active already is only moved; clearing it here would throw away its tiles
    // each time the regions are set.
    if (region.active) return;
    region.active = true;
    region.age = Region::never;
    region.clear();
}

Region* Scene::getNextRegionToUpdate(const Rect& window) {
    Region* next = nullptr;
    for (Region& region : regions)
        if (region.active && !region.sensorRect.isEmpty() &&
            window.containsRect(region.sensorRect) && (next == nullptr || region.age > next->age))
            next = &region;
    return next;
}

// --- what was measured ---------------------------------------------------------------------------

void Scene::update(Intent intent, const Update& update, bool weightMapEnabled, bool ignoreUpdates) {
    const FrameInfo& frame = update.frameInfo;
    const PixelEngine::Context& context = update.context;
    // This comes before the early return, so the profiles' memory is dropped even when the update
    // is ignored.
    if (context.params.correlationEnabled == 0 || frame.searches())
        for (SceneInfo::Spread* const spread : {&sceneInfo[1].all, &sceneInfo[1].inner})
            spread->accumulated.reset();
    if (ignoreUpdates) {
        for (SceneInfo& info : sceneInfo)
            info.focusPos = frame.focusPosition;
        return;
    }
    // The shift has to precede the region's update, as the new tiles are already relative to the
    // new lens position.
    followLens(frame.focusPosition);
    for (Region& region : regions)
        if (region.active && region.age != Region::never) ++region.age;
    PELLUM_CHECK(PRE, update.id >= 0);
    PELLUM_CHECK_TEXT(ASSERT, "update.id < PDAF::Scene::regionsMax", update.id < regionsMax);
    regions[update.id].update(update, logFlags);
    followObject();

    const bool shiftMap = context.inputMode == PixelEngine::SHIFTMAP;
    const SceneInfo::Frame measured = {
        .intent = intent,
        .info = frame,
        .regions = regions,
        .objectStability = static_cast<float>(objectSizeStability_) / 256,
        .biasScale = update.biasScale,
        .flare = regions[0].flare * 16,
        .weighted = context.params.miniMap.enabled != 0 && weightMapEnabled,
        .memory = histoIIRoverride};
    const int wanted = percentile(intent, frame, shiftMap);
    sceneInfo[0].update(measured, {.measure = 0,
                                   .percentile = wanted,
                                   .removeNoise = false,
                                   .adaptive = true,
                                   .lowLightBias = !shiftMap});
    // Without a shift map this one isn't adaptive, and so its bins have a fixed memory of 15
    // frames unless histoIIRoverride says otherwise.
    sceneInfo[1].update(measured, {.measure = 1,
                                   .percentile = wanted,
                                   .removeNoise = true,
                                   .adaptive = shiftMap,
                                   .lowLightBias = !shiftMap});
    // SceneInfo::update overwrites the whole of defocus, so the flag has to be set after it.
    sceneInfo[1].defocus.corrhisto = agree(sceneInfo[1].all.accumulated);
    updateInFocusROI();
}

/// What was measured before the lens has moved is that much nearer, or farther.
void Scene::followLens(int focusPosition) {
    const int before = sceneInfo[0].focusPos;
    if (before == -1 || before == focusPosition) return;
    const auto delta = static_cast<float>(focusPosition - before);
    for (Region& region : regions)
        if (region.active) region.applyDefocus(delta);
    // A lens that goes from 400 to 420 leaves a tile at +30 only 10 to go, so the histograms move
    // by -20, which is five bins.
    for (SceneInfo& info : sceneInfo)
        for (SceneInfo::Spread* const spread : {&info.all, &info.inner})
            spread->accumulated.offset(-delta);
}

void Scene::followObject() {
    const Region* largest = nullptr;
    for (const Region& region : regions)
        if (region.active && class_of(region.roiType) == OBJECT_CLASS &&
            area(region.roi) > (largest != nullptr ? area(largest->roi) : 0))
            largest = &region;
    if (largest == nullptr) {
        objectSizeSmoothed_ = {};
        objectSizeStability_ = 0;
        return;
    }
    // Starting at 256 gives the ratio of the areas in 256ths. The products need 64 bits: 256 *
    // 4000 * 3000 is beyond 32.
    std::int64_t smaller = 256, larger = 1;
    for (const auto axis : axes) {
        const std::int32_t size = largest->roi.size.*axis;
        std::int32_t& smoothed = objectSizeSmoothed_.*axis;
        // One sixteenth of the new size enters per frame. The smoothed size starts at 0, so a new
        // object counts as unsteady at first: 1600 pixels square gives 100, and a stability of 1
        // out of 256. Rounding down stops the growth up to 15 pixels short of a constant size.
        smoothed = (smoothed * 120 + size * 8) >> 7;
        smaller *= std::min(smoothed, size);
        larger *= std::max(smoothed, size);
    }
    objectSizeStability_ = static_cast<int>(smaller / larger);
}

void Scene::updateInFocusROI() {
    Region& main = regions[0];
    inFocusRoi = {.roi = {}};
    if (!main.active) return;
    const Rect& all = main.sensorRect;
    // An object counts as sharp as a whole; elsewhere just the tiles found most in focus do.
    const Rect sharp = class_of(main.roiType) == OBJECT_CLASS
                           ? all
                           : main.getSensorRectForTiles(main.findMostInFocus().tileRect);
    inFocusRoi.roiType = main.roiType;
    inFocusRoi.roi = all.intersected(main.clipRect);
    inFocusRoi.inFocus = sharp.intersected(inFocusRoi.roi);
}

void Scene::info(std::size_t channel) const {
    for (const Region& region : regions)
        if (region.active) region.info(channel, indexOf(region));
}

} // namespace PDAF
