// The four schemes in front of the scene.

#include "camera/drivers/Algorithm/3A/white_balance/test/fixture.h"

namespace awb::test {

TEST_F(WhiteBalance, EverySchemeFindsTheLampOnAGreyCard) {
    for (const Lamp& lamp : lamps) {
        SCOPED_TRACE(lamp.kelvin);
        scene.kelvin = lamp.kelvin;
        core.MinimalReset();
        core.SetScheme(AWB_SCHEME_GRAYWORLD);
        Run();
        EXPECT_LT(gain_error(result, lamp), 0.01f);
        EXPECT_NEAR(result.grayWorldGain[0], lamp.red, lamp.red / 100);
        EXPECT_NEAR(result.cct, lamp.kelvin, lamp.kelvin / 30);

        StartHistogram();
        EXPECT_LT(gain_error(result, lamp), 0.08f);

        SetTemperature(lamp.kelvin);
        EXPECT_NEAR(result.wbGains[0], lamp.red, 2);
        EXPECT_NEAR(result.wbGains[3], lamp.blue, 2);

        // A temperature beyond the range is clamped to 2500 or 6500. It also leaves a white far
        // from the lamp, so the tap scheme below can't pass by merely keeping what was there.
        SetTemperature(lamp.kelvin == 2856 ? 9000 : 1000);
        EXPECT_EQ(result.cct, lamp.kelvin == 2856 ? 6500u : 2500u);
        core.Suspend(false);
        core.SetScheme(AWB_SCHEME_TAP_TO_WB);
        Run(25);
        EXPECT_LT(gain_error(result, lamp), 0.03f);
    }
}

TEST_F(WhiteBalance, ATapWhereHardlyAnythingMayBeGreyKeepsTheWhite) {
    core.SetScheme(AWB_SCHEME_TAP_TO_WB);
    Run(25);
    const Point before = White();
    scene.kelvin = 2856;
    // Of the window's 256 patches only four pass the pixel filter.
    scene.Header().aeWindowSize[0] = {scene.stats_height / 8, scene.stats_width / 8};
    Run(10);
    EXPECT_THAT(White(), IsAt(before.x, before.y, 0.f));
}

TEST_F(WhiteBalance, AHostThatSetsNoSchemeGetsGreyWorld) {
    core.MinimalReset();
    EXPECT_EQ(core.GetScheme(), AWB_SCHEME_GRAYWORLD);
    // Manual settings don't count as choosing a scheme. Only after SetScheme has been called does
    // the reset below go to the histogram.
    core.SetManualCCT(3000, 0);
    core.SetManualWBGain(5000, 4096, 5000, 0);
    EXPECT_EQ(core.GetScheme(), AWB_SCHEME_GRAYWORLD);
    core.SetScheme(AWB_SCHEME_TAP_TO_WB);
    core.MinimalReset();
    EXPECT_EQ(core.GetScheme(), AWB_SCHEME_2D_HISTOGRAM);
}

// The walk is timed in seconds, not in frames: a step is at most 0.125 bins at 30 frames a second
// and 0.25 at 15, and the frame count is scaled to 30 so that both must take about 74. The return
// type has to be void, because ASSERT_TRUE leaves with a plain return.
template <typename Core>
static void expect_even_walk(Rig<Core>& rig, u32 framesASecond, int quietFrames) {
    // At 15 frames a second a frame has twice as many lines as at 30.
    rig.scene.meta.ae.vFrameSize = rig.scene.frame_lines * 30 / framesASecond;
    rig.scene.kelvin = 6500;
    rig.core.MinimalReset();
    rig.StartHistogram();

    rig.scene.kelvin = 2856;
    const float stride = 0.125f * 30 / float(framesASecond);
    int frames = 0;
    for (float x = rig.core.GetWhitePoint().x; frames < 200; x = rig.core.GetWhitePoint().x) {
        rig.Run();
        ++frames;
        // The frame in which the core calls itself stable is counted, but its step isn't checked.
        if (rig.result.stable) break;
        EXPECT_THAT(rig.core.GetWhitePoint().x - x,
                    testing::AllOf(testing::Ge(0), testing::Le(stride + 0.001f)));
    }
    EXPECT_NEAR(frames * 30. / framesASecond, 74, 8);
    EXPECT_LT(gain_error(rig.result, lamps[0]), 0.08f);

    const FixedGains gains = rig.core.GetPreCCMGain();
    const FixedMatrix matrix = rig.core.GetCCM();
    // The scene's noise goes on from frame to frame, so equal gains and an equal matrix mean that
    // the core holds its white and doesn't follow the noise.
    while (quietFrames-- > 0) {
        rig.Run();
        ASSERT_TRUE(rig.result.stable && rig.core.GetPreCCMGain() == gains &&
                    rig.core.GetCCM() == matrix);
    }
}

TEST_F(WhiteBalance, TheHistogramWalksToANewLampAndStays) {
    expect_even_walk(*this, 30, 300);
    expect_even_walk(*this, 15, 0);
}

TEST_F(WhiteBalanceBase, TheHistogramWalksToANewLampAndStays) { expect_even_walk(*this, 30, 20); }

TEST_F(WhiteBalance, ARedWallFoolsOnlyGreyWorld) {
    scene.kelvin = 4000;
    StartHistogram();
    const Point before = White();
    // The wall covers half of the picture. Grey world averages it in and so lowers the red gain,
    // while the histogram may move by less than one bin.
    scene.Paint(0, 0, 8, 16, scene.ChartColour(scene.chartRed));
    Run(60);
    EXPECT_LT(distance(White(), before), 1);

    core.SetScheme(AWB_SCHEME_GRAYWORLD);
    Run();
    EXPECT_LT(result.wbGains[0], 0.7f * lamps[1].red);
}

TEST_F(WhiteBalance, NeitherAFlashNorARestartTakesAColouredWallForWhite) {
    load_grey_band(core);
    scene.kelvin = 4000;
    scene.SetLux(300);
    // SetLux leaves flashOffLux alone, and Process hands that value to the core, so it is set to
    // the same light by hand.
    scene.meta.ae.flashOffLux = 300;
    StartHistogram();
    scene.Paint(0, 0, 16, 16, scene.ChartColour(11));
    Run(60);
    const FixedGains held = core.GetPreCCMGain();
    for (const bool flash : {true, false}) {
        flashOn = flash;
        // The second round restarts the core instead of flashing. From its first frame on it sees
        // nothing but the wall, so the white it keeps can only be the one from before the reset.
        if (!flash) core.MinimalReset();
        Run();
        flashOn = false;
        Run(40);
        EXPECT_EQ(core.GetPreCCMGain(), held) << flash;
    }
}

TEST_F(WhiteBalance, BlackFramesHoldTheWhitePoint) {
    load_grey_band(core);
    StartHistogram();
    const Point before = White();
    scene.Paint(0, 0, 16, 16, {});
    Run(40);
    EXPECT_THAT(White(), IsAt(before.x, before.y, 0.f));
    EXPECT_TRUE(result.lockWP && result.valid);

    // No division by the empty histogram has stayed in an average.
    core.MinimalReset();
    Run(20);
    scene.Paint(0, 0, 16, 16, scene.greyCard);
    Settle();
    EXPECT_LT(gain_error(result, lamps[2]), 0.08f);

    scene.Paint(0, 0, 16, 16, {});
    // Grey world doesn't hold the last white: with no usable tile it answers the default gains.
    core.SetScheme(AWB_SCHEME_GRAYWORLD);
    Run();
    EXPECT_EQ(core.GetPreCCMGain(), defaultGains);
}

TEST_F(WhiteBalance, SuspendedOrFrozenGainsHoldThroughAChangeOfLamp) {
    StartHistogram();
    const FixedGains held = core.GetPreCCMGain();
    scene.kelvin = 2856;
    core.PropertyWrite(AWB_PROPERTY_FREEZE_AFTER_START, 1);
    Run(5);
    EXPECT_EQ(core.GetPreCCMGain(), held);
    core.ProjectFlashWP(1, 0, FLASH_LED_TYPE_GPIO, {});
    EXPECT_NE(core.GetPreCCMGain(), held);
    Run();
    EXPECT_EQ(core.GetPreCCMGain(), held) << "a flash's colours are its own frame's only";
    // No frame runs between the end of the freeze and the suspension, so the gains are still the
    // held ones when the second hold starts.
    core.PropertyWrite(AWB_PROPERTY_FREEZE_AFTER_START, 0);
    core.Suspend(true);
    Run(10);
    EXPECT_EQ(core.GetPreCCMGain(), held);

    core.SetManualWBGain(16000, 8000, 100, 77);
    Run();
    // The one green fills both green places, and blue is raised from 100 to the floor of 4096. Red
    // and green pass unchanged.
    EXPECT_THAT(result.wbGains, ElementsAre(16000, 8000, 8000, 4096));
    EXPECT_EQ(result.manualParam, 77u);
    EXPECT_EQ(result.manualTint, noTag);

    core.Suspend(false);
    Settle();
    EXPECT_LT(gain_error(result, lamps[0]), 0.08f);
}

TEST_F(WhiteBalance, AHoldKeepsAWhiteThatWasTappedInCandleLight) {
    scene.kelvin = 1850;
    core.SetScheme(AWB_SCHEME_TAP_TO_WB);
    Run(25);
    const FixedGains tapped = core.GetPreCCMGain();
    // Candle light is so red that the red gain falls below 1.0. The floor of 4096 that manual
    // gains get must not reach a held white, or red would jump as soon as the core is suspended.
    EXPECT_LT(tapped[0], unityGain);
    core.Suspend(true);
    Run(2);
    EXPECT_EQ(core.GetPreCCMGain(), tapped);
}

TEST_F(WhiteBalance, TheStartUpEndsWhenExposureMoves) {
    // Counts the frames for which the scene's lux is still reported as 1. The change is made after
    // the first frame, so the second is the first to see it. Each case starts from the light that
    // the one before left: 1600 follows 1400, not 1000.
    const auto frames_without_lux = [this](auto inSecondFrame) {
        core.MinimalReset();
        Run();
        inSecondFrame();
        int frames = 0;
        for (; result.sceneLux[0] == 1; ++frames)
            Run();
        return frames;
    };
    EXPECT_EQ(frames_without_lux([] {}), 16);
    EXPECT_EQ(frames_without_lux([this] { scene.SetLux(1400); }), 2);
    EXPECT_EQ(frames_without_lux([this] { scene.SetLux(1600); }), 1); // bright light counts at once
    EXPECT_EQ(frames_without_lux([this] { scene.meta.skipStartupFrames2 = 1; }), 2);
}

TEST_F(WhiteBalance, TheCoherenceFilterSlowsTheWayToANewWhiteButArrives) {
    StartHistogram();
    core.SetTemporalCoherenceFilter(true);
    Run(10);
    const Point before = White();
    scene.kelvin = 2856;
    Run();
    EXPECT_GT(host.relEntropyQ12, 2000u);
    EXPECT_GT(White().x, before.x);
    float longest = 0;
    // Without the filter the same change from lamp to lamp takes about 74 frames; 600 leaves room
    // for the slower way.
    for (int frame = 0; frame < 600; ++frame) {
        const float last = White().x;
        Run();
        longest = std::max(longest, std::abs(White().x - last));
    }
    EXPECT_LE(longest, 0.126f) << "as without the filter";
    EXPECT_LT(gain_error(result, lamps[0]), 0.08f);
}

TEST_F(WhiteBalance, ImpossibleStatisticsKeepTheLastResult) {
    // Each case spoils one thing and names the text that the refusal must log. With 16 tiles in a
    // row, tile 18 is logged with x = 18 / 16 = 1 and y = 18 % 16 = 2; a count of 1 under an
    // unchanged sum makes its mean impossibly high.
    const struct {
        eAWBScheme scheme;
        void (*spoil)(ColourScene&);
        const char* line;
    } cases[] = {
        {AWB_SCHEME_GRAYWORLD, [](ColourScene& it) { it.Header().colorHistEnable = 0; },
         "awbHistStats != 0"},
        {AWB_SCHEME_2D_HISTOGRAM, [](ColourScene& it) { it.Header().numTilesY = 60000; },
         "awbTileStats != 0"},
        {AWB_SCHEME_GRAYWORLD,
         [](ColourScene& it) {
             it.At<_TILE_Stat_Elem>(it.Header().tiles.offset)[7].red[0] = 1 << 30;
         },
         "TileNo=7 PF0"},
        {AWB_SCHEME_2D_HISTOGRAM,
         [](ColourScene& it) { it.At<_TILE_Stat_Elem>(it.Header().tiles.offset)[18].count[1] = 1; },
         "Tile ID: x=1 y=2"},
        {AWB_SCHEME_TAP_TO_WB,
         [](ColourScene& it) {
             it.At<_AEAWB_Stat_Elem>(it.Header().AEAWBWindowOffset())->red[1] = ~0u;
         },
         "below 256"},
    };
    StartHistogram();
    const FixedGains gains = core.GetPreCCMGain();
    scene.kelvin = 2856;
    for (const auto& it : cases) {
        core.SetScheme(it.scheme);
        // Header fields spoiled by earlier cases have to be put back before Shoot, which reads
        // colorHistEnable to decide whether to fill the histogram. Spoiling comes after it, since
        // it renews the sums, and Process is called because Run would shoot again.
        scene.Header().colorHistEnable = 1;
        scene.Header().numTilesY = 16;
        scene.Shoot();
        it.spoil(scene);
        log.clear();
        Process();
        EXPECT_TRUE(log.has(it.line)) << it.line << log.text();
        EXPECT_EQ(core.GetPreCCMGain(), gains) << it.line;
    }
}

TEST_F(WhiteBalance, WrongSettingsAreRefusedAndChangeNothing) {
    const std::vector<sCIspCmdVemraChAWBHistogramWeightEntry> masks(7);
    const std::vector<sCIspCmdVemraChAWBProjectionPointEntry> points(31);
    const std::vector<sCIspCmdVemraChAWBHistogramXToCCTLutEntry> locus(9);
    const std::vector<sCIspCmdVemraChAWBPostTintParamEntry> tints(7);
    SlaveModel::Entry model = {};
    model.numSlaveCamera = 5;
    u32 value = 0;
    EXPECT_THAT(
        (std::array{core.SetScheme(AWB_SCHEME_PIXEL_FILTER),
                    core.SetScheme(eAWBScheme(5)),
                    core.SetRgbColorspace(AWB_COLORSPACE_TOTAL),
                    core.PropertyWrite(0x0404, 1),
                    core.PropertyRead(0x03FF, &value),
                    core.SetHistogramWeight(masks),
                    core.SetHistogramWeight({masks.data(), 1}),
                    core.SetProjectionPoint(points),
                    core.SetDaylightProjectionPoint(points),
                    core.SetSnowSceneProjectionPoint({points.data(), 7}),
                    core.SetHistogramXToCCTLut(locus),
                    core.SetHistogramXToCCTLut({}),
                    core.SetPostTintParam(tints),
                    core.SetMixLightingXLoc({0, 0, 511}),
                    core.SetMixLightingXLoc({8000, 0, 8000}),
                    core.SetLowLightWPBlending({9, {}, {}}),
                    core.SetCCMStrengthTuningTable({1, {}, {}}),
                    core.SensorCalBiasChannelSet(4, {}),
                    core.SensorCalIdealChannelSet(4, {}),
                    core.MultiSensorColorCalAbsSet(4, {}),
                    core.SetFileVersionUpdate(4, 0, 0),
                    core.UpdateCSCConfig({}),
                    core.UpdateColorHistConfig({}),
                    core.SetSlaveCameraColorConfig({}),
                    core.SetSlaveCameraColorMatchingModel(model),
                    core.SetFlickerDetectionResult(FLICKER_DETECITON_STATUS_TOTAL, {}, 0, 0, 0)}),
        testing::Each(false));
    EXPECT_TRUE(log.has("numPoints <= MAX_PROJECTION_POINTS"));
    EXPECT_EQ(core.GetScheme(), AWB_SCHEME_GRAYWORLD);

    // A refused setting that still left a trace would change a later result. Both scenes start
    // from the same noise seed and run the same frames, so equal digests of all white points and
    // host records show that none did.
    const auto untouched = std::make_unique<Rig<>>();
    untouched->StartHistogram();
    StartHistogram();
    EXPECT_EQ(digest.value(), untouched->digest.value());
}

TEST_F(WhiteBalance, TwoLuxNodesAreEnough) {
    std::vector<sCIspCmdVemraChAWBHistogramWeightEntry> masks(2);
    // The first node stays at 0 lux, so the usual 1,000 lux lie between the two nodes and not on
    // either.
    masks[1].lux = 40000;
    for (auto& mask : masks)
        std::fill_n(&mask.weight[15 * side], 8 * side, 1);
    ASSERT_TRUE(core.SetHistogramWeight(masks));
    scene.HangChart();
    StartHistogram();
    EXPECT_LT(gain_error(result, lamps[2]), 0.08f);
}

/// WHITE_BALANCE_SEEDS sets how many runs there are.
TEST(WhiteBalanceRandom, NothingStopsTheCoreOrOutlastsAReset) {
    const char* const seeds = std::getenv("WHITE_BALANCE_SEEDS");
    const auto base = std::make_unique<Rig<CAWBAFE>>();
    const auto fiske = std::make_unique<Rig<CAWBAFEFISKE>>();
    // By default the seeds are 100 to 111, of which 102, 105, 108 and 111 go to the base core.
    // Both rigs are kept from seed to seed, so whatever a run leaves behind meets the next one.
    // ASSERT_STREQ against nullptr passes only for a null answer.
    for (u64 seed = 100; seed < 100 + (seeds ? std::strtoull(seeds, nullptr, 10) : 12); ++seed)
        ASSERT_STREQ(seed % 3 == 0 ? random_run(seed, *base) : random_run(seed, *fiske), nullptr)
            << seed;
}

} // namespace awb::test
