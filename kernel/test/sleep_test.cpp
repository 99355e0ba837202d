// The coprocessor sleeps: for its host, and by itself.

#include "kernel/devices/timebase.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/power/power.h"
#include "kernel/power/power_context.h"
#include "kernel/test/link.h"

namespace {

using namespace kernel_test;
using testing::ElementsAre;

/// The firmware's threads, devices and lent memory are what they were, though every register has
/// lost its value.
TEST_F(Link, ResumesAtTheEntryAfterASleepWithoutPower) {
    start_demo();
    ASSERT_TRUE(host->greet());
    ASSERT_TRUE(host->send(endpoint, 10));
    ASSERT_EQ(host->receive(endpoint), 11u);
    for (const unsigned times : {1u, 2u}) {
        take_heard();
        sleep_and_wake(Power::sleep_8);
        ASSERT_TRUE(host->greet());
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
    for (const Said& said : take_heard())
        if (said.sender == 'F' && said.endpoint != 0 && (said.payload >> 52) == 1)
            buffers.push_back(said);
    const Said crash_log = F(0x0011000000000000, 1), reports = F(0x0010400000000000, 4),
               log = F(0x0010100000000000, 2);
    EXPECT_THAT(buffers, ElementsAre(crash_log, reports, log, crash_log, log, reports));
    EXPECT_TRUE(services->crash_logs.snapshot());
    EXPECT_EQ(services->io_reports.refresh().size(), 10u);
}

TEST_F(Link, ASleepEndsInTheStateThatItBeganIn) {
    start_demo();
    ASSERT_TRUE(host->greet());
    ASSERT_TRUE(host->set_firmware_power(Power::reduced));
    sleep_and_wake(Power::sleep_8);
    ASSERT_TRUE(host->wait([] { return _kor_power.state == KOR_POWER_REDUCED; }));
    EXPECT_TRUE(host->set_firmware_power(Power::on)) << "the mailbox works again";
}

TEST_F(Link, TimeGoesOnOverASleep) {
    static std::uint64_t slept_at, woke_at;
    start_thread([] {
        KOR_mgmt_wait_for_services();
        slept_at = KOR_timebase_get_time(KOR_DEV_TIMEBASE);
        _kor_sleep(50'000);
        woke_at = KOR_timebase_get_time(KOR_DEV_TIMEBASE);
    });
    ASSERT_TRUE(host->greet());
    sleep_and_wake(Power::sleep_8);
    EXPECT_EQ(finish(), "done");
    EXPECT_GE(woke_at - slept_at, 50'000u);
    EXPECT_LT(woke_at - slept_at, 60'000u);
}

// --- by itself --------------------------------------------------------------------------------

TEST_F(Link, SleepsBetweenInterruptsWhenNobodyHoldsItAwake) {
    static std::vector<std::pair<std::uint32_t, std::uint32_t>> changes;
    start([] {
        KOR_power_register_callback(
            [](void*, std::uint32_t previous, std::uint32_t next) {
                changes.emplace_back(previous, next);
            },
            nullptr);
        korvo_demo::main();
    });
    ASSERT_TRUE(host->greet());
    const auto pass_time = [&] {
        const std::uint64_t start = machine->now();
        host->wait([&] { return machine->now() - start > 240'000; });
    };
    changes.clear();
    pass_time();
    EXPECT_THAT(changes, testing::IsEmpty()) << "the reference from the start is held";

    ASSERT_TRUE(host->hold_awake(false));
    pass_time();
    EXPECT_THAT(changes, ElementsAre(std::pair(16u, 9u)));
    EXPECT_EQ(arm_hb_sleep_count, 1u);
    for (std::uint64_t i = 0; i < 100; ++i) {
        ASSERT_TRUE(host->send(endpoint, i));
        ASSERT_EQ(host->receive(endpoint), i + 1);
    }
    EXPECT_GE(arm_hb_sleep_count, 100u);
    EXPECT_EQ(arm_hb_wake_count, 0u) << "the registers were never lost";

    ASSERT_TRUE(host->hold_awake(true));
    pass_time();
    changes.clear();
    pass_time();
    EXPECT_THAT(changes, testing::IsEmpty());
    EXPECT_EQ(arm_resume_flag, 0u) << "a restart is a cold one";
}

} // namespace
