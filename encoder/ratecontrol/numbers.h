#pragma once

#include <cmath>
#include <cstdint>

// Float to integer, toward zero. The processors disagree about values that do not fit, and the
// language leaves them open: here they saturate, and not-a-number gives 0.
inline int32_t toInteger(double value) {
    if (std::isnan(value)) return 0;
    if (value <= INT32_MIN) return INT32_MIN;
    if (value >= INT32_MAX) return INT32_MAX;
    return static_cast<int32_t>(value);
}

inline uint32_t toUnsigned(double value) {
    if (!(value > 0)) return 0;
    if (value >= UINT32_MAX) return UINT32_MAX;
    return static_cast<uint32_t>(value);
}
