#pragma once
// Charges processor time and the time with interrupts off to threads, interrupts, kernel and
// idling.

#include <cstdint>

enum class kor_context : std::uint8_t {
    thread = 1,
    service, ///< the kernel chooses a thread
    interrupt,
    fast_interrupt,
    idle,
};

/// Times are ticks of the timebase.
struct kor_minicapsule {
    std::uint64_t start; ///< 0: not running
    std::uint64_t elapsed;
    std::uint64_t elapsed_fiq; ///< how much of it went to fast interrupts
    std::uint64_t count;
};
struct kor_time_capsule {
    kor_minicapsule execution;
    kor_minicapsule interrupts_off;
};
static_assert(sizeof(kor_time_capsule) == 64);

/// A zeroed capsule for a new thread; null when memory is short.
kor_time_capsule* _kor_tracekit_thread_init();

// Called only while _kor_scheduler.accounting is set: reading the counter twice for each switch
// isn't free.
void _kor_tracekit_transition_context(kor_context context, bool was_running, bool interrupts_off);
void _kor_tracekit_interrupt_timing_start(bool was_enabled);
void _kor_tracekit_interrupt_timing_stop(bool will_enable);
