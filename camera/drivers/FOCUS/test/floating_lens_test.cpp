// The drivers of chips with position sensors, judged by where the lens really is.

#include "camera/drivers/FOCUS/test/floating_lens.h"

namespace camera::test {
namespace {

// The model pins the lens at a random place while random codes still drive the coils. The sensors
// therefore see the coils' fields and the warmth, but the lens doesn't move, and the error left is
// that of the driver's own corrections.
TEST_F(FloatingLens, IsMeasuredWhereverItIs) {
    with_each([&](const Fitting&) {
        double worst = 0, worst_sideways = 0;
        for (unsigned i = 0; i < 2500; ++i) {
            // The square root spreads the places evenly over the disc. A draw of 0.25 gives a
            // radius of 50, and a quarter of the disc's area lies within it; without the root they
            // would crowd at the middle.
            const double angle = between(0, 6.3), radius = 100 * std::sqrt(between(0, 1));
            const Vector3 place = {radius * std::cos(angle), radius * std::sin(angle),
                                   between(-40, 420)};
            model->hold(place);
            warm(between(-10, 65));
            driver->ApsSetRawActuatorValue(static_cast<short>(between(-1023, 1023)));
            driver->OisSetRawActuatorValue(static_cast<short>(between(-784, 784)),
                                           static_cast<short>(between(-784, 784)));
            // This result is dropped and the next one judged, so whatever a driver keeps from the
            // previous place has had a reading here to catch up.
            measure();
            const Vector3 error = measure() - place;
            worst = std::max(worst, std::abs(error.z));
            worst_sideways = std::max(worst_sideways, std::hypot(error.x, error.y));
        }
        EXPECT_LT(worst, 0.5);
        EXPECT_LT(worst_sideways, 0.5);
    });
}

// Asks APSGetPosition itself, which takes the sideways place as arguments; hence x and y are read
// first in each turn. The height is read twice and the second result counts.
TEST_F(FloatingLens, IsSeenByEachSensorOfTheOldestModules) {
    with_bus([&] {
        attach(fittings[0], fittings[0].lens());
        double worst = 0;
        for (unsigned i = 0; i < 2500; ++i) {
            const Vector3 place = {between(-70, 70), between(-70, 70), between(-40, 420)};
            model->hold(place);
            warm(between(-10, 65));
            driver->ApsSetRawActuatorValue(static_cast<short>(between(-600, 1023)));
            int x = 0, y = 0, z = 0;
            driver->OisGetPosition(&x, &y, true);
            for (unsigned reading = 0; reading < 2; ++reading)
                driver->APSGetPosition(&z, x, y, 0, false);
            worst = std::max(worst, std::abs(z / q8 - place.z));
        }
        EXPECT_LT(worst, 2);
    });
}

/// The first chips' records have the coils' fields in their gains, in one way or another. Here the
/// lens is as they say.
TEST_F(FloatingLens, GoesSidewaysByTheOldestRecords) {
    constexpr std::uint8_t across = 1 << 2;
    // A row is a driver, its chip and how its record is written. The two gains are multiplied by
    // unit, so 41 stays 41 for 1 and becomes 10496 for 256. A codes_share of 2/3 makes a code move
    // the lens half as far again as 1 does.
    const struct {
        std::uint64_t driver;
        const chip::PositionChip& chip;
        std::uint8_t flags;
        double unit, codes_share;
    } records[] = {{0x5840, chip::actuators::ad5840, 0, 1, 1},
                   {0x5840, chip::actuators::ad5840, across, 1, 1},
                   {0x5841, chip::actuators::ad5841, across, 256, 2.0 / 3},
                   {0x5842, chip::actuators::ad5842, across, 256, 1}};
    with_bus([&] {
        for (const auto& it : records) {
            SCOPED_TRACE(&it - records);
            constexpr double gain = 41, share = 241; // of 256
            constexpr int scale[] = {4330, 4361};
            sOisCalData record = {};
            record.flags = it.flags;
            record.focusActuatorID = 2 << 5 | 1 << 4;
            LensModule lens = {.noise = 0};
            const bool is_across = (it.flags & across) != 0;
            for (const unsigned axis : {0u, 1u}) {
                const unsigned coil = is_across ? 1 - axis : axis;
                record.hToMicrons[axis] = static_cast<int>(gain * it.unit);
                record.emCoupling[axis] = static_cast<int>(share * it.unit);
                record.micronsToB[axis] = static_cast<std::int16_t>(scale[axis]);
                record.hallOffsetTrim[axis] = 0x80;
                // For a scale of 4330 and a codes_share of 1 this is 256 / 4330, about 0.059.
                const double step = 256 / (scale[axis] * it.codes_share); // µm a code
                const double codes = it.chip.codes_a_milliampere;
                lens.coils[axis] = {step * codes, 135.0 + 90 * axis};
                // The share says how much of a sensor's signal is movement. At a codes_share of 1
                // the counts a code split 241 to 15 between the lens's way, which is share / gain
                // times the step, and the coil's own field: for a scale of 4330 about 0.348 to
                // 0.022.
                lens.halls[axis] = {.coil = coil,
                                    .is_reversed = coil == 0,
                                    .counts = share / gain,
                                    .coil_field = codes * it.codes_share * 256 * (256 - share) /
                                                  (gain * scale[coil]),
                                    .focus_field = {}};
            }
            // This needs a loop of its own: with the flag set, axis 0 reads the angle of coil 1,
            // which the loop above sets in its second turn. The coils lie at 135 and 225 degrees,
            // and a sensor at coil 0 is reversed, so it gets 135 + 180 = 315.
            for (const unsigned axis : {0u, 1u}) {
                const double degrees = lens.coils[lens.halls[axis].coil].degrees +
                                       (lens.halls[axis].is_reversed ? 180 : 0);
                record.radiansFromXtoH[axis] = static_cast<float>(degrees * chip::degree);
                record.radiansFromXtoB[axis] =
                    static_cast<float>(lens.coils[axis].degrees * chip::degree);
            }
            fit(it.chip, lens);
            ASSERT_EQ(driver->IDGet(), it.driver);
            driver->OisCalibrationDataSet(&record);
            driver->SetOISBias(true);
            driver->Start();
            for (const auto& [x, y] : {std::pair(30, 0), {-20, 25}, {0, -35}}) {
                int applied_x = 0, applied_y = 0, told_x = 0, told_y = 0;
                driver->OisMoveToPosition(fixed(x), fixed(y), &applied_x, &applied_y);
                const Vector3 truth = place();
                driver->OisGetPosition(&told_x, &told_y, true);
                EXPECT_NEAR(truth.x, x, 0.5);
                EXPECT_NEAR(truth.y, y, 0.5);
                EXPECT_NEAR(told_x / q8, x, 0.5);
                EXPECT_NEAR(told_y / q8, y, 0.5);
            }
            // Too far: it says where its drives' budget ends.
            int x = 0, y = 0;
            // A target out of reach isn't refused: the returned x is the place where the lens
            // really ends, well short of 300.
            driver->OisMoveToPosition(fixed(300), 0, &x, &y);
            EXPECT_TRUE(driver->OisGetActuatorIsSaturated());
            EXPECT_NEAR(place().x, x / q8, 0.5);
            EXPECT_LT(x / q8, 150);
        }
    });
}

// The log holds the field used by the last measurement, not that of the present code. So the pair
// stays as it was when the code goes from 300 to -300 without a reading in between.
TEST_F(FloatingLens, LogsTheFocusCoilsFieldThatWasTakenOff) {
    with_bus([&] {
        attach(fittings[3], fittings[3].lens());
        const auto logged = [&] {
            COisMetaDataSample sample = {};
            driver->OisInternalDataGet(&sample);
            return std::pair(sample.words[0], sample.words[1]);
        };
        driver->ApsSetRawActuatorValue(300);
        int x = 0, y = 0;
        driver->OisGetPosition(&x, &y, true);
        const auto field = logged();
        EXPECT_NE(field, std::pair(0, 0));
        driver->ApsSetRawActuatorValue(-300); // counts for the next one
        EXPECT_EQ(logged(), field);
    });
}

TEST_F(FloatingLens, IsMeasuredAgainAfterARecalibrationAtTheStop) {
    with_each([&](const Fitting& it) {
        // The sensor is shifted under a driver that keeps its record, so its heights are wrong
        // until it is given a new reference at the stop.
        LensModule lens = model->module();
        lens.focus_sensor.shift = 20;
        model->set_module(lens);
        warm(40);
        const auto error_at = [&](double height) {
            model->hold({0, 0, height});
            measure();
            return measure().z - height;
        };
        // Shows that the shift matters at all; otherwise the checks after the recalibration could
        // pass without one.
        EXPECT_GT(std::abs(error_at(150)), 5);

        // The height, the raw readings, the temperature of 40 and the code of -600 all have to
        // belong to this one state, with the lens at its lower stop, since they are handed over
        // together as the new reference.
        model->hold({0, 0, lens.height_stops.low});
        driver->ApsSetRawActuatorValue(-600);
        driver->ApsSetZOffsetBottomStop(static_cast<float>(measure().z)); // as a search has done
        short x, y, west, east;
        driver->OisGetRawSensorMeasurement(&x, &y, true, &west, &east);
        driver->SetRecalibratedApsRawOffsetValue(west, east, 40, -600, 0, 0, true);
        for (const double height : {0, 150, 300})
            EXPECT_NEAR(error_at(height), 0, 0.5);
        // All of it is known to the host, which has it for the next start.
        float all = 0, found = 1, since = 1;
        // The last two begin at 1, so their zeros must come from the driver.
        driver->ApsGetZOffsetEst(&all, &found, &since);
        EXPECT_EQ(std::pair(found, since), std::pair(0.0f, 0.0f));
        if (!it.is_older) {
            EXPECT_GT(std::abs(all), 5);
        }
    });
}

// The lens must be back at its old height after the gravity update that follows FocusEnable(true),
// without a new position being asked for. The check for 20 µm makes sure that code 700 had really
// moved it away.
TEST_F(FloatingLens, ComesBackAtTheNextTurnOnceTheHostLetsGoOfIt) {
    with_each([&](const Fitting&) {
        driver->MoveToPosition(128);
        const double before = place().z;
        driver->FocusEnable(false, 700);
        EXPECT_GT(std::abs(place().z - before), 20);
        driver->FocusEnable(true, 0);
        driver->UpdateZGravity(0.9f, true);
        EXPECT_NEAR(place().z, before, 1);
    });
}

TEST_F(FloatingLens, FollowsGravityAlsoAfterATurnDuringItsMoveAndOtherLimits) {
    with_each([&](const Fitting& it) {
        if (it.is_older) return; // its stops are far from its codes
        unsigned short low = 0, high = 0, bits = 0;
        driver->NativeFocusLimitsGet(&low, &high, &bits);
        // Each event comes between a focus position and the turn to 0.9: a gravity update whose
        // second argument is false, or limits set again to the values they have. Neither may keep
        // the later turn from being followed.
        const std::function<void()> meanwhile[] = {
            [&] { driver->UpdateZGravity(0.3f, false); },
            [&] { driver->NativeFocusLimitsSet(low, high); },
        };
        for (const auto& happens : meanwhile) {
            SCOPED_TRACE(&happens - meanwhile);
            // Each round starts from gravity 0, since the one before ended at 0.9.
            driver->UpdateZGravity(0, true);
            driver->MoveToPosition(0);
            const int before = driver->FocusDACPositionGet();
            happens();
            driver->UpdateZGravity(0.9f, true);
            const int after = driver->FocusDACPositionGet();
            // Asking for the same position afresh gives the code that belongs to gravity 0.9. The
            // update alone must have reached the same one.
            driver->MoveToPosition(0);
            EXPECT_EQ(after, driver->FocusDACPositionGet());
            EXPECT_GT(after, before);
        }
    });
}

TEST_F(FloatingLens, ReachesItsWholeMacroRangeAgainInTheNextSession) {
    with_bus([&] {
        attach(fittings[3], fittings[3].lens());
        aps->CameraProject = 35;
        aps->macroLimitDistance = 100;
        aps->infdPeak = 1000;
        aps->mcupPeak = 2030; // hardly anything is left above it
        // Runs a session from its beginning: record, gravity, then the far end of the range. The
        // macro limiting mode is switched between two such runs, so an equal code shows that the
        // second session hasn't inherited it.
        const auto highest = [&] {
            driver->SessionBegin();
            driver->APSCalibrationDataSet(aps.get());
            for (const float gravity : {0.0f, -1.0f})
                driver->UpdateZGravity(gravity, false);
            driver->MoveToPosition(255);
            return driver->FocusDACPositionGet();
        };
        const int usual = highest();
        driver->FocusMacroLimitingMode(0);
        EXPECT_EQ(highest(), usual);
    });
}

TEST_F(FloatingLens, StaysWhereTheHostHasFixedItAndIsSteadiedAfterAStill) {
    with_each([&](const Fitting&) {
        // The second code comes while the focus is already fixed and the lens steered to 40, so a
        // new code is also tried without giving the focus back first.
        for (const unsigned short code : {512, 700}) {
            driver->FocusEnable(false, code);
            const double height = place().z;
            driver->OisStandby(); // the still is over
            int x = 0, y = 0;
            driver->OisMoveToPosition(fixed(40), 0, &x, &y);
            EXPECT_NEAR(place().x, 40, 0.5) << code;
            EXPECT_NEAR(place().z, height, 1) << code;
        }
    });
}

/// Only where the factory's is made of the codes' limits, new ones make it anew.
TEST_F(FloatingLens, IsSearchedForWhereTheHostWantsWhateverItsCodesMayBe) {
    with_each([&](const Fitting& it) {
        driver->ClosedLoopFocusSearchLimitsSet(fixed(180), fixed(100));
        driver->FocusDACLimitingEnable(false);
        driver->FocusDACLimitingEnable(true);
        int top = 0, bottom = 0;
        driver->APSGetLinearEnds(&top, &bottom);
        // Both sides are truth values: chips with loops must no longer return the host's 180 and
        // 100, the others must still do so.
        EXPECT_EQ(std::pair(top, bottom) == std::pair(fixed(180), fixed(100)), !it.chip.has_loops);
    });
}

TEST_F(FloatingLens, StaysOffItsStopsIfGravityLimitsItsMoves) {
    with_each([&](const Fitting& it) {
        if (it.is_older) return; // it moves freely
        // The same target, the lower stop, is asked for twice. Without the limit the lens ends
        // less than 3 µm above it, with the limit more than 20.
        for (const bool limits : {false, true}) {
            driver->apsControl.apsGravityLimitEnable = limits;
            int applied = 0;
            driver->APSMoveToPositionOL(fixed(model->module().height_stops.low), &applied);
            const double above = place().z - model->module().height_stops.low;
            EXPECT_TRUE(limits ? above > 20 : above < 3) << above;
        }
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
                // Looser by the 0.5 that the first test allows a measurement on its own: 3 + 0.5.
                EXPECT_NEAR(measure().z, height, 3.5);
            }
        }
    });
}

TEST_F(FloatingLens, RestsForThreeSamplesWhenANewRecordsMovesBeginSoftly) {
    with_each([&](const Fitting& it) {
        if (it.is_older) return; // its moves are only damped
        // Each call asks for the same 250, so the table counts calls: three leave the coil at its
        // zero code and the fourth drives it.
        for (const bool rests : {true, true, true, false}) {
            int applied = 0;
            driver->APSMoveToPositionVelOL(fixed(250), &applied);
            short code = 0;
            driver->APSGetRawActuatorValue(&code);
            EXPECT_EQ(code == driver->APSGetZeroCode(), rests);
        }
    });
}

TEST_F(FloatingLens, GoesSidewaysHoweverItsSensorsAreMounted) {
    with_bus([&] {
        for (const Fitting& it : fittings)
            for (unsigned mounting = 0; mounting < (it.chip.has_loops ? 8 : 1); ++mounting) {
                SCOPED_TRACE(testing::Message() << it.name << ", mounting " << mounting);
                // In mounting, 1 reverses the first sensor, 2 the second, and 4 swaps the coils
                // they sit at. Mounting 5 thus has a reversed first sensor at coil 1 and a second
                // one, not reversed, at coil 0. Chips without loops get only mounting 0, with the
                // first sensor as their fitting says.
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

TEST_F(FloatingLens, GoesToTheSamePlaceWhetherItsLoopIsClosedOrNot) {
    // From the second row on, each row switches the loop. The third and the last keep the target 0
    // of the row before and the others change it, so a switch is tried both with and without a new
    // place.
    constexpr struct {
        bool closed;
        int x;
    } moves[] = {{false, 40}, {true, 0}, {false, 0}, {true, 40}, {false, 0}, {true, 0}};
    with_each([&](const Fitting& it) {
        if (!it.chip.has_loops) return;
        for (const auto& move : moves) {
            SCOPED_TRACE(&move - moves);
            const auto [closed, x] = move;
            // The order is mirrored: enable before closing, open before disabling. The focus
            // loop's counterparts refuse both the other way round, as the AD5844's test in
            // position_sensing_test.cpp shows.
            if (closed) driver->OisInnerLoopEnable(true);
            driver->OisInnerLoopClose(closed);
            if (!closed) driver->OisInnerLoopEnable(false);
            int applied_x = 0, applied_y = 0;
            driver->OisMoveToPosition(fixed(x), 0, &applied_x, &applied_y);
            EXPECT_NEAR(place().x, x, 0.5);
        }
    });
}

TEST_F(FloatingLens, IsFoundWhereAResetHasDroppedIt) {
    with_each([&](const Fitting&) {
        int x = 0, y = 0;
        driver->OisMoveToPosition(fixed(40), fixed(-30), &x, &y);
        place();
        driver->Reset();
        driver->Start();
        // The truth is taken before the measurement, as declarators are evaluated in their order.
        // There is just one measurement after Start(), so the driver has to find the lens with its
        // first.
        const Vector3 truth = place(), error = measure() - truth;
        EXPECT_LT(std::hypot(error.x, error.y), 0.5);
    });
}

TEST_F(FloatingLens, StaysWhenTheDeviceTurnsOverOnlyWithItsLoop) {
    with_bus([&] {
        attach(fittings[3], {.noise = 0});
        // A turn from gravity 1 to -1 moves a lens without a loop by the sag twice over: once to
        // its weightless place and once beyond it.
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
            // The wish of -60 lies well below the new stop at -30, so each call meets the stop
            // again. The clamp turns the wish into the target that the lens is then sent to.
            driver->APSEndStopClampCompute(fixed(-60), fixed(measure().z), &target);
            driver->APSMoveToPositionOL(target, &applied);
            place();
            if (driver->ApsBottomEndStopGet() == limit) continue;
            limit = driver->ApsBottomEndStopGet();
            changes.push_back(call);
        }
        // One element means that the limit moved exactly once in 90 calls, at the call the fitting
        // names. The new limit lies about 10 above the stop.
        EXPECT_THAT(changes, testing::ElementsAre(it.patience));
        EXPECT_NEAR(limit / q8, -20, 2);
    });
}

TEST_F(FloatingLens, IsSharpWhereItsOpticsSay) {
    with_each([&](const Fitting& it) {
        for (const double metres : {0.3, 2.0}) {
            // The height whose image distance belongs to that object.
            const double f = model->module().focal_millimetres;
            // The lens equation in millimetres: 0.001 / metres is one over the object's distance.
            // For a focal length of 4 and an object at 0.3 m, 1 / (0.25 - 0.00333) gives 4.054.
            const double image = 1 / (1 / f - 0.001 / metres);
            const double height =
                driver->APSGetZEstimateFromDi(static_cast<int>(image * 65536)) / q8;
            model->hold({0, 0, height});
            const std::uint64_t now = board.clock().now();
            EXPECT_NEAR(model->lens().dioptres(now, now), 1 / metres, 0.02);
            const int focus = driver->APSGetOpticalFocusPosition(fixed(height));
            EXPECT_NEAR(focus / 65536.0, image, 0.001);
        }
        driver->SetEFLTemperatureCoe(0);
        aps->EFL_Model_Temp_COE = 1.5f; // µm a degree
        driver->APSCalibrationDataSet(aps.get());
        const int cold = driver->ApsGetEFL();
        warm(LensModule::calibrated_at + 20);
        // The length has 16 bits of fraction in a millimetre, so 65.536 is a micrometre. 20
        // degrees at 1.5 µm each make 30; the oldest modules show no change.
        EXPECT_NEAR((driver->ApsGetEFL() - cold) / 65.536, it.is_older ? 0 : 30, 0.1);
    });
}

} // namespace
} // namespace camera::test
