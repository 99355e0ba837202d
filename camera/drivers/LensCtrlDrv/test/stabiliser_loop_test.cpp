// The stabiliser's loop on a board's bus, judged by where the lens really is.

#include "camera/common/PooledSemaphore.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/drivers/FOCUS/test/floating_lens.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlOisDrv.h"
#include "camera/drivers/LensCtrlDrv/test/measured_module.h"
#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/records/motion.h"
#include "chip/files.h"
#include "chip/surroundings/recording.h"

namespace camera::test {
namespace {

// Opens the driver's inner state to the tests and brings both halves up, the focus (Aps) before
// the stabiliser (Ois). One chip serves as both of the devices that the base takes. Nothing runs
// yet after construction: start() does that, and a test calls it again for a new capture.
struct Loop : CLensCtrlOisDrv {
    Loop(COisDevice* chip, CImageSensor* sensor, SEMA switched)
        : CLensCtrlOisDrv("LensDrv0", nullptr, chip, chip, sensor, 0, switched) {
        // Set before the four calls below, so that they already find a valid temperature.
        temperature = 25;
        sensorTemperatureValid = true;
        ApsInit();
        ApsInitParameter();
        OisInit();
        OisInitParameter();
    }
    using CLensCtrlOisDrv::apsBackupMode, CLensCtrlOisDrv::oisTarget;
    using CLensCtrlOisDrv::esdRecoveryMode, CLensCtrlOisDrv::tsdForce, CLensCtrlOisDrv::tsdReport;
    using CLensCtrlOisDrv::internalMeta, CLensCtrlOisDrv::lastMotionDataTime;
    using CLensCtrlOisDrv::oisMetaEnable, CLensCtrlOisDrv::pOisMetaLog, CLensCtrlOisDrv::tsdCount;
    using CLensCtrlOisDrv::oisModeSwitchBusy, CLensCtrlOisDrv::oisSafeMode;
    using CLensCtrlOisDrv::OisStatsFill, CLensCtrlOisDrv::OisFrameStart;

    void set(std::uint32_t mode) {
        // A failed ASSERT leaves this function, not the test that called it: the test goes on with
        // the failure noted.
        ASSERT_EQ(OisModeSet(eLCOpticalImageStabilizationMode{mode}), 0);
    }
    std::uint32_t mode() const {
        eLCOpticalImageStabilizationMode mode;
        OisModeGet(mode);
        return mode;
    }
};

/// Small turns about the device's x and y axes, in degrees.
_sQuaternion turned(double x, double y, double z = 0) {
    // A quaternion holds half the angle, in radians, hence pi / 360 for a degree. Taking the half
    // angle for its sine, and 1 for its cosine, is good for small turns: 0.8 degrees gives 0.00698
    // and a length of 1.00002, while 20 degrees gives 0.1745 and a length of 1.015.
    const double half = std::numbers::pi / 360;
    return {1, x * half, y * half, z * half};
}

// Runs the driver against a modelled lens, whose true place x() and y() tell in micrometres. A
// test goes through with_loop(), or through with_bus() and several on_bus() calls if it compares
// set-ups. In the body, run() passes the time, feel() and shake() move the device, and way() says
// where the lens ought to be.
struct StabiliserLoop : FloatingLens {
    struct Options {
        unsigned fitting = 3; // the chip with loops of its own
        std::uint32_t controller = 9, loopController = 26;
        LensModule lens = {};
        std::uint8_t flags = 0;
    };
    // Builds one set-up, runs `body` on it and takes it down again. The locals go in reverse
    // order, so the loop ends before the sensor, the semaphores and the lens service that it works
    // with.
    void on_bus(const Options& options, const std::function<void(Loop&)>& body) {
        LensModule lens = options.lens;
        // The model has to follow the fitting here, whatever the options say of this hall's
        // direction.
        lens.halls[0].is_reversed = fittings[options.fitting].is_first_hall_reversed;
        attach(fittings[options.fitting], lens);
        sOisCalData ois;
        driver->OisCalibrationDataGet(&ois);
        // The calibration comes from the driver, and just the controllers are replaced. The flags
        // are added to those already there, so an option can't switch one off.
        ois.controllerVersion = options.controller;
        ois.controllerVersionIL = options.loopController;
        ois.flags |= options.flags;
        CLensService service("Lenses", nullptr, 0, 0);
        const PooledSemaphore read, modeSwitched;
        notify = read;
        switched = modeSwitched;
        // The driver gets the semaphore that run() waits for, so this must come before the first
        // sample.
        driver->ControllerHandleSet(read);
        MeasuredModule sensor(bus, *aps, ois);
        Loop loop(driver.get(), &sensor, modeSwitched);
        start(loop);
        body(loop);
    }
    void with_loop(const Options& options, const std::function<void(Loop&)>& body) {
        with_bus([&] { on_bus(options, body); });
    }
    // The chip is reset and started before the two halves of the loop. For a new capture,
    // OisStop() and ApsStop() come first; the mode and the position aren't set here, so tests can
    // check that they outlast a restart.
    void start(Loop& loop) {
        driver->Reset();
        driver->Start();
        loop.ApsStart(false);
        loop.OisStart();
    }
    /// A millisecond each.
    void run(Loop& loop, int samples, const std::function<void(int)>& after = {}) {
        // One sample: the chip is asked for the position, the loop works on it once the read is
        // announced or the wait has run out, and the settling check follows. `after` comes last
        // and counts from 1, so what it changes is first felt by the next sample.
        for (int k = 1; k <= samples; ++k) {
            driver->OisTriggerPositionRead();
            pellum::port::wait(notify, 10);
            loop.I2CEventApsOis();
            loop.OisInnerLoopCheckSettle();
            pellum::port::sleep(1);
            if (after) after(k);
        }
    }
    void feel(Loop& loop, const _sQuaternion& attitude) {
        sMotionDataMeta motion = {};
        motion.kind = MOTION_DATA_PROCESSED;
        motion.predictedAttitude = attitude;
        // Stamped with the present, so the loop takes the attitude as fresh. A test that wants a
        // late sample has to make its attitude late, as the one with the real hand does.
        motion.zephTime = IspTimeCodeGet() / 6;
        loop.OisMotionDataProcess(&motion);
    }
    /// The device's attitude by the millisecond, of which the loop hears every tenth.
    void shake(Loop& loop, int samples, const std::function<_sQuaternion(int)>& attitude,
               const std::function<void(int)>& after = {}) {
        run(loop, samples, [&](int k) {
            // The first attitude comes at k = 10, so a shake of fewer than ten samples tells the
            // loop nothing. `after` follows the feeding, but the lens answers with the next
            // sample.
            if (k % 10 == 0) feel(loop, attitude(k));
            if (after) after(k);
        });
    }
    /// The way of a far point's picture on the sensor, which the lens has to go, too.
    std::pair<double, double> way(const _sQuaternion& attitude, const _sQuaternion& reference) {
        // The turn since the reference, as a matrix, gives the far point's direction; dividing by
        // m[8] projects it. A turn about x shows along the lens's x, and one about y along its y.
        // Its size is the focal length times the tangent: 0.8 degrees at 4 mm would be 4000 *
        // 0.01396 = 56 um.
        const _sQuaternion since = GVSMultiplyByInverseOfQuaternion(&attitude, &reference);
        double m[9];
        GVSRotationMatrixFromQuaternion(m, since);
        return {-focal_length() * m[5] / m[8], -focal_length() * m[2] / m[8]};
    }
    double focal_length() { return 1000 * model->module().focal_millimetres; }
    double x() { return model->lens().place().x; }
    double y() { return model->lens().place().y; }

    SEMA notify = 0, switched = 0;
};

TEST_F(StabiliserLoop, MovesTheLensToWhereTheHostWantsIt) {
    // What a case leaves out keeps the default of Options: the third has fitting 3 and loop
    // controller 26 with its controller 6.
    const Options cases[] = {{.fitting = 1},
                             {.fitting = 2, .controller = 0},
                             {.controller = 6},
                             {.controller = 22, .loopController = 22}};
    with_bus([&] {
        for (const Options& options : cases) {
            SCOPED_TRACE(testing::Message() << fittings[options.fitting].name << ", controller "
                                            << options.controller);
            on_bus(options, [&](Loop& loop) {
                loop.set(LC_OIS_MODE_CENTRED);
                run(loop, 150);
                EXPECT_NEAR(x(), 0, 2);
                EXPECT_NEAR(y(), 0, 2);
                loop.set(LC_OIS_MODE_REST);
                // In this mode the host's position counts. 40 samples must do for the way from the
                // centre, and the place is judged twice: by the model, and by what the driver
                // tells, which is divided by q8 to get micrometres.
                loop.OisPositionSet(fixed(40), fixed(-25));
                run(loop, 40);
                EXPECT_NEAR(x(), 40, 2.5);
                EXPECT_NEAR(y(), -25, 2.5);
                sLCApsPosition told;
                loop.ApsPositionGet(told);
                EXPECT_NEAR(told.oisX / q8, 40, 2.5);
                EXPECT_NEAR(told.oisY / q8, -25, 2.5);
                EXPECT_EQ(told.status, 0u) << "it is in no fall-back";

                // Far beyond the stops on both axes. The target must be cut to the stops at once,
                // as no sample runs before the comparison, and each axis to the stop on its own
                // side.
                loop.OisPositionSet(fixed(1000), fixed(-1000));
                sLCOisEndstop stops;
                loop.OisEndstopGet(stops);
                EXPECT_EQ(loop.oisTarget.x, stops.xMax);
                EXPECT_EQ(loop.oisTarget.y, stops.yMin);

                loop.set(LC_OIS_MODE_OFF);
                run(loop, 20);
                // A mode that doesn't exist is refused, and the one before it stays in force.
                EXPECT_EQ(loop.OisModeSet(LC_OIS_MODE_TOT), -1);
                EXPECT_EQ(loop.mode(), LC_OIS_MODE_OFF);
            });
        }
    });
}

TEST_F(StabiliserLoop, KeepsAFarPointWhereItWas) {
    with_loop({}, [&](Loop& loop) {
        loop.set(LC_OIS_MODE_STILL);
        // Two swings of different periods, 0.6 degrees in about 314 ms and 0.5 degrees in about
        // 483 ms, with a slow roll that comes to 1.2 degrees by the end. The axes thus don't move
        // in step.
        const auto hand = [](int k) {
            return turned(0.6 * std::sin(k * 0.02), 0.5 * std::sin(k * 0.013), k * 0.001);
        };
        const _sQuaternion start = hand(0);
        // The loop hears the starting attitude before the first movement, as way() below measures
        // from the same one.
        feel(loop, start);
        double worst = 0, furthest = 0;
        shake(
            loop, 1200, [&](int k) { return hand(k); },
            [&](int k) {
                const auto [wantedX, wantedY] = way(hand(k), start);
                furthest = std::max(furthest, std::hypot(wantedX, wantedY));
                // The first 200 samples are left for settling. The whole run counts for
                // `furthest`, which proves below that there was a movement to steady: without it,
                // a lens at rest could pass.
                if (k > 200) worst = std::max(worst, std::hypot(x() - wantedX, y() - wantedY));
            });
        EXPECT_GT(furthest, 45);
        EXPECT_LT(worst, 20);
    });
}

TEST_F(StabiliserLoop, HoldsALensThatHasLostItsGel) {
    with_loop({.controller = 22, .loopController = 22}, [&](Loop& loop) {
        loop.set(LC_OIS_MODE_REST);
        loop.OisPositionSet(fixed(40), fixed(-25));
        run(loop, 100);
        // From here on the loop runs with its safe controller, which must hold the same place.
        EXPECT_EQ(loop.OisSafeControllerSelect(), 0);
        for (const bool isNextCapture : {false, true}) {
            // Neither the mode, the position nor the safe controller is chosen again, so the
            // second round shows that they outlast a new capture.
            if (isNextCapture) {
                loop.OisStop();
                loop.ApsStop();
                start(loop);
            }
            run(loop, 200);
            EXPECT_NEAR(x(), 40, 2.5) << isNextCapture;
            EXPECT_NEAR(y(), -25, 2.5) << isNextCapture;
        }
    });
}

TEST_F(StabiliserLoop, FollowsASlowTurnAndNeverPassesItsStops) {
    with_bus([&] {
        // The same limit of 30 is set in both modes, but just the limited one is held to it, with
        // 5 to spare. The other may go on towards the stops.
        for (const std::uint32_t mode : {LC_OIS_MODE_VIDEO, LC_OIS_MODE_VIDEO_LIMITED})
            on_bus({}, [&](Loop& loop) {
                loop.set(mode);
                EXPECT_EQ(loop.OisActivePreviewLimitSet(fixed(30)), 0);
                double furthest = 0, last = 0;
                // It turns by 20 degrees in four seconds.
                shake(
                    loop, 4000, [&](int k) { return turned(0, k * 0.005); },
                    [&](int) {
                        furthest = std::max({furthest, std::abs(x()), std::abs(y())});
                        last = std::hypot(x(), y());
                    });
                const double limit = mode == LC_OIS_MODE_VIDEO ? 115 : 35;
                EXPECT_LT(furthest, limit) << mode;
                // A lens that never moved would keep within both limits, so it has to have gone
                // somewhere.
                EXPECT_GT(furthest, 10);
                EXPECT_LT(last, limit);
            });
    });
}

TEST_F(StabiliserLoop, ReturnsFromAStillToWhereItCameFrom) {
    with_loop({}, [&](Loop& loop) {
        // An end without a beginning changes nothing.
        loop.set(LC_OIS_MODE_STILL);
        // The mode is already in force, so the end that follows has nothing to go back to and must
        // leave it.
        loop.OisModeSwitchEnter(LC_OIS_MODE_STILL);
        loop.OisModeSwitchExit();
        EXPECT_EQ(loop.mode(), LC_OIS_MODE_STILL);

        // Of two beginnings, the first counts.
        loop.set(LC_OIS_MODE_REST);
        loop.OisModeSwitchEnter(LC_OIS_MODE_STILL);
        EXPECT_TRUE(loop.oisModeSwitchBusy);
        // The second beginning changes the mode but not the way back: the end leads to REST, where
        // the first one began, and not to STILL.
        loop.OisModeSwitchEnter(LC_OIS_MODE_DEGRADED);
        EXPECT_EQ(loop.mode(), LC_OIS_MODE_DEGRADED);
        loop.OisModeSwitchExit();
        EXPECT_EQ(loop.mode(), LC_OIS_MODE_REST);
        // The end of the switch is announced on the semaphore that the loop was constructed with.
        EXPECT_EQ(pellum::port::wait(switched, 60), PELLUM_OK);

        // It goes where the host has put it meanwhile.
        loop.OisModeSwitchEnter(LC_OIS_MODE_STILL);
        // A position given during the still isn't lost: it becomes the target once the mode is
        // REST again.
        loop.OisPositionSet(fixed(40), fixed(-25));
        shake(loop, 50, [](int) { return turned(0, 0); });
        loop.OisModeSwitchExit();
        run(loop, 150);
        EXPECT_NEAR(x(), 40, 3);
        EXPECT_NEAR(y(), -25, 3);

        // What the host chooses meanwhile stays.
        loop.OisModeSwitchEnter(LC_OIS_MODE_STILL);
        // Choosing a mode outright calls off the return, so the end mustn't bring REST back.
        loop.set(LC_OIS_MODE_VIDEO);
        loop.OisModeSwitchExit();
        EXPECT_EQ(loop.mode(), LC_OIS_MODE_VIDEO);
    });
}

TEST_F(StabiliserLoop, RestsWhereTheHostHadPutItBeforeAFilmOrAStill) {
    with_loop({}, [&](Loop& loop) {
        // No position is given here: the lens must find the place from what the host said earlier.
        const auto rests_at = [&](int placeX, int placeY) {
            loop.set(LC_OIS_MODE_REST);
            run(loop, 150);
            EXPECT_NEAR(x(), placeX, 3);
            EXPECT_NEAR(y(), placeY, 3);
        };
        const auto film = [&] {
            loop.set(LC_OIS_MODE_VIDEO);
            // One degree in 200 ms about y, enough to carry the lens more than 30 um from the
            // middle, so that the return is a real movement.
            shake(loop, 200, [](int k) { return turned(0, k * 0.005); });
            EXPECT_GT(y(), 30);
        };
        loop.set(LC_OIS_MODE_CENTRED);
        film();
        rests_at(0, 0);
        // Filming starts before a sample has run, so the lens hasn't got there yet. What counts
        // later is the place asked for, not the one reached.
        loop.OisPositionSet(fixed(40), fixed(-25));
        film();
        rests_at(40, -25);
        // This still has no end: REST is chosen outright, and the place must be the same as after
        // a film.
        loop.OisModeSwitchEnter(LC_OIS_MODE_STILL);
        shake(loop, 50, [](int) { return turned(0, 0); });
        rests_at(40, -25);
    });
}

TEST_F(StabiliserLoop, LetsTheLensGoWhenItsChipOverheats) {
    const auto overheated = [&](Loop& loop) {
        loop.set(LC_OIS_MODE_REST);
        loop.OisPositionSet(fixed(50), fixed(50));
        run(loop, 100);
        model->overheat();
        // A single sample has to be enough for both halves to fall back and for the event to be
        // reported and counted once.
        run(loop, 1);
        EXPECT_TRUE(loop.oisSafeMode);
        EXPECT_TRUE(loop.apsBackupMode);
        EXPECT_TRUE(loop.tsdReport);
        EXPECT_EQ(loop.tsdCount, 1u);
        // Without drive the lens falls back towards the middle, from about 71 um away (50 on each
        // axis) to less than 10.
        run(loop, 600);
        EXPECT_LT(std::hypot(x(), y()), 10);

        loop.OisStop();
        loop.ApsStop();
        loop.tsdCount = 0;
        // A new capture ends the fall-back. The mode and the target of 50, 50 are still there, so
        // the lens returns without a word from the host.
        start(loop);
        EXPECT_FALSE(loop.oisSafeMode);
        EXPECT_EQ(loop.mode(), LC_OIS_MODE_REST);
        run(loop, 150);
        EXPECT_NEAR(x(), 50, 3);
        EXPECT_NEAR(y(), 50, 3);
    };
    with_bus([&] {
        on_bus({}, overheated);
        on_bus({.controller = 22, .loopController = 22}, overheated);
    });
}

TEST_F(StabiliserLoop, GuessesWhereAHotChipsLensHasFallenThatStaysDark) {
    with_loop({}, [&](Loop& loop) {
        loop.set(LC_OIS_MODE_REST);
        loop.OisPositionSet(fixed(50), fixed(50));
        run(loop, 100);
        model->overheat();
        // Overheating the chip again after each sample keeps it from recovering, so the loop has
        // no drive throughout.
        run(loop, 400, [&](int) { model->overheat(); });
        float toldX = 0, toldY = 0;
        EXPECT_EQ(CLensService::instance->GetLatestXY(0, &toldX, &toldY), 0);
        // The service must tell a place near the true one though the chip is dark; the last place
        // measured before, 50, 50, would be too far off if the lens has fallen.
        EXPECT_LT(std::hypot(x() - toldX, y() - toldY), 10);
    });
}

TEST_F(StabiliserLoop, LearnsWhereGravityLeavesItsLens) {
    with_loop({}, [&](Loop& loop) {
        // A tilt of 30 degrees: half of gravity pulls along x and 0.866 of it along the optical
        // axis, together a length of 1.
        model->set_gravity({0.5, 0, 0.866});
        loop.set(LC_OIS_MODE_STILL);
        const auto still = [](int) { return turned(0, 0); };
        shake(loop, 3000, still);
        // The place that costs no drive is the middle of the next movement.
        loop.set(LC_OIS_MODE_REST);
        run(loop, 1000);
        // The sign is left open; the test asks for the distance along x, and for none along y,
        // where gravity doesn't pull.
        EXPECT_NEAR(std::abs(x()), 20, 3);
        EXPECT_NEAR(y(), 0, 3);
    });
}

TEST_F(StabiliserLoop, TellsTheHostOfItsSamples) {
    with_loop({}, [&](Loop& loop) {
        const auto log = std::make_unique<sCIspMetaDataSharedOis>();
        // The loop holds a bare pointer to a log that dies with this lambda, before the loop does,
        // so it is taken back at the end.
        loop.pOisMetaLog = log.get();
        loop.oisMetaEnable = true;
        loop.set(LC_OIS_MODE_REST);
        loop.OisPositionSet(fixed(100), 0);
        run(loop, 60);
        loop.OisFrameStart();
        run(loop, 500);
        // 560 samples run, and the log tells of 510, the last at index 509. The statistics below
        // count 500, as many as have run since OisFrameStart().
        EXPECT_EQ(log->count, 510);
        EXPECT_NEAR(log->entries[509].position[0] / q8, 100, 3);
        sCIspMetaDataSharedOisStats stats;
        loop.OisStatsFill(stats);
        EXPECT_EQ(stats.radiusCounts[1], 500u);
        EXPECT_NEAR(stats.radiusMax, 100, 3);
        // The lens stands at 100 and the nearest stop is about 20 further, at some 120.
        EXPECT_NEAR(stats.stopDistanceMin, 20, 6);
        EXPECT_LT(stats.errorDeviation, 1);
        float x = 0, y = 0;
        CLensService::instance->GetLatestXY(0, &x, &y);
        EXPECT_NEAR(x, 100, 3);
        loop.pOisMetaLog = nullptr;
    });
}

TEST_F(StabiliserLoop, MeasuresOnRequestHowFastItSettles) {
    with_loop({}, [&](Loop& loop) {
        loop.set(LC_OIS_MODE_STILL);
        // The level attitude comes first, so that the 0.8 degrees are a turn away from it.
        feel(loop, turned(0, 0));
        shake(loop, 100, [](int) { return turned(0.8, 0); });
        loop.OisSettlingRequestSet(true);
        shake(loop, 60, [](int) { return turned(0.8, 0); });
        sCIspMetaDataSharedOisStats stats;
        loop.OisStatsFill(stats);
        // The movement measured is as long as the picture's whole way for 0.8 degrees, although
        // the attitude no longer changes after the request.
        EXPECT_NEAR(stats.settling[1] / q8, focal_length() * std::tan(0.8 * std::numbers::pi / 180),
                    3);
        EXPECT_GT(stats.settling[0], 5u);
        EXPECT_LE(stats.settling[0], 15u);
        // One request was made, so the largest time is also the latest.
        EXPECT_EQ(static_cast<float>(stats.settling[0]), stats.settlingMax[0]);
    });
}

// --- a real hand ---------------------------------------------------------------------------------

TEST_F(StabiliserLoop, SteadiesARealHand) {
    const auto file = chip::read_file(MOTION_RECORDING);
    // Without a readable recording the test runs on a modelled one, and the limits below hold for
    // both.
    const auto recording = file ? chip::Recording::parse(*file) : chip::Recording::modelled();
    // In milliseconds, which are samples here: an exposure, how long a still is held, and the age
    // of an attitude when the loop hears it.
    constexpr int exposure = 67, hold = 2000, late = 10;
    const auto going_on = [&](double time, double seconds) {
        const auto [x, y, z] = recording.at(time).rotation_rate; // degrees a second
        return turned(x * seconds, y * seconds, z * seconds);
    };
    /// By the millisecond, from its beginning on.
    const auto attitudes = [&](double begin) {
        // Turning rates are added up from the identity. The list has hold + 1 entries, so that
        // hand[k] is the attitude after k ms, up to k = hold.
        std::vector<_sQuaternion> all = {{1, 0, 0, 0}};
        for (int k = 1; k <= hold; ++k) {
            const _sQuaternion step = going_on(begin + k * 0.001, 0.001);
            all.push_back(GVSMultiplyQuaternions(&all.back(), &step));
        }
        return all;
    };
    struct Spread {
        double squares = 0;
        int exposures = 0;
        void add(const std::vector<std::pair<double, double>>& places) {
            double x = 0, y = 0, xx = 0, yy = 0;
            for (const auto& [a, b] : places)
                x += a, y += b, xx += a * a, yy += b * b;
            const double n = static_cast<double>(places.size());
            // The variance about the exposure's own middle, for both axes together. Places x = 1
            // and 3 with y = 0 give (10 - 16 / 2) / 2 = 1. A steady offset of the lens drops out,
            // as it shifts a picture without blurring it.
            squares += (xx - x * x / n + yy - y * y / n) / n;
            ++exposures;
        }
        double rms() const { return std::sqrt(squares / exposures / 2); } // along an axis
    } alone, steadied;
    with_loop({}, [&](Loop& loop) {
        for (int i = 0; i < 8; ++i) {
            // Eight pieces of the recording, from 17, 22 and so on to 52 seconds, each 2 seconds
            // long.
            const std::vector<_sQuaternion> hand = attitudes(17 + 5 * i);
            loop.set(LC_OIS_MODE_CENTRED);
            // The lens gets to the middle and the loop hears hand[0], from which way() measures,
            // before the still begins.
            shake(loop, 300, [&](int) { return hand[0]; });
            loop.set(LC_OIS_MODE_STILL);
            std::vector<std::pair<double, double>> before, after;
            run(loop, hold, [&](int k) {
                // A sample takes its time, and comes with a guess of the present.
                if (k % 10 == 0 && k >= late) {
                    // At k = 20 the loop hears hand[10], carried on for 10 ms at the rate of that
                    // moment. The guess misses what the hand changes in between. This is why run()
                    // is used: shake() would hand over the attitude of the present.
                    const _sQuaternion step =
                        going_on(17 + 5 * i + (k - late) * 0.001, late * 0.001);
                    feel(loop, GVSMultiplyQuaternions(&hand[k - late], &step));
                }
                const auto [wantedX, wantedY] = way(hand[k], hand[0]);
                // Beyond 100 um the lens nears its stops and can't be expected to follow. Such
                // places are left out, and the exposure goes on with the next one within reach.
                if (std::hypot(wantedX, wantedY) > 100) return;
                before.emplace_back(wantedX, wantedY);
                after.emplace_back(wantedX - x(), wantedY - y());
                // Just full exposures count. 2000 samples give at most 29 of 67, so the eight
                // holds give at most 232, and what is left over at a hold's end is dropped.
                if (before.size() < exposure) return;
                alone.add(before);
                steadied.add(after);
                before.clear();
                after.clear();
            });
        }
    });
    EXPECT_GT(alone.exposures, 50);
    // Checks the measure itself: the unsteadied hand must spread by about 2 um, or the comparison
    // that follows would mean little.
    EXPECT_NEAR(alone.rms(), 2, 0.2);
    EXPECT_LT(steadied.rms(), alone.rms() / 2);
    std::printf("a far point spreads by %.2f um, steadied by %.2f\n", alone.rms(), steadied.rms());
}

// --- whatever comes ------------------------------------------------------------------------------

TEST_F(StabiliserLoop, SurvivesWhateverAHostSends) {
    with_loop(
        {.controller = 22,
         .loopController = 22,
         .flags = OIS_CAL_STOP_DETECTION | OIS_CAL_DYNAMIC_STOP_BUFFER},
        [&](Loop& loop) {
            loop.esdRecoveryMode = true;
            const auto any = [&] { return static_cast<int>(dice()); };
            // A number from 0 to n - 1. The ranges below decide how often a command gets an
            // unusual value.
            const auto few = [&](std::uint32_t n) {
                return static_cast<std::uint32_t>(dice()) % n;
            };
            const std::function<void()> commands[] = {
                [&] { loop.OisModeSet(eLCOpticalImageStabilizationMode{few(12)}); },
                [&] { loop.OisPositionSet(any(), any()); },
                [&] { loop.OisActuatorSet(static_cast<short>(any()), static_cast<short>(any())); },
                [&] { loop.OisModeSwitchEnter(few(2) != 0 ? 1 : 8); },
                [&] { loop.OisModeSwitchExit(); },
                [&] { loop.OisSelectController(few(28)); },
                [&] { loop.OisInnerLoopSet(few(2) != 0); },
                [&] { loop.OisBoostModeSet(eLCOpticalImageStabilizationBoostMode{few(3)}); },
                [&] { loop.OisOutputDisturbanceSet(any(), any()); },
                [&] { loop.OisInputDisturbanceSet(any(), any()); },
                [&] { loop.OisSettlingRequestSet(true); },
                [&] { loop.OisSetFFWOverride(few(2) != 0); },
                [&] { loop.SetPowerRegOffset(static_cast<std::uint32_t>(any())); },
                [&] { loop.tsdForce = few(10) == 0; },
                [&] {
                    // From -1 to 0.98, so the quaternion is seldom of unit length, and about one
                    // in twenty has NaN for its first part.
                    const auto part = [&] { return few(100) / 50.0 - 1; };
                    feel(loop, {few(20) != 0 ? part() : NAN, part(), part(), part()});
                },
                [&] {
                    loop.OisStop();
                    loop.ApsStop();
                    start(loop);
                },
            };
            // Results are ignored, as a refusal is as good as an acceptance here. Up to three
            // samples follow a command, or none, so commands also meet without the loop having run
            // between them.
            for (int i = 0; i < 600; ++i) {
                commands[few(std::size(commands))]();
                run(loop, static_cast<int>(few(4)));
            }
            // A new capture's first move arrives.
            loop.tsdForce = false;
            loop.OisStop();
            loop.ApsStop();
            loop.tsdCount = 0;
            loop.OisInitParameter();
            loop.OisSelectController(22);
            start(loop);
            loop.set(LC_OIS_MODE_REST);
            loop.OisPositionSet(fixed(40), fixed(-30));
            run(loop, 300);
            EXPECT_NEAR(x(), 40, 3);
            EXPECT_NEAR(y(), -30, 3);
        });
}

} // namespace
} // namespace camera::test
