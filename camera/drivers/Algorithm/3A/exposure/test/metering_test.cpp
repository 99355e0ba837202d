// What a frame meters while exposure is held at 10 ms, under which a grey card meters 200.

#include "camera/drivers/Algorithm/3A/exposure/CAEHdrExposureRatio.h"
#include "camera/drivers/Algorithm/3A/exposure/CFlickerDetection.h"
#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

namespace aaa::test {
namespace {

using chip::grey;

// Look() runs frames through the rig and returns only the last one's sceneBrightness; other
// results are read from `result` afterwards. 3021 is the lux at which a plain scene meters 200, so
// the lux figures below scale with it: half the light is about 1510 lux and meters 100.
struct Metering : testing::Test, Rig<> {
    Metering() : Rig(3021) {}
    u32 Look(int frames = 1) {
        while (frames-- > 0)
            Frame(true);
        return result.sceneBrightness;
    }
};

TEST_F(Metering, LeavesOutliersOutAndFindsTheQuartiles) {
    // Paint takes column, row, width and height on a grid of 16 by 16 tiles. This makes 80 tiles
    // of 100, then 8 very bright ones, and leaves 168 of 200. The 64th darkest tile lies among the
    // 80, so the lower quartile is half of 3021; the upper one lies among the 200s.
    scene.Paint(0, 0, 16, 5, grey(0.5f));
    scene.Paint(6, 7, 4, 2, grey(4));
    EXPECT_GT(Look(), 200u);
    EXPECT_NEAR(result.luxLevelLow, 1510, 10);
    EXPECT_NEAR(result.luxLevelHigh, 3021, 10);
    // The 16 brightest tiles are left out: the 8 painted ones and 8 of the 200s, which leaves 80 +
    // 160 = 240. The added 120 is half the divisor, so that 166.67 rounds to 167.
    EXPECT_EQ(result.brightness, (80 * 100 + 160 * 200 + 120) / 240);
    // Dropping the 176 brightest leaves just the 80 dark tiles, hence exactly 100.
    core.SetOutlierClipCount(256 - 80);
    EXPECT_EQ(Look(), 100u);
    const Log log;
    // With all 256 tiles dropped there is nothing to divide by. The answer must then be 1, not 0,
    // and the log must tell of it.
    core.SetOutlierClipCount(256);
    EXPECT_EQ(Look(), 1u);
    EXPECT_TRUE(log.has("The sum of weights is 0."));
}

TEST_F(Metering, AZoomNarrowsTheWeightsUnlessTheyAreTheHosts) {
    scene.Paint(4, 4, 8, 8, grey(2));
    const u32 whole = Look();
    // The region is in thousandths of the frame: left, top, width, height. This one is the middle
    // half, which is just what the bright patch covers, so the metering rises. The full region
    // below must restore the first value exactly.
    scene.meta.controlROI = {250, 250, 500, 500};
    EXPECT_GT(Look(), whole + 10);
    scene.meta.controlROI = {0, 0, 1000, 1000};
    EXPECT_EQ(Look(), whole);

    // Only the first weight is set; the others are zero. That tile lies in the corner, outside
    // both the bright patch and the zoomed region, so 200 shows that the host's weights are used
    // as they are.
    u8 weights[16][32] = {{255}};
    core.SetTileWeights(32, 16, weights[0]);
    scene.meta.controlROI = {250, 250, 500, 500};
    EXPECT_EQ(Look(), 200u);
}

TEST_F(Metering, ByWindowsBySceneAndByFixedLux) {
    core.SetMeteringMode(METERING_MODE_WINDOWS);
    EXPECT_EQ(Look(), 200u) << "none is on, so the whole frame counts";

    scene.Paint(0, 0, 16, 16, grey(0.4f));
    scene.Paint(6, 0, 4, 4, grey(1));    // region 3
    scene.Paint(0, 6, 4, 4, grey(0.1f)); // region 1
    core.StartSceneDynamicMetering();
    Look();
    // Regions are counted from 1, so region 3 is bit 2. The centre was painted 0.4, which is 80.
    EXPECT_EQ(host.sceneBrightMask, 1u << 2);
    EXPECT_EQ(host.sceneCenterAvg, 80u);
    // Tiles are numbered row * 16 + column. The bright region's tile drops to 24 and the dark
    // region's rises to 86, above the 84 of the centre, while the corner counts for nothing.
    for (const auto& [tile, weight] : {std::pair{7, 24},
                                       {6 * 16, 86},
                                       {7 * 16 + 7, 84},
                                       {7 * 16 + 4, 76},
                                       {7 * 16 + 15, 64},
                                       {0, 0}})
        EXPECT_EQ(host.sceneWeights[tile], weight) << tile;

    core.SetMeteringMode(METERING_MODE_WINDOWS);
    scene.Paint(7, 7, 2, 2, grey(2));
    // Window 4 spans 2 by 2 tiles, which are the patch itself: 400. Window 7 spans 4 by 4, of
    // which 4 tiles are 400 and 12 are 80: 2560 / 16 = 160. Both windows count alike, whatever
    // their size, so the result is 280.
    scene.Header().aeWindowSize[4] = {scene.stats_height / 8, scene.stats_width / 8};
    scene.Header().aeWindowSize[7] = {scene.stats_height / 4, scene.stats_width / 4};
    EXPECT_EQ(Look(), (400 + 160) / 2u);

    // A fixed lux overrides what the windows see: 1511 is half of 3021, so the answer is 100 and
    // no longer 280.
    core.PropertyWrite(AE_PROPERTY_FIXED_LUX, 1511);
    EXPECT_EQ(Look(), 100u);
}

TEST_F(Metering, ADarkFaceTakesItsWeightAndFadesWhenItLeaves) {
    core.SetMeteringMode(METERING_MODE_FACES);
    scene.Paint(4, 4, 8, 8, grey(0.4f));
    const u32 without = Look();
    const sCIspFDProcFaceDescr face[] = {scene.Face(4, 4, 8, 8)};
    SetFaces(face);
    // A weight of 768 out of 1024 is the 0.75 here; the rest of the frame keeps 0.25. The weight
    // is built up over frames, so the test waits for twelve.
    EXPECT_NEAR(Look(12), 0.75 * 80 + 0.25 * without, 2);
    EXPECT_NEAR(result.fdExposureDebug.faceWeight, 768, 2);
    EXPECT_GT(result.fdToneGain, 1);
    // From here exposure is free to move, unlike in Look(). The loop has to settle on the target
    // with the face counted in, which lifts the face from 80 to over 160.
    EXPECT_NEAR(Frames(60), result.targetBrightness, 8);
    EXPECT_GT(result.fdExposureDebug.faceLuma, 160u);

    // Losing the face must not make the exposure jump: one frame later most of the weight is still
    // there, and only after many more is it zero and the tone gain back at 1.
    SetFaces({});
    Frame();
    EXPECT_NEAR(result.fdExposureDebug.faceWeight, 720, 2);
    Frames(80);
    EXPECT_EQ(result.fdExposureDebug.faceWeight, 0u);
    EXPECT_EQ(result.fdToneGain, 1);
}

/// The host chooses both.
TEST_F(Metering, FewerTilesOrOtherWeightsMeterAlike) {
    // Brightness climbs from 40 at the left to 340 at the right, so weights that shift or get lost
    // when the grid changes would show in the result.
    for (int column = 0; column < 16; ++column)
        scene.Paint(column, 0, 1, 16, grey(0.2f + 0.1f * float(column)));
    scene.Paint(10, 12, 4, 4, grey(0.4f));
    const sCIspFDProcFaceDescr face[] = {scene.Face(10, 12, 4, 4)};
    SetFaces(face);
    const u32 whole = Look();
    core.SetMeteringMode(METERING_MODE_FACES);
    // A reference into the core, so each check after a Look() reads that frame's values.
    const auto& metered = core.Parts().faces.nonFilter;
    const auto expect_alike = [&](u32 sceneLuma) {
        Look();
        EXPECT_NEAR(metered.sceneLuma, sceneLuma, 5);
        EXPECT_EQ(metered.faceLuma, 80u);
    };
    expect_alike(whole);
    // Each tile now covers 2 by 2 of the painted ones. The face begins and ends at even columns
    // and rows, so it still fills whole tiles and reads exactly 80.
    scene.Header().numTilesX = scene.Header().numTilesY = 8;
    expect_alike(whole);
    core.SetMeteringMode(METERING_MODE_MATRIX);
    EXPECT_NEAR(Look(), whole, 5);
    core.SetMeteringMode(METERING_MODE_FACES);
    // A single tile can't tell the face from the rest, so only the scene's luma is checked.
    scene.Header().numTilesX = scene.Header().numTilesY = 1;
    Look();
    EXPECT_NEAR(metered.sceneLuma, whole, 5);

    scene.Header().numTilesX = scene.Header().numTilesY = 16;
    // Even weights must give the same result at any scale, since only their proportions matter; 1
    // and 255 are the ends of the range that a u8 offers above zero.
    for (const u8 weight : {64, 1, 255}) {
        u8 weights[256];
        std::ranges::fill(weights, weight);
        core.SetTileWeights(16, 16, weights);
        expect_alike(172); // the dark edge counts for more
    }
}

TEST_F(Metering, TheTargetFollowsLuxAndTheHistogramsShape) {
    core.SetMeteringMode(METERING_MODE_FACES);
    // Without histograms, lux alone sets the targets. The face's target has reached 225 by 45.4
    // lux and rises no further, while the scene's still does.
    scene.Header().histEnable = 0;
    for (const auto& [lux, target, faceTarget] :
         {std::tuple{10.f, 92u, 161}, {45.4f, 162, 225}, {100, 184, 225}}) {
        scene.lux = lux;
        scene.meta.ae.gainAnalog = 32 * 256;
        Look();
        EXPECT_EQ(result.targetBrightness, target);
        EXPECT_EQ(core.GetFDMeteringParams().faceTarget, faceTarget);
    }
    scene.Header().histEnable = 1;
    // The lux stays at 100 from the loop, where the target was 184. A mostly bright histogram must
    // push it above that, and a mostly dark one below.
    scene.Paint(0, 0, 16, 2, grey(0.05f)); // snow, with a few trees
    Look(20);
    EXPECT_GT(result.targetBrightness, 200u);
    scene.Paint(0, 0, 16, 14, grey(0.05f)); // night, with a few windows
    Look(20);
    EXPECT_LT(result.targetBrightness, 160u);
}

TEST_F(Metering, ASilhouetteCountsWhileItsReportIsFresh) {
    core.SetMeteringMode(METERING_MODE_FACES);
    core.SetBodyDetection(true);
    scene.meta.onTheFlyStats = 1;
    scene.Paint(6, 2, 4, 12, grey(0.2f));
    // The second rectangle lies wholly inside the dark patch, which meters 40. The first is twice
    // as wide and takes in as much background as patch, which would give about 120, so a luma of
    // 40 shows which one is metered.
    scene.person = {0, 1, 0, {0.25f, 0.125f, 0.5f, 0.75f}, {0.375f, 0.125f, 0.25f, 0.5f}, true};
    Look(8);
    EXPECT_NEAR(result.fdExposureDebug.faceLuma, 40, 3);
    EXPECT_GE(result.fdExposureDebug.cappedWeight, 8 * 45u);
    // The scene stays the same, so it's the age of the report alone that takes the weight away in
    // the ninth frame.
    Look();
    EXPECT_EQ(result.fdExposureDebug.cappedWeight, 0u);
}

TEST_F(Metering, AStageRaisesTheBrightness) {
    core.SetMeteringMode(METERING_MODE_FACES);
    scene.Paint(0, 0, 16, 16, grey(0.1f));
    scene.Paint(2, 5, 8, 8, grey(2));
    scene.stage = {0.1f, true};
    // A score of 0.1 doesn't switch the stage on, but once 0.2 has done so, 0.1 keeps it on. This
    // keeps a score that wavers between the two from toggling the exposure.
    const u32 hall = Look(10);
    EXPECT_FALSE(host.fdExposureState);
    scene.stage = {0.2f, true};
    Look(5);
    scene.stage = {0.1f, true}; // now enough
    // The boost shrinks as light grows: at a lux level of 255 it would be 2 - 8 / 16 = 1.5, and at
    // 0 it would be 2.
    EXPECT_NEAR(Look(31), hall * (2 - std::log2(result.luxLevel + 1) / 16), 2);
    EXPECT_EQ(host.fdExposureOut[1], 1024);
}

TEST(Motion, FindsShiftsOfLessThanASample) {
    const auto picture = [](double right, double down) {
        // Three words precede the samples, which are 32 columns by 24 rows. The values stay
        // between 4000 and 36000, so they fit a u16.
        std::vector<u16> words(3 + 32 * 24);
        for (int i = 0; i < 32 * 24; ++i)
            words[3 + i] = u16(20000 + 8000 * std::sin((i % 32 - right) * 0.5) +
                               8000 * std::cos((i / 32 - down) * 0.4));
        return words;
    };
    for (const auto& [right, down] : {std::pair{0.5, 0.0}, {-0.5, 0.25}, {0.1, -0.8}}) {
        exposure::Motion motion;
        motion.computeMotionParameters({picture(0, 0), 1}, 0);
        motion.computeMotionParameters({picture(right, down), 1}, 1);
        // Shifts come in 1/256 of a sample: half a sample is 128, and the tolerance is under 8
        // units.
        EXPECT_NEAR(motion.motionParam0 / 256.0, right, 0.03);
        EXPECT_NEAR(motion.motionParam1 / 256.0, down, 0.03);
    }
}

TEST(FlickerDetection, TurnsUnderTheOtherMainsAndNeverUnderSteadyLight) {
    // The lambda below captures this by reference, so later assignments change what its next calls
    // measure.
    u16 measuredLines = 1408; // one of two that the sensor reads
    /// The frame, counted from 1, in which the answer changes; 0: it doesn't.
    const auto turn = [&](float mains, u32 assumed, u32 timeUs, int phase, u32 window = 0,
                          u32 hand = 0) {
        SmallScene scene;
        scene.mains_hz = mains;
        scene.meta.ae.exposure = timeUs * 792;
        // A longer frame lets the lamps run on by another part of their period between frames, so
        // each phase makes the bands drift differently.
        scene.meta.ae.vFrameSize += 37 * phase;
        scene.Header().lrsHeight = measuredLines;
        // The cast relies on the enum's values: true becomes 1 for 60 Hz, false 0 for 50 Hz.
        CFlickerDetection detector("flicker", nullptr, eCAEAntiFlickeringMode(assumed == 60), 7);
        detector.Config(scene.pixel_clock, scene.line_length);
        for (int frame = 1; frame <= 60; ++frame) {
            scene.Shoot();
            FlickerProfile profile = *FlickerProfile::Of(scene.Stats());
            for (u32& row : std::span(profile.rows).first(16))
                row += window;
            profile.rows[0] += frame % 2 * hand;
            if (detector.Process(profile.rows, profile.lineCount, scene.meta.ae, 0) != assumed)
                return frame;
        }
        return 0;
    };
    int best = 99;
    for (int phase = 0; phase < 12; ++phase) {
        // 8333 us is one whole pulse of 60 Hz lamps, 1/120 s, so their light evens out and bands
        // that remain speak for 50 Hz. The lower bound of ten frames guards against turning on a
        // brief disturbance.
        const int frame = turn(50, 60, 8333, phase);
        EXPECT_THAT(frame, testing::AllOf(testing::Ge(10), testing::Le(25))) << phase;
        best = std::min(best, frame);
    }
    EXPECT_EQ(best, 10);
    EXPECT_NE(turn(60, 50, 10000, 5), 0);
    constexpr u32 daylight = 3'000'000; // in a window, far brighter than what the lamps light
    // Four pulses of 60 Hz lamps take 33333 us and two take 16667, so these exposures leave a
    // faint ripple even under the right mains. It must not cause a turn, while 50 Hz must still be
    // found.
    for (const u32 in_its_frame : {33211, 33051, 16367}) { // a little short
        EXPECT_NE(turn(50, 60, in_its_frame, 0), 0) << in_its_frame;
        EXPECT_EQ(turn(60, 60, in_its_frame, 0), 0) << in_its_frame;
        EXPECT_NE(turn(50, 60, in_its_frame, 0, daylight), 0) << in_its_frame;
        EXPECT_EQ(turn(60, 60, in_its_frame, 0, daylight), 0) << in_its_frame;
    }
    EXPECT_EQ(turn(0, 60, 8333, 0), 0);
    EXPECT_EQ(turn(60, 60, 8333, 5), 0);
    EXPECT_EQ(turn(50, 50, 9990, 0, 0, 20'000), 0); // which moves at the edge
    EXPECT_EQ(turn(50, 60, 8200, 0), 0);            // says nothing about 60 Hz

    measuredLines = 1024; // in little more than a period
    for (int phase = 0; phase < 12; ++phase) {
        EXPECT_THAT(turn(50, 60, 8333, phase), testing::AllOf(testing::Ge(10), testing::Le(25)));
        EXPECT_EQ(turn(60, 60, 8333, phase), 0);
    }
    measuredLines = 640; // in two thirds of one: two frames in three have no whole band
    for (int phase = 0; phase < 12; ++phase) {
        EXPECT_NE(turn(50, 60, 8333, phase), 0) << phase;
        EXPECT_EQ(turn(60, 60, 8333, phase), 0);
    }

    // Mains that the caller states win at once, over the 60 Hz given at construction and with rows
    // that show nothing.
    CFlickerDetection detector("flicker", nullptr, CAE_ANTI_FLICKER_60HZ, 7);
    u32 rows[200] = {};
    EXPECT_EQ(detector.Process(rows, 128, {}, 50), 50u);
}

TEST(FlickerDetection, SteadyFramesBringTheDoubtBack) {
    CFlickerDetection detector("flicker", nullptr, CAE_ANTI_FLICKER_60HZ, 7);
    detector.Config(SmallScene::pixel_clock, SmallScene::line_length);
    sAEMetaData exposure = {};
    exposure.integrationTimeUs = 8333;
    u32 phase = 0, frequency = 60;
    // A '~' swaps the bands and a '.' repeats the frame before, so that nothing differs. The
    // assertion at the top of the loop demands 60 until the last frame: the three still frames in
    // the middle must delay the turn to the sixteenth.
    for (const char bands : std::string_view(".~~~~~~~~...~~~~")) {
        ASSERT_EQ(frequency, 60u);
        phase += bands == '~';
        u32 rows[32];
        for (u32 row = 0; row < std::size(rows); ++row)
            rows[row] = 1000 + 200 * ((row / 4 + phase) % 2);
        frequency = detector.Process(rows, 6000, exposure, 0);
    }
    EXPECT_EQ(frequency, 50u);
}

TEST(FlickerDetection, AMovingSubjectIsNoFlicker) {
    sAEMetaData exposure = {};
    exposure.integrationTimeUs = 8333;
    const auto found = [&](u32 lineCount, u32 width) {
        CFlickerDetection detector("flicker", nullptr, CAE_ANTI_FLICKER_60HZ, 7);
        detector.Config(SmallScene::pixel_clock, SmallScene::line_length);
        u32 frequency = 60;
        for (u32 frame = 0; frame < 10; ++frame) {
            u32 rows[32];
            // The offset of 11 puts edges inside the picture so that a whole stripe is in view: at
            // a width of 15, rows 4 to 18. Over 2048 lines a row stands for 64, so that stripe is
            // 960 lines. Adding the frame number swaps light and dark each time.
            for (u32 row = 0; row < std::size(rows); ++row)
                rows[row] = 1000 + 200 * (((row + 11) / width + frame) % 2);
            frequency = detector.Process(rows, lineCount, exposure, 0);
        }
        return frequency;
    };
    EXPECT_EQ(found(2048, 10), 60u);
    EXPECT_EQ(found(2048, 15), 50u); // as wide as a band of the lamps
    EXPECT_EQ(found(2048, 20), 60u);
    EXPECT_EQ(found(2816, 11), 60u); // where the lamps have more than one
}

struct HdrRatio : testing::Test {
    HdrRatio() {
        // 100 by 100 makes the 10000 pixels that Step() puts into each histogram. Ratios are in
        // 1/256, so 256 means 1.
        meta.rgbHistWidth = meta.rgbHistHeight = 100;
        meta.ae.luxLevel = 750;
        meta.ae.hdrRatio = meta.ae.ev0Ratio = 256;
        for (u32 i = 0; i < curve.size(); ++i)
            curve[i] = u16(std::min(i * 256, 65535u));
    }
    float Step(u32 clipped) {
        sRGBHistStats histograms = {};
        for (auto& bins : histograms.bins)
            bins[100] = 10000 - (bins[255] = clipped);
        estimator.BuildEndHist(histograms, curve);
        estimator.Process(meta, out);
        // The answer becomes the ratio of the next frame, as if the exposure had followed it.
        // Without this the steps wouldn't build on each other.
        meta.ae.hdrRatio = out.value;
        return out.value / 256.0f;
    }
    CAEHdrExposureRatio estimator{"HDR", nullptr};
    sMetaData meta = {};
    ToneCurve curve;
    sAEHDRExposureOutputMeta out = {};
};

TEST_F(HdrRatio, RisesWithClippingToWhatTheLightAllows) {
    // The rise is gradual: 75 steps stay below 4.5 and the 76th reaches it exactly. After that the
    // ratio holds and no change is reported.
    for (int step = 1; step < 76; ++step)
        ASSERT_LT(Step(500), 4.5);
    EXPECT_EQ(Step(500), 4.5);
    EXPECT_EQ(Step(500), 4.5);
    EXPECT_FALSE(out.changed);
    for (int step = 0; step < 5; ++step)
        EXPECT_EQ(Step(0), 4.5);
    // Even without clipping the ratio stays until a decrease is allowed, and then it falls by
    // about 1% a frame: 4.5 * 0.99 = 4.455. A forced 9 may pass the light's 4.5, but ends at 7.5.
    meta.hdrRatioDecreaseAllowed = 1;
    EXPECT_NEAR(Step(0), 4.455, 0.005);
    estimator.PropertyWrite(AE_HDR_PROPERTY_FORCE, 9 * 256);
    EXPECT_EQ(Step(0), 7.5);
}

TEST_F(HdrRatio, TellsOfAChangeThatWasHeldBack) {
    Step(0);
    estimator.PropertyWrite(AE_HDR_PROPERTY_DISABLE, 0);
    // Equal limits pin the ratio to 4. While disabled, the new value comes with `hold`; enabling
    // it must then report the change once, though the value itself stays 4.
    for (const auto limit : {AE_HDR_PROPERTY_MAX_RATIO, AE_HDR_PROPERTY_MIN_RATIO})
        estimator.PropertyWrite(limit, 4 * 256);
    EXPECT_EQ(Step(0), 4);
    EXPECT_TRUE(out.hold);
    estimator.PropertyWrite(AE_HDR_PROPERTY_ENABLE, 0);
    EXPECT_EQ(Step(0), 4);
    EXPECT_TRUE(out.changed && !out.hold);
    Step(0);
    EXPECT_FALSE(out.changed);
}

TEST_F(HdrRatio, SurvivesAnEmptyRegionAndALowCurve) {
    // No width means no pixels to take a share of; the ratio must stay at 1.
    meta.rgbHistWidth = 0;
    EXPECT_EQ(Step(500), 1);
    meta.rgbHistWidth = 100;
    // The halved curve never reaches full white, yet the last bin must still count as clipped.
    for (u16& level : curve)
        level /= 2;
    EXPECT_GT(Step(500), 1);
    for (int step = 0; step < 10; ++step)
        Step(0);
    EXPECT_LT(out.smoothedScore, 8);
}

TEST_F(HdrRatio, ABiasClimbsInEighthsOfAStop) {
    estimator.PropertyWrite(AE_HDR_PROPERTY_MODE, HDR_ADJUST_AE_BIAS);
    for (int step = 1; step <= 20; ++step)
        EXPECT_NEAR(Step(500), std::exp2(std::min(step, 16) / 8.0), 0.005);
    EXPECT_EQ(out.mode, HDR_ADJUST_AE_BIAS);

    // Wherever it begins: in the next stream, in one whose tuning has a bias, and where it's told.
    constexpr double step = 1.0905;
    estimator.Initialize();
    // The fed-back ratio is still 4 here, so a result of one step above 1 shows that the start
    // comes from ev0Ratio instead.
    EXPECT_NEAR(Step(500), step, 0.005);
    // 362 / 256 is about the square root of 2, half a stop. With nothing clipped the bias steps
    // down from there, and needs no hdrRatioDecreaseAllowed for it.
    meta.ae.ev0Ratio = 362;
    estimator.Initialize();
    EXPECT_NEAR(Step(0), std::sqrt(2) / step, 0.005);
    estimator.PropertyWrite(AE_HDR_PROPERTY_FORCE, 2 * 256);
    EXPECT_EQ(Step(0), 2);
    EXPECT_NEAR(Step(500), 2 * step, 0.005);
}

} // namespace
} // namespace aaa::test
