// What was found in a picture, from frame to frame.

#include "camera/filters/Algorithm/PDAF/axes.h"
#include "camera/filters/Algorithm/PDAF/roimanager/ROIManager.h"
#include "camera/records/focus_pixels/curve.h"
#include "pellum/check.h"

#include <cmath>
#include <tuple>

namespace PDAF {
namespace {

/// How long an object must have been there to count. Curves go by how much of it, in percent, is
/// where it was in the last frame.
struct ObjectTracking {
    int confirmCount, countLimit;
    CurvePoint smoothing[5]; ///< the weight of where it was against where it is
    CurvePoint countDelta[5];
};
// At full overlap the count rises by 10 a frame, so an object seen first with 0 is confirmed in
// its sixth frame. From the limit of 150 it can lose 5 a frame for 20 frames and still count.
constexpr ObjectTracking usual = {50,
                                  150,
                                  {{0, 0}, {25, 0}, {50, 1}, {75, 4}, {100, 8}},
                                  {{0, -5}, {25, -5}, {50, -5}, {75, 5}, {100, 10}}};
/// A photo can't wait.
constexpr ObjectTracking photo_face = {0,
                                       1,
                                       {{0, 0}, {25, 0}, {50, 0}, {75, 1}, {100, 2}},
                                       {{0, 1}, {25, 1}, {50, 1}, {75, 1}, {100, 1}}};

// The check keeps category and intent within the tuning tables that are indexed by them.
const ObjectTracking& tracking(Intent intent, RoiType type) {
    PELLUM_CHECK_TEXT(ASSERT, "false", category_of(type) < 4 && intent <= PHOTO);
    return intent == PHOTO && category_of(type) == 0 ? photo_face : usual;
}

/// Percent of the mean of their areas.
int overlap(const Rect& a, const Rect& b) {
    // Two areas of 10000 that share 5000 give 50. An area of 2000 inside one of 10000 gives only
    // 33, so a change of size counts as well as a move. The divisor is at least 1 for empty
    // rectangles.
    const auto u32 = [](const Rect& it) { return static_cast<std::uint32_t>(area(it)); };
    return static_cast<int>(u32(a.intersected(b)) * 100 / std::max((u32(a) + u32(b)) / 2, 1u));
}

/// Goes on with what was known about an object.
void follow(const ObjectTracking& how, const ROIManager::TrackedRoi& old, int percent,
            ROIManager::TrackedRoi& now) {
    const auto overlapped = static_cast<float>(percent);
    const int count = old.trackCount + static_cast<int>(EstimateCurve(how.countDelta, overlapped));
    const int weight = static_cast<int>(EstimateCurve(how.smoothing, overlapped));
    now.trackCount = std::clamp(count, 0, how.countLimit);
    for (const auto part : {&Rect::start, &Rect::size})
        for (const auto axis : axes) {
            std::int32_t& value = now.rect.*part.*axis;
            // With a weight of 8, an edge that goes from 100 to 109 is put at 101. A weight of 0
            // takes the new place as it is.
            value = (value + old.rect.*part.*axis * weight) / (weight + 1);
        }
}

int diagonal(int x, int y) {
    return static_cast<int>(std::sqrt(static_cast<float>(x * x + y * y)));
}

/// Whether an object is large enough for its distance from the middle, and enough of it is seen.
bool fits(const FocusTuning::ObjectSize& limits, const Rect& visible, const Rect& object) {
    Rect rect = visible;
    if (limits.visibleScale != 128)
        for (const auto axis : axes)
            resize(rect.start.*axis, rect.size.*axis, limits.visibleScale * (rect.size.*axis) >> 7);
    // Without a visible part there is nothing to compare with, and whole would be 0 as a divisor.
    if (rect.isEmpty()) return true;

    const auto middle = [](const Rect& it, std::int32_t Vector2::*axis) {
        return it.start.*axis + it.size.*axis / 2;
    };
    const int whole = diagonal(rect.size.x, rect.size.y);
    const int distance = diagonal(middle(object, &Vector2::x) - middle(rect, &Vector2::x),
                                  middle(object, &Vector2::y) - middle(rect, &Vector2::y));
    // Sizes are in thousandths of the visible diagonal, distances in thousandths of half of it, so
    // a corner is at 1000. In 4000 by 3000 pixels, an object of 400 by 300 has size 100, and one
    // 1250 from the middle has distance 500.
    const int relSize = diagonal(object.size.x, object.size.y) * 1000 / whole;
    const auto relDistance = static_cast<float>(distance * 2000 / whole);
    const int minSize = std::max(static_cast<int>(EstimateCurve(limits.minSizeCurve, relDistance)),
                                 static_cast<int>(limits.minSizeCurve[0].y));
    // Slack loosens both tests in 256ths: 64 lowers a minimum size of 100 to 75.
    const int factor = 256 - limits.slack;
    if (relSize < factor * minSize >> 8) return false;
    const auto size = static_cast<std::uint32_t>(area(object)),
               inside = static_cast<std::uint32_t>(area(object.intersected(rect)));
    return inside >= (size * limits.minInside >> 8) * static_cast<std::uint32_t>(factor) >> 8;
}

} // namespace

// Each new object takes over the count and smoothed place of the old one of its type that it
// overlaps most; without an overlap it starts at 0. The old list is read until the end, so results
// are collected apart from it. An empty input forgets all objects.
void ROIManager::setObjects(std::span<const Roi> rois) {
    TrackedRoi found[objectsMax];
    if (!rois.empty()) {
        // What exceeds the list is dropped in the caller's order, before the sorting.
        rois = rois.first(std::min(rois.size(), std::size(found)));
        for (std::size_t k = 0; k < rois.size(); ++k) {
            TrackedRoi& now = found[k];
            static_cast<Roi&>(now) = rois[k];
            const TrackedRoi* best = nullptr;
            int most = 0;
            for (const TrackedRoi& old : objects)
                if (const int percent = old.type == now.type ? overlap(old.rect, now.rect) : 0;
                    percent > most) {
                    best = &old;
                    most = percent;
                }
            const ObjectTracking& how = tracking(intent, now.type);
            if (best != nullptr) follow(how, *best, most, now);
        }
        // Sorting comes after follow(), because smoothing changes the areas.
        std::sort(found, found + rois.size(), [](const Roi& a, const Roi& b) {
            return std::tuple(category_of(a.type), -area(a.rect)) <
                   std::tuple(category_of(b.type), -area(b.rect));
        });
        for (TrackedRoi& object : found) {
            object.confirmed = !object.rect.isEmpty() &&
                               object.trackCount >= tracking(intent, object.type).confirmCount;
            // This discards earlier rejections, so applyObjectSizeConstraint has to run again
            // after each call.
            object.rejected = !object.valid;
        }
    }
    std::ranges::copy(found, objects);
}

void ROIManager::applyObjectSizeConstraint(const FocusTuning& tuning) {
    for (TrackedRoi& object : objects) {
        if (object.type == RoiType::NOTSET) break;
        if (!object.confirmed || object.rejected) continue;
        const auto& limits = tuning.objectSize[category_of(object.type)][intent];
        // The special area shuts a category out for this intent, whether or not sizes are checked.
        // A rejection is only ever added here, not taken back.
        object.rejected = limits.minArea == FocusTuning::ObjectSize::never ||
                          (limits.sizeCheck != 0 && !fits(limits, visibleRect, object.rect));
    }
}

} // namespace PDAF
