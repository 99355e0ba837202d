/*
 * Takes the scheduler through its rules: which thread goes next, how one waits, is suspended or
 * holds switches back, and what a thread keeps for itself. A test body becomes a thread with a
 * priority, so a thread with a higher number runs at once and one with a lower number only when
 * the body gives way. The threads write to a shared list, and its order is the result of the
 * scheduling tests. Tests of fatal mistakes look at the last words of the abort instead.
 */
#include "kernel/threads/thread.h"

#include "kernel/diagnostics/thread_dump.h"
#include "kernel/interrupts/masking.h"
#include "kernel/test/firmware.h"
#include "kernel/threads/thread_key.h"

#include <cstring>
#include <gmock/gmock.h>

namespace {

using kernel_test::abort_of;
using kernel_test::become_thread;
using kernel_test::interrupt;
using kernel_test::run;
using kernel_test::spawn;
using testing::ElementsAre;
using testing::HasSubstr;

std::vector<int> order;
auto note(int id) {
    return [id] { order.push_back(id); };
}

TEST(Thread, RefusesWhatItCannotRun) {
    const std::string last_words = abort_of([] {
        become_thread(62);
        alignas(16) static std::byte stack[1024];
        const auto create = [](void* base, std::size_t size, unsigned priority) {
            return KOR_thread_create(
                "test", [](void*) {}, nullptr, base, size, priority);
        };
        EXPECT_FALSE(create(stack, 1024, 0));
        EXPECT_FALSE(create(stack, 1024, 63));
        // Eight bytes off the 16-byte alignment, though the size alone would do.
        EXPECT_FALSE(create(stack + 8, 512, 10));
        // 1000 is no multiple of 16: 62 * 16 is 992.
        EXPECT_FALSE(create(stack, 1000, 10));
        EXPECT_FALSE(create(nullptr, 0, 10)); // only the boot context can be adopted
        EXPECT_FALSE(create(nullptr, std::size_t{1} << 40, 10));
        EXPECT_TRUE(create(stack, 144, 1));
        EXPECT_TRUE(create(nullptr, 144, 62));
        // 128 bytes aren't refused but end in the abort: the stack must be larger, as the 144
        // above is.
        create(stack, 128, 10);
    });
    EXPECT_THAT(last_words, HasSubstr("stack_size > 128"));
}

TEST(Thread, TheMostUrgentRunsAndEqualsKeepTheirOrder) {
    run([] {
        spawn(20, note(20)); // nothing runs before the boot context is a thread
        static kor_thread* const urgent = spawn(20, note(21));
        KOR_thread_set_attribute(urgent, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
        spawn(10, [] {
            // The interrupt makes 21 runnable: at priority 20 against 10, it takes over before the
            // 10 is noted.
            interrupt(
                [] { KOR_thread_set_attribute(urgent, KOR_THREAD_STATE, KOR_THRSTATE_RUNNABLE); });
            order.push_back(10); // before the other one of its priority, which came later
        });
        spawn(10, note(11));
        EXPECT_THAT(order, ElementsAre());
        become_thread(5);
        EXPECT_THAT(order, ElementsAre(20, 21, 10, 11));
        spawn(5, note(5));
        spawn(4, note(4));
        // Yielding lets an equal go first but not a lesser one: 5 runs, 4 doesn't.
        _kor_thread_yield();
        EXPECT_THAT(order, ElementsAre(20, 21, 10, 11, 5));
    });
}

TEST(Thread, ReturningFromItsEntryStopsTheFirmware) {
    const std::string last_words = abort_of([] {
        become_thread(10);
        KOR_thread_create(
            "test", [](void*) {}, nullptr, nullptr, 1024, 20);
    });
    EXPECT_EQ(last_words, "ThEx:1");
}

TEST(Thread, WaitsForAConditionWithoutMissingIt) {
    run([] {
        become_thread(10);
        static bool condition = false;
        const auto wait = [] {
            // The object is named before the condition is tested. A wakeup that comes between the
            // test and the wait then finds this thread and cancels the wait; with the object named
            // later, it would be lost.
            KOR_thread_set_attribute(nullptr, KOR_THREAD_WAIT_OBJ, &condition);
            while (!condition) {
                KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_WAITING);
                order.push_back(condition);
            }
        };
        spawn(20, wait);
        spawn(20, wait);
        EXPECT_THAT(order, ElementsAre());
        int other;
        EXPECT_EQ(_kor_thread_wakeup(&other), KOR_ST_NOT_WOKEN);
        condition = true;
        // One wakeup releases both, and they run before it returns, as 20 beats 10.
        EXPECT_EQ(_kor_thread_wakeup(&condition), KOR_ST_OK);
        EXPECT_THAT(order, ElementsAre(1, 1));

        // Woken between the test and the wait: it doesn't wait.
        KOR_thread_set_attribute(nullptr, KOR_THREAD_WAIT_OBJ, &condition);
        interrupt([] { EXPECT_EQ(_kor_thread_wakeup(&condition), KOR_ST_OK); });
        // Nobody is left to wake this thread, so waiting here would hang the test.
        KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_WAITING);
    });
}

TEST(Thread, SuspendedOnesStayAwayUntilTheyAreResumed) {
    run([] {
        become_thread(10);
        kor_thread* const other = spawn(5, note(5));
        KOR_thread_set_attribute(other, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
        kor_thread* const self = _kor_current_thread;
        // Runs only once the body has suspended itself, since 1 is below 10. It notes 1, then
        // resuming the other lets 5 interrupt it, and at last it resumes the body.
        spawn(1, [=] {
            order.push_back(1);
            KOR_thread_set_attribute(other, KOR_THREAD_STATE, KOR_THRSTATE_RUNNABLE);
            KOR_thread_set_attribute(self, KOR_THREAD_STATE, KOR_THRSTATE_RUNNABLE);
        });
        KOR_thread_set_attribute(self, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
    });
    EXPECT_THAT(order, ElementsAre(1, 5));
}

TEST(Thread, SwitchesArePutOffWhileTheSchedulerIsPaused) {
    run([] {
        become_thread(10);
        const bool before = _kor_scheduler_pause();
        _kor_scheduler_resume(_kor_scheduler_pause()); // an inner pause ends nothing
        spawn(20, note(20));
        order.push_back(10);
        // Only now does the thread of priority 20 take over, after the 10 is in the list.
        _kor_scheduler_resume(before);
    });
    EXPECT_THAT(order, ElementsAre(10, 20));
}

TEST(Thread, MustNotStopWithInterruptsMasked) {
    const std::string last_words = abort_of([] {
        become_thread(10);
        KOR_disable_interrupts();
        KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
    });
    EXPECT_EQ(last_words, "ThIntr:0,1,1,1");
}

TEST(Thread, HasValuesOfItsOwn) {
    run([] {
        std::uint32_t key = 99;
        for (std::uint32_t i = 0; i < KOR_THREAD_KEYS; i++) {
            EXPECT_EQ(_kor_thread_key_create(&key), KOR_ST_OK);
            EXPECT_EQ(key, i);
        }
        EXPECT_EQ(_kor_thread_key_create(&key), 3u);
        become_thread(10);
        for (const std::uint32_t used : {2u, 5u, 15u}) {
            EXPECT_EQ(_kor_thread_specific_get(used), 0u);
            EXPECT_EQ(_kor_thread_specific_slot(used, used + 100), KOR_ST_OK);
        }
        // At 20 it runs at once, while key 5 holds 105 for the body, and still reads 0.
        spawn(20, [] { EXPECT_EQ(_kor_thread_specific_get(5), 0u); });
        EXPECT_EQ(_kor_thread_specific_get(2), 102u);
        EXPECT_EQ(_kor_thread_specific_get(4), 0u);
        EXPECT_EQ(_kor_thread_specific_get(5), 105u);
        // A key out of range is an error to set but reads as 0.
        EXPECT_EQ(_kor_thread_specific_slot(17, 1), 0x80000012u);
        EXPECT_EQ(_kor_thread_specific_get(17), 0u);
    });
}

TEST(Thread, StandsInTheDump) {
    run([] {
        become_thread(10);
        KOR_thread_create(
            "a name that is longer than its field", [](void*) {}, nullptr, nullptr, 1024, 5);
        constexpr std::size_t record = 72;
        // One byte more than two records: the dump wants room beyond a record, so 144 bytes get
        // just one, as the last check shows.
        std::byte dump[2 * record + 1];
        const auto word = [&](std::size_t offset) {
            std::uint32_t value;
            std::memcpy(&value, dump + offset, sizeof value);
            return value;
        };
        const arch::IrqMask masked;
        EXPECT_EQ(_kor_thread_dump(nullptr, dump, sizeof dump), 2 * record);
        EXPECT_EQ(word(0), 0x80000000); // the running one
        EXPECT_EQ(word(4), 10u);
        EXPECT_STREQ(reinterpret_cast<char*>(dump + 44), "main");
        EXPECT_EQ(word(record), 1u);
        EXPECT_EQ(word(record + 24), 1024u);
        // The name's field runs from 44 to the record's end at 72: 27 characters and the closing
        // zero.
        EXPECT_STREQ(reinterpret_cast<char*>(dump + record + 44), "a name that is longer than ");
        EXPECT_EQ(_kor_thread_dump(nullptr, dump, 2 * record), record);
    });
}

} // namespace
