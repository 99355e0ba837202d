#pragma once
// Workloops: a thread that runs the handlers of its event sources, one at a time, inside a gate.
// Interrupt handlers and other threads only signal sources. Who enters the gate keeps the handlers
// out.

#include "kernel/abort.h"
#include "kernel/containers/list.h"
#include "kernel/status.h"
#include "kernel/sync/lock.h"
#include "kernel/sync/semaphore.h"
#include "kernel/sync/wait.h"
#include "kernel/threads/thread.h"

#include <cstddef>
#include <cstdint>

struct kor_workloop;

/// Times in microseconds.
struct kor_event_statistics {
    std::uint64_t total;
    std::uint64_t calls;
    std::uint64_t started_at; ///< the latest call
    std::uint64_t ended_at;
};

/// Something that may happen and what is to be done then. Belongs to the caller.
struct kor_event_source {
    static constexpr std::uint8_t usual_priority = 15;

    std::uint8_t enabled = 1;
    std::uint8_t pending = 0;
    std::uint8_t priority = usual_priority; ///< larger ones are more urgent
    void* owner = nullptr;
    /// Wants to be run again unless it answers 0.
    std::uint32_t (*handler)(void* owner) = nullptr;
    kor_workloop* workloop = nullptr; ///< where it is attached
    kor_event_statistics* statistics = nullptr;
    kor_link<kor_event_source> link{};
};

struct kor_workloop {
    kor_thread* thread = nullptr; ///< its own; null when the calling context runs it
    kor_lock gate{};
    std::uint32_t nesting = 0; ///< how often the gate's owner has entered
    bool running = false;      ///< a handler runs that may run the loop itself
    bool sorted = false;       ///< once a source has a priority of its own
    bool keep_running = true;
    std::uint32_t changes = 0;                 ///< of the list
    const kor_event_source* current = nullptr; ///< the one that runs, or ran last
    _kor_semaphore work{};
    kor_list<kor_event_source, &kor_event_source::link> sources;
};
/// The one that serves the host's endpoints.
extern kor_workloop _kor_endpoint_workloop;

/// Makes an empty workloop, and its thread unless the stack size is 0: who made it runs it then.
kor_status _kor_workloop_init(kor_workloop* workloop, const char* name, void* stack,
                              std::size_t stack_size, std::uint32_t priority);

/// Runs handlers as they are signalled: for ever, or with `single_pass` until no source is pending.
/// Sleeps while there is nothing to do. A handler may run its own loop: all handlers then get their
/// turn inside of it, and the gate is open while it sleeps.
void _kor_workloop_run(kor_workloop* workloop, bool single_pass);
/// The loop that the calling thread runs, or null.
kor_workloop* _kor_workloop_current();
/// For a thread that runs a loop pass by pass.
void _kor_workloop_set_current(kor_workloop* workloop);

/// KOR_ST_OVERLAP when the source is attached already.
kor_status _kor_workloop_add_source(kor_workloop* workloop, kor_event_source* source);
void _kor_workloop_remove_source(kor_event_source* source);

// Safe in interrupt handlers.
/// KOR_ST_NOT_ACTIVE, and nothing else, when the source is disabled.
kor_status _kor_workloop_signal(kor_event_source* source);
/// A source that was signalled before it was disabled runs when it is enabled again.
void _kor_event_source_set_enabled(kor_event_source* source, bool enabled);

// --- the gate ---------------------------------------------------------------------------------

void _kor_workloop_enter(kor_workloop* workloop);
void _kor_workloop_leave(kor_workloop* workloop);
/// Opens the gate however often the caller has entered; answers how often that was.
std::uint32_t _kor_workloop_leave_all(kor_workloop* workloop);
void _kor_workloop_enter_again(kor_workloop* workloop, std::uint32_t nesting);
bool KOR_workloop_in_gate(const kor_workloop* workloop);

using kor_gated_function = std::uint32_t (*)(void* argument);
/// The function's result. No handler runs meanwhile.
std::uint32_t KOR_workloop_run_gated(kor_gated_function function, void* argument,
                                     kor_workloop* workloop = &_kor_endpoint_workloop);

/// For gated functions: waits with the gate open until the condition is met (see wait.h).
template <typename Condition>
void _kor_workloop_sleep(const void* wait_object, Condition is_met,
                         kor_workloop* workloop = &_kor_endpoint_workloop) {
    KOR_ASSERT("workloop", KOR_workloop_in_gate(workloop));
    const std::uint32_t nesting = _kor_workloop_leave_all(workloop);
    _kor_wait_until(wait_object, is_met);
    _kor_workloop_enter_again(workloop, nesting);
}
