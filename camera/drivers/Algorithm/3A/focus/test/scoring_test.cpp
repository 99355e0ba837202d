/*
 * Feeds made-up filter sums to the scoring code and compares the window scores, the weighted
 * score, the colour weights and the tile scores with numbers worked out by hand. The fixture
 * lights three windows with sums that double from one to the next, and its Score helper runs the
 * steps in their fixed order: statistics, weighting, metadata. The tile test needs no core; it
 * compares a Frame with sums taken directly over the scene's cells.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"

namespace aaa::test {
namespace {

using testing::ElementsAre;

/// Windows 1, 3 and 4, with sums of 1, 2 and 4 million times 2 to the 8 in both 3 x 3 filters.
struct FocusScoring : testing::Test {
    // A window of 100 x 200 pixels has 5000 groups of four, the divisor that most expected values
    // rest on: 256'000'000 / 5000 = 51'200, times 8 gives the 409'600 seen below for window 1.
    FocusScoring() {
        scene.UseWindows(0);
        u64 sum = 256'000'000;
        for (const std::size_t window : {1, 3, 4}) {
            scene.Header().afWindowSize[window] = {100, 200};
            sAFFilterSums& sums = scene.WindowStats(window).filters;
            sums.bayerY_3x3[0] = sums.bayerY_3x3[1] = sums.bayerY_15x3_bpf[0] = sStatSum::of(sum);
            sums.raw_7x1_hfir[AF_STAT_GB] = sStatSum::of(sum);
            sum *= 2;
        }
        rig.UseDebugSections();
    }
    // The statistics have to be set first, since the weighting works on them, and GetMetaData
    // comes last to fill rig.out for the caller. Scores of the other windows are not returned.
    std::array<u64, 3> Score(CAFAFE& core, bool newStats = false) {
        core.SetStats(scene.Stats());
        core.ComputeWeightedAFScore(&rig.host, scene.meta, newStats, &debug(), false, false);
        core.GetMetaData(rig.out, &rig.host, false, false);
        return {rig.host.windowScores[1], rig.host.windowScores[3], rig.host.windowScores[4]};
    }
    sCIspMetaDataSharedCBAFDebug& debug() { return *rig.contrast_debug; }
    /// Lights a colour of window 1.
    void SetLight(eAFStatChannel channel, u64 mean, u64 deviation) {
        // Makes a sum and a sum of squares over 5000 samples that lead back to the given mean and
        // deviation. For 40 and 4 the squares add up to 5000 * 1616, and 1616 - 40 * 40 = 16 = 4 *
        // 4.
        scene.WindowStats(1).sum[channel] = sStatSum::of(5000 * mean);
        scene.WindowStats(1).sumOfSquares[channel] =
            sStatSum::of(5000 * (mean * mean + deviation * deviation));
    }

    // Must stay ahead of scene, which refers into it: members are initialised in the order of
    // their declaration.
    FocusRig rig{bank_modes};
    FocusScene& scene = rig.scene;
};

// Each window weighs 255 here: 255 * (1599 + 3200 + 6400) = 2855745, and divided by 3 * 255 = 765
// that is 3733. With a face in window 3, the other two read 0.
TEST_F(FocusScoring, TheBaseClassScoresOnlyAFaceWhenThereIsOne) {
    CAFAFE core("AF", nullptr, scene);
    core.DbgLevelSet(50);
    const Log log;
    EXPECT_THAT(Score(core), ElementsAre(1599, 3200, 6400));
    EXPECT_TRUE(
        log.has("AF: weightedSumOfAFScores=2855745, sumOfWeights=765, averageAFScore=3733"));
    scene.UseFaceWindow(3);
    EXPECT_THAT(Score(core), ElementsAre(0, 3200, 0));
    EXPECT_EQ(rig.out.windowScores[0], 3200);
}

// The weight 9 of window 3 must not show: (3 * 409600 + 1638400) / 4 = 716800. Its score is still
// reported apart, and in rig.out, where the windows without a size are left out and the rest move
// up.
TEST_F(FocusScoring, TheExcludedWindowIsScoredButNotWeighed) {
    scene.Header().floatingAFWindow = 3;
    focus::Weights weights = {0, 3, 0, 9, 1};
    rig.core.SetWindowWeight(weights);
    EXPECT_THAT(Score(rig.core), ElementsAre(409600, 0, 1638400));
    EXPECT_EQ(rig.host.weightedScore, (3 * 409600u + 1638400) / 4);
    EXPECT_EQ(rig.host.excludedWindowScore, 819200u);
    EXPECT_THAT(std::span(rig.out.windowScores, 4), ElementsAre(409600, 819200, 1638400, 0));

    // With counts of valid pixels, those stand for the area.
    scene.Header().afExtensions[2] = 1 << 1 | 1 << 4;
    // Half of 5000, so the score of window 1 doubles from 409600 to 819200. Window 4 has its bit
    // set but gets no count, and scores 0 instead of dividing by zero.
    scene.WindowStats(1).validCount[5] = 2500;
    EXPECT_THAT(Score(rig.core), ElementsAre(819200, 0, 0));
}

// A count of 4750 is 95 percent of 5000. Before the flash search, this changes nothing and the
// divisor is 5000; after SingleAF(true), window 1 gets a divisor that follows its brightness, with
// 1 added. Windows 3 and 4, whose bits are off, keep 5000.
TEST_F(FocusScoring, UnderAFlashAWindowThatClipsIsScoredByItsContrast) {
    constexpr u64 sum = 256'000'000;
    scene.Header().afExtensions[2] = 1 << 1;
    scene.WindowStats(1).validCount[6] = 4750;
    SetLight(AF_STAT_BAYER_Y, 0x4000, 1);
    SetLight(AF_STAT_GB, 0x1000, 1);
    EXPECT_EQ(Score(rig.core, true)[0], (sum << 21) / 5000);
    EXPECT_EQ(rig.host.rawWindowScores[1], (sum << 28) / 5000);
    rig.core.SingleAF(true);
    EXPECT_THAT(Score(rig.core, true),
                ElementsAre((sum << 21) / 20'480'001, (sum << 22) / 5000, (sum << 23) / 5000));
    EXPECT_EQ(rig.host.rawWindowScores[1], (sum << 28) / 1'280'001);

    // The choice holds for the scan.
    rig.Finish(2);
    // A full count would no longer mark the window as clipped, yet the flag stays 1: switching the
    // divisor within a scan would make its scores impossible to compare.
    scene.WindowStats(1).validCount[6] = 5000;
    Score(rig.core, true);
    EXPECT_EQ(debug().windowNormalise[1], 1u);
}

// Without light the weights are 1 : 2 : 1 of 16384. Then a colour counts by the square of mean
// over deviation: red and blue have 10 * 10 = 100, the greens 20 * 20 = 400 and 30 * 30 = 900. The
// average of 1/6 and 1/11, times 16384, is 2110.
TEST_F(FocusScoring, TheLumaFavoursTheColoursWithLeastNoise) {
    Score(rig.core, true);
    EXPECT_THAT(*scene.luma_weights, ElementsAre(4096, 8192, 4096));
    SetLight(AF_STAT_R, 40, 4);
    SetLight(AF_STAT_GR, 80, 4);
    SetLight(AF_STAT_GB, 90, 3);
    SetLight(AF_STAT_B, 20, 2);
    Score(rig.core, true);
    // (1, 4, 1) / 6 with one green, and (1, 9, 1) / 11 with the other.
    EXPECT_THAT(*scene.luma_weights, ElementsAre(2110, 12164, 2110));
    EXPECT_EQ(rig.out.windowMeans[AF_STAT_GB][1], 90);
}

// Tiles 12 to 15 each get one corner out of range, a different one each time, and have to score 0.
// The fixed seed makes the random cells the same in every run.
TEST(FocusTiles, EqualDirectSumsUnlessACornerIsOutside) {
    FocusScene scene;
    Random random(3);
    for (auto& row : scene.cell)
        for (Subject& cell : row)
            cell = {random.between(0, 255), random.between(0, 1)};
    scene.UseGrid(2, 3, 1, 3);
    sAFRoiMap& map = scene.Header().afRoi;
    map.cellCount[2] = 1000;
    map.corner[0].x[2][12] = 0;
    map.corner[1].x[2][13] = 18;
    map.corner[2].y[2][14] = ~0u;
    map.corner[3].y[2][15] = 18;
    scene.LookAt(99);
    const auto frame = std::make_unique<focus::Frame>();
    frame->TakeStats(scene.Stats());
    frame->GetObjAFTileScore(2);
    for (int tile = 0; tile < 16; ++tile) {
        u64 sum = 0;
        // Adds up the 3 x 3 cells of a tile. Tile 5 is in the second row and column of tiles, so
        // its cells start at 1 + 3 and 3 + 3. For tiles from 12 on the loop does not run and the
        // expected sum stays 0.
        for (int i = 0; i < 9 && tile < 12; ++i)
            sum += scene.CellSum(1 + tile / 4 * 3 + i / 3, 3 + tile % 4 * 3 + i % 3, 99);
        for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
            EXPECT_EQ(frame->detail.tiles[2][filter][tile],
                      (sum * (filter + 1) << (filter < 6 ? 21 : 28)) / (48 * 48 / 4));
    }
}

} // namespace
} // namespace aaa::test
