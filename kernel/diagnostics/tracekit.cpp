/*
 * Charges processor time to whatever runs: each thread has a capsule of its own, while service,
 * interrupt, idle and fast interrupt use those in `state`. _kor_tracekit_transition_context()
 * closes the current capsule and opens the next at one clock reading; the two timing functions
 * start and stop the current capsule's account of interrupts being off. Readers fetch an account
 * by its slot and call total(). Separately, interrupt numbers are gathered in a list and handed
 * over when it is full.
 */
#include "kernel/diagnostics/tracekit.h"

#include "arch/processor.h"
#include "kernel/devices/timebase.h"
#include "kernel/image.h"
#include "kernel/memory/malloc.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/thread_list.h"

#include <algorithm>

kor_trace_vector_list* _kor_trace_vectors = nullptr;

namespace {

struct State {
    kor_time_capsule interrupt, service, idle;
    kor_time_capsule fast_interrupt; ///< runs inside of any of the others
    kor_time_capsule* current;       ///< null until the first transition
    bool in_fast_interrupt;
};
constinit State state{};

/// Without the way through the device's methods: this happens with every interrupt and switch.
std::uint64_t now() { return arch::counter() + _kor_timebase.offset; }

// A start of 0 means that the account stands still. `counts` is false when a context only goes on,
// which adds time but no new run.
void start(kor_minicapsule& account, std::uint64_t time, bool counts = true) {
    account.start = time;
    account.count += counts;
}
/// Answers how long the account was running.
std::uint64_t stop(kor_minicapsule& account, std::uint64_t time) {
    if (account.start == 0) return 0;
    const std::uint64_t ran = time - account.start;
    account.elapsed += ran;
    account.start = 0;
    return ran;
}

kor_time_capsule* capsule_of(kor_context context) {
    switch (context) {
    case kor_context::service:
        return &state.service;
    case kor_context::interrupt:
        return &state.interrupt;
    case kor_context::idle:
        return &state.idle;
    default:
        // _kor_current_thread must already be the thread that is to run, or the time goes to the
        // wrong one.
        return _kor_current_thread->rt_time_capsule;
    }
}

void leave_fast_interrupt(std::uint64_t time) {
    const std::uint64_t ran = stop(state.fast_interrupt.execution, time);
    stop(state.fast_interrupt.interrupts_off, time);
    state.in_fast_interrupt = false;
    if (!state.current) return;
    // The accounts underneath were never stopped, so this time is noted for total() to take off.
    // Started at 100, fast interrupt from 150 to 170, stopped at 200: elapsed is 100, elapsed_fiq
    // 20, the total 80.
    for (kor_minicapsule* const account :
         {&state.current->execution, &state.current->interrupts_off})
        if (account->start) account->elapsed_fiq += ran;
}

} // namespace

std::uint64_t kor_minicapsule::total() const {
    const kor_minicapsule* const minicapsule = this;
    // A running account counts up to this moment. Callers must keep a switch from coming between
    // these reads.
    const std::uint64_t running = start ? now() - start : 0;
    KOR_ASSERT("tracekit", minicapsule->elapsed + running >= minicapsule->elapsed_fiq);
    return elapsed + running - elapsed_fiq;
}

kor_time_capsule* _kor_tracekit_thread_init() {
    return static_cast<kor_time_capsule*>(_kor_calloc(1, sizeof(kor_time_capsule)));
}

void _kor_tracekit_transition_context(kor_context context, bool is_start, bool interrupts_off) {
    if (_kor_current_thread == KOR_THREAD_INIT_THREAD) return;
    const std::uint64_t time = now();
    if (context == kor_context::fast_interrupt) {
        state.in_fast_interrupt = true;
        start(state.fast_interrupt.execution, time);
        start(state.fast_interrupt.interrupts_off, time);
        return;
    }
    // The next transition to any other context ends the fast interrupt. The context it names is
    // not used, since the current capsule has been running all along.
    if (state.in_fast_interrupt) return leave_fast_interrupt(time);

    if (state.current) {
        stop(state.current->execution, time);
        stop(state.current->interrupts_off, time);
    }
    state.current = capsule_of(context);
    start(state.current->execution, time, is_start);
    if (interrupts_off) start(state.current->interrupts_off, time);
}

void _kor_tracekit_interrupt_timing_start(bool was_enabled) {
    // With interrupts already off, the account keeps its earlier start, so a nested pair is part
    // of the outer one.
    if (was_enabled && state.current) start(state.current->interrupts_off, now());
}
void _kor_tracekit_interrupt_timing_stop(bool will_enable) {
    if (will_enable && state.current) stop(state.current->interrupts_off, now());
}

kor_minicapsule* _kor_tracekit_capsule(std::uint32_t slot, kor_account account) {
    if (_kor_current_thread == KOR_THREAD_INIT_THREAD) return nullptr;
    kor_time_capsule* capsule = nullptr;
    switch (slot) {
    case KOR_CAPSULE_FIQ:
        capsule = &state.fast_interrupt;
        break;
    case KOR_CAPSULE_IRQ:
        capsule = &state.interrupt;
        break;
    case KOR_CAPSULE_SERVICE:
        capsule = &state.service;
        break;
    case KOR_CAPSULE_CURRENT:
        capsule = state.in_fast_interrupt ? &state.fast_interrupt : state.current;
        break;
    default:
        // Any other number is a place in the thread list.
        if (const kor_thread* const thread = _kor_thread_by_index(slot))
            capsule = thread->rt_time_capsule;
    }
    if (!capsule) return nullptr;
    return account == kor_account::execution        ? &capsule->execution
           : account == kor_account::interrupts_off ? &capsule->interrupts_off
                                                    : nullptr;
}

void _kor_tracekit_add_trace_vector_event(std::uint32_t interrupt) {
    constexpr std::uint32_t wanted = kor_diagnostics::interrupt_vectors;
    constexpr std::uint32_t served = 7; ///< the kind of event, below the identifier
    kor_trace_vector_list* const list = _kor_trace_vectors;
    // Both bits of the mask have to be set; one alone records nothing.
    if ((KOR_image.diagnostics.statistics & wanted) != wanted || !list) return;
    // Interrupt 5 becomes 5 * 8 + 7 = 47.
    list->entries[list->count++] = std::uint64_t{interrupt} << 3 | served;
    if (list->count < list->capacity) return;
    // consume() has to be done with the entries when it returns, as the next event overwrites the
    // first. Emptying the list as soon as it is full keeps a place free for that event.
    list->consume(list);
    list->count = 0;
}
