/*
 * Passes urgency along chains of locks. A thread's priority is worked out afresh from its base and
 * from the blocked threads whose lock it owns, the thread is filed under the result, and the same
 * is done for the owner of the lock that it waits for itself.
 */
#include "kernel/threads/priority.h"

#include "kernel/sync/lock.h"
#include "kernel/sync/semaphore.h"
#include "kernel/threads/scheduler.h"

#include <algorithm>

namespace {

kor_thread* held_up_by(const kor_thread* thread) {
    if (thread->rt_state != KOR_THRSTATE_LOCK_BLOCKED) return nullptr;
    return static_cast<const kor_lock*>(thread->rt_wait_obj)->owner();
}

std::uint8_t effective_priority(const kor_thread* thread) {
    std::uint8_t priority = thread->rt_base_priority;
    for (const kor_thread* waiter = _kor_scheduler.blocked_list.first(); waiter;
         waiter = kor_thread_queue::next(waiter))
        if (held_up_by(waiter) == thread) priority = std::max(priority, waiter->rt_priority);
    return priority;
}

/// To the end of the line that the thread now belongs into.
void move_to(kor_thread* thread, std::uint8_t priority) {
    const bool runnable = thread->rt_state == KOR_THRSTATE_RUNNABLE;
    // Taken out under the old priority, because that number selects the list and the bitmap bit to
    // clear.
    if (runnable) _kor_thread_dequeue(thread);
    thread->rt_priority = priority;
    if (runnable) _kor_thread_enqueue(thread);
    if (thread->rt_state == KOR_THRSTATE_SEM_BLOCKED) _kor_semaphore_requeue_thread(thread);
}

} // namespace

void _kor_thread_update_priority(kor_thread* thread) {
    for (; thread; thread = held_up_by(thread)) {
        const std::uint8_t priority = effective_priority(thread);
        // An unchanged priority can't affect anybody further along. If a thread of 40 blocks on a
        // lock of B (20), which waits for C (10), B rises to 40 and then C does.
        if (priority == thread->rt_priority) return;
        move_to(thread, priority);
    }
}

void _kor_thread_set_base_priority(kor_thread* thread, std::uint32_t priority) {
    if (!thread) thread = _kor_current_thread;
    const bool was_enabled = arch::irq_disable();
    if (priority != thread->rt_base_priority) {
        thread->rt_base_priority = static_cast<std::uint8_t>(priority);
        move_to(thread, effective_priority(thread));
        // Only after the move, since the owner's priority is computed from this thread's new
        // rt_priority.
        if (kor_thread* const owner = held_up_by(thread)) _kor_thread_update_priority(owner);
        _kor_thread_reschedule_masked(was_enabled);
    }
    arch::irq_restore(was_enabled);
}
