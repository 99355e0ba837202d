/*
 * Takes kernel objects from the pools until none are left, gives them back and checks numbers,
 * counts and log output. The pools are single instances shared by the tests, so what is taken goes
 * back at the end. A table then lists wrong returns: each row holds a case name, the text of the
 * condition that fails and the code that breaks it, and the Faults suite runs once per row.
 */
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTimerPool.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>

namespace {

namespace port = pellum::port;
using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::log;
using pellum::test::run;
using testing::HasSubstr;

TEST(Pools, NumbersGoOutInOrderAndTheOldestComesAgain) {
    run([] {
        CSemaphorePool& pool = *CSemaphorePool::Instance();
        std::vector<SEMA> taken;
        // Stops at three, however many start-up has taken, so the numbers below are the last
        // three.
        while (pool.Available() > 3)
            taken.push_back(pool.ObjectAcquire());
        const SEMA first = pool.ObjectAcquire();
        EXPECT_EQ(pool.ObjectAcquire(), first + 1);
        EXPECT_EQ(pool.ObjectAcquire(), first + 2);
        EXPECT_EQ(pool.ObjectAcquire(), 0);
        log().clear();
        pool.Info(CLogger::Print);
        // Every number from 1 to first + 2 is out now, so the last number is also the count and
        // the peak: 62 if first is 60.
        const std::string all = std::to_string(first + 2);
        EXPECT_THAT(log(), HasSubstr("in-use = " + all + ", watermark = " + all));
        pool.Return(first + 1);
        EXPECT_EQ(pool.ObjectAcquire(), first + 1);
        for (SEMA semaphore = 1; semaphore <= first + 2; ++semaphore)
            pool.Return(semaphore);
        EXPECT_EQ(CQueuePool::Instance()->Managed(), pellum::profile.pools.queues - 1)
            << "number 1 is the pool's own";
    });
}

TEST(Pools, SignalsAreABudget) {
    run([] {
        CSignalPool& pool = *CSignalPool::Instance();
        std::uint32_t taken = 0;
        while (pool.Acquire())
            ++taken;
        EXPECT_EQ(taken, pellum::profile.pools.signals);
        // One Return too many would fail the pool's check, as the row
        // MoreSignalsComeBackThanThereAre shows.
        for (; taken > 0; --taken)
            pool.Return();
    });
}

TEST(Pools, TellWhetherAnEventIsWaitedFor) {
    run([] {
        // Starts at 1 so that the 0 checked below must have been written by SemaStatus.
        TASK task = 1;
        const char* const idle = CSemaphorePool::SemaStatus(5, &task);
        EXPECT_EQ(task, 0);
        EXPECT_THAT(idle, testing::StartsWith("Not occurred"));
        port::signal(5);
        EXPECT_THAT(CSemaphorePool::SemaStatus(5, nullptr), testing::StartsWith("Occurred"));
        EXPECT_EQ(port::wait(5, 0), PELLUM_OK) << "asking doesn't take the signal";
    });
}

const Fault pools_faults[] = {
    {"ASignalledEventGoesBack", "pellumSemaState (semaphore) == PELLUM_SEMA_EMPTY",
     [] {
         const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
         port::signal(semaphore);
         CSemaphorePool::Instance()->Return(semaphore);
         // Return takes the signal off as well as reporting it, so the number doesn't carry it to
         // its next owner.
         EXPECT_EQ(port::state(semaphore), port::pending);
     }},
    {"AQueueGoesBackWithItsEvent", "qheader[queue].nesema == NULLSEMA",
     [] {
         char entry;
         const PELLUMQUEUE number = CQueuePool::Instance()->ObjectAcquire();
         pellum::queue(number).define(1, 1, &entry);
         pellum::queue(number).attach(pellum::QueueCondition::not_empty, 1);
         CQueuePool::Instance()->Return(number);
     }},
    {"NoQueueGoesBack", "queue != 0", [] { EXPECT_EQ(CQueuePool::Instance()->Return(0), -1); }},
    {"AMailboxGoesBackThatIsNone", "mailbox <= CRTOSObjectPool::Managed()",
     [] { EXPECT_EQ(CMailboxPool::Instance()->Return(1000), -1); }},
    {"MoreSignalsComeBackThanThereAre", "ok == true", [] { CSignalPool::Instance()->Return(); }},
    {"ATimerGoesBackThatIsNone", "i < tot",
     [] {
         port::Timer* const timer = CTimerPool::Instance()->Acquire();
         // No timer has a null address, so this return fails; the next one gives the real timer
         // back.
         CTimerPool::Instance()->Return(nullptr);
         CTimerPool::Instance()->Return(timer);
     }},
};

INSTANTIATE_TEST_SUITE_P(Pools, Faults, testing::ValuesIn(pools_faults), fault_name);

} // namespace
