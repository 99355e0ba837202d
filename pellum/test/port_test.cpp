// What the framework relies on, whatever the kernel.

#include "pellum/port/port.h"

#include "arch/processor.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/test/firmware.h"

#include <gtest/gtest.h>

namespace {

namespace port = pellum::port;
using pellum::test::milliseconds;
using pellum::test::run;
using pellum::test::spawn;
using pellum::test::Urgency;

constexpr SEMA a = 1, b = 2, c = 3;
// Zero ends the list. Its order decides: with a and c both signalled, a is found first, though c
// was signalled earlier.
constexpr SEMA all[] = {b, a, c, 0};

// Whole milliseconds: at 1,000,000 counts a second it divides by 1000. The cut can put a
// difference off by one, so 9 can be right for a wait of 10.
std::uint64_t now() { return arch::counter() / (arch::counter_frequency() / 1000); }

TEST(Port, EventsAreBinaryAndAWaitTakesTheSignal) {
    run([] {
        EXPECT_EQ(port::state(a), port::pending);
        port::signal(a);
        // Adds nothing: the first wait below takes the one signal and the second runs out.
        port::signal(a);
        EXPECT_EQ(port::state(a), port::signalled);
        EXPECT_EQ(port::wait(a, 0), PELLUM_OK);
        EXPECT_EQ(port::wait(a, 0), PELLUM_WAIT_TIMEOUT);
        port::signal(a);
        port::clear(a);
        const std::uint64_t start = now();
        EXPECT_EQ(port::wait(a, milliseconds(10)), PELLUM_WAIT_TIMEOUT);
        EXPECT_GE(now() - start, 9u);
        EXPECT_LE(now() - start, 12u);
    });
}

TEST(Port, AWaitForAnyTakesTheFirstInListOrderOnly) {
    run([] {
        port::signal(c);
        port::signal(a);
        EXPECT_EQ(port::wait_any(all), a);
        EXPECT_EQ(port::state(c), port::signalled);
        port::clear(c);

        SEMA ended_by = 0;
        // The new thread is more urgent, so it's already waiting when spawn returns.
        spawn(Urgency::high, [&] { ended_by = port::wait_any(all); });
        EXPECT_EQ(ended_by, 0);
        EXPECT_NE(port::state(b), port::pending) << "somebody waits";
        port::signal(c);
        EXPECT_EQ(ended_by, c) << "the more urgent thread runs at once";
        EXPECT_EQ(port::state(a), port::pending);
        // Waking by c must also end the wait for a and b; otherwise this signal would go to the
        // other thread.
        port::signal(a);
        EXPECT_EQ(port::wait(a, 0), PELLUM_OK) << "no longer waited for by the other";
    });
}

TEST(Port, ASignalFromATimerWakesARunningImage) {
    run([] {
        port::Timer* const timer = port::allocate_timer();
        // First after 2 ms, then every 5: signals at 2, 7 and 12, so the third wait ends near 12.
        port::start_timer(timer, static_cast<std::uint32_t>(milliseconds(2)),
                          static_cast<std::uint32_t>(milliseconds(5)), a);
        const std::uint64_t start = now();
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(port::wait(a, PELLUM_FOR_EVER), PELLUM_OK);
        EXPECT_NEAR(static_cast<double>(now() - start), 12, 2);
        port::stop_timer(timer);
        // Long enough for four more periods, had the timer not stopped.
        EXPECT_EQ(port::wait(a, milliseconds(20)), PELLUM_WAIT_TIMEOUT);
        port::free_timer(timer);
    });
}

TEST(Port, AMutexNestsAndKeepsOthersOut) {
    run([] {
        std::string trace;
        {
            const CScopedLock outer(1);
            {
                const CScopedLock inner(1);
                // Blocks at once on the mutex. If the end of inner let it go, b would come before
                // a; only the end of outer does, and b then runs before c.
                spawn(Urgency::high, [&] {
                    const CScopedLock lock(1);
                    trace += 'b';
                });
            }
            trace += 'a';
        }
        trace += 'c';
        EXPECT_EQ(trace, "abc");
    });
}

TEST(Port, ThreadsRunByUrgencyKnowThemselvesAndSleep) {
    run([] {
        std::string trace;
        const TASK low = spawn(Urgency::low, [&] {
            EXPECT_NE(port::self(), 0);
            const TASK high = spawn(Urgency::high, [&] {
                trace += 'a';
                port::sleep(milliseconds(3));
                trace += 'c';
            });
            EXPECT_TRUE(port::is_more_urgent(high, port::self()));
            EXPECT_FALSE(port::is_more_urgent(port::self(), high));
            trace += 'b';
            port::sleep(milliseconds(6));
            trace += 'd';
        });
        EXPECT_EQ(trace, "ab") << "the start-up context comes last";
        // The threads refer to trace in this frame, so it must last until low has ended; high ends
        // first, after 3 ms against 6.
        while (CTaskPool::Instance()->IsAlive(low))
            port::sleep(milliseconds(1));
        EXPECT_EQ(trace, "abcd");
    });
}

} // namespace
