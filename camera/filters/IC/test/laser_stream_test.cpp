// What light a frame gets, and what ends it.

#include "camera/drivers/STROBE/CStrobeDunmor.h"
#include "camera/filters/IC/algorithms/SensorExposure.h"
#include "camera/filters/IC/projector/CProjectorControl.h"
#include "camera/filters/IC/test/front_rig.h"
#include "camera/records/host/sections_3a.h"
#include "pellum/board.h"

#include <set>

namespace camera::test {
namespace {

using testing::ElementsAre;

// A mode without current, whose only number other than zero is 2000. As an entry of a programme it
// gives a frame with neither dots nor flood, and as the whole programme it keeps the projector
// dark until a test orders light of its own.
constexpr ProjectorMode dark = {0, 0, 0, {0, 0, 2000}, {}, {}, {}, {}};

// The programme has three entries that take turns, one for each frame. The test first finds its
// place in the turn and then checks three whole rounds, so light that slips by a single frame
// shows as dots in a flood's place or as light in the dark frame.
TEST_F(LaserStream, EachExposureGetsItsOwnLight) {
    lit({fenwa::modes[1], fenwa::modes[5], dark}, [&] {
        // Frames from before the programme took hold may still come, so the test waits for the
        // first flood. The frame behind it is the dark entry and is dropped as well, which makes
        // every round below begin with dots.
        while (next().flood == 0) {
        }
        next();
        for (int round = 0; round < 3; ++round) {
            // Declarators of one declaration are initialised from left to right, so the three
            // calls fetch three successive frames in the programme's order.
            const Seen dots = next(), flood = next(), none = next();
            EXPECT_EQ(std::pair(dots.dots, dots.flood), std::pair(1528l, 0l));
            // What a frame tells and what is measured differ slightly: 1529 against 1528 for dots,
            // 222 against 225 for the flood. Both are therefore checked with their own numbers,
            // and neither may be derived from the other.
            EXPECT_THAT(dots.told, ElementsAre(1529, 0, 0));
            EXPECT_NEAR(dots.microseconds, 2940, 30);
            EXPECT_EQ(dots.width, 2940u);
            EXPECT_EQ(std::pair(flood.dots, flood.flood), std::pair(0l, 225l));
            EXPECT_THAT(flood.told, ElementsAre(0, 0, 222));
            EXPECT_NEAR(flood.microseconds, 1000, 30);
            EXPECT_EQ(std::pair(none.dots, none.flood), std::pair(0l, 0l));
            EXPECT_THAT(none.told, ElementsAre(0, 0, 0));
        }
        ProjectorSpec made = {};
        camera->filter.ProjectorSpecGet(0, &made.compatClass, &made.hwVersion, made.maxCurrent,
                                        made.calCurrent, made.pulseWidth, &made.moduleBuild);
        EXPECT_THAT(made.maxCurrent, ElementsAre(1972, 1972, 415, 0, 0));
        EXPECT_THAT(made.pulseWidth, ElementsAre(220, 0, 9000, 7, 141'000));
        const std::uint8_t serial[] = {'F'};
        EXPECT_EQ(camera->filter.ProjectorSerialNumSet(0, 0, serial, 1), 0);
    });
}

/// Where statistics are taken from memory, a frame's record stays with the filter until its end.
TEST_F(LaserStream, EachFrameTellsItsOwnExposureInEveryStreamingMode) {
    // Microseconds of exposure as the sensor really had them, by its own frame number. Asking for
    // a number that isn't there inserts 0, so a frame that was never heard of fails the comparison
    // instead of passing it.
    std::map<std::uint32_t, double> real;
    lit({fenwa::modes[1], fenwa::modes[5], dark}, [&] {
        // The listener hands the frame to follow before it notes the time, so that the fixture
        // keeps count of the frames as well.
        cameras[0].listen([&](const chip::SensorFrame& frame) {
            follow(frame);
            real[frame.number] = frame.exposure.seconds * 1e6;
        });
        for (const eStreamingMode mode : {STREAMING_MODE_DMA, STREAMING_MODE_SIF_DMA}) {
            EXPECT_EQ(camera->filter.StreamingModeSet(0, mode, true), 0);
            // A change of mode takes some frames to get through. Eight are let go, so that the six
            // checked below belong to the new mode.
            after(*camera, 8);
            for (int i = 0; i < 6; ++i) {
                const auto frame = camera->Next();
                const double time = real[frame->frameCount];
                EXPECT_NEAR(frame->ae.integrationTimeUs, time, 30) << mode << " " << i;
                // The same time is told in two places, the frame's own record and the shared
                // section of its block. Both have to agree with the sensor, since a reader may use
                // either.
                EXPECT_NEAR(frame.block().section<sCIspMetaDataSharedAE>()->exposureTime, time, 30)
                    << mode << " " << i;
            }
        }
    });
}

/// A sensor's exposure is the pulse, and it may be another than the mode was made for.
TEST_F(LaserStream, AFloodIsNeverLongerThanItsMode) {
    // The light is ordered once and only the exposure changes then. At 20'000 microseconds the
    // flood, whose mode is made for 1000, is left out altogether and not cut short. Back at 1000
    // it returns without a new order, so the mode has stayed in force all the while.
    lit({dark}, [&] {
        set(1000, fenwa::modes[5]);
        EXPECT_EQ(next().flood, 225);
        camera->filter.ManualExposureTimeSet(0, 20'000, true);
        after(*camera, 8);
        EXPECT_EQ(next().flood, 0);
        camera->filter.ManualExposureTimeSet(0, 1000, true);
        after(*camera, 8);
        EXPECT_EQ(next().flood, 225);

        set(20'000, dark);
        // A silent sensor takes no new exposure and goes on with 20'000 microseconds, though 1000
        // has been ordered with the flood. The light must go by what the sensor has got and not by
        // what was ordered, so it stays dark until the sensor answers again.
        cameras[0].fall_silent();
        set(1000, fenwa::modes[5], 2);
        EXPECT_EQ(next().flood, 0);
        cameras[0].speak_again();
        after(*camera, 4);
        EXPECT_EQ(next().flood, 225) << "the sensor has got its exposure after all";
    });
}

// Three exposures follow each other closely: 4000 microseconds in the dark, 8000 with a gain of
// 0x200, and 2000 with dots. What is checked is that each frame tells the time it really had,
// whichever of the three that is, so a lit order may not put its time into the record of an
// earlier frame.
TEST_F(LaserStream, ALitExposureLeavesTheOneBeforeItsFrame) {
    std::map<std::uint32_t, double> real;
    lit({dark}, [&] {
        cameras[0].listen([&](const chip::SensorFrame& frame) {
            follow(frame);
            real[frame.number] = frame.exposure.seconds * 1e6;
        });
        set(4000, dark);
        camera->filter.ManualExposureGainSet(0, 8000, 0x200, 0x100, 0x100, 0, 0, true);
        set(2000, fenwa::modes[1], 0);
        // No frames are skipped first, because those of the change itself are the ones that matter
        // here.
        for (int i = 0; i < 8; ++i) {
            const auto frame = camera->Next();
            EXPECT_NEAR(frame->ae.integrationTimeUs, real[frame->frameCount], 30);
        }
    });
}

// Either of the two orders by hand ends the programme. The second comes right behind the first,
// and its flood of 1000 microseconds has to remain: neither the first order's dots nor the
// programme may come back after it.
TEST_F(LaserStream, OfTwoExposuresThatEndAProgrammeTheLastOneStays) {
    lit({fenwa::modes[1]}, [&] {
        while (next().dots == 0) {
        }
        set(2900, fenwa::modes[1], 0);
        set(1000, fenwa::modes[5]);
        const Seen seen = next();
        EXPECT_EQ(seen.flood, 225);
        EXPECT_NEAR(seen.microseconds, 1000, 30);
    });
}

TEST_F(LaserStream, AProgrammeOutlastsLightThatWasOrderedBeforeIt) {
    // Not a count of frames but a mark: the flood is ordered while the camera is stopped, and the
    // programme is there before the start. The other moments are the frames that pass between the
    // two orders, 0 meaning none.
    constexpr int at_rest = -1;
    lit({dark}, [&] {
        for (const bool off : {false, true})
            for (const int moment : {at_rest, 0, 1, 2}) {
                if (moment == at_rest) camera->Stop();
                ProjectorMode flood = fenwa::modes[5];
                camera->filter.ManualExposureGainProjectorSet(0, 1000, 0x100, 0x100, 0x100, 0,
                                                              &flood, 0, true);
                if (moment > 0) after(*camera, moment);
                // With off, the flood is also put out before the programme comes. The programme is
                // the later order in both cases, so neither the flood nor the switching off may
                // hold it back.
                if (off) camera->filter.LEDTurnOff(0);
                play({fenwa::modes[1]});
                lights.clear(); // frames may be counted from 0 again
                if (moment == at_rest) camera->Start();
                after(*camera, 8);
                EXPECT_EQ(next().dots, 1528) << moment << off;
            }
    });
}

/// The depth filter has to look whether something is too close to them, and exposure control only
/// puts out what it knows of.
TEST_F(LaserStream, DotsAreToldAlsoWhileAProgrammeIsOff) {
    // The number by which exposure control asks for dots and by which a frame tells of them. It is
    // no index into fenwa::modes, where the same dots are entry 1.
    constexpr std::uint8_t dots = 5;
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt result;
        const auto want = [&](std::uint8_t pattern, std::uint16_t request) {
            // Only the base part is copied from the latest frame, with its counter; the members
            // that the extended type adds keep what they had. The counter is then raised by one,
            // which makes the result newer than the frame it is based on.
            static_cast<sAEMetaData&>(result) = camera->Next()->ae;
            result.updateFlags = request;
            // Exposure control counts in clocks, 792 to a microsecond here: 2940 microseconds are
            // 2'328'480 clocks.
            result.exposure = 2940 * 792;
            result.ir.pattern = pattern;
            ++result.counter;
            results.post(result);
            after(*camera, 8);
        };
        // Dots may come from either side, by hand or from exposure control, and have to be told
        // alike. The programme of floods that is handed over behind them may not change what the
        // frames tell.
        for (const bool byHand : {true, false}) {
            EXPECT_EQ(camera->Stop() + camera->Start(), 0); // which ends the programme
            byHand ? set(2940, fenwa::modes[1])
                   : want(dots, AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED);
            ::play(*camera, {fenwa::modes[5]});
            after(*camera, 4);
            const auto frame = camera->Next();
            EXPECT_EQ(frame->ae.strobePattern, dots) << byHand;
            EXPECT_TRUE(frame->projector.bPDEFrame) << byHand;
            // Only the infrared part is requested, so the exposure in the result isn't asked for.
            // The pulses are counted after want has let eight frames pass, and from then on not
            // one more may come.
            want(STROBE_TYPE_NONE, AE_REQUEST_INFRARED);
            const unsigned pulses = model.laser.pulses;
            after(*camera, 4);
            EXPECT_EQ(model.laser.pulses, pulses) << byHand;
        }
    });
}

/// Nobody knows then how long it exposes.
TEST_F(LaserStream, ItIsDarkUnderASensorWithForcedRegisters) {
    constexpr std::uint16_t line_length = 0x015A, addresses[] = {line_length, line_length + 1};
    // The pulse widths of all three parts are raised to this exposure. With the mode's usual
    // widths the flood would be left out for being too short for 9000 microseconds, and darkness
    // would prove nothing about the forced registers.
    constexpr std::uint32_t longest = 9000;
    ProjectorMode flood = fenwa::modes[5];
    flood.low.pulseWidth = flood.high.pulseWidth = flood.flood.pulseWidth = longest;
    lit({dark}, [&] {
        const std::uint32_t twice = 2 * cameras[0].number(line_length, 2);
        // The line length takes two registers, the high byte first. If twice the length were
        // 0x1AF0, 0x1A would go to 0x015A and 0xF0 to 0x015B. With lines of double length, an
        // exposure counted in lines lasts twice as long as one would work out.
        const std::uint8_t values[] = {std::uint8_t(twice >> 8), std::uint8_t(twice)};
        // The count says how many registers are forced, and 0 forces none. Taking turns shows that
        // the ban on light comes with the forced registers and goes with them at the next start,
        // rather than staying once it was set.
        for (const std::uint16_t count : {0, 2, 0, 2}) {
            EXPECT_EQ(camera->Stop(), 0);
            camera->filter.SensorCustomSettingsSet(0, count, addresses, values);
            lights.clear();
            play({dark});
            camera->Start();
            set(longest, flood);
            EXPECT_EQ(next().flood, count != 0 ? 0 : 225);
        }

        // The sensor misses its new registers, and goes on with the forced ones.
        camera->filter.SensorCustomSettingsSet(0, 0, addresses, values);
        // The last round has left two registers forced. They are withdrawn now, but the sensor is
        // silent during the restart and so can't get its own values back. Withdrawing them must
        // not be taken for the sensor having changed.
        cameras[0].fall_silent();
        camera->filter.SpecialFn(0, 2, 0, 0); // an error of the receiver starts it anew
        pellum::port::sleep(300);
        cameras[0].speak_again();
        set(longest, flood);
        // This makes sure of the premise: the sensor still holds the doubled line length. Only
        // then does the darkness in the next line mean what it should.
        EXPECT_EQ(cameras[0].number(line_length, 2), twice);
        EXPECT_EQ(next().flood, 0);
    });
}

// An exposure is written with the times at which its transfer began and ended, and After tells
// which exposure to reckon with for a frame at a given time. Between a write and the frame that
// surely has it, the longer of the old and the new one is the answer.
TEST(SensorExposure, TheLongerOneCountsWhileTheNextIsOnTheBus) {
    constexpr std::uint32_t longer = 9000, shorter = 500;
    // Times are in ticks, six to a microsecond: 200 of them are the 33 microseconds named here.
    // The second question, at 200'400, comes 100'400 ticks or nearly 17 milliseconds after the
    // write, and by then the shorter exposure counts.
    constexpr std::uint64_t written = 100'000, frame = written + 200; // 33 us later
    SensorExposure exposure;
    exposure.Write(0, 10, longer, true);
    exposure.Write(written - 100, written, shorter, true);
    EXPECT_EQ(exposure.After(frame), longer);
    EXPECT_EQ(exposure.After(2 * frame), shorter);
}

/// The sensor would go on with its old exposure, and nobody would know.
TEST_F(FrontPair, AResetOfItsSensorMakesNoPulseTooLong) {
    // The dots are ordered with an exposure of 2000. Under 9000 they have to be left out, so the
    // longest pulse stays at 2000 also in the round that asks for the longer time.
    constexpr std::uint32_t usual = 2000, tooLong = 9000; // microseconds
    with_lasers([&] {
        CICBase& filter = camera[infrared]->filter;
        double longest = 0;
        on_pulse = [&] {
            // The meter's clock makes 24 ticks a microsecond, so a pulse of 48'000 ticks lasted
            // 2000. The maximum is never set back, which lets the check in each round cover all
            // the pulses since the start, those around the sensor's reset included.
            longest = std::max(longest, double(meter.latest.until - meter.latest.from) / 24);
        };
        filter.LEDTorchSet(3, 1);
        ASSERT_EQ(camera[infrared]->Start(), 0);
        ProjectorMode dots = fenwa::modes[1];
        filter.ManualExposureGainProjectorSet(3, usual, 0x100, 0x100, 0x100, 0, &dots, 0, true);
        for (const std::uint32_t time : {tooLong, usual}) {
            filter.ManualExposureTimeSet(3, time, true);
            pass(8, infrared);
            EXPECT_NEAR(longest, usual, 30) << time;
            // The sensor is reset at the end of the round with 9000, so the next order of 2000
            // meets a sensor that has just begun anew. A pulse that went by the wrong one of the
            // two times would raise the maximum.
            write(property::wake_up, DEVICE_SENSOR, infrared);
        }
    });
}

TEST_F(LaserStream, FloodsThatFollowTooFastSwitchItOff) {
    lit({fenwa::modes[5]}, [&] {
        while (next().flood == 0) {
        }
        EXPECT_EQ(flags, 0u);
        // At 30 frames a second floods are about 33'300 microseconds apart, and the programme has
        // one in each frame. A least distance of 40'000 therefore makes the next flood come too
        // early without any change to the programme.
        driver->SpecialFn(1, CStrobeFenwa::guards.constants, 2, 40'000); // µs between two
        next(), next();
        // The flags are compared as a whole and not by a single bit, so any other reason for the
        // darkness would fail here.
        EXPECT_EQ(flags, CProjectorControl::floodTooClose);
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(next().flood, 0);

        // Exposure control that wants the dark doesn't begin them anew.
        Results results(*camera);
        static sAEMetaDataExt result;
        static_cast<sAEMetaData&>(result) = camera->Next()->ae;
        // The request is for infrared, while the pattern is left as it was, at none. An answer of
        // that kind is an order too, and has to leave the floods switched off through eight more
        // frames.
        result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED;
        ++result.counter;
        results.post(result);
        for (int i = 0; i < 8; ++i)
            EXPECT_EQ(next().flood, 0) << i;
    });
}

/// Unless somebody else has put it out meanwhile.
TEST_F(LaserStream, DotsWakeItAfterAFloodTooMany) {
    constexpr std::uint8_t flood = 3, dots = 5;
    // What happens between the floods' end and the order for dots, and whether the dots shine
    // then. The ban that too many floods bring is lifted by dots, which have no such limit here.
    // One by the host, the watchdog or a fault is not, though the floods had already ended when it
    // came.
    constexpr std::tuple<const char*, void (*)(LaserStream&), bool> cases[] = {
        {"nobody", [](LaserStream&) {}, true},
        {"host", [](LaserStream& it) { it.camera->filter.LEDTurnOff(0); }, false},
        {"watchdog",
         [](LaserStream& it) {
             it.camera->filter.ProjectorWDTSet(0, 1);
             while (!it.driver->WDTExpired())
                 it.next();
             after(*it.camera, 2);
             // The watchdog is stopped once it has run out, lest it strike again in the next case.
             // Stopping it doesn't bring the light back: the dots that follow still have to stay
             // dark.
             it.camera->filter.ProjectorWDTSet(0, 0);
         },
         false},
        {"fault",
         [](LaserStream& it) {
             it.camera->filter.PropertyWrite(0, 0x05A1, 1); // it is asked for faults
             it.model.raise_fault(0, 1);
         },
         false},
    };
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt result;
        static_cast<sAEMetaData&>(result) = camera->Next()->ae;
        // The frame's values were copied once, above, and the counter goes up from there, so each
        // order is newer than the one before. The frames are fetched with next and not with after,
        // as wherever a test reads the flags afterwards.
        const auto want = [&](std::uint8_t pattern, std::uint32_t microseconds) {
            result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED;
            result.exposure = microseconds * 792;
            result.ir.pattern = pattern;
            ++result.counter;
            results.post(result);
            for (int i = 0; i < 8; ++i)
                next();
        };
        // The currents stand in the order in which a frame tells them, with the flood last.
        // 222'000 / 25 is 8880, which is the 222 that a flood tells, in thousandths and steps of
        // 25.
        unsigned calibrated[3] = {0, 0, 222'000 / 25};
        driver->SetCalCurrents(calibrated);
        driver->SpecialFn(1, CStrobeFenwa::guards.constants, 2, 40'000); // µs between two floods
        for (const auto& [who, strike, wakes] : cases) {
            // This permits light again after the case before, which may have forbidden it. The
            // flags are cleared too, so that the one asserted below has been raised by this
            // round's floods.
            camera->filter.LEDTorchSet(0, 1);
            flags = 0;
            want(flood, 1000);
            ASSERT_TRUE(flags & CProjectorControl::floodTooClose) << who;
            strike(*this);
            after(*camera, 2);
            want(dots, 2940);
            EXPECT_EQ(next().dots, wakes ? 1528 : 0) << who;
        }
    });
}

/// No board is known to open the projector's own interrupt.
TEST_F(LaserStream, AFaultIsToldWithItsFrame) {
    lit({dark}, [&] {
        set(2940, fenwa::modes[1]);
        EXPECT_THAT(next().told, ElementsAre(1529, 0, 0));
        model.raise_fault(0, 1);
        // Three frames may pass before the fault shows in what is told. The fourth has to tell of
        // no light at all, and the fault's flag has to have arrived by then.
        next(), next(), next();
        EXPECT_THAT(next().told, ElementsAre(0, 0, 0));
        EXPECT_TRUE(flags & CProjectorControl::faultReported);
    });
}

/// Exposure control knows nothing of it, and takes the projector for dark.
TEST_F(LaserStream, LightThatIsSetByHandIsToldAndEndsWithTheNextPattern) {
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt result;
        // The mode set by hand and the type by which its frames tell it: entry 1 is told as 5, for
        // dots, and entry 5 as 3, for a flood.
        for (const auto& [mode, type] : {std::pair{1, 5u}, {5, 3u}}) {
            set(1000, fenwa::modes[mode]);
            const auto frame = camera->Next();
            EXPECT_EQ(frame->ae.strobePattern, type);
            EXPECT_EQ(frame.block().section<sCIspMetaDataSharedProjector>()->enabled, 1);
            static_cast<sAEMetaData&>(result) = frame->ae;
            // The result is made from the lit frame's own record and asks for infrared without
            // naming a pattern. Exposure control may think that nothing changes by it, but the
            // light set by hand has to end all the same.
            result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED;
            ++result.counter;
            results.post(result);
            after(*camera, 8);
            const Seen seen = next();
            EXPECT_EQ(seen.dots + seen.flood, 0) << type;
        }
    });
}

TEST_F(LaserStream, OnlyTheLastLightThatIsSetAtRestShines) {
    lit({dark}, [&] {
        EXPECT_EQ(camera->Stop(), 0);
        // Both orders are given while the camera is stopped, first the flood and then the dark
        // mode. If they were queued, the flood would shine in the first frames; so the pulses are
        // counted from before the start, and none may be added.
        for (const std::size_t mode : {fenwa::flood, fenwa::dark}) {
            ProjectorMode it = fenwa::modes[mode];
            EXPECT_EQ(camera->filter.ManualExposureGainProjectorSet(0, 1000, 0x100, 0x100, 0x100, 0,
                                                                    &it, 0, true),
                      0);
        }
        const unsigned pulses = model.laser.pulses;
        ASSERT_EQ(camera->Start(), 0);
        after(*camera, 8);
        EXPECT_EQ(model.laser.pulses, pulses);
    });
}

TEST_F(LaserStream, OffIsOffThoughLightStillWaitsForItsTurn) {
    constexpr std::uint8_t dots = 5;
    // The first two are marks and not counts of frames. With at_rest, light is ordered and put out
    // before the start; with before_the_first_frame it is ordered at rest and put out right after
    // the start. The last is late enough for the light to have come on.
    constexpr int at_rest = -2, before_the_first_frame = -1, when_it_shines = 10;
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt result;
        static_cast<sAEMetaData&>(result) = camera->Next()->ae;
        result.exposure = 2940 * 792;
        result.ir.pattern = dots;
        // The three sources of light, each given as an order that doesn't wait for its effect.
        // That leaves it to the loop how many frames lie between the order and the switching off.
        const std::pair<const char*, std::function<void()>> lights[] = {
            {"by hand", [&] { set(2940, fenwa::modes[1], 0); }},
            {"exposure control",
             [&] {
                 result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED;
                 ++result.counter;
                 results.post(result);
             }},
            {"programme", [&] { play({fenwa::modes[1]}); }}};
        for (const auto& [who, light] : lights)
            for (const int moment : {at_rest, before_the_first_frame, 0, 1, 2, 3, when_it_shines}) {
                SCOPED_TRACE(testing::Message() << who << " at " << moment);
                // For a moment before the first frame this count stays the measure, as such light
                // may not shine even once.
                unsigned pulses = model.laser.pulses;
                if (moment < 0) camera->Stop();
                camera->filter.LEDTorchSet(0, 1);
                light();
                if (moment == before_the_first_frame) camera->Start();
                if (moment > 0) after(*camera, moment);
                // At the latest moment the light must really have been on. Without this a source
                // that never shines would pass every round.
                EXPECT_TRUE(moment != when_it_shines || model.laser.pulses > pulses);
                camera->filter.LEDTurnOff(0);
                if (moment == at_rest) camera->Start();
                // Both statements belong to the condition. While the camera streams, a frame under
                // way may still have its pulse, so two frames are allowed and the count is taken
                // anew behind them; after that not one more pulse may come.
                if (moment >= 0) after(*camera, 2), pulses = model.laser.pulses;
                after(*camera, 8);
                EXPECT_EQ(model.laser.pulses, pulses);
            }
    });
}

/// Such an order waits for the end of a frame, which never comes. Nor does it darken a programme.
TEST_F(LaserStream, LightThatNoFrameHasLetThroughEndsWithItsStream) {
    lit({dark}, [&] {
        Results results(*camera);
        for (const bool programme : {false, true}) {
            results.say({capture_message::pause});
            after(*camera, 4);
            set(2940, fenwa::modes[1], 0);
            // Stopping has to drop the dots that still wait. Left over, they would either shine in
            // the next stream or, coming after the programme, end it.
            EXPECT_EQ(camera->Stop(), 0);
            if (programme) play({fenwa::modes[5]});
            const unsigned pulses = model.laser.pulses;
            EXPECT_EQ(camera->Start(), 0);
            after(*camera, 8);
            const unsigned shone = model.laser.pulses - pulses;
            // With the programme, more than four of the eight frames have to be lit, which leaves
            // room for the first ones after a start. Without it a single pulse is too many, so the
            // two cases can't share a tolerance.
            EXPECT_TRUE(programme ? shone > 4 : shone == 0) << shone;
        }
    });
}

/// That has none before it, and some sensors take their time.
TEST_F(LaserStream, OffIsOffForTheFirstFrame) {
    constexpr int until_its_pulse = 20; // milliseconds
    lit({dark}, [&] {
        for (const bool off : {false, true}) {
            EXPECT_EQ(camera->Stop(), 0);
            cameras[0].mute(true);
            play({fenwa::modes[1]});
            EXPECT_EQ(camera->Start(), 0);
            if (off) camera->filter.LEDTurnOff(0);
            pellum::port::sleep(until_its_pulse);
            // No frame comes from a mute sensor, so there is nothing to measure the light by and
            // the driver is asked instead. The rate is in 256ths of a frame a second, here 30.
            // Without the switching off it has to say yes, which shows that the wait is long
            // enough.
            EXPECT_EQ(driver->ProjectorIsFiring(30 * 256, nullptr, nullptr), !off);
            cameras[0].mute(false);
        }
    });
}

TEST_F(LaserStream, ATestOfFrameLengthsLeavesTheExposureToOthers) {
    // 7680 and 5120 are 30 and 20 frames a second in 256ths. The gain 0x137 stands in the first
    // line only, the second having 0 there, yet it is expected of the frames at both rates.
    static constexpr char script[] = "#!framelength\n0 7680 0 0x137\n0 5120 0 0";
    lit({dark}, [&] {
        set(2000, dark);
        // The length leaves out the closing null of the literal, and the text is handed over by
        // its address on the board.
        camera->filter.ProjectorScriptSet(0, sizeof(script) - 1, pellum::board.address_of(script));
        const auto expect = [&](double time) {
            std::set<int> rates;
            for (int i = 0; i < 6; ++i) {
                const auto frame = camera->Next();
                EXPECT_NEAR(frame->ae.integrationTimeUs, time, 30);
                // Both gains are in 256ths, so their product is in 65536ths: 0x137 * 0x100 is
                // 79'616, a gain of about 1.21. Checking the product leaves open how the gain is
                // shared between sensor and processor.
                EXPECT_NEAR(frame->ae.gainAnalog * frame->ae.gainDigi, 0x137 * 0x100, 0x200);
                // Adding 128 rounds to the nearest whole rate: 7600 is 29.7 frames a second and
                // counts as 30. The set then has to hold exactly the two rates of the script.
                rates.insert((frame->frameRate + 128) / 256);
            }
            EXPECT_THAT(rates, ElementsAre(20, 30)) << time;
        };
        for (const std::uint32_t time : {4000, 5000, 6000, 7000, 8000}) {
            camera->filter.ManualExposureTimeSet(0, time, true);
            after(*camera, 5);
            expect(time);
        }
        EXPECT_EQ(camera->Stop(), 0);
        // Set at rest, the exposure has to be there from the first frame. That is why no frames
        // are let go before the check, as they are while the camera streams.
        camera->filter.ManualExposureTimeSet(0, 3000, true);
        EXPECT_EQ(camera->Start(), 0);
        expect(3000);
    });
}

TEST_F(LaserStream, WhatIsSetAtRestBehindALitExposureCounts) {
    constexpr std::uint16_t fps = 256;
    // The mode's pulse is 2940 microseconds wide. 2900 and 1000 fit into it; twice 2900 is 5800
    // and doesn't, so that exposure is to have no pulse at all.
    constexpr std::uint32_t binned = 8, time = 2900, brief = 1000;
    lit({dark}, [&] {
        const std::function<void()> rate = [&] {
            camera->filter.ManualFrameRateSet(0, 20 * fps, eCICManualFrameRateMode{2}, true);
        };
        const std::function<void()> configuration = [&] {
            camera->filter.ConfigurationSet(0, binned, true);
        };
        const std::function<void()> less = [&] {
            camera->filter.ManualExposureTimeSet(0, brief, true);
        };
        const std::function<void()> more = [&] {
            camera->filter.ManualExposureTimeSet(0, 2 * time, true);
        };
        const std::function<void()> another = [&] {
            ProjectorMode mode = fenwa::modes[1];
            camera->filter.ManualExposureGainProjectorSet(0, time, 0x100, 0x100, 0x100, 15 * fps,
                                                          &mode, 0, true);
        };
        const std::function<void()> anotherWithLess = [&] { another(), less(); };
        // Each row holds what is changed at rest, the frames a second expected then, and the
        // length of the pulse. The order counts: the rate of 20 from the first row still holds for
        // the next two, and 15 lasts until the configuration brings 60.
        for (const auto& [change, expected, shining] : {std::tuple(rate, 20, time),
                                                        {less, 20, brief},
                                                        {more, 20, 0},
                                                        {another, 15, time},
                                                        {anotherWithLess, 15, brief},
                                                        {configuration, 60, time}}) {
            EXPECT_EQ(camera->Stop(), 0);
            lights.clear();
            set(time, fenwa::modes[1], 0);
            change();
            EXPECT_EQ(camera->Start(), 0);
            // The rate has to be right from the first frame on, so none is skipped. The tolerance
            // of 30 is about an eighth of a frame a second.
            for (int i = 0; i < 10; ++i)
                EXPECT_NEAR(camera->Next()->frameRate, expected * fps, 30) << i;
            EXPECT_NEAR(next().microseconds, shining, 30);
        }
    });
}

TEST_F(LaserStream, AFirstPulsesRateAndTimeAreForOneStream) {
    // Here dots is a time, the exposure that the programme's mode brings, and no pattern's number.
    constexpr std::uint32_t fps = 256, time = 1000, dots = 2940, usual = 8000;
    lit({dark}, [&] {
        Results results(*camera);
        const std::function<void()> nothing = [] {}, programme = [&] { play({fenwa::modes[1]}); };
        const std::function<void()> pulse = [&] {
            // The first word carries the pattern from bit 16 on. The second holds two values, the
            // time in its lower half and the rate above it: 1000 below, and 20 * 256, which is
            // 5120, shifted up by 16.
            results.say({capture_message::first_exposure | STROBE_TYPE_FLOOD << 16 | 0x100,
                         time | 20 * fps << 16});
        };
        EXPECT_EQ(camera->Stop(), 0);
        camera->filter.ManualExposureTimeSet(0, usual, true);
        // A row without an order follows both the pulse and the programme. It has to find the
        // usual 8000 microseconds and 30 frames a second again, so neither may leave anything
        // behind for the stream after its own. Only the first frame is looked at, as a later one
        // could hide a wrong start.
        for (const auto& [order, rate, exposed] : {std::tuple(pulse, 20, time),
                                                   {nothing, 30, usual},
                                                   {programme, 30, dots},
                                                   {nothing, 30, usual}}) {
            order();
            EXPECT_EQ(camera->Start(), 0);
            const auto frame = camera->Next();
            EXPECT_NEAR(frame->frameRate, rate * fps, 10);
            EXPECT_NEAR(frame->ae.integrationTimeUs, exposed, 30);
            EXPECT_EQ(camera->Stop(), 0);
        }
        EXPECT_EQ(camera->Start(), 0);
    });
}

/// It has ended with its stream, and exposure control measures no frame that tells of dots.
TEST_F(LaserStream, AnExposureThatOutlivesItsStreamDoesSoWithoutItsLight) {
    constexpr std::uint32_t keep = 0x53C;
    lit({dark}, [&] {
        // With this property set, the exposure is kept from one stream to the next. The time is
        // compared exactly and not within a tolerance, since it is to be the same setting and not
        // just a similar one.
        camera->filter.PropertyWrite(0, keep, 1);
        set(2940, fenwa::modes[1]);
        const std::uint32_t time = camera->Next()->ae.integrationTimeUs;
        EXPECT_EQ(camera->Stop() + camera->Start(), 0);
        const auto frame = camera->Next();
        EXPECT_EQ(frame->ae.integrationTimeUs, time);
        EXPECT_EQ(frame->ae.strobePattern, STROBE_TYPE_NONE);
    });
}

/// The frames take turns between the patterns.
sAEMetaDataExt& sequence_of(std::initializer_list<std::uint8_t> patterns) {
    static sAEMetaDataExt sequence;
    sequence = {};
    sequence.aeMode = AE_UPDATE_IR_REPEAT;
    sequence.updateFlags = AE_REQUEST_INFRARED;
    for (const std::uint8_t pattern : patterns) {
        // The count serves as the index before it is raised, so it ends as the number of patterns
        // given. The list has to fit into the arrays that it fills.
        const std::size_t k = sequence.bracketFrameCount++;
        sequence.pair.masterFrames[k].exposure = 2940 * 792;
        sequence.pair.masterFrames[k].analogGain = 0x100;
        sequence.ir.irStrobe[k] = pattern;
    }
    return sequence;
}

/// Its host may switch the projector off before the sequence's end has got here.
TEST_F(LaserStream, NoFrameOfASequenceIsLitBehindItsEnd) {
    constexpr std::uint8_t dots = 5;
    lit({dark}, [&] {
        Results results(*camera);
        sAEMetaDataExt& sequence = sequence_of({dots, STROBE_TYPE_NONE});
        // The sequence is two frames long, one lit and one dark. Waiting eight or nine frames puts
        // the end once behind each of them.
        for (const int moment : {0, 1}) {
            camera->filter.LEDTorchSet(0, 1);
            ++sequence.counter;
            results.post(sequence);
            after(*camera, 8 + moment);
            camera->filter.LEDTurnOff(0);
            // The word that the sequence is over comes after the projector was switched off.
            // Neither order may undo the other, so pulses are counted once both have had eight
            // frames to work.
            results.say({capture_message::darkness});
            after(*camera, 8);
            const unsigned pulses = model.laser.pulses;
            after(*camera, 4);
            EXPECT_EQ(model.laser.pulses, pulses) << moment;
        }
    });
}

/// They wait for its end, and its last pattern is in force until another comes.
TEST_F(LaserStream, ASequenceEndsAtOnceWhateverExposuresByHandWait) {
    constexpr std::uint8_t dots = 5;
    lit({dark}, [&] {
        Results results(*camera);
        sAEMetaDataExt& sequence = sequence_of({dots});
        for (const bool isWhole : {false, true}) {
            ++sequence.counter;
            results.post(sequence);
            // Twenty orders by hand pile up behind a sequence that doesn't end by itself. If its
            // end were to queue behind them, the light would go on far longer than the eight
            // frames allowed below.
            for (int i = 0; i < 20; ++i) {
                // An order of time and gain together and an order of time alone are separate
                // calls, so each is tried.
                if (isWhole)
                    camera->filter.ManualExposureGainSet(0, 900, 0x100, 0x100, 0x100, 0, 0, true);
                else
                    camera->filter.ManualExposureTimeSet(0, 900, true);
                camera->Next();
            }
            results.say({capture_message::darkness});
            after(*camera, 8);
            const unsigned pulses = model.laser.pulses;
            EXPECT_GT(pulses, 0u);
            after(*camera, 4);
            EXPECT_EQ(model.laser.pulses, pulses) << isWhole;
        }
    });
}

/// Of two bursts that wait, only the first wants light. Each frame tells what it has had.
TEST_F(FrontPair, BehindASequencesEndOnlyThoseFramesAreLitThatHaveAskedForIt) {
    constexpr std::uint8_t dots = 5;
    constexpr std::uint32_t microsecond = 162;                        // clocks
    // The times differ so that a frame's told exposure reveals which order it came from: the
    // repeated sequence, the burst that wants light, or the one that doesn't.
    constexpr std::uint32_t repeated = 1100, lit = 2100, unlit = 600; // how long each is exposed
    with_lasers([&] {
        std::map<std::uint64_t, bool> shone; // by the frame's start
        unsigned pulses = 0, before = 0;
        on_pulse = [&] { ++pulses; };
        on_infrared = [&] {
            // Notes whether a pulse has come since the infrared frame before. With before at 4 and
            // pulses at 5 the exchange yields 4 and the frame counts as lit; without another pulse
            // the next one compares 5 with 5 and is dark.
            shone[sent[infrared].rbegin()->first] = std::exchange(before, pulses) != pulses;
        };
        std::string story;
        int underWay = 0; // frames that may still be as before
        on_frame = [&](unsigned i, const RawCamera::Frame& frame) {
            if (i != infrared) return;
            // Finds the light of this frame by the nearest start. The keys are in 24 ticks a
            // microsecond and the timestamp in 6, hence the division by 4. The difference is taken
            // in double, as unsigned numbers would wrap whenever the key is the smaller one.
            const bool isLit = std::ranges::min_element(shone, {}, [&](const auto& it) {
                                   return std::abs(double(it.first) / 4 - double(frame->timestamp));
                               })->second;
            const std::uint32_t time = frame->ae.integrationTimeUs;
            // The frame has to tell its light in three ways that agree: by the pattern, by the
            // evaluation and by the mark for the depth filter.
            const bool isTold = frame->ae.strobePattern == (isLit ? dots : 0u) &&
                                (frame->projector.evaluation != 0) == isLit &&
                                (frame->projector.bPDEFrame != 0) == isLit;
            // Behind the sequence only frames of the lit burst may have light. Whole milliseconds
            // are enough to tell them: 2100 gives 2, while 1100 gives 1 and 600 gives 0, and a few
            // microseconds of rounding change none of these.
            const bool isRight = isTold && isLit == (time / 1000 == lit / 1000);
            story += " " + std::to_string(time) + (isLit ? "*" : "");
            // While the count lasts, a frame that isn't right is forgiven. Set to 3 it lets three
            // frames pass and judges the fourth; at 1000 it covers the whole time in which the
            // sequence still runs.
            if (--underWay < 0 && !isRight) story += " wrong";
        };
        Results control(*camera[infrared]);
        const auto order = [&](std::uint32_t time, std::uint8_t count) {
            static sAEMetaDataExt result;
            // The number is saved across the reset of the result and goes up by 16, more than the
            // six frames of the longest burst ordered here.
            const std::uint16_t number = result.counter + 16;
            result = {};
            result.counter = number;
            result.bracketingCapture = time != repeated;
            result.aeMode = time == repeated ? AE_UPDATE_IR_REPEAT : AE_UPDATE_REGULAR;
            result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED;
            result.bracketFrameCount = count;
            for (std::uint8_t k = 0; k < count; ++k) {
                EITUpdateParams& frame = result.pair.masterFrames[k];
                frame.request = AE_REQUEST_EXPOSURE;
                // Only the lit burst asks for infrared in its frames. The sequence has patterns
                // without such a request, and the dark burst has neither, though the result as a
                // whole names infrared for all three.
                if (time == lit) frame.request |= AE_REQUEST_INFRARED;
                if (time != unlit) result.ir.irStrobe[k] = dots;
                frame.exposure = time * microsecond;
                frame.analogGain = frame.digitalGain = 256;
                frame.firstBracket = k == 0, frame.lastBracket = k + 1 == count;
            }
            control.post(result);
        };
        const auto end = [&] {
            control.say({capture_message::darkness});
            story += " end";
            underWay = 3;
        };
        start();
        camera[infrared]->filter.LEDTorchSet(base + infrared, 1);
        // The pair as it is, then no longer in step, then with the other camera stopped. Nothing
        // is undone in between, so the infrared camera is alone by the last one.
        const std::function<void()> partings[] = {
            [] {},
            [&] { write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP); },
            [&] { EXPECT_EQ(camera[0]->Stop(), 0); },
        };
        for (const auto& part : partings) {
            part();
            // At 0 the sequence ends before either burst is ordered. The other moments put its end
            // behind both orders, 3 to 9 frames after the lit burst of four was given, and so into
            // the one or the other.
            for (const int moment : {0, 1, 3, 5, 7}) {
                story += "\n";
                underWay = 1000;
                order(repeated, 1);
                pass(8, infrared);
                if (moment == 0) end();
                order(lit, 4);
                pass(2, infrared);
                order(unlit, 6);
                pass(moment, infrared);
                if (moment != 0) end();
                pass(20, infrared);
            }
        }
        // The callbacks hold references to variables of this block and have to go before those do.
        // It also keeps the story from growing while it is read.
        on_frame = {}, on_pulse = on_infrared = {};
        EXPECT_THAT(story, Not(HasSubstr("wrong")));
    });
}

/// Though each is exposed as long as its own light needs, and the sensor learns that a frame ahead.
TEST_F(FrontPair, ASequenceLeavesEachFrameToldAsItIsWhateverComesAmidIt) {
    constexpr std::uint8_t dots = 5;
    constexpr std::uint32_t microsecond = 162, usual_length = 3947;
    with_lasers([&] {
        std::string story;
        std::map<std::uint64_t, bool> shone; // by the frame's start
        on_infrared = [&] {
            const std::uint64_t start = sent[infrared].rbegin()->first;
            // A frame counts as lit if its start lies no more than two milliseconds behind the end
            // of the latest pulse. A pulse from a frame earlier ended much longer ago and isn't
            // taken for this one's.
            shone[start] = start < meter.latest.until + 48'000; // two milliseconds
        };
        on_frame = [&](unsigned i, const RawCamera::Frame& frame) {
            if (i != infrared) return;
            const auto apart = [&](const auto& it) {
                return std::abs(double(it.first) / 4 - double(frame->timestamp));
            };
            const chip::Exposure real =
                std::ranges::min_element(sent[infrared], {}, apart)->second.exposure;
            const bool isLit = std::ranges::min_element(shone, {}, apart)->second;
            // Time and gain are checked as one product. The two frames of the sequence come to
            // 1100 * 2 = 2200 and 2100 * 1 = 2100, which is more than the tolerance of 60 apart. A
            // time told with the other frame's gain gives 1100 or 4200 and is further off still.
            const double told = frame->ae.integrationTimeUs * frame->ae.gainAnalog / 256.;
            story += " " + std::to_string(int(told)) + (isLit ? "*" : "");
            if ((frame->ae.strobePattern == dots) != isLit ||
                std::abs(told - real.seconds * 1e6 * real.analog_gain) > 60)
                story += " wrong";
        };
        Results control(*camera[infrared]);
        const auto order = [&] {
            static sAEMetaDataExt sequence;
            sequence.counter += 16;
            sequence.aeMode = AE_UPDATE_IR_REPEAT;
            sequence.updateFlags = AE_REQUEST_INFRARED;
            sequence.bracketFrameCount = 2;
            sequence.ir.irStrobe[0] = dots;
            for (const int k : {0, 1}) {
                EITUpdateParams& frame = sequence.pair.masterFrames[k];
                frame.vFrameSize = usual_length;
                frame.exposure = (k == 0 ? 1100 : 2100) * microsecond;
                frame.analogGain = k == 0 ? 512 : 256;
            }
            control.post(sequence);
        };
        // The events build on each other. The first fault meets the cameras in step and the second
        // one finds them parted; the last entry brings them together again, so that each moment
        // starts from the same state.
        const std::pair<const char*, std::function<void()>> events[] = {
            {"another", order},
            {"a fault", [&] { camera[infrared]->filter.SpecialFn(0, 2, 0, 0); }},
            {"parting", [&] { write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP); }},
            {"a fault alone", [&] { camera[infrared]->filter.SpecialFn(0, 2, 0, 0); }},
            {"meeting", [&] { write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START); }},
        };
        start();
        camera[infrared]->filter.LEDTorchSet(base + infrared, 1);
        order();
        pass(10, infrared);
        // The moment shifts the events against the frames. An exposure has to be known to the
        // sensor a frame ahead of its light, and what comes between the two is what could make
        // them part.
        for (const int moment : {0, 10, 20, 30, 40, 50, 60})
            for (const auto& [name, happens] : events) {
                collect(moment);
                story += std::string("\n") + name + ":";
                happens();
                pass(8, infrared);
            }
        on_frame = {}, on_infrared = {};
        EXPECT_THAT(story, Not(HasSubstr("wrong")));
    });
}

/// Of one frame.
sAEMetaDataExt& burst_behind(const sAEMetaData& latest, std::uint8_t pattern) {
    static sAEMetaDataExt burst;
    burst = {};
    burst.bracketingCapture = burst.bracketFrameCount = 1;
    burst.bracketMode = AE_BRACKET_MODE_IR_PROBE_PAIRS;
    burst.counter = static_cast<std::uint16_t>(latest.counter + 1);
    burst.ir.irStrobe[0] = pattern;
    EITUpdateParams& frame = burst.pair.masterFrames[0];
    frame.request = AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED;
    frame.exposure = latest.exposure;
    frame.analogGain = frame.digitalGain = 0x100;
    // Being the only frame, it is the first and the last of its burst at once.
    frame.firstBracket = frame.lastBracket = 1;
    return burst;
}

/// Nor does a burst bring light back that has been put out, unless it has been ordered anew.
TEST_F(LaserStream, ItIsDarkBehindABurstThatFollowsAnEndOfLight) {
    constexpr std::uint8_t dots = 5, others = 4;
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt light;
        const auto order = [&](std::uint8_t pattern) {
            light.ir.pattern = pattern;
            ++light.counter;
            results.post(light);
        };
        // The order of the steps within a case decides. A pattern ordered after the switching off
        // is new light and gives four pulses in four frames; ordered before it, the same pattern
        // is put out with the rest.
        const struct {
            std::function<void()> end;
            unsigned pulses; ///< in four frames behind the burst
        } cases[] = {
            {[&] { results.say({capture_message::darkness}); }, 0},
            {[&] { camera->filter.LEDTurnOff(0); }, 0},
            {[&] { camera->filter.LEDTurnOff(0), after(*camera, 8); }, 0},
            {[&] { camera->filter.LEDTurnOff(0), order(others); }, 4},
            {[&] { order(others), camera->filter.LEDTurnOff(0); }, 0},
            {[&] {
                 // This case stands last, because the distance between floods that it sets in the
                 // driver isn't set back afterwards.
                 driver->SpecialFn(1, CStrobeFenwa::guards.constants, 2, 40'000); // µs between two
                 order(STROBE_TYPE_FLOOD);
                 for (int i = 0; i < 8; ++i)
                     next();
                 EXPECT_EQ(flags, CProjectorControl::floodTooClose);
             },
             0},
        };
        unsigned calibrated[3] = {0, 0, 222'000 / 25};
        driver->SetCalCurrents(calibrated);
        for (const auto& [end, expected] : cases) {
            const unsigned before = model.laser.pulses;
            camera->filter.LEDTorchSet(0, 1);
            // Taken anew from a frame in each case, so that the counter goes on from what the
            // filter has seen last, the bursts before included.
            static_cast<sAEMetaData&>(light) = camera->Next()->ae;
            light.updateFlags = AE_REQUEST_INFRARED;
            order(dots);
            after(*camera, 8);
            EXPECT_GT(model.laser.pulses, before);
            end();
            results.post(burst_behind(light, STROBE_TYPE_NONE));
            // Cleared behind the end, so that floods which begin again behind the burst would
            // raise the flag a second time and be noticed even if they were cut off at once.
            flags = 0;
            for (int i = 0; i < 12; ++i)
                next();
            EXPECT_EQ(flags, 0u) << "floods have begun again";
            const unsigned pulses = model.laser.pulses;
            after(*camera, 4);
            EXPECT_EQ(model.laser.pulses - pulses, expected);
        }
    });
}

/// Whenever in a frame the burst has come.
TEST_F(LaserStream, ASequenceMissesNoFrameBehindALitBurst) {
    constexpr std::uint8_t dots = 5;
    lit({dark}, [&] {
        Results results(*camera);
        results.post(sequence_of({dots}));
        after(*camera, 8);
        // A frame lasts about 33 milliseconds, so these steps of 5 go once through it. The burst
        // wants the same dots as the sequence, and a gap shows in any of the ten frames behind it.
        for (const int moment : {0, 5, 10, 15, 20, 25, 30}) { // milliseconds
            sAEMetaDataExt& burst = burst_behind(camera->Next()->ae, dots);
            pellum::port::sleep(moment);
            results.post(burst);
            for (int i = 0; i < 10; ++i)
                EXPECT_EQ(next().dots, 1528) << moment << " " << i;
        }
    });
}

/// Else the depth filter measures dark frames, and doesn't see what is too close to the dots. Under
/// a longer exposure than theirs the projector leaves them out.
TEST_F(LaserStream, ABurstAmidASequenceLeavesEachFrameToldAsItIs) {
    constexpr std::uint8_t dots = 5;
    std::map<std::uint32_t, double> real; // microseconds of exposure, by gain
    lit({dark}, [&] {
        cameras[0].listen([&](const chip::SensorFrame& frame) {
            follow(frame);
            real[frame.number] = frame.exposure.seconds * 1e6 * frame.exposure.analog_gain;
        });
        Results results(*camera);
        const auto interrupt = [&](std::uint8_t pattern) {
            // The sequence takes two frames, about 67 milliseconds, and the steps go through
            // nearly all of that. The burst thus comes in the lit frame as well as in the dark
            // one.
            for (const int moment : {0, 5, 10, 15, 20, 25, 30, 35, 40, 45, 50, 55, 60}) { // ms
                // The burst takes over the exposure of the frame just seen. Behind one of 5000
                // microseconds it asks for dots that are only 2940 wide; they are left out then,
                // and its frame has to tell that it had none.
                sAEMetaDataExt& burst = burst_behind(camera->Next()->ae, pattern);
                pellum::port::sleep(moment);
                results.post(burst);
                for (int i = 0; i < 10; ++i) {
                    const auto frame = camera->Next();
                    const sAEMetaData& ae = frame->ae;
                    SCOPED_TRACE(testing::Message() << int(pattern) << " " << moment << " " << i);
                    EXPECT_EQ(ae.strobePattern == dots, lights[frame->frameCount].dots != 0);
                    EXPECT_NEAR(ae.integrationTimeUs * ae.gainAnalog / 256.,
                                real[frame->frameCount], 60);
                }
            }
        };
        sAEMetaDataExt& sequence = sequence_of({dots, STROBE_TYPE_NONE});
        for (const std::uint32_t unlit : {2940, 5000}) { // microseconds
            sequence.counter = static_cast<std::uint16_t>(camera->Next()->ae.counter + 1);
            // With 5000 microseconds for the dark frame the lit one gets double gain: 2940 * 2 is
            // 5880 against 5000, so a record that was swapped between the two shows. With 2940
            // both are alike, and only the light tells them apart.
            sequence.pair.masterFrames[0].analogGain = unlit == 2940 ? 0x100 : 0x200;
            sequence.pair.masterFrames[1].exposure = unlit * 792;
            results.post(sequence);
            after(*camera, 8);
            interrupt(dots);
            interrupt(STROBE_TYPE_NONE);
        }
    });
}

/// It has interrupted other light, which comes back with the restart.
TEST_F(LaserStream, LightGoesOnThoughItsSensorRestartsAmidALitBurst) {
    constexpr std::uint8_t dots = 5;
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt light;
        static_cast<sAEMetaData&>(light) = camera->Next()->ae;
        light.updateFlags = AE_REQUEST_INFRARED;
        light.ir.pattern = dots;
        // The frames between the burst and the sensor's restart. They put the restart before, into
        // or just behind the burst's one frame, when the light that it has interrupted is still to
        // be put back.
        for (const int moment : {0, 1, 2}) {
            ++light.counter;
            results.post(light);
            after(*camera, 8);
            results.post(burst_behind(light, dots));
            after(*camera, moment);
            camera->filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
            after(*camera, 10);
            const unsigned pulses = model.laser.pulses;
            after(*camera, 4);
            // Pulses and frames aren't counted at the same instant, so four frames may see one
            // pulse more or fewer.
            EXPECT_NEAR(model.laser.pulses - pulses, 4, 1) << moment;
        }
    });
}

/// Whether its frame has had no light, exposure control's or pulses of the host's own.
TEST_F(LaserStream, AProgrammeGoesOnBehindABurst) {
    constexpr std::uint8_t dots = 5;
    lit({fenwa::modes[1], fenwa::modes[5]}, [&] {
        Results results(*camera);
        const auto burst = [&](std::uint8_t pattern, bool hasOwnPulses = false) {
            sAEMetaDataExt& it = burst_behind(camera->Next()->ae, pattern);
            if (hasOwnPulses) {
                // Instead of a pattern the burst brings a mode of its own, and its frame asks for
                // the projector rather than for infrared. Exposure control's patterns have no part
                // in it.
                it.bracketMode = AE_BRACKET_MODE_IR_PROJECTOR;
                it.pair.masterFrames[0].request = AE_REQUEST_EXPOSURE | AE_REQUEST_PROJECTOR;
                it.irFrameRecords[1] = fenwa::modes[2];
            }
            results.post(it);
        };
        for (const int light : {0, 1, 2}) {
            burst(light == 1 ? dots : std::uint8_t{STROBE_TYPE_NONE}, light == 2);
            after(*camera, 12);
            // Twelve frames on, either entry of the programme may be due. The sums don't care
            // which comes first, but they fail if one of the two is missing or comes twice.
            const Seen one = next(), other = next();
            EXPECT_EQ(one.dots + other.dots, 1528) << light;
            EXPECT_EQ(one.flood + other.flood, 225) << light;
        }
        const auto expect_darkness = [&] {
            after(*camera, 12);
            const unsigned pulses = model.laser.pulses;
            after(*camera, 4);
            EXPECT_EQ(model.laser.pulses, pulses);
        };
        burst(dots);
        camera->filter.LEDTurnOff(0);
        expect_darkness();
        // Other light ends it, also if the burst is there before that has come.
        camera->filter.LEDTorchSet(0, 1);
        after(*camera, 4);
        static sAEMetaDataExt light;
        static_cast<sAEMetaData&>(light) = camera->Next()->ae;
        light.updateFlags = AE_REQUEST_INFRARED;
        // Dots and then none are posted without a frame between them. Both end the programme, so
        // when the burst is over there is nothing left that it could bring back.
        for (const std::uint8_t pattern : {dots, std::uint8_t{STROBE_TYPE_NONE}}) {
            light.ir.pattern = pattern;
            ++light.counter;
            results.post(light);
        }
        results.post(burst_behind(light, dots));
        expect_darkness();
    });
}

/// The light by hand that "off" has darkened here still gets its turn.
TEST_F(LaserStream, AnExposureByHandBringsNoFloodBackThatIsOff) {
    lit({dark}, [&] {
        Results results(*camera);
        unsigned calibrated[3] = {0, 0, 222'000 / 25};
        driver->SetCalCurrents(calibrated);
        static sAEMetaDataExt flood;
        static_cast<sAEMetaData&>(flood) = camera->Next()->ae;
        flood.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED;
        flood.exposure = 1000 * 792;
        flood.ir.pattern = STROBE_TYPE_FLOOD;
        ++flood.counter;
        results.post(flood);
        after(*camera, 8);
        EXPECT_GT(model.laser.pulses, 0u);
        set(1000, fenwa::modes[1], 1);
        camera->filter.LEDTurnOff(0);
        after(*camera, 8);
        // The same flood is asked for once more, now in a result marked as manual. The newer
        // counter alone doesn't make it a new order for light.
        flood.aeMode = AE_UPDATE_MANUAL;
        ++flood.counter;
        results.post(flood);
        after(*camera, 8);
        const unsigned pulses = model.laser.pulses;
        after(*camera, 4);
        EXPECT_EQ(model.laser.pulses, pulses);
    });
}

TEST_F(LaserStream, ItGoesOnAfterARestart) {
    lit({fenwa::modes[1]}, [&] {
        camera->filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
        after(*camera, 10);
        // The log has to show that the recovery really ran. Otherwise an error that was ignored
        // would pass as a stream that goes on.
        EXPECT_THAT(said(), HasSubstr("Perform error recovery"));
        const unsigned before = model.laser.pulses;
        after(*camera, 10);
        EXPECT_NEAR(model.laser.pulses - before, 10, 1);
        EXPECT_EQ(std::lround(meter.latest.milliamperes(chip::Fenwa::B0)), 1528);
    });
}

/// The sensor may have to start anew in the last frame before it is to sleep.
TEST_F(LaserStream, ItGoesOnBehindASleepThatARestartHasEnded) {
    enum : std::uint32_t { asleep = 1 };
    lit({fenwa::modes[1]}, [&] {
        Results results(*camera);
        while (next().dots == 0) {
        }
        results.say({capture_message::pause});
        // The projector goes to sleep before its sensor does. Looking every millisecond catches
        // the short time between the two, and the error has to fall into it.
        while (driver->ProjectorState(false) != asleep)
            pellum::port::sleep(1);
        camera->filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
        after(*camera, 4);
        results.say({capture_message::resume});
        const unsigned pulses = model.laser.pulses;
        after(*camera, 8);
        EXPECT_NEAR(model.laser.pulses - pulses, 8, 1);
    });
}

/// Exposure control's word waits for the next frame then.
TEST_F(LaserStream, ItGoesOutThoughItsSensorRestarts) {
    constexpr std::uint8_t dots = 5;
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt result;
        static_cast<sAEMetaData&>(result) = camera->Next()->ae;
        result.updateFlags = AE_REQUEST_INFRARED;
        result.ir.pattern = dots;
        ++result.counter;
        results.post(result);
        after(*camera, 8);
        const unsigned before = model.laser.pulses;
        EXPECT_GT(before, 0u);
        results.say({capture_message::darkness});
        // The error follows at once, before a frame can have carried the word for darkness out.
        // The restart may not forget it, nor set the old light up again.
        camera->filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
        after(*camera, 10);
        // One more pulse is allowed, for an exposure that had already begun when the word came.
        EXPECT_LE(model.laser.pulses, before + 1);
    });
}

/// Its sensor goes on with the pulses, and without frames nobody looks whether they may come.
TEST_F(LaserStream, ItIsDarkBehindALinkThatBreaks) {
    constexpr std::uint32_t recovery = 0x0500;
    constexpr int longest = 400, a_while = 1000; // milliseconds
    lit({fenwa::modes[1]}, [&] {
        while (next().dots == 0) {
        }
        // From here on the receiver gets nothing, and the link isn't restored in this test. In the
        // second round the stream thus begins without a first frame, and has to go dark just the
        // same.
        cameras[0].connect(nullptr);
        // Recovery from errors is tried switched off and switched on. With it on, each attempt
        // starts the sensor anew, and none of them may bring pulses along.
        for (const std::uint32_t recovers : {0, 1}) {
            camera->filter.PropertyWrite(0, recovery, recovers);
            pellum::port::sleep(longest);
            const unsigned pulses = model.laser.pulses;
            pellum::port::sleep(a_while);
            EXPECT_EQ(model.laser.pulses, pulses) << recovers;
            EXPECT_EQ(camera->Stop(), 0);
            play({fenwa::modes[1]});
            EXPECT_EQ(camera->Start(), 0);
        }
    });
}

/// Nobody looks at its frames, nor whether something is too close.
TEST_F(LaserStream, ARestIsDark) {
    lit({fenwa::modes[1]}, [&] {
        const auto change = [&](eStreamingMode mode) {
            EXPECT_EQ(camera->filter.StreamingModeSet(0, mode, true), 0);
        };
        while (next().dots == 0) {
        }
        for (const bool rests : {true, false}) {
            change(STREAMING_MODE_STANDBY);
            if (rests) {
                // About two frames at 30 a second, for pulses that were already under way. Only
                // after that is the count taken which may not rise.
                pellum::port::sleep(70);
                const unsigned pulses = model.laser.pulses;
                pellum::port::sleep(200);
                EXPECT_EQ(model.laser.pulses, pulses);
            }
            // In the second round this comes right behind the order to rest, perhaps before that
            // has been carried out. The dots have to be whole from the first frame fetched in
            // either case.
            change(STREAMING_MODE_DMA);
            for (int i = 0; i < 6; ++i)
                EXPECT_EQ(next().dots, 1528) << i;
        }
    });
}

TEST_F(LaserStream, SomethingCloseEndsItInTestModeTooButNotInTheNextStream) {
    constexpr int allowed = 73;
    lit({dark}, [&] {
        set(2940, fenwa::modes[1]);
        camera->filter.PropertyWrite(0, 0x05A2, CProjectorControl::testMode);
        EXPECT_EQ(next().dots, 1528);
        measured(true);
        // Something close is borne for 73 frames, and two more are let go for those under way. The
        // light isn't put out then but weakened, which is why the dots are checked to be below 400
        // and not to be 0.
        after(*camera, allowed + 2);
        for (int i = 0; i < 12; ++i)
            EXPECT_LT(next().dots, 400);
        EXPECT_EQ(camera->Stop(), 0);
        measured(true); // it has looked at the last frame
        play({fenwa::modes[1]});
        camera->filter.LEDTorchSet(0, 1);
        camera->Start();
        // The first frame is fetched before the flags are cleared, so that only what this stream
        // raises itself is left to be seen.
        next(), flags = 0;
        after(*camera, 4), next();
        EXPECT_EQ(flags, 0u);
    });
}

/// Floods aren't measured, so nobody would see that the view is free. Dots are, and wait for that.
TEST_F(LaserStream, FloodsAreWholeAgainWhenNoDotsAreWantedAnyMore) {
    lit({dark}, [&] {
        set(2940, fenwa::modes[1]);
        measured(true);
        after(*camera, 75);
        EXPECT_LT(next().dots, 400);
        set(2940, fenwa::modes[5], 40);
        // The view was never reported free, yet the floods shine. The ban belongs to the dots and
        // is waiting for them when they are set again below.
        for (int i = 0; i < 4; ++i)
            EXPECT_GT(next().flood, 0) << i;
        set(2940, fenwa::modes[1], 0);
        long strongest = 0;
        // Weakened dots needn't shine in every frame, so the strongest of twenty is taken. It has
        // to be the weak pulse exactly: 0 would mean that nothing measures any more, and 1528 that
        // the ban was forgotten.
        for (int i = 0; i < 20; ++i)
            strongest = std::max(strongest, next().dots);
        EXPECT_EQ(strongest, 394);
        measured(false);
        after(*camera, 4);
        EXPECT_EQ(next().dots, 1528);
    });
}

struct Blow {
    const char* name;
    void (*strike)(LaserStream& it);
    bool isForbidden; ///< by the host, from then on
};
// GoogleTest finds this by the argument's type and prints the name with a failure, in place of the
// bytes of the structure.
void PrintTo(const Blow& blow, std::ostream* out) { *out << blow.name; }

struct StruckStream : LaserStream, testing::WithParamInterface<Blow> {};

// The functions capture nothing, so they convert to plain pointers and the table can be a
// constant. The names become parts of test names, for which GoogleTest takes only letters, digits
// and underscores.
constexpr Blow blows[] = {
    {"ForcedOff", [](LaserStream& it) { it.camera->filter.ProjectorForceOff(0); }, true},
    {"ForcedOffAsALamp",
     [](LaserStream& it) {
         it.camera->filter.LEDParmsSet(0, FLASH_LED_TYPE_DUAL_LED, 0);
         it.camera->filter.ProjectorForceOff(0);
     },
     true},
    {"WatchdogRunOut",
     [](LaserStream& it) {
         it.camera->filter.ProjectorWDTSet(0, 1);
         while (!it.driver->WDTExpired())
             it.next();
     },
     true},
    {"OverCurrent", [](LaserStream& it) { it.model.raise_fault(0, 1); }, false},
    {"BeyondItsLimits",
     [](LaserStream& it) {
         ProjectorMode strong = fenwa::modes[1];
         // One more than the 1972 that the projector gives as its greatest current for this part.
         // The mode goes into slot 10, and the sequence then names that slot.
         strong.low.current = 1973;
         strong.mode = 10;
         it.camera->filter.ProjectorLUTSet(0, &strong, 0);
         std::uint16_t order[64] = {10, 64}, repeats[64] = {1};
         it.camera->filter.ProjectorSequenceSet(0, order, repeats);
     },
     false},
    {"WithoutSupply", [](LaserStream& it) { it.model.set(false); }, false},
    {"SilentAtOnce", [](LaserStream& it) { it.model.fall_silent(0); }, false},
    {"SilentInMidFrame", [](LaserStream& it) { it.model.fall_silent(3); }, false},
};

TEST_P(StruckStream, EndsInOrder) {
    lit({fenwa::modes[1]}, [&] {
        while (next().dots == 0) {
        }
        next();
        GetParam().strike(*this);
        // Where the host has forbidden light, the meter is told so at once and not after the three
        // frames below. The other blows leave pulses permitted until the six dark frames are
        // checked.
        meter.is_allowed = !GetParam().isForbidden;
        next(), next(), next();
        for (int i = 0; i < 6; ++i)
            EXPECT_EQ(next().dots, 0);
        model.speak_again();
    });
}
INSTANTIATE_TEST_SUITE_P(By, StruckStream, testing::ValuesIn(blows),
                         [](const auto& blow) { return std::string(blow.param.name); });

TEST_F(LaserStream, HeatLeavesItWeakPulsesAndAHotStartIsDark) {
    meter.on_their_way = 5; // of three averaged readings, and one frame's way
    lit({fenwa::modes[1]}, [&] {
        while (next().dots == 0) {
        }
        model.surroundings = 67;
        while (next().dots != 0) {
        }
        model.surroundings = 75;
        // At 67 the dots went out altogether; at 75 single weak ones come. Waiting for one of them
        // finds the place in their turn, so that each round begins with the ten dark frames behind
        // it.
        while (next().dots == 0) {
        }
        for (int round = 0; round < 2; ++round) {
            for (int i = 0; i < 10; ++i)
                EXPECT_EQ(next().dots, 0);
            const Seen weak = next();
            // One frame in eleven has a pulse, of 394 in place of 1528. Its width still matches
            // what is measured, so only the current is lowered.
            EXPECT_EQ(weak.dots, 394);
            EXPECT_NEAR(weak.width, weak.microseconds, 30);
        }
        EXPECT_EQ(camera->Stop(), 0);
        lights.clear(); // frames are counted from 0 again
        play({fenwa::modes[1]});
        camera->Start();
        // The new stream hasn't seen the heat arise, but has to begin in the dark all the same.
        // Full light comes back only when both the surroundings and the laser itself have cooled.
        for (int i = 0; i < 10; ++i)
            EXPECT_EQ(next().dots, 0);
        model.surroundings = 20, model.laser.set_warmth(0);
        while (next().dots != 1528) {
        }
    });
}

TEST_F(LaserStream, AThermometerWithoutAnAnswerIsUnreadAtRest) {
    lit({dark}, [&] {
        EXPECT_EQ(camera->Stop(), 0);
        brell.fall_silent();
        sCICProjectorTemp reading = {};
        // The call succeeds though the thermometer doesn't answer. That it has no reading shows
        // only in its own entry, so a caller has to look there and not at the result.
        EXPECT_EQ(camera->filter.ProjectorTemperatureGet(0, &reading), 0);
        EXPECT_EQ(reading.temperatures[6], fenwa::unread);
        brell.speak_again();
        camera->Start();
    });
}

/// In a steady scene the exposure control asks for the same again and again.
TEST_F(LaserStream, AfterHeatItShinesAgainThoughTheSceneHasntChanged) {
    constexpr std::uint8_t dots = 5;
    meter.on_their_way = 5;
    lit({dark}, [&] {
        Results results(*camera);
        static sAEMetaDataExt result;
        static_cast<sAEMetaData&>(result) = camera->Next()->ae;
        result.exposure = 2940 * 792;
        result.ir.pattern = dots;
        // Posts up to forty results that differ in nothing but the counter and stops at the first
        // frame with full dots. The caller learns whether the light has come back, not how soon.
        const auto lights_up = [&] {
            for (int i = 0; i < 40; ++i) {
                result.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_ISP_GAIN |
                                     AE_REQUEST_FRAME_LENGTH | AE_REQUEST_INFRARED;
                ++result.counter;
                results.post(result);
                if (next().dots == 1528) return true;
            }
            return false;
        };
        EXPECT_TRUE(lights_up());
        model.surroundings = 75;
        while (next().dots != 0) {
        }
        model.surroundings = 20, model.laser.set_warmth(0);
        after(*camera, 20);
        EXPECT_TRUE(lights_up());
        // An empty programme clears the one before. Clearing is an order about light as well, so
        // the unchanged request from exposure control has to take effect anew behind it.
        EXPECT_EQ(::play(*camera, {}), 0);
        after(*camera, 8);
        EXPECT_TRUE(lights_up()) << "behind a programme that the host has cleared";
    });
}

TEST_F(Capture, EachStartSetsATimeOfFlightProjectorUp) {
    constexpr std::uint16_t configured = 0x3E; // in its start-up table
    chip::Dunmor model{machine, chip::Dunmor::Revision::b0};
    model.set(true);
    model.connect(board.bus(3));
    // This attaches the projector's driver to the filter, on the same bus to which the model is
    // connected above.
    fit = [](CImageCaptureAbrin& filter) {
        CSMBusController* const bus = CSystemConfigurator::Instance()->SMBInstanceGet(3);
        filter.AttachDevice(DEVICE_STROBE, CStrobeDunmor::IsAttached(bus, "Tof", &filter, 3));
    };
    with_camera([&](RawCamera& camera) {
        for (int round = 0; round < 2; ++round) {
            // Without its supply the chip loses its registers. The second round therefore finds
            // the value only if each start writes the table again, and not just the first one.
            model.set(false), model.set(true); // as while the camera sleeps
            camera.Start();
            EXPECT_TRUE(camera.Next());
            EXPECT_EQ(model[configured], 0xFF);
            EXPECT_EQ(camera.Stop(), 0);
        }
    });
    // The board's bus outlives the model, which is a local object, so the connection has to be
    // taken back before the test returns.
    model.disconnect(board.bus(3));
}

} // namespace
} // namespace camera::test
