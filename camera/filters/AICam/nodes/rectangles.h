#pragma once
// Boxes that a network has proposed, and how many become few.

#include <cstdint>

struct AcDetV1Rect {
    float x1, y1, x2, y2;
    std::uint32_t category;
    union {
        float rank; ///< until merging: small for a good score near the default box
        std::uint32_t mergeCount;
    };
    float score, roll, yaw;

    float Width() const { return x2 > x1 ? x2 - x1 : 0; }
    float Height() const { return y2 > y1 ? y2 - y1 : 0; }
    float Area() const { return Width() * Height(); }
};
static_assert(sizeof(AcDetV1Rect) == 36);

float Intersection(const AcDetV1Rect& a, const AcDetV1Rect& b);
/// The intersection's share of the union.
float Iou(const AcDetV1Rect& a, const AcDetV1Rect& b);

void SortByRank(AcDetV1Rect* rects, std::uint32_t count);       ///< best first
void SortByScore(AcDetV1Rect* rects, std::uint32_t count);      ///< highest first
void SortByMergeCount(AcDetV1Rect* rects, std::uint32_t count); ///< largest first

// Each answers how many remain. Their order stays.

/// Joins rectangles with those near them, weighted by their scores.
std::uint32_t acDetV1RectWeightedMerge(AcDetV1Rect* rects, std::uint32_t count, float threshold,
                                       float distanceWeight);
/// Sorts by score, and drops what overlaps a better one.
std::uint32_t acNonMaxSuppression(AcDetV1Rect* rects, std::uint32_t count, float threshold);
/// Drops small ones that lie in a larger one with a better score.
std::uint32_t acDetV1RectSmallRectSuppression(AcDetV1Rect* rects, std::uint32_t count,
                                              float overlapThreshold, float areaRatio);
/// Drops those that few candidates agreed on, beside one that many did.
std::uint32_t acDetV1RectLowMergeCountSuppression(AcDetV1Rect* rects, std::uint32_t count,
                                                  float iouThreshold, std::uint32_t gap,
                                                  std::uint32_t minCount);
