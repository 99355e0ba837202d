// Brackets and flashes in the whole camera, with the real filters for exposure, white balance and
// focus.

#include "camera/controller/test/whole_camera.h"
#include "camera/demo/Photographer.h"
#include "camera/wire/properties.h"
#include "chip/devices/calibration/measured.h"
#include "chip/devices/scene/scene.h"

namespace camera::test {
namespace {

// Points a simulated camera at a lit scene and checks which pictures come back, and how they are
// exposed, when bursts, flashes, focus steps and rests are ordered alone or in each other's way. A
// test usually sets the stream's buffer counts, calls begin(), gives orders through camera.ask or
// the Photographer, and then waits for pictures. Those collect in it.shots, from which it.stills()
// picks the stills. The settled preview that begin() keeps in before is the yardstick for what
// follows, and expect_the_old_preview() comes last because it also stops the stream. Derived
// fixtures fit other hardware before the camera starts.
struct Stills : WholeCamera {
    // Failed assertions here leave only this function, so callers wrap it in
    // ASSERT_NO_FATAL_FAILURE to end the test as well. Buffer counts such as it.stream.raw_buffers
    // are set before the call, since the stream starts in here. The ten pictures give exposure and
    // white balance time to settle before the last one is taken as the reference.
    void begin(float lux, std::uint32_t configuration = binned, std::uint32_t width = 528,
               std::uint32_t height = 378) {
        system.board.scene().surfaces = chip::subjects::wall(0.7f);
        system.board.scene().light.lux = lux;
        system.board.isp().set_detail(chip::Detail{24}); // enough for a wall
        ASSERT_TRUE(camera.start(1 << wide));
        ASSERT_TRUE(it.start(configuration, width, height) && it.stream.wait_for_pictures(10));
        before = it.shots.back();
    }
    // The list of shots is printed only for a failed test, and before the base class takes the
    // camera down.
    void TearDown() override {
        if (HasFailure())
            for (const auto& shot : it.shots)
                std::printf("%s %u: %u us x %.2f, raw %.1f, luma %u, flash %u\n",
                            shot.still ? "still" : "frame", shot.frame, shot.microseconds,
                            shot.gain, shot.level, shot.luma, shot.flashPhase);
        WholeCamera::TearDown();
    }
    // Compares exposure as a ratio, so the same 10% tolerance serves a dark room and a bright one.
    // The six pictures let frames that were already on their way pass first. Call it at the end of
    // a test: no pictures come after it.
    void expect_the_old_preview() {
        ASSERT_TRUE(it.stream.wait_for_pictures(6));
        EXPECT_NEAR(it.shots.back().exposure() / before.exposure(), 1, 0.1);
        EXPECT_EQ(it.shots.back().flashPhase, 0);
        EXPECT_TRUE(it.stream.stop());
    }

    demo::Photographer it{camera, wide};
    // A test that means to end with another exposure than it began with assigns this anew, so that
    // expect_the_old_preview() compares with that one.
    demo::Photographer::Shot before;
};

TEST_F(Stills, ABracketHasThreeExposuresInOrder) {
    it.stream.raw_buffers = 6;
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    ASSERT_TRUE(it.bracket());
    auto stills = it.stills();
    // Four stills come for three exposures, and the first is the frame ahead of the bracket. With
    // it gone, index i is also the bracket index.
    stills.erase(stills.begin());
    for (unsigned i = 0; i < 3; ++i) {
        EXPECT_EQ(stills[i].bracketIndex, i);
        // The exposures lie two stops apart, so relative to the middle one they are 4^-1, 4^0 and
        // 4^1, that is 0.25, 1 and 4. Subtracting 1.0 rather than 1 makes the exponent a double;
        // in unsigned arithmetic it would wrap at i = 0.
        EXPECT_NEAR(stills[i].exposure() / stills[1].exposure() / std::pow(4, i - 1.0), 1, 0.02);
        // The raw level has to follow the exposure just as closely, which shows that the settings
        // reached the very frames that report them.
        EXPECT_NEAR(stills[i].level / stills[1].level / std::pow(4, i - 1.0), 1, 0.02);
        EXPECT_TRUE(i == 0 || stills[i].luma > stills[i - 1].luma + 20);
    }
    expect_the_old_preview();
}

TEST_F(Stills, ABurstGoesOnWhereTheSensorsLinkBroke) {
    it.stream.raw_buffers = 8;
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    it.shots.clear();
    // Bracket values count 256 to a stop: -512, 0 and 512 ask for a quarter, once and four times
    // the exposure. The series is given twice, so that the break falls inside it with pictures
    // still to come.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
        wide, {.count = 6, .values = {-512, 0, 512, -512, 0, 512}}));
    ASSERT_TRUE(it.stream.wait_for_pictures(3));
    pass(50); // to its third frame or so
    system.board.link_receiver().cut_lanes = 0xFF;
    pass(50);
    system.board.link_receiver().cut_lanes = 0;
    // Seven stills are one frame ahead of the burst and its six. The limit of 40 waits ends the
    // loop when the burst never completes, and the assertion behind it then fails before anything
    // is indexed.
    for (int i = 0; i < 40 && it.stills().size() < 7; ++i)
        it.stream.wait_for_pictures(1);
    ASSERT_EQ(it.stills().size(), 7);
    const auto stills = it.stills();
    // Six pictures in consecutive frames would span exactly 5 frame numbers, so a larger span
    // proves that frames were lost in between.
    EXPECT_GT(stills[6].frame, stills[1].frame + 5); // some got lost between them
    for (unsigned i = 0; i < 6; ++i) {
        // Picture i of the burst is still i + 1, because still 0 came before it. Indices that run
        // on without a gap show that the lost exposures were taken again and not skipped.
        EXPECT_EQ(stills[i + 1].bracketIndex, i);
        // Still 2 is the burst's picture 1, which has value 0 and serves as the reference. For i
        // from 0 to 5, i % 3 gives the factors 0.25, 1, 4, 0.25, 1, 4.
        EXPECT_NEAR(stills[i + 1].level / stills[2].level / std::pow(4, i % 3 - 1.0), 1, 0.02);
    }
    expect_the_old_preview();
}

/// The frame before a burst is one of its pictures, too.
TEST_F(Stills, EachOrderGivesItsPicturesWhateverElseIsOrderedAmidThem) {
    it.stream.raw_buffers = 12;
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    const sCIspCmdChUnifiedBracketingParamsSet burst = {.count = 5};
    // The number beside each order is how many stills it yields when it is accepted. A burst of 5
    // counts 6, with the frame ahead of it.
    const struct {
        const char* name;
        std::size_t pictures;
        std::function<bool()> give;
    } orders[] = {
        {"still", 1, [&] { return bool(camera.ask<CISP_CMD_CH_CAPTURE_NOW>(wide)); }},
        {"past", 1,
         [&] {
             return bool(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(
                 wide, {.retain = 1, .mode = FRAME_SELECTION_NEWEST}));
         }},
        {"burst", 6,
         [&] { return bool(camera.ask<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET>(wide, burst)); }},
    };
    // Runs 18 combinations: three first orders, three second ones, and a second order that comes
    // either 1 or 4 pictures after the first.
    for (const auto& first : orders)
        for (const auto& second : orders)
            for (const int frames : {1, 4}) {
                it.shots.clear();
                ASSERT_TRUE(first.give() && it.stream.wait_for_pictures(frames));
                // The camera may turn the second order down, and both answers are fine as long as
                // the pictures agree with them. A still amid a burst, for instance, must make 7
                // stills if it was accepted and 6 if it was refused. The first order's pictures
                // have to come in either case.
                const bool taken = second.give();
                ASSERT_TRUE(it.stream.wait_for_pictures(20));
                EXPECT_EQ(it.stills().size(), first.pictures + (taken ? second.pictures : 0))
                    << first.name << ", then " << second.name << " after " << frames;
            }
}

TEST_F(Stills, APhotographBehindABurstIsntTunedAsThatOnesFirstFrame) {
    it.stream.raw_buffers = it.stream.still_blocks = 6;
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    std::vector<int> curves;
    // This handler takes the place of the Photographer's and doesn't call it, so the test relies
    // on curves alone from here on and not on it.shots.
    it.stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        if (picture.output == it.stream.still)
            curves.push_back(block.section<sCIspMetaDataSharedRGBProc>()->sqrtToneCurve);
    };
    sCIspBracketingTuningInfo tuning = {};
    tuning.bracketCount = 3;
    for (auto& bracket : tuning.brackets)
        bracket.negativeEVMultiPass = 1; // the square root
    constexpr sCIspCmdChTimeMachineCaptureNow newest = {.retain = 1,
                                                        .mode = FRAME_SELECTION_NEWEST};
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_BRACKETING_TUNING_SET>(wide, {.value = tuning}) &&
                camera.ask<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET>(
                    wide, {.count = 1, .historyEnable = 1, .history = newest}) &&
                it.stream.wait_for_pictures(12));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(wide, newest) &&
                it.stream.wait_for_pictures(6));
    // The burst gives three stills: one from the history, the frame ahead of it and its own single
    // frame. All three carry the tuning's curve, while the photograph ordered behind them must be
    // back at 0.
    EXPECT_THAT(curves, testing::ElementsAre(1, 1, 1, 0));

    // Nor is what a burst of another kind takes from the history.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET>(wide, {.count = 1}) &&
                it.stream.wait_for_pictures(12));
    // The burst just before was there only to be the latest unified one, so its curves are dropped
    // and the list holds just those of the next burst.
    curves.clear();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                    wide, {.count = 1, .historyEnable = 1, .history = newest}) &&
                it.stream.wait_for_pictures(12) && it.stream.stop());
    EXPECT_THAT(curves, testing::ElementsAre(0, testing::_, 0)); // _: the frame ahead of it
}

/// That one had a picture from the history, and exposure control has dropped the others.
TEST_F(Stills, ABurstHasNoColoursOfOneThatNeverCame) {
    it.stream.raw_buffers = it.stream.still_blocks = 6;
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide, {.depth = 3}) &&
                it.stream.wait_for_pictures(4));
    // The order matters: the burst has to be accepted while exposure control still runs, and
    // stopping that control right behind it is what keeps the rest of the burst from coming.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(wide, {.mode = AE_BRACKET_MODE_AUTO}) &&
        camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
            wide, {.count = 3, .historyEnable = 1, .history = {.retain = 1}}) &&
        camera.ask<CISP_CMD_CH_AE_STOP>(wide));
    // The light changes colour after the abandoned burst and has 40 pictures to settle. Anything
    // that burst left behind now belongs to the wrong light and would show as a tint.
    system.board.scene().light.kelvin = 2800;
    ASSERT_TRUE(it.stream.wait_for_pictures(40) && camera.ask<CISP_CMD_CH_AE_START>(wide));
    std::array<int, 2> excess = {}; // of red over blue, in a preview and in a still
    // The capture copies the old handler into take before the assignment replaces it, so the shots
    // go on being collected. Each picture overwrites its entry, which leaves the last preview and
    // the last still to compare.
    it.stream.on_picture = [&, take = it.stream.on_picture](const auto& picture) {
        const chip::Rgb8 wall = picture.rgb(picture.width / 2, picture.height / 2);
        // The comparison is used as an index: false, a preview, is 0 and true, a still, is 1.
        excess[picture.output == it.stream.still] = wall[0] - wall[2];
        take(picture);
    };
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, {.count = 1}) &&
                it.stream.wait_for_pictures(20));
    // The wall need not look grey under the new light. What counts is that the still has the same
    // cast as the preview beside it.
    EXPECT_NEAR(excess[0], excess[1], 40);
    EXPECT_TRUE(it.stream.stop());
}

/// It waits for the exposure that is on its way, and its camera rests meanwhile.
TEST_F(Stills, ABurstDoesntOutliveARest) {
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    // A sudden drop from 3000 to 500 lux sets exposure control moving, which is what keeps the
    // burst from beginning before the standby.
    system.board.scene().light.lux /= 6;
    ASSERT_TRUE(it.stream.wait_for_pictures(2) &&
                camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                    wide, {.count = 3, .values = {-512, 0, 512}}) &&
                camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    // A burst holds the focus from the moment it is accepted, so a hold of 0 shows that the rest
    // has dropped it and released the lens.
    EXPECT_EQ(
        camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property::focus_hold})->value, 0u);
    pass(400);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}) &&
                it.stream.wait_for_pictures(20));
    EXPECT_EQ(it.stills().size(), 0u);
    // The dropped burst must not block the next one either.
    EXPECT_TRUE(it.bracket() && it.stream.stop());
}

/// One that has begun goes on, and its lens rests until its end.
TEST_F(Stills, FocusGoesOnWhenExposureControlStopsAmidABurst) {
    it.stream.raw_buffers = 8;
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    const auto held = [&] {
        return camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property::focus_hold})
            ->value;
    };
    // The first round stops exposure control once the burst is under way, the second while it
    // still waits. The hold is set in both cases before the stop, but only a burst that has begun
    // keeps it afterwards.
    for (const bool begun : {true, false}) {
        it.shots.clear();
        if (!begun) system.board.scene().light.lux /= 6; // it waits for the exposure on its way
        ASSERT_TRUE(it.stream.wait_for_pictures(2) &&
                    camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                        wide, {.count = 6, .values = {-512, 0, 512, -512, 0, 512}}));
        ASSERT_TRUE(!begun || it.stream.wait_for_pictures(2));
        ASSERT_EQ(held(), 1u) << begun;
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STOP>(wide));
        EXPECT_TRUE(!begun || held() == 1);
        ASSERT_TRUE(it.stream.wait_for_pictures(12));
        EXPECT_EQ(held(), 0u) << begun;
        // A burst that has begun completes with its six pictures and the frame ahead of them. One
        // that was waiting gives nothing, not even that frame.
        EXPECT_EQ(it.stills().size(), begun ? 7u : 0u);
        // Exposure control has to run again for the next round and for the bracket at the end,
        // since a burst is refused without it.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_START>(wide) && it.stream.wait_for_pictures(10));
    }
    EXPECT_TRUE(it.bracket() && it.stream.stop());
}

TEST_F(Stills, ABurstWithFocusStepsLeavesTheLensWhereItWas) {
    it.stream.raw_buffers = 6;
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    for (const bool rests : {false, true}) {
        // Read anew in each round, so that the second one measures against the place where the
        // lens stands at that time.
        const unsigned usual = it.shots.back().lensPosition;
        it.shots.clear();
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_FOCUS_DELTA_SET>(
                        wide, {.count = 3, .first = {20, 40, 60}}) &&
                    camera.ask<CISP_CMD_CH_AE_BRACKETING_SDOF_PARAMS_SET>(wide, {.count = 3}));
        if (rests) {
            // Two stills are the frame ahead and the first one with a focus step, so the rest
            // begins while the lens is away from its usual place.
            while (it.stills().size() < 2)
                ASSERT_TRUE(it.stream.wait_for_pictures(1));
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
            pass(400);
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}));
        }
        ASSERT_TRUE(it.stream.wait_for_pictures(20));
        std::vector<unsigned> places;
        for (const auto& still : it.stills())
            places.push_back(still.lensPosition - usual);
        // The frame ahead of the burst is taken at the usual place, hence the 0 in front of the
        // three steps. The interrupted round may have lost pictures, so only the lens's final
        // place is checked there. The differences are unsigned: a lens short of its usual place
        // would show as a huge number.
        EXPECT_TRUE(rests || places == (std::vector{0u, 20u, 40u, 60u}))
            << testing::PrintToString(places);
        EXPECT_EQ(it.shots.back().lensPosition, usual) << rests;
    }
    EXPECT_TRUE(it.stream.stop());
}

TEST_F(Stills, AFlashThatARestCutsOffHoldsUpNoBurst) {
    ASSERT_NO_FATAL_FAILURE(begin(0.2f));
    // The standby follows the flash order at once, so the flash is accepted but can't finish. If
    // it still counted as under way after the rest, the bracket below would be refused, as
    // brackets are beside a flash.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}) &&
        camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    pass(400);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}) &&
                it.stream.wait_for_pictures(5));
    EXPECT_TRUE(it.bracket() && it.stream.stop());
}

struct StillsByConfiguration : Stills, testing::WithParamInterface<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(, StillsByConfiguration, testing::Values(binned, small_configuration));

struct FlashCase {
    std::uint32_t configuration, width = 528, height = 378;
    const chip::SensorChip* other_sensor = nullptr;
};
// The constructor runs before SetUp, so another sensor is in place by the time the camera starts.
// Its module gets a shading grid of 17 by 13 points with four values each, 884 in all, and all
// alike. Without another sensor the usual one stays.
struct StillsByFlash : Stills, testing::WithParamInterface<FlashCase> {
    StillsByFlash() {
        using namespace chip::calibration;
        if (GetParam().other_sensor == nullptr) return;
        Module module = measured_module(Position::wide, system.board.scene().optics[wide]);
        module.shading = {17, 13, std::vector<std::uint8_t>(4 * 17 * 13, 255)};
        system.cameras.fit(wide, *GetParam().other_sensor, {.nvm = wide_image(module)});
    }
};
constexpr std::uint32_t hardly_blanks = 4; // at 120 frames a second
INSTANTIATE_TEST_SUITE_P(, StillsByFlash,
                         testing::Values(FlashCase{binned}, FlashCase{small_configuration},
                                         FlashCase{hardly_blanks, 1056, 594},
                                         FlashCase{7, 528, 378, &chip::imx405}));

TEST_P(StillsByFlash, LightTheDarkFromTopToBottom) {
    const auto& [configuration, width, height, sensor] = GetParam();
    ASSERT_NO_FATAL_FAILURE(begin(0.2f, configuration, width, height));
    // Brightness near the top and near the bottom of the still. In a picture 378 rows high these
    // are rows 37 and 340. A flash that lit only some of the rows would set the two apart.
    std::array<int, 2> ends = {};
    it.stream.on_picture = [&, take = it.stream.on_picture](const auto& picture) {
        if (picture.output == it.stream.still)
            ends = {picture.ycc(width / 2, height / 10)[0],
                    picture.ycc(width / 2, height * 9 / 10)[0]};
        take(picture);
    };
    ASSERT_TRUE(it.flash());
    const auto still = it.stills().at(0);
    EXPECT_EQ(still.flashOutput, 1);
    EXPECT_GT(still.luma, before.luma + 30);
    // The upper bound keeps the still clear of white, where a flash that is too strong would pass
    // for a good one and both ends would look alike.
    EXPECT_LT(still.luma, 220);
    EXPECT_NEAR(ends[0], ends[1], 20);
    EXPECT_GT(still.toneLux, before.toneLux + 15) << "toned like the dark";
    expect_the_old_preview();
}

/// Their frames take longer to read, and the flash with them.
TEST_F(Stills, AFlashIsShortAgainWhenStillsAtFullResolutionAreOff) {
    ASSERT_NO_FATAL_FAILURE(begin(0.2f));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_PREFLASH_PARAM_SET>(wide, {.value = {1, 1, 1, 1}}));
    // Counts from the first shot in the list to the still. The two results can agree only because
    // flash() starts its list of shots afresh.
    const auto frames_before_a_flash = [&] {
        EXPECT_TRUE(it.flash());
        return it.stills().at(0).frame - it.shots.front().frame;
    };
    const unsigned asked = frames_before_a_flash();
    ASSERT_TRUE(it.stream.wait_for_pictures(60));
    // Full resolution goes on and straight off again. What is tested is that the second flash
    // keeps nothing of the longer readout: its still may take 8,100 us at most.
    for (const std::uint16_t mode : {1, 0})
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_QUDRA_FULL_RES_CAPTURE_ENABLE>(wide, {.value = mode}));
    EXPECT_EQ(frames_before_a_flash(), asked) << "the pre-flash is the host's";
    EXPECT_LE(it.stills().at(0).microseconds, 8'100u);
    expect_the_old_preview();
}

TEST_P(StillsByConfiguration, FocusGoesOnBehindABurst) {
    it.stream.raw_buffers = 6;
    ASSERT_NO_FATAL_FAILURE(begin(3000, GetParam()));
    ASSERT_TRUE(it.bracket() && it.stream.wait_for_pictures(5));
    // The bracket is complete here, so its hold on the lens must be gone, in either configuration.
    EXPECT_EQ(
        camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property::focus_hold})->value, 0u);
    EXPECT_TRUE(it.stream.stop());
}

TEST_F(Stills, AFlashWhosePhotographIsLostWithTheLinkBeginsAnew) {
    ASSERT_NO_FATAL_FAILURE(begin(0.2f));
    // Each round cuts the link at another point: as soon as the flash is armed, somewhat later,
    // and somewhat later again with slow sync on.
    for (const auto& [slowSync, later] : {std::pair(false, 0u), {false, 40}, {true, 40}}) {
        SCOPED_TRACE(testing::Message() << slowSync << " " << later);
        it.shots.clear();
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_SET>(wide, {.value = slowSync}) &&
            camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}));
        // Waiting for the strobe to be armed ties the cut to the photograph itself. A fixed time
        // from the order would also cover the measuring before it and could hit the wrong phase.
        while (system.cameras.flash(0).armed().cool == 0)
            pass(1);
        pass(later);
        system.board.link_receiver().cut_lanes = 0xFF;
        pass(50);
        system.board.link_receiver().cut_lanes = 0;
        ASSERT_TRUE(it.stream.wait_for_pictures(60));
        // Exactly one still: the lost photograph is made up for, and it isn't delivered twice. Its
        // brightness shows that the repeated one had its flash, too.
        ASSERT_EQ(it.stills().size(), 1u);
        EXPECT_GT(it.stills()[0].luma, before.luma + 30);
        EXPECT_NEAR(it.shots.back().exposure() / before.exposure(), 1, 0.1);
    }
    expect_the_old_preview();
}

TEST_F(Stills, AFlashAndABracketDontMeet) {
    it.stream.raw_buffers = 6;
    ASSERT_NO_FATAL_FAILURE(begin(20));
    // Both orders are stored as std::function because every lambda has a type of its own, and the
    // table below swaps their places.
    const std::function<bool()> flash = [&] {
        return bool(
            camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}));
    };
    const std::function<bool()> bracket = [&] {
        return camera.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(wide,
                                                              {.mode = AE_BRACKET_MODE_AUTO}) &&
               camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                   wide, {.count = 3, .values = {-256, 0, 256}});
    };
    // Whichever comes first wins and completes: the bracket with 4 stills, three and the frame
    // ahead, or the flash with 1. The refused order must add none.
    for (const auto& [first, second, stills] :
         {std::tuple(bracket, flash, 4u), {flash, bracket, 1}}) {
        it.shots.clear();
        EXPECT_TRUE(first());
        EXPECT_FALSE(second());
        ASSERT_TRUE(it.stream.wait_for_pictures(45));
        EXPECT_EQ(it.stills().size(), stills);
    }
    expect_the_old_preview();
}

TEST_F(Stills, ARefusedBracketLeavesItsFocusWindowToNoOther) {
    it.stream.raw_buffers = 6;
    ASSERT_NO_FATAL_FAILURE(begin(20));
    const int usual = it.shots.back().focusWindow.width;
    sCIspCmdChAEBracketingManualSet plan = {.count = 3, .times = {1000, 1000, 1000}};
    // Fills in the gains on each call because the plan is zeroed further down. It returns 0 when
    // no still came, so a burst that was refused by mistake fails the comparison with 100.
    const auto width_under_it = [&] {
        it.shots.clear();
        std::ranges::fill(plan.gains, std::uint16_t{256});
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(wide, plan) &&
                    it.stream.wait_for_pictures(30));
        const auto stills = it.stills();
        return stills.empty() ? 0 : stills.back().focusWindow.width;
    };
    plan.afWindowCnt = 1;
    plan.afWindows[0] = {0, {600, 600, 100, 100}};
    EXPECT_NEAR(width_under_it(), 100, 10);
    plan.afWindows[0].rect = {600, 900, 100, 101}; // a host rounds each by itself
    EXPECT_NEAR(width_under_it(), 100, 10);
    std::ranges::fill(plan.gains, std::uint16_t{}); // nothing can be exposed without
    // Asked directly and not through width_under_it(), which would put the gains back. The plan
    // still has its window here, and this refused order is the one that might leave it behind.
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(wide, plan));
    plan.afWindowCnt = 0;
    // Only the count is cleared, while the rectangle stays in the plan. The usual width therefore
    // shows that the count decides and that the refused order's window was not kept.
    EXPECT_EQ(width_under_it(), usual);
    EXPECT_TRUE(it.stream.stop());
}

struct SteadiedStills : Stills {
    void SetUp() override {
        // The actuator has to be fitted before the base class sets up the camera.
        system.cameras.fit(wide, chip::actuators::ad5844);
        Stills::SetUp();
    }
};

/// For a burst the stabiliser holds the lens in a way that a video would shake with.
TEST_F(SteadiedStills, ABurstThatDoesNotEndLeavesTheStabilisersMode) {
    it.stream.raw_buffers = 6;
    ASSERT_NO_FATAL_FAILURE(begin(20));
    // A failed answer becomes LC_OIS_MODE_TOT, which is neither of the modes expected below, so it
    // can't pass for one of them.
    const auto mode = [&] {
        const auto answer = camera.ask<CISP_CMD_CH_OIS_RUN_MODE_GET>(wide);
        return answer ? answer->value : LC_OIS_MODE_TOT;
    };
    const auto bracket = [&] {
        return bool(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
            wide, {.count = 3, .values = {-256, 0, 256}}));
    };
    // The test goes through three ways out of a burst: it completes, it is refused beside a flash,
    // or the stream stops under it. Each must end in the video mode chosen here.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_OIS_RUN_MODE_SET>(wide, {.value = LC_OIS_MODE_VIDEO}));
    ASSERT_TRUE(bracket());
    EXPECT_EQ(mode(), LC_OIS_MODE_STILL);
    ASSERT_TRUE(it.stream.wait_for_pictures(20));
    EXPECT_EQ(mode(), LC_OIS_MODE_VIDEO);

    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}));
    EXPECT_FALSE(bracket()); // beside a flash
    EXPECT_EQ(mode(), LC_OIS_MODE_VIDEO);
    ASSERT_TRUE(it.stream.wait_for_pictures(45));

    // The stream stops right behind the order, before the burst can finish, so it is the stop that
    // has to put the mode back.
    ASSERT_TRUE(bracket());
    EXPECT_TRUE(it.stream.stop());
    EXPECT_EQ(mode(), LC_OIS_MODE_VIDEO);
}

TEST_F(Stills, BehindAFlashALockHasTheExposureThatTheHostHasSet) {
    ASSERT_NO_FATAL_FAILURE(begin(20));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(wide, {.time = 2000, .analogGain = 512}));
    ASSERT_TRUE(it.stream.wait_for_pictures(8));
    // The host's own exposure becomes the reference. A time of 2000 with a gain of 512, where 256
    // is once, makes 2000 x 2 = 4000. The flash must return to this and not to what automatic
    // exposure would choose.
    before = it.shots.back();
    EXPECT_NEAR(before.exposure(), 4000, 80);
    EXPECT_TRUE(it.flash());
    expect_the_old_preview();
}

TEST_F(Stills, ABiasUnderALockIsInForceBehindTheFlashThatFollowsOrMeetsIt) {
    ASSERT_NO_FATAL_FAILURE(begin(300));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    // Unlike the values of a bracket, which count in stops, a bias is a plain factor with 256 as
    // once: 512 doubles the exposure and 256 restores it.
    const auto bias = [&](std::uint16_t value) {
        return bool(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = value}));
    };
    ASSERT_TRUE(bias(512) && it.flash() && it.stream.wait_for_pictures(8));
    EXPECT_NEAR(it.shots.back().exposure() / before.exposure(), 2, 0.1);
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}));
    // This bias arrives while the flash is under way. It has to be remembered until the flash is
    // over, and as 256 is once, the exposure then equals the one from before the first bias.
    ASSERT_TRUE(it.stream.wait_for_pictures(8) && bias(256) && it.stream.wait_for_pictures(45));
    expect_the_old_preview();
}

TEST_F(Stills, ALockDuringAFlashHoldsThePreviewsExposure) {
    ASSERT_NO_FATAL_FAILURE(begin(20));
    for (const unsigned pictures : {8, 14, 20}) { // before, between and under its lights
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}));
        ASSERT_TRUE(it.stream.wait_for_pictures(pictures));
        // While a flash is measuring or firing, the exposure in force is the flash's own. A lock
        // that froze that one would leave the preview wrong afterwards.
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide)) << pictures;
        ASSERT_TRUE(it.stream.wait_for_pictures(45));
        EXPECT_NEAR(it.shots.back().exposure() / before.exposure(), 1, 0.1) << pictures;
        // Undoes the lock, so that the next round begins with automatic exposure again.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(wide));
        ASSERT_TRUE(it.stream.wait_for_pictures(10));
    }
    EXPECT_TRUE(it.stream.stop());
}

TEST_F(Stills, ASecondOrderOrAPreparationLeavesAFlashAsItIs) {
    ASSERT_NO_FATAL_FAILURE(begin(20));
    // The bias doubles automatic exposure. The manual flash below must come out at 10,000 all the
    // same, so a still that took the bias in would be noticed.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 512}) &&
                it.stream.wait_for_pictures(10));
    sCIspCmdChAEStrobeParamSet flash = {
        .header = {.dest = {.chBitMask = 0b11, .group = 1}}, // though the other one is off
        .delay = 40,
        .manual = 1,
        .time = 5000,
        .analogGain = 512,
        .maxLoad = 0x10000};
    const auto fires = [&] {
        return bool(camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, flash));
    };
    for (const unsigned later : {0, 1, 2, 3, 5}) {
        it.shots.clear();
        flash.manual = 1;
        ASSERT_TRUE(fires() && it.stream.wait_for_pictures(later));
        const std::size_t before = it.shots.size();
        // The second order differs from the first in this field alone. If it reached the flash
        // under way in spite of being refused, the still would no longer have the manual exposure.
        flash.manual = 0;
        EXPECT_FALSE(fires());
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_COMMAND_CAPTURE_PREPARE>(wide, {.type = 1}));
        // Counts the pictures that came while the two orders were being answered: neither may keep
        // the host waiting for the whole flash.
        EXPECT_LT(it.shots.size() - before, 30u) << later;
        ASSERT_TRUE(it.stream.wait_for_pictures(45));
        ASSERT_EQ(it.stills().size(), 1u) << later;
        // The manual settings are 5000 at a gain of 512 / 256 = 2, which makes 10,000.
        EXPECT_NEAR(it.stills()[0].exposure(), 10'000, 200) << later;
    }
    EXPECT_TRUE(it.stream.stop());
}

TEST_F(Stills, AFlashMeasuresTheRoomAgainWhenItsPreparationIsOld) {
    ASSERT_NO_FATAL_FAILURE(begin(5));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_COMMAND_CAPTURE_PREPARE>(wide, {.type = 1}));
    system.board.scene().light.lux = 500;
    // The room becomes a hundred times brighter after the preparation, and 220 pictures pass so
    // that it grows old. A flash that still relied on it would be set for 5 lux.
    ASSERT_TRUE(it.stream.wait_for_pictures(220));
    ASSERT_TRUE(it.flash());
    const double luma = it.stills().at(0).luma;
    // The second flash, fired soon after in the same light, is the reference: the first must look
    // the same within 10.
    ASSERT_TRUE(it.stream.wait_for_pictures(10) && it.flash());
    EXPECT_NEAR(it.stills().at(0).luma, luma, 10);
}

TEST_F(Stills, AFlashThatNobodyWouldMeasureIsRefused) {
    ASSERT_NO_FATAL_FAILURE(begin(0.2f));
    const auto fires = [&] {
        return bool(
            camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}));
    };
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AWB_STOP>(wide));
    EXPECT_FALSE(fires());
    // White balance runs again before exposure control stops, so that each refusal has just one
    // cause.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AWB_START>(wide) && camera.ask<CISP_CMD_CH_AE_STOP>(wide));
    EXPECT_FALSE(fires());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_START>(wide));
    EXPECT_TRUE(it.flash() && it.stream.stop());
}

TEST_F(Stills, AFlashGoesOutWhenNobodyMeasuresItsLightAnyMore) {
    ASSERT_NO_FATAL_FAILURE(begin(0.2f));
    // Adds the cool and the warm light, as either may be the one that is on.
    const auto shines = [&] {
        const auto torch = system.cameras.flash(0).torch();
        return torch.cool + torch.warm > 0;
    };
    const std::function<bool()> stops[] = {
        [&] { return bool(camera.ask<CISP_CMD_CH_AE_STOP>(wide)); },
        [&] { return bool(camera.ask<CISP_CMD_CH_AWB_STOP>(wide)); }};
    for (const auto& stop : stops) {
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide, {.delay = 40, .maxLoad = 0x10000}));
        // By now the flash is in its measuring phase and its steady light is on, which the check
        // confirms before one of the two controls is stopped.
        pass(150);
        EXPECT_TRUE(shines());
        EXPECT_TRUE(stop());
        pass(50);
        EXPECT_FALSE(shines());
        // Starts both controls, whichever of them was stopped, so the same lines serve both
        // rounds.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_START>(wide) &&
                    camera.ask<CISP_CMD_CH_AWB_START>(wide) && it.stream.wait_for_pictures(20));
    }

    // One that waits for the strobe's rest doesn't begin, and holds up no burst.
    for (const auto& stop : stops) {
        ASSERT_TRUE(it.flash() && camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
                                      wide, {.delay = 40, .maxLoad = 0x10000}));
        EXPECT_TRUE(stop());
        // Looks ten times at intervals rather than once at the end, so that a light which comes on
        // briefly is caught as well.
        for (int i = 0; i < 10; ++i, pass(50))
            EXPECT_FALSE(shines());
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_START>(wide) &&
                    camera.ask<CISP_CMD_CH_AWB_START>(wide) && it.stream.wait_for_pictures(20));
        EXPECT_TRUE(it.bracket());
    }
    EXPECT_TRUE(it.flash() && it.stream.stop());
}

TEST_F(Stills, ABurstWithoutAutomaticExposureIsRefused) {
    constexpr sCIspCmdChAEBracketingParamsSet burst = {.count = 3, .values = {-256, 0, 256}};
    ASSERT_NO_FATAL_FAILURE(begin(300));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STOP>(wide));
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, burst));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_START>(wide) && it.stream.wait_for_pictures(20));
    // The refused burst must not have been kept for later: no still appears once exposure control
    // is back.
    EXPECT_EQ(it.stills().size(), 0u);
    EXPECT_TRUE(it.bracket() && it.stream.stop());
}

TEST_F(Stills, ABurstComesThoughItsHistoryHasTooFewFrames) {
    sCIspCmdChAEBracketingParamsSet burst = {
        .count = 3, .values = {-256, 0, 256}, .historyEnable = 1};
    burst.history.frames = 8;
    ASSERT_NO_FATAL_FAILURE(begin(300));
    it.shots.clear();
    // The order reports failure because the history can't supply what it asks for, yet the burst
    // itself is made. A host can't take this answer to mean that no pictures will come.
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, burst));
    ASSERT_TRUE(it.stream.wait_for_pictures(20));
    // Three exposures and the frame ahead of them, with nothing from the history. The accepted
    // order without history frames gives the same number.
    EXPECT_EQ(it.stills().size(), 4u);
    it.shots.clear();
    burst.history.frames = 0;
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, burst));
    ASSERT_TRUE(it.stream.wait_for_pictures(20));
    EXPECT_EQ(it.stills().size(), 4u);
    EXPECT_TRUE(it.stream.stop());
}

TEST_F(Stills, AFlashDoesntNeedLocalToneMapping) {
    ASSERT_NO_FATAL_FAILURE(begin(0.2f));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_LTM_STOP>(wide));
    // Flashes twice, since the first might leave something behind for the second to wait on.
    EXPECT_TRUE(it.flash() && it.flash());
    EXPECT_LE(it.shots.back().frame, it.stills().at(0).frame + 2); // it doesn't wait for tables
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_LTM_START>(wide));
    EXPECT_TRUE(it.flash() && it.stream.stop());
}

/// Local tone mapping makes no tables without one for shading.
TEST_F(Stills, AFlashDoesntNeedAShadingTable) {
    system.board.scene().light.lux = 0.2f;
    // Starts the stream by hand instead of through begin(), so that local tone mapping can be
    // switched on alone, with no command that starts shading.
    ASSERT_TRUE(camera.start(1 << wide) && it.stream.configure(binned, 528, 378) &&
                it.stream.set_output(it.stream.still, 528, 378) && it.stream.start(14) &&
                camera.ask<CISP_CMD_CH_LTM_START>(wide) && it.stream.wait_for_pictures(10));
    EXPECT_TRUE(it.flash());
    EXPECT_LE(it.shots.back().frame, it.stills().at(0).frame + 2);
    EXPECT_TRUE(it.stream.stop());
}

TEST_F(Stills, AFlashThatFocusesFirstAndRemovesRedEyesGivesTwo) {
    ASSERT_NO_FATAL_FAILURE(begin(0.2f));
    ASSERT_TRUE(it.flash(true, true));
    const auto stills = it.stills();
    // Both stills come from one exposure, so they share a frame number. The second is the one with
    // red eyes removed, marked by output 2, and must otherwise be as bright as the first.
    EXPECT_EQ(stills[0].frame, stills[1].frame);
    EXPECT_EQ(stills[1].flashOutput, 2);
    EXPECT_GT(stills[1].luma, before.luma + 30);
    EXPECT_NEAR(stills[1].luma, stills[0].luma, 10);
    expect_the_old_preview();
}

/// There frames are taken half a stop darker, for their highlights.
TEST_F(Stills, AFlashInTheSunIsAsBrightAsInTheShade) {
    ASSERT_NO_FATAL_FAILURE(begin(3000));
    ASSERT_TRUE(it.flash());
    const unsigned in_the_shade = it.stills()[0].luma;
    system.board.scene().light.lux = 15000;
    // The 60 pictures let exposure settle in the stronger light, so that the flash starts from a
    // steady preview.
    ASSERT_TRUE(it.stream.wait_for_pictures(60) && it.flash());
    EXPECT_NEAR(it.stills()[0].luma, in_the_shade, 8);
    EXPECT_TRUE(it.stream.stop());
}

/// Its host has hung, and holds them all.
TEST_F(Stills, APhotographWithoutABufferIsRefused) {
    constexpr std::uint64_t a_while = 300 * 24'000;
    ASSERT_NO_FATAL_FAILURE(begin(300));
    // Lets 300 ms pass, at 24,000 ticks each, without handling any picture. Thus no buffer goes
    // back to the camera, and none is left for the photograph.
    for (const std::uint64_t end = machine.now() + a_while; machine.now() < end;)
        machine.pause();
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(wide, {.retain = 1, .mode = 2}));
    // Waiting for pictures handles those that have piled up and returns their buffers, after which
    // the same order is accepted.
    EXPECT_TRUE(it.stream.wait_for_pictures(10));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(wide, {.retain = 1, .mode = 2}));
    EXPECT_TRUE(it.stream.wait_for_pictures(10) && it.stream.stop());
}

struct StillsOfTwoExposures : Stills {
    // Fits the sensor in the constructor, so that it is there before SetUp starts anything.
    StillsOfTwoExposures() {
        using namespace chip::calibration;
        Module module = measured_module(Position::wide, system.board.scene().optics[wide]);
        system.cameras.fit(wide, chip::imx414, {.nvm = imx414_image(module)});
    }
};

/// Their shading table is normalised: it takes a gain out of the picture and of what is measured.
TEST_F(StillsOfTwoExposures, AreAsBrightAsTheirPreviewAndExposedAsThoseOfOne) {
    constexpr std::uint32_t one_exposure = 0, two_exposures = 4;
    ASSERT_NO_FATAL_FAILURE(begin(300, one_exposure));
    // The same scene is streamed again with two exposures. Comparing with before thus compares the
    // two configurations and not two scenes.
    ASSERT_TRUE(it.stream.stop() && it.start(two_exposures, 528, 378) &&
                it.stream.wait_for_pictures(20));
    const auto preview = it.shots.back();
    EXPECT_NEAR(preview.exposure() / before.exposure(), 1, 0.1);
    ASSERT_TRUE(it.stream.take_still());
    EXPECT_NEAR(it.stills().back().luma, preview.luma, 3);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_COLOR_LSC_STOP>(wide) && it.stream.wait_for_pictures(10));
    // Local tones lift the corners, which are dark now.
    EXPECT_NEAR(it.shots.back().luma, preview.luma, 30) << "without the table";
    EXPECT_TRUE(it.stream.stop());
}

/// White balance leaves room for the highlights that come from the second exposure.
TEST_F(StillsOfTwoExposures, AreAsBrightAsThoseOfOneWithAndWithoutLocalTones) {
    constexpr std::uint32_t one_exposure = 0, two_exposures = 4;
    chip::PreviewStream& stream = it.stream;
    system.board.scene().surfaces = chip::subjects::grey_card();
    system.board.scene().light.lux = 250;
    ASSERT_TRUE(camera.start(1 << wide));
    for (const bool local : {false, true}) {
        SCOPED_TRACE(local ? "with" : "without");
        // Shading and local tones are started only for the second round, and their adaptation is
        // stopped.
        ASSERT_TRUE(!local || (chip::start_shading_and_tones(camera, wide) &&
                               camera.ask<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_STOP>(wide)));
        unsigned luma = 0;
        // One exposure has to come first: its preview sets luma, against which the one with two
        // exposures is then measured. In the first pass the comparison is with itself.
        for (const std::uint32_t configuration : {one_exposure, two_exposures}) {
            ASSERT_TRUE(stream.configure(configuration, 528, 378) &&
                        stream.set_output(stream.still, 528, 378) && stream.start() &&
                        stream.wait_for_pictures(20));
            const unsigned preview = it.shots.back().luma;
            ASSERT_TRUE(stream.take_still());
            EXPECT_NEAR(it.stills().back().luma, preview, 3);
            if (configuration == one_exposure) luma = preview;
            EXPECT_NEAR(preview, luma, 10);
            EXPECT_TRUE(stream.stop());
        }
    }
}

/// The history has frames whose previews were made before.
TEST_F(StillsOfTwoExposures, RecoverHighlightsAlsoWherePreviewsDont) {
    constexpr std::uint32_t two_exposures = 5;
    chip::PreviewStream& stream = it.stream;
    // Starting from -1 tells a picture that never came from one that reported 0. The handler
    // doesn't pass pictures on, so it.shots stays out of use in this test.
    std::array<int, 2> recovered = {-1, -1}; // in a preview and in a still
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        recovered[picture.output == stream.still] =
            block.section<sCIspMetaDataSharedSifr>()->active;
    };
    ASSERT_TRUE(camera.start(1 << wide) && stream.configure(two_exposures, 848, 480) &&
                stream.set_output(stream.still, 848, 480) &&
                camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                    wide, {.section = CISP_META_DATA_SIFR, .enable = 1}) &&
                camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide, {.depth = 2}) &&
                stream.start() && stream.wait_for_pictures(12) && stream.take_still());
    EXPECT_THAT(recovered, testing::ElementsAre(1, 1));
    // Switches the recovery off for previews alone. The still must report 1 all the same, although
    // the history it is taken from holds frames whose previews went without.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_HR_ENABLE>(wide, {.first = 0, .second = 0}) &&
                stream.wait_for_pictures(6) && stream.take_still());
    EXPECT_THAT(recovered, testing::ElementsAre(0, 1));
    EXPECT_TRUE(stream.stop());
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("doesn't fit")))
        << "their raw frames, and so their maps of hues, have the rows of both";
}

/// However little light the second got: tone mapping makes up for it.
TEST_F(StillsOfTwoExposures, AreBothAsBrightAsThePreviewInABurst) {
    constexpr std::uint32_t two_exposures = 4;
    ASSERT_NO_FATAL_FAILURE(begin(3000, two_exposures));
    ASSERT_TRUE(it.stream.wait_for_pictures(20));
    const unsigned preview = it.shots.back().luma;
    it.shots.clear();
    sCIspCmdChUnifiedBracketingParamsSet burst = {.count = 1};
    // Asks for both exposures of a frame as separate pictures, so a burst of one gives two stills
    // besides the frame ahead of it.
    burst.frames[0].frameTag = CISP_CAPTURE_FRAME_BOTH;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET>(wide, burst) &&
                it.stream.wait_for_pictures(12));
    ASSERT_EQ(it.stills().size(), 3); // the first is from before it
    for (const auto& still : it.stills())
        EXPECT_NEAR(still.luma, preview, 10);
    EXPECT_TRUE(it.stream.stop());
}

/// Few buffers have room for both exposures.
TEST_F(StillsOfTwoExposures, NeedTheSecondInMemoryThoughPreviewsGoWithout) {
    constexpr std::uint32_t two_exposures = 4, mode_of_second = 3;
    chip::PreviewStream& stream = it.stream;
    system.board.scene().surfaces = chip::subjects::wall(0.7f);
    system.board.scene().light.lux = 3000;
    ASSERT_TRUE(camera.start(1 << wide));
    // In the first round only stills use the second exposure, in the other previews do, too.
    // Speed, the refusal and the burst must come out alike.
    for (const bool only_stills : {true, false}) {
        SCOPED_TRACE(only_stills);
        ASSERT_TRUE(stream.configure(two_exposures, 848, 480) &&
                    stream.set_output(stream.still, 848, 480));
        if (only_stills) {
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_CONTROL>(
                wide, {.first = mode_of_second, .second = 1}));
        }
        ASSERT_TRUE(stream.start() && stream.wait_for_pictures(20));
        const std::uint64_t begin = machine.now();
        ASSERT_TRUE(stream.wait_for_pictures(20));
        // Twenty pictures get the time of 22 frames at 34 ms, which is 748 ms. This leaves room
        // for two late frames but not for a stream that drops to half its speed.
        EXPECT_LT(machine.now() - begin, 24'000 * 22 * 34);
        // Their buffers are made for one mode.
        EXPECT_FALSE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(
            wide, {.property = property::sifr_mode, .value = !only_stills}));
        // A burst is faster than its stills are made.
        sCIspCmdChUnifiedBracketingParamsSet burst;
        burst.count = 3;
        for (int i = 0; i < burst.count; ++i)
            burst.frames[i].frameTag = CISP_CAPTURE_FRAME_BOTH;
        it.shots.clear();
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET>(wide, burst) &&
                    stream.wait_for_pictures(20));
        // Three frames with two exposures each and the one ahead make 1 + 2 x 3 = 7. None may be
        // lost, though they are taken faster than they can be finished.
        EXPECT_EQ(it.stills().size(), 1u + 2 * burst.count); // the first is from before it
        EXPECT_TRUE(stream.take_still() && stream.stop());
    }
}

} // namespace
} // namespace camera::test
