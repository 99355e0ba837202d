#pragma once

#include "camera/common/SysUtil.h"
#include "camera/controller/helpers.h"

namespace camera {

/// A time code as the controller's lines show it.
inline double seconds(std::uint64_t timeCode) {
    return quotient(static_cast<double>(timeCode), IspTimestampFrequency());
}

} // namespace camera
