/*
 * Fits regions into one window of limited size, changing their rectangles where needed. The window
 * starts around the first region and grows over the following ones until one would exceed a limit.
 * A default region ahead of objects is left out of this and centred on their window afterwards, so
 * it never costs an object its place.
 */
#include "camera/filters/Algorithm/PDAF/roimanager/fit.h"

#include "camera/filters/Algorithm/PDAF/axes.h"
#include "pellum/check.h"

namespace PDAF {
namespace {

Rect grown(const Rect& rect, Vector2 by) {
    return {{rect.start.x - by.x, rect.start.y - by.y},
            {rect.size.x + 2 * by.x, rect.size.y + 2 * by.y}};
}

/// The window around the first region. A default region may fill it up to the edges.
Rect window_around(const WindowLimits& limits, ROIManager::Roi& roi) {
    const bool isDefault = roi.type == RoiType::DEFAULT;
    Rect& rect = roi.rect;
    Rect window = grown(rect, limits.step);
    for (const auto axis : axes) {
        const int limit = limits.size.*axis, step = limits.step.*axis;
        if (limit == 0) continue;
        // With a limit of 1000 and a step of 50, an object 1200 long from 100 on shrinks to 900
        // from 250 on, in a window of 1000 from 200 on. A default region would keep 1000 and have
        // no margin.
        const int most = isDefault ? limit : limit - 2 * step;
        std::int32_t &start = rect.start.*axis, &size = rect.size.*axis;
        if (size > most) {
            start = (2 * start + size - most) / 2;
            size = most;
        }
        const int extent = std::min(size + 2 * step, limit);
        window.start.*axis = (2 * start + size - extent) / 2;
        window.size.*axis = extent;
    }
    return window;
}

} // namespace

int FitRoisToLimits(const Rect& clipRectMax, const WindowLimits& limits,
                    std::span<ROIManager::Roi> rois, Rect& clipRectRequest) {
    PELLUM_CHECK_TEXT(PRE, "count >= 1", !rois.empty());
    const bool withDefault = rois.size() > 1 && rois[0].type == RoiType::DEFAULT;
    const std::size_t first = withDefault ? 1 : 0;
    Rect window = {};
    std::size_t newCount = first;
    for (; newCount < rois.size(); ++newCount) {
        ROIManager::Roi& roi = rois[newCount];
        const bool isDefault = roi.type == RoiType::DEFAULT;
        PELLUM_CHECK_TEXT(PRE, "roiType != PDAF::RoiType::NOTSET", roi.type != RoiType::NOTSET);
        PELLUM_CHECK(PRE, !isDefault || newCount == 0);
        if (newCount == first) {
            window = window_around(limits, roi).intersected(clipRectMax);
            continue;
        }
        const Rect both = window.unifyWithRect(grown(roi.rect, limits.step));
        const auto exceeds = [](int size, int limit) { return limit != 0 && size > limit; };
        // The first region that doesn't fit ends the list, even if a later one would, because the
        // caller gets a count of leading entries.
        if (exceeds(both.size.x, limits.size.x) || exceeds(both.size.y, limits.size.y)) break;
        window = both;
    }

    if (withDefault) { // it moves to where the objects are
        Rect& rect = rois[0].rect;
        for (const auto axis : axes) {
            const int inner = limits.size.*axis - 2 * limits.step.*axis;
            // Zero here is an axis without limit and margin: the default region stays as it is.
            if (inner == 0) continue;
            std::int32_t& size = rect.size.*axis;
            // Both the window and the default region with its margin are within the limit, and
            // they share a middle. Their union is therefore no larger than the limit.
            size = std::min(size, inner);
            rect.start.*axis = (window.start.*axis + window.end().*axis - size) / 2;
        }
        rect = rect.intersected(clipRectMax);
        window = window.unifyWithRect(grown(rect, limits.step));
    }
    // Margins can reach beyond the frame.
    clipRectRequest = window.intersected(clipRectMax);
    return static_cast<int>(newCount);
}

} // namespace PDAF
