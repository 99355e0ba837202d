// The loop before the small scene.

#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

#include <cstring>

namespace aaa::test {
namespace {

using testing::AllOf;
using testing::Ge;
using testing::Le;

// The usual target is 200, with 4% allowed to either side.
const auto on_target = AllOf(Ge(192u), Le(208u));

TEST(ExposureLoop, SpreadsAStepOverTheSensorsDelayAndThenRests) {
    Rig rig(1000);
    rig.Frames(12);
    // Four times the light gives 800. Three frames still show the old setting, since the sensor is
    // late by that much. Then the correction comes in three equal ratios of about 0.63, the cube
    // root of 1/4: 800, 504, 317, 200. The way back mirrors it with 1.59.
    for (const auto& [lux, course] : {std::pair{4000.f, std::array{799, 799, 799, 501, 315, 199}},
                                      {1000.f, {49, 49, 49, 79, 126, 200}}}) {
        rig.scene.lux = lux;
        for (const int expected : course)
            EXPECT_NEAR(rig.Frame(), expected, expected * 0.021) << lux;
        rig.Frames(3);
        const u16 sent = rig.sent;
        rig.Frames(20);
        // An unchanged number means that no new setting went to the sensor in 20 frames: the loop
        // rests and does not hunt around the target.
        EXPECT_EQ(rig.sent, sent);
        EXPECT_TRUE(rig.result.isStable);
    }
}

TEST(ExposureLoop, AStartInDaylightKeepsItsBrightness) {
    Rig rig(10'000);
    rig.core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1);
    // The first frame is exposed for 1/120 s.
    rig.scene.meta.ae.exposure = SmallScene::pixel_clock / 120;
    rig.Frames(4);
    for (int frame = 0; frame < 25; ++frame)
        EXPECT_THAT(rig.Frame(), on_target) << frame;
}

TEST(ExposureLoop, ASettingWaitsUntilTheSensorHasRoom) {
    Rig rig(300);
    rig.core.SetOneFrameAEEnable(false);
    ASSERT_THAT(rig.Frames(40), on_target);
    rig.core.SetMaxIntegrationTime(60'000);
    rig.Frame();
    // The limit changes again after a single frame, while the setting for 60 ms may still be on
    // its way to the sensor. If the second change were dropped for lack of room, the time would
    // stay above 10 ms.
    rig.core.SetMaxIntegrationTime(10'000);
    rig.Frames(12);
    EXPECT_LE(rig.scene.meta.ae.integrationTimeUs, 10'000u);
}

TEST(ExposureLoop, SettlesAfterAnyStepWithoutOvershoot) {
    constexpr float levels[] = {40, 95, 330, 900, 1000, 1130, 3600, 12000, 30000};
    // All pairs of levels, including equal ones, with two table modes: 2 * 9 * 9 = 162 runs.
    for (const u8 tableMode : {0, 2})
        for (const float from : levels)
            for (const float to : levels) {
                SCOPED_TRACE(testing::Message() << from << " to " << to << ", " << +tableMode);
                Rig rig(from);
                rig.core.ExposureGainTableSet(0, eCAETableType(4), 0, nullptr, tableMode);
                rig.sent = rig.scene.meta.ae.counter = 0xfff4; // the counter wraps on the way
                ASSERT_THAT(rig.Frames(35), on_target);
                rig.scene.lux = to;
                for (int frame = 0; frame < 35; ++frame) {
                    const u32 brightness = rig.Frame();
                    // A rise in light makes the image too bright, so it has to come down to the
                    // target without falling below 192. A fall in light is the mirror case and may
                    // not exceed 208. One step across the band fails the run.
                    ASSERT_TRUE(to > from ? brightness >= 192 : brightness <= 208) << brightness;
                }
                EXPECT_THAT(rig.result.sceneBrightness, on_target);
                // The estimate of the light has to be right as well, whatever time and gain the
                // loop chose to reach the target.
                EXPECT_NEAR(rig.result.luxLevel, to, to * 0.03);
            }
}

TEST(ExposureLoop, RunsOutOfExposureInTheDarkAndSaysSo) {
    // With steps of 100 the sensor reports 4096 / 100 * 100 = 4000, less than the limit. The loop
    // must still see that it has no gain left, or it would keep asking and not report
    // underexposure.
    for (const u32 steps : {1, 100}) { // of the sensor's gain, which it rounds down
        SCOPED_TRACE(steps);
        Rig rig(10);
        for (int frame = 0; frame < 12; ++frame) {
            rig.scene.Shoot();
            rig.scene.meta.ae.gainAnalog -= rig.scene.meta.ae.gainAnalog % steps;
            rig.Iterate();
            rig.Send();
        }
        // Two frame times at 30 frames a second, the longest exposure that the rig's limits allow.
        EXPECT_NEAR(milliseconds(rig.scene.meta.ae.exposure), 66.7, 0.05);
        EXPECT_EQ(rig.scene.meta.ae.gainAnalog, 16 * 256 / steps * steps);
        bool stable, over, under;
        rig.core.GetStability(stable, over, under);
        EXPECT_TRUE(!stable && !over && under);
        EXPECT_TRUE(rig.host.gainCapped && rig.host.atMaxFrame);
    }
}

TEST(ExposureLoop, SettingsMoveTheResult) {
    // Each case changes one setting of a settled loop, then the light, and names the brightness
    // and time at which the loop must come to rest. A bias of 384, for instance, is 384 / 256 =
    // 1.5, so the target of 200 becomes 300.
    const struct {
        const char* name;
        void (*set)(CAEAFE&);
        float lux;
        int brightness;
        double milliseconds;
    } cases[] = {
        {"bias", [](CAEAFE& core) { core.SetExposureBias(384, 7, false); }, 1000, 300, 33.33},
        {"target by lux", [](CAEAFE& core) { core.SetLuxTargetEnable(true); }, 4000, 345, 8.33},
        {"longest time", [](CAEAFE& core) { core.SetMaxIntegrationTime(17000); }, 200, 200, 16.67},
        {"the longest time as whole bands, but for its fraction of a microsecond",
         [](CAEAFE& core) {
             core.ExposureGainTableSet(0, eCAETableType(4), 0, nullptr, 2);
             // Two flicker bands at 60 Hz last 16,666.67 us, a fraction more than this limit.
             // Rounding down strictly would leave a single band of 8.33 ms.
             core.SetMaxIntegrationTime(16'666);
         },
         200, 200, 16.67},
        {"shutter limit",
         [](CAEAFE& core) {
             core.PropertyWrite(AE_PROPERTY_SHUTTER_GAIN_SCALE, 16 * 256);
             // The limit of 4000 us is reached because the scale above lets the gain take over.
             core.PropertyWrite(AE_PROPERTY_SHUTTER_LIMIT, 4000);
         },
         1000, 200, 4},
        {"least gain", [](CAEAFE& core) { core.SetGainCapMin(512); }, 8000, 200, 1.89},
        {"lock", [](CAEAFE& core) { core.PropertyWrite(AE_PROPERTY_MODE, 1); }, 4000, 400, 8.33},
        {"digital gain", [](CAEAFE& core) { core.SetMaxDG(512); }, 10, 141, 66.66},
        {"manual time, set before the sensor's clock and a table",
         [](CAEAFE& core) {
             // Starts the core again, so that the manual time is set first and has to outlast both
             // the boundaries and the table that follow.
             core.Initialize();
             core.SetManualMode(AE_MANUAL_MODE_INTEGRATION_TIME);
             core.SetIntegrationTime(5000, false);
             core.UpdateEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL);
             core.ExposureGainTableSet(0, eCAETableType(4), 0, nullptr, 2);
         },
         1000, 200, 5},
        {"EV minus", [](CAEAFE& core) { core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1); },
         20000, 200, 1.07},
        {"as much EV minus as the statistics can make up for",
         [](CAEAFE& core) {
             core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1);
             // Asks for a ratio of 9, yet the expected 0.25 ms is only about 4.3 times shorter
             // than the 1.07 ms of the case before.
             core.PropertyWrite(AE_PROPERTY_EV_MINUS_RATIO, 9 * 256);
         },
         20000, 200, 0.25},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        Rig rig(1000);
        // Settles first, so that each setting reaches a running loop and not a fresh one.
        rig.Frames(20);
        one.set(rig.core);
        rig.scene.lux = one.lux;
        EXPECT_NEAR(rig.Frames(70), one.brightness, one.brightness * 0.04);
        EXPECT_NEAR(milliseconds(rig.scene.meta.ae.exposure), one.milliseconds,
                    one.milliseconds * 0.04);
    }
}

TEST(ExposureLoop, LimitsAndTablesHoldInASteadySceneToo) {
    // Returns the gain, as a factor, that the loop uses after `set` while the light stays the
    // same. The brightness is already right, so metering alone gives no reason for a new setting;
    // the changed limit has to cause one. Being on target afterwards shows that time and gain were
    // traded against each other.
    const auto gain_behind = [](void (*set)(CAEAFE&)) {
        Rig rig(300);
        EXPECT_THAT(rig.Frames(30), on_target);
        set(rig.core);
        EXPECT_THAT(rig.Frames(8), on_target);
        return rig.scene.meta.ae.gainAnalog / 256.0;
    };
    EXPECT_NEAR(gain_behind([](CAEAFE&) {}), 3.1, 0.1);
    EXPECT_LE(gain_behind([](CAEAFE& core) { core.SetGainCap(2 * 256); }), 2);
    // Above this gain the frames are to become longer first, so the gain falls while the
    // brightness stays.
    EXPECT_LE(gain_behind([](CAEAFE& core) { core.SetMaxFrameRateGainLimit(2 * 256); }), 2.3);
    EXPECT_GE(gain_behind([](CAEAFE& core) { core.SetGainCapMin(6 * 256); }), 6);
    EXPECT_GE(gain_behind([](CAEAFE& core) {
                  // Times are in nanoseconds and gains in 256ths: 4 ms at a gain of 1, then 8.3 ms
                  // at up to 0x4000 / 256 = 64. With a time of 8.3 ms instead of about 33 ms, the
                  // gain of 3.1 has to grow about fourfold, to 12 or more.
                  constexpr sCAEExpGainEntry shortTimes[] = {{4'000'000, 256}, {8'300'000, 0x4000}};
                  core.ExposureGainTableSet(0, eCAETableType(4), 2, shortTimes, 1);
              }),
              12);
}

TEST(ExposureLoop, APanoramasNarrowerWindowHoldsInASteadySceneToo) {
    Rig rig(1000);
    rig.Frames(20);
    rig.core.PropertyWrite(AE_PROPERTY_MODE, AE_MODE_EV_LOCK);
    rig.scene.lux = 1500;
    // Half as much light again lies within the usual window of the lock, so the loop still
    // corrects it.
    EXPECT_THAT(rig.Frames(30), on_target);
    // With no room to either side the exposure has to return to the locked one. The scene is 1.5
    // times as bright as when it was locked, which gives 200 * 1.5 = 300.
    rig.core.SetLockLimits(0, 0);
    EXPECT_NEAR(rig.Frames(8), 300, 8);
}

TEST(ExposureLoop, TheHostsLimitsOutliveAFastFocusSearch) {
    Rig rig(10);
    rig.core.SetMaxIntegrationTime(17'000);
    rig.core.SetMaxFrameRateGainLimit(1000);
    rig.core.SetGainCap(2 * 256); // which can be raised again
    rig.core.SetGainCap(8 * 256);
    sEITParams fast = sensor_limits();
    // Frames of half the length stand for a configuration in which the host's 17 ms would not fit.
    fast.uVirtFrmHeight = fast.uMaxVirtFrmHeight = SmallScene::frame_lines / 2;
    rig.core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_HIGH_FPS, fast);
    rig.core.UpdateEITBoundaries(CONTEXT_SWITCH_CONFIG_HIGH_FPS);
    // On the way back the limits have to be the host's again, not those that the shorter frames
    // had forced.
    rig.core.UpdateEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL);
    rig.Frames(12);
    // 17 ms hold two whole bands of 8.33 ms, so the time comes to 16.67 ms.
    EXPECT_NEAR(milliseconds(rig.scene.meta.ae.exposure), 16.67, 0.05);
    EXPECT_EQ(rig.scene.meta.ae.gainAnalog, 8 * 256);
    EXPECT_EQ(rig.core.GetMaxFrameRateGainLimit(), 1000u);

    // Also those that are set between two streams, when the first has ended in the search.
    rig.core.UpdateEITBoundaries(CONTEXT_SWITCH_CONFIG_HIGH_FPS);
    // The reset comes while the fast configuration is in use. The cap that follows must
    // nevertheless count for the normal one, in which the next frames run.
    rig.core.Reset();
    rig.core.SetGainCap(4 * 256);
    rig.Frames(12);
    EXPECT_EQ(rig.scene.meta.ae.gainAnalog, 4 * 256);
}

TEST(ExposureLoop, FollowsTheMains) {
    Rig rig(1000);
    rig.Frames(12);
    // Light flickers at twice the mains frequency, so 60 Hz gives bands of 8.33 ms, and three of
    // them fit here.
    EXPECT_NEAR(milliseconds(rig.scene.meta.ae.exposure), 25, 0.001);
    // The frequency carries 16 fractional bits. Bands at 50 Hz last 10 ms, so the three bands now
    // take 30 ms.
    rig.mains = 50 << 16;
    rig.Frame();
    EXPECT_TRUE(rig.host.flickerFreqChanged);
    // Asks for a second result without sending the first one. The change of frequency has been
    // reported by then and must not be reported again.
    rig.Intake();
    rig.core.GetMetaData(rig.scene.meta, rig.result, &rig.host);
    EXPECT_FALSE(rig.host.flickerFreqChanged) << "with a frame that is skipped";
    EXPECT_THAT(rig.Frames(4), on_target);
    EXPECT_NEAR(milliseconds(rig.scene.meta.ae.exposure), 30, 0.001);
    rig.mains = ~0u;
    rig.Frames(5);
    // With this value the time is no longer rounded to bands, so it alone meets the target and the
    // gain falls to 1.
    EXPECT_NEAR(rig.scene.meta.ae.gainAnalog, 256, 1);
}

TEST(ExposureLoop, HoldsWhenToldToOrWithoutStatistics) {
    Rig rig(1000);
    rig.Frames(12);
    const u16 sent = rig.sent;
    // Kept from the settled state at 1000 lux; it is the base for the bias further down.
    const u64 held = rig.core.CurrentEIT();
    rig.scene.lux = 2000;
    // The bias of 128 / 256 halves the target, but it arrives while the loop holds.
    rig.core.SetExposureBias(128, 9, true);
    // Twice the light at the held exposure gives 400. The target still reads 200, as the new bias
    // has not been applied.
    EXPECT_NEAR(rig.Frame(true), 400, 4);
    EXPECT_EQ(rig.host.targetBrightness, 200u);

    const Log log;
    // One column more than the matrix can take. The statistics are refused, and no setting may be
    // derived from them.
    rig.scene.Header().numTilesX = 17;
    rig.Frame();
    EXPECT_TRUE(log.has("numTilesX <= AE_MATRIX_MAX_HOR_COUNT"));
    EXPECT_EQ(rig.sent, sent);

    rig.scene.Header().numTilesX = 16;
    rig.Intake();
    rig.result.contextSwitchConfig = -1;
    // Applies the waiting bias to the exposure kept above. Half of it at twice the light meters
    // 200 again.
    rig.core.GetMetaDataExpBias(rig.scene.meta, held, rig.result, nullptr, true);
    rig.Send();
    // The new setting needs these frames to pass through the sensor's delay; holding keeps the
    // loop from correcting it meanwhile.
    for (int frame = 0; frame < 3; ++frame)
        rig.Frame(true);
    EXPECT_NEAR(rig.result.sceneBrightness, 200, 3);
    EXPECT_EQ(rig.result.exposureBiasId, 9u);
}

TEST(ExposureLoop, WhatIsSetWhileItHoldsKnowsThatEVMinusIsOff) {
    Rig rig(20'000);
    rig.core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1);
    rig.Frames(70);
    // Makes sure that the exposure really was reduced; 256 means no reduction, so without this the
    // rest would prove nothing.
    ASSERT_GT(rig.result.ev0Ratio, 300);
    rig.Frame(true);
    rig.core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 0);
    rig.Intake();
    rig.result.contextSwitchConfig = -1;
    // The held exposure still counts on the reduction, which has just been switched off. The
    // result must come back with a ratio of 1 and an exposure that meets the full target without
    // it.
    rig.core.GetMetaDataExpBias(rig.scene.meta, rig.core.CurrentEIT(), rig.result, nullptr, true);
    EXPECT_EQ(rig.result.ev0Ratio, 256);
    rig.Send();
    for (int frame = 0; frame < 3; ++frame)
        rig.Frame(true);
    EXPECT_THAT(rig.result.sceneBrightness, on_target);
}

TEST(ExposureLoop, BinsInTheDarkAndComesBack) {
    Rig rig(100);
    sEITParams binned = sensor_limits();
    binned.uGainFactor = 64;
    rig.core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT, binned);
    rig.core.ConfigureContextSwitch(CONTEXT_SWITCH_MODE_AUTO);
    std::vector<int> switches;
    // Runs 150 frames at one level of light, records each change of configuration and returns the
    // last brightness.
    const auto run = [&](float lux) {
        rig.scene.lux = lux;
        for (int frame = 0; frame < 150; ++frame) {
            rig.Frame();
            if (!rig.result.contextSwitchPending) continue;
            // The stream stops for a switch: no frame of the old configuration follows.
            switches.push_back(rig.result.contextSwitchConfig);
            // Two more frames are shot without being processed, so that the settings still on
            // their way run out.
            rig.scene.Shoot();
            rig.scene.Shoot();
        }
        return rig.result.sceneBrightness;
    };
    EXPECT_THAT(run(100), on_target);
    // In the low light configuration the loop settles at half of the usual target.
    EXPECT_NEAR(run(5), 100, 8);
    // The estimate must stay at 5 lux, so the higher sensitivity of the binned image has to be
    // taken out of it.
    EXPECT_NEAR(rig.result.luxLevel, 5, 1);
    rig.core.SetMeteringMode(METERING_MODE_FACES);
    run(5);
    EXPECT_LE(rig.core.GetTargetBrightness(), 100u) << "also without a face";
    rig.core.SetMeteringMode(METERING_MODE_MATRIX);
    EXPECT_THAT(run(100), on_target);
    // One switch there and one back. Further entries would mean that the loop wavers between the
    // two configurations.
    EXPECT_THAT(switches, testing::ElementsAre(1, 0));
}

TEST(ExposureLoop, WhileBinningTheTargetOfFacesRisesAgain) {
    Rig rig(1000);
    rig.core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT, sensor_limits());
    rig.core.SetMeteringMode(METERING_MODE_FACES);
    rig.scene.meta.binningKind = 1;
    rig.Frames(80);
    // Kept to compare with exactly, since the lowered target has to rise again all the way and not
    // just part of it.
    const u32 target = rig.core.GetTargetBrightness();
    rig.scene.lux = 5;
    rig.Frames(80);
    EXPECT_LT(rig.core.GetTargetBrightness(), target);
    rig.scene.lux = 1000;
    rig.Frames(80);
    EXPECT_EQ(rig.core.GetTargetBrightness(), target);
}

TEST(ExposureLoop, WhatFacesHaveAskedForEndsWithTheirMode) {
    for (const auto configuration :
         {CONTEXT_SWITCH_CONFIG_NORMAL, CONTEXT_SWITCH_CONFIG_LOW_LIGHT}) {
        Rig rig(10);
        rig.core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT, sensor_limits());
        rig.scene.meta.binningKind = configuration;
        rig.core.SetMeteringMode(METERING_MODE_FACES);
        rig.scene.Paint(4, 4, 8, 8, chip::grey(0.4f));
        const sCIspFDProcFaceDescr face[] = {rig.scene.Face(4, 4, 8, 8)};
        rig.SetFaces(face);
        rig.Frames(30);
        // Both checks make sure that the face had changed tone and target. Otherwise leaving the
        // mode would have nothing to undo.
        ASSERT_GT(rig.result.fdToneGain, 1);
        ASSERT_LT(rig.core.GetTargetBrightness(), 190u);
        rig.core.SetMeteringMode(METERING_MODE_MATRIX);
        rig.scene.lux = 300;
        EXPECT_THAT(rig.Frames(30), on_target);
        // Exactly 1, as a remainder of the face's gain would go on brightening the image.
        EXPECT_EQ(rig.result.fdToneGain, 1);
    }
}

TEST(ExposureLoop, AFlashThatEndsBinningLeavesItItsLongestFrame) {
    Rig rig(5);
    rig.core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT, sensor_limits());
    // A reference into the core, so the later checks see its current state; `longest` is a copy
    // from before the flash.
    const sEITParams& binned = *rig.core.GetEITBoundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT);
    const u32 longest = binned.uMaxVirtFrmHeight;
    sAEMainFlashParams params = {};
    params.uMaxVirtFrmHeightMainFlash = SmallScene::frame_lines;
    rig.core.SetMainFlashParamsSet(params);
    rig.scene.meta.binningKind = 1;
    rig.Frames(2);
    rig.core.StoreAEParamsWithFlashOff();
    rig.core.BeginFlash();
    EXPECT_LT(binned.uMaxVirtFrmHeight, longest);
    // The configuration changes between the start of the flash and its end. The longest frame has
    // to be given back to the binned configuration that lost it, although that is no longer the
    // one in use.
    rig.scene.meta.binningKind = 0;
    rig.Frames(2);
    rig.core.RestoreFlashOffAEParams(rig.scene.meta, rig.result, nullptr, nullptr, nullptr);
    EXPECT_EQ(binned.uMaxVirtFrmHeight, longest);
}

TEST(ExposureLoop, TheShortExposureGoesInTheDarkWithHysteresis) {
    for (const u8 tableMode : {0, 3}) {
        Rig rig(1000);
        rig.core.ExposureGainTableSet(0, eCAETableType(4), 0, nullptr, tableMode);
        rig.scene.meta.isSifrOn = 1;
        EXPECT_THAT(rig.Frames(15), on_target);
        const sAEMetaData& got = rig.scene.meta.ae;
        ASSERT_TRUE(got.sifrSkipRatio);
        // Time and gain of the short exposure together come to a quarter of the long one's.
        EXPECT_NEAR(double(got.sifrShutter) * got.sifrAG / got.exposure / got.gainAnalog, 0.25,
                    0.01);
        EXPECT_EQ(got.RDOffset, 3086u);
        // The long exposure has to fit into the rows that remain after the offset. The 64-bit
        // factor keeps the product of rows and clocks from overflowing.
        EXPECT_GE((got.vFrameSize - got.RDOffset + 1) * u64{4128}, got.exposure);

        const auto& solver = rig.core.Parts().solver;
        EITUpdateParams set = {};
        // A value 5% below the turning point, where the answer depends on what was chosen before:
        // the short exposure stays if it is on and does not return if it is off. Both are asked,
        // before and after the dark.
        const u64 between = solver.sifrTurnoffEIT * 95 / 100;
        solver.DecideSifr(between, set, false);
        EXPECT_TRUE(set.sifrOn && set.sifrWeight == 0);
        rig.scene.lux = 30;
        EXPECT_THAT(rig.Frames(40), on_target);
        EXPECT_FALSE(got.sifrSkipRatio);
        solver.DecideSifr(between, set, false);
        EXPECT_FALSE(set.sifrOn);
    }
}

TEST(ExposureLoop, AtSixtyFramesASecondThereIsTimeForBothExposures) {
    // 2496 * 5288 clocks at 792 MHz last 16.67 ms, one frame at 60 a second. The offset of 7.8 ms
    // leaves 8.87 ms, enough for one flicker band of 8.33 ms.
    constexpr u32 line = 2496, frame = 5288;
    Rig rig(1000);
    rig.core.SetVirtualFrameSize(line, frame, frame, 0);
    rig.scene.meta.isSifrOn = 1;
    EXPECT_THAT(rig.Frames(20), on_target);
    const sAEMetaData& got = rig.scene.meta.ae;
    EXPECT_TRUE(got.sifrSkipRatio);
    EXPECT_NEAR(milliseconds(u64{got.RDOffset} * line), 7.8, 0.01);
}

/// Beside it, frames at 30 a second have time for one flicker band of 10 ms.
TEST(ExposureLoop, TheShortExposureGoesWhenTheLongOneNeedsItsTime) {
    for (const u8 tableMode : {0, 2}) {
        SCOPED_TRACE(+tableMode);
        Rig rig(150);
        rig.mains = 50 << 16;
        rig.core.ExposureGainTableSet(0, eCAETableType(4), 0, nullptr, tableMode);
        // Equal shortest and longest frames fix the rate, so the loop cannot make room by slowing
        // down.
        rig.core.SetVirtualFrameSize(SmallScene::line_length, SmallScene::frame_lines,
                                     SmallScene::frame_lines, 0);
        rig.scene.meta.isSifrOn = 1;
        EXPECT_THAT(rig.Frames(40), on_target);
        // At 1000 lux the target takes about 30 ms at a gain of 1, so 150 lux takes about 200 ms.
        // One band of 10 ms at the highest gain of 16 gives only 160, and the short exposure has
        // to make way.
        EXPECT_FALSE(rig.scene.meta.ae.sifrSkipRatio);
        // Only one band of 10 ms fits into this limit, with or without the short exposure. Giving
        // that up would gain nothing, so it comes back.
        rig.core.SetMaxIntegrationTime(12'000);
        rig.Frames(20);
        EXPECT_TRUE(rig.scene.meta.ae.sifrSkipRatio) << "the long one has all that it may";
    }
}

/// The result that ends it still leaves it its rows, and meets the target with gain.
TEST(ExposureLoop, TheLongExposureGetsTheTimeOfTheShortOneThatHasGone) {
    // In a frame of 33.3 ms fit three bands of 10 ms at 50 Hz, or four of 8.33 ms at 60 Hz.
    for (const auto& [mains_hz, longest] : {std::pair{50, 30.0}, {60, 33.3}}) {
        SCOPED_TRACE(mains_hz);
        Rig rig(100);
        rig.mains = u32(mains_hz) << 16;
        // 24 lines of blanking take 24 * 5.2 us = 0.125 ms, which the tolerance of 0.2 ms below
        // covers.
        rig.core.SetSensorBlanking(24, 0);
        rig.core.SetGainCap(64 * 256);
        rig.scene.meta.isSifrOn = 1;
        EXPECT_THAT(rig.Frames(40), on_target);
        ASSERT_TRUE(rig.scene.meta.ae.sifrSkipRatio);
        // Up to here the frames could grow to hold both exposures. Now their length is fixed, and
        // the long exposure needs the rows of the short one.
        rig.core.SetVirtualFrameSize(SmallScene::line_length, SmallScene::frame_lines,
                                     SmallScene::frame_lines, 0);
        EXPECT_THAT(rig.Frames(20), on_target);
        EXPECT_FALSE(rig.scene.meta.ae.sifrSkipRatio);
        EXPECT_NEAR(milliseconds(rig.scene.meta.ae.exposure), longest, 0.2);
    }
}

TEST(ExposureLoop, TheHostsTimeIsKeptBesideTheShortExposureOrWithoutIt) {
    for (const int mains_hz : {50, 60})
        for (const auto& [time, isBeside] : {std::pair{4000, true},
                                             {12'000, true},
                                             {16'700, true},
                                             {20'000, false},
                                             {33'000, false}}) {
            SCOPED_TRACE(testing::Message() << mains_hz << " Hz, " << time);
            Rig rig(1000);
            rig.mains = u32(mains_hz) << 16;
            rig.core.SetVirtualFrameSize(SmallScene::line_length, SmallScene::frame_lines,
                                         SmallScene::frame_lines, 0);
            rig.scene.meta.isSifrOn = 1;
            EXPECT_THAT(rig.Frames(20), on_target);
            rig.core.SetManualMode(AE_MANUAL_MODE_INTEGRATION_TIME);
            rig.core.SetIntegrationTime(u32(time), false);
            rig.Frames(20);
            EXPECT_NEAR(milliseconds(rig.scene.meta.ae.exposure), time / 1000.0, 0.01);
            EXPECT_EQ(rig.scene.meta.ae.sifrSkipRatio != 0, isBeside);
        }
}

TEST(ExposureLoop, WithMoreGainAtTheNominalRateTheShortExposureStaysLonger) {
    Rig rig(1000);
    rig.scene.meta.isSifrOn = 1;
    rig.Frames(2);
    const u64 before = rig.core.Parts().solver.sifrTurnoffEIT;
    rig.core.SetMaxFrameRateGainLimit(16 * 256);
    // The turning point is worked out again with the next frame, so one has to pass before the
    // comparison.
    rig.Frame();
    EXPECT_EQ(rig.core.Parts().solver.sifrTurnoffEIT, 2 * before);
}

TEST(ExposureLoop, AHeldExposureHasAShortOneInAStreamOfTwo) {
    Rig rig(1000);
    rig.Frames(15);
    rig.scene.meta.isSifrOn = 1;
    rig.Intake();
    rig.core.GetMetaDataExpBias(rig.scene.meta, rig.core.CurrentEIT(), rig.result, nullptr, true);
    // The held result takes another path than the metered one, and must add the short exposure
    // there too.
    EXPECT_TRUE(rig.result.sifrSkipRatio);
    EXPECT_NEAR(double(rig.result.sifrShutter) / rig.result.exposure, 0.25, 0.01);
}

/// A pair's frames still have it when they show that result.
TEST(ExposureLoop, AHeldExposureEndsTheShortOneWithTwoResults) {
    Rig rig(1000);
    rig.scene.meta.isSifrOn = 1;
    rig.Frames(15);
    sAEMetaData& ae = rig.scene.meta.ae;
    const u16 rows = ae.RDOffset;
    // Sixteen times the present exposure, far enough into the dark for the short exposure to end.
    const u64 dark = 16 * rig.core.CurrentEIT();
    for (const bool first : {true, false}) {
        rig.Intake();
        rig.core.GetMetaDataExpBias(rig.scene.meta, dark, rig.result, nullptr, true);
        // The first result announces the end, the second one no longer does.
        EXPECT_EQ(rig.result.sifrTurningOff, first);
        // Puts the metadata back to that of a frame which still has both exposures, so the second
        // result starts out like the first.
        ae.sifrSkipRatio = ae.sifrTurningOff = 1;
        ae.RDOffset = rows;
        // Equal counters tell the loop that the frame shows the last result.
        ae.counter = rig.result.counter = ++rig.sent;
    }
}

TEST(ExposureLoop, AHeldExposureKeepsToTheTableInUse) {
    Rig rig(100);
    rig.core.PropertyWrite(AE_PROPERTY_TABLE_TYPE, 14);
    rig.Frames(30);
    const u32 found = rig.scene.meta.ae.exposure;
    rig.Intake();
    rig.core.GetMetaDataExpBias(rig.scene.meta, rig.core.CurrentEIT(), rig.result, nullptr, true);
    // The same total exposure must be split as before, within 2%. A split by another table would
    // give a different time.
    EXPECT_NEAR(rig.result.exposure, found, found / 50);
}

TEST(ExposureSettings, StartAsAtPowerOn) {
    SmallScene scene;
    CAEAFE core("AE", nullptr, scene);
    sAEControlParam param;
    core.GetControlParam(param);
    constexpr u32 expected[] = {255, 8, 0, 82, 2348, 1632, 1632, 1920, 4096, 3932160, 0, 472, 5};
    // Compares raw bytes, so the order and width of the fields are checked along with their
    // values: 13 numbers of 32 bits without gaps.
    EXPECT_EQ(std::memcmp(&param, expected, sizeof(param)), 0);

    core.SetMaxIntegrationTime(33333);
    core.Reset(); // a size that is set between two streams counts for the next
    EXPECT_TRUE(core.SetVirtualFrameSize(2348, 1632, 3264, 0));
    EXPECT_EQ(core.GetEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL)->uVirtFrmWidth, 2348u);
    core.SetMaxIntegrationTime(33333);
    core.SetVirtualFrameSize(2348, 3000, 6000, 0);
    // The limit has to read back as it was set, not rounded to the lines of the new frame size.
    EXPECT_EQ(core.GetMaxIntegrationTime(), 33333u);
}

TEST(ExposureSettings, ARefusalChangesNothing) {
    Rig rig;
    CAEAFE& core = rig.core;
    Log log;
    // Uses the core's own printed description as a fingerprint of its settings. The log is emptied
    // first, so that it holds this one description and no earlier messages.
    const auto description = [&] {
        log.clear();
        core.Info();
        return std::string(log.text());
    };
    const std::string before = description();
    EXPECT_THAT(before, testing::HasSubstr("0025 0030 0035 0040 0044 0047 0050 0051 0051 0050"));
    sEITParams unset = sensor_limits();
    unset.nSensorConfig = -1;
    sAEMainFlashParams flash = {};
    flash.uMinVirtFrmHeightMainFlash = 2;
    const sCAEExpGainEntry entries[17] = {};
    const u8 weights[33] = {};
    u32 value;
    // All calls in the braces run, in order, before the first answer is checked. A change made by
    // any of them that the description shows would therefore be found at the end.
    for (const bool taken : {
             core.PropertyWrite(0x0107, 0), core.PropertyWrite(AE_PROPERTY_TABLE_TYPE, 15),
             core.PropertyRead(AE_PROPERTY_TARGET, value), core.SetMaxFrameRateGainLimit(4097),
             core.SetVirtualFrameSize(100, 2, 1, 0), core.SetManualMode(eAEManualMode(2)),
             core.SetTileWeights(33, 1, weights),
             core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_TOT, sensor_limits()),
             core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL, unset),
             core.UpdateEITBoundaries(CONTEXT_SWITCH_CONFIG_HIGH_FPS),
             core.ExposureGainTableSet(0, eCAETableType(0), 17, entries, 1),
             core.ExposureGainTableSet(0, eCAETableType(0), 0, entries, 1),
             core.StoreFlickerMetaData(AE_PHOTOMETER_FLICKER, 3, nullptr, nullptr, nullptr),
             !core.SetMainFlashParamsSet(flash), // no longest frame
         })
        EXPECT_FALSE(taken);
    // Now the longest frame is given but is shorter than the shortest, 1 against 2, and the
    // parameters are refused.
    flash.uMaxVirtFrmHeightMainFlash = 1;
    EXPECT_FALSE(core.SetMainFlashParamsSet(flash));
    EXPECT_EQ(description(), before);
}

TEST(ExposureResults, AManualExposureFitsItsFrameRate) {
    Rig rig;
    rig.Frame();
    constexpr u16 usual = 30 * 256, fast = 60 * 256;
    rig.scene.meta.isSifrOn = 1;
    // 60 frames a second are cut to the sensor's 30, so 80 ms shrink to 33.3 and leave no room for
    // a short exposure. At 10 a second, 19,186 lines make 100 ms. With a rate of 0 the frame is as
    // long as both need: 80 + 16.085 ms are 18,434 lines. The short exposure is a quarter of the
    // long one, as 6.25 is of 25, but at most 16.085 ms.
    for (const auto& [fastest, rate, us, ms, lines, sifrMs] :
         {std::tuple{usual, 60u * 256, 80'000u, 33.333, 6395u, 0.0},
          {usual, 10 * 256, 80'000, 80, 19186, 16.085},
          {usual, 0, 80'000, 80, 18434, 16.085},
          {usual, 0, 25'000, 25, 7882, 6.25},
          {fast, 60 * 256, 8000, 8, 3197, 2},
          {fast, 0, 8000, 8, 3197, 2}}) {
        const SensorConfigParams sensor = {fastest,     2 * 256, 4128, 6395u * usual / fastest,
                                           792'000'000, 5.212f};
        CAEManualExposureGainSet manual = {us, 512, 300, 256, rate, 77};
        rig.Intake();
        rig.core.GetMetaDataExpManual(rig.scene.meta, rig.result, manual, nullptr, sensor);
        EXPECT_NEAR(milliseconds(rig.result.exposure), ms, 0.001);
        EXPECT_NEAR(milliseconds(rig.result.sifrShutter), sifrMs, 0.001);
        EXPECT_EQ(rig.result.sifrWeight, 1);
        EXPECT_EQ(rig.result.vFrameSize, lines);
        // A rate of 0 leaves the frame's length to the core, and the extra flag says so.
        EXPECT_EQ(rig.result.updateFlags, 0x5e | (rate == 0 ? AE_REQUEST_FRAME_FITS : 0));
        EXPECT_EQ(rig.result.manualExposureParam, 77u);
        const double gain = 2 * 300 / 256.0; // the sensor's own included
        EXPECT_NEAR(rig.result.currentEIT / gain / rig.result.exposure, 1, 0.001);

        sFlashAEParams held;
        rig.core.StoreAEParams(held);
        rig.core.RestoreFlashOffAEParams(rig.scene.meta, rig.result, nullptr, &held, nullptr);
        // Only the product is compared, since the gain may be divided differently between sensor
        // and digital stage.
        EXPECT_EQ(rig.result.gainAnalog * rig.result.gainDigi, 512 * 300) << "behind a flash";
    }
}

TEST(ExposureResults, AnIntermediateGainGoesHalfWay) {
    Rig rig(3021);
    rig.Frames(8);
    rig.scene.lux = 500;
    rig.Frame();
    const sAEMetaData& now = rig.scene.meta.ae;
    // Marks the result as one that changes the exposure, whatever the frame before had requested.
    rig.result.updateFlags |= AE_REQUEST_EXPOSURE;
    rig.core.GetIntermediateGain(rig.scene.meta, rig.result);
    ASSERT_TRUE(rig.result.updateFlags & AE_REQUEST_INTERMEDIATE_GAIN);
    // The plain mean of the new exposure and the current one, gain included. The tolerance of
    // 40,000 clocks is about 0.05 ms at a gain of 1.
    EXPECT_NEAR(rig.result.intermediateEIT,
                (rig.result.currentEIT + now.exposure / 256.0 * now.gainAnalog) / 2, 40'000);
}

} // namespace
} // namespace aaa::test
