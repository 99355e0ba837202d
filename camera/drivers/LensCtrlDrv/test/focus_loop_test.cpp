// The focus's loop on a board's bus, judged by where the lens really is.

#include "camera/common/PooledSemaphore.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/devices/test/devices.h"
#include "camera/drivers/FOCUS/test/floating_lens.h"
#include "camera/drivers/FOCUS/transfers.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "camera/records/motion.h"

namespace camera::test {
namespace {

constexpr auto automatic = LC_APS_MODE_AUTO;
constexpr auto closed_loop = LC_APS_MODE_CLOSED_LOOP, by_distance = LC_APS_MODE_DISTANCE;

// Hands the loop a copy of the calibration made in on_bus(), so the data has to be complete before
// this is built.
struct Module : Sensor {
    Module(CSMBusController* bus, const sApsCalData& data) : Sensor(bus), calibration(data) {}
    int ApsCalDataGet(sApsCalData* data) override { return *data = calibration, 0; }
    int GetProjectID() override { return project; }
    sApsCalData calibration;
    int project = 23;
};

// Opens up a few protected members and starts the loop with a known temperature, set before
// ApsInit() runs.
struct Loop : CLensCtrlApsDrv {
    Loop(COisDevice* chip, CImageSensor* sensor)
        : CLensCtrlApsDrv("LensDrv0", nullptr, chip, chip, sensor, 0) {
        temperature = 25;
        sensorTemperatureValid = true;
        ApsInit();
        ApsInitParameter();
    }
    using CLensCtrlApsDrv::apsTarget, CLensCtrlApsDrv::frame, CLensCtrlApsDrv::pApsMetaLog,
        CLensCtrlApsDrv::apsMetaEnable;

    eLCAbsolutePositionSystemMode mode() const {
        eLCAbsolutePositionSystemMode mode;
        ApsModeGet(mode);
        return mode;
    }
    // The place that the loop believes in. height() is the true one, and the difference between
    // them is the error of the sensors.
    double told() const {
        sLCApsPosition position;
        ApsPositionGet(position);
        return position.position / q8;
    }
};

struct FocusLoop : FloatingLens {
    struct Controllers {
        // In these tests 23 names no controller: on_bus() leaves the creep model off for it, and
        // the tests don't close the chip's loop.
        std::uint32_t base = 8, inner = 23, creep = 23;
    };
    // For a single case. Tests with several cases bring the bus up once and call on_bus() for
    // each.
    void with_loop(const Fitting& fitting, const LensModule& lens, Controllers controllers,
                   const std::function<void(Loop&)>& body) {
        with_bus([&] { on_bus(fitting, lens, controllers, body); });
    }
    void on_bus(const Fitting& fitting, const LensModule& lens, Controllers controllers,
                const std::function<void(Loop&)>& body) {
        attach(fitting, lens);
        // The controllers are chosen after attach() and before Module copies the data; later
        // changes to *aps wouldn't reach the loop's sensor.
        aps->ApsControllerVersion = controllers.base;
        aps->ApsControllerVersionIL = controllers.inner;
        aps->ApsControllerVersionParvo = controllers.creep;
        aps->ApsViscoElasticEnable = controllers.creep != 23;
        CLensService service("Lenses", nullptr, 0, 0);
        const PooledSemaphore read;
        // run() waits on this semaphore, which lives as long as on_bus() does, so run() belongs
        // inside the body.
        notify = read;
        driver->ControllerHandleSet(read);
        Module sensor(bus, *aps);
        Loop loop(driver.get(), &sensor);
        turn(1);
        loop.ApsStart(false);
        body(loop);
    }
    /// A millisecond each.
    void run(Loop& loop, int samples, const std::function<void(int)>& after = {}) {
        // Does by hand what the tasks do: ask for a reading, wait for it, run the loop on it, then
        // look whether the chip's loop has settled. The sleep spaces the samples, and `after` sees
        // the state once the sample is complete, with k from 1.
        for (int k = 1; k <= samples; ++k) {
            driver->OisTriggerPositionRead();
            pellum::port::wait(notify, 10);
            loop.I2CEventApsOnly();
            loop.ApsInnerLoopCheckSettle(false);
            pellum::port::sleep(1);
            if (after) after(k);
        }
    }
    double height() { return model->lens().place().z; }
    /// Of an AD5844.
    bool softens_steps() {
        constexpr std::uint8_t address = 0x3C, ringing = 0x12;
        // Reads the chip itself and not the driver's memory of it, so a write that was forgotten
        // shows.
        return focus::read(*bus, address, ringing, 2) != 0;
    }

    struct Course {
        int settled = 0; ///< samples until the lens stays within 2 µm
        double highest = -1000;
    };
    // `settled` moves on with each sample that is too far off. If sample 30 is the last one
    // outside, it is 31; a lens that is off at the end of 150 gives 151, and one that was never
    // off gives 0.
    Course watch(Loop& loop, int samples, double target) {
        Course it;
        run(loop, samples, [&](int k) {
            if (std::abs(height() - target) > 2) it.settled = k + 1;
            it.highest = std::max(it.highest, height());
        });
        return it;
    }

    SEMA notify = 0;
};

TEST_F(FocusLoop, BringsTheLensThereAndHoldsItAgainstGravity) {
    // The same course for two fittings with the driver's own loop, and for one of them with two
    // controllers of the chip as well.
    const std::pair<const Fitting&, Controllers> cases[] = {
        {fittings[1], {8}}, {fittings[3], {8}}, {fittings[3], {8, 16}}, {fittings[3], {8, 21}}};
    with_bus([&] {
        for (const auto& [fitting, controllers] : cases) {
            SCOPED_TRACE(testing::Message() << fitting.name << ", " << controllers.inner);
            on_bus(fitting, {.noise = 0}, controllers, [&](Loop& loop) {
                EXPECT_EQ(loop.ApsModeSet(closed_loop), 0);
                if (controllers.inner != 23) loop.ApsInnerLoopSet(true);
                loop.ApsPositionSet(fixed(100));
                run(loop, 200);
                EXPECT_NEAR(height(), 100, 2);

                // The lens has come to rest at 100, so the limits below are for a step of 100: 40
                // samples to settle, and at most 15 too far.
                loop.ApsPositionSet(fixed(200));
                const Course step = watch(loop, 150, 200);
                EXPECT_LE(step.settled, 40);
                EXPECT_LE(step.highest, 215);

                // Taking the weight away pushes the lens off its place without a new target, so
                // this tests the holding apart from the moving.
                model->set_gravity({0, 0, 0});
                EXPECT_LE(watch(loop, 150, 200).settled, 50);
            });
        }
    });
}

TEST_F(FocusLoop, ClosesTheChipsLoopAgainAfterAnotherModeButNotAfterASleep) {
    with_bus([&] {
        on_bus(fittings[3], {.noise = 0}, {8, 21}, [&](Loop& loop) {
            // Leaves the closed loop for another mode and comes back, then tells whether the
            // chip's loop has closed by itself. ApsInnerLoopSet() isn't called here, so the wish
            // has to be remembered from before.
            const auto closes_after = [&](eLCAbsolutePositionSystemMode mode) {
                loop.ApsModeSet(mode);
                run(loop, 50);
                loop.ApsModeSet(closed_loop);
                run(loop, 200);
                return loop.InnerLoopState() == Loop::INNER_LOOP_CLOSED;
            };
            loop.ApsInnerLoopSet(true);
            // The first round stays in the same mode, which mustn't open the loop for good either.
            for (const auto mode : {closed_loop, LC_APS_MODE_GCOL, LC_APS_MODE_HELD})
                EXPECT_TRUE(closes_after(mode)) << mode;
            loop.ApsModeSet(LC_APS_MODE_GCOL);
            loop.ApsInnerLoopSet(true); // takes the coil's codes for places
            run(loop, 200);
            EXPECT_EQ(loop.InnerLoopState(), Loop::INNER_LOOP_OPEN);
            // A stop with fresh parameters forgets the wish, so the same change of modes now
            // leaves the chip's loop open.
            loop.ApsStop();
            loop.ApsInitParameter();
            loop.ApsStart(false);
            EXPECT_FALSE(closes_after(LC_APS_MODE_GCOL));
        });
    });
}

TEST_F(FocusLoop, FindsByHowMuchItsSensorsHaveShifted) {
    with_bus([&] {
        for (const Fitting* const fitting : {&fittings[1], &fittings[3]})
            on_bus(*fitting, {}, {}, [&](Loop& loop) {
                LensModule lens = model->module();
                // About 39.5 in the sensor's unit. The shift is put in after the loop has its
                // calibration, so the loop can learn of it by measuring alone.
                lens.focus_sensor.shift = 15 / 0.38;
                model->set_module(lens);
                EXPECT_EQ(loop.ApsModeSet(automatic), 0);
                // Time enough for the search, whose result is read afterwards. `done` without a
                // status bit means that it ended without trouble.
                run(loop, 150);
                sLCApsStartupCalStats found;
                loop.ApsStartupCalStatsGet(found);
                EXPECT_EQ(found.done, 1);
                EXPECT_EQ(found.status, 0u);
                for (const double target : {60, 150, 280}) {
                    loop.ApsPositionSet(fixed(target));
                    run(loop, 100);
                    // Both comparisons are needed: with a shift that went unnoticed, the loop
                    // would report the target while the lens stood elsewhere.
                    EXPECT_NEAR(loop.told(), height(), 5);
                    EXPECT_NEAR(height(), target, 5);
                }
                EXPECT_EQ(loop.mode(), closed_loop);
            });
    });
}

TEST_F(FocusLoop, ASearchThatIsCalledOffLeavesTheChipsStepsAsTheyWere) {
    with_loop(fittings[3], {.noise = 0}, {}, [&](Loop& loop) {
        loop.ApsModeSet(automatic);
        // 20 samples end in the middle of the search, while the chip's softened steps are in use.
        run(loop, 20);
        EXPECT_TRUE(softens_steps());
        loop.ApsOffsetCorrModeSet({});
        // One more sample lets the loop carry out the cancelling before the chip is read.
        run(loop, 1);
        EXPECT_FALSE(softens_steps());
    });
}

TEST_F(FocusLoop, LeavesTheLensToTheChipsDampingWhicheverModeItHadBefore) {
    constexpr std::uint32_t creep = 18;
    with_loop(fittings[3], {.noise = 0}, {8, 23, creep}, [&](Loop& loop) {
        // Each of these modes has to switch the softening off, and leaving it has to switch it on
        // again, whatever the mode did to the chip.
        for (const auto mode :
             {closed_loop, LC_APS_MODE_GCOL, LC_APS_MODE_CODE, LC_APS_MODE_HELD}) {
            loop.ApsModeSet(mode);
            run(loop, 10);
            EXPECT_FALSE(softens_steps()) << mode;
            loop.ApsModeSet(LC_APS_MODE_OFF);
            // Read without a sample in between, so the change of mode itself has to write the
            // register.
            EXPECT_TRUE(softens_steps()) << mode;
        }
        loop.ApsModeSet(LC_APS_MODE_HELD);
        loop.ApsActuatorSet(300); // ends that mode
        EXPECT_TRUE(softens_steps());
    });
}

TEST_F(FocusLoop, TellsInWhichPhaseItsSearchHasTakenTooLong) {
    with_bus([&] {
        // The same search with two time limits. With 100 it runs out in an earlier phase, with 300
        // it gets further, and a different bit tells which.
        for (const auto& [timeout, status] : {std::pair(100, 0x4u), {300, 0x10u}})
            on_bus(fittings[3], {}, {}, [&](Loop& loop) {
                loop.ApsModeSet(closed_loop);
                loop.ApsPositionSet(fixed(150));
                // The settings are read first and then changed in three places, so the rest keeps
                // the values that the loop came with.
                sLCApsOffsetEstCal settings;
                loop.ApsOffsetCalParamGet(settings);
                settings.mode = eLCAPSOffsetCorrScheme{2};
                settings.timeout = timeout;
                settings.offsetLimit = fixed(40);
                loop.ApsOffsetCalParamSet(settings);
                run(loop, 500);
                sLCApsStartupCalStats found;
                loop.ApsStartupCalStatsGet(found);
                // The lowest five bits are compared; others may be set without failing the test.
                EXPECT_EQ(found.status & 0x1F, status);
            });
    });
}

TEST_F(FocusLoop, KeepsWhatItHasLearntWhenTheSchemeIsChosenAgain) {
    with_loop(fittings[3], {.noise = 0}, {}, [&](Loop& loop) {
        constexpr eLCAPSOffsetCorrScheme correct_always{2};
        LensModule lens = model->module();
        lens.focus_sensor.shift = 15 / 0.38;
        model->set_module(lens);
        loop.ApsModeSet(closed_loop);
        loop.ApsPositionSet(fixed(150));
        loop.ApsOffsetCorrModeSet(correct_always);
        // Long enough to learn the shift, which the closeness to 150 confirms before the scheme is
        // chosen again.
        run(loop, 600);
        const double before = height();
        EXPECT_NEAR(before, 150, 3);
        loop.ApsOffsetCorrModeSet(correct_always);
        run(loop, 140); // first it looks whether the sensors are sound
        // Compares every sample with the height before and not just the last, so a correction that
        // is dropped and learnt again shows up too. A failed ASSERT leaves the lambda, not the
        // run.
        run(loop, 100, [&](int k) { ASSERT_NEAR(height(), before, 2) << k; });
    });
}

TEST_F(FocusLoop, GoesOnInOpenLoopWithoutItsSensors) {
    with_loop(fittings[3], {}, {}, [&](Loop& loop) {
        LensModule dead = model->module();
        dead.noise = 0;
        // Without these fields the sensors' readings say nothing of where the lens is.
        dead.focus_sensor.coil_field = dead.focus_sensor.sideways_coil_field = {};
        model->set_module(dead);
        // Held in place, the lens can't answer the search's drive, until let_go() below.
        model->hold({0, 0, 120});
        loop.ApsModeSet(automatic);
        run(loop, 120);
        EXPECT_EQ(loop.mode(), LC_APS_MODE_GCOL);
        EXPECT_NE(loop.ApsStatusFlags() & CLensCtrlApsDrv::sensorsSaturated, 0u);
        EXPECT_TRUE(softens_steps()) << "nobody else damps the lens";
        // Asking for the automatic mode again mustn't bring back a loop that has no sensors to
        // work with.
        loop.ApsModeSet(automatic);
        EXPECT_EQ(loop.mode(), LC_APS_MODE_GCOL);
        model->let_go();
        loop.ApsPositionSet(fixed(150));
        run(loop, 300);
        // Without feedback the lens is allowed 5, where the closed loop tests ask for 2.
        EXPECT_NEAR(height(), 150, 5);
    });
}

TEST_F(FocusLoop, DoesNotLookForItsStopWhileItIsShaken) {
    with_loop(fittings[1], {}, {}, [&](Loop& loop) {
        loop.ApsModeSet(automatic);
        sMotionDataMeta shake = {};
        shake.accelerationFlag = 1;
        shake.acceleration = {0, 0, 2.6f};
        // The shaking is reported after every sample, so the search never sees a quiet moment.
        run(loop, 160, [&](int) { loop.ApsMotionDataProcess(&shake); });
        // Both bits have to be set, and the loop falls back to the open one.
        EXPECT_EQ(loop.ApsStatusFlags() & 0xC, 0xCu);
        EXPECT_EQ(loop.mode(), LC_APS_MODE_GCOL);
    });
}

/// Whose magnets the focus's sensors have seen aside.
TEST_F(FocusLoop, ANeighboursStabiliserThatHasStoppedIsInTheMiddle) {
    // A single place of the neighbour, 100 to the side, is recorded with the present time and
    // never renewed. If the loop kept correcting for it, the lens would miss 150 by more than 2.
    with_loop(fittings[1], {.noise = 0}, {}, [&](Loop& loop) {
        _sLenPositionXY last = {};
        last.x = 100, last.y = -100;
        last.ispTimeStamp = IspTimeCodeGet();
        CLensService::instance->AddLenXYPos(0, &last);
        loop.ApsModeSet(closed_loop);
        loop.ApsPositionSet(fixed(150));
        run(loop, 200);
        EXPECT_NEAR(height(), 150, 2);
    });
}

TEST_F(FocusLoop, StaysInOpenLoopWithAModuleThatNamesNoController) {
    with_loop(fittings[1], {}, {23}, [&](Loop& loop) {
        // Modes that need a controller are turned into the open loop at once, without a sample,
        // and moves still arrive there.
        for (const auto mode : {automatic, closed_loop, by_distance}) {
            loop.ApsModeSet(mode);
            EXPECT_EQ(loop.mode(), LC_APS_MODE_GCOL);
        }
        loop.ApsPositionSet(fixed(200));
        run(loop, 400);
        EXPECT_NEAR(height(), 200, 5);
    });
}

TEST_F(FocusLoop, RefusesWhatAHostCannotMean) {
    with_loop(fittings[1], {}, {}, [&](Loop& loop) {
        EXPECT_EQ(loop.ApsModeSet(LC_APS_MODE_TOT), -1);
        EXPECT_EQ(loop.ApsAutoModeUpdate(0xFFFFFFFF), -1);
        loop.ApsModeSet(by_distance);
        EXPECT_EQ(loop.ApsDistanceSet(300 << 8), 0);
        // Remembers the target of the one distance that was accepted, to show that the refused
        // ones leave it alone.
        const std::int32_t target = loop.apsTarget;
        // Distances are in 1/256, so 255 is just under 1 and the largest value refused here.
        // INT32_MIN is there because it has no positive counterpart.
        for (const std::int32_t distance : {255, 0, -1000, INT32_MIN})
            EXPECT_EQ(loop.ApsDistanceSet(distance), -1);
        run(loop, 5);
        EXPECT_EQ(loop.apsTarget, target);
        // A target that is too high is limited, not refused: 300'000 becomes 256'000, which is
        // 1000 in 1/256.
        loop.ApsPositionSet(300'000);
        EXPECT_EQ(loop.apsTarget, 256'000);

        // The length has to be exactly right: 53 bytes are refused, as is a null pointer with the
        // right length.
        const std::vector<std::uint8_t> info(54, 1);
        EXPECT_EQ(loop.ApsReCalSet(info.data(), 53), -1);
        EXPECT_EQ(loop.ApsReCalSet(nullptr, 54), -1);
        EXPECT_EQ(loop.ApsReCalSet(info.data(), 54), 0);
    });
}

TEST_F(FocusLoop, FocusesOnFractionsOfACentimetre) {
    with_loop(fittings[1], {}, {}, [&](Loop& loop) {
        // Sets the distance and then the mode, and demands the same target after two samples. A
        // loop that computed it in two different ways would move here.
        const auto target = [&](double centimetres) {
            EXPECT_EQ(loop.ApsDistanceSet(fixed(centimetres)), 0);
            const std::int32_t chosen = loop.apsTarget;
            loop.ApsModeSet(by_distance);
            run(loop, 2);
            EXPECT_EQ(loop.apsTarget, chosen);
            return chosen / q8;
        };
        // If the fraction were cut off, 10.9 would count as 10 and both targets would be equal.
        // The nearer object needs the higher lens.
        EXPECT_GT(target(10), target(10.9) + 10);
    });
}

TEST_F(FocusLoop, HoldsItsLensWhenAnotherArchitectureTakesOver) {
    with_loop(fittings[3], {.noise = 0}, {8, 21}, [&](Loop& loop) {
        loop.ApsModeSet(closed_loop);
        loop.ApsInnerLoopSet(true);
        // Two moves with the chip's loop switched on bring the lens to a steady 200 before
        // anything is changed.
        for (const double target : {100, 200}) {
            loop.ApsPositionSet(fixed(target));
            run(loop, 300);
        }
        // Goes through two other architectures and ends with 1. The largest deviation over all 200
        // samples counts, so a jump at the handover fails even if the lens comes back.
        for (const unsigned architecture : {2, 3, 1}) {
            loop.ApsControlArchSet(architecture);
            double most = 0;
            run(loop, 200, [&](int) { most = std::max(most, std::abs(height() - 200)); });
            EXPECT_LT(most, 5) << architecture;
        }
    });
}

TEST_F(FocusLoop, TakesTheLimitsOfItsSearchInEitherOrder) {
    with_loop(fittings[1], {}, {}, [&](Loop& loop) {
        // Returns the ends as the chip's driver has them, top first, whichever order the limits
        // were given in.
        const auto ends = [&](std::uint32_t one, std::uint32_t other) {
            EXPECT_EQ(loop.AFSearchLimitsSet(one, other), 0);
            int top = 0, bottom = 0;
            driver->APSGetLinearEnds(&top, &bottom);
            return std::pair(top, bottom);
        };
        EXPECT_EQ(ends(fixed(100), fixed(180)), std::pair(fixed(180), fixed(100)));
        EXPECT_EQ(ends(fixed(190), fixed(90)), std::pair(fixed(190), fixed(90)));
    });
}

TEST_F(FocusLoop, WritesDownNoMoreThanAFrameHolds) {
    with_loop(fittings[1], {}, {}, [&](Loop& loop) {
        const auto log = std::make_unique<sCIspMetaDataSharedAps>();
        // The log is attached before it is enabled, so the loop has somewhere to write when it
        // first looks.
        loop.pApsMetaLog = log.get();
        loop.apsMetaEnable = true;
        loop.ApsModeSet(closed_loop);
        loop.ApsPositionSet(fixed(123));
        // Two samples more than the log holds. It stops at 510, with entry 509 as the last, while
        // the count of positions in the frame goes on to 512.
        run(loop, 512);
        EXPECT_EQ(log->count, 510);
        EXPECT_EQ(log->entries[509].target, fixed(123));
        EXPECT_EQ(loop.frame.position.count, 512u);
        // Strictly rising times show that no sample was written down twice.
        for (unsigned i = 1; i < log->count; ++i)
            EXPECT_GT(log->entries[i].timeCode.value(), log->entries[i - 1].timeCode.value());
    });
}

TEST_F(FocusLoop, SurvivesWhateverAHostSends) {
    with_loop(fittings[3], {}, {8, 21}, [&](Loop& loop) {
        const auto any = [&] { return static_cast<std::uint32_t>(dice()); };
        // The remainders give small numbers for modes, schemes and controllers, so the commands
        // often hit ones that exist and don't stop at the first check.
        const auto few = [&](std::uint32_t n) { return any() % n; };
        const std::function<void()> commands[] = {
            [&] { loop.ApsModeSet(eLCAbsolutePositionSystemMode{few(12)}); },
            [&] { loop.ApsAutoModeUpdate(few(12)); },
            [&] { loop.ApsPositionSet(static_cast<int>(any())); },
            [&] { loop.ApsDistanceSet(static_cast<int>(any())); },
            [&] { loop.ApsActuatorSet(static_cast<short>(any())); },
            [&] { loop.ApsOffsetCorrModeSet(eLCAPSOffsetCorrScheme{few(7)}); },
            [&] { loop.ApsInnerLoopSet(few(2) != 0); },
            [&] { loop.ApsSelectController(few(25)); },
            [&] { loop.ApsControlArchSet(any()); },
            [&] { loop.ApsILGainSetManual(any()); },
            [&] { loop.ApsOutputDisturbanceSet(static_cast<int>(any())); },
            [&] { loop.ApsInputDisturbanceSet(static_cast<int>(any())); },
            [&] { loop.ApsOffsetForceBackupMode(few(2) != 0); },
            [&] { loop.EnableOffsetCorrection(few(2) != 0); },
            [&] { loop.ApsFocusOffsetOverwrite(static_cast<int>(any()), few(2) != 0); },
            [&] {
                sLCApsOffsetEstCal settings;
                // Fills the settings byte by byte, so limits, times and modes take values that no
                // host would combine.
                std::ranges::generate(
                    std::span(reinterpret_cast<std::uint8_t*>(&settings), sizeof(settings)),
                    [&] { return static_cast<std::uint8_t>(any()); });
                loop.ApsOffsetCalParamSet(settings);
            },
            [&] {
                std::array<std::uint8_t, 54> info;
                std::ranges::generate(info, [&] { return static_cast<std::uint8_t>(any() % 9); });
                loop.ApsReCalSet(info.data(), info.size());
            },
            [&] {
                loop.ApsStop();
                loop.ApsStart(few(2) != 0);
            },
        };
        // Between two commands there are 0 to 3 samples, so a command often meets a loop that is
        // still busy with the one before.
        for (int i = 0; i < 600; ++i) {
            commands[few(std::size(commands))]();
            run(loop, static_cast<int>(few(4)));
        }
        // With what the factory knew, a new capture's first move arrives.
        driver->apsControl = {};
        // Undoes what the commands may have left, in layers: the architecture, the chip driver's
        // calibration, the mode, and then the parameters between a stop and a start. A setting
        // that survives all this would show as a lens that misses 180.
        loop.ApsControlArchSet(1);
        driver->APSCalibrationDataSet(aps.get());
        loop.ApsModeSet(eLCAbsolutePositionSystemMode{0});
        loop.ApsStop();
        loop.ApsInitParameter();
        loop.ApsStart(false);
        loop.ApsModeSet(closed_loop);
        loop.ApsPositionSet(fixed(180));
        run(loop, 400);
        // The true height is judged, and the message adds what the loop believed and which mode it
        // was in, to tell a wrong sensor from a wrong state.
        EXPECT_NEAR(height(), 180, 5) << "told " << loop.told() << ", mode " << loop.mode()
                                      << ", inner loop " << loop.InnerLoopState();
    });
}

} // namespace
} // namespace camera::test
