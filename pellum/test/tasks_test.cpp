/*
 * Follows tasks through the pool: spawned until no record is left, ended by themselves or by
 * another's call, and shown in the task list and the processor account. Several bodies go to the
 * pool as plain function pointers, so their lambdas capture nothing and reach shared data through
 * static variables. Spawned tasks are more urgent than the test body and run until they block
 * before the spawn returns. Number 0 stands for the calling task in IsAlive, LabelGet and
 * Terminate.
 */
#include "pellum/tasks/CTaskPool.h"

#include "arch/processor.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/mailbox.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>
#include <vector>

namespace {

namespace port = pellum::port;
using pellum::test::log;
using pellum::test::milliseconds;
using pellum::test::run;
using pellum::test::spawn;
using pellum::test::Urgency;

CTaskPool& pool() { return *CTaskPool::Instance(); }

TEST(Tasks, EndByThemselvesAndTheirRecordsComeBack) {
    run([] {
        char entry = 0;
        pellum::Queue gate;
        gate.define(1, 1, &entry);
        std::size_t tasks = 0;
        // Each task blocks on the empty gate and keeps its record, until spawn returns 0 for want
        // of one.
        while (spawn(Urgency::high, [&] { gate.take(&entry, PELLUM_FOR_EVER); }) != 0)
            ++tasks;
        EXPECT_EQ(tasks, pellum::profile.pools.tasks - 1);
        gate.put(&entry);
        // Gives the ended task's record time to come back before the next spawn.
        port::sleep(milliseconds(1));
        EXPECT_NE(spawn(Urgency::high, [] {}), 0) << "one has ended";
        // One waiter has been let go, so tasks - 1 puts free the rest, which use gate and entry in
        // this frame.
        while (--tasks > 0)
            gate.put(&entry);
    });
}

TEST(Tasks, AreEndedByOthersWhereTheKernelCan) {
    run([] {
        const auto until_asked = [] {
            // Serves both kernels: where a task can't be ended from outside, it sees here that
            // it's no longer alive and returns.
            while (pool().IsAlive(0))
                port::sleep(milliseconds(1));
        };
        const TASK task = pool().Spawn("TEST", 20, 1024, until_asked, nullptr, true);
        EXPECT_EQ(pool().IsAlive(task), 1);
        EXPECT_EQ(pool().Terminate(task), 0);
        EXPECT_EQ(pool().IsAlive(task), 0);
        // IsAlive already says no, but the task itself may still be on its way out.
        pool().WaitTillDie(task);
        EXPECT_EQ(pool().Terminate(task), -1);
    });
}

TEST(Tasks, ThatAreEndedWhileTheyWaitAreServedNoMore) {
    if (!pellum::profile.strict) return; // the other kernel ends nobody from outside
    run([] {
        static const PELLUMQUEUE queue = CQueuePool::Instance()->ObjectAcquire();
        static const MBOX mailbox = CMailboxPool::Instance()->ObjectAcquire();
        static pellum::Mailbox::Header command;
        static char place, entry = 'x';
        pellum::queue(queue).define(1, 1, &place);
        pellum::mailbox(mailbox).open(sizeof(command), 1);
        const auto end_waiting = [](void (*wait)()) {
            EXPECT_EQ(pool().Terminate(pool().Spawn("TEST", 20, 1024, wait, nullptr, true)), 0);
        };

        // The ended taker must have left the list of waiters: the put below would otherwise hand
        // it the entry, and the count be 0.
        end_waiting([] { pellum::queue(queue).take(&entry, PELLUM_FOR_EVER); });
        pellum::queue(queue).put(&entry);
        EXPECT_EQ(pellumQueueCount(queue), 1u);
        // The queue is full, so this put waits; once its task has ended, its entry mustn't move in
        // when the place is freed.
        end_waiting([] { pellum::queue(queue).put(&entry, PELLUM_FOR_EVER); });
        pellum::queue(queue).take(&entry);
        EXPECT_EQ(pellumQueueCount(queue), 0u);
        // The first command gets the only place. Both senders are ended while they wait, and
        // neither command may be received afterwards.
        for (int sender = 0; sender < 2; ++sender) // the second waits for room
            end_waiting([] { pellum::mailbox(mailbox).call(&command, PELLUM_FOR_EVER); });
        EXPECT_FALSE(pellum::mailbox(mailbox).receive(&command));

        pellum::mailbox(mailbox).close();
        CMailboxPool::Instance()->Return(mailbox);
        CQueuePool::Instance()->Return(queue);
    });
}

TEST(Tasks, KnowTheirNumberArgumentAndLabelFromTheStart) {
    run([] {
        // Has to be written before the task first runs, since the task compares it with its own
        // number.
        static TASK stored;
        static int argument;
        const auto entry = [] {
            EXPECT_EQ(stored, port::self());
            EXPECT_EQ(CTaskPool::InqTaskArg(), &argument);
            // Of the label 31 characters are kept, which with the closing NUL make 32.
            EXPECT_STREQ(pool().LabelGet(0), "A LABEL THAT HAS TOO MANY CHARA");
            EXPECT_EQ(pool().IsAlive(0), 1);
            pool().Terminate(0);
        };
        const TASK task = pool().Spawn("A LABEL THAT HAS TOO MANY CHARACTERS", 20, 1024, entry,
                                       &argument, true, &stored);
        EXPECT_EQ(task, stored);
        pool().WaitTillDie(task);
        EXPECT_EQ(pool().Spawn("IDLETASK", 20, 1024, entry, nullptr, true), 0);
        EXPECT_STREQ(pool().AbsoluteLabelGet(0), "IDLETASK");
        EXPECT_EQ(pool().Terminate(9999), -1);
    });
}

TEST(Tasks, GetTheStackThatTheImageGrants) {
    run([] {
        const TASK task = spawn(Urgency::low, [] {
            log().clear();
            pool().List(CLogger::Print, "tasks", true);
        });
        pool().WaitTillDie(task);
        EXPECT_THAT(log(), testing::HasSubstr("TASKTERMINATOR"));
        const char* const size = pellum::profile.strict              ? "0x001800"
                                 : pellum::profile.time_unit_us == 1 ? "0x001000"
                                                                     : "0x004000";
        EXPECT_THAT(log(), testing::ContainsRegex(std::string(size) + ".* TEST\n"));
    });
}

TEST(Tasks, ShowWhoHasUsedTheProcessor) {
    run([] {
        port::set_timestamps([] { return static_cast<std::uint32_t>(arch::counter()); });
        pool().RTOSStats(false, nullptr, "");
        const TASK task = spawn(Urgency::high, [] {
            for (int i = 0; i < 10; ++i) {
                for (int j = 0; j < 10000; ++j)
                    arch::counter();
                port::sleep(milliseconds(1));
            }
        });
        pool().WaitTillDie(task);
        log().clear();
        pool().RTOSStats(false, CLogger::Print, "time");
        // Taken out before the early return below, so that no later code uses this clock.
        port::set_timestamps(nullptr);
        if (!pellum::profile.strict) { // the other kernel keeps no account
            EXPECT_EQ(log(), "");
            return;
        }
        EXPECT_THAT(log(), testing::ContainsRegex("  +ISRs       - time +[0-9]+\\.[0-9]% - slots"));
        EXPECT_THAT(log(), testing::ContainsRegex("IDLETASK \\[127\\] - time"));
        // Numbers are padded to three characters, hence the blank before 33.
        EXPECT_THAT(log(), testing::ContainsRegex("TASKTERMINATOR \\[ 33\\] - time"));
    });
}

} // namespace
