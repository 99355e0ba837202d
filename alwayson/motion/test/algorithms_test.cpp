// The algorithms by themselves, where the whole hub would show a fault only faintly.

#include "alwayson/motion/activity/VQActivityAnalysis.h"
#include "alwayson/motion/attitude/VQCourseFilter.h"
#include "alwayson/motion/bias/temperature_models.h"
#include "alwayson/motion/compass/VQCompassCalibrator.h"
#include "alwayson/motion/compass/VQFieldDisturbance.h"
#include "alwayson/motion/core/VQCompactLog.h"
#include "alwayson/motion/elevation/VQElevationGain.h"
#include "alwayson/motion/elevation/VQFloorEpisode.h"
#include "alwayson/motion/inputs/VQPacketEncoder.h"
#include "alwayson/motion/orientation/VQOrientationDetector.h"
#include "chip/host/hub/motion_host.h"
#include "chip/surroundings/noise.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
// Multiplying by it turns degrees into the radians the algorithms take; dividing by it brings
// their results back to degrees.
constexpr float one_degree = vq::radians_per_degree;

// The noise is passed by reference and advances with each call, so one more draw changes what
// later draws in the same test yield. The casts are needed because braces don't narrow a double to
// float.
VQVector drawn(chip::Noise& noise, double deviation) {
    const auto [x, y, z] = noise.vector(deviation);
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
}

// --- attitude ---------------------------------------------------------------------------------

TEST(MotionCovariance, TheFactorsFollowAPlainKalmanFilter) {
    chip::Noise noise(1);
    VQCovariance factored{0.04f, 0.01f, 0.002f, 0.3f, -0.2f, 0.5f};
    const VQVector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    vq::Matrix plain; // from its quadratic form
    // For a symmetric P, along(a + b) − along(a − b) is 4·aᵀPb, so a quarter of it is the element
    // at i, j. On the diagonal this becomes along(2a) / 4, since along(0) is 0.
    for (std::size_t i = 0; i < 3; ++i)
        for (std::size_t j = 0; j < 3; ++j)
            plain[i][j] =
                (factored.along(axes[i] + axes[j]) - factored.along(axes[i] - axes[j])) / 4;
    // Captures by reference and so reads the matrix as it stands at the moment of the call. That
    // is why the propagation below fills a separate matrix and copies it only when all three rows
    // are done.
    const auto times = [&](VQVector v) {
        return VQVector{dot(plain[0], v), dot(plain[1], v), dot(plain[2], v)};
    };

    for (int step = 0; step < 20; ++step) {
        // Odd steps turn by about half a radian, even ones by a few hundredths, so that both
        // coarse and fine turns are covered.
        const VQQuaternion turn = rotation_by(drawn(noise, step % 2 ? 0.5 : 0.03));
        factored.propagate(turn, 0.001f);
        vq::Matrix next;
        // Row i of RᵀPR, which by symmetry is also its column i, plus the step's added variance of
        // 0.001 on the diagonal.
        for (std::size_t i = 0; i < 3; ++i)
            next[i] = rotated(conjugate(turn), times(rotated(turn, axes[i]))) + axes[i] * 0.001f;
        plain = next;

        const VQVector direction = normalised(drawn(noise, 1)), residual = drawn(noise, 0.1);
        const vq::Matrix rows = cross_matrix(direction);
        // Every third step, from step 0 on, takes the general update with three explicit rows; the
        // others take the one that needs just the direction. Both are held to the same reference,
        // so they have to agree on what cross_matrix makes of the direction.
        const VQVector correction = step % 3 ? factored.directionUpdate(direction, 0.02f, residual)
                                             : factored.factoredUpdate(rows, 0.02f, residual);
        // The three rows are applied one after another as scalar measurements of variance 0.02,
        // which avoids inverting a matrix. Each residual is used as given, not reduced by what the
        // earlier rows have already corrected, and the updates under test are expected to do
        // likewise.
        VQVector expected{};
        for (std::size_t row = 0; row < 3; ++row) {
            const VQVector spread = times(rows[row]),
                           gain = spread * (1 / (dot(rows[row], spread) + 0.02f));
            expected = expected + gain * residual[row];
            // Subtracts gain times spread. The gain is a multiple of the spread, so the matrix
            // stays symmetric, which the row-for-column reading above relies on.
            for (std::size_t i = 0; i < 3; ++i)
                plain[i] = plain[i] - spread * gain[i];
        }
        // An ASSERT, because both covariances are carried from step to step: after one mismatch
        // the later steps would say nothing new.
        ASSERT_LT(length(correction - expected), 1e-5) << step;
        // A fresh random direction at each step brings the off-diagonal elements into the
        // comparison too, which probing along the axes alone would miss.
        const VQVector probe = normalised(drawn(noise, 1));
        ASSERT_NEAR(factored.along(probe), dot(probe, times(probe)), 1e-6) << step;
    }
}

// Drives a course filter with samples in the order propagate, gyro, acceleration, gravity update.
// The time runs on over several calls of feel(), while the index handed to the acceleration starts
// at 0 in each call.
struct MotionFilter : testing::Test {
    /// At 100 Hz.
    template <typename Acceleration>
    void feel(double seconds, Acceleration acceleration, VQVector rate = {}) {
        for (int i = 0; i < seconds * 100; ++i) {
            time += 10'000;
            // A step may be absent, in which case there is nothing to propagate by; the sample
            // itself is still added.
            if (const auto step = source.stepTo(rate, time)) filter.propagate(*step);
            source.addGyro(rate, time);
            source.addAccel(acceleration(i));
            filter.updateGravity();
        }
    }
    // The length of the chord between two unit vectors, read as an angle. For small angles the two
    // hardly differ: 5 degrees gives 4.998. The gravity passed in must have length 1.
    float degrees_off(VQVector gravity) const {
        return length(down_of(filter.quaternion()) - gravity) / one_degree;
    }

    // Members are constructed in the order of declaration and the filter is given the source and
    // the compass, so both have to stand before it.
    VQMotionSource source{10'000};
    VQCompassInput compass;
    VQCourseFilter filter{source, compass};
    std::uint64_t time = 0;
};

// The filter needs 16 samples to start: after the 15 of the first feel() it must still be
// uninitialised, and the one sample of the second must start it with the right attitude. The six
// exact axes come first, as directions parallel or opposite to an axis are the special cases of
// building a rotation.
TEST_F(MotionFilter, StartsFromAnyGravity) {
    chip::Noise noise(2);
    std::vector<VQVector> all{{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    std::generate_n(std::back_inserter(all), 50, [&] { return normalised(drawn(noise, 1)); });
    for (const VQVector gravity : all) {
        // Both are reset, as otherwise the second gravity would meet a filter that has already
        // started. The clock isn't set back.
        source.reset();
        filter.reset();
        feel(0.15, [=](int) { return gravity; });
        EXPECT_FALSE(filter.isInitialized());
        feel(0.01, [=](int) { return gravity; });
        EXPECT_LT(degrees_off(gravity), 0.01);
    }
}

TEST_F(MotionFilter, UnderLastingVibrationTheAveragesCorrectIt) {
    feel(1, [](int) { return vq::reference_down; });
    const VQVector gravity{0, std::sin(5 * one_degree), -std::cos(5 * one_degree)};
    // Each sample is √1.09 = 1.044 long and leans 16.7 degrees aside, yet any two neighbours
    // average to the true gravity. After 0.2 s the attitude must still be nearly the full 5
    // degrees off; within a further minute the averages must have brought it in.
    const auto shaken = [=](int i) { return gravity + VQVector{i % 2 ? 0.3f : -0.3f, 0, 0}; };
    feel(0.2, shaken);
    EXPECT_GT(degrees_off(gravity), 4.5) << "single samples aren't believed";
    feel(60, shaken);
    EXPECT_LT(degrees_off(gravity), 0.5);
}

TEST_F(MotionFilter, ACourseFarOffIsJumpedToOnlyOnce) {
    feel(1, [](int) { return normalised(VQVector{0.2f, -0.8f, -0.5f}); });
    // No motion is fed between the courses, so whatever the heading does comes from updateCourse()
    // alone.
    const auto heading_after = [this](float course) {
        filter.updateCourse(course * one_degree, 10 * one_degree);
        return filter.getCourseAccuracy().degrees;
    };
    // The first course is taken over as it is, and so is the next, 70 degrees away. The third, 50
    // degrees further, may only pull the heading part of the way: from 100 to somewhere between
    // 110 and 145.
    EXPECT_NEAR(heading_after(30), 30, 0.1);
    EXPECT_NEAR(heading_after(100), 100, 0.1);
    EXPECT_THAT(heading_after(150), testing::AllOf(testing::Gt(110), testing::Lt(145)));
    // Without another jump, repeating the same course still has to bring the heading there.
    for (int i = 0; i < 100; ++i)
        heading_after(150);
    EXPECT_NEAR(heading_after(150), 150, 2);
}

TEST_F(MotionFilter, InABendToEitherSideTheLastCourseHoldsNothingBack) {
    const auto lying = [](int) { return vq::reference_down; };
    feel(1, lying);
    float heading = 90;
    // Four seconds for each entry, and the heading is carried over: it stays at 90, goes to 170,
    // stays there and returns to 90.
    for (const float turning : {0, 20, 0, -20}) { // degrees a second, to the right
        float course = heading;
        for (int i = 0; i < 400; ++i) {
            // The course is renewed once a second but handed to the filter at every sample, so it
            // grows stale. At 20 degrees a second it is 20 degrees behind by the end of each
            // second, and the filter must nevertheless stay within 3 degrees of the true heading.
            if (i % 100 == 0) course = heading;
            heading += turning / 100;
            // A heading grows clockwise, a rotation about the upward z axis counter-clockwise,
            // hence the minus sign.
            feel(0.01, lying, {0, 0, -turning * one_degree});
            filter.updateCourse(course * one_degree, 3 * one_degree);
        }
        EXPECT_NEAR(filter.getCourseAccuracy().degrees, heading, 3) << turning;
    }
}

// --- bias -------------------------------------------------------------------------------------

TEST(MotionBias, TheTableBlendsItsLinesAndItsErrors) {
    // Seven centres separate eight lines. The lines are flat, with the line's index as the bias in
    // degrees, so an expected value shows directly which lines were mixed and how.
    vq::BiasTable table{.centres{10, 20, 30, 40, 50, 60, 70}, .halfWidth = 2};
    for (int i = 0; i < 8; ++i)
        table.lines[i] = {.slope{}, .intercept{static_cast<float>(i), 0, 0}};
    for (int i = 0; i < 18; ++i)
        table.errors[i] = static_cast<std::uint8_t>(10 * (i + 1));
    const struct {
        float temperature, bias, error;
    } cases[] = {{1, 0, 0.1},          {18, 1, 0.5}, {20, 1.5, 0.55},
                 {21, 1.84375, 0.575}, {22, 2, 0.6}, {100, 7, 1.8}};
    for (const auto& [temperature, bias, error] : cases) {
        const VQTemperatureBias model = VQ_bias_at(table, temperature);
        EXPECT_NEAR(model.bias.x / one_degree, bias, 1e-4) << temperature;
        EXPECT_NEAR(model.uncertainty / one_degree, error, 1e-4) << temperature;
        EXPECT_EQ(model.worstCase, temperature < 20);
    }
}

// The x axis holds a constant rate while y swings between 0.1 and −0.1, so x has to be learnt
// without y. A rate of 0.05 is near enough to the temperature model's; 0.07 is accepted only with
// the relaxed mean allowed.
TEST(MotionBias, AnAxisLearnsAloneOnlyNearTheModelAndALongPauseForgetsIt) {
    const struct {
        float rate;
        bool relaxed, learns;
    } cases[] = {{0.05, false, true}, {0.07, false, false}, {0.07, true, true}};
    for (const auto& [rate, relaxed, learns] : cases) {
        VQGyroBiasEstimator estimator;
        estimator.updateTemperatureBias({});
        estimator.fAllowRelaxedMean = relaxed;
        for (unsigned i = 1; i <= 60; ++i)
            estimator.learn({rate, i % 2 ? 0.1f : -0.1f, 0}, 20'000 * i);
        // The pause just short of the limit must keep what was learnt and the limit itself must
        // forget it. The order matters, since after the second reset nothing is left to check.
        estimator.reset(estimator.cold_pause - 1);
        EXPECT_NEAR(estimator.totalBias().x, learns ? rate : 0, 1e-3) << rate;
        EXPECT_EQ(estimator.totalBias().y, 0);
        estimator.reset(estimator.cold_pause);
        EXPECT_EQ(estimator.totalBias().x, 0);
    }
}

// --- compass ----------------------------------------------------------------------------------

struct MotionCompass : testing::Test {
    // Gives 300 samples, 9 s in all, on a sphere about the centre. The direction circles by 0.35
    // rad a step while its height swings a little more than once between 80 degrees up and down,
    // so both halves of the sphere are covered.
    void sweep(VQVector centre, float radius) {
        for (int i = 0; i < 150; ++i) {
            const float turn = static_cast<float>(i) * 0.35f,
                        height = std::sin(static_cast<float>(i) * 0.045f) * 1.4f;
            const VQVector direction{std::cos(turn) * std::cos(height),
                                     std::sin(turn) * std::cos(height), std::sin(height)};
            for (int repeat = 0; repeat < 2; ++repeat)
                add(centre + direction * radius + drawn(noise, 0.1));
        }
    }
    // The clock moves on before the sample is stamped, so no two samples share a time and a test
    // may skip ahead by adding to it.
    void add(VQVector field) { calibrator.addField({field, time += 30'000}); }

    chip::Noise noise{3};
    std::vector<VQCalibrationRecord> records;
    // The callback is a plain function with a pointer to its owner, so the lambda can't capture
    // and gets the fixture back through self. Each record is kept; the tests mostly look at the
    // latest.
    VQCompassCalibrator calibrator{2400,
                                   [](void* self, VQCalibrationRecord record) {
                                       static_cast<MotionCompass*>(self)->records.push_back(record);
                                   },
                                   this};
    std::uint64_t time = 0;
};

TEST_F(MotionCompass, AnImplausibleFieldGivesNoCalibration) {
    // A radius of 150 is about three times the 48 that the other tests use for the earth's field,
    // so the sphere fits well but can't be the earth's.
    sweep({100, -20, 30}, 150);
    EXPECT_TRUE(records.empty());
}

TEST_F(MotionCompass, AMagnetThatSaturatesItEndsTheCalibrationAndANewOneFollows) {
    sweep({1000, -20, 30}, 48);
    EXPECT_LT(length(records.back().calibration.offset() - VQVector{1000, -20, 30}), 1);
    EXPECT_TRUE(records.back().calibration.supported);
    add({2400, 0, 0});
    EXPECT_TRUE(records.back().wasReset);
    time += 5'000'000;
    // The centre is now far from the first one. Samples or results kept from before the reset
    // would pull the new offset away from it.
    sweep({-300, 50, 0}, 48);
    EXPECT_LT(length(records.back().calibration.offset() - VQVector{-300, 50, 0}), 1);
}

TEST_F(MotionCompass, AWeakMagnetThatHasPassedCostsNoCalibration) {
    const VQVector iron{100, -20, 30};
    sweep(iron, 48);
    const float confidence = records.back().calibration.confidence;
    add({2400, 0, 0});
    add(iron), add(iron);
    ASSERT_TRUE(records.back().wasReset);
    time += 5'000'000;
    // The device is only tilted a little now.
    for (int i = 0; i < 24; ++i) {
        // Steps of 2.4 rad, close to the golden angle, with the tilt growing as the square root of
        // the index, spread the directions evenly over a cap. The last tilt is 0.09 · √23 = 0.43
        // rad, about 25 degrees.
        const float turn = static_cast<float>(i) * 2.4f,
                    tilt = 0.09f * std::sqrt(static_cast<float>(i));
        const VQVector direction{std::sin(tilt) * std::cos(turn), std::sin(tilt) * std::sin(turn),
                                 std::cos(tilt)};
        for (int repeat = 0; repeat < 2; ++repeat)
            add(iron + direction * 48 + drawn(noise, 0.3));
    }
    // The floats are compared exactly: it is the earlier calibration that must have come back, not
    // a new fit from the small cap that happens to resemble it.
    EXPECT_EQ(records.back().calibration.confidence, confidence);
    EXPECT_LT(length(records.back().calibration.offset() - iron), 1);
}

TEST_F(MotionCompass, InAVehiclesHolderTurnsAboutTheVerticalGiveAPlanarCalibration) {
    const VQVector iron{60, -20, 0}, earth{30, 0, -37.5f};
    // The iron is constant in the device's axes because the device is fixed in the vehicle; only
    // the earth's field is rotated back through the attitude. The index starts at 0 in each call,
    // where the attitude is no rotation, so the second drive joins the first without a jump.
    const auto drive = [&](int samples, float turn, float sway) {
        for (int i = 0; i < samples; ++i) {
            const auto at = static_cast<float>(i);
            const VQQuaternion attitude = rotation_by(VQVector{0, 0, turn * at}) *
                                          rotation_by(VQVector{sway * std::sin(at / 23), 0, 0});
            // Stamped before add() moves the clock on, so each acceleration precedes its field
            // sample by 30 ms.
            calibrator.addAccel({down_of(attitude), time});
            add(iron + rotated(conjugate(attitude), earth) + drawn(noise, 0.05));
        }
    };
    // The vehicle's iron isn't in the calibration that the device brings along.
    calibrator.seed({.confidence = 0.3f, .scale = VQVector{1, 1, 1} * (1.f / 48)});
    calibrator.contextChanged({.steady = true, .inVehicle = true});
    drive(400, 0, 0);
    // 1200 samples of 0.01 rad are 12 rad, nearly two full turns, in 36 s. The sway tilts the
    // device by at most 0.15 rad, so the directions stay close to a ring.
    drive(1200, 0.01f, 0.15f);
    ASSERT_EQ(records.back().calibration.level, vq::CalibrationLevel::planar);
    EXPECT_TRUE(records.back().madeInVehicle);
    EXPECT_GT(records.back().calibration.confidence, 0.825);
    EXPECT_LT(records.back().calibration.gravity.z, -0.99);
    EXPECT_LT(length(records.back().calibration.offset() - iron), 2);

    // Even a sweep over the whole sphere mustn't replace the planar calibration as long as the
    // context says steady and in a vehicle. Once contextChanged({}) has withdrawn both, the next
    // sweep is free to.
    sweep(iron, 48);
    EXPECT_EQ(records.back().calibration.level, vq::CalibrationLevel::planar) << "still mounted";
    calibrator.contextChanged({});
    sweep(iron + VQVector{1, 0, 0}, 47);
    EXPECT_EQ(records.back().calibration.level, vq::CalibrationLevel::selected);
}

TEST(MotionCompassFit, ATurnAboutOneAxisCoversNothingOfTheSphere) {
    VQFieldSamples samples;
    // An arc of about 250 degrees at x = 20, with no extent along x. Taken as scale times field
    // plus shift, each sample comes to 20/49 − 1 = −0.59 along x and 40/49 = 0.82 across, so
    // nearly length 1: the magnitudes alone don't betray the fit, only the coverage can.
    for (float angle = 0; angle < 4.4f; angle += 0.12f)
        samples.push({20, 40 * std::sin(angle), -40 * std::cos(angle)});
    // Its centre is right but for the height above the ring.
    VQCalibration fit{.scale = VQVector{1, 1, 1} * (1.f / 49), .shift{-1, 0, 0}};
    VQ_judge_coverage(fit, samples);
    EXPECT_LT(fit.solidCoverage, 0.01);
}

TEST(MotionDisturbance, TheFieldOfAnotherPlaceIsUsedAndStaysInUse) {
    struct Field {
        float strength, bearing; // the second in degrees
    };
    // Each earlier field lasts 20 s. A strength never met before may take two or three minutes to
    // be accepted; the earth's own strength, or one known from before a magnet came near, gets a
    // single second.
    struct {
        const char* what;
        std::vector<Field> before;
        Field now;
        int seconds; // after which it is used
    } const cases[] = {{"a weaker one in the next room", {{1, 0}}, {0.9f, 0}, 120},
                       {"a stronger one", {{1, 0}}, {1.13f, 0}, 180},
                       {"the earth's, once the device has left iron", {{1.35f, 37}}, {1, 0}, 1},
                       {"the earth's, outside a car", {{0.72f, 40}}, {1, 0}, 1},
                       {"a building's, behind a magnet", {{0.9f, 0}, {1.03f, 40}}, {0.9f, 0}, 1}};
    for (const auto& [what, before, now, seconds] : cases) {
        VQFieldDisturbance disturbance;
        chip::Noise noise{1};
        std::uint64_t time = 0;
        // The strength is relative to the earth's field, and the bearing turns only its horizontal
        // part. Gravity and attitude stay fixed, so a change of bearing can't be explained by a
        // turn of the device.
        const auto uses = [&](Field field) {
            const float bearing = field.bearing * one_degree;
            const VQVector direction{0.5f * std::cos(bearing), 0.5f * std::sin(bearing), -0.866f};
            return disturbance.isUndisturbed(direction * field.strength + drawn(noise, 0.006),
                                             {0, 0, -1}, vq::no_rotation, time += 10'000);
        };
        for (const Field& field : before)
            for (int i = 0; i < 20 * 100; ++i)
                uses(field);
        // The answers during this time are ignored. After it, every one of the 6000 samples of a
        // minute has to be used; a single refusal fails the case.
        for (int i = 0; i < seconds * 100; ++i)
            uses(now);
        int used = 0;
        for (int i = 0; i < 60 * 100; ++i)
            used += uses(now);
        EXPECT_EQ(used, 60 * 100) << what;
    }
}

TEST(MotionDisturbance, AWeakMagnetOnATurningDeviceIsForgottenOnceItHasGone) {
    for (const VQVector magnet :
         {VQVector{0.2f, 0, 0}, VQVector{-0.2f, 0, 0}, VQVector{0, 0.2f, 0}, VQVector{0, -0.2f, 0},
          VQVector{0, 0, 0.2f}, VQVector{0, 0, -0.2f}}) {
        VQFieldDisturbance disturbance;
        chip::Noise noise{1};
        std::uint64_t time = 0;
        const auto used = [&](int seconds, VQVector added) {
            int count = 0;
            for (int i = 0; i < seconds * 100; ++i) {
                // Also moves the clock on, so it must come before isUndisturbed(), which is given
                // the new time.
                const float t = vq::seconds_in(time += 10'000);
                const VQQuaternion attitude =
                    rotation_by(VQVector{0, 0, 1.5f * std::sin(t / 2.7f)}) *
                    rotation_by(VQVector{0.5f * std::sin(t / 1.7f), 0, 0});
                const VQQuaternion back = conjugate(attitude);
                // The earth's field and gravity are rotated into the device's axes, while the
                // magnet is added afterwards and so turns along with the device, like one stuck to
                // its case.
                count += disturbance.isUndisturbed(rotated(back, {0.5f, 0, -0.866f}) + added +
                                                       drawn(noise, 0.006),
                                                   rotated(back, {0, 0, -1}), attitude, time);
            }
            return count;
        };
        used(20, {});
        used(60, magnet);
        // Fifteen seconds are granted for forgetting the magnet; only the minute after them is
        // judged.
        used(15, {});
        EXPECT_EQ(used(60, {}), 60 * 100) << magnet.x << ' ' << magnet.y << ' ' << magnet.z;
    }
}

TEST(MotionCompassSelector, OneStrayFitDoesNotUnseatThreeThatAgree) {
    VQCalibrationSelector selector;
    std::uint64_t time = 0;
    // Offers come 6 s apart and each changes the selector for the next. The arrays below depend on
    // braces evaluating their elements from left to right.
    const auto offer = [&](float x, float confidence, float error = 0.05f) {
        selector.offer({{.confidence = confidence, .magnitudeError = error, .shift{-x, 0, 0}},
                        time += 6'000'000});
        return selector.current().fit.offset().x;
    };
    EXPECT_EQ(offer(50, 0.9f, 0.3f), 50) << "anything is better than nothing";
    EXPECT_THAT((std::array{offer(1, 0.85f), offer(2, 0.9f), offer(3, 0.88f)}),
                ElementsAre(1, 2, 2));
    // The highest confidence of all, but with a magnitude error of 0.3 against 0.05, and alone
    // against 1, 2 and 3, which lie close together. For the next group the third fit decides: 20
    // and 21 leave 2 in place, 22 completes three that agree.
    EXPECT_EQ(offer(60, 0.99f, 0.3f), 2);
    EXPECT_THAT((std::array{offer(20, 0.95f), offer(21, 0.95f), offer(22, 0.95f)}),
                ElementsAre(2, 2, 22));
}

// --- orientation ------------------------------------------------------------------------------

TEST(MotionOrientation, AQuickTurnAboutZCountsAsSoonAsItSlowsDown) {
    VQOrientationDetector detector;
    detector.fFormFactor = 7;
    detector.startFollowing();
    // Upright for a second; then the turn, in a hand that shakes the screen.
    float angle = 0;
    // A tick is 10 ms. The turn takes 2 degrees a tick up to 76, then half a degree. The detector
    // must switch before 83, that is within 13 slow ticks, whereas four further accelerations
    // would take 16 ticks or 8 degrees.
    for (unsigned tick = 1; detector.orientation() != vq::Orientation::minus_x; ++tick) {
        const float rate = tick <= 100 ? 0 : angle < 76 ? 200 : 50;
        // Accelerations are read at every fourth tick, so those fed in alternate between 0.2 and
        // −0.2 across the screen.
        const float shake = rate == 0 ? 0 : tick % 8 == 0 ? 0.2f : -0.2f;
        angle += rate / 100;
        ASSERT_LT(angle, 83) << "without the turn, four more samples would be needed";
        const VQVector felt{-std::sin(angle * one_degree), -std::cos(angle * one_degree), shake};
        if (tick % 5 == 0) detector.addGyro({0, 0, rate}, tick * 10'000);
        if (tick % 4 == 0) detector.addAccel(felt, tick * 10'000);
    }
    EXPECT_GT(angle, 76);
}

// --- activity ---------------------------------------------------------------------------------

TEST(MotionPeaks, NeighboursMergeAndTheSpectrumsEndIsSafe) {
    // make_unique sets the whole spectrum to zero first, so only the bins listed stand out.
    const auto peaks_of = [](std::initializer_list<std::pair<int, float>> bins) {
        const auto spectrum = std::make_unique<VQSpectrum>(); // where the sanitizer sees its end
        for (const auto& [bin, value] : bins)
            (*spectrum)[bin] = value;
        return VQ_find_peaks(*spectrum, 25, {0, 50, 0.05f, 0.4f});
    };
    constexpr float bin = 25.f / 256;
    // Of two peaks two bins apart just one remains. A neighbour 5 percent higher doesn't displace
    // the first, one 20 percent higher does.
    EXPECT_EQ(peaks_of({{20, 1}, {22, 1.05f}})[0].frequency, 20 * bin);
    EXPECT_EQ(peaks_of({{20, 1}, {22, 1.2f}})[0].frequency, 22 * bin);
    // The strongest peak comes first, wherever it lies. Bin 126 has its neighbour 127 at the
    // spectrum's very end, where a search for the slope's foot must stop.
    const VQPeaks at_the_ends = peaks_of({{2, 1}, {126, 2}, {127, 1}});
    EXPECT_EQ(at_the_ends[0].frequency, 126 * bin);
    EXPECT_FLOAT_EQ(at_the_ends[1].prominence, 0.95f);
}

TEST(MotionClassifier, TwoCloseVehicleClassesAreEnough) {
    // In the second row no class reaches one half and a code still comes out; in the third, with
    // .4 in the lead, none does. All ones and all zeros are no decision either.
    const struct {
        VQMotionClassifierUmbel2::PerClass likelihoods;
        std::uint32_t code;
    } cases[] = {{{1, 1, 1, 1, 1, 1, 1, 1, 1}, 0}, {{0, .21, 0, .49, .3}, 0x71000},
                 {{0, .15, .15, .4, .3}, 0},       {{0, .2, 0, .35, 0, 0, .45}, 0x10},
                 {{.3, .2, .2, .2, .1}, 0x20080},  {{}, 0}};
    for (const auto& [likelihoods, code] : cases)
        EXPECT_EQ(VQMotionClassifierUmbel2().classify(likelihoods, 1), code);
}

TEST(MotionRest, AGravityWithExactZerosIsRest) {
    for (const VQVector gravity : {VQVector{0, 0, -1}, VQVector{1, 0, 0}, VQVector{0, -1, 0}}) {
        const auto analysis = std::make_unique<VQActivityAnalysis>();
        VQAccelWindows::Chunk chunk;
        // Every sample is identical, so the spread is exactly zero, as it never is with a real
        // sensor's noise.
        chunk.fill({gravity, 0});
        for (int i = 0; i < 20; ++i)
            analysis->processChunk(chunk);
        EXPECT_EQ(analysis->activityRecord().word, vq::word::at_rest);
    }
}

TEST(MotionPedometer, AProfileOutOfRangeIsRefused) {
    const auto analysis = std::make_unique<VQActivityAnalysis>();
    EXPECT_TRUE(analysis->pedometer.setProfile({.indexA = 3, .indexB = 1}));
    // NaN makes every comparison false, so a check for "too small or too large" would let it pass;
    // the height has to be tested for lying inside its range. The first two profiles are one above
    // the highest index accepted before.
    for (const vq::UserProfile& profile :
         {vq::UserProfile{.indexA = 4}, {.indexB = 2}, {.height = NAN}})
        EXPECT_FALSE(analysis->pedometer.setProfile(profile));
}

TEST(MotionPace, OneOddPassIsLeftOutAndALastingChangeIsFollowed) {
    VQPaceTracker tracker;
    // Each pass is 5 steps in 2.5 s, hence the cadence of 2. The pace is in seconds a metre, so
    // 0.7 becomes a distance of 2.5 / 0.7 = 3.57 m, and 0 stands for no distance at all. The
    // tracker is shared, so every call goes on from where the last one ended.
    const auto pace_after = [&](std::initializer_list<float> paces) {
        for (const float pace : paces)
            tracker.update(5, 2.5f, pace == 0 ? 0 : 2.5f / pace);
        return tracker.fPace;
    };
    EXPECT_FLOAT_EQ(pace_after({0.7, 0.7, 0.7, 0.4, 0.7, 1.4}), 0.7);
    EXPECT_FLOAT_EQ(tracker.fCadence, 2);
    EXPECT_FLOAT_EQ(pace_after({0.7, 0.4, 0.4, 0.4, 0.4, 0.4}), 0.4);
    // Four passes without a distance leave the pace as it was; the fifth clears it. In the same
    // way a pace of 1.4 is ignored four times, and the fifth gives 0 instead of 1.4.
    EXPECT_FLOAT_EQ(pace_after({0, 0, 0, 0}), 0.4);
    EXPECT_EQ(pace_after({0}), 0);
    EXPECT_FLOAT_EQ(pace_after({0.7, 0.7, 1.4, 1.4, 1.4, 1.4}), 0.7);
    EXPECT_EQ(pace_after({1.4}), 0) << "too slow to be followed";
}

TEST(MotionFloors, TheyNeedHeightSpeedAndSteps) {
    struct Flight {
        float metres, speed, steps_a_metre;
    };
    // Three flights of 4.6 m are 13.8 m and count as four floors of roughly 3 m, where each by
    // itself would give only one. The last three rows each lack one condition: 10 steps for 10 m
    // are too few, 0.05 m/s is too slow, and the flag tells of another activity.
    const struct {
        std::vector<Flight> flights;
        std::uint32_t up, down;
        std::uint16_t flags = 0;
    } cases[] = {{{{7, 0.25, 4}}, 2, 0},
                 {{{4.6, 0.2, 5}, {0, 0, 0}, {4.6, 0.2, 5}, {0, 0, 0}, {4.6, 0.2, 5}},
                  4,
                  0}, // the rests add up
                 {{{10, 0.3, 6}, {-10, 0.3, 6}}, 3, 3},
                 {{{10, 0.3, 1}}, 0, 0},
                 {{{10, 0.05, 30}}, 0, 0},
                 {{{10, 0.3, 6}}, 0, 0, VQFloorEpisode::other_activity}};
    for (const auto& each : cases) {
        VQHistory elevations;
        VQStepHistory steps;
        VQFloorEpisode episode(elevations, steps);
        float elevation = 0, count = 0;
        std::uint64_t time = 0;
        // The elevation's entry advances the clock, so it goes first and the steps get the same
        // time. Steps grow with the absolute rise and therefore count on the way down as well.
        const auto pass = [&](float rise, float steps_a_metre) {
            elevations.push({elevation += rise, time += 2'560'000});
            steps.push(
                {.count = static_cast<std::uint32_t>(count += std::fabs(rise) * steps_a_metre),
                 .time = time});
            std::uint16_t flags = each.flags;
            episode.update(time, flags);
        };
        const auto pause = [&] {
            for (int i = 0; i < 6; ++i)
                pass(0, 0);
        };
        pause();
        for (const auto& [metres, speed, steps_a_metre] : each.flights) {
            if (metres == 0) pause();
            // A pass lasts 2.56 s. For 7 m at 0.25 m/s that makes 10.9, cut to 10 passes of 0.7 m,
            // so the actual speed is slightly higher than the one listed.
            const int passes =
                metres == 0 ? 0 : static_cast<int>(std::fabs(metres) / speed / 2.56f);
            for (int i = 0; i < passes; ++i)
                pass(metres / static_cast<float>(passes), steps_a_metre);
        }
        pause();
        // The loop variable is a reference into the array, so the difference of addresses gives
        // the index of the failing row.
        EXPECT_EQ(std::pair(episode.floors(1), episode.floors(-1)), std::pair(each.up, each.down))
            << &each - cases;
    }
}

TEST(MotionClimbs, APassesStepsComeOneByOneFromItsStartOn) {
    VQStepHistory history;
    history.push({.count = 11, .steps = 1, .start = 1000, .time = 2000});
    history.push({.count = 14, .steps = 3, .start = 3000, .time = 5000});
    // Before the first record's start its own step is taken off: 11 − 1 = 10. The second record
    // spreads 3 steps over 2000, at 3000, 3667 and 4333, so by 4000 two of them have come: 11 + 2
    // = 13.
    for (const auto& [time, steps] : {std::pair{500u, 10u}, {1500, 11}, {2500, 11}, {4000, 13}})
        EXPECT_EQ(history.stepsAt(time), steps) << time;
}

TEST(MotionClimbs, ALandingIsPartOfTheStairsAndNoiseOnTheLevelIsNone) {
    const auto climbed = [](const std::vector<std::pair<int, float>>& flights) {
        VQElevationGain gain;
        float elevation = 0;
        std::uint32_t steps = 0;
        for (const auto& [passes, rise] : flights)
            for (int i = 0; i < passes; ++i)
                gain.update(elevation += rise, steps += 5);
        return gain.gain();
    };
    // Two flights of 6 · 0.25 = 1.5 with eight level passes between them. Steps go on at five a
    // pass throughout, so the landing differs from the stairs only by its lack of rise.
    EXPECT_NEAR(climbed({{4, 0}, {6, 0.25f}, {8, 0}, {6, 0.25f}}), 225, 25);
    std::vector<std::pair<int, float>> noise;
    // Each group of three ends where it began. Adding up the rises alone would yield 500 · 0.08 =
    // 40, so this shows that the gain isn't a plain sum of them.
    for (int i = 0; i < 500; ++i)
        noise.insert(noise.end(), {{1, 0.05f}, {1, 0.03f}, {1, -0.08f}});
    EXPECT_EQ(climbed(noise), 0u);
}

// --- what goes to the host --------------------------------------------------------------------

TEST(MotionPackets, TheirBitsLieAsTheHostExpects) {
    VQPacketEncoder encoder(vq::pressure_batches);
    // The values are one unit up and one down. Lowest bit first, in four bits, 1 is written 1000
    // and −1 is 1111. With 4 bits of escape, 64 of time and 3 of class that makes 79 bits, and a
    // zero fills the tenth byte.
    encoder.add(1, std::array{1.f / 4096, -1.f / 4096});
    // The escape 0001, the time from its lowest bit on, class 000, then 1000 and 1111.
    EXPECT_THAT(encoder.finish(), ElementsAre(0x18, 0, 0, 0, 0, 0, 0, 0, 0x01, 0x1e));
}

TEST(MotionPackets, JumpsAndGapsDecodeAndTheLongestSampleFits) {
    chip::Noise noise(4);
    for (const vq::BatchFormat& format :
         {vq::accel_batches, vq::gyro_batches, vq::pressure_batches})
        for (int packet = 0; packet < 30; ++packet) {
            const auto encoder = std::make_unique<VQPacketEncoder>(format);
            std::vector<std::pair<std::uint64_t, float>> sent;
            std::uint64_t time = 1'000'000'000;
            for (bool is_full = false; !is_full;) {
                // Mostly about 10 ms with a jitter of a few units, now and then a far larger jump.
                // The signed cast lets a negative draw move the time backwards.
                time += static_cast<std::int64_t>(noise.value(1) > 1 ? noise.value(1e5)
                                                                     : 10'000 + noise.value(3));
                // The random exponent makes small and large values equally common in order of
                // magnitude, so narrow and wide classes all get used. At the top, 2^(w − 4) is an
                // eighth of 2^(w − 1), the limit of a signed number of w bits, so only a draw
                // beyond eight deviations would exceed it.
                const auto value = static_cast<float>(
                    noise.value(1) * std::exp2(noise.between(0, format.widths[7] - 4)) /
                    format.scale);
                sent.emplace_back(time, value);
                // The sample that fills the packet is still part of it, so it is recorded as sent
                // before add() is asked.
                is_full = encoder->add(time, std::vector(format.values, value));
            }
            const auto decoded = chip::hub::decode_batch(format, encoder->finish());
            ASSERT_EQ(decoded.size(), sent.size());
            for (std::size_t i = 0; i < sent.size(); ++i) {
                ASSERT_EQ(decoded[i].time, sent[i].first);
                // Only the last value of a sample is compared: it is read after the others, so a
                // wrong width in any of them would shift it. Rounding may cost up to one unit.
                ASSERT_NEAR(decoded[i].values[format.values - 1], sent[i].second, 1 / format.scale);
            }
        }
}

TEST(MotionLog, RecordsStayWholeAcrossTheRingsEndAndAnOverrunIsTold) {
    VQCompactLog log;
    std::uint32_t number = 0;
    // The log is kept for all the rounds, so each starts where the last stopped in the ring and
    // the records come to lie across its end. The numbers run on too, which would expose a record
    // left over from an earlier round.
    for (const unsigned count : {7, 100, 50, 120, 120, 300, 3, 127, 1}) {
        for (unsigned i = 0; i < count; ++i)
            log.write("%u %u %u", std::array{++number, 0xffffffffu, 0u});
        std::vector<std::uint32_t> words;
        bool overran = false;
        // The words of all blocks are joined before decoding, since a record may begin in one
        // block and end in the next.
        log.drain([&](const vq::LogBlock& block) {
            words.insert(words.end(), block.words, block.words + block.count);
            overran |= block.flags & block.overran;
        });
        // A record holds its format string as a 32-bit address, which is widened to a pointer
        // here. This needs the string literals to lie within the lowest 4 GiB.
        const auto lines = chip::hub::decode_log(words, [](std::uint32_t at) {
            return reinterpret_cast<const char*>(std::uintptr_t{at});
        });
        // Told in both directions: a lost record must raise the flag, and the flag must not come
        // without a loss. Up to 125 records have to fit in any case.
        EXPECT_EQ(overran, lines.size() != count) << count;
        EXPECT_TRUE(count > 125 || !overran) << count;
        // Compared from the newest backwards, because an overrun costs the oldest. After the round
        // of 300 the last number is 697, and however many lines are left, they must be 697, 696
        // and so on without a gap.
        for (std::size_t i = 0; i < lines.size(); ++i)
            ASSERT_EQ(lines.rbegin()[i], std::to_string(number - i) + " 4294967295 0") << count;
    }
}

} // namespace
