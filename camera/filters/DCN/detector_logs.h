#pragma once
// How the detectors' results look in the log, and whether two of them are the same, for self-tests.

#include "camera/records/detector_results.h"

#include <bit>
#include <iterator>

// They speak from a debug level of 50 on; the first also at 0, into the log, and at 1, on the
// console.
void LogFDResult(const sCIspFwDetectorFace& face, int level);
void LogADResult(const sCIspFwDetectorADResults& results, int level);
void LogODResult(const sCIspFwDetectorOdResults& results, int level);

// 0: within a thousandth. Otherwise the log says what differs.
int compareFDResult(const sCIspFwDetectorFDResults& results,
                    const sCIspFwDetectorFDResults& reference);
int compareADResult(const sCIspFwDetectorADResults& results,
                    const sCIspFwDetectorADResults& reference);
int compareODResult(const sCIspFwDetectorOdResults& results,
                    const sCIspFwDetectorOdResults& reference);

/// The text of a status's lowest bit.
inline const char* kvzEngagementStatusStrRepFirstMatch(std::uint32_t status) {
    constexpr const char* texts[] = {"NoFace",  "Close",  "TooFar",  "PoseOfR", "NoAttn",
                                     "FaceOcc", "CamObs", "FaceFov", "3DObs"};
    if (status == 0) return "Success";
    const auto lowest = static_cast<std::size_t>(std::countr_zero(status));
    return lowest < std::size(texts) ? texts[lowest] : "N/A";
}

/// The frames since a channel has started, for LogFDFrameProfile().
struct FDStatistics {
    std::uint64_t firstFrameTime = 0, lastDoneTime = 0, lastSubmission = 0; ///< time codes
    std::uint32_t frames = 0, completions = 0;
    std::uint64_t postProcessingSum = 0, latencySum = 0, networkSum = 0, frameSum = 0;
};
/// How long each step of a frame has taken.
struct FDFrameTimes {
    std::uint32_t frameId = 0;
    std::uint64_t start = 0, end = 0, networkStart = 0, networkEnd = 0, judged = 0; ///< time codes
};
void LogFDFrameProfile(const FDFrameTimes& frame, const FDStatistics& statistics, int level);
