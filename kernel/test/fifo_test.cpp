/*
 * Checks a fifo of fixed capacity, first alone and then between contexts. One test starts the
 * indices just before their wrap and compares what comes out with what went in. The other fills
 * the fifo from interrupts while two threads empty it, sleeping on its semaphore when they find
 * nothing.
 */
#include "kernel/containers/fifo.h"

#include "kernel/test/firmware.h"

#include <climits>
#include <gmock/gmock.h>

namespace {

using kernel_test::become_thread;
using kernel_test::interrupt;
using kernel_test::run;
using kernel_test::spawn;

TEST(Fifo, KeepsTheOrderAcrossTheWrapOfItsIndices) {
    run([] {
        constexpr std::uint32_t items = 6;
        // The largest multiple of 7 that fits: UINT_MAX leaves a remainder of 3, so this is
        // UINT_MAX - 3. Wrapping at a multiple of items + 1 keeps the index modulo 7 in step.
        constexpr std::uint32_t bound = UINT_MAX - UINT_MAX % (items + 1);
        kor_fifo fifo;
        ASSERT_EQ(_kor_fifo_init(&fifo, items, 3), KOR_ST_OK);
        // Equal indices mean empty. The third item added reaches the wrap.
        fifo.read_index = fifo.write_index = bound - 3;

        char item[3];
        EXPECT_EQ(_kor_fifo_try_remove(&fifo, item), KOR_ST_EMPTY);
        for (char i = 0; i < 100; i++) {
            for (char part = 0; part < 3; part++)
                item[static_cast<int>(part)] = static_cast<char>(i + part);
            if (i >= static_cast<char>(items)) {
                EXPECT_EQ(_kor_fifo_try_add(&fifo, item), KOR_ST_FULL);
                char oldest[3];
                EXPECT_EQ(_kor_fifo_try_remove(&fifo, oldest), KOR_ST_OK);
                // The oldest item began with i - 6, so its third byte is i - 4: at i = 10 it is 6.
                EXPECT_EQ(oldest[2], i - static_cast<char>(items) + 2);
            }
            EXPECT_EQ(_kor_fifo_try_add(&fifo, item), KOR_ST_OK);
        }
        EXPECT_LT(fifo.write_index, bound);
        _kor_fifo_destroy(&fifo);
    });
}

TEST(Fifo, HandsItemsFromInterruptsToThreads) {
    run([] {
        become_thread(10);
        static kor_fifo fifo;
        static std::vector<int> taken;
        ASSERT_EQ(_kor_fifo_init(&fifo, 4, sizeof(int)), KOR_ST_OK);
        for (int reader = 0; reader < 2; reader++)
            spawn(20, [] {
                for (int item; taken.size() < 300;) {
                    // A wake-up is no promise of an item, since the other reader may have been
                    // faster, so it tries again.
                    while (_kor_fifo_try_remove(&fifo, &item) == KOR_ST_EMPTY)
                        KOR_semaphore_wait(&fifo.items);
                    // Wakes another reader for the items that are left.
                    if (!_kor_fifo_is_empty(&fifo)) KOR_semaphore_signal(&fifo.items);
                    taken.push_back(item);
                }
            });
        // Three items fit into the four places because the more urgent readers empty the fifo
        // before main raises the next interrupt.
        for (int i = 0; i < 300; i += 3)
            interrupt([i] {
                for (int item = i; item < i + 3; item++)
                    EXPECT_EQ(_kor_fifo_try_add(&fifo, &item), KOR_ST_OK);
            });
        ASSERT_EQ(taken.size(), 300u);
        EXPECT_TRUE(std::is_sorted(taken.begin(), taken.end()));
    });
}

} // namespace
