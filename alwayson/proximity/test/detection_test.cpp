/*
 * Runs the whole proximity service against a simulated chip and checks what it reports. A test
 * sets the light, the glass or a feature, then holds an object at a distance for a number of
 * microseconds and looks at the reports heard meanwhile. These are state reports unless another
 * type is named, and that type's bit must be set in the input mask first. The detector and its
 * baseline carry over from one step of a test to the next, so the order of the steps matters.
 */
#include "alwayson/proximity/test/proximity_rig.h"

#include <cstdlib>

namespace {

using namespace zeph::proximity;
using testing::IsEmpty;
using testing::SizeIs;

TEST_F(Proximity, AHandComesAndGoes) {
    ASSERT_EQ(set_mode(Mode::active), OSPRY_OK);
    expect_a_hand_to_come_and_go();

    ASSERT_THAT(hold(30), SizeIs(1));
    ASSERT_EQ(set_mode(Mode::off), OSPRY_OK);
    // The object is still at 30 when the mode goes off, so the service itself has to take back the
    // near state: one report with state 0 and the distance 300.
    const auto last = hold(30, 50'000);
    ASSERT_THAT(last, SizeIs(1));
    EXPECT_EQ(+last[0].state, 0);
    EXPECT_EQ(+last[0].distance, 300);
    EXPECT_FALSE(part.is_powered());
    EXPECT_TRUE(io_report("Zeph Sensors", "prox"));

    // A second session has to work like the first after the power was off.
    hold(nothing, 1000);
    ASSERT_EQ(set_mode(Mode::active), OSPRY_OK);
    expect_a_hand_to_come_and_go();
    // No calibration was set in this test, so this flag is expected, and no other beside it.
    EXPECT_EQ(get<std::uint16_t>(feature::error_flags), error_flag::uncalibrated);
}

TEST_F(Proximity, EachModeHasItsPeriodAndItsCode) {
    struct {
        Mode mode;
        double period;
        int code;
    } const modes[] = {
        {Mode::monitor, 50'000, 2}, {Mode::low_power, 333'333, 2}, {Mode::packet, 16'667, 16}};
    for (const auto [mode, wanted_period, code] : modes) {
        SCOPED_TRACE(static_cast<int>(mode));
        set_mode(mode);
        // The comparison serves as a number: one report is expected in packet mode and none in the
        // other two.
        EXPECT_THAT(hold(nothing, 800'000), SizeIs(mode == Mode::packet));
        // Long enough for three scans in the slowest mode, whose period is a third of a second.
        const auto near = hold(20, 1'100'000);
        ASSERT_THAT(near, SizeIs(1));
        EXPECT_EQ(+near[0].state, code);
        EXPECT_NEAR(period(), wanted_period, 30);
        EXPECT_THAT(hold(nothing, 700'000), SizeIs(1));
    }
}

/// HUB_PROXIMITY_SECONDS makes each of the three longer.
TEST_F(Proximity, NoiseSunlightAndASmudgeAreNoObject) {
    const char* const wanted = std::getenv("HUB_PROXIMITY_SECONDS");
    // Four seconds unless the variable says otherwise.
    const std::uint64_t time = (wanted ? std::atoi(wanted) : 4) * 1'000'000ull;
    set_mode(Mode::active);
    EXPECT_THAT(hold(nothing, time), IsEmpty());
    // Bright for 1.5 seconds out of every 2, so the light jumps both ways again and again.
    world.light.follow(now(), [](double at) { return std::fmod(at, 2) < 1.5 ? 110'000 : 300; });
    EXPECT_THAT(hold(nothing, time), IsEmpty());
    world.light.set(now(), 300);
    // In the end it returns more than an object that counts as near.
    part.glass.follow(now(), [began = now()](double at) {
        // The echo of the glass grows by 8 a second. In the default 4 seconds it goes from 12.95
        // to about 45, slowly enough for the baseline to follow.
        return chip::hub::ProximityFrontEnd::Echo{12.95 + 8 * (at - began), 9};
    });
    EXPECT_THAT(hold(nothing, time), IsEmpty());
    // Silence alone would also come from a service that had stopped. With the default time this
    // asks for more than 228 scans.
    EXPECT_GT(scans.size(), time / 17'500);
}

TEST_F(Proximity, ItFindsItsBaselineAndAHandInSunlight) {
    world.light.set(0, 110'000);
    set_mode(Mode::active);
    EXPECT_THAT(hold(nothing, 1'500'000), IsEmpty());
    const auto near = hold(25);
    ASSERT_THAT(near, SizeIs(1));
    EXPECT_NEAR(near[0].distance, 25, 4);
    EXPECT_THAT(hold(nothing), SizeIs(1));
}

TEST_F(Proximity, InSunlightABaselineIsFoundByFastShortScans) {
    world.light.set(0, 110'000);
    set_mode(Mode::active);
    hold(nothing, 1'500'000);
    set_byte(feature::input_mask, 2);
    // Throws away the baseline found in the first 1.5 seconds, so the search for a new one falls
    // into the reports collected next.
    set_byte(feature::filter_reset, filter_reset::baseline);
    const auto reports = hold<ScanReport>(nothing, 1'500'000);
    // statusWord() puts the mode into the lowest byte of the status.
    const auto mode_in = [](const ScanReport& report) {
        return static_cast<Mode>(report.head.status);
    };
    const auto fast = std::ranges::find(reports, Mode::high_frequency, mode_in);
    ASSERT_NE(fast, reports.end());
    // 13'333 microseconds are 75 scans a second. The two reports compared are the first fast one
    // and its successor.
    EXPECT_NEAR(fast[1].head.scan_start - fast->head.scan_start, 13'333, 30);
    EXPECT_EQ(fast[1].integration, 1);
    EXPECT_EQ(mode_in(reports.back()), Mode::active);
    // The ratio of pulses to ambient pulses tells the short integration (1) from the usual one
    // (8).
    EXPECT_EQ(reports.back().integration, 8);

    std::map<std::string, std::uint64_t> entries;
    const chip::IoReport residency = io_report("Zeph Sensors", "prox").value();
    for (const auto& state : residency.values)
        if (state.detail != 0) entries[state.name] = state.detail;
    // ACT_FULL is entered twice, before and after the one stretch of HIFREQ. States that were
    // never entered were left out above.
    EXPECT_EQ(entries, (decltype(entries){{"OFF", 1}, {"ACT_FULL", 2}, {"HIFREQ", 1}}));
}

TEST_F(Proximity, SomeChangesOfModeFindTheBaselineAnew) {
    set_byte(feature::input_mask, 4);
    // Each row starts from the mode of the row before, so the order is part of the test: active
    // restarts the detector after low_power but not after monitor.
    const std::pair<Mode, bool> steps[] = {{Mode::active, true},  {Mode::monitor, true},
                                           {Mode::active, false}, {Mode::low_power, false},
                                           {Mode::active, true},  {Mode::packet, false},
                                           {Mode::special, true}};
    for (const auto& [mode, restarts] : steps) {
        set_mode(mode);
        std::uint32_t seen = 0;
        // The flags of all reports are joined, because a restart need not show in each of them.
        for (const DetectorReport& report : hold<DetectorReport>(nothing, 100'000))
            seen |= std::bit_cast<DetectorRecord>(report.record).status;
        EXPECT_EQ((seen & status::restarted) != 0, restarts) << static_cast<int>(mode);
    }
}

TEST_F(Proximity, WhatATouchLeavesOnTheGlassBecomesTheBaseline) {
    set_mode(Mode::active);
    hold(nothing);
    ASSERT_THAT(hold(5), SizeIs(1));
    // The smudge appears while the hand is still there, so the detector can't learn it before the
    // hand has gone.
    part.glass.set(now(), {50, 9});
    const auto gone = hold(nothing, 2'000'000);
    ASSERT_THAT(gone, SizeIs(1));
    EXPECT_EQ(+gone[0].state, 0);
    set_byte(feature::input_mask, 4);
    // at(0) fails the test with an exception if no report came, where an index would read past the
    // end.
    const auto record =
        std::bit_cast<DetectorRecord>(hold<DetectorReport>(nothing, 50'000).at(0).record);
    EXPECT_NEAR(record.baseline, 50, 2);
}

TEST_F(Proximity, BlocksOfAllLevelsMakeUpForAnotherGlass) {
    part.glass.set(0, {60, 6});
    set_byte(feature::cross_talk, cross_talk::two_points);
    set_byte(feature::input_mask, 2);
    set_mode(Mode::packet);
    // The first 100 ms are thrown away, so that a change of settings has taken effect before the
    // mean is formed.
    const auto measured = [&] {
        hold(60, 100'000, 0.18);
        const auto reports = hold<ScanReport>(60, 200'000, 0.18);
        double sum = 0;
        for (const ScanReport& report : reports)
            sum += report.distance;
        return sum / static_cast<double>(reports.size());
    };
    // Without a calibration nothing is taken off for the glass, whose echo at 6 mm pulls the
    // object at 60 mm to below 50.
    EXPECT_LT(measured(), 50);
    for (const int level : {1, 2, 3}) {
        ASSERT_EQ(set(feature::calibration, chip::hub::proximity_calibration(part, level)),
                  OSPRY_OK);
        EXPECT_EQ(get<Calibration>(feature::derived_calibration).level, level);
        EXPECT_NEAR(measured(), 60, 2) << level;
    }
    EXPECT_EQ(get<std::uint16_t>(feature::error_flags), 0);
    using Curve = std::array<float, 10>;
    EXPECT_NEAR(get<Curve>(feature::curve_x)[5] / get<Curve>(feature::curve_y)[5], 20'000, 400);
    // Takes the other branch of correctDistance(), with the block of level 3 still loaded.
    set_byte(feature::cross_talk, cross_talk::single_point);
    EXPECT_NEAR(measured(), 60, 2);
}

TEST_F(Proximity, TheGainFollowsTheSignal) {
    set_byte(feature::input_mask, 2);
    set_mode(Mode::packet);
    EXPECT_EQ(hold<ScanReport>(nothing, 300'000).back().gain_mask, 255);
    const ScanReport close = hold<ScanReport>(30, 300'000).back();
    // The gain has to keep this weighted sum within a factor of two.
    EXPECT_THAT(3 * close.signal + close.ambient,
                testing::AllOf(testing::Gt(12'000), testing::Lt(24'000)));

    // Already that of a session's first scan that counts.
    set_byte(feature::input_mask, 0x10);
    set_mode(Mode::off);
    hold(nothing, 100'000);
    world.light.set(now(), 40'000);
    set_mode(Mode::packet);
    const auto reports = hold<GainReport>(nothing, 300'000);
    ASSERT_THAT(reports, testing::Not(IsEmpty()));
    // The light changed while the sensor was off. If the first scan still had the old gain and
    // were reported, its brightness would differ from that of the second.
    EXPECT_NEAR(reports[0].brightness / reports[1].brightness, 1, 0.2);
    world.light.set(now(), 300);
    set_byte(feature::input_mask, 2);

    struct {
        GainControl control;
        int mask;
    } const controls[] = {{{GainControl::budget, 13}, 0b10110},
                          {{GainControl::budget, 0}, 128},
                          {{GainControl::budget_of_full_sets, 0}, 16},
                          {{GainControl::mask, 40}, 40},
                          {{GainControl::host_map, 0}, 255}};
    for (const auto [control, mask] : controls) {
        set(feature::gain_control, control);
        // 50 ms hold about three packet scans, and the last one surely has the new control.
        EXPECT_EQ(hold<ScanReport>(30, 50'000).back().gain_mask, mask);
    }
    set(feature::gain_control, GainControl{GainControl::mask, 0});
    // Lets a scan that began under the earlier control finish, so that its report isn't heard
    // below.
    hold(30, 20'000);
    EXPECT_THAT(hold<ScanReport>(30, 50'000), IsEmpty()) << "scans without a channel";
    EXPECT_THAT(scans, testing::Not(IsEmpty()));
}

} // namespace
