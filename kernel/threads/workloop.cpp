/*
 * Runs the handlers of a loop's event sources one after another. A signal marks its source as
 * pending and raises the loop's semaphore; the loop wakes, enters the gate, goes through its list
 * until no handler asks to be run again, and leaves the gate before it sleeps anew. The gate is a
 * lock with a count of entries beside it, and it also guards the list of sources. A thread key
 * remembers which loop a thread runs.
 */
#include "kernel/threads/workloop.h"

#include "kernel/devices/timebase.h"
#include "kernel/sync/once.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/thread_key.h"

#include <new>

constinit kor_workloop _kor_endpoint_workloop;

namespace {

// This value is past the last key, so _kor_workloop_current answers null as long as no key has
// been created.
std::uint32_t current_loop_key = KOR_THREAD_KEYS; ///< none until the first loop runs

void run_for_ever(void* workloop) {
    _kor_workloop_run(static_cast<kor_workloop*>(workloop), false);
}

void wait_for_work(kor_workloop& loop) {
    // A loop that runs inside a handler sleeps with the gate entered, perhaps several times over.
    // All entries are given up for the sleep and restored afterwards; from outside the gate the
    // count is 0, and entering again does nothing.
    const std::uint32_t nesting = KOR_workloop_in_gate(&loop) ? _kor_workloop_leave_all(&loop) : 0;
    KOR_semaphore_wait(&loop.work);
    _kor_workloop_enter_again(&loop, nesting);
}

std::uint64_t now() { return KOR_timebase_get_time(KOR_DEV_TIMEBASE); }

std::uint32_t call(const kor_event_source& source) {
    kor_event_statistics* const statistics = source.statistics;
    if (!statistics) return source.handler(source.owner);
    // Kept in a local as well, because a loop inside the handler may call the same source again
    // and overwrite started_at.
    const std::uint64_t started_at = now();
    statistics->started_at = started_at;
    const std::uint32_t result = source.handler(source.owner);
    statistics->ended_at = now();
    statistics->total += statistics->ended_at - started_at;
    ++statistics->calls;
    return result;
}

/// Runs every source that is pending. True when a handler wants to be run again.
bool run_round(kor_workloop& loop) {
    KOR_semaphore_wait_timeout(&loop.work, 0); // signals up to here are being served
    bool again = false;
    for (kor_event_source* source = loop.sources.first(); source;) {
        if (!source->enabled || !source->pending) {
            source = loop.sources.next(source);
            continue;
        }
        // Cleared before the call, so that a signal which arrives while the handler runs isn't
        // lost.
        source->pending = 0;
        loop.current = source;
        loop.running = true; // for each handler anew: a loop inside the one before has cleared it
        const std::uint32_t changes = loop.changes;
        // Asking for another run doesn't raise the semaphore; _kor_workloop_run repeats the round
        // instead. A handler whose source is gone by the time it returns has to answer 0, or
        // pending would be written into it.
        if (call(*source)) {
            source->pending = 1;
            again = true;
        }
        // Something more urgent may have come, or the source may have gone.
        const bool from_the_start = loop.sorted || loop.changes != changes;
        source = from_the_start ? loop.sources.first() : loop.sources.next(source);
    }
    return again;
}

void insert(kor_workloop& loop, kor_event_source* source) {
    // While all sources have the usual priority the list needs no search. The first different one
    // sets the flag for good, and the equal ones before it are in order already.
    loop.sorted |= source->priority != kor_event_source::usual_priority;
    kor_event_source* less_urgent = loop.sorted ? loop.sources.first() : nullptr;
    // Equals stay in order of arrival: in a list of 20, 15, 15 a new 15 goes to the end and an 18
    // goes behind the 20.
    while (less_urgent && less_urgent->priority >= source->priority)
        less_urgent = loop.sources.next(less_urgent);
    if (less_urgent)
        loop.sources.insert_before(source, less_urgent);
    else
        loop.sources.push_back(source);
    ++loop.changes;
}

} // namespace

kor_status _kor_workloop_init(kor_workloop* workloop, const char* name, void* stack,
                              std::size_t stack_size, std::uint32_t priority) {
    new (workloop) kor_workloop;
    // The semaphore has to be ready before the thread is created, since the thread may wait for it
    // at once.
    if (const kor_status status = KOR_semaphore_init(&workloop->work, 0)) return status;
    if (stack_size == 0) return KOR_ST_OK;
    workloop->thread = KOR_thread_create(name, run_for_ever, workloop, stack, stack_size, priority);
    if (workloop->thread) return KOR_ST_OK;
    KOR_semaphore_uninit(&workloop->work);
    return KOR_ST_NOT_PRESENT;
}

void _kor_workloop_run(kor_workloop* workloop, bool single_pass) {
    if (!single_pass) _kor_workloop_set_current(workloop);
    do {
        // Inside a handler the first pass comes at once: signals that the loop around it has taken
        // already may stand for sources that still wait for their turn.
        if (!workloop->running) wait_for_work(*workloop);
        _kor_workloop_enter(workloop);
        while (run_round(*workloop)) {
        }
        // A loop inside a handler clears this too, so that its next pass sleeps instead of going
        // round without pause.
        workloop->running = false;
        _kor_workloop_leave(workloop);
    } while (!single_pass && workloop->keep_running);
}

void _kor_workloop_set_current(kor_workloop* workloop) {
    static constinit kor_once once;
    // All loops share one key; without the once, each would use up another of the sixteen.
    KOR_call_once(&once, [] { _kor_thread_key_create(&current_loop_key); });
    _kor_thread_specific_slot(current_loop_key, reinterpret_cast<std::uintptr_t>(workloop));
}

kor_workloop* _kor_workloop_current() {
    return reinterpret_cast<kor_workloop*>(_kor_thread_specific_get(current_loop_key));
}

kor_status _kor_workloop_add_source(kor_workloop* workloop, kor_event_source* source) {
    _kor_workloop_enter(workloop);
    const bool attached = source->workloop != nullptr;
    if (!attached) {
        source->workloop = workloop;
        insert(*workloop, source);
        // A signal given before the source was attached had no semaphore to raise, so this makes
        // up for it.
        if (source->enabled && source->pending) KOR_semaphore_signal(&workloop->work);
    }
    _kor_workloop_leave(workloop);
    return attached ? KOR_ST_OVERLAP : KOR_ST_OK;
}

void _kor_workloop_remove_source(kor_event_source* source) {
    kor_workloop* const workloop = source->workloop;
    if (!workloop) return;
    // Other threads wait here while a handler holds the gate. A handler that removes a source gets
    // through, as its thread owns the lock, and the raised count makes run_round start from the
    // front.
    _kor_workloop_enter(workloop);
    workloop->sources.remove(source);
    ++workloop->changes;
    source->workloop = nullptr;
    _kor_workloop_leave(workloop);
}

kor_status _kor_workloop_signal(kor_event_source* source) {
    if (!source->enabled) return KOR_ST_NOT_ACTIVE;
    // Set before the semaphore is raised, or the loop could wake, find nothing pending and sleep
    // again.
    source->pending = 1;
    if (source->workloop) KOR_semaphore_signal(&source->workloop->work);
    return KOR_ST_OK;
}

void _kor_event_source_set_enabled(kor_event_source* source, bool enabled) {
    const bool was_enabled = source->enabled;
    source->enabled = enabled;
    // The loop may have used up the earlier signal while it passed over the disabled source.
    if (enabled && !was_enabled && source->pending && source->workloop)
        KOR_semaphore_signal(&source->workloop->work);
}

void _kor_workloop_enter(kor_workloop* workloop) { _kor_workloop_enter_again(workloop, 1); }

void _kor_workloop_enter_again(kor_workloop* workloop, std::uint32_t nesting) {
    if (nesting == 0) return;
    const kor_status status = KOR_lock_lock(&workloop->gate);
    // The lock itself doesn't count. Entering twice answers KOR_ST_ALREADY_OWNED the second time
    // and brings nesting to 2, so only the second leave unlocks.
    KOR_ASSERT("workloop", status == KOR_ST_OK || status == KOR_ST_ALREADY_OWNED);
    workloop->nesting += nesting;
}

void _kor_workloop_leave(kor_workloop* workloop) {
    if (--workloop->nesting == 0) KOR_lock_unlock(&workloop->gate);
}

std::uint32_t _kor_workloop_leave_all(kor_workloop* workloop) {
    const std::uint32_t nesting = workloop->nesting;
    // Reset while the gate is still held, because the next owner counts on from this value.
    workloop->nesting = 0;
    KOR_lock_unlock(&workloop->gate);
    return nesting;
}

bool KOR_workloop_in_gate(const kor_workloop* workloop) {
    return workloop->gate.owner() == _kor_current_thread;
}

std::uint32_t KOR_workloop_run_gated(kor_gated_function function, void* argument,
                                     kor_workloop* workloop) {
    _kor_workloop_enter(workloop);
    const std::uint32_t result = function(argument);
    _kor_workloop_leave(workloop);
    return result;
}
