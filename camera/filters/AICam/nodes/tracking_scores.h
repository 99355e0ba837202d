#pragma once
// Where a followed face has moved, from the scores of the places in its search window.

#include "camera/filters/AICam/nodes/views.h"

#include <limits>

namespace tracking {

inline constexpr std::uint32_t map_size = 23, upsampled_size = 89;
inline constexpr std::uint32_t map_stride = 4; ///< pixels of the search window from score to score
inline constexpr std::uint32_t upsampling = 4; ///< between two of them

/// In a map: the first, where several are equal. Lower than any score when none is a number.
struct Peak {
    float score = -std::numeric_limits<float>::infinity();
    std::uint32_t row = 0, column = 0;
};

struct Maps {
    float scores[map_size][map_size];
    float upsampled[upsampled_size][upsampled_size];
};

/// Scales the scores to a sum of 1, and prefers the middle, which lies (dx, dy) away from the
/// map's.
void acTrkV1ScoreNormalizeApplyPenalty(Maps& maps, int dx, int dy);
Peak FindPeak(const Maps& maps);
/// Below it, the face is lost.
float acTrkV1ScoreKillThreshold(const Maps& maps, const Peak& peak);
/// How far the face is from the middle, in pixels of the search window.
struct Shift {
    float x, y;
};
Shift FindShift(Maps& maps, const Peak& peak);

} // namespace tracking
