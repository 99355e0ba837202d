/*
 * Checks the measurement by itself, without filter, pipes or host. Frame builds a record and its
 * pyramid; Prepare chooses the level and lays out tiles and thresholds, and Measure then runs
 * Process on random planes. The order matters, since Process works from what Prepare has left in
 * the record. Tests either look at the prepared level or go on to the scores and the status.
 */
#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/filters/Algorithm/BlurM/BlurM.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

namespace {

using namespace testing;

/// A record and a pyramid for a frame of some size.
struct Frame {
    Frame(std::uint32_t width, std::uint32_t height) {
        context->frameWidth = width;
        context->frameHeight = height;
        context->inputCount = BLURM_LEVELS;
        for (std::uint8_t n = 0; n < BLURM_LEVELS; ++n) {
            // Halves are rounded up, so 189 becomes 95, while a size of 0 stays 0. The stride
            // equals the width, which leaves no padding in the planes.
            width = (width + 1) / 2;
            height = (height + 1) / 2;
            context->inputs[n] = {n, width, height, width * height, width};
        }
    }
    // Returns the level that was chosen, inside the record, so a later Prepare changes what the
    // reference shows.
    const sBlurMLevel& Prepare() {
        BlurM::Prepare(context.get());
        return context->frame.levels[context->frame.useLvl];
    }
    /// In memory that has no byte to spare.
    void Measure() {
        std::vector<unsigned char> planes[BLURM_LEVELS];
        const unsigned char* inputs[BLURM_LEVELS];
        for (std::size_t n = 0; n < BLURM_LEVELS; ++n) {
            planes[n].resize(context->inputs[n].size);
            std::ranges::generate(planes[n], [&] { return static_cast<unsigned char>(random()); });
            inputs[n] = planes[n].data();
        }
        BlurM::Process(context.get(), inputs);
    }
    std::unique_ptr<BlurM::Context> context = std::make_unique<BlurM::Context>();
    std::mt19937 random{1};
};

// The chosen levels are 528, 500, 500 and 504 wide. For the first three the next coarser one would
// have only 264 or 250.
TEST(BlurMeasure, MeasuresTheCoarsestLevelThatShowsEnough) {
    const std::tuple<int, int, int> cases[] = {
        {1056, 756, 0}, {2000, 2000, 1}, {1000, 600, 0}, {4032, 3024, 2}};
    for (const auto& [width, height, level] : cases) {
        Frame frame(width, height);
        frame.Prepare();
        EXPECT_EQ(frame.context->frame.useLvl, level) << width;
    }
}

// The tile is 64 wide and its sub-window 52, which leaves 6 on either side: hence the start at x0
// - 6. The next tile starts 52 further on, so neighbours overlap by 12.
TEST(BlurMeasure, PutsEachTileRoundItsSubWindow) {
    Frame frame(2 * 473, 2 * 400);
    const sBlurMLevel& level = frame.Prepare();
    EXPECT_THAT(level.subWinWidth[0], 52);
    EXPECT_THAT(level.tileWidth[0], 64);
    EXPECT_THAT(level.starts[0].tileStartX[0], level.x0[0] - 6);
    EXPECT_THAT(level.starts[0].tileStartX[1], level.x0[0] - 6 + 52);
    EXPECT_THAT(level.tileNumX[0], 5);
    EXPECT_THAT(level.tileNumY[0], 3);
}

TEST(BlurMeasure, ThresholdsFollowTheLight) {
    // The light moves the two thresholds separately: on channel 0, going from lux 6 to 200 lifts
    // the middle one from 4 to 14.04 while the face's stays at 0.5.
    struct {
        std::uint16_t channel, lux;
        float middle, face;
    } constexpr cases[] = {{1, 20, 0.15f, 0.15f}, {1, 31, 1.805f, 0.2f}, {1, 40, 2.366f, 0.2f},
                           {0, 3, 0.4f, 0.4f},    {0, 6, 4, 0.5f},       {0, 200, 14.04f, 0.5f},
                           {2, 3, 0.552f, 8.48f}, {2, 9999, 30, 30}};
    for (const auto& it : cases) {
        Frame frame(1056, 756);
        frame.context->channel = it.channel;
        frame.context->lux = it.lux;
        frame.context->isFD = 1;
        frame.context->winW[0] = frame.context->winH[0] = 550;
        const sBlurMLevel& level = frame.Prepare();
        EXPECT_NEAR(level.blurTh[BLURM_DEFAULT], it.middle, 0.01) << it.channel << ' ' << it.lux;
        EXPECT_NEAR(level.blurTh[BLURM_FD], it.face, 0.01) << it.channel << ' ' << it.lux;
    }
}

TEST(BlurMeasure, LeavesOutWhatHasNoPlaceInThePicture) {
    // In thousandths of the frame: 700 + 300 just reaches the edge and is measured, 710 + 300 =
    // 1010 is not. Windows that are very narrow, empty or as large as the frame are left out too.
    struct {
        std::uint16_t x, y, width, height;
        bool measured;
    } constexpr cases[] = {{100, 100, 300, 300, true}, {700, 0, 300, 300, true},
                           {710, 0, 300, 300, false},  {0, 900, 300, 200, false},
                           {500, 500, 5, 300, false},  {500, 500, 0, 0, false},
                           {0, 0, 1000, 1000, false},  {65535, 65535, 65535, 65535, false}};
    for (const auto& it : cases) {
        Frame frame(1056, 756);
        BlurM::Context& context = *frame.context;
        context.isFD = 1;
        context.winX[0] = it.x, context.winY[0] = it.y;
        context.winW[0] = it.width, context.winH[0] = it.height;
        EXPECT_EQ(frame.Prepare().enable[BLURM_FD], it.measured) << it.x << ' ' << it.width;
        frame.Measure();
        // The record starts with scores of zero, so a positive one shows that the window was
        // really measured.
        EXPECT_EQ(context.tiles[0].sharpnessL1[BLURM_FD] > 0, it.measured);
    }
}

/// The sanitizers judge.
TEST(BlurMeasure, SurvivesAnyFrameAndWindow) {
    aaa::test::Log log;
    std::mt19937 random{2};
    const auto below = [&](unsigned limit) { return static_cast<std::uint16_t>(random() % limit); };
    for (int i = 0; i < 150; ++i) {
        // Odd runs have a width below 40 and every third a height below 40, so slivers, tiny
        // frames and sizes of 0 all turn up.
        Frame frame(below(i % 2 != 0 ? 40 : 1500), below(i % 3 != 0 ? 1200 : 40));
        BlurM::Context& context = *frame.context;
        // Most windows start within the frame; every fourth run draws from the whole 16-bit range.
        const unsigned limit = i % 4 != 0 ? 600 : 0x10000;
        for (std::size_t w = 0; w < BlurM::window_tot; ++w) {
            context.winX[w] = below(limit), context.winY[w] = below(limit);
            context.winW[w] = below(limit), context.winH[w] = below(limit);
        }
        context.isFD = below(2);
        context.isTTF = below(2);
        context.channel = below(3);
        context.lux = below(1000);
        context.logFlags = i % 16 == 0;
        frame.Prepare();
        frame.Measure();
        // Even a frame too small for any tile has to end as measured, not as an error.
        ASSERT_EQ(context.status, BlurM::measured);
    }
}

TEST(BlurMeasure, RefusesARecordOfAnotherVersion) {
    Frame frame(1056, 756);
    frame.Prepare();
    frame.context->version = 2;
    // A mark that has to survive: a refused record keeps its earlier scores.
    frame.context->tiles[3].blurConf[0] = 5;
    frame.Measure();
    EXPECT_EQ(frame.context->status, BlurM::wrong_version);
    EXPECT_EQ(frame.context->tiles[3].blurConf[0], 5);
}

} // namespace
