/*
 * Checks how the bitrate sets the limits for lowering the QP of flat areas, and how the lowering
 * adapts over a few frames. Both tests get a fresh object from flatAreasAt() for each case, so no
 * case sees the state that another one left.
 */
#include "encoder/avc/flat_areas.h"

#include <gtest/gtest.h>

namespace {

/// A picture of 100 macroblocks, at 25 frames a second.
FlatAreas flatAreasAt(double bitsPerSample) {
    MIREL_FW_RC_PARAMS rc = {};
    rc.bFlatAreaLowQpEn = 1;
    rc.ui32ExpectedFrameRate = 25;
    // A macroblock has 384 samples in 4:2:0, 256 of luma and 128 of chroma, so 0.13 bits per
    // sample come to about 124800 bits a second.
    rc.ui32Bitrate = static_cast<std::uint32_t>(bitsPerSample * 384 * 100 * 25);
    FlatAreas areas;
    areas.InitFlatMbLowQPParams(rc, {100, 1}, 5);
    return areas;
}

TEST(FlatAreas, TheBitrateDecidesHowFarTheyMayGo) {
    const std::tuple<double, bool, double, std::uint32_t> cases[] = {
        {0.109, false, 6, 16}, {0.13, true, 12.4, 14}, {0.16, true, 16, 13}};
    for (const auto& [bits, isOn, threshold, cap] : cases) {
        FlatAreas areas = flatAreasAt(bits);
        QpLut lut;
        generateQpLut(1024, 0, 7, 8, lut);
        EXPECT_EQ(areas.IsOn(), isOn);
        EXPECT_NEAR(areas.avgQpDevThreshold, threshold, 1e-3);
        EXPECT_EQ(areas.Lowering(lut, 40, 40, true).lowering, cap);
        EXPECT_EQ(areas.Lowering(lut, 40, 40, false).lowering, cap + 3);
        EXPECT_EQ(areas.Lowering(lut, 10, 10, false).lowering, 3u);
    }
}

TEST(FlatAreas, GrowWhileCheapAndShrinkWhenTheQpsFallTooFar) {
    const struct {
        std::uint32_t meanQp, count, bits; // of three frames at QP 30 and 1000 bits
        std::int32_t expected;
    } cases[] = {{30, 10, 200, 5}, {30, 10, 50, 6}, {30, 80, 50, 9}, {30, 4, 200, 4},
                 {12, 80, 50, 4},  {10, 80, 50, 3}, {9, 80, 50, 1}};
    // A session's first frame may bear any number.
    for (const std::uint32_t first : {0, 30}) {
        for (const auto& [meanQp, count, bits, expected] : cases) {
            FlatAreas areas = flatAreasAt(0.2);
            // Three frames go to the same object, and the first has a count of 10 in all cases.
            // Read the expected values against the 5 that flatAreasAt() passes in: 6 and 9 have
            // grown, 4, 3 and 1 have shrunk.
            for (const std::uint32_t i : {0, 1, 2})
                areas.Adapt({first + i, 30, 100 * meanQp, 1000, i ? count : 10, bits});
            EXPECT_EQ(areas.FlatAreasDeltaQP, expected)
                << first << " " << meanQp << " " << count << " " << bits;
        }
    }
}

} // namespace
