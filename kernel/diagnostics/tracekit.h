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

    /// So far, without what went to fast interrupts.
    std::uint64_t total() const;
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
/// The processor does something else from here on. `is_start`: not just the return to what an
/// interrupt has stopped. `interrupts_off`: they stay masked for as long as this lasts.
void _kor_tracekit_transition_context(kor_context context, bool is_start, bool interrupts_off);
void _kor_tracekit_interrupt_timing_start(bool was_enabled);
void _kor_tracekit_interrupt_timing_stop(bool will_enable);

/// What has time of its own besides threads, which have their slots.
enum kor_capsule_slot : std::uint32_t {
    KOR_CAPSULE_FIQ = 253,
    KOR_CAPSULE_IRQ = 254,
    KOR_CAPSULE_SERVICE = 255,
    KOR_CAPSULE_CURRENT = 257, ///< whatever runs
};
enum class kor_account : std::uint32_t { execution = 2, interrupts_off = 4 };
/// Null where there is none, and for the boot context.
kor_minicapsule* _kor_tracekit_capsule(std::uint32_t slot, kor_account account);

/// Interrupts as they were served, for an image that asks for them and provides the list.
struct kor_trace_vector_list {
    std::uint64_t* entries;
    std::uint32_t capacity;
    std::uint32_t count;
    void (*consume)(kor_trace_vector_list* list); ///< it is full, and starts anew after that
};
extern kor_trace_vector_list* _kor_trace_vectors; ///< null: switched off
void _kor_tracekit_add_trace_vector_event(std::uint32_t interrupt);
