#pragma once
// Log lines for the host.

#include "kernel/devices/device.h"

#include <cstdarg>
#include <cstdint>

/// Sends a line to the host's log, or keeps it until the host is awake. Levels are as usual there,
/// the more urgent the lower; above 4 nothing is logged, and 0 is the firmware's last line: it goes
/// into a crash log. What is logged while a line is being written gets lost. Safe everywhere;
/// threads may have to wait for the host.
void _kor_syslog_vprintf(std::uint32_t level, const char* file, std::uint32_t line,
                         const char* format, std::va_list arguments);

/// The kernel's own lines, whatever their level.
[[gnu::format(printf, 4, 5)]] void _kor_syslog_guarded_log(std::uint32_t flags, const char* file,
                                                           std::uint32_t line, const char* format,
                                                           ...);
kor_status _kor_syslog_guard_init();

extern kor_device* const KOR_DEV_SYSLOG;
namespace kor_syslog {
/// The same without any of the checks.
using log = kor_slot<3, void(std::uint32_t flags, const char* file, std::uint32_t line,
                             const char* format, std::va_list* arguments)>;
/// A flag: drop the line rather than wait for the host.
inline constexpr std::uint32_t never_wait = 1u << 30;
} // namespace kor_syslog
