/*
 * Keeps the tasks that could run in one queue for each priority and decides which of them has the
 * processor. Services move tasks in and out and note in changed that the choice may differ; the
 * end of the request then compares the head of the list with hipritsk and switches by a service
 * call. Interrupts decide the same in KS_ISRexit. Both ways end in switch_task, which trades one
 * saved frame for another.
 */
#include "rtxc/scheduler.h"

#include "rtxc/event_log.h"
#include "rtxc/port.h"

#include <array>
#include <bit>

namespace rtxc {

Task* hipritsk = nullptr;
std::uint32_t isrcnt = 0;

namespace {

// Behind all tasks. The start-up context may wait as well, so something else stands behind it.
constexpr std::uint8_t startup_priority = 254;
constexpr std::uint8_t idle_priority = 255;

alignas(16) std::byte idle_stack[2048];
Task idle = {};

void wait_for_work() {
    for (;;)
        arch::wait_for_interrupt();
}

/// Tasks that could run, by priority and age. The running task is one of them.
struct ReadyList {
    struct Queue {
        Task* first = nullptr;
        Task* last = nullptr;
    };
    std::array<Queue, 256> queues;
    std::array<std::uint64_t, 4> occupied = {}; ///< one bit for each priority

    void add(Task& task) {
        Queue& queue = queues[task.priority];
        task.next = nullptr;
        (queue.first == nullptr ? queue.first : queue.last->next) = &task;
        queue.last = &task;
        occupied[task.priority / 64] |= bit(task.priority);
    }

    // The task must stand in the queue of its present priority: the walk doesn't test for the end.
    // That is why set_priority takes it out before it changes the number.
    void remove(Task& task) {
        Queue& queue = queues[task.priority];
        Task* before = nullptr;
        for (Task* at = queue.first; at != &task; at = at->next)
            before = at;
        (before == nullptr ? queue.first : before->next) = task.next;
        if (queue.last == &task) queue.last = before;
        if (queue.first == nullptr) occupied[task.priority / 64] &= ~bit(task.priority);
    }

    // The first word with a bit set gives the multiple of 64, its lowest bit the rest: priority 70
    // is bit 6 of word 1. The search needs no bound because the idle task stays in the list at
    // 255.
    Task& first() const {
        std::size_t word = 0;
        while (occupied[word] == 0)
            ++word;
        return *queues[word * 64 + std::countr_zero(occupied[word])].first;
    }

    static std::uint64_t bit(std::uint8_t priority) { return std::uint64_t{1} << priority % 64; }
};
ReadyList ready_list;

/// Whether somebody else may have to run: the end of a request looks no further without it.
bool changed = false;

void add(Task& task) {
    ready_list.add(task);
    changed |= task.priority < hipritsk->priority;
}

[[gnu::noinline]] void go_on() {
    // In an interrupt nothing switches here, and changed stays set for a later request.
    if (isrcnt != 0) return;
    changed = false;
    if (&ready_list.first() != hipritsk) port::service_call();
}

void* switch_task(void* frame) {
    hipritsk->frame = frame;
    hipritsk = &ready_list.first();
    return hipritsk->frame;
}

} // namespace

Request::Request(Service service) { rtxc_logger(static_cast<std::uint32_t>(service)); }
// The body runs before mask_ is destroyed, so the decision is still made with interrupts masked.
Request::~Request() {
    if (changed) go_on();
}

void block(TaskState why, std::uint32_t ticks) {
    Task& self = *hipritsk;
    ready_list.remove(self);
    changed = true;
    self.state = why;
    if (ticks != for_ever) set_alarm(self.alarm, Alarm::task, ticks);
}

void wake(Task& task, std::int32_t result) {
    cancel_alarm(task.alarm);
    task.result = result;
    // A suspension outlasts the wait: such a task gets its result but doesn't join the list.
    task.state &= suspended;
    if (task.state == ready) add(task);
}

void set_priority(Task& task, std::uint8_t priority) {
    const bool could_run = task.state == ready;
    if (could_run) ready_list.remove(task);
    task.priority = priority;
    if (could_run) ready_list.add(task);
    changed = true;
}

void remove(Task& task) {
    cancel_alarm(task.alarm);
    if (task.state == ready) ready_list.remove(task);
    changed = true;
}

void start_scheduler() {
    ready_list = {};
    Task& startup = rtxtcb[0];
    startup.state = ready;
    startup.priority = startup.own_priority = startup_priority;
    startup.frame = port::adopt();
    ready_list.add(startup);
    hipritsk = &startup;

    idle = {.stack = idle_stack, .stack_size = sizeof(idle_stack)};
    idle.priority = idle_priority;
    idle.frame = port::prepare(idle, wait_for_work);
    ready_list.add(idle);
}

} // namespace rtxc

using namespace rtxc;

extern "C" void* RTXCHandler(void* frame) { return switch_task(frame); }

void* KS_ISRexit(void* frame, SEMA semaphore) {
    if (semaphore != 0) KS_ISRsignal(semaphore);
    // The count still includes the interrupt being left. A nested one has to return into the
    // handler it interrupted, so it keeps its frame.
    const bool outermost = isrcnt == 1;
    return outermost && &ready_list.first() != hipritsk ? switch_task(frame) : frame;
}
