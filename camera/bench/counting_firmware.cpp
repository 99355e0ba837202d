// The camera's firmware, with a count of each task's instructions and of all allocations. The
// linker puts the functions at the end before the controller, the two ways to switch tasks, and the
// allocator.

#include "arch/aarch64/sysreg.h"
#include "camera/bench/cost_words.h"
#include "pellum/memory/heap.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"
#include "rtxc/event_log.h"
#include "rtxc/kernel.h"

#include <algorithm>
#include <utility>

namespace {

// Numbers from here on become 0 in running(), which keeps an index into these arrays in bounds.
constexpr std::size_t most_tasks = 256;
std::uint64_t of_task[most_tasks], of_interrupts = 0, allocations = 0;
std::uint64_t at_last_wait[most_tasks], longest_run[most_tasks];
// The counter's value at the last charge. All accounts share it, so no stretch is charged twice.
std::uint32_t since = 0;

// Both readings have 32 bits, so the difference survives a wrap of the counter: from 0xFFFFFFF0 to
// 0x10 it is 0x20. Fewer than 2^32 instructions may lie between two charges.
void charge(std::uint64_t& account) {
    const auto now = static_cast<std::uint32_t>(ARCH_READ(pmevcntr0_el0));
    account += now - std::exchange(since, now);
}
/// The idle task has no number, and counts as task 0.
std::size_t running() {
    // The subtraction is unsigned: an address below the table gives a huge number, which the next
    // line turns into 0.
    const std::size_t number = (reinterpret_cast<std::uintptr_t>(rtxc::hipritsk) -
                                reinterpret_cast<std::uintptr_t>(&rtxc::rtxtcb[0])) /
                               sizeof(rtxc::Task);
    return number < most_tasks ? number : 0;
}
std::uint64_t& running_task() { return of_task[running()]; }

/// A run lasts from one wait to the next.
void end_run(std::size_t task) {
    // With 600 charged at the last wait and 900 now, the run took 300.
    const std::uint64_t before = std::exchange(at_last_wait[task], of_task[task]);
    longest_run[task] = std::max(longest_run[task], of_task[task] - before);
}

/// What the running task has taken so far. An interrupt may charge it meanwhile.
std::uint64_t instructions() {
    const volatile std::uint64_t& account = running_task();
    for (;;) {
        const std::uint64_t charged = account;
        // If an interrupt charges the account between the two reads, `since` has moved and this
        // sum is wrong. The account then differs from `charged`, and the loop tries again;
        // volatile makes it read memory each time.
        const std::uint64_t all =
            charged + (static_cast<std::uint32_t>(ARCH_READ(pmevcntr0_el0)) - since);
        if (charged == account) return all;
    }
}
std::uint64_t dearest_faces = 0, heap_for_faces = 0;

void report() {
    constexpr int ticks_a_second = 1000;
    constexpr std::uint64_t retired = 0x08;
    // The event is chosen before the counter is enabled; the last write sets the common enable bit
    // and keeps the register's other bits.
    ARCH_WRITE(pmevtyper0_el0, retired);
    ARCH_WRITE(pmcntenset_el0, 1);
    ARCH_WRITE(pmcr_el0, ARCH_READ(pmcr_el0) | 1);
    // Clears the account even when it prints nothing, so that the next report starts from zero.
    const auto print = [](std::uint64_t& account, const char* name, const char* kind = "") {
        if (account != 0 && name != nullptr)
            CLogger::Print("%s%lu %s%s\n", cost_mark, account, kind, name);
        account = 0;
    };
    for (;;) {
        pellum::port::sleep(ticks_a_second);
        for (std::size_t task = 1; task < most_tasks; ++task) {
            if (task == running() || of_task[task] == 0) continue;
            const char* const name = CTaskPool::Instance()->LabelGet(static_cast<TASK>(task));
            std::uint64_t stack = name != nullptr ? rtxc_task_stack_watermark(task) : 0;
            // The account is about to be cleared, so the mark moves down with it and may wrap
            // below zero. A mark of 600 with 900 charged becomes -300; after 200 more, end_run()
            // still finds 200 + 300 = 500.
            at_last_wait[task] -= of_task[task];
            print(of_task[task], name);
            print(longest_run[task], name, cost_of_a_run);
            print(stack, name, cost_of_stack);
            pellum::port::sleep(1); // a burst of lines keeps the host from its pictures
        }
        print(of_interrupts, "interrupts");
        print(allocations, cost_of_allocations);
        print(dearest_faces, cost_of_faces);
        print(heap_for_faces, heap_of_faces);
        CLogger::Print("%s", cost_report_ends);
    }
}

} // namespace

CObject* plain_controller() asm("__real__ZN6camera17create_controllerEv");
CObject* counted_controller() asm("__wrap__ZN6camera17create_controllerEv");
CObject* counted_controller() {
    constexpr int priority = 100; // behind all that it counts: else a report delays a frame
    CTaskPool::Instance()->Spawn("COST", priority, 4096, report, nullptr, true);
    return plain_controller();
}

void* plain_malloc(sGeneralHeap*, std::size_t) asm("__real__Z14general_mallocP12sGeneralHeapm");
void* counted_malloc(sGeneralHeap*, std::size_t) asm("__wrap__Z14general_mallocP12sGeneralHeapm");
void* counted_malloc(sGeneralHeap* heap, std::size_t size) {
    ++allocations;
    return plain_malloc(heap, size);
}

void plain_faces(void*, std::size_t, std::size_t, void*, std::size_t,
                 void*) asm("__real__ZN16CAICamProcKesto115BufferProcessorEmmPP7CBuffermPv");
void counted_faces(void*, std::size_t, std::size_t, void*, std::size_t,
                   void*) asm("__wrap__ZN16CAICamProcKesto115BufferProcessorEmmPP7CBuffermPv");
void counted_faces(void* filter, std::size_t pin, std::size_t count, void* buffers,
                   std::size_t size, void* extra) {
    const std::size_t heap = heap_space_allocated();
    const std::uint64_t before = instructions();
    plain_faces(filter, pin, count, buffers, size, extra);
    dearest_faces = std::max(dearest_faces, instructions() - before);
    // The inner maximum keeps the difference from wrapping when the heap has shrunk: 500 before
    // and 400 after give 0.
    heap_for_faces = std::max(heap_for_faces, std::max(heap_space_allocated(), heap) - heap);
}

extern "C" {
void* __real_RTXCHandler(void* frame);
void* __wrap_RTXCHandler(void* frame) {
    charge(running_task());
    // Taken before the call, which may switch to another task. Only a caller left waiting has
    // ended its run; one that was preempted goes on with it.
    const std::size_t caller = running();
    void* const next = __real_RTXCHandler(frame);
    if (caller != 0 && rtxc::rtxtcb[caller].state == rtxc::waiting) end_run(caller);
    return next;
}
void* __real_irqc(void* frame);
void* __wrap_irqc(void* frame) {
    // Up to here the interrupted task pays; what the handler takes goes to `of_interrupts`.
    charge(running_task());
    void* const next = __real_irqc(frame);
    charge(of_interrupts);
    return next;
}
}
