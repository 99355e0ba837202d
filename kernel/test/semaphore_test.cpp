/*
 * Tests who a semaphore wakes, what it remembers and how it is registered. Threads block in
 * wait_for and append their number to order when they come through, so order shows the sequence of
 * wake-ups. A signal tells by its result whether it woke somebody. Waiters may take nubs from a
 * common pool, and expect_all_nubs_free checks that none stays behind.
 */
#include "kernel/sync/semaphore.h"

#include "arch/processor.h"
#include "kernel/sync/lock.h"
#include "kernel/sync/wait_nub.h"
#include "kernel/test/firmware.h"

#include <gmock/gmock.h>

namespace {

using kernel_test::abort_of;
using kernel_test::become_thread;
using kernel_test::interrupt;
using kernel_test::run;
using kernel_test::spawn;
using testing::ElementsAre;

_kor_semaphore a, b;
std::vector<int> order;

auto wait_for(_kor_semaphore& semaphore, int id) {
    return [&semaphore, id] {
        EXPECT_EQ(KOR_semaphore_wait(&semaphore), KOR_ST_OK);
        order.push_back(id);
    };
}

void expect_all_nubs_free() {
    EXPECT_EQ(_kor_semaphore_free_nubs.num_free_nubs, _kor_semaphore_free_nubs.total);
}

TEST(Semaphore, WakesTheMostUrgentAndOfEqualsTheFirst) {
    run([] {
        become_thread(1);
        spawn(10, wait_for(a, 10));
        spawn(20, wait_for(a, 20));
        // Has the same priority as the one before, so the number 21 tells which of the two came
        // first.
        spawn(20, wait_for(a, 21));
        for (int i = 0; i < 3; i++)
            EXPECT_EQ(KOR_semaphore_signal(&a), KOR_ST_OK);
        // The three waiters are gone, so a fourth signal finds nobody.
        EXPECT_EQ(KOR_semaphore_signal(&a), KOR_ST_NOT_WOKEN);
        expect_all_nubs_free();
    });
    EXPECT_THAT(order, ElementsAre(20, 21, 10));
}

TEST(Semaphore, KeepsOneSignal) {
    run([] {
        become_thread(10);
        EXPECT_EQ(KOR_semaphore_signal(&a), KOR_ST_NOT_WOKEN);
        // Two signals without a waiter count as one. The thread below therefore passes its first
        // wait and blocks in the second.
        EXPECT_EQ(KOR_semaphore_signal(&a), KOR_ST_NOT_WOKEN);
        spawn(20, [] {
            wait_for(a, 1)();
            wait_for(a, 2)();
        });
        EXPECT_THAT(order, ElementsAre(1));
        interrupt([] {
            EXPECT_EQ(KOR_semaphore_signal(&a), KOR_ST_OK);
            EXPECT_THAT(order, ElementsAre(1)); // the thread runs when the handler is done
        });
        EXPECT_THAT(order, ElementsAre(1, 2));
    });
}

TEST(Semaphore, AWaitForSeveralEndsWithTheFirstSignal) {
    run([] {
        become_thread(10);
        static _kor_semaphore* const both[] = {&a, &b, nullptr};
        static _kor_semaphore* fired;
        const auto wait = [] {
            // The wait is entered with interrupts off, and gets what irq_disable returned.
            EXPECT_EQ(_kor_semaphore_wait_list(&fired, both, 2, arch::irq_disable()), KOR_ST_OK);
        };
        spawn(20, wait_for(b, 1)); // named by the word alone until the next one comes
        // Waits for a and b at once, and stands behind the first thread in the queue of b. It
        // takes the second signal to b to end this wait.
        spawn(20, wait);
        EXPECT_EQ(KOR_semaphore_signal(&b), KOR_ST_OK);
        EXPECT_THAT(order, ElementsAre(1));
        EXPECT_EQ(KOR_semaphore_signal(&b), KOR_ST_OK);
        EXPECT_EQ(fired, &b);
        expect_all_nubs_free();

        // Nobody waits for the other one any more. Of two signalled ones the first is taken.
        EXPECT_EQ(KOR_semaphore_signal(&a), KOR_ST_NOT_WOKEN);
        EXPECT_EQ(KOR_semaphore_signal(&b), KOR_ST_NOT_WOKEN);
        // Both are signalled, so the call returns without blocking. It takes a, which is first in
        // the list, and leaves the signal of b for a later wait.
        wait();
        EXPECT_EQ(fired, &a);
        EXPECT_EQ(b.value, KOR_SEMAPHORE_STATE_SIGNALLED);
    });
}

TEST(Semaphore, AWaiterMovesUpWithItsPriority) {
    run([] {
        become_thread(1);
        static kor_lock lock;
        spawn(10, [] {
            KOR_lock_lock(&lock);
            wait_for(a, 10)();
            KOR_lock_unlock(&lock);
        });
        kor_thread* const second = spawn(11, wait_for(a, 11));
        spawn(12, wait_for(a, 12));
        spawn(30, [] { KOR_lock_lock(&lock); }); // lends its priority to the first
        // Without changes the order would be 12, 11, 10. The first thread now waits with a lent 30
        // and the second with 13, which turns it round: both must be moved while they are already
        // in the queue.
        KOR_thread_set_attribute(second, KOR_THREAD_BASE_PRIORITY, 13);
        for (int i = 0; i < 3; i++)
            KOR_semaphore_signal(&a);
    });
    EXPECT_THAT(order, ElementsAre(10, 11, 12));
}

TEST(Semaphore, IsRegisteredOnce) {
    const std::string last_words = abort_of([] {
        std::array<_kor_semaphore, 20> many;
        // Init must overwrite whatever value it finds, as the check for an empty state shows.
        many.fill({KOR_SEMAPHORE_STATE_SIGNALLED}); // what was there before
        for (_kor_semaphore& semaphore : many)
            EXPECT_EQ(KOR_semaphore_init(&semaphore, 1), KOR_ST_OK);
        EXPECT_EQ(many[3].value, KOR_SEMAPHORE_STATE_EMPTY);
        EXPECT_EQ(KOR_semaphore_uninit(&many[3]), KOR_ST_OK);
        EXPECT_EQ(KOR_semaphore_uninit(&many[3]), KOR_ST_NOT_FOUND);
        EXPECT_EQ(KOR_semaphore_init(&many[3], 0), KOR_ST_OK);
        // Still registered from the line before, so this one aborts. After an uninit the same
        // semaphore could be registered again.
        KOR_semaphore_init(&many[3], 0);
    });
    EXPECT_THAT(last_words, testing::HasSubstr("KOR_ST_NOT_FOUND == result"));
}

} // namespace
