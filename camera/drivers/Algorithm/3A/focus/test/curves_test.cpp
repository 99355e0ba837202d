/*
 * Checks the arithmetic on focus curves with small inputs whose results are known: percentiles,
 * peaks, quality, smoothing, slopes, gravity angles and tuning curves. Most tests are tables of
 * samples and expected values, and curve() turns a vector into the view that the functions take.
 * The two case structs give the NumPy comparisons their form. Beside ordinary curves, the tables
 * hold empty, level, one-sided and overflowing ones, whose results callers may rely on.
 */
#include "camera/drivers/Algorithm/3A/focus/curves.h"
#include "camera/records/focus_pixels/curve.h"

#include <numbers>

namespace aaa::focus {
namespace {

using testing::ElementsAre;
using Samples = std::vector<u64>;

// The view points into the vector, which must outlive it.
template <typename T>
Curve<T> curve(const std::vector<T>& samples) {
    return {samples.data(), samples.size()};
}

struct PercentileCase {
    // Highest first, the order in which computePercentile() is given its samples here.
    Samples descending;
    u16 percent;
    double expected;
};
struct FitCase {
    Samples scores;
    std::vector<u16> positions;
    double expected;
};
#include "camera/drivers/Algorithm/3A/focus/test/numpy_cases.inc"

// Runs each case on integers and on reals, with a wider tolerance for the integers.
void expect_percentile(const PercentileCase& it) {
    const std::vector<double> reals(it.descending.begin(), it.descending.end());
    EXPECT_NEAR(computePercentile(curve(it.descending), it.percent), it.expected, 0.01);
    EXPECT_NEAR(computePercentile(curve(reals), it.percent), it.expected, 1e-6);
}

TEST(FocusCurves, PercentilesAreNumPysByHazen) {
    std::ranges::for_each(percentile_cases, expect_percentile);
}

TEST(FocusCurves, PercentilesOfFewSamplesAndAtTheEnds) {
    // No samples give -1, and percentages beyond 100 give the highest sample. Two samples are not
    // interpolated by Hazen's rule: 60 percent of {8, 2} is 8, not 6.2.
    const PercentileCase cases[] = {{{}, 50, -1},    {{7}, 10, 7},      {{8, 2}, 60, 8},
                                    {{8, 2}, 10, 5}, {{4, 3, 1}, 0, 1}, {{4, 3, 1}, 500, 4}};
    std::ranges::for_each(cases, expect_percentile);
}

TEST(FocusCurves, TheGaussianIsNumPysParabolaThroughTheLogarithms) {
    for (const FitCase& it : fit_cases)
        EXPECT_EQ(PeakPredictGauss(curve(it.scores), it.positions), std::round(it.expected));
}

TEST(FocusCurves, PeaksOfOddCurves) {
    // The sum of two such scores wraps in 64 bits, so the last case catches a sum taken there.
    constexpr u64 most = ~u64{0};
    const struct {
        Samples scores;
        std::vector<u16> positions;
        u16 lines, gauss;
    } cases[] = {
        {{}, {}, 0, 0},
        {{5}, {70}, 70, 0},
        {{80, 100, 80}, {40, 60, 80}, 60, 60},
        {{100, 100, 50}, {40, 60, 80}, 50, 50},
        {{50, 100, 100}, {80, 60, 40}, 50, 50},
        {{10, 20, 30}, {40, 60, 80}, 80, 80},
        {{30, 20, 10}, {40, 60, 80}, 40, 40},
        {{9, 9, 9}, {40, 60, 80}, 80, 0},
        {{0, 100, 50}, {40, 60, 80}, 64, 0},
        {{most, most, most / 2}, {0, 200, 255}, 100, 100},
    };
    for (const auto& it : cases) {
        SCOPED_TRACE(&it - cases);
        EXPECT_EQ(PeakPredict(curve(it.scores), it.positions), it.lines);
        EXPECT_EQ(PeakPredictGauss(curve(it.scores), it.positions), it.gauss);
    }
}

TEST(FocusCurves, QualityNeedsAFallOnBothSides) {
    // The last result, 4500, is the fall to the left minimum, 9 of 10, times that to the right, 5
    // of 10, in ten-thousandths.
    const std::pair<Samples, u64> cases[] = {{{0, 10, 0}, 10000},
                                             {{5, 10, 10}, 0},
                                             {{1, 2, 3}, 0},
                                             {{3, 2, 1}, 0},
                                             {{0, 0, 0}, 0},
                                             {{7}, 0},
                                             {{8, 2, 9, 1, 10, 7, 5, 6}, 4500}};
    for (const auto& [samples, quality] : cases)
        EXPECT_EQ(focusCurveQualityCheck(curve(samples)), quality);
}

TEST(FocusCurves, SmoothingFlippingAndSlopes) {
    const Samples scores = {100, 100, 103};
    const SmoothCurve smooth = focusCurveSmooth(curve(scores));
    // Each value is the mean with the one before it, cut to an integer, with 0 before the first:
    // (100 + 103) / 2 gives 101.
    EXPECT_THAT((Samples{smooth[0], smooth[1], smooth[2]}), ElementsAre(50, 100, 101));
    double blur[] = {3, 1, 2};
    blurCurveFlipDBL(blur);
    EXPECT_THAT(blur, ElementsAre(0, 2, 1));
    float slopes[4];
    diff1d(std::array<u8, 4>{0, 10, 31, 20}.data(), slopes);
    // One-sided at the ends, and half the difference of the neighbours between: (31 - 0) / 2 =
    // 15.5.
    EXPECT_THAT(slopes, ElementsAre(10, 15.5f, 5, -11));
}

TEST(FocusCurves, GravityAngles) {
    // The zero vector has no direction and must not count.
    std::vector<_sVector3d> gravity = {{0, 0, 1}, {0, 0, 0}, {0, 0, 3}};
    EXPECT_EQ(GetMaxGravityAngle(curve(gravity)), 0);
    gravity.resize(256);
    gravity[64] = {0, 2, 0};
    gravity[65] = {0, 0, -1};
    EXPECT_FLOAT_EQ(GetMaxGravityAngle(curve(gravity)), std::numbers::pi_v<float> / 2);
    // Rounding takes some of these cosines below -1.
    for (float x = 0.1f; x < 3; x += 0.1f) {
        // Opposite vectors: acos() of less than -1 would be NaN, which fails the comparison.
        gravity = {{x, 1, 0.3f}, {-x, -1, -0.3f}};
        EXPECT_NEAR(GetMaxGravityAngle(curve(gravity)), std::numbers::pi, 1e-3);
    }
}

TEST(FocusCurves, TuningCurvesAreLevelBeyondTheirEnds) {
    // The last two points share an x. With or without the fourth, the value beyond the end stays
    // 2.
    const PDAF::CurvePoint points[] = {{10, 1}, {20, 3}, {40, 2}, {40, 9}};
    for (const auto& [x, y] : {std::pair{0.f, 1.f}, {15, 2}, {20, 3}, {30, 2.5}, {99, 2}}) {
        EXPECT_EQ(PDAF::EstimateCurve(points, 3, x), y);
        EXPECT_EQ(PDAF::EstimateCurve(points, 4, x), y);
    }
}

} // namespace
} // namespace aaa::focus
