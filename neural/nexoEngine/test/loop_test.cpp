// The execution loop: order, limits, aborts, power and the watchdog.

#include "neural/nexoEngine/test/subject.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Machine time runs at 24 ticks to the microsecond, so a program of ten TDs at 10 * millisecond
// each takes 100 ms.
constexpr std::uint64_t millisecond = 24'000;
constexpr std::uint32_t flush_priority = 15;

// Starts two programs that differ in length: `a` has ten TDs and `b` three. A finished run leaves
// that count as its result, so 10 or 3 shows whose work got to its end and 0 shows that it didn't.
struct NeuralLoop : NeuralEngine {
    void SetUp() override {
        NeuralEngine::SetUp();
        a.emplace(host, 10);
        b.emplace(host, 3);
        ASSERT_TRUE(a->start() && b->start());
    }
    /// The priority of the queue that calls of priority 4 go to.
    std::uint32_t queue_priority() {
        return tasks().read(neural::reg::tm::queue(3) + neural::reg::tm::queue_priority);
    }
    /// Lets a held engine go on after a while, as the host waits for something else.
    void release_after(std::uint64_t time) { machine.set_alarm(release, machine.now() + time); }

    // Rings while the host is blocked in another call, such as a termination that waits for a held
    // engine. It notes the queue's priority before it lifts the hold, because the firmware puts
    // the usual priority back once the list has ended.
    struct Release final : chip::Alarm {
        explicit Release(NeuralLoop& its_test) : test(its_test) {}
        void ring() override {
            priority_before = test.queue_priority();
            test.tasks().hold(false);
        }
        NeuralLoop& test;
        std::uint32_t priority_before = 0;
    } release{*this};
    std::optional<Subject> a, b;
};

} // namespace

TEST_F(NeuralLoop, AnUrgentCallOvertakesARunningOne) {
    set(Manager::task_switch_display, 1);
    set(Manager::debug_event_mode, 4);
    // The restart gives `a` new ids: 0 went to `a` and 1 to `b`, so it now has 2. The log line
    // expected below names program 2 and process 2 as the ones overtaken.
    ASSERT_TRUE(a->stop() && a->start());
    tasks().set_td_time(millisecond);
    const std::uint64_t slow = a->send(7);
    // The urgent call must come while the slow one is in the middle of its ten TDs. Sent earlier
    // it would simply go first, and no switch would take place.
    ASSERT_TRUE(host.wait([&] { return tasks().counts().tds >= 2; }));
    const std::uint64_t urgent = b->send(2);
    ASSERT_EQ(host.wait_for_end(slow), ProgramEvent::completed);
    EXPECT_THAT(ended(), ElementsAre(urgent, slow));
    EXPECT_EQ(a->result(), 10);
    EXPECT_EQ(b->result(), 3);
    host.rest(5);
    // The log counts queues from 0 for priority 2, so the slow call of priority 7 shows as queue 5
    // and the urgent one as queue 0.
    EXPECT_THAT(log, HasSubstr("prevTQ=  5, progId=  2, procId=  2, currTQ=0"));
    EXPECT_THAT(log, HasSubstr("TaskSwitchStat: 1 times"));
}

TEST_F(NeuralLoop, CallsOfOneProcessEndInTheirOrderWhateverTheirPriorities) {
    tasks().hold(true);
    std::vector<std::uint64_t> sent;
    // The later calls of priority 2 would overtake the first ones of priority 7 if the order
    // within a process didn't come before priority.
    for (const std::uint32_t priority : {7, 7, 7, 2, 2, 2, 5, 7, 2})
        sent.push_back(a->send(priority));
    const std::uint64_t others = b->send(3);
    host.rest(20);
    // Of the ten calls just three have gone to the engine while it is held; the others wait in the
    // firmware until earlier ones end.
    EXPECT_EQ(tasks().counts().pushed, 3u);
    tasks().hold(false);
    ASSERT_EQ(host.wait_for_end(sent.back()), ProgramEvent::completed);
    // The other process's call was sent last but isn't bound to this order. With priority 3 it
    // runs before the calls of priority 7, so it is expected at the front.
    sent.insert(sent.begin(), others);
    EXPECT_EQ(ended(), sent);
}

TEST_F(NeuralLoop, ThereIsRoomFor32CallsOfAProcessAnd32ThatWaitForAPriority) {
    const Holdings before = holdings();
    tasks().hold(true);
    // These calls take every slot of the process. The 33rd is refused for that reason, although
    // there would still be room among the waiting calls.
    for (int n = 0; n < 32; ++n)
        a->send();
    const std::uint64_t no_slot = a->send();
    b->send();
    // Process `b` has slots enough, so what refuses its third call is the limit on waiting calls.
    // Its first two are accepted, which makes 32 + 2 = 34 calls that finish later.
    const std::uint64_t last = b->send(), no_room = b->send();
    ASSERT_EQ(host.wait_for_end(no_room), ProgramEvent::aborted);
    EXPECT_THAT(ended(), ElementsAre(no_slot, no_room));
    tasks().hold(false);
    ASSERT_EQ(host.wait_for_end(last), ProgramEvent::completed);
    EXPECT_EQ(tasks().counts().finished, 34u);
    // The two refused calls must not keep anything either, or the holdings would differ from those
    // at the start.
    EXPECT_EQ(holdings(), before);
}

TEST_F(NeuralLoop, WhenAllRequestRecordsWaitFurtherCallsAreRefused) {
    tasks().hold(true);
    std::uint64_t last = 0;
    // Each process sends 32 calls, as many as it has slots for, so no call is refused for want of
    // a slot. That makes 17 * 32 = 544 calls.
    for (int process = 0; process < 17; ++process) {
        a->process = host.create_process(*a->id);
        // The first call of a process has priority 2 or 3 and the other 31 have 4 to 7. As calls
        // of one process keep their order, those 31 can't go ahead while the first is held.
        a->send(2 + process % 2);
        for (int n = 0; n < 31; ++n)
            last = a->send(4 + process % 4);
    }
    ASSERT_EQ(host.wait_for_end(last), ProgramEvent::aborted);
    // 544 calls less 512 records, less four calls that no longer need one, leaves 28 that are
    // refused at once. The remaining 516 end after the hold is lifted.
    EXPECT_EQ(ended().size(), 17 * 32 - 512 - 4u);
    tasks().hold(false);
    EXPECT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);
    host.rest(20);
    EXPECT_EQ(ended().size(), 17 * 32u);
}

TEST_F(NeuralLoop, TerminationAbortsAQueueThatTheProcessHasToItself) {
    host.set(neural::property::engine_power, 1);
    host.hardware().engine().write(neural::reg::kernel_config, 4, neural::reg::keep_kernel);
    tasks().set_td_time(10 * millisecond);
    // Three calls share one priority and the fourth has another, so termination has to clean up
    // more than one queue. With 10 ms to a TD, none of them can be done before it comes.
    const std::vector sent{a->send(), a->send(), a->send(), a->send(6)};
    const std::uint64_t others = b->send();
    set(Manager::bypass, 0); // aborts still reach the loop
    ASSERT_TRUE(host.terminate(*a->id, *a->process));
    ASSERT_EQ(host.wait_for_end(others), ProgramEvent::completed);
    for (const std::uint64_t uuid : sent)
        EXPECT_EQ(kinds(uuid).back(), ProgramEvent::aborted);
    // Four calls end as aborted for the host, but the engine has to abort just two lists. The
    // other two calls were still waiting in the firmware.
    EXPECT_EQ(tasks().counts().aborted, 2u);
    EXPECT_EQ(host.hardware().core_resets(), 1u);
    EXPECT_EQ(a->result(), 0);
    EXPECT_EQ(b->result(), 3);

    // The next owner of the process's id isn't held to its priority.
    set(Manager::bypass, 1);
    const std::uint32_t id = *a->process;
    // Freed ids go to the back of the line, so new processes are made and ended until the old id
    // comes round again. The call of priority 2 then shows that nothing is left of the old calls
    // of priorities 4 and 6.
    while ((a->process = host.create_process(*a->id)) != id)
        ASSERT_TRUE(host.terminate(*a->id, *a->process));
    EXPECT_EQ(a->run(a->call(2)), ProgramEvent::completed);
}

TEST_F(NeuralLoop, AListThatMayNotBeAbortedIsHurriedToItsEnd) {
    // In abort mode 1 because it shares its queue, in mode 0 in any case.
    for (const std::uint32_t mode : {1, 0}) {
        set(Manager::abort_mode, mode);
        tasks().hold(true);
        const std::uint64_t own = a->send();
        if (mode == 1) b->send();
        // The stop on the next line doesn't return while the list is held, so an alarm has to lift
        // the hold from within that wait.
        release_after(50 * millisecond);
        ASSERT_TRUE(a->stop());
        EXPECT_EQ(host.wait_for_end(own), ProgramEvent::completed);
        // While termination waits, the queue is raised to the flush priority; afterwards it must
        // be back at 4, or later calls of that queue would run at the wrong priority.
        EXPECT_EQ(release.priority_before, flush_priority);
        EXPECT_EQ(queue_priority(), 4u);
        ASSERT_TRUE(a->start());
    }
    EXPECT_EQ(tasks().counts().aborted, 0u);
}

TEST_F(NeuralLoop, AHurriedListIsAbortedOnceItIsAloneInItsQueue) {
    tasks().set_td_time(10 * millisecond);
    // The order matters: `b` is first in the shared queue, so `a` can't be aborted until the three
    // TDs of `b` are done. Then the queue holds nothing but the list of `a`, and the abort harms
    // nobody.
    const std::uint64_t others = b->send(), own = a->send();
    ASSERT_TRUE(a->stop());
    EXPECT_EQ(host.wait_for_end(others), ProgramEvent::completed);
    EXPECT_EQ(host.wait_for_end(own), ProgramEvent::aborted);
    EXPECT_EQ(queue_priority(), 4u);
}

TEST_F(NeuralLoop, TerminationLeavesAListAloneWhoseLastLayerRuns) {
    tasks().count_only_waiting(true);
    a->td(9).Hdr2 = 0; // its list keeps its slot
    a->send();
    host.rest(20);
    tasks().set_td_time(20 * millisecond);
    const std::uint64_t others = b->send();
    // At 20 ms to a TD, the third and last TD of `b` runs from 40 to 60 ms, so the termination at
    // 50 ms falls into it.
    host.rest(50);
    ASSERT_TRUE(a->stop());
    EXPECT_EQ(host.wait_for_end(others), ProgramEvent::completed);
    EXPECT_EQ(b->result(), 3);
}

TEST_F(NeuralLoop, TerminationEndsListsThatNeverReportTheirEnd) {
    // Loading has enabled the event at the end of the last TD. Clearing the word afterwards lets
    // the engine finish the list while the firmware hears nothing of it.
    a->td(9).Hdr2 = b->td(2).Hdr2 = 0;
    const std::vector sent{a->send(), b->send()};
    host.rest(20);
    // The engine is through with both lists here, yet neither call has ended for the host.
    // Termination has to end them, and the power must go off as well.
    EXPECT_EQ(tasks().counts().finished, 2u);
    ASSERT_TRUE(a->stop() && b->stop());
    host.rest(5);
    EXPECT_EQ(ended(), sent);
    EXPECT_EQ(holdings().domains_on, 0u);
}

TEST_F(NeuralLoop, NobodyWaitsForeverForAListThatHangs) {
    // The event has to be cleared again for each hang, since the program is loaded anew by start()
    // and loading enables it again.
    const auto hang = [&] {
        a->td(9).Hdr2 = 0;
        return a->send();
    };
    std::uint64_t call = hang();
    // Both commands wait for running work. With a list that never ends they must give up and
    // report failure, and the firmware must still take the termination that follows.
    for (const auto id : {CQEL_CMD_STOP, CQEL_CMD_SUSPEND})
        EXPECT_EQ(host.tell(id), CQEL_STATUS_FAILURE) << machine.stop_text();
    ASSERT_TRUE(a->stop());
    EXPECT_EQ(host.wait_for_end(call), ProgramEvent::aborted);
    EXPECT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);

    // The call manager waits for the end of a repeated one, and 20 more wait for the call manager.
    ASSERT_TRUE(a->start());
    set(CNexoCallManagerFiske::repeat_count, 20);
    call = hang();
    for (int n = 0; n < 20; ++n)
        a->send();
    ASSERT_TRUE(a->stop()) << machine.stop_text();
    EXPECT_EQ(host.wait_for_end(call), ProgramEvent::aborted);
    EXPECT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);
    // The first hanging call, the repeated one and the 20 behind it make 22. A call that was lost
    // in the call manager would be missing here.
    EXPECT_EQ(ended().size(), 22u);
}

TEST_F(NeuralLoop, AProcessThatEndsLeavesAnothersRepeatedCallAlone) {
    tasks().set_td_time(10 * millisecond);
    set(CNexoCallManagerFiske::repeat_count, 20);
    // Twenty runs of ten TDs take about 2 s, so `a` is still busy when it is terminated after 950
    // ms. The call of `b` has to complete all the same.
    const std::uint64_t own = a->send(), others = b->send(2);
    host.rest(950); // the last runs of the first call are still under way when it ends
    ASSERT_TRUE(a->stop());
    EXPECT_EQ(host.wait_for_end(others), ProgramEvent::completed);
    EXPECT_EQ(host.wait_for_end(own), ProgramEvent::aborted);
}

TEST_F(NeuralLoop, StopWaitsForMuchWorkAsLongAsItGoesOn) {
    tasks().set_td_time(10 * millisecond); // a call takes 100 ms
    // 32 calls of 100 ms make 3.2 s, which is longer than the two seconds after which the watchdog
    // reports a hang. Stop may therefore not limit the whole wait, just the time without progress.
    for (int n = 0; n < 32; ++n)
        a->send();
    EXPECT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);
    host.rest(20);
    EXPECT_EQ(ended().size(), 32u);
    set(CNexoCallManagerFiske::repeat_count, 30);
    // Here a single call goes on for about 3 s, as 30 runs of 100 ms, so progress can't be judged
    // by calls that end.
    a->send();
    EXPECT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);
    host.rest(20);
    EXPECT_EQ(ended().size(), 33u);
}

TEST_F(NeuralLoop, AHostMayTerminateBeforeItHandsTheWatchdogsMessageBack) {
    set(Manager::reset_mode, 1);
    a->td(9).Hdr2 = 0;
    a->send();
    host.rest(20);
    // The host now keeps messages instead of handing them back. After 2.1 s the watchdog has sent
    // its one message, and termination has to work while that is still out.
    host.back_channel().stall(true);
    host.rest(2100);
    ASSERT_EQ(host.back_channel().waiting().size(), 1u);
    EXPECT_TRUE(a->stop()) << machine.stop_text();
    host.back_channel().stall(false);
}

struct NeuralLoopThatStops : NeuralLoop {
    // Replaces the usual teardown, which needs a live firmware. The test fails if the machine has
    // not stopped.
    void TearDown() override { EXPECT_TRUE(machine.stopped()); }
};

TEST_F(NeuralLoopThatStops, MemoryOnlyLooksLikeThePowerManager) {
    const chip::SharedMemory memory = machine.lend(4096);
    std::fill_n(memory.data, memory.size, std::byte{0xff}); // four domains that are on
    set(neural::property::engine_power, 1);
    // Plain memory never changes in answer to a write, so the domains keep the state they show and
    // the firmware's wait runs out. The machine stops within this command, which is why its status
    // isn't looked at.
    host.tell(CQEL_CMD_SET_QEL_PMU_BASE, static_cast<std::uint32_t>(memory.address));
    EXPECT_THAT(log, HasSubstr("patience.left() != 0"));
}

TEST_F(NeuralLoop, AHoleIsNoPowerManagerAlsoWhileTheEngineIsOff) {
    // Reads as 0 and swallows writes, like an address with no device behind it.
    struct Hole final : chip::Device {
        std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
        void write(std::uint64_t, unsigned, std::uint64_t) override {}
    } hole;
    constexpr std::uint32_t address = chip::NeuralHardware::pmu_base + 0x10000;
    machine.attach(address, 0x1000, hole);
    ASSERT_EQ(holdings().domains_on, 0u);
    EXPECT_EQ(host.tell(CQEL_CMD_SET_QEL_PMU_BASE, address), CQEL_STATUS_FAILURE);
    // A refused base must not replace the good one: the call needs the engine to power up through
    // the old base.
    EXPECT_EQ(b->run(b->call()), ProgramEvent::completed) << machine.stop_text();
}

TEST_F(NeuralLoop, TheEngineStaysOnUnderItsListsAndGoesOffWithoutThem) {
    tasks().hold(true);
    // A held list keeps the engine in use, so the property set to 0 next can't take effect until
    // the call has ended. Until then the four domains stay on, even when the power manager's base
    // is set again.
    const std::uint64_t call = a->send();
    set(neural::property::engine_power, 0);
    EXPECT_EQ(host.tell(CQEL_CMD_SET_QEL_PMU_BASE, host.hardware().pmu_base), CQEL_STATUS_SUCCESS);
    EXPECT_EQ(holdings().domains_on, 4u);
    tasks().hold(false);
    EXPECT_EQ(host.wait_for_end(call), ProgramEvent::completed);
    EXPECT_EQ(holdings().domains_on, 0u);
    EXPECT_FALSE(host.hardware().is_ready());

    set(neural::property::engine_power, 1);
    EXPECT_TRUE(host.hardware().is_ready());
    // Stop switches the engine off although the property asks for it to stay on without work.
    EXPECT_EQ(host.tell(CQEL_CMD_STOP), CQEL_STATUS_SUCCESS);
    EXPECT_EQ(host.hardware().domains_on(), 0u);
}

TEST_F(NeuralLoop, TheModelRunsNothingWithoutATunableOrASavedRegister) {
    // The last offset is 0x9050 + 7 * 0x300 = 0xA550. Each register is set to 0 on its own and
    // then restored, so that one round doesn't spoil the next.
    for (const std::uint32_t offset : {0x1F074u, 0x1D0F4u, 0x5064u, 0x9050u + 7 * 0x300}) {
        set(neural::property::engine_power, 1);
        chip::Device& engine = host.hardware().engine();
        const std::uint64_t value = engine.read(offset, 4);
        engine.write(offset, 4, 0);
        const std::uint64_t call = b->send();
        host.rest(20);
        // The firmware has started the call, but the engine does nothing with it. Once the
        // register has its value back, the same call completes without being sent again.
        EXPECT_THAT(kinds(call), ElementsAre(ProgramEvent::started));
        engine.write(offset, 4, value);
        EXPECT_EQ(host.wait_for_end(call), ProgramEvent::completed);
    }
}

TEST_F(NeuralLoop, TheWatchdogNamesTheProgramsThatHang) {
    auto& resets = host.back_channel().resets;
    for (const std::uint32_t mode : {2, 1}) {
        set(Manager::reset_mode, mode);
        ASSERT_EQ(b->run(b->call()), ProgramEvent::completed);
        // An idle engine must not count as a hanging one, however long it rests. The time before
        // the calls must not count against them either.
        host.rest(2100);
        tasks().hold(true);
        const std::vector sent{b->send(2), a->send(7), a->send(7)};
        // 1,900 ms and then 200 ms more lie on either side of the two-second limit, so the report
        // may not come in the first span. In mode 2 it doesn't come at all, which the check in the
        // second round relies on.
        host.rest(1900);
        EXPECT_TRUE(resets.empty());
        host.rest(200);
        tasks().hold(false);
        EXPECT_EQ(host.wait_for_end(sent.back()), ProgramEvent::completed);
    }
    ASSERT_EQ(resets.size(), 1u);
    EXPECT_EQ(resets[0].flags, 3u);
    // Program 0 is `a`, with two calls, and program 1 is `b`, with one. Programs are listed once
    // per hanging call, not once each.
    EXPECT_THAT(std::vector(resets[0].ids, resets[0].ids + resets[0].count), ElementsAre(0, 0, 1));
}
