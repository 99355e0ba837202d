/*
 * Tests the way from packed matched points to a correction of the pair, and the merging of two
 * disparity maps. Helpers pack points as the engine does and spread them over the picture with a
 * chosen dy. The fits run on these, and one test feeds their results back through PairCorrection
 * three times.
 */
#include "camera/drivers/PDE/GMS/PairCorrection.h"
#include "camera/drivers/PDE/GMS/fusion.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>
#include <vector>

namespace {

using testing::DoubleEq, testing::DoubleNear, testing::Optional;

// With the 8 that the fit adds, the centre is at 320 and 240; x runs to 638 and y to 478.
constexpr std::uint32_t x0 = 312, y0 = 232; ///< of 320 x 240 cells

// The reverse of sUnpackedGMSPoint::of. The mask leaves a negative number in two's complement: a
// dy of -0.53125 becomes -1 and is stored as 8191.
sCIspGMSPoint point(double x, double y, double dx, double dy) {
    const auto field = [](double value, unsigned bits, unsigned first) {
        return (static_cast<std::uint64_t>(std::llround(value)) & ((1ull << bits) - 1)) << first;
    };
    return {field(x / 2, 16, 0) | field(y / 2, 12, 16) | field((dx + 56.5) * 32, 14, 28) |
            field((dy + 0.5) * 32, 13, 42)};
}

/// Matches all over the picture, whose rows differ as `dy` says.
template <typename Dy>
std::vector<sCIspGMSPoint> matches(std::size_t count, Dy dy, double dx = 3) {
    std::mt19937 random(1);
    std::vector<sCIspGMSPoint> points;
    for (std::size_t i = 0; i < count; ++i) {
        const double x = 2 * (random() % 320), y = 2 * (random() % 240);
        points.push_back(point(x, y, dx, dy(x, y, i)));
    }
    return points;
}

GMSFit fit(const std::vector<sCIspGMSPoint>& points, double scale = 1) {
    return GMSLineFitting().CalcScaleOffset(points, scale, x0, y0);
}

} // namespace

TEST(GMSPoints, HaveFractionsAndSigns) {
    const auto unpacked = [](std::uint64_t d, std::uint64_t e) {
        // The top byte is set to show that it is ignored; 0x3FFF and 0x3000 also set the bit above
        // dy's 13.
        return sUnpackedGMSPoint::of({0xFFull << 56 | e << 42 | d << 28 | 5 << 16 | 3});
    };
    const sUnpackedGMSPoint middle = unpacked(1792, 0);
    EXPECT_EQ(middle.x, 6);
    EXPECT_EQ(middle.y, 10);
    EXPECT_EQ(middle.dx, -0.5f);
    EXPECT_EQ(middle.dy, -0.5f);
    EXPECT_EQ(unpacked(16383, 8191).dx, 455.46875f);
    EXPECT_EQ(unpacked(0, 8191).dy, -0.53125f);
    EXPECT_EQ(unpacked(0, 4095).dy, 127.46875f);
    EXPECT_EQ(unpacked(0, 0x3FFF).dy, -0.53125f);
    EXPECT_EQ(unpacked(0, 0x3000).dy, -128.5f);
}

TEST(GMSLineFitting, FindsAShiftAndAScaleAmongWrongMatches) {
    const auto drifted = [](double, double y, std::size_t i) {
        return i % 16 == 7 ? 40.0 : 1.5 + 0.004 * (y - 240);
    };
    // A mean dy of about 1.5 engine pixels, at 2 of the caller's pixels each, is 3.
    const GMSFit found = fit(matches(3000, drifted), 2);
    EXPECT_THAT(found.meanDy, Optional(DoubleNear(3, 0.1)));
    EXPECT_THAT(found.scale, Optional(DoubleNear(1.004, 0.0002)));
    EXPECT_FALSE(found.step);

    // A slope of 0.1 and a mean near 24 both run into their limits, so the results are exact.
    const GMSFit limited = fit(matches(3000, [](double, double y, int) { return 0.1 * y; }));
    EXPECT_THAT(limited.scale, Optional(DoubleEq(1 + double{0.03f})));
    EXPECT_THAT(limited.meanDy, Optional(4.5));
}

TEST(GMSLineFitting, CorrectsNothingWithoutAReason) {
    const auto flat = [](double dy) { return [dy](double, double, int) { return dy; }; };
    // 0.28 is packed as 0.28125, still under the 0.3 from which a shift counts.
    EXPECT_FALSE(fit(matches(3000, flat(0.28))));
    EXPECT_FALSE(fit({}));
    // Only a corner of the picture has matches.
    EXPECT_FALSE(fit(std::vector(3000, point(20, 20, 3, 1))));

    // Columns 200 and 440 in row 180 fill both upper quarters and the centre, just the three
    // regions needed.
    const auto row = [](int count) {
        std::vector<sCIspGMSPoint> points;
        for (int i = 0; i < count; ++i)
            points.push_back(point(i % 2 ? 200 : 440, 180, 3, 1));
        return points;
    };
    EXPECT_FALSE(fit(row(539)));
    EXPECT_THAT(fit(row(540)).meanDy, Optional(1));
    EXPECT_FALSE(fit(row(540)).scale) << "one row doesn't tell";
}

TEST(GMSLineFitting, SeesMatchesThatPileUpAtAnEdgeOfTheSearch) {
    const auto flat = [](double, double, int) { return 0.0; };
    EXPECT_THAT(fit(matches(3000, flat, -36), 1.5).step, Optional(4.5 * 1.5));
    EXPECT_THAT(fit(matches(3000, flat, 50)).step, Optional(-4.5));
    // 44 is 6 away from 50, and only less than 5 counts.
    EXPECT_FALSE(fit(matches(3000, flat, 44)).step);
}

TEST(PairCorrection, GoesPartOfTheWayWithinItsLimits) {
    PairCorrection it = {0xFFFF, 0, 27, 1.09};
    EXPECT_FALSE(it.Update({}));
    EXPECT_EQ(it.corrId, 0xFFFF);
    // 27 + 0.6 * 4.5 = 29.7 and 1.09 * 1.018 = 1.1096 both pass their limits.
    EXPECT_TRUE(it.Update({{}, 1.03, 4.5}));
    EXPECT_EQ(it.corrId, 1) << "0 is for none";
    EXPECT_EQ(it.PPY, 28);
    EXPECT_EQ(it.EFL, double{1.1f});
    // A step alone takes a new number too, though shift and ratio stay.
    EXPECT_TRUE(it.Update({4.5, {}, {}}));
    EXPECT_EQ(it.corrId, 2);
    EXPECT_EQ(it.PPX, 0);
    EXPECT_EQ(it.PPY, 28);
}

TEST(PairCorrection, ThreeOfThemAlignAPair) {
    double offset = 1.5, scale = 1.004;
    PairCorrection it;
    for (int i = 0; i < 3; ++i) {
        // What the pair still shows after the correction so far. Each round leaves about 0.4 of
        // it: the shift goes from 1.5 to 0.6 and 0.24, the scale error from 0.004 to 0.0016,
        // 0.00064 and 0.00026. In the third round only the scale is still above its threshold.
        const auto drift = [&](double, double y, int) {
            return offset - it.PPY + (scale / it.EFL - 1) * (y - 240);
        };
        EXPECT_TRUE(it.Update(fit(matches(3000, drift))));
    }
    EXPECT_LT(std::fabs(offset - it.PPY), 0.3);
    EXPECT_LT(std::fabs(scale / it.EFL - 1), 0.0005);
}

TEST(PairCorrection, TurnsWithTheCamerasAndTakesOthersResults) {
    PairCorrection it = {7, 2, 3, 1};
    EXPECT_EQ(it.Message(true).x, -3);
    EXPECT_EQ(it.Message(true).y, -2);
    EXPECT_EQ(it.Message(false).x, 2);
    EXPECT_FALSE(it.Adopt({1, 1, 0.5, 7, 0, 0}));
    EXPECT_FALSE(it.Adopt({1, 1, 0, 8, 0, 0}));
    EXPECT_TRUE(it.Adopt({1, 4, 0.5, 8, 0, 0}));
    EXPECT_EQ(it.EFL, 2);
    EXPECT_EQ(it.PPY, 4);
    EXPECT_EQ(it.corrId, 8);
}

TEST(FusedDisparities, FillOnlyHolesInWholeGroups) {
    constexpr std::uint16_t hole = 0x1FFF;
    constexpr std::size_t columns = 24;
    std::array<std::uint16_t, 3 * columns> projector, pair;
    projector.fill(hole);
    projector[3] = 0x1FFE;
    for (std::size_t i = 0; i < pair.size(); ++i)
        pair[i] = static_cast<std::uint16_t>(i);
    const DisparityMaps maps = {std::as_writable_bytes(std::span(projector)),
                                std::as_bytes(std::span(pair)), 2 * columns};
    // The maps have 144 bytes. Four rows would need 3 * 48 + 32 = 176, and 25 values need four
    // groups, 64 bytes, in a row of 48.
    EXPECT_FALSE(fuse_disparities(maps, 10, 4));
    EXPECT_FALSE(fuse_disparities(maps, 25, 1));
    EXPECT_TRUE(fuse_disparities(maps, 0, 3));
    EXPECT_EQ(projector[0], hole);
    EXPECT_TRUE(fuse_disparities(maps, 10, 2));
    for (std::size_t i = 0; i < pair.size(); ++i) {
        // A width of 10 is rounded up to two groups, so 16 columns are filled.
        const bool filled = i / columns < 2 && i % columns < 16;
        EXPECT_EQ(projector[i], i == 3 ? 0x1FFE : filled ? i : hole) << i;
    }
}
