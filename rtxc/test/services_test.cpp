/*
 * Runs the kernel's services on a simulated machine, with each test body as the start-up context.
 * That context is less urgent than every task, so a task started or woken by it runs at once,
 * until it waits or ends, before the next line of the body. Tasks append letters to trace, and the
 * string then shows the order in which they ran.
 */
#include "rtxc/services.h"

#include "chip/native/machine.h"
#include "rtxc/bare/surroundings.h"
#include "rtxc/event_log.h"

#include <array>
#include <functional>
#include <gtest/gtest.h>
#include <string>

namespace {

/// Runs `body` as the start-up context of a freshly started kernel.
void with_kernel(const std::function<void()>& body) {
    chip::Machine machine([&](std::uint64_t) {
        // The tables have to exist before rtxcinit, which makes entry 0 of the task table the
        // running task.
        rtxc_semaphore_create(8);
        rtxc_resource_create(4);
        rtxc_task_create(6);
        rtxc_timer_create(2);
        rtxcinit();
        rtxc::start_tick();
        body();
    });
    const rtxc::Surroundings surroundings(machine);
    machine.run();
}

std::string trace;

/// Starts a task at once that runs a function without captures.
TASK run(int priority, void (*entry)()) {
    // Static, since the tasks go on using their stacks after this function has returned. Numbers
    // go from 1 to 6, so they serve as index directly.
    static std::array<std::array<std::byte, 1024>, 8> stacks;
    const TASK task = KS_alloc_task();
    if (task == 0) return 0;
    KS_deftask(task, priority, stacks[task].data(), stacks[task].size(), entry);
    KS_execute(task);
    return task;
}

TEST(Services, TheMostUrgentTaskRunsAndEqualsTakeTurnsInOrder) {
    with_kernel([] {
        // The two at 12 have to wait for their creator at 10, while the one at 8 interrupts it
        // before b is written. When the creator ends, c and d follow in the order of their start.
        run(10, [] {
            run(12, [] { trace += 'c'; });
            run(12, [] { trace += 'd'; });
            run(8, [] { trace += 'a'; });
            trace += 'b';
        });
        EXPECT_EQ(trace, "abcd");
        EXPECT_EQ(KS_inqtask(), 0);
    });
}

TEST(Services, ASemaphoreIsBinaryAndHasOneWaiter) {
    with_kernel([] {
        KS_signal(1);
        // The second signal finds the semaphore signalled already and adds nothing, so a single
        // wait uses up both.
        KS_signal(1);
        EXPECT_EQ(KS_inqsema(1), 0);
        EXPECT_EQ(KS_wait(1), RC_GOOD);
        EXPECT_EQ(KS_inqsema(1), -1);
        EXPECT_EQ(KS_waitt(1, 3), RC_TIMEOUT);

        const TASK first = run(10, [] {
            EXPECT_EQ(KS_wait(1), RC_GOOD);
            trace += 'w';
        });
        EXPECT_EQ(KS_inqsema(1), first);
        // The place is taken by the task, so this comes back at once instead of waiting.
        EXPECT_EQ(KS_wait(1), RC_CONFLICT);
        KS_signal(1);
        EXPECT_EQ(trace, "w") << "the signal switches at once";
    });
}

TEST(Services, AWaitForSeveralTakesTheFirstInListOrderOnly) {
    with_kernel([] {
        static constexpr SEMA list[] = {3, 1, 2, 0};
        KS_signal(2);
        KS_signal(1);
        // Semaphore 2 was signalled earlier, but 1 stands before it in the list. The signal of 2
        // stays until KS_pendm takes it back.
        EXPECT_EQ(KS_waitm(list), 1);
        EXPECT_EQ(KS_inqsema(2), 0);
        KS_pendm(list);
        // The list is static, so the lambda needs no capture.
        run(10, [] { trace = std::to_string(KS_waitm(list)); });
        KS_signal(2);
        EXPECT_EQ(trace, "2");
        EXPECT_EQ(KS_inqsema(3), -1) << "no longer waited for";
    });
}

TEST(Services, AnOwnerInheritsTheUrgencyOfWhoWaitsForItThroughAChain) {
    with_kernel([] {
        KS_defres(1, 1);
        KS_defres(2, 1);
        run(30, [] {
            KS_lockw(1);
            // Locked twice, so the first unlock below gives nothing away and a is written before
            // b.
            KS_lockw(1);
            run(20, [] {
                KS_lockw(2);
                KS_lockw(1); // waits for 30
                trace += 'b';
                KS_unlock(1);
                KS_unlock(2);
            });
            // This raises the owner of 2 to 10, and through it the task at 30 that the owner waits
            // for.
            run(10, [] {
                KS_lockw(2); // waits for 20, and so for 30
                trace += 'c';
                KS_unlock(2);
            });
            run(15, [] { trace += 'd'; }); // less urgent than what 30 has inherited
            KS_unlock(1);
            trace += 'a';
            // Now the lock goes to the task that started at 20 and still runs at 10, which writes
            // b. Its unlock of 2 lets c follow; with the inheritance over, 15 comes before 20 and
            // 30.
            KS_unlock(1);
            trace += 'e';
        });
        EXPECT_EQ(trace, "abcde");
        EXPECT_EQ(KS_lock(1), RC_GOOD);
        EXPECT_EQ(KS_unlock(2), RC_BUSY) << "not the owner";
    });
}

TEST(Services, TasksEndByThemselvesOrByOthersAndLeaveNothingBehind) {
    with_kernel([] {
        KS_defres(1, 1);
        // Twenty rounds start 60 tasks with only 6 numbers, so a number that didn't come back
        // would soon make run return 0.
        for (int i = 0; i < 20; ++i) {
            const TASK waits = run(10, [] { KS_wait(1); });
            const TASK locks = run(11, [] {
                KS_lockw(1);
                KS_delay(0, 1000);
            });
            const TASK queued = run(9, [] { KS_lockw(1); });
            ASSERT_NE(waits * locks * queued, 0);
            // One task ends while it waits for a semaphore, one while it queues for the lock, and
            // the last while it owns the lock and is delayed.
            KS_terminate(waits);
            KS_terminate(queued);
            KS_terminate(locks);
            EXPECT_EQ(KS_inqsema(1), -1);
            EXPECT_EQ(KS_lock(1), RC_GOOD);
            KS_unlock(1);
        }
        int tasks = 0;
        while (KS_alloc_task() != 0)
            ++tasks;
        EXPECT_EQ(tasks, 6);
    });
}

TEST(Services, TheClockWakesInOrder) {
    with_kernel([] {
        run(10, [] {
            KS_delay(0, 5);
            trace += '5';
        });
        run(11, [] {
            KS_delay(0, 3);
            trace += '3';
        });
        _clkblk* const timer = KS_alloc_timer();
        // Signals come at ticks 4, 6 and 8, and the delays end at 3 and 5, which gives 3, t, 5, t,
        // t.
        KS_start_timer(timer, 4, 2, 1);
        for (int i = 0; i < 3; ++i) {
            KS_wait(1);
            trace += 't';
        }
        KS_free_timer(timer);
        // A timer that was still running would signal within these 20 ticks.
        EXPECT_EQ(KS_waitt(1, 20), RC_TIMEOUT);
        EXPECT_EQ(trace, "3t5tt");
    });
}

TEST(Services, TheEventLogHandsOverItsRingsInTurn) {
    with_kernel([] {
        // Keeps the tick from adding events of its own between the counted ones.
        arch::irq_disable();
        unsigned long start = 0, count = 0;
        // Two calls give both rings a turn, so that neither starts with events from the start-up.
        RTOSStatTable(&start, &count);
        RTOSStatTable(&start, &count);
        static std::uint32_t time = 0;
        rtxc_logger_timestamp_register([] { return ++time; });
        for (std::uint32_t i = 0; i < 600; ++i)
            rtxc_logger(i);
        const rtxc::Event* const events = RTOSStatTable(&start, &count);
        ASSERT_EQ(count, rtxc::event_log_size);
        for (unsigned long i = 0; i < count; ++i) {
            const rtxc::Event& event = events[(start + i) % rtxc::event_log_size];
            // Of 600 events the ring keeps the newest 512, so the oldest left is number 88. The
            // clock counts from 1 and the values from 0, hence the difference of one.
            ASSERT_EQ(event.value, 600 - 512 + i);
            ASSERT_EQ(event.timestamp, event.value + 1);
            ASSERT_EQ(event.task, rtxc_task_tcb(0));
        }
        for (std::uint32_t i = 0; i < 10; ++i)
            rtxc_logger(i);
        const rtxc::Event* const next = RTOSStatTable(&start, &count);
        EXPECT_NE(next, events);
        ASSERT_EQ(count, 10u) << "only what was written since the ring's last turn";
        EXPECT_EQ(next[start].value, 0u);
    });
}

TEST(Services, TheStackWatermarkCountsWhatWasTouched) {
    with_kernel([] {
        alignas(16) static std::array<std::byte, 1024> stack;
        const TASK task = KS_alloc_task();
        // The task is never executed, so its stack holds just what its definition put there.
        KS_deftask(task, 10, stack.data(), stack.size(), [] {});
        const std::size_t at_start = rtxc_task_stack_watermark(task);
        // This is byte 424, in the step from 416 to 431. The 416 bytes below it are untouched, and
        // 1024 - 416 = 608.
        stack[stack.size() - 600] = std::byte{1};
        EXPECT_EQ(rtxc_task_stack_watermark(task), 608u);
        EXPECT_LT(at_start, 600u);
        EXPECT_EQ(rtxc_task_stack_watermark(0), 0u);
    });
}

} // namespace
