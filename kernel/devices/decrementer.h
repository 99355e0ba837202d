#pragma once
// One interrupt after a number of counter ticks, by the processor's own timer.

#include "kernel/devices/device.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/time/clock_rate.h"

#include <cstdint>

struct kor_decrementer : kor_device {
    constexpr kor_decrementer();

    std::uint32_t interrupt; ///< of the timer
    /// A line that firmware triggers when the time is up: the callback then runs at that line's
    /// turn.
    std::uint32_t secondary_interrupt = 0;
    kor_clock_rate rate{};
    void (*callback)(void* argument) = nullptr;
    void* argument = nullptr;
    std::uint64_t remainder = 0; ///< what is left after the ticks that the timer counts now
};
extern kor_decrementer _kor_decrementer;
extern kor_device* const KOR_DEV_DECREMENTER;

namespace kor_dec {
/// Runs in interrupt context.
using set_callback = kor_slot<3, void(void (*callback)(void*), void* argument)>;
using program = kor_slot<4, void(std::uint64_t ticks)>;
/// KOR_ST_NOT_ACTIVE while the timer is off.
using remaining = kor_slot<6, kor_status(std::uint64_t* ticks)>;
// Both round up: never too early.
using to_us = kor_slot<7, std::uint64_t(std::uint64_t ticks)>;
using to_ticks = kor_slot<8, std::uint64_t(std::uint64_t us)>;
} // namespace kor_dec

/// An operation of devices that count down. 0 switches the timer off.
inline constexpr std::uint32_t KOR_DEV_ENABLE_TIMER = 62;

/// Times in microseconds; what has passed counts as now.
void _kor_decrementer_set_deadline(kor_device* decrementer, std::int64_t from_now);
void _kor_decrementer_program_at(kor_device* decrementer, std::uint64_t time);
