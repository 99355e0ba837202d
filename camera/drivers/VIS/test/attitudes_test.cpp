// The arithmetic of attitudes against closed forms.

#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/drivers/VIS/adaptive_bandwidth.h"

#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <numbers>

namespace {

using testing::ElementsAre;
constexpr double degree = std::numbers::pi / 180;

// The axis need not have unit length, as s divides by its length, but it must not be zero.
_sQuaternion turn(double angle, double x, double y, double z) {
    const double s = std::sin(angle / 2) / std::hypot(x, y, z);
    return {std::cos(angle / 2), s * x, s * y, s * z};
}
/// By the shorter way.
double angle_between(const _sQuaternion& a, const _sQuaternion& b) {
    // A quaternion and its negative are one attitude, so the sign of w is dropped and the result
    // stays between 0 and pi. Near zero atan2 keeps the precision that an arccosine of w would
    // lose.
    const _sQuaternion d = GVSMultiplyByInverseOfQuaternion(&a, &b);
    return 2 * std::atan2(std::hypot(d.x, d.y, d.z), std::fabs(d.w));
}

TEST(Attitudes, AnInterpolationTurnsByItsShareAndNoFurtherThanItsLimit) {
    const _sQuaternion a = turn(0.3, 1, 2, 3), step = turn(0.1, 0, 1, 0);
    const _sQuaternion b = GVSMultiplyQuaternions(&a, &step);
    // The same attitude as b with its sign turned over. The interpolation does not pick the
    // shorter way: from a it is 2 pi - 0.1 long here, and a quarter of that is 1.546.
    const _sQuaternion far_way = {-b.w, -b.x, -b.y, -b.z};
    const auto turned = [&](const _sQuaternion& to, float t, double limit) {
        return angle_between(GVSInterpolateQuaternionsByAngle(&a, &to, t, limit), a);
    };
    EXPECT_NEAR(turned(b, 0, 0), 0, 1e-9);
    EXPECT_NEAR(turned(b, 0.25f, 0), 0.025, 1e-9);
    EXPECT_NEAR(turned(b, 1, 0), 0.1, 1e-9);
    // The limit is the cosine of the largest turn allowed, so of the 0.1 only 0.01 is left.
    EXPECT_NEAR(turned(b, 1, std::cos(0.01)), 0.01, 1e-7);
    EXPECT_NEAR(turned(far_way, 0.25f, 0), (2 * std::numbers::pi - 0.1) / 4, 1e-6);
}

TEST(Attitudes, AnAxisIsSeenFromAnotherFrameAndTheAngleStays) {
    double quarter[9];
    RotationMatrixFromAngles(quarter, 0, 0, 90);
    const _sQuaternion about_x = turn(0.2, 1, 0, 0);
    const _sQuaternion aligned = GVSAlignQuaternion(&about_x, quarter);
    EXPECT_NEAR(aligned.w, about_x.w, 1e-12);
    // The quarter turn about z carries the x axis onto y with its sign reversed: sin 0.1 = 0.0998
    // comes out as -0.0998.
    EXPECT_NEAR(aligned.y, -about_x.x, 1e-7);
    const _sQuaternion none = {1, 0, 0, 0};
    // No turn has no axis to normalise, and still w must be exactly 1.
    EXPECT_EQ(GVSAlignQuaternion(&none, quarter).w, 1);

    // Both ways to a matrix agree: that of a rotation takes the world into its frame.
    double from_angles[9], from_rotation[9];
    RotationMatrixFromAngles(from_angles, 20, 0, 0);
    GVSRotationMatrixFromQuaternion(from_rotation, turn(20 * degree, 1, 0, 0));
    for (int i = 0; i < 9; ++i)
        EXPECT_NEAR(from_angles[i], from_rotation[i], 1e-6) << i;
}

TEST(Attitudes, AnglesHaveTheirPoles) {
    const auto angles = [](const _sQuaternion& q) {
        const auto [attitude, bank, heading] = QuaternionToEulerAngle(q);
        return std::array{std::round(attitude / degree * 10) / 10,
                          std::round(bank / degree * 10) / 10,
                          std::round(heading / degree * 10) / 10};
    };
    EXPECT_THAT(angles(turn(10 * degree, 1, 0, 0)), ElementsAre(0, 10, 0));
    EXPECT_THAT(angles(turn(10 * degree, 0, 1, 0)), ElementsAre(0, 0, 10));
    EXPECT_THAT(angles(turn(10 * degree, 0, 0, 1)), ElementsAre(10, 0, 0));
    // At the pole bank and heading turn about the same line and cannot be told apart; both are
    // expected as 0.
    EXPECT_THAT(angles(turn(90 * degree, 0, 0, 1)), ElementsAre(90, 0, 0));
}

TEST(Attitudes, AWarpIsPulledBackUntilItsCornersShowTheInput) {
    const auto shown = [](const sHomography& it, double x, double y) {
        const double d = it.h[6] * x + it.h[7] * y + it.h[8];
        return std::array{(it.h[0] * x + it.h[1] * y + it.h[2]) / d,
                          (it.h[3] * x + it.h[4] * y + it.h[5]) / d};
    };
    constexpr int width = 1000, height = 800;
    const _sGvsRect all = {0, 0, width, height};
    const auto moved = [](float by) { return sHomography{{1, 0, by, 0, 1, 0, 0, 0, 1}}; };

    float blend = 0;
    // With margins of 50 the output spans columns 50 to 949. Moved by 40 it ends at 989, within 0
    // to 999, so the warp must stay whole.
    sHomography inside = moved(40);
    EXPECT_TRUE(
        GVSFindBestPerspectiveTransform(inside, width, height, 50, 50, all, false, 1, &blend));
    EXPECT_EQ(blend, 1);
    EXPECT_EQ(inside.h[2], 40);

    sHomography beyond = moved(100);
    // A little perspective makes the divisor depend on x: column 949 shows 1049 / 1.0095 = 1039,
    // beyond the last column. The pulled-back corner must land half a pixel inside column 999.
    beyond.h[6] = 1e-5f;
    EXPECT_TRUE(
        GVSFindBestPerspectiveTransform(beyond, width, height, 50, 50, all, false, 1, &blend));
    EXPECT_LT(blend, 1);
    EXPECT_NEAR(std::max(shown(beyond, 949, 50)[0], shown(beyond, 949, 749)[0]), 998.5, 0.01);

    // 900 columns of output cannot fit into 300 of input, however far the warp is pulled back. The
    // call fails and leaves the matrix as it was.
    const _sGvsRect narrow = {300, 0, 300, height};
    sHomography kept = moved(100), broken = moved(std::nanf(""));
    EXPECT_FALSE(
        GVSFindBestPerspectiveTransform(kept, width, height, 50, 50, narrow, false, 1, &blend));
    EXPECT_EQ(kept.h[2], 100);
    EXPECT_FALSE(
        GVSFindBestPerspectiveTransform(broken, width, height, 50, 50, all, false, 1, &blend));
}

TEST(AdaptiveBandwidth, AShakeIsFilteredAndATurnIsFollowed) {
    constexpr double dt = 0.005;
    const auto lag_after = [&](auto angle_at, ABWC_WorkerStruct& workers) {
        initAdaptiveBandwidthControllerWorkers(&workers, nullptr);
        _sQuaternion filtered = {1, 0, 0, 0}, residual;
        double most = 0;
        for (int i = 1; i <= 600; ++i) {
            const _sQuaternion measured = turn(angle_at(i * dt), 0, 1, 0);
            perAxisAdaptiveBandwidthController(&measured, &filtered, dt, &workers, &residual);
            // What the filter leaves out goes into the residual, so the two together must give the
            // measured attitude at each step.
            const _sQuaternion back = GVSMultiplyQuaternions(&filtered, &residual);
            EXPECT_LT(angle_between(back, measured), 1e-7);
            // The first two of the three seconds are left out, while the filter settles from its
            // start at no turn.
            if (i > 400) most = std::max(most, angle_between(filtered, measured));
        }
        return most / degree;
    };
    ABWC_WorkerStruct workers;
    // Almost all of a small shake is left for the lens to make up for.
    EXPECT_GT(lag_after([](double t) { return degree * std::sin(2 * std::numbers::pi * 8 * t); },
                        workers),
              0.9);
    // A turn about y belongs to axis 2. Its bandwidth must still be the least one, as a shake that
    // raised it would be followed instead of filtered.
    EXPECT_EQ(workers.axes[2].bandwidth, 0.6f);
    // With the least bandwidth a turn would run 8 degrees ahead.
    const double lag = lag_after([](double t) { return 30 * degree * t; }, workers);
    // A first-order low pass lags a steady turn by rate / (2 pi * bandwidth): 30 / (2 pi * 0.6) =
    // 8. By the same rule, 2.5 and 1.2 degrees stand for about 1.9 and 4 Hz.
    EXPECT_GT(lag, 1.2);
    EXPECT_LT(lag, 2.5);
    EXPECT_GT(workers.axes[2].bandwidth, 2);
    EXPECT_EQ(workers.axes[0].bandwidth, 0.6f);

    // Each axis takes four values in a row, so axis 1 has 5 to 8 and axis 2 has 9 to 12. The
    // bandwidth starts from the third of them.
    const ABWC_Worker_Parameters own = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    initAdaptiveBandwidthControllerWorkers(&workers, &own);
    EXPECT_THAT((std::array{workers.axes[1].threshold, workers.axes[1].bandwidth,
                            workers.axes[2].maxBandwidth}),
                ElementsAre(5, 7, 12));
}

} // namespace
