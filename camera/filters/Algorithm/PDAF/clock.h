#pragma once

#include "camera/common/SysUtil.h"

namespace PDAF {

/// A time code in milliseconds, or in other parts of a second; 0 while nobody knows its rate.
inline std::uint64_t time_of(std::uint64_t timeCode, std::uint64_t perSecond = 1000) {
    const std::uint32_t frequency = IspTimestampFrequency();
    return frequency != 0 ? timeCode * perSecond / frequency : 0;
}
inline std::uint64_t milliseconds() { return time_of(IspTimeCodeGet()); }
inline std::uint64_t microseconds() { return time_of(IspTimeCodeGet(), 1'000'000); }

} // namespace PDAF
