#pragma once
// Calls at a later time. Times are microseconds; deadlines are ticks of the timebase.

#include "kernel/containers/list.h"
#include "kernel/status.h"

#include <cstdint>

/// Belongs to the caller, who fills callback and argument and zeroes the rest. Callbacks run in
/// interrupt context and may arm and cancel timers, their own included.
struct kor_timer {
    kor_link<kor_timer> link; ///< previous is null while the timer isn't armed
    std::uint64_t deadline;
    std::uint64_t period; ///< ticks; 0: once
    void (*callback)(void* argument);
    void* argument;
};

// Safe everywhere. A timer that is armed already is armed anew.
void KOR_timer_call_after(kor_timer* timer, std::uint64_t microseconds);
void KOR_timer_call_every(kor_timer* timer, std::uint64_t microseconds);
/// Does nothing when the timer isn't armed.
void KOR_timer_cancel(kor_timer* timer);

/// When the next timer is due, or KOR_ST_EMPTY.
kor_status _kor_timer_next_deadline(std::uint64_t* microseconds);
