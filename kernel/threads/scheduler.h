#pragma once
// Which thread runs: the first one in the most urgent runnable list. This is the kernel's own side;
// firmware uses thread.h. Call these with IRQ masked, except _kor_thread_reschedule.
//
// While a thread runs with IRQ unmasked and the scheduler isn't paused, it is the first in line. So
// a thread that becomes runnable and is more urgent is the next to run, without a search.

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/containers/list.h"
#include "kernel/diagnostics/tracekit.h"
#include "kernel/port.h"
#include "kernel/threads/thread.h"

#include <bit>
#include <cstdint>

using kor_thread_queue = kor_list<kor_thread, &kor_thread::rt_link>;

/// One record, so that the switch path needs one address.
struct kor_scheduler {
    // The marker is a number, and only as one it may stand in initialised data.
    union {
        std::uintptr_t current_word = 4;
        kor_thread* current;
    };
    std::uint64_t runnable_bitmap = 0; ///< bit p: the list of priority p isn't empty
    bool paused = false;
    bool switch_pending = false;        ///< asked for while paused
    bool switch_requested = false;      ///< choose again on the way out of the exception
    bool accounting = false;            ///< each thread's processor time is counted
    kor_thread_queue runnable_list[64]; ///< by priority
    kor_thread_queue blocked_list;      ///< on locks, in the order in which they came
    kor_thread_queue waiting_list;      ///< for wait objects
    /// With time slices: hears that a runnable thread has got an equal behind it.
    void (*equal_arrived)() = nullptr;
};
extern kor_scheduler _kor_scheduler;

/// The running thread, or KOR_THREAD_INIT_THREAD.
inline constexpr kor_thread*& _kor_current_thread = _kor_scheduler.current;

/// Creates the image's static threads unless bit 0 of the flags is set.
void _kor_scheduler_init(std::uint32_t flags);

/// Set by the terminator: ends the calling thread, whose entry has returned.
extern void (*_kor_thread_entry_returned)();

/// Switches are put off until the scheduler resumes. Pausing answers whether it was paused before:
/// hand that to _kor_scheduler_resume.
bool _kor_scheduler_pause();
void _kor_scheduler_resume(bool stay_paused);

/// How many threads could run now.
std::uint32_t _kor_thread_runnable_num();

/// Goes on with the most urgent thread: at once, or from an interrupt handler on its way out.
void _kor_thread_reschedule();
/// The same for callers that have masked IRQ already. It is masked on return.
void _kor_thread_reschedule_masked(bool irq_was_enabled);

/// To the end of the line of its priority.
inline void _kor_thread_enqueue(kor_thread* thread) {
    const std::uint64_t before = _kor_scheduler.runnable_bitmap;
    const std::uint64_t after = before | 1ull << thread->rt_priority;
    _kor_scheduler.runnable_list[thread->rt_priority].push_back(thread);
    _kor_scheduler.runnable_bitmap = after;
    if (after == before && _kor_scheduler.equal_arrived) [[unlikely]]
        _kor_scheduler.equal_arrived();
}

inline void _kor_thread_dequeue(kor_thread* thread) {
    kor_thread_queue& queue = _kor_scheduler.runnable_list[thread->rt_priority];
    queue.remove(thread);
    if (queue.empty()) _kor_scheduler.runnable_bitmap &= ~(1ull << thread->rt_priority);
}

/// The first in line. There is one.
inline kor_thread* _kor_thread_best() {
    const int priority = 63 - std::countl_zero(_kor_scheduler.runnable_bitmap);
    kor_thread* const best = _kor_scheduler.runnable_list[priority].first();
    KOR_ASSERT("thread", best);
    KOR_ASSERT("thread", KOR_THRSTATE_RUNNABLE == best->rt_state);
    return best;
}

/// True when threads can be switched right here: IRQ is always masked in interrupt handlers.
inline bool _kor_thread_may_switch(bool irq_was_enabled) {
    return irq_was_enabled && !_kor_scheduler.paused;
}

/// Returns when the caller's turn comes again.
inline void _kor_thread_switch_to(kor_thread* next) {
    _kor_scheduler.current = next;
    if (_kor_scheduler.accounting) [[unlikely]]
        _kor_tracekit_transition_context(kor_context::thread, true, false);
    _kor_frame_switch(next->rt_context);
}

/// True when the runnable thread should run instead of the current one.
inline bool _kor_thread_preempts(const kor_thread* thread) {
    const kor_thread* const current = _kor_current_thread;
    return current != KOR_THREAD_INIT_THREAD && (thread->rt_priority > current->rt_priority ||
                                                 current->rt_state != KOR_THRSTATE_RUNNABLE);
}

/// A thread that was in no list goes on, at once if it is urgent.
inline void _kor_thread_unblock(kor_thread* thread, bool irq_was_enabled) {
    thread->rt_state = KOR_THRSTATE_RUNNABLE;
    _kor_thread_enqueue(thread);
    if (!_kor_thread_preempts(thread)) return;
    if (_kor_thread_may_switch(irq_was_enabled)) [[likely]]
        _kor_thread_switch_to(thread);
    else
        _kor_thread_reschedule_masked(irq_was_enabled);
}

/// The calling thread, no longer in a runnable list, stops until it is in one again.
inline void _kor_thread_block(bool irq_was_enabled) {
    if (_kor_thread_may_switch(irq_was_enabled) && _kor_scheduler.runnable_bitmap) [[likely]]
        _kor_thread_switch_to(_kor_thread_best());
    else
        _kor_thread_reschedule_masked(irq_was_enabled);
}
