// Into another context of the sensor, and back.

#include "camera/filters/IC/test/flash_script.h"

#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camera/filters/IC/algorithms/context_exposure.h"

#include <map>

namespace camera::test {
namespace {

// Index of the sensor configuration that stands for low light in these tests; video_mode is its
// counterpart, and the two swap places at each switch.
constexpr std::uint32_t binned_mode = 8;

// Works through the arithmetic of a switch. The carried value is clocks times gain with eight
// fractional bits: 1000 clocks at gains of 2, 1.5 and 1 make 3000; the pixel clock doubles and the
// mode's own gain halves, so 3000 remain, shifted left by 8.
TEST(ContextExposure, ItIsWholeStepsOfTheMainsAndTheRestIsGain) {
    sSensorModeConfig from = {}, to = {};
    from.gain = 256, from.pixClk = 100'000'000;
    to.gain = 128, to.pixClk = 200'000'000, to.lineLength = 1000, to.frameLength = 5000;
    EXPECT_EQ(ic::carried_eit(1000, {512, 384, 256}, from, to), 3000u << 8);
    // The mains frequency has 16 fractional bits. Light at 50 Hz flickers 100 times a second, so a
    // step is 10 ms, which at 200 MHz is 2,000,000 clocks.
    const std::uint64_t step = ic::flicker_step(50 << 16, to);
    EXPECT_EQ(step, 2'000'000u);
    // With steps of 2,000,000 clocks and a limit of 5,000,000, an exposure below one step stays as
    // it is. 3,000,000 becomes one step at 1.5, or 384. 8,400,000 becomes two steps at 2.1, which
    // is 537.6 and is cut to 537.
    const struct {
        std::uint64_t clocks;
        std::uint32_t exposure, gain, stillLines;
    } rows[] = {{1'500'000, 1'500'000, 256, 5000},
                {3'000'000, 2'000'000, 384, 5000},
                {8'400'000, 4'000'000, 537, 8000},
                {40'000'000, 4'000'000, 2560, 10'000}};
    for (const auto& row : rows) {
        const auto [exposure, gain] = ic::split_eit(row.clocks << 8, step, 5'000'000);
        EXPECT_EQ(std::pair(exposure, std::uint32_t{gain}), std::pair(row.exposure, row.gain));
        // A still may have a longer frame than the stream: 8,400,000 clocks hold four whole steps,
        // 8,000,000 clocks or 8000 lines of 1000. The last row ends at 10,000 lines, twice the
        // mode's frame length, however much light is wanted.
        EXPECT_EQ(ic::still_frame_length(row.clocks << 8, step, to), row.stillLines);
    }
}

/// Its other context is its binned mode.
struct SwitchingSensor final : CImageSensorIMX343 {
    SwitchingSensor(CObject* parent, CSMBusController* bus)
        : CImageSensorIMX343("Switching", parent, bus, nullptr, false) {
        ModuleInfoGet();
    }
    unsigned short IsContextSwitchRequired(eContextSwitchConfiguration,
                                           eContextSwitchConfiguration to,
                                           eContextSwitchConfiguration* next) const override {
        // The target itself is the next context, so each switch takes one step with none in
        // between; 0 is returned after next has been written.
        return *next = to, 0;
    }
    unsigned short ContextSwitchConfigGet(unsigned int config) const override {
        // Subtracting from the sum of both indices swaps them, so the same lookup serves for the
        // way there and the way back. It holds only for these two configurations.
        return hasOther ? video_mode + binned_mode - config : noContextSwitch;
    }
    // The argument is the configuration that is being left, since the one to set is looked up from
    // it.
    void ContextSwitch(unsigned int config) override { ConfigSet(ContextSwitchConfigGet(config)); }
    // Suspending is a full stop of the stream and resuming a full start, so the sensor gives no
    // frames in between.
    int ContextSwitchStreamingSuspend() override { return StreamingStop(); }
    int ContextSwitchStreamingResume() override { return StreamingStart(); }

    // Cleared by tests that want a switch of context with no other configuration to go to.
    bool hasOther = true;
};

struct Contexts : Capture {
    // Puts the switching sensor in the place of the usual one, starts a stream and runs the body.
    // Afterwards the stream must stop and all buffers must be back, so a body has to leave the
    // camera in a state that can be stopped.
    void switching(const std::function<void(RawCamera&, Results&)>& body) {
        with_camera([&](RawCamera& camera) {
            auto& filter = static_cast<CImageCaptureAbrin&>(camera.filter);
            sensor = new SwitchingSensor(
                &filter, configurator->SMBInstanceGet(
                             CSystemConfigurator::ConnectivitiesGet(0)->i2c[I2C_SENSOR]));
            filter.AttachDevice(DEVICE_SENSOR, sensor);
            // Chosen after the new sensor has been attached, so that it is this sensor that gets
            // the mode.
            filter.ConfigurationSet(0, video_mode, true);
            // Time multiplied by analog gain, as the sensor really applied them; digital gains
            // aren't in it.
            cameras[0].listen([&](const chip::SensorFrame& frame) {
                light = frame.exposure.seconds * frame.exposure.analog_gain;
            });
            Results results(camera);
            Tap controller(camera, CIC_OUTPUT_ERROR);
            // The pipe belongs to the local tap, so this pointer is good only while the body runs.
            notifications = &controller.pipe;
            start(camera);
            body(camera, results);
            EXPECT_EQ(camera.Stop(), 0);
            EXPECT_TRUE(camera.PoolsAreFull());
            cameras[0].listen({});
        });
    }
    static void start(RawCamera& camera) {
        // 4 ms at an analog gain of 2 make 0.008, the amount of light that expect_in looks for
        // after each switch.
        camera.filter.ManualExposureGainSet(0, 4000, 0x200, 0x100, 0x100, 0, 0, true);
        camera.Start();
        after(camera, 3);
    }
    void ask(Results& results, bool lowLight) {
        static sAEMetaDataExt result = {};
        // Each result gets a number of its own, by which expect_in recognises the frames that take
        // it into account.
        result.counter = ++asked;
        result.updateFlags = AE_REQUEST_ANALOG_GAIN;
        result.gainAnalog = 0x200;
        result.contextSwitchPending = 1;
        result.contextSwitchLowLight = lowLight;
        results.post(result);
    }
    /// Whence and whither.
    std::pair<std::uint32_t, std::uint32_t> told(RawCamera& camera) {
        pellumMsg message = {};
        EXPECT_EQ(notifications->Pend(&message, 200), 0);
        // Frames from before the switch are thrown away, so that a later Next can show that none
        // come until the ISP has been configured.
        while (camera.Next(0)) {
        }
        const auto it = load<sNotificationMsg>(message.data.bytes);
        EXPECT_EQ(it.id, NOTIFICATION_CONTEXT_SWITCH);
        // Going into low light gives 0 and 1, coming back gives 1 and 0.
        return {it.contextSwitch.words[0], it.contextSwitch.words[1]};
    }
    /// Exposure control waits for the number of the result that has asked for the switch.
    void expect_in(RawCamera& camera, std::uint32_t mode, int context, std::uint16_t number) {
        const auto frame = after(camera, 2);
        ASSERT_TRUE(frame);
        EXPECT_EQ(frame->configIndex, mode);
        EXPECT_EQ(frame.info.width, sensor->ConfigGet(mode)->width);
        // A negative kind counts as context 0.
        EXPECT_EQ(std::max(frame->binningKind, 0), context);
        EXPECT_EQ(frame->ae.counter, number);
        // The product of time and gain has to grow with the mode's gain for the picture to stay as
        // bright: a mode with twice the gain of the video mode must show 0.016, which divided by 2
        // is 0.008 again.
        const double ratio =
            1.0 * sensor->ConfigGet(mode)->gain / sensor->ConfigGet(video_mode)->gain;
        EXPECT_NEAR(light / ratio, 0.008, 0.0002);
    }

    SwitchingSensor* sensor = nullptr;
    CPipe* notifications = nullptr;
    // Starts at 0 for each test, and a stream that has had no result shows 0 as well.
    std::uint16_t asked = 0;
    double light = 0;
};

TEST_F(Contexts, TheExposureIsCarriedIntoLowLightAndBackWhicheverAnswersFirst) {
    switching([&](RawCamera& camera, Results& results) {
        // Each pair holds how long the ISP's answer is held back and what it says. At 0 it comes
        // at once, at 100 the sensor has had time to be ready first; an answer of false has to end
        // the switch just as true does.
        for (const auto& [delay, configured] :
             {std::pair(0, true), {100, true}, {0, false}, {100, false}})
            for (const std::uint32_t dark : {1, 0}) {
                ask(results, dark);
                EXPECT_EQ(told(camera), std::pair(1 - dark, dark));
                // No frame may come out before the ISP has answered, however long the sensor has
                // been ready.
                EXPECT_FALSE(camera.Next(delay));
                camera.filter.ISPConfigured(0, configured);
                expect_in(camera, dark ? binned_mode : video_mode, dark, asked);
            }
    });
}

TEST_F(Contexts, ResultsThatComeDuringASwitchArentAwaitedForEver) {
    switching([&](RawCamera& camera, Results& results) {
        for (const bool dark : {true, false}) { // the second time already ahead of its start
            ask(results, dark);
            // In the first round the second result arrives after the switch has been announced, in
            // the second round both are posted before the announcement is read. In either case the
            // frames must show the number of the later one.
            if (dark) told(camera);
            ask(results, dark);
            if (!dark) told(camera);
            EXPECT_FALSE(camera.Next(100));
            camera.filter.ISPConfigured(0, true);
            expect_in(camera, dark ? binned_mode : video_mode, dark, asked);
        }
    });
}

TEST_F(Contexts, AGainByHandBehindASwitchShowsTheNumberThatIsAwaited) {
    switching([&](RawCamera& camera, Results& results) {
        ask(results, true);
        told(camera);
        camera.filter.ISPConfigured(0, true);
        after(camera, 3);
        camera.filter.ManualAnalogGainSet(0, 0x400, true);
        const auto frame = after(camera, 6);
        EXPECT_EQ(frame->ae.gainAnalog, 0x400);
        EXPECT_EQ(frame->ae.counter, asked);
    });
}

TEST_F(Contexts, WithoutAnotherConfigurationOnlyTheContextChanges) {
    switching([&](RawCamera& camera, Results& results) {
        sensor->hasOther = false;
        for (const bool dark : {true, false}) {
            ask(results, dark);
            camera.Next();
            expect_in(camera, video_mode, dark, asked);
        }
        // With no other configuration nobody has to reconfigure the ISP, so no notification may
        // have been sent.
        pellumMsg message;
        EXPECT_NE(notifications->Pend(&message, 0), 0);
    });
}

TEST_F(Contexts, AStopInEachStateEndsClean) {
    // How far the switch has come when the stop hits it: only asked for, announced, answered by
    // the ISP alone, ready in the sensor alone, or finished. The last name is the count.
    enum Step { armed, switching_, waits_for_sensor, waits_for_isp, done, steps };
    switching([&](RawCamera& camera, Results& results) {
        for (int step = 0; step < steps; ++step) {
            SCOPED_TRACE(step);
            ask(results, true);
            if (step > armed) told(camera);
            if (step == waits_for_sensor || step == done) camera.filter.ISPConfigured(0, true);
            if (step >= waits_for_isp) camera.Next(100);
            ASSERT_EQ(camera.Stop(), 0);
            EXPECT_TRUE(camera.PoolsAreFull());
            // A notification left over from this round would be taken for that of the next one.
            notifications->Drop();
            start(camera);
            // The next stream begins in the video mode with number 0, so neither the context nor
            // the result of the stopped one is carried over.
            expect_in(camera, video_mode, 0, 0);
        }
    });
}

TEST_F(Contexts, AFlashLeavesLowLightForItsStill) {
    board.scene().surfaces = chip::subjects::wall(0.5f);
    board.scene().light.lux = 1;
    interface().detail = chip::Detail::coarse;
    switching([&](RawCamera& camera, Results& results) {
        camera.filter.BindOutput(0, 0, CIC_OUTPUT_ERROR, nullptr); // so nobody has to answer
        ask(results, true);
        after(camera, 6);
        FlashScript script{camera, results, true};
        ASSERT_EQ(script.fire({0, 0, 0, 40, 0, 0, 0, 0, 0}), 0);
        RawCamera::Frame still;
        // Every frame has to be answered for the flash to go on; after 60 the loop gives up, so a
        // flash that never fires fails instead of hanging.
        for (int frames = 60; frames > 0 && !(still && still->tm.bFlashCapture); --frames)
            script.answer(still = camera.Next());
        ASSERT_TRUE(still->tm.bFlashCapture);
        EXPECT_EQ(still->configIndex, video_mode);
        EXPECT_GT(middle_of(still).level, 10);
    });
}

/// The machine of the flash, which the filter keeps to itself.
struct FlashMachine : CImageCaptureAbrin {
    static ic::FlashState of(const RawCamera& camera) {
        // A protected member may be named through a derived class, and the pointer that this gives
        // fits the real filter, which is no FlashMachine and needn't be cast to one.
        return (static_cast<CImageCaptureAbrin&>(camera.filter).*&FlashMachine::hFSMFlash).Get();
    }
};

TEST_F(Contexts, AStopInEachStateOfAFlashLeavesItDarkAndTheNextStreamWithoutOne) {
    using enum ic::FlashState;
    switching([&](RawCamera& camera, Results& results) {
        // Walks the states by their numbers, so one added before the last is covered without a
        // change here.
        for (int number = 0; number <= static_cast<int>(STROBE_MAINFLASH_AWB); ++number) {
            SCOPED_TRACE(number);
            const auto state = ic::FlashState{number};
            const auto reached = [&] { return FlashMachine::of(camera) == state; };
            // These two are sought from low light, so the context is switched before the flash is
            // fired.
            const bool switches =
                state == STROBE_MAINFLASH_W_AEUPDATE_SENT || state == STROBE_W_CONTEXT_SWITCH_DONE;
            if (switches) {
                ask(results, true);
                told(camera);
                camera.filter.ISPConfigured(0, true);
                after(camera, 2);
            }
            FlashScript script{camera, results, switches};
            if (state != STROBE_OFF) {
                ASSERT_EQ(script.fire({0, 1, 0, 40, 0, 0, 0, 0, 0}), 0);
            }
            // This state needs a second flash that is asked for while the first is still charging.
            if (state == STROBE_PENDING_ON_CHARGING) {
                script.run_until([&] { return FlashMachine::of(camera) == STROBE_CHARGING; });
                script.fire();
            }
            EXPECT_TRUE(script.run_until(reached));
            ASSERT_EQ(camera.Stop(), 0);
            // Neither a torch that is lit nor a charge that is armed for a strobe may outlive the
            // stop.
            const auto torch = cameras.flash(0).torch(), armed = cameras.flash(0).armed();
            EXPECT_EQ(torch.cool + torch.warm + armed.cool + armed.warm, 0);
            notifications->Drop();

            start(camera);
            script.expose(true);
            for (int frame = 0; frame < 3; ++frame) {
                const auto it = camera.Next();
                ASSERT_TRUE(it && !it->flash.active && !it->tm.bFlashCapture);
            }
        }
    });
}

void ask_for_bracket(Results& results) {
    static sAEMetaDataExt bracket = {};
    bracket.bracketingCapture = 1;
    bracket.bracketFrameCount = 5;
    for (std::uint8_t i = 0; i < 5; ++i) {
        EITUpdateParams& frame = bracket.pair.masterFrames[i];
        frame.request = AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN;
        // 792,000 clocks are a millisecond in the full resolution, so the five pictures take 1 to
        // 5 ms.
        frame.exposure = 792'000 * (i + 1), frame.analogGain = frame.digitalGain = 256;
        frame.bracketIndex = i, frame.firstBracket = i == 0, frame.lastBracket = i == 4;
        frame.focusMove = i == 0;
    }
    results.post(bracket);
}

TEST_F(Contexts, EachBracketIsWholeThoughTheSensorHasNoFullResolution) {
    switching([&](RawCamera& camera, Results& results) {
        sensor->hasOther = false;
        camera.filter.QudraFullResCaptureEnable(0, eCICQudraFullCaptureMode{1});
        camera.Next();
        // The second round shows that the first one has left nothing behind that would swallow a
        // picture.
        for (int round = 0; round < 2; ++round) {
            ask_for_bracket(results);
            int exposures = 0;
            for (int frames = 0; frames < 12; ++frames)
                exposures += camera.Next()->ae.bracketingCapture;
            EXPECT_EQ(exposures, 5);
        }
    });
}

// The parameter says whether the receiver reports an error amid the bracket.
struct FullResolution : Contexts, testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, FullResolution, testing::Bool());

/// Even if the link has a fault meanwhile.
TEST_P(FullResolution, ABracketIsWholeAndComesBackToTheExposureBeforeIt) {
    switching([&](RawCamera& camera, Results& results) {
        camera.filter.QudraFullResCaptureEnable(0, eCICQudraFullCaptureMode{1});
        camera.Next();
        ask_for_bracket(results);
        EXPECT_EQ(told(camera), std::pair(0u, 4u));
        camera.filter.ISPConfigured(0, true);
        std::vector<long> milliseconds;
        // The loop ends by itself: after the last picture the camera switches back and gives no
        // frames until the ISP is configured for the second time.
        while (const auto frame = camera.Next(100)) {
            if (!frame->ae.bracketingCapture || frame->binningKind != 4) continue;
            milliseconds.push_back(std::lround(frame->ae.integrationTimeUs / 1000.0));
            if (GetParam() && milliseconds.size() == 2)
                camera.filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
        }
        EXPECT_THAT(milliseconds, testing::ElementsAre(1, 2, 3, 4, 5));
        EXPECT_EQ(told(camera), std::pair(4u, 0u));
        camera.filter.ISPConfigured(0, true);
        expect_in(camera, video_mode, 0, 5);
    });
}

} // namespace
} // namespace camera::test
