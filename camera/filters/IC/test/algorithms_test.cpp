/*
 * Holds the capture filter's arithmetic to known results: how gain is shared out, which queued row
 * a value belongs in, and how black levels, curves, defects, script lines and lens samples are
 * evaluated. No camera or board takes part. Each test builds its own input, so they share no state
 * and may run in any order.
 */
#include "camera/filters/IC/algorithms/BlackLevelHistory.h"
#include "camera/filters/IC/algorithms/NoGelDetector.h"
#include "camera/filters/IC/algorithms/corrections.h"
#include "camera/filters/IC/algorithms/gains.h"
#include "camera/filters/IC/algorithms/update_plan.h"

#include <cmath>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

TEST(CaptureGains, WhatOneStageCannotDoGoesToTheNext) {
    ic::Gains gains = {0x1000, 0xC000, 0x100};
    // Analog is cut from 16 to 8, and the factor of 2 that is lost would take isp to 0x18000. It
    // stops at 0xFFFF, which leaves about 1.5 for the sensor: 0x180.
    gains.Split(0x800, 0xFFFF, 0);
    EXPECT_THAT((std::array{gains.analog, gains.isp, gains.sensor}),
                ElementsAre(0x800, 0xFFFF, 0x180));
    gains = {0x400, 0x100, 0x100};
    // A third argument other than 0 limits analog as well: of the factor 4 it keeps 2, and isp
    // takes the rest.
    gains.Split(0x800, 0xFFFF, 0x200);
    EXPECT_THAT((std::array{gains.analog, gains.isp, gains.sensor}),
                ElementsAre(0x200, 0x200, 0x100));
}

TEST(CaptureUpdates, TheValuesOfOneExposureMeetInOneFrame) {
    const struct {
        const char* what;
        ic::UpdateDelays delays;
        int queued;
        // Position 2 needs three rows, 0 to 2; two that are queued leave one to add. Metadata
        // alone still gets a row.
        ic::UpdatePlan plan; // exposure, gain, frame length, HDR ratio, projector; new rows
    } cases[] = {
        {"all", {2, 1}, 0, {2, 1, 2, 2, 0, 3}},
        {"in rows that wait", {2, 1}, 2, {2, 1, 2, 2, 0, 1}},
        {"in one that waits", {2, 1}, 1, {2, 1, 2, 2, 0, 2}},
        {"a gain alone", {{}, 1}, 0, {0, 1, 1, 0, 0, 2}},
        {"metadata alone", {}, 0, {0, 0, 0, 0, 0, 1}},
        {"two exposures in one", {2, 1, 1}, 0, {2, 1, 2, 3, 0, 4}},
        {"a projector's", {1, 1, 0, true}, 0, {3, 2, 3, 3, 1, 4}},
        {"whose rows come in pairs", {1, 1, 0, true}, 3, {3, 2, 3, 3, 1, 2}},
        {"beside a projector's", {2, 1, 0, false, true}, 0, {2, 1, 2, 2, 0, 4}},
        {"behind the one before", {2, 1, 0, false, true}, 3, {2, 1, 2, 2, 0, 1}},
    };
    const auto words = [](const ic::UpdatePlan& it) {
        return std::array{it.exposure, it.gain,      it.frameLength,
                          it.hdrRatio, it.projector, it.newRows};
    };
    for (const auto& it : cases)
        EXPECT_EQ(words(ic::UpdatePlan::Of(it.delays, it.queued)), words(it.plan)) << it.what;
}

TEST(CaptureBlackLevel, ALargeStepOfGainStartsTheAverageAnew) {
    BlackLevelHistory history;
    history.Add({10, 10, 10, 10, 10}, 256);
    history.Add({20, 20, 20, 20, 20}, 384);
    // Both sets count, and their mean of 15 reads as 30. After the step from 384 to 600 only the
    // 40 counts.
    EXPECT_EQ(history.Average(10)[4], 30);
    history.Add({40, 40, 40, 40, 40}, 600);
    EXPECT_EQ(history.Average(12)[4], 20);
}

TEST(CaptureCorrections, ACurveStartsAtItsOffsetAndSaturates) {
    unsigned int curve[257];
    GenerateRangeExpansionCurve(curve, 257, 256, 1);
    EXPECT_THAT((std::array{curve[1], curve[2], curve[256]}), ElementsAre(0, 256, 65280));
    // Entry 129 comes to (129 * 256 - 256) * 2 = 65536, one more than 16 bits hold.
    GenerateRangeExpansionCurve(curve, 257, 256, 2);
    EXPECT_EQ(curve[129], 65535u);
}

TEST(CaptureCorrections, DefectsThatAreBinnedTogetherCountOnce) {
    // The row stands above 13 bits of column. Rows 20 and 21 and columns 10 and 11 halve to the
    // same 10 and 5.
    std::uint32_t defects[] = {21 << 13 | 11, 2 << 13 | 100, 20 << 13 | 10};
    ASSERT_EQ(ic::bin_defects(defects), 2u);
    EXPECT_THAT(std::span(defects, 2), ElementsAre(1 << 13 | 50, 10 << 13 | 5));

    // The word of all ones is no defect: rows behind it are 2048 higher, so 252 means 2300.
    std::uint32_t tall[] = {20 << 13 | 10, 0xFFFFFF, 252 << 13 | 10}; // rows 20 and 2300
    ASSERT_EQ(ic::bin_defects(tall), 2u);
    EXPECT_THAT(std::span(tall, 2), ElementsAre(10 << 13 | 5, 1150 << 13 | 5));
}

TEST(CaptureCorrections, AScriptsLineCountsTheNumbersBeforeBlanks) {
    std::int32_t integers[3];
    float fractions[2];
    EXPECT_EQ(ParseScriptCmd("  # note", integers, 3, 0), 0);
    // No blank follows the last number, so it is stored but not counted.
    EXPECT_EQ(ParseScriptCmd("240 1 2", integers, 3, 0), 2);
    EXPECT_THAT(integers, ElementsAre(240, 1, 2));
    EXPECT_EQ(ParseScriptCmd("-1.25 +3", fractions, 2, 10), 1);
    EXPECT_THAT(fractions, ElementsAre(-1.25f, 3.0f));
}

TEST(CaptureStabiliser, OnlyAStrongSwingAtTheLensesFrequencyIsFound) {
    const auto swings = [](double periods, double amplitude, std::uint32_t least = 20) {
        NoGelDetector detector;
        for (int i = 0; i < NoGelDetector::window; ++i) {
            const auto x = static_cast<std::int16_t>(
                amplitude * std::sin(0.3 + 2 * M_PI * periods * i / NoGelDetector::window));
            detector.Add(x, x);
        }
        return detector.Swings(least);
    };
    EXPECT_TRUE(swings(18, 60));
    EXPECT_FALSE(swings(18, 10));
    EXPECT_TRUE(swings(18, 10, 5));
    EXPECT_FALSE(swings(5, 60));
}

} // namespace
