/*
 * Drives the estimator through CORNAFWrapper at 30 pairs a second, and directly where a test needs
 * its modes or flags. Most numbers rest on one line: with a slope of 2.72 and a master of 4, a
 * slave of 6.68 means an offset of -4.2, and 6.73 means -4.15.
 */
#include "camera/drivers/Algorithm/ORNAF/CORNAFWrapper.h"

namespace {

using testing::ElementsAre;
using Estimator = MasterSlaveAFEstimator;

struct SlaveFocus : testing::Test {
    SlaveFocus() { line.Initialize(nullptr); }
    std::uint32_t Feed(float master, float slave, int count = 1) {
        while (count-- > 0)
            line.Update(master, slave, time += 1 / 30.0f);
        return line.GetMeasurementStatus();
    }

    CORNAFWrapper line{"ORNAFDrv", nullptr};
    float time = 0;
};

TEST_F(SlaveFocus, LearnsAtOnceAndFitsAJumpFromThreeOutliers) {
    EXPECT_EQ(Feed(4.0f, 6.73f), 0u);
    // The first pair closes nearly the whole gap of 0.05 from the initial -4.2 and leaves 0.0002.
    EXPECT_NEAR(line.GetOffset(), -4.1502, 5e-5);
    Feed(4.0f, 6.73f, 29);
    EXPECT_THAT((std::array{Feed(4.0f, 6.68f), Feed(4.0f, 6.68f), Feed(4.0f, 6.68f)}),
                ElementsAre(3, 3, 4));
    EXPECT_NEAR(line.GetOffset(), -4.2, 1e-5);
    EXPECT_EQ(line.GetSlope(), 2.72f);
}

TEST_F(SlaveFocus, WildPairsChangeNothing) {
    Feed(4.0f, 6.73f, 30);
    const float offset = line.GetOffset(), variance = line.GetOffsetCovariance();
    // One alone; three that disagree; three beyond the master's values so far; values out of range.
    for (const float slave : {6.6f, 6.68f, 6.56f, 6.66f})
        EXPECT_EQ(Feed(4.0f, slave), 3u);
    // A master above the greatest accepted one, 4.0, is turned away before the window, so even
    // three equal outliers fit nothing.
    EXPECT_EQ(Feed(4.01f, 6.6f, 3), 3u);
    Feed(5.0f, 6.7f);
    Feed(4.0f, NAN);
    // Exact equality holds because a rejected pair publishes the stored state, not the widened
    // prediction.
    EXPECT_EQ(line.GetOffset(), offset);
    EXPECT_EQ(line.GetOffsetCovariance(), variance);
}

TEST_F(SlaveFocus, ARefitOfEqualSamplesKeepsAPositiveVariance) {
    for (float slave = 6.56f; slave < 6.69f; slave += 0.001f) {
        Feed(4.0f, 6.73f, 30);
        ASSERT_EQ(Feed(4.0f, slave, 3), 4u);
        ASSERT_GE(line.GetOffsetCovariance(), 2.25e-6f);
    }
}

TEST_F(SlaveFocus, WhatWasLearntOutlivesARestart) {
    Feed(4.0f, 6.73f, 30);
    line.Initialize(nullptr);
    time = 0;
    EXPECT_EQ(line.GetOffset(), -4.2f);
    // This pair fits the displayed -4.2, yet it is an outlier to the learnt -4.15.
    EXPECT_EQ(Feed(4.0f, 6.68f), 3u);
    EXPECT_NEAR(line.GetOffset(), -4.15, 1e-4);
}

TEST_F(SlaveFocus, AWrongFirstPairIsMendedBehindARestartToo) {
    Feed(4.0f, 6.73f);
    line.Initialize(nullptr);
    time = 0;
    EXPECT_EQ(Feed(4.0f, 6.68f, 3), 4u);
    EXPECT_NEAR(line.GetOffset(), -4.2, 1e-5);
}

TEST(SlaveFocusEstimator, RefinesTheSlopeOnceTheOffsetIsCertain) {
    Estimator estimator;
    estimator.setConfigParams(
        std::array{MasterSlaveAFEstimatorConfigParams{.modeControl = 0}}.data());
    estimator.reset();
    std::vector<int> modes;
    for (int frame = 1; frame <= 4; ++frame) {
        const MasterSlaveAFEstimatorInputs in = {4.0f, frame < 4 ? 6.68f : 6.69f, frame / 30.0f};
        estimator.update(&in);
        modes.push_back(estimator.outputs().updateMode);
    }
    EXPECT_THAT(modes, ElementsAre(0, 0, 1, 0));
    // The fourth pair misses by 0.01 at a master of 4, so the slope takes up 0.01 / 4 = 0.0025.
    EXPECT_NEAR(estimator.outputs().slope, 2.7225, 1e-5);
}

TEST(SlaveFocusEstimator, FlagsWhatItCannotUse) {
    Estimator estimator;
    const auto feed = [&](float master, float slave) {
        const MasterSlaveAFEstimatorInputs in = {master, slave, 1};
        estimator.update(&in);
    };
    feed(4, 6.7f);
    EXPECT_EQ(estimator.errorFlags(), 0x10u);
    const MasterSlaveAFEstimatorConfigParams params = {.refitWindowLength = 7};
    estimator.setConfigParams(&params);
    // Both values are out of range, but the master is tested first and only its flag is added.
    feed(3, 1);
    EXPECT_EQ(estimator.errorFlags(), 0x30u);
    feed(4, 1);
    EXPECT_EQ(estimator.errorFlags(), 0x70u);
    // Without an accepted pair at 4, reject() would return before it sets refitDisabled.
    feed(4, 6.73f);
    for (int i = 0; i < 6; ++i)
        feed(4, 6.6f);
    EXPECT_EQ(estimator.outputs().measurementStatus, 3u);
    EXPECT_EQ(estimator.refitFlags(), Estimator::tooLong | Estimator::refitDisabled);
}

} // namespace
