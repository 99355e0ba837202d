// Workers, trace points, and those who tell where the time has gone.

#include "camera/bases/CICBase.h"
#include "camera/bases/test/probe.h"
#include "camera/common/CParallelTaskProc.h"
#include "camera/common/CProfileUtility.h"
#include "camera/common/CTimeProfiler.h"
#include "camera/common/SysUtil.h"
#include "camera/common/TaskProfiler.h"
#include "camera/common/test/client.h"
#include "camera/common/trace.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTaskPool.h"

#include <gmock/gmock.h>

namespace {

namespace port = pellum::port;
using camera::test::Client;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Checks the worker tasks and the tools that measure time: trace points, stopwatches and the task
// profiler. The tests run as a firmware task, apart from the account of task times, which is fed
// with made-up events. Many of them depend on how this task and those it starts take turns, so
// sleeps and busy loops are part of what is tested. Output is matched by patterns wherever it
// holds measured times.
struct Workers : camera::test::Rig {};

TEST_F(Workers, OverlapAndAreWaitedForEachByItself) {
    run([] {
        CParallelTaskProc slow("SLOW", nullptr, 110), quick("QUICK", nullptr, 110);
        // Marks its start with "+" and its end with its time, so the trace shows how the two jobs
        // overlap.
        const auto job = [](void* trace, void* ticks) {
            const int time = *static_cast<int*>(ticks);
            *static_cast<std::string*>(trace) += "+";
            port::sleep(time);
            *static_cast<std::string*>(trace) += "-" + std::to_string(time);
        };
        // The jobs get the addresses of these, so they must live until both workers have been
        // waited for.
        int nine = 9, two = 2;
        // The second round shows that a worker takes a new job once it has been waited for.
        for (int round = 0; round < 2; ++round) {
            std::string trace;
            EXPECT_EQ(slow.Submit(job, &trace, &nine), 0);
            EXPECT_EQ(quick.Submit(job, &trace, &two), 0);
            // Nothing has run yet: the workers get their turn only when this task waits.
            EXPECT_EQ(trace, "");
            EXPECT_EQ(quick.Wait(), 0);
            EXPECT_EQ(trace, "++-2");
            EXPECT_EQ(slow.Wait(), 0);
            EXPECT_EQ(trace, "++-2-9");
        }
    });
}

TEST_F(Workers, TakeOneJobAtATime) {
    EXPECT_EQ(stop_of([] {
                  CParallelTaskProc worker("WORKER", nullptr, 110);
                  // There is no Wait between the two, so the first job still counts as pending,
                  // even though it does nothing.
                  for (int i = 0; i < 2; ++i)
                      worker.Submit([](void*, void*) {}, nullptr, nullptr);
              }),
              "jobPending == false");
}

struct Profilers : camera::test::Served {};

TEST_F(Profilers, TracePointsGoToTheProfilerAndToTheHost) {
    run([&] {
        Client client;
        // Trace channel 8 goes by bit 8 of the mask.
        client.PropertyWrite(CRPCClient::traceMaskProperty, 1 << 8);
        CTimeProfiler profiler("TimeProfiler", nullptr, 8);
        profiler.ProfilingBegin();
        Probe<CICBase>("IC", nullptr, 64, 0, 1, 1).StreamingStart(0);
        TracePoint(eKTraceEventLog(7));
        profiler.Show();
        // Sends the traces collected so far; without it they might not be at the host yet.
        client.Suspend();
        ASSERT_THAT(traced(), ElementsAre(361, 7));
        EXPECT_EQ(server.traces[0][0].channel, 8);
        EXPECT_EQ(server.traces[0][0].arguments[1], port::self());
    });
    EXPECT_THAT(log, ContainsRegex("EVT#0: CICBase_StreamingStart @.*\nEVT#1: UNKNOWN_EVENT @"));
}

TEST_F(Profilers, StopwatchesAverageTheirRuns) {
    run([] {
        CProfileUtility watches;
        // Two runs of 6000 and 15000 ticks average 10500, which is 1.750 ms at 6 ticks a
        // microsecond. The name comes from the first call and is cut short.
        watches.updateNode(19, "a name that is too long", 6000);
        watches.updateNode(19, "another", 15000);
        // Begins the measurement right after a tick, so that three ticks last nearly 3 ms. Begun
        // in the middle of one, it could come out much shorter.
        port::sleep(1);
        watches.startNode(0, "sleep");
        port::sleep(3);
        watches.stopNode(0);
        // Never stopped, so it is listed with no runs and a time of zero.
        watches.startNode(1, "open");
        watches.summary(49);
        watches.summary(50);
    });
    EXPECT_THAT(log, testing::MatchesRegex("[^\n]* sleep[^\n]* 1 . C . (2.9|3.0)[0-9]*\n"
                                           "[^\n]* open[^\n]* 0 . D . 0.000\n"
                                           "[^\n]*  a name that is.\\[39m .    2 . C . 1.750\n"));
}

TEST(TaskAccount, SharesOutTheTimeBetweenEvents) {
    using enum rtxc::EventType;
    rtxc::Task tasks[3] = {{.number = 0}, {.number = 1}, {.number = 2}};
    const struct {
        std::uint32_t time;
        rtxc::EventType type;
        rtxc::Task* task;
    } events[] = {
        {0, service, nullptr}, // never written
        {100, service, &tasks[1]},
        {110, interrupt_entry, &tasks[1]},
        {112, interrupt_entry, &tasks[1]}, // nobody's
        {115, interrupt_handled, &tasks[1]},
        {116, interrupt_exit, &tasks[1]},
        {120, interrupt_exit, &tasks[0]},
        {150, service, &tasks[2]}, // has no bucket
        {200, service, &tasks[1]},
        {190, service, &tasks[1]}, // takes no time
        {195, interrupt_exit, &tasks[1]},
    };
    // The account has to clear these: a 7 left over would spoil the sums below. Tasks 0 and 1 have
    // the first two buckets, and the last one is for interrupts, which is why task 2 has none.
    TaskAccount::sTaskTime buckets[3] = {{7, 7}, {7, 7}, {7, 7}};
    TaskAccount account(buckets);
    int skipped = 0;
    for (const auto& it : events)
        skipped += !account.Add({it.time, it.type, 0, 0, it.task});
    EXPECT_EQ(skipped, 2);
    // 100 to 200 gives 100. The step back to 190 adds nothing, but the next interval starts there
    // and adds 5.
    EXPECT_EQ(account.Total(), 105u);
    using testing::FieldsAre;
    // Task 1 ran from 100 to 110. Task 0 gets 120 to 150, and also the 50 up to 200, as task 2 has
    // no bucket to switch to. The buckets hold 98 of the 105; the 2 between the nested entries are
    // among those that only the total counts.
    EXPECT_THAT(buckets, ElementsAre(FieldsAre(80, 1), FieldsAre(10, 3), FieldsAre(8, 2)));
}

TEST_F(Profilers, AnIdleProcessorIsTheIdleTasks) {
    run([] {
        TaskProfiler profiler("TaskProfiler", nullptr, 128, 100, 300);
        // One tick past the period of 300 ms, enough for one report.
        port::sleep(301);
    });
    EXPECT_THAT(log, HasSubstr("freq=1/300ms, winSize=100ms, totEvts=512, countedEvts="));
    // Two digits would mean that interrupts took 10 percent or more.
    EXPECT_THAT(log, Not(ContainsRegex("ISRs +- time +[0-9]{2}")));
    EXPECT_THAT(log, ContainsRegex("IDLETASK \\[  0\\] - time +(9[0-9]|100)\\."));
}

TEST_F(Profilers, AWatchedTaskIsReportedWholeAtItsPeakAndAloneOtherwise) {
    run([&] {
        // Spins instead of sleeping, since a sleep would be counted for the idle task.
        const auto work = [](std::uint64_t microseconds) {
            for (const auto start = IspCounterMicrosecondsGet();
                 IspCounterMicrosecondsGet() - start < microseconds;) {
            }
        };
        port::sleep(200); // the start is forgotten
        TaskProfiler profiler("TaskProfiler", nullptr, 128, 1000, 50);
        profiler.SetTask2Monitor(static_cast<unsigned>(port::self()));
        port::sleep(1);
        // With the sleeps this passes the first period of 50 ms. The 30 ms of work are the first
        // peak, which brings the whole report.
        work(30'000);
        port::sleep(25);
        EXPECT_THAT(log, ContainsRegex("peak=[1-9][0-9]\\..*IDLETASK.* TEST \\["));
        log.clear();
        // Far below the peak, so the second period brings only the line of the watched task.
        work(3'000);
        port::sleep(50);
        EXPECT_THAT(log, testing::MatchesRegex(" +TEST [^\n]*\n"));
        log.clear();
        // Turns the reports off; the log has to stay empty to the end.
        profiler.ToggleVerbose();
    });
    EXPECT_EQ(log, "");
}

TEST_F(Profilers, TheTaskProfilerSurvivesAPeriodOfZero) {
    run([] {
        TaskProfiler::Start();
        TaskProfiler::mInstance->SetFrequency(0);
        // The zero is taken up only after the default period, so the sleep has to outlast that.
        // Getting to Stop is the whole test.
        port::sleep(1010); // the first period is the default one
        TaskProfiler::Stop();
    });
}

TEST_F(Profilers, ATaskProfilerWithAPeriodOfDaysEndsAtOnce) {
    run([] {
        const auto start = IspCounterMicrosecondsGet();
        {
            TaskProfiler profiler("TaskProfiler", nullptr, 128, 100, ~0u);
            // Lets the profiler's task begin its long wait, which the destructor then has to cut
            // short.
            port::sleep(1);
        }
        EXPECT_LT(IspCounterMicrosecondsGet() - start, 10'000u);
    });
}

TEST_F(Profilers, TheTaskProfilerComesAndGoesWithoutATrace) {
    run([] {
        const std::size_t semaphores = CSemaphorePool::Instance()->Available();
        const std::size_t tasks = CTaskPool::Instance()->Running();
        // Stopping without an instance must do no harm.
        TaskProfiler::Stop();
        for (unsigned round = 0; round < 20; ++round) {
            TaskProfiler::Start();
            TaskProfiler* const first = TaskProfiler::mInstance;
            TaskProfiler::Start();
            EXPECT_EQ(TaskProfiler::mInstance, first);
            first->SetFrequency(2);
            first->SetWindowSize(round % 2); // of no length, too
            TaskProfiler::Stop(); // this task is the more urgent: it deletes at the signal
            EXPECT_EQ(TaskProfiler::mInstance, nullptr);
        }
        // Gives ended tasks a tick to hand back what they hold before the pools are counted.
        port::sleep(1);
        EXPECT_EQ(CSemaphorePool::Instance()->Available(), semaphores);
        EXPECT_EQ(CTaskPool::Instance()->Running(), tasks);
    });
}

} // namespace
