/*
 * Moves threads between the runnable queues, the suspended state and the list of waiting threads.
 * Interrupts are masked during each change, because a thread's rt_state and the queue that holds
 * it must agree. The wait object ties waiting to waking: _kor_thread_wakeup clears it, and
 * _kor_thread_wait stops the thread only if it is still set.
 */
#include "kernel/threads/thread_state.h"

#include "kernel/abort.h"
#include "kernel/threads/scheduler.h"

#include <bit>

void _kor_thread_suspend(kor_thread* thread) {
    const bool was_enabled = arch::irq_disable();
    KOR_ASSERT("thread", KOR_THRSTATE_RUNNABLE == thread->rt_state);
    _kor_thread_dequeue(thread);
    thread->rt_state = KOR_THRSTATE_SUSPENDED;
    thread->rt_wait_obj = nullptr;
    if (thread == _kor_current_thread) _kor_thread_block(was_enabled);
    arch::irq_restore(was_enabled);
}

void _kor_thread_resume(kor_thread* thread) {
    const bool was_enabled = arch::irq_disable();
    const bool waiting = thread->rt_state == KOR_THRSTATE_WAITING;
    // Only a waiting thread is in this list; a suspended one was dequeued and put in no other.
    if (waiting) _kor_scheduler.waiting_list.remove(thread);
    if (waiting || thread->rt_state == KOR_THRSTATE_SUSPENDED) {
        thread->rt_wait_obj = nullptr;
        _kor_thread_unblock(thread, was_enabled);
    }
    arch::irq_restore(was_enabled);
}

void _kor_thread_wait() {
    kor_thread* const self = _kor_current_thread;
    const bool was_enabled = arch::irq_disable();
    // Tested with interrupts masked, so no wakeup can slip in on this core between the test and
    // joining the waiting list.
    if (self->rt_wait_obj) {
        _kor_thread_dequeue(self);
        self->rt_state = KOR_THRSTATE_WAITING;
        _kor_scheduler.waiting_list.push_back(self);
        _kor_thread_block(was_enabled);
    }
    arch::irq_restore(was_enabled);
}

kor_status _kor_thread_wakeup(const void* wait_obj) {
    KOR_ASSERT("thread", wait_obj != 0);
    const bool was_enabled = arch::irq_disable();
    bool found = false;

    // Who has only announced to wait must not: the reason has gone.
    for (std::uint64_t queues = _kor_scheduler.runnable_bitmap; queues; queues &= queues - 1) {
        // The lowest set bit names the next queue that isn't empty, and the loop then clears it:
        // 0b1010 gives queues 1 and 3.
        const kor_thread_queue& queue = _kor_scheduler.runnable_list[std::countr_zero(queues)];
        for (kor_thread* thread = queue.first(); thread; thread = queue.next(thread)) {
            if (thread->rt_wait_obj != wait_obj) continue;
            thread->rt_wait_obj = nullptr;
            found = true;
        }
    }

    bool urgent = false;
    for (kor_thread* thread = _kor_scheduler.waiting_list.first(); thread;) {
        // Fetched first, because a woken thread is moved to another queue and its link no longer
        // leads through this list.
        kor_thread* const next = kor_thread_queue::next(thread);
        if (thread->rt_wait_obj == wait_obj) {
            _kor_scheduler.waiting_list.remove(thread);
            thread->rt_wait_obj = nullptr;
            thread->rt_state = KOR_THRSTATE_RUNNABLE;
            _kor_thread_enqueue(thread);
            urgent |= _kor_thread_preempts(thread);
            found = true;
        }
        thread = next;
    }
    // One reschedule after the loop serves all woken threads, so no switch happens in the middle
    // of the walk.
    if (urgent) _kor_thread_reschedule_masked(was_enabled);
    arch::irq_restore(was_enabled);
    return found ? KOR_ST_OK : KOR_ST_NOT_WOKEN;
}
