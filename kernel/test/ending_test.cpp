// Threads that end, take turns, or fail to come back to their loop.

#include "kernel/memory/malloc.h"
#include "kernel/test/firmware.h"
#include "kernel/threads/event_queue.h"
#include "kernel/threads/heartbeat.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/time_slice.h"

#include <gmock/gmock.h>

namespace {

using kernel_test::become_thread;
using kernel_test::run;
using kernel_test::spawn;

// A larger number is more urgent. Main runs at 10 and the terminator at 12, so each round has
// threads below, between, level with and above them. The heap has to end up where it stood after
// the first round.
TEST(Terminator, AThousandThreadsEndAndLeaveTheHeapAsItWas) {
    run([] {
        become_thread(10);
        ASSERT_EQ(KOR_terminator_thread_init(nullptr, 2048, 12), KOR_ST_OK);
        static int buried;
        const auto body = [](void*) {
            const kor_termination_callback callback{[](std::uint32_t, void*) { ++buried; },
                                                    nullptr};
            KOR_thread_set_attribute(nullptr, KOR_THREAD_USER_VALUE, &callback);
            // Without this pause a thread more urgent than main would run straight to its end
            // while it is being created.
            KOR_scheduler_pause(10);
        };
        // Less and more urgent than both the terminator and who joins them.
        const auto round = [&] {
            std::vector<kor_thread*> threads;
            for (const unsigned priority : {5, 11, 12, 20, 20})
                threads.push_back(
                    KOR_thread_create("short", body, nullptr, nullptr, 1024, priority));
            for (kor_thread* const thread : threads)
                EXPECT_EQ(KOR_thread_join(thread), KOR_ST_OK);
        };
        KOR_semaphore_preallocate(8, 4);
        round();
        // Measured after the preallocation and one full round, so that whatever these take from
        // the heap and keep does not count as a loss.
        const std::size_t before = KOR_heap_free();
        // Starts at 1 because one round has already run: 200 rounds of five threads make the 1000
        // burials.
        for (int i = 1; i < 200; ++i)
            round();
        EXPECT_EQ(buried, 1000);
        EXPECT_EQ(KOR_heap_free(), before);
    });
}

TEST(Terminator, AThreadHasOneJoiner) {
    run([] {
        become_thread(10);
        KOR_terminator_thread_init(nullptr, 2048, 62);
        // At priority 5 it can't run while main is busy at 10, so it is still alive when both
        // joins are tried.
        kor_thread* const thread = KOR_thread_create(
            "short", [](void*) {}, nullptr, nullptr, 1024, 5);
        kor_status first = 1;
        // More urgent than main, so it runs at once and takes the only place as joiner before main
        // asks.
        spawn(20, [&] { first = KOR_thread_join(thread); });
        EXPECT_EQ(KOR_thread_join(thread), KOR_ST_OVERLAP);
        EXPECT_EQ(KOR_thread_join(nullptr), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(KOR_scheduler_pause(0), KOR_ST_INVALID_ARGUMENT);
        // Lets the thread at 5 run and end, which releases the first joiner. That one writes to a
        // local of this frame, so main must not leave earlier.
        KOR_scheduler_pause(1000);
        EXPECT_EQ(first, KOR_ST_OK);
    });
}

TEST(TimeSlices, TwoBusyEqualsAlternate) {
    run([] {
        become_thread(20);
        // With slices of 1000, a pause of 5500 holds five whole turns and half of a sixth: a, b,
        // a, b, a, b.
        _kor_scheduler_init_quantum(0, 1000);
        static std::string turns;
        for (const char name : {'a', 'b'})
            spawn(10, [name] {
                for (;;) {
                    // Adds a letter only when the other thread wrote last, so the string records
                    // changes of turn and not passes of the loop.
                    if (!turns.ends_with(name)) turns += name;
                    _kor_delay_us(10);
                }
            });
        KOR_scheduler_pause(5500);
        EXPECT_EQ(turns, "ababab");
    });
}

TEST(Heartbeat, StopsTheFirmwareWhenALoopStandsOutsideAPause) {
    static bool survived_the_pause;
    const std::string words = kernel_test::abort_of([] {
        become_thread(10);
        static kor_workloop loop;
        static kor_heartbeat heartbeat{.period = 100'000};
        static kor_pulse pulse;
        _kor_workloop_init(&loop, "watched", nullptr, 2048, 20);
        _kor_heartbeat_watch(&heartbeat, &pulse, &loop);
        // Holds the loop for two and a half periods. The sleep leaves the processor free, so it is
        // the held loop that keeps the pulse from being answered.
        const auto block = [] {
            _kor_workloop_enter(&loop);
            _kor_sleep(250'000);
            _kor_workloop_leave(&loop);
        };
        // Five periods with an idle loop have to pass without an abort.
        _kor_sleep(500'000);
        // Stops are counted: after two stops and one restart the watch still rests, and the first
        // block goes unnoticed. The second restart wakes it, and the block after that must abort.
        _kor_heartbeat_stop(&heartbeat);
        _kor_heartbeat_stop(&heartbeat);
        _kor_heartbeat_restart(&heartbeat);
        block();
        _kor_heartbeat_restart(&heartbeat);
        survived_the_pause = true;
        block();
    });
    EXPECT_TRUE(survived_the_pause);
    EXPECT_THAT(words, testing::StartsWith("No pulse on 0x"));
}

TEST(EventQueue, HoldsFourItemsUntilItsLoopRuns) {
    run([] {
        become_thread(20);
        static kor_workloop loop;
        static kor_event_queue source;
        std::string relayed;
        _kor_workloop_init(&loop, "relay", nullptr, 2048, 10);
        _kor_callback_register(
            &source,
            [](void* text, const void* item) {
                *static_cast<std::string*>(text) += static_cast<const char*>(item)[23];
            },
            &relayed);
        _kor_workloop_add_source(&loop, &source);
        // Main at 20 keeps the loop at 10 from running, so nothing is taken out between the posts
        // and the fifth finds the queue full. Each string dies with its statement, so the queue
        // has to hold the bytes itself.
        for (const char mark : std::string("abcde"))
            EXPECT_EQ(_kor_event_queue_post(&source, std::string(24, mark).data()),
                      mark == 'e' ? KOR_ST_FULL : KOR_ST_OK);
        _kor_sleep(100);
        EXPECT_EQ(relayed, "abcd");
    });
}

} // namespace
