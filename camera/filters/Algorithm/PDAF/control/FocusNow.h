#pragma once
// A request for a sharp picture, as phase detection sees it.

#include "camera/filters/Algorithm/PDAF/FrameInfo.h"

namespace PDAF {

struct PDAFCommandFocusNow {
    enum Mode : std::uint32_t { CONTINUOUS, LOCK_WHEN_DONE };
    /// The tag of those that no host has asked for.
    static constexpr std::uint32_t ownTag = 0xDEADBEEF;

    std::uint32_t commandTag = ownTag;
    Mode focusingMode = CONTINUOUS;
    FocusMethod focusMethods[2] = {FocusMethod::PDAF, FocusMethod::CBAF_ONESHOT};
    std::uint8_t lensMotionSpeedHint = 9;
    // Only for a lock.
    std::uint32_t timeLimit = 0;       ///< ms; then it locks wherever the lens is
    std::uint32_t minScanCoverage = 0; ///< percent of 128 tiles
    // For both.
    std::uint32_t minOnTargetDurationToBeStable = 66; ///< ms

    void print() const;
};

} // namespace PDAF
