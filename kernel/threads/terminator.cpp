/*
 * Frees threads that have ended, from a workloop with a stack of its own. An ending thread queues
 * its pointer, signals the event source and suspends itself; the loop then takes the pointer,
 * reaps the thread, runs its callback and wakes whoever joined it. Joining and reaping meet under
 * the thread list lock, and the queue is set up once by whichever comes first, the terminator or
 * an ending thread.
 */
#include "kernel/threads/terminator.h"

#include "kernel/containers/queue.h"
#include "kernel/sync/once.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/thread_list.h"
#include "kernel/threads/workloop.h"

#include <algorithm>
#include <cstring>

namespace {

constinit kor_workloop terminator;
constinit kor_queue dying;
constinit kor_event_source somebody_is_dying{.enabled = 0};
constinit _kor_semaphore terminator_has_ended;

void suspend(kor_thread* thread) {
    KOR_thread_set_attribute(thread, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
}

void reap(kor_thread* thread) {
    suspend(thread); // a less urgent thread hasn't come as far as that
    bool* reaped;
    {
        const kor_lock_guard guard(_kor_thread_list_lock);
        // Callback, id and joiner are copied out first, because _kor_thread_reap frees the record
        // that holds them.
        kor_termination_callback callback;
        std::memcpy(&callback, thread->rt_user_value, sizeof callback);
        const std::uint32_t id = thread->rt_id;
        reaped = thread->rt_joiner;
        _kor_thread_reap(thread);
        if (callback.function) callback.function(id, callback.argument);
    }
    if (!reaped) return;
    *reaped = true;
    _kor_thread_wakeup(reaped);
}

std::uint32_t reap_next(void*) {
    kor_thread* thread;
    if (KOR_queue_try_remove(&dying, &thread) != KOR_ST_OK) return 0;
    reap(thread);
    return 1;
}

void set_up() {
    static constinit kor_once once;
    KOR_call_once(&once, [] {
        // If this fails the source stays disabled, and an ending thread is merely suspended,
        // without being queued.
        if (KOR_queue_init(&dying, 1, sizeof(kor_thread*)) == KOR_ST_OK)
            somebody_is_dying = {.handler = reap_next};
    });
}

// Runs on the thread whose entry has returned. For the terminator itself that means its loop has
// ended, which KOR_terminator_thread_uninit is waiting to hear. If another thread is resumed and
// comes back from here, the trampoline aborts.
void entry_returned() {
    if (_kor_current_thread != terminator.thread) {
        _kor_thread_terminate_self();
        return;
    }
    KOR_semaphore_signal(&terminator_has_ended);
    suspend(nullptr);
}

} // namespace

kor_status KOR_terminator_thread_init(void* stack, std::size_t stack_size, std::uint32_t priority) {
    if (const kor_status status =
            _kor_workloop_init(&terminator, "Terminator", stack, stack_size, priority))
        return status;
    set_up();
    _kor_thread_entry_returned = entry_returned;
    return _kor_workloop_add_source(&terminator, &somebody_is_dying);
}

void KOR_terminator_thread_uninit() {
    _kor_workloop_remove_source(&somebody_is_dying);
    // Cleared before the signal, so that the loop finds it false when it wakes.
    terminator.keep_running = false;
    KOR_semaphore_signal(&terminator.work);
    KOR_semaphore_wait(&terminator_has_ended);
    // The semaphore is signalled before the terminator suspends itself, so it may not have got
    // that far yet, and _kor_thread_reap insists on a suspended thread.
    suspend(terminator.thread);
    _kor_thread_reap(terminator.thread);
    terminator.thread = nullptr;
    KOR_semaphore_uninit(&terminator.work);
    _kor_thread_entry_returned = nullptr;
}

kor_thread* _kor_terminator_thread() { return terminator.thread; }

kor_status _kor_thread_terminate_self() {
    kor_thread* const self = _kor_current_thread;
    if (self == KOR_THREAD_INIT_THREAD) return KOR_ST_NOT_PRESENT;
    set_up();
    if (somebody_is_dying.enabled && KOR_queue_add(&dying, &self) == KOR_ST_OK)
        _kor_workloop_signal(&somebody_is_dying);
    suspend(nullptr);
    return KOR_ST_UNKNOWN_OPERATION;
}

kor_status KOR_thread_join(kor_thread* thread) {
    if (!thread || thread == _kor_current_thread) return KOR_ST_INVALID_ARGUMENT;
    // The terminator writes to this variable on the caller's stack, so the function must not
    // return before that has happened.
    bool reaped = false;
    {
        // Held over both the search and the registration: either the thread has already left the
        // list, or the reaper will find rt_joiner set. The search compares pointers only and so
        // never reads a record that has been freed.
        const kor_lock_guard guard(_kor_thread_list_lock);
        kor_thread** const end = _kor_thread_list + _kor_thread_list_size;
        if (std::find(_kor_thread_list, end, thread) == end) return KOR_ST_OK;
        if (thread->rt_joiner) return KOR_ST_OVERLAP;
        thread->rt_joiner = &reaped;
    }
    _kor_wait_until(&reaped, [&] { return reaped; });
    return KOR_ST_OK;
}
