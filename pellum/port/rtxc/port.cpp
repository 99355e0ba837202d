/*
 * Hands the port's calls to RTXC, whose numbers for tasks, semaphores and resources serve as the
 * framework's own. start() sizes the kernel's tables before it starts the kernel, and each task
 * has an event behind those of the pool. A task that ends by itself enters its number in the
 * graveyard, wakes the terminator and suspends itself; bury() then terminates it from outside and
 * reports it through on_end. start_terminator() must have run before a task ends this way.
 */
#include "pellum/port/port.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "rtxc/event_log.h"
#include "rtxc/kernel.h"
#include "rtxc/port.h"

#include <new>

namespace pellum::port {

namespace {

/// Tasks that have ended by themselves, on their way to the terminator.
struct Graveyard {
    TASK* tasks = nullptr;
    std::size_t size = 0;
    std::size_t first = 0;
    std::size_t count = 0;

    // Masks nothing itself, so the caller must hold the interrupt mask, as end_self() does. The
    // index wraps: with size 4, first 3 and count 2 the task goes to element 1. One element for
    // each task is enough, because a task enters itself once and then stops.
    void put(TASK task) { tasks[(first + count++) % size] = task; }
    TASK take() {
        const arch::IrqMask mask;
        if (count == 0) return 0;
        const TASK task = tasks[first];
        first = (first + 1) % size;
        --count;
        return task;
    }
};
Graveyard graveyard;
TASK terminator = 0;
void (*on_end)(TASK) = nullptr;

std::size_t pool_events = 0; ///< behind them stand the tasks' own

// With 8 pool events, task 5 has event 14, the highest that start() makes room for when there are
// 5 tasks: 8 + 5 + 1.
SEMA event_of(TASK task) { return static_cast<SEMA>(pool_events + 1) + task; }
// This port never defines Timer. Its pointers are the kernel's timer blocks under another type, so
// they may only be converted back, not dereferenced.
_clkblk* block(Timer* timer) { return reinterpret_cast<_clkblk*>(timer); }

void bury() {
    for (;;) {
        KS_wait(event_of(terminator));
        // The event is binary, so several tasks that end in quick succession may leave a single
        // signal. Each wake-up therefore empties the whole graveyard.
        while (const TASK task = graveyard.take()) {
            // Terminated first: on_end may treat the stack as free, so the task must not be able
            // to run any more.
            KS_terminate(task);
            on_end(task);
        }
    }
}

} // namespace

void start(const PoolCounts& counts) {
    pool_events = counts.semaphores;
    // The first table that can't be made stops the chain, and the check below reports it before
    // the kernel starts.
    const bool has_room = rtxc_resource_create(counts.resources) == 0 &&
                          rtxc_semaphore_create(counts.semaphores + counts.tasks + 1) == 0 &&
                          rtxc_task_create(counts.tasks) == 0 &&
                          rtxc_timer_create(counts.timers) == 0;
    PELLUM_CHECK_TEXT(ASSERT, "no memory for the kernel's tables", has_room);
    rtxcinit();
    for (std::uint32_t i = 1; i <= counts.resources; ++i)
        KS_defres(i, 1);
}

void halt(const char* text) { rtxc::port::halt(text); }

// Tasks change at once, also in the middle: whoever signals has everything in order by then.
unsigned Section::enter() { return arch::irq_disable(); }
void Section::leave(unsigned before) { arch::irq_restore(before != 0); }

void signal(SEMA event) { KS_signal(event); }
void clear(SEMA event) { KS_pend(event); }

int wait(SEMA event, int timeout) {
    return timeout < 0 ? KS_wait(event) : KS_waitt(event, static_cast<std::uint32_t>(timeout));
}

SEMA wait_any(const SEMA* events) { return KS_waitm(events); }
// The kernel's answer goes out unchanged, so `signalled` and `pending` have to agree with its
// values.
long state(SEMA event) { return KS_inqsema(event); }
const char* describe(long state) {
    if (state == signalled) return "Occurred, no task waiting";
    return state == pending ? "Not occurred, nobody waiting" : "Not occurred, task waiting";
}
SEMA own_event() { return event_of(KS_inqtask()); }

void lock(PELLUMMUTEX mutex) { KS_lockw(mutex); }
void unlock(PELLUMMUTEX mutex) { KS_unlock(mutex); }

TASK create(const Thread& thread) {
    const TASK task = KS_alloc_task();
    if (task == 0) return 0;
    KS_deftask(task, thread.priority, thread.stack.data(), thread.stack.size(), thread.entry);
    KS_deftask_arg(task, thread.argument);
    return task;
}

void run(TASK task) { KS_execute(task); }

bool terminate(TASK task, void (*stopped)(TASK task)) {
    KS_suspend(task);
    stopped(task);
    KS_terminate(task);
    return true;
}

TASK start_terminator(const Thread& thread, void (*ended)(TASK task)) {
    // Frees the ring of an earlier start that wasn't stopped; at the first start the pointer is
    // null, which delete[] accepts.
    delete[] graveyard.tasks;
    graveyard = {.tasks = new (std::nothrow) TASK[rtxc::dntasks], .size = rtxc::dntasks};
    on_end = ended;
    // A task whose entry returns thereby takes the same way as one that calls end_self().
    rtxc_task_returned = end_self;
    // The number is stored before the task runs, because bury() derives the event it waits for
    // from `terminator`.
    terminator = create({thread.name, thread.priority, thread.stack, bury, nullptr});
    run(terminator);
    return terminator;
}

void stop_terminator() {
    // The terminator reads the ring, so it has to be gone before the memory is.
    KS_terminate(terminator);
    delete[] graveyard.tasks;
    graveyard = {};
}

void end_self() {
    {
        // The mask covers only the entry in the ring and ends before the signal, since threads
        // don't signal with interrupts masked. The signal has to follow the entry, or the
        // terminator could wake to an empty graveyard and sleep again.
        const arch::IrqMask mask;
        graveyard.put(KS_inqtask());
    }
    KS_signal(event_of(terminator));
    // The task can't give up the stack it stands on, so it stays suspended here until the
    // terminator ends it.
    KS_suspend(0);
}

TASK self() { return KS_inqtask(); }
void* argument(TASK task) { return KS_inqtask_arg(task); }
int priority(TASK task) { return KS_inqpriority(task); }
void set_priority(TASK task, int priority) { KS_defpriority(task, priority); }
// In this kernel the lower number is the more urgent: priority 3 runs before 7.
bool is_more_urgent(TASK a, TASK b) { return rtxc::rtxtcb[a].priority < rtxc::rtxtcb[b].priority; }
void sleep(int timeout) { KS_delay(0, static_cast<std::uint32_t>(timeout)); }

void print_titles(PellumPrinter print) {
    print("    %-5s _ %-10s _ %-3s _ %-6s _ %-10s %-6s %-6s _ %-s\n", "Task", "Ctrl Block", "Pri",
          "State", "Stack Base", "Size", "Max", "Name");
}

void print_thread(PellumPrinter print, const ThreadLine& thread) {
    const auto number = static_cast<unsigned long>(thread.task);
    const std::size_t touched = rtxc_task_stack_watermark(number);
    // The line is marked once half the stack has been touched, for example 512 of 1024.
    print(" %2s [%03x] | %p | %3d | 0x%08x | %p %#08x %#08x | %s\n",
          touched * 2 >= thread.stack.size() ? "!!" : "  ", static_cast<unsigned>(number),
          static_cast<void*>(rtxc_task_tcb(number)), thread.priority, rtxc_task_state(number),
          static_cast<void*>(thread.stack.data()), static_cast<unsigned>(thread.stack.size()),
          static_cast<unsigned>(touched), thread.name);
}

Timer* allocate_timer() { return reinterpret_cast<Timer*>(KS_alloc_timer()); }
void free_timer(Timer* timer) { KS_free_timer(block(timer)); }
void start_timer(Timer* timer, std::uint32_t first, std::uint32_t period, SEMA event) {
    KS_start_timer(block(timer), first, period, event);
}
void stop_timer(Timer* timer) { KS_stop_timer(block(timer)); }

void set_tick_rate(std::uint32_t per_second) { rtxc_timer_ticks_per_second_set(per_second); }
void tick() { KS_ISRtick(); }
void set_timestamps(std::uint32_t (*source)()) {
    rtxc_logger_timestamp_register(source);
    rtxc_logger_timestamp_within_isr_register(source);
}

} // namespace pellum::port
