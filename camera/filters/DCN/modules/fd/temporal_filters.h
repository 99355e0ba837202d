#pragma once

#include "camera/records/faces/detector_results.h"

/// Smooths by level and trend.
struct FwDetectorDblExpTemporalFilter {
    enum State : std::uint32_t { empty, one_sample, running };

    float alpha = 0.5f, beta = 0.5f;
    std::uint32_t state = empty;
    float level = 0, trend = 0;

    float filter(float sample);
    void Restart() { state = empty; }

    sCIspFwDetectorTemporalFilterCheckpoint Checkpoint() const { return {state, level, trend}; }
    /// The host keeps checkpoints. What isn't a number would stay for as long as the face.
    void Resume(const sCIspFwDetectorTemporalFilterCheckpoint& from);
};

/// For angles in degrees, which it returns from `lowerBound` on.
struct FwDetectorDblExpTemporalDegreeAngleFilter : FwDetectorDblExpTemporalFilter {
    float lowerBound = -180;

    float filter(float angle);
};

/// An older result than this, in time codes, belongs to another face.
inline constexpr std::uint64_t fwDetectorLongestGap = 600'000;
