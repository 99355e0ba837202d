/*
 * Checks the calculations behind algorithm control on their own, without filters or a board. Each
 * test calls plain functions with small inputs whose results can be worked out by hand. They cover
 * scaling for vision and depth, defect lists, shading grids, white balance of camera pairs, and
 * inputs that would divide by zero.
 */
#include "camera/filters/AlgoControl/calculations.h"
#include "camera/records/white_balance/slave.h"

#include <gmock/gmock.h>

namespace algo {
namespace {

// Flattens a scaling so that one comparison covers it: two factors, the source's size, then the
// crop's x, width and height. A refused scaling becomes an empty list.
std::vector<u32> words_of(const std::optional<VisionScaling>& it) {
    if (!it) return {};
    return {it->factorX,     it->factorY,    it->source.width, it->source.height,
            u32(it->crop.x), it->crop.width, it->crop.height};
}

TEST(AlgoCalculations, TheVisionPipeSubsamplesUntilItsResizerCanDoTheRest) {
    using Words = std::vector<u32>;
    EXPECT_EQ(words_of(RawResizeScaling({4000, 3000}, {500, 375}, false)),
              (Words{0, 0, 2000, 1500, 0, 2000, 1500}));
    // A square from a picture of two to one: the crop is 1,000 wide and starts at (2000 - 1000) /
    // 2 = 500.
    EXPECT_EQ(words_of(RawResizeScaling({2000, 1000}, {500, 500}, false)),
              (Words{0, 0, 2000, 1000, 500, 1000, 1000}));
    EXPECT_EQ(words_of(RawResizeScaling({2000, 1000}, {500, 500}, true)),
              (Words{0, 0, 1000, 500, 250, 500, 500}));
    EXPECT_EQ(words_of(RawResizeScaling({4224, 3168}, {264, 198}, false)),
              (Words{1, 1, 528, 792, 0, 528, 792}));
    // A reduction by 250 is beyond what subsampling and the resizer manage together, so there is
    // no scaling at all.
    EXPECT_EQ(words_of(RawResizeScaling({4000, 3000}, {16, 12}, false)), Words{});
    EXPECT_EQ(words_of(DepthScaling({2560, 960}, {0, 0, 2560, 960}, {320, 240})),
              (Words{1, 0, 1280, 960, 0, 1280, 960}));
    EXPECT_EQ(words_of(DepthScaling({1280, 1920}, {0, 0, 1280, 1920}, {320, 240})),
              (Words{1, 1, 640, 960, 0, 640, 960}));
    // The rectangle would end at 2 + 1280 = 1282, outside the picture's 1,280 columns.
    EXPECT_EQ(words_of(DepthScaling({1280, 960}, {2, 0, 1280, 960}, {320, 240})), Words{});
    EXPECT_EQ(DepthInputSize(0, 0xA3, {1400, 1000}).height, 512u);
    EXPECT_EQ(DepthInputSize(0, 0xA4, {1401, 1000}).height, 360u);
}

TEST(AlgoCalculations, DefectsAreMovedIntoTheirWindowAndSorted) {
    constexpr u32 separator = 0xFFFFFF;
    // A defect is one word, with x in the lower 13 bits and y above, so comparing words orders
    // them by row first.
    const auto at = [](u32 x, u32 y) { return x | y << 13; };
    const u32 list[] = {at(300, 40), at(50, 40), at(200, 20), separator, at(200, 5), at(200, 100)};
    u32 out[6];
    const std::size_t count = DefectsInWindow(list, {100, 10, 1000, 3000}, out);
    // The window starts at (100, 10), so (200, 20) becomes (100, 10) and (300, 40) becomes (200,
    // 30), now in order of rows. The defect at x = 50 is left of the window and drops out.
    EXPECT_THAT(std::span(out, count), testing::ElementsAre(at(100, 10), at(200, 30), at(100, 2043),
                                                            separator, at(100, 90)));
}

TEST(AlgoCalculations, AShadingGridIsStretchedOverALargerPictureAndCentred) {
    const auto shading = std::make_unique<sLensShadingMeta>();
    shading->baseConfig.intervalX = shading->baseConfig.intervalY = 31;
    shading->baseProfile.layout.cropX = 100;
    EXPECT_FALSE(StretchedGrid(*shading, {2000, 1500}, {1600, 1500}));
    const auto grid = StretchedGrid(*shading, {2000, 1500}, {1800, 1500});
    ASSERT_TRUE(grid);
    // Across, 31 + 1 doubles to 64 and is stored as 63. The heights are equal, so the vertical
    // interval and offset stay as they were.
    EXPECT_THAT((std::array{grid->intervalX, grid->offsetX, grid->intervalY, grid->offsetY}),
                testing::ElementsAre(63, 1100, 31, 0));
}

TEST(AlgoCalculations, AFlashsWhiteBalanceReachesASlaveOnlyThroughItsOwnRecord) {
    const auto frame = std::make_unique<sMetaData>();
    sAWBMetaData flash = {};
    flash.frameCount = 7;
    flash.gains[0] = 8000;
    flash.slaves[1].valid = 1;
    flash.slaves[1].colors.combo[0] = 6000;
    // Sets the frame's gain back to 5,000 before each case, so that one that takes nothing over is
    // told from one that does. The frame number is taken over in all three cases.
    const auto red_gain = [&](bool masterCam, u8 channel) {
        frame->masterCam = masterCam;
        frame->channel = channel;
        frame->awb.gains[0] = 5000;
        take_white_balance(*frame, flash);
        EXPECT_EQ(frame->awb.frameCount, 7u);
        return frame->awb.gains[0];
    };
    EXPECT_EQ(red_gain(true, 0), 8000);
    EXPECT_EQ(red_gain(false, 1), 6000);
    EXPECT_EQ(red_gain(false, 2), 5000) << "another sensor's gains don't suit it";
}

TEST(AlgoCalculations, EmptyHistogramsAndZeroDivisorsGiveZero) {
    EXPECT_EQ(CalculateHDRScore(0, {}), 0);
    EXPECT_EQ(BlackLevelGain(65535), 0u);
    // Left uninitialised, so the check below also shows that every entry is written.
    std::array<u16, MOTION_TABLE_SIZE> table;
    const float ones[5] = {1, 1, 1, 1, 1}, zeros[5] = {};
    MakeMotiontable(table, ones, std::numeric_limits<float>::infinity(), zeros);
    EXPECT_THAT(table, testing::Each(0));
}

} // namespace
} // namespace algo
