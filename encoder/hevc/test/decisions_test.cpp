// What the sub-processors and the pipe's stages are given to decide with.

#include "encoder/hevc/cost_tables.h"
#include "encoder/hevc/qp_modulation.h"
#include "encoder/hevc/regions.h"

#include <gmock/gmock.h>

namespace {

// Each test gets a fresh fixture, but within a test the modulation and the picture stay, so
// successive calls of choose act like frames that follow one another.
class QpModulation : public testing::Test {
  protected:
    HevcQpModulation::Choice choose(std::int32_t qp, std::uint32_t variance = 100,
                                    std::uint32_t level = 0) {
        picture.averageVariance = variance;
        return modulation.Choose(
            {switches, valid, picture, qp, 20, 0, false, hasStatistics, nullptr, level, 0, 0});
    }

    const QpSwitches switches = {true, false, true, false, true, true, true, true};
    ValidArea valid = {10, 10, 100, 20, 20, 0, 0};
    MIREL_PICMGMT_PARAMS picture = {};
    bool hasStatistics = true;
    HevcQpModulation modulation;
};

TEST_F(QpModulation, DeRingingIsStrongestInTheMiddle) {
    for (const auto& [qp, strength] :
         {std::pair{3, 3u}, {15, 15}, {20, 15}, {21, 14}, {34, 1}, {40, 0}})
        EXPECT_EQ(choose(qp).deRingingStrength, strength) << qp;
}

TEST_F(QpModulation, DeRingingStartsAnewWithTheStatistics) {
    // The comma keeps both calls in the loop's body: a round is one frame, first chosen for and
    // then observed. After thirty of them the level has come down to 2, and it is back at 7 as
    // soon as a frame has no statistics.
    for (int frame = 0; frame < 30; ++frame)
        choose(30), modulation.Observe({}, 0, false);
    EXPECT_EQ(choose(30).deRingingLevel, 2u);
    hasStatistics = false;
    EXPECT_EQ(choose(30).deRingingLevel, 7u);
}

TEST_F(QpModulation, ThresholdsGetFewerWithTheVarianceAndUnderPressure) {
    EXPECT_EQ(choose(30, ~1u).lowCount, 7u);
    EXPECT_EQ(choose(30, 100, 3).lowCount, 4u);
    const auto none = choose(30, 0);
    EXPECT_THAT(none.thresholds.listA, testing::Each(QpLut::noLower));
    EXPECT_EQ(none.flatIndex, -1);
}

TEST_F(QpModulation, FlatAreasFollowTheirCurveAndHowManyThereAre) {
    EXPECT_EQ(choose(40).initFlatAreaQP, 23);
    EXPECT_EQ(choose(40, 100, 3).initFlatAreaQP, 30);
    // From the last frame's QP of 20 towards 40, but no higher than that of low variance.
    for (const auto& [flat, qp] : {std::pair{0u, 20}, {50, 22}, {75, 26}, {100, 33}}) {
        // The counts start from zero for each row, while the modulation goes on from the row
        // before, so a row must give its QP whatever came earlier.
        BlockStatistics counted = {};
        counted.flat = flat;
        modulation.Observe(counted, 0, true);
        EXPECT_EQ(choose(40).zeroVarianceQP, qp) << flat;
    }
}

TEST_F(QpModulation, TheVarianceOffsetStaysWithinItsBounds) {
    BlockStatistics counted = {};
    counted.flatBlocks = 100;
    for (const auto& [withResidual, offset] : {std::pair{74u, -9}, {86, 5}}) {
        counted.flatWithResidual = withResidual;
        // The second row starts from the -9 that the first has left, so its sixty frames also have
        // to bring the offset up to 5.
        for (int frame = 0; frame < 60; ++frame)
            choose(40), modulation.Observe(counted, 0, false);
        EXPECT_EQ(choose(40).varianceOffset, offset);
    }
}

TEST_F(QpModulation, APictureThatIsCroppedAwayDividesNothing) {
    // All sizes and counts of the valid area become zero here, so a division by one of them would
    // have no result.
    valid = {};
    choose(30, ~0u);
    modulation.Observe({9, 9, 9, 9, 9, 9, 9, 9}, 900, false);
    EXPECT_EQ(choose(30, ~0u).avgVar, 250u);
}

TEST(Regions, AreScaledToThePictureAndKeptWhenTheyMatter) {
    MIREL_PICMGMT_PARAMS picture = {};
    picture.regionCount = 3;
    picture.regions[0] = {{}, 6, 100, 0, 0, 50, 50, {}};
    picture.regions[1] = {{}, 7, 0, 0, 0, 50, 50, {}};
    picture.regions[2] = {{}, 7, 100, 25, 50, 50, 10, {}};
    // Only the third region is kept, with 7 * 100 as its priority. Its other numbers are
    // hundredths of the picture: from 25% of 1920 to 75% is 480 to 1440, blocks 30 to 90 of 16
    // samples; from 50% of 1080 to 60% is 540 to 648, blocks 33 to 40 after rounding down. Both
    // ends count, hence 61 by 8 blocks.
    const ScaledRegions scaled = scaleRegions(picture, 1920, 1080);
    ASSERT_EQ(scaled.count, 1u);
    EXPECT_EQ(scaled.sRect[0].priority, 700u);
    EXPECT_EQ(scaled.blocks[0], (sKESTORect_blk{30, 33, 90, 40, 61, 8}));
}

TEST(CostTables, HaveTheirEnds) {
    using namespace hevc_cost;
    const auto at = [](std::uint32_t row, std::uint32_t qp) {
        return std::pair(kDecisionLambdas[row][qp].squared, kDecisionLambdas[row][qp].absolute);
    };
    EXPECT_EQ(at(0, 0), std::pair(9u, 12u));
    EXPECT_EQ(at(2, 12), std::pair(11u, 13u));
    EXPECT_EQ(at(0, 62).first, 948'771u);
    EXPECT_EQ(at(0, 63), std::pair(1'048'575u, 4373u));
    EXPECT_EQ(searchScale(11), 1u);
    EXPECT_EQ(searchScale(63), 91u);
}

} // namespace
