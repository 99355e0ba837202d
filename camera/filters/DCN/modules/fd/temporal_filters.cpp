/*
 * Smooths samples by a level and a trend. The variant for angles first shifts a sample by whole
 * turns to within 180 degrees of the level, uses the same filter, and then brings the result into
 * the one turn that starts at the lower bound.
 */
#include "camera/filters/DCN/modules/fd/temporal_filters.h"

#include <cmath>

float FwDetectorDblExpTemporalFilter::filter(float sample) {
    if (state == empty) {
        level = sample, trend = 0, state = one_sample;
        return sample;
    }
    const float next = alpha * sample + (1 - alpha) * (level + trend);
    // The second sample has no older trend to blend with: 0 and then 10 at alpha 0.5 give level 5
    // and trend 5.
    trend = state == one_sample ? next - level : beta * (next - level) + (1 - beta) * trend;
    level = next, state = running;
    return next;
}

void FwDetectorDblExpTemporalFilter::Resume(const sCIspFwDetectorTemporalFilterCheckpoint& from) {
    const bool isSound = std::isfinite(from.level) && std::isfinite(from.trend);
    // A level or trend that isn't finite discards the whole checkpoint, and the next sample starts
    // anew.
    state = isSound ? from.state : empty;
    level = isSound ? from.level : 0, trend = isSound ? from.trend : 0;
}

namespace {

/// Less whole turns.
float rest_of_turns(float degrees) { return static_cast<float>(std::fmod(double{degrees}, 360.0)); }

} // namespace

float FwDetectorDblExpTemporalDegreeAngleFilter::filter(float angle) {
    // The short way from the level.
    if (angle - level > 180) {
        angle = rest_of_turns(angle - level) + level;
        if (angle - level > 180) angle -= 360;
    } else if (level - angle > 180) {
        angle = level - rest_of_turns(level - angle);
        if (level - angle > 180) angle += 360;
    }
    const float smoothed = FwDetectorDblExpTemporalFilter::filter(angle);
    if (smoothed - lowerBound >= 360) return rest_of_turns(smoothed - lowerBound) + lowerBound;
    // With a bound of -180, -190 becomes -180 + 360 - 10 = 170.
    if (lowerBound > smoothed) return lowerBound + 360 - rest_of_turns(lowerBound - smoothed);
    return smoothed;
}
