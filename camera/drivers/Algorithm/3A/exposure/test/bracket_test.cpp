// Batches are played in the scene, in which the preview meters 200.

#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

namespace aaa::test {
namespace {

// The rig settles for twelve frames at 1,000 lux before each test, and the last of them is taken
// in again so that the record starts empty. At that light, 30,200 µs at a gain of 1 meter 200, or
// 151 µs a level, from which the levels of the explicit exposures below follow.
struct Brackets : testing::Test, Rig<> {
    Brackets() : Rig(1000) {
        // The partner's frames are played in the same scene as the camera's own, so a sensitivity
        // of 0.5 shows as half the level there: 100 beside 200.
        partner.sensitivity = 0.5f;
        Frames(12);
        Intake();
    }
    /// `usual` is what the frame of a step of 0 meters.
    void ExpectLevels(const EITUpdateParams* frames, std::vector<int> levels, int usual = 200) {
        // A fatal assertion leaves only this helper, not the test that called it. It stands first
        // because the loop reads as many frames as there are levels.
        ASSERT_TRUE(result.bracketingCapture);
        ASSERT_EQ(result.bracketFrameCount, levels.size());
        for (std::size_t k = 0; k < levels.size(); ++k) {
            EXPECT_NEAR(Play(frames[k]), levels[k], levels[k] * 0.04) << "frame " << k;
            EXPECT_EQ(frames[k].request & 0x5e, 0x5e);
            // The ratio is what brings a frame back to the usual level, in 256ths: a frame of 50
            // needs 1,024 and one of 800 needs 64 to come to 200.
            EXPECT_NEAR(levels[k] * int(frames[k].bracketRatio) / 256, usual, usual * 0.04);
            // A line has 4,128 clocks, and the exposure has to fit into the frame's lines.
            EXPECT_GE((frames[k].vFrameSize + 1) * u64{4128}, frames[k].exposure);
        }
    }
    SensorConfigParams own, partner;
    sAEBracketingParams params = {};
};

// Steps are in 256ths of a stop, so a level is the camera's usual one times 2 to the power of step
// / 256: -512 makes 50 of 200, and the partner's 256 makes 200 of its 100.
TEST_F(Brackets, EveryModeMeetsItsLevels) {
    using Levels = std::vector<int>;
    const struct {
        u32 mode;
        std::array<s16, 3> steps, partnerSteps;
        Levels own, partner;
    } cases[] = {
        {0, {-512, 0, 512}, {}, {50, 200, 800}, {}},
        {1, {256, -256, 0}, {}, {400, 100, 200}, {}},
        {2, {}, {}, {200, 200, 200}, {}},
        {3, {0, 1, 2}, {}, {200, 200, 200}, {}},
        {5, {-512, 0, 512}, {0, 256, 0}, {50, 200, 800}, {100, 200, 100}},
        {7, {}, {}, {200, 200, 200}, {100, 100, 100}},
        {8, {0, 1, 2}, {2, 0, 1}, {200, 200, 200}, {100, 100, 100}},
    };
    core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1); // which counts in bright light only
    for (const float lux : {1000, 20'000}) {
        scene.lux = lux;
        // The light is scaled after the 80 frames have run, while the exposure stays. If the
        // preview rested at 190, the light grows by 200 / 190, and the levels can be compared with
        // exactly 200.
        scene.lux *= 200.f / float(Frames(80)); // exposure rests near its target
        for (const auto& one : cases) {
            SCOPED_TRACE(testing::Message() << one.mode << " at " << lux);
            params.plan.mode = one.mode;
            params.plan.count = 3;
            // Both arrays are overwritten for each case, zeros included, so that no step of the
            // case before is left in `params`.
            std::ranges::copy(one.steps, params.exposures.evSteps);
            std::ranges::copy(one.partnerSteps, params.exposures.evStepsPartner);
            // Empties the record, so that a batch that writes nothing can't pass on the flags and
            // count of the one before.
            Intake();
            ASSERT_TRUE(core.GetMetaDataBracketing(Batch(0, 3), params, own, partner));
            ExpectLevels(result.pair.masterFrames, one.own);
            if (!one.partner.empty()) ExpectLevels(result.pair.slaveFrames, one.partner, 100);
            // Each frame also carries the ratio of its successor; the middle frame is checked
            // against the last.
            EXPECT_EQ(result.pair.masterFrames[1].nextBracketRatio,
                      result.pair.masterFrames[2].bracketRatio);
        }
    }
}

// The preview comes from the other camera here, so the plan's own exposure lands in the slave's
// frames and the partner's in the master's. 90,600 µs at a gain of 1 make 600 on the master, and
// 30,200 µs at a gain of 2 make 400 on the slave.
TEST_F(Brackets, ManualPairsBelongToTheirCameras) {
    params.plan = {AE_BRACKET_MODE_DUAL_MANUAL, 1, 0, 0, 0, 0, 0, 6};
    params.exposures.times[5] = 30'200;
    params.exposures.gains[5] = 512;
    params.exposures.exposuresPartner[5] = 90'600;
    params.exposures.gainsPartner[5] = 256;
    scene.meta.masterCamPreview = 0;
    // The plan's arrays are read at the index in the whole bracket, here 5, while the record is
    // filled from 0.
    ASSERT_TRUE(core.GetMetaDataBracketing(Batch(5, 6), params, own, partner));
    ExpectLevels(result.pair.masterFrames, {600});
    ExpectLevels(result.pair.slaveFrames, {400});
    const EITUpdateParams& frame = result.pair.slaveFrames[0];
    EXPECT_EQ(frame.vFrameSize, result.pair.masterFrames[0].vFrameSize);
    // 400 is one stop above the preview's 200, and a stop is 256.
    EXPECT_NEAR(frame.bracketEV, 256, 2);
    EXPECT_TRUE(frame.bracketIndex == 5 && frame.lastBracket && !frame.firstBracket);
}

TEST_F(Brackets, ALongFrameReachesTheTargetBeyondThePreview) {
    scene.lux = 10;
    const u32 preview = Frames(30);
    // The sensor's longest time and highest gain are used up at 10 lux, which leaves the preview
    // well below its target. Without that, a long frame would have nothing to make up for.
    EXPECT_LT(preview, 75u);
    params.plan.mode = AE_BRACKET_MODE_OIS;
    params.exposures.evSteps[0] = AE_BRACKET_FRAME_LONG;
    Intake();
    core.GetMetaDataBracketing(Batch(0, 1), params, own, partner);
    // The ratio refers to what the preview really meters, not to the target: with a preview of 70
    // it is about 90.
    ExpectLevels(result.pair.masterFrames, {200}, int(preview));
}

TEST_F(Brackets, AStabilisedPairsTeleCameraHasItsOwnShorterTimes) {
    scene.lux = 100;
    Frames(30);
    // Equal sensitivities rule out that the shorter time comes from the fixture's factor of 0.5.
    partner.sensitivity = 1;
    params.plan.mode = AE_BRACKET_MODE_DUAL_OIS;
    params.exposures.evSteps[0] = params.exposures.evStepsPartner[0] = 1;
    Intake();
    core.GetMetaDataBracketing(Batch(0, 1), params, own, partner);
    EXPECT_LT(result.pair.slaveFrames[0].exposure, result.pair.masterFrames[0].exposure);
}

TEST_F(Brackets, ConstraintsHoldOnlyForTheBracket) {
    const u32 longest = core.GetMaxIntegrationTime();
    // The limits are 17 ms and a gain of 3. Two whole bands of 60 Hz light, 16,667 µs, fit into 17
    // ms; times 3 that is 50,000 µs, which at 151 µs a level gives the 331 expected below.
    core.SetBracketingConstraints(17, 3 * 256);
    params.exposures.evSteps[0] = 3000;
    const auto batch = Batch(0, 1);
    core.GetMetaDataBracketing(batch, params, own, partner);
    ExpectLevels(result.pair.masterFrames, {331});
    // The record keeps the step that was asked for, although the constraints stop the frame far
    // short of it.
    EXPECT_EQ(result.pair.masterFrames[0].bracketEV, 3000);
    core.RestoreBracketingConstraints();
    EXPECT_EQ(core.GetMaxIntegrationTime(), longest);
    // These are the rig's own sensor limits again, 16 and 8 times 256.
    EXPECT_EQ(core.GetGainCap(), 4096u);
    EXPECT_EQ(core.GetMaxFrameRateGainLimit(), 2048u);

    core.GetMetaDataBracketing({1000, 0, 1, scene.meta, result}, params, own, partner);
    EXPECT_EQ(result.pair.masterFrames[0].bracketRatio, 1u); // tone mapping divides by it
    // The preview goes on as if there had been no bracket: neither the constraints nor the tiny
    // exposure above reached the loop.
    EXPECT_NEAR(Frames(5), 200, 2);
    // The limit may not exceed the gain cap of 4,096, so one more is refused.
    EXPECT_FALSE(core.SetMaxFrameRateGainLimit(4097));
}

TEST_F(Brackets, UnifiedPlansAndAnInfraredPartner) {
    sAEUnifiedBracketingParams plan = {};
    plan.mode = AE_BRACKET_MODE_UNIFIED;
    plan.frames[0] = {-256, 0, AE_UNIFIED_FRAME_PREVIEW_TABLE, 9, 0, 0};
    // Two stops down make 50 of 200, and the correction by 4 brings the frame back to 200.
    plan.frames[1] = {-512, 0, AE_UNIFIED_FRAME_STILL_TABLE, 0, 0, 0}; // corrected by 4
    const auto batch = Batch(0, 2);
    ASSERT_TRUE(core.GetMetaDataUnifiedBracketing(batch, plan, own, partner));
    ExpectLevels(result.pair.masterFrames, {100, 200});
    EXPECT_EQ(result.pair.masterFrames[0].frameTag, 9);

    plan.mode = AE_BRACKET_MODE_DUAL_UNIFIED;
    // Only the first camera's step is set, yet the partner's frame rises with it: 800 here and, at
    // half the sensitivity, 400 there. The ratio of 64 and the step of 512 are therefore the same
    // in both records.
    plan.frames[0].evStep = 512;
    plan.partnerFrames[1].infrared = 1;
    plan.partnerFrames[1].strobe = 6;
    ASSERT_TRUE(core.GetMetaDataUnifiedBracketing(batch, plan, own, partner));
    EXPECT_NEAR(Play(result.pair.masterFrames[0]), 800, 16);
    EXPECT_NEAR(Play(result.pair.slaveFrames[0]), 400, 8);
    for (const auto& frames : {result.pair.masterFrames, result.pair.slaveFrames}) {
        EXPECT_NEAR(frames[0].bracketRatio, 64, 1);
        EXPECT_NEAR(frames[0].bracketEV, 512, 2);
    }
    EXPECT_EQ(result.pair.slaveFrames[1].request, 0x45e);
    EXPECT_EQ(result.ir.irStrobe[1], 6u);

    params.plan.mode = AE_BRACKET_MODE_DUAL_HDR;
    params.exposures.evSteps[1] = -256;
    params.infrared.irStrobe[0] = 3;
    ASSERT_TRUE(core.GetMetaDataRGBIRBracketing(batch, params));
    ExpectLevels(result.pair.masterFrames, {200, 100});
    EXPECT_EQ(result.pair.slaveFrames[0].exposure, result.ir.irExposure);
    EXPECT_EQ(result.ir.irStrobe[0], 3u);
}

/// The preview's frames have no time for both exposures there, but a burst's get longer.
TEST_F(Brackets, ABurstInADimRoomHasTheSecondExposureThatItsPreviewLacks) {
    mains = 50 << 16;
    core.ExposureGainTableSet(0, eCAETableType(4), 0, nullptr, 2);
    // The shortest and longest frame are set alike, so the preview can't stretch its frames to
    // make room for a second exposure.
    core.SetVirtualFrameSize(SmallScene::line_length, SmallScene::frame_lines,
                             SmallScene::frame_lines, 0);
    scene.meta.isSifrOn = 1;
    scene.lux = 150;
    EXPECT_NEAR(Frames(40), 200, 8);
    // A precondition: if the preview had its second exposure already, the burst's would prove
    // nothing.
    ASSERT_FALSE(scene.meta.ae.sifrSkipRatio);
    sAEUnifiedBracketingParams plan = {};
    plan.mode = AE_BRACKET_MODE_UNIFIED;
    plan.frames[0] = {0, 0, AE_UNIFIED_FRAME_PREVIEW_TABLE, 0, 0, 0};
    Intake();
    ASSERT_TRUE(core.GetMetaDataUnifiedBracketing(Batch(0, 1), plan, own, partner));
    ExpectLevels(result.pair.masterFrames, {200});
    EXPECT_TRUE(result.pair.masterFrames[0].sifrOn);

    params.plan = {AE_BRACKET_MODE_DUAL_MANUAL, 1, 0, 0, 0, 0, 0, 1};
    params.exposures.times[0] = params.exposures.exposuresPartner[0] = 33'333;
    params.exposures.gains[0] = params.exposures.gainsPartner[0] = 8 * 256;
    ASSERT_TRUE(core.GetMetaDataBracketing(Batch(0, 1), params, own, partner));
    EXPECT_TRUE(result.pair.masterFrames[0].sifrOn);
}

/// It is brighter only by time, which the preview's second exposure would take.
TEST_F(Brackets, ABrightFrameHasAllItsLightBehindAPreviewWithTwoExposures) {
    // Several pairs of mains frequency and light are played, since the whole bands that a time can
    // have depend on the one and the exposure on the other.
    for (const auto& [mains_hz, lux] : {std::pair{50, 300.f}, {60, 300.f}, {50, 600.f}}) {
        SCOPED_TRACE(testing::Message() << mains_hz << " Hz, " << lux);
        mains = u32(mains_hz) << 16;
        core.SetVirtualFrameSize(SmallScene::line_length, SmallScene::frame_lines,
                                 SmallScene::frame_lines, 0);
        // Asks for two exposures; the assertion after the forty frames makes sure that the preview
        // really has them before the bracket is computed.
        scene.meta.isSifrOn = 1;
        scene.lux = lux;
        EXPECT_NEAR(Frames(40), 200, 8);
        ASSERT_TRUE(scene.meta.ae.sifrSkipRatio);
        params.plan.mode = 1;
        params.plan.count = 3;
        std::ranges::copy(std::array{-512, 0, 512}, params.exposures.evSteps);
        Intake();
        ASSERT_TRUE(core.GetMetaDataBracketing(Batch(0, 3), params, own, partner));
        ExpectLevels(result.pair.masterFrames, {50, 200, 800});
        const EITUpdateParams& bright = result.pair.masterFrames[2];
        // The brightest frame gives up the second exposure, and its own time must then fit into
        // the frame without the lines of RDOffset.
        EXPECT_TRUE(bright.sifrTurningOff);
        EXPECT_GE((bright.vFrameSize - bright.RDOffset + 1) * u64{4128}, bright.exposure);
    }
}

/// In bright light the sensor gets less than is computed.
TEST_F(Brackets, AFrameThatIsTooDarkForALineStillHasOne) {
    core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1);
    scene.lux = 20'000;
    Frames(30);
    sAEUnifiedBracketingParams plan = {};
    plan.mode = AE_BRACKET_MODE_UNIFIED;
    // Sixteen stops down is 1/65,536 of the preview's exposure, far less than the 4,128 clocks of
    // one line, which is the least the sensor is given.
    plan.frames[0].evStep = -16 * 256;
    ASSERT_TRUE(core.GetMetaDataUnifiedBracketing(Batch(0, 1), plan, own, partner));
    EXPECT_EQ(result.pair.masterFrames[0].exposure, 4128u);
}

// The channels' numbers, 0, 1 and 3, have a gap, while `index` counts plans without one. The frame
// times are matched after the last channel is in, because the longest exposure may stand in any of
// them.
TEST_F(Brackets, SeveralChannelsShareTheLongestFrame) {
    sCIspCmdChChannelBracketingParams plans[3] = {{0, {}}, {1, {}}, {3, {}}};
    plans[0].frames[1].evStep = 256;
    plans[1].frames[0] = {{0, 0, AE_UNIFIED_FRAME_EXPLICIT, 0, 0, 0}, 1, 60'400, 0, 0, 0, 0};
    plans[1].frames[1] = {{0, 0, AE_UNIFIED_FRAME_EXPLICIT, 0, 0, 1}, 1, 15'100, 1, 0, 0, 0};
    const auto batch = Batch(0, 2);
    for (u32 index = 0; index < 3; ++index)
        ASSERT_TRUE(core.GetMetaDataMultiChUnifiedBracketing(batch, 3, index, plans[index], true));
    core.MultiChBracketingSetFrameTime(result);
    const auto& channels = result.multi.channels;
    ExpectLevels(channels[0].frames, {200, 400});
    ExpectLevels(channels[1].frames, {400, 100});
    // 15,100 µs at a gain of 1 becomes one band of 8,333 µs, with the gain raised so that the
    // level stays 100.
    EXPECT_EQ(channels[1].frames[1].exposure, 6'600'000u);
    // The 60,400 µs of the second channel are 47,836,800 clocks, or 11,588.4 lines, and this
    // length plus one line holds them. The infrared channel gets the same frame although its own
    // exposure is short.
    EXPECT_EQ(channels[2].frames[0].vFrameSize, 11588u);
    EXPECT_EQ(channels[2].frames[0].exposure, result.ir.irExposure);
    EXPECT_EQ(channels[2].frames[0].exposure, 476'280u); // in the infrared sensor's clocks
    // 2,878 lines are 15 ms: 15,000 * 792 / 4,128 is 2,877.9, rounded up.
    EXPECT_EQ(channels[0].frames[1].vFrameSize, 6395u + 2878);
    // With three channels the last valid index is 2.
    EXPECT_FALSE(core.GetMetaDataMultiChUnifiedBracketing(batch, 3, 3, plans[0], true));
}

// A band at 60 Hz is 8,333 µs, and time times gain has to stay the same. 7,550 µs at 4 becomes a
// band at about 3.6, and 2,000 µs at 8 one at about 1.9. 2,000 µs at 2 would need a gain below 1,
// so it keeps its 1,584,000 clocks.
TEST_F(Brackets, AnExplicitTimeBecomesWholeBandsIfTheGainAllowsIt) {
    constexpr u32 band = 6'600'000;
    for (const auto& [us, gain, ticks] :
         {std::tuple{7550u, 4.f, band}, {2000, 8, band}, {2000, 2, 1'584'000}}) {
        sCIspCmdChChannelBracketingParams plan = {0, {}};
        plan.frames[0] = {{0, 0, AE_UNIFIED_FRAME_EXPLICIT, 0, 0, 0}, gain, us, 1, 0, 0, 0};
        ASSERT_TRUE(core.GetMetaDataMultiChUnifiedBracketing(Batch(0, 1), 1, 0, plan, true));
        const EITUpdateParams& frame = result.multi.channels[0].frames[0];
        EXPECT_EQ(frame.exposure, ticks);
        EXPECT_NEAR(frame.exposure / 792.0 * frame.analogGain / 256, us * gain, 20);
    }
}

TEST_F(Brackets, FramesWaitForTheLens) {
    params.plan.count = 3;
    // The lens moves where the delta changes: from 0 to 20 at frame 1, and no more at frame 2,
    // which has the same 20.
    params.focus.focusDelta[1] = params.focus.focusDelta[2] = 20;
    const auto batch = Batch(0, 3);
    core.GetMetaDataBracketing(batch, params, own, partner);
    // Works on the frames that the call before has put into the record, so the order of the two
    // matters.
    core.AdjustBracketingVsizeForFocus(batch, params);
    // 3,070 lines are the 16 ms, and 4,797 lines are 25 ms, three whole bands.
    constexpr u32 stretched = 6395 + 3070 + 4797; // 16 ms, and the next exposure
    for (const auto& [k, lines, moves] :
         {std::tuple{0, stretched, false}, {1, 6395u, true}, {2, stretched, false}}) {
        EXPECT_EQ(result.pair.masterFrames[k].vFrameSize, lines);
        EXPECT_EQ(bool(result.pair.masterFrames[k].request & AE_REQUEST_FOCUS), moves);
    }
}

// Plays a flash in three parts, which tests may also run one by one: the room is metered and
// stored, the preflash is metered against it, and the main flash's exposure is computed from both.
// Each part needs what the one before has stored in the core.
struct FlashCapture : testing::Test, Rig<> {
    FlashCapture() : Rig(10) {}

    /// As the filter runs it, up to the main flash's exposure.
    void PreFlash(float lux, u32 ratio) {
        Prepare();
        Measure(lux, ratio);
        Expose(lux, ratio);
    }
    void Prepare() {
        Frames(15);
        // A copy, because the frames under the flash overwrite the scene's record, and tests
        // compare the way back with it.
        room = scene.meta.ae;
        core.StoreAEParamsAmbient();
        core.StoreAEParamsWithFlashOff();
    }
    void Measure(float lux, u32 ratio) {
        core.BeginFlash();
        scene.flash_lux = lux;
        core.SetFlashRestorePending(true);
        Frames(12);
        // The comparison with the room needs a settled preflash. A failure leaves only this
        // helper, so the exposure part still runs.
        ASSERT_TRUE(result.isStable);
        core.SetFlashRestorePending(false);
        core.StoreAEParamsWithPreflash();
        core.GetBrightnessDiff(ratio * 256, 256, true);
    }
    // The main flash's parameters are adjusted before the record is filled from them, and the
    // frames for the flash and for the way back are added last.
    void Expose(float lux, u32 ratio) {
        core.AdjustParamsForMainFlash(result);
        core.GetMetaData(scene.meta, result, &host);
        result.updateFlags = 0x5f;
        core.AddRestoreParamsForMainFlash(result, nullptr);
        const u32 power = result.flashRecord.flashPowerScale;
        // The preflash's light times the ratio is the main flash at full power. The scale is in
        // 256ths, and 0 stands for no scaling.
        scene.flash_lux = lux * float(ratio) * (power != 0 ? float(power) / 256 : 1);
        // The delay is in µs, and the scene counts 792 clocks for each.
        if (result.flashRecord.flashTimed)
            scene.flash_ticks = result.flashRecord.flashDelayUs * 792;
    }
    // Of the frames in the record, the second is the main flash's; the third has the room's
    // exposure again.
    u32 MainFrame() { return Play(result.pair.masterFrames[1]); }

    sAEMetaData room;
};

TEST_F(FlashCapture, ExposesTheMainFlashAndComesBack) {
    sAEMainFlashParams limits = {};
    core.GetMainFlashParams(limits);
    limits.uMaxVirtFrmHeightMainFlash = 6395;
    core.SetMainFlashParamsSet(limits);
    core.BeginFlash(); // a sequence that starts twice ends all the same
    PreFlash(100, 4);
    u32 main, difference;
    core.GetMainFlashBrightnessInfo(main, difference);
    // The room's 10 lux and four times the preflash's 100 make 410, of which 400 are the flash's.
    EXPECT_NEAR(main, 410, 3);
    EXPECT_NEAR(difference, 400, 3);
    EXPECT_NEAR(MainFrame(), 200, 8);
    EXPECT_NEAR(result.flashFraction[17], 1024 * 400 / 410, 1);
    EXPECT_EQ(result.vFrameSize, 6395u);
    const EITUpdateParams& third = result.pair.masterFrames[2];
    EXPECT_NEAR(third.exposure, room.exposure, 1);
    EXPECT_EQ(third.analogGain, room.gainAnalog);

    scene.flash_lux = 0;
    Intake();
    core.RestoreFlashOffAEParams(scene.meta, result, &host, nullptr, nullptr);
    EXPECT_EQ(result.exposure, room.exposure);
    EXPECT_NEAR(result.luxLevel, 10, 1);
    EXPECT_NEAR(core.GetMaxIntegrationTime(), 66'668, 2);
}

// The flash's frames do without the second exposure that the room's preview has, and the frame
// after them must bring it back.
TEST_F(FlashCapture, TheWayBackHasTheSecondExposureAgain) {
    scene.lux = 1000;
    scene.meta.isSifrOn = 1;
    PreFlash(1000, 4);
    ASSERT_TRUE(room.sifrSkipRatio);
    const EITUpdateParams* const frames = result.pair.masterFrames;
    EXPECT_FALSE(frames[0].sifrOn || frames[1].sifrOn);
    EXPECT_TRUE(frames[2].sifrOn);
    EXPECT_GT(frames[2].sifrWeight, 0);
}

TEST_F(FlashCapture, LowersThePowerWhenTheTimeIsAtItsFloor) {
    scene.lux = 500;
    sAEMainFlashParams limits = {};
    core.GetMainFlashParams(limits);
    // A floor of 1,000 lines, or 5,212 µs, is still too long for 500 lux plus a flash of 16,000,
    // so only the power can give way. At 85 of 256 the flash adds about 5,312 lux, which brings
    // the frame to 200.
    limits.uMinVirtFrmHeightMainFlash = 1000;
    core.SetMainFlashParamsSet(limits);
    PreFlash(2000, 8);
    EXPECT_EQ(result.exposure, 1000u * 4128);
    EXPECT_NEAR(result.flashRecord.flashPowerScale, 85, 3);
    EXPECT_NEAR(MainFrame(), 200, 8);
}

TEST_F(FlashCapture, AimsAtTheFace) {
    core.SetMeteringMode(METERING_MODE_FACES);
    // The expression is true for rows and columns 4 to 11, the same 8 x 8 tiles that the face
    // covers below. The rest gets 0.3 of the flash.
    for (int i = 0; i < 256; ++i)
        scene.flash_reach[i / 16][i % 16] = i / 16 / 4 % 3 && i % 16 / 4 % 3 ? 1 : 0.3f;
    const sCIspFDProcFaceDescr face[] = {scene.Face(4, 4, 8, 8)};
    SetFaces(face);
    PreFlash(200, 4);
    EXPECT_THAT(MainFrame(), testing::AllOf(testing::Ge(200u), testing::Le(260u)));
}

TEST_F(FlashCapture, ALampInThePictureLeavesTheRoomBright) {
    for (const MeteringMode mode : {METERING_MODE_MATRIX, METERING_MODE_FACES}) {
        // Both modes run on one core, so the second starts from a fresh state. The flash's light
        // is also put out, or the room would be metered with the last main flash in it.
        core.Initialize();
        Configure();
        core.SetMeteringMode(mode);
        scene.lux = 300;
        scene.flash_lux = 0;
        scene.Paint(2, 2, 4, 3, chip::grey(40));
        PreFlash(300, 8);
        // A dozen tiles of the lamp must not pull the exposure of all the others down.
        EXPECT_GT(MainFrame(), 165u) << mode;
    }
}

TEST_F(FlashCapture, NewLimitsChangeNeitherItsAimNorTheNextOnes) {
    core.SetMeteringMode(METERING_MODE_FACES);
    Prepare();
    Measure(40, 4);
    // Taken between measuring and exposing, so that the new limits set in between can be seen to
    // leave it alone.
    const u32 aim = core.FlashParts().mainFlashTarget;
    ASSERT_LT(aim, 180u); // lower in the dark
    sAEMainFlashParams limits = {};
    core.GetMainFlashParams(limits);
    core.SetMainFlashParamsSet(limits);
    Expose(40, 4);
    EXPECT_NEAR(MainFrame(), aim, 8);

    scene.flash_lux = 0;
    Intake();
    core.RestoreFlashOffAEParams(scene.meta, result, &host, nullptr, nullptr);
    // After the way back, a flash under matrix metering has to aim at 200 again rather than at the
    // lower value of the faces.
    core.SetMeteringMode(METERING_MODE_MATRIX);
    PreFlash(40, 4);
    EXPECT_NEAR(MainFrame(), 200, 8);
}

TEST_F(FlashCapture, ABurstBehindItsPreparationLeavesTheRoomsLight) {
    scene.lux = 50;
    Prepare();
    // A quarter of the usual exposure settles after the room has been stored. Measuring must still
    // compare with the room's real light: 50 lux, to which the main flash adds 4 * 100 for a total
    // of 450.
    core.SetExposureBias(64, 0, false);
    Frames(15);
    core.SetBracketingConstraints(0, 0);
    core.RestoreBracketingConstraints();
    core.SetExposureBias(256, 0, false);
    Measure(100, 4);
    Expose(100, 4);
    EXPECT_NEAR(core.FlashParts().mainFlashLuxF, 450, 10);
    EXPECT_NEAR(result.flashFraction[17], 1024 * 400 / 450, 10);
    EXPECT_NEAR(MainFrame(), 200, 8);
}

TEST_F(FlashCapture, SlowSyncMetersAsPredicted) {
    for (const float lux : {3, 10, 40, 150}) {
        SCOPED_TRACE(lux);
        scene.lux = lux;
        scene.flash_lux = 0;
        // Undoes the delay and light that the round before has left in the scene, before the core
        // is set up anew.
        scene.flash_ticks = ~0u;
        core.Initialize();
        Configure();
        core.SetSlowSyncFlash(true);
        PreFlash(100, 4);
        ASSERT_TRUE(result.slowSyncActive);
        const float predicted = core.FlashParts().slowSync.ssPredicted;
        EXPECT_NEAR(MainFrame(), predicted, predicted * 0.05);
        EXPECT_GT(predicted, 150);
        // The two times must differ by at least the readout, so that there is a span in which all
        // rows are exposed together.
        EXPECT_GE(host.slowSyncExposure2Us - host.slowSyncExposureUs,
                  s32(scene.meta.readoutTime + 4599));
    }
}

TEST_F(FlashCapture, SlowSyncWaitsForTheLastRowThatIsShown) {
    constexpr s32 line = 5;
    scene.lux = 300;
    // The rows shown are 1,000 to 1,999 of the sensor. The time up to the last of them counts from
    // row 0, so the wait covers 2,000 lines, not just the 1,000 of the readout.
    scene.meta.zoom.sensorReadOutCropRect = {0, 1000, 4032, 1000};
    scene.meta.readoutTime = 1000 * line;
    core.SetSlowSyncFlash(true);
    PreFlash(2000, 4);
    ASSERT_TRUE(result.slowSyncActive);
    EXPECT_GE(host.slowSyncExposure2Us - host.slowSyncExposureUs, 2000 * line + 4599);
}

TEST_F(FlashCapture, SlowSyncKeepsTheHostsBias) {
    for (const auto& [lux, bias] : {std::pair{10.f, 128}, {10, 512}, {40, 128}, {150, 128}}) {
        SCOPED_TRACE(testing::Message() << lux << " lux, bias " << bias);
        scene.lux = lux;
        scene.flash_lux = 0;
        scene.flash_ticks = ~0u;
        core.Initialize();
        Configure();
        core.SetSlowSyncFlash(true);
        core.SetExposureBias(u16(bias), 0, false);
        core.SetExposureBiasInternal(256, 0, false); // until the flash's end
        PreFlash(100, 4);
        ASSERT_TRUE(result.slowSyncActive);
        // The prediction is made without the bias: at 128 the frame should meter half of it, at
        // 512 twice as much.
        const float wanted = core.FlashParts().slowSync.ssPredicted * float(bias) / 256;
        EXPECT_NEAR(MainFrame(), wanted, wanted * 0.1);
    }
}

TEST_F(FlashCapture, SlowSyncKeepsTheRoomBehindANearSubject) {
    scene.lux = 30;
    core.SetSlowSyncFlash(true);
    sAEMainFlashParams limits = {};
    core.GetMainFlashParams(limits);
    // 8 ms in clocks, at 792 a µs.
    limits.uMaxShutterMainFlash = 8 * 792'000;
    core.SetMainFlashParamsSet(limits);
    for (int i = 0; i < 256; ++i)
        scene.flash_reach[i / 16][i % 16] = i / 16 / 4 % 3 && i % 16 / 4 % 3 ? 1 : 0.02f;
    PreFlash(200, 4);
    ASSERT_TRUE(result.slowSyncActive);
    // The tiles around the subject get 0.02 of the flash, so that part of the room needs a long
    // time of its own to show.
    EXPECT_GT(host.slowSyncExposure2Us, 100'000);
    EXPECT_GT(core.FlashParts().slowSync.ssPredicted, 170);
    EXPECT_NEAR(MainFrame(), core.FlashParts().slowSync.ssPredicted, 20);
    EXPECT_GT(scene.Level(0, 0).g * 3.5, 50);
}

TEST_F(FlashCapture, SlowSyncDoesntWashOutANearSubjectInADimRoom) {
    scene.lux = 15.5f;
    scene.Paint(5, 5, 6, 6, chip::grey(0.7f));
    // Reads the surface painted just before, so the order matters: the subject's tiles get the
    // whole flash, the others 0.03 of it.
    for (int i = 0; i < 256; ++i)
        scene.flash_reach[i / 16][i % 16] = scene.surface[i / 16][i % 16].g < 1 ? 1 : 0.03f;
    core.SetMeteringMode(METERING_MODE_FACES);
    core.SetSlowSyncFlash(true);
    sAEMainFlashParams limits = {};
    core.GetMainFlashParams(limits);
    limits.uMaxShutterMainFlash = 8 * 792'000;
    core.SetMainFlashParamsSet(limits);
    PreFlash(500, 10);
    ASSERT_TRUE(result.slowSyncActive);
    EXPECT_NEAR(MainFrame(), 216, 40);
}

TEST_F(FlashCapture, SlowSyncLeavesDaylightThatTheFlashDoesntReach) {
    core.SetSlowSyncFlash(true);
    scene.lux = 8000;
    Prepare();
    // The light falls by 1 % between the stored room and the measurement, and the flash adds
    // nothing.
    scene.lux *= 0.99f; // a cloud, so that no tile seems lit
    Measure(0, 4);
    Expose(0, 4);
    EXPECT_EQ(host.ssGainB, 50001);
    EXPECT_FALSE(result.slowSyncActive);
    EXPECT_LT(MainFrame(), 250u);
}

TEST_F(FlashCapture, SlowSyncRefusesWithoutNonsense) {
    core.SetSlowSyncFlash(true);
    scene.lux = 2000;
    PreFlash(1000, 4);
    EXPECT_FALSE(result.slowSyncActive);
    EXPECT_EQ(host.ssGainB, 100001);
    // The values are joined by a bitwise or, which is 0 only if all three are.
    EXPECT_EQ(host.slowSyncExposureUs | host.slowSyncExposure2Us | host.slowSyncGain, 0u);

    core.Initialize();
    Configure();
    scene.flash_lux = 0;
    scene.lux = 100;
    PreFlash(0, 4);
    EXPECT_EQ(host.ssGainB, 50001);
    EXPECT_NEAR(MainFrame(), 240, 10);
}

} // namespace
} // namespace aaa::test
