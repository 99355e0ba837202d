// The drivers of chips with position sensors, judged by where the lens really is.

#include "camera/drivers/FOCUS/test/floating_lens.h"

namespace camera::test {
namespace {

TEST_F(FloatingLens, IsMeasuredWhereverItIs) {
    with_each([&](const Fitting&) {
        double worst = 0, worst_sideways = 0;
        for (unsigned i = 0; i < 2500; ++i) {
            const double angle = between(0, 6.3), radius = 100 * std::sqrt(between(0, 1));
            const Vector3 place = {radius * std::cos(angle), radius * std::sin(angle),
                                   between(-40, 420)};
            model->hold(place);
            warm(between(-10, 65));
            driver->ApsSetRawActuatorValue(static_cast<short>(between(-1023, 1023)));
            driver->OisSetRawActuatorValue(static_cast<short>(between(-784, 784)),
                                           static_cast<short>(between(-784, 784)));
            measure();
            const Vector3 error = measure() - place;
            worst = std::max(worst, std::abs(error.z));
            worst_sideways = std::max(worst_sideways, std::hypot(error.x, error.y));
        }
        EXPECT_LT(worst, 0.5);
        EXPECT_LT(worst_sideways, 0.5);
    });
}

TEST_F(FloatingLens, IsMeasuredAgainAfterARecalibrationAtTheStop) {
    with_each([&](const Fitting&) {
        LensModule lens = model->module();
        lens.focus_sensor.shift = 20;
        model->set_module(lens);
        warm(40);
        const auto error_at = [&](double height) {
            model->hold({0, 0, height});
            measure();
            return measure().z - height;
        };
        EXPECT_GT(std::abs(error_at(150)), 5);

        model->hold({0, 0, lens.height_stops.low});
        driver->ApsSetRawActuatorValue(-600);
        short x, y, west, east;
        driver->OisGetRawSensorMeasurement(&x, &y, true, &west, &east);
        driver->SetRecalibratedApsRawOffsetValue(west, east, 40, -600, 0, 0, true);
        for (const double height : {0, 150, 300})
            EXPECT_NEAR(error_at(height), 0, 0.5);
    });
}

TEST_F(FloatingLens, GoesToAHeightWithoutALoop) {
    with_each([&](const Fitting&) {
        for (const double gravity : {1.0, 0.0, -1.0}) {
            turn(gravity);
            for (const double height : {0, 50, 100, 175, 250, 350}) {
                int applied = 0;
                driver->APSMoveToPositionOL(fixed(height), &applied);
                EXPECT_NEAR(place().z, height, 3) << gravity;
                EXPECT_NEAR(measure().z, height, 3.5);
            }
        }
    });
}

TEST_F(FloatingLens, GoesSidewaysHoweverItsSensorsAreMounted) {
    with_bus([&] {
        for (const Fitting& it : fittings)
            for (unsigned mounting = 0; mounting < (it.chip.has_loops ? 8 : 1); ++mounting) {
                SCOPED_TRACE(testing::Message() << it.name << ", mounting " << mounting);
                LensModule lens = it.lens();
                lens.halls[0].is_reversed = it.is_first_hall_reversed || (mounting & 1) != 0;
                lens.halls[1].is_reversed = (mounting & 2) != 0;
                lens.halls[0].coil = (mounting & 4) != 0;
                lens.halls[1].coil = (mounting & 4) == 0;
                attach(it, lens);
                for (const bool closed : {false, true}) {
                    if (closed && !it.chip.has_loops) break;
                    if (closed) {
                        EXPECT_EQ(driver->OisInnerLoopEnable(true), 0);
                        EXPECT_EQ(driver->OisInnerLoopClose(true), 0);
                    }
                    for (const auto& [x, y] : {std::pair(40, 0), {-20, 35}, {0, -50}}) {
                        int applied_x = 0, applied_y = 0;
                        driver->OisMoveToPosition(fixed(x), fixed(y), &applied_x, &applied_y);
                        const Vector3 truth = place(), told = measure();
                        EXPECT_NEAR(truth.x, x, 0.5) << closed;
                        EXPECT_NEAR(truth.y, y, 0.5) << closed;
                        EXPECT_NEAR(applied_x / q8, truth.x, 0.5) << closed;
                        EXPECT_NEAR(applied_y / q8, truth.y, 0.5) << closed;
                        EXPECT_NEAR(told.x, truth.x, 0.5) << closed;
                        EXPECT_NEAR(told.y, truth.y, 0.5) << closed;
                    }
                }
            }
    });
}

TEST_F(FloatingLens, StaysWhenTheDeviceTurnsOverOnlyWithItsLoop) {
    with_bus([&] {
        attach(fittings[3], {.noise = 0});
        const double sag = 2 * model->module().sag;
        const auto turned = [&] {
            const double before = place().z;
            turn(-1);
            const double after = place().z;
            turn(1);
            return after - before;
        };
        int applied = 0;
        driver->APSMoveToPositionOL(fixed(150), &applied);
        EXPECT_NEAR(turned(), sag, 3);
        EXPECT_EQ(driver->ApsInnerLoopEnable(true), 0);
        EXPECT_EQ(driver->ApsInnerLoopClose(true), 0);
        driver->APSMoveToPosition(fixed(65), &applied);
        EXPECT_NEAR(turned(), 0, 1);
        const double height = place().z;
        EXPECT_NEAR(height, 150, 5); // a straight line stands for the sensor's curve
        measure();
        EXPECT_NEAR(measure().z, height, 0.5);
    });
}

TEST_F(FloatingLens, LearnsThatAStopHasMoved) {
    with_each([&](const Fitting& it) {
        LensModule lens = model->module();
        lens.height_stops.low = -30;
        model->set_module(lens);
        driver->setEndStopClampFlag(2);
        std::vector<int> changes;
        int limit = driver->ApsBottomEndStopGet();
        for (int call = 1; call <= 90; ++call) {
            int target = 0, applied = 0;
            driver->APSEndStopClampCompute(fixed(-60), fixed(measure().z), &target);
            driver->APSMoveToPositionOL(target, &applied);
            place();
            if (driver->ApsBottomEndStopGet() == limit) continue;
            limit = driver->ApsBottomEndStopGet();
            changes.push_back(call);
        }
        EXPECT_THAT(changes, testing::ElementsAre(it.patience));
        EXPECT_NEAR(limit / q8, -20, 2);
    });
}

TEST_F(FloatingLens, IsSharpWhereItsOpticsSay) {
    with_each([&](const Fitting&) {
        for (const double metres : {0.3, 2.0}) {
            // The height whose image distance belongs to that object.
            const double f = model->module().focal_millimetres;
            const double image = 1 / (1 / f - 0.001 / metres);
            const double height =
                driver->APSGetZEstimateFromDi(static_cast<int>(image * 65536)) / q8;
            model->hold({0, 0, height});
            const std::uint64_t now = board.clock().now();
            EXPECT_NEAR(model->lens().dioptres(now, now), 1 / metres, 0.02);
            const int focus = driver->APSGetOpticalFocusPosition(fixed(height));
            EXPECT_NEAR(focus / 65536.0, image, 0.001);
        }
    });
}

} // namespace
} // namespace camera::test
