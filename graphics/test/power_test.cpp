// The GPU goes on and off with its work, and is as fast as it may be.

#include "graphics/core/events.h"
#include "graphics/power/control_loop.h"
#include "graphics/power/controllers.h"
#include "graphics/power/duty_cycle.h"
#include "graphics/test/host.h"

namespace graphics_test {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using wire::DutyMode;

// Boots the firmware on a simulated GPU, gives it work with a kick, and follows the power state
// that results. Limits count in hundredths of a state: 300 is state 3, 250 lies between 2 and 3,
// and state 0 is off. The lowest limit wins, so the load is fixed at 600 here and the host's 300
// decides. Power-down is off at first. Tests change these settings in the shared records, mostly
// before boot(), as the firmware reads them from there.
struct Power : Graphics, testing::Test {
    Power() {
        area->options.power_down = 0;
        area->host_limits[0] = 300;
        power->utilisation.result_override = 600;
    }
    std::uint32_t state() { return gpu.power_manager().state(); }
    bool wait_for_state(std::uint32_t wanted) {
        return link.wait([&] { return state() == wanted; });
    }
};

TEST_F(Power, AKickReplaysTheHostsSequenceAndAnIdleGpuGoesOff) {
    area->options.power_down = 1;
    const auto set = [&](int i, std::uint32_t type, std::uint32_t offset, std::uint64_t value,
                         std::uint32_t shift) {
        wire::SequenceRecord& step = sequence[i];
        step.type = type;
        step.offset = offset;
        step.value = value;
        step.shift = shift;
    };
    set(0, wire::SequenceRecord::write32, 0x50, 0x1'0000'0007, 0);
    set(1, wire::SequenceRecord::write64, 0x58, 0x1'0000'0007, 0);
    set(2, wire::SequenceRecord::write64_shifted, 0x60, 0xff00, 70);
    boot();
    EXPECT_EQ(state(), 0u);
    // What boot() wrote is dropped, so that the first three writes are those of the sequence.
    writes.clear();
    kick();
    // The GPU is off before the kick too, so the state alone would prove nothing. The count shows
    // that it was on in between.
    ASSERT_TRUE(link.wait([&] { return power->power_ups == 1 && state() == 0; }));
    ASSERT_GE(writes.size(), 3u);
    // A 32-bit write drops the upper half of the value, while the 64-bit write below keeps it.
    EXPECT_EQ(writes[0], Write(0x50, 7));
    EXPECT_EQ(writes[1], Write(0x58, 0x1'0000'0007));
    // Only the low six bits of a shift count, so 70 shifts by 70 - 64 = 6.
    EXPECT_EQ(writes[2], Write(0x60, 0xff00 >> 6));
    EXPECT_GT(power->powered_off_at, power->powered_up_at);
}

TEST_F(Power, AnUnknownRecordStopsTheFirmware) {
    sequence->type = 4;
    boot();
    kick();
    EXPECT_THAT(last_words(), HasSubstr("KQOAInitSequence unknown seq type 4"));
}

TEST_F(Power, ASequenceWithoutAnEndStopsTheFirmware) {
    // This fills the whole table and leaves no room for a record that ends it. The firmware has to
    // stop rather than read on behind the table.
    for (std::uint32_t i = 0; i < wire::most_sequence_records; ++i)
        sequence[i].type = wire::SequenceRecord::write32;
    boot();
    kick();
    EXPECT_THAT(last_words(), HasSubstr("KQOAInitSequence unknown seq type"));
}

TEST_F(Power, TheHostCanKeepTheGpuOn) {
    area->options.power_down = 1;
    area->keep_on = 1;
    boot();
    kick();
    ASSERT_TRUE(wait_for_state(1));
    run_for(5000);
    EXPECT_EQ(state(), 1u);
    area->keep_on = 0;
    // The message makes the firmware look at the shared area again, now that nothing keeps the GPU
    // on.
    send(wire::HostMessage::Type::wake);
    EXPECT_TRUE(wait_for_state(0));
}

// The period is 8 ms. Of the second one on, the limit counts.
TEST_F(Power, AWholeLimitIsAConstantState) {
    std::vector<std::uint32_t> states;
    gpu.listeners.performance = [&](std::uint32_t state) { states.push_back(state); };
    boot();
    kick();
    // This is about six periods, and yet just two changes of state are expected.
    run_for(50'000);
    EXPECT_THAT(states, ElementsAre(1, 3));
    // The average has to be exactly that of state 3, so the first period in state 1 must have left
    // no trace.
    EXPECT_EQ(power->average_performance, static_cast<float>(config->performance[3]));
}

TEST_F(Power, WithoutStepsFromTheHostTheSlowestStateHolds) {
    power->steps = {};
    area->options.power_down = 1;
    boot();
    kick();
    ASSERT_TRUE(link.wait([&] { return power->power_ups == 1 && state() == 0; }));
    area->keep_on = 1;
    kick();
    // This is well within the first period, in which the steps of the record still hold. They are
    // zero, which must not be taken for off.
    run_for(1000);
    EXPECT_EQ(state(), 1u);
}

TEST_F(Power, TheHostCanForbidThePowerDownThroughItsQueue) {
    area->options.power_down = 1;
    boot();
    wire::ControlEntry entry{};
    // The entry is all zero, so it forbids the power-down. There was no kick: the entry alone
    // brings the GPU up, and it has to stay on.
    host.control(wire::Control::set_power_down, entry);
    run_for(5000);
    EXPECT_NE(state(), 0u);
    entry.power_down = 1;
    host.control(wire::Control::set_power_down, entry);
    EXPECT_TRUE(wait_for_state(0));
}

TEST_F(Power, TheHostCanAllowThePowerDownWhileItRuns) {
    area->options.power_down = 0;
    boot();
    kick();
    ASSERT_TRUE(wait_for_state(1));
    // No message follows. The firmware has to notice the change in the shared area by itself.
    area->options.power_down = 1;
    EXPECT_TRUE(wait_for_state(0));
}

TEST_F(Power, WhatTheHostSaysInItsQueueIsNewerThanTheSharedArea) {
    area->options.power_down = 0;
    boot();
    kick();
    ASSERT_TRUE(wait_for_state(1));
    area->options.power_down = 1;
    wire::ControlEntry leave_it_on{};
    // The shared area alone would let the GPU go off, as in the test before. The entry is sent
    // after that change, so it must win.
    host.control(wire::Control::set_power_down, leave_it_on);
    run_for(5000);
    EXPECT_EQ(state(), 1u);
}

TEST_F(Power, SettingsThatMakeNoSenseLeaveItRunning) {
    power->energy_counters = power->saving.enabled = area->reload_filters = 1;
    area->filter_count = 1000;
    area->result_minimum = power->saving.result_maximum = ~0u;
    // A host limit of 0 is no limit, not an order to switch off.
    area->host_limits[0] = 0;
    power->utilisation.result_override = power->power_controller.result = ~0u;
    // This is close to the largest float, so a calculation with it can easily overflow.
    power->leakage[0] = 1e38f;
    config->performance = {};
    config->voltage = {};
    config->random_state_interval = 3;
    boot();
    kick();
    // Neither no states at all nor more than the tables have may switch the GPU off or stop the
    // firmware.
    for (const std::uint32_t states : {0u, 1000u}) {
        config->performance_states = states;
        run_for(20'000);
        EXPECT_NE(state(), 0u);
    }
    power->period = 0;
    // A timer that is already running may still expire in this first stretch. Only after it must
    // the sequence number stand still.
    run_for(20'000);
    const std::uint32_t sequence_number = power->update_sequence;
    run_for(20'000);
    EXPECT_EQ(power->update_sequence, sequence_number) << "no period, no timer";
    EXPECT_FALSE(machine.stopped());
}

TEST_F(Power, PerformanceFollowsTheLoad) {
    area->host_limits[0] = 0;
    area->options.power_down = 1;
    // With an override of 0 the measured load counts, and with a host limit of 0 nothing else
    // holds the state down.
    power->utilisation.result_override = 0;
    chip::GpuAddressSpace& space = driver.open_address_space();
    chip::GpuChannel& channel = driver.open_channel(space, {chip::GpuDataMaster::compute});
    const std::uint64_t sum = space.make<std::uint64_t>().address;
    boot();
    const auto work = driver.submit(channel, {.steps = 150, .step_time = 1000, .sum = sum});
    ASSERT_TRUE(wait_for_state(6));
    ASSERT_TRUE(driver.wait(work));
    // The GPU is idle for 100 ms. The short work after it must find the slowest state, not the 6
    // that the long work had reached.
    run_for(100'000);
    driver.submit(channel, {.step_time = 1000, .sum = sum});
    run_for(500);
    EXPECT_EQ(state(), 1u) << "a long pause leaves nothing of it";
}

TEST_F(Power, ADitheredLimitChangesTheStateInTheMiddleOfThePeriod) {
    area->host_limits[0] = 250;
    boot();
    kick();
    ASSERT_TRUE(wait_for_state(2));
    // Time is taken from the entry into state 2. A limit of 250 means half of the 8 ms in state 2
    // and half in state 3, so the changes come after 4 and 8 ms. A millisecond has 24000 ticks.
    const std::uint64_t start = machine.now();
    ASSERT_TRUE(wait_for_state(3));
    EXPECT_NEAR(static_cast<double>(machine.now() - start) / 24000, 4, 0.2);
    ASSERT_TRUE(wait_for_state(2));
    EXPECT_NEAR(static_cast<double>(machine.now() - start) / 24000, 8, 0.3);
    EXPECT_THAT(log(), testing::Not(Contains(StartsWith("ERROR"))));
}

TEST_F(Power, BelowTheSlowestStateTheGpuIsOffForAPartOfThePeriod) {
    area->host_limits[0] = 60;
    boot();
    kick();
    ASSERT_TRUE(wait_for_state(1));
    ASSERT_TRUE(wait_for_state(0));
    const std::uint64_t off = machine.now();
    // An entry in the queue would otherwise bring the GPU up and cut the pause short.
    host.control(wire::Control::nothing); // has to wait
    ASSERT_TRUE(wait_for_state(1));
    // At a limit of 60 the GPU is on for 60% of the period and off for the other 40%, which is 3.2
    // ms.
    EXPECT_NEAR(static_cast<double>(machine.now() - off) / 24000, 0.4 * 8, 0.3);
}

// The host may have kept the record of a firmware that came to a sudden end.
TEST_F(Power, AnEarlierRunLeavesNoState) {
    area->host_limits[0] = 60;
    // These values claim that the GPU is running and also in its pause. If the firmware believed
    // them, it could touch registers of a GPU that is off.
    power->performance_state = 3;
    power->in_off_phase = 1;
    boot();
    kick();
    ASSERT_TRUE(wait_for_state(1));
    EXPECT_TRUE(wait_for_state(0));
    EXPECT_EQ(gpu.accesses_while_off(), 0u);
}

// --- the control processor's own power -----------------------------------------------------------

struct LocalPower : Power {
    LocalPower() {
        config->follow_local_power = 1;
        area->options.power_down = 1;
    }
    // Waits for the processor to stop, then starts it anew and greets it again. The loop ends only
    // with the stop, so a request to sleep must have been granted before. A failed assertion
    // leaves just this helper, not the test that called it.
    void sleep_and_wake() {
        while (!machine.stopped())
            machine.pause();
        link.poll();
        wrapper.reset();
        machine.start();
        ASSERT_TRUE(link.greet());
    }
};

TEST_F(LocalPower, TheProcessorSleepsOnlyAfterTheGpu) {
    area->keep_on = 1;
    boot();
    kick();
    ASSERT_TRUE(link.wait([&] { return state() != 0; }));
    // The request is refused as long as the GPU must stay on, and the refusal must leave the GPU
    // as it is.
    EXPECT_FALSE(link.set_firmware_power(chip::KorvoHost::Power::sleep_8));
    EXPECT_NE(state(), 0u);
    area->keep_on = 0;
    send(wire::HostMessage::Type::wake);
    EXPECT_TRUE(link.set_firmware_power(chip::KorvoHost::Power::sleep_8));
    EXPECT_EQ(state(), 0u);
    EXPECT_EQ(area->awake, 0u);
    EXPECT_EQ(gpu.power_manager().read(power_manager::minimum_power.offset, 4), 1u);

    // There is no kick after the wake, yet the GPU comes up once more, which makes it the second
    // time.
    sleep_and_wake();
    EXPECT_TRUE(link.wait([&] { return area->awake == 1; }));
    EXPECT_EQ(gpu.power_manager().read(power_manager::minimum_power.offset, 4), 0u);

    // The GPU goes off again, and the processor stays awake for a moment: long enough for this.
    ASSERT_TRUE(link.wait([&] { return power->power_ups == 2 && state() == 0; }));
    area->keep_on = 1;
    kick();
    // Work that arrives before the processor sleeps again has to keep it awake, here for 100 ms.
    run_for(100'000);
    EXPECT_NE(state(), 0u);
    EXPECT_EQ(area->awake, 1u);
}

// Nobody waits for a GPU that goes off by itself. That must not be taken for an answer to a later
// request.
TEST_F(LocalPower, AnEarlierPowerOffDoesNotCount) {
    boot();
    kick();
    // The GPU has gone off once without any request. If that were kept as an answer, the request
    // below would succeed at once although the GPU is on.
    ASSERT_TRUE(link.wait([&] { return power->power_ups == 1 && state() == 0; }));
    area->keep_on = 1;
    kick();
    ASSERT_TRUE(link.wait([&] { return state() != 0; }));
    EXPECT_FALSE(link.set_firmware_power(chip::KorvoHost::Power::sleep_8));
    EXPECT_FALSE(machine.stopped());
}

TEST_F(Power, AStuckRegisterIsReportedOnce) {
    gpu.power_manager().set_stuck(true);
    boot();
    // This takes away the lines from boot(), so that exactly two are left to compare.
    log();
    kick();
    // The poll gives up its patience after 1000 us but goes on polling. Three times as long must
    // still make only one error line.
    run_for(3000);
    gpu.power_manager().set_stuck(false);
    run_for(100);
    EXPECT_THAT(
        log(),
        ElementsAre(AllOf(StartsWith("ERROR: PIO poll from kqoPollGorrowReg timeout after "),
                          HasSubstr("us [type:0 reg:0x1000 expected:0x1 got:0x11 max:1000us], "
                                    "continue wait")),
                    HasSubstr("finally succeeded after ")));
}

// --- limits -------------------------------------------------------------------------------------

using Control = Inside;

TEST_F(Control, ALimitBecomesStepsAndAMode) {
    struct Case {
        std::uint32_t limit;
        DutyMode mode;
        std::uint32_t step, next;
    };
    run([] {
        // The hundreds of a limit give the first step. A remainder adds the step above it, with
        // dithering between the two, or with pauses if the lower one is 0. More than 600 ends at
        // state 6.
        for (const auto& [limit, mode, step, next] :
             {Case{300, DutyMode::constant, 3, 3}, Case{250, DutyMode::dither, 2, 3},
              Case{60, DutyMode::on_off, 0, 1}, Case{5000, DutyMode::constant, 6, 6}}) {
            wire::PowerRecord& power = power_record();
            // The load has to be above every limit in the table, or it would be the lowest and
            // decide.
            power.utilisation.result = 9999;
            power.power_controller.result = limit;
            kqoSelectPerformanceLimit(power);
            EXPECT_EQ(DutyMode{power.duty_mode}, mode) << limit;
            EXPECT_EQ(power.steps[0], step) << limit;
            EXPECT_EQ(power.steps[1], next) << limit;
            // The limit itself is kept as it was, even the 5000 that leads to state 6.
            EXPECT_EQ(power.limit, limit);
        }
    });
}

TEST_F(Control, TheLowestLimitIsTheReason) {
    run([] {
        wire::PowerRecord& power = power_record();
        const auto reason = [&] {
            kqoSelectPerformanceLimit(power);
            return std::uint32_t{power.reason};
        };
        // The settings below add up from step to step. The last one still has the host's 500 and
        // the 400 of the saving feature, and both must be ignored.
        power.utilisation.result = power.power_controller.result = 600;
        EXPECT_EQ(reason(), 0u);
        kqoFirmwareArea->host_limits[1] = 500;
        EXPECT_EQ(reason(), 7u);
        power.saving.enabled = 1;
        power.saving.result = 400;
        EXPECT_EQ(reason(), 2u);
        power.saving.enabled = 0;
        power.power_controller.ignore_host_limits = 1;
        EXPECT_EQ(reason(), 0u);
    });
}

TEST_F(Control, AfterAPauseALimitThatTheHostHasFixedStays) {
    run([] {
        wire::PowerRecord& power = power_record();
        // A pause of three periods lets a free limit rise from 300 to 600, the fastest state. With
        // the flag set it has to stay at 300.
        for (const auto& [fixed, limit] : {std::pair{0u, 600u}, {1, 300}}) {
            power.power_controller.ignore_host_limits = fixed;
            power.power_controller.result = 300;
            catch_up_power_control(power, 3);
            EXPECT_EQ(power.power_controller.result, limit);
        }
    });
}

/// Filters of the power-saving feature, as the host sets them up.
void load_filters(std::span<const std::pair<std::uint32_t, std::uint32_t>> limits_and_thresholds,
                  std::int32_t length) {
    wire::FirmwareArea& area = *kqoFirmwareArea;
    wire::PowerSaving& saving = power_record().saving;
    saving.enabled = 1;
    saving.default_limit = 1000;
    saving.lowest = 0;
    saving.highest = 100;
    saving.result_maximum = 1500;
    saving.target_most_steps = 4;
    area.power_cap = 2000;
    // The filters are taken over by the next kqoUpdatePowerLimit, and only because of this flag.
    // Without it the firmware would go on with what it had before.
    area.reload_filters = 1;
    area.filter_count = static_cast<std::uint32_t>(limits_and_thresholds.size());
    area.controller_length = area.target_length = 1;
    // The table in the shared area has a fixed size and nothing is checked here, so callers must
    // pass no more filters than it holds.
    for (std::size_t i = 0; i < limits_and_thresholds.size(); ++i) {
        area.filters[i].limit = limits_and_thresholds[i].first;
        area.filters[i].threshold = limits_and_thresholds[i].second;
        area.filters[i].length = length;
    }
}

TEST_F(Control, TheSmallestLimitOfAllFiltersOverTheirThresholdCounts) {
    run([] {
        wire::PowerRecord& power = power_record();
        // A power of 200 is over the first three thresholds, so 700 and 500 compete. The 300 would
        // be the lowest, but its threshold of 5000 isn't reached.
        const std::pair<std::uint32_t, std::uint32_t> filters[] = {
            {700, 100}, {500, 100}, {500, 100}, {300, 5000}};
        load_filters(filters, 1);
        power.average_power = 200;
        kqoUpdatePowerLimit(power, 1);
        EXPECT_EQ(power.saving.limit, 500u);
        EXPECT_EQ(power.saving.limiting_filter, 2u);
        EXPECT_EQ(power.saving.target, 500u);
        EXPECT_EQ(kqoFirmwareArea->average_power, 200u);
    });
}

TEST_F(Control, ManyPeriodsCountAsIfTheyHadPassedOneByOne) {
    run([] {
        wire::PowerRecord& power = power_record();
        const std::pair<std::uint32_t, std::uint32_t> filters[] = {{700, 100}};
        load_filters(filters, 4);
        const auto average_after = [&](std::initializer_list<std::uint32_t> periods) {
            // Each call starts with fresh filters. That makes the results comparable, and the
            // order in which the arguments of a check are evaluated doesn't matter.
            kqoFirmwareArea->reload_filters = 1;
            power.average_power = 1000;
            for (const std::uint32_t count : periods)
                kqoUpdatePowerLimit(power, count);
            return float{power.saving.filters[0].value};
        };
        EXPECT_NEAR(average_after({3}), average_after({1, 1, 1}), 0.01);
        // After 16 periods the count is cut off, which bounds the work after a long pause.
        EXPECT_NEAR(average_after({20}), average_after({16}), 0.01) << "more doesn't count";
    });
}

TEST_F(Control, HeadroomBecomesALimitBetweenTwoStates) {
    set_up = [](Graphics& host) {
        // The table has one value for each state from 0 to 6. What the output leaves of 100 is
        // looked up in it: 50 leaves 50, halfway between the 40 of state 3 and the 60 of state 4,
        // hence 350. An output of 40 leaves 60, which is exactly state 4.
        const std::uint32_t headroom[] = {0, 10, 20, 40, 60, 80, 100};
        std::ranges::copy(headroom, host.config->headroom.begin());
    };
    run([] {
        wire::PowerRecord& power = power_record();
        load_filters({}, 1);
        const auto limit_at = [&](float output) {
            power.saving.output_override = output;
            kqoUpdatePowerLimit(power, 1);
            return std::uint32_t{power.saving.result};
        };
        EXPECT_EQ(limit_at(50), 350u);
        EXPECT_EQ(limit_at(40), 400u);
        EXPECT_EQ(limit_at(100), 0u);
        // An output of 300 would leave -200, which must end at 0 and not wrap round to a huge
        // limit.
        EXPECT_EQ(limit_at(300), 0u) << "there is no less than nothing";
        // This limit overrules the 0 that the output of 100 would give.
        kqoFirmwareArea->performance_limit = 123;
        EXPECT_EQ(limit_at(100), 123u);
    });
}

TEST_F(Control, NumbersThatMakeNoSenseBreakNothing) {
    EXPECT_EQ(ratio(5, 0), 0);
    // Each step keeps half of the old value and adds half of the input, so 8 goes to 4, 2 and 1 in
    // three steps.
    EXPECT_FLOAT_EQ(advance(8, 0, 0.5f, 0.5f, 3), 1);
    // Two steps at once must equal two single ones: from 0 with an input of 8 to 4, then to 6.
    EXPECT_FLOAT_EQ(advance(0, 8, 0.5f, 0.5f, 2),
                    advance(advance(0, 8, 0.5f, 0.5f, 1), 8, 0.5f, 0.5f, 1));
}

} // namespace
} // namespace graphics_test
