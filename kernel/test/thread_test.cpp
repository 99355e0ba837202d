#include "kernel/lock.h"
#include "kernel/semaphore.h"
#include "kernel/test/firmware.h"
#include "kernel/thread.h"

#include <gmock/gmock.h>

namespace {

using kernel_test::become_thread;
using kernel_test::run;
using testing::ElementsAre;
using testing::HasSubstr;

std::vector<int> order;
void note(int value) { order.push_back(value); }

/// A thread that runs a function that a test has written in place.
kor_thread* spawn(unsigned priority, std::function<void()> body) {
    static std::vector<std::unique_ptr<std::function<void()>>> bodies;
    bodies.push_back(std::make_unique<std::function<void()>>(std::move(body)));
    return KOR_thread_create(
        "test",
        [](void* argument) {
            (*static_cast<std::function<void()>*>(argument))();
            KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
        },
        bodies.back().get(), nullptr, 4096, priority);
}

TEST(Semaphore, WakesTheMostUrgentAndOfEqualsTheFirst) {
    run([] {
        become_thread(1);
        static _kor_semaphore semaphore;
        EXPECT_EQ(KOR_semaphore_init(&semaphore, 0), 0u);
        const auto wait = [](int id) {
            return [id] {
                EXPECT_EQ(KOR_semaphore_wait(&semaphore), 0u);
                note(id);
            };
        };
        spawn(10, wait(10));
        spawn(20, wait(20));
        spawn(20, wait(21));
        for (int i = 0; i < 3; i++)
            EXPECT_EQ(KOR_semaphore_signal(&semaphore), 0u);
        EXPECT_EQ(KOR_semaphore_signal(&semaphore), 0x20001u);
    });
    EXPECT_THAT(order, ElementsAre(20, 21, 10));
}

} // namespace
