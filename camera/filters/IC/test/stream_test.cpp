/*
 * Exercises the capture filter from start to stop against modelled sensors, lenses and a front
 * end, which can be muted, made to fail or listened to. Each test hands with_camera a body that
 * starts a stream, takes frames, disturbs something and compares the record, the raw image and the
 * host's block with what the model really did. after(camera, n) takes n frames and returns the
 * last of them. Buffers that a test holds must be given back before PoolsAreFull is asked, and
 * pipes that live in a body have to be unbound before they go.
 */
#include "camera/filters/IC/test/capture_rig.h"

#include "camera/common/services/CTuningParamService.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/records/host/sections_lens.h"
#include "camera/records/pipeline/shading_grid.h"
#include "chip/host/camera/boot_sequence.h"
#include "pellum/filters/buffer_message.h"

namespace camera::test {
namespace {

using pellum::port::sleep;

TEST_F(Capture, FramesComeEvenlyAndWithoutGaps) {
    with_camera([&](RawCamera& camera) {
        // An ASSERT leaves just the lambda when it fails, so control still returns to with_camera.
        ASSERT_EQ(camera.Start(), 0);
        std::uint64_t last = 0;
        for (std::uint32_t number = 0; number < 8; ++number) {
            const auto frame = camera.Next();
            // A frame converts to false when none came in time. The raw image and the host's block
            // are checked as well, because the lines below read through them.
            ASSERT_TRUE(frame && frame.raw && frame.host) << number;
            EXPECT_EQ(frame->frameCount, number);
            EXPECT_EQ(frame.info.frameCount, number);
            EXPECT_EQ(frame.block().header()->frameCount, number);
            EXPECT_EQ(frame.block().header()->timestamp.value(), frame->timestamp);
            // Timestamps run at 6000 ticks a millisecond, so 200'020 ticks are about 33.34 ms, or
            // 30 frames a second, give or take one tick. The first frame has no predecessor and is
            // let off.
            EXPECT_TRUE(number == 0 ||
                        std::abs(static_cast<int>(frame->timestamp - last) - 200'020) <= 1)
                << frame->timestamp - last;
            last = frame->timestamp;
        }
        EXPECT_EQ(camera.Stop(), 0);
        // The sensor itself is asked too: a Stop that returns 0 but leaves it streaming would fail
        // here.
        EXPECT_FALSE(cameras[0].is_streaming());
        EXPECT_TRUE(camera.PoolsAreFull());
        EXPECT_THAT(said(), Not(HasSubstr("ERR")));
    });
}

/// Others come and go meanwhile.
TEST_F(Capture, AFrameThatTheTaskComesLateToKeepsItsNumberAndItsTime) {
    const auto body = [&](RawCamera& camera) {
        std::vector<std::uint32_t> written;
        // The listener notes the number of each frame as it passes the interface. A delivered
        // frame must bear one of these numbers, whatever the task believed when it came to it.
        interface().listen([&](const auto& it) { written.push_back(it.frame.number); });
        camera.Start();
        // The focus reset comes 0, 4, 8 and so on up to 32 ms after a frame. These nine moments
        // spread over a whole frame period of some 33 ms, so that the delay hits the task at
        // different stages of a frame.
        for (int moment = 0; moment < 36; moment += 4) {
            after(camera, 2);
            sleep(moment);
            camera.filter.DeviceReset(0, CIC_DEVICE_FOCUS);
            // Four frames are looked at after each delay, so that a number or time that slips by
            // one and stays wrong is seen as well as one that is wrong once.
            for (int i = 0; i < 4; ++i) {
                const auto frame = camera.Next();
                ASSERT_TRUE(frame) << moment;
                EXPECT_THAT(written, testing::Contains(frame->frameCount)) << moment;
                EXPECT_EQ(frame.info.frameCount, frame->frameCount);
                EXPECT_EQ(frame.block().header()->frameCount, frame->frameCount) << moment;
                EXPECT_EQ(frame.block().header()->timestamp.value(), frame->timestamp) << moment;
            }
        }
    };
    with_camera(body, []() -> CAutoFocusDevice* { return new SlowLens; });
}

TEST_F(Capture, TheHostsBlockDescribesTheFrame) {
    with_camera([&](RawCamera& camera) {
        EXPECT_EQ(camera.filter.PropertyWrite(0, 0x0502, CISP_META_DATA_POWER), 0);
        EXPECT_EQ(camera.filter.MetaDataSizeGet(0), 16'956u);
        // Set before the start, so that the very first block has to tell of it in previewStream.
        camera.filter.PreviewScalerSet(0, 1);
        camera.Start();
        const auto frame = camera.Next();
        ASSERT_TRUE(frame);
        // These are the places of the first three sections, counted in bytes from where the block
        // begins. The host finds its data by them, so a change of layout shows up here first.
        EXPECT_THAT(std::span(frame.block().header()->offsets, 3),
                    testing::ElementsAre(268, 1028, 5304));
        const auto& input = *frame.block().section<sCIspMetaDataSharedInput>();
        EXPECT_EQ(input.sensorId, 0x343u);
        EXPECT_EQ(input.configIndex, video_mode);
        // Size and black level are compared with what the modelled sensor is sending, not with
        // constants, so the block can't merely repeat a default.
        EXPECT_EQ(input.size.width, cameras[0].frame().width);
        EXPECT_EQ(input.blackLevel, cameras[0].frame().pedestal);
        EXPECT_EQ(input.rawStride, frame.raw->Stride());
        EXPECT_EQ(input.previewStream, 1);
        EXPECT_THAT(frame->awb.colorCalGain, testing::Each(1 << 14)); // no correction yet

        // The stop comes from the capture side with up to 5000 ms to finish, so the frames that
        // are still under way are delivered and can be drained below.
        EXPECT_EQ(camera.filter.CaptureStop(0, 5000), 0);
        RawCamera::Frame last;
        // Next(0) doesn't wait, so the loop ends at the first empty result and leaves the newest
        // frame in last. That one has to carry the mark of the last frame.
        while (RawCamera::Frame next = camera.Next(0))
            last = std::move(next);
        ASSERT_TRUE(last && last->tm.bLastFrame);
        EXPECT_EQ(last.block().section<sCIspMetaDataSharedInput>()->projectorState, 255);
    });
}

/// The host's buffers come back with what an earlier frame has left in them.
TEST_F(Capture, WithoutALensOrAPartnerTheHostHearsOfNone) {
    with_camera([&](RawCamera& camera) {
        // With 14 frames at least one buffer must come round a second time, and a value left in it
        // by its earlier use would show.
        constexpr int more_than_there_are_buffers = 14;
        for (const std::uint32_t section :
             {CISP_META_DATA_AE, CISP_META_DATA_AF, // which make room for the others
              CISP_META_DATA_APS_REDUCED, CISP_META_DATA_MOTION_STATS})
            camera.filter.PropertyWrite(0, camera::property::metadata_section, section);
        camera.Start();
        for (int i = 0; i < more_than_there_are_buffers; ++i) {
            const auto frame = camera.Next();
            auto& samples = *frame.block().section<sCIspMetaDataSharedApsReduced>();
            auto& motion = *frame.block().section<sCIspMetaDataSharedMotionStats>();
            // The exchange checks the count and leaves a 1 behind in the same step. If the filter
            // didn't write the 0 anew for each frame, the 1 would still be there when this buffer
            // returns.
            EXPECT_EQ(std::exchange(samples.count, 1), 0) << i;
            EXPECT_EQ(std::exchange(motion.valid, 1), 0) << i;
            auto& balance = *frame.block().section<sCIspMetaDataSharedAWB>();
            EXPECT_EQ(std::exchange(balance.slaveCount, 1), 0) << i;
        }
    });
}

TEST_F(Capture, TheOrderOfTheLastTwoInterruptsDoesNotMatter) {
    // The order has to be chosen before the stream starts, so that it holds from the first frame
    // on.
    interface().order = chip::SensorInterface::Order::source_first;
    with_camera([&](RawCamera& camera) {
        camera.Start();
        // Numbers begin at 0, so the fifth frame is number 4 if none was lost or counted twice.
        EXPECT_EQ(after(camera, 5)->frameCount, 4u);
    });
}

TEST_F(Capture, AFrameGoesNowhereButWhereItIsWanted) {
    constexpr eDataDestination vision_pipe{570};
    with_camera([&](RawCamera& camera) {
        camera.Start();
        camera.Next();
        // The route is set directly at the driver, behind the filter's back and in the middle of a
        // stream. Three frames later it must be gone, which means the filter also clears
        // destinations it has not asked for itself.
        CConfigDrv::Instance(nullptr)->DataDestinationConfig(DATA_SOURCE_VELMO_SENS0, vision_pipe,
                                                             REGISTER_BANK_0);
        after(camera, 3);
        EXPECT_FALSE(wrapper.isp_config().route(DATA_SOURCE_VELMO_SENS0).to(vision_pipe))
            << "an earlier one has had a small image";
    });
}

TEST_F(Capture, AHostThatHoldsAllBuffersLosesFrames) {
    with_camera([&](RawCamera& camera) {
        camera.Start();
        // Three held frames use up the host's buffers. The wait of 150 ms in the next line is
        // longer than four frame periods, so an empty result there isn't just a slow frame.
        std::array held = {camera.Next(), camera.Next(), camera.Next()};
        EXPECT_FALSE(camera.Next(150));
        // Assigning an empty frame gives its buffers back, and the stream must go on by itself
        // with the one that is free again.
        held[0] = {};
        const std::uint32_t running = cameras[0].frame().number;
        const auto next = camera.Next();
        ASSERT_TRUE(next);
        // The difference is unsigned, so it has a lower bound too. If the sensor is at 9, frame 11
        // gives 2 and passes, while a stale frame 8 would wrap to a huge number and fail.
        EXPECT_LE(next->frameCount - running, 2u);
        EXPECT_THAT(said(), HasSubstr("frame dropped"));
    });
}

TEST_F(Capture, ASilentSensorTripsTheWatchdogAndIsStartedAnew) {
    with_camera([&](RawCamera& camera) {
        camera.Start();
        const std::uint64_t start = after(camera, 3)->timestamp;
        cameras[0].mute(true);
        // Sleeps until 129 ms after the third frame's timestamp, whatever time has gone by
        // already. If 240'000 ticks have passed, that is 40 ms, and 89 ms are left to sleep.
        sleep(static_cast<int>(129 - (IspTimeCodeGet() - start) / 6000));
        EXPECT_THAT(log, Not(HasSubstr("Frame done timeout")));
        // Together with the sleep above this reaches 134 ms, so the watchdog has to strike between
        // 129 and 134 ms after the last frame's time.
        sleep(5);
        cameras[0].mute(false);
        EXPECT_THAT(said(), HasSubstr("Frame done timeout"));
        // Half a second leaves room for the restart, which has to happen without any call from the
        // host.
        EXPECT_TRUE(camera.Next(500));
    });
}

TEST_F(Capture, ASilentSensorHoldsUpNoStop) {
    with_camera([&](RawCamera& camera) {
        // Switches recovery off, so that nothing restarts the silent sensor and the stop has to
        // manage without another frame.
        camera.filter.PropertyWrite(0, 0x0500, 0);
        camera.Start();
        camera.Next();
        cameras[0].mute(true);
        // About nine frame periods without a frame, so nothing is still under way when the mode
        // change and the stop come.
        sleep(300);
        EXPECT_EQ(camera.filter.StreamingModeSet(0, STREAMING_MODE_DMA, true), 0);
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_TRUE(camera.PoolsAreFull());
    });
}

TEST_F(Capture, ASensorThatDoesNotBootIsNoStart) {
    const chip::BootFuses fuses = {.is_provisioned = true,
                                   .certificate = chip::signed_list(0x6000, 30),
                                   .patch = chip::signed_list(0x8000, 50)};
    // The fuses have to be fitted before with_camera runs, for they decide whether the sensor
    // starts without a boot sequence.
    cameras.fit(0, chip::imx414, {.boot = fuses});
    const auto body = [&](RawCamera& camera) {
        EXPECT_NE(camera.Start(), 0);
        EXPECT_THAT(said(), HasSubstr("the sensor refuses configuration 6"));
        EXPECT_FALSE(cameras[0].is_streaming());
        // A start that failed still has to be followed by a stop that succeeds and returns each
        // buffer, or the second start below would begin with fewer.
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_TRUE(camera.PoolsAreFull());

        constexpr chip::RegisterWrite go[] = {{0x1103, 1}, {0x1113, 1}};
        // Takes the list by value, so the fuses' own lists stay as they are, and appends the two
        // closing writes to the copy. Certificate and patch each need them at their end.
        const auto with_end = [&](chip::WriteList list) {
            list.insert(list.end(), std::begin(go), std::end(go));
            return list;
        };
        std::vector<std::uint8_t> sequence =
            chip::boot_sequence({with_end(fuses.certificate), with_end(fuses.patch)});
        // The same camera is used without opening it again: handing over the sequence must be
        // enough to turn the refusal above into a start.
        EXPECT_EQ(camera.filter.DevicesGet().sensor->SecureBootSeqSet(
                      sequence.data(), static_cast<unsigned>(sequence.size())),
                  0);
        EXPECT_EQ(camera.Start(), 0);
        EXPECT_TRUE(camera.Next());
        // The lens is moved after the late boot to show that the devices beside the sensor work as
        // well. Three frames give the command time to take effect.
        camera.filter.FocusPositionSet(0, 2, 128, true);
        after(camera, 3);
        EXPECT_EQ(camera.filter.DevicesGet().focus->CurrentPositionGet(), 128);
    };
    with_camera(body, []() -> CAutoFocusDevice* { return new Lens; });
}

TEST_F(Capture, The128thInterfaceErrorStartsTheRecovery) {
    with_camera([&](RawCamera& camera) {
        camera.Start();
        camera.filter.ManualExposureGainSet(0, 5000, 0x200, 0x100, 0x100, 0, 0, true);
        // Waits a millisecond so that the error is handled before the next one comes, then takes a
        // frame if there is one. Without that, over 127 rounds the host's three buffers would fill
        // up and frames would be dropped for another reason.
        const auto fail = [&] {
            interface().report(chip::SensorInterface::overflow);
            sleep(1);
            camera.Next(0);
        };
        for (int errors = 0; errors < 127; ++errors)
            fail();
        // Three good frames lie between error 127 and error 128. They must neither start the
        // recovery nor set the count back, since the next single error has to trigger it.
        after(camera, 3);
        EXPECT_THAT(said(), Not(HasSubstr("error recovery")));
        fail();
        const auto frame = after(camera, 4);
        EXPECT_THAT(said(), HasSubstr("Perform error recovery (1)"));
        ASSERT_TRUE(frame);
        // The recovery restarts the sensor, and the exposure set by hand has to survive it. The
        // 956 lines in 4982 µs make about 5.21 µs a line, which is how close the sensor comes to
        // the 5000 µs asked for.
        EXPECT_EQ(frame->ae.integrationTimeUs, 4982u);
        EXPECT_EQ(cameras[0].frame().exposure.lines, 956u);
    });
}

TEST_F(Capture, AStillMayBeAskedForBeforeTheStreamAndEndsWithIt) {
    with_camera([&](RawCamera& camera) {
        const sCICCaptureNowOptions usual = {};
        EXPECT_EQ(camera.filter.CaptureNow(0, &usual), 0);
        // The first stream must serve the request made before it, hence 1. The second must show 0,
        // although five more requests were made just before the first was stopped: what is still
        // open ends with its stream.
        for (const int expected : {1, 0}) {
            camera.Start();
            int stills = 0;
            for (int frame = 0; frame < 5; ++frame)
                stills += camera.Next()->tm.bCaptureNow;
            EXPECT_EQ(stills, expected);
            for (int late = 0; late < 5; ++late)
                camera.filter.CaptureNow(0, &usual);
            camera.Stop();
        }
    });
}

TEST_F(Capture, AStillWhoseLinkBreaksIsTakenOfALaterFrame) {
    with_camera([&](RawCamera& camera) {
        camera.Start();
        const sCICCaptureNowOptions usual = {};
        // Seven moments from 0 to 60 ms cover almost two frame periods, so the error falls before,
        // during and after the frame that was meant to be the still.
        for (int milliseconds = 0; milliseconds <= 60; milliseconds += 10) {
            SCOPED_TRACE(milliseconds);
            after(camera, 4);
            camera.filter.CaptureNow(0, &usual);
            sleep(milliseconds);
            camera.filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
            int stills = 0;
            for (int frame = 0; frame < 12; ++frame)
                stills += camera.Next()->tm.bCaptureNow;
            // Exactly one still for one request: 0 would mean that it was lost with the broken
            // frame, 2 that it was repeated although the first was delivered.
            EXPECT_EQ(stills, 1);
        }
    });
}

TEST_F(Capture, AStillThatFindsItsPipeFullIsTakenOfALaterFrame) {
    with_camera([&](RawCamera& camera) {
        const sCICCaptureNowOptions usual = {};
        camera.Start(STREAMING_MODE_OTF);
        // Nine or so frame periods are enough to fill the pipe, so the request below meets a
        // stream whose output is blocked.
        sleep(300); // nobody takes the frames
        camera.filter.CaptureNow(0, &usual);
        // Leaves the request waiting for some three frame periods while the pipe stays full. It
        // has to be kept until there is room, not used up on a frame that can't be delivered.
        sleep(100);
        int stills = 0;
        for (int frame = 0; frame < 8; ++frame)
            stills += camera.Next()->tm.bCaptureNow;
        EXPECT_EQ(stills, 1);
    });
}

TEST_F(Capture, EachModeDeliversOnItsOwnPins) {
    struct Row {
        eStreamingMode mode;
        bool frames, raw, statistics;
    };
    with_camera([&](RawCamera& camera) {
        for (const Row row :
             {Row{STREAMING_MODE_STANDBY, false, false, false},
              Row{STREAMING_MODE_DMA, true, true, true}, Row{STREAMING_MODE_OTF, true, false, true},
              Row{STREAMING_MODE_DMA_OTF, true, true, true},
              Row{STREAMING_MODE_SIF_DMA, true, true, false}}) {
            SCOPED_TRACE(row.mode);
            // The tap is bound before the start so that it sees the first statistics. It is made
            // anew for each mode, so none are carried over from the row before.
            Tap statistics(camera, CIC_OUTPUT_STAT0);
            ASSERT_EQ(camera.Start(row.mode), 0);
            // The buffer taken here is a temporary and goes back at the end of the statement, so
            // it doesn't count against the pools later.
            EXPECT_EQ(static_cast<bool>(RawCamera::Take(statistics.pipe, 100)), row.statistics);
            {
                const auto frame = after(camera, 4); // by now the statistics' pipe is full
                EXPECT_EQ(static_cast<bool>(frame), row.frames);
                EXPECT_EQ(static_cast<bool>(frame.raw), row.raw);
            }
            EXPECT_EQ(camera.Stop(), 0);
            // What nobody took out of the tap is still lent out, so it has to be dropped before
            // the pools are counted.
            statistics.pipe.Drop();
            EXPECT_TRUE(camera.PoolsAreFull());
        }
    });
}

TEST_F(Capture, ASelectedConfigurationStartsAtItsOwnRate) {
    constexpr std::uint32_t faster = 8;
    with_camera([&](RawCamera& camera) {
        camera.Start();
        const std::uint16_t usual = camera.Next()->frameRate;
        camera.Stop();
        for (const auto& [configuration, times] : {std::pair(video_mode, 1), {faster, 2}}) {
            // Rates are in 1/256 of a frame a second. The usual one is about 7680, so a third of
            // it asks for 10 frames a second, first as a limit and then by hand.
            camera.filter.InitFrameRateSet(0, usual / 3u);
            camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, usual / 3u, 0, true);
            // Has to come after the two slow rates, because selecting a configuration is what must
            // lift them. The stream then runs at 1 or 2 times the usual rate, with a tolerance of
            // 256, one frame a second.
            EXPECT_EQ(camera.filter.ConfigurationSet(0, configuration, true), 0);
            camera.Start();
            EXPECT_NEAR(camera.Next()->frameRate, times * usual, 256);
            camera.Stop();
        }
    });
}

TEST_F(Capture, AFrameThatIsArmedTooLateLosesNoCommand) {
    with_camera([&](RawCamera& camera) {
        Tap statistics(camera, CIC_OUTPUT_STAT0); // nobody answers
        ASSERT_EQ(camera.Start(STREAMING_MODE_DMA_OTF), 0);
        for (int moment = 0; moment < 20; ++moment) {
            // Makes room in the tap once a round, so that frames move on for a while and then are
            // held up again.
            statistics.pipe.Drop();
            sleep(11);
            // A command that waits for a frame must still succeed if that frame was armed too late
            // and never came to pass.
            EXPECT_EQ(camera.filter.AFStatConfig(0, true), 0) << moment;
        }
        std::uint32_t missed = 0;
        camera.filter.ErrorCountGet(0, eCICErrorSource{5}, &missed);
        // Shows that frames really were missed. Without it the test could pass on a machine where
        // the arming was never late.
        EXPECT_GT(missed, 0u);
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(Capture, ARecordThatIsSentAheadTellsWhenItsFrameHasBegun) {
    with_camera([&](RawCamera& camera) {
        constexpr std::uint32_t fastest = 3;
        camera.filter.ConfigurationSet(0, fastest, true);
        Tap statistics(camera, CIC_OUTPUT_STAT0); // nobody answers, so frames are armed late
        ASSERT_EQ(camera.Start(STREAMING_MODE_DMA_OTF), 0);
        auto frame = camera.Next();
        for (int i = 0; i < 8; ++i) {
            // The time the record had when it arrived is kept, because the record may still be
            // corrected once its frame really begins.
            const std::uint64_t expected = frame->timestamp;
            statistics.pipe.Drop();
            // The next frame is awaited while the earlier one is still held. By then the earlier
            // frame has begun, so both its record and the host's block must show the final time.
            auto next = camera.Next();
            ASSERT_TRUE(next) << i;
            EXPECT_EQ(frame.block().header()->timestamp.value(), frame->timestamp) << i;
            // Adding 10 before the unsigned comparison allows both directions: a correction of -10
            // gives 0, one of 9 gives 19, and both pass, while -11 wraps to a huge number. The
            // first frame may be further off.
            EXPECT_TRUE(i == 0 || frame->timestamp - expected + 10 < 20) << i;
            frame = std::move(next);
        }
    });
}

TEST_F(Capture, AFilmsRecordThatIsSentAheadHasTheFilmsTime) {
    with_camera([&](RawCamera& camera) {
        ASSERT_EQ(camera.Start(STREAMING_MODE_DMA_OTF), 0);
        // The film is a frame the test goes on holding through the stop, so that its raw image and
        // block are still there to be played.
        const auto film = after(camera, 2);
        ASSERT_TRUE(film && camera.Next());
        ASSERT_EQ(camera.Stop(), 0);
        ASSERT_EQ(camera.filter.Replay(0, "", 1, true, REPLAY_INPUT_BUFFERS, "", film.raw.get(),
                                       film.host.get()),
                  0);
        ASSERT_EQ(camera.Start(STREAMING_MODE_DMA_OTF), 0);
        ASSERT_EQ(camera.filter.PostStreamingStart(0), 0);
        const auto frame = camera.Next();
        // Waits for a second frame before the first is compared, so that a time that is filled in
        // late has arrived.
        ASSERT_TRUE(frame && camera.Next());
        EXPECT_EQ(frame.block().header()->timestamp.value(), frame->timestamp);
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(Capture, AFilmLeavesRecoveryAsTheHostHasSetItLast) {
    with_camera([&](RawCamera& camera) {
        constexpr std::uint32_t recovery = 0x0500;
        ASSERT_EQ(camera.Start(), 0);
        const auto film = after(camera, 2);
        ASSERT_TRUE(film && camera.Stop() == 0);
        // Takes no value or one, and writes it between loading the film and starting it. It
        // returns the mask as it stands after the stop. As it returns a value, it can use EXPECT
        // but not ASSERT.
        const auto recovery_behind_a_film = [&](auto... written) {
            // A value the property can't be expected to have, so a read that leaves the variable
            // alone fails the comparison.
            std::uint32_t mask = 0xBAD;
            EXPECT_EQ(camera.filter.Replay(0, "", 1, true, REPLAY_INPUT_BUFFERS, "", film.raw.get(),
                                           film.host.get()),
                      0);
            (camera.filter.PropertyWrite(0, recovery, written), ...);
            EXPECT_TRUE(camera.Start() == 0 && camera.Stop() == 0);
            camera.filter.PropertyRead(0, recovery, &mask);
            return mask;
        };
        // Without a write the mask must be 1 again after the film. With a 0 written while the film
        // was already loaded, the 0 must remain: the stop may not bring back the value from before
        // the loading.
        EXPECT_EQ(recovery_behind_a_film(), 1u);
        EXPECT_EQ(recovery_behind_a_film(0), 0u);
    });
}

TEST_F(Capture, AFastFrameThatIsArmedLateIsWaitedFor) {
    with_camera([&](RawCamera& camera) {
        constexpr std::uint32_t fastest = 3; // 240 frames a second
        camera.filter.ConfigurationSet(0, fastest, true);
        Tap statistics(camera, CIC_OUTPUT_STAT0); // nobody answers
        ASSERT_EQ(camera.Start(), 0);
        // At 240 frames a second a frame lasts about 4.2 ms, so a short delay already makes the
        // arming late. The filter has to wait for the frame that follows instead of taking the gap
        // for an error.
        for (int late = 0; late < 5; ++late) {
            EXPECT_TRUE(after(camera, 4)) << late;
            statistics.pipe.Drop();
        }
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_THAT(said(), Not(HasSubstr("error recovery")));
    });
}

TEST_F(Capture, AStopAtAnyMomentLeavesThePoolsFullAndTheOtherCameraAlone) {
    constexpr eStreamingMode modes[] = {STREAMING_MODE_DMA, STREAMING_MODE_OTF,
                                        STREAMING_MODE_DMA_OTF, STREAMING_MODE_SIF_DMA};
    with_camera(
        [&](RawCamera& camera) {
            RawCamera tele(*pair, 1, 1, 0);
            // With no pipe bound to its output, the second camera's frames need nobody to take
            // them and it can run through all the rounds untended.
            tele.filter.BindOutput(1, 0, CIC_OUTPUT_0, nullptr);
            tele.Start();
            for (int round = 0; round < 100; ++round) {
                camera.filter.StreamingModeSet(0, modes[round % 4], true);
                camera.filter.CaptureStart(0);
                // Every ninth round stops a capture whose sensor was never started. As 4 and 9
                // share no factor, this meets each of the modes in turn: rounds 0, 9, 18 and 27
                // have modes 0, 1, 2 and 3.
                if (round % 9 != 0) camera.filter.StreamingStart(0);
                // Since 7 and 73 share no factor, the first 73 rounds hit each delay from 0 to 72
                // ms once: round 1 sleeps 7 ms, round 11 sleeps 77 - 73 = 4 ms.
                sleep(round * 7 % 73);
                ASSERT_EQ(camera.Stop(), 0) << round;
                ASSERT_TRUE(camera.PoolsAreFull()) << round;
            }
            tele.Stop();
            const auto& counts = board.front_end().interface(1).counts();
            EXPECT_GT(counts.written, 100u);
            // Frames seen but not written are lost ones. The second camera may lose a few at its
            // own stop, but none to the hundred stops of the first.
            EXPECT_LE(counts.seen - counts.written, 3u); // those of the stop, by its moment
        },
        []() -> CAutoFocusDevice* { return new Lens; });
}

TEST_F(Capture, ACropReachesSensorAndMemory) {
    with_camera([&](RawCamera& camera) {
        chip::Cutout cut = {};
        std::uint32_t top = 0;
        interface().listen([&](const auto& passage) { cut = passage.crop, top = passage.frame.y; });
        camera.Start();
        after(camera, 2);
        const std::uint32_t whole_top = top;
        sZoomParam zoom = {};
        zoom.valid.sensorReadOutCrop = true;
        zoom.sensorReadOutCropRect = {256, 128, 1024, 768};
        EXPECT_EQ(camera.filter.ZoomUpdate(0, &zoom), 0);
        const auto frame = after(camera, 3);
        ASSERT_TRUE(frame);
        EXPECT_EQ(frame.info.width, 1024);
        EXPECT_EQ(frame.info.height, 768);
        EXPECT_EQ(cut.x, 256u);
        // The vertical offset may be shared between the sensor and the cutout in the front end. If
        // the sensor starts 120 lines lower, the cutout has to skip the other 8. Only the sum is
        // fixed.
        EXPECT_EQ(top - whole_top + cut.y, 128u);
        EXPECT_EQ(cut.height, 768u);
        EXPECT_THAT(said(), Not(HasSubstr("SIF errors")));
        // A rectangle that starts at column 5000 lies outside the image and must be refused, not
        // trimmed.
        zoom.sensorReadOutCropRect.x = 5000;
        EXPECT_EQ(camera.filter.ZoomUpdate(0, &zoom), -1);
    });
}

TEST_F(Capture, BinningForTheStatisticsLeavesTheFrameInMemoryWhole) {
    with_camera([&](RawCamera&) {
        std::uint32_t step = 0;
        board.front_end().interface(1).listen([&](const auto& it) { step = it.binned.step_x; });
        RawCamera tele(*pair, 1, 1, 0);
        // The mode that delivers statistics has them binned by 2, the one without leaves the step
        // at 1. In both the image in memory must keep the sensor's full size.
        for (const auto& [mode, expected] :
             {std::pair(STREAMING_MODE_DMA, 2u), std::pair(STREAMING_MODE_SIF_DMA, 1u)}) {
            tele.Start(mode);
            const auto frame = after(tele, 2);
            EXPECT_EQ(step, expected);
            EXPECT_EQ(frame.info.width, tele.sensor.width);
            EXPECT_EQ(frame.info.height, tele.sensor.height);
            tele.Stop();
        }
    });
}

TEST_F(Capture, AShadingTableIsAnsweredOnceAndAtANewCropAgain) {
    constexpr std::size_t size = sizeof(sLensShadingMeta), alignment = 64;
    with_camera([&](RawCamera& camera) {
        CBufferPoolStatic tables("Tables", nullptr, 1, 1, &size, &alignment);
        CPipe shading("LSC", nullptr, 2);
        camera.filter.BindInput(0, 0, CIC_INPUT_LSC, &shading);
        {
            Tap answers(camera, CIC_OUTPUT_LSC);
            // Counts the answers over five frames. The tap is polled without waiting, and the
            // loop's own step takes a frame, which sets the pace and gives the buffers back.
            const auto answered = [&] {
                int count = 0;
                for (int frame = 0; frame < 5; ++frame, camera.Next())
                    count += static_cast<bool>(RawCamera::Take(answers.pipe, 0));
                return count;
            };
            camera.Start();
            const sBTRect crop = camera.Next()->zoom.crop;
            HeldBuffer table = HeldBuffer::From(&tables);
            std::memset(table->DataPointer(), 0, size);
            // The table is marked with the crop that is in use, so the first answer belongs to
            // this crop.
            table.as<sLensShadingMeta>()->crop = crop;
            const pellumMsg message =
                pellumMsgOfBuffers(0, std::array<CBuffer*, 1>{table.get()}, sFrameExtraInfo{});
            shading.Post(&message, 0);
            EXPECT_EQ(answered(), 1);
            sZoomParam zoom = {};
            zoom.valid.sensorReadOutCrop = true;
            zoom.sensorReadOutCropRect = {256, 128, 1024, 768};
            camera.filter.ZoomUpdate(0, &zoom);
            // No second table is posted. The new crop alone must bring one more answer for the
            // table the filter already has.
            EXPECT_EQ(answered(), 1);
            camera.Stop();
        }
        // The pipe is local to this body, so the filter must let go of it before it is destroyed.
        camera.filter.BindInput(0, 0, CIC_INPUT_LSC, nullptr);
    });
}

TEST_F(Capture, AFrameThatIsSentBackGetsTheRecordThatItHad) {
    with_camera([&](RawCamera& camera) {
        CPipe back("Back", nullptr, 2);
        camera.filter.BindInput(0, 0, CIC_INPUT_REPROCESS, &back);
        camera.Start();
        camera.filter.ManualExposureGainSet(0, 7000, 0x300, 0x123, 0x157, 0, 0, true);
        {
            // Six frames give the exposure set by hand time to reach the image, so the record has
            // values of its own to be compared later. The inner block returns the frame before the
            // pools are counted.
            const RawCamera::Frame taken = after(camera, 6);
            camera.Stop();
            camera.filter.StreamingModeSet(0, STREAMING_MODE_REPROCESS, true);
            camera.filter.CaptureStart(0);
            // Other filters have written to the block meanwhile.
            auto& colours = *taken.block().section<sCIspMetaDataSharedRawProc>();
            std::ranges::copy(std::array{7000, 4096, 9000}, colours.awbGains);
            std::ranges::copy(std::array{8192, 4096, 6000}, colours.wbGains);
            // Needs 41 bits, so a score that passes through 32 bits on its way would come out as
            // 0.
            taken.block().section<sCIspMetaDataSharedAF>()->windowScores[15] = 1ull << 40;
            auto& exposure = *taken.block().section<sCIspMetaDataSharedAE>();
            exposure.exposureBias = 64;
            exposure.aeMode = AE_MODE_EV_LOCK;
            exposure.aeLockEITRatio = 512;
            exposure.gainFactor32 = 0; // an older firmware hasn't told it
            const pellumMsg message = pellumMsgOfBuffers(
                0, std::array<CBuffer*, 3>{taken.raw.get(), taken.host.get()}, taken.info);
            back.Post(&message, 0);

            const RawCamera::Frame again = camera.Next();
            ASSERT_TRUE(again);
            // Gathers the fields that must be the same both times. The raw buffer's address is
            // among them, so the image has to come back in the buffer it was sent in, not in a
            // copy.
            const auto gist = [](const RawCamera::Frame& it) {
                return std::tuple(it.raw.get(), it->timestamp, it->ae.integrationTimeUs,
                                  it->ae.gainAnalog, it->ae.gainSensor, it->ae.gainDigi,
                                  it->blackLevel, it->format.pixelFormat, it->configIndex,
                                  it->zoom.rawDMASrcCropRect.width, it.info.height);
            };
            EXPECT_EQ(gist(again), gist(taken));
            // Guards the comparison above: with a digital gain of 0x100 a record that was merely
            // reset could look the same.
            EXPECT_NE(taken->ae.gainDigi, 0x100);
            // The block has three gains, the record four, so the middle one appears twice.
            EXPECT_THAT(again->wbGains, testing::ElementsAre(8192, 4096, 4096, 6000));
            EXPECT_THAT(again->awb.wbGains, testing::ElementsAre(7000, 4096, 4096, 9000));
            // These follow from wbGains, scaled so that the smallest is 2048: 8192, 4096 and 6000
            // are halved to 4096, 2048 and 3000.
            EXPECT_THAT(again->awb.normGains, testing::ElementsAre(4096, 2048, 2048, 3000));
            EXPECT_EQ(again->af.windowScores[15], 1ll << 40);
            EXPECT_EQ(again->ae.exposureBias, 64);
            // The block's ratio has a scale four times as fine: 512 / 4 = 128.
            EXPECT_EQ(again->ae.aeLockRatio, 128);
            // The 0 written above stands for a value that was not told and must become 256, not be
            // passed on as a factor of nothing.
            EXPECT_EQ(again->ae.gainFactor32, 256);

            // Exposure control answers, and the block has to suit the next pass.
            Results control(camera);
            const auto result = std::make_unique<sAEMetaDataExt>();
            result->updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN;
            result->exposure = taken->ae.exposure;
            result->gainAnalog = result->gainDigi = 0x100;
            control.post(*result);
            sleep(10);
            const auto& input = *taken.block().section<sCIspMetaDataSharedInput>();
            EXPECT_EQ(exposure.gainAnalog, 0x100);
            // Exposure control asks for a digital gain of 0x100, so what remains in the block is
            // just the gain that makes up for the black level.
            EXPECT_EQ(exposure.gainDigi, input.blackLevelRangeGain);
            EXPECT_EQ(exposure.gainDigi32, input.blackLevelRangeGain);
        }
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_TRUE(camera.PoolsAreFull());
        camera.filter.BindInput(0, 0, CIC_INPUT_REPROCESS, nullptr);
        // An ordinary start must work again after the reprocessing, with the sensor really
        // running.
        camera.Start();
        EXPECT_TRUE(after(camera, 2));
        EXPECT_TRUE(cameras[0].is_streaming());
        camera.Stop();
    });
}

/// The other camera of a pair may keep the task meanwhile.
struct BusyLens : Lens {
    // Runs whatever the test has put into meanwhile as part of the reset, so the filter's task is
    // kept busy for just that long.
    int Reset() override {
        if (meanwhile) meanwhile();
        return 0;
    }
    // Static, because the lens is made inside with_camera by the factory and the test has no
    // pointer to it.
    static inline std::function<void()> meanwhile;
};

TEST_F(Capture, AFrameThatIsSentBackHasTheShadingThatWaitsBesideIt) {
    constexpr std::size_t size = sizeof(sLensShadingMeta), alignment = 64;
    const auto body = [&](RawCamera& camera) {
        CBufferPoolStatic tables("Tables", nullptr, 1, 1, &size, &alignment);
        CPipe back("Back", nullptr, 2), shading("LSC", nullptr, 1);
        camera.filter.BindInput(0, 0, CIC_INPUT_REPROCESS, &back);
        camera.filter.BindInput(0, 0, CIC_INPUT_LSC, &shading);
        camera.Start();
        {
            const RawCamera::Frame taken = after(camera, 2);
            camera.Stop();
            camera.filter.StreamingModeSet(0, STREAMING_MODE_REPROCESS, true);
            camera.filter.CaptureStart(0);
            Tap frames(camera, CIC_OUTPUT_0);
            const HeldBuffer table = HeldBuffer::From(&tables);
            std::memset(table->DataPointer(), 0, size);
            // Both messages are posted while the task is held in the reset, so it finds the table
            // and the frame waiting together when it returns. The frame must then take the table
            // along, though neither was there when the task last looked.
            BusyLens::meanwhile = [&] {
                pellumMsg message =
                    pellumMsgOfBuffers(0, std::array<CBuffer*, 1>{table.get()}, sFrameExtraInfo{});
                shading.Post(&message, 0);
                message = pellumMsgOfBuffers(
                    1, std::array<CBuffer*, 3>{taken.raw.get(), taken.host.get()}, taken.info);
                back.Post(&message, 0);
            };
            camera.filter.DeviceReset(0, CIC_DEVICE_FOCUS);
            // The function refers to locals of this body, so it is removed at once. A later reset
            // of the lens would otherwise call it after they are gone.
            BusyLens::meanwhile = nullptr;

            pellumMsg message;
            ASSERT_EQ(frames.pipe.Pend(&message, 200), 0);
            EXPECT_EQ(message.references.buffers[CIC_BUFFER_LSC], table.get());
            // The pipe is read directly here, so nobody else gives up the references that came
            // with the message. Each is taken over and released, or the pools would not be full
            // below.
            for (CBuffer* const buffer : message.buffers())
                HeldBuffer{buffer}.Release();
        }
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_TRUE(camera.PoolsAreFull());
        camera.filter.BindInput(0, 0, CIC_INPUT_REPROCESS, nullptr);
        camera.filter.BindInput(0, 0, CIC_INPUT_LSC, nullptr);
    };
    with_camera(body, []() -> CAutoFocusDevice* { return new BusyLens; });
}

TEST_F(Capture, AnExposureOutlivesItsStreamIfTheHostAsks) {
    constexpr std::uint32_t keep = 0x53C, fps = 256;
    with_camera([&](RawCamera& camera) {
        const auto first = [&](std::uint32_t rate) {
            camera.filter.InitFrameRateSet(0, rate);
            camera.Start();
            // The two values come from two different frames, the first two of the stream, so both
            // must already have the exposure that is expected.
            return std::pair(camera.Next()->ae.integrationTimeUs, camera.Next()->ae.gainAnalog);
        };
        camera.filter.PropertyWrite(0, keep, 1);
        // At 15 frames a second a frame lasts 66.7 ms, so the 50 ms set below fit into it.
        first(15 * fps);
        camera.filter.ManualExposureGainSet(0, 50'000, 0x180, 0x100, 0x100, 0, 0, true);
        after(camera, 6);
        camera.Stop();
        const auto [time, gain] = first(30 * fps); // a frame is too short for it
        EXPECT_NEAR(time, 33'333, 100);
        // The brightness has to stay the same: the time falls from 50'000 to 33'333 µs, so the
        // gain rises from 384 to 384 * 50'000 / 33'333 = 576.
        EXPECT_NEAR(gain, 0x180 * 50'000 / 33'333, 4);
        EXPECT_NEAR(cameras[0].frame().exposure.seconds, 0.0333, 0.0002);
        camera.Stop();
        camera.filter.PropertyWrite(0, keep, 0);
        // Without the property the next stream begins with the plain gain again, whatever the last
        // one ended with.
        EXPECT_EQ(first(30 * fps).second, 0x100);
    });
}

TEST_F(Capture, ARateByHandLastsUntilNothingIsSetByHand) {
    constexpr std::uint32_t fps = 256, no_time = ~0u;
    constexpr std::uint16_t no_gain = 0xFFFF;
    with_camera([&](RawCamera& camera) {
        // All ones in the time and the gains mean that none of them is set by hand, which also
        // ends a rate that was.
        const auto automatic = [&] {
            camera.filter.ManualExposureGainSet(0, no_time, no_gain, no_gain, no_gain, 0, 0, true);
        };
        const auto by_hand = [&](std::uint32_t rate) {
            camera.filter.ManualExposureGainSet(0, 8000, 256, 256, 256, rate * fps, 0, true);
        };
        const auto with_projector = [&](std::uint32_t rate) {
            ProjectorMode dark = {};
            camera.filter.ManualExposureGainProjectorSet(0, 8000, 256, 256, 256, rate * fps, &dark,
                                                         0, true);
        };
        const auto expect_rate = [&](std::uint32_t rate) {
            camera.Start();
            EXPECT_NEAR(camera.Next()->frameRate, rate * fps, 10);
            camera.Stop();
        };
        // A limit that is set behind it counts, though it is the same.
        for (const std::uint32_t limit : {24, 15}) {
            by_hand(15);
            expect_rate(15);
            camera.filter.InitFrameRateSet(0, limit * fps);
            automatic();
            expect_rate(limit);
        }
        by_hand(20);
        // Comes after the 20 set with the exposure and must prevail over it.
        camera.filter.ManualFrameRateSet(0, 10 * fps, eCICManualFrameRateMode{2}, true);
        expect_rate(10);
        camera.filter.InitFrameRateSet(0, 15 * fps);
        by_hand(10);
        // Two streams one after the other, since a rate set while the camera is stopped must hold
        // for more than the next start.
        expect_rate(10), expect_rate(10);
        // A rate of 0 takes away the 10, although time and gains are still set by hand, and the
        // limit of 15 counts again. The call with the projector below must do the same.
        by_hand(0);
        expect_rate(15);
        by_hand(10);
        expect_rate(10);
        with_projector(0);
        expect_rate(15);
        by_hand(10);
        expect_rate(10);
        automatic();
        camera.Start();
        EXPECT_NEAR(camera.Next()->frameRate, 15 * fps, 10);

        // Nor does a break of the link in the dark slow the next stream down.
        by_hand(10);
        after(camera, 5);
        cameras[0].mute(true);
        sleep(700);
        cameras[0].mute(false);
        EXPECT_NEAR(after(camera, 2)->frameRate, 10 * fps, 10);
        camera.Stop();
        camera.Start();
        EXPECT_NEAR(camera.Next()->frameRate, 15 * fps, 10);
        camera.Stop();
    });
}

TEST_F(Capture, TheDummySensorStreamsWithoutHardware) {
    with_camera([&](RawCamera& camera) {
        EXPECT_EQ(camera.filter.PropertyWrite(0, 0x05B0, 0x1234), -1);
        EXPECT_EQ(camera.filter.DevicesGet().sensor->IDGet(), 0x343u);
        EXPECT_EQ(camera.filter.TestPatternConfig(0, 1, 8, true), 0); // others have fewer
        // The two dummies take turns, and the size of the data beside the image tells which is in
        // place: 254016 on even rounds, 0 on odd ones. A hundred changes would also bring out
        // anything that is not given back.
        for (int round = 0; round < 100; ++round) {
            ASSERT_EQ(camera.filter.SensorInstall(0, round % 2 ? 0x314 : 0x303), 0);
            sCICConfigurationGet fourth = {};
            EXPECT_EQ(camera.filter.ConfigurationGet(0, 4, &fourth, {}), 0);
            EXPECT_EQ(fourth.nonImageDataSize, round % 2 ? 0u : 254016u);
        }
        camera.Start();
        EXPECT_TRUE(after(camera, 6)); // it takes a moment to load its tables
        EXPECT_EQ(camera.Stop(), 0);
        EXPECT_EQ(camera.filter.SensorInstall(0, 0xBEEF), 0);
        camera.Start();
        EXPECT_TRUE(after(camera, 3));
        EXPECT_EQ(camera.Stop(), 0);
    });
}

TEST_F(Capture, TheSensorHasItsOwnTuningAgainAfterTheDummy) {
    with_camera([&](RawCamera& camera) {
        // Asks the service anew at each call, because installing a sensor may replace what an
        // earlier answer referred to.
        const auto tuned_for = [] { return CTuningParamService::OfChannel(0)->IDGet(); };
        ASSERT_EQ(tuned_for(), 0x343u);
        ASSERT_EQ(camera.filter.SensorInstall(0, 0xBEEF), 0);
        EXPECT_NE(tuned_for(), 0x343u);
        // Closing and opening must detect the real sensor again and bring its tuning with it. The
        // stream after it shows that the dummy has left nothing behind.
        camera.Close(), camera.Open();
        EXPECT_EQ(tuned_for(), 0x343u);
        camera.Start();
        EXPECT_TRUE(after(camera, 3));
        EXPECT_EQ(camera.Stop(), 0);
    });
}

} // namespace
} // namespace camera::test
