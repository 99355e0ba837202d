/*
 * Checks, without running any camera, the arithmetic that turns one camera's exposure into its
 * partner's and the conversion of lens calibration records. The exposure tests feed clocks, frame
 * lines and gains into the matching functions and compare either exact numbers or the product of
 * time and gain. The distortion tests put the same values into each record layout and expect them
 * at the same places of the output, apart from a constant term that one layout alone holds. A gain
 * of 256 stands for one.
 */
#include "camera/filters/IC/algorithms/distortion_records.h"
#include "camera/filters/IC/algorithms/exposure_matching.h"

#include <gmock/gmock.h>

namespace {

/// A line is 10 µs, a frame at least 20 ms.
constexpr ic::SensorTiming sensor = {100'000'000, 1000, 2000, 2};
// One millisecond is 100'000 clocks of this sensor; the mains frequency has 16 fractional bits.
constexpr std::uint32_t ms = 100'000, mains = 50 << 16;

// In "partly time" 2 of the ratio 4 go into time and the other 2 into gain. "up to the frame"
// would need 40 ms, so the time stops at 2996 lines and the gain becomes 749 * 4'000'000 /
// 2'996'000 = 1000.
TEST(ExposureMatching, TheRatioGoesIntoTimeAndGainWithinThePartnersLimits) {
    struct Row {
        const char* what;
        ic::MatchRules rules;
        std::uint32_t clocks, gain, matchedClocks, matchedGain, matchedLines;
    };
    // Its lines last 20 µs, so 30 ms are only 1500 of them; the frame is raised to the minimum of
    // 2000 before 4 are taken off.
    constexpr ic::SensorTiming slower = {50'000'000, 1000, 2000, 2};
    // clang-format off
    const Row rows[] = {
        {"gain alone",       {sensor, sensor, true, 2},                            5 * ms, 256,  5 * ms,    512,  2996},
        {"partly time",      {sensor, sensor, true, 4, 2},                         5 * ms, 256,  10 * ms,   512,  2996},
        {"short: time",      {sensor, sensor, true, 2, 1, true},                   8 * ms, 256,  16 * ms,   256,  2996},
        {"long: gain",       {sensor, sensor, true, 2, 1, true},                   9 * ms, 256,  9 * ms,    512,  2996},
        {"up to the frame",  {sensor, sensor, true, 8, 8},                         5 * ms, 749,  2'996'000, 1000, 2996},
        {"less gain",        {sensor, sensor, false, 0.5f},                        5 * ms, 600,  5 * ms,    300,  3003},
        {"then less time",   {sensor, sensor, false, 0.5f},                        512'000, 300, 300'000,   256,  3003},
        {"whole periods",    {sensor, sensor, true, 1, 1, false, mains, 25'000},   28 * ms, 256, 20 * ms,   358,  2996},
        {"capped gain",      {sensor, sensor, true, 4, 1, false, 0, 0, 700},       5 * ms, 256,  5 * ms,    700,  2996},
        {"a slower partner", {sensor, slower, true},                               5 * ms, 256,  250'000,   256,  1996},
    };
    // clang-format on
    for (const Row& row : rows) {
        const auto it = ic::ExposureMatching(
            row.rules, {row.clocks, 3000, static_cast<std::uint16_t>(row.gain)});
        EXPECT_EQ(std::tuple(it.clocks, it.analogGain, it.lines),
                  std::tuple(row.matchedClocks, row.matchedGain, row.matchedLines))
            << row.what;
    }
}

// A quarter of 4000 is 1000, which becomes three steps of 300 at a gain of 256 * 1000 / 900 = 284;
// a limit of 700 leaves two steps and 426. A quarter of 100 is less than half a step and stays 25.
TEST(ExposureMatching, TheSecondExposureAvoidsBanding) {
    // Light, step and the longest; then what comes of it.
    for (const auto& [light, step, longest, clocks, gain] :
         {std::array{1000u, 300u, 9999u, 300u, 256u},
          {100, 300, 9999, 25, 256},
          {4000, 300, 9999, 900, 284},
          {4000, 300, 700, 600, 426}}) {
        ic::MatchedExposure it = {light, 3000};
        ic::SetSifrParam(it, 0.25f, longest, step);
        EXPECT_EQ(std::pair(it.second.clocks, unsigned{it.second.analogGain}),
                  std::pair(clocks, gain));
    }
}

TEST(ExposureMatching, AQuarterOfTheLightIsAQuarterAlsoUnderACap) {
    ic::MatchRules capped = {sensor, sensor, true};
    capped.maxGain = 4096;
    // The second exposure has 1/5 of the time and 5/4 of the gain, together a quarter of the
    // first.
    const ic::MatchedExposure leaders = {5 * ms, 3000, 256, 512, 256, {ms, 1000, 320, 256, 512}};
    const auto it = ic::ExposureMatching(capped, leaders);
    const ic::MatchedExposure second = {it.second.clocks, 0, it.second.analogGain,
                                        it.second.sensorGain, it.second.ispGain};
    EXPECT_NEAR(second.Product() / it.Product(), 0.25, 0.01);
}

TEST(DistortionInfo, AllLayoutsGiveMillionthsAndWrongOrdersNothing) {
    sDistortionCalData exact = {}, old = {}, recent = {};
    exact.version = DISTORTION_Y37, old.version = DISTORTION_V5, recent.version = DISTORTION_H2;
    exact.c3.efl = old.c3.efl = recent.h2.efl = 4.25;
    exact.c3.dynamic[6] = old.c3.dynamic_approx_coef[6] = recent.h2.dynCoef[7] = -0.5;
    exact.c3.base[0] = old.c3.base_approx_coef[0] = recent.h2.baseCoef[1] = 1e9;
    recent.h2.baseCoef[0] = 2;
    exact.calSensorTemp = old.calSensorTemp = recent.calSensorTemp = 31.9;
    for (std::uint8_t i = 0; i < 8; ++i)
        recent.h2.basePolynomialOrder[i] = recent.h2.dynPolynomialOrder[i] = 2 * i;

    // 1e9 in millionths doesn't fit and is clamped. Two layouts have no constant term, so the 7
    // must survive there.
    for (const auto* const calibration : {&exact, &old, &recent}) {
        SCOPED_TRACE(+calibration->version);
        sCICCmdDistortionInfo info = {};
        info.polynomials[2][0] = 7;
        ASSERT_TRUE(ic::distortion_info_fill(info, *calibration));
        EXPECT_THAT((std::array{info.efl, info.temperature, info.polynomials[3][7],
                                info.polynomials[2][1], info.polynomials[2][0]}),
                    testing::ElementsAre(4'250'000, 31, -500'000, INT32_MAX,
                                         calibration == &recent ? 2'000'000 : 7));
    }
    sCICCmdDistortionInfo info = {};
    // The other orders are even; a single odd one refuses the whole record.
    recent.h2.dynPolynomialOrder[7] = 13;
    EXPECT_FALSE(ic::distortion_info_fill(info, recent));
    EXPECT_EQ(info.efl, 0);
}

TEST(DistortionData, TheFirstTwoAxesAreTurnedRound) {
    sExtBaseCalData it = {};
    it.version = EXTRINSIC_V1;
    // With ones everywhere, the result shows that the x and y terms change sign and the z terms
    // don't.
    it.single.transX = it.single.transZ = it.single.rotY = it.single.rotZ = 1;
    ic::extrinsic_signs_flip(it);
    EXPECT_THAT(
        (std::array<double, 4>{it.single.transX, it.single.transZ, it.single.rotY, it.single.rotZ}),
        testing::ElementsAre(-1, 1, -1, 1));
}

} // namespace
