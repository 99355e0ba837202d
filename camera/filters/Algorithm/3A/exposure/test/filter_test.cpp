/*
 * Plays whole scenes against the exposure filter: a station built for a given lux delivers frames,
 * the test gives orders through the filter's setters, and the frames that follow must show the
 * effect. The outcome is read in three places: the brightness that Frames() answers, the last
 * result that the filter sent (it.result), and what the frames carry (it.scene.meta.ae), which
 * follows a result with some delay. A metered rear scene settles at about 200, and a bias of 256
 * counts as one. Orders that have to wait for frames go through Asker, which lets frames come
 * meanwhile. The infrared tests at the end add a projector, identification flows and time that is
 * passed with ISP_delay.
 */
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/Algorithm/3A/exposure/test/Station.h"
#include "camera/records/host/sections_faces.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/test/rig.h"

#include <gmock/gmock.h>
#include <random>

namespace aaa::test {
namespace {

using camera::FlashPhase;

// The template argument picks the station, so one fixture serves the rear, the tele and the
// infrared camera. The body is a plain function pointer: a lambda given here must not capture, and
// reaches what it needs through the station. A function template such as
// expect_to_wait_for_the_other fits too, because the pointer's type chooses its instance.
struct ExposureFilter : camera::test::Rig {
    template <typename Station>
    void with(float lux, void (*body)(Station&)) {
        // The temporary lives until the end of the full expression, so the station outlasts the
        // body and is destroyed still inside run().
        run([&] { body(*std::make_unique<Station>(lux)); });
    }
};

// The rest stays zero: no manual times or gains, no steps, no time limit and no host flag. A test
// that needs one of these sets it on its copy before handing it over.
sAEBracketingParams plan_of(u32 mode, u8 count) {
    sAEBracketingParams params = {};
    params.plan.mode = mode;
    params.plan.count = count;
    return params;
}

/// Answers how bright its photograph is.
u32 photograph_by_flash(RearStation& it, float preflash) {
    // Ratios have eight fractional bits, so the scene tells 4 * 256 = 1024 for A and 256 for B.
    // The main flash below is then fired at preflash * 4, for instance 1600 behind a pre-flash of
    // 400. Both uses must agree, or the filter is told of another flash than the one that comes.
    constexpr u32 ratio = 4;
    EXPECT_EQ(Asker(it, prepare).answer, 0);
    it.scene.meta.flash.flashRatioA = ratio * 256;
    it.scene.meta.flash.flashRatioB = 256;
    it.Flash(FlashPhase::preflash1, preflash);
    // Counts the frames before the one whose result carries flashUpdate. The bound of 30 ends the
    // loop when no such result comes, so that the test fails instead of hanging.
    int frames = 0;
    do
        it.Frames();
    while (!it.result.flashUpdate && ++frames < 30);
    EXPECT_LE(frames, 6 * int(SmallScene::request_delay));
    // The pre-flash goes on burning for three frames behind its measurement, so the main phase
    // doesn't begin in the same frame as the answer.
    it.Frames(3);

    // The main phase is announced while the light is still that of the pre-flash. The result to
    // this frame has to carry the main flash's exposure, marked by flashUpdate 2, before the light
    // rises to four times as much. The photograph is what three frames of that light come to.
    it.Flash(FlashPhase::main, preflash);
    it.Frames();
    EXPECT_EQ(it.result.flashUpdate, 2);
    it.Flash(FlashPhase::main, preflash * ratio);
    const u32 brightness = it.Frames(3);
    // Eight dark frames give the exposure of before the flash time to reach the sensor. Callers
    // compare the frame's metadata right behind this function, and rely on it.
    it.Flash(FlashPhase::off, 0);
    it.Frames(8);
    return brightness;
}

// The second pre-flash is a quarter of the first, as from a subject twice as far away, yet both
// photographs must come to about 200. Exposure and gain of the room are compared separately to
// within 2%, so a right product with a wrong split would fail too.
TEST_F(ExposureFilter, AFlashIsExposedForItsDistanceAndTheRoomComesBack) {
    with<RearStation>(20, [](RearStation& it) {
        it.Frames(20);
        // A copy, because the metadata changes with the frames that follow.
        const sAEMetaData room = it.scene.meta.ae;
        for (const float preflash : {400.f, 100.f}) {
            EXPECT_NEAR(photograph_by_flash(it, preflash), 200, 40) << preflash;
            EXPECT_NEAR(it.scene.meta.ae.exposure, room.exposure, room.exposure / 50);
            EXPECT_NEAR(it.scene.meta.ae.gainAnalog, room.gainAnalog, room.gainAnalog / 50);
        }
    });
}

// No frame comes between the end of the exposure by hand and the flash, so the filter has to find
// the room's exposure without having metered it again.
TEST_F(ExposureFilter, AFlashIsExposedForTheRoomAlsoRightBehindAnExposureByHand) {
    with<RearStation>(100, [](RearStation& it) {
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        // 30 ms at an analog gain of 1024 / 256 = 4 in 100 lux. By the measure used further below,
        // where 10 ms at gain 1 in 3021 lux make 200, this comes to 3 * 4 * 100 / 3021 * 200,
        // about 79. Less than 100 therefore proves that the exposure by hand is in force, as
        // metering would have brought 200.
        ASSERT_EQ(it.filter.ManualExposureGainSet(it.ch, 30'000, 1024, 256, 256, 0, 0, true), 0);
        ASSERT_LT(it.Frames(8), 100u);
        ASSERT_EQ(it.filter.UpdateResume(it.ch, true), 0);
        EXPECT_NEAR(photograph_by_flash(it, 50), 200, 40);
    });
}

/// The statistics see the middle of a sensor that is twice as large each way.
TEST_F(ExposureFilter, AFaceIsMeteredWhereTheSensorHasIt) {
    with<RearStation>(3021, [](RearStation& it) {
        constexpr std::uint32_t width = SmallScene::width, height = SmallScene::height;
        const auto regions = std::make_unique<CROIService>("ROI", nullptr, 0, 0);
        const auto windows = std::make_unique<CProcWindowService>("Windows", nullptr, 4, 4);
        // Two crops by a quarter add up to half a width and half a height on the near side. A
        // sensor of 2 * width then has width / 2 left on the far side as well, which puts the
        // statistics in its middle.
        const sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {
            {width / 4, height / 4, 0, 0}, {width / 4, height / 4, width, height}};
        const sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {{2 * width, 2 * height}};
        windows->ProcWindowSet(it.ch, 0, crops, sizes, false, 0b11, 0b1, {}, {}, false, false,
                               false, false);
        const auto node = std::make_unique<_sROIInfoNode>();
        node->timeStamp = node->numWindows = 1;
        // The rectangle is a share of the whole sensor. Its left edge is 0.5 * 2 = 1 width, less
        // the crop of 0.5 leaves 0.5 of the statistics; its top is 0.375 * 2 - 0.5 = 0.25; its
        // size is 0.25 by 0.5. On a grid of 16 that is column 8, row 4, 4 wide and 8 high, just
        // where the grey patch is painted below.
        node->windows[0].rect = {0.5f, 0.375f, 0.125f, 0.25f};
        regions->AddROI(eROIIndex_Face, node.get());

        it.scene.Paint(8, 4, 4, 8, chip::grey(0.4f));
        ASSERT_EQ(it.filter.MeteringModeSet(it.ch, {METERING_MODE_FACES}, true), 0);
        it.Frames();
        // The patch reflects 0.4, and 0.4 * 200 = 80. A window that was off by a few cells would
        // take in the brighter wall and miss the narrow tolerance.
        EXPECT_NEAR(it.result.fdExposureDebug.faceLuma, 80, 1);
        // The face was reported with a time stamp of 1 and isn't reported again, so after these
        // frames it is too old to count. The second report takes the current frame's time stamp
        // and counts at once.
        it.Frames(80);
        EXPECT_EQ(it.result.fdExposureDebug.cappedWeight, 0) << "nobody has looked for long";
        node->timeStamp = it.scene.meta.timestamp;
        regions->AddROI(eROIIndex_Face, node.get());
        it.Frames();
        EXPECT_NE(it.result.fdExposureDebug.cappedWeight, 0);
        regions->ResetROIByChannel(it.ch);
        // A still that is only prepared has no pre-flash for which the face would be kept.
        ASSERT_EQ(it.filter.ConvergeAndSaveAEParams(it.ch, false, true), 0);
        it.Frames();
        EXPECT_EQ(it.result.fdExposureDebug.cappedWeight, 0)
            << "the detector has been switched off";
    });
}

// Equal least and greatest counts leave no choice of when to answer: the first pre-flash is
// answered behind its third run, the second in its first. Were one limit used for both, either the
// first answer would come too early or the second too late.
TEST_F(ExposureFilter, EachPreflashHasItsOwnLimitOfRuns) {
    with<RearStation>(20, [](RearStation& it) {
        sAEMainFlashParams params = {};
        // Read, changed and written back, so that the other parameters keep their values.
        ASSERT_EQ(it.filter.MainFlashParamsGet(it.ch, &params), 0);
        params.uMinRunCntPreflash1 = params.uMaxRunCntPreflash1 = 3;
        params.uMinRunCntPreflash2 = params.uMaxRunCntPreflash2 = 1;
        ASSERT_EQ(it.filter.MainFlashParamsSet(it.ch, &params, true), 0);
        it.Frames(20);
        it.Flash(FlashPhase::preflash1, 100);
        it.Frames();
        EXPECT_FALSE(it.result.flashUpdate);
        while (!it.result.flashUpdate)
            it.Frames();
        // The settling phase lies between the two pre-flashes, so the filter sees the second one
        // begin as a phase of its own.
        it.Flash(FlashPhase::settle1, 100);
        it.Frames(5);
        it.Flash(FlashPhase::preflash2, 100);
        it.Frames();
        EXPECT_TRUE(it.result.flashUpdate);
    });
}

TEST_F(ExposureFilter, FrameRatesThatAreSetUnderAFlashOutliveIt) {
    with<RearStation>(20, [](RearStation& it) {
        // A lambda that answers a value can't use the ASSERT macros, which return without one.
        // Checks in such helpers are therefore EXPECTs.
        const auto heights = [&] {
            sAEControlParam limits = {};
            EXPECT_EQ(it.filter.ControlParamGet(it.ch, &limits), 0);
            return std::pair(limits.virtFrmHeight, limits.maxVirtFrmHeight);
        };
        sAEMainFlashParams flash = {};
        ASSERT_EQ(it.filter.MainFlashParamsGet(it.ch, &flash), 0);
        const auto [least, most] = heights();
        // The flash may lengthen a frame by 40 lines at most. That has to be less than the usual
        // range allows, or the limit wouldn't show in what is read back.
        flash.uMaxVirtFrmHeightMainFlash = least + 40;
        ASSERT_EQ(it.filter.MainFlashParamsSet(it.ch, &flash, true), 0);
        it.Frames(20);
        ASSERT_EQ(it.filter.ConvergeAndSaveAEParams(it.ch, false, true), 0);
        EXPECT_EQ(heights(), std::pair(least, most)) << "no flash has come";
        it.Flash(FlashPhase::preflash1, 100);
        it.Frames(3);
        EXPECT_EQ(heights(), std::pair(least, least + 40));
        // The new range is least + 20 to most - 20. Its lower end counts at once, while its upper
        // end stays hidden behind the flash's own limit of least + 40. When the flash is over,
        // most - 20 must appear, neither the old most nor the flash's limit.
        ASSERT_EQ(it.filter.VirtualFrameSizeSet(it.ch, sensor_limits().uVirtFrmWidth, least + 20,
                                                most - 20, 0, true),
                  0);
        EXPECT_EQ(heights(), std::pair(least + 20, least + 40));
        it.Flash(FlashPhase::off, 0);
        it.Frames(8);
        EXPECT_EQ(heights(), std::pair(least + 20, most - 20));
    });
}

// Frames 15 times as long as usual come every 500 ms. A lock and a preparation must be patient
// enough for that, but must still give up when what they wait for doesn't come.
TEST_F(ExposureFilter, ASlowCameraIsAwaited) {
    with<RearStation>(1000, [](RearStation& it) {
        constexpr int frameMs = 500;
        // Has to be called again ahead of a request, as results that have reached the sensor in
        // between bring a frame size of their own.
        const auto slow_down = [&] {
            it.scene.meta.ae.vFrameSize = SmallScene::frame_lines * 15;
            it.Frames(2);
        };
        slow_down();
        EXPECT_EQ(Asker(it, lock, frameMs).answer, 0);
        EXPECT_EQ(Asker(it, prepare, frameMs).answer, 0);

        // The host's other commands wait as long.
        const auto expect_refused = [&](auto request, int seen, int frames) {
            slow_down();
            const Asker inVain(it, request, frameMs, seen);
            EXPECT_EQ(inVain.answer, -1);
            EXPECT_LE(inVain.frames, frames);
        };
        const sAEFlashManualExposure flash = {};
        ASSERT_EQ(it.filter.ManualFlashExposureSet(it.ch, &flash, true), 0);
        // Half the light under a held exposure makes 100 of 200. If the preparation that is
        // refused next had undone the lock, metering would bring the brightness back to 200.
        it.scene.lux /= 2;
        expect_refused(prepare, 2, 9);
        EXPECT_NEAR(it.Frames(8), 100, 4) << "it is still locked";
        it.scene.lux *= 2;
        const sAEBracketingParams plan = plan_of(AE_BRACKET_MODE_HDR, 3);
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &plan, true), 0); // no flash is to come
        EXPECT_EQ(it.filter.BracketingDrop(it.ch), 0);
        it.Frames(4);

        // Frames come, but the sensor takes no exposure.
        ASSERT_EQ(it.filter.UpdateResume(it.ch, true), 0);
        it.scene.meta.frameCount = 1000;
        it.scene.Request(it.scene.meta.ae);
        // A tenth of the light calls for another exposure, so the lock has something to wait for.
        it.scene.lux = 100;
        it.Frames(SmallScene::request_delay);
        expect_refused(lock, 30, 9);
    });
}

// A camera that follows doesn't decide on its exposure, so there is nothing to converge. The bias
// leaves a change outstanding on purpose: were the preparation to wait for it, it would need more
// than the one frame that brings the news of masterCam 0. The second preparation needs no frame.
TEST_F(ExposureFilter, ACameraThatFollowsIsPreparedForAStillAtOnce) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(4);
        it.filter.ExposureBiasSet(it.ch, 512, 0, true);
        it.scene.meta.masterCam = 0;
        for (const int framesTaken : {1, 0}) { // the first one tells that it follows
            const Asker prepared(it, prepare, 50);
            EXPECT_EQ(prepared.answer, 0);
            EXPECT_EQ(prepared.frames, framesTaken);
        }
    });
}

// Preparations, pre-flashes and brackets measure without the bias, and a lock must have it back
// behind them. The two biases alternate to show that each replaces the one before it: 256 gives
// 200 and 512 gives 400 again and again, where factors that piled up would drift away.
TEST_F(ExposureFilter, ABiasThatIsSetUnderALockOutlivesWhatIsMeasuredWithoutIt) {
    with<RearStation>(1000, [](RearStation& it) {
        const auto biased = [&](u16 bias) {
            EXPECT_EQ(it.filter.ExposureBiasSet(it.ch, bias, 0, true), 0);
            return it.Frames(8);
        };
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        EXPECT_NEAR(biased(512), 400, 16);

        ASSERT_EQ(Asker(it, prepare).answer, 0);
        EXPECT_NEAR(it.Frames(8), 400, 16);
        EXPECT_NEAR(biased(256), 200, 8);
        EXPECT_NEAR(biased(512), 400, 16);

        // The flash is broken off before its main phase, so the way back doesn't start from a
        // photograph.
        it.Flash(FlashPhase::preflash1, 100);
        it.Frames(3);
        it.Flash(FlashPhase::off, 0);
        it.Frames();
        sAEBracketingParams steady = plan_of(AE_BRACKET_MODE_OIS, 1);
        steady.exposures.evSteps[0] = AE_BRACKET_FRAME_LONG;
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &steady, true), 0);
        it.Frames(12);
        EXPECT_NEAR(biased(256), 200, 8);
        EXPECT_NEAR(biased(512), 400, 16);

        // The stream stops amid a pre-flash, and the flash goes out while it rests. The filter
        // gets no frame that shows the end, and still has to start with the exposure of the lock
        // and its bias.
        it.Flash(FlashPhase::preflash1, 100);
        it.Frames(3);
        it.Stop();
        it.Flash(FlashPhase::off, 0);
        it.Start();
        EXPECT_NEAR(it.Frames(8), 400, 16);
        EXPECT_EQ(it.result.exposureBiasId, 0xDEADBEEF) << "that was the last stream's";
        EXPECT_NEAR(biased(256), 200, 8);
    });
}

// Metering would bring 200 times the bias, so 400 behind a lock proves that the bias of 512 is in
// the exposure held, even if it was set too late to have shown in a frame.
TEST_F(ExposureFilter, ALockHoldsTheExposureThatTheLatestBiasAsksFor) {
    with<RearStation>(1000, [](RearStation& it) {
        const auto biased = [&](u16 bias, int frames) {
            EXPECT_EQ(it.filter.ExposureBiasSet(it.ch, bias, 0, true), 0);
            return it.Frames(frames);
        };
        // The bias of 256 that follows must halve the held exposure, which shows that the lock
        // knows which bias it was taken with. The helper then unlocks and lets the scene settle
        // for the next case. An ASSERT that fails in here leaves only the helper, not the test.
        const auto expect_held = [&](const char* when) {
            ASSERT_EQ(Asker(it, lock).answer, 0);
            it.Flash(FlashPhase::off, 0);
            EXPECT_NEAR(it.Frames(12), 400, 16) << when;
            EXPECT_NEAR(biased(256, 8), 200, 10) << when;
            ASSERT_EQ(it.filter.UpdateResume(it.ch, true), 0);
            it.Frames(20);
        };
        it.Frames(20);
        // With no frame in between, the lock comes while the exposure of the old bias is still in
        // force.
        biased(512, 0);
        expect_held("at once");

        biased(512, 20);
        ASSERT_EQ(Asker(it, prepare).answer, 0);
        expect_held("behind a preparation");

        ASSERT_EQ(it.filter.ConvergeAndSaveAEParams(it.ch, false, true), 0);
        it.Flash(FlashPhase::preflash1, 100);
        it.Frames();
        // Under the pre-flash the bias is accepted but not applied, hence 200. The lock that
        // follows has to catch up on it and come to 400.
        EXPECT_NEAR(biased(512, 8), 200, 16) << "its light is measured without";
        expect_held("amid a flash");
    });
}

// The last bracket frame takes 200 ms and needs far longer frames than the preview. A filter that
// took the bracket's exposure for the preview's would return to a wrong time or leave the frames
// long, so both are compared with what was noted before the bracket.
TEST_F(ExposureFilter, BehindAFlashComesThePreviewsExposureAlsoWhenABracketWasPrepared) {
    with<RearStation>(1000, [](RearStation& it) {
        sAEBracketingParams plan = plan_of(AE_BRACKET_MODE_HDR, 3);
        plan.plan.manual = 1;
        std::ranges::copy(std::array{10'000, 10'000, 200'000}, plan.exposures.times);
        std::ranges::fill(plan.exposures.gains, u16{256});
        // The preparation arrives with the bracket just sent, one frame on its way, or four frames
        // on. In these cases the frames that it sees belong to the preview or to different parts
        // of the bracket.
        for (const int framesOnTheirWay : {0, 1, 4}) {
            SCOPED_TRACE(framesOnTheirWay);
            it.Frames(20);
            const double preview = double(it.result.currentEIT);
            const u32 lines = it.result.vFrameSize;
            ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &plan, true), 0);
            // The result is sent some frames before the sensor shows it, so this loop ends while
            // the bracket's frames are still to come.
            while (it.Frames(), it.result.bracketFrameCount == 0) {
            }
            it.Frames(framesOnTheirWay);
            ASSERT_EQ(Asker(it, prepare).answer, 0);
            it.Frames(8);
            it.Flash(FlashPhase::preflash1, 1000);
            it.Frames(8);
            it.Flash(FlashPhase::off, 0);
            it.Frames();
            EXPECT_NEAR(double(it.result.currentEIT) / preview, 1, 0.05);
            EXPECT_EQ(it.result.vFrameSize, lines);
        }
    });
}

/// The sensor starts with it, so the filter is only told.
TEST_F(ExposureFilter, BiasesCountFromAnExposureThatIsSetByHandAtRest) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        it.Stop();
        // 4000 microseconds are 1/250 of a second, hence pixel_clock / 250 in the metadata, where
        // the exposure counts pixel clocks. Filter and scene must be given the same values, as
        // nothing carries them from one to the other while the stream rests.
        ASSERT_EQ(it.filter.IntegrationTimeSet(it.ch, 4000, true), 0);
        ASSERT_EQ(it.filter.GainSet(it.ch, 512, true), 0);
        it.scene.meta.ae.exposure = SmallScene::pixel_clock / 250;
        it.scene.meta.ae.gainAnalog = 512;
        it.Start();
        const u32 byHand = it.Frames(5);
        // A bias of one must change nothing. Had the filter kept the exposure from before the
        // stop, the brightness would jump back towards 200; time and gain by hand give only about
        // 0.4 * 2 * 1000 / 3021 * 200 = 53.
        ASSERT_EQ(it.filter.ExposureBiasSet(it.ch, 256, 0, true), 0);
        EXPECT_NEAR(it.Frames(8), byHand, byHand * 0.04);
    });
}

// What is set for a flash holds for the one to come. Under the pre-flash it would change the flash
// under way and is refused; once the main flash burns it is accepted for the next. That next one
// then counts as announced, which is why a bracket is refused at the end.
TEST_F(ExposureFilter, AFlashUnderWayKeepsWhatItWasAnnouncedWith) {
    with<RearStation>(20, [](RearStation& it) {
        constexpr sAEFlashManualExposure manual = {1, 0, 0, 0, 0};
        it.Frames(20);
        it.Flash(FlashPhase::preflash1, 100);
        it.Frames(5);
        EXPECT_EQ(it.filter.ManualFlashExposureSet(it.ch, &manual, true), -1);
        it.Flash(FlashPhase::main, 100);
        it.Frames(2);
        EXPECT_EQ(it.filter.ManualFlashExposureSet(it.ch, &manual, true), 0);
        it.Flash(FlashPhase::off, 0);
        it.Frames(8);
        const sAEBracketingParams burst = plan_of(AE_BRACKET_MODE_HDR, 3);
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &burst, true), -1) << "the next one waits";
    });
}

// Three frames of the bracket and one exposure for the way back make four. Numbers that were
// counted short would let the filter take a bracket frame for the preview's.
TEST_F(ExposureFilter, ABracketOfThreeTakesFourNumbers) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        const u16 before = it.scene.meta.ae.counter;
        sAEBracketingParams params = plan_of(AE_BRACKET_MODE_HDR, 3);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &params, true), 0);
        // The first bracket hasn't begun, so there is no room for a second.
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &params, true), -1);
        it.Frames(2);
        EXPECT_EQ(it.result.counter, before + 4);
        EXPECT_EQ(it.result.irMarker, -1) << "a partner's dots would go unmeasured";
        EXPECT_NEAR(it.Frames(15), 200, 8);
    });
}

// The second bracket is ordered while frames of the first, darker than the preview, are coming in.
// Steps counted from one of those would make it darker still; a ratio of 1 shows that both start
// from the preview.
TEST_F(ExposureFilter, ABracketUponAnotherCountsFromThePreviewsExposure) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        sAEBracketingParams plan = plan_of(AE_BRACKET_MODE_HDR, 3);
        std::ranges::fill(plan.exposures.evSteps, std::int16_t{-512});
        std::vector<double> exposures;
        for (int bracket = 0; bracket < 2; ++bracket) {
            ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &plan, true), 0);
            while (it.Frames(), it.result.bracketFrameCount == 0) {
            }
            exposures.push_back(double(it.result.pair.masterFrames[0].currentEIT));
            // The preview lies at 200, so the first frame of 150 or less belongs to the bracket.
            while (it.Frames() > 150) {
            } // its first frame has come
        }
        EXPECT_NEAR(exposures[1] / exposures[0], 1, 0.02);
    });
}

/// This one takes the lead right before that bracket, or in it.
TEST_F(ExposureFilter, AmidAnotherCamerasBracketAPreparationReturnsToThePreviewsExposure) {
    with<RearStation>(4000, [](RearStation& it) {
        it.Frames(20);
        // A bracket of its own comes first, so that the filter has an exposure stored from it. The
        // light then falls to a quarter in each round, which makes that stored exposure plainly
        // wrong as a way back.
        const sAEBracketingParams ofItsOwn = plan_of(AE_BRACKET_MODE_HDR, 3);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &ofItsOwn, true), 0);
        it.Frames(20);
        sMetaData& meta = it.scene.meta;
        for (const bool before : {true, false}) {
            it.scene.lux /= 4;
            it.Frames(20);
            const double preview = double(it.result.currentEIT);
            // Plays the change of the lead. With `before`, this camera leads again for one frame
            // ahead of the other's bracket; without, it gets the lead when the bracket is already
            // showing. Between them the exposure is halved, as if set by the other camera, and
            // must not be taken for the preview's.
            meta.masterCam = 0;
            it.Frames();
            meta.masterCam = before;
            it.Frames();
            meta.ae.bracketingCapture = 1;
            meta.ae.exposure /= 2;
            it.Frames();
            meta.masterCam = 1;
            it.Frames();
            EXPECT_EQ(Asker(it, prepare).answer, 0);
            EXPECT_NEAR(double(it.result.currentEIT) / preview, 1, 0.05) << before;
            meta.ae.bracketingCapture = 0;
        }
    });
}

// Twelve frames are the longest bracket that is accepted. Another one may be ordered when the
// first is partly through, but its numbers must begin behind those of the first: 12 frames and the
// way back, so at least 13 apart.
TEST_F(ExposureFilter, ABracketUponALongOneWaitsForItsEnd) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        sAEBracketingParams plan = plan_of(AE_BRACKET_MODE_HDR, 12);
        std::vector<u16> numbers;
        for (int bracket = 0; bracket < 2; ++bracket) {
            ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &plan, true), 0);
            while (it.Frames(), it.result.bracketFrameCount == 0) {
            }
            numbers.push_back(it.result.counter);
            it.Frames(3); // from then on it takes another
        }
        // The cast brings the difference back to 16 bits, so it is also right if the counter wraps
        // between the two.
        EXPECT_GE(u16(numbers[1] - numbers[0]), 13);
    });
}

// A capture waits for its bracket, so it has to be told when none will come. The first round loses
// the bracket by a stop, the second by a drop at rest with hostFlag set; the flag chooses the
// other message. The list compares in the order of the rounds.
TEST_F(ExposureFilter, TheCaptureHearsOfABracketThatWontCome) {
    with<RearStation>(1000, [](RearStation& it) {
        sAEBracketingParams plan = plan_of(AE_BRACKET_MODE_HDR, 3);
        for (const bool rests : {false, true}) {
            plan.plan.hostFlag = rests;
            it.Frames(4);
            ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &plan, true), 0);
            rests ? void(it.filter.BracketingDrop(it.ch)) : it.Stop();
            // Collects the messages although no frame comes.
            it.Listen();
            if (!rests) it.Start();
        }
        EXPECT_THAT(it.droppedBursts, testing::ElementsAre(capture_message::burst_dropped,
                                                           capture_message::group_burst_dropped));
        EXPECT_THAT(it.bracketModes, testing::IsEmpty());
    });
}

// Four times the light and a single frame leave the exposure unsettled. A running camera must
// therefore deliver frames before the lock answers, while one whose bracket has been dropped for a
// rest is answered with none.
TEST_F(ExposureFilter, ALockWaitsForItsExposureUnlessTheCameraRests) {
    with<RearStation>(1000, [](RearStation& it) {
        for (const bool rests : {false, true}) {
            it.scene.lux *= 4;
            it.Frames(1);
            ASSERT_TRUE(!rests || it.filter.BracketingDrop(it.ch) == 0);
            const Asker locked(it, lock);
            EXPECT_EQ(locked.answer, 0);
            EXPECT_EQ(locked.frames == 0, rests);
            it.filter.UpdateResume(it.ch, true);
            it.Frames(20);
        }
    });
}

/// Focused near, a lens passes less light: beside it the other camera needs less exposure.
TEST_F(ExposureFilter, ABracketOfTwoCamerasCountsWhereTheLensIs) {
    with<RearStation>(1000, [](RearStation& it) {
        CLensService lenses("Lenses", nullptr, 0, 0);
        sAEMultiChUnifiedBracketingParams plan = {};
        plan.mode = AE_BRACKET_MODE_MULTI_CHANNEL;
        plan.channelCount = 2;
        plan.count = 1;
        plan.channels[1].channelMode = 1;
        sApsPositionSample lens = {};
        lens.focalLength = 4;
        constexpr float usual = 1.7535f;
        // The light falls with the square of the lens's distance over its focal length: at 4.4
        // over 4 that is 1.1 * 1.1 = 1.21. This camera then needs 1.21 times the exposure, and the
        // other one's share is divided by that. At 5.2, far beyond what the sample before had, and
        // at a negative position, the correction is expected to be left out.
        for (const auto& [position, expected] :
             {std::pair{4.f, usual}, {4.4f, usual / 1.21f}, {5.2f, usual}, {-1.f, usual}}) {
            // Each sample needs a newer time stamp than the one before, so that it is the latest.
            ++lens.ispTimeStamp;
            lens.focusPosition = position;
            ASSERT_EQ(lenses.AddApsPos(it.ch, &lens), 0);
            it.Frames(20);
            ASSERT_EQ(it.filter.MultiChUnifiedBracketingParamsSet(it.ch, &plan, true), 0);
            it.Frames(1);
            const auto& channels = it.result.multi.channels;
            // One operand is a double so that the division keeps its fraction.
            EXPECT_NEAR(double(channels[1].frames[0].currentEIT) / channels[0].frames[0].currentEIT,
                        expected, 0.02)
                << position;
        }
    });
}

// While it follows, the metadata counts the results of the old master, five ahead here. The new
// master must go on from the number on the frame, since a number from its own count would lie
// behind those already used. The fourfold light makes sure that a result is due at once.
TEST_F(ExposureFilter, ANewMasterGoesOnFromTheNumberOfItsFrames) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        it.scene.meta.masterCam = 0;
        it.scene.meta.ae.counter += 5; // the old master's results
        it.Frames(3);
        const u16 before = it.scene.meta.ae.counter;
        it.scene.meta.masterCam = 1;
        it.scene.lux = 4000;
        it.Frames();
        EXPECT_EQ(it.result.counter, before + 1);
    });
}

// While the other camera leads, its halved exposure shows as 100. On return the lock has to bring
// back the 200 that it was taken at, not hold what it finds on the frame.
TEST_F(ExposureFilter, ALockHoldsItsOwnExposureWhenTheLeadComesBack) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        it.scene.meta.masterCam = 0;
        it.scene.meta.ae.exposure /= 2; // the other one leads, and isn't locked
        EXPECT_NEAR(it.Frames(8), 100, 8);
        it.scene.meta.masterCam = 1;
        EXPECT_NEAR(it.Frames(8), 200, 8);
    });
}

// The exposure is cut by 256 / 362 and ev0Ratio rises to 362 / 256, about 1.41, so the two make up
// for one another. A lock that took over the exposure without the ratio would make the picture
// darker by half a stop.
TEST_F(ExposureFilter, ALockHoldsAllThatMakesAnothersFrameAsBrightAsItIs) {
    with<RearStation>(1000, [](RearStation& it) {
        sAEMetaData& ae = it.scene.meta.ae;
        ASSERT_EQ(it.filter.PropertyWrite(it.ch, AE_PROPERTY_EV_MINUS_ENABLE, 1, true), 0);
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        ae.exposure = ae.exposure * 256 / 362;
        ae.ev0Ratio = 362;
        it.Frames();

        const sAEBracketingParams burst = plan_of(AE_BRACKET_MODE_HDR, 1);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &burst, true), 0);
        it.Frames();
        ASSERT_EQ(it.result.bracketFrameCount, 1);
        EXPECT_EQ(it.result.ev0Ratio, 362);
        it.Frames(8);
        // A bias moves the exposure; the room for highlights stays as it is.
        ASSERT_EQ(it.filter.ExposureBiasSet(it.ch, 300, 0, true), 0);
        it.Frames(8);
        EXPECT_EQ(ae.ev0Ratio, 362);

        it.scene.meta.isSifrOn = ae.sifrSkipRatio = 1; // which comes last
        ae.sifrWeight = 0.5f;
        it.Frames();
        ASSERT_EQ(Asker(it, prepare).answer, 0);
        it.Frames(8);
        EXPECT_EQ(ae.ev0Ratio, 362);
        EXPECT_TRUE(ae.sifrSkipRatio);
        // An exact comparison is right here: 0.5 has an exact float value and is only to be passed
        // on.
        EXPECT_EQ(ae.sifrWeight, 0.5f);
    });
}

/// The second exposure goes first, and no later frame would add the time that it took.
TEST_F(ExposureFilter, ABiasThatEndsTheSecondExposureUnderALockComesWhole) {
    with<RearStation>(250, [](RearStation& it) {
        sAEPhotometerData found = {};
        found.status = AE_PHOTOMETER_FLICKER;
        found.freq[0] = 50 << 16;
        ASSERT_EQ(it.filter.FlickerFreqSet(it.ch, found, true, true), 0);
        // Equal limits fix the length of the frame, so a longer exposure can't be gained by a
        // slower frame rate.
        constexpr u32 lines = SmallScene::frame_lines;
        ASSERT_EQ(it.filter.VirtualFrameSizeSet(it.ch, sensor_limits().uVirtFrmWidth, lines, lines,
                                                0, true),
                  0);
        it.scene.meta.isSifrOn = 1;
        it.Frames(40);
        // A condition for the rest: without a second exposure there would be nothing for the bias
        // to end.
        ASSERT_TRUE(it.scene.meta.ae.sifrSkipRatio);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        ASSERT_EQ(it.filter.ExposureBiasSet(it.ch, 512, 0, true), 0);
        EXPECT_NEAR(it.Frames(10), 400, 16);
        ASSERT_EQ(Asker(it, prepare).answer, 0);
        EXPECT_NEAR(it.Frames(10), 400, 16);
        // Further results would mean that the filter is still correcting. The same number ten
        // frames later shows that the bias came in one piece.
        const u16 sent = it.result.counter;
        it.Frames(10);
        EXPECT_EQ(it.result.counter, sent);
    });
}

/// Its own frames need none. Their rows tell of the partner's.
TEST_F(ExposureFilter, ALockKeepsTheSecondExposureThatOnlyThePartnerHas) {
    with<RearStation>(1000, [](RearStation& it) {
        sAEMetaData& ae = it.scene.meta.ae;
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        it.scene.meta.isSifrOn = 1;
        // The lock was taken before the second exposure appeared. It therefore has to learn these
        // fields from the frame, and must still send them when the preparation makes it write an
        // exposure of its own.
        ae.exposure /= 2; // as its host has ordered
        ae.sifrShutter = ae.exposure / 4;
        ae.RDOffset = 500;
        ae.sifrAG = 512;
        ae.sifrDG = ae.sifrSensorDigitalGain = 256;
        it.Frames();
        ASSERT_EQ(Asker(it, prepare).answer, 0);
        it.Frames(8);
        EXPECT_TRUE(ae.sifrSkipRatio);
        EXPECT_EQ(ae.sifrAG, 512);
    });
}

/// The way back is sent with the main flash, whose ratio the pre-flash has changed.
TEST_F(ExposureFilter, ALockInBrightLightKeepsItsRoomForHighlightsBehindATimedFlash) {
    with<RearStation>(30'000, [](RearStation& it) {
        constexpr u32 timed = 1 << 16 | 4000;
        ASSERT_EQ(it.filter.PropertyWrite(it.ch, AE_PROPERTY_EV_MINUS_ENABLE, 1, true), 0);
        ASSERT_EQ(it.filter.PropertyWrite(it.ch, AE_PROPERTY_FLASH_TIMING, timed, true), 0);
        it.Frames(60);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        const sAEMetaData held = it.scene.meta.ae;
        // More than 256 means that the bright light has made room for highlights, without which
        // the comparison at the end would prove nothing.
        ASSERT_GT(held.ev0Ratio, 256);
        // A hundredth of the light makes a metered exposure far longer, and would need no room for
        // highlights. The exact equalities below then hold only if the lock's own values come back
        // behind the flash.
        it.scene.lux = 300;
        photograph_by_flash(it, 100);
        EXPECT_EQ(it.scene.meta.ae.ev0Ratio, held.ev0Ratio);
        EXPECT_EQ(it.scene.meta.ae.exposure, held.exposure);
    });
}

/// Its camera rests, or loses the lead, in the few frames before the bracket begins.
TEST_F(ExposureFilter, ABracketComesAlsoWhenAnotherCamerasResultsShow) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        sAEBracketingParams params = plan_of(AE_BRACKET_MODE_HDR, 3);
        // The number on the frame jumps as if another camera had sent five results. The bracket is
        // then behind that count, and must be sent neither too late nor twice.
        it.scene.meta.ae.counter += 5;
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &params, true), 0);
        it.Frames(12);
        EXPECT_EQ(it.bracketModes.size(), 1u);
    });
}

// Shoot() takes a frame without giving the filter its statistics. Three frames and the request
// delay let the whole bracket pass unseen, so its end has to be told from the numbers on the later
// frames. Accepting the flash shows that the bracket is no longer under way.
TEST_F(ExposureFilter, AFlashMayFollowABracketWhoseFramesHadNoStatistics) {
    with<TeleStation>(1000, [](TeleStation& it) {
        it.Frames(20);
        const sAEBracketingParams params = plan_of(AE_BRACKET_MODE_HDR, 3);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &params, true), 0);
        it.Frames();
        for (int frame = 0; frame < 3 + int(SmallScene::request_delay); ++frame)
            it.scene.Shoot();
        it.Frames(2);
        const sAEFlashManualExposure automatic = {};
        EXPECT_EQ(it.filter.ManualFlashExposureSet(it.ch, &automatic, true), 0);
    });
}

// The limit of 1 on the integration time belongs to the bracket alone. If it survived the stop,
// the preview at 300 lux would stay nearly black instead of reaching 200.
TEST_F(ExposureFilter, ABracketThatIsCutOffLeavesNoLimits) {
    with<RearStation>(300, [](RearStation& it) {
        it.Frames(20);
        sAEBracketingParams params = plan_of(AE_BRACKET_MODE_HDR, 3);
        params.plan.maxIntegrationTime = 1;
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &params, true), 0);
        it.Stop();
        it.filter.Start();
        it.filter.ChannelStart(it.ch);
        EXPECT_NEAR(it.Frames(20), 200, 8);
    });
}

// The master holds its exposure until the number of channels in step reaches 2. Three cases
// follow: the slave arrives later, doesn't arrive at all, or is there beforehand. The channels are
// 0 and 1, so 1 - it.ch names the other. The configurator isn't handed to the filter but has to
// exist while the frames run.
template <typename Station>
void expect_to_wait_for_the_other(Station& it) {
    CSystemConfigurator system("System", nullptr, false);
    system.SysConfigGet()->syncChannelMask = 0b11;
    it.scene.meta.syncTag.chInSync = 1;
    it.Frames(20);
    ASSERT_EQ(it.filter.UpdateSuspendAutoResume(it.ch, it.ch, 1 - it.ch, true), 0);
    // Twice the light under a held exposure makes 400. When both channels are in step, the hold
    // ends by itself and metering returns to 200.
    it.scene.lux = 2000;
    EXPECT_NEAR(it.Frames(8), 400, 16);
    it.scene.meta.syncTag.chInSync = 2;
    EXPECT_NEAR(it.Frames(20), 200, 8);

    // The other one may rest from its start on.
    it.scene.meta.syncTag.chInSync = 1;
    ASSERT_EQ(it.filter.UpdateSuspendAutoResume(it.ch, it.ch, 1 - it.ch, true), 0);
    // A hold that lasted would leave 200 * 500 / 2000 = 50. Reaching 200 within 140 frames, with
    // the slave still absent, shows that the wait has an end.
    it.scene.lux = 500;
    EXPECT_NEAR(it.Frames(140), 200, 8);

    // Or be there before the exposure that is to be held.
    it.scene.meta.syncTag.chInSync = 2;
    it.scene.lux = 2000;
    it.Frames();
    const auto hold = [](CAEVemra& filter, std::size_t ch) {
        return filter.UpdateSuspendAutoResume(ch, ch, 1 - ch, true);
    };
    // Goes through Asker, because the new light has changed the exposure and the hold may need
    // frames before it can answer.
    EXPECT_EQ(Asker(it, hold).answer, 0);
    it.scene.lux = 500;
    EXPECT_NEAR(it.Frames(40), 200, 8);
}

TEST_F(ExposureFilter, AMasterHoldsItsExposureUntilTheSlaveIsInStep) {
    with<RearStation>(1000, expect_to_wait_for_the_other);
}

TEST_F(ExposureFilter, ATeleCameraThatLeadsHoldsItsExposureToo) {
    with<TeleStation>(1000, expect_to_wait_for_the_other);
}

// A longer frame is accepted under a lock but kept back: the frames stay at their length until the
// lock ends, and the size then comes without being set again.
TEST_F(ExposureFilter, AFrameRateThatIsSetUnderALockComesWithItsEnd) {
    with<RearStation>(1000, [](RearStation& it) {
        constexpr u32 lines = SmallScene::frame_lines * 3 / 2;
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        ASSERT_EQ(it.filter.VirtualFrameSizeSet(it.ch, sensor_limits().uVirtFrmWidth, lines, lines,
                                                0, true),
                  0);
        it.Frames(8);
        EXPECT_EQ(it.scene.meta.ae.vFrameSize, SmallScene::frame_lines);
        ASSERT_EQ(it.filter.UpdateResume(it.ch, true), 0);
        it.Frames(8);
        EXPECT_EQ(it.scene.meta.ae.vFrameSize, lines);
    });
}

TEST_F(ExposureFilter, AnExposureByHandHasItsFrameRateWhereverTheSensorCanDoIt) {
    with<RearStation>(1000, [](RearStation& it) {
        // Restarts the stream with other limits; maxFrameRate has eight fractional bits, as has
        // the 60 << 8 that is asked for below.
        const auto start = [&](u32 fastest) {
            it.Stop();
            it.Start();
            sEITParams limits = sensor_limits();
            limits.maxFrameRate = fastest << 8;
            it.filter.EITBoundariesSet(it.ch, CONTEXT_SWITCH_CONFIG_NORMAL, &limits, true);
        };
        const auto lines = [&] {
            it.Frames(8);
            return it.scene.meta.ae.vFrameSize;
        };
        start(60);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        ASSERT_EQ(it.filter.ManualExposureGainSet(it.ch, 10'000, 256, 256, 256, 60 << 8, 0, true),
                  0);
        const u32 wanted = lines();
        // At 30 frames a second a frame lasts twice as long as at 60, hence twice the lines. The
        // filter must remember the rate that was wished for and not the one it could give, or the
        // last start at 60 would stay slow.
        start(30);
        EXPECT_NEAR(lines(), 2 * wanted, 2);
        start(60);
        EXPECT_EQ(lines(), wanted);
    });
}

// Unlike under a plain lock, the bias doesn't show while the master waits: the frames stay at 200.
// It must not be lost either, and counts when metering begins again, which brings 400.
TEST_F(ExposureFilter, ABiasThatIsSetWhileAMasterWaitsCountsAfterwards) {
    with<RearStation>(1000, [](RearStation& it) {
        CSystemConfigurator system("System", nullptr, false);
        system.SysConfigGet()->syncChannelMask = 0b11;
        it.scene.meta.syncTag.chInSync = 1;
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspendAutoResume(it.ch, it.ch, 1 - it.ch, true), 0);
        it.Frames(2);
        it.filter.ExposureBiasSet(it.ch, 512, 0, true);
        EXPECT_NEAR(it.Frames(12), 200, 8);
        it.scene.meta.syncTag.chInSync = 2;
        EXPECT_NEAR(it.Frames(40), 400, 20);
    });
}

// The mask loses one or both channels while the master is waiting, so the tags can't report two in
// step any more. Each round needs a fresh station, which is why the loop stands within run()
// instead of being a body for with().
TEST_F(ExposureFilter, AMasterDoesntWaitForASlaveThatIsNoLongerToCome) {
    run([] {
        for (const std::uint32_t stays : {0b00, 0b01, 0b10}) {
            const auto station = std::make_unique<RearStation>(1000);
            RearStation& it = *station;
            CSystemConfigurator system("System", nullptr, false);
            system.SysConfigGet()->syncChannelMask = 0b11;
            it.scene.meta.syncTag.chInSync = 1;
            it.Frames(20);
            ASSERT_EQ(it.filter.UpdateSuspendAutoResume(it.ch, it.ch, 1 - it.ch, true), 0);
            it.scene.lux = 2000;
            EXPECT_NEAR(it.Frames(8), 400, 16);
            system.SysConfigGet()->syncChannelMask = stays;
            EXPECT_NEAR(it.Frames(20), 200, 8) << stays;
        }
    });
}

TEST_F(ExposureFilter, CamerasInStepGoOnWhenTheirTagsWrapOrBeginAnew) {
    with<RearStation>(1000, [](RearStation& it) {
        CSystemConfigurator system("System", nullptr, false);
        system.SysConfigGet()->syncChannelMask = 1 << it.ch;
        // The first run crosses 0xFFFFFF after 16 frames, ahead of the change of light at frame
        // 20. The next runs begin far below the tag before them. A filter that waited for a higher
        // tag would miss the new light and stay near four times 200.
        for (const std::uint32_t first : {0xFFFFF0, 1000, 1}) {
            it.scene.meta.syncTag.tag = first;
            for (int frame = 0; frame < 40; ++frame, ++it.scene.meta.syncTag.tag) {
                if (frame == 20) it.scene.lux *= 4;
                it.Frames();
            }
            EXPECT_NEAR(it.result.sceneBrightness, 200, 8) << first;
        }
    });
}

// In the fast configuration the exposure belongs to the focus search. The filter neither follows
// the doubled light, hence 400, nor accepts a lock, and takes up metering when the configuration
// is normal again.
TEST_F(ExposureFilter, ItKeepsOutOfAFastFocusSearch) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        it.scene.meta.binningKind = CONTEXT_SWITCH_CONFIG_HIGH_FPS_BINNED;
        it.scene.lux = 2000;
        EXPECT_NEAR(it.Frames(8), 400, 16);
        EXPECT_EQ(it.filter.UpdateSuspend(it.ch, true), -1);
        it.scene.meta.binningKind = CONTEXT_SWITCH_CONFIG_NORMAL;
        EXPECT_NEAR(it.Frames(20), 200, 8);

        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        ASSERT_EQ(it.filter.ManualExposureGainSet(it.ch, 2000, 1024, 256, 256, 0, 0, true), 0);
        it.Frames(8);
        const u32 byHand = it.scene.meta.ae.exposure;
        it.scene.meta.binningKind = CONTEXT_SWITCH_CONFIG_HIGH_FPS_BINNED;
        // The lock by hand meets a frame with a quarter of its exposure. That is the search's own
        // value and must not replace what the lock holds, so behind the restart the exact exposure
        // by hand has to return.
        it.scene.meta.ae.exposure /= 4; // as the fast configuration needs it
        it.Frames(4);
        it.Stop();
        it.scene.meta.binningKind = CONTEXT_SWITCH_CONFIG_NORMAL;
        it.Start();
        it.Frames(8);
        EXPECT_EQ(it.scene.meta.ae.exposure, byHand);
    });
}

TEST_F(ExposureFilter, ThePhotometerNamesTheMainsOnceTheLightIsSteady) {
    with<RearStation>(1000, [](RearStation& it) {
        // Frequencies have 16 fractional bits on both sides. Zero hertz stands for a steady light,
        // which is reported by its own status.
        const auto mains_after = [&](float hertz) {
            const sAEPhotometerData data = {.status = hertz != 0 ? AE_PHOTOMETER_FLICKER
                                                                 : AE_PHOTOMETER_STEADY,
                                            .count = 1,
                                            .freq = {u32(hertz * 65536)}};
            EXPECT_EQ(it.filter.FlickerFreqSet(it.ch, data, true, true), 0);
            it.Frames();
            sAEControlParam limits = {};
            EXPECT_EQ(it.filter.ControlParamGet(it.ch, &limits), 0);
            return limits.flickerFreq / 65536.0;
        };
        it.Frames(5);
        // The first four readings change nothing and the mains stay at 60. The next one, with the
        // same frequency, is believed.
        for (int ignored = 0; ignored < 4; ++ignored)
            EXPECT_EQ(mains_after(50.3f), 60);
        // Readings needn't be exact, and 100.2 also names 50 Hz mains, since a lamp flickers twice
        // in a period.
        for (const auto& [hertz, mains] : {std::pair{50.3f, 50}, {100.2f, 50}, {59.7f, 60}})
            EXPECT_EQ(mains_after(hertz), mains) << hertz;

        // The host's last table tells whether it needs bands then.
        EXPECT_EQ(mains_after(0), 60);
        for (const auto& [type, mode] : {std::pair{4, u8{2}}, {14, u8{0}}}) {
            ASSERT_EQ(it.filter.ExpGainTableSet(it.ch, eCAETableType(type), 0, nullptr, mode, true),
                      0);
            EXPECT_EQ(mains_after(0) > 1000, mode != 0);
        }
    });
}

TEST_F(ExposureFilter, AFrameWithoutABufferForItsResultIsLeftOut) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(20);
        const u16 before = it.scene.meta.ae.counter;
        it.scene.lux = 4000;
        {
            // The two buffers held here leave none for a result, so the frames must pass without
            // one and the number on them stands still. They go back at the end of the block, and
            // the next frames catch up with the light.
            const auto first = HeldBuffer::From(&it.results),
                       second = HeldBuffer::From(&it.results);
            it.Frames(5);
            EXPECT_EQ(it.scene.meta.ae.counter, before);
        }
        EXPECT_NEAR(it.Frames(15), 200, 8);
    });
}

// The orders below are each refused, and none may leave a trace: the metering at the end still
// comes to 200. Thirteen frames are one too many, a manual plan must name its gains, 4 and 12 are
// no modes, and an exposure time of zero is none.
TEST_F(ExposureFilter, RefusesAndGoesOn) {
    with<RearStation>(1000, [](RearStation& it) {
        it.Frames(2);
        const sAEBracketingParams tooLong = plan_of(AE_BRACKET_MODE_HDR, 13);
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &tooLong, true), -1);
        sAEBracketingParams withoutGains = plan_of(AE_BRACKET_MODE_HDR, 3);
        withoutGains.plan.manual = 1;
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &withoutGains, true), -1);
        withoutGains = plan_of(AE_BRACKET_MODE_DUAL_MANUAL, 3);
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &withoutGains, true), -1);
        sAEMultiChUnifiedBracketingParams byHand = {};
        byHand.mode = AE_BRACKET_MODE_MULTI_CHANNEL;
        byHand.channelCount = byHand.count = 1;
        byHand.channels[0].frames[0].type = AE_UNIFIED_FRAME_EXPLICIT;
        EXPECT_EQ(it.filter.MultiChUnifiedBracketingParamsSet(it.ch, &byHand, true), -1);
        for (const std::uint32_t unknown : {4, 12}) {
            const sAEBracketingParams plan = plan_of(unknown, 3);
            EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &plan, true), -1) << unknown;
        }
        EXPECT_EQ(it.filter.KVZStop(it.ch), -1);
        EXPECT_EQ(it.filter.MaxFrameRateGainLimitSet(it.ch, 4097, true), -1);
        EXPECT_EQ(it.filter.ManualExposureGainSet(it.ch, 0, 256, 256, 256, 0, 0, true), -1);
        // Two frames aren't enough to settle, so the lock would have to wait. It is called
        // directly here, without Asker to let frames come meanwhile.
        EXPECT_EQ(it.filter.UpdateSuspend(it.ch, true), -1) << "no frame comes for the lock";
        EXPECT_NEAR(it.Frames(20), 200, 8);
    });
}

// Throws orders, lost frames, lights and changes of the lead at the filter, without asking which
// are accepted. What counts is that 30 frames of an ordinary scene settle at 200 after each round.
// The counter starts 16 numbers before it wraps, so the wrap falls into the turmoil as well.
TEST_F(ExposureFilter, SettlesAgainAfterAnything) {
    with<RearStation>(1000, [](RearStation& it) {
        // The fixed seed lets a failure be repeated with the same build.
        std::minstd_rand random(7);
        it.scene.meta.ae.counter = 0xFFF0;
        for (int round = 0; round < 12; ++round) {
            for (int step = 0; step < 25; ++step) {
                // Modes up to 19 and counts from 0 to 13 include some that are refused.
                const sAEBracketingParams params = plan_of(random() % 20, u8(random() % 14));
                switch (random() % 8) {
                case 0:
                    it.filter.BracketingParamsSet(it.ch, &params, true);
                    break;
                case 1:
                    it.filter.ConvergeAndSaveAEParams(it.ch, random() % 2, true);
                    break;
                case 2:
                    it.scene.Shoot(); // a frame that gets lost
                    break;
                case 3:
                    // Doubles from 1 to 16384 lux; the remainder is taken before the shift.
                    it.scene.lux = float(1 << random() % 15);
                    break;
                case 4:
                    it.scene.meta.masterCam = random() % 4 != 0;
                    break;
                default:
                    it.Flash(FlashPhase(random() % 8), float(random() % 500));
                }
                it.Frames(random() % 3);
            }
            it.Stop();
            it.Flash(FlashPhase::off, 0);
            it.scene.lux = 1000;
            it.scene.meta.masterCam = 1;
            // The sensor goes on without the filter, so exposures still on their way from the last
            // round are used up before the new stream starts.
            for (int frame = 0; frame < 20; ++frame)
                it.scene.Shoot();
            it.Start();
            ASSERT_NEAR(it.Frames(30), 200, 8) << round;
        }
    });
}

/// Whatever comes upon what, and however soon.
TEST_F(ExposureFilter, HoldsWhatItsHostHasAskedFor) {
    machine.limit_time(std::chrono::hours(10));
    with<RearStation>(1000, [](RearStation& it) {
        std::minstd_rand random(3);
        std::string story;
        double bias = 1;
        double lockedAt = 0; // lux; 0: it is unlocked
        double byHand = 0;   // what a lux meters; 0: it is metered
        // The model that the filter is held to. By hand the brightness follows the light alone;
        // under a lock it is 200 times the bias, scaled by how the light has changed since;
        // otherwise metering keeps 200 times the bias. With a bias of 2, locked at 1000 lux and
        // now at 700, that is 200 * 2 * 700 / 1000 = 280.
        const auto expected = [&] {
            return byHand != 0     ? byHand * it.scene.lux
                   : lockedAt != 0 ? 200 * bias * it.scene.lux / lockedAt
                                   : 200 * bias;
        };
        const auto set_bias = [&] {
            story += " bias";
            if (byHand != 0) it.Frames(8); // which comes first
            // 128, 256 or 512, so half, one or two.
            const u32 next = 128 << random() % 3;
            ASSERT_EQ(it.filter.ExposureBiasSet(it.ch, u16(next), 0, true), 0);
            bias = next / 256.0;
            // A bias ends the exposure by hand and counts from that of the lock again.
            byHand = 0;
        };
        const auto hold = [&] {
            story += " lock";
            ASSERT_EQ(Asker(it, lock).answer, 0) << story;
            // A lock upon a lock keeps the first exposure, so the light it was taken in mustn't be
            // replaced.
            if (lockedAt == 0) lockedAt = it.scene.lux;
        };
        const auto set_by_hand = [&] {
            const u32 gain = 256 << random() % 3;
            if (lockedAt == 0 || it.filter.ManualExposureGainSet(it.ch, 10'000, u16(gain), 256, 256,
                                                                 0, 0, true) != 0)
                return;
            story += " hand";
            // 10 ms at gain 1 in 3021 lux make 200. At a gain of 512 in 1000 lux the expected
            // brightness is 2 * 200 / 3021 * 1000, about 132.
            byHand = gain / 256.0 * 200 / 3021;
        };
        const auto flash = [&] {
            constexpr sAEFlashManualExposure automatic = {};
            if (it.filter.ManualFlashExposureSet(it.ch, &automatic, true) != 0) return;
            story += " flash";
            ASSERT_EQ(Asker(it, prepare).answer, 0) << story;
            it.Flash(FlashPhase::preflash1, 100);
            // From 0 to 7 frames, so that the bias, the lock or the end of the flash may come
            // before the pre-flash has been answered.
            it.Frames(random() % 8);
            if (random() % 4 == 0) set_bias();
            if (random() % 4 == 0) hold();
            it.Flash(FlashPhase::off, 0);
        };
        const auto burst = [&] {
            const sAEBracketingParams plan = plan_of(AE_BRACKET_MODE_HDR, 1);
            if (it.filter.BracketingParamsSet(it.ch, &plan, true) != 0) return;
            story += " burst";
            for (int frames = 0; it.Frames(), it.result.bracketFrameCount == 0; ++frames)
                ASSERT_LT(frames, 30) << story;
            const auto& photograph = it.result.pair.masterFrames[0];
            const double seconds = double(photograph.exposure) / SmallScene::pixel_clock;
            const double gain = photograph.analogGain / 256.0 * photograph.digitalGain / 256;
            // Works out how bright the photograph will be from the exposure that was sent for it.
            // 30.21 ms at gain 1 in 1000 lux give 0.03021 * 100 * 1000 / 3021 * 200 = 200. With no
            // step in the plan, it has to match what the preview is expected to show.
            ASSERT_NEAR(seconds * 100 * gain * it.scene.lux / 3021 * 200 / expected(), 1, 0.1)
                << story;
        };

        it.Frames(25);
        // A failed ASSERT leaves only its lambda, so the loop has to ask for failures itself.
        for (int step = 0; step < 1000 && !HasFailure(); ++step) {
            switch (random() % 9) {
            case 0:
                story += " light";
                it.scene.lux = std::array{700.f, 1000.f, 1400.f}[random() % 3];
                break;
            case 1:
                set_bias();
                break;
            case 2:
                set_bias();
                [[fallthrough]];
            case 3:
                hold();
                break;
            case 4:
                story += " unlock";
                ASSERT_EQ(it.filter.UpdateResume(it.ch, true), 0);
                byHand = lockedAt = 0;
                break;
            case 5:
                set_by_hand();
                break;
            case 6:
                flash();
                break;
            case 7:
                story += " prepare";
                ASSERT_EQ(Asker(it, prepare).answer, 0) << story;
                [[fallthrough]];
            case 8:
                burst();
            }
            // Unlocked, the model only holds for a settled scene, so metering gets 25 frames.
            // Under a lock 0 to 3 are enough, and the next order then comes while the last one is
            // still on its way.
            it.Frames(lockedAt == 0 ? 25 : int(random() % 4));
            if (random() % 4 != 0) continue;
            ASSERT_NEAR(it.Frames(25) / expected(), 1, 0.1) << story;
            story = " stop";
            it.Stop();
            // Halves the exposure at rest, as if another user had left the sensor so. What was
            // locked, biased or set by hand must come back in the new stream.
            it.scene.meta.ae.exposure /= 2;
            it.Start();
            if (lockedAt == 0) it.Frames(25);
        }
    });
}

// --- the infrared camera -------------------------------------------------------------------------

TEST_F(ExposureFilter, TheProjectorRestsLongerAndLonger) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
        EXPECT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_ENROLLMENT, 0, 0, 0), -1);
        // The rests grow from 100 to 800 ms, each length lasting for the given number of them. The
        // projector is looked at 10 ms before the end of the rest and 10 ms behind it, so a rest
        // of a wrong length fails on one side or the other.
        for (const auto& [rests, milliseconds] : {std::pair{4, 100}, {6, 250}, {7, 400}, {2, 800}})
            for (int rest = 0; rest < rests; ++rest) {
                // Waits until the lit frames are over and the rest has begun, at most 20 frames.
                for (int frames = 0; it.projectorOn; it.Frames())
                    ASSERT_LT(++frames, 20);
                it.Frames(4);
                ISP_delay(0, milliseconds - 10);
                it.Listen();
                ASSERT_FALSE(it.projectorOn) << milliseconds;
                ISP_delay(0, 20);
                it.Listen();
                ASSERT_TRUE(it.projectorOn) << milliseconds;
            }
    });
}

TEST_F(ExposureFilter, AnAuthenticationRunsThroughItsCaptures) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        const auto pairs = plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4);
        const auto secret = plan_of(AE_BRACKET_MODE_IR_SECRET_PROBE, 1);
        // Twenty frames with 5 ms between them, for steps that wait for time as well as for those
        // that wait for frames.
        const auto pass = [&] {
            for (int frame = 0; frame < 20; ++frame)
                it.Frames(), ISP_delay(0, 5);
        };
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
        it.Frames(4);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &pairs, true), 0);
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &pairs, true), -1);
        pass();
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &secret, true), 0);
        EXPECT_EQ(it.filter.BracketingParamsSet(it.ch, &pairs, true), -1); // it ends behind that
        pass();
        EXPECT_THAT(it.bracketModes, testing::ElementsAre(pairs.plan.mode, secret.plan.mode));

        // That has ended it, so another flow can start.
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_ENROLLMENT, 0, 0, 0), 0);
        it.Frames(4);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &pairs, true), 0);
        // An enrolment takes one pair capture after another. The second is refused while the first
        // is under way, so it is offered again at each frame until it is taken.
        while (it.filter.BracketingParamsSet(it.ch, &pairs, true) != 0)
            it.Frames();
        pass();
        EXPECT_EQ(it.bracketModes.size(), 4);
        ASSERT_EQ(it.filter.KVZStop(it.ch), 0);

        // Both may wait at a time.
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
        it.Frames(4);
        it.bracketModes.clear();
        // Ordered the wrong way round, yet the pairs come first and the secret capture last, since
        // that one ends the authentication.
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &secret, true), 0);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &pairs, true), 0);
        pass(), pass();
        EXPECT_THAT(it.bracketModes, testing::ElementsAre(pairs.plan.mode, secret.plan.mode));

        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_ATTENTION, 0, 0, 0), 0);
        it.Frames(15);
        EXPECT_FALSE(it.projectorOn);
    });
}

// Asks for the same capture twice. The first shows that one can come, the second that its end was
// noticed and has left the way free.
void expect_captures(InfraredStation& it, const sAEBracketingParams& plan) {
    it.bracketModes.clear();
    for (int capture = 1; capture <= 2; ++capture) {
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &plan, true), 0) << capture;
        for (int frame = 0; frame < 20; ++frame)
            it.Frames(), ISP_delay(0, 5);
        EXPECT_EQ(it.bracketModes.size(), capture);
    }
}

/// `cut` keeps the first capture of each flow from its end.
void expect_captures_after(InfraredStation& it, const std::function<void()>& cut) {
    // The capture is accepted just before `cut` disturbs it, and two more must come behind that.
    // The flow itself has to survive: the stop at the end answers 0, while without a running flow
    // it would answer -1.
    const auto pairs = plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4);
    for (const u8 flow : {KVZ_FLOW_AUTHENTICATION, KVZ_FLOW_ENROLLMENT}) {
        SCOPED_TRACE(int{flow});
        ASSERT_EQ(it.filter.KVZStart(it.ch, flow, 0, 0, 0), 0);
        it.Frames(4);
        it.bracketModes.clear();
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &pairs, true), 0);
        cut();
        expect_captures(it, pairs);
        ASSERT_EQ(it.filter.KVZStop(it.ch), 0);
        it.Frames(4);
    }
}

// One frame passes before the stop, so the capture may be on its way to the sensor. The frames
// shot at rest use up what was requested; the filter never sees them and must not wait for them in
// the new stream.
TEST_F(ExposureFilter, ACaptureThatAStopCutsOffLeavesTheNextStreamItsOwn) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        expect_captures_after(it, [&] {
            it.Frames();
            it.Stop();
            for (int frame = 0; frame < 20; ++frame)
                it.scene.Shoot();
            it.Start();
            it.Frames(4);
        });
    });
}

TEST_F(ExposureFilter, ACaptureThatWaitsEndsWithItsStreamToo) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        // Pattern 3 and a dark frame in turn. The sequence is ordered first and keeps the capture
        // waiting, so the stop finds one that hasn't begun. It must not turn up in the next
        // stream.
        constexpr sAEProjectorRepeatSequenceParams lit = {2, 0, 0, {3, 0}};
        const auto pairs = plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4);
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
        it.Frames(4);
        ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &lit, true), 0);
        ASSERT_EQ(it.filter.BracketingParamsSet(it.ch, &pairs, true), 0);
        it.Stop();
        it.filter.StreamEnded(it.ch);
        it.Start();
        it.Frames(20);
        EXPECT_THAT(it.bracketModes, testing::IsEmpty());
        expect_captures(it, pairs);
    });
}

TEST_F(ExposureFilter, ACaptureThatARestDropsBlocksNoOther) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        expect_captures_after(it, [&] {
            EXPECT_EQ(it.filter.BracketingDrop(it.ch), 0);
            ISP_delay(0, 5);
        });
    });
}

TEST_F(ExposureFilter, ACaptureWhoseLastFrameIsLostBlocksNoOther) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        expect_captures_after(it, [&] {
            // Runs until the capture has been announced. The next 20 frames, its last one among
            // them, go by without statistics, and the frames behind them have to show that it is
            // over.
            for (int frame = 0; frame < 20 && it.bracketModes.empty(); ++frame)
                it.Frames();
            for (int frame = 0; frame < 20; ++frame)
                it.scene.Shoot(); // nobody measures these
            for (int frame = 0; frame < 8; ++frame)
                it.Frames(), ISP_delay(0, 5);
        });
    });
}

// The capture is ordered without a frame since the sequence, so that one is still to be sent when
// the capture is due.
TEST_F(ExposureFilter, ACaptureComesAlsoWhileASequenceIsStillToBegin) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        constexpr sAEProjectorRepeatSequenceParams lit = {2, 0, 0, {3, 0}};
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
        it.Frames(4);
        ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &lit, true), 0);
        expect_captures(it, plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4));
    });
}

// Attention lights its frames now and then. After a capture of either mode, 50 frames with 20 ms
// between them make a full second, in which a lit frame has to turn up; a capture that wasn't seen
// to end would keep the light away.
TEST_F(ExposureFilter, AttentionHasItsLightBehindACapture) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_ATTENTION, 0, 0, 0), 0);
        it.Frames(4);
        for (const u32 mode : {AE_BRACKET_MODE_HDR, AE_BRACKET_MODE_IR_PROBE_PAIRS}) {
            expect_captures(it, plan_of(mode, 2));
            int lit = 0;
            for (int frame = 0; frame < 50; ++frame, ISP_delay(0, 20))
                it.Frames(), lit += it.scene.meta.ae.strobePattern == exposure::strobe_flood;
            EXPECT_GT(lit, 0) << mode;
        }
    });
}

// Frames under pattern 5 show only dots. A capture must not wait for a frame of another kind,
// whether the dots come from a sequence of the filter or, in the second half, from the host past
// it.
TEST_F(ExposureFilter, ACaptureComesAlsoBesideNothingButDots) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        constexpr sAEProjectorRepeatSequenceParams dots = {1, 0, 0, {5}};
        it.Frames(10);
        ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &dots, true), 0);
        it.Frames(8);
        expect_captures(it, plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4));

        constexpr sAEProjectorRepeatSequenceParams none = {};
        ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &none, true), 0);
        it.hostsLight = 5;
        it.Frames(8);
        expect_captures(it, plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4));
    });
}

// The bias asks for a new exposure while none but dotted frames come. Preparation and lock have to
// answer all the same, first with the filter's own sequence and then with dots that the host
// plays.
TEST_F(ExposureFilter, APreparationAndALockComeAlsoBesideNothingButDots) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        constexpr sAEProjectorRepeatSequenceParams dots = {2, 0, 0, {5, 5}}, none = {};
        it.Frames(10);
        for (const bool hostPlays : {false, true}) {
            SCOPED_TRACE(hostPlays);
            ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, hostPlays ? &none : &dots, true),
                      0);
            it.Frames(8);
            it.hostsLight = hostPlays ? 5 : 0;
            ASSERT_EQ(it.filter.ExposureBiasSet(it.ch, 512, 0, true), 0);
            EXPECT_EQ(Asker(it, prepare, 200).answer, 0);
            EXPECT_EQ(Asker(it, lock, 200).answer, 0);
            ASSERT_EQ(it.filter.UpdateResume(it.ch, true), 0);
        }
    });
}

// The flow is started and not stopped, and the stream ends with a reset. Behind that the
// brightness must be exactly what it was unlit, and a new flow must be accepted, which a running
// one would prevent.
TEST_F(ExposureFilter, AnIdentificationThatNobodyHasStoppedEndsWithItsSession) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        const u32 unlit = it.Frames(20);
        it.filter.OperationModeSet(it.ch, eAEMode{exposure::ir_mode_lit}, true);
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
        it.Frames(4);
        it.Stop();
        it.filter.Reset(it.ch, true);
        it.Start();
        EXPECT_EQ(it.Frames(20), unlit);
        EXPECT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_ENROLLMENT, 0, 0, 0), 0);
    });
}

TEST_F(ExposureFilter, ACaptureThatCannotComeIsRefusedAtOnceAndBlocksNoOther) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        const auto answer = [&](u32 mode, u8 count) {
            const sAEBracketingParams plan = plan_of(mode, count);
            return it.filter.BracketingParamsSet(it.ch, &plan, true);
        };
        it.Frames(4);
        EXPECT_EQ(answer(AE_BRACKET_MODE_IR_PROJECTOR, 2), -1) << "it has no gains";
        EXPECT_EQ(answer(4, 2), -1) << "no mode has this number";
        // Outside a flow one pair capture is taken and a second refused.
        EXPECT_EQ(answer(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4), 0);
        EXPECT_EQ(answer(AE_BRACKET_MODE_IR_PROBE_PAIRS, 4), -1) << "no flow comes to a second";
        it.Frames(20);
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_ENROLLMENT, 0, 0, 0), 0);
        it.Frames(4);
        EXPECT_EQ(answer(AE_BRACKET_MODE_IR_PROBE_PAIRS, 5), -1) << "not pairs";
        EXPECT_EQ(answer(AE_BRACKET_MODE_IR_PROBE_PAIRS, 12), -1) << "a frame leads the first";
        EXPECT_EQ(answer(AE_BRACKET_MODE_IR_SECRET_PROBE, 1), -1) << "an enrolment has none";
        EXPECT_EQ(answer(AE_BRACKET_MODE_IR_PLANNED, 2), -1) << "only pairs have their turn";
        EXPECT_EQ(answer(AE_BRACKET_MODE_HDR, 3), -1);
        // The first capture of a flow has a frame ahead of it, so 12 would come to 13 and were
        // refused above, while 10 fit. Behind that first one the extra frame falls away, and 12
        // are accepted.
        expect_captures(it, plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 10));
        expect_captures(it, plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 12));
    });
}

TEST_F(ExposureFilter, ALockKeepsTheExposureWhileTheProjectorComesAndGoes) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        const auto& shown = it.scene.meta.ae;
        ASSERT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
        // The lock is only tried while a lit frame shows, and again at the next frame if it is
        // refused, so it is certain to hold the exposure of a lit scene.
        while (shown.strobePattern == 0 || it.filter.UpdateSuspend(it.ch, true) != 0)
            it.Frames();
        const u32 held = shown.exposure;
        for (int rest = 0; rest < 3; ++rest) {
            for (int frames = 0; it.projectorOn; it.Frames())
                ASSERT_LT(++frames, 20) << "the projector has stayed dark";
            it.Frames(4);
            // Longer than the 100 ms of the first rests, so the projector comes on again after
            // each of these three.
            ISP_delay(0, 110);
            it.Listen();
        }
        while (shown.strobePattern == 0)
            it.Frames();
        // Stopped while lit, so the light goes out under the lock. The pattern must go dark, but
        // the exposure stays what it was.
        ASSERT_EQ(it.filter.KVZStop(it.ch), 0);
        it.Frames(8);
        EXPECT_EQ(shown.strobePattern, 0);
        EXPECT_EQ(shown.exposure, held);
        // Four times the light, so that an exposure metered anew after the start would differ
        // plainly from the held one.
        it.scene.lux *= 4;
        it.Stop();
        it.Start();
        it.Frames(8);
        EXPECT_NEAR(shown.exposure, held, held / 100) << "in the next stream";

        it.hostsLight = exposure::strobe_flood;
        ASSERT_EQ(it.filter.ManualExposureGainSet(it.ch, 2000, 1024, 256, 256, 0, 0, true), 0);
        it.Frames(8);
        EXPECT_EQ(shown.gainAnalog, 1024);
    });
}

// Here a bias of one brings 48 and of two 96. The lock is taken at two, so 256 has to halve the
// held exposure and 512 restore it. Counting from one instead would double it to 192. The last
// bias also outlives the lock.
TEST_F(ExposureFilter, AnInfraredLocksBiasesCountFromTheOneBeforeIt) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        const auto biased = [&](u16 bias) {
            EXPECT_EQ(it.filter.ExposureBiasSet(it.ch, bias, 0, true), 0);
            return it.Frames(8);
        };
        EXPECT_NEAR(biased(512), 96, 2);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        EXPECT_NEAR(biased(256), 48, 2);
        EXPECT_NEAR(biased(512), 96, 2);
        ASSERT_EQ(it.filter.UpdateResume(it.ch, true), 0);
        EXPECT_NEAR(it.Frames(8), 96, 2);
        EXPECT_TRUE(it.result.isStable);
    });
}

TEST_F(ExposureFilter, AnExposureThatIsLockedWithItsLightComesBackWithIt) {
    with<InfraredStation>(1, [](InfraredStation& it) {
        const auto& shown = it.scene.meta.ae;
        // Starts the stream with the light off, as a sensor at rest has it. A locked exposure was
        // measured with pattern 3 and would be far too dark without it, so the two have to come
        // back together.
        const auto restart = [&] {
            it.Stop();
            it.scene.meta.ae.strobePattern = 0;
            it.Start();
            it.Frames(8);
        };
        ASSERT_EQ(it.filter.OperationModeSet(it.ch, AE_MODE_NORMAL, true), 0);
        it.Frames(8);
        ASSERT_EQ(shown.strobePattern, 3);
        // The scene doesn't react to the projector in this test, so the light it would give is set
        // by hand.
        it.scene.lux = 2000; // what the light gives
        it.Frames(8);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        const u32 held = shown.exposure;
        const sAEBracketingParams doublets = plan_of(AE_BRACKET_MODE_IR_PROBE_PAIRS, 2);
        // The burst in the middle round changes exposure and pattern for a while. The plain round
        // behind it checks that nothing of the burst has become part of the lock.
        for (const bool burst : {false, true, false}) {
            ASSERT_TRUE(!burst || it.filter.BracketingParamsSet(it.ch, &doublets, true) == 0);
            it.Frames(12);
            restart();
            EXPECT_EQ(shown.strobePattern, 3);
            EXPECT_NEAR(shown.exposure, held, held / 100);
        }
        ASSERT_EQ(it.filter.OperationModeSet(it.ch, eAEMode{exposure::ir_mode_unlit}, true), 0);
        restart();
        EXPECT_EQ(shown.strobePattern, 0) << "nobody wants light any more";
    });
}

TEST_F(ExposureFilter, NothingLeavesTheProjectorOnBehindAnIdentification) {
    machine.limit_time(std::chrono::hours(10));
    with<InfraredStation>(1455, [](InfraredStation& it) {
        const auto pass = [&](int milliseconds) {
            ISP_delay(0, milliseconds);
            it.Listen();
        };
        // Flows, captures, sequences, locks and restarts come in a random but repeatable order.
        // Refusals are fine; what matters is that the projector is dark at the end of each round.
        std::minstd_rand random(1);
        for (int round = 0; round < 100; ++round) {
            it.filter.KVZStart(it.ch, u8(random() % 4), 0, random() % 4, 0);
            for (int step = 0; step < 14; ++step) {
                const auto plan =
                    plan_of(AE_BRACKET_MODE_IR_PLANNED + random() % 4, u8(1 + random() % 4));
                // A length of 0 cancels the sequence; 1 and 2 play pattern 3.
                const sAEProjectorRepeatSequenceParams lit = {u8(random() % 3), 0, 0, {3, 3}};
                switch (random() % 9) {
                case 0:
                    it.filter.BracketingParamsSet(it.ch, &plan, true);
                    break;
                case 1:
                    it.filter.ProjectorRepeatParamsSet(it.ch, &lit, true);
                    break;
                case 2:
                    it.filter.UpdateSuspend(it.ch, true);
                    break;
                case 3:
                    it.filter.UpdateResume(it.ch, true);
                    break;
                case 4:
                    it.filter.ManualExposureGainSet(it.ch, 2000, 512, 256, 256, 0, 0, true);
                    break;
                case 5:
                    it.filter.ChannelStop(it.ch);
                    it.filter.ChannelStart(it.ch);
                    break;
                case 6:
                    pass(120);
                }
                it.Frames(random() % 6);
            }
            it.filter.KVZStop(it.ch);
            // Longer than the longest rest of 800 ms, so a timer that was left running would have
            // switched the light on again by now.
            pass(900);
            it.Frames(4);
            constexpr sAEProjectorRepeatSequenceParams none = {};
            // A sequence isn't part of the flow and would rightly go on, so it is cancelled before
            // the light is looked at.
            it.filter.ProjectorRepeatParamsSet(it.ch, &none, true);
            it.Frames(16);
            ASSERT_EQ(it.scene.meta.ae.strobePattern, 0) << round;
        }
    });
}

/// Also when a better one lies outside the field of view. It counts for two seconds, but no longer
/// than its stream.
TEST_F(ExposureFilter, TheChosenFaceCountsWhereverItStandsInTheList) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        constexpr std::size_t faces_pin = 3;
        HostLayout layout;
        layout.enable(sCIspMetaDataSharedFD::section, true);
        CBufferPoolStatic blocks{"Pool", nullptr, 1, layout.size()};
        CPipe faces{"Faces", nullptr, 2};
        const auto settled = [&] {
            it.Frames(60);
            // The product of time and gain, since either of them may rise for a dark face.
            return double(it.scene.meta.ae.exposure) * it.scene.meta.ae.gainAnalog;
        };
        // On a grid of 16, column 4, row 4 and 4 by 4 cells are a quarter of each side, which is
        // where the face below is put. It reflects a quarter, so metering it asks for clearly more
        // exposure than the scene as a whole.
        it.scene.Paint(4, 4, 4, 4, chip::grey(0.25f));
        const auto identify = [&] {
            EXPECT_EQ(it.filter.KVZStart(it.ch, KVZ_FLOW_AUTHENTICATION, 0, 0, 0), 0);
            EXPECT_EQ(it.filter.KVZStop(it.ch), 0);
        };
        // The scene with its dark patch is measured first behind an identification, but without a
        // face reported, which gives the value to compare with.
        identify();
        const double plain = settled();
        it.filter.BindInput(it.ch, 0, faces_pin, &faces);
        it.filter.DbgLevelSet(50);
        const auto find = [&] {
            const HeldBuffer block = HeldBuffer::From(&blocks);
            // The pool has a single buffer that is used again, so what the last report left is
            // cleared.
            std::memset(block->DataPointer(), 0, block->Size());
            layout.write_directory(*block.as<sCIspMetaDataShared>());
            auto& list = *HostBlock(block.get()).section<sCIspMetaDataSharedFD>();
            list.numResults = 1;
            // The chosen face is the second of two, and the first stays zero. A filter that looked
            // only at the first entry would miss it.
            list.numDetectedFaces = 2;
            auto& face = list.fdInfo[1];
            face.flags = face.chosenForKVZ;
            face.x = face.width = SmallScene::width / 4;
            face.y = face.height = SmallScene::height / 4;
            std::size_t sent = 0;
            camera::post_buffers(&faces, sent, {block.get()});
            // Gives the filter a moment to take the block before the frames go on.
            pellum::port::sleep(5);
        };
        find();
        EXPECT_GT(settled(), 1.5 * plain) << "it is darker than the rest";
        identify();
        EXPECT_GT(settled(), 1.5 * plain) << "at once";
        pellum::port::sleep(2000);
        EXPECT_NEAR(settled(), plain, 0.1 * plain);
        find();
        EXPECT_GT(settled(), 1.5 * plain);
        it.Stop();
        it.Start();
        EXPECT_NEAR(settled(), plain, 0.1 * plain);
        // The pipe ends with this body while the filter lives on in the station, so it has to let
        // go of the pipe first.
        it.filter.BindInput(it.ch, 0, faces_pin, nullptr);
    });
    EXPECT_THAT(log, testing::HasSubstr("Found face for KVZ (yes), engaged (no)"));
}

TEST_F(ExposureFilter, AProjectorSequenceLastsUntilItIsCancelled) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        constexpr sAEProjectorRepeatSequenceParams lit = {2, 0, 0, {3, 6}}, none = {};
        it.Frames(10);
        const u16 before = it.scene.meta.ae.counter;
        ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &lit, true), 0);
        it.Frames();
        EXPECT_EQ(it.result.aeMode, AE_UPDATE_IR_REPEAT);
        // A sequence of two patterns takes two numbers.
        EXPECT_EQ(it.result.counter, before + 2);
        it.Frames(8);
        EXPECT_EQ(it.scene.meta.ae.strobePattern, 3);
        ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &none, true), 0);
        it.Frames();
        EXPECT_EQ(it.result.aeMode, AE_UPDATE_IR_CANCEL);
    });
}

TEST_F(ExposureFilter, ALockedExposureComesBackBehindAProjectorSequence) {
    with<InfraredStation>(700, [](InfraredStation& it) {
        constexpr sAEProjectorRepeatSequenceParams lit = {2, 0, 0, {3, 5}}, none = {};
        auto& shown = it.scene.meta.ae;
        it.Frames(20);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        // The second value is half the first, far enough away to tell which of them comes back.
        const u32 held = shown.exposure, later = held / 2;
        for (const bool setBehind : {false, true}) {
            ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &lit, true), 0);
            it.Frames(8);
            // Leaves the dots' exposure on the frame at the moment of the cancel. The filter must
            // not take it for the exposure that was held before the sequence.
            shown.exposure = SmallScene::pixel_clock / 340; // the dots', with the flood's number
            ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &none, true), 0);
            if (setBehind) { // by the host, past exposure control
                shown.exposure = later;
                // The exposure counts pixel clocks and the setter takes microseconds, so it is
                // divided by the clocks in one microsecond. The value set in this way is newer
                // than the lock's own, and has to win.
                it.filter.IntegrationTimeSet(it.ch, later / (SmallScene::pixel_clock / 1'000'000),
                                             true);
            }
            it.Frames(12);
            EXPECT_EQ(shown.strobePattern, exposure::strobe_dark);
            EXPECT_NEAR(shown.exposure, setBehind ? later : held, held / 100);
        }
    });
}

/// One that coaches exposes its frames without.
TEST_F(ExposureFilter, ALockedGainComesBackBehindAnIdentification) {
    with<InfraredStation>(60, [](InfraredStation& it) {
        const auto& shown = it.scene.meta.ae;
        // Compares time and gain together, as the way back may split them differently.
        const auto light = [&] { return double(shown.exposure) * shown.gainAnalog; };
        it.Frames(30);
        // The test needs a scene so dark that the gain is more than doubled; otherwise a lost gain
        // wouldn't show.
        ASSERT_GT(shown.gainAnalog, 512);
        ASSERT_EQ(it.filter.UpdateSuspend(it.ch, true), 0);
        const double held = light();
        for (const u8 flow : {KVZ_FLOW_AUTHENTICATION, KVZ_FLOW_AUTHENTICATION_COACHING_3DOD}) {
            ASSERT_EQ(it.filter.KVZStart(it.ch, flow, 0, 0, 0), 0);
            while (it.projectorOn)
                it.Frames();
            // Outlasts the first rest of 100 ms, so the projector is due to come on again before
            // the flow is stopped.
            ISP_delay(0, 110);
            it.Frames(12);
            ASSERT_EQ(it.filter.KVZStop(it.ch), 0);
            it.Frames(12);
            EXPECT_EQ(shown.strobePattern, exposure::strobe_dark);
            EXPECT_NEAR(light(), held, held / 100) << int(flow);
        }
    });
}

TEST_F(ExposureFilter, ACancelThatIsRepeatedWaitsNoLongerForALostResult) {
    with<InfraredStation>(1455, [](InfraredStation& it) {
        constexpr sAEProjectorRepeatSequenceParams dots = {1, 0, 0, {5}}, none = {};
        it.Frames(10);
        ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &dots, true), 0);
        it.Frames(8);
        // Sets the number on the frame back by one, as if the last result hadn't reached the
        // sensor. A cancel that waited for that number alone would wait in vain; repeated at each
        // frame, it has to come within 12.
        --it.scene.meta.ae.counter;
        for (int frames = 0; it.result.aeMode != AE_UPDATE_IR_CANCEL; it.Frames()) {
            ASSERT_LT(frames++, 12);
            ASSERT_EQ(it.filter.ProjectorRepeatParamsSet(it.ch, &none, true), 0);
        }
    });
}

} // namespace
} // namespace aaa::test
