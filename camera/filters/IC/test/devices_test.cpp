// What only some modules have: a stabiliser, a projector, an EEPROM, two exposures in a frame.

#include "camera/filters/IC/test/capture_rig.h"
#include "camera/filters/IC/test/scripted_projector.h"

#include "camera/devices/COisDevice.h"
#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camera/records/faces/flow.h"
#include "pellum/memory/stored_data.h"

#include <map>

namespace camera::test {
namespace {

// Runs the capture filter against simulated sensors, projectors and memories, and holds what a
// frame's record tells against what the simulated hardware did in that frame. A test for a special
// device sets `fit` first, because `with_camera` has the device attached while it builds the
// camera. Commands and results then go in through the filter or `Results`, and some frames must
// pass before their effect is looked for. Listeners on a simulated camera catch the true exposure
// and light at the moment of the frame, since both may have changed by the time the record is
// read.
CSMBusController* no_bus() { return CSystemConfigurator::Instance()->DummyInstanceGet(); }

TEST_F(Capture, ThePausedSensorSendsNothingUntilItIsWoken) {
    using capture_message::pause, capture_message::resume;
    // The pause is tried three ways: resumed after the stream has run dry, resumed too early, and
    // left in force while a command and then a stop arrive.
    with_camera([&](RawCamera& camera) {
        Results results(camera);
        camera.Start();
        after(camera, 2);
        results.say({pause});
        // The limit of 9 ends the loop should the pause be ignored. Otherwise the first wait of
        // 150 that brings no frame ends it, and the count shows that three frames still come after
        // the pause is asked for.
        int frames = 0;
        while (frames < 9 && camera.Next(150))
            ++frames;
        EXPECT_EQ(frames, 3);
        results.say({resume});
        EXPECT_TRUE(after(camera, 3));
        EXPECT_EQ(camera.filter.SpecialFn(0, 1, 0, 0), 1u << 16); // one of 100 to 250 ms
        EXPECT_THAT(said(), Not(HasSubstr("Frame done timeout")));

        // The sensor ends its frame first.
        results.say({pause});
        // Three frames are just what a pause still lets through, as counted above, so the resume
        // comes right behind the last of them and the pause has hardly begun.
        after(camera, 3);
        results.say({resume});
        EXPECT_TRUE(after(camera, 2));
        EXPECT_THAT(said(), HasSubstr("stream pause too short"));

        results.say({pause});
        // This asks for one frame more than still comes after a pause, so the stream has run dry
        // before the command is sent.
        after(camera, 4);
        EXPECT_EQ(camera.filter.StreamingModeSet(0, STREAMING_MODE_DMA, true), 0);
        EXPECT_FALSE(camera.Next(150)) << "a command doesn't wake it";
        EXPECT_THAT(said(), Not(HasSubstr("Frame done timeout")));
        // Stopping from within a pause must also turn the sensor off and bring back the buffers
        // that were waiting for frames.
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_FALSE(cameras[0].is_streaming());
        EXPECT_TRUE(camera.PoolsAreFull());
    });
}

/// Its position comes at once, unless it is `deaf`.
struct Stabiliser final : COisDevice {
    // It sits on the dummy bus, since the overrides below answer from fields and need no transfer.
    explicit Stabiliser(CObject* parent) : COisDevice("Ois", parent, no_bus(), 0x0E) {
        currentPosition_ = 0;
    }
    using COisDevice::MoveToPosition;
    // The comma stores the position first and then answers 0, for success.
    int MoveToPosition(unsigned short position) override { return currentPosition_ = position, 0; }
    // A request is counted even when it goes unanswered, so the test can tell whether the filter
    // asks again while it is still waiting for the signal.
    void OisTriggerPositionRead() override {
        ++reads;
        if (!deaf) pellum::port::signal(oisHandle_);
    }
    // The sign turns after four reads: with a swing of 50, reads 0 to 3 give -12800 and reads 4 to
    // 7 give 12800. With a swing of 0 the lens stands still.
    void OisGetPosition(int* x, int* y, bool) override {
        *x = (reads / 4 % 2 != 0 ? swing : -swing) * 256, *y = 0;
    }
    void OisSetRawActuatorValue(short x, short y) override { drive = {x, y}; }
    // Clearing the drive lets the test see that a stop has let go of the actuator.
    void OisStandby() override { drive = {}; }
    void OisMoveToPosition(int, int, int*, int*) override {}
    void OisGetLastDriveValue(int*, int*) override {}
    void OisGetRawActuatorValue(short*, short*) override {}
    bool OisGetActuatorIsSaturated() override { return false; }
    int OisGetMeanGaldrinCurrent() override { return 0; }
    void OisGetRawSensorMeasurement(short*, short*, bool, short*, short*) override {}
    int OisTemperatureGet(unsigned short*) override { return 0; }
    void OisCalibrationDataGet(sOisCalData*) override {}
    void OisCalibrationDataSet(const sOisCalData*) override {}
    void OisPositionConstrained(int&, int&) override {}
    void OisHardStopLimitsGet(int*, int*, int*, int*, bool) override {}

    // `swing` is the amplitude before the factor of 256. The test changes it and `deaf` while the
    // stream runs.
    int reads = 0, swing = 0;
    bool deaf = false;
    std::pair<int, int> drive;
};

TEST_F(Capture, AStabiliserThatTheHostDrivesIsReadEveryMillisecond) {
    // The test keeps this pointer to look into the device after the filter has been given it.
    Stabiliser* ois = nullptr;
    fit = [&](CImageCaptureAbrin& filter) {
        filter.AttachDevice(DEVICE_OIS, ois = new Stabiliser(&filter));
    };
    with_camera([&](RawCamera& camera) {
        camera.Start();
        after(camera, 2);
        // Streaming alone asks for no position. The reads begin with the host's actuator command.
        EXPECT_EQ(ois->reads, 0);
        ic_command::OisActuatorSet.send(camera.filter, {0, true}, 30, -40);
        camera.Next();
        EXPECT_EQ(ois->drive, std::pair(30, -40));
        after(camera, 9);
        // At one read a millisecond, 300 reads take 300 ms, which is nine frames of about 33 ms.
        // The margin of 12 allows for where in a frame the reading starts.
        EXPECT_NEAR(ois->reads, 300, 12);
        EXPECT_THAT(said(), Not(HasSubstr("no gel")));
        // The position now jumps between two ends though the drive stays the same, and this is
        // what brings the complaint.
        ois->swing = 50;
        after(camera, 9);
        EXPECT_THAT(said(), HasSubstr("no gel"));

        ois->deaf = true;
        // The count is taken after `deaf` is set, so a single request may still follow: the one
        // that then stays unanswered.
        const int reads = ois->reads;
        after(camera, 2);
        EXPECT_LE(ois->reads, reads + 1); // none is asked for while one is outstanding
        EXPECT_EQ(camera.Stop(), 0);
        // The stop has to succeed and release the actuator although a read is still outstanding.
        EXPECT_EQ(ois->drive, std::pair(0, 0));
    });
}

/// With a projector, whose light each frame's record must tell of.
struct Infrared : Capture {
    // `cold_flood` is four fifths of the full current, as 0xCC / 255 is 204 / 255. The product
    // comes before the division, because 0xCC / 255 by itself would be 0 in integers. It applies
    // here because `lit` sets the projector to -5 degrees.
    static constexpr std::uint32_t dark = 0, flood = 3, dots = 4, clocks_a_millisecond = 792'000,
                                   cold_flood = Projector::flood_current * 0xCC / 255;
    // What the simulated projector and sensor had in force at one frame. `exposure`, `width` and
    // `begin` are in microseconds, and `gain` is a plain factor.
    struct Light {
        std::uint32_t type, codeWord, width, current;
        double exposure, gain, begin;
    };

    // Runs a test body on a streaming camera with a projector. The listener is set before the
    // start, so that frames have their entry in `real` before `next` looks them up. It is removed
    // after the body, since it reads the projector through a pointer.
    void lit(const std::function<void(RawCamera&, Results&)>& body) {
        fit = [&](CImageCaptureAbrin& filter) {
            filter.AttachDevice(DEVICE_STROBE, projector = new Projector(&filter));
            projector->degrees = -5;
        };
        with_camera([&](RawCamera& camera) {
            // The key is the sensor's own frame number, which the tests look up again by the
            // record's `frameCount`. `begin` is the frame's start less its exposure: the start
            // counts 24 to the microsecond, so 240'000 with an exposure of 8 ms gives 10'000 -
            // 8000 = 2000.
            cameras[0].listen([&](const chip::SensorFrame& frame) {
                real[frame.number] = {projector->type,
                                      projector->codeWord,
                                      projector->mode.mode,
                                      projector->current(),
                                      frame.exposure.seconds * 1e6,
                                      frame.exposure.analog_gain,
                                      double(frame.start) / 24 - frame.exposure.seconds * 1e6};
            });
            Results results(camera);
            // A known exposure of 8 ms at a gain of 1 (0x100) is in force before the first result,
            // and it differs from the times that the tests order later.
            camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
            camera.Start();
            after(camera, 2);
            body(camera, results);
            cameras[0].listen({});
        });
    }
    /// Answers the frame's pattern and its milliseconds.
    std::pair<std::uint32_t, int> next(RawCamera& camera) {
        const auto frame = camera.Next();
        // `at` throws when the simulated sensor had no frame of this number, so a wrong count in
        // the record can't pass unnoticed.
        const Light& light = real.at(frame->frameCount);
        const std::uint32_t pattern = frame->ae.strobePattern;
        const double time = frame->ae.integrationTimeUs;
        EXPECT_NEAR(time, light.exposure, 20) << frame->frameCount;
        EXPECT_NEAR(frame->ae.gainAnalog / 256.0, light.gain, 0.01) << frame->frameCount;
        // Current is expected for the flood alone. With the dots, as in the dark, the projector
        // must report 0.
        EXPECT_EQ(light.current, pattern == flood ? cold_flood : 0) << frame->frameCount;
        // For a dark frame the projector's type, code word and width aren't compared, as there is
        // no pulse that they would describe.
        if (pattern != dark) {
            EXPECT_EQ(light.type, pattern) << frame->frameCount;
            EXPECT_EQ(light.codeWord, frame->ae.strobeSubMode) << frame->frameCount;
            EXPECT_NEAR(time, light.width, 20) << frame->frameCount;
        }
        // Rounding takes up the few microseconds by which a real exposure differs from the one
        // ordered: 2010 becomes 2, and a test can compare whole milliseconds.
        return {pattern, static_cast<int>(std::lround(time / 1000))};
    }

    Projector* projector = nullptr;
    std::map<std::uint32_t, Light> real;
};

// Dark and flooded exposures of different lengths alternate, so a light that came a frame early or
// late would meet the wrong exposure. `next` checks that for the frames it takes, and the set
// shows that both kinds did occur.
TEST_F(Infrared, AnExposureMeetsItsLightInOneFrame) {
    lit([&](RawCamera& camera, Results& results) {
        static sAEMetaDataExt result;
        // Only the base part is copied from a real frame. The fields that the extended type adds
        // start as zero, because the object is static.
        static_cast<sAEMetaData&>(result) = camera.Next()->ae;
        result.irMarker = KVZ_FLOW_ATTENTION;
        std::set<std::pair<std::uint32_t, int>> seen;
        // Even rounds up to 10 order 4 ms in the dark and odd ones 2 ms with the flood. Rounds 11
        // to 15 order the flood with an exposure that is far too short for it.
        for (int i = 0; i < 16; ++i) {
            // The last is shorter than any pulse.
            const bool last = i > 10, shines = i % 2 != 0 || last;
            result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN | AE_REQUEST_INFRARED;
            result.exposure = last ? 1000 : (shines ? 2 : 4) * clocks_a_millisecond;
            result.ir = {};
            result.ir.pattern = shines ? flood : dark;
            // The waits of 0, 8, 16 and 24 ms move the post through the frame, so that some
            // results come just before the sensor is written and some just after.
            pellum::port::sleep(i % 4 * 8); // at either edge of a frame
            results.post(result);
            seen.insert(next(camera));
        }
        // A superset is enough, since frames from before a change, such as those of 8 ms, may be
        // among those seen.
        EXPECT_THAT(seen, testing::IsSupersetOf({std::pair(flood, 2), std::pair(dark, 4)}));
        const auto last = camera.Next();
        // 1000 clocks at 792 to the microsecond are little more than 1 us, yet the frame gets
        // about 220 us, so the exposure is raised to suit the pulse.
        EXPECT_NEAR(last->ae.integrationTimeUs, 220, 20);
        EXPECT_EQ(last->ae.irMarker, KVZ_FLOW_ATTENTION);

        // An exposure of 0 can't be carried out, but the pattern that came with it must still take
        // effect and turn the light off.
        result.exposure = 0;
        result.ir.pattern = dark;
        results.post(result);
        after(camera, 4);
        EXPECT_EQ(next(camera).first, dark) << "though the result can't be exposed";
    });
}

/// Its rows aren't tried again, but the sensor gets what they tell of.
TEST_F(Infrared, AGainThatIsLostIsWrittenAgain) {
    lit([&](RawCamera& camera, Results&) {
        // Neighbouring numbers differ in both gain and exposure: 0 gives 5000 us at 1, 1 gives
        // 5500 us at 2, and 7 gives 8500 us at 2 before 8 returns to 5000 us at 1. A lost write
        // thus leaves a visible difference.
        const auto expose = [&](std::uint16_t i) {
            camera.filter.ManualExposureGainSet(0, 5000 + i % 8 * 500, i % 2 ? 0x200 : 0x100, 0x100,
                                                0x100, 0, 0, true);
        };
        // The claim is compared with the gain the sensor really used, not with the gain ordered.
        // The record has to be true even if the order was late.
        const auto expect_truthful = [&](int frames) {
            const auto frame = after(camera, frames);
            EXPECT_NEAR(real.at(frame->frameCount).gain, frame->ae.gainAnalog / 256.0, 0.01);
        };
        for (std::uint16_t transfer = 0; transfer < 20; ++transfer) {
            SCOPED_TRACE(transfer);
            // Counting from the transfers made so far, each round loses one that lies a step
            // further on. The 20 rounds so reach different writes of an update, and 12 frames
            // leave time to make up for the loss.
            cameras[0].miss(cameras[0].transfers() + transfer);
            expose(transfer);
            expect_truthful(12);
        }

        // There is no time for one write of a row: a gain and the next exposure.
        CSMBusController& bus = *configurator->SMBInstanceGet(
            CSystemConfigurator::ConnectivitiesGet(0)->i2c[I2C_SENSOR]);
        // Static, because `margin` is handed over as a plain function and so can't capture a local
        // variable.
        static eDeviceI2CUpdateType late;
        std::uint16_t next = 0;
        for (const auto type : {I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, I2C_UPDATE_ANALOG_GAIN}) {
            // The assignment within the trace also tells `margin` which type to refuse, so it must
            // come before the new exposure is sent.
            SCOPED_TRACE(late = type);
            // The refused type gets a margin of 0 and the other types get the largest number, so
            // that one kind of write alone runs out of time.
            const auto margin = [](void*, eDeviceI2CUpdateType it) {
                return it == late ? 0u : ~0u;
            };
            bus.RegisterVBlankMargin(margin, nullptr);
            expose(next++);
            // One frame lies between the two orders, so the new exposure comes while the gain
            // before it may still be unwritten.
            camera.Next();
            camera.filter.ManualExposureTimeSet(0, 4000, true);
            after(camera, 5);
            // In the exposure round the refusal stays during the check, which compares gains
            // alone. In the gain round it must be lifted first, or the gain could not be written
            // again.
            if (type == I2C_UPDATE_ANALOG_GAIN) bus.RegisterVBlankMargin(nullptr, nullptr);
            expect_truthful(3);
        }
    });
}

/// Exposure control waits for it.
TEST_F(Infrared, TheLastNumberStaysWhateverInterruptsASequence) {
    lit([&](RawCamera& camera, Results& results) {
        static sAEMetaDataExt result = {};
        // Posts a sequence of two frames, a flood of 2 ms and dots of 3 ms, under one number.
        // `aeMode` and `bracketingCapture` are left to the caller, and they decide whether it
        // repeats or runs once as a capture.
        const auto plan = [&](std::uint16_t number) {
            result.counter = number;
            result.updateFlags = AE_REQUEST_INFRARED;
            result.bracketFrameCount = 2;
            for (std::uint32_t i = 0; i < 2; ++i) {
                EITUpdateParams& frame = result.pair.masterFrames[i];
                frame.request = AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN | AE_REQUEST_INFRARED;
                frame.exposure = (2 + i) * clocks_a_millisecond;
                frame.analogGain = frame.digitalGain = 0x100;
                frame.bracketMode = AE_BRACKET_MODE_IR_PLANNED;
                frame.bracketIndex = std::uint8_t(i);
                frame.firstBracket = i == 0, frame.lastBracket = i == 1;
                result.ir.irStrobe[i] = i == 0 ? flood : dots;
            }
            results.post(result);
        };
        // Four frames hold two rounds of a sequence of two. The set must then have both patterns
        // and no dark frame.
        const auto seen = [&] {
            std::set<std::uint32_t> patterns;
            for (int i = 0; i < 4; ++i)
                patterns.insert(camera.Next()->ae.strobePattern);
            return patterns;
        };
        // A repeating sequence keeps the number it was posted with, however many rounds it runs.
        result.aeMode = AE_UPDATE_IR_REPEAT;
        plan(5);
        EXPECT_EQ(after(camera, 8)->ae.counter, 5);

        result.aeMode = AE_UPDATE_REGULAR;
        result.bracketingCapture = 1;
        plan(6);
        // A capture counts on with its frames: posted as 6 with two frames, it leaves 8. The
        // repeating sequence then goes on, as the patterns show.
        EXPECT_EQ(after(camera, 16)->ae.counter, 8);
        EXPECT_THAT(seen(), testing::ElementsAre(flood, dots));

        result.aeMode = AE_UPDATE_IR_CANCEL;
        result.bracketingCapture = 0;
        result.bracketFrameCount = 0;
        // 7 is lower than the 8 that the capture left, so the filter must take the number as it
        // comes and not wait for a higher one.
        result.counter = 7; // exposure control may have begun anew amid the burst
        results.post(result);
        EXPECT_EQ(after(camera, 8)->ae.counter, 7);

        // An exposure that is set by hand waits for the sequence's end.
        const auto expose = [&](std::uint16_t milliseconds) {
            camera.filter.ManualExposureGainSet(0, milliseconds * 1000, 0x100, 0x100, 0x100, 0, 0,
                                                true);
        };
        result.aeMode = AE_UPDATE_IR_REPEAT;
        plan(10);
        after(camera, 8);
        // This is ordered while the sequence runs and has to wait. The changed exposure and the
        // cancel that follow both bear 11, and that number must outlast the waiting order as well
        // as the later one of 4 ms.
        expose(5);
        result.aeMode = AE_UPDATE_IR_EXPOSURE;
        result.counter = 11;
        result.exposure = clocks_a_millisecond;
        result.ir.pattern = flood;
        results.post(result);
        after(camera, 8);
        result.aeMode = AE_UPDATE_IR_CANCEL;
        results.post(result);
        EXPECT_EQ(after(camera, 12)->ae.counter, 11);
        expose(4);
        EXPECT_EQ(after(camera, 8)->ae.counter, 11);

        // A capture may follow at once upon a cancel, also of nothing.
        result.aeMode = AE_UPDATE_IR_CANCEL;
        // The sequence has been cancelled already. No frame is awaited before the capture is
        // posted, which must still run in full and leave 12 + 2 = 14.
        results.post(result);
        result.aeMode = AE_UPDATE_REGULAR;
        result.bracketingCapture = 1;
        plan(12);
        EXPECT_EQ(after(camera, 16)->ae.counter, 14);

        // A host may have exposure follow a sequence that isn't there.
        result.aeMode = AE_UPDATE_IR_EXPOSURE;
        result.bracketingCapture = 0;
        result.bracketFrameCount = 0;
        // The numbers become 15 for the dark and 18 for the flood. Each must turn up in a record,
        // or exposure control would wait for it in vain.
        for (const auto pattern : {dark, flood}) {
            result.ir.pattern = pattern;
            result.counter = std::uint16_t(15 + pattern);
            results.post(result);
            EXPECT_EQ(after(camera, 8)->ae.counter, result.counter);
        }
    });
}

TEST_F(Infrared, ASequenceRepeatsWithEachPatternAtItsOwnExposure) {
    lit([&](RawCamera& camera, Results& results) {
        // Looks at ten frames and answers the last two lit ones as a set, so that frames from
        // before a change drop out. Two equal frames become one entry, and `min` keeps the start
        // within the vector if fewer were lit.
        const auto watch = [&] {
            std::vector<std::pair<std::uint32_t, int>> seen;
            for (int i = 0; i < 10; ++i)
                if (const auto light = next(camera); light.first != dark) seen.push_back(light);
            return std::set(seen.end() - std::min<std::ptrdiff_t>(std::ssize(seen), 2), seen.end());
        };

        static sAEMetaDataIR ir = {};
        ir.aeMode = AE_UPDATE_IR_REPEAT;
        ir.updateFlags = AE_REQUEST_INFRARED;
        ir.bracketFrameCount = 2;
        ir.irMarker = KVZ_FLOW_ENROLLMENT;
        ir.vFrameSize = 2 * camera.Next()->ae.vFrameSize; // for the first frame alone
        for (std::uint32_t i = 0; i < 2; ++i) {
            ir.pair.masterFrames[i].exposure = (2 + i) * clocks_a_millisecond;
            // The sequence runs at a gain of 4, so that the later return to 1 can be noticed.
            ir.pair.masterFrames[i].analogGain = 0x400;
            ir.ir.irStrobe[i] = i == 0 ? flood : dots;
            ir.ir.irStrobeAux[i] = 2 * i;
        }
        const std::uint64_t start = camera.Next()->timestamp;
        results.post(ir);
        EXPECT_THAT(watch(), testing::ElementsAre(std::pair(flood, 2), std::pair(dots, 3)));
        // Ten frames in `watch` and one more make 11 intervals, and the doubled first frame adds
        // another. Had the double length stayed in force, the number would be far higher.
        EXPECT_NEAR(double(camera.Next()->timestamp - start) / 200'020, 11 + 1, 0.1);
        EXPECT_EQ(camera.Next()->ae.irMarker, KVZ_FLOW_ENROLLMENT);

        ir.aeMode = AE_UPDATE_IR_EXPOSURE;
        // One pattern's exposure is replaced at a time while the sequence runs. The 11 intervals
        // show that no frame is lost or lengthened by it.
        for (const auto& [pattern, milliseconds] : {std::pair(dots, 5), std::pair(flood, 4)}) {
            ir.ir.pattern = pattern;
            ir.exposure = milliseconds * clocks_a_millisecond;
            ++ir.counter;
            const std::uint64_t before = camera.Next()->timestamp;
            results.post(ir);
            EXPECT_THAT(watch(), testing::Contains(std::pair(pattern, milliseconds)));
            const auto frame = camera.Next();
            EXPECT_EQ(frame->ae.counter, ir.counter);
            EXPECT_NEAR(double(frame->timestamp - before) / 200'020, 11, 0.1);
        }
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(real.at(camera.Next()->frameCount).gain, 1) << "as the new exposures want";

        // A flood that grows keeps its distance from the last one.
        ir.aeMode = AE_UPDATE_IR_REPEAT;
        // With one frame in the sequence just the flood is left, at the 2 ms still held in the
        // first entry.
        ir.bracketFrameCount = 1;
        results.post(ir);
        EXPECT_THAT(watch(), testing::ElementsAre(std::pair(flood, 2)));
        ir.aeMode = AE_UPDATE_IR_EXPOSURE;
        // The pattern and exposure are those left by the loop above: the flood at 4 ms.
        results.post(ir);
        EXPECT_THAT(watch(), testing::ElementsAre(std::pair(flood, 4)));
        const std::uint32_t last = camera.Next()->frameCount;
        // An exposure ends where the read-out starts, so growing from 2 to 4 ms would begin the
        // light 2 ms sooner, about 31 ms after the last one. The frame has to give way to keep the
        // distance above 33 ms. The ten intervals reach back over the change.
        for (std::uint32_t i = last - 10; i < last; ++i)
            EXPECT_GT(real.at(i + 1).begin - real.at(i).begin, 33'000) << i;

        ir.aeMode = AE_UPDATE_IR_CANCEL;
        results.post(ir);
        // Frames still lit before the cancel takes hold have the same flood of 4 ms, so they make
        // a single entry.
        EXPECT_EQ(watch().size(), 1u);
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_EQ(camera.filter.PropertyWrite(0, 0x05A1, 4), 0);
        sCICProjectorTemp temperature;
        EXPECT_EQ(camera.filter.ProjectorTemperatureGet(0, &temperature), -1); // it is gone
        // The listener reads the projector through its pointer, so it must go before the next
        // start now that the projector is gone.
        cameras[0].listen({});
        EXPECT_EQ(camera.Start(), 0);
        after(camera, 2);
        ir.aeMode = AE_UPDATE_IR_REPEAT;
        results.post(ir);
        // Even without a projector the sequence's number must come back in a record, for exposure
        // control waits for it.
        EXPECT_EQ(after(camera, 8)->ae.counter, ir.counter);
    });
}

// A light whose kind the test can change while it is attached, and which remembers the last colour
// temperature it was told.
struct Light final : CStrobeDriver {
    explicit Light(CObject* parent)
        : CStrobeDriver("Light", parent, nullptr,
                        CSystemConfigurator::Instance()->DummyInstanceGet(), 0x63) {}
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    void PowerOff() override {}
    int SetStrobe(unsigned int) override { return 0; }
    void DurationGet(unsigned int*, unsigned int*) override {}
    eFlashLEDType GetLEDType() const override { return type; }
    void SetCCT(unsigned short cct, unsigned int) override { kelvin = cct; }

    eFlashLEDType type = FLASH_LED_TYPE_DUAL_LED;
    std::uint32_t kelvin = 0;
};

// The white balance carries two temperatures, made different here so that the one passed on can be
// recognised. A light of two LEDs gets the measured one, and the other three kinds get the
// illuminant's.
TEST_F(Capture, ALightOfOneColourIsToldTheIlluminant) {
    constexpr std::uint32_t measured = 5200, shown_in = 3100;
    Light* light = nullptr;
    fit = [&](CImageCaptureAbrin& filter) {
        filter.AttachDevice(DEVICE_STROBE, light = new Light(&filter));
    };
    with_camera([&](RawCamera& camera) {
        Results results(camera);
        camera.Start();
        static sAWBMetaData balance;
        // The rest of the result is copied from a real frame, so that just the two temperatures
        // are changed.
        balance = camera.Next()->awb;
        balance.cct = measured;
        balance.illuminantCCT = shown_in;
        results.post(balance);
        after(camera, 3);
        for (const auto& [type, kelvin] : {std::pair(FLASH_LED_TYPE_DUAL_LED, measured),
                                           {FLASH_LED_TYPE_GPIO, shown_in},
                                           {FLASH_LED_TYPE_SINGLE_LED, shown_in},
                                           {FLASH_LED_TYPE_DISPLAY, shown_in}}) {
            light->type = type;
            // Switching the torch on by hand makes the filter tell the light its temperature, so
            // the call is repeated after each change of kind.
            EXPECT_EQ(camera.filter.LEDTorchManualSet(0, 0x1010), 0);
            EXPECT_EQ(light->kelvin, kelvin) << type;
        }
        camera.Stop();
    });
}

TEST_F(Capture, TheFirstFramesHaveTheLightThatTheExposureControlHasChosen) {
    // Frame rates are in 256ths, so 20 frames a second are 5120.
    constexpr std::uint32_t flood = 3, fps = 256;
    Projector* projector = nullptr;
    fit = [&](CImageCaptureAbrin& filter) {
        filter.AttachDevice(DEVICE_STROBE, projector = new Projector(&filter));
    };
    with_camera([&](RawCamera& camera) {
        std::vector<std::uint32_t> currents;
        cameras[0].listen(
            [&](const chip::SensorFrame&) { currents.push_back(projector->current()); });
        Results results(camera);
        // The message is sent before the start. Its first word has the gain in the low half, 0x180
        // or 1.5, and the pattern from bit 16 up. The second has 2000 us in the low half and the
        // rate, 5120, in the high half.
        results.say({0x20000180 | flood << 16, 2000 | 20 * fps << 16, 0, 0});
        // The second stream starts without a new message, so it must be dark from its first frame
        // on.
        for (const std::uint32_t pattern : {flood, 0u}) { // it holds for one stream
            camera.Start();
            const auto frame = camera.Next();
            EXPECT_EQ(frame->ae.strobePattern, pattern);
            if (pattern == flood) {
                // The first current caught is what matters: a light that came on a frame late
                // would leave another value at the front.
                EXPECT_EQ(currents.front(), Projector::flood_current);
                EXPECT_NEAR(frame->ae.integrationTimeUs, 2000, 20);
                EXPECT_NEAR(frame->ae.gainAnalog, 0x180, 2);
                EXPECT_NEAR(frame->frameRate, 20 * fps, 10);
            } else {
                EXPECT_THAT(currents, testing::Each(0));
            }
            EXPECT_EQ(camera.Stop(), 0);
            // Cleared after the stop, so that no late frame of the old stream is counted with the
            // new one.
            currents.clear();
        }
        // The listener writes to a vector of this body, so it must be gone before the vector is.
        cameras[0].listen({});
    });
}

// The first exposure is read into the upper half of a buffer of double height and the second into
// the lower half. The second lasts a quarter of the first, 2000 us of 8000.
TEST_F(Capture, TheSecondExposureFollowsTheFirstInTheSameBuffer) {
    constexpr std::uint32_t sifr_mode = 9;
    with_camera([&](RawCamera&) {
        RawCamera tele(*pair, 1, 1, sifr_mode);
        ASSERT_TRUE(tele.sensor.sifrOn);
        // The buffers need their double height before the stream starts to fill them.
        tele.filter.InitSifrBufferConfig(1);
        tele.Start();
        tele.filter.ManualExposureGainSet(1, 8000, 0x200, 0x100, 0x100, 30 * 256, 0, true);
        const auto frame = after(tele, 5);
        ASSERT_TRUE(frame && frame.second);
        EXPECT_TRUE(frame->sifrActive);
        EXPECT_EQ(frame->tm.sifrImageSize.width, tele.sensor.width);
        EXPECT_EQ(frame->tm.sifrImageSize.height, tele.sensor.rawHeight);
        EXPECT_NEAR(frame->ae.sifrTimeUs, 2000, 30);
        EXPECT_EQ(frame->ae.sifrAG, 0x200);
        EXPECT_EQ(frame.info.height, 2 * tele.sensor.rawHeight);
        // The distance in bytes is the stride times the rows of one image, so the second image
        // follows without a gap.
        EXPECT_EQ(frame.second.as<std::byte>() - frame.raw.as<std::byte>(),
                  frame.raw->Stride() * tele.sensor.rawHeight);
        // There isn't always time for it.
        tele.filter.ManualExposureGainSet(1, 20'000, 0x200, 0x100, 0x100, 30 * 256, 0, true);
        // At 30 frames a second a frame lasts 33.3 ms, which is too short for 20 ms and the
        // read-out. The record must then say that the second exposure is missing.
        EXPECT_FALSE(after(tele, 5)->sifrActive);
        EXPECT_THAT(said(), Not(HasSubstr("SIF errors")));
    });
}

/// It is a quarter of the first, if the frame has time for both.
TEST_F(Capture, TheSecondExposureFollowsWhatIsSetByHand) {
    constexpr std::uint32_t sifr_mode = 9;
    constexpr double read_out = 0.016086;
    // Rates in 256ths: `usual` is 30 frames a second and `slow` is 15.
    constexpr std::uint16_t usual = 30 << 8, slow = 15 << 8;
    enum Moment { before_the_start, in_the_stream, and_a_recovery };
    enum Next { nothing, time, gain, rate };
    with_camera([&](RawCamera&) {
        RawCamera tele(*pair, 1, 1, sifr_mode);
        tele.filter.InitSifrBufferConfig(1);
        Results automatic(tele);
        // 24 cases: three moments, two exposures and four follow-up orders, run on one camera so
        // that each one also has to cope with what the last one left.
        for (const Moment moment : {before_the_start, in_the_stream, and_a_recovery})
            for (const std::uint32_t ordered : {8000, 20'000})
                for (const Next next : {nothing, time, gain, rate}) {
                    SCOPED_TRACE(testing::Message() << moment << " " << ordered << " " << next);
                    // The digital gain changes from case to case, so the comparison of both
                    // exposures' digital gain below isn't always made at 1.
                    const std::uint16_t digital = next % 2 != 0 ? 0x200 : 0x100; // the sensor's
                    const auto expose = [&](std::uint32_t microseconds) {
                        // When the rate is the follow-up, the exposure is ordered at 15 frames a
                        // second first, so that the later order of 30 really changes something.
                        tele.filter.ManualExposureGainSet(1, microseconds, 0x400, 0x100, digital,
                                                          next == rate ? slow : usual, 0, true);
                    };
                    if (moment == before_the_start) {
                        tele.Stop();
                    } else { // what was before makes no difference
                        // An empty result and the other exposure go ahead: 28'000 - 8000 gives
                        // 20'000 and the reverse. A case that should have a second exposure thus
                        // starts from one without it, and the other way round.
                        static sAEMetaDataExt faded = {};
                        automatic.post(faded);
                        expose(28'000 - ordered);
                        after(tele, 5);
                    }
                    expose(ordered);
                    if (next == time) tele.filter.ManualExposureTimeSet(1, 10'000, true);
                    if (next == gain) tele.filter.ManualAnalogGainSet(1, 0x200, true);
                    if (next == rate)
                        tele.filter.ManualFrameRateSet(1, usual, eCICManualFrameRateMode{2}, true);
                    if (moment == before_the_start) tele.Start();
                    if (moment == and_a_recovery) {
                        after(tele, 5);
                        // This asks for the recovery whose message is looked for at the end. The
                        // orders made by hand must survive it.
                        tele.filter.SpecialFn(0, 2, 0, 0);
                    }
                    const auto frame = after(tele, 6);
                    ASSERT_TRUE(frame);
                    const chip::SensorFrame& real = cameras[1].frame();
                    // A time that is set afterwards replaces the ordered one, so both exposures
                    // become 10 ms in those cases.
                    const double first = next == time ? 0.01 : ordered * 1e-6;
                    EXPECT_NEAR(real.exposure.seconds, first, 1e-4);
                    EXPECT_NEAR(real.exposure.analog_gain, next == gain ? 2 : 4, 0.01);
                    // With a period of 33.3 ms, 8 + 16.1 = 24.1 fits and so does 10 + 16.1 = 26.1,
                    // but 20 + 16.1 = 36.1 doesn't. The period is taken from the simulated sensor,
                    // so a lengthened frame would count as it is.
                    const bool fits = first + read_out < real.period_seconds;
                    EXPECT_EQ(frame->sifrActive, fits);
                    EXPECT_EQ(real.second.has_value(), fits);
                    // The shared metadata must agree with the frame's record and with the sensor:
                    // time and gain are both set or the second exposure is absent.
                    const auto& told = *frame.block().section<sCIspMetaDataSharedAE>();
                    EXPECT_EQ(told.sifrTime != 0 && told.sifrGainAnalog != 0, fits);
                    if (!real.second) continue;
                    EXPECT_EQ(frame->ae.sifrWeight, 1);
                    EXPECT_NEAR(real.second->seconds, first / 4, 1e-4);
                    EXPECT_EQ(real.second->analog_gain, real.exposure.analog_gain);
                    EXPECT_EQ(real.second->digital_gain, real.exposure.digital_gain);
                }
        EXPECT_THAT(said(), HasSubstr("Perform error recovery"));
    });
}

// In this mode a long exposure lengthens the frame and the second exposure stays, so the rate
// falls from 59 to 27. The second order of 20 ms shows that the rate holds, and the last of 5 ms
// that it recovers.
TEST_F(Capture, AFastModeWithTwoExposuresIsBackAtItsRateBehindALongOne) {
    cameras.fit(0, chip::imx414);
    const auto body = [&](RawCamera& camera) {
        camera.filter.InitSifrBufferConfig(0);
        camera.Start();
        std::vector<int> rates;
        for (const std::uint32_t microseconds : {5000, 20'000, 20'000, 5000}) {
            camera.filter.ManualExposureGainSet(0, microseconds, 0x100, 0x100, 0x100, 0, 0, true);
            const auto frame = after(camera, 6);
            EXPECT_TRUE(frame->sifrActive);
            // The shift drops the fraction of a rate in 256ths.
            rates.push_back(frame->frameRate >> 8);
        }
        EXPECT_THAT(rates, testing::ElementsAre(59, 27, 27, 59));
    };
    with_camera(body, []() -> CAutoFocusDevice* { return new Lens; });
}

TEST_F(Capture, TheLensesCentreIsToldForTheModeWhateverModeItWasMeasuredIn) {
    constexpr std::uint32_t switches_section = 0x502;
    cameras.fit(0, chip::imx414);
    const auto body = [&](RawCamera& camera) {
        // The calibration section is read back from the metadata below, so it is set up here
        // before the stream starts.
        for (const auto section : {CISP_META_DATA_POWER, CISP_META_DATA_CALIBRATION})
            EXPECT_EQ(camera.filter.PropertyWrite(0, switches_section, section), 0);
        camera.Start();
        // Four descriptions of one lens. From the whole array the centre 2000, 1000 loses a border
        // of 80 columns and 60 rows, giving 1920, 940, and halving gives 960, 470. The mode's
        // image begins 100 rows lower still, so 960, 370 is expected from whichever is set.
        for (sCameraCalibrationData lens : {
                 sCameraCalibrationData{1, 0, 2000, 1000, 3552, 2440, 0}, // the whole array
                 sCameraCalibrationData{1, 0, 1000, 500, 1776, 1220, 0},  // binned
                 sCameraCalibrationData{1, 0, 1920, 940, 3392, 2324, 0},  // without its border
                 sCameraCalibrationData{1, 0, 960, 470, 1696, 1162, 0},   // and scaled
             }) {
            SCOPED_TRACE(lens.resX);
            EXPECT_EQ(camera.filter.CameraCalibrationDataSet(0, &lens), 0);
            const auto frame = after(camera, 4);
            const auto& told = *frame.block().section<sCIspMetaDataSharedCalibration>();
            // The metadata holds the bits of a double in an integer, so they are reinterpreted and
            // not converted.
            EXPECT_NEAR(std::bit_cast<double>(told.principalPoint[0].value()), 960, 0.01);
            EXPECT_NEAR(std::bit_cast<double>(told.principalPoint[1].value()), 370, 0.01);
        }
    };
    with_camera(body, []() -> CAutoFocusDevice* { return new Lens; });
}

/// Its driver keeps the frame's length, which both exposures share.
TEST_F(Capture, AModeWithTwoExposuresStartsAtTheRateThatIsSetByHand) {
    constexpr std::uint32_t sifr_mode = 4;
    cameras.fit(1, chip::imx405);
    with_camera([&](RawCamera&) {
        RawCamera tele(*pair, 1, 1, sifr_mode);
        // An exposure of 60 ms fits into a fifteenth of a second, 66.7 ms, but not into a
        // thirtieth. It is set before the start, so the first frame already needs the long length.
        tele.filter.ManualExposureGainSet(1, 60'000, 0x100, 0x100, 0x100, 15 * 256, 0, true);
        tele.Start();
        // The first four frames are checked without skipping one, as a start at the mode's own
        // rate would show there.
        for (int i = 0; i < 4; ++i) {
            const auto frame = tele.Next();
            ASSERT_TRUE(frame);
            EXPECT_NEAR(frame->frameRate, 15 * 256, 1);
            EXPECT_NEAR(frame->ae.integrationTimeUs, 60'000, 100);
            EXPECT_NEAR(cameras[1].frame().period_seconds, 1 / 15.0, 1e-4);
            EXPECT_NEAR(cameras[1].frame().exposure.seconds, 0.06, 1e-4);
        }
    });
}

/// In the dark the preview has no second exposure, but a burst's darker frame may.
TEST_F(Capture, AFrameOfABurstIsMixedWithItsOwnSecondExposure) {
    constexpr std::uint32_t sifr_mode = 9;
    with_camera([&](RawCamera&) {
        RawCamera tele(*pair, 1, 1, sifr_mode);
        tele.filter.InitSifrBufferConfig(1);
        Results automatic(tele);
        tele.filter.ManualExposureGainSet(1, 20'000, 0x400, 0x100, 0x100, 30 * 256, 0, true);
        tele.Start();
        static sAEMetaDataExt preview = {}, burst = {};
        static_cast<sAEMetaData&>(preview) = after(tele, 3)->ae;
        preview.updateFlags =
            AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH | AE_REQUEST_ANALOG_GAIN;
        // A weight of 0 turns the second exposure off for the preview, and the check below makes
        // sure of it before the burst begins.
        preview.sifrWeight = 0;
        automatic.post(preview);
        ASSERT_EQ(after(tele, 5)->ae.sifrWeight, 0);

        burst.bracketingCapture = 1;
        burst.bracketFrameCount = 2;
        EITUpdateParams &usual = burst.pair.masterFrames[0], &dark = burst.pair.masterFrames[1];
        usual.request = preview.updateFlags;
        usual.vFrameSize = preview.vFrameSize;
        usual.exposure = preview.exposure;
        usual.analogGain = preview.gainAnalog;
        usual.digitalGain = 0x100;
        // The darker frame starts as a copy, so it differs in exposure and in its second exposure
        // alone: 20 ms becomes 5 ms, and the second one is a quarter of that, 1.25 ms.
        dark = usual;
        dark.exposure /= 4;
        dark.sifrShutter = dark.exposure / 4;
        dark.sifrAG = dark.analogGain;
        dark.sifrDG = dark.digitalGain;
        dark.RDOffset = dark.vFrameSize / 2;
        dark.sifrOn = dark.sifrWeight = 1;
        usual.firstBracket = dark.lastBracket = 1;
        automatic.post(burst);
        // The results that follow ask for no change. They carry the preview's weight of 0 and must
        // not cover up the burst's own weight.
        preview.updateFlags = 0; // exposure control tells of each frame
        std::vector<float> weights;
        for (int i = 0; i < 8; ++i) {
            automatic.post(preview);
            const auto frame = tele.Next();
            EXPECT_EQ(frame->sifrActive, frame->ae.lastBracket);
            // Collecting starts with the burst's first frame and goes on after it, so the list
            // also shows the return to the preview.
            if (frame->ae.bracketingCapture || !weights.empty())
                weights.push_back(frame->ae.sifrWeight);
        }
        weights.resize(4);
        EXPECT_THAT(weights, testing::ElementsAre(0, 1, 0, 0));
        tele.filter.SpecialFn(0, 2, 0, 0); // a recovery goes on with what was
        // What must come back is the preview's weight of 0, not the 1 of the burst's last frame.
        EXPECT_EQ(after(tele, 6)->ae.sifrWeight, 0);
    });
}

/// No sensor with a driver has these two abilities.
struct RichSensor final : CImageSensorIMX343 {
    RichSensor(CObject* parent, CSMBusController* bus)
        : CImageSensorIMX343("Rich", parent, bus, nullptr, false) {}
    bool IsHDRConfiguration(unsigned int) override { return true; }
    // The pedestal is 64, the knee 320 and the maximum 576, so above the pedestal the knee lies at
    // 256 and the maximum at 512. The test's expected factors follow from these numbers.
    unsigned int HDRConfigGet(unsigned int, unsigned int, sSensorHDRInfo* info) override {
        *info = {2, 0x800, 64, 320, 576};
        return info->maximum;
    }
    const sSensorStreamInfo* StreamInfoGet(unsigned int) const override {
        // The entries stand in the order of the data types. The first and the fourth are switched
        // on, and the two between them stay empty.
        static constexpr sSensorStreamInfo streams[DATA_TOT] = {
            {true, 0, 0, 0, 0, nullptr, 0}, {}, {}, {true, 0x12, 4096, 0, 0, nullptr, 0}};
        return streams;
    }
    bool IsSplitPDSupported(unsigned int) const override { return true; }
    bool IsSplitPDOn() const override { return split; }
    int SplitPDEnable(bool on) override { return split = on, 0; }
    bool split = false;
};

TEST_F(Capture, HdrCurvesAndSplitPixelsReachTheMetadata) {
    RichSensor* sensor = nullptr;
    fit = [&](CImageCaptureAbrin& filter) {
        const int bus = CSystemConfigurator::ConnectivitiesGet(0)->i2c[I2C_SENSOR];
        // The sensor is put on the bus that the configuration names for the camera, so what it
        // doesn't override still talks to the simulated chip.
        sensor = new RichSensor(&filter, configurator->SMBInstanceGet(bus));
        filter.AttachDevice(DEVICE_SENSOR, sensor);
    };
    with_camera([&](RawCamera& camera) {
        Results results(camera);
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        static sAEMetaDataExt result;
        {
            // Above the pedestal the knee is a quarter of the range, and the maximum half of it.
            const auto frame = after(camera, 3);
            ASSERT_TRUE(frame);
            // The range of 1024 over the knee's 256 gives 4, and over the maximum's 512 gives 2,
            // each in 256ths. The curves have the same factors at entry 16 + 8: 4 * 8 * 256 = 8192
            // and 2 * 8 * 256 = 4096.
            EXPECT_THAT(frame->slin.rangeExpansion, testing::ElementsAre(4 * 256, 2 * 256));
            EXPECT_EQ(frame->slin.curves[0][16 + 8], 4u * 8 * 256);
            EXPECT_EQ(frame->slin.curves[1][16 + 8], 2u * 8 * 256);
            EXPECT_EQ(frame->blackLevel, 64 << 6);
            EXPECT_EQ(frame->blackLevelRangeGain, 256);
            static_cast<sAEMetaData&>(result) = frame->ae;
        }
        result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH;
        result.splitPDOn = 1;
        results.post(result);
        EXPECT_TRUE(after(camera, 5)->spd.on);
        // The record and the sensor are both asked, since a flag in the metadata alone wouldn't
        // show that the driver was switched.
        EXPECT_TRUE(sensor->split);
        result.splitPDOn = 0;
        results.post(result);
        EXPECT_FALSE(after(camera, 5)->spd.on);
        EXPECT_EQ(camera.Stop(), 0);
    });
}

// The average is reported in 11 bits, twice the value the simulated sensor gives: 6 becomes 12 and
// 62 becomes 124.
TEST_F(Capture, TheBlackLevelThatTheSensorMeasuresIsAveraged) {
    cameras[0].black_level = {6, 6, 6, 6};
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        const std::uint16_t plain = after(camera, 2)->blc.gain;
        camera.filter.DynamicBLCConfig(0, true, 4);
        camera.filter.DynamicBLCEnable(0, true);
        EXPECT_EQ(after(camera, 6)->blc.average[0][0], 12); // of 11 bits
        cameras[0].black_level = {62, 62, 62, 62};
        // Four frames are averaged. With one new frame among them the result is (3 * 12 + 124) / 4
        // = 40, and with two it is (2 * 12 + 2 * 124) / 4 = 68. Both are allowed, as the change
        // may fall on either side of a frame's edge.
        EXPECT_THAT(after(camera, 2)->blc.average[0][0], testing::AnyOf(40, 68));
        // Four more frames push the old level out of the average entirely.
        const auto frame = after(camera, 4);
        EXPECT_EQ(frame->blc.average[0][0], 124);
        EXPECT_GE(frame->blc.gain, plain);
        camera.filter.DynamicBLCConfig(0, false, 4);
        EXPECT_EQ(after(camera, 2)->blc.average[0][0], 124) << "the colours' own";
        camera.filter.DynamicBLCEnable(0, false);
        EXPECT_EQ(after(camera, 4)->blc.average[0][0], 0);
    });
}

TEST_F(Capture, ASupplyThatOnlyPrintsItsReadingsGivesNoneToTheHost) {
    with_camera([&](RawCamera& camera) {
        sCICPowerSupplyInfo info = {};
        // The answer is dropped: this takes away what was printed during the start, so the match
        // below concerns the query alone.
        said();
        EXPECT_EQ(camera.filter.PowerSupplyInfoGet(0, &info), 0);
        EXPECT_THAT(said(), HasSubstr("LDO_10:"));
        // The call succeeds and prints, but the status must stay false so that the host doesn't
        // take the empty fields for readings.
        EXPECT_FALSE(info.status);
    });
}

TEST_F(Capture, ASectionOfTheEepromComesFromTheFirstBankWhereItIsSound) {
    constexpr std::uint8_t eeprom_address = 0x51, whole_eeprom = 4, serial_number = 5;
    std::array<std::uint8_t, 30> serial = {1, 2, 3, 4, 5};
    // The checksum covers the first 28 bytes, and its lowest byte is stored right behind them.
    serial[28] = static_cast<std::uint8_t>(CRC32(serial.data(), 28));
    chip::SmbusRegisters eeprom;
    // The first bank begins with the same byte as a good section, but the rest is filler that
    // doesn't match its checksum. The sound copy lies 2048 bytes further on and must be reported
    // as bank 2.
    for (std::uint16_t i = 0; i < serial.size(); ++i) {
        eeprom[i] = i == 0 ? 1 : 0x5A;
        eeprom[2048 + i] = serial[i];
    }
    // The memory is connected before the camera is built, so it is there whenever the filter first
    // looks for it.
    board.bus(board.wiring().cameras[0].bus).connect(eeprom_address, &eeprom);
    with_camera([&](RawCamera& camera) {
        sCICNVStorageInfo info;
        camera.filter.NVStorageInfoGet(&info);
        EXPECT_TRUE(info.devices[1].valid);
        EXPECT_EQ(info.devices[1].bank, 2);
        EXPECT_FALSE(info.devices[2].valid);
        std::array<std::uint8_t, 30> read = {};
        std::uint64_t length = read.size();
        ic_command::DeviceNVMGet.send(camera.filter, {0, true}, eCICDevice{serial_number},
                                      read.data(), 0, &length);
        EXPECT_EQ(read, serial);
        // The length says how much room the host has. With none, reading the whole memory must be
        // refused.
        length = 0;
        EXPECT_NE(ic_command::DeviceNVMGet.send(camera.filter, {0, true}, eCICDevice{whole_eeprom},
                                                read.data(), 0, &length),
                  0);
    });
}

/// It says how long its copy of the module's memory is, and may say something else afterwards.
TEST_F(Capture, NoMoreIsReadOfAModulesMemoryThanTheHostHasShown) {
    constexpr std::size_t header = sizeof(sSensorModuleDeviceData), shown = 64, whole = 4096;
    // The full 4096 bytes are really lent, so reading too far would bring back filler and show up
    // in the checks below.
    const chip::SharedMemory memory = machine.lend(header + whole);
    auto& module = *reinterpret_cast<sSensorModuleDeviceData*>(memory.data);
    module.nvmSize = shown;
    std::fill_n(memory.data + header, whole, std::byte{25});
    offer.words = {0, 0, 0, static_cast<std::uint32_t>(memory.address)};
    chip::SmbusWire& bus = board.bus(board.wiring().cameras[0].bus);
    // The size grows upon a transfer to the sensor's address, which imitates a host that changes
    // the memory after it has offered it.
    bus.listen([&](const chip::SmbusWire::Transfer& transfer) {
        if (transfer.address == CImageSensorIMX343::chip.address) module.nvmSize = whole;
    });
    with_camera([&](RawCamera& camera) {
        // The buffer is twice as long as the memory shown, and zeroed, so a copy that went too far
        // would leave 25 in its second half.
        std::array<std::uint8_t, 2 * shown> read = {};
        std::uint64_t length = read.size();
        ic_command::DeviceNVMGet.send(camera.filter, {0, true}, CIC_DEVICE_SENSOR, read.data(), 0,
                                      &length);
        // Makes sure that the size did change. Without that, the two checks below would prove
        // nothing.
        EXPECT_EQ(module.nvmSize, whole);
        EXPECT_EQ(read[shown - 1], 25);
        EXPECT_EQ(read[shown], 0);
    });
}

} // namespace
} // namespace camera::test
