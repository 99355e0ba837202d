/*
 * Runs the infrared variant of the exposure loop against a simulated scene and checks exposure
 * times, projector patterns and bursts. A fixture sets the limits that the tests count on: 16.666
 * ms in general and 12 ms under the projector's light. Tests either let the loop run frame by
 * frame or ask for a burst, then read the shared `result` and `host`. Exposures are counted in
 * pixel clocks, 792 to a microsecond, and frame sizes in lines of 4128 clocks. Scene, core and
 * burst parameters keep their state within a test, so the order of its steps matters.
 */
#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

namespace aaa::test {
namespace {

/// At 10 ms the scene meters 96, twice the target.
struct Infrared : testing::Test, Rig<CAEAFEIR> {
    Infrared() : Rig(1455) {
        core.SetMaxIntegrationTime(16'666);
        scene.meta.channel = 3;
        scene.meta.irExposureLimitUs = 12'000;
    }
    std::vector<u32> Strobes() const {
        // Takes as many entries as the result has frames, so that a comparison with a list also
        // checks the frame count.
        return {result.ir.irStrobe, result.ir.irStrobe + result.bracketFrameCount};
    }
    // Sets only mode and count. Everything else in `params` stays from earlier calls in the same
    // test, which lets a test build up a plan step by step. Returns false when the core refuses
    // the plan.
    bool Bracket(u32 mode, u8 count) {
        params.plan.mode = mode;
        params.plan.count = count;
        Intake();
        return core.GetMetaDataBracketing(Batch(0, count), params, {}, {});
    }
    sAEBracketingParams params = {};
};

TEST_F(Infrared, FollowsTheFaceAtOnceButNeverBelowTheShortestTime) {
    core.PropertyWrite(AE_PROPERTY_MODE, 5);
    scene.Paint(0, 0, 16, 16, chip::grey(0.05f));
    scene.Paint(4, 6, 8, 8, chip::grey(1));
    const sCIspFDProcFaceDescr face[] = {scene.Face(4, 6, 8, 8)};
    SetFaces(face, 401);
    scene.Header().histEnable = 0;
    scene.Header().numTilesX = scene.Header().numTilesY = 8; // the host's choice
    Frame();
    // The face meters 96 at 10 ms and the target is half of that, so one frame is enough to arrive
    // at 5 ms. The dark surroundings must not pull the time up.
    EXPECT_EQ(core.Law().irFaceBrightness, 96);
    EXPECT_NEAR(milliseconds(result.exposure), 5, 0.001);
    EXPECT_EQ(result.updateFlags, 0x45e);
    EXPECT_EQ(result.aeMode, AE_UPDATE_IR_EXPOSURE);
    EXPECT_EQ(host.irValueB, 4u);
    EXPECT_EQ(s32(host.fdExposureDebug[4]), -1);
    bool stable, over, under;
    core.GetStability(stable, over, under);
    EXPECT_FALSE(stable || over || under) << "the dark around the face is no limit";
    // Eight times the light would ask for 5 / 8 = 0.625 ms, but the time stops at the shortest
    // one, 1.8 ms.
    scene.lux *= 8;
    Frames(8);
    EXPECT_NEAR(milliseconds(scene.meta.ae.exposure), 1.8, 0.001);
}

TEST_F(Infrared, AHeldExposureIsThatOfFramesWithoutATimeOfTheirOwn) {
    Frame(true); // twice as bright as the target
    ASSERT_TRUE(Bracket(10, 1));
    // Solving for the target would halve the time to 5 ms. That it stays at 10 ms shows that the
    // held exposure was taken over.
    EXPECT_NEAR(milliseconds(result.pair.masterFrames[0].exposure), 10, 0.01);
}

TEST_F(Infrared, WhatIsHeldMayChangeBetweenTwoBursts) {
    scene.meta.ae.strobePattern = 3;
    core.HoldSet(true);
    core.PropertyWrite(AE_PROPERTY_MODE, 4);
    ASSERT_TRUE(Bracket(11, 2));
    core.PropertyWrite(AE_PROPERTY_MODE, 0);
    // Halves the 10 ms of the current frame. The second burst must start from these 5 ms and not
    // from what the first one had held.
    scene.meta.ae.exposure /= 2;
    ASSERT_TRUE(Bracket(10, 1));
    EXPECT_NEAR(milliseconds(result.pair.masterFrames[0].exposure), 5, 0.01);
}

/// A projector gives no pulse that is longer than it was asked for.
TEST_F(Infrared, AnExposureByHandGoesOnWithTheLightThatMayLastAsLong) {
    const SensorConfigParams sensor = {60 << 8, 10 << 8, SmallScene::line_length,
                                       SmallScene::frame_lines, SmallScene::pixel_clock};
    // The fixture allows 12,000 us under the light, so 8000 may be lit and 13,000 may not. Modes 3
    // and 5 keep the light of the current frame, modes 2 and 0 drop it, and a dark frame stays
    // dark.
    for (const auto& [mode, pattern, time, isLit] : {std::tuple{3u, 3, 8000u, true},
                                                     {3, 3, 13'000, false},
                                                     {5, 3, 8000, true},
                                                     {5, 0, 8000, false},
                                                     {2, 3, 8000, false},
                                                     {0, 3, 8000, false}}) {
        core.PropertyWrite(AE_PROPERTY_MODE, mode);
        scene.meta.ae.strobePattern = u16(pattern);
        Intake();
        CAEManualExposureGainSet manual = {time, 256, 256, 256, 0, 0};
        core.GetMetaDataExpManual(scene.meta, result, manual, &host, sensor);
        // A lit result needs both the request flag and the pattern; either alone does not count.
        EXPECT_EQ((result.updateFlags & AE_REQUEST_INFRARED) != 0 && result.ir.pattern == 3, isLit)
            << mode << ", " << pattern << ", " << time;
    }
}

TEST_F(Infrared, LitFramesKeepTheirDistanceAndTheirLimit) {
    core.SetVirtualFrameSize(scene.line_length, 1600, 3200, 0); // 120 frames a second
    core.PropertyWrite(AE_PROPERTY_MODE, 5);
    scene.meta.ae.strobePattern = 3;
    // The frame before was exposed for 2000 us, which is 2 ms.
    scene.meta.ae.exposure = 2000 * 792;
    scene.lux = 500;
    Frame();
    EXPECT_NEAR(milliseconds(result.exposure), 12, 0.001);
    // The distance between the starts of two exposures that both end with their frames: the
    // frame's length, less this exposure of 12 ms, plus the one before of 2 ms. For 16.5 ms
    // between starts the frame has to last 26.5 ms. Rounded up to whole lines of 5.2 us that is
    // 5085 lines or 26.504 ms, hence the narrow upper bound.
    const double gap = milliseconds(u64{result.vFrameSize} * 4128) - 12 + 2;
    EXPECT_THAT(gap, testing::AllOf(testing::Ge(16.5), testing::Le(16.51)));
    EXPECT_EQ(result.ir.pattern, 3u);

    // So does a sequence's first, and the others from each other, also behind a dark frame.
    const u32 lines = result.vFrameSize;
    for (const u32 before : {0, 3}) {
        scene.meta.ae.strobePattern = before;
        Intake();
        ASSERT_TRUE(core.SetProjectorRepeatSequence({1, 0, 0, {3}}, result, &host, scene.meta));
        // Between exposures of equal length the starts are exactly one frame apart, so here the
        // frame itself has to last 16.5 ms.
        EXPECT_NEAR(milliseconds(u64{result.pair.masterFrames[0].vFrameSize} * 4128), 16.505,
                    0.005);
    }
    // The sequence has frame sizes of its own and must leave that of the running stream alone.
    EXPECT_EQ(result.vFrameSize, lines);

    // So do the frames that repeat one result, though the one before it was exposed for longer.
    scene.meta.ae.exposure = 14'000 * 792;
    // The exposure was changed by hand, so the frame also gets the counter of the last setting
    // sent.
    scene.meta.ae.counter = sent;
    scene.lux = 300;
    scene.Retake();
    Iterate();
    EXPECT_NEAR(milliseconds(u64{result.vFrameSize} * 4128), 16.505, 0.005);

    // So do those that follow upon each other in a burst.
    std::fill_n(params.infrared.irStrobe, 3, 3);
    ASSERT_TRUE(Bracket(10, 3));
    // Leaves out the first frame, which follows the stream and not another frame of the burst.
    for (const EITUpdateParams& frame : std::span(result.pair.masterFrames + 1, 2))
        EXPECT_NEAR(milliseconds(u64{frame.vFrameSize} * 4128), 16.505, 0.005);
}

TEST_F(Infrared, TheHostsLongestTimeHoldsInAnyConfiguration) {
    core.SetMaxIntegrationTime(8000);
    // New sensor boundaries arrive after the host's limit and must not replace it.
    core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL, sensor_limits());
    EXPECT_EQ(core.Parts().limits.maxIntegrationTimeUs, 8000u);
}

TEST_F(Infrared, TheGainDoesNotWrapInTheDark) {
    exposure::irAEMetaData law;
    // The last frame already had 12,000 us at a gain of 16, which is 4096 in 256ths, the most
    // allowed. Metering only 3 calls for much more: sixteen times as much would be 65,536, which
    // 16 bits hold as 0. The limit therefore has to apply before the value is narrowed.
    law.irGainedExposure = 12'000 * 16;
    law.irMetered = 3;
    law.calculateNextSettings(5, 3, {1800, 16'666, 12'000, 4096});
    EXPECT_EQ(law.next.gain, 4096);
}

/// With as little gain as its modules have by default.
TEST_F(Infrared, SaysThatItIsTooDarkUnderTheLightAndWithout) {
    core.SetGainCap(256);
    scene.lux = 1;
    // The longest time depends on the light: 12 ms with it, the general limit of 16.67 ms without.
    for (const auto& [mode, pattern, longest] : {std::tuple{3u, 3, 12.0}, {2, 0, 16.67}}) {
        SCOPED_TRACE(mode);
        core.PropertyWrite(AE_PROPERTY_MODE, mode);
        scene.meta.ae.strobePattern = u16(pattern);
        for (int frame = 0; frame < 12; ++frame) {
            scene.Shoot();
            // Rounds the time down to pairs of lines, so that the frame reports up to 10.4 us less
            // than was asked for. The loop must still recognise that it has reached its limit, or
            // it would not report the scene as too dark.
            scene.meta.ae.exposure -= scene.meta.ae.exposure % (2 * scene.line_length);
            Iterate();
            Send();
        }
        EXPECT_NEAR(milliseconds(scene.meta.ae.exposure), longest, 0.02);
        bool stable, over, under;
        core.GetStability(stable, over, under);
        EXPECT_TRUE(!stable && !over && under);
        EXPECT_TRUE(host.gainCapped);
    }
}

TEST_F(Infrared, TheLightComesOnInTheDarkAndGoesOffInDaylight) {
    scene.lux = 1;
    Frames(4);
    EXPECT_EQ(scene.meta.ae.strobePattern, 3u);
    scene.lux = 9000;
    Frames(12);
    EXPECT_EQ(scene.meta.ae.strobePattern, 0u);
}

struct InfraredInTheDark : Infrared {
    /// How often the light changes. `flood` is as much of it as comes back from the subject.
    int changes(float room, float flood, int frames) {
        int count = 0;
        scene.lux = room;
        // Compares the pattern after each frame with the one before it, beginning with the pattern
        // found on entry. Turning off and on again counts as two.
        for (u32 before = scene.meta.ae.strobePattern; frames-- > 0;
             count += std::exchange(before, scene.meta.ae.strobePattern) != before) {
            // The frame is shot first, because only then is it known whether the projector was lit
            // for it. The light that comes back is set to match, and the frame is taken again with
            // it.
            scene.Shoot();
            scene.flash_lux = scene.meta.ae.strobePattern == 3 ? flood : 0;
            scene.Retake();
            Iterate();
            Send();
        }
        return count;
    }
};

/// Under the light alone it looks bright enough without.
TEST_F(InfraredInTheDark, TheLightStaysOnForANearSubject) {
    for (const float flood : {2000.f, 8000.f, 100'000.f}) { // from afar to very near
        SCOPED_TRACE(flood);
        // Coming on is one change and each try of the dark two, so two tries make 1 + 2 * 2 = 5.
        EXPECT_LE(changes(1, flood, 60), 6) << "it may try the dark twice";
        EXPECT_EQ(changes(1, flood, 60), 0);
        EXPECT_EQ(scene.meta.ae.strobePattern, 3u);
        EXPECT_EQ(changes(1, 1000, 30), 0) << "the subject has gone away";
        EXPECT_EQ(changes(20'000, 1000, 30), 1);
        EXPECT_EQ(scene.meta.ae.strobePattern, 0u) << "in daylight";
    }
}

/// Daylight is no brighter than the hand was under the light.
TEST_F(InfraredInTheDark, TheLightEndsInDaylightAlsoBehindAHandBeforeTheCamera) {
    for (const float daylight : {20'000.f, 100'000.f}) {
        SCOPED_TRACE(daylight);
        changes(1, 100'000, 60);
        ASSERT_EQ(scene.meta.ae.strobePattern, 3u);
        // The light is on at the start, so a single change means that it went off and stayed off.
        EXPECT_EQ(changes(daylight, 300, 320), 1);
        EXPECT_EQ(scene.meta.ae.strobePattern, 0u);
    }
    changes(1, 100'000, 60);
    // With two changes for each try, this allows at most three tries in 900 frames.
    EXPECT_LE(changes(1, 100'000, 900), 6) << "it seldom tries the dark";
}

TEST_F(Infrared, ADoubletIsAShortFrameAndALitOne) {
    scene.Shoot();
    core.SetBracketingConstraints(0, 0);
    // This burst runs only to leave its indices and end mark in the result, which the doublet
    // below must not inherit.
    ASSERT_TRUE(Bracket(11, 2));
    core.RestoreBracketingConstraints();
    core.PropertyWrite(AE_PROPERTY_MODE, 7);
    Frame();
    EXPECT_EQ(result.aeMode, AE_UPDATE_SEQUENCE);
    EXPECT_THAT(Strobes(), testing::ElementsAre(6, 3));
    EXPECT_NEAR(milliseconds(result.pair.masterFrames[0].exposure), 2.94, 0.001);
    EXPECT_EQ(result.pair.masterFrames[0].bracketMode, 18);
    EXPECT_EQ(result.pair.masterFrames[1].exposure, result.exposure);
    for (const EITUpdateParams& frame : std::span(result.pair.masterFrames, 2))
        EXPECT_TRUE(frame.bracketIndex == 0 && !frame.lastBracket) << "of the burst before";
}

TEST_F(Infrared, ADoubletThatABracketKeepsBackEndsWithItsMode) {
    core.PropertyWrite(AE_PROPERTY_MODE, 6);
    scene.Shoot();
    ASSERT_TRUE(Bracket(11, 2));
    core.PropertyWrite(AE_PROPERTY_MODE, 2);
    // The doublet has not been sent when the mode changes. The next result must still be sent, but
    // as a regular one.
    Frame();
    EXPECT_NE(result.updateFlags, 0);
    EXPECT_EQ(result.aeMode, AE_UPDATE_REGULAR) << "the projector would shine";
}

TEST_F(Infrared, PlansGiveTheirStrobes) {
    using testing::ElementsAre;
    Frame();
    core.initKVZAEParams(4000, 256, eStrobeType(3));
    core.StoreKVZAEParams(true);
    auto& plan = params.infrared;
    plan.strobeSelectA = 5;
    plan.strobeSelectB = 4;
    plan.probeMode = 2;
    // Only the first pair starts with its short frame, which gives 7, 3 below, while the other two
    // pairs begin with 3.
    plan.irPairShortFirst[0] = 1;
    plan.irPairParam[2] = 8;
    ASSERT_TRUE(Bracket(11, 6));
    EXPECT_THAT(Strobes(), ElementsAre(7, 3, 3, 6, 3, 4));
    EXPECT_THAT(std::vector(result.ir.irIndex, result.ir.irIndex + 6),
                ElementsAre(0, 0, 1, 1, 2, 2));
    // Replaces the strobe of the last pair: where the plan gave 4, the next burst has 5.
    core.PropertyWrite(AE_PROPERTY_IR_FORCE_TYPE_5, 1);
    // This mode puts one frame of its own before the six of the plan. The result has seven, and
    // the end mark moves to index 6.
    ASSERT_TRUE(Bracket(100, 6));
    EXPECT_THAT(Strobes(), ElementsAre(6, 7, 3, 3, 6, 3, 5));
    EXPECT_EQ(result.pair.masterFrames[0].bracketMode, 13);
    EXPECT_TRUE(result.pair.masterFrames[6].lastBracket &&
                !result.pair.masterFrames[5].lastBracket);
    ASSERT_TRUE(Bracket(12, 2));
    EXPECT_THAT(Strobes(), ElementsAre(3, 7));

    plan.irStrobe[0] = 3;
    plan.irStrobe[1] = 5;
    params.exposures.times[0] = 20'000;
    params.exposures.irFrameExtraUs[1] = 50'000;
    ASSERT_TRUE(Bracket(10, 2));
    // The plan asks for 20 ms, but a lit frame is cut to 12 ms. As 10 ms meter 96, that gives 96 *
    // 1.2 = 115 and not 192.
    EXPECT_NEAR(Play(result.pair.masterFrames[0]), 96 * 1.2, 1);
    // The 50 ms are added to the frame's own 2.94 ms, the same time as that of the doublet's short
    // frame.
    EXPECT_NEAR(milliseconds(result.pair.masterFrames[1].vFrameSize * 4128), 52.94, 0.01);
    plan.irFrameRecords[1].mode = 42;
    ASSERT_TRUE(Bracket(14, 2));
    // In this mode the record given at index 1 comes out at index 2.
    EXPECT_EQ(result.irFrameRecords[2].mode, 42u);
    EXPECT_EQ(result.pair.masterFrames[1].request, 0x25e);

    const sAEProjectorRepeatSequenceParams repeat = {2, 0, 0, {3, 6}};
    ASSERT_TRUE(core.SetProjectorRepeatSequence(repeat, result, &host, scene.meta));
    EXPECT_THAT(Strobes(), ElementsAre(3, 6));
    EXPECT_EQ(result.aeMode, AE_UPDATE_IR_REPEAT);
}

/// A projector that is asked for more goes out until the next stream.
TEST_F(Infrared, FloodsKeepTheirLimitThoughTheFrameBeforeWasDark) {
    core.PropertyWrite(AE_PROPERTY_MODE, 3);
    Frame();
    // 14 ms is allowed for a dark frame but above the 12 ms limit, so a burst that simply copied
    // it would be too long for the light.
    scene.meta.ae.exposure = 14'000 * 792;
    ASSERT_TRUE(Bracket(11, 2));
    ASSERT_THAT(Strobes(), testing::Contains(3u));
    for (const EITUpdateParams& frame : std::span(result.pair.masterFrames, 2))
        EXPECT_LE(milliseconds(frame.exposure), 12.001);

    scene.meta.irExposureLimitUs = 2500;
    core.PropertyWrite(AE_PROPERTY_MODE, 2);
    Intake();
    ASSERT_TRUE(core.SetProjectorRepeatSequence({2, 0, 0, {3, 0}}, result, &host, scene.meta));
    EXPECT_NEAR(milliseconds(result.pair.masterFrames[0].exposure), 2.5, 0.001);
    // The limit belongs to the light and not to the sequence, so the dark frame beside it may last
    // longer.
    EXPECT_GT(milliseconds(result.pair.masterFrames[1].exposure), 2.6) << "it has no light";
}

TEST_F(Infrared, RandomPairsComeInBothOrders) {
    params.infrared.probeMode = 1;
    Frame();
    int shortFirst = 0;
    for (int round = 0; round < 20; ++round) {
        scene.Shoot();
        ASSERT_TRUE(Bracket(11, 12));
        // Looks at the first frame of each pair; strobe 5 there means that the short one leads.
        for (int k = 0; k < 12; k += 2)
            shortFirst += result.ir.irStrobe[k] == 5;
    }
    // 20 rounds of 6 pairs are 120 draws, of which an even choice puts the short frame first in
    // about 60. The margin of 20 is more than three standard deviations of about 5.5.
    EXPECT_NEAR(shortFirst, 60, 20);
}

TEST_F(Infrared, APlanThatDoesNotFitGivesNoBatch) {
    Frame();
    // Mode 11 works in pairs and cannot split three frames. Mode 100 adds a frame of its own, so
    // 12 would become 13, a number that mode 10 is refused for as well.
    for (const auto& [mode, count] :
         {std::pair{11, 3}, {100, 12}, {12, 3}, {13, 2}, {10, 13}, {4, 1}}) {
        const Log log;
        EXPECT_FALSE(Bracket(mode, u8(count))) << mode;
        EXPECT_TRUE(log.has("ERR: "));
        // The sum of bits is zero only if all three are zero, so nothing of the earlier frame's
        // result may remain.
        EXPECT_EQ(result.updateFlags | result.bracketingCapture | result.bracketFrameCount, 0);
    }
}

} // namespace
} // namespace aaa::test
