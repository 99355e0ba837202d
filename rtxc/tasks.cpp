/*
 * Manages the table of tasks and their lives: a number is allocated, given a stack and an entry,
 * executed, and returned to the free list when the task ends. The state decides what each service
 * may do, and the scheduler's lists are changed to match it before the request ends and switches.
 * Entry 0 is the start-up context, which is never handed out. rtxc_task_create has to come before
 * rtxcinit, because start_scheduler takes that entry.
 */
#include "rtxc/event_log.h"
#include "rtxc/port.h"
#include "rtxc/scheduler.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace rtxc {

Task* rtxtcb = nullptr;
std::size_t dntasks = 0;

namespace {

/// The oldest is taken first: somebody may still wait for the end of a task that has just gone, and
/// must not take another one for it.
struct FreeTasks {
    Task* first = nullptr;
    Task* last = nullptr;

    void put(Task& task) {
        task.state = unused;
        task.next = nullptr;
        (first == nullptr ? first : last->next) = &task;
        last = &task;
    }
    // Taking the last one leaves the pointer last stale, which does no harm: put looks at first to
    // see whether the list is empty.
    Task* take() {
        Task* const task = first;
        if (task != nullptr) first = task->next;
        return task;
    }
} free_tasks;
constexpr int lowest_priority = 253; ///< behind it come the start-up context and idling

// What a stack holds where nobody has been yet, and the step in which that is looked at.
constexpr std::uint64_t untouched = 0x5da35da35da35da3;
constexpr std::size_t stack_step = 16;

Task& task_or_caller(TASK task) { return task == 0 ? *hipritsk : rtxtcb[task]; }

// Every new task starts here; switch_task has already made it hipritsk. An entry that returns ends
// its task through the hook.
void begin() {
    hipritsk->entry();
    rtxc_task_returned();
}

// Clamping comes before the cast, which would turn 300 into the urgent 44 instead of 253.
std::uint8_t valid_priority(int priority) {
    return static_cast<std::uint8_t>(std::clamp(priority, 0, lowest_priority));
}

void leave_wait(Task& task) {
    if ((task.state & waiting) != 0) leave_semaphores(task);
    if ((task.state & locking) != 0) leave_resource(task);
}

} // namespace
} // namespace rtxc

using namespace rtxc;

void (*rtxc_task_returned)() = [] { KS_terminate(0); };

int rtxc_task_create(std::size_t count) {
    delete[] rtxtcb;
    rtxtcb = new (std::nothrow) Task[count + 1]();
    if (rtxtcb == nullptr) return -1;
    dntasks = count;
    free_tasks = {};
    for (std::size_t i = 1; i <= count; ++i) {
        rtxtcb[i].number = static_cast<std::uint32_t>(i);
        free_tasks.put(rtxtcb[i]);
    }
    return 0;
}

void rtxcinit() {
    rtxc_logger_init();
    port::install_vectors();
    start_scheduler();
}

TASK KS_alloc_task() {
    const Request request(Service::allocate_task);
    Task* const task = free_tasks.take();
    if (task == nullptr) return 0;
    task->state = defined;
    return task->number;
}

void KS_deftask(TASK task, int priority, std::byte* stack, std::size_t size, void (*entry)()) {
    const Request request(Service::define_task);
    Task& it = rtxtcb[task];
    // Moves the start up to the next multiple of 16 and rounds the size down. A stack of 1024
    // bytes that starts 8 past such a multiple loses 8 bytes in front and 8 behind, and 1008
    // remain.
    std::byte* const base = stack + (-reinterpret_cast<std::uintptr_t>(stack) & (stack_step - 1));
    it.stack = base;
    it.stack_size = static_cast<std::size_t>(stack + size - base) & ~(stack_step - 1);
    std::fill_n(reinterpret_cast<std::uint64_t*>(base), it.stack_size / 8, untouched);
    it.entry = entry;
    it.held = nullptr;
    it.priority = it.own_priority = valid_priority(priority);
    it.frame = port::prepare(it, begin);
}

void KS_deftask_arg(TASK task, void* argument) { task_or_caller(task).argument = argument; }

void KS_execute(TASK task) {
    const Request request(Service::execute);
    if (rtxtcb[task].state == defined) wake(rtxtcb[task], RC_GOOD);
}

void KS_suspend(TASK task) {
    const Request request(Service::suspend);
    Task& it = task_or_caller(task);
    if ((it.state & (suspended | unused)) != 0) return;
    // A waiting task stays entered where it waits and keeps its alarm; the added bit makes wake
    // leave it off the ready list. The removal comes first because it tests for the plain ready
    // state.
    if (it.state == ready) remove(it);
    it.state |= suspended;
}

void KS_terminate(TASK task) {
    const Request request(Service::terminate);
    Task& it = task_or_caller(task);
    if ((it.state & unused) != 0) return;
    // The state tells which wait to leave and whether the task is in the ready list, so both steps
    // come before it is overwritten. The number is freed last, when nothing is held under it any
    // more.
    leave_wait(it);
    remove(it);
    it.state = unused;
    release_resources(it);
    port::release(it);
    free_tasks.put(it);
}

void KS_defpriority(TASK task, int priority) {
    const Request request(Service::priority);
    change_priority(task_or_caller(task), valid_priority(priority));
}

int KS_inqpriority(TASK task) { return task_or_caller(task).own_priority; }
void* KS_inqtask_arg(TASK task) { return task_or_caller(task).argument; }
TASK KS_inqtask() { return hipritsk->number; }

void KS_delay(TASK, std::uint32_t ticks) {
    const Request request(Service::delay);
    if (ticks != 0) block(delayed, ticks);
}

Task* rtxc_task_tcb(unsigned long task) { return &rtxtcb[task]; }
std::uint32_t rtxc_task_state(unsigned long task) { return rtxtcb[task].state; }

// Counts untouched steps from the low end, since stacks grow downwards, and stops at the first one
// written to. The result is therefore a multiple of 16, and it is 0 for a task without a stack.
std::size_t rtxc_task_stack_watermark(unsigned long task) {
    const Task& it = rtxtcb[task];
    std::size_t free = 0;
    for (; free < it.stack_size; free += stack_step) {
        const auto* const words = reinterpret_cast<const std::uint64_t*>(it.stack + free);
        if (words[0] != untouched || words[1] != untouched) break;
    }
    return it.stack_size - free;
}
