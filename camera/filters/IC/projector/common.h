/*
 * Gives the projector's methods error messages, and traces that print if their controlWord bit is
 * set. The macros use filter_ and Has(), so they need a CProjectorControl member around them.
 */
#pragma once
// What the files of the projector's control share.

#include "camera/filters/IC/core/common.h"

#define PROJECTOR_ERROR(...) static_cast<void>(PELLUM_ERROR(filter_.debugLevel_, __VA_ARGS__))
#define PROJECTOR_TRACE(option, ...)                                                               \
    (Has(option) ? static_cast<void>(CLogger::Print(__VA_ARGS__)) : void())
// Expands to five arguments, so `mode` is evaluated five times.
#define PROJECTOR_CURRENTS(mode)                                                                   \
    mode.low.current, mode.high.current, mode.flood.current, mode.fourth.current, mode.fifth.current

namespace ic {

inline constexpr u32 usual_level = 0xFF, cold_level = 0xCC;

} // namespace ic

inline bool CProjectorControl::Has(Option option) const {
    return filter_.projector.controlWord & option;
}
