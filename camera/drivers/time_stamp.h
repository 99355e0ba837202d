#pragma once

#include "camera/common/SysUtil.h"

/// The ISP's time code in seconds, as the drivers' log lines show it.
inline double TimeCodeSeconds(std::uint64_t timeCode = IspTimeCodeGet()) {
    return static_cast<double>(timeCode) / (1000.0 * ISP_TIME_CODES_PER_MS);
}
