// Faces, the photometer and the flash.

#include "camera/drivers/Algorithm/3A/white_balance/test/fixture.h"

namespace awb::test {

// Skin shows up all at once in the sixth frame, with all 64 inner tiles, but its weight climbs by
// 8 a frame and reaches 96 after twelve.
TEST_F(WhiteBalance, AFacesTilesAreSkinFromTheSixthFrame) {
    scene.kelvin = 4000;
    core.SetFDAWBEnable(true);
    core.SetSpatialCCMEnable(true);
    StartHistogram();
    ShowFace(3, 3, 10, 10); // its inner box has 8 x 8 tiles
    Run(5);
    EXPECT_EQ(host.skinColorCount, 0);
    EXPECT_EQ(host.fdAssistState, FD_ASSIST_NO_SKIN);
    for (int frame = 1; frame <= 12; ++frame) {
        Run();
        EXPECT_EQ(host.skinColorCount, 64);
        EXPECT_EQ(host.fdMixWeightQ8, 8 * frame);
    }
    EXPECT_EQ(host.skinSpread, 0);
    EXPECT_EQ(host.fdFace[2], scene.width * 10 / 16);
    // Both points carry 8 fraction bits; the white is expected about 4 bins to the left of the
    // skin.
    EXPECT_NEAR(host.skinWhitePoint[0] / 256.f, host.skinPoint[0] / 256.f - 4, 1.5f);
    EXPECT_TRUE(result.useSkinOnlyGains && result.skinOnlyGains[0] != result.gains[0]);

    // The evidence has risen to 255, and falls by 8 a frame.
    core.SetFaceData({}, nullptr);
    // Seven frames leave 255 - 56 = 199, which still modifies the result. The eighth leaves 191,
    // which doesn't, so the limit lies between these two.
    Run(7);
    EXPECT_EQ(host.fdAssistState, FD_ASSIST_MODIFIED);
    Run();
    EXPECT_EQ(host.fdAssistState, FD_ASSIST_NO_SKIN);
    Run(10);
    EXPECT_NEAR(result.skinOnlyGains[0], result.gains[0], 1);
}

// A face is measured against the largest. 800 x 800 is exactly a quarter of 1600 x 1600 and leaves
// its tile at 0; one more column of pixels lifts the third face over the limit, and its tile gets
// the same 40 as the largest.
TEST_F(WhiteBalance, SmallFacesInTheBackgroundDontCount) {
    scene.Shoot();
    fdAWBMetaData faces;
    faces.fdDescr.faceCount = 3;
    faces.fdFaceRects[0] = {0, 0, 1600, 1600};
    faces.fdFaceRects[1] = {2000, 0, 800, 800};
    faces.fdFaceRects[2] = {2000, 1512, 801, 800};
    CAWBAFEFDAssist::UpdateFDTileProbTable(faces, scene.Stats());
    EXPECT_THAT((std::array{faces.fdTileProb[2 * 16 + 2], faces.fdTileProb[2 * 16 + 9],
                            faces.fdTileProb[10 * 16 + 9]}),
                ElementsAre(40, 0, 40));
}

TEST(WhiteBalanceFaces, SkinAddsAHillAtItsWhite) {
    const auto faces = std::make_unique<fdAWBMetaData>();
    const auto assist = std::make_unique<CAWBAFEFDAssist>();
    AWBSkinTable lut;
    lut.fill({10 * 256 + 128, 20 * 256 + 128, 15 * 256, 25 * 256});
    // The second is too far from every light's skin for the table of scatter.
    for (const Point skin : {Point{15, 25}, Point{25, 10}}) {
        // Only bin 0 is filled, far from the hill, so what the bins near the white hold afterwards
        // comes from the skin alone. All rows of the table are alike, so both skins must lead to
        // the white at 10.5, 20.5.
        Histogram hist = {1'000'000};
        faces->skinColorCount = 16;
        faces->skinBin.fill(skin);
        faces->fdTimes = 1;
        faces->appliedWeight = 0;
        assist->ModifyColorHistogramFD_fdProbApproach(*faces, lut, hist, true);
        EXPECT_THAT(faces->whitePointFiltered, IsAt(10.5f, 20.5f, 0.001f));
        // The divisions are between integers: 108 at the peak and 35 at its diagonal neighbour.
        EXPECT_NEAR(hist[20 * side + 10], 3482 / 32, 1);
        EXPECT_NEAR(hist[19 * side + 11], 1135 / 32, 1);
    }
}

TEST_F(WhiteBalance, FacesInTheSunSoftenTheMatrix) {
    scene.SetLux(6400);
    core.SetFDAWBEnable(true);
    StartHistogram();
    // Taken before the face appears, as the measure for the softened matrix. The 128 passed next
    // is also the lowest factor that the test accepts.
    const s32 full = core.GetCCM()[0];
    core.SetCCMDesatForSkinEnable(true, 128);
    ShowFace(3, 3, 10, 10);
    Run(25);
    scene.kelvin = 5500;
    Run(4);
    EXPECT_THAT(host.skinCCMDesatFactor, testing::AllOf(testing::Ge(128), testing::Le(200)));
    EXPECT_LT(core.GetCCM()[0], full - 200);
}

TEST_F(WhiteBalance, ThePhotometerScoresDaylightAndLamps) {
    const auto frames = [this](int count, float infrared, u32 confidence) {
        while (count-- > 0) {
            // The reading is handed over anew before each frame. Infrared has 16 fraction bits, so
            // 0.5 goes in as 32768, the value expected in irRatio below.
            core.SetFlickerDetectionResult(FLICKER_STATUS_STEADY, {}, s32(infrared * 65536),
                                           confidence, 0);
            Run();
        }
    };
    core.SetFlickerAWBEnable(true);
    core.SetScheme(AWB_SCHEME_2D_HISTOGRAM);
    // The root of 1599 is 39.99, so the 40 expected below also shows that it is rounded, not cut
    // off.
    scene.SetLux(1599);
    frames(1, 0.5f, 16);
    // 65536 stands for 1. The score starts there with the first frame and has come down to 0.756
    // after nineteen more of the same.
    EXPECT_EQ(host.dayS, 65536u);
    frames(19, 0.5f, 16);
    EXPECT_NEAR(host.dayS / 65536., 0.756, 0.001);
    EXPECT_EQ(host.lightS, 0u);
    EXPECT_THAT(host.luxSqrt, ElementsAre(40, 40, 0));
    EXPECT_THAT(host.irRatio, ElementsAre(32768, 32768, 0));

    // Daylight may be bluer than the ordinary polygon allows.
    AWBProjectionPoints day = projPosDefault;
    // 1000 is 3.9 bins, which leaves room for the white of 12,000 K to settle left of 9.
    widen_for_snow(day, filled<u16, 6>(1000));
    core.SetDaylightProjectionPoint(day);
    scene.kelvin = 12000;
    frames(30, 0.5f, 16);
    EXPECT_LT(White().x, 9);

    // The scene keeps its 12,000 K and only the photometer's reading changes, so the white's way
    // back beyond 10 is due to the lamp score.
    frames(30, 0.04f, 120);
    EXPECT_EQ(host.dayS, 0u);
    EXPECT_NEAR(host.lightS / 65536., 1, 0.01);
    EXPECT_GT(White().x, 10);
}

TEST(WhiteBalancePhotometer, AJumpOfLightIsAChangeAndShortensTheMemory) {
    sPhotometerAWBMetadata it;
    const auto change = [&](u16 level) {
        it.luxSqrt[it.curPtr] = level;
        it.irRatio[it.curPtr] = 0.1f;
        CAWBAFEPhotometerAssist::updatePhotometerDetectionOutput(it);
        return it.lightChangeScore;
    };
    // Eight equal levels fill the history first. The jump from 10 to 30 then scores 0.8, while the
    // 20 after it, between the levels seen so far, scores 0.
    for (int i = 0; i < 8; ++i)
        change(10);
    EXPECT_FLOAT_EQ(change(30), 0.8f);
    EXPECT_EQ(change(20), 0);

    // Each histogram has a single filled bin in its first row, so freshColumn alone sets how far
    // the colour has moved: not at all, or four columns either way. The last case is also
    // brighter.
    const auto memory = [&](u32 freshColumn, u16 lux) {
        Histogram kept = {}, fresh = {};
        kept[10] = fresh[freshColumn] = 100;
        return CAWBAFEPhotometerAssist::calcTemproalFilterForChromaHist(
            it, kept, fresh, filled<u8, bins>(1), 100, lux, 0);
    };
    it.lightS = 0.8f;
    EXPECT_THAT((std::array{memory(10, 100), memory(6, 100), memory(14, 400)}),
                ElementsAre(0.95f, 0.9f, 0.5f));
}

// The rows build on each other. Status 3 adds 4, 2 takes away 2 and 1 takes away 4, but not below
// 0. A status that repeats the one before changes nothing, and 0 leaves the count alone yet ends
// the repetition, so that the last 1 counts again.
TEST(WhiteBalanceFlicker, VerdictsAddUpToEvidenceOfDaylight) {
    FlickerEvidence it;
    for (const auto& [status, count] :
         {std::pair{3, 4}, {3, 4}, {2, 2}, {0, 2}, {3, 6}, {1, 2}, {1, 2}, {0, 2}, {1, 0}}) {
        it.judge(eAWBFlickerDetectionStatus(status));
        EXPECT_EQ(it.flickerDaylightCount, count);
    }
}

TEST_F(WhiteBalanceBase, ColoursFadeInTheDarkAtHighGain) {
    StartHistogram();
    // A copy, because Run changes the core's matrix. At 128 of 256 each entry should lie halfway
    // to the identity: the diagonal halfway to 4096, the others at half their value.
    const FixedMatrix full = core.GetCCM();
    scene.meta.ae.exposure /= 16;
    scene.meta.ae.gainSensor = 4092;
    scene.meta.ae.sceneBrightness = scene.meta.ae.targetBrightness = 200;
    Run();
    EXPECT_EQ(host.ccmDesatQ8, 128);
    EXPECT_NEAR(core.GetCCM()[0], (full[0] + 4096) / 2, 1);
    EXPECT_NEAR(core.GetCCM()[1], full[1] / 2, 1);
}

namespace {

// Gains are the reciprocals of a white's red and blue with green at 1, so inverting them gives
// back its colour.
Point xy_of(Gains gains) {
    return chromaticity(transformed(ledWhitePointProjectionConfigClassic.rgbToXYZ,
                                    {1 / gains.red, 1, 1 / gains.blue}));
}

Gains gains_at(u32 kelvin) {
    return ChromaPlane{}.ComputeChannelGainsfromHistWP(Locus{x2CCTLutDefault}.white(kelvin));
}

/// Walks around the plain LEDs' figure of twelve sides in small steps.
Point searched_flash_white(Point ambient) {
    // Corners are 30 degrees apart. The numbers repeat the ellipse of plainLEDs, with its widths
    // halved to radii, and have to change together with it.
    const auto vertex = [](int i) {
        const double angle = i * std::numbers::pi / 6, u = 0.005519 / 2 * std::cos(angle),
                     v = 0.026347 / 2 * std::sin(angle);
        return Point{float(0.33014 + 0.931337 * u + 0.388961 * v),
                     float(0.35288 - 0.388961 * u + 0.931337 * v)};
    };
    Point best = vertex(0);
    for (int step = 0; step < 1200; ++step) {
        // A hundred steps to a side: step 250 lies midway between corners 2 and 3. Corner 12
        // coincides with corner 0 and closes the figure.
        const Point it = mix(vertex(step / 100), vertex(step / 100 + 1), float(step % 100) / 100);
        if (distance(it, ambient) < distance(best, ambient)) best = it;
    }
    return best;
}

FlashWhite project(u32 type, Gains ambient, u16 ambientLux, const sPerModuleLEDCalibData& leds = {},
                   const sDualLEDsWhitePointProjectionConfig& custom = {}) {
    CDualLEDsWhitePointProjector projector;
    Matrix ccm = {};
    // The LED share is fixed at 0.25, on which the expected values for measured and custom LEDs
    // depend.
    EXPECT_TRUE(projector.ParamInit(1, 0.25f, eFlashLEDType(type), leds, custom));
    return projector.WhitePointProject({ambientLux, ambientLux, ambientLux}, {100, 100, 100},
                                       ambient, ccm);
}

} // namespace

TEST(WhiteBalanceFlash, ItsWhiteIsTheNearestOfTheFigureAndTheMixLiesBetween) {
    for (const Gains gains :
         {gains_at(2856), gains_at(4000), gains_at(5500), gains_at(6500), Gains{2.6f, 2.4f}}) {
        const FlashWhite it = project(0, gains, 50);
        const Point ambient = xy_of(gains), flash = searched_flash_white(ambient),
                    mixed = mix(ambient, flash, it.weight);
        EXPECT_THAT(xy_of(it.flash), IsAt(flash.x, flash.y, 4e-4f));
        EXPECT_THAT(xy_of(it.mixed), IsAt(mixed.x, mixed.y, 4e-4f));
        // An ambient 50 against 100 gives 0.5 on the lux curve, and the distance curve runs from 1
        // down to 0.3, hence 0.15 to 0.5.
        EXPECT_TRUE(it.weight >= 0.15f && it.weight <= 0.5f) << it.weight;
    }

    // The middle of the ellipse is its own nearest point, so the distance takes nothing off the
    // weight and the lux curve shows alone: 0.25 at equal light, 1 in the dark.
    const Rgb centre = transformed(ledWhitePointProjectionConfigClassic.xyzToRGB,
                                   tristimulus({0.33014f, 0.35288f}));
    const Gains inside = {centre.g / centre.r, centre.g / centre.b};
    EXPECT_NEAR(project(0, inside, 100).weight, 0.25f, 1e-3f);
    EXPECT_NEAR(project(0, inside, 0).weight, 1, 1e-3f);
    EXPECT_NEAR(project(0, inside, 0).flash.red, inside.red, 1e-3f);
    EXPECT_FALSE(CDualLEDsWhitePointProjector().ParamInit(1, 0, FLASH_LED_TYPE_PROJECTOR, {}, {}));
}

TEST(WhiteBalanceFlash, MeasuredLEDsAndTheHostsTablesMoveTheEllipse) {
    const Gains warm = gains_at(3000), cool = gains_at(6000);
    const Point centre = mix(xy_of(warm), xy_of(cool), 0.25f);
    const FlashWhite measured = project(
        2, gains_at(6500), 0, {0, 1, 1 / warm.red, 1 / warm.blue, 1 / cool.red, 1 / cool.blue});
    // The ambient white lies outside the figure, so the result is on its rim, 0.005 from the
    // centre between the two LEDs.
    EXPECT_NEAR(distance(xy_of(measured.flash), centre), 0.005f, 0.0003f);

    sCIspCmdVemraChAWBFlashProjectionConfigSetEntry entry = {};
    sDualLEDsWhitePointProjectionConfig custom = ledWhitePointProjectionConfigClassic;
    std::ranges::transform(custom.rgbToXYZ, entry.rgbToXYZ,
                           [](float it) { return s32(it * 65536); });
    std::ranges::transform(custom.xyzToRGB, entry.xyzToRGB,
                           [](float it) { return s32(it * 65536); });
    // These have 16 fraction bits: a centre of 0.3 and 0.4, and axes of 1/65536 that shrink the
    // ellipse to almost a point. At the ratio of 0.25 the linear term lifts x to 0.4.
    std::ranges::copy(std::array{19661, 26214, 1, 1, 65536, 0}, entry.ellipsePoly[5]);
    entry.ellipsePoly[4][0] = 26214; // x = 0.3 + 0.4 ratio
    // Curve values have 14 fraction bits, so 8192 is 0.5.
    entry.curves[0] = {1, {0}, {8192}};
    custom.Load(entry);
    EXPECT_THAT(xy_of(project(10, warm, 0, {}, custom).flash), IsAt(0.4f, 0.4f, 1e-3f));
    EXPECT_NEAR(custom.luxRatioCurve(0), 0.5f, 1e-4f);
}

TEST_F(WhiteBalance, AFlashFrameMetersItsOwnLightAndMixesTheWhites) {
    sAEMetaData& ae = scene.meta.ae;
    core.SetSensorClockFreq(scene.pixel_clock);
    ae.pseudoYWeightR = ae.pseudoYWeightB = 0;
    ae.pseudoYWeightG = 3584;
    ae.luxCalibScale = 15105; // 200 for 3,021 lux and 10 ms
    ae.luxCalibShift = 0;
    scene.kelvin = 2856;
    scene.SetLux(100);
    StartHistogram();
    const u16 ambientRed = result.wbGains[0];

    ae.flashOffLux = ae.flashOffLuxLow = ae.flashOffLuxHigh = 100;
    // Light rises from 100 to 500 lux with the flash, so a fifth of the exposure keeps the picture
    // as bright as before.
    ae.currentEIT = ae.exposure /= 5;
    scene.flash_lux = 400;
    for (const bool slowSync : {false, true}) {
        ae.slowSyncActive = slowSync;
        flashOn = false;
        // An unlit frame precedes each flash, so that the second round doesn't start from the
        // first one's mixed gains.
        Run();
        flashOn = true;
        Run();
        EXPECT_NEAR(result.sceneLux[0], 500, 15);
        core.ProjectFlashWP(1, 0, FLASH_LED_TYPE_GPIO, {});
        core.GetMetaData(result, &host);
        EXPECT_TRUE(result.stable);
        EXPECT_EQ(host.flashWPActive, slowSync);
        // With slow sync the gains stay with the ambient light and the flash gets its own; without
        // it they must end between the two.
        if (slowSync) {
            EXPECT_NEAR(result.wbGains[0], ambientRed, 100);
            EXPECT_GT(host.flashGains[0], 7500);
        } else {
            EXPECT_THAT(result.wbGains[0],
                        testing::AllOf(testing::Gt(ambientRed + 500), testing::Lt(7500)));
        }
    }
}

TEST_F(WhiteBalance, TheLEDsColoursDontDependOnTheModuleThatHasMeasuredThem) {
    const auto gains_under = [&](const sPerModuleLEDCalibData& leds, float share) {
        // Both calls start from the same 4,000 K, so that only the LED data and the sensor's bias
        // can differ.
        SetTemperature(4000);
        core.ProjectFlashWP(1, share, FLASH_LED_TYPE_DUAL_LED, leds);
        return core.GetPreCCMGain();
    };
    // It is the wide camera's, whichever of the two flashes.
    constexpr sCIspColorCalRatios wide = {0x4800, 0x3800, 0x3C00, 0x4400},
                                  tele = {0x3C00, 0x4400, 0x4800, 0x3800};
    // Shares of 0 and 1 leave one LED at a time, so a mix-up of the pairs can't average out.
    for (const u8 flashing : {WIDE_CAM_CH, TELE_CAM_CH})
        for (const float share : {0.f, 1.f}) {
            scene.meta.channel = flashing;
            // Clears the bias of the round before, which would otherwise get into the expected
            // gains.
            core.SensorCalBiasSet(neutralSensorCalGain);
            core.SensorCalBiasChannelSet(WIDE_CAM_CH, neutralSensorCalGain);
            const FixedGains expected = gains_under({0, 1, 0.55f, 0.57f, 0.72f, 0.34f}, share);
            // The first LED takes the cool pair.
            core.SensorCalBiasSet(flashing == WIDE_CAM_CH ? wide : tele);
            core.SensorCalBiasChannelSet(WIDE_CAM_CH, wide);
            // The ratios count 0x4000 as 1, so those of the wide camera are 9/8, 7/8, 15/16 and
            // 17/16. The LED data is scaled by these even when the telephoto module flashes and
            // its own ratios are set.
            const FixedGains biased = gains_under(
                {0, 1, 0.55f * 15 / 16, 0.57f * 17 / 16, 0.72f * 9 / 8, 0.34f * 7 / 8}, share);
            EXPECT_NEAR(biased[0], expected[0], 3) << int(flashing) << share;
            EXPECT_NEAR(biased[2], expected[2], 3) << int(flashing) << share;
        }
}

} // namespace awb::test
