// The stabiliser's warp on scripted motion, against where the scene's points really are.

#include "camera/drivers/VIS/test/shaken_camera.h"

#include <gmock/gmock.h>

#include <random>

namespace {

using namespace camera::test;

/// The mean movement from frame to frame, in pixels of the output, as the frames are and steadied.
Point shakes(double about_x, double about_y, int poses = 6) {
    ShakenCamera camera(hand(about_x, about_y), poses);
    Point plain = {}, steadied = {};
    double plain_sum = 0, steadied_sum = 0;
    // The first two seconds are not counted. This also keeps out the step from the zeros that
    // plain and steadied start with.
    constexpr int settled = 60, frames = 240;
    for (int frame = 0; frame < frames; ++frame) {
        const double time = 10.1 + frame / 30.0;
        // The stabiliser carries its state from frame to frame, so steadied has to be called once
        // for each frame and in order of time; plain keeps nothing.
        const Point a = camera.plain(time), b = camera.steadied(time);
        if (frame >= settled) {
            // plain is in pixels of the input and steadied in those of the output, which is two
            // thirds as wide. The 1.0 keeps the division from being one of integers, which would
            // give 0.
            const double scale = 1.0 * camera.out_width / camera.in_width;
            plain_sum += std::pow(scale * std::hypot(a.x - plain.x, a.y - plain.y), 2);
            steadied_sum += std::pow(std::hypot(b.x - steadied.x, b.y - steadied.y), 2);
        }
        plain = a, steadied = b;
    }
    // Root mean squares, so a few large jumps weigh more than many small ones. x holds the plain
    // movement and y the steadied one.
    return {std::sqrt(plain_sum / (frames - settled)),
            std::sqrt(steadied_sum / (frames - settled))};
}

TEST(VideoStabiliser, AShakeIsTakenOut) {
    const auto [plain, steadied] = shakes(0.5, 0.3);
    // This pins the script itself. The focal length is 0.7184 * 1056 * 2/3 = 506 output pixels, so
    // half a degree is 4.4 pixels. At 4 Hz and 30 frames a second the step between frames reaches
    // 2 sin(pi * 4/30) = 0.81 of that, or 2.5 as a root mean square; with 1.2 from the other axis
    // it makes 2.8.
    EXPECT_NEAR(plain, 2.8, 0.1);
    EXPECT_LT(steadied, plain / 4);
    const auto [stronger, left] = shakes(1, 0.75);
    EXPECT_NEAR(stronger, 5.8, 0.2);
    EXPECT_LT(left, stronger / 2);
    // One pose for the whole frame does, too, but for the shear.
    EXPECT_LT(shakes(0.5, 0.3, 1).y, plain / 3);
}

TEST(VideoStabiliser, ATurnIsFollowed) {
    constexpr double begin = 13, end = 15;
    ShakenCamera camera([](double t) {
        return Point{0, 20 * degree * std::clamp((t - begin) / (end - begin), 0.0, 1.0)};
    });
    double most = 0, late = 0;
    for (double time = 10.1; time < 17; time += 1 / 30.0) {
        camera.steadied(time);
        // What the steady camera lags by.
        const _sQuaternion lag = camera.picIn->captureAttitude[0];
        // Twice the length of the vector part is nearly the angle when it is small. A radian is
        // 758.6 * 0.733 = 556 pixels of the output, so a degree is nearly 10.
        const double pixels =
            2 * std::hypot(lag.x, lag.y, lag.z) * camera.focal * camera.metaIn->digitalZoomFactor;
        most = std::max(most, time > 10.2 ? pixels : 0);
        if (time > end + 0.5) late = std::max(late, pixels);
    }
    EXPECT_LT(most, 30);
    // The lower bound shows that the turn is smoothed at all, and is not simply passed through.
    EXPECT_GT(most, 5);
    EXPECT_LT(late, 1);
}

TEST(VideoStabiliser, ALargeJumpLeavesNoMoreThanEightDegrees) {
    // The first frame takes samples up to 10.116, before the jump at 10.12; the second meets all
    // of its 0.5 radians, or 29 degrees, at once.
    ShakenCamera camera([](double t) { return Point{t < 10.12 ? 0 : 0.5, 0}; });
    for (const double time : {10.1, 10.1 + 1 / 30.0})
        camera.steadied(time);
    // w is the cosine of half the angle, while the limit of 0.99 is that of the whole one: arccos
    // 0.99 = 0.1415 radians, or 8.1 degrees. Each pose of the frame has to keep to it.
    for (int pose = 0; pose < 6; ++pose)
        EXPECT_NEAR(2 * std::acos(camera.picIn->captureAttitude[pose].w), std::acos(0.99), 1e-6);
}

TEST(VideoStabiliser, AnAttitudeIsFoundBetweenItsSamplesOrNearOne) {
    const auto core = std::make_unique<_sGVSStorageCore>();
    constexpr struct {
        double time, angle;
    } samples[] = {{10, 0}, {10.005, 0.1}, {10.01, 0.3}, {10.05, 0.5}};
    for (std::size_t i = 0; i < std::size(samples); ++i) {
        core->motionTime[i] = samples[i].time;
        core->motionAttitude[i] = {std::cos(samples[i].angle / 2), std::sin(samples[i].angle / 2),
                                   0, 0};
    }
    // 10.0025 and 10.0075 lie midway between close samples and get the mean angle. 10.028 falls
    // into a gap of 40 ms, too wide to interpolate, and takes the nearer sample at 10.01. 10.06 is
    // past the last sample but near enough to use it.
    for (const auto& [time, angle] :
         {std::pair{10.0025, 0.05}, {10.005, 0.1}, {10.0075, 0.2}, {10.028, 0.3}, {10.06, 0.5}})
        EXPECT_NEAR(2 * std::asin(GVSComputeQuaternionForTimeStamp(*core, time).x), angle, 1e-6)
            << time;
    EXPECT_EQ(core->found, 1);
    // Nothing lies within reach of 11.5, so the answer is no turn, and found tells this apart from
    // a device that is really at rest.
    EXPECT_EQ(GVSComputeQuaternionForTimeStamp(*core, 11.5).w, 1);
    EXPECT_EQ(core->found, 0);
}

TEST(VideoStabiliser, AZoomUsesTheMiddleRowsWhoseTimeStays) {
    ShakenCamera camera([](double) { return Point{}; });
    for (const double time : {10.1, 10.1 + 1 / 60.0}) {
        camera.describe(time);
        // describe sets the zoom anew, so this has to come after it and before process.
        camera.metaIn->digitalZoomFactor = 2;
        camera.process();
        // The middle row is read half of the 16 ms in, at 0.008, whatever the zoom; 0.005 is half
        // the exposure. At a zoom of 2 the middle half of the rows is used, and the first of them
        // is read a quarter of the way in, at 0.004.
        EXPECT_NEAR(camera.picIn->captureCenterTime, time + 0.003 - 0.005 + 0.008, 1e-9);
        EXPECT_NEAR(camera.picIn->captureStartTime, time + 0.003 - 0.005 + 0.004, 1e-9);
    }
    EXPECT_NEAR(camera.core->rateScale, 2, 1e-6);
    // The output has 756 * 2/3 = 504 rows; 504 / 32 = 15.75, and the last slice is a partial one.
    EXPECT_EQ(camera.core->derivedTransformCount, 16u);
}

TEST(VideoStabiliser, MotionThatComesLateOrStopsLeavesTheZoomAlone) {
    ShakenCamera camera([](double) { return Point{0.02, 0.01}; });
    const auto slices_are_plain = [&] {
        const float* const h = camera.slices[3].h;
        const double centre = (camera.in_width - 1) / 2.0;
        // A zoom of 0.733 scales by 1.36, with no shear and no perspective, and the middle column
        // shows itself.
        return h[0] > 1 && h[1] == 0 && h[6] == 0 &&
               std::fabs(h[0] * centre + h[2] - centre) < 0.01;
    };
    double time = 10.1;
    const auto frame = [&] { camera.steadied(time += 1 / 30.0); };
    // describe takes samples from here up to the end of the frame, so a start at 20 gives it none.
    camera.sampled = 20; // no motion yet
    frame();
    frame();
    EXPECT_TRUE(slices_are_plain());
    // The steady camera starts where the device is by then.
    camera.sampled = time;
    frame();
    EXPECT_NEAR(camera.core->correction[0].w, 1, 1e-12);
    EXPECT_EQ(camera.core->bypass, 0);
    camera.sampled = 1e9;
    // The samples kept from before are now two seconds old, too far away to stand in for the
    // missing ones.
    time += 2;
    frame();
    EXPECT_TRUE(slices_are_plain());
    EXPECT_EQ(camera.core->found, 0);
}

TEST(VideoStabiliser, ALensThatMovesAsideIsFollowedFromItsMean) {
    ShakenCamera camera([](double) { return Point{}; });
    camera.core->galdrinControl = 1;
    const auto shifted = [&](double time, float x) {
        camera.metaIn->hallSampleCount = 0;
        // Readings on both sides of the frame's time, one each millisecond, so that the rows find
        // theirs.
        for (double t = time - 0.02; t < time + 0.02; t += 0.001)
            camera.metaIn->hallSample[camera.metaIn->hallSampleCount++] = {{x, 0}, t};
        camera.steadied(time);
        return camera.core->lensShift[3].x;
    };
    // The first position counts as rest: 5 gives no shift, and 7 then gives 2.
    EXPECT_NEAR(shifted(10.1, 5), 0, 1e-5);
    EXPECT_NEAR(shifted(10.15, 7), 2, 1e-5);
    // Without a turn the warp is the zoom about column 527.5 plus the shift, which is divided by
    // 1.4 for this channel: -191.8 + 1.4 = -190.4.
    EXPECT_NEAR(camera.slices[3].h[2], (1 - 1 / camera.metaIn->digitalZoomFactor) * 527.5 + 2 / 1.4,
                0.01);
    camera.core->absolutePosition = 0; // from here on it counts from where it is on average
    // The mean moves along with the new readings, hence the wider tolerances.
    EXPECT_NEAR(shifted(10.2, 7), 2, 0.3);
    EXPECT_NEAR(shifted(10.25, 9), 4, 0.8);
}

TEST(VideoStabiliser, ARowKeepsWithinWhatTheScalerHolds) {
    // Across the row the first two tilts span about 96 and 102 input rows and have to be cut to
    // 21. The last spans 7 and is within the limit already.
    for (const float tilt : {0.1f, -0.1f, 0.01f}) {
        sHomography slice = {{1, 0, 0, tilt, 1, 0, 1e-5f, 0, 1}};
        const auto row_at = [&](double x) {
            const float* const h = slice.h;
            return (h[3] * x + h[4] * 300 + h[5]) / (h[6] * x + h[7] * 300 + h[8]);
        };
        const double middle = row_at(499.5);
        GVSLimitRowShear(0, 799, 300, 0, 999, slice, 21, 20.999f);
        EXPECT_LE(std::fabs(row_at(999) - row_at(0)), 21.001) << tilt;
        EXPECT_NEAR(row_at(499.5), middle, 0.01) << tilt;
    }
}

TEST(VideoStabiliser, NothingThatAFrameSaysStopsIt) {
    // A fixed seed, so that a failure comes back with the same values.
    std::mt19937 random(1);
    const auto any = [&](int least, int most) {
        return std::uniform_int_distribution(least, most)(random);
    };
    for (int round = 0; round < 60; ++round) {
        ShakenCamera camera([](double t) { return Point{t, -t}; }, any(1, 6));
        for (int frame = 0; frame < 12; ++frame) {
            // Sizes change between frames while the camera keeps its history, and the output may
            // be larger than the input. The least input is 2, as the slices divide by the height
            // less one.
            GVSSetupParameters(*camera.core, any(2, 4096), any(2, 4096), any(1, 4096),
                               any(1, 4096));
            camera.core->derivedTransformStep = 32 << any(0, 2);
            camera.core->galdrinControl = any(0, 1) != 0;
            _sGVSMetaIn& meta = *camera.metaIn;
            meta.inWidth = static_cast<std::uint32_t>(camera.core->inWidth);
            meta.inHeight = static_cast<std::uint32_t>(camera.core->inHeight);
            meta.digitalZoomFactor = std::ldexp(1.1f, any(-3, 4));
            meta.lens.lensCoefficients[3] = static_cast<float>(any(-1, 3) * 1000);
            meta.rawHeight = meta.cropHeight = meta.cropHeightScaler =
                static_cast<std::uint16_t>(any(0, 3000));
            meta.readoutTime = static_cast<std::uint32_t>(any(0, 1 << 30));
            meta.frameTime = any(-1, 20);
            meta.gyroSampleCount = static_cast<std::uint32_t>(any(0, 128));
            // The samples come in no order of time, and some lie before zero.
            for (std::uint32_t i = 0; i < meta.gyroSampleCount; ++i)
                meta.gyroSample[i] = sGyroSample::of(camera.attitude(any(0, 9)), any(-5, 20));
            // Called directly, since describe would write over these values.
            GVSGetPicIn(meta, *camera.picIn);
            GVSProcessOneFrame(*camera.core, *camera.picIn, camera.slices);
            // Written as two comparisons that have to hold, so NaN fails as well.
            EXPECT_TRUE(camera.core->alpha >= 0 && camera.core->alpha <= 1);
        }
    }
}

} // namespace
