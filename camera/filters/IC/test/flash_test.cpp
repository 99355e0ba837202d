// The flash sequence with scripted results, judged by the light in the frames.

#include "camera/filters/IC/test/flash_script.h"

#include "camera/devices/CStrobeDriver.h"
#include "camera/drivers/STROBE/CStrobeBosk.h"

namespace camera::test {
namespace {

// A dim scene in front of a grey wall, so that the level in the middle of a frame tells whether
// the LED was lit. with_flash() builds the results and the script around a camera and hands both
// to the test's body; they live only as long as that body runs.
struct CaptureFlash : Capture {
    CaptureFlash() {
        board.scene().surfaces = chip::subjects::wall(0.5f);
        board.scene().light.lux = 1;
        interface().detail = chip::Detail::coarse;
    }
    void with_flash(const std::function<void(RawCamera&, FlashScript&)>& body,
                    CAutoFocusDevice* (*lens)() = nullptr) {
        const auto run = [&](RawCamera& camera) {
            sZoomParam zoom = {};
            zoom.valid.sensorReadOutCrop = true;
            // Dividing before multiplying keeps the offsets at multiples of four: a width of 4212
            // gives 2104, not 2106. The small crop leaves little to read out and to simulate.
            zoom.sensorReadOutCropRect = {int(camera.sensor.width) / 8 * 4,
                                          int(camera.sensor.height) / 8 * 4, 128, 96};
            camera.filter.ZoomUpdate(0, &zoom);
            Results results(camera);
            FlashScript script{camera, results};
            body(camera, script);
        };
        with_camera(run, lens);
    }
    // Counts the armed currents as well as the torch's, so an LED that is merely ready to flash
    // isn't dark yet.
    bool is_dark() {
        const auto torch = cameras.flash(0).torch(), armed = cameras.flash(0).armed();
        return torch.cool + torch.warm + armed.cool + armed.warm == 0;
    }
    // The highest level that still counts as unlit; the one lux of the scene has to stay below it.
    static constexpr double dark = 2;
};

TEST_F(CaptureFlash, PreflashesAndAPauseLeadToOneLitStill) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        // The first round goes without focusing, the second with it, which adds phases 4 and 5 to
        // the sequence.
        for (const std::uint8_t focus : {0, 1}) {
            if (focus) camera.filter.LEDPreFlashCurrentSet(0, 0, 25 << 8); // mA
            ASSERT_EQ(script.fire({0, focus, 0, 120, 0, 0, 0, 0, focus}), 0);
            // A second request is refused while the first is still being served.
            EXPECT_NE(script.fire(), 0);
            const auto seen = script.until_still();
            std::string light;
            std::vector<std::uint32_t> phases;
            for (const auto& it : seen) {
                const char now = it.level > dark ? '#' : '.';
                // Notes changes only: the levels of frames that are dark, lit, lit, dark, lit
                // become ".#.#".
                if (!light.ends_with(now)) light += now;
                if (it.flash.active && (phases.empty() || phases.back() != it.flash.flashPhase))
                    phases.push_back(it.flash.flashPhase);
            }
            // The same for both rounds: however many phases precede the still, they make up one
            // lit stretch, and a dark pause parts it from the still.
            EXPECT_EQ(light, ".#.#");
            EXPECT_EQ(phases, (focus ? std::vector{2u, 3u, 4u, 5u, 6u} : std::vector{2u, 3u, 6u}));

            // The still has had the light that the pre-flash has promised.
            const auto& still = seen.back();
            const auto& measured = *std::ranges::find(
                seen, Phase::preflash1, [](auto& it) { return it.flash.measurementPhase; });
            EXPECT_NEAR(still.microseconds, 5000, 20);
            // Scales the measured level by the ratio, of which 256 is one, and by the exposure
            // times. A level of 20 measured over 10000 us with a ratio of 512 promises 20 * 2 *
            // 0.5 = 20 for a still of 5000 us.
            const double promised = measured.level * still.flash.flashRatioA / 256 *
                                    still.microseconds / measured.microseconds;
            EXPECT_NEAR(still.level, promised, promised * 0.15);
            EXPECT_EQ(still.flash.redEyeMode, focus);
            // The frame right after the still isn't judged; the one after that has to be dark and
            // out of the sequence.
            script.step();
            const auto later = script.step();
            EXPECT_TRUE(later.level < dark && !later.still && !later.flash.active && is_dark());
            after(camera, 12);
        }
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_THAT(said(), Not(HasSubstr("SIF not armed")));
    });
}

/// Also where the sensor has no frames that are as long as the plan.
TEST_F(CaptureFlash, SlowSyncLightsTheStillAsMuchAsAnOrdinaryFlash) {
    // With other light, an exposure of 1000 ms would gather 200 times as much of it as one of 5
    // ms, and the levels could not be compared.
    board.scene().light.lux = 0;
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        ASSERT_EQ(script.fire(), 0);
        const double usual = script.until_still().back().level;
        // Both exposures are lit for 5 ms only, so each still should come within 5 percent of the
        // ordinary one.
        for (const std::uint32_t milliseconds : {60, 1000}) {
            after(camera, 12);
            script.timed = true;
            script.slowSync = milliseconds;
            ASSERT_EQ(script.fire(), 0);
            const auto still = script.until_still().back();
            EXPECT_NEAR(still.level, usual, usual / 20) << still.microseconds;
        }
        EXPECT_EQ(camera.Stop(), 0);
    });
}

/// Exposure control waits for that number before it measures again.
TEST_F(CaptureFlash, AnOrderAmidATimedOneLeavesItsLastNumber) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        script.timed = true;
        ASSERT_EQ(script.fire(), 0);
        // The body is empty because step() itself answers: when the loop ends, the still's
        // exposure has been posted.
        while (script.step().flash.flashPhase != Phase::mainFlash) {
        }
        script.step(); // the result is queued by now
        // An order from the host that arrives while the three frames of the bracket are under way.
        EXPECT_EQ(camera.filter.SensorHdrRatioSet(0, 0x100), 0);
        EXPECT_GT(script.until_still().back().level, dark);
        after(camera, 4);
        // The script numbers the pre-flash's result 1 and the still's 2. The bracket's three
        // frames then count 2, 3 and 4, and the last of these has to remain.
        EXPECT_EQ(camera.Next()->ae.counter, script.number + 2);
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, NoTorchCommandDisturbsItAndThoseForLightAreRefused) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        // Gives one level to the three commands that can light the torch and collects what they
        // return.
        const auto light = [&](std::uint8_t level) {
            CICBase& filter = camera.filter;
            return std::vector{filter.LEDTorchSet(0, level), filter.LEDTorchManualSet(0, level),
                               filter.LEDFlashlightSelectSet(0, level)};
        };
        EXPECT_THAT(light(255), testing::Each(0));
        // Makes the LED dark again, so that the light awaited below can only be the flash's.
        EXPECT_EQ(camera.filter.LEDTurnOff(0), 0);
        ASSERT_EQ(script.fire(), 0);
        EXPECT_TRUE(script.run_until([&] { return !is_dark(); }));
        EXPECT_THAT(light(255), testing::Each(-1));
        // Commands for darkness are accepted during a flash but must not put it out, which the
        // check after the next frame shows.
        EXPECT_THAT(light(0), testing::Each(0));
        EXPECT_EQ(camera.filter.LEDTurnOff(0), 0);
        after(camera, 1);
        EXPECT_FALSE(is_dark());
        EXPECT_GT(script.until_still().back().level, dark);
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, ARequestDuringTheRestIsServedAfterIt) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        script.fire();
        const auto first = script.until_still().back();
        // Accepted although the LED has just flashed and has to rest; the request waits instead of
        // failing.
        ASSERT_EQ(script.fire(), 0);
        const auto seen = script.until_still();
        const auto& begun = *std::ranges::find(seen, 1, [](auto& it) { return it.flash.active; });
        // The sequence may begin between 0.343 and 0.423 s after the still. Earlier would cut the
        // rest short.
        EXPECT_NEAR(ic::seconds(begun.time - first.time), 0.333 + 0.05, 0.04);
        EXPECT_NEAR(seen.back().level, first.level, first.level / 50);

        // The host may want less than all of the light.
        ASSERT_EQ(script.fire({0, 0, 0, 0, 0x0808, 0, 0, 0, 0}), 0);
        const double weaker = script.until_still().back().level;
        EXPECT_TRUE(weaker > dark && weaker < first.level / 2) << weaker << " of " << first.level;

        // Who waits for such a flash waits beyond the rest, here until it is given up.
        ASSERT_EQ(script.fire(), 0);
        // Nobody fetches and answers frames during this call, since it blocks the thread that runs
        // the script. It returns only once the flash has been given up.
        EXPECT_EQ(camera.filter.CapturePrepare(0, eCICStillCapturePrepareType{}), 0);
        EXPECT_THAT(said(), HasSubstr("nobody measures the flash"));
        camera.Stop();
    });
}

TEST_F(CaptureFlash, AStopAtAnyMomentLeavesTheLEDDarkAndTheNextStreamWithoutAFlash) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        bool over = false;
        // Each moment is half a step later: an even one stops after moment / 2 frames, an odd one
        // 25 ms further on, so moment 5 means two frames and 25 ms. The loop ends with the first
        // moment that lies beyond the still.
        for (int moment = 0; !over && moment < 80; ++moment) {
            SCOPED_TRACE(moment);
            ASSERT_EQ(script.fire({0, 1, 0, 40, 0, 0, 0, 0, 0}), 0);
            for (int frame = 0; frame < moment / 2; ++frame)
                over |= script.step().still;
            pellum::port::sleep(moment % 2 * 25);
            // Once the still has been seen, a further request makes the stop fall into the rest.
            if (over) script.fire();
            ASSERT_EQ(camera.Stop(), 0);
            EXPECT_TRUE(is_dark());
            script.start();
            // A still's exposure that nobody has asked for: the new stream must not take it for
            // the continuation of the flash that was stopped.
            script.expose(true);
            for (int frame = 0; frame < 4; ++frame) {
                const auto it = script.step();
                ASSERT_TRUE(it.level < dark && !it.flash.active && !it.still);
            }
        }
        // Shows that the moments reached as far as the still and didn't run out at 80.
        EXPECT_TRUE(over);
        camera.Stop();
    });
}

TEST_F(CaptureFlash, AChipThatWasWithoutPowerGetsItsTimesBack) {
    constexpr std::uint8_t times = 0x08;
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        const unsigned usual = cameras.flash(0).number(times);
        EXPECT_NE(usual, 0);
        // What happens between the return of power and the next start: nothing, or one of two ways
        // to light the torch. Either of these reaches the chip before the stream does.
        constexpr void (*torches[])(CICBase&) = {[](CICBase&) {},
                                                 [](CICBase& it) { it.LEDTorchManualSet(0, 255); },
                                                 [](CICBase& it) { it.LEDTorchSet(0, 255); }};
        for (const auto& light : torches) {
            EXPECT_EQ(camera.Stop(), 0);
            // Taking the power away makes the chip lose what had been written to it.
            for (const bool power : {false, true})
                cameras.flash(0).set(power);
            light(camera.filter);
            script.start();
            EXPECT_EQ(cameras.flash(0).number(times), usual) << &light - torches;
        }
        // The last round lit the torch, and starting the stream must not have put it out.
        EXPECT_FALSE(is_dark());
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, NeitherItsGreatestLoadNorTheHostsLimitReplacesTheOther) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        // Takes one photograph with the given load and returns the ratio between its flash and the
        // pre-flash.
        const auto strength = [&](std::uint32_t load) {
            sCICFlashParam request = {};
            request.maxLoad = load;
            EXPECT_EQ(script.fire(request), 0);
            const std::uint32_t ratio = script.until_still().back().flash.flashRatioA;
            after(camera, 14);
            return ratio;
        };
        const std::uint32_t whole = strength(0x10000), half = strength(0x8000);
        EXPECT_NEAR(half, whole / 2, 2);
        camera.filter.LEDMainFlashCurrentSet(0, 0, 243); // the usual 0.95 A
        // Setting the usual current changes nothing: the load alone still halves the flash.
        EXPECT_NEAR(strength(0x8000), half, 2);
        camera.filter.LEDMainFlashCurrentSet(0, 1, 128);
        // Three quarters of the load and all of it both exceed the host's limit, so both end at
        // the half that the limit allows.
        for (const std::uint32_t load : {0xC000, 0x10000})
            EXPECT_NEAR(strength(load), half, 2) << load;
        // This load is a 32nd of the whole, yet the flash doesn't sink below about a 15th.
        EXPECT_NEAR(strength(0x0800), whole / 15, 2) << "the least that is a flash";
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, OneThatNobodyMeasuresGoesOutAndHoldsNoSenderForEver) {
    interface().detail = chip::Detail::none;
    with_flash([&](RawCamera& camera, FlashScript& script) {
        // Without a stream there are no frames to flash for, so the request is refused.
        EXPECT_NE(script.fire(), 0);
        script.start();
        script.fire();
        // Has to return by itself although no result arrives, and leave the LED dark.
        EXPECT_EQ(camera.filter.CapturePrepare(0, eCICStillCapturePrepareType{}), 0);
        EXPECT_THAT(said(), HasSubstr("nobody measures the flash"));
        EXPECT_TRUE(is_dark());
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, APreflashIsEndedByARestAndByASensorThatFallsSilent) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        // Fetches frames without answering them, so that the pre-flash stays lit when the lambda
        // returns.
        const auto light = [&] {
            EXPECT_EQ(script.fire(), 0);
            while (is_dark())
                EXPECT_TRUE(camera.Next());
        };
        script.start();
        light();
        // Streaming rests in the middle of the pre-flash, so no further frame can end it.
        EXPECT_EQ(camera.filter.StreamingModeSet(0, STREAMING_MODE_STANDBY, true), 0);
        pellum::port::sleep(200);
        EXPECT_TRUE(is_dark());
        EXPECT_EQ(camera.filter.StreamingModeSet(0, STREAMING_MODE_DMA, true), 0);
        // The LED has to go out in both settings, whether or not the silent sensor is recovered
        // from.
        for (const std::uint32_t recovers : {1, 0}) {
            SCOPED_TRACE(recovers);
            light();
            camera.filter.PropertyWrite(0, 0x0500, recovers);
            cameras[0].mute(true);
            pellum::port::sleep(9000);
            EXPECT_TRUE(is_dark());
            cameras[0].mute(false);
            EXPECT_TRUE(camera.Next(1000));
        }
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, ALinkThatBreaksCostsNoPhotograph) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        // The error strikes 0 to 125 ms after the first frame of the main phase, in steps of 25
        // ms, and so before, during or after the still's exposure.
        for (int later = 0; later < 6; ++later) {
            SCOPED_TRACE(later);
            ASSERT_EQ(script.fire(), 0);
            while (script.step().flash.flashPhase != Phase::mainFlash) {
            }
            pellum::port::sleep(later * 25);
            camera.filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
            const auto still = script.until_still().back();
            EXPECT_TRUE(still.still && still.level > dark) << still.level;
            EXPECT_NEAR(still.microseconds, 5000, 20);
            after(camera, 14);
        }
        EXPECT_THAT(said(), HasSubstr("Perform error recovery"));

        // Its current may be what breaks the link.
        ASSERT_EQ(script.fire(), 0);
        // One broken attempt is repeated, as the LED being armed a second time shows. After the
        // second the flash is given up: no still follows in 20 frames, but a new request works.
        for (int time = 0; time < 2; ++time) {
            EXPECT_TRUE(script.run_until([&] { return cameras.flash(0).armed().cool != 0; }));
            camera.filter.SpecialFn(0, 2, 0, 0);
            EXPECT_TRUE(script.run_until([&] { return is_dark(); }));
        }
        EXPECT_EQ(camera.filter.CapturePrepare(0, eCICStillCapturePrepareType{}), 0);
        for (int frame = 0; frame < 20; ++frame)
            EXPECT_FALSE(script.step().still);
        ASSERT_EQ(script.fire(), 0);
        EXPECT_GT(script.until_still().back().level, dark);
        EXPECT_EQ(camera.Stop(), 0);
    });
}

/// The pulse doesn't wait for a frame that the task or the statistics are too late for.
TEST_F(CaptureFlash, AMissedFrameCostsNoPhotograph) {
    constexpr std::uint32_t hardly_blanks = 1;
    const auto body = [&](RawCamera& camera, FlashScript& script) {
        camera.filter.ConfigurationSet(0, hardly_blanks, true);
        script.start();
        // Each wait from 0 to 50 ms comes twice: an even number resets the focus device, the odd
        // one after it taps the statistics. Number 7 waits for 30 ms and then taps.
        for (int later = 0; later < 12; ++later) {
            SCOPED_TRACE(later);
            ASSERT_EQ(script.fire(), 0);
            while (script.step().flash.flashPhase != Phase::mainFlash) {
            }
            pellum::port::sleep(later / 2 * 10);
            if (later % 2 == 0) {
                camera.filter.DeviceReset(0, CIC_DEVICE_FOCUS);
            } else {
                const Tap statistics(camera, CIC_OUTPUT_STAT0);
                // Keeps the tap in place for a while; it ends with this block.
                pellum::port::sleep(17);
            }
            const auto still = script.until_still().back();
            EXPECT_TRUE(still.still && still.level > dark) << still.level;
            after(camera, 24);
        }
        EXPECT_EQ(camera.Stop(), 0);
    };
    with_flash(body, []() -> CAutoFocusDevice* { return new SlowLens; });
}

TEST_F(CaptureFlash, APhotographThatFindsNoBufferIsTakenAnew) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        ASSERT_EQ(script.fire(), 0);
        // The frames are held by the loop's own variable, so all buffers return to the camera when
        // the loop ends.
        for (std::vector<RawCamera::Frame> held; held.size() < RawCamera::rawBuffers;) {
            RawCamera::Frame frame = camera.Next();
            // Has to come before the frame is moved into the list, which leaves nothing to answer.
            script.answer(frame);
            if (frame->flash.flashPhase == Phase::mainFlash) held.push_back(std::move(frame));
            // With the last buffer taken, the still has nowhere to go during these 200 ms.
            if (held.size() == RawCamera::rawBuffers) pellum::port::sleep(200);
        }
        const auto still = script.until_still().back();
        EXPECT_TRUE(still.still && still.level > dark) << still.level;
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, ALensThatMovesDoesntSetItOffEarly) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        script.start();
        script.timed = true;
        // The first round, without moves, is the one to compare with. The others post a lens
        // position with each frame, also while the still's exposure is queued.
        for (const bool moves : {false, true, true, true}) {
            script.movesLens = moves;
            ASSERT_EQ(script.fire(), 0);
            const auto still = script.until_still().back();
            EXPECT_TRUE(still.still && still.level > dark) << still.level;
            EXPECT_NEAR(still.microseconds, 5000, 20) << moves;
            after(camera, 14);
        }
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, ItFocusesFirstThoughResultsOfEarlierFramesStillCome) {
    with_flash([&](RawCamera& camera, FlashScript& script) {
        // Each frame now brings a focus result whose flashFocusDone is zero. The sequence must not
        // take it for the end of focusing.
        script.movesLens = true;
        for (const eStreamingMode mode : {STREAMING_MODE_DMA, STREAMING_MODE_SIF_DMA}) {
            script.start(mode);
            ASSERT_EQ(script.fire({0, 1, 0, 0, 0, 0, 0, 0, 0}), 0);
            EXPECT_TRUE(script.until_still().back().still) << mode;
            EXPECT_EQ(camera.Stop(), 0);
        }
    });
}

TEST_F(CaptureFlash, ATableOfItsLEDsThatItDoesntTakeIsRefused) {
    with_camera([&](RawCamera& camera) {
        // The rows are passed as plain memory, so the order and width of these fields have to
        // match what the filter reads.
        struct Luminance {
            std::uint16_t current, cool, warm;
        } luminances[] = {{0, 0, 0}, {1000, 1000, 1000}};
        const auto set = [&] {
            return camera.filter.LEDLumaConfigParamsSet(0, 523, 2, luminances);
        };
        EXPECT_EQ(set(), 0);
        // Only this current differs from the table accepted above, and that is enough to have it
        // refused.
        luminances[1].current = 999;
        EXPECT_NE(set(), 0);
        std::uint16_t colours[64] = {}; // whose temperatures don't rise
        EXPECT_NE(camera.filter.LEDColorConfigParamsSet(0, 3500, 5000, 2, colours), 0);
    });
}

TEST_F(CaptureFlash, ItsSupplyComesBackThoughADisplayRestsForLessThanAFrame) {
    constexpr eCICManualFrameRateMode of_sensor{2};
    // Set before the camera is made, so that a display takes the place of the strobe's driver.
    fit = [](CImageCaptureAbrin& filter) {
        CSMBusController* const bus = CSystemConfigurator::Instance()->DummyInstanceGet();
        filter.AttachDevice(DEVICE_STROBE, CStrobeDisplay::IsAttached(bus, "Display", &filter, 0));
    };
    with_flash([&](RawCamera& camera, FlashScript& script) {
        const auto is_supplied = [] {
            return CPowerSupply::instance->IsPowerOn(0, POWER_RAIL_FLASH);
        };
        script.start();
        // Four frames a second in units of 1/256, so a frame lasts for 250 ms and the display can
        // rest within it.
        camera.filter.ManualFrameRateSet(0, 4 * 256, of_sensor, true);
        // Frames of the former rate still arrive after the order, so the flash waits until the
        // rate has really dropped.
        while (camera.Next(1000)->frameRate > 5 * 256) {
        }
        ASSERT_EQ(script.fire(), 0);
        // The supply has to be seen off first; otherwise the check for its return could pass
        // before it was ever cut.
        EXPECT_TRUE(script.run_until([&] { return !is_supplied(); }));
        EXPECT_TRUE(script.run_until(is_supplied));
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(CaptureFlash, ATorchKeepsItsColourOverASession) {
    constexpr std::uint8_t warm_percent = 2;
    with_flash([&](RawCamera& camera, FlashScript&) {
        // Lights the torch, reads both currents and turns it off again, so that each reading
        // starts from darkness.
        const auto torch = [&] {
            camera.filter.LEDTorchSet(0, 255);
            pellum::port::sleep(2);
            const auto it = cameras.flash(0).torch();
            camera.filter.LEDTurnOff(0);
            return std::pair(it.cool, it.warm);
        };
        const auto usual = torch();
        camera.filter.LEDTorchSet(0, 255); // one that shines takes the colour at once
        camera.filter.LEDTorchColorModeSet(0, warm_percent, 100);
        const auto warm = torch();
        EXPECT_NE(warm, usual);
        // A new session has to keep the colour without being told it again.
        camera.Close(), camera.Open();
        EXPECT_EQ(torch(), warm);
    });
}

} // namespace
} // namespace camera::test
