#pragma once
// How the detectors' results look in the log, and whether two of them are the same, for self-tests.

#include "camera/records/faces/detector_results.h"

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

/// How a self-test's line begins.
inline const char* detector_verdict(bool isGood) {
    return isGood ? "\033[32mPass\033[39m" : "\033[31mFail\033[39m";
}

/// The text of a status's lowest bit.
inline const char* kvzEngagementStatusStrRepFirstMatch(std::uint32_t status) {
    constexpr const char* texts[] = {"NoFace",  "Close",  "TooFar",  "PoseOfR", "NoAttn",
                                     "FaceOcc", "CamObs", "FaceFov", "3DObs"};
    if (status == 0) return "Success";
    const auto lowest = static_cast<std::size_t>(std::countr_zero(status));
    return lowest < std::size(texts) ? texts[lowest] : "N/A";
}
