/*
 * Fills in summaries and detector records by hand, runs load_parameters or get_global_mv_params on
 * them and compares the fields that come back. Detector() gives a picture where candidate 0 alone
 * has blocks; the tests then vary its vector, the support for it, the picture's width and the
 * search mode.
 */
#include "encoder/lowres/global_motion.h"

#include <gtest/gtest.h>

namespace {

/// Candidate 0 alone, on a picture of 320 x 320: a hundred blocks.
_globalMotionDetector_t Detector(std::int16_t x, std::int16_t y, std::uint32_t blocks) {
    _globalMotionDetector_t detector = {};
    detector.picWidth = detector.picHeight = 320;
    detector.cand[0] = {x, y, blocks};
    for (int i = 1; i < 8; ++i)
        detector.cand[i] = {std::int16_t(x + 20), y, 0};
    return detector;
}

TEST(GlobalMotion, ReadsTheSummary) {
    // The sums are read as signed 20-bit numbers, so 0x00080000 is just a sign bit. The count
    // keeps 14 bits.
    GlobalMotionSummary summary = {0xFFFFF000, 0x00080000, 0xFFFFFFFF, {}};
    // The low seven bits, 0x40, are x = -64; 0x1F from bit 8 on is y = 31; the count starts at bit
    // 16.
    summary.candidate[0] = 0x12341F40;
    summary.candidate[7] = 0xFFFFFFFF;
    _globalMotionDetector_t detector = {};
    load_parameters(detector, summary);
    EXPECT_EQ(detector.sumMvX, -4096);
    EXPECT_EQ(detector.sumMvY, -(1 << 19));
    EXPECT_EQ(detector.mvCount, 0x3FFFu);
    EXPECT_EQ(detector.cand[0].mvX, -64);
    EXPECT_EQ(detector.cand[0].mvY, 31);
    EXPECT_EQ(detector.cand[0].count, 0x1234u);
    EXPECT_EQ(detector.cand[7].mvX, -1);
    EXPECT_EQ(detector.cand[7].count, 0x3FFFu);
}

TEST(GlobalMotion, NeedsEnoughBlocks) {
    // The fine x starts at 0, so it tells of acceptance only for vectors whose own x isn't 0.
    const auto accepts = [](_globalMotionDetector_t detector) {
        get_global_mv_params(detector);
        return detector.gmvFineX != 0;
    };
    // Next to the mean vector a third is enough, elsewhere it takes half.
    EXPECT_TRUE(accepts(Detector(1, 0, 35)));
    EXPECT_FALSE(accepts(Detector(1, 0, 34)));
    EXPECT_TRUE(accepts(Detector(4, 0, 50)));
    EXPECT_FALSE(accepts(Detector(4, 0, 49)));

    _globalMotionDetector_t wide = Detector(1, 0, 62); // 180 blocks: 62.99... is enough
    wide.picWidth = 18 * 32;
    EXPECT_TRUE(accepts(wide));

    // Neighbouring vectors help, the last three candidates never do.
    _globalMotionDetector_t helped = Detector(4, 0, 30);
    // 30 + 20 blocks reach the half. At x = 6, two steps away, the same 20 don't count.
    helped.cand[4] = {5, 1, 20};
    EXPECT_TRUE(accepts(helped));
    helped.cand[4] = {6, 0, 20};
    helped.cand[5] = {4, 0, 90};
    EXPECT_FALSE(accepts(helped));

    _globalMotionDetector_t tiny = Detector(5, 0, 0);
    tiny.picWidth = 16;
    EXPECT_TRUE(accepts(tiny));
}

TEST(GlobalMotion, StaysWithinTheSearchRange) {
    const struct {
        std::int32_t mode;
        std::int16_t x, y, coarseX, coarseY, fineX, fineY;
    } cases[] = {
        {2, 0, 9, 0, 1, 0, 38},         {0, 8, -8, 2, -2, 64, -64},   {0, 63, 31, 11, 5, 354, 166},
        {1, 63, -32, 7, -3, 226, -101}, {7, -64, 0, -11, 0, -354, 0}, {3, 63, 31, 9, 3, 290, 102},
        {4, 0, 31, 1, -1, 30, -26}, // no such mode
    };
    for (const auto& c : cases) {
        // All hundred blocks agree, so only the conversion is tested: mode 0 makes 8 a fine 64,
        // but 63 stops at 354.
        _globalMotionDetector_t detector = Detector(c.x, c.y, 100);
        detector.searchRangeMode = c.mode;
        get_global_mv_params(detector);
        EXPECT_EQ(detector.gmvCoarseX, c.coarseX) << c.mode;
        EXPECT_EQ(detector.gmvCoarseY, c.coarseY) << c.mode;
        EXPECT_EQ(detector.gmvFineX, c.fineX) << c.mode;
        EXPECT_EQ(detector.gmvFineY, c.fineY) << c.mode;
    }
}

} // namespace
