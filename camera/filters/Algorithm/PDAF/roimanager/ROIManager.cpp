/*
 * Chooses the regions for phase detection and the window that has to be measured for them. A tap
 * that can be seen wins alone; otherwise objects of a single category are taken, with the default
 * region added where there are none or the tuning asks for it. The result is sorted and handed to
 * FitRoisToLimits, which may drop regions from the end. Objects must already be in the order that
 * setObjects leaves, with their confirmed and rejected flags up to date.
 */
#include "camera/filters/Algorithm/PDAF/roimanager/ROIManager.h"

#include "camera/filters/Algorithm/PDAF/axes.h"
#include "camera/filters/Algorithm/PDAF/roimanager/fit.h"
#include "pellum/check.h"

#include <tuple>

namespace PDAF {

int ROIManager::get(const FocusTuning& tuning, unsigned int afeIndex, const Rect& clipRectMax,
                    std::span<Roi> rois, Rect& clipRectRequest) const {
    PELLUM_CHECK_TEXT(PRE, "maxCount > 0", !rois.empty());
    const auto& [maxX, maxY, step] = tuning.afeTuning[afeIndex];
    // An axis without a limit gets no margin either; FitRoisToLimits relies on this to recognise
    // such an axis.
    const WindowLimits limits = {{maxX, maxY}, {maxX != 0 ? step : 0, maxY != 0 ? step : 0}};
    const auto fitted = [&](std::size_t count) {
        clipRectRequest = clipRectMax;
        if (maxX == 0 && maxY == 0) return static_cast<int>(count);
        return FitRoisToLimits(clipRectMax, limits, rois.first(count), clipRectRequest);
    };

    // A tap outside the clip rectangle is passed over, and the objects get their turn.
    if (!tapSlot.rect.isEmpty()) {
        const Rect seen = tapSlot.rect.intersected(clipRectMax);
        if (!seen.isEmpty()) {
            rois[0] = tapSlot;
            rois[0].rect = seen;
            return fitted(1);
        }
    }

    // Objects of one category, unless they are much smaller than its largest.
    std::size_t count = 0;
    int category = -1;
    std::uint32_t firstArea = 0;
    for (const TrackedRoi& object : objects) {
        if (object.type == RoiType::NOTSET || count == rois.size()) break;
        if ((objectCategoryMask >> category_of(object.type) & 1) == 0) continue;
        // A category none of whose objects was kept doesn't end the search; the next one is tried.
        if (category != category_of(object.type) && count != 0) break;
        category = category_of(object.type);
        if (!object.confirmed || object.rejected) continue;
        const Rect seen = object.rect.intersected(clipRectMax);
        const auto size = static_cast<std::uint32_t>(area(seen)),
                   whole = static_cast<std::uint32_t>(area(object.rect));
        // The visible part must be at least a third of the object and reach the tuned area. After
        // a first object of 30000 pixels, those below 9900 are left out.
        const int minArea = tuning.objectSize[category][intent].minArea;
        if (size == 0 || size < whole / 3 || static_cast<int>(size) < minArea ||
            size < firstArea * 33 / 100)
            continue;
        if (firstArea == 0) firstArea = size;
        rois[count++] = {.type = object.type, .rect = seen, .valid = object.valid};
    }

    // The category is still -1 if no object was looked at, so count has to be tested first.
    if (count == 0 || tuning.objectSize[category][intent].withDefault != 0) {
        // In a full list the last object gives way to the default region.
        count = std::min(count, rois.size() - 1);
        rois[count++] = getDefault(tuning.roiSize[0], tuning.roiSize[1], clipRectMax);
    }
    // The default class has the lowest number and so comes first, as FitRoisToLimits demands.
    std::sort(rois.begin(), rois.begin() + static_cast<std::ptrdiff_t>(count),
              [](const Roi& a, const Roi& b) {
                  return std::tuple(class_of(a.type), category_of(a.type), -area(a.rect)) <
                         std::tuple(class_of(b.type), category_of(b.type), -area(b.rect));
              });
    return fitted(count);
}

ROIManager::Roi ROIManager::getDefault(const Vector2& minSize, const Vector2& maxSize,
                                       const Rect& clipRect) const {
    Rect rect = defaultSlot.rect;
    if (!rect.isEmpty()) {
        for (const auto axis : axes) {
            std::int32_t &start = rect.start.*axis, &size = rect.size.*axis;
            if (maxSize.*axis != 0 && size > maxSize.*axis)
                resize(start, size, maxSize.*axis);
            else if (size < minSize.*axis)
                resize(start, size, minSize.*axis);
        }
        rect = rect.intersected(clipRect);
    }
    // Either there is no default rectangle or it lies outside. clipRect must not be empty, or this
    // fails too.
    if (rect.isEmpty()) {
        constexpr Vector2 usual = {1024, 768};
        rect = clipRect;
        for (const auto axis : axes)
            resize(rect.start.*axis, rect.size.*axis, usual.*axis);
        rect = rect.intersected(clipRect);
    }
    PELLUM_CHECK(ASSERT, !rect.isEmpty());
    Roi it = defaultSlot;
    it.rect = rect;
    return it;
}

} // namespace PDAF
