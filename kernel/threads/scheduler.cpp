/*
 * Decides when a switch of threads may happen, and carries it out. A thread with IRQ unmasked and
 * no pause switches on the spot; an exception handler leaves a request that the service handler
 * takes up; a request made during a pause stays pending until the scheduler resumes. A blocked
 * thread with no other to switch to idles in its own reschedule loop until an interrupt makes one
 * runnable.
 */
#include "kernel/threads/scheduler.h"

constinit kor_scheduler _kor_scheduler;

namespace {

kor_thread* choose() {
    const std::uint64_t runnable_bitmap = _kor_scheduler.runnable_bitmap;
    if (_kor_current_thread->rt_state == KOR_THRSTATE_RUNNABLE)
        KOR_ASSERT("thread", runnable_bitmap);
    // If nothing can run, the blocked thread waits in place for an interrupt.
    return runnable_bitmap ? _kor_thread_best() : _kor_current_thread;
}

/// Nothing can run. The handlers of the interrupts taken here may change that.
void idle() {
    if (_kor_scheduler.accounting) _kor_tracekit_transition_context(kor_context::idle, true, false);
    // IRQ is still masked here, so an interrupt that arrives after choose() found nothing stays
    // pending and ends the wait. Were it handled earlier, the processor could sleep on although a
    // thread is runnable.
    _kor_arch_wait_for_interrupt();
    if (_kor_scheduler.accounting)
        _kor_tracekit_transition_context(kor_context::thread, false, false);
    arch::irq_enable();
    arch::instruction_barrier(); // what is pending is taken now, not some time later
    arch::irq_disable();
}

/// A thread may neither wait nor give way while switches are held off.
void check_switch_allowed(const kor_thread* thread, bool irq_masked) {
    const bool blocked = thread->rt_state != KOR_THRSTATE_RUNNABLE;
    const bool stuck = blocked && (_kor_scheduler.paused || irq_masked);
    // Only a runnable thread in a pause gets past this, as resuming makes up for its switch. With
    // IRQ masked and no pause, nothing would.
    if (stuck || (irq_masked && !_kor_scheduler.paused))
        KOR_abort("ThIntr:%u,%u,%u,%u", thread->rt_id, irq_masked, stuck, blocked);
}

} // namespace

void _kor_thread_reschedule_masked(bool irq_was_enabled) {
    kor_thread* const self = _kor_current_thread;
    // The boot context is in no runnable list, so once switched away from it could not be chosen
    // again.
    if (self == KOR_THREAD_INIT_THREAD) return;

    if (!arch::in_thread_context()) {
        (_kor_scheduler.paused ? _kor_scheduler.switch_pending : _kor_scheduler.switch_requested) =
            true;
        return;
    }
    if (!_kor_thread_may_switch(irq_was_enabled)) {
        check_switch_allowed(self, !irq_was_enabled);
        _kor_scheduler.switch_pending = true;
        return;
    }
    // Coming back from a switch means that self is runnable again. Coming back from idle()
    // doesn't, so the choice is made anew.
    do {
        kor_thread* const next = choose();
        if (next != self)
            _kor_thread_switch_to(next);
        else if (self->rt_state != KOR_THRSTATE_RUNNABLE)
            idle();
    } while (self->rt_state != KOR_THRSTATE_RUNNABLE);
}

void _kor_thread_reschedule() {
    const bool was_enabled = arch::irq_disable();
    _kor_thread_reschedule_masked(was_enabled);
    arch::irq_restore(was_enabled);
}

void _kor_arch_svc_handler() {
    if (!_kor_scheduler.switch_requested) return;
    _kor_scheduler.switch_requested = false;
    KOR_ASSERT("thread", _kor_current_thread != KOR_THREAD_INIT_THREAD);
    if (_kor_scheduler.accounting)
        _kor_tracekit_transition_context(kor_context::service, true, true);
    _kor_current_thread = choose();
    if (_kor_scheduler.accounting)
        _kor_tracekit_transition_context(kor_context::thread, true, false);
    _kor_frame_set_current(_kor_current_thread->rt_context);
}

void _kor_thread_yield() {
    const bool was_enabled = arch::irq_disable();
    kor_thread* const self = _kor_current_thread;
    if (self != KOR_THREAD_INIT_THREAD && _kor_thread_may_switch(was_enabled)) {
        kor_thread_queue& queue = _kor_scheduler.runnable_list[self->rt_priority];
        // The list is turned directly, since dequeue and enqueue would touch the bitmap and could
        // call equal_arrived. With A, B and C in line and A running, the line becomes B, C, A and
        // B runs; a thread alone in its line just goes on.
        queue.remove(self);
        queue.push_back(self);
        kor_thread* const next = queue.first();
        if (next != self) _kor_thread_switch_to(next);
    }
    arch::irq_restore(was_enabled);
}

bool _kor_scheduler_pause() {
    const arch::IrqMask masked;
    const bool was_paused = _kor_scheduler.paused;
    _kor_scheduler.paused = true;
    return was_paused;
}

void _kor_scheduler_resume(bool stay_paused) {
    // The inner one of two nested pauses was answered true and ends here, so only the outermost
    // resume lifts the pause.
    if (stay_paused) return;
    const bool was_enabled = arch::irq_disable();
    // Lifted before the reschedule, which would otherwise find switches still held off and only
    // set switch_pending again.
    _kor_scheduler.paused = false;
    if (_kor_scheduler.switch_pending) {
        _kor_scheduler.switch_pending = false;
        _kor_thread_reschedule_masked(was_enabled);
    }
    arch::irq_restore(was_enabled);
}

std::uint32_t _kor_thread_runnable_num() {
    const arch::IrqMask masked;
    std::uint32_t count = 0;
    // The running thread counts too, for it keeps its place in the list while it runs.
    for (const kor_thread_queue& queue : _kor_scheduler.runnable_list)
        for (const kor_thread* thread = queue.first(); thread; thread = queue.next(thread))
            count++;
    return count;
}
