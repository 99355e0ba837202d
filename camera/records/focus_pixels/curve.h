#pragma once
// Tuning curves: straight between their points, and level beyond the first and the last.

#include "camera/records/focus/pdaf_result.h"

#include <algorithm>

namespace PDAF {

/// A curve has at least two points.
inline float EstimateCurve(const CurvePoint* points, std::size_t count, float x) {
    std::size_t k = 1;
    while (k < count - 1 && points[k].x <= x)
        ++k;
    const CurvePoint a = points[k - 1], b = points[k];
    if (b.x == a.x) return a.y;
    const float t = std::clamp((x - a.x) / (b.x - a.x), 0.0f, 1.0f);
    return t * b.y + (1 - t) * a.y;
}

template <std::size_t count>
float EstimateCurve(const CurvePoint (&points)[count], float x) {
    return EstimateCurve(points, count, x);
}

using LinearPoint = CurvePoint;
inline float LinearInterp(const LinearPoint* points, std::size_t count, float x) {
    return EstimateCurve(points, count, x);
}

} // namespace PDAF
