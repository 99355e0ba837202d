#pragma once
// How often a loop has missed the device's motion, and why. The filter that brings the motion says
// whether it does, and prints this.

#include <cstdint>

struct MotionGaps {
    std::uint32_t noMotionData = 0;
    std::uint32_t noMcStarted = 0;              ///< of those: nobody had started the filter
    std::uint32_t noInstanceDuringChecking = 0; ///< or there was none
    const std::uint32_t* captures = nullptr;    ///< under way; null: there is no filter

    static MotionGaps instance;

    /// Answers the captures that are under way.
    std::uint32_t Count() {
        ++noMotionData;
        if (captures == nullptr) ++noInstanceDuringChecking;
        const std::uint32_t count = captures != nullptr ? *captures : 0;
        if (captures != nullptr && count == 0) ++noMcStarted;
        return count;
    }
};

inline MotionGaps MotionGaps::instance;
