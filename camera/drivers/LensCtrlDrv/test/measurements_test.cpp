// Lenses measured on the finished device. The model knows what they are like.

#include "camera/common/PooledSemaphore.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/drivers/FOCUS/test/floating_lens.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/test/measured_module.h"
#include "camera/records/devices/sensor.h"

#include <cstring>

namespace camera::test {
namespace {

// The factory's records come from the base; this adds what the tests steer while a bench is
// running: the temperature, and a hook that is called each time the driver reads it.
struct Module : MeasuredModule {
    using MeasuredModule::MeasuredModule;
    // The listener runs before the temperature is returned, so a test can slip motion samples into
    // a measurement that is already under way.
    float SensorTemperatureReadGet() override {
        if (listener) listener();
        return celsius;
    }
    // Only the serial number is written; the other fields of info keep what the caller had in
    // them. The measurements copy this serial into their records, which ties a record to its
    // module.
    void InfoGet(sCImageSensorInfo* info) const override {
        std::strcpy(info->moduleInfo.SerialNumberString, "FWP6143000AB12345");
    }
    float celsius = 25;
    std::function<void()> listener; ///< each measurement reads the temperature first
};

// A Bench holds references to locals of on_bench, so it must not be kept after the body has
// returned.
struct Measurements : FloatingLens {
    struct Bench {
        CLensCtrlDrv& driver;
        Module& module;
        CMotionService& motion;
    };
    // Call this inside with_bus, as measure does; tests that loop over fittings open the bus once
    // around the loop. The lens is taken by value because its first hall sensor is turned to suit
    // the fitting before it is attached.
    void on_bench(unsigned fitting, LensModule lens, const std::function<void(Bench)>& body) {
        SCOPED_TRACE(fittings[fitting].name);
        lens.halls[0].is_reversed = fittings[fitting].is_first_hall_reversed;
        attach(fittings[fitting], lens);
        sOisCalData ois;
        driver->OisCalibrationDataGet(&ois);
        // The services are declared before the driver under test, so they outlive it: locals are
        // destroyed in reverse order. expect_rest asks the lens service through its static
        // instance, not through this variable.
        CLensService lenses("Lenses", nullptr, 0, 0);
        CMotionService motion("Motion", nullptr, 0, 0);
        const PooledSemaphore notify, modeSwitch;
        Module module(bus, *aps, ois);
        CLensCtrlDrv loops("LensDrv0", nullptr, driver.get(), driver.get(), &module, nullptr,
                           {notify, modeSwitch}, 0, 1000, nullptr);
        turn(1);
        body({loops, module, motion});
    }
    void measure(unsigned fitting, const LensModule& lens, const std::function<void(Bench)>& body) {
        with_bus([&] { on_bench(fitting, lens, body); });
    }
    // Checked after a measurement, whether it succeeded or was spoilt: the model's coils carry no
    // current and lens 0 is back in run mode 2.
    void expect_rest() {
        EXPECT_EQ(model->lens().currents(), chip::CoilCurrents{});
        EXPECT_EQ(CLensService::instance->GetApsRunMode(0), 2u);
    }
    // The large component is negative and the others stay at 0.1 and 0.2, so a limit that ignored
    // the sign would never be reached. Gravity lies wholly along z.
    static sMotionDataMeta shaken(float acceleration) {
        sMotionDataMeta it = {};
        it.kind = MOTION_DATA_PROCESSED;
        it.acceleration = {0.1f, -acceleration, 0.2f};
        it.gravity = {0, 0, 1};
        return it;
    }
};

constexpr double noise = 0.5; // counts: 0.2 µm of the focus

TEST_F(Measurements, FindTheResonancesAgain) {
    with_bus([&] {
        for (const unsigned fitting : {1u, 2u, 3u, 4u})
            on_bench(fitting, {.noise = noise}, [&](Bench it) {
                sLCAfIdentCalibration focus = {};
                EXPECT_EQ(it.driver.AfIdentCalibration(focus), 0);
                EXPECT_EQ(focus.flags, 0u);
                // Frequencies and qualities come as fixed point with eight fractional bits: 75 Hz
                // is 19200, and the tolerance of 3 Hz is 768.
                EXPECT_NEAR(focus.resFreqQ8 / q8, 75, 3);
                EXPECT_NEAR(focus.resQQ8 / q8, 6, 1);
                EXPECT_NEAR(focus.sensitivityRatioQ8 / q8, 1, 0.1);
                EXPECT_STREQ(focus.moduleSerial, "FWP6143000AB12345");
                expect_rest();

                sLCGldIdentCalibration sideways = {};
                EXPECT_EQ(it.driver.GldIdentCalibration(sideways), 0);
                EXPECT_EQ(sideways.flags, 0u);
                EXPECT_NEAR(sideways.resFreqXQ8 / q8, 75, 3);
                EXPECT_NEAR(sideways.resFreqYQ8 / q8, 75, 3);
                EXPECT_NEAR(sideways.resQXQ8 / q8, 6, 1);
                EXPECT_NEAR(sideways.resQYQ8 / q8, 6, 1);
                EXPECT_NEAR(sideways.trackingGainXQ8 / q8, 1, 0.1);
                EXPECT_NEAR(sideways.trackingGainYQ8 / q8, 1, 0.1);
                expect_rest();

                // The stabiliser had more current for that, until the next capture.
                eLCOpticalImageStabilizationBoostMode boost{};
                it.driver.OisBoostModeGet(boost);
                EXPECT_EQ(boost, 1u);
                it.driver.Suspend();
                it.driver.OisBoostModeGet(boost);
                EXPECT_EQ(boost, 0u);
            });
    });
}

// The model is changed only after the bench has been built, so the driver still compares with the
// factory's records of the lens as it was. Going from about 75 Hz and quality 6 to 60 Hz and 12
// must raise both shift flags.
TEST_F(Measurements, SayWhatAWornLensHasBecome) {
    measure(3, {.noise = noise}, [&](Bench it) {
        LensModule worn = model->module();
        for (chip::Spring& spring : worn.springs)
            spring = {.hertz = 60, .quality = 12};
        model->set_module(worn);
        sLCAfIdentCalibration focus;
        it.driver.AfIdentCalibration(focus);
        EXPECT_NEAR(focus.resFreqQ8 / q8, 60, 3);
        EXPECT_EQ(focus.flags, LC_CAL_SHIFT_A | LC_CAL_SHIFT_B);

        // One that hardly swings, and one that is stuck: nothing can be measured.
        for (chip::Spring& spring : worn.springs)
            spring = {.hertz = 60, .quality = 0.4};
        // A quality of 0.4 is below one half, so the springs are overdamped: after a step the lens
        // creeps to its place without ringing, and there is no frequency to find.
        model->set_module(worn);
        for (const bool isStuck : {false, true}) {
            if (isStuck) model->hold({0, 0, 85});
            it.driver.AfIdentCalibration(focus);
            // The record still holds 60 Hz from the run before, so a zero here shows that a failed
            // measurement overwrites old results.
            EXPECT_EQ(focus.resFreqQ8, 0) << isStuck;
            EXPECT_EQ(focus.resQQ8, 0);
            EXPECT_EQ(focus.flags, LC_CAL_SHIFT_A | LC_CAL_SHIFT_B);
            sLCGldIdentCalibration sideways;
            it.driver.GldIdentCalibration(sideways);
            EXPECT_EQ(sideways.resFreqXQ8, 0) << isStuck;
            EXPECT_EQ(sideways.resQYQ8, 0);
            EXPECT_EQ(sideways.flags, LC_CAL_SHIFT_A | LC_CAL_SHIFT_B);
        }
    });
}

TEST_F(Measurements, FindTheStopOfTheFocus) {
    with_bus([&] {
        for (const unsigned fitting : {1u, 3u})
            on_bench(fitting, {.noise = noise}, [&](Bench it) {
                // The temporary array lives only until the end of this statement. Its gravity of 1
                // along z is what gravityZQ16 has to show below, as 65536.
                it.motion.AddMotionData(std::array{shaken(1)}.data());
                sLCApsFieldCalibration stop = {};
                EXPECT_EQ(it.driver.ApsFieldCalibration(stop), 0);
                EXPECT_EQ(stop.flags, 0u);
                // Finds the touching point from the model alone, as a check on the driver: the
                // code goes down in steps of 5, is turned into milliamperes, and the loop ends
                // once the lens would rest at or below its lower stop.
                int touches = 0;
                const LensModule& lens = model->module();
                const double codes = model->chip().codes_a_milliampere;
                while (rest(lens, {.focus = touches / codes}, {0, 0, 1}).z > lens.height_stops.low)
                    touches -= 5;
                // The driver's code has to lie 40 to 80 codes beyond the first touch. If the lens
                // touches at -300, endStopDac may be anything from -380 to -340.
                EXPECT_GE(touches - stop.endStopDac, 8 * 5);
                EXPECT_LE(touches - stop.endStopDac, 16 * 5);
                EXPECT_NEAR(stop.endStopPosUncorrected / q8, lens.height_stops.low, 6);
                EXPECT_NEAR(stop.endStopPosNew, stop.endStopPosFactory, 512);
                EXPECT_EQ(stop.fitCount, 3);
                EXPECT_NEAR(stop.neutralEstimateQ8 / q8, lens.lift[0], 3);
                EXPECT_EQ(stop.gravityZQ16, 65536);
                expect_rest();

                // Only when the host hands it back, the next run goes on from here.
                sLCApsFieldCalibration next = {}, foreign = stop;
                it.driver.ApsFieldCalibration(next);
                EXPECT_EQ(next.fitCount, 3);
                // The copy differs from the good record in one character of the serial. Setting it
                // still returns 0, but it must have no effect: the next run counts 3 again,
                // whereas the module's own record takes it to 4.
                foreign.moduleSerial[5] = 'x';
                EXPECT_EQ(it.driver.ApsFieldCalibrationSet(foreign), 0);
                it.driver.ApsFieldCalibration(next);
                EXPECT_EQ(next.fitCount, 3);
                EXPECT_EQ(it.driver.ApsFieldCalibrationSet(stop), 0);
                it.driver.ApsFieldCalibration(next);
                EXPECT_EQ(next.fitCount, 4);

                // A sensor that has shifted is told, also if a start's search has corrected that.
                LensModule shifted = model->module();
                shifted.focus_sensor.shift = 300;
                model->set_module(shifted);
                // bottomEndstop is in steps of 1/256 and the call takes whole units, so 25600
                // would be passed on as 100 + 114 = 214.
                driver->ApsSetZOffsetBottomStop(
                    static_cast<float>(driver->apsControl.bottomEndstop) / 256 + 114);
                it.driver.ApsFieldCalibration(next);
                EXPECT_EQ(next.flags, LC_CAL_SHIFT_B);
            });
    });
}

TEST_F(Measurements, KeepWhatIsKnownWhereNoStopIsFound) {
    measure(3, {.noise = 0}, [&](Bench it) {
        sLCApsFieldCalibration stop = {};
        it.driver.ApsFieldCalibration(stop);
        // Taken after a run with the stop in reach. The failing runs below must leave exactly this
        // offset in place.
        const float known = driver->apsControl.endstopOffset;
        LensModule deeper = model->module();
        // This puts the stop out of the search's reach. In the second pass the lens is held as
        // well, so it does not move at all.
        deeper.height_stops.low = -1000;
        deeper.noise = noise;
        model->set_module(deeper);
        for (const bool isStuck : {false, true}) {
            if (isStuck) model->hold({0, 0, 85});
            it.driver.ApsFieldCalibration(stop);
            EXPECT_EQ(stop.endStopDac, 0) << isStuck;
            EXPECT_EQ(stop.flags, LC_CAL_SHIFT_B);
            EXPECT_EQ(driver->apsControl.endstopOffset, known);
            // A record without a stop is refused with -1, unlike one from another module, which is
            // accepted with 0 and then ignored.
            EXPECT_EQ(it.driver.ApsFieldCalibrationSet(stop), -1);
        }
        sLCApsGldIntrCalibration seen = {};
        // The last pass of the loop left the lens held, so this measurement has nothing to see
        // either and must report zeros with the flag.
        it.driver.ApsGldIntrCalibration(seen);
        EXPECT_EQ(seen.interCoefN[0], 0);
        EXPECT_EQ(seen.flags, LC_CAL_SHIFT_B);
    });
}

TEST_F(Measurements, FindTheStabilisersStops) {
    with_bus([&] {
        for (const unsigned fitting : {1u, 2u, 3u, 4u})
            on_bench(fitting, {.noise = noise}, [&](Bench it) {
                // The chip has lost its power since the last measurement.
                sLCGldIdentCalibration sideways;
                // Run only for the state it leaves behind; its result is not looked at. After the
                // power cycle the driver must set the chip up again and not rely on what it had
                // written before.
                it.driver.GldIdentCalibration(sideways);
                model->set(false);
                model->set(true);
                sLCGldEndStopCalibration stops = {};
                EXPECT_EQ(it.driver.GldEndStopCalibration(stops), 0);
                EXPECT_EQ(stops.flags, 0u);
                EXPECT_NEAR(stops.endStopPX / q8, 120, 4);
                EXPECT_NEAR(stops.endStopNX / q8, -120, 4);
                EXPECT_NEAR(stops.endStopPY / q8, 120, 4);
                EXPECT_NEAR(stops.endStopNY / q8, -120, 4);
                // The shift is compared undivided: 4 * 256 = 1024 is the same tolerance of 4 as
                // above.
                EXPECT_LT(std::abs(stops.endStopShiftPX), 4 * 256);
                expect_rest();
            });
    });
}

TEST_F(Measurements, FindWhatTheFocusSeesOfTheStabiliser) {
    with_bus([&] {
        for (const unsigned fitting : {1u, 3u})
            on_bench(fitting, {.noise = 0}, [&](Bench it) {
                sLCApsGldIntrCalibration seen = {};
                EXPECT_EQ(it.driver.ApsGldIntrCalibration(seen), 0);
                EXPECT_EQ(seen.flags, 0u);
                const auto& lens = model->module().focus_sensor;
                // Coefficients 0 and 2 may be off by a hundred times as much as the others. With
                // limits down to 1e-4, this bench runs without noise.
                constexpr double tolerance[] = {0.01, 1e-4, 0.01, 1e-4, 1e-4};
                for (unsigned i = 0; i < 5; ++i) {
                    EXPECT_NEAR(seen.interCoefN[i], lens.stabiliser[i], tolerance[i]) << i;
                    EXPECT_NEAR(seen.interCoefM[i], lens.stabiliser_at_macro[i], tolerance[i]) << i;
                }
                EXPECT_LT(seen.spreadPass1Q8 / q8, 1);
                EXPECT_LT(seen.spreadPass2Q8 / q8, 1);
                // Both sides are in steps of 1/256. With dualHeightN at 20000 the first pass is
                // expected at 21000, give or take 2560.
                EXPECT_NEAR(seen.heightPass1Q8,
                            1.05 * static_cast<float>(driver->apsControl.dualHeightN), 10 * 256);
                expect_rest();
            });
    });
}

TEST_F(Measurements, EndAtRestWhenTheDeviceIsMoved) {
    measure(3, {.noise = 0}, [&](Bench it) {
        // Takes any measurement as a member pointer with a record of its type. The record is
        // reused from run to run, so it holds real results by the time the spoilt run has to clear
        // it.
        const auto spoilt = [&](auto measurement, auto record) {
            const auto measure_while = [&](float acceleration) {
                const sMotionDataMeta motion = shaken(acceleration), still = shaken(1);
                // The movement is followed at once by a still sample, so a driver that looked only
                // at the latest one would miss it.
                it.module.listener = [&it, motion, still] {
                    it.motion.AddMotionData(&motion);
                    it.motion.AddMotionData(&still);
                };
                // A spoilt measurement also returns 0; only the flags tell the caller that it was
                // moved.
                EXPECT_EQ((it.driver.*measurement)(record), 0);
                it.module.listener = nullptr;
            };
            // This jolt comes before the measurement starts, so it must not count against it.
            // During the run 1.2 is still allowed and 1.21 is too much.
            const sMotionDataMeta put_down = shaken(3);
            it.motion.AddMotionData(&put_down);
            measure_while(1.2f);
            EXPECT_EQ(record.flags & LC_CAL_MOTION, 0u);
            measure_while(1.21f);
            decltype(record) nothing = {};
            nothing.flags = LC_CAL_MOTION;
            // Compares every byte, padding included: after a movement nothing but the flag may be
            // left, not even the serial.
            EXPECT_EQ(std::memcmp(&record, &nothing, sizeof(record)), 0);
            expect_rest();
        };
        spoilt(&CLensCtrlDrv::AfIdentCalibration, sLCAfIdentCalibration{});
        spoilt(&CLensCtrlDrv::GldIdentCalibration, sLCGldIdentCalibration{});
        spoilt(&CLensCtrlDrv::ApsGldIntrCalibration, sLCApsGldIntrCalibration{});
        spoilt(&CLensCtrlDrv::GldEndStopCalibration, sLCGldEndStopCalibration{});
    });
}

TEST_F(Measurements, SayThatTheModuleIsTooColdOrTooHot) {
    measure(3, {.noise = 0}, [&](Bench it) {
        // 65 degrees still passes for both and 65.1 for neither. At -5 only the focus complains,
        // so its lower limit is above that of the stabiliser.
        const struct {
            float celsius;
            bool focus, stabiliser;
        } cases[] = {{-5, true, false}, {65, false, false}, {65.1f, true, true}};
        for (const auto& [celsius, focus, stabiliser] : cases) {
            it.module.celsius = celsius;
            sLCAfIdentCalibration ident;
            sLCGldIdentCalibration sideways;
            it.driver.AfIdentCalibration(ident);
            it.driver.GldIdentCalibration(sideways);
            EXPECT_EQ((ident.flags & LC_CAL_TEMPERATURE) != 0, focus) << celsius;
            EXPECT_EQ((sideways.flags & LC_CAL_TEMPERATURE) != 0, stabiliser) << celsius;
        }
    });
}

} // namespace
} // namespace camera::test
