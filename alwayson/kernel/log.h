#pragma once
// The hub's log, its ways to stop, and its clock. A place in the source is named by a module and a
// number that stays the same from build to build, since host tools look for them.

#include "alwayson/wire.h"
#include "arch/processor.h"
#include "kernel/devices/timebase.h"

#include <cstdint>

namespace OSPRY_level {
inline constexpr std::uint32_t information = 1, error = 3, debug = 7;
} // namespace OSPRY_level

/// Dropped unless the host is awake.
[[gnu::format(printf, 4, 5)]] void OSPRY_log(std::uint32_t level, const char* file,
                                             std::uint32_t line, const char* format, ...);
/// Logs a failure that isn't fatal, and answers its code.
OSPRYResult OSPRY_fail(const char* file, std::uint32_t line, OSPRYResult code);
/// The same for a result that may be a success.
inline OSPRYResult OSPRY_logged(const char* file, std::uint32_t line, OSPRYResult result) {
    return result == OSPRY_OK ? result : OSPRY_fail(file, line, result);
}

[[noreturn]] void OSPRY_abort(const char* file, std::uint32_t line, std::uint64_t value = 0);
[[noreturn]] void OSPRY_abort_message(const char* file, std::uint32_t line, const char* message);

/// Stops the firmware unless the status of a kernel call or a device is a success.
inline void OSPRY_require(const char* file, std::uint32_t line, std::uint32_t status) {
    if (status >> 31) OSPRY_abort(file, line, status);
}

inline constexpr std::uint64_t OSPRY_ticks_per_us = 24;
constexpr std::uint64_t OSPRY_ticks_to_us(std::uint64_t ticks) {
    return ticks / OSPRY_ticks_per_us;
}
constexpr std::uint64_t OSPRY_us_to_ticks(std::uint64_t us) { return us * OSPRY_ticks_per_us; }

/// The time base's own count.
inline std::uint64_t OSPRY_get_current_ticks() { return arch::counter() + _kor_timebase.offset; }
/// In microseconds.
inline std::uint64_t OSPRY_get_current_timestamp() {
    return OSPRY_ticks_to_us(OSPRY_get_current_ticks());
}
