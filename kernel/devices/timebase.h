#pragma once
// The time since the start: the processor's free-running counter, with an offset that carries the
// time over a loss of power.

#include "kernel/devices/device.h"
#include "kernel/time/clock_rate.h"

#include <cstdint>

struct kor_timebase : kor_device {
    constexpr kor_timebase();

    kor_clock_rate rate{};
    std::uint64_t offset = 0; ///< added to the counter, modulo 2^64
    std::uint64_t hibernated_at = 0;
};
extern kor_timebase _kor_timebase;
extern kor_device* const KOR_DEV_TIMEBASE;

namespace kor_time {
using get_ticks = kor_slot<3, std::uint64_t()>;
/// From now on get_ticks continues from here.
using set_ticks = kor_slot<4, std::uint32_t(std::uint64_t ticks)>;
// Both round down.
using to_us = kor_slot<5, std::uint64_t(std::uint64_t ticks)>;
using to_ticks = kor_slot<6, std::uint64_t(std::uint64_t us)>;
} // namespace kor_time

/// An operation of timebases and decrementers. The argument is in hertz.
inline constexpr std::uint32_t KOR_DEV_SET_FREQUENCY = 61;

/// In microseconds.
std::uint64_t KOR_timebase_get_time(kor_device* timebase);
void _kor_timebase_set_time(kor_device* timebase, std::int64_t microseconds);
