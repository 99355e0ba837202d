/*
 * Checks the detector, the derived calibration and the saturation curve by themselves, without a
 * service or a chip. The fixture is itself a detector, so a test feeds it scans and then reads its
 * record, result and events directly. Light and weight are members that hold for all following
 * scans until a test changes them, and the detector keeps its state between scans, so each
 * expectation depends on the scans before it.
 */
#include "alwayson/proximity/detector/QuentiDetector.h"

#include <gmock/gmock.h>

namespace {

using namespace zeph::proximity;

struct Detector : testing::Test, QuentiDetector {
    Detector() { filterEnabled = true; }

    bool scan(float signal, float distance = 300, Mode mode = Mode::active) {
        // Time moves on before it is used, so the first scan is at 100'000 and none is at 0.
        return detect({.time = time += 100'000,
                       .mode = mode,
                       .signal = signal,
                       .ambient = ambient,
                       .total = signal + ambient,
                       .distance = distance,
                       .weight = weight,
                       .alternateTiming = false});
    }

    std::uint64_t time = 0;
    float ambient = 1, weight = 30;
};

TEST_F(Detector, StartsWithItsOwnCalibration) {
    EXPECT_NEAR(record().scale, 1.1399, 5e-5);
    EXPECT_NEAR(record().filter_threshold + 10, 96.03, 5e-3);
    // The same figure as in the last test of the saturation curve: it belongs to the curve used
    // when none can be fitted.
    EXPECT_EQ(curve().x[1], 965.6f);
}

TEST_F(Detector, TheBaselineFallsByHalvesAndRisesSlowly) {
    scan(40);
    EXPECT_EQ(record().baseline, 40);
    scan(30);
    // Down by half of the difference: (40 + 30) / 2 = 35.
    EXPECT_EQ(record().baseline, 35);
    scan(100);
    // Up by only 1, although the signal is 65 above the baseline.
    EXPECT_FLOAT_EQ(record().baseline, 36);

    // A scan without weight and one whose distance is no number are both refused, and neither may
    // touch the baseline.
    weight = 0;
    EXPECT_FALSE(scan(10));
    weight = 30;
    EXPECT_FALSE(scan(10, NAN));
    EXPECT_FLOAT_EQ(record().baseline, 36);
}

TEST_F(Detector, InBrightLightTheBaselineIsAMeanUntilSomethingComes) {
    ambient = 400;
    for (const float signal : {12.f, 14.f, 13.f}) {
        scan(signal);
        EXPECT_TRUE(result.wantsNormalTiming);
    }
    // The object ends the averaging but must not enter it: the baseline is (12 + 14 + 13) / 3 =
    // 13.
    scan(500, 30);
    EXPECT_TRUE(record().status & status::plain_restart);
    EXPECT_NEAR(record().baseline, 13, 0.01);
    EXPECT_EQ(events.samples[1], 3);
}

TEST_F(Detector, WithoutTheOverrideABrightMomentPasses) {
    ambient = 4000;
    scan(13);
    EXPECT_TRUE(result.noisy);
    ambient = 1;
    scan(13);
    EXPECT_EQ(record().countdown, 0);
    EXPECT_EQ(record().baseline, 13);
}

TEST_F(Detector, ABrightObjectStaysNearForLonger) {
    scan(13);
    // A signal just above the baseline of 13 gets a far threshold of about 90.34, a strong one
    // gets 100, so a bright object has to go further away before it counts as gone.
    for (const auto& [signal, threshold] : {std::pair{15.f, 90 + 30 / 88.f}, {4000.f, 100.f}}) {
        for (int i = 0; i < 3; ++i)
            scan(signal, 25);
        EXPECT_NEAR(record().far_threshold, threshold, 0.01);
    }
}

TEST_F(Detector, ThePacketDetectorHasHysteresis) {
    // The rows build on each other. 1500 isn't enough to become near, but once 1600 has been, 1000
    // is enough to stay so.
    for (const auto& [signal, is_near] :
         {std::pair{1500.f, false}, {1600.f, true}, {1000.f, true}, {999.f, false}}) {
        scan(signal, 20, Mode::packet);
        EXPECT_EQ(result.near, is_near) << signal;
    }
    // The signal that was near a moment ago no longer is when the light is strong.
    ambient = 4000;
    scan(1600, 20, Mode::packet);
    EXPECT_FALSE(result.near);
}

TEST_F(Detector, ThePacketModeEndsAHold) {
    scan(13);
    restartRequested = true;
    ambient = 400;
    scan(13);
    EXPECT_TRUE(result.hold);
    scan(13, 300, Mode::packet);
    EXPECT_FALSE(result.hold);
}

TEST_F(Detector, BehindADirtyGlassAnObjectHasToComeCloser) {
    scan(200);
    // Again a sequence: 40 is too far to become near, 25 is close enough, and from then on 75
    // still counts while 85 doesn't.
    for (const auto& [distance, is_near] :
         {std::pair{40.f, false}, {25.f, true}, {75.f, true}, {85.f, false}}) {
        for (int i = 0; i < 3; ++i)
            scan(2200, (2000 * distance + 200 * 9.054f) / 2200);
        EXPECT_NEAR(result.distance, distance, 0.5);
        EXPECT_EQ(result.near, is_near) << distance;
    }
}

TEST_F(Detector, TheMinimumStaysUntilItIsReset) {
    scan(20);
    // The noise is read now because the limit belongs to this scan, and later scans may change it.
    const float least = 20 + 4 * record().noise;
    scan(60);
    EXPECT_FLOAT_EQ(record().minimum, least);
    minimumResetRequested = true;
    scan(60);
    EXPECT_FLOAT_EQ(record().minimum, 60 + 4 * record().noise);
}

TEST(DerivedCalibration, HasEachChannelsFiguresAndTheGlass) {
    // A glass of 20 at 10 mm, and distances that are 4 mm short on the last channel.
    const auto target = [](float echo, float distance) {
        // The glass adds 20 to the echo and pulls the distance towards 10 mm. target(180, 40) is a
        // signal of 200 at 7400 / 200 - 4 = 33 mm.
        return CalibrationBlock::Target{echo + 20, (echo * distance + 200) / (echo + 20) - 4,
                                        distance};
    };
    const CalibrationBlock block{.version = 767,
                                 .near_target = target(180, 40),
                                 .far_target = target(30, 100),
                                 .single_target = target(80, 50),
                                 .gain_references = {500, 0, 2000, 1000},
                                 .distance_references = {49, 48, 47, 46},
                                 .reference_distance = 50,
                                 .dim = {80, 40},
                                 .medium = {7, 7},
                                 .window = 9};
    const Calibration made = quenti::derive_calibration(block, 8);
    // Each factor is the last channel's reference over the channel's own, such as 1000 / 500 = 2.
    // A reference of 0 gives 1 rather than a division by zero.
    EXPECT_THAT(made.gain_factors, testing::ElementsAre(2, 1, 0.5, 1));
    // The reference distance less the one each channel measured: 50 - 49 = 1, up to 50 - 46 = 4.
    EXPECT_THAT(made.distance_offsets, testing::ElementsAre(1, 2, 3, 4));
    EXPECT_NEAR(made.cross_talk_rate, 20, 1e-3);
    EXPECT_NEAR(made.cross_talk_distance, 10, 1e-3);
    // The single target reads 100 at 38 mm, or 42 with the offset. With the glass taken to be at
    // 0, the object at 50 mm accounts for 100 * 42 / 50 = 84, which leaves 16.
    EXPECT_NEAR(made.single_point_rate, 16, 1e-3);
    EXPECT_EQ(made.dim_signal, 5);
    EXPECT_EQ(made.medium_total, 0);
    EXPECT_EQ(made.window, 0);
}

TEST(SaturationCurve, FindsTheDeadTimeOrFallsBack) {
    // A channel that is dead for 15 ns, at 20 million counts a second.
    const double rate = 2e7, passed = std::exp(-rate * (2.75e-9 * std::exp(-rate * 15e-9) + 15e-9));
    // About 71 percent of the counts pass, so a true signal of 100 is given as about 71, and the
    // total as about 14'200 thousand a second.
    const auto curve = quenti::SaturationCurve::fit({.dim_signal = 100,
                                                     .bright_total = float(rate * passed / 1000),
                                                     .bright_signal = float(100 * passed),
                                                     .weight = 1,
                                                     .level = 1});
    EXPECT_NEAR(curve.fittedDelay, 15, 0.3);
    // The curve has to undo the loss it was fitted to and return the 100 that went in.
    EXPECT_NEAR(curve.lookUp(float(rate * passed / 1000), float(100 * passed)).signal, 100, 1);

    // More light should leave less signal, but here the bright one is above the medium one. No
    // dead time explains that, so the built-in curve is expected.
    const Calibration rising{.bright_signal = 400, .medium_signal = 350, .weight = 1, .level = 2};
    EXPECT_EQ(quenti::SaturationCurve::fit(rising).x[1], 965.6f);
}

} // namespace
