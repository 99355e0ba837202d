// The whole driver of a lens with position sensors, on a board's bus.

#include "camera/common/PooledSemaphore.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/devices/test/devices.h"
#include "camera/drivers/FOCUS/test/floating_lens.h"
#include "camera/drivers/FOCUS/transfers.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/edge.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/metadata.h"
#include "camera/records/motion.h"
#include "camera/wire/properties.h"

namespace camera::test {
namespace {

constexpr auto closed_loop = LC_APS_MODE_CLOSED_LOOP;
// Commands written to script_property. Reading the property back gives 1 while a script is under
// way and 0 once it is through, stopped or had nothing to run.
enum : std::uint32_t { script_property = 0x0730, clean = 0, run_script = 1, stop_script = 2 };

// A sensor whose memory is two plain structs. What a test writes into calibration is what the next
// ApsCalDataGet hands out, so a module can be changed under a running driver.
struct Module : Sensor {
    // The default initialiser has already zeroed stabiliser when this body runs, so what the lens
    // fills in here isn't overwritten.
    Module(CSMBusController* bus, const sApsCalData& data, COisDevice& lens)
        : Sensor(bus), calibration(data) {
        lens.OisCalibrationDataGet(&stabiliser);
    }
    // The comma operator copies first and then yields 0, the value for success.
    int ApsCalDataGet(sApsCalData* data) override { return *data = calibration, 0; }
    int OisCalDataGet(sOisCalData* data) override { return *data = stabiliser, 0; }
    float SensorTemperatureReadGet() override { return 25; }
    sApsCalData calibration;
    sOisCalData stabiliser = {};
};

/// A host's block with the lens's sections.
struct Block {
    // The order matters: the size depends on which sections are enabled, and the directory can be
    // written only once words has its storage. The layout counts bytes and words holds four of
    // them apiece, hence the division.
    Block() {
        HostLayout layout;
        for (const auto section :
             {CISP_META_DATA_OIS, CISP_META_DATA_APS, CISP_META_DATA_MOTION_STATS,
              CISP_META_DATA_APS_STATS, CISP_META_DATA_OIS_STATS, CISP_META_DATA_APS_REDUCED})
            layout.enable(section, true);
        words.resize(layout.size() / 4);
        layout.write_directory(*host().header());
    }
    // A view that owns nothing. It points into words, so it is stale as soon as the block is
    // assigned anew, and so is a reference from get().
    HostBlock host() { return {words.data(), words.size() * 4}; }
    template <typename Section>
    Section& get() {
        // Dereferenced unchecked, so Section must be one that the block has. The reference stays
        // good across updates, which write in place; the tests take it once and read it again
        // after later frames.
        return *host().section<Section>();
    }
    std::vector<std::uint32_t> words;
};

// The fixture puts the whole driver on the bus of FloatingLens. Tests drive it by hand: nothing
// ticks unless run() is called, and the true place of the lens comes from the model, not from what
// the driver reports.
struct LensDriver : FloatingLens {
    struct Channel {
        // Dereferences the fixture's aps and driver, so attach() has to come first. The
        // calibration is copied at this point; a test that wants another one must change aps
        // before it makes the channel or write to sensor.calibration afterwards.
        Channel(LensDriver& test)
            : sensor(test.bus, *test.aps, *test.driver),
              loops("LensDrv0", nullptr, test.driver.get(), test.driver.get(), &sensor, nullptr,
                    {notify, modeSwitch}, 0, 1000, nullptr) {
            loops.EnableApsMetaData(true);
            loops.EnableApsReducedMetaData(true);
            loops.EnableStatsMetaData(true);
            loops.EnableOisMetaData(true);
            loops.TemperatureReadout();
            loops.Start(false);
        }

        // Declaration order is lifetime order: loops comes last, so it is built after the service,
        // the semaphores and the sensor that it works with, and is destroyed before them.
        CLensService service{"Lenses", nullptr, 0, 0};
        PooledSemaphore notify, modeSwitch, timer;
        Module sensor;
        CLensCtrlDrv loops;
    };
    // Attaches a lens without noise, so that tolerances can be narrow. The channel lives within
    // with_bus and is therefore gone before the bus is.
    void with_channel(const std::function<void(Channel&)>& body) {
        with_bus([&] {
            attach(fittings[3], {.noise = 0});
            Channel it(*this);
            turn(1);
            body(it);
        });
    }
    /// Ticks, as the lens controller gives them.
    void run(Channel& it, int milliseconds) {
        for (; milliseconds > 0; --milliseconds) {
            // TimerEvent comes first, since it is what sets off the transfer whose end is
            // signalled through notify.
            it.loops.TimerEvent();
            // The wait is bounded: if the chip doesn't answer, the tick passes without an I2CEvent
            // and the next one can try again.
            if (pellum::port::wait(it.notify, 1) == PELLUM_OK) it.loops.I2CEvent();
            pellum::port::sleep(1);
        }
    }
    // One frame is 38 ticks, of which the last 5 lie after the end that is reported to the host.
    // Their samples stay behind for the next call, so a first frame yields 33 and a later one 5 +
    // 33 = 38.
    void frame(Channel& it, Block& block) {
        it.loops.ProcessRVSync();
        run(it, 33);
        const std::uint64_t end = IspTimeCodeGet();
        run(it, 5); // of the next frame
        it.loops.ProcessFVSync();
        it.loops.UpdateHostMetaData(block.host(), end);
    }
    // Where the model's lens really is, in the unit of the driver's positions once these are
    // divided by q8.
    double height() { return model->lens().place().z; }
};

TEST_F(LensDriver, GivesEachFrameItsSamples) {
    with_channel([&](Channel& it) {
        EXPECT_EQ(it.loops.ApsModeSet(closed_loop), 0);
        it.loops.MoveToPosition(128, 0, false);
        run(it, 100);
        Block block;
        // Takes away the samples gathered while the lens settled, so that the count below begins
        // with an empty log. Its last time stamp is the lower bound for the first frame.
        it.loops.UpdateHostMetaData(block.host(), IspTimeCodeGet());
        const auto& log = block.get<sCIspMetaDataSharedAps>();
        // Needs a count above 0, or the index would wrap around; the 100 ticks before provide the
        // samples.
        std::uint64_t last = log.entries[log.count - 1].timeCode.value();
        unsigned samples = 0;
        for (int i = 0; i < 5; ++i) {
            frame(it, block);
            samples += log.count;
            for (unsigned k = 0; k < log.count; ++k) {
                // Strictly greater, also across the border between two frames: no sample is handed
                // over twice or out of order.
                EXPECT_GT(log.entries[k].timeCode.value(), last);
                last = log.entries[k].timeCode.value();
            }
            EXPECT_EQ(block.get<sCIspMetaDataSharedApsReduced>().count, log.count);
        }
        // 33 from the first frame and 38 from the four after it make 185.
        EXPECT_EQ(samples, 4 * 38 + 33u); // the last frame's end isn't handed over yet
        EXPECT_EQ(log.version, 5);
        const auto& stats = block.get<sCIspMetaDataSharedApsStats>();
        EXPECT_EQ(stats.isClosedLoop, 1);
        EXPECT_NEAR(stats.positionMean, height(), 1);
        EXPECT_LT(stats.positionDeviation, 1);
        const auto& input = block.get<sCIspMetaDataSharedInput>();
        EXPECT_NEAR(input.lensApsPosition / q8, height(), 1);
        EXPECT_EQ(input.lensApsRunMode, closed_loop);

        // A block with an earlier frame's samples.
        it.loops.UpdateHostMetaData(block.host(), 1);
        // Time 1 is before any sample was taken, so none qualifies. The count must be overwritten
        // with 0, or the host would take the old entries for new ones.
        EXPECT_EQ(log.count, 0);
        EXPECT_EQ(it.loops.UpdateHostMetaData({}, 1), 1);

        Block copy;
        // Fills the block again after the empty update, since a copy of no samples would prove
        // little.
        frame(it, block);
        EXPECT_EQ(it.loops.CopyHostMetaData(copy.host(), block.host()), 0);
        EXPECT_EQ(copy.get<sCIspMetaDataSharedAps>().count, log.count);
        EXPECT_EQ(copy.get<sCIspMetaDataSharedInput>().lensApsPosition, input.lensApsPosition);

        // What nobody has taken before a stop isn't the next capture's.
        run(it, 600);
        it.loops.Stop();
        // Read after Stop has returned, so anything measured before the stop has an earlier stamp
        // than this.
        const std::uint64_t stop = IspTimeCodeGet();
        it.loops.Start(false);
        frame(it, block);
        ASSERT_NE(log.count, 0);
        EXPECT_GT(log.entries[0].timeCode.value(), stop);

        // Nor is the lens where a loop has held it, which is off by now.
        float x = 0, y = 0;
        sApsPositionSample place;
        // Whether the service can tell the sideways place and the height, in that order. The
        // getters return 0 when they have a value. The pair goes from both known, to height
        // unknown once the loop is off, to neither after a stop and start.
        const auto known = [&] {
            return std::pair(it.service.GetLatestXY(0, &x, &y) == 0,
                             it.service.GetLatestApsPos(0, &place) == 0);
        };
        EXPECT_EQ(known(), std::pair(true, true));
        it.loops.ApsModeSet(LC_APS_MODE_OFF);
        run(it, 50);
        EXPECT_EQ(known(), std::pair(true, false)) << "the coils may still hold it sideways";
        it.loops.Stop();
        it.loops.Start(false);
        run(it, 50);
        EXPECT_EQ(known(), std::pair(false, false));
    });
}

TEST_F(LensDriver, TellsHowTheDeviceIsHeld) {
    with_channel([&](Channel& it) {
        Block block;
        // The axis with the largest share of gravity and its sign choose the orientation: -x gives
        // 2, +x 4, -y 1, +y 3, +z 5 and -z 6. In the first row x and y pull equally, so there is
        // no answer and it stays 0.
        const struct {
            _sVector3d gravity;
            std::uint32_t orientation;
        } holds[] = {{{0.5f, -0.5f, 0.2f}, 0}, {{-0.9f, 0.1f, 0.2f}, 2}, {{0.9f, 0.1f, 0.2f}, 4},
                     {{0.1f, -0.9f, 0.2f}, 1}, {{0.1f, 0.9f, 0.2f}, 3},  {{0, 0, 1}, 5},
                     {{0, 0, -1}, 6}};
        for (const auto& [gravity, orientation] : holds) {
            sMotionDataMeta motion = {};
            motion.kind = MOTION_DATA_PROCESSED;
            motion.sampleTag = 4;
            // Earlier than the 10 given to UpdateHostMetaData, so the sample belongs to the frame
            // that is handed over.
            motion.ispTimeStamp = 7;
            motion.gravity = gravity;
            motion.acceleration = {0, 0, 1};
            motion.accelerationFlag = 1;
            it.loops.NewFrame(nullptr);
            it.loops.ProcessRVSync();
            it.loops.MotionDataProcess(&motion, true, false);
            it.loops.ProcessFVSync();
            it.loops.UpdateHostMetaData(block.host(), 10);
            EXPECT_EQ(block.get<sCIspMetaDataSharedMotionStats>().orientation, orientation);
        }
        const auto& samples = block.get<sCIspMetaDataSharedOis>();
        // Seven holds have been reported by now, yet the log has a single sample: an update takes
        // what is there and leaves nothing to pile up.
        ASSERT_EQ(samples.motionCount, 1);
        // The last hold's z of -1 in fixed point with 16 fraction bits: -1 * 65536.
        EXPECT_EQ(samples.motion[0].moved.gravity[2], -65536);
        // A reference into the block, so the later checks see what the updates in between have
        // written.
        const auto& status = block.get<sCIspMetaDataSharedInput>().lensMotionStatus;
        EXPECT_EQ(status, 4u | 8);

        sMotionDataMeta raw = {};
        raw.kind = MOTION_DATA_RAW;
        raw.ispTimeStamp = 8;
        it.loops.NewFrame(nullptr);
        it.loops.ProcessRVSync();
        it.loops.MotionDataProcess(&raw, true, false);
        it.loops.ProcessFVSync();
        it.loops.UpdateHostMetaData(block.host(), 10);
        EXPECT_EQ(status, 0u) << "there is motion, if unprocessed";

        // A knock while it rested is no part of the next frame.
        sMotionDataMeta motion = {};
        motion.kind = MOTION_DATA_PROCESSED;
        motion.accelerationFlag = 1;
        motion.sampleTag = 4;
        motion.gravity = {0, 1, 0};
        motion.acceleration = {0, 3, 0};
        // This sample arrives between Stop and Start. Had it been counted, the maximum below would
        // be 3 instead of 1, and its gravity along y would compete with the x of the sample that
        // follows the start.
        it.loops.Stop();
        it.loops.MotionDataProcess(&motion, true, false);
        it.loops.Start(false);
        motion.sampleTag = 0;
        motion.gravity = motion.acceleration = {1, 0, 0};
        it.loops.MotionDataProcess(&motion, true, false);
        it.loops.ProcessFVSync();
        it.loops.UpdateHostMetaData(block.host(), 10);
        const auto& stats = block.get<sCIspMetaDataSharedMotionStats>();
        EXPECT_EQ(stats.orientation, 4u);
        EXPECT_EQ(stats.accelerationMax, 1);
        EXPECT_EQ(status, 0u);
    });
}

TEST_F(LensDriver, AsksAgainForAMeasurementThatDoesNotCome) {
    with_channel([&](Channel& it) {
        it.loops.ApsModeSet(closed_loop);
        run(it, 50);
        // The loop is in the middle of measuring when the power goes, so an answer it waits for
        // never arrives. If it kept waiting, the move below would leave the lens where it is.
        model->set(false); // without power nobody answers
        run(it, 20);
        model->set(true);
        it.loops.ProcessRVSync();
        it.loops.ProcessFVSync();
        it.loops.Start(false);
        it.loops.MoveToPosition(200, 0, false);
        run(it, 200);
        int top = 0, bottom = 0;
        driver->APSGetLinearEnds(&top, &bottom);
        // Codes run linearly from the bottom end at 0 to the top end at 255, so 200 lies at 200 /
        // 255, or about 78 %, of the way up. The ends are in steps of 1 / q8.
        EXPECT_NEAR(height(), (bottom + (top - bottom) * 200.0 / 255) / q8, 3);
    });
}

TEST_F(LensDriver, AStillThatIsOrderedDuringAnotherIsHeldSteadyToo) {
    with_channel([&](Channel& it) {
        // Tells the driver, through the last frame's metadata, that a mode switch has taken place,
        // lets one more frame begin, and returns the mode that is then in force.
        const auto mode_after_still = [&] {
            const auto last = std::make_unique<sMetaData>();
            last->lens.oisModeSwitch = 1;
            it.loops.NewFrame(last.get());
            it.loops.NewFrame(nullptr);
            eLCOpticalImageStabilizationMode mode;
            it.loops.OisModeGet(mode);
            return mode;
        };
        it.loops.OisModeSet(LC_OIS_MODE_REST);
        // Both orders arrive before the first still is over. The first report must leave the mode
        // at still for the second picture; the next one must return to rest, the mode from before
        // both orders, and not to the still mode that the second order found.
        for (int order = 0; order < 2; ++order)
            it.loops.PropertyAccess(property::still_mode, LC_OIS_MODE_STILL, true);
        EXPECT_EQ(mode_after_still(), LC_OIS_MODE_STILL);
        EXPECT_EQ(mode_after_still(), LC_OIS_MODE_REST);
    });
}

TEST_F(LensDriver, AnOffsetThatTheHostHasSetCountsUntilItsSleep) {
    with_channel([&](Channel& it) {
        const auto measured = [&] {
            run(it, 100);
            sLCApsPosition position;
            it.loops.ApsPositionGet(position);
            return position.position / q8;
        };
        it.loops.ApsModeSet(LC_APS_MODE_GCOL);
        const double before = measured();
        // Written straight into the driver's state, as a host's setting would be. It is subtracted
        // from the measured place while the lens itself stays put, so the reading drops by 20.
        driver->apsControl.offsetEstimateExtra = 20;
        EXPECT_NEAR(measured(), before - 20, 3);
        it.loops.Suspend();
        it.loops.ApsModeSet(LC_APS_MODE_GCOL);
        // Compared with the true height this time: after Suspend the 20 no longer counts.
        EXPECT_NEAR(measured(), height(), 3);
    });
}

TEST_F(LensDriver, AScriptChangesOneSampleALine) {
    with_channel([&](Channel& it) {
        const auto load = [&](std::string_view text, bool append = false) {
            return it.loops.AFTestScriptSet(text.data(), text.size(), append);
        };
        it.loops.ApsModeSet(closed_loop);
        run(it, 60);
        Block block;
        EXPECT_EQ(load(""), -5);
        // Of the seven lines, counting the one appended next, three set a target: 100.5, 101
        // (written "+-101") and 102.5 (from "102.5.9", read up to its second point). The lines
        // with # and /, the blank one and the lone 5 add none.
        EXPECT_EQ(load("# places\r\n1 0 0 100.5\n/ 1 0 0 1\n1 -1000 -1000 +-101\n\n5\n"), 0);
        EXPECT_EQ(load("1 -1000 -1000 102.5.9", true), 0); // whose end lacks

        frame(it, block);
        it.loops.PropertyAccess(script_property, run_script, true);
        // Loading is refused with -2 during a run, and the clean that follows doesn't end the run
        // either: the property still reads 1.
        EXPECT_EQ(load("1 0 0 7"), -2);
        it.loops.PropertyAccess(script_property, clean, true);
        EXPECT_EQ(it.loops.PropertyAccess(script_property, 0, false), 1u);
        run(it, 5);
        EXPECT_EQ(it.loops.PropertyAccess(script_property, 0, false), 0u);
        it.loops.UpdateHostMetaData(block.host(), IspTimeCodeGet());
        const auto& log = block.get<sCIspMetaDataSharedAps>();
        // Runs of equal targets are folded into one. The log may begin with samples from before
        // the script, which is why only the last three are compared.
        std::vector<double> targets;
        for (unsigned k = 0; k < log.count; ++k)
            if (targets.empty() || targets.back() != log.entries[k].target / q8)
                targets.push_back(log.entries[k].target / q8);
        ASSERT_GE(targets.size(), 3u);
        EXPECT_THAT(std::vector(targets.end() - 3, targets.end()),
                    testing::ElementsAre(100.5, 101, 102.5));

        // Its start after a stop goes on; one without commands never runs.
        it.loops.PropertyAccess(script_property, run_script, true);
        run(it, 1);
        // Stop has to precede clean, which has no effect on a script that is running. With the
        // commands gone, the run that follows has nothing to start and the property reads 0.
        it.loops.PropertyAccess(script_property, stop_script, true);
        it.loops.PropertyAccess(script_property, clean, true);
        it.loops.PropertyAccess(script_property, run_script, true);
        EXPECT_EQ(it.loops.PropertyAccess(script_property, 0, false), 0u);
    });
}

TEST_F(LensDriver, AfterASleepTheChipDampsItsLensAgain) {
    with_channel([&](Channel& it) {
        // Asks the chip itself over the bus, not the driver, which might remember a setting that
        // the chip has lost. The chip damps steps until the closed loop takes that over, and must
        // do so again after the sleep.
        const auto softens_steps = [&] {
            constexpr std::uint8_t address = 0x3C, ringing = 0x12;
            return focus::read(*bus, address, ringing, 2) != 0;
        };
        EXPECT_TRUE(softens_steps());
        it.loops.ApsModeSet(closed_loop);
        run(it, 50);
        EXPECT_FALSE(softens_steps());
        it.loops.Stop();
        it.loops.Suspend();
        it.loops.Start(false);
        EXPECT_TRUE(softens_steps());
    });
}

TEST_F(LensDriver, MovesByCodesIfItsModulesMemoryIsBlank) {
    with_bus([&] {
        attach(fittings[3], {.noise = 0});
        *aps = {};
        // Made by hand and not through with_channel, because the calibration has to be blank
        // before the channel copies it.
        Channel it(*this);
        it.loops.ApsModeSet(LC_APS_MODE_AUTO);
        run(it, 50);
        const double before = height();
        it.loops.MoveToPosition(200, 0, false);
        run(it, 200);
        // Without calibration no exact height follows from a code, so the check is just that a
        // higher code moves the lens up a good way.
        EXPECT_GT(height(), before + 50);
    });
}

TEST_F(LensDriver, WhatAClientForcesUponTheChipEndsWithItsSession) {
    using Session = std::function<void(Channel&)>;
    // What a client may leave behind. The first entry does nothing and must stay first: its
    // outcome is the measure for the others.
    const std::pair<const char*, Session> sessions[] = {
        {"nothing", [](Channel&) {}},
        {"a loop that damps the lens itself",
         [&](Channel& it) { it.loops.ApsModeSet(closed_loop), run(it, 50); }},
        {"no damping", [](Channel& it) { it.loops.EnableAFRingingControlSet(0); }},
        {"other pulses", [](Channel& it) { it.loops.PWMModeset(1, 1); }},
        {"codes beyond the calibration's",
         [&](Channel&) { driver->FocusDACLimitingEnable(false); }},
        {"the coils' full current",
         [](Channel& it) { it.loops.OisBoostModeSet(eLCOpticalImageStabilizationBoostMode{1}); }},
        {"a silent memory", [&](Channel&) { driver->ApsEnabledSet(0); }},
        {"learned stops", [&](Channel&) { driver->setEndStopClampFlag(2); }},
    };
    // The two chips differ in bus address and in the register for damping; the focus coil's code
    // is at 0x06 in both.
    struct {
        const Fitting& fitting;
        std::uint8_t address, damping;
    } const chips[] = {{fittings[0], 0x1C, 0x0F}, {fittings[3], 0x3C, 0x12}};
    with_bus([&] {
        for (const auto& [fitting, address, damping] : chips) {
            attach(fitting, fitting.lens());
            std::vector<int> usual;
            for (const auto& [what, session] : sessions) {
                {
                    // The scope ends this channel before the next is made. The driver object
                    // outlives both, so a setting that it keeps would show up in the next session.
                    Channel it(*this);
                    session(it);
                    it.loops.Stop();
                }
                Channel next(*this);
                turn(0);
                // Extreme requests bring the limits to light: a large sideways drive shows in the
                // saturation flag whether the current is limited, and position 0 shows in the code
                // register where the calibration's range begins.
                next.loops.OisActuatorSet(1000, 0);
                next.loops.MoveToPosition(0, 0, false);
                std::vector<int> chip = {driver->HasAps(), driver->OisGetActuatorIsSaturated(),
                                         int(driver->EndStopClampFlagGet())};
                for (const int reg : {0x06, int{damping}}) // the first has the focus coil's code
                    chip.push_back(focus::read(*bus, address, reg, 2).value_or(-1));
                if (usual.empty()) usual = chip;
                EXPECT_EQ(chip, usual) << fitting.name << ": " << what;
                next.loops.Stop();
            }
            driver->Standby(true);
            place();
        }
    });
}

TEST_F(LensDriver, RestsInEveryFrameThatCountsAsSettled) {
    with_channel([&](Channel& it) {
        it.loops.ApsModeSet(closed_loop);
        CLensCtrlAfDrv focus("LensAfDrv0", nullptr, 0, &it.loops, it.timer);
        // Two frames take turns as the last and the current one: with i = 1 the current is
        // frames[1] and the last is frames[0], the one given to FocusStart.
        const std::unique_ptr<sMetaData> frames[] = {std::make_unique<sMetaData>(),
                                                     std::make_unique<sMetaData>()};
        focus.Start();
        focus.FocusStart(frames[0].get());
        sAFMetaData result = {};
        // The first requests lie between 100 and 159, so no step between them comes near 255. The
        // later ones jump between 130 and 10, and 120 is well over their threshold of 60.
        result.largeMoveThreshold = 255;
        for (int i = 1; i < 120; ++i) {
            sMetaData& now = *frames[i % 2];
            now.af = frames[(i + 1) % 2]->af;
            focus.VBlankProcessingSet(false, IspTimeCodeGet());
            focus.UpdateInternalMetaData(frames[(i + 1) % 2].get(), &now);
            double low = height(), high = low;
            for (int ms = 0; ms < 33; ++ms) {
                run(it, 1);
                // A poll without waiting, so the focus driver's delays end within the same loop
                // that moves the lens.
                if (pellum::port::wait(it.timer, 0) == PELLUM_OK) focus.DelayDone();
                low = std::min(low, height());
                high = std::max(high, height());
            }
            // What it does before its first request is the loop's own start.
            EXPECT_TRUE(i < 10 || now.af.lensMoving != 0 || high - low < 5)
                << "frame " << i << ": from " << low << " to " << high;
            if (i > 10 && i % 6 == 0) { // the next frame sees it
                result.request = 1;
                result.lensPosition = static_cast<std::uint16_t>(100 + dice() % 60);
                if (i > 60) { // a search goes far, and waits for that
                    constexpr std::uint32_t searching = 4;
                    result.lensMode = searching;
                    result.largeMoveThreshold = 60;
                    result.previousPosition = now.af.targetPosition;
                    // Requests come every sixth frame, so the multiples of 12 go to 130 and those
                    // between them to 10: frame 66 asks for 10, frame 72 for 130.
                    result.lensPosition = i % 12 == 0 ? 130 : 10;
                }
                focus.AfControl(0, &result);
            }
        }
        focus.Stop();
        EXPECT_EQ(driver->ResetStatusGet(), 1);
    });
}

TEST_F(LensDriver, KnowsFromTheFirstSessionOnHowHeatChangesTheFocalLength) {
    // Its memory gets the coefficient only when ExtBaseCalDataSet is called. As aps starts with 0,
    // a change of focal length with heat shows that the driver's constructor alone, without a
    // Start, has made that call and used the result.
    struct Placed : Module {
        using Module::Module;
        int ExtBaseCalDataGet(sExtBaseCalData*) override { return 0; }
        int ExtBaseCalDataSet(sExtBaseCalData*) override {
            calibration.EFL_Model_Temp_COE = 0.8f; // µm a degree
            return 0;
        }
    };
    with_bus([&] {
        attach(fittings[3], {.noise = 0});
        aps->EFL_Model_Temp_COE = 0;
        Placed sensor(bus, *aps, *driver);
        const PooledSemaphore notify, modeSwitch;
        const CLensCtrlDrv loops("LensDrv0", nullptr, driver.get(), driver.get(), &sensor, nullptr,
                                 {notify, modeSwitch}, 0, 1000, nullptr);
        const int cold = driver->ApsGetEFL();
        warm(LensModule::calibrated_at + 20);
        // 20 degrees at 0.8 µm each are 16 µm. The focal length is in 1/65536 mm, which makes
        // 65.536 steps a µm.
        EXPECT_NEAR((driver->ApsGetEFL() - cold) / 65.536, 16, 0.1);
    });
}

// Throws 500 random events at the driver, then sets its state back and demands that the lens still
// goes where it is told. Damage that outlasts these calls would show as a wrong height.
TEST_F(LensDriver, SurvivesWhateverComes) {
    with_channel([&](Channel& it) {
        const auto any = [&] { return static_cast<std::uint32_t>(dice()); };
        const auto few = [&](std::uint32_t n) { return any() % n; };
        const auto fill = [&](auto& bytes) {
            std::ranges::generate(bytes, [&] { return static_cast<char>(any()); });
        };
        Block block, second;
        const std::function<void()> events[] = {
            [&] { it.loops.ApsModeSet(eLCAbsolutePositionSystemMode{few(12)}); },
            [&] {
                it.loops.MoveToPosition(static_cast<std::uint16_t>(any()),
                                        static_cast<std::uint16_t>(any()), few(2) != 0);
            },
            [&] {
                std::string text(few(200), ' ');
                // sizeof counts the terminating zero too, so zeros turn up inside the text; the
                // size is passed along and the text doesn't end there.
                constexpr char letters[] = "0123456789 .-+\n\r#\0\t";
                std::ranges::generate(text, [&] { return letters[few(sizeof(letters))]; });
                it.loops.AFTestScriptSet(text.data(), text.size(), few(2) != 0);
            },
            [&] { it.loops.PropertyAccess(1300 + few(600), any(), true); },
            [&] { it.loops.PropertyAccess(script_property, few(5), true); },
            [&] { it.loops.SpecialFn(few(4), few(2), few(2), few(3)); },
            [&] {
                // Random bytes rather than random fields, so that the floats can also be infinite
                // or not a number.
                std::vector<char> bytes(sizeof(sMotionDataMeta));
                fill(bytes);
                sMotionDataMeta motion;
                std::memcpy(&motion, bytes.data(), sizeof(motion));
                it.loops.MotionDataProcess(&motion, true, true);
            },
            [&] {
                // Half of the values stay below 200,000, which a random 32-bit word would hardly
                // ever do, so small wrong numbers get their turn as well as huge ones.
                block.words[few(67)] = few(2) ? any() : few(200'000);
                it.loops.UpdateHostMetaData(block.host(), few(2) ? any() : IspTimeCodeGet());
                it.loops.CopyHostMetaData(second.host(), block.host());
                // A fresh block for the next time, so that one spoilt word is tried at a time.
                block = {};
            },
            [&] {
                // Another module, whose memory is worn.
                auto& bytes = reinterpret_cast<std::array<std::uint8_t, sizeof(sApsCalData)>&>(
                    it.sensor.calibration);
                for (int i = 0; i < 4; ++i)
                    bytes[few(sizeof(bytes))] = static_cast<std::uint8_t>(any());
                it.loops.Suspend();
            },
            [&] {
                it.loops.Stop();
                it.loops.Start(few(2) != 0);
            },
            [&] { it.loops.RecoverFromSafeMode(); },
        };
        for (int i = 0; i < 500; ++i) {
            events[few(std::size(events))]();
            // Between 0 and 3 ticks, so an event can also arrive right on the heels of another.
            run(it, static_cast<int>(few(4)));
        }
        // The way back goes from the script, which could still move the lens, to the calibration
        // and the driver's own settings, and then through a sleep and a start. The mode and target
        // come last, when the loop runs again.
        it.loops.PropertyAccess(script_property, stop_script, true);
        it.loops.PropertyAccess(script_property, clean, true);
        it.sensor.calibration = *aps;
        turn(1);
        driver->apsControl = {};
        driver->ApsEnabledSet(1);
        it.loops.Stop();
        it.loops.ApsControlArchSet(1);
        driver->APSCalibrationDataSet(aps.get());
        it.loops.Suspend();
        it.loops.Start(false);
        it.loops.ApsModeSet(closed_loop);
        it.loops.ApsPositionSet(fixed(180));
        run(it, 400);
        eLCAbsolutePositionSystemMode mode;
        it.loops.ApsModeGet(mode);
        sLCApsPosition told;
        it.loops.ApsPositionGet(told);
        // On failure the message tells a wrong measurement (told differs from the height) from a
        // loop that isn't running or doesn't reach its target.
        EXPECT_NEAR(height(), 180, 5) << "told " << told.position / q8 << ", mode " << mode
                                      << ", inner loop " << it.loops.InnerLoopState();
    });
}

TEST(LensEdge, IsWhereAMovingLensStops) {
    std::vector<float> samples(100);
    for (int i = 0; i < 100; ++i)
        samples[i] = static_cast<float>(10 * std::min(i, 60));
    // The lens rises by 10 a sample and stands still from sample 60 on; the answer is about 10
    // later. With too little to go by, 13 samples of a lens still on its way or none at all, it is
    // 10.
    EXPECT_NEAR(lens::edge_of(samples, 1), 70, 3);
    EXPECT_EQ(lens::edge_of(std::span(samples).first(13), 1), 10);
    EXPECT_EQ(lens::edge_of({}, 1), 10);
}

} // namespace
} // namespace camera::test
