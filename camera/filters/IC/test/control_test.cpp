/*
 * Sets exposure, gain, frame rate and lens position while a simulated camera streams, and checks
 * that each frame's metadata tells what the sensor and the lens really did. Settings by hand go to
 * the filter directly, those of the control loops are posted as results, and both show only some
 * frames later, so the tests let frames pass before they look. The exposure tests record what the
 * sensor used by its frame number and find it again through the number in the metadata. Further
 * tests stop, refuse, delay or disturb commands, up to a long random run after which the camera
 * must still stop, have its buffers back and stream again.
 */
#include "camera/common/test/client.h"
#include "camera/drivers/LensCtrlDrv/test/moves.h"
#include "camera/filters/IC/test/capture_rig.h"

#include <map>
#include <random>

namespace camera::test {
namespace {

CAutoFocusDevice* new_lens() { return new Lens; }
// Valid only where with_camera was given new_lens, since the cast isn't checked.
Lens& lens_of(RawCamera& camera) { return static_cast<Lens&>(*camera.filter.DevicesGet().focus); }

struct Exposure : Capture {
    Exposure() {
        // The listener hears of each frame from the sensor's side, so the values in the map don't
        // depend on what the filter believes it has set.
        cameras[0].listen(
            [this](const chip::SensorFrame& frame) { exposed[frame.number] = frame.exposure; });
    }

    /// While frames come, with a result of exposure control that asks for what they have.
    void with_result(const std::function<void(RawCamera&, Results&, sAEMetaDataExt&)>& body) {
        with_camera([&](RawCamera& camera) {
            Results results(camera);
            camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
            camera.Start();
            static sAEMetaDataExt result;
            // Only the part that a frame's metadata shares with a result is copied. The body sets
            // updateFlags and the values that it wants to differ, and posts the result itself.
            static_cast<sAEMetaData&>(result) = after(camera, 2)->ae;
            body(camera, results, result);
        });
    }
    void expect_truthful(const RawCamera::Frame& frame) {
        // A failed assertion leaves only this function; the calling test goes on with its next
        // frame.
        ASSERT_TRUE(frame);
        // Throws if the sensor never exposed a frame of that number, so an invented number can't
        // pass.
        const chip::Exposure& real = exposed.at(frame->frameCount);
        const auto& told = *frame.block().section<sCIspMetaDataSharedAE>();
        // One per cent is allowed either way: the time is in microseconds, so seconds times 10,000
        // is a hundredth of it. The gain has eight fractional bits, 256 being 1.
        EXPECT_NEAR(told.exposureTime, real.seconds * 1e6, real.seconds * 1e4) << frame->frameCount;
        EXPECT_NEAR(told.gainAnalog / 256.0, real.analog_gain, real.analog_gain / 100)
            << frame->frameCount;
    }

    std::map<std::uint32_t, chip::Exposure> exposed;
};

TEST_F(Exposure, EachFrameHasTheExposureThatItsMetadataTellsOf) {
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        std::set<std::pair<std::uint32_t, std::uint32_t>> seen;
        for (int i = 0; i < 12; ++i) {
            // Time and gain change in opposite directions, 10 ms at 1 against 5 ms at 2, so a
            // frame that has the new time with the old gain is found out, though either whole pair
            // gives the same brightness.
            camera.filter.ManualExposureGainSet(0, i % 2 ? 5000 : 10'000, i % 2 ? 0x200 : 0x100,
                                                0x100, 0x100, 0, 0, true);
            const auto frame = camera.Next();
            expect_truthful(frame);
            // The first frames may still have the 8 ms from before the loop.
            if (i > 3) seen.emplace(frame->ae.integrationTimeUs, exposed[frame->frameCount].lines);
        }
        // The metadata gives the time that was exposed, not the one asked for. A line takes about
        // 5.21 µs, so 10,000 µs would be some 1918 lines; 1916 are exposed, which is 9986 µs. That
        // there are just two pairs shows that time and lines change together.
        EXPECT_THAT(seen, testing::ElementsAre(std::pair{4982, 956}, std::pair{9986, 1916}));
    });
}

/// Nobody sets it again while the host holds it.
TEST_F(Exposure, AStreamsFirstExposureMayBeHalfAFrame) {
    constexpr std::uint32_t fast = 3; // 240 frames a second
    with_camera([&](RawCamera& camera) {
        camera.filter.ConfigurationSet(0, fast, true);
        // At 240 frames a second a frame lasts about 4167 µs, so this is just under half of it.
        camera.filter.ManualExposureGainSet(0, 2075, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        expect_truthful(after(camera, 2));
    });
}

/// The statistics answer none, so each begins before its interface is armed.
TEST_F(Exposure, AFrameInThePlaceOfAMissedOneTellsOfItsOwnExposure) {
    constexpr std::uint32_t hardly_blanks = 1;
    with_camera([&](RawCamera& camera) {
        Tap statistics(camera, CIC_OUTPUT_STAT0);
        camera.filter.ConfigurationSet(0, hardly_blanks, true);
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        for (int i = 0; i < 12; ++i) {
            camera.filter.ManualExposureGainSet(0, i % 2 ? 5000 : 10'000, i % 2 ? 0x200 : 0x100,
                                                0x100, 0x100, 0, 0, true);
            expect_truthful(camera.Next());
            // Nobody reads the statistics, so they are thrown away to keep the pipe from filling
            // up.
            statistics.pipe.Drop();
        }
        // Without a missed frame the test would have shown nothing, so it insists that there was
        // one.
        EXPECT_GT(interface().counts().missed, 0u);
    });
}

TEST_F(Exposure, AWriteThatComesTooLateLeavesTheMetadataTrue) {
    with_camera([&](RawCamera& camera) {
        CSMBusController& bus = *configurator->SMBInstanceGet(
            CSystemConfigurator::ConnectivitiesGet(0)->i2c[I2C_SENSOR]);
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        for (std::uint16_t i = 0; i < 16; ++i) {
            // For two frames there is time for the exposure, but not for the gain.
            static constexpr auto margin = [](void* late, eDeviceI2CUpdateType type) {
                return late != nullptr && type == I2C_UPDATE_ANALOG_GAIN ? 0u : ~0u;
            };
            // The margin is gone from round 5 and back from round 7. The second registration
            // passes null, which makes the same function answer with unlimited time again.
            if (i == 5 || i == 7) bus.RegisterVBlankMargin(margin, i == 5 ? &bus : nullptr);
            // The last change asks for 13,000 µs in round 10; the five rounds after it set
            // nothing, so whatever was put off has to be made up without a new command.
            if (i < 11)
                camera.filter.ManualExposureGainSet(0, 3000 + 1000 * i, 0x100 + 0x40 * i, 0x100,
                                                    0x100, 0, 0, true);
            expect_truthful(camera.Next());
        }
        // Proves that a write was really refused for want of time, and not only that all went
        // well.
        EXPECT_THAT(said(), HasSubstr("AETrigger i2c fail"));
        EXPECT_NEAR(camera.Next()->ae.integrationTimeUs, 13'000, 30);
    });
}

/// Nobody corrects one that is set by hand, and asking for it again changes nothing.
TEST_F(Exposure, WhatIsLostOnTheBusIsWrittenAgain) {
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        for (std::uint16_t transfer = 0; transfer < 8; ++transfer) {
            SCOPED_TRACE(transfer);
            // The last change has to be finished before the transfers are counted, or the lost one
            // might belong to it.
            after(camera, 4);
            // The values alternate, so each round has something new to write and a lost write
            // can't go unnoticed behind equal values.
            const std::uint16_t time = transfer % 2 ? 5000 : 10'000;
            // Loses a single transfer, counted from those made so far: the next one in round 0,
            // the eighth from now in round 7. So the loss falls on a different part of the write
            // in each round.
            cameras[0].miss(cameras[0].transfers() + transfer);
            camera.filter.ManualExposureGainSet(0, time, transfer % 2 ? 0x200 : 0x100, 0x100, 0x100,
                                                0, 0, true);
            const auto frame = after(camera, 10);
            expect_truthful(frame);
            EXPECT_NEAR(frame->ae.integrationTimeUs, time, 30);
        }
    });
}

TEST_F(Exposure, ItsTimeIsItsOwnWhereTwoSensorsShareABus) {
    // Passed where a factory of lenses is expected, but it supplies none; it is there to give the
    // second camera the sensor bus of the first.
    const auto connect = []() -> CAutoFocusDevice* {
        sVirtualChannel* const camera = CSystemConfigurator::vcList;
        camera[1].connectivities.i2c[I2C_SENSOR] = camera[0].connectivities.i2c[I2C_SENSOR];
        return nullptr;
    };
    const auto body = [&](RawCamera& camera) {
        camera.Start();
        // Leaves no time before the end of the blanking for a write of any kind on this bus, and
        // still the new exposure has to arrive.
        configurator->SMBInstanceGet(CSystemConfigurator::ConnectivitiesGet(0)->i2c[I2C_SENSOR])
            ->RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 0u; }, nullptr);
        camera.filter.ManualExposureGainSet(0, 5000, 0x100, 0x100, 0x100, 0, 0, true);
        EXPECT_NEAR(after(camera, 5)->ae.integrationTimeUs, 5000, 30);
    };
    with_camera(body, connect);
}

TEST_F(Exposure, GainBeyondTheAmplifiersGoesToTheIsp) {
    with_camera([&](RawCamera& camera) {
        // Far more commands than a running stream would queue, but at rest each is accepted and
        // the last one counts: 0x100 + 69.
        for (std::uint16_t i = 0; i < 70; ++i)
            EXPECT_EQ(camera.filter.ManualDigitalGainSet(0, 0x100 + i, true), 0);
        camera.Start();
        EXPECT_EQ(after(camera, 2)->ae.gainDigi, 0x100 + 69);
        camera.filter.ManualAnalogGainSet(0, 0x1000, true);
        const auto frame = after(camera, 3);
        // A gain of 16 is asked for. The sensor's amplifier gives 8 of it, 0x800, and the ISP the
        // remaining 2, 0x200. The digital gain that was set before is replaced, not multiplied.
        EXPECT_EQ(frame->ae.gainAnalog, 0x800);
        EXPECT_EQ(frame->ae.gainDigi, 0x200);
    });
}

TEST_F(Exposure, AnAnalogGainAtRestIsTheWholeGainOfTheFirstFrame) {
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualExposureGainSet(0, 4000, 0x200, 0x180, 0x180, 0, 0, true);
        // Given alone and at rest, the analog gain stands for all of the gain: the two gains of
        // 1.5 from the line before go back to 1 in the first frame.
        camera.filter.ManualAnalogGainSet(0, 0x200, true);
        camera.Start();
        const RawCamera::Frame first = camera.Next();
        EXPECT_EQ(first->ae.gainAnalog, 0x200);
        EXPECT_EQ(first->ae.gainDigi, 0x100);
        EXPECT_EQ(first->ae.gainSensor, 0x100);
    });
}

TEST_F(Exposure, AnAnalogGainEndsWithTheNextWholeExposure) {
    with_camera([&](RawCamera& camera) {
        camera.Start();
        camera.filter.ManualAnalogGainSet(0, 0x400, true);
        // This sets all gains at once and so ends the 0x400 from the line before, both in this
        // stream and in the next.
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        EXPECT_EQ(after(camera, 6)->ae.gainAnalog, 0x100);
        camera.Stop();
        camera.Start();
        EXPECT_EQ(camera.Next()->ae.gainAnalog, 0x100) << "in the next stream";
    });
}

TEST_F(Exposure, AManualRateOnlyRisesUnlessTheHostInsists) {
    // With the first mode a lower rate than the present one is ignored, with the second it is
    // taken.
    constexpr eCICManualFrameRateMode raise{0}, set{1};
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 20 * 256, 0, true);
        camera.Start();
        // Each row has the rate asked for, the mode and the rate expected. 15 doesn't lower the 20
        // that is running, 25 raises it, and 15 is reached only when it is set outright.
        for (const auto& [rate, mode, real] :
             {std::tuple{15, raise, 20}, {25, raise, 25}, {15, set, 15}}) {
            // Rates have eight fractional bits, so the tolerance of 10 is about 0.04 frames a
            // second.
            camera.filter.ManualFrameRateSet(0, static_cast<std::uint16_t>(rate * 256), mode, true);
            EXPECT_NEAR(after(camera, 5)->frameRate, real * 256, 10) << rate;
        }
    });
}

TEST_F(Exposure, ARateKeepsTheTimeAndTheTagThatWereSetJustBefore) {
    constexpr eCICManualFrameRateMode of_sensor{2};
    constexpr std::uint32_t tag = 7;
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        after(camera, 2);
        camera.filter.ManualExposureGainSet(0, 6000, 0x100, 0x100, 0x100, 0, tag, true);
        camera.filter.ManualExposureTimeSet(0, 5000, true);
        // Three commands within one frame have to be merged: the tag 7 comes from the first, the
        // 5000 µs from the second, which replace its 6000, and the rate from this one. None may
        // undo what the others have set.
        camera.filter.ManualFrameRateSet(0, 20 * 256, of_sensor, true);
        const auto frame = after(camera, 6);
        EXPECT_EQ(frame->ae.manualExposureParam, tag);
        EXPECT_NEAR(frame->ae.integrationTimeUs, 5000, 30);
        EXPECT_NEAR(frame->frameRate, 20 * 256, 10);
    });
}

/// As an exposure control of the host's sets them, or a slider. What is whole still has its frame.
TEST_F(Exposure, ValuesByHandMayComeFasterThanFrames) {
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        // Sends three commands at once, the gain twice, so the frame has to end up with the later
        // gain, which is 0x40 above the first.
        const auto set = [&](std::uint32_t time, std::uint16_t gain) {
            camera.filter.ManualAnalogGainSet(0, gain, true);
            camera.filter.ManualExposureTimeSet(0, time, true);
            camera.filter.ManualAnalogGainSet(0, gain + 0x40, true);
        };
        for (int i = 0; i < 20; ++i) {
            set(i % 2 ? 5000 : 10'000, i % 2 ? 0x200 : 0x100);
            expect_truthful(camera.Next());
        }
        set(3000, 0x300);
        const auto frame = after(camera, 5);
        EXPECT_NEAR(frame->ae.integrationTimeUs, 3000, 30);
        // The second gain of the last call counts, 0x300 + 0x40.
        EXPECT_NEAR(frame->ae.gainAnalog, 0x340, 4);

        std::set<std::uint32_t> tags;
        for (const std::uint32_t tag : {1, 2, 3}) {
            // Each whole exposure has a time and a tag of its own and is at once followed by a
            // time of 9000 µs, which must not swallow it.
            camera.filter.ManualExposureGainSet(0, 1000 * tag, 0x100, 0x100, 0x100, 0, tag, true);
            camera.filter.ManualExposureTimeSet(0, 9000, true);
        }
        // Only the whole exposures are shorter than 3500 µs, so these frames show whether each of
        // the three had one of its own.
        for (int i = 0; i < 10; ++i)
            if (const auto it = camera.Next(); it->ae.integrationTimeUs < 3500)
                tags.insert(it->ae.manualExposureParam);
        EXPECT_THAT(tags, testing::IsSupersetOf({1, 2, 3}));
    });
}

TEST_F(Exposure, ALargeStepIsHalvedByGain) {
    with_result([&](RawCamera& camera, Results& results, sAEMetaDataExt& result) {
        // Time doubles from 8 to 16 ms and gain from 1 to 2, which is four times the light. The
        // intermediate gain of 2.5 at the old 8 ms gives 20 in between 8 and 32, the middle of the
        // step.
        result.updateFlags =
            AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN | AE_REQUEST_INTERMEDIATE_GAIN;
        result.exposure *= 2;
        result.gainAnalog = 0x200;
        result.intermediateGain = 0x280;
        result.gainCapped = 1;
        results.post(result);
        std::vector<std::pair<int, int>> steps;
        for (int i = 0; i < 6; ++i) {
            const auto frame = camera.Next();
            expect_truthful(frame);
            // Milliseconds and quarters of gain, both rounded a little upwards so that small
            // losses don't matter: 0x100 becomes 4, 0x280 becomes 10 and 0x200 becomes 8.
            const std::pair step(static_cast<int>(frame->ae.integrationTimeUs + 100) / 1000,
                                 (frame->ae.gainAnalog + 8) >> 6);
            // Equal neighbours count once, so the list shows the steps and not how many frames
            // each lasted.
            if (steps.empty() || steps.back() != step) steps.push_back(step);
            EXPECT_TRUE(i == 0 || frame->ae.gainCapped) << "focus waits for a gain that can't grow";
        }
        EXPECT_THAT(steps,
                    testing::ElementsAre(std::pair(8, 4), std::pair(8, 10), std::pair(16, 8)));
    });
}

/// What a host's tools hear of the frames that somebody waits for.
struct Traces : Client {
    void TracePost2Host(std::size_t, std::uint32_t type, std::uint32_t frame, std::uint32_t,
                        std::uint32_t, std::uint32_t) override {
        constexpr std::uint32_t requested = 7;
        // Counts the traces of this one type for each frame; the bracket test expects two for
        // every picture of it.
        if (type == requested) ++edges[frame];
    }
    std::map<std::uint32_t, int> edges; ///< by a frame's number
};

TEST_F(Exposure, ABracketIsFollowedByTheExposureBeforeIt) {
    with_camera([&](RawCamera& camera) {
        Traces traces;
        Results results(camera);
        camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        // Read back from a frame rather than calculated, since the bracket's exposures are set in
        // the same unit.
        const std::uint32_t usual = after(camera, 2)->ae.exposure;
        static sAEMetaDataExt bracket = {};
        bracket.bracketingCapture = 1;
        bracket.bracketFrameCount = 3;
        for (std::uint8_t i = 0; i < 3; ++i) {
            EITUpdateParams& frame = bracket.pair.masterFrames[i];
            frame.request = AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN;
            // A half, a quarter and an eighth of 10 ms: 5, 2.5 and 1.25, which show as 5, 2 and 1
            // further down.
            frame.exposure = usual >> (i + 1);
            frame.analogGain = frame.digitalGain = 0x100;
            frame.bracketIndex = i, frame.firstBracket = i == 0, frame.lastBracket = i == 2;
        }
        results.post(bracket);
        std::vector<int> milliseconds;
        std::set<std::uint16_t> colours; // of the bracket, which all have the same
        for (int i = 0; i < 7; ++i) {
            sAWBMetaData colour = {};
            // A new white balance comes with every frame, so equal colours within the bracket can
            // only come from holding them.
            std::ranges::fill(colour.wbGains, static_cast<std::uint16_t>(5000 + i));
            results.post(colour);
            const auto frame = camera.Next();
            expect_truthful(frame);
            if (frame->ae.bracketingCapture) {
                colours.insert(frame->awb.wbGains[0]);
                EXPECT_EQ(traces.edges[frame->frameCount], 2);
            }
            // Collecting begins with the bracket's first picture and goes on behind its last.
            if (frame->ae.bracketingCapture || !milliseconds.empty())
                milliseconds.push_back((frame->ae.integrationTimeUs + 100) / 1000);
        }
        EXPECT_EQ(colours.size(), 1u);
        // Three pictures and the one frame behind them, which must be back at 10 ms at once. Were
        // there fewer, the zeros that fill the list would fail the comparison.
        milliseconds.resize(4);
        EXPECT_THAT(milliseconds, testing::ElementsAre(5, 2, 1, 10));

        constexpr std::uint32_t keeps_exposure = 0x53C;
        camera.filter.PropertyWrite(0, keeps_exposure, 1);
        // A stop and a start without a new bracket: the count of finished brackets has to begin at
        // 0 again.
        camera.Stop();
        camera.Start();
        EXPECT_EQ(camera.Next()->ae.bracketsTaken, 0u) << "its end counts in its own stream";
    });
}

/// The first picture's place is reached in a frame that is none.
TEST_F(Exposure, ABracketOfFocusStepsEndsWhereTheLensWasBeforeIt) {
    with_camera(
        [&](RawCamera& camera) {
            Results results(camera);
            camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
            camera.Start();
            after(camera, 6);
            camera.filter.FocusPositionSet(0, 2, 128, true);
            const std::uint32_t usual = after(camera, 6)->ae.exposure;
            std::map<std::uint32_t, unsigned> at_start;
            // Notes where the lens is as each exposure starts, so a picture that was begun while
            // the lens was elsewhere shows up.
            cameras[0].listen([&](const chip::SensorFrame& frame) {
                at_start[frame.number] = lens_of(camera).CurrentPositionGet();
            });
            static sAEMetaDataExt bracket;
            // Announced; on the way to the first place; pictures; the last one.
            for (const auto& [steps, roles] :
                 {std::pair<std::vector<int>, const char*>{{0, 20, -20}, "appl"},
                  {{20, 20, 0}, "awppl"},
                  {{20}, "awl"}}) {
                bracket = {};
                bracket.bracketingCapture = 1;
                const std::size_t count = bracket.bracketFrameCount =
                    static_cast<std::uint8_t>(steps.size());
                for (std::size_t i = 0; i < count; ++i) {
                    EITUpdateParams& frame = bracket.pair.masterFrames[i];
                    // Focus is requested only where the offset differs from that of the picture
                    // before, the first being compared with 0. In 20, 20, 0 that holds for the
                    // first and the last.
                    const int before = i != 0 ? steps[i - 1] : 0;
                    frame.request = AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN |
                                    (steps[i] != before ? AE_REQUEST_FOCUS : 0);
                    frame.exposure = usual / 2;
                    frame.analogGain = frame.digitalGain = 0x100;
                    frame.focusDelta = static_cast<std::int16_t>(steps[i]);
                    // Marks a first picture whose place has yet to be reached, which costs the
                    // additional frame.
                    frame.focusMove = i == 0 && steps[i] != 0;
                    frame.bracketIndex = static_cast<std::uint8_t>(i);
                    frame.firstBracket = i == 0, frame.lastBracket = i + 1 == count;
                }
                results.post(bracket);
                std::vector<int> pictures;
                std::string seen;
                for (int i = 0; i < 10; ++i) {
                    const auto frame = camera.Next();
                    const sAEMetaData& ae = frame->ae;
                    if (ae.bracketingCapture)
                        pictures.push_back(int(at_start[frame->frameCount]) - 128);
                    // The announcement and the frame on the way keep the usual exposure; only
                    // pictures have the half.
                    EXPECT_NEAR(ae.exposure, ae.bracketingCapture ? usual / 2 : usual, usual / 99);
                    // The order of the questions matters: the last picture counts as a picture
                    // too, so it is asked for first, and a first frame is on the way only if it
                    // isn't a picture.
                    seen += ae.preBracket          ? "a"
                            : ae.lastBracket       ? "l"
                            : ae.bracketingCapture ? "p"
                            : ae.firstBracket      ? "w"
                                                   : "";
                }
                EXPECT_EQ(pictures, steps);
                EXPECT_EQ(seen, roles);
                // The last offset isn't where the lens stays; it has to return to 128, from where
                // the next round starts.
                EXPECT_EQ(lens_of(camera).CurrentPositionGet(), 128);
            }
            // The listener writes to a map of this function and mustn't be called once that is
            // gone.
            cameras[0].listen({});

            // Exposure rests, as when the host has locked it.
            sAFMetaData search = {};
            search.request = 1;
            search.lensPosition = 60;
            results.post(search);
            EXPECT_EQ(after(camera, 4)->af.lensPosition, 60);
        },
        new_lens);
}

TEST_F(Exposure, AUnifiedBracketHasItsFrameTypesWhateverIsOrderedMeanwhile) {
    with_camera([&](RawCamera& camera) {
        Results results(camera);
        camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        static sAEMetaDataExt bracket = {};
        bracket.bracketingCapture = 1;
        bracket.bracketFrameCount = 6;
        for (std::uint8_t i = 0; i < 6; ++i) {
            EITUpdateParams& frame = bracket.pair.masterFrames[i];
            frame.request = AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN;
            frame.exposure = 100'000;
            frame.analogGain = frame.digitalGain = 0x100;
            frame.bracketMode = AE_BRACKET_MODE_UNIFIED;
            frame.bracketIndex = i, frame.firstBracket = i == 0, frame.lastBracket = i == 5;
        }
        after(camera, 3);
        results.post(bracket);
        std::uint8_t types[] = {1, 2, 1, 2, 1, 2}, next[6] = {};
        // The types are set while the first burst is on its way; the burst that is checked below
        // is the second.
        camera.filter.UBCaptureFramePropertySet(0, types, nullptr, 6);
        after(camera, 10);
        results.post(bracket);
        std::vector<int> seen;
        int stills = 0;
        for (int i = 0; i < 12; ++i) {
            const auto frame = camera.Next();
            stills += frame->tm.bCaptureNow;
            if (!frame->ae.bracketingCapture) continue;
            EXPECT_FALSE(frame->tm.bCaptureNow) << "it is a picture already";
            seen.push_back(frame->tm.reqCaptureFrameType);
            // What follows happens once, at the first picture of the burst: new types of 0 and a
            // still are ordered, and neither may touch the pictures that are yet to come.
            if (seen.size() != 1) continue;
            camera.filter.UBCaptureFramePropertySet(0, next, nullptr, 6);
            const sCICCaptureNowOptions still = {};
            camera.filter.CaptureNow(0, &still);
        }
        EXPECT_THAT(seen, testing::ElementsAreArray(types));
        // The still isn't lost either; it is taken once, in a frame outside the burst.
        EXPECT_EQ(stills, 1);
        // A preview would get the look of the burst.
        EXPECT_EQ(camera.Next()->ae.bracketMode, AE_BRACKET_MODE_NONE);
    });
}

/// The stabiliser waits for that in a mode that is made for stills, and a preview would get the
/// look of the burst.
TEST_F(Exposure, ABurstIsOverThoughItsLastFrameFindsNoBuffer) {
    with_camera(
        [&](RawCamera& camera) {
            Results results(camera);
            Tap lens(camera, CIC_OUTPUT_LC);
            // Takes one frame, which must no longer belong to a burst, and tells whether the lens
            // output has announced a switch of the stabiliser with it. An empty pipe counts as no.
            const auto ends = [&] {
                EXPECT_EQ(camera.Next()->ae.bracketMode, AE_BRACKET_MODE_NONE);
                const RawCamera::Frame told = RawCamera::Take(lens.pipe, 0);
                return told && told->lens.oisModeSwitch != 0;
            };
            camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
            static sAEMetaDataExt bracket = {};
            bracket.bracketingCapture = bracket.bracketFrameCount = 1;
            EITUpdateParams& frame = bracket.pair.masterFrames[0];
            frame.request = AE_REQUEST_EXPOSURE;
            frame.exposure = 1000;
            frame.firstBracket = frame.lastBracket = 1;
            for (const eStreamingMode mode : {STREAMING_MODE_DMA, STREAMING_MODE_SIF_DMA}) {
                camera.Start(mode);
                std::vector<RawCamera::Frame> held;
                // Holding every raw buffer leaves the sensor's frames with nowhere to go.
                while (held.size() < RawCamera::rawBuffers)
                    held.push_back(camera.Next()), RawCamera::Take(lens.pipe, 0);
                results.post(bracket);
                // Long enough for the frame of the burst to pass while all buffers are still held.
                pellum::port::sleep(400);
                held.clear();
                EXPECT_TRUE(ends());
                // The end is told once; a second one would switch the stabiliser again.
                EXPECT_FALSE(ends());
                camera.Stop();
                lens.pipe.Drop();
            }
        },
        new_lens);
}

/// It has been told of two.
TEST_F(Exposure, EachBurstHasAnEndThoughTheSecondIsDroppedAmidTheFirst) {
    with_camera(
        [&](RawCamera& camera) {
            Results results(camera);
            Tap lens(camera, CIC_OUTPUT_LC);
            camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
            static sAEMetaDataExt burst = {};
            burst.bracketingCapture = burst.bracketFrameCount = 1;
            EITUpdateParams& frame = burst.pair.masterFrames[0];
            frame.request = AE_REQUEST_EXPOSURE;
            frame.exposure = 1000;
            frame.firstBracket = frame.lastBracket = 1;
            camera.Start();
            // The drop comes 0 to 120 ms after the burst was posted, in steps of 10, so it hits
            // different moments of several frames.
            for (int late = 0; late < 130; late += 10) {
                after(camera, 4);
                lens.pipe.Drop();
                results.post(burst);
                pellum::port::sleep(late);
                results.say({capture_message::burst_dropped});
                int ends = 0;
                for (int i = 0; i < 8; ++i) {
                    camera.Next();
                    // Empties the lens output after each frame, since more than one message may be
                    // waiting and every end counts.
                    while (const RawCamera::Frame told = RawCamera::Take(lens.pipe, 0))
                        ends += told->lens.oisModeSwitch != 0;
                }
                EXPECT_EQ(ends, 2) << late;
            }
        },
        new_lens);
}

/// What has been set by itself mustn't come back behind a whole exposure.
TEST_F(Exposure, AWholeExposureAtRestReplacesAGainThatWasSetBefore) {
    with_camera([&](RawCamera& camera) {
        camera.filter.ManualAnalogGainSet(0, 0x400, true);
        camera.filter.ManualExposureGainSet(0, 10'000, 0x200, 0x100, 0x100, 0, 0, true);
        camera.Start();
        // None of the frames may show the 0x400, neither the first nor a later one to which a
        // remembered gain could return.
        for (int i = 0; i < 6; ++i)
            EXPECT_EQ(camera.Next()->ae.gainAnalog, 0x200) << i;
    });
}

TEST_F(Exposure, ALongerFrameHasRoomForTheNextExposure) {
    with_result([&](RawCamera& camera, Results& results, sAEMetaDataExt& result) {
        result.updateFlags = AE_REQUEST_FRAME_LENGTH;
        // Only the length of the frame is asked for here, so the exposure stays at 8 ms until the
        // next result.
        result.vFrameSize *= 2;
        results.post(result);
        after(camera, 3);
        result.updateFlags = AE_REQUEST_EXPOSURE;
        // Six times 8 ms are 48 ms, which don't fit the usual frame but do fit the doubled one.
        // Were the old length still the limit, the time would be cut.
        result.exposure *= 6; // one and a half of the usual frames
        results.post(result);
        EXPECT_NEAR(after(camera, 4)->ae.integrationTimeUs, 48'000, 200);
    });
}

TEST_F(Exposure, AResultAmidAStopLeavesTheNextStreamAlone) {
    with_result([&](RawCamera& camera, Results& results, sAEMetaDataExt& result) {
        result.updateFlags = AE_REQUEST_EXPOSURE;
        result.exposure *= 2;
        camera.filter.CaptureStop(0, 1); // goes on behind the time limit
        results.post(result);
        pellum::port::sleep(200);
        // Frames of the stopped stream are given back, so that those read below are from the new
        // one.
        while (camera.Next(0))
            continue;
        ASSERT_EQ(camera.Start(), 0);
        // The result asked for 16 ms; the new stream must have the 8 ms that were set by hand.
        for (int i = 0; i < 5; ++i)
            EXPECT_NEAR(camera.Next()->ae.integrationTimeUs, 8000, 30) << i;
    });
}

TEST_F(Exposure, AResultThatCannotBeExposedStillCounts) {
    with_camera([&](RawCamera& camera) {
        Results results(camera);
        camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
        camera.Start();
        const sAEMetaData usual = after(camera, 2)->ae;
        // It asks for an analog gain but leaves it at 0, which no sensor can apply. Exposure and
        // gain have to stay as they were, yet the number 7 must appear, or whoever waits for it
        // would wait for ever.
        static sAEMetaDataExt result = {};
        result.updateFlags = AE_REQUEST_ANALOG_GAIN;
        result.counter = 7;
        results.post(result);
        const auto frame = after(camera, 4);
        EXPECT_EQ(frame->ae.counter, 7);
        EXPECT_EQ(frame->ae.exposure, usual.exposure);
        EXPECT_EQ(frame->ae.gainAnalog, usual.gainAnalog);
    });
}

TEST_F(Capture, APositionIsInTheMetadataWhenTheLensIsThere) {
    with_camera(
        [&](RawCamera& camera) {
            Lens& lens = lens_of(camera);
            std::map<std::uint32_t, unsigned> at_start;
            cameras[0].listen([&](const chip::SensorFrame& frame) {
                at_start[frame.number] = lens.CurrentPositionGet();
            });
            camera.Start();
            after(camera, 6);
            EXPECT_EQ(camera.filter.FocusPositionSet(0, 2, 128, true), 0);
            for (int i = 0; i < 3; ++i) {
                const auto frame = camera.Next();
                const bool has_moved = at_start[frame->frameCount] == 128,
                           is_told = frame->af.lensPosition != 0;
                // The metadata may name the position late but not early: a frame that began before
                // the lens arrived mustn't claim it.
                EXPECT_TRUE(has_moved || !is_told);
                // In between, when the lens is there but the position isn't told yet, the frame
                // has to say that it is moving.
                EXPECT_EQ(frame->af.lensMoving, has_moved && !is_told) << "until it has settled";
            }
            EXPECT_EQ(camera.Next().block().section<sCIspMetaDataSharedAF>()->lensPosition, 128);

            Results results(camera);
            sAFMetaData result = {};
            // Posts 130 to 141. Older ones may be lost on the way, but the last one has to be
            // reached.
            for (result.request = 1, result.lensPosition = 130; result.lensPosition < 142;
                 ++result.lensPosition)
                results.post(result); // more than the queue holds
            EXPECT_EQ(after(camera, 4)->af.lensPosition, 141);
            // The lens is moved without the filter's knowledge. The result that follows asks for
            // 141 again, and it mustn't be skipped as a target that has been reached already.
            lens.CurrentPositionSet(90); // the host has sent it to a height
            result.lensPosition = 141;
            results.post(result);
            after(camera, 2);
            EXPECT_EQ(lens.CurrentPositionGet(), 141);

            // Counts the frames until the metadata tells of the position, and gives up at 10.
            const auto frames_until = [&](std::uint16_t position) {
                // Waiting for a frame first puts every measurement at the same point of the frame,
                // so that the counts can be compared.
                camera.Next();
                pellum::port::sleep(10); // the next frame is being read out
                result.lensPosition = position;
                results.post(result);
                int frames = 1;
                while (frames < 10 && camera.Next()->af.lensPosition != position)
                    ++frames;
                return frames;
            };
            result.largeMoveThreshold = 255;
            // This move is 19 wide and the next one 20, so the additional frame below comes from
            // the mode and not from the distance.
            const int usual = frames_until(160);
            result.lensMode = 4;
            EXPECT_EQ(frames_until(180), usual + 1);

            camera.filter.FocusPositionSet(0, 2, 250, true);
            // The stop comes while the lens is on its way to 250. It has to be brought down in
            // three steps and left at 0.
            EXPECT_EQ(camera.Stop(), 0);
            EXPECT_EQ(lens.CurrentPositionGet(), 0);
            EXPECT_EQ(lens.parking_steps, 3);
            EXPECT_EQ(lens.ResetStatusGet(), 1);
            cameras[0].listen({});

            // A position that is set at rest is where all of that host's streams begin.
            camera.filter.FocusPositionSet(0, 2, 100, true);
            // The position holds for a second stream too, and is forgotten when the host closes
            // the camera and opens it again.
            for (const int start : {100, 100, 0}) {
                if (start == 0) camera.Close(), camera.Open();
                camera.Start();
                EXPECT_EQ(camera.Next()->af.lensPosition, start);
                camera.Stop();
            }
        },
        new_lens);
}

TEST_F(Capture, TheModulesActuatorIsFoundMovedAndParked) {
    with_camera([&](RawCamera& camera) {
        const chip::Actuator& actuator = cameras.actuator(0);
        std::map<std::uint32_t, double> at_start; // the lens's height
        cameras[0].listen([&](const chip::SensorFrame& frame) {
            at_start[frame.number] = actuator.height(frame.start);
        });
        camera.Start();
        EXPECT_NEAR(after(camera, 6)->af.apsSensitivity, 0.504, 0.001);
        EXPECT_EQ(actuator.code(), 320u);
        camera.filter.FocusPositionSet(0, 2, 128, true);
        std::vector<int> positions;
        for (int i = 0; i < 4; ++i) {
            const auto frame = camera.Next();
            positions.push_back(frame->af.lensPosition);
            // A position may be told only if the lens was more than half-way there when the
            // exposure began.
            EXPECT_TRUE(frame->af.lensPosition == 0 || at_start[frame->frameCount] > 64);
        }
        // Two frames pass before the position is told, and then it stays.
        EXPECT_THAT(positions, testing::ElementsAre(0, 0, 128, 128));
        EXPECT_EQ(actuator.code(), 470u);

        const sCICFocusSoftLandingConfig soft = {.value = 1, .selector = 511, .words = {}};
        camera.filter.FocusSoftLandingConfigSet(0, &soft);
        camera.filter.FocusPositionSet(0, 2, 0, true);
        // The parking from the line before is under way, and this target has to replace it:
        // otherwise the lens would end at the code for rest, 320, and not at 470.
        camera.filter.FocusPositionSet(0, 2, 128, true); // meanwhile it is being parked
        EXPECT_EQ(after(camera, 8)->af.lensPosition, 128);
        EXPECT_EQ(actuator.code(), 470u);

        camera.filter.FocusPositionSet(0, 2, 250, true);
        EXPECT_EQ(camera.Stop(), 0);
        // Stopping brings the actuator back to the code that it had before the first move.
        EXPECT_EQ(actuator.code(), 320u);
        EXPECT_EQ(camera.filter.DevicesGet().focus->ResetStatusGet(), 1);
        cameras[0].listen({});
    });
}

TEST_F(Capture, ItsLensMovesInTheSameStepsAsOthers) {
    with_camera(
        [&](RawCamera& camera) {
            // Matches the factory at the end of this test; with another lens the cast would be
            // wrong.
            auto& lens = static_cast<RecordedLens&>(*camera.filter.DevicesGet().focus);
            constexpr std::uint32_t ringing_control = 0x5C1, height_offset = 0x559;
            camera.filter.PropertyWrite(0, ringing_control, 1);
            // A signed number with eight fractional bits, sent as an unsigned word. It has to come
            // out as -20 on the other side.
            camera.filter.PropertyWrite(0, height_offset, static_cast<std::uint32_t>(-20 * 256));
            EXPECT_EQ(lens.apsControl.offsetEstimateExtra, -20);
            camera.Start();
            after(camera, 4);
            // The callback makes one move and lets frames pass, so its steps are finished before
            // they are compared.
            expect_moves(lens, [&](std::uint16_t target) {
                camera.filter.FocusPositionSet(0, 2, target, true);
                after(camera, 3);
            });
            EXPECT_EQ(camera.Stop(), 0);
            EXPECT_EQ(lens.take(), "rests rests");
        },
        []() -> CAutoFocusDevice* { return new RecordedLens; });
}

TEST_F(Capture, ALensThatIsStuckHoldsUpNoStop) {
    with_camera(
        [&](RawCamera& camera) {
            camera.filter.FocusPositionSet(0, 2, 77, true);
            camera.Start();
            EXPECT_EQ(after(camera, 4)->af.lensPosition, 77);
            // From here on the lens doesn't reach its place, and the stop has to give up on it and
            // still succeed.
            lens_of(camera).stuck = true;
            EXPECT_EQ(camera.Stop(), 0);
        },
        new_lens);
}

TEST_F(Capture, ALensThatClaimsToRestIsGivenItsTime) {
    with_camera(
        [&](RawCamera& camera) {
            camera.filter.FocusPositionSet(0, 2, 77, true);
            camera.Start();
            EXPECT_EQ(after(camera, 4)->af.lensPosition, 77);
            Lens& lens = lens_of(camera);
            lens.hasty = true;
            // Cleared so that only the steps of the stop are counted.
            lens.parking_steps = 0;
            EXPECT_EQ(camera.Stop(), 0);
            // All three steps have to be made, as with an ordinary lens, though this one says at
            // once that it has arrived.
            EXPECT_EQ(lens.parking_steps, 3);
        },
        new_lens);
}

TEST_F(Capture, NoFrameGoesIntoABufferThatIsTooSmall) {
    with_camera([&](RawCamera&) {
        RawCamera tele(*pair, 1, 1, 3);
        // Chosen so that the frame is larger than the buffers that this camera was made with;
        // writing it would run over their end. The stream itself must still start and stop.
        tele.filter.ConfigurationSet(1, 0, true);
        tele.Start();
        EXPECT_FALSE(tele.Next().raw);
        EXPECT_EQ(tele.Stop(), 0);
    });
}

TEST_F(Capture, WhatCannotBeDoneIsRefused) {
    with_camera([&](RawCamera& camera) {
        CICBase& ic = camera.filter;
        const sRectSize size = {64, 64};
        // Nine bytes are more than a transfer is allowed to carry, and it has to be refused before
        // anything goes out on the bus.
        sCICBusTransfer transfer = {.device = 0x10,
                                    .address = {},
                                    .addressLength = 2,
                                    .data = {},
                                    .dataLength = 9,
                                    .failed = 0};
        sUBCaptureFrames frames = {};
        frames.count = 13;
        EXPECT_EQ(ic.PropertyWrite(0, 0x4711, 1), -1);
        EXPECT_EQ(ic_command::Command<>{500}.send(ic, {0, true}), -1);
        EXPECT_EQ(ic.ConfigurationSet(0, 99, true), -1);
        EXPECT_EQ(ic.ProcWindowSizeSet(0, PROC_WINDOW_TOT, nullptr, &size), -1);
        EXPECT_EQ(ic.ManualExposureTimeSet(0, 0, true), -1);
        EXPECT_EQ(ic.ManualAnalogGainSet(0, 0, true), -1);
        EXPECT_EQ(ic.StreamingStart(0), -1);
        EXPECT_EQ(ic.PropertyWrite(0, 0x0502, CISP_META_DATA_OUTPUT), -1);
        EXPECT_EQ(ic.PropertyWrite(0, 0x0502, CISP_META_DATA_OIS), -1); // the buffers are too small
        EXPECT_EQ(ic_command::BusRead.send(ic, {0, true}, &transfer), -1);
        EXPECT_EQ(ic_command::UBCaptureFramePropertySet.send(ic, {0, true}, frames), -1);

        camera.Start();
        // Just behind a frame there is the most time before the next one takes commands from the
        // queue, so the eight that follow are all still waiting when the ninth comes.
        camera.Next();
        for (int waiting = 0; waiting < 8; ++waiting)
            EXPECT_EQ(ic.AFStatConfig(0, true), 0);
        EXPECT_EQ(ic.StreamingModeSet(0, STREAMING_MODE_DMA, true), -1); // the queue is full
        // A refused command mustn't disturb the stream.
        EXPECT_TRUE(after(camera, 2));
    });
}

TEST_F(Capture, CommandsMayWaitForATrigger) {
    with_camera([&](RawCamera& camera) {
        camera.Start();
        // With false at the end the command is only stored: the gain stays at 0x100 until the
        // trigger is sent.
        camera.filter.ManualAnalogGainSet(0, 0x400, false);
        EXPECT_EQ(after(camera, 4)->ae.gainAnalog, 0x100);
        ic_command::Trigger.send(camera.filter, {0, true});
        EXPECT_EQ(after(camera, 3)->ae.gainAnalog, 0x400);

        auto mode = std::make_unique<ProjectorMode>(ProjectorMode{});
        mode->index = 7;
        camera.filter.ManualExposureGainProjectorSet(0, 5000, 0x100, 0x100, 0x100, 0, mode.get(), 0,
                                                     true);
        // The caller's mode is gone before the command takes effect, so the filter has to have
        // copied it.
        mode.reset();
        EXPECT_EQ(after(camera, 4)->projector.mode.index, 7u);

        sCICNVStorageInfo storage;
        EXPECT_EQ(pair->CaptureFilterGet(1)->NVStorageInfoGet(&storage), 0); // it has no channel
    });
}

TEST_F(Capture, RecoveriesInARowHoldUpNoSender) {
    // Takes timers until none is left, counts them and gives them all back, so the pool is the
    // same afterwards.
    const auto spare_timers = [] {
        CSystemConfigurator& system = *CSystemConfigurator::Instance();
        std::vector<CISPTimer*> taken;
        while (CISPTimer* const timer = system.ISPTimerGet())
            taken.push_back(timer);
        for (CISPTimer* const timer : taken)
            system.ISPTimerReturn(timer);
        return taken.size();
    };
    with_camera(
        [&](RawCamera& camera) {
            // At three frames a second the errors come much faster than frames, so one recovery is
            // asked for while another is still going on.
            camera.filter.ManualExposureGainSet(0, 8000, 0x100, 0x100, 0x100, 3 * 256, 0, true);
            camera.Start();
            const std::size_t spare = spare_timers();          // other cameras need them
            camera.filter.PropertyWrite(0, 0x0501, 1'000'000); // errors, faster than the frames
            // The errors mustn't use up timers, neither one for each error nor one for each
            // recovery.
            EXPECT_EQ(spare_timers(), spare);
            pellum::port::sleep(1000);
            // The command waits for its answer, and the time code measures how long: less than
            // three seconds, even amid the recoveries.
            const std::uint64_t asked = IspTimeCodeGet();
            EXPECT_EQ(camera.filter.StreamingModeSet(0, STREAMING_MODE_OTF, true), 0);
            EXPECT_LT(IspTimeCodeGet() - asked, 3000 * ISP_TIME_CODES_PER_MS);
            EXPECT_EQ(camera.Stop(), 0);
            EXPECT_TRUE(camera.PoolsAreFull());
        },
        new_lens);
}

// CAPTURE_ROUNDS makes it longer, --gtest_random_seed different.
TEST_F(Capture, FramesGoOnThroughRandomCommandsAndResults) {
    // Those without addresses among their arguments, which don't take the sensor away.
    static constexpr int opcodes[] = {
        0,   1,   4,   5,   6,   7,   8,   9,   10,  11,  12,  14,  16,  18,  19,  20,  21,  22,
        23,  24,  25,  30,  33,  35,  36,  42,  43,  44,  45,  58,  59,  60,  61,  62,  67,  70,
        71,  72,  73,  74,  79,  83,  84,  86,  88,  91,  92,  94,  97,  101, 103, 107, 110, 133,
        135, 152, 153, 154, 163, 165, 166, 182, 190, 196, 198, 200, 201, 202, 209, 212, 250};
    static constexpr std::uint32_t properties[] = {0x500, 0x501, 0x502, 0x504, 0x509, 0x50E,
                                                   0x516, 0x530, 0x53C, 0x53E, 0x570, 0x571,
                                                   0x572, 0x5C0, 0x5C1, 0x999, 1331,  1334};
    const char* const wanted = std::getenv("CAPTURE_ROUNDS");
    // Text that isn't a number gives 0 rounds, which leaves only the checks at the end.
    const int rounds = wanted != nullptr ? std::atoi(wanted) : 3000;
    with_camera(
        [&](RawCamera& camera) {
            // The same seed gives the same sequence of choices, so a failure can be tried again;
            // frames and commands may still meet at other moments.
            std::mt19937 random(GTEST_FLAG_GET(random_seed));
            const auto word = [&]() -> std::uint32_t {
                // A third of the words are below 8, where modes and flags lie; the rest are
                // shifted by 0 to 31 bits, so that small and large numbers both come up often.
                return random() % 3 == 0 ? random() % 8 : random() >> random() % 32;
            };
            Results results(camera);
            camera.Start();
            for (int round = 0; round < rounds; ++round) {
                static sAEMetaDataExt exposure;
                std::uint32_t words[sizeof(exposure) / 4];
                switch (random() % 8) {
                case 0:
                    std::ranges::generate(words, word);
                    std::memcpy(&exposure, words, sizeof(exposure));
                    // A few fields are brought back to values that a result can have: the mode is
                    // one of six and the bracket has 0 to 13 frames. The others stay random.
                    exposure.aeMode = std::array{0, 1, 3, 256, 257, 258}[random() % 6];
                    exposure.bracketFrameCount %= 14;
                    results.post(exposure);
                    results.post(load<sAFMetaData>(words));
                    break;
                case 1:
                    camera.filter.PropertyWrite(0, properties[random() % std::size(properties)],
                                                word());
                    break;
                case 2:
                    interface().order = static_cast<chip::SensorInterface::Order>(random() % 2);
                    // Waits for up to 39 ms, so that rounds with and without a new frame
                    // alternate.
                    camera.Next(static_cast<int>(random() % 40));
                    break;
                // Five of the eight cases end here, so commands are the larger part of the run.
                default:
                    const int opcode = opcodes[random() % std::size(opcodes)];
                    std::array<std::uint32_t, 16> arguments;
                    std::ranges::generate(arguments, word);
                    if (opcode == 42) arguments[3] &= 1;
                    // The lowest byte is read as a bool, for which only 0 and 1 are valid. The
                    // mask clears its upper seven bits and leaves the rest of the word random:
                    // 0x12FF becomes 0x1201.
                    if (std::ranges::count(
                            std::array{19, 30, 44, 72, 73, 74, 86, 163, 165, 190, 209}, opcode))
                        arguments[0] &= ~0xFEu; // bool
                    // One command in sixteen isn't carried out at once but waits for a trigger.
                    ic_command::Command<decltype(arguments)>{opcode}.send(
                        camera.filter, {0, random() % 16 != 0}, arguments);
                    // Started again straight away, so that the rounds that follow meet a running
                    // stream.
                    if (opcode == 9) camera.Start();
                }
            }
            ASSERT_EQ(camera.Stop(), 0);
            EXPECT_TRUE(camera.PoolsAreFull());
            // The random commands may have left any setting behind, so the channel is reset and
            // given its mode and the two properties again before it has to show that it still
            // delivers.
            camera.filter.Reset(0, true);
            camera.filter.ConfigurationSet(0, video_mode, true);
            camera.filter.PropertyWrite(0, 0x0500, 1);
            camera.filter.PropertyWrite(0, 0x0509, 1);
            camera.Start();
            EXPECT_TRUE(camera.Next(3000));
        },
        new_lens);
}

} // namespace
} // namespace camera::test
