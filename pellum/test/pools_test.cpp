#include "pellum/CMailboxPool.h"
#include "pellum/CQueuePool.h"
#include "pellum/CSemaphorePool.h"
#include "pellum/CSignalPool.h"
#include "pellum/CTaskPool.h"
#include "pellum/port/port.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>

namespace {

using pellum::test::run;
using pellum::test::stop_of;

TEST(Pools, NumbersGoOutInOrderAndTheOldestComesAgain) {
    run([] {
        CSemaphorePool& pool = *CSemaphorePool::Instance();
        while (pool.Available() > 3)
            pool.ObjectAcquire();
        const SEMA first = pool.ObjectAcquire();
        EXPECT_EQ(pool.ObjectAcquire(), first + 1);
        EXPECT_EQ(pool.ObjectAcquire(), first + 2);
        EXPECT_EQ(pool.ObjectAcquire(), 0);
        for (SEMA semaphore = 1; semaphore <= first + 2; ++semaphore)
            pool.Return(semaphore);
        EXPECT_EQ(pool.ObjectAcquire(), 1);
        pool.Return(1);
    });
}

TEST(Pools, ASignalledEventDoesNotGoBack) {
    const std::string text = stop_of([] {
        const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
        pellum::port::signal(semaphore);
        CSemaphorePool::Instance()->Return(semaphore);
    });
    EXPECT_EQ(text, "pellumSemaState (semaphore) == PELLUM_SEMA_EMPTY");
    EXPECT_THAT(pellum::test::log(), testing::HasSubstr("ASSERT: /pellum/CSemaphorePool.cpp, "));
}

} // namespace
