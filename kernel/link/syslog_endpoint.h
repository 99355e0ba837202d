#pragma once
// Endpoint 2: log lines for the host, each in a ring that it can read. While it can't, a few lines
// wait in a ring of the firmware's own.

#include "kernel/status.h"

#include <cstdint>

/// An operation of the device besides the common ones: waits until the host has read everything.
inline constexpr std::uint32_t KOR_SYSLOG_FLUSH = 22;

/// Lines that had no room, because the host is slow or sleeps.
extern std::uint32_t _kor_syslog_lost_lines;

kor_status _kor_syslog_endpoint_start(std::uint32_t handle);
