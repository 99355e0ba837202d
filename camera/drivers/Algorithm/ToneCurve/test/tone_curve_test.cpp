/*
 * Checks the curve on synthetic histograms, mostly through a helper that makes a frame's two calls
 * in order at 1024 lux. Tests of a single frame see the jump of a first run; longer ones repeat a
 * histogram until the curve settles, and so see the steps. The last test feeds extreme and random
 * input and asks only that the curve doesn't fall.
 */
#include "camera/drivers/Algorithm/ToneCurve/CToneCurveDrv.h"
#include "camera/numerics/curves.h"

#include <gtest/gtest.h>
#include <random>

namespace {

/// All four histograms, evenly filled from one bin to another.
sRGBHistStats spread(int first, int last, std::uint32_t pixels) {
    // The last bin is included, and the division drops the remainder: 1 << 20 over the 121 bins
    // from 30 to 150 gives 8665 in each.
    sRGBHistStats stats = {};
    for (auto& bins : stats.bins)
        std::fill(bins + first, bins + last + 1, pixels / (last - first + 1));
    return stats;
}

struct Generator : CToneCurveDrv {
    bool see(const sRGBHistStats& stats, std::uint16_t gain = 256) {
        // This has to precede Process(), which reads the sums and clears firstRun_.
        BuildHistogram(stats, HIST_SEL_SRC_LUMA);
        return Process(1024, gain);
    }
    ToneCurve curve() const {
        sToneCurveMetaData record;
        GetMetaData(record);
        return record.curve;
    }
    sCIspMetaDataSharedToneCurve report() const {
        sCIspMetaDataSharedToneCurve section;
        GetHostMetaData(section);
        return section;
    }
};

TEST(Curves, TheShortLogarithmStaysWithinAStep) {
    for (const auto& [value, log] : {std::pair{1, 0},
                                     {2, 0x10},
                                     {3, 0x19},
                                     {160, 0x75},
                                     {1000, 0x9F},
                                     {1024, 0xA0},
                                     {65535, 0xFF}})
        EXPECT_EQ(camera::EstimateLog2(value), log) << value;
    double worst = 0;
    for (int value = 1; value < 65536; ++value)
        worst = std::max(worst, std::abs(camera::EstimateLog2(value) - 16 * std::log2(value)));
    EXPECT_LE(worst, 1);
}

TEST(ToneCurve, TablesFollowTheLightWithTheirBias) {
    // A lux of 173 gives 10 - 20 * 73 / 100 = -4.6, cut to -4. The bias 0xFF9C adds -100, so 400
    // is looked up as 300 and gives 40.
    const sToneCurveLuxAdapationTable table = {3, {100, 200, 400}, {10, -10, 90}};
    const struct {
        sToneCurveLuxAdapationTableBias bias;
        std::uint16_t lux;
        int value;
    } cases[] = {{{}, 0, 10},       {{}, 173, -4},          {{}, 300, 40},
                 {{}, 9000, 90},    {{1, 0xFF9C}, 400, 40}, {{2, 512}, 150, 40},
                 {{3, 5}, 300, 45}, {{4, 128}, 300, 20}};
    for (const auto& it : cases)
        EXPECT_EQ(CToneCurveDrv::LuxAdaptation(table, it.bias, it.lux), it.value) << it.lux;

    Generator generator;
    EXPECT_FALSE(generator.SetLuxAdaptationTable(eToneCurveParam{5}, table, {}));
    EXPECT_FALSE(generator.SetLuxAdaptationTable(TONE_CURVE_PARAM_BLACKLEVEL, {9, {}, {}}, {}));
    // One stop more takes off 4, but one stop less adds only 3, because -4 + 0.5 is cut to -3.
    // Four stops would take off 16 and end at 0.
    for (const auto& [gain, black] : {std::pair{256, 12}, {512, 8}, {128, 15}, {4096, 0}}) {
        generator.see(spread(0, 255, 1 << 20), gain);
        EXPECT_EQ(generator.report().blackLevel, black) << gain;
    }
}

TEST(ToneCurve, NeutralParametersGiveBt709) {
    Generator generator;
    // A black level of 0 and a white weight of 256 fix both points, and linearities of 256 make
    // both slopes straight, so the histogram has no say.
    generator.SetCurveParam({0, 256, 256, 260, 256});
    generator.SetManualControl(true);
    ASSERT_TRUE(generator.see(spread(20, 90, 1 << 20)));
    for (int i = 0; const std::uint16_t value : generator.curve())
        EXPECT_NEAR(value, 65535 * camera::bt709(i++ / 256.0), 130);
}

TEST(ToneCurve, ThePicturesSizeDoesNotMatter) {
    Generator large, small;
    // One picture has sixteen times the pixels of the other. Both are first runs without history,
    // and the 655 allowed below is one percent of full.
    for (const auto& [generator, pixels] : {std::pair{&large, 12'000'000}, {&small, 750'000}}) {
        generator->BuildHistogram(spread(36, 44, pixels), HIST_SEL_SRC_COLOURS);
        generator->Process(1024, 256);
    }
    const ToneCurve a = large.curve(), b = small.curve();
    for (std::size_t i = 0; i < a.size(); ++i)
        EXPECT_NEAR(a[i], b[i], 655) << i;
}

TEST(ToneCurve, HazeIsRemovedInSmallStepsAndThenTheCurveRests) {
    Generator generator;
    generator.see(spread(0, 255, 1 << 20));
    const ToneCurve clear = generator.curve();
    int curves = 0;
    for (int frame = 0; frame < 100; ++frame) {
        const auto before = generator.report();
        // No new curve means that it rests; the moves must be over before frame 60.
        if (!generator.see(spread(30, 150, 1 << 20))) continue;
        ASSERT_LT(frame, 60);
        if (curves++ == 0 || !before.changed) continue; // at rest it reports its target
        EXPECT_LE(std::abs(generator.report().offset - before.offset), 2);
        // The default tables limit the growth of the scale to 260 / 256 a frame.
        EXPECT_LE(generator.report().scale * 256, before.scale * 260);
        EXPECT_LE(std::abs(generator.report().slope0 - before.slope0), 4);
        EXPECT_LE(std::abs(generator.report().slope1 - before.slope1), 4);
    }
    EXPECT_GT(curves, 10);
    const ToneCurve hazy = generator.curve();
    EXPECT_GT(hazy[150] - hazy[30], 1.2 * (clear[150] - clear[30]));
}

TEST(ToneCurve, TheLightsAloneMoveItBothWays) {
    Generator generator;
    // Linearities of 256 keep the slopes straight, and a white weight of 80 leaves 176 / 256 of
    // the white point to the brightest pixels.
    generator.SetCurveParam({4, 80, 256, 260, 256});
    generator.SetManualControl(true);
    generator.see(spread(0, 255, 1 << 20));
    const double before = generator.curve()[128];
    for (const auto& [lightest, change] : {std::pair{150, 1.12}, {255, 1.0}}) {
        for (int frame = 0; frame < 60; ++frame)
            generator.see(spread(0, lightest, 1 << 20));
        EXPECT_NEAR(generator.curve()[128] / before, change, 0.05) << lightest;
    }
}

TEST(ToneCurve, AnyHistogramAndAnyParametersGiveARisingCurve) {
    std::mt19937 random(1);
    Generator generator;
    for (int round = 0; round < 600; ++round) {
        // In turn: nothing at all, everything in the first bin, everything in the last, and a
        // single pixel. The remaining two kinds get random bins below.
        sRGBHistStats stats = round % 6 == 0   ? sRGBHistStats{}
                              : round % 6 == 1 ? spread(0, 0, 12'000'000)
                                               : spread(255, 255, round % 6 == 2 ? 12'000'000 : 1);
        for (auto& bins : stats.bins)
            for (std::uint32_t& bin : bins)
                if (round % 6 > 3) bin = random() >> random() % 32;
        ToneCurveParams params;
        // The shift varies the size and keeps the sign, so negative parameters occur too.
        for (std::int16_t& param : params)
            param = std::int16_t(random()) >> random() % 16;
        generator.SetCurveParam(params);
        generator.SetManualControl(round >= 100);
        // Initialize() replaces the parameters just set by the flash defaults and makes this round
        // a first run.
        if (round % 7 == 0) generator.Initialize(CToneCurveDrv::Light::flash);
        generator.see(stats, random());
        ASSERT_TRUE(std::ranges::is_sorted(generator.curve())) << round;
    }
}

} // namespace
