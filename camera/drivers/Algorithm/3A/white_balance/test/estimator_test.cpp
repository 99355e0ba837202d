// The estimator's steps, on histograms of a few bins.

#include "camera/drivers/Algorithm/3A/white_balance/test/fixture.h"
#include "camera/drivers/Algorithm/3A/white_balance/tiles.h"

namespace awb::test {

// Calls the estimator's functions directly, without a core or a scene. Tests fill the histogram by
// hand through Bin, and what the estimator remembers between calls stays in params and trimmed, so
// the order of the calls within a test matters.
struct WhiteBalanceEstimator : testing::Test {
    u32& Bin(u32 column, u32 row) { return histogram[row * side + column]; }

    Point Estimate(u16 lux, bool steady, Point applied = {15, 18}) {
        params.lux = lux;
        // The result starts as the applied point, which is therefore what comes back if the
        // estimator leaves it alone.
        Point estimate = applied;
        estimate_white_point({tuning, mask, tuning.projectionPoints, steady, 512, 25, applied,
                              false, true, skin, true},
                             histogram, trimmed, params, estimate);
        return estimate;
    }
    /// Only the columns 10 to 21 of the rows from 12 on may be grey.
    void NarrowMask() {
        for (u32 bin = 0; bin < bins; ++bin)
            mask[bin] = bin % side >= 10 && bin % side <= 21 && bin / side >= 12;
        // All masks in the tuning are made alike, so that blending them by lux gives this one at
        // any brightness.
        tuning.histWeightMask.fill(mask);
    }

    Tuning tuning;
    Histogram histogram = {}, trimmed = {};
    Mask mask = filled<u8, bins>(1);
    sAWBInternalParams params;
    std::optional<Point> skin;
};

TEST_F(WhiteBalanceEstimator, PointsAreMovedIntoThePolygon) {
    // Corners are in 256ths of a bin: these are (4, 20), (20, 20), (24, 12), (16, 4) and (8, 8). A
    // point beside a slanted edge moves along one axis only: (30, 16) goes left to (22, 16), the
    // middle of the edge from (20, 20) to (24, 12), and (20, 2) goes to (20, 8).
    const Polygon p = {{{1024, 5120}, {5120, 5120}, {6144, 3072}, {4096, 1024}, {2048, 2048}}};
    const struct {
        Point from, to;
        float leftBound;
    } cases[] = {{{15.123f, 15.321f}, {15.123f, 15.321f}, 8},
                 {{30, 25}, {20, 20}, 8},
                 {{1, 25}, {4, 20}, 8},
                 {{30, 16}, {22, 16}, 8},
                 {{20, 2}, {20, 8}, 8},
                 {{30, 2}, {24, 12}, 8},
                 {{12, 1}, {12, 6}, 12},
                 {{2, 2}, {8, 8}, 8},
                 {{2, 14}, {6, 14}, 8}};
    for (const auto& it : cases) {
        const Projection result = ComputeProjection(p, it.from);
        EXPECT_THAT(result.point, IsAt(it.to.x, it.to.y, 0.f));
        EXPECT_EQ(result.leftBound, it.leftBound);
    }
}

TEST_F(WhiteBalanceEstimator, TablesBlendBetweenLuxNodes) {
    EXPECT_EQ(polygon_at(projPosDefault, tuning.luxNodes.blend(0))[0].x, 1977);
    // At 13200 lux two neighbouring polygons weigh the same, so the corner is halfway between
    // them, at 2919.
    EXPECT_EQ(polygon_at(projPosDefault, tuning.luxNodes.blend(13200))[0].x, (2758 + 3080) / 2);
    EXPECT_EQ(polygon_at(projPosDefault, tuning.luxNodes.blend(60000))[0].x, 3080);

    Mask dim = {1, 0, 100}, bright = {0, 1, 200};
    // The share of the bright mask is 3072 / 4096, so the third bin gets 100 / 4 + 200 * 3 / 4 =
    // 175. The first would be 0.25 but becomes 1: a bin that is grey in either mask must not drop
    // out by rounding.
    blend_masks(mask, dim, bright, 3072);
    EXPECT_THAT((std::array{mask[0], mask[1], mask[2], mask[3]}), ElementsAre(1, 1, 175, 0));
}

TEST_F(WhiteBalanceEstimator, ATileKeepsItsWeightAndItsPlace) {
    splat(histogram, {12.25f, 20.875f}, 32000);
    const Centroid it = weighted_centroid(histogram, mask);
    EXPECT_EQ(it.weight, 32000u);
    EXPECT_THAT(it.point(), IsAt(12.25f, 20.875f, 0.001f));

    histogram = {};
    splat(histogram, {0, 0}, 400);
    splat(histogram, {31.1f, 5}, 400);
    // Weight that falls beyond the border is lost, not piled up in the outermost bins: of the 800
    // put in, 100 are left.
    EXPECT_EQ(weighted_centroid(histogram, mask).weight, 100u);
}

TEST_F(WhiteBalanceEstimator, TheMemoryGrowsWithRateAndGain) {
    // Rates have 8 fractional bits, so 15 << 8 is 15 frames a second. A gain of 2048 at 30 frames
    // gives the same length as one just below it at 120.
    EXPECT_THAT((std::array{memory_length(15 << 8, 256), memory_length(30 << 8, 2048),
                            memory_length(120 << 8, 2047)}),
                ElementsAre(20, 40, 40));
    // The full bin checks that averaging doesn't overflow 32 bits. In the other, nothing fresh
    // comes in and a quarter of the 1000 goes.
    Histogram fresh = {~0u, 0}, kept = {~0u, 1000};
    follow_by_length(kept, fresh, 40);
    EXPECT_THAT((std::array{kept[0], kept[1]}), ElementsAre(~0u, 750));

    // Under a steady lamp a new peak is there at once, and the old one fades by 32 of 256.
    kept = fresh = {};
    kept[10] = fresh[14] = 2560;
    // The old peak keeps 224 of 256 parts: 2560 * 224 / 256 = 2240.
    follow_peaks(kept, fresh, mask, 0);
    EXPECT_THAT((std::array{kept[10], kept[14]}), ElementsAre(2240, 2560));
}

TEST_F(WhiteBalanceEstimator, TrimmingTakesAwayWhatSpillsFromAbove) {
    NarrowMask();
    // This strong bin lies just above the first grey row. Below it, (16, 12) loses everything,
    // while (16, 13) and the diagonal neighbour (15, 12) lose 2450 each; (16, 18) is too far away
    // to lose any.
    Bin(16, 11) = 25600;
    Bin(8, 11) = 25600; // beside the polygon
    for (const u32 column : {10u, 15u, 16u})
        Bin(column, 12) = Bin(column, 13) = Bin(column, 18) = 4000;
    tuning.histTrimScaleProfile.fill(256);
    // Like column 8, this is left of the grey columns, so (10, 12) has to keep its 4000 although a
    // strong bin touches it.
    Bin(9, 11) = 25600;
    TrimHistogram(tuning, 1000, mask, tuning.projectionPoints, histogram, trimmed);
    // Bin reads the histogram, so the result is copied there for the checks.
    histogram = trimmed;
    EXPECT_THAT(
        (std::array{Bin(16, 11), Bin(16, 12), Bin(16, 13), Bin(15, 12), Bin(16, 18), Bin(10, 12)}),
        ElementsAre(25600, 0, 4000 - 2450, 4000 - 2450, 4000, 4000));
}

TEST_F(WhiteBalanceEstimator, TooLittleGreyHoldsThePointOrCreepsToAnEdge) {
    NarrowMask();
    EXPECT_THAT(Estimate(1000, false), IsAt(15.5f, 15.5f, 0.f));
    Bin(18, 18) = 512;
    EXPECT_THAT(Estimate(1000, false), IsAt(18.5f, 18.5f, 0.01f));
    // 512 was just enough to count as grey. With one less under a steady lamp the applied point is
    // held and the lock is reported.
    Bin(18, 18) = 511;
    EXPECT_THAT(Estimate(1000, true), IsAt(15, 18, 0.f));
    EXPECT_TRUE(params.lockWP);

    // The 25 that Estimate passes is halfway between the nodes 20 and 30, so the weight is 128 /
    // 256 and the raw point is the middle of (15, 18) and (18.5, 18.5).
    tuning.lowLightWPBlending = {2, {20, 30}, {256, 0}};
    Estimate(1000, true);
    EXPECT_THAT(params.wpRaw, IsAt(16.75f, 18.25f, 0.01f));

    // Blue sky: half of half the way at most, less by the distance.
    histogram = {};
    tuning.unlockWPEnable = true;
    // Column 3 is outside the mask, so there is still no grey at all and only the unlocking can
    // move the point. It goes from 14 to 13.055.
    Bin(3, 17) = 5000;
    EXPECT_THAT(Estimate(1000, true, {14, 17.5f}), IsAt(14 - (14 - 10.22f) / 4, 17.5f, 0.01f));
    // Candles count only in dim light.
    std::swap(Bin(3, 17), Bin(28, 17));
    EXPECT_THAT(Estimate(1000, true, {21, 17.5f}), IsAt(21, 17.5f, 0.f));
    EXPECT_THAT(Estimate(61, true, {21, 17.5f}), IsAt(21.49f, 17.5f, 0.02f));
}

TEST_F(WhiteBalanceEstimator, MixedLightCountsAllGreyAlike) {
    Bin(11, 18) = Bin(20, 18) = 1000;
    mask[18 * side + 11] = 3;
    EXPECT_NEAR(calcMixLightingScore(histogram, mask, tuning.mixLightingXLoc), std::sqrt(0.75f),
                1e-4f);
    // The two ends of the mix are centroids: with the mask's weights (3 * 11.5 + 20.5) / 4 =
    // 13.75, and with all grey bins alike (11.5 + 20.5) / 2 = 16. The score says how far to go to
    // the second.
    EXPECT_NEAR(Estimate(1000, false).x, mix(13.75f, 16, std::sqrt(0.75f)), 0.01f);

    // Weight between the two peaks speaks against two lamps; 1500 here bring the score down to 0.
    Bin(13, 0) = Bin(14, 0) = Bin(15, 0) = 500;
    EXPECT_EQ(calcMixLightingScore(histogram, mask, tuning.mixLightingXLoc), 0);
}

TEST_F(WhiteBalanceEstimator, OutliersDontMoveThePointFarFromItsNeighbours) {
    Bin(15, 18) = 9000;
    Bin(20, 25) = 1000;
    EXPECT_THAT(Estimate(1000, false), IsAt(15.5f, 18.5f, 0.01f));
    // The raw point is the mean of both bins, 0.9 * 15.5 + 0.1 * 20.5 = 16, whereas the estimate
    // above leaves the far one out.
    EXPECT_THAT(params.wpRaw, IsAt(16, 19.2f, 0.01f));
}

TEST_F(WhiteBalanceEstimator, ASteadyFirstFrameIsNotAveragedWithNothing) {
    Bin(15, 18) = 1000;
    EXPECT_THAT(Estimate(1000, true), IsAt(15.5f, 18.5f, 0.01f));
}

TEST_F(WhiteBalanceEstimator, TintKeepsSomeWarmthUnlessCoolerColoursAreThere) {
    NarrowMask();
    tuning.postTintParam[2] = {.a = 512, .b = 0, .reserved = {}};
    EXPECT_EQ(postWPCalcTinting(tuning, 400, histogram, 18, 0), 0);
    Bin(18, 18) = 1000;
    // The tint is 512 / 256 = 2 bins, which takes the point from 18.5 to 16.5.
    EXPECT_NEAR(Estimate(400, false).x, 16.5f, 0.01f);
    Bin(2, 18) = 250;
    EXPECT_NEAR(postWPCalcTinting(tuning, 950, histogram, 18, 0.5f), 2 * 0.75f / 2 / 2, 1e-4f);
}

TEST_F(WhiteBalanceEstimator, SkinPullsTowardsWarmerLightByDay) {
    Bin(12, 18) = 1000;
    skin = Point{14.5f, 10};
    EXPECT_THAT(Estimate(399, false), IsAt(12.5f, 18.5f, 0.001f));
    // The skin's point is 2 columns to the right and pulls by a 32nd of that. Its row, 10, has no
    // influence.
    EXPECT_THAT(Estimate(1500, false), IsAt(12.5f + 2 / 32.f, 18.5f, 0.001f));
}

TEST_F(WhiteBalance, SnowWidensThePolygonToTheLeft) {
    scene.kelvin = 12000;
    StartHistogram();
    EXPECT_NEAR(White().x, 2616 / 256.f, 0.13f);
    // These are 33 hints for a ring of 32, so the last one overwrites the first slot and leaves
    // the index at 1. The slot then holds class 32 in the high byte and the confidence in the low
    // one: 0.5 * 256 = 0x80.
    for (u32 hint = 0; hint <= 32; ++hint)
        core.SetSceneClassificationHint(true, {.sceneClass = hint, .confidence = 0.5f});
    Settle();
    EXPECT_NEAR(White().x, 2230 / 256.f, 0.13f);
    EXPECT_EQ(host.sceneHintRing[0], 0x2080);
    EXPECT_EQ(host.sceneHintIndex, 1);
}

TEST_F(WhiteBalance, DarkTilesAtHighGainBringInTheSecondPixelFilter) {
    core.SetPFMixThreshold({1024, 10 << 8});
    scene.Paint(0, 0, 8, 16, chip::grey(0.01f));
    StartHistogram();
    EXPECT_EQ(host.pixelFilterBlendQ8, 256);
    // The dark half of the scene was there before and left the blend at 256; only the new exposure
    // and gain bring it to 128.
    scene.meta.ae.exposure /= 4;
    scene.meta.ae.gainSensor = 1024;
    Run();
    EXPECT_EQ(host.pixelFilterBlendQ8, 128);
}

} // namespace awb::test
