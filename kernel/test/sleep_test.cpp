// The coprocessor sleeps: for its host, and by itself.

#include "kernel/devices/timebase.h"
#include "kernel/diagnostics/kdebug.h"
#include "kernel/link/endpoint.h"
#include "kernel/link/kdebug_endpoint.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/power/power.h"
#include "kernel/power/power_context.h"
#include "kernel/test/link.h"
#include "kernel/threads/heartbeat.h"
#include "kernel/time/timer.h"

#include <algorithm>

namespace {

using namespace kernel_test;
using testing::ElementsAre;

/// The firmware's threads, devices and lent memory are what they were, though every register has
/// lost its value.
TEST_F(Link, ResumesAtTheEntryAfterASleepWithoutPower) {
    start_demo();
    ASSERT_TRUE(host->greet());
    // The demo answers a number with the next one, here 10 with 11, which shows that its thread is
    // running.
    ASSERT_TRUE(host->send(endpoint, 10));
    ASSERT_EQ(host->receive(endpoint), 11u);
    // Done twice, since a resume has to leave everything ready for the next sleep.
    for (const unsigned times : {1u, 2u}) {
        // Drops what was said before, so that the comparison below sees the resume alone.
        take_heard();
        sleep_and_wake(Power::sleep_8);
        ASSERT_TRUE(host->greet());
        // The exact talk between host (H) and firmware (F) after waking. It must be the same both
        // times, and no buffer is asked for again.
        EXPECT_THAT(take_heard(),
                    ElementsAre(H(0x0060000000000201), F(0x0070000000000201), F(0x00100000000a0003),
                                H(0x00200000000a0000), F(0x008000000000005f), H(0x008000000000005e),
                                F(0x0070000000000020)));
        ASSERT_TRUE(host->send(endpoint, 20));
        EXPECT_EQ(host->receive(endpoint), 21u);
        EXPECT_EQ(arm_hb_wake_count, times);
    }
    EXPECT_THAT(minimum_power_states, ElementsAre(0u, 2u, 0u, 2u));
}

TEST_F(Link, LowerSleepsTakeTheHostsMemoryAway) {
    start_demo();
    ASSERT_TRUE(host->greet());
    sleep_and_wake(Power::sleep_4);
    ASSERT_TRUE(host->greet());
    std::vector<Said> buffers;
    // Keeps what the firmware sends about buffers: a 1 above bit 52, on an endpoint other than 0.
    for (const Said& said : take_heard())
        if (said.sender == 'F' && said.endpoint != 0 && (said.payload >> 52) == 1)
            buffers.push_back(said);
    const Said crash_log = F(0x0011000000000000, 1), reports = F(0x0010400000000000, 4),
               log = F(0x0010100000000000, 2);
    // Three requests from the start and the same three after the sleep, as the memory lent before
    // can't be used any more. The last two come in a different order the second time.
    EXPECT_THAT(buffers, ElementsAre(crash_log, reports, log, crash_log, log, reports));
    // Both services must work with the newly lent buffers, and not just have asked for them.
    EXPECT_TRUE(services->crash_logs.snapshot());
    EXPECT_EQ(services->io_reports.refresh().size(), 10u);
}

TEST_F(Link, ASleepEndsInTheStateThatItBeganIn) {
    start_demo();
    ASSERT_TRUE(host->greet());
    // The firmware is already reduced when the sleep begins, so waking must lead back to that
    // state and not to full power.
    ASSERT_TRUE(host->set_firmware_power(Power::reduced));
    sleep_and_wake(Power::sleep_8);
    ASSERT_TRUE(host->wait([] { return _kor_power.state == KOR_POWER_REDUCED; }));
    EXPECT_TRUE(host->set_firmware_power(Power::on)) << "the mailbox works again";
}

TEST_F(Link, TimeGoesOnOverASleep) {
    // Static, because the thread's function captures nothing and writes to them.
    static std::uint64_t slept_at, woke_at;
    start_thread([] {
        // Waits for the services, so that the measured time begins after the greeting and the
        // sleep of the machine can fall into it.
        KOR_mgmt_wait_for_services();
        slept_at = KOR_timebase_get_time(KOR_DEV_TIMEBASE);
        _kor_sleep(50'000);
        woke_at = KOR_timebase_get_time(KOR_DEV_TIMEBASE);
    });
    ASSERT_TRUE(host->greet());
    sleep_and_wake(Power::sleep_8);
    EXPECT_EQ(finish(), "done");
    // The clock has to go on across the sleep. If the wait started anew or time were lost, the
    // difference would leave the range from 50'000 to 60'000.
    EXPECT_GE(woke_at - slept_at, 50'000u);
    EXPECT_LT(woke_at - slept_at, 60'000u);
}

/// A watched loop that waits for a device, and a timer that fell due again and again.
TEST_F(Link, NobodyIsBlamedForASleep) {
    static unsigned calls;
    start_thread([] {
        static kor_workloop loop;
        static kor_heartbeat heartbeat{.period = 100'000};
        static kor_pulse pulse;
        static kor_event_source work;
        static kor_timer often{};
        often.callback = [](void*) { ++calls; };
        KOR_mgmt_wait_for_services();
        _kor_workloop_init(&loop, "watched", nullptr, 4096, 20);
        // The handler spends its time asleep, so the machine can go down while the watched loop is
        // still in the middle of its work.
        work.handler = [](void*) {
            _kor_sleep(20'000);
            return 0u;
        };
        _kor_workloop_add_source(&loop, &work);
        // With a period of 100'000 the heartbeat would see eight hours without progress, unless
        // the time asleep is left out of account.
        _kor_heartbeat_watch(&heartbeat, &pulse, &loop);
        // Falls due every 10'000, thus a great many times during the sleep.
        KOR_timer_call_every(&often, 10'000);
        _kor_workloop_signal(&work);
        // Keeps the thread busy for 1'000'000, enough for about 100 calls of the timer. Making up
        // for the hours asleep would go far beyond that.
        _kor_sleep(1'000'000);
    });
    // The sleep alone takes eight hours of machine time, so the limit has to lie above it.
    machine->limit_time(std::chrono::hours(9));
    ASSERT_TRUE(host->greet());
    // Calls from before the sleep don't count.
    calls = 0;
    sleep_and_wake(Power::sleep_8, std::chrono::hours(8));
    EXPECT_EQ(finish(), "done");
    EXPECT_LT(calls, 100u) << "one call stands for all that it has missed";
}

/// Whoever reads the trace or the reports needn't know of the power manager.
TEST_F(Link, ReadersMayAskWhileTheFirmwareIsReduced) {
    constexpr std::uint64_t read_trace = 0x0307000000000000, describe_trace = 0x0308000000000000,
                            refresh_reports = std::uint64_t{1} << 54;
    start_thread([] {
        EXPECT_EQ(KOR_kdebug_init(16, KOR_DEV_KDEBUG), KOR_ST_OK);
        KOR_mgmt_wait_for_services();
        for (;;) {
            _kor_kdebug_record(1, 0);
            _kor_sleep(1000);
        }
    });
    unsigned events = 0;
    // Keeps the reading going by itself: for each batch of events it confirms the low 32 bits that
    // came with it and asks for the next. The request after the greeting sets it off.
    host->handle(kor_endpoints::kdebug, [&](std::uint64_t payload) {
        if ((payload >> 48 & 0xff) != 4) return;
        ++events;
        host->post(kor_endpoints::kdebug, 0x0303000000000000 | (payload & 0xffffffff));
        host->post(kor_endpoints::kdebug, read_trace);
    });
    ASSERT_TRUE(host->greet());
    host->post(kor_endpoints::kdebug, read_trace);
    for (int pauses = 0; pauses < 30; ++pauses) {
        const unsigned before = events;
        // At least three more batches must come in each round, so the reading has survived the
        // reduced state of the round before.
        ASSERT_TRUE(host->wait([&] { return events > before + 2; })) << "the trace goes on";
        // Posted rather than set through set_firmware_power, which would bring the change to its
        // end before the requests below go out.
        host->post(kor_endpoints::management, 0x0060000000000010);
        // The requests come a little later in each round, from 0 to 29 steps, to meet the change
        // of power at different points.
        for (int i = 0; i < pauses; ++i)
            machine->pause();
        host->post(kor_endpoints::io_reporting, refresh_reports);
        host->post(kor_endpoints::kdebug, describe_trace);
        // The requests may neither keep the firmware from getting there nor block it. The ping
        // shows that it still answers, and full power prepares the next round.
        ASSERT_TRUE(host->wait([] { return _kor_power.state == KOR_POWER_REDUCED; })) << pauses;
        ASSERT_TRUE(host->ping(1)) << pauses;
        ASSERT_TRUE(host->set_firmware_power(Power::on)) << pauses;
    }
}

TEST_F(Link, TheTraceWritesNoMemoryThatIsTheHostsAgain) {
    start_thread([] {
        EXPECT_EQ(KOR_kdebug_init(16, KOR_DEV_KDEBUG), KOR_ST_OK);
        KOR_mgmt_wait_for_services();
        for (;;) {
            _kor_kdebug_record(1, 0);
            _kor_sleep(1000);
        }
    });
    ASSERT_TRUE(host->greet());
    const chip::SharedMemory ring = machine->lend(0x1000);
    // Lends the ring by putting its address into the low bits of the message.
    ASSERT_TRUE(host->send(kor_endpoints::kdebug, 0x0301000000000000 | ring.address));
    const auto read_trace = [&] { // which takes the events out of the firmware's cache
        // Gives the thread time to record more events than before, as few of them might otherwise
        // leave the cache.
        const std::uint64_t start = machine->now();
        host->wait([&] { return machine->now() - start > 240'000; });
        EXPECT_TRUE(host->send(kor_endpoints::kdebug, 0x0307000000000000));
        const auto events = host->receive(kor_endpoints::kdebug);
        ASSERT_TRUE(events);
        // Confirms the batch with the low 32 bits of its announcement, as the reader above does.
        EXPECT_TRUE(host->send(kor_endpoints::kdebug, 0x0303000000000000 | (*events & 0xffffffff)));
    };
    const auto is_written = [&] {
        return std::ranges::any_of(machine->memory(ring.address, 0x1000),
                                   [](std::byte byte) { return byte != std::byte{0}; });
    };
    read_trace();
    // Shows that the firmware does write into this ring. Without it the last check would also pass
    // if nothing ever arrived there.
    ASSERT_TRUE(is_written());
    // After this sleep the lent memory belongs to the host again, and it is cleared so that a
    // single late write would show.
    sleep_and_wake(Power::sleep_4);
    std::ranges::fill(machine->memory(ring.address, 0x1000), std::byte{0});
    ASSERT_TRUE(host->greet());
    // The trace still answers, but the ring hasn't been lent a second time, so nothing may be
    // written to it.
    read_trace();
    EXPECT_FALSE(is_written());
}

/// It announces that it sleeps, and that it doesn't, while the firmware is busy coming up.
TEST_F(Link, AHostMayChangeItsMind) {
    constexpr std::uint64_t host_off = 0x00b0000000000000, host_on = 0x00b0000000000020;
    start_demo();
    unsigned lines = 0;
    services->syslog.listen([&](const chip::Syslog::Line&) { ++lines; });
    ASSERT_TRUE(host->greet());
    // Again the number of steps grows from round to round, so that the messages meet the firmware
    // at different moments of coming up.
    for (int pauses = 0; pauses < 30; ++pauses) {
        ASSERT_TRUE(host->set_firmware_power(Power::reduced));
        host->post(kor_endpoints::management, 0x0060000000000020);
        for (int i = 0; i < pauses; ++i)
            machine->pause();
        // Off and on follow each other without waiting, so the second may arrive while the first
        // is still being handled.
        host->post(kor_endpoints::management, host_off);
        host->post(kor_endpoints::management, host_on);
        // Whatever the timing, both sides must end up on with the services ready. One of the three
        // alone could be true on the way there.
        ASSERT_TRUE(host->wait([] {
            return _kor_power.state == KOR_POWER_ON && _kor_power.host_state == KOR_POWER_ON &&
                   management_endpoint.services_ready;
        })) << pauses;
        const unsigned before = lines;
        constexpr std::uint64_t unknown_command = 0x00c0000000000000; // the firmware logs it
        // Makes the firmware log a line. Its arrival shows that the system log really works again,
        // beyond what the state says.
        ASSERT_TRUE(host->send(kor_endpoints::syslog, unknown_command));
        ASSERT_TRUE(host->wait([&] { return lines > before; })) << pauses;
    }
}

// --- by itself --------------------------------------------------------------------------------

TEST_F(Link, SleepsBetweenInterruptsWhenNobodyHoldsItAwake) {
    // Pairs of the previous and the next state, in the order in which the callback gets them.
    static std::vector<std::pair<std::uint32_t, std::uint32_t>> changes;
    start([] {
        // Registered before the demo's main runs, so that no change is missed.
        KOR_power_register_callback(
            [](void*, std::uint32_t previous, std::uint32_t next) {
                changes.emplace_back(previous, next);
            },
            nullptr);
        korvo_demo::main();
    });
    ASSERT_TRUE(host->greet());
    // Lets the machine run until its clock has moved on by more than 240'000. The result of the
    // wait isn't needed.
    const auto pass_time = [&] {
        const std::uint64_t start = machine->now();
        host->wait([&] { return machine->now() - start > 240'000; });
    };
    // The changes made while starting don't matter here.
    changes.clear();
    pass_time();
    EXPECT_THAT(changes, testing::IsEmpty()) << "the reference from the start is held";

    ASSERT_TRUE(host->hold_awake(false));
    pass_time();
    // Giving up the reference leads to one change and one sleep, after which nothing happens until
    // an interrupt comes.
    EXPECT_THAT(changes, ElementsAre(std::pair(16u, 9u)));
    EXPECT_EQ(arm_hb_sleep_count, 1u);
    // Each message has to wake the firmware, and after the answer it sleeps again, so a hundred of
    // them bring at least a hundred sleeps.
    for (std::uint64_t i = 0; i < 100; ++i) {
        ASSERT_TRUE(host->send(endpoint, i));
        ASSERT_EQ(host->receive(endpoint), i + 1);
    }
    EXPECT_GE(arm_hb_sleep_count, 100u);
    EXPECT_EQ(arm_hb_wake_count, 0u) << "the registers were never lost";

    ASSERT_TRUE(host->hold_awake(true));
    // The first stretch lets the change back to being awake finish. What it recorded is dropped,
    // and the second stretch must be quiet.
    pass_time();
    changes.clear();
    pass_time();
    EXPECT_THAT(changes, testing::IsEmpty());
    EXPECT_EQ(arm_resume_flag, 0u) << "a restart is a cold one";
}

} // namespace
