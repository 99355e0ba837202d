#include "alwayson/test/rig.h"
#include "chip/host/hub/hid_host.h"

#include <random>

namespace {

using namespace zeph::light;
using testing::ElementsAre;
using testing::IsEmpty;

struct Light : StartedHub {
    OSPRYResult calibrate(const CalibrationBlock& block = chip::hub::light_calibration()) {
        return hub.set("als", property::calibration, block).status;
    }
    std::vector<Report> shine(double lux, std::uint64_t microseconds) {
        world.light.set(now(), lux);
        EXPECT_TRUE(hub.pass(microseconds)) << machine.stop_text();
        std::vector<Report> reports;
        for (const Heard& each : take("als"))
            reports.push_back(chip::hub::unpack<Report>(each.payload));
        return reports;
    }
};

/// What the dark or a test mode has done to the time doesn't outlive the host's next wish.
TEST_F(Light, TheHostsIntervalHolds) {
    calibrate();
    hub.set("als", property::interval, 500'000);
    EXPECT_EQ(+shine(5, 5'000'000).back().integration_time, 697'780u);
    hub.set("als", property::interval, 700'000);
    EXPECT_EQ(+shine(1000, 5'000'000).back().integration_time, 697'780u);

    hub.set("als", property::test_mode, true);
    hub.set("als", property::interval, 150'000);
    shine(1000, 1'000'000);
    hub.set("als", property::test_mode, false);
    EXPECT_LE(+shine(5, 3'000'000).back().integration_time, 150'000u);
}

TEST_F(Light, ACalibrationCountsFromTheNextConversionOnAndLeavesTheInterval) {
    hub.set("als", property::interval, 500'000);
    calibrate();
    EXPECT_EQ(+shine(5, 5'000'000).back().integration_time, 179 * 2780u);
}

TEST_F(Light, ARefusedAccessIsToldAndTheIntervalCanBeAskedForAgain) {
    calibrate();
    for (int answers = 0; answers < 6; ++answers) {
        SCOPED_TRACE(answers);
        hub.set("als", property::interval, 150'000);
        board.light_sensors[0].answers_left = answers;
        EXPECT_FALSE(hub.set("als", property::interval, 500'000));
        EXPECT_TRUE(hub.set("als", property::interval, 500'000));
        const auto reports = shine(5, 5'000'000);
        ASSERT_THAT(reports, testing::Not(IsEmpty()));
        EXPECT_EQ(+reports.back().integration_time, 697'780u);
    }
}

/// Each access of the change fails once. A hint meanwhile doesn't take the sensor from the host.
TEST_F(Light, ARefusedGainIsTriedAgainWithTheHostsInterval) {
    calibrate();
    unsigned interruptions = 0;
    for (int answers = 0; answers < 10; ++answers) {
        SCOPED_TRACE(answers);
        hub.set("als", property::interval, 0);
        hub.set("als", property::interval, 500'000);
        shine(1000, 1'100'000);
        board.light_sensors[0].answers_left = answers;
        for (int i = 0; i < 200; ++i) {
            shine(30'000, 5000);
            if (board.light_sensors[0].is_measuring()) continue;
            board.touch->tap(1, 1);
            ++interruptions;
        }
        const Report report = shine(30'000, 2'000'000).back();
        EXPECT_EQ(+report.integration_time, 497'620u);
        EXPECT_EQ(+report.gain_factor, 256);
    }
    EXPECT_GE(interruptions, 5u);
}

TEST_F(Light, TheGainFollowsTheLight) {
    ASSERT_EQ(calibrate(), OSPRY_OK);
    world.light.set(0, 1000);
    ASSERT_TRUE(hub.set("als", property::interval, 500'000));
    const Report first = shine(1000, 500'000).at(0);
    EXPECT_THAT((std::array<std::uint32_t, 4>{first.values[0], first.values[1], first.values[2],
                                              first.values[3]}),
                ElementsAre(1000, 2000, 500, 3100));
    EXPECT_EQ(+first.lux, 1000);
    EXPECT_EQ(+first.colour_temperature, 2625);
    EXPECT_EQ(+first.integration_time, 497'620u);
    EXPECT_EQ(+first.gain_factor, 512);
    EXPECT_FALSE(board.light_sensors[1].is_measuring());

    const auto bright = shine(100'000, 3'000'000);
    ASSERT_THAT(bright, testing::Not(IsEmpty()));
    for (const Report& report : bright) {
        EXPECT_EQ(+report.lux, 100'000);
        EXPECT_EQ(+report.gain_factor, 64);
    }
    const Report blinded = shine(1'000'000, 2'000'000).back();
    EXPECT_EQ(+blinded.lux, 150'000);
    EXPECT_EQ(+blinded.colour_temperature, 6504);
    EXPECT_EQ(+blinded.values[clear], UINT32_MAX);

    // In the dark the gain comes back, and then the time grows.
    const Report dim = shine(20, 5'000'000).back();
    EXPECT_EQ(+dim.gain_factor, 512);
    EXPECT_EQ(+dim.integration_time, 251 * 2780u);
    EXPECT_NEAR(dim.lux, 20, 0.5);
    EXPECT_EQ(+shine(0, 1'500'000).back().colour_temperature, 0);
    EXPECT_EQ(+shine(1000, 2'500'000).back().integration_time, 497'620u);

    ASSERT_TRUE(hub.set("als", property::interval, 0));
    EXPECT_THAT(shine(1000, 1'000'000), IsEmpty());
}

TEST_F(Light, IntervalsGiveTheirModesAndTimes) {
    calibrate();
    struct {
        std::uint32_t interval, cycles, mode;
    } const cases[] = {{5'000'000, 255, 3}, {300'000, 107, 2}, {150'000, 53, 1}, {20'000, 35, 1}};
    for (const auto [interval, cycles, mode] : cases) {
        hub.set("als", property::interval, interval);
        const Report report = shine(300, 720'000).at(0);
        EXPECT_EQ(+report.integration_time, cycles * 2780);
        EXPECT_NEAR(report.lux, 300, 2);
        EXPECT_EQ(hub.get("als", property::operating_mode).word(), mode);
    }
}

TEST_F(Light, OffsetsAndTheScaleCountButNotInRawValues) {
    CalibrationBlock block = chip::hub::light_calibration();
    block.lux_scale *= 2;
    block.records[green].offset = 200;
    block.records[blue].offset = 255;
    calibrate(block);
    world.light.set(0, 400);
    hub.set("als", property::interval, 500'000);
    const Report calibrated = shine(400, 510'000).at(0);
    EXPECT_EQ(+calibrated.values[green], 600u);
    EXPECT_EQ(+calibrated.values[blue], 0u);
    EXPECT_EQ(+calibrated.lux, 600);

    hub.set("als", property::raw_mode, true);
    const Report raw = shine(400, 500'000).at(0);
    EXPECT_EQ(+raw.values[green], 800u);
    EXPECT_EQ(+raw.lux, 600);
    EXPECT_EQ(+raw.sequence, calibrated.sequence + 1);

    hub.set("als", property::dynamic_control, false);
    const Report blinded = shine(100'000, 500'000).at(0);
    EXPECT_EQ(+blinded.lux, 150'000);
    EXPECT_EQ(+blinded.gain_factor, 512);
}

TEST_F(Light, TheHostCanOverruleAWakeHintOnlyBySwitchingOff) {
    calibrate();
    const auto hint = [this] { board.touch->tap(1, 1), hub.pass(10'000); };
    hint();
    ASSERT_TRUE(board.light_sensors[0].is_measuring());
    hub.set("als", property::interval, 0);
    EXPECT_FALSE(board.light_sensors[0].is_measuring());
    hub.set("als", property::interval, 300'000);
    hint();
    EXPECT_EQ(+shine(300, 310'000).at(0).integration_time, 107 * 2780u);
}

TEST_F(Light, AModuleWithoutAnIntervalForWakeHintsStaysOff) {
    CalibrationBlock block = chip::hub::light_calibration();
    block.wake_hint_interval = 0;
    ASSERT_EQ(calibrate(block), OSPRY_OK);
    board.touch->tap(1, 1);
    hub.pass(10'000);
    EXPECT_FALSE(board.light_sensors[0].is_measuring());
}

TEST_F(Light, AnIntervalThatComesDuringAWakeHintChangesNothing) {
    calibrate();
    board.touch->tap(1, 1);
    hub.pass(10'000);
    EXPECT_TRUE(hub.set("als", property::interval, 500'000));
    shine(1000, 1'000'000);
    EXPECT_GT(shine(1000, 5'000'000).size(), 10u);
}

TEST_F(Light, TheTestModeWorksWithoutACalibration) {
    hub.set("als", property::interval, 1000);
    EXPECT_THAT(shine(1000, 20'000), IsEmpty());
    hub.set("als", property::test_mode, true);
    hub.set("als", property::gain, 0x8000 | 1 << 7 | 1);
    hub.set("als", property::first_override + 2, 0x10000 + 77);
    hub.set("als", property::first_override + 5, 1);
    hub.set("als", property::report_offsets, true);
    board.light_sensors[0].set_number(ct720::zero_offsets, 2, 0x6002);
    const Report report = shine(17'900, 20'000).back();
    EXPECT_EQ(+report.integration_time, 2780u);
    EXPECT_EQ(+report.gain_factor, 128);
    EXPECT_EQ(+report.values[red], 25u);
    EXPECT_EQ(+report.values[blue], 77u);
    EXPECT_EQ(report.offsets[red], 2 * 8 + 3);

    EXPECT_EQ(hub.set("als", property::interval, std::uint16_t{0}).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(hub.get("als2", property::identifier).word(), 0x7200'0052u);
    EXPECT_EQ(
        hub.shared_command("als", zeph::command::get_property, chip::hub::pack(property::name), 4)
            .reply,
        chip::hub::pack("Tal"));
}

TEST_F(Light, BadBlocksLeaveTheOldOne) {
    ASSERT_EQ(calibrate(), OSPRY_OK);
    using Block = CalibrationBlock;
    for (const auto spoil :
         {+[](Block& b) { b.channel_count = 3; }, +[](Block& b) { b.long_interval = 0; },
          +[](Block& b) { b.short_gain = 10; }}) {
        Block block = chip::hub::light_calibration();
        block.lux_scale = 0;
        spoil(block);
        EXPECT_EQ(calibrate(block), OSPRY_ERR_GENERAL);
    }
    EXPECT_EQ(hub.set("als", property::calibration, chip::hub::Bytes(144)).status,
              OSPRY_ERR_GENERAL);
    hub.set("als", property::interval, 500'000);
    EXPECT_EQ(+shine(300, 510'000).at(0).lux, 300);
}

TEST_F(Light, ALowGainStillFalls) {
    CalibrationBlock block = chip::hub::light_calibration();
    block.short_gain = 2;
    calibrate(block);
    hub.set("als", property::interval, 100'000);
    EXPECT_EQ(+shine(1e8, 500'000).back().gain_factor, 1);
}

TEST_F(Light, RandomBlocksAndPropertiesDoNoHarm) {
    std::mt19937 random(3);
    hub.set("als", property::log_level, 7);
    for (int round = 0; round < 60; ++round) {
        chip::hub::Bytes bytes(sizeof(CalibrationBlock));
        std::ranges::generate(bytes, [&] { return std::byte(random() % 3 ? random() : 0); });
        auto block = chip::hub::unpack<CalibrationBlock>(bytes);
        block.channel_count = 4;
        block.long_gain %= 11, block.medium_gain %= 11, block.short_gain %= 11;
        calibrate(block);
        hub.set("als", random() % 2 ? random() % 16 : 215 + random() % 16,
                std::uint32_t(random() >> random() % 32));
        hub.set("als", property::interval, std::uint32_t(random() % 200'000));
        for (const Report& report : shine(std::exp2(random() % 24), 250'000)) {
            ASSERT_TRUE(report.lux >= 0 && report.lux <= 150'000);
            ASSERT_GE(+report.colour_temperature, 0);
        }
    }
}

} // namespace
