#pragma once

#include "arch/saturate.h"

#include <algorithm>

namespace PDAF::ISP {

/// To the nearest integer, halves away from zero.
inline int rounded_within(float value, int least, int most) {
    return std::clamp(arch::saturate<int>(value + (value < 0 ? -0.5f : 0.5f)), least, most);
}

} // namespace PDAF::ISP
