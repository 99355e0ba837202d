#pragma once
// What phase detection tells the autofocus filter after each frame.

#include "camera/records/focus/messages.h"

#include <cstddef>
#include <cstdint>

namespace PDAF {

enum class Status : std::uint32_t { NONE, NO_DATA, TRACKING, PENDING, LOCKED };

/// A point of a tuning curve. They ascend in x.
struct CurvePoint {
    float x, y;
};

} // namespace PDAF

struct CPDAFResult {
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;
    using s16 = std::int16_t;
    /// What a buffer holds; the structure has padding behind it.
    static constexpr std::size_t payloadSize = 30318;

    std::uint64_t channel;
    PDAF::Status status;
    u32 frameNumber;
    /// The weight of earlier targets against this one. -1: start again from where the lens is.
    float rateFactor;
    u16 focusPos, focusPosGoal;
    float target;   ///< the lens position at which the scene is sharp
    s16 levelFloor; ///< the near range, and the shortest step outside it; 0: none
    s16 level;      ///< the longest step; 0: any
    u16 controlFlag;
    PDAF::CurvePoint outputCurve[8]; ///< the share of the way that a step goes, over that way
    u32 commandHeader[3];
    sAFFocusNow focusNow; ///< the host's command that the result was computed for
    u16 validPercent, fixedPercent;
    u8 focusStable, forcedTrigger;
    u8 searchPositions[32];
    s16 searchPosCount;
    u8 muteFocusHint, marginal;
    struct {
        u32 roiType, window;
        u32 roi[4], inFocus[4], spare[4]; ///< thousandths of the sensor's window
    } inFocusRoi;
    u8 debug[25912];   ///< its first 16 bits are 0 when there is none
    u8 focusMap[4144]; ///< its first byte is 0 when there is none
    u32 afeWindow[4];
    u16 afeVerticalMode;
};
static_assert(offsetof(CPDAFResult, target) == 24 && offsetof(CPDAFResult, outputCurve) == 36 &&
              offsetof(CPDAFResult, focusStable) == 148 &&
              offsetof(CPDAFResult, muteFocusHint) == 184 &&
              offsetof(CPDAFResult, inFocusRoi) == 188 && offsetof(CPDAFResult, debug) == 244 &&
              offsetof(CPDAFResult, focusMap) == 26156 &&
              offsetof(CPDAFResult, afeVerticalMode) + 2 == CPDAFResult::payloadSize);
