/*
 * Thins out a list of rectangles in place. The reducing functions walk from the front, let the
 * current rectangle take away later ones, close the gaps with std::remove_if and return the new
 * count, past which the array holds leftovers. As earlier ones win, order matters:
 * acNonMaxSuppression sorts by itself, acDetV1RectSmallRectSuppression asserts falling scores, and
 * the others use the order they are given. rank and mergeCount share storage, so ranks are gone
 * once acDetV1RectWeightedMerge has written its counts.
 */
#include "camera/filters/AICam/nodes/rectangles.h"

#include "camera/numerics/heapsort.h"
#include "pellum/check.h"

#include <algorithm>
#include <cmath>

namespace {

template <class After>
void sort(AcDetV1Rect* rects, std::uint32_t count, After) {
    // The callback has no captures, so After travels as a type and is made anew for a comparison.
    // It answers 1 if a belongs behind b and else 0, never a negative number.
    bmHeapsort(rects, count, sizeof(AcDetV1Rect), [](const void* a, const void* b) -> std::int32_t {
        return After{}(*static_cast<const AcDetV1Rect*>(a), *static_cast<const AcDetV1Rect*>(b));
    });
}

/// Lets each that remains take away later ones. `removes` may change its first rectangle.
template <class Removes>
std::uint32_t sift(AcDetV1Rect* rects, std::uint32_t count, Removes removes) {
    for (std::uint32_t i = 0; i < count; ++i) {
        // A rectangle that was taken away takes nothing away itself: if a removes b, a c that
        // overlaps only b stays. count shrinks here, which also ends the outer loop earlier.
        AcDetV1Rect* const end =
            std::remove_if(rects + i + 1, rects + count,
                           [&](const AcDetV1Rect& later) { return removes(rects[i], later); });
        count = static_cast<std::uint32_t>(end - rects);
    }
    return count;
}

} // namespace

float Intersection(const AcDetV1Rect& a, const AcDetV1Rect& b) {
    const float width = std::min(a.x2, b.x2) - std::max(a.x1, b.x1);
    const float height = std::min(a.y2, b.y2) - std::max(a.y1, b.y1);
    // Both sides need the test: rectangles apart in both directions, by 2 and 3, would otherwise
    // share an area of 6.
    return width > 0 && height > 0 ? width * height : 0;
}

float Iou(const AcDetV1Rect& a, const AcDetV1Rect& b) {
    const float both = Intersection(a, b), either = a.Area() + b.Area() - both;
    // Two empty rectangles have no union, and 0 / 0 would be no number.
    return either < 1.1920929e-7f ? 0 : both / either;
}

void SortByRank(AcDetV1Rect* rects, std::uint32_t count) {
    sort(rects, count, [](const AcDetV1Rect& a, const AcDetV1Rect& b) { return a.rank > b.rank; });
}
void SortByScore(AcDetV1Rect* rects, std::uint32_t count) {
    sort(rects, count,
         [](const AcDetV1Rect& a, const AcDetV1Rect& b) { return a.score < b.score; });
}
void SortByMergeCount(AcDetV1Rect* rects, std::uint32_t count) {
    sort(rects, count,
         [](const AcDetV1Rect& a, const AcDetV1Rect& b) { return a.mergeCount < b.mergeCount; });
}

std::uint32_t acDetV1RectWeightedMerge(AcDetV1Rect* rects, std::uint32_t count, float threshold,
                                       float distanceWeight) {
    for (std::uint32_t i = 0; i < count; ++i) {
        // Candidates are measured against this first rectangle and not against the growing mean,
        // so a group can't wander along a chain of neighbours.
        const AcDetV1Rect first = rects[i];
        const float width = first.Width(), height = first.Height(), side = std::min(width, height);
        float weight = 0, x = 0, y = 0, widths = 0, heights = 0;
        std::uint32_t merged = 0;
        const auto add = [&](const AcDetV1Rect& it) {
            weight += it.score;
            x += it.score * it.x1;
            y += it.score * it.y1;
            widths += it.score * it.Width();
            heights += it.score * it.Height();
            ++merged;
        };
        add(first);
        AcDetV1Rect* const end =
            std::remove_if(rects + i + 1, rects + count, [&](const AcDetV1Rect& it) {
                const float dx = (it.x1 + it.x2 - first.x1 - first.x2) / 2;
                const float dy = (it.y1 + it.y2 - first.y1 - first.y2) / 2;
                // Most candidates are far apart: no need of a root for them.
                const float reach = threshold * side / distanceWeight;
                // Overlap can only add to the distance, so beyond reach apart can't be below
                // threshold. Written as a negation, it also turns away a first rectangle without
                // width or height, before side divides.
                if (!(dx * dx + dy * dy < reach * reach)) return false;
                // Two squares of 40, 4 apart, with a distanceWeight of 1: 0.1 for the distance and
                // 1 - sqrt(0.818) = 0.096 for the overlap give 0.196. They must then share 32.2 in
                // width, and have 36.
                const float apart = std::sqrt(dx * dx + dy * dy) * distanceWeight / side +
                                    (1 - std::sqrt(Iou(first, it)));
                const float across = std::min(first.x2, it.x2) - std::max(first.x1, it.x1);
                const float down = std::min(first.y2, it.y2) - std::max(first.y1, it.y1);
                if (!(apart < threshold && std::max(across, 0.0f) >= width * (1 - apart) &&
                      std::max(down, 0.0f) >= height * (1 - apart)))
                    return false;
                add(it);
                return true;
            });
        count = static_cast<std::uint32_t>(end - rects);
        AcDetV1Rect& result = rects[i];
        result.x1 = x / weight;
        result.y1 = y / weight;
        result.x2 = result.x1 + widths / weight;
        result.y2 = result.y1 + heights / weight;
        result.mergeCount = merged;
    }
    return count;
}

std::uint32_t acNonMaxSuppression(AcDetV1Rect* rects, std::uint32_t count, float threshold) {
    SortByScore(rects, count);
    return sift(rects, count,
                [=](const AcDetV1Rect& a, const AcDetV1Rect& b) { return Iou(a, b) > threshold; });
}

std::uint32_t acDetV1RectSmallRectSuppression(AcDetV1Rect* rects, std::uint32_t count,
                                              float overlapThreshold, float areaRatio) {
    return sift(rects, count, [=](const AcDetV1Rect& a, const AcDetV1Rect& b) {
        PELLUM_CHECK_TEXT(ASSERT, "Input rects are not sorted!", a.score >= b.score);
        // The share is of b's own area, because Iou stays low for a small one inside a large one:
        // 10 by 10 in 100 by 100 has 0.01, but a share of 1.
        return b.Area() <= a.Area() * areaRatio && Intersection(a, b) / b.Area() > overlapThreshold;
    });
}

std::uint32_t acDetV1RectLowMergeCountSuppression(AcDetV1Rect* rects, std::uint32_t count,
                                                  float iouThreshold, std::uint32_t gap,
                                                  std::uint32_t minCount) {
    return sift(rects, count, [=](const AcDetV1Rect& a, const AcDetV1Rect& b) {
        // The gap is added to b, since a difference of unsigned counts could wrap. With a gap of
        // 3, a count of 8 removes 4 but not 5.
        return a.mergeCount > minCount && a.mergeCount > b.mergeCount + gap &&
               Iou(a, b) > iouThreshold;
    });
}
