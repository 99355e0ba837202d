#pragma once
// How the detector of key points is set for the frames to come, so that each tile has some hundreds
// of them and the strongest one's magnitude just fits its word.

#include "camera/records/faces/detection.h"

struct sKeypointState {
    std::uint32_t configId = 0; ///< of the last setting that algorithm control has been given
    std::uint32_t printOnce = 0;
    bool resetThresh = false;
    std::uint32_t magLow = 200, magHigh = 450; ///< where the largest magnitude may be
    std::int32_t forcedResponseShift = -1, forcedKeyOutShift = -1; ///< -1: none
    std::uint32_t fixedThreshold = 1000;
    bool fixedThresholdOn = false;
    bool displayEnable = false;
    bool adaptiveOn = false;       ///< thresholds and the response's shift
    bool keyOutShiftAdapt = false; ///< the magnitude's shift
};

namespace keypoint {

/// All but the identifier.
sKeypointSetting adapt(const sKeypointState& state, const sVisionKeypointOutput& found,
                       std::uint32_t maxMag);

} // namespace keypoint
