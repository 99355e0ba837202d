/*
 * Drives pairs of capture filters through exposures, zooms, brackets, flashes, projector light,
 * faults and changes of role, and checks that the two stay in step. A typical test fits its
 * sensors, enters with_pair, starts the cameras, posts results or commands, lets frames pass and
 * then compares what was delivered with what the sensors sent. Partners are found by their sync
 * tag, and starts within 6 ticks, a microsecond, count as simultaneous. Many tests repeat their
 * act after several delays, because the outcome must not depend on the moment of the frame in
 * which it falls.
 */
#include "camera/filters/IC/test/pair_rig.h"
#include "camera/filters/IC/test/scripted_projector.h"

#include "camera/common/services/CLensService.h"
#include "camera/filters/IC/demo/picture.h"
#include "camera/filters/IC/demo/play.h"
#include "camera/filters/IC/test/flash_script.h"
#include "camera/wire/properties.h"
#include "camera/wire/sensor_commands.h"
#include "chip/devices/scene/scene.h"
#include "pellum/filters/buffer_message.h"

#include <random>

namespace camera::test {
namespace {

// The variable makes a run longer or gives it another seed. Text that isn't a number counts as 0,
// so a loop bounded by it doesn't run at all.
unsigned pair_count(const char* variable, unsigned usual) {
    const char* const text = std::getenv(variable);
    return text != nullptr ? static_cast<unsigned>(std::atoi(text)) : usual;
}

TEST_F(Pair, TheTeleCameraKeepsStepAndDeliversEveryThirdFrame) {
    with_pair([&] {
        start();
        // Reading the log also empties it, so the search for ERR at the end covers only the steady
        // stream.
        said(); // the tele camera has begun alone, and once more with another role
        const unsigned frames = pair_count("PAIR_FRAMES", 30);
        pass(frames);
        EXPECT_EQ(gaps(0), 0u);
        EXPECT_NEAR(double(seen[1].size()), frames / 3.0, 1);
        for (const Seen& wide : seen[0]) {
            const Seen* const tele = partner_of(wide, 1);
            // The tele camera's own frame is 4 lines shorter than the wide one's. It has therefore
            // finished and is ready when the next pulse comes; with a longer frame it would still
            // be busy and miss the pulse.
            EXPECT_EQ(wide.lines, 6396u);
            // The tag tells how many cameras deliver this frame: 2 with a partner, otherwise 1.
            // Whoever joins the two streams can thus tell at once that there is no tele frame to
            // wait for.
            EXPECT_EQ(wide.tag.chInSync, tele != nullptr ? 2u : 1u) << wide.number;
            if (tele == nullptr) continue;
            EXPECT_NEAR(double(tele->time), double(wide.time), 6);
            EXPECT_EQ(tele->lines, 6392u);
            EXPECT_TRUE(wide.leads && !tele->leads && tele->tag.msEnabled);
        }
        std::map<std::uint32_t, unsigned> heights;
        for (const auto& [start, frame] : sent[1]) {
            // A frame that follows a pulse begins at exactly the tick of its master's in this
            // simulation, so the starts can be compared as keys.
            EXPECT_TRUE(sent[0].contains(start));
            ++heights[frame.height];
        }
        EXPECT_EQ(sent[1].size(), sent[0].size());
        // The tele sensor keeps sending at the full rate, but of the frames that nobody gets it
        // reads only 8 rows: 20 of 30. The number of different heights is checked first, since
        // indexing with 8 would add an entry by itself.
        EXPECT_EQ(heights.size(), 2u);
        EXPECT_NEAR(heights[8], frames * 2 / 3.0, 2);
        EXPECT_THAT(said(), Not(HasSubstr("ERR")));
    });
}

TEST_F(Pair, AnExposureAndAZoomReachBothInOneFrame) {
    with_pair([&] {
        start(1);
        write(PairFilter::FRAME_PERIOD, 1);
        pass(1);
        // The tele camera needs 2.8286 times the wide one's product of time and gain, and 256 *
        // 2.8286 is 724. Here the time is equal and the gain carries all of it.
        EXPECT_NEAR(seen[1].back().gain, 724, 1);
        expose(9000, 512);
        sMultiCamZoomCmdParam zooms[2] = {};
        for (const std::uint8_t i : {0, 1}) {
            zooms[i].channel = i;
            zooms[i].zoom.valid.sensorReadOutCrop = 1;
            zooms[i].zoom.sensorReadOutCropRect = {64, 64, 1024, 768};
        }
        // Both crops go in one call, so they belong together: the check below compares them pair
        // by pair.
        camera[0]->filter.MultiCamZoomUpdate(2, zooms);
        pass(6);
        write(PairFilter::PREVIEW_MASTER, 1);
        // The wide camera would need a gain of 300 / 2.8286 = 106, which is below the lowest one
        // of 256. So it stays at 256 and its time falls from 10 ms to 10'000 * 300 / 724 = 4143
        // µs.
        for (const std::uint16_t gain : {300, 400}) { // the wide camera's time changes instead
            expose(10'000, gain, 1);
            pass(6);
        }
        write(PairFilter::PREVIEW_MASTER, 0);
        // 60 ms don't fit into a frame of a thirtieth of a second, so a rate of 15 comes with
        // them, and the tele camera has to stretch its frames in the same moment.
        expose(60'000, 256, 0, 15 * 256);
        pass(6);
        EXPECT_EQ(gaps(0) + gaps(1), 0u);
        for (const Seen& tele : seen[1]) {
            const Seen* const wide = partner_of(tele, 0);
            ASSERT_NE(wide, nullptr);
            // Either both frames of a pair are cropped or neither is. In which frame the crop
            // arrives is left open.
            EXPECT_EQ(tele.cropWidth == 1024, wide->cropWidth == 1024) << wide->number;
        }
        EXPECT_EQ(seen[1].back().cropWidth, 1024u);
        for (const auto& [start, tele] : sent[1]) {
            const auto light = [](const chip::Exposure& it) {
                return it.seconds * it.analog_gain * it.digital_gain;
            };
            // This looks at the sensors, not at the records, and at each frame since the start,
            // also those in which something changes. A setting that reached one sensor a frame
            // before the other would break the ratio there. If a tele frame had no wide one at its
            // start, at() would throw.
            EXPECT_NEAR(light(tele.exposure) / light(sent[0].at(start).exposure), 2.8286, 0.05);
        }
        EXPECT_EQ(sent[1].size(), sent[0].size());
        EXPECT_NEAR(sent[1].rbegin()->second.exposure.seconds, 0.06, 0.001);
    });
}

TEST_F(Pair, AWaitingZoomIsLostNeitherToANewerOneNorToAStop) {
    with_pair([&] {
        start(1);
        // With `crops` false the request still carries the rectangle but doesn't mark it as valid,
        // so its width must have no effect.
        const auto group = [&](std::uint32_t width, bool crops, std::uint8_t i = 0) {
            sMultiCamZoomCmdParam it = {.channel = i, .zoom = {}};
            it.zoom.valid.sensorReadOutCrop = crops;
            it.zoom.sensorReadOutCropRect = {64, 64, width, 768};
            camera[0]->filter.MultiCamZoomUpdate(1, &it);
            return it.zoom;
        };
        sZoomParam own = group(1024, true);
        // The group's request and the camera's own come right behind each other, so both may wait
        // for the same frame. The newer one, 896 wide, has to win.
        own.sensorReadOutCropRect.width = 896;
        camera[0]->filter.ZoomUpdate(0, &own);
        pass(6);
        EXPECT_EQ(seen[0].back().cropWidth, 896u) << "one camera's own";

        // The second request has no valid crop. If it replaced the waiting one as a whole instead
        // of being merged with it, the crop of 1024 would be lost.
        group(1024, true), group(1024, false);
        pass(6);
        EXPECT_EQ(seen[0].back().cropWidth, 1024u) << "a second one of the group";

        constexpr sBTRect crop = {0, 0, 640, 480};
        std::uint32_t width = 0;
        on_frame = [&](unsigned i, const auto& it) {
            if (i == 0) width = it->zoom.windows.outputCrop[2].width;
        };
        sMultiCamZoomCmdParam older = {};
        // The output windows are marked as valid but are all zero. Were this request applied
        // behind the newer crop that follows, the width would read 0 instead of 640.
        older.zoom.valid.outputs = true;
        camera[0]->filter.MultiCamZoomUpdate(1, &older);
        camera[0]->filter.ProcWindowSizeSet(0, PROC_WINDOW_AUX0, &crop, nullptr);
        pass(6);
        EXPECT_EQ(width, crop.width) << "nor does it undo a newer crop";

        // It is meant for the tele camera alone, which stops before it need have been applied. The
        // request has to outlast the stop and show in the next stream.
        group(1024, true, 1);
        ASSERT_EQ(camera[1]->Stop() + camera[1]->Start(), 0);
        pass(6, 1);
        EXPECT_EQ(seen[1].back().cropWidth, 1024u) << "that of a camera which stops";
    });
}

TEST_F(Pair, ARateKeepsTheTimeAndTheTagThatWereSetJustBefore) {
    constexpr std::uint32_t tag = 7;
    with_pair([&] {
        start(1);
        std::uint32_t told = 0;
        on_frame = [&](unsigned i, const auto& frame) {
            if (i == 0) told = frame->ae.manualExposureParam;
        };
        camera[0]->filter.ManualExposureGainSet(0, 9000, 256, 256, 256, 0, tag, true);
        // The rate arrives while the exposure may still be waiting. If it were completed from what
        // is in force, 4000 µs without a tag, it would undo the newer time and tag.
        camera[0]->filter.ManualFrameRateSet(0, 20 * 256, eCICManualFrameRateMode{2}, true);
        pass(8);
        EXPECT_NEAR(seen[0].back().microseconds, 9000, 30);
        EXPECT_EQ(told, tag);
    });
}

TEST_F(Pair, AGreyCardIsAsBrightInBothWhicheverLeads) {
    board.scene().surfaces = chip::subjects::grey_card();
    with_pair(
        [&] {
            start(1);
            // Each entry is a leader and a time ratio. However the light ratio is divided between
            // time and gain, and whoever leads, both pictures must come out equally bright.
            for (const auto& [master, timeRatio] : {std::pair{0u, 256u}, {0, 0}, {1, 256}}) {
                write(PairFilter::PREVIEW_MASTER, master);
                write(PairFilter::EXPOSURE_TIME_RATIO, timeRatio);
                // When the tele camera leads it gets a gain of 512. The wide one would need 512 /
                // 2.8286 = 181, less than its lowest, so its time is cut to about 7.1 ms instead:
                // this round covers that path too.
                expose(10'000, master == 0 ? 256 : 512, master);
                pass(4);
                std::array<double, 2> level = {};
                // Pictures are made only for the measurement. A frame may already be under way
                // without them, so one passes before the levels are read.
                board.front_end().set_detail(chip::Detail::coarse);
                pass(1);
                on_frame = [&](unsigned i, const auto& frame) {
                    level[i] = middle_of(frame).level;
                };
                pass(1);
                on_frame = nullptr;
                board.front_end().set_detail(chip::Detail::none);
                // This comes before the ratio is judged: two black pictures would make it
                // meaningless.
                EXPECT_GT(level[0], 20);
                EXPECT_NEAR(level[1] / level[0], 1, 0.02) << master << " " << timeRatio;
            }
        },
        8);
}

TEST_F(Pair, WhoeverLeadsHasItsSecondExposureThoughNoNewOneIsAskedFor) {
    constexpr std::uint32_t sifr_mode = 9;
    cameras.fit(0, chip::imx353, cameras[0].module);
    with_pair(
        [&] {
            start(1);
            // Whether the latest frame of each camera had its second exposure active.
            std::array<bool, 2> second = {};
            on_frame = [&](unsigned i, const auto& frame) { second[i] = frame->sifrActive; };
            for (const unsigned leader : {0, 1, 0}) {
                write(PairFilter::PREVIEW_MASTER, leader);
                pass(8);
                // No exposure is set between the rounds, so the change of leader alone has to give
                // the second exposure to the new leader and take it from the old one. The third
                // round returns to the first leader, whose earlier state must not linger.
                EXPECT_TRUE(second[leader] && !second[1 - leader]) << leader;
            }
        },
        sifr_mode);
}

using TeleCamera = std::pair<const chip::SensorChip*, std::uint32_t>; ///< and its mode
// The tests with this fixture run once for each tele sensor of the list. The sensors differ, among
// other things, in whether they can send frames of a few rows.
struct PairWith : Pair, testing::WithParamInterface<TeleCamera> {};
INSTANTIATE_TEST_SUITE_P(, PairWith,
                         testing::Values(TeleCamera{&chip::imx353, video_mode},
                                         TeleCamera{&chip::imx505, 0},
                                         TeleCamera{&chip::imx514, 0}));

TEST_P(PairWith, NothingThatBefallsTheTeleCameraCostsTheWideOneAFrame) {
    const auto& [chip, mode] = GetParam();
    cameras.fit(1, *chip, cameras[1].module);
    const auto befall = [&] {
        start();
        pass(6);
        // Not every sensor can read a few rows only, for the frames that nobody gets.
        const auto is_cut = [](const auto& it) { return it.second.height == 8; };
        // The structured binding `chip` hides the namespace of that name here, hence the leading
        // colons. The pointer comparison picks the one sensor of the list from which cut frames
        // are expected; the others must send none.
        EXPECT_EQ(std::ranges::any_of(sent[1], is_cut), chip == &::chip::imx353);
        write(PairFilter::FRAME_PERIOD, 1);
        for (unsigned round = 0; round < pair_count("PAIR_ROUNDS", 4); ++round) {
            write(PairFilter::PREVIEW_MASTER, 1);
            pass(4);
            EXPECT_TRUE(seen[1].back().leads && !seen[0].back().leads);
            write(PairFilter::PREVIEW_MASTER, 0);
            // The stop follows one, two or three frames behind the change of leader, so that it
            // also meets a change that is only half done.
            pass(1 + round % 3);
            // Without waiting: the wide camera has only three buffers.
            const auto tell = [&](const auto& command) {
                // A command sent as a message lets the test go on at once. If it waited for the
                // stop instead, it wouldn't collect the wide camera's frames, the three buffers
                // would run out, and frames would be lost through the test's own doing.
                sCIOObjectCmd message = command.build(camera[1]->filter, {1, true});
                ASSERT_EQ(camera[1]->filter.Cmd(&message, 0), 0);
            };
            tell(ic_command::CaptureStop);
            // The wide camera's frames are taken all the while. After 30 of them the sensor must
            // have stopped, or the assertion behind the loop ends the test.
            for (int waited = 0; cameras[1].is_streaming() && waited < 30; ++waited)
                pass(1);
            ASSERT_FALSE(cameras[1].is_streaming());
            tell(ic_command::CaptureStart);
            // Between the two commands the tele camera has begun its capture but isn't told to
            // stream. The wide one has to go on alone for these frames.
            pass(3);
            tell(ic_command::StreamingStart);
            pass(2, 1);
            // Only every other round also silences the sensor. That is another fault than a stop:
            // the filter still expects frames and gets none for twelve periods of the wide camera.
            if (round % 2 != 0) continue;
            cameras[1].mute(true);
            pass(12);
            cameras[1].mute(false);
            pass(2, 1);
        }
        EXPECT_EQ(gaps(0), 0u);
        // Only frames that are told to be in step have to coincide. While the tele camera comes
        // back it may send at times of its own, and such frames are passed over.
        for (const Seen& tele : seen[1])
            if (const Seen* const wide = partner_of(tele, 0); wide && tele.tag.chInSync == 2) {
                EXPECT_NEAR(double(tele.time), double(wide->time), 6) << tele.number;
            }
    };
    with_pair(befall, mode);
}

/// The whole sensor takes longer to read than its middle.
TEST_F(Pair, EitherFrameMayEndFirst) {
    with_pair([&] {
        for (const unsigned longer : {0, 1}) {
            // The camera in video mode needs longer for its frame than the one in mode 8. Each
            // takes that part once, so both the leader and the follower are the last to end in one
            // of the rounds.
            camera[longer]->filter.ConfigurationSet(longer, video_mode, true);
            camera[!longer]->filter.ConfigurationSet(!longer, 8, true);
            start(1);
            pass(8);
            ASSERT_GE(seen[1].size(), 7u);
            const auto& [start, frame] = *sent[longer].begin();
            // This checks the premise first: the two frames begin at the same tick, and the longer
            // one really ends later. Otherwise the rest would prove nothing.
            EXPECT_GT(frame.end, sent[!longer].at(start).end);
            EXPECT_EQ(gaps(0) + gaps(1), 0u);
            for (const Seen& tele : seen[1])
                if (const Seen* const wide = partner_of(tele, 0)) {
                    EXPECT_NEAR(double(tele.time), double(wide->time), 6);
                }
            // The master first: its slave has no frame left to wait for.
            EXPECT_EQ(camera[0]->Stop() + camera[1]->Stop(), 0);
        }
        EXPECT_THAT(said(), Not(HasSubstr("Frame done timeout")));
    });
}

// Makes a bracket with one frame for each time given, in microseconds, at a gain of one. The
// record is static and every call clears it, so a reference from an earlier call then shows the
// newer bracket; callers change and post one before they ask for the next.
sAEMetaDataExt& bracket_of(std::initializer_list<std::uint32_t> microseconds) {
    static sAEMetaDataExt result;
    result = {};
    result.bracketingCapture = 1;
    result.updateFlags = 0x1E;
    result.ev0Ratio = 256;
    result.bracketFlag = 1;
    for (const std::uint32_t time : microseconds) {
        // k is the count before this frame, so the count ends as the number of times given. The
        // entries behind it stay zero. The length isn't checked against the array; the longest
        // bracket here has eight frames.
        const std::uint8_t k = result.bracketFrameCount++;
        EITUpdateParams& frame = result.pair.masterFrames[k];
        // The exposure is in clocks, 792 to the microsecond: 1000 µs are 792'000.
        frame.request = 0x1E, frame.vFrameSize = 6396, frame.exposure = time * 792;
        frame.analogGain = frame.digitalGain = 256;
        // The total exposure equals the plain one because both gains are one.
        frame.currentEIT = frame.exposure;
        frame.bracketIndex = k, frame.firstBracket = k == 0;
        // A bracket of a single time is both first and last.
        frame.lastBracket = k + 1u == microseconds.size();
    }
    return result;
}

/// Also with stills at full resolution, which neither sensor has.
TEST_F(Pair, ABracketIsTakenByBothAndASecondRequestIsRefused) {
    with_pair([&] {
        Results results(*camera[0]);
        start();
        camera[0]->filter.QudraFullResCaptureEnable(0, eCICQudraFullCaptureMode{1});
        pass(2);
        on_frame = [](unsigned, const auto& frame) {
            const sAEMetaData& ae = frame->ae;
            // Frames just ahead of a bracket carry preBracket, its own frames bracketingCapture.
            // Both kinds must also have the flag that the request set.
            if (ae.preBracket || ae.bracketingCapture) {
                EXPECT_EQ(ae.bracketFlag, 1) << frame->frameCount;
            }
        };
        results.post(bracket_of({1000, 8000, 16'000}));
        // It comes while the first bracket still waits. It must be refused and not put in the
        // first one's place: the times found below are 1, 8 and 16 ms, without its 2 ms.
        results.post(bracket_of({2000}));
        pass(9);
        std::vector<int> times;
        for (const Seen& wide : seen[0]) {
            if (!wide.bracket) continue;
            const Seen* const tele = partner_of(wide, 1);
            ASSERT_TRUE(tele != nullptr && tele->bracket && wide.tag.chInSync == 2);
            // Time and gain are multiplied on both sides, since the partner may get part of its
            // extra light as time and part as gain.
            EXPECT_NEAR(tele->microseconds * double(tele->gain) / wide.microseconds / wide.gain,
                        2.8286, 0.03);
            EXPECT_NEAR(double(tele->light) / double(wide.light), 2.8286, 0.03);
            // The times are rounded to milliseconds, because a sensor exposes in whole lines and
            // so doesn't meet 8000 µs exactly.
            times.push_back(int(std::lround(wide.microseconds / 1000.0)));
        }
        EXPECT_THAT(times, testing::ElementsAre(1, 8, 16));
        EXPECT_NEAR(seen[1].back().microseconds, 4000, 30);
        // Outside the bracket the tele camera still delivers only every third frame. Three frames
        // of the bracket and about a third of the others stay below seven; all of them together
        // would be more.
        EXPECT_LT(seen[1].size(), 7u);
        EXPECT_THAT(said(), HasSubstr("a bracket waits already"));
    });
}

TEST_F(Pair, AFrameThatIsSentBackFollowsNobodyThoughItsPartnerStreams) {
    with_pair([&] {
        CPipe back("Back", nullptr, 2);
        CICBase& tele = camera[1]->filter;
        tele.BindInput(1, 0, CIC_INPUT_REPROCESS, &back);
        start(1);
        RawCamera::Frame taken;
        // Copying the frame keeps its buffers out of the pool for as long as `taken` refers to
        // them, also across the stop of the camera.
        on_frame = [&](unsigned i, const auto& frame) {
            if (i == 1) taken = frame;
        };
        pass(2);
        on_frame = nullptr;
        // The premise: while it was streamed, this frame was a follower's.
        ASSERT_TRUE(taken && !taken->masterCam);
        EXPECT_EQ(camera[1]->Stop(), 0);
        tele.StreamingModeSet(1, STREAMING_MODE_REPROCESS, true);
        // StreamingStart isn't called, since in this mode the frames come from the pipe and not
        // from the sensor.
        tele.CaptureStart(1);
        pass(3);
        // Only two buffers are given; the third entry stays null.
        const pellumMsg message = pellumMsgOfBuffers(
            1, std::array<CBuffer*, 3>{taken.raw.get(), taken.host.get()}, taken.info);
        back.Post(&message, 0);
        taken = camera[1]->Next();
        ASSERT_TRUE(taken);
        // Though the wide camera still streams in step, a frame that has been sent back has no
        // partner. It must therefore be told as its own leader, or whoever receives it would treat
        // it as a follower's and look for another one.
        EXPECT_TRUE(taken->masterCam && taken->masterCamPreview && taken->tm.bEnqueueFrame);
        // The buffers go back before the end, because with_pair expects full pools.
        taken = {};
        EXPECT_EQ(camera[1]->Stop(), 0);
        // The pipe dies with this body while the filter lives on, so the binding has to be undone
        // here.
        tele.BindInput(1, 0, CIC_INPUT_REPROCESS, nullptr);
    });
}

/// In slow sync the flash brings that exposure itself, as the last of three.
TEST_F(Pair, ANewLeaderLeavesTheExposureFromBehindAFlash) {
    with_pair([&] {
        Results results(*camera[0]);
        start();
        sAEMetaDataExt& flash = bracket_of({4000, 16'000, 2000});
        flash.bracketMode = AE_BRACKET_MODE_FLASH;
        // The mode stands in the request as well as in each of its frames. The loop covers the
        // whole array, also the entries behind the third.
        for (EITUpdateParams& frame : flash.pair.masterFrames)
            frame.bracketMode = AE_BRACKET_MODE_FLASH;
        results.post(flash);
        pass(10);
        // The exposure isn't back at the 4000 µs from start(): that of the bracket's last frame
        // stays in force behind the flash.
        EXPECT_NEAR(seen[0].back().microseconds, 2000, 30);
        write(PairFilter::PREVIEW_MASTER, 1);
        pass(10);
        // The new leader has to take over that exposure. If it began from one of its own from
        // before the flash, the wide camera would be matched to it and leave the 2000 µs.
        EXPECT_NEAR(seen[0].back().microseconds, 2000, 30);
    });
}

/// After a longer silence it starts anew.
struct PairWithSilence : Pair, testing::WithParamInterface<unsigned> {};
INSTANTIATE_TEST_SUITE_P(, PairWithSilence, testing::Values(1, 2, 12));

TEST_P(PairWithSilence, AFollowerThatWasSilentInABracketGoesOnWithItsOwnFrames) {
    with_pair([&] {
        Results results(*camera[0]);
        start(1);
        // The bracket has eight frames, so the silence that begins about five frames later falls
        // into it. The longest silence of the list outlasts whatever is left of it.
        results.post(bracket_of({1000, 8000, 16'000, 2000, 4000, 12'000, 1000, 8000}));
        pass(5);
        cameras[1].mute(true);
        pass(GetParam());
        cameras[1].mute(false);
        pass(12);
        // The tele camera still owes all eight frames of the bracket: those it was silent for come
        // later, behind the leader's.
        EXPECT_EQ(std::ranges::count(seen[1], true, &Seen::bracket), 8);
        for (auto frame = sent[1].begin(); const Seen& tele : seen[1]) {
            // This walks through both lists together: the k-th frame that was sent must be the
            // k-th one delivered, with the same exposure to 5 µs. It needs start(1), because
            // otherwise two of three tele frames aren't delivered. A single lost frame or an
            // exposure told one frame too early would shift everything behind it.
            EXPECT_NEAR(1e6 * (frame++)->second.exposure.seconds, tele.microseconds, 5);
            if (const Seen* const wide = partner_of(tele, 0)) {
                EXPECT_NEAR(double(tele.time), double(wide->time), 6);
            }
        }
    });
}

TEST_F(Pair, ALeaderWhoseLinkBreaksTakesItsWholeBracketThoughItIsntPreviewed) {
    with_pair([&] {
        Results results(*camera[0]);
        write(PairFilter::PREVIEW_MASTER, 1);
        start();
        results.post(bracket_of({1000, 8000, 16'000, 2000, 4000, 12'000, 1000, 8000}));
        pass(5, 1);
        // The break falls into the bracket, which is eight frames long and was posted five frames
        // ago. Waiting goes by the tele camera's frames, since the wide one may deliver none while
        // its link is restored.
        camera[0]->filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
        pass(20, 1);
        // The camera must take up the bracket again where it broke off, with none of the eight
        // lost and none counted twice.
        EXPECT_EQ(std::ranges::count(seen[0], true, &Seen::bracket), 8);
    });
}

/// Its optical position is `focal` mm and its height.
struct MeasuredLens final : CAutoFocusDevice {
    MeasuredLens(CObject& parent, double millimetres)
        : CAutoFocusDevice("Lens", &parent, CSystemConfigurator::Instance()->DummyInstanceGet(),
                           0x0C),
          focal(millimetres) {
        currentPosition_ = 0, resetStatus_ = 1;
    }
    using CAutoFocusDevice::MoveToPosition;
    int MoveToPosition(unsigned short) override { return 0; }
    // Heights are handed out in 1/256 µm. The target comes from `micrometres` and the sensed
    // position from `measured`, so a test can make the two differ and see which one is used.
    unsigned int ApsLastTargetGet() override { return micrometres * 256; }
    unsigned int ApsLastPositionGet() override { return measured * 256; }
    void SetEFLTemperatureCoe(float perDegree) override { eflTemperatureCoe_ = perDegree; }
    // An optical position is in millimetres with 16 fractional bits. For 10 µm, z is 2560, and a
    // focal length of 4 gives 4.01 * 65536 = 262'799. The way back below yields 2558 and not 2560,
    // since a step of the optical position is about four steps of z; the tests allow for that.
    int APSGetOpticalFocusPosition(int z) override { return int((focal + z / 256e3) * 65536); }
    int APSGetZEstimateFromDi(int optical) override {
        return int((optical / 65536.0 - focal) * 256e3);
    }
    // The distance is the same at each position, 40 with eight fractional bits.
    int APSGetObjectDistance(int) override { return 40 * 256; }
    void code(std::uint16_t it) { currentDac_ = it; }

    const double focal;
    unsigned micrometres = 0; ///< by its coil's code
    unsigned measured = 0;
};

/// It waits for that in a mode that is made for stills.
TEST_F(Pair, AStabiliserHearsOfABurstOfBothThatItsCameraMisses) {
    lens = [](unsigned, CObject& parent) { return new MeasuredLens(parent, 4); };
    with_pair([&] {
        Results results(*camera[0]);
        Tap told(*camera[1], CIC_OUTPUT_LC);
        int ends = 0;
        on_frame = [&](unsigned, const auto&) {
            // Frames of either camera empty the tap, so it doesn't fill up while one of them is
            // silent. What is counted is the number of lens records that announce a change of the
            // stabiliser's mode.
            while (const auto frame = RawCamera::Take(told.pipe, 0))
                ends += frame->lens.oisModeSwitch != 0;
        };
        start(1);
        // The tele camera is silent while the bracket is taken, so it has no last frame of its own
        // from which its stabiliser could learn that the burst is over.
        cameras[1].mute(true);
        pass(12);
        results.post(bracket_of({1000}));
        pass(6);
        cameras[1].mute(false);
        pass(12);
        EXPECT_EQ(ends, 1);
        results.post(bracket_of({1000}));
        // The pair parts right behind the post, while the burst may still wait. Its end must be
        // told all the same, and once only.
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
        pass(12);
        EXPECT_EQ(ends, 2);
        results.post(bracket_of({1000}));
        pass(12);
        EXPECT_EQ(ends, 3);
        // The wide camera has really taken each of the three, so the ends that were told belong to
        // bursts that happened.
        EXPECT_EQ(std::ranges::count(seen[0], true, &Seen::bracket), 3);
    });
}

TEST_F(Pair, AStabiliserHearsOfABurstThatWontComeAsAnotherCameraOrItsExposureStops) {
    lens = [](unsigned, CObject& parent) { return new MeasuredLens(parent, 4); };
    with_pair([&] {
        Results own(*camera[0]), partners(*camera[1]);
        Tap told(*camera[0], CIC_OUTPUT_LC);
        int ends = 0;
        on_frame = [&](unsigned, const auto&) {
            while (const auto frame = RawCamera::Take(told.pipe, 0))
                ends += frame->lens.oisModeSwitch != 0;
        };
        start(1);
        // Now the tele camera leads, and the bursts are posted to it, while the tap listens to the
        // wide one's stabiliser.
        write(PairFilter::PREVIEW_MASTER, 1);
        pass(4);
        partners.post(bracket_of({1000}));
        ASSERT_EQ(camera[1]->Stop(), 0);
        pass(6);
        EXPECT_EQ(ends, 1) << "the pair has held it";
        // This burst is posted to a camera that has already stopped. It can no longer be taken by
        // anybody, yet the other stabiliser waits for it.
        partners.post(bracket_of({1000}));
        pass(6);
        EXPECT_EQ(ends, 2) << "it was still on its way";
        // Three messages follow. The first speaks for the group and so counts though it is posted
        // to the partner; the plain one counts only when it is posted to the camera itself. A
        // count after each keeps them apart.
        partners.say({capture_message::group_burst_dropped});
        pass(6);
        EXPECT_EQ(ends, 3);
        partners.say({capture_message::burst_dropped});
        pass(6);
        EXPECT_EQ(ends, 3) << "it was the other one's alone";
        own.say({capture_message::burst_dropped});
        pass(6);
        EXPECT_EQ(ends, 4);
    });
}

/// Focus lets the lens rest until then.
TEST_F(Pair, ABurstThatWaitsForThePairIsntOverWhenALaterOneIsDropped) {
    with_pair([&] {
        Results results(*camera[0]);
        start();
        unsigned taken = 0;
        on_frame = [&](unsigned i, const auto& frame) {
            if (i != 0) return;
            // The frame that ends a bracket already tells the higher number, so the count rises
            // before the comparison. Had the dropped burst been taken for the waiting one, the
            // frames before the bracket would tell 1 while `taken` is still 0.
            taken += frame->ae.lastBracket;
            EXPECT_EQ(frame->ae.bracketsTaken, taken);
        };
        results.post(bracket_of({1000}));
        results.say({capture_message::burst_dropped});
        pass(9);
        EXPECT_EQ(taken, 1u);
    });
}

TEST_F(Pair, TheSlaveGetsItsMastersColoursAndAPlaceForItsLens) {
    std::array<MeasuredLens*, 2> lenses = {};
    lens = [&](unsigned i, CObject& parent) {
        // The second focal length is 2.72 * 3.95 - 4.2 = 6.544 mm. With this couple the tele lens
        // has to move 2.72 µm for each micrometre of the wide one, and zero belongs to zero, so
        // the expectations below need no offset.
        return lenses[i] = new MeasuredLens(parent, i == 0 ? 3.95 : 2.72 * 3.95 - 4.2);
    };
    with_pair([&] {
        Results results(*camera[0]);
        start(1);
        static sAWBMetaData colours = {};
        // Entry 1 is what the wide camera's white balance says for the tele one; the camera itself
        // has entries of its own.
        colours.slaves[1].valid = 1;
        std::ranges::copy(std::array{512u, 256u, 384u}, colours.slaves[1].colors.combo);
        colours.slaves[1].rgLogRatio = 11, colours.slaves[1].bgLogRatio = 18.5f;
        colours.rgbColorspace = 1;
        results.post(colours);
        static std::array<sMetaData, 2> last;
        // The metadata are copied as a whole, because the frame isn't kept beyond this call.
        on_frame = [&](unsigned i, const auto& frame) { last[i] = *frame.operator->(); };
        for (const unsigned height : {10, 50}) {
            lenses[0]->micrometres = height;
            pass(3);
            const auto [predicted, upper, lower] = last[1].focusSync.position;
            EXPECT_NEAR(predicted / 256.0, 2.72 * height, 0.2);
            EXPECT_TRUE(lower < predicted && predicted < upper);
            // The distance is told as its reciprocal with 32 fractional bits: 2^32 / 10'240 is
            // 419'430.
            EXPECT_EQ(last[1].focusSync.inverseDistance, int(0x1p32 / (40 * 256)));
        }
        // The gains 512, 256 and 384 are scaled so that the largest becomes 256, and green appears
        // twice. The spread is the largest over the smallest, here 2, with 4096 for one; the log
        // ratios 11 and 18.5 use the same scale.
        EXPECT_THAT(last[1].awb.normGains, testing::ElementsAre(256, 128, 128, 192));
        EXPECT_EQ(last[1].awb.gainSpread, 8192);
        EXPECT_THAT(last[1].awb.chromaticity, testing::ElementsAre(11 * 4096, 37 * 2048));
        EXPECT_EQ(last[1].awb.rgbColorspace, colours.rgbColorspace);

        lenses[0]->ApsEnabledSet(1);
        // The target is still at 50 while the sensed height is 90. In the closed loop the
        // prediction goes by the 90, in the other mode by the 50, so the two results are 245 and
        // 136 µm.
        lenses[0]->measured = 90;
        for (const auto& [mode, height] :
             {std::pair{LC_APS_MODE_CLOSED_LOOP, 90}, {LC_APS_MODE_GCOL, 50}}) {
            CLensService::instance->SetApsRunMode(0, mode);
            pass(3);
            EXPECT_NEAR(last[1].focusSync.position[0] / 256.0, 2.72 * height, 0.2) << mode;
        }
        for (const unsigned i : {0, 1})
            lenses[i]->SetEFLTemperatureCoe(2), cameras[i].celsius = 45;
        pass(4);
        // Each lens's focus shifts by 2 µm a degree over 20 degrees, which is 40 µm. That is taken
        // off the wide lens's height, leaving 10, which is scaled to 27.2; the tele lens's own 40
        // are then added, 67.2 in all.
        EXPECT_NEAR(last[1].focusSync.position[0] / 256.0, 2.72 * (50 - 2 * 20) + 2 * 20, 3);
        for (MeasuredLens* const it : lenses)
            it->SetEFLTemperatureCoe(0);

        // A search of the camera that has led until now tells nothing.
        static sAFMetaData focus = {};
        focus.done = 1;
        results.post(focus);
        pass(1);
        write(PairFilter::PREVIEW_MASTER, 1);
        // With the tele camera as leader the same line is used backwards: 68 / 2.72 = 25 µm for
        // the wide lens.
        lenses[1]->micrometres = 68;
        pass(3, 1);
        pass(1);
        EXPECT_NEAR(last[0].focusSync.position[0] / 256.0, 68 / 2.72, 0.2);

        // Where its own search has ended tells of the line between the two; a move by hand doesn't.
        lenses[0]->micrometres = 60;
        // The wide lens stands at 60, where the line says 25. After a move by hand that means
        // nothing and the prediction stays 25. After a search of its own, 60 is where this scene
        // is sharp, so the line is shifted to pass through that point and the prediction becomes
        // 60.
        for (const std::uint16_t byHand : {1, 0}) {
            focus.manualActive = byHand;
            results.post(focus);
            pass(3, 1);
            // The first wait counts tele frames, this one wide ones: both must have come since the
            // post before `last` is read.
            pass(1);
            EXPECT_NEAR(last[0].focusSync.position[0] / 256.0, byHand ? 68 / 2.72 : 60, 1);
        }

        // It follows again, and keeps its colours until its master has new ones for it.
        Results own(*camera[1]);
        colours = {};
        // These are posted to the tele camera while it leads. When it follows again they must
        // stay: the wide camera's older values for it would be a visible jump back.
        colours.gains[0] = 700, colours.chromaticity[0] = 5;
        own.post(colours);
        pass(3, 1);
        write(PairFilter::PREVIEW_MASTER, 0);
        pass(3);
        EXPECT_EQ(last[1].awb.gains[0], 700);
        EXPECT_EQ(last[1].awb.chromaticity[0], 5u);
    });
}

// Replaces what the driver would calculate with plain numbers that are easy to recognise, so the
// test can follow each of them to the frame or the host record in which it ends up.
struct ScriptedDistortion final : CDistDrv {
    ScriptedDistortion() : CDistDrv("Scripted", nullptr, LENS_PAIR_WIDE_TELE) {}
    void CenterXYAdjust(const sCenterCorrection*, const sCenterCorrection*,
                        const _sVector3d*) override {
        params_[0].optical_cxy[0] = 100, params_[1].optical_cxy[0] = 200;
    }
    int GetDistortionStatic(unsigned lens, sDistStatic* out) override {
        // The matrix is changed first, so that the base class then hands out this value.
        static_[1].extrinsicMatrix[0][3] = -9.5;
        return CDistDrv::GetDistortionStatic(lens, out);
    }
    void GetCropWindow(sBTRect*, sBTRect*, int wide, int tele, sBTRect*, float) override {
        params_[1].crop = {8, 16, 640, 480};
        // The wide lens's position goes into entry 1 and the tele lens's into entry 0. In a pair
        // the wide camera's frames take entry 1, with 200 and the crop, and the tele camera's take
        // entry 0, with 100; the two must not be swapped on the way.
        params_[1].apsPFL = wide, params_[0].apsPFL = tele;
    }
};

TEST_F(Pair, TheDistortionDriversAnswersReachTheFramesAndTheHost) {
    before_run = [](PairFilter& pair) {
        // The cast holds because this test uses with_pair's default wrapper. The driver is set
        // before Run, ahead of the first frame that needs it.
        static_cast<CImageCaptureFiskeDualPrime&>(pair).DistortionDriverSet(
            std::make_unique<ScriptedDistortion>());
    };
    lens = [](unsigned, CObject& parent) { return new MeasuredLens(parent, 4); };
    const auto ask = [&] {
        std::array<sDistortionMeta, 2> last = {};
        on_frame = [&](unsigned i, const auto& frame) { last[i] = frame->distortion; };
        ASSERT_EQ(camera[1]->Start(), 0);
        pass(4, 1);
        // The record keeps floats as the bits of integers, hence the bit_cast; an ordinary
        // conversion would give another number. The tele camera without its partner must use entry
        // 0, as in the pair.
        EXPECT_EQ(std::bit_cast<float>(last[1].first[1]), 100) << "alone";
        ASSERT_EQ(camera[1]->Stop(), 0);

        start(1);
        pass(1);
        EXPECT_EQ(std::bit_cast<float>(last[0].first[1]), 200);
        EXPECT_EQ(std::bit_cast<float>(last[1].first[1]), 100);
        EXPECT_EQ(last[0].crop.width, 640);
        sApsPositionSample near = {};
        // 4.25 mm become 1'088'000 in 1/256 µm. It is added as a measured sample for the wide
        // camera, since the driver only passes on what it is given.
        near.focusPosition = 4.25f;
        CLensService::instance->AddApsPos(0, &near);
        pass(3);
        EXPECT_EQ(last[0].first[8], 4.25 * 256000);

        sZoomParam zoom = {};
        zoom.valid.fes = 1;
        // A window 1344 wide is scaled to an output 1008 wide, so the frames should tell a scale
        // of 4/3.
        zoom.windows.fes = {{336, 252, 1344, 1008}, {1008, 756}};
        camera[0]->filter.ZoomUpdate(0, &zoom);
        pass(4);
        EXPECT_FLOAT_EQ(std::bit_cast<float>(last[0].first[7]), 1344 / 1008.0f);

        sCICCmdDistortionInfo info = {};
        static sCIspDistortionData data = {};
        // The caller provides the three places, and the filter writes the records there.
        sCICCmdDistortionData places = {&data.calibration, &data.parameters, &data.extrinsics};
        EXPECT_EQ(camera[0]->filter.DistortionInfoGet(0, &info), 0);
        EXPECT_EQ(camera[0]->filter.DistortionDataGet(0, &places), 0);
        EXPECT_GT(info.efl, 3'000'000);
        // The layout has no constant term, so its first coefficient belongs at index 1. Like the
        // length and the matrix it is told in millionths, here cut to an integer.
        EXPECT_EQ(info.polynomials[0][1],
                  int(data.calibration.c3.base_approx_inverse_coef[0] * 1e6));
        EXPECT_EQ(info.extrinsicMatrix[0][3], -9'500'000);
        EXPECT_EQ(data.parameters.sizeX, int(camera[0]->sensor.width));
        // In this mode two pixels are joined in each direction, so the pixel is told as twice its
        // calibrated size, and division by 1000 turns micrometres into millimetres.
        EXPECT_FLOAT_EQ(data.parameters.pixSizeMM,
                        float(2 * data.calibration.c3.pixSize_um / 1000));
    };
    constexpr std::uint32_t binned = 8;
    with_pair(ask, binned);
}

TEST_F(Pair, WhatCannotBeDoneInStepIsRefused) {
    with_pair([&] {
        start();
        // The pair is already streaming when these are asked for. Each must return -1, and a
        // refused request must leave nothing changed behind it.
        for (const auto& [property, value] : {std::pair{PairFilter::SENSOR_INTERFACE, 1u},
                                              {PairFilter::CLOCK_MASTER, 1},
                                              {PairFilter::CLOCK_MASTER, 2},
                                              {PairFilter::PREVIEW_MASTER, 2},
                                              {PairFilter::SYNC_CONTROL, PairFilter::SYNC_CAPTURE},
                                              {PairFilter::SYNC_CONTROL, 9}})
            EXPECT_EQ(write(property, value), -1) << property << " " << value;
        // Six more wide frames bring two of the tele camera, as before: step and period have
        // survived the refusals.
        pass(6);
        EXPECT_EQ(seen[1].size(), 2u);

        // Out of step each has its own exposure and rate again, and all its frames.
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
        expose(2000, 256, 1, 20 << 8);
        // The frames in which the change happens are dropped between the two waits, so that only
        // the steady stream is measured.
        pass(4, 1), forget(), pass(4, 1);
        EXPECT_EQ(gaps(1), 0u);
        // Four frames span three periods of 50 ms, which is 900'000 ticks; a millisecond is
        // allowed.
        EXPECT_NEAR(seen[1].back().time - seen[1].front().time, 3 * 50 * 6000, 6000);
        // A camera on its own leads itself and has no tag. Its gain is the 256 it was given, not
        // one that is scaled from the wide camera's exposure.
        EXPECT_TRUE(seen[1].back().leads && seen[1].back().gain == 256 &&
                    seen[1].back().tag.tag == 0);
    });
}

TEST_F(Pair, OnlyOneFrontCameraRunsWhileTheyAreToCaptureAlone) {
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_CAPTURE);
            // Each camera gets to be the first once. The one that runs bars the other, whichever
            // it is, and its stop frees the place for the next round.
            for (const unsigned first : {0, 1}) {
                ASSERT_EQ(camera[first]->Start(), 0);
                EXPECT_NE(camera[1 - first]->Start(), 0) << first;
                pass(4, first);
                EXPECT_EQ(camera[first]->Stop(), 0);
            }
        },
        0);
}

TEST_F(Pair, ASlaveThatWaitsForItsMasterStreamsAloneWhenThePairEnds) {
    with_pair([&] {
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        expose(4000, 256, 1);
        // The master only begins its capture and doesn't stream, so it gives no pulses. The slave
        // starts without an error but has nothing to deliver for 100 ms, about three frames.
        ASSERT_EQ(camera[0]->filter.CaptureStart(0), 0);
        ASSERT_EQ(camera[1]->Start(), 0);
        collect(100);
        EXPECT_TRUE(seen[1].empty());
        // The end of the pair must release the waiting slave into a stream of its own, with the
        // exposure that was set before it began to wait.
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
        pass(4, 1);
        EXPECT_NEAR(seen[1].back().microseconds, 4000, 30);
    });
}

TEST_F(Pair, ACameraThatHasFollowedAnotherInTheDarkBeginsAtItsOwnRate) {
    constexpr unsigned fps = 256;
    with_pair([&] {
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        expose(4000, 256, 0, 10 * fps);
        std::uint32_t rate = 0;
        on_frame = [&](unsigned i, const auto& frame) {
            // Only the first frame's rate is kept, because a later one may already have been put
            // right. Zero means that no frame has come yet.
            if (i == 1 && rate == 0) rate = frame->frameRate;
        };
        ASSERT_EQ(camera[1]->Start() + camera[0]->Start(), 0);
        pass(2, 1);
        EXPECT_NEAR(rate, 10 * fps, 10);
        EXPECT_EQ(camera[1]->Stop() + camera[0]->Stop(), 0);
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
        // Zero lets the first frame of the next stream be caught. Had the camera kept the frame
        // length from its time as a follower, it would begin at 10 frames a second, 2560, and not
        // at its own 30, 7680.
        rate = 0;
        ASSERT_EQ(camera[1]->Start(), 0);
        pass(2, 1);
        EXPECT_NEAR(rate, 30 * fps, 10);
    });
}

TEST_F(Pair, ACameraThatIsToFollowKeepsItsTestPattern) {
    with_pair([&] {
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        ASSERT_EQ(camera[1]->Start(), 0);
        // The pattern is ordered while the camera already waits for its master. What the master's
        // start makes it do must not switch the pattern off.
        EXPECT_EQ(camera[1]->filter.TestPatternConfig(1, true, 0, true), 0);
        ASSERT_EQ(camera[0]->Start(), 0);
        pass(2, 1);
        EXPECT_NE(sent[1].rbegin()->second.pattern, chip::SensorFrame::Pattern::none);
    });
}

TEST_F(Pair, WhatIsSetWhileACameraGetsAnotherRoleReachesItsSensorAndItsLens) {
    cameras.fit(1, chip::imx514, cameras[1].module); // whose link is trained for long
    lens = [](unsigned i, CObject& parent) {
        return i == 1 ? new MeasuredLens(parent, 3) : nullptr;
    };
    std::uint16_t target = 0;
    on_frame = [&](unsigned i, const auto& frame) {
        if (i == 1) target = frame->af.targetPosition;
    };
    const auto body = [&] {
        ASSERT_EQ(camera[1]->Start() + camera[0]->Start(), 0);
        // The pause grows from 0 to 140 ms, so that pattern and focus arrive at different stages
        // of the change of role, including those in which the sensor is being programmed. The role
        // and the pattern alternate from round to round.
        for (int moment = 0; moment < 150; moment += 10) {
            const bool on = moment % 20 == 0;
            const auto position = static_cast<std::uint16_t>(100 + moment);
            write(PairFilter::SYNC_CONTROL, on ? PairFilter::SYNC_START : PairFilter::SYNC_STOP);
            collect(moment);
            EXPECT_EQ(camera[1]->filter.TestPatternConfig(1, on, 0, true), 0);
            // Each round asks for another position, from 100 to 240, so one that got lost can't be
            // mistaken for the round before.
            EXPECT_EQ(camera[1]->filter.FocusPositionSet(1, 2, position, true), 0);
            pass(4, 1);
            const auto pattern = sent[1].rbegin()->second.pattern;
            EXPECT_EQ(pattern != chip::SensorFrame::Pattern::none, on) << moment;
            EXPECT_EQ(target, position) << moment;
        }
    };
    with_pair(body, 0);
}

/// Programming a sensor takes long, and one with its old role would wait for pulses in vain, or run
/// beside them.
TEST_P(PairWith, TheTeleCameraGetsAnotherRoleAtAnyMomentOfItsStart) {
    constexpr std::uint64_t limit = 250 * 6000; // twice what programming takes
    const auto& [chip, mode] = GetParam();
    cameras.fit(1, *chip, cameras[1].module);
    // Begins the capture with one role, gives it the other `moment` milliseconds later and only
    // then asks it to stream. The time is measured from that last step, since the sensor may have
    // been programmed with the wrong role until then.
    const auto change = [&](unsigned from, unsigned to, int moment) {
        write(PairFilter::SYNC_CONTROL, from);
        ASSERT_EQ(camera[1]->filter.CaptureStart(1), 0);
        collect(moment);
        write(PairFilter::SYNC_CONTROL, to);
        const std::uint64_t start = IspTimeCodeGet();
        ASSERT_EQ(camera[1]->filter.StreamingStart(1), 0);
        // Each moment has an exposure time of its own, 2000 µs for 0 and 5900 for 39, so one from
        // an earlier round would be noticed.
        const int time = 2000 + 100 * moment;
        // The comparison serves as a camera's index. Alone the tele camera gets the exposure
        // itself; in step the wide camera gets it as the leader, and there it is also checked.
        expose(time, 256, to == PairFilter::SYNC_STOP);
        if (to == PairFilter::SYNC_START) {
            ASSERT_EQ(camera[0]->Start(), 0);
        }
        pass(8, 1);
        // A first frame later than this would mean that the sensor had waited for pulses in vain.
        // pass alone wouldn't notice, as its own limit is longer.
        EXPECT_LT(seen[1].front().time - start, limit) << moment;
        EXPECT_NEAR(seen[to == PairFilter::SYNC_STOP].back().microseconds, time, 30) << moment;
        for (const Seen& wide : seen[0])
            if (const Seen* const tele = partner_of(wide, 1)) {
                EXPECT_NEAR(double(tele->time), double(wide.time), 6) << moment;
            }
        EXPECT_EQ(camera[0]->Stop() + camera[1]->Stop(), 0);
        forget();
    };
    const auto body = [&] {
        // Fourteen moments, 3 ms apart, cover a little more than one frame at 30 a second, each of
        // them with both directions of the change.
        for (int moment = 0; moment < 40; moment += 3) {
            change(PairFilter::SYNC_START, PairFilter::SYNC_STOP, moment);
            change(PairFilter::SYNC_STOP, PairFilter::SYNC_START, moment);
        }
    };
    with_pair(body, mode);
}

TEST_F(Pair, AWideCameraLeadsThoughItIsToldSoWhileALateFramePasses) {
    with_pair([&] {
        // Nobody answers, so the frame that comes next is armed late.
        Tap first(*camera[0], CIC_OUTPUT_STAT0), second(*camera[0], CIC_OUTPUT_STAT1),
            third(*camera[0], CIC_OUTPUT_AFE);
        for (int moment = 0; moment < 36; moment += 3) {
            ASSERT_EQ(camera[0]->Start(STREAMING_MODE_DMA_OTF), 0);
            pass(2);
            // The taps have collected frames that nobody reads. Dropping them gives the buffers
            // back and lets the stream run on into the late frame.
            for (Tap* const it : {&first, &second, &third})
                it->pipe.Drop();
            // Together with the loop this sweeps the order to lead over about a whole frame in
            // steps of 3 ms, so that some rounds hit the late frame whatever its exact time is.
            collect(30 + moment);
            write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
            camera[0]->filter.StreamingModeSet(0, STREAMING_MODE_DMA, true);
            ASSERT_EQ(camera[1]->Start(), 0);
            pass(2, 1);
            // pass only notes a failure and goes on. Without this check a pair that hangs would
            // run into the time limit again in each of the remaining rounds.
            ASSERT_FALSE(HasFailure()) << moment;
            EXPECT_EQ(camera[1]->Stop() + camera[0]->Stop(), 0);
            write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
        }
    });
}

/// Until the task has time, the other one's lasers repeat their last pulse, however long the next
/// exposure is.
TEST_P(PairWith, AFaultOfOneCameraKeepsTheOtherFromTheTaskForNoHalfFrame) {
    // 8 ms in ticks, about a quarter of a frame at 30 a second.
    constexpr std::uint64_t limit = 8 * 6000;
    const auto& [chip, mode] = GetParam();
    cameras.fit(1, *chip, cameras[1].module);
    const auto body = [&] {
        ASSERT_EQ(camera[0]->Start() + camera[1]->Start(), 0);
        pass(5, 1);
        forget();
        camera[1]->filter.SpecialFn(0, 2, 0, 0); // an error of the receiver
        std::uint64_t longest = 0;
        for (int i = 0; i < 200; ++i) {
            // The duration of the call shows how long the task kept it waiting. One fault is
            // followed by 200 such calls, a millisecond or more apart, so the recovery meets some
            // of them wherever it spends its time.
            const std::uint64_t asked = IspTimeCodeGet();
            expose(4000, 256);
            longest = std::max(longest, IspTimeCodeGet() - asked);
            collect(1);
        }
        EXPECT_LT(longest, limit);
        pass(2, 1);
        EXPECT_EQ(gaps(0), 0u);
    };
    with_pair(body, mode);
}

TEST_F(Pair, ASensorWithoutPowerIsReportedAndStartedUntilItComesBack) {
    with_pair([&] {
        Tap controller(*camera[1], CIC_OUTPUT_ERROR);
        start(1);
        said();
        cameras[1].set(false);
        // For a hundred frames the filter tries in vain to start the tele sensor again. The wide
        // camera must neither lose a frame nor lose touch with its exposure control, which the
        // loop below checks.
        pass(100);
        for (const std::uint32_t time : {1000, 2000, 3000}) { // the other one has a scene, too
            expose(time, 256), pass(8);
            EXPECT_NEAR(seen[0].back().microseconds, time, 30);
        }
        pellumMsg message;
        // The message is fetched without waiting, so it must have been sent by now.
        EXPECT_EQ(controller.pipe.Pend(&message, 0), 0);
        EXPECT_THAT(said(), HasSubstr("Perform error recovery"));
        EXPECT_EQ(gaps(0), 0u);
        cameras[1].set(true);
        pass(2, 1);
        forget();
        pass(20);
        // After the recovery the tele camera delivers again without being started by the test. The
        // gaps are judged only from here on, as frames were bound to be lost while it had no
        // power.
        EXPECT_GT(seen[1].size(), 10u);
        EXPECT_EQ(gaps(0) + gaps(1), 0u);
    });
}

TEST_F(Pair, EitherCameraPutsOutTheTorchThatTheOtherHasLit) {
    with_pair([&] {
        // Both cameras share this flash unit. Its lamp is read directly, so the check doesn't
        // depend on what either filter believes about it.
        const auto lit = [&] {
            collect(); // the bus has a task of its own
            return cameras.flash(0).torch().cool > 0;
        };
        camera[0]->filter.LEDTorchSet(0, 200);
        EXPECT_TRUE(lit());
        camera[1]->filter.LEDTurnOff(1);
        EXPECT_FALSE(lit());
    });
}

TEST_F(Pair, ACameraThatStopsBehindItsFlashLeavesTheOthersTorchOn) {
    with_pair([&] {
        Results results(*camera[0]);
        FlashScript script{*camera[0], results};
        script.start();
        ASSERT_EQ(script.fire(), 0);
        EXPECT_TRUE(script.until_still().back().still);
        // The script goes two steps beyond the still, so the wide camera is behind its flash but
        // may not have tidied up yet. The other camera then lights the torch, and the stop that
        // follows must not put it out.
        script.step(), script.step();
        camera[1]->filter.LEDTorchSet(1, 200);
        EXPECT_EQ(camera[0]->Stop(), 0);
        EXPECT_GT(cameras.flash(0).torch().cool, 0);
    });
}

TEST_F(Pair, BothCamerasTellTheCurrentsAndTimesOfTheFlashThatLightsThem) {
    with_pair([&] {
        Results results(*camera[0]);
        FlashScript script{*camera[0], results};
        std::array<std::array<std::uint64_t, 3>, 2> told = {};
        on_frame = [&](unsigned i, const RawCamera::Frame& frame) {
            // Only the wide camera's frames drive the script; the tele camera just has to tell the
            // same flash.
            if (i == 0) script.answer(frame);
            // Frames without flash are passed over, so `told` keeps the values of the flash frame
            // until the end.
            if (!frame->tm.bFlashCapture) return;
            const auto& input = *frame.block().section<sCIspMetaDataSharedInput>();
            told[i] = {input.strobeCurrents[0], input.strobeTimes[0].value(),
                       input.strobeTimes[1].value()};
        };
        start();
        sCICFlashParam both = {};
        both.multiCamera = 1;
        ASSERT_EQ(script.fire(both), 0);
        pass(40);
        // This comes first, because two records that were never filled would also be equal.
        EXPECT_THAT(told[0], testing::Each(testing::Gt(0u)));
        EXPECT_EQ(told[1], told[0]);
    });
}

TEST_F(Pair, AFlashEndsWithItsStillThoughTheHostLetsFramesBeLeftOut) {
    with_pair([&] {
        Results results(*camera[0]);
        FlashScript script{*camera[0], results};
        script.start();
        for (const std::uint32_t period : {3, 0}) {
            // With a period of 3 the still may fall on a frame that would be left out. It has to
            // be delivered all the same, or the flash would wait for its end. The second round
            // shows that the first flash has left the filter ready for another.
            write(property::frame_skipping, period);
            ASSERT_EQ(script.fire(), 0);
            EXPECT_TRUE(script.until_still().back().still) << "one frame in " << period;
            pellum::port::sleep(1000);
        }
    });
}

TEST_F(Pair, ACameraThatWaitsForItsMasterTakesAnExposure) {
    cameras.fit(3, chip::imx354, cameras[2].module);
    const auto body = [&] {
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        expose(4000, 256, 0, 7672), expose(2000, 512, 1);
        ASSERT_EQ(camera[1]->Start(), 0);
        // The camera has started with 2000 µs and waits for its first pulse. The newer time must
        // replace the waiting one and not get stuck because no frame passes in which it could be
        // applied.
        expose(3000, 256, 1);
        ASSERT_EQ(camera[0]->Start(), 0);
        pass(10);
        EXPECT_NEAR(seen[1].back().microseconds, 3000, 40);
    };
    with_pair<CImageCaptureFiskeDualFront>(body, 0);
}

TEST_F(Pair, TheFrontCamerasKeepStepWithExposuresOfTheirOwn) {
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
            // Each camera gets its own exposure, and only the first a rate: 7672 is 29.97 times
            // 256.
            expose(4000, 256, 0, 7672), expose(2000, 512, 1);
            std::uint32_t rate = 0;
            std::array<std::uint32_t, 2> lines = {};
            on_frame = [&](unsigned i, const auto& frame) {
                if (i == 1 && rate == 0) rate = frame->frameRate;
                lines[i] = frame->ae.vFrameSize;
            };
            ASSERT_EQ(camera[1]->Start() + camera[0]->Start(), 0);
            pass(4), forget(), pass(4);
            // The follower tells 7911, about 30.9 frames a second. Its own frame is a little
            // shorter than the leader's, so that it is ready before each pulse.
            EXPECT_EQ(rate, 7911u);
            // Only the leader is slowed down. The follower's frame length has to grow with it
            // although its exposure stays the same.
            expose(50'000, 256, 0, 15 * 256);
            pass(5);
            expose(3000, 256, 1);
            pass(5);
            EXPECT_EQ(lines[1], lines[0] - ic::follower_lead); // it is ready for the pulse
            EXPECT_EQ(sent[1].size(), sent[0].size());
            for (const Seen& colour : seen[0]) {
                const Seen* const other = partner_of(colour, 1);
                ASSERT_TRUE(other != nullptr && colour.tag.chInSync == 2) << colour.number;
                EXPECT_NEAR(double(other->time), double(colour.time), 6);
            }
            // The second camera keeps 2000 and then 3000 µs, whatever the leader has. Unlike in
            // the rear pair, the exposures aren't matched.
            EXPECT_NEAR(seen[1].front().microseconds, 2000, 30);
            EXPECT_NEAR(seen[1].back().microseconds, 3000, 30);

            // Alone the colour camera obeys again; the mode outlasts the stop. It loses no frame.
            forget();
            EXPECT_EQ(camera[1]->Stop(), 0);
            expose(1000, 256, 0, 7672);
            pass(8);
            EXPECT_NEAR(seen[0].back().microseconds, 1000, 30);
            ASSERT_EQ(camera[1]->Start(), 0);
            pass(4, 1);
            EXPECT_EQ(seen[1].back().tag.chInSync, 2u);
            // At 15 frames a second a period is 66.7 ms; a single lost frame would make it 133.
            // The limit covers the partner's stop and its new start.
            EXPECT_LT(longest_period(0), 70);
        },
        0);
}

/// Depth in the colour camera's view depends on it.
TEST_F(Pair, InfraredFramesTellWhereTheColourCamerasLensIs) {
    cameras.fit(3, chip::imx354, cameras[2].module);
    MeasuredLens* focus = nullptr;
    // The hook makes one lens, for the colour camera, and keeps a pointer to it so the test can
    // set its code.
    lens = [&](unsigned i, CObject& parent) {
        return i == 0 ? focus = new MeasuredLens(parent, 3) : nullptr;
    };
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            int told = 0;
            on_frame = [&](unsigned i, const auto& frame) {
                if (i == 1) told = frame->projector.colorFocusPosition;
            };
            start();
            for (const std::uint16_t code : {320, 620}) {
                focus->code(code);
                pass(3, 1);
                EXPECT_EQ(told, code);
            }
            EXPECT_EQ(camera[0]->Stop(), 0);
            pass(4, 1);
            // Once the colour camera has stopped, its last position is no longer true, and 0 is
            // told instead of the old 620.
            EXPECT_EQ(told, 0);
        },
        0);
}

TEST_F(Pair, AColourCameraLeavesOutFramesAsToldWhileTheInfraredOneLeads) {
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            // The value is a channel number and not an index: 3 is the second camera of this
            // wrapper, base + 1.
            write(PairFilter::PREVIEW_MASTER, 3);
            write(PairFilter::FRAME_PERIOD, 3);
            start();
            pass(12, 1);
            EXPECT_EQ(gaps(1), 0u);
            // With a period of 3, two frames are left out between neighbours. Four delivered
            // frames, for example, have three such spaces and so 6 gaps.
            EXPECT_EQ(gaps(0), 2 * (seen[0].size() - 1));
        },
        0);
}

TEST_F(Pair, ItIsLedByNobodyOfTheLastSession) {
    with_pair([&] {
        write(PairFilter::PREVIEW_MASTER, 1);
        write(PairFilter::CLOCK_MASTER, 1);
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        // Both cameras are closed before either is opened again, which ends the session. The roles
        // written above, with the tele camera as leader and clock, must not outlast it.
        for (RawCamera* const it : camera)
            it->Close();
        for (RawCamera* const it : camera)
            it->Open();
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        expose(4000, 256);
        // If the clock were still the other camera's, this one would now wait for pulses that
        // nobody gives.
        ASSERT_EQ(camera[0]->Start(), 0);
        pass(3); // though the other doesn't stream
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
        expose(9000, 256);
        pass(5);
        EXPECT_NEAR(seen[0].back().microseconds, 9000, 30);
        ASSERT_EQ(camera[0]->Stop(), 0);

        // After a session alone the pair must also work normally again, with the wide camera as
        // its leader.
        start();
        pass(6);
        EXPECT_EQ(gaps(0), 0u);
        EXPECT_TRUE(seen[0].back().leads);
    });
}

TEST_F(Pair, TheOtherFrontCameraKeepsItsExposureWhileABurstsLensSetsOff) {
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results results(*camera[0]);
            start();
            expose(3000, 256, 1);
            pass(5), forget();
            for (const std::uint8_t mode : {AE_BRACKET_MODE_AUTO, AE_BRACKET_MODE_DUAL_MANUAL}) {
                sAEMetaDataExt& bracket = bracket_of({1000, 2000});
                // The other camera's list is filled as well, with 1000 and 2000 µs. Still, in both
                // modes its frames have to keep their 3000.
                std::ranges::copy(bracket.pair.masterFrames, bracket.pair.slaveFrames);
                for (EITUpdateParams& frame : bracket.pair.masterFrames)
                    frame.bracketMode = mode;
                bracket.bracketMode = mode;
                // Only the first frame of the colour camera's list asks for a move of the lens.
                // The partner gets no such mark and has no reason to interrupt its own exposure.
                bracket.focusMoveCount = bracket.pair.masterFrames[0].focusMove = 1;
                results.post(bracket);
                pass(8);
                EXPECT_EQ(std::ranges::count(seen[0], true, &Seen::bracket), 2);
                for (const Seen& other : seen[1])
                    EXPECT_NEAR(other.microseconds, 3000, 30) << other.number;
                forget();
            }
        },
        0);
}

/// Its sensor hasn't forgotten the last frame's length.
TEST_F(Pair, AWarmStartIsAsFastAsTheFirst) {
    hasInfrared = true;
    cameras.fit(3, chip::vd56g0, {.has_global_shutter = true});
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            std::vector<std::uint32_t> rates;
            on_frame = [&](unsigned, const auto& frame) { rates.push_back(frame->frameRate); };
            camera[1]->filter.WarmStartupSet(3, true, true);
            ASSERT_EQ(camera[1]->Start(), 0);
            expose(4000, 256, 1, 15 * 256);
            pass(8, 1);
            // The premise: the first stream has ended slower than it began, so the sensor is left
            // with a long frame.
            EXPECT_LT(rates.back(), rates.front());
            EXPECT_EQ(camera[1]->Stop() + camera[1]->Start(), 0);
            // Frames are entered only while the test collects, and nothing has been collected
            // since the start. So this is the index at which the new stream's first frame will
            // stand.
            const std::size_t first = rates.size();
            pass(2, 1);
            EXPECT_EQ(rates.at(first), rates.front());
        },
        0);
}

/// While it looks for a face in vain, the exposure control lets its sensor sleep now and then.
TEST_F(Pair, AFollowerThatHasSleptGoesOnWithItsLeader) {
    hasInfrared = true;
    cameras.fit(3, chip::vd56g0, {.has_global_shutter = true});
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results results(*camera[1]);
            start();
            for (int round = 0; round < 3; ++round) {
                results.say({capture_message::pause});
                pass(6); // it ends what it has begun
                forget();
                pass(6);
                // While it sleeps it delivers nothing, and the leader's frames tell 1 instead of
                // 2, so nobody waits for a partner.
                EXPECT_TRUE(seen[1].empty());
                for (const Seen& colour : seen[0])
                    EXPECT_EQ(colour.tag.chInSync, 1u) << colour.number;
                results.say({capture_message::resume});
                pass(5);
                EXPECT_GE(seen[1].size(), 3u);
                EXPECT_EQ(seen[0].back().tag.chInSync, 2u);
            }

            // Here the leader stops while the follower sleeps. The follower wakes up without
            // anybody to follow and must stream alone, then fall in again when the leader starts.
            results.say({capture_message::pause});
            pass(6);
            EXPECT_EQ(camera[0]->Stop(), 0);
            results.say({capture_message::resume});
            pass(3, 1);
            ASSERT_EQ(camera[0]->Start(), 0);
            pass(6);
            EXPECT_THAT(said(), Not(HasSubstr("Frame done timeout")));

            // It has only just gone to sleep when it is woken, and then when it is stopped.
            forget();
            results.say({capture_message::pause});
            pass(3);
            results.say({capture_message::resume});
            pass(6);
            EXPECT_TRUE(cameras[3].is_streaming());
            results.say({capture_message::pause});
            pass(3);
            // The stop goes as a message, so it can arrive while the camera is still on its way to
            // sleep. The sensor has to be off in the end and not be woken by what was left to do.
            sCIOObjectCmd stop = ic_command::CaptureStop.build(camera[1]->filter, {3, true});
            ASSERT_EQ(camera[1]->filter.Cmd(&stop, 0), 0);
            pass(6);
            EXPECT_FALSE(cameras[3].is_streaming());
            // The log must name both of the short sleeps. It was last read before them, so the two
            // entries can't come from the longer ones.
            EXPECT_THAT(said(), testing::ContainsRegex("too short.*too short"));
        },
        0);
}

/// The restart finds no sensor to program: nobody answers.
struct SilentInfrared : Pair, testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, SilentInfrared, testing::Bool());

TEST_P(SilentInfrared, GoesOnWhenItsSupplyComesBack) {
    hasInfrared = true;
    cameras.fit(3, chip::vd56g0, {.has_global_shutter = true});
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            const bool inStep = GetParam();
            if (inStep)
                start();
            else
                ASSERT_EQ(camera[1]->Start(), 0);
            collect(500);
            // The sensor is without supply for 1.5 s, long enough for the filter to notice that
            // the frames stay away and to try again while nobody answers.
            cameras[3].set(false);
            collect(1500);
            cameras[3].set(true);
            collect(200);
            forget();
            pass(10, 1);
            // In step the tag counts two cameras; a camera that streams outside of a pair tells 0.
            EXPECT_EQ(seen[1].back().tag.chInSync, inStep ? 2u : 0u);
        },
        0);
}

struct LitPair : Pair {
    LitPair() {
        hasInfrared = true;
        cameras.fit(3, chip::vd56g0, {.has_global_shutter = true});
        // The hook is called for both filters while the pair is built. It is used here to attach
        // the projector to the infrared one, and it returns null, so neither camera has a focus
        // drive.
        lens = [this](unsigned i, CObject& filter) -> CAutoFocusDevice* {
            if (i == 1)
                static_cast<CImageCaptureAbrin&>(filter).AttachDevice(
                    DEVICE_STROBE, projector = new Projector(&filter));
            return nullptr;
        };
    }
    /// Its record tells what the sensor has really given it.
    void expect_true(unsigned i) const {
        for (const Seen& frame : seen[i]) {
            // Finds the sensor frame whose start is nearest to that of the record. The sensor's
            // starts count four to one tick of the frame time, hence the division; the nearest one
            // is taken because the two needn't agree exactly.
            const auto it = std::ranges::min_element(sent[i], {}, [&](const auto& entry) {
                return std::abs(double(entry.first) / 4 - double(frame.time));
            });
            ASSERT_NE(it, sent[i].end());
            const chip::Exposure& real = it->second.exposure;
            EXPECT_NEAR(frame.microseconds, real.seconds * 1e6, 40) << i << ": " << frame.number;
            // The ISP makes up for the infrared sensor's coarse steps.
            EXPECT_NEAR(frame.gain / (real.analog_gain * real.digital_gain * 256), 1, 0.08)
                << i << ": " << frame.number;
        }
    }
    /// One in each frame.
    sAEMetaDataExt& floods() const {
        static sAEMetaDataExt ae;
        ae = {};
        ae.aeMode = AE_UPDATE_IR_REPEAT;
        ae.updateFlags = AE_REQUEST_INFRARED;
        ae.bracketFrameCount = 1;
        ae.ir.irStrobe[0] = ae.ir.pattern = STROBE_TYPE_FLOOD;
        // Half as long again as the frames of the pair. A filter that obeyed would still be busy
        // at the next pulse and miss it. It needs a frame of the infrared camera, so the tests let
        // some pass before they call this.
        ae.vFrameSize = seen[1].back().lines * 3 / 2; // it knows of no pair
        ae.gainAnalog = 256;
        EITUpdateParams& frame = ae.pair.masterFrames[0];
        frame.vFrameSize = ae.vFrameSize;
        // 1000 µs at the 162 clocks per microsecond of the infrared sensor.
        frame.exposure = 162'000;
        frame.analogGain = ae.gainAnalog;
        return ae;
    }
    Projector* projector = nullptr;
};

TEST_F(LitPair, InfraredFramesThatHaveBeenSwitchedOffComeBack) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            ASSERT_EQ(camera[1]->Start(), 0);
            pass(2, 1);
            // 0 stops the delivery and 1 gives every frame again. Frames already under way may
            // still come, so they are waited for and forgotten before the silence is checked.
            write(property::frame_skipping, 0, 1);
            collect(100), forget();
            collect(200);
            EXPECT_TRUE(seen[1].empty());
            write(property::frame_skipping, 1, 1);
            pass(3, 1);
        },
        0);
}

TEST_F(LitPair, AFirstExposureIsToldAsFarAsItFitsIntoTheFrame) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            // The time is set before the start and may be longer than the first frame has room
            // for. The sensor then gets less, and the record has to tell that smaller value and
            // not the 20 ms.
            camera[1]->filter.ManualExposureTimeSet(base + 1, 20'000, true);
            ASSERT_EQ(camera[1]->Start(), 0);
            pass(4, 1);
            expect_true(1);
        },
        0);
}

/// Each step meets its gain, or the picture flickers.
TEST_F(LitPair, TheColourCameraFollowsTheLightFrameByFrame) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            start();
            for (unsigned step = 1; step < 8; ++step) {
                // Step 1 gives 3000 µs at a gain of 320, step 7 gives 9000 at 704. Time and gain
                // change together in each frame, so if one of them reached the sensor a frame
                // later than the other, the comparison of records and sensor below would fail.
                expose(2000 + 1000 * step, std::uint16_t(256 + 64 * step));
                pass(1);
            }
            pass(6);
            EXPECT_NEAR(seen[0].back().microseconds, 9000, 30);
            expect_true(0);
        },
        0);
}

TEST_F(LitPair, ABurstIsOfOneMomentAndLeavesNothingBehind) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]);
            start();
            expose(2000, 512, 1);
            pass(6);
            for (const bool isLit : {true, false}) {
                forget();
                sAEMetaDataExt& burst = bracket_of({1000, 5000});
                burst.bracketMode = AE_BRACKET_MODE_MULTI_CHANNEL;
                const auto frames = std::to_array(burst.pair.masterFrames);
                burst.multi.channelCount = 2;
                for (const unsigned i : {0, 1}) {
                    // The channels are named by their numbers, 2 and 3, not by their place in the
                    // list.
                    burst.multi.channels[i].channelMode = base + i;
                    std::ranges::copy(frames, burst.multi.channels[i].frames);
                }
                for (const unsigned k : {0, 1}) {
                    if (!isLit) continue; // the plan has left the infrared camera out
                    EITUpdateParams& frame = burst.multi.channels[1].frames[k];
                    // The request flag makes the infrared frame take part. Without it the camera
                    // must stay at its own 2000 µs and gain of 512, even though the list also has
                    // frames for it.
                    frame.request |= AE_REQUEST_INFRARED;
                    frame.exposure = 476'280; // 2940 us
                    burst.ir.irStrobe[k] = STROBE_TYPE_FLOOD;
                }
                colour.post(burst);
                pass(12);
                EXPECT_EQ(std::ranges::count(seen[0], true, &Seen::bracket), 2);
                for (const Seen& frame : seen[0]) {
                    // Each colour frame needs a partner, and both must say alike whether they
                    // belong to the burst. A shift by one frame between the cameras would show at
                    // either end of it.
                    const Seen* const other = partner_of(frame, 1);
                    ASSERT_NE(other, nullptr) << frame.number;
                    EXPECT_EQ(frame.bracket, other->bracket) << frame.number;
                    const bool isBursts = isLit && other->bracket;
                    // A lit frame is told with the projector's longest pulse, since light beyond
                    // it isn't there, although the burst asks for 2940 µs in both frames.
                    EXPECT_NEAR(other->microseconds, isBursts ? Projector::longest : 2000, 30)
                        << frame.number;
                    EXPECT_NEAR(other->gain, isBursts ? 256 : 512, 8) << frame.number;
                }
                expect_true(0), expect_true(1);
                // The light must go out with the burst, as nothing had switched it on before.
                EXPECT_EQ(projector->type, STROBE_TYPE_NONE);
            }
        },
        0);
}

TEST_F(LitPair, AProjectorsSequenceMissesNoPulse) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results infrared(*camera[1]);
            start();
            pass(2);
            sAEMetaDataExt& ae = floods();
            infrared.post(ae);
            pass(6), forget();
            pass(6); // in steady light
            expose(3000, 256);
            pass(6);
            ae.aeMode = AE_UPDATE_IR_EXPOSURE;
            // 2000 µs at 162 clocks each. The new exposure comes while the sequence repeats itself
            // and must reach it without lengthening the frame.
            ae.exposure = 324'000;
            infrared.post(ae);
            pass(6);
            EXPECT_NEAR(seen[1].back().microseconds, 2000, 30);
            // The distance of the pulses is taken from the first colour frame, so the leader's
            // rate must not change after the forget above. A follower whose own period is as long
            // as this would still be busy at the next pulse and lose every other one.
            const double pulses = sent[0].begin()->second.period_seconds;
            for (const auto& [time, it] : sent[1])
                EXPECT_LT(it.period_seconds, pulses) << it.number;
        },
        0);
}

TEST_F(LitPair, AnInfraredBurstMissesNoPulse) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results infrared(*camera[1]);
            start();
            pass(2);
            sAEMetaDataExt& burst = bracket_of({1000, 2000, 1000, 2000});
            // Twice the length that the pair allows. If the burst's frames kept it, the infrared
            // camera would miss a pulse behind each of them.
            for (EITUpdateParams& frame : burst.pair.masterFrames)
                frame.vFrameSize = seen[1].back().lines * 2; // at a rate limit of its own
            infrared.post(burst);
            pass(10);
            EXPECT_EQ(std::ranges::count(seen[1], true, &Seen::bracket), 4);
            const double pulses = sent[0].begin()->second.period_seconds;
            for (const auto& [time, it] : sent[1])
                EXPECT_LT(it.period_seconds, pulses) << it.number;
        },
        0);
}

/// Its own frames are short, but in the dark the pulses are far apart.
TEST_F(LitPair, AnInfraredBurstIsWholeHoweverSlowTheColourCameraIs) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results infrared(*camera[1]);
            start();
            for (const unsigned rate : {15, 7}) {
                expose(4000, 256, 0, rate * 256);
                for (const int later : {1, 8}) { // frames
                    // The burst is posted either one frame behind the change of rate, when the new
                    // pulses may not have begun, or eight frames later in a settled stream.
                    pass(later), forget();
                    sAEMetaDataExt& burst =
                        bracket_of({1000, 2000, 1000, 2000, 1000, 2000, 1000, 2000});
                    // The burst is planned for 60 frames a second while pulses come only 15 or 7
                    // times. Each of its eight frames has to wait for a pulse of its own; if the
                    // camera counted by its own length, it would give up frames as overdue.
                    for (EITUpdateParams& frame : burst.pair.masterFrames)
                        frame.vFrameSize = 1972; // 60 a second
                    infrared.post(burst);
                    pass(18);
                    EXPECT_EQ(std::ranges::count(seen[1], true, &Seen::bracket), 8) << rate;
                }
            }

            write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
            // This start lets the follower have its own rate. The equal counts below show that it
            // still delivers one frame for each of the leader's.
            write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START_OWN_RATE);
            pass(8), forget();
            pass(20);
            EXPECT_EQ(seen[1].size(), seen[0].size());
        },
        0);
}

TEST_F(LitPair, AProjectorsSequenceWaitsForAllBurstsAndThenKeepsStep) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]), infrared(*camera[1]);
            start();
            pass(2);
            infrared.post(floods());
            const auto bursts = [&] { return std::ranges::count(seen[1], true, &Seen::bracket); };
            // In the first round the infrared camera's own burst comes first, in the second the
            // colour camera's. The infrared camera takes part in both, so 4 + 2 frames are
            // expected either way.
            for (const bool isFirst : {true, false}) {
                pass(6), forget();
                (isFirst ? infrared : colour).post(bracket_of({1000, 2000, 1000, 2000}));
                pass(3);
                (isFirst ? colour : infrared).post(bracket_of({1000, 2000}));
                pass(16);
                EXPECT_EQ(bursts(), 6) << isFirst;
                // The sequence has waited behind both bursts and must light again of itself,
                // without a new order.
                EXPECT_EQ(projector->type, STROBE_TYPE_FLOOD);
            }

            expose(4000, 256, 0, 15 * 256);
            pass(6);
            infrared.post(bracket_of({1000, 2000, 1000, 2000, 1000, 2000, 1000, 2000}));
            pass(3);
            // While the burst of eight runs, the pulses speed up from 15 to 30 a second. Frame
            // lengths that were planned for the slow ones are then too long and have to be
            // shortened on the way.
            for (const std::uint32_t time : {3000, 2000, 1000}) {
                expose(time, 256, 0, 30 * 256);
                pass(1);
            }
            pass(16), forget();
            pass(6);
            const double pulses = sent[0].begin()->second.period_seconds;
            for (const auto& [time, it] : sent[1])
                EXPECT_LT(it.period_seconds, pulses) << it.number;

            // A last burst shows that the two haven't drifted apart by a frame during all this:
            // both must have it under the same tags.
            colour.post(bracket_of({1000, 2000}));
            pass(10);
            for (const Seen& frame : seen[0]) {
                const Seen* const other = partner_of(frame, 1);
                ASSERT_NE(other, nullptr) << frame.number;
                EXPECT_EQ(frame.bracket, other->bracket) << frame.number;
            }
        },
        0);
}

TEST_F(LitPair, AProjectorsSequenceEndsAlsoAmidBursts) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]), infrared(*camera[1]);
            start();
            pass(2);
            // Darkness is ordered 1 to 7 frames after the second post. By then the infrared
            // camera's own four frames or the eight of the colour camera's burst are running, or
            // the second burst still waits.
            for (const int moment : {1, 3, 5, 7}) {
                infrared.post(floods());
                pass(6);
                EXPECT_EQ(projector->type, STROBE_TYPE_FLOOD);
                infrared.post(bracket_of({1000, 2000, 1000, 2000}));
                pass(2);
                colour.post(bracket_of({1000, 2000, 1000, 2000, 1000, 2000, 1000, 2000}));
                pass(moment);
                infrared.say({capture_message::darkness});
                pass(4);
                EXPECT_EQ(projector->type, STROBE_TYPE_NONE) << moment;
                // The light must also stay out when the bursts have ended. A burst that brought
                // back the light from before it would switch the ended sequence on again here.
                pass(20);
                EXPECT_EQ(projector->type, STROBE_TYPE_NONE) << moment;
            }
        },
        0);
}

/// The next stream counts anew.
TEST_F(LitPair, AProjectorsSequenceEndsWithItsCamerasStream) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            std::vector<std::uint16_t> numbers;
            on_frame = [&](unsigned i, const auto& frame) {
                if (i == 1) numbers.push_back(frame->ae.counter);
            };
            Results results(*camera[1]);
            start();
            static sAEMetaDataExt sequence = {};
            sequence.aeMode = AE_UPDATE_IR_REPEAT;
            sequence.updateFlags = AE_REQUEST_INFRARED;
            sequence.counter = 5;
            sequence.bracketFrameCount = 2;
            for (EITUpdateParams& frame : std::span(sequence.pair.masterFrames, 2))
                frame.exposure = 100'000, frame.analogGain = 256;
            results.post(sequence);
            pass(8);
            // The premise: the sequence runs, and the frames tell its number.
            EXPECT_EQ(numbers.back(), 5);

            // The infrared camera stops first and starts again last, so its new stream joins a
            // colour camera that is already running.
            for (RawCamera* const it : {camera[1], camera[0]})
                EXPECT_EQ(it->Stop(), 0);
            ASSERT_EQ(camera[0]->Start(), 0);
            pass(4);
            numbers.clear();
            ASSERT_EQ(camera[1]->Start(), 0);
            pass(8);
            // The size is checked too, since "each is 0" also holds for an empty list. A 5 would
            // mean that the sequence had survived the stop.
            EXPECT_THAT(numbers, testing::AllOf(testing::SizeIs(testing::Ge(3)), testing::Each(0)));
            on_frame = nullptr;
        },
        0);
}

TEST_F(LitPair, ItGoesOutThoughABurstBeginsInThatFrame) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]), infrared(*camera[1]);
            start();
            for (const bool isItsOwn : {false, true}) {
                static sAEMetaDataExt light = {};
                light.updateFlags = AE_REQUEST_INFRARED;
                light.ir.pattern = STROBE_TYPE_FLOOD;
                infrared.post(light);
                pass(5);
                ASSERT_EQ(projector->type, STROBE_TYPE_FLOOD);

                sAEMetaDataExt& burst = bracket_of({1000, 2000});
                if (!isItsOwn) {
                    const auto frames = std::to_array(burst.pair.masterFrames);
                    burst.bracketMode = AE_BRACKET_MODE_MULTI_CHANNEL;
                    burst.multi.channelCount = 1;
                    // The colour camera's burst names only channel 2, so the infrared camera has
                    // no frames in it but still has to pass it in step.
                    burst.multi.channels[0].channelMode = base;
                    std::ranges::copy(frames, burst.multi.channels[0].frames);
                }
                infrared.say({capture_message::darkness});
                // The same record is used again, now for an exposure alone. Darkness, this
                // exposure and the burst are posted without a pause, and the light must go out
                // although the last two could each carry the old one along.
                light.updateFlags = AE_REQUEST_EXPOSURE, light.exposure = 100'000;
                infrared.post(light); // in the same frame
                (isItsOwn ? infrared : colour).post(burst);
                pass(10);
                EXPECT_EQ(projector->type, STROBE_TYPE_NONE) << isItsOwn;
            }
        },
        0);
}

TEST_F(LitPair, ItsHostsLightStaysUntilSomebodyAsksForAnother) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]), infrared(*camera[1]);
            start();
            // Sets a continuous light of this current with an exposure of 2000 µs at a gain of
            // one. A current of 0 is an order too: it makes the light dark.
            const auto light = [&](std::uint32_t current) {
                ProjectorMode mode = {};
                mode.low.current = current;
                camera[1]->filter.ManualExposureGainProjectorSet(base + 1, 2000, 256, 256, 256, 0,
                                                                 &mode, 0, true);
            };
            const auto burst = [&](bool isLit) {
                sAEMetaDataExt& it = bracket_of({1000, 2000});
                it.bracketMode = AE_BRACKET_MODE_DUAL_SIS;
                std::ranges::copy(it.pair.masterFrames, it.pair.slaveFrames);
                for (const unsigned k : {0, 1}) {
                    if (isLit) it.pair.slaveFrames[k].request |= AE_REQUEST_INFRARED;
                    it.ir.irStrobe[k] = isLit ? STROBE_TYPE_FLOOD : STROBE_TYPE_NONE;
                }
                colour.post(it);
            };
            // Each act starts from a light of 300, and `current` is what must be left behind it:
            // 300 if the act didn't concern the host's light, another value if it did. The acts
            // run in one stream, so one that left a wrong state would also disturb the next.
            const struct {
                const char* name;
                std::uint32_t current; ///< behind it
                std::function<void()> act;
            } acts[] = {
                {"burst", 300, [&] { burst(false); }},
                {"longest exposure", 300, [&] { write(PairFilter::LONG_EXPOSURE, 0); }},
                {"broken link", 300, [&] { camera[1]->filter.SpecialFn(0, 2, 0, 0); }},
                {"parting", 300,
                 [&] {
                     // For a while the infrared camera streams alone. The light belongs to the
                     // host and not to the pair, so it has to survive both the parting and the new
                     // start.
                     write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
                     pass(6, 1);
                     write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
                 }},
                {"lit burst", 0, [&] { burst(true); }},
                {"darkness", 0, [&] { infrared.say({capture_message::darkness}); }},
                {"longer time in its own frame", 300,
                 [&] {
                     // Light and longer time are set at once and may share a frame. The exposure
                     // may grow to 8000 µs, but the pulse must stay within the 2000 that were
                     // asked for with the light.
                     light(300);
                     camera[1]->filter.ManualExposureTimeSet(base + 1, 8000, true);
                     pass(8);
                     EXPECT_LE(projector->mode.mode, 2000u);
                 }},
                {"dark mode in its own burst's frame", 0,
                 [&] {
                     // The burst begins in the frame in which the light goes dark, or near it. If
                     // it remembered the 300 from before as the state to return to, the light
                     // would come back behind it.
                     for (const int later : {0, 10, 20, 30}) {
                         light(300);
                         pass(6);
                         light(0);
                         collect(later);
                         infrared.post(bracket_of({1000, 2000}));
                         pass(8);
                         EXPECT_EQ(projector->current(), 0u) << later;
                     }
                 }},
                {"off before its turn, or amid a burst", 0,
                 [&] {
                     for (const int later : {0, 10, 20, 30, 50, 70, 100}) {
                         // 0, 20 and 100 ms test a light that may still wait for its turn; 10, 30,
                         // 50 and 70 test a burst that is lit.
                         later % 20 == 0 ? light(300) : burst(true);
                         collect(later);
                         camera[1]->filter.LEDTurnOff(base + 1);
                         pass(8);
                         // Turning the torch on again lifts the ban of LEDTurnOff but brings back
                         // no light: the current stays 0. Only the new order behind it may give
                         // 300 again.
                         camera[1]->filter.LEDTorchSet(base + 1, 1);
                         pass(2);
                         EXPECT_EQ(projector->current(), 0u) << later;
                         light(300);
                         pass(6);
                         EXPECT_EQ(projector->current(), 300u) << later;
                     }
                     light(0);
                 }},
                {"programme behind off", 200,
                 [&] {
                     for (const int later : {0, 10, 20, 30}) {
                         light(300);
                         collect(later);
                         camera[1]->filter.LEDTurnOff(base + 1);
                         ProjectorMode mode = {};
                         // The programme comes behind the order to turn off and is newer than the
                         // 300. So when the lamp is allowed again, its 200 have to appear and not
                         // the light from before.
                         mode.low = {200, 0, 2000};
                         play(*camera[1], {mode});
                         camera[1]->filter.LEDTorchSet(base + 1, 1);
                         pass(10);
                         EXPECT_EQ(projector->current(), 200u) << later;
                     }
                 }},
                {"sequence", 0,
                 [&] {
                     static sAEMetaDataExt sequence = {};
                     sequence.aeMode = AE_UPDATE_IR_REPEAT;
                     sequence.updateFlags = AE_REQUEST_INFRARED;
                     sequence.bracketFrameCount = 2;
                     for (const unsigned k : {0, 1}) {
                         sequence.pair.masterFrames[k].exposure = 100'000;
                         sequence.pair.masterFrames[k].analogGain = 256;
                         sequence.ir.irStrobe[k] = STROBE_TYPE_FLOOD;
                     }
                     infrared.post(sequence);
                     pass(6);
                     // The cancelled sequence takes its own light with it, and it had already
                     // replaced the host's. The write behind it gives the filter another occasion
                     // to restore an old state, and still nothing may shine.
                     sequence.aeMode = AE_UPDATE_IR_CANCEL;
                     infrared.post(sequence);
                     pass(4);
                     write(PairFilter::LONG_EXPOSURE, 0);
                 }},
            };
            for (const auto& [name, current, act] : acts) {
                light(300);
                pass(6);
                // Without this check an act that is expected to end in 300 could pass in a round
                // where the light was wrong from the beginning.
                ASSERT_EQ(projector->current(), 300u) << name;
                act();
                pass(12);
                EXPECT_EQ(projector->current(), current) << name;
            }
        },
        0);
}

TEST_F(LitPair, AnExposureComesBehindABurstThatBeginsInItsFrame) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]), infrared(*camera[1]);
            start();
            // Both cameras' exposures are tried against bursts from both sides, with four delays
            // each, sixteen cases in all.
            for (const unsigned i : {0, 1}) // whose exposure it is
                for (Results* const bursts : {&colour, &infrared})
                    for (const int later : {10, 20, 30, 50}) {
                        // The delays give times from 4000 to 8000 µs, none of them equal to one of
                        // the burst's, so an exposure that the burst has swallowed shows at once.
                        const std::uint32_t time = 3000 + 100 * later;
                        expose(time, 256, i);
                        collect(later);
                        bursts->post(bracket_of({1000, 2000}));
                        pass(10);
                        EXPECT_NEAR(seen[i].back().microseconds, time, 30) << i << " " << later;
                    }
        },
        0);
}

TEST_F(LitPair, ABurstsLightEndsThoughThePairParts) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]);
            start();
            for (const int moment : {15, 30, 45}) { // a frame later its end has been queued
                sAEMetaDataExt& burst = bracket_of({1000, 2000});
                burst.bracketMode = AE_BRACKET_MODE_DUAL_SIS;
                for (const int k : {0, 1}) {
                    // The master's frame is copied into the slave's list, and `frame` refers to
                    // that copy. So the request for infrared light that follows goes to the
                    // infrared camera alone.
                    EITUpdateParams& frame = burst.pair.slaveFrames[k] = burst.pair.masterFrames[k];
                    frame.request |= AE_REQUEST_INFRARED;
                    burst.ir.irStrobe[k] = STROBE_TYPE_FLOOD;
                }
                colour.post(burst);
                collect(moment);
                write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
                // The wait counts infrared frames, because that camera now streams by itself. If
                // the burst is cut off by the parting, its lit frames don't come to a regular end,
                // and the light still has to go out.
                pass(12, 1);
                EXPECT_EQ(projector->type, STROBE_TYPE_NONE) << moment;
                write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
                pass(8);
            }
        },
        0);
}

/// Also when another burst follows at once.
TEST_F(LitPair, ABurstLightsOnlyThoseOfItsFramesThatWantIt) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            Results colour(*camera[0]), infrared(*camera[1]);
            start();
            int lit = 0;
            on_frame = [&](unsigned i, const auto& frame) {
                // The comparison adds 1 for each infrared frame that tells a light, and 0 for all
                // others.
                lit += i == 1 && frame->ae.strobePattern != STROBE_TYPE_NONE;
            };
            for (const int wanted : {1, 2})
                for (const int moment : {5, 15, 25, 35, 45, 55}) {
                    sAEMetaDataExt& burst = bracket_of({1000, 2000});
                    burst.bracketMode = AE_BRACKET_MODE_DUAL_SIS;
                    std::ranges::copy(burst.pair.masterFrames, burst.pair.slaveFrames);
                    // With 1 only the first of the two frames is lit, with 2 both. The unlit
                    // second frame is the harder case: the light has to end inside the burst.
                    for (int k = 0; k < wanted; ++k) {
                        burst.pair.slaveFrames[k].request |= AE_REQUEST_INFRARED;
                        burst.ir.irStrobe[k] = STROBE_TYPE_FLOOD;
                    }
                    colour.post(burst);
                    collect(moment);
                    // Six frames without light follow after a varying delay. They must neither cut
                    // short the lit frames of the burst before them nor take over its light.
                    infrared.post(bracket_of({1000, 2000, 1000, 2000, 1000, 2000}));
                    pass(20, 1);
                    // The count is read and cleared at once, so the next round begins at 0.
                    EXPECT_EQ(std::exchange(lit, 0), wanted) << moment;
                }
            on_frame = nullptr;
        },
        0);
}

/// Whatever befalls it meanwhile.
TEST_F(LitPair, BothAreExposedAsTheirHostHasSetItLast) {
    with_pair<CImageCaptureFiskeDualFront>(
        [&] {
            // The seed is fixed unless the variable gives another one, so the same choices can be
            // made again.
            std::mt19937 random(pair_count("PAIR_SEED", 1));
            Results colour(*camera[0]), infrared(*camera[1]);
            start();
            // What each host has asked for last. Both entries start with the 4000 µs of start(),
            // and after each round the cameras must have come back to them.
            std::array<std::uint32_t, 2> times = {4000, 4000};
            const auto burst = [&](bool isLit) {
                sAEMetaDataExt& it = bracket_of({1000, 5000});
                it.bracketMode = AE_BRACKET_MODE_DUAL_SIS;
                std::ranges::copy(it.pair.masterFrames, it.pair.slaveFrames);
                for (const unsigned k : {0, 1}) {
                    if (!isLit) continue;
                    it.pair.slaveFrames[k].request |= AE_REQUEST_INFRARED;
                    it.pair.slaveFrames[k].exposure = 476'280;
                    it.ir.irStrobe[k] = STROBE_TYPE_FLOOD;
                }
                colour.post(it);
            };
            const std::function<void(unsigned)> expose_it = [&](unsigned i) {
                // From 500 to 7499 µs, with a gain of 256, 512 or 1024.
                times[i] = 500 + random() % 7000;
                expose(times[i], std::uint16_t(256 << random() % 3), i);
            };
            // The exposure stands in the list three times, which makes it three of ten choices.
            // The other acts should find a recent change that may still be waiting.
            const std::pair<const char*, std::function<void(unsigned)>> acts[] = {
                {"exposure", expose_it},
                {"exposure", expose_it},
                {"exposure", expose_it},
                {"burst", [&](unsigned) { burst(false); }},
                {"lit burst", [&](unsigned) { burst(true); }},
                {"darkness", [&](unsigned) { infrared.say({capture_message::darkness}); }},
                {"new stream",
                 [&](unsigned i) {
                     EXPECT_EQ(camera[i]->Stop(), 0);
                     // The exposure is given while the camera is stopped, so the new stream has to
                     // begin with it.
                     expose(times[i], 512, i);
                     EXPECT_EQ(camera[i]->Start(), 0);
                 }},
                {"parting",
                 [&](unsigned) {
                     write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
                     collect(int(random() % 60));
                     write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
                 }},
                {"broken link", [&](unsigned i) { camera[i]->filter.SpecialFn(0, 2, 0, 0); }},
                {"silence",
                 [&](unsigned i) {
                     cameras[base + i].mute(true);
                     collect(int(random() % 400));
                     cameras[base + i].mute(false);
                 }},
            };
            for (unsigned round = 0; round < pair_count("PAIR_ROUNDS", 8); ++round) {
                std::string story;
                for (unsigned step = 3 + random() % 5; step > 0; --step) {
                    const auto& [name, act] = acts[random() % std::size(acts)];
                    const unsigned i = random() % 2;
                    // Adds each act and its camera, so that a failure message tells what happened
                    // in this round.
                    story += std::string(", ") + name + (i == 0 ? " 0" : " 1");
                    act(i);
                    collect(int(random() % 90));
                }
                // Half a second lets bursts, restarts and silences come to their end. The frames
                // from that time are forgotten, and only six fresh ones are judged.
                collect(500), forget(), pass(6);
                for (const unsigned i : {0, 1}) {
                    expect_true(i);
                    // Neither a burst nor a fault may change the exposure for good. The tag is
                    // checked as well, since each round has to end with the pair in step whatever
                    // it went through.
                    EXPECT_NEAR(seen[i].back().microseconds, times[i], 30) << i << story;
                    EXPECT_EQ(seen[i].back().tag.chInSync, 2u) << i << story;
                }
                EXPECT_EQ(projector->type, STROBE_TYPE_NONE) << story;
            }
        },
        0);
}

// False stands for the rear pair, true for the two front cameras.
struct EitherPair : Pair, testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, EitherPair, testing::Bool());

TEST_P(EitherPair, ACameraThatIsToFollowGoesOnUntilItsMasterStarts) {
    const bool isFront = GetParam();
    const auto body = [&] {
        ASSERT_EQ(camera[1]->Start(), 0);
        pass(4, 1), forget();
        // The two pairs are given different orders to start here: the front one lets its follower
        // have a rate of its own.
        write(PairFilter::SYNC_CONTROL,
              isFront ? PairFilter::SYNC_START_OWN_RATE : PairFilter::SYNC_START);
        pass(8, 1);
        // At 30 frames a second one lost frame makes a period of 67 ms, which is still allowed. A
        // camera that stopped to wait for its absent master would exceed it by far.
        EXPECT_LT(longest_period(1), 70);
        ASSERT_EQ(camera[0]->Start(), 0);
        pass(12);
        EXPECT_EQ(seen[1].back().tag.chInSync, 2u);

        ASSERT_EQ(camera[0]->Stop(), 0);
        // The order to follow is still in force while the master is stopped. The follower must go
        // on alone, and it must also be able to stop and start again in that state.
        pass(4, 1);
        ASSERT_EQ(camera[1]->Stop(), 0);
        ASSERT_EQ(camera[1]->Start(), 0);
        pass(4, 1);

        // The order may also come before either has started.
        ASSERT_EQ(camera[1]->Stop(), 0);
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_STOP);
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        ASSERT_EQ(camera[1]->Start(), 0);
        pass(4, 1);
    };
    if (!isFront) return with_pair(body);
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(body, 0);
}

TEST_P(EitherPair, AGainFromBeforeTheStartGivesWayToWhatComesLater) {
    const auto body = [&] {
        const auto set_gain = [&](std::uint16_t gain) {
            camera[0]->filter.ManualAnalogGainSet(base, gain, true);
        };
        const auto start_both = [&] { ASSERT_EQ(camera[1]->Start() + camera[0]->Start(), 0); };
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        for (const std::uint16_t gain : {512, 768}) {
            // The gain alone is set before the whole exposure. The newer order brings a gain of
            // its own, so the 1024 must not come back at the start. The second round repeats this
            // with what the first has left behind.
            set_gain(1024);
            expose(4000, gain), expose(4000, 256, 1);
            start_both();
            pass(8);
            // Nothing was forgotten since the start, so this includes the very first frame.
            for (const Seen& frame : seen[0])
                EXPECT_NEAR(frame.gain, gain, 8) << frame.number;
            EXPECT_EQ(camera[0]->Stop() + camera[1]->Stop(), 0);
            forget();
        }
        camera[0]->Close(), camera[1]->Close();
        camera[0]->Open(), camera[1]->Open();
        write(PairFilter::SYNC_CONTROL, PairFilter::SYNC_START);
        // In a new session time and gain are set one by one before the start, and the gain again
        // while streaming. That last value has to win over the one kept for the start.
        camera[0]->filter.ManualExposureTimeSet(base, 4000, true);
        set_gain(512);
        start_both();
        pass(4);
        set_gain(1024);
        pass(8);
        EXPECT_NEAR(seen[0].back().gain, 1024, 8);
    };
    if (!GetParam()) return with_pair(body);
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(body, 0);
}

/// Exposure control waits for it.
TEST_P(EitherPair, ABracketsLastNumberStaysThoughTheExposureIsMatchedAnew) {
    const bool isFront = GetParam();
    const auto body = [&] {
        // The flag serves as an index: the bracket goes to the infrared camera in the front pair
        // and to the wide one in the rear pair.
        Results results(*camera[isFront]);
        start();
        sAEMetaDataExt& bracket = bracket_of({1000, 2000, 3000});
        // Three frames counted on from 2 lead to 5, the number expected at the end.
        bracket.counter = 2;
        results.post(bracket);
        pass(8);
        // Either the leader's new exposure or a change of leader makes the filter work out the
        // exposure again, which must not reset the number. The cast gives both branches the type
        // void, as the conditional operator requires.
        isFront ? expose(6000, 256) : void(write(PairFilter::PREVIEW_MASTER, 1));
        std::uint16_t number = 0;
        on_frame = [&](unsigned i, const auto& frame) {
            if (i == isFront) number = frame->ae.counter;
        };
        pass(8);
        on_frame = nullptr;
        EXPECT_EQ(number, 5);
    };
    if (!isFront) return with_pair(body);
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(body, 0);
}

TEST_P(EitherPair, NoCommandAndNoLostFrameHangsIt) {
    const auto body = [&] {
        std::mt19937 random(pair_count("PAIR_SEED", 1));
        Results results(*camera[0]);
        std::array<bool, 2> running = {};
        // Each step chooses a camera, a value from 0 to 4 and one of nine cases at random. Most of
        // the calls may be refused; what counts is that the pair still answers afterwards.
        for (unsigned step = 0; step < pair_count("PAIR_STEPS", 120); ++step) {
            const unsigned i = random() % 2, value = random() % 5;
            switch (random() % 9) {
            case 0:
            case 1:
                if (running[i]) {
                    ASSERT_EQ(camera[i]->Stop(), 0) << step;
                }
                // A camera that was running has just been stopped and becomes false. Otherwise it
                // is started, and it counts as running only if that succeeded, since some sync
                // states refuse it.
                running[i] = !running[i] && camera[i]->Start() == 0;
                break;
            case 2:
                write(PairFilter::SYNC_CONTROL, random() % 2 ? PairFilter::SYNC_START : value, i);
                break;
            case 3:
                // The third possible value, base + 2, is a channel outside the pair, so impossible
                // leaders are tried as well.
                write(random() % 2 ? PairFilter::PREVIEW_MASTER : PairFilter::CLOCK_MASTER,
                      base + value % 3);
                break;
            case 4:
                write(std::array{1289, 1332, 1336, 1338, 1339, 1341}[random() % 6],
                      value << random() % 12, i);
                break;
            case 5:
                expose(1 + random() % 40'000, std::uint16_t(256 + random() % 4000), i);
                break;
            case 6:
                results.post(bracket_of({500, 5000}));
                break;
            case 7:
                // One time in five the sensor falls silent; the other four times it is allowed to
                // send again, so silences end by themselves.
                cameras[base + i].mute(value == 0);
                break;
            default:
                const sCICCaptureNowOptions both = {1};
                camera[i]->filter.CaptureNow(~std::size_t{0}, &both);
            }
            // Up to 29 pauses of about 2 ms, at most around two frames, so that commands arrive
            // both together and apart. Frames are collected meanwhile, or the buffers would run
            // out.
            for (unsigned pauses = random() % 30; pauses > 0; --pauses)
                collect();
        }
        // The stops must succeed from whatever state the commands have left, even with a silent
        // sensor, and with_pair then expects all buffers back. The usual follower goes first, as
        // there.
        for (const unsigned i : {1, 0}) // they may still hold a result
            EXPECT_EQ(camera[i]->Stop(), 0);
    };
    if (!GetParam()) return with_pair(body);
    cameras.fit(3, chip::imx354, cameras[2].module);
    with_pair<CImageCaptureFiskeDualFront>(body, 0);
}

} // namespace
} // namespace camera::test
