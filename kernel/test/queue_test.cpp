/*
 * Tests the queue of fixed-size items from both ends: order and limits, handing over from
 * interrupts to threads, and blocking when there is no room. The first test uses the calls that
 * return at once and watches the counters. The other two rely on priorities: the threads are more
 * urgent than the body, so whoever can go on does so before the body's next step.
 */
#include "kernel/containers/queue.h"

#include "kernel/test/firmware.h"

#include <climits>
#include <gmock/gmock.h>

namespace {

using kernel_test::become_thread;
using kernel_test::interrupt;
using kernel_test::run;
using kernel_test::spawn;

TEST(Queue, KeepsTheOrderAcrossTheWrapOfItsIndices) {
    run([] {
        constexpr std::uint32_t items = 6;
        kor_queue queue;
        ASSERT_EQ(KOR_queue_init(&queue, items, 9), KOR_ST_OK);
        // Equal counters mean an empty queue, wherever they stand. From here the tenth item takes
        // them past UINT_MAX to 0.
        queue.read_counter = queue.write_counter = UINT_MAX - 9;

        char item[9] = {};
        EXPECT_EQ(KOR_queue_try_remove(&queue, item), KOR_ST_EMPTY);
        for (char i = 0; i < 100; i++) {
            for (char part = 0; part < 3; part++)
                item[static_cast<int>(part)] = static_cast<char>(i + part);
            // From the seventh item on the queue is full, and one has to leave first. With i = 6
            // the oldest is item 0, whose third byte is 0 + 2.
            if (i >= static_cast<char>(items)) {
                EXPECT_EQ(KOR_queue_try_add(&queue, item), KOR_ST_FULL);
                char oldest[9];
                EXPECT_EQ(KOR_queue_try_remove(&queue, oldest), KOR_ST_OK);
                EXPECT_EQ(oldest[2], i - static_cast<char>(items) + 2);
            }
            EXPECT_EQ(KOR_queue_try_add(&queue, item), KOR_ST_OK);
            EXPECT_EQ(KOR_queue_count(&queue), std::min<std::uint32_t>(i + 1, items));
        }
        // A hundred additions from UINT_MAX - 9 end at 90, which shows that the counter did wrap.
        EXPECT_LT(queue.write_counter, 100u);
        KOR_queue_destroy(&queue);
    });
}

TEST(Queue, HandsItemsFromInterruptsToThreads) {
    run([] {
        become_thread(10);
        static kor_queue queue;
        static std::vector<int> taken;
        ASSERT_EQ(KOR_queue_init(&queue, 4, sizeof(int)), KOR_ST_OK);
        // Both readers find the queue empty and block before the first interrupt comes.
        for (int reader = 0; reader < 2; reader++)
            spawn(20, [] {
                for (int item; taken.size() < 300;) {
                    KOR_queue_remove(&queue, &item);
                    taken.push_back(item);
                }
            });
        // Three items fit into the four places. The readers run when the handler is done and empty
        // the queue before the next one, so adding never fails.
        for (int i = 0; i < 300; i += 3)
            interrupt([i] {
                for (int item = i; item < i + 3; item++)
                    EXPECT_EQ(KOR_queue_try_add(&queue, &item), KOR_ST_OK);
            });
        ASSERT_EQ(taken.size(), 300u);
        EXPECT_TRUE(std::is_sorted(taken.begin(), taken.end()));
    });
}

TEST(Queue, WritersWaitForRoomWhateverTheItemsSize) {
    run([] {
        become_thread(10);
        // Sizes that are a multiple of a word and one that isn't, as the bytes must survive the
        // copy in either case.
        for (const std::size_t size : {8u, 11u, 16u, 32u}) {
            kor_queue queue;
            ASSERT_EQ(KOR_queue_init(&queue, 1, size), KOR_ST_OK);
            for (const char mark : {'a', 'b', 'c'})
                spawn(20, [&queue, size, mark] {
                    // The temporary string lives until the call returns, so its bytes stay valid
                    // however long the writer is blocked.
                    KOR_queue_add(&queue, std::string(size, mark).data());
                });
            // The first writer fills the one place and the others wait in turn. Each removal lets
            // the next one in before this thread goes on, so trying is enough here.
            for (const char mark : {'a', 'b', 'c'}) {
                std::string item(size, ' ');
                EXPECT_EQ(KOR_queue_try_remove(&queue, item.data()), KOR_ST_OK);
                EXPECT_EQ(item, std::string(size, mark));
            }
            KOR_queue_destroy(&queue);
        }
    });
}

} // namespace
