/*
 * Checks the lock and the once primitive with small scripts of threads whose interleaving is fixed
 * by their priorities. The body takes a priority with become_thread, and a more urgent thread from
 * spawn runs at once until it blocks or ends. Threads append their number to order, which is then
 * compared as a whole. The tests share first, second and order, and those that look at order
 * expect to start with an empty one.
 */
#include "kernel/sync/lock.h"

#include "kernel/sync/once.h"
#include "kernel/test/firmware.h"

#include <gmock/gmock.h>

namespace {

using kernel_test::abort_of;
using kernel_test::become_thread;
using kernel_test::run;
using kernel_test::spawn;
using testing::ElementsAre;

kor_lock first, second;
std::vector<int> order;

std::uint64_t priority_of(kor_thread* thread) {
    std::uint64_t value = 0;
    KOR_thread_get_attribute(thread, KOR_THREAD_PRIORITY, &value);
    return value;
}

// The number is recorded while the lock is held, so order shows who owned it in turn. The lock is
// captured by reference and has to outlive the thread.
auto hold(kor_lock& lock, int id) {
    return [&lock, id] {
        EXPECT_EQ(KOR_lock_lock(&lock), KOR_ST_OK);
        order.push_back(id);
        KOR_lock_unlock(&lock);
    };
}

TEST(Lock, HasOneOwnerAndDoesNotNest) {
    run([] {
        become_thread(10);
        EXPECT_EQ(KOR_lock_lock(&first), KOR_ST_OK);
        // The owner gets the same code from a blocking call as from a try, instead of waiting for
        // itself. Another thread's try gets a different one below.
        EXPECT_EQ(KOR_lock_lock(&first), 0x20002u);
        EXPECT_EQ(KOR_lock_try(&first), 0x20002u);
        spawn(20, [] {
            EXPECT_EQ(KOR_lock_try(&first), 0x80000006u);
            KOR_lock_unlock(&first); // not its own: nothing happens
            EXPECT_EQ(KOR_lock_try(&first), 0x80000006u);
        });
        KOR_lock_unlock(&first);
        spawn(20, [] { EXPECT_EQ(KOR_lock_try(&first), KOR_ST_OK); });
    });
}

TEST(Lock, OwnersInheritPriorityThroughChains) {
    run([] {
        become_thread(10);
        // Null stands for the calling thread in the attribute calls.
        kor_thread* const self = nullptr;
        KOR_lock_lock(&first);
        kor_thread* const middle = spawn(20, [] {
            KOR_lock_lock(&second);
            hold(first, 20)();
            KOR_lock_unlock(&second);
        });
        EXPECT_EQ(priority_of(self), 20u);
        // Blocks on second, whose owner middle is itself waiting for first. The 30 therefore
        // passes through middle to this thread, two locks away.
        spawn(30, hold(second, 30));
        EXPECT_EQ(priority_of(self), 30u);
        EXPECT_EQ(priority_of(middle), 30u);
        spawn(25, [] { order.push_back(25); }); // less urgent than who waits for the lock
        EXPECT_THAT(order, ElementsAre());
        KOR_lock_unlock(&first);
        // Middle gets first while it still runs at 30, records 20 and lets go of second. Then 30
        // goes on, and 25 comes last.
        EXPECT_THAT(order, ElementsAre(20, 30, 25));
        EXPECT_EQ(priority_of(self), 10u);
        EXPECT_EQ(priority_of(middle), 20u);
    });
}

TEST(Lock, GoesToTheMostUrgentWaiter) {
    run([] {
        // More urgent than all three waiters, so none of them runs until the base priority drops
        // to 5.
        become_thread(30);
        for (const std::uintptr_t mode : {std::uintptr_t{0}, kor_lock::no_hand_off}) {
            first.word = mode;
            order.clear();
            KOR_lock_lock(&first);
            for (const int priority : {10, 20, 21})
                spawn(static_cast<unsigned>(priority), hold(first, priority));
            // They come one by one while this thread waits, the less urgent ones last.
            KOR_thread_set_attribute(nullptr, KOR_THREAD_BASE_PRIORITY, 5);
            EXPECT_THAT(order, ElementsAre());
            KOR_lock_unlock(&first);
            EXPECT_THAT(order, ElementsAre(21, 20, 10));
            // With the lock free again, the word is back at its starting value: no trace of an
            // owner or waiter is left, and the mode survives.
            EXPECT_EQ(first.word, mode);
            KOR_thread_set_attribute(nullptr, KOR_THREAD_BASE_PRIORITY, 30);
        }
    });
}

TEST(Lock, InterruptHandlersMustNotTakeIt) {
    const std::string last_words = abort_of([] {
        become_thread(10);
        kernel_test::interrupt([] { KOR_lock_lock(&first); });
    });
    EXPECT_THAT(last_words, testing::HasSubstr("KOR_arch_in_thread_context()"));
}

TEST(Once, RunsTheRoutineBeforeAnybodyGoesOn) {
    run([] {
        become_thread(10);
        static kor_once once;
        static const auto routine = [] {
            order.push_back(1);
            // More urgent than its creator, this thread runs at once and meets a routine that has
            // begun but not ended. It has to wait, so 3 comes after 4, and its own routine, which
            // would record 2, never runs.
            spawn(20, [] {
                KOR_call_once(&once, [] { order.push_back(2); });
                order.push_back(3);
            });
            KOR_call_once(&once, [] {}); // from inside: no second run, no deadlock
            order.push_back(4);
        };
        KOR_call_once(&once, routine);
        // A second run would record another 1.
        KOR_call_once(&once, routine);
    });
    EXPECT_THAT(order, ElementsAre(1, 4, 3));
}

} // namespace
