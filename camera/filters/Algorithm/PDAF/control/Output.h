#pragma once
// What phase detection has to say after a frame.

#include "camera/filters/Algorithm/PDAF/FrameInfo.h"
#include "camera/filters/Algorithm/PDAF/scene/findings.h"
#include "camera/records/focus/pdaf_result.h"

namespace PDAF {

struct Output {
    static constexpr std::uint16_t noControl = 0xFFFF;

    Status status = Status::NONE;
    FrameInfo frameInfo = {};

    // Where the lens should go, and how.
    float rateFactor = 0;
    std::int32_t focusPos = 0, focusPosGoal = 0;
    float target = 0;
    std::int32_t levelFloor = 0, level = 0;
    std::uint16_t controlFlag = noControl;
    CurvePoint outputCurve[8] = {};

    std::uint32_t validPercent = 0, fixedPercent = 0;
    bool focusStable = false, forcedTrigger = false;
    bool available = false; ///< there was enough to see
    std::uint8_t searchPositions[32] = {};
    std::int16_t searchPosCount = 0;
    bool muteFocusHint = false, marginal = false;

    // The controller leaves these to the channel.
    std::uint32_t workload = 0; ///< tiles
    bool shiftMapExpected = false, flowEnabled = false, corrEnabled = false,
         shiftMapEnabled = false;
    std::uint8_t avgWorkload = 0;
    InFocusRoi inFocusRoi;
};

} // namespace PDAF
