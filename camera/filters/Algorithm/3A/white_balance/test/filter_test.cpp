/*
 * Drives the whole filter through simulated frames and checks which frames get a result, with
 * which colours, and what the host is told. The tests cover the pairing of inputs, holds,
 * brackets, flashes, resting and the matching of slave cameras. Many depend on how fast the
 * schemes react: the initial scheme reaches a new light within a frame, while the 2D histogram
 * needs dozens, so a jump in a single frame under the latter must come from somewhere else. A
 * randomised run at the end checks recovery from mixed states.
 */
#include "camera/common/services/CClassifierService.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/Algorithm/3A/white_balance/test/bench.h"
#include "camera/records/capture/messages.h"
#include "camera/records/host/sections.h"
#include "camera/records/white_balance/slave.h"
#include "camera/system/CSystemConfigurator.h"

#include <random>

namespace camera::test {
namespace {

using testing::ElementsAre, testing::ElementsAreArray;
using Bench = WhiteBalanceBench;
// Used for the measurement phase and for the exposure phase alike. The numbering starts at 1,
// which is also the default of the bench's frame().
enum Flash : std::uint32_t { off = 1, preflash1, settle1, preflash2, settle2, main_flash };

struct WhiteBalanceFilter : PoweredBoard {
    void with_bench(const std::function<void(Bench&)>& body,
                    eAWBMultiChUseCase useCase = AWB_MULTICH_BACK_DUAL) {
        // The bench lives on the heap and is gone before run returns, so its destructor's checks
        // take place on the running board.
        run([&] { body(*std::make_unique<Bench>(useCase)); });
    }
};

// Gains have 4096 as 1.0: where the sensor sees red at half of white, the answer is 8192.
float red_gain_for(double kelvin) { return 4096 / chip::sensor_white(kelvin).r; }

TEST_F(WhiteBalanceFilter, AMastersFrameGetsAResultAndASlavesOrOneWithoutABufferNone) {
    with_bench([&](Bench& it) {
        it.scene.kelvin = 4000;
        it.scene.meta.syncTag = {.tag = 0x123456, .chInSync = 2, .msEnabled = 1};
        // Phase 0 counts as no flash, just as phase 1 does.
        const auto [result, second, host] = it.frame(0);
        ASSERT_TRUE(result && !second);
        EXPECT_NEAR(result->wbGains[0], red_gain_for(4000), 70);
        EXPECT_EQ(host.wbGain[0], result->wbGains[0]);
        EXPECT_EQ(std::tuple(result->frameCount, result->syncTag, result->version),
                  std::tuple(it.scene.meta.frameCount, 0x123456u, 5));
        EXPECT_FALSE(result->flashUpdate || result->bStatsSlave || host.locked);
        it.scene.meta.masterCamPreview = 0;
        // A master whose preview comes from another camera still gets a result, but marked as
        // coming from a statistics slave while synchronisation is on.
        EXPECT_TRUE(it.frames(1).bStatsSlave);

        it.scene.meta.masterCam = 0;
        EXPECT_FALSE(it.frame().to_capture);
        it.scene.meta.masterCam = 1;
        // The filter keeps the third, its last result.
        const HeldBuffer taken[] = {HeldBuffer::From(&it.results), HeldBuffer::From(&it.results)};
        // Raised so that the message about the missing buffer is printed at all.
        it.filter.DbgLevelSet(50);
        EXPECT_FALSE(it.frame().to_capture);
        EXPECT_THAT(said(), HasSubstr("AWB: Output buffer unavailalbe."));
    });
}

TEST_F(WhiteBalanceFilter, WithTwoInputsAFrameWaitsForBothAndTheHostsStatisticsAreRefused) {
    with_bench([&](Bench& it) {
        it.filter.BindInput(0, 0, CAWB_INPUT_1, &it.second);
        // The number of inputs to wait for is counted when the channel starts, so binding alone
        // would change nothing.
        it.restart();
        EXPECT_FALSE(it.frame().to_capture);
        it.scene.kelvin = 3000;
        // Replaces the message that was still waiting at the first input, so 3000 K is what the
        // pair will use.
        EXPECT_FALSE(it.frame().to_capture);
        it.scene.kelvin = 6500;
        it.scene.Shoot();
        // The second input completes the pair. Its own statistics, taken at 6500 K, must not show
        // in the result.
        const auto result = it.send(it.second).to_capture;
        ASSERT_TRUE(result);
        EXPECT_NEAR(result->cct, 3000, 100) << "the later of the first input's frames";

        it.statistics_from_host = true;
        it.scene.meta.format.path = STREAMING_MODE_REPROCESS;
        it.frame();
        EXPECT_FALSE(it.send(it.second).to_capture);
        EXPECT_THAT(said(), HasSubstr("need a single input"));
    });
}

TEST_F(WhiteBalanceFilter, AFrameFromTheHostIsBalancedByItsOwnStatisticsIfTheyAreWhole) {
    with_bench([](Bench& it) {
        it.statistics_from_host = true;
        it.scene.meta.format.path = STREAMING_MODE_REPROCESS;
        it.scene.kelvin = 3000;
        const sAWBMetaData result = it.frames(1);
        EXPECT_NEAR(result.cct, 3000, 100);
        EXPECT_TRUE(result.bReprocess);

        it.scene.kelvin = 6500;
        it.tamper = [](const HostBlock& block) {
            using Header = aaa::StatsView::Header;
            auto* const header = block.bytes(CISP_META_DATA_STATS, sizeof(Header)).data();
            // Puts the tiles far outside the block, so the statistics can't be whole.
            reinterpret_cast<Header*>(header)->tiles.offset = 0x7FFFFF00;
        };
        // The lamp is at 6500 K now, so an unchanged temperature shows that the damaged statistics
        // were not used, though a result still comes.
        EXPECT_EQ(it.frames(1).cct, result.cct);
        it.filter.UpdateSuspend(0, true);
        EXPECT_FALSE(it.frame().host.filled) << "held, the frame keeps the host's own section";
    });
}

TEST_F(WhiteBalanceFilter, ThePaceIsThatOfTimeAlsoWhenOnlyEverySecondFrameComes) {
    with_bench([](Bench& it) {
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        // Counts the frames that pass until the temperature is within 8 percent of the lamp.
        // Frames between those sent are shot but not delivered, so their numbers pass as they
        // would in a real stream; `count` includes them.
        const auto frames_to = [&](double kelvin, int step) {
            it.scene.kelvin = kelvin;
            int count = 0;
            for (; count < 200 && std::abs(it.frames(1).cct / kelvin - 1) > 0.08; count += step)
                for (int skipped = 1; skipped < step; ++skipped)
                    it.scene.Shoot();
            return count;
        };
        it.frames(40);
        const int every = frames_to(3000, 1);
        frames_to(6500, 1);
        it.frames(30);
        // Guards the comparison below, which would mean little if the scheme jumped to its goal at
        // once.
        EXPECT_GT(every, 50);
        // With half the frames delivered, each must do about twice the work for the total to come
        // out the same.
        EXPECT_NEAR(frames_to(3000, 2), every, 12);
    });
}

TEST_F(WhiteBalanceFilter, ALockTakesOverTheColoursOfACameraThatLeads) {
    with_bench([](Bench& it) {
        it.frames(20);
        it.filter.UpdateSuspend(0, true);
        // As a slave the camera gets no results of its own, but the gains in its metadata still
        // reach the core.
        it.scene.meta.masterCam = 0;
        it.scene.meta.awb.carriedWB.isMatchedSlave = 1;
        std::ranges::copy(std::array{9000, 4096, 4096, 5000}, it.scene.meta.awb.wbGains);
        it.frames(3);
        it.scene.meta.masterCam = 1;
        it.scene.meta.awb.carriedWB.isMatchedSlave = 0;
        // The hold was never lifted, so the locked gains themselves have been replaced by those of
        // the camera that led.
        EXPECT_EQ(it.frames(3).wbGains[0], 9000);
    });
}

/// Also those by which the shading goes.
void expect_colours(const sAWBMetaData& held, const sAWBMetaData& preview, Flash flash) {
    EXPECT_THAT(held.wbGains, ElementsAreArray(preview.wbGains)) << flash;
    EXPECT_THAT(held.chromaticity, ElementsAreArray(preview.chromaticity)) << flash;
}

TEST_F(WhiteBalanceFilter, ALockDuringAFlashHoldsThePreviewsColours) {
    with_bench([](Bench& it) {
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        it.filter.PreflashRunCntSet(0, 8, 8, true);
        it.scene.SetLux(100);
        it.scene.meta.ae.flashOffLux = 100;
        it.scene.meta.flash.ledType = FLASH_LED_TYPE_DUAL_LED;
        it.scene.meta.flash.intensity = 1;
        // Locks in a pre-flash, in the still itself and after the flash; the held colours have to
        // be the preview's each time.
        for (const Flash locked : {preflash1, main_flash, off}) {
            it.scene.kelvin = 2856;
            const sAWBMetaData preview = it.frames(100);
            // Exposure has its turn first.
            it.scene.meta.flash.exposurePhase = preflash1;
            it.scene.kelvin = 5000;
            // The flash already lights these eight frames while the measurement phase is still
            // off. They mustn't pull the preview's colours toward 5000 K.
            it.frames(8);
            for (const Flash phase : {preflash1, settle1, main_flash, off}) {
                it.scene.meta.flash.exposurePhase = phase;
                it.scene.kelvin = phase == off ? 2856 : 5000;
                it.frame(phase);
                // The lock comes after the frame of its phase has been handled, so the flash's
                // colours are in the core by then.
                if (phase == locked) it.filter.UpdateSuspend(0, true);
            }
            expect_colours(it.frames(3), preview, locked);
            it.filter.UpdateResume(0, true);
            // One free frame, so that the next pass doesn't begin under the old hold.
            it.frame();
        }
    });
}

TEST_F(WhiteBalanceFilter, AFlashThatEndsWithoutAStillLeavesNoColour) {
    with_bench([](Bench& it) {
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        it.filter.PreflashRunCntSet(0, 16, 16, true);
        it.scene.kelvin = 2856;
        const sAWBMetaData preview = it.frames(100);
        it.scene.kelvin = 5000;
        // All 16 runs of the first stage are used up, so the measurement is complete, but no still
        // follows.
        for (int run = 0; run < 16; ++run)
            it.frame(preflash1);
        it.scene.kelvin = 2856;
        // The first frame after the flash repeats the preview exactly; the next is measured afresh
        // and may differ a little.
        EXPECT_EQ(it.frame(off).to_capture->cct, preview.cct);
        EXPECT_NEAR(it.frames(1).cct, preview.cct, 50);
    });
}

TEST_F(WhiteBalanceFilter, AHoldOverAStopAmidAFlashKeepsThePreviewsColours) {
    with_bench([](Bench& it) {
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        it.filter.PreflashRunCntSet(0, 16, 16, true);
        it.scene.meta.ae.flashOffLux = 100;
        it.scene.meta.flash.ledType = FLASH_LED_TYPE_DUAL_LED;
        it.scene.meta.flash.intensity = 1;
        for (const Flash last : {preflash1, main_flash}) {
            it.scene.kelvin = 2856;
            const sAWBMetaData preview = it.frames(100);
            it.scene.kelvin = 5000;
            for (int frame = 0; frame < 8; ++frame)
                it.frame(last);
            // The stream stops with the flash's colours in hand and never sees a frame with the
            // flash off.
            it.restart();
            // Locked before the first frame of the new stream, so there is nothing newer to hold
            // than what was kept across the stop.
            it.filter.UpdateSuspend(0, true);
            expect_colours(it.frames(2), preview, last);
            it.filter.UpdateResume(0, true);
        }
    });
}

TEST_F(WhiteBalanceFilter, AResetLeavesTheHostsTablesAndWhatTheSceneIs) {
    with_bench([](Bench& it) {
        CClassifierService classifier("Classes", nullptr);
        sCIspCmdSceneClassifierSet classes = {};
        std::ranges::fill(classes.confidences, 1.f);
        classifier.CClassifiersSet(0, &classes);
        EXPECT_TRUE(it.frame().host.snowSceneHint);

        it.filter.SchemeSet(0, AWB_SCHEME_TAP_TO_WB);
        it.filter.RgbColorspaceSet(0, AWB_COLORSPACE_P3_D65);
        it.filter.SuspendUponAEStableSet(0, 1);
        it.filter.ChannelStop(0);
        it.filter.Reset(0, true);
        // The classifier isn't set a second time, so the hint in the next frame must have outlived
        // the reset.
        it.filter.ChannelStart(0);
        EXPECT_TRUE(it.frame().host.snowSceneHint);
        eAWBScheme scheme = {};
        eAWBColorspace colours = {};
        std::uint8_t rests = 0;
        it.filter.SchemeGet(0, &scheme);
        it.filter.RgbColorspaceGet(0, &colours);
        it.filter.SuspendUponAEStableGet(0, &rests);
        // The scheme returns to the histogram, while the colour space and the permission to rest
        // remain.
        EXPECT_EQ(std::tuple(scheme, colours, rests),
                  std::tuple(AWB_SCHEME_2D_HISTOGRAM, AWB_COLORSPACE_P3_D65, 1));
    });
}

TEST_F(WhiteBalanceFilter, AtRestItStillDoesWhatTheHostWants) {
    with_bench([](Bench& it) {
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        it.scene.kelvin = 5000;
        it.filter.SuspendUponAEStableSet(0, 1);
        it.scene.meta.ae.isStable = 1;
        const sAWBMetaData automatic = it.frames(100);
        // Version 0 marks a frame for which the core did not run.
        EXPECT_EQ(automatic.version, 0) << "it rests";
        const sCAWBManualCCT manual = {3000, 7};
        it.filter.UpdateSuspend(0, true);
        it.filter.ManualCCTSet(0, &manual, true);
        // Under a hold, a temperature set by hand shows in the very next frame, although
        // everything was at rest before.
        EXPECT_EQ(it.frames(1).cct, 3000u);
        it.filter.UpdateResume(0, true);
        EXPECT_NEAR(it.frames(100).cct, automatic.cct, 100);

        // Colours that the host sets are as stable as those before them.
        it.filter.SchemeSet(0, AWB_SCHEME_MANUAL_WB);
        // A manual scheme reports itself as stable, which alone would let the filter rest and miss
        // the host's next colours. It therefore has to keep running, as the version shows.
        EXPECT_NE(it.frames(1).version, 0);
        bool stable = false;
        it.filter.StableGet(0, &stable);
        EXPECT_TRUE(stable);
        const sCAWBManualCCT next = {4000, 7};
        it.filter.ManualCCTSet(0, &next, true);
        EXPECT_EQ(it.frames(1).cct, 4000u);

        it.scene.kelvin = 6500;
        it.filter.SchemeSet(0, AWB_SCHEME_TAP_TO_WB);
        // Tapping approaches its goal in steps that each count as stable; resting after the first
        // would leave the gain short of 6500 K.
        EXPECT_NEAR(it.frames(30).wbGains[0], red_gain_for(6500), 300);
    });
}

TEST_F(WhiteBalanceFilter, ALockBeginsWithTheColoursInForceAlsoThoseSetByHand) {
    // The hold ends once by a new stream and once by a resume. Both must keep the colours set by
    // hand until a free frame replaces them.
    const std::function<void(Bench&)> ends[] = {
        [](Bench& it) { it.restart(); },
        [](Bench& it) { it.filter.UpdateResume(0, true); },
    };
    with_bench([&](Bench& it) {
        it.frames(3);
        for (const auto& end : ends) {
            const sCAWBManualCCT manual = {4000, 7};
            it.filter.UpdateSuspend(0, true);
            it.filter.ManualCCTSet(0, &manual, true);
            const sAWBMetaData byHand = it.frames(2);
            end(it);
            // No frame comes between the end of one hold and the start of the next.
            it.filter.UpdateSuspend(0, true);
            // The printed number is the index of the ending that failed.
            EXPECT_THAT(it.frames(2).wbGains, ElementsAreArray(byHand.wbGains)) << &end - ends;
            it.filter.UpdateResume(0, true);
            // Three free frames bring back automatic colours, so the second ending doesn't inherit
            // the first one's.
            it.frames(3);
        }
    });
}

TEST_F(WhiteBalanceFilter, ARestingCameraStillTakesOverWhatItsMasterSaw) {
    with_bench([](Bench& it) {
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        it.scene.kelvin = 2856;
        it.frames(100);
        it.filter.SuspendUponAEStableSet(0, 1);
        it.scene.meta.ae.isStable = 1;
        it.scene.kelvin = 7500; // beyond the table of lamps
        // A change of master counts as news, which forbids the rest even though camera and
        // exposure are stable.
        it.scene.meta.proc.masterSwitched = 1;
        it.scene.meta.awb.carriedWB = {0, 0, 1, 0, 9.5f, 18.78f, 0};
        // One frame of the histogram's gentle approach from 2856 K couldn't get this far, so the
        // colours must come from what the metadata carried over.
        EXPECT_GT(it.frames(1).cct, 6000);
    });
}

TEST_F(WhiteBalanceFilter, AFlashIsMeasuredTwiceAndAfterwardsThePreviewHasItsOldColours) {
    with_bench([](Bench& it) {
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        // Three runs for the first pre-flash and two for the second.
        it.filter.PreflashRunCntSet(0, 3, 2, true);
        it.scene.kelvin = 3000;
        it.frames(40);
        const Bench::Outcome ambient = it.frame();

        // The white point travels, so only the counts end the stages.
        it.scene.kelvin = 6500;
        // A second pre-flash that arrives before the first; its outcome isn't checked.
        it.frame(preflash2);
        enum Expected { nothing, more, done };
        // The third preflash1 after the start is the one that completes the stage: the preflash2
        // in between yields nothing and doesn't use up a run. Further frames of a finished stage
        // yield nothing either, nor do the settling phases. The second stage then ends with its
        // second run.
        const std::pair<Flash, Expected> steps[] = {
            {preflash1, more}, {preflash2, nothing}, {preflash1, more},
            {preflash1, done}, {preflash1, nothing}, {settle1, nothing},
            {preflash2, more}, {preflash2, done},    {settle2, nothing}};
        for (int step = 0; const auto& [flash, expected] : steps) {
            const auto [result, second, host] = it.frame(flash);
            // A finished stage is told by flashUpdate; a result without it means that more runs
            // are to come.
            EXPECT_EQ(!result ? nothing : result->flashUpdate ? done : more, expected) << step++;
            EXPECT_FALSE(second);
        }

        it.scene.meta.flash.ledType = FLASH_LED_TYPE_DUAL_LED;
        it.scene.meta.ae.flashOffLux = 10;
        const Bench::Outcome still = it.frame(main_flash);
        // The still's colours go to both outputs, unlike those of the pre-flashes, which reach
        // capture alone.
        ASSERT_TRUE(still.to_capture && still.to_algorithms);
        EXPECT_TRUE(still.to_algorithms->flashUpdate);
        EXPECT_EQ(still.to_algorithms->frameCount, it.scene.meta.frameCount);
        // The flash is bluer than the 3000 K preview, so red needs clearly more gain.
        EXPECT_GT(still.to_algorithms->wbGains[0], ambient.to_capture->wbGains[0] * 1.2);
        // One result per still; a second frame in the same phase is passed over.
        EXPECT_FALSE(it.frame(main_flash).to_capture);

        const Bench::Outcome after = it.frame();
        ASSERT_TRUE(after.to_capture);
        // Equal byte for byte, frame number included: the first frame after the flash gets the
        // stored preview result again and not a new one. The one after that carries its own
        // number.
        EXPECT_EQ(std::memcmp(&*after.to_capture, &*ambient.to_capture, sizeof(sAWBMetaData)), 0);
        EXPECT_EQ(std::memcmp(&after.host, &ambient.host, sizeof(after.host)), 0);
        EXPECT_EQ(it.frames(1).frameCount, it.scene.meta.frameCount);
    });
}

TEST_F(WhiteBalanceFilter, OnlyAStopOutsideAFlashResetsTheCore) {
    with_bench([](Bench& it) {
        // Uses the tap scheme as a marker: it survives if the core was left alone and turns into
        // the histogram if it was reset.
        const auto scheme_after_restart = [&](Flash flash) {
            it.filter.SchemeSet(0, AWB_SCHEME_TAP_TO_WB);
            it.frame(flash);
            it.restart();
            eAWBScheme scheme = {};
            it.filter.SchemeGet(0, &scheme);
            EXPECT_TRUE(it.frame().to_capture);
            return scheme;
        };
        EXPECT_EQ(scheme_after_restart(preflash1), AWB_SCHEME_TAP_TO_WB);
        EXPECT_EQ(scheme_after_restart(off), AWB_SCHEME_2D_HISTOGRAM);
    });
}

TEST_F(WhiteBalanceFilter, EachStreamCountsItsInputsAnew) {
    with_bench([&](Bench& it) {
        it.filter.BindInput(0, 0, CAWB_INPUT_1, &it.second);
        it.restart();
        it.frame();
        EXPECT_TRUE(it.send(it.second).to_capture);
        // Leaves the channel amid a flash when it stops, so the count of inputs has to be renewed
        // on that path as well.
        it.frame(preflash1);
        it.send(it.second);
        it.filter.ChannelStop(0);
        it.filter.BindInput(0, 0, CAWB_INPUT_1, nullptr);
        it.filter.ChannelStart(0);
        // With the second input unbound, one message is enough again. A remembered count of two
        // would wait for ever.
        EXPECT_TRUE(it.frame().to_capture);
    });
}

TEST_F(WhiteBalanceFilter, ABracketsFramesGetNoResultAndOneThatIsIgnoredFails) {
    with_bench([](Bench& it) {
        const auto bracket = [&](std::uint32_t count) {
            const sAWBBracketingParams params = {count, {}};
            return it.filter.BracketingParamsSet(0, &params, true);
        };
        // An empty bracket is refused.
        EXPECT_EQ(bracket(0), -1);
        EXPECT_EQ(bracket(2), 0);
        EXPECT_FALSE(it.frame().to_capture);
        // Refused while the first bracket is still running, and without effect on it: of its two
        // frames one is left, and the frame after that gets a result.
        EXPECT_EQ(bracket(5), -1);
        EXPECT_FALSE(it.frame().to_capture);
        EXPECT_TRUE(it.frame().to_capture);
        EXPECT_EQ(bracket(8), 0);
        // The bracket of eight has only just begun, yet the pre-flash gets its result.
        EXPECT_TRUE(it.frame(preflash1).to_capture) << "a flash waits for its colour";
        EXPECT_EQ(bracket(1), -1);
        it.frame();

        // Exposure's bracket may want a white balance for the very frame.
        it.scene.meta.ae.bracketingCapture = 1;
        EXPECT_FALSE(it.frame().to_algorithms);
        it.scene.meta.tm.bGenerateReflowAWB = 1;
        const auto [result, second, host] = it.frame();
        // With the flag set in the metadata, the bracket's frame gets a result at both outputs,
        // and the host reads it as locked.
        EXPECT_TRUE(result && second && second->bGenerateReflowAWB && host.locked);
    });
}

TEST_F(WhiteBalanceFilter, HeldItKeepsItsGainsAndAFlashReturnsToTheLastFreeResult) {
    with_bench([](Bench& it) {
        const sAWBMetaData free = it.frames(1);
        it.filter.UpdateSuspend(0, true);
        it.scene.kelvin = 3000;
        const auto [held, second, host] = it.frame();
        // The lamp has changed to 3000 K, which a free camera would follow within this frame.
        EXPECT_THAT(held->wbGains, ElementsAreArray(free.wbGains));
        EXPECT_TRUE(held->suspended && host.locked);
        EXPECT_FALSE(it.frame(main_flash).to_capture->suspended);
        // The old frame number shows that the stored result from before the hold came back, not
        // one taken under it.
        EXPECT_EQ(it.frames(1).frameCount, free.frameCount);

        // A delayed command waits for the trigger.
        const sCAWBManualCCT manual = {4000, 7};
        // The last argument, false, makes the command wait, so the next frame still has the old
        // temperature.
        it.filter.ManualCCTSet(0, &manual, false);
        EXPECT_NE(it.frames(1).cct, 4000u);
        pellumMsg trigger = {};
        const std::uint64_t words[2] = {0xFFFFFFFC};
        trigger.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(words));
        std::memcpy(&trigger.data, words, sizeof(words));
        // The trigger takes the same pipe as the frames, but as a message of data instead of
        // buffers.
        it.first.Post(&trigger, 0);
        pellum::port::sleep(1);
        EXPECT_EQ(it.frames(1).cct, 4000u);
        it.frame(main_flash);
        // Two frames, because the first after a flash only repeats the stored result; the second
        // shows that the manual setting outlived the flash.
        EXPECT_EQ(it.frames(2).cct, 4000u);

        it.restart();
        // A new stream starts without the hold.
        EXPECT_FALSE(it.frames(1).suspended);
    });
}

TEST_F(WhiteBalanceFilter, ItRestsOnlyWhileItAndExposureAreStable) {
    with_bench([](Bench& it) {
        it.filter.SuspendUponAEStableSet(0, 9);
        const sAWBMetaData before = it.frames(2);
        // Permission to rest isn't enough while exposure is unstable: the core ran, as the version
        // shows.
        EXPECT_EQ(before.version, 5);
        it.scene.kelvin = 3000;
        it.scene.meta.ae.isStable = 1;
        const sAWBMetaData resting = it.frames(1);
        // Once exposure is stable the core stops running, so the temperature stays where it was
        // although the lamp has moved to 3000 K.
        EXPECT_EQ(std::tuple(resting.version, resting.cct), std::tuple(0, before.cct));
        it.filter.SuspendUponAEStableSet(0, 0);
        EXPECT_NEAR(it.frames(1).cct, 3000, 100);
    });
}

TEST_F(WhiteBalanceFilter, TheMasterWorksOutTheColoursOfItsOwnSessionsCameras) {
    with_bench(
        [](Bench& it) {
            it.scene.kelvin = 4000;
            EXPECT_FALSE(it.frames(1).slaves[1].valid);
            // Channels 0 to 3 share session 0 and channel 4 has another.
            const std::uint8_t sessions[] = {0, 0, 0, 0, 1};
            it.filter.MultiCamSessionSet(1, 5, sessions);
            const auto [master, second, host] = it.frame();
            // Channel 0 is the master itself, channel 2 shares the number but has no record in
            // this use case, and channel 4 belongs to another session. That leaves channel 1.
            EXPECT_TRUE(master->slaves[1].valid && !master->slaves[0].valid &&
                        !master->slaves[2].valid && !master->slaves[4].valid);
            EXPECT_EQ(std::tuple(host.slaveCount, host.slaveChannelId[0]), std::tuple(1, 1));
            EXPECT_NEAR(master->slaves[1].colors.awbGain[0], 6370, 70);

            // It is the slave's own configuration that counts, and only one that was accepted.
            sCIspCmdVemraChAWBHistogramXToCCTLutEntry locus[9] = {{6000, 4800, 5000},
                                                                  {2000, 4800, 6000}};
            // All nine entries are sent though only two are filled in, so the table is refused and
            // the slave keeps its old one, as the unchanged temperature shows.
            EXPECT_EQ(it.filter.HistogramXToCCTLutSet(1, locus), -1);
            EXPECT_EQ(it.frames(1).slaves[1].colors.cct, master->slaves[1].colors.cct);
            EXPECT_EQ(it.filter.HistogramXToCCTLutSet(1, {locus, 2}), 0);
            // The first ratio is 0x3C00 / 0x4000 = 0.9375 of the second. Its inverse, about 1.067,
            // is what lifts the combined gain past the factor of 1.04 asked for below.
            it.filter.SensorCalBiasSet(1, {0x3C00, 0x4000, 0x3C00, 0x4000});
            const sAWBMetaData tuned = it.frames(1);
            EXPECT_GT(tuned.slaves[1].colors.cct, 5000u);
            EXPECT_GT(tuned.slaves[1].colors.combo[0], master->slaves[1].colors.combo[0] * 1.04);
            // Tuning the slave must leave the master's own temperature alone.
            EXPECT_NEAR(tuned.cct, 4000, 100);

            // The master's own table may be shorter than the slave's.
            it.filter.HistogramXToCCTLutSet(1, awb::slaveCameraColorConfigDefault.histXToCCTLut);
            // The slave has its full table back and the master now has two entries. If the
            // master's length were applied to the slave's table, the slave's temperature would
            // change.
            it.filter.HistogramXToCCTLutSet(0, {locus, 2});
            EXPECT_EQ(it.frames(1).slaves[1].colors.cct, master->slaves[1].colors.cct);

            // Its former partner may have been another.
            const std::uint8_t former[] = {0, 0xFF, 0, 0xFF, 0xFF};
            it.filter.MultiCamSessionSet(1, 5, former);
            // Channel 1 has lost its number while channel 0 still has the one it shares with
            // channel 2. Without synchronisation that is no match.
            EXPECT_FALSE(it.frames(1).slaves[1].valid);
            CSystemConfigurator system("System", nullptr, false);
            system.SysConfigGet()->syncChannelMask = 0b11;
            // With both channels in the mask, the missing number no longer stands in the way.
            EXPECT_TRUE(it.frames(1).slaves[1].valid);

            const std::uint8_t apart[] = {0, 1, 0xFF, 0xFF, 0xFF};
            it.filter.MultiCamSessionSet(1, 5, apart);
            // Both are still in step but now have different numbers, and those keep them apart.
            EXPECT_FALSE(it.frames(1).slaves[1].valid);
            for (const std::size_t ch : {0, 1})
                it.filter.Reset(ch, true); // both are set up anew
            // The mask is unchanged, so the match can only return because the resets took the
            // differing numbers away.
            EXPECT_TRUE(it.frames(1).slaves[1].valid);
        },
        AWB_MULTICH_BACK_ALL);
}

TEST(WhiteBalanceOfASlave, ItsFrameTakesTheMastersRecordForIt) {
    const auto frame = std::make_unique<sMetaData>();
    sAWBMetaData master = {};
    master.slaves[2] = {{{1, 2}, 3456, {11, 12, 13}, {2048, 1024, 4096}, {-5}}, 1, 2, 15, 18, 0.5f};
    // Neither channel has a valid record in the master's result. The flag is set beforehand to
    // show that a failed match clears it.
    for (const std::uint8_t channel : {1, 6}) {
        frame->channel = channel;
        frame->awb.carriedWB.isMatchedSlave = 1;
        EXPECT_FALSE(match_to_master(*frame, master));
        EXPECT_FALSE(frame->awb.carriedWB.isMatchedSlave);
    }
    frame->channel = 2;
    ASSERT_TRUE(match_to_master(*frame, master));
    const sAWBMetaData& awb = frame->awb;
    // Three gains become four: green fills both middle places.
    EXPECT_THAT(awb.wbGains, ElementsAre(11, 12, 12, 13));
    EXPECT_THAT(frame->wbGains, ElementsAre(2048, 1024, 1024, 4096));
    // 16384 equals the largest gain over the smallest, 4096 / 1024 = 4, in units of 4096.
    EXPECT_EQ(std::tuple(awb.gainSpread, awb.cct, awb.ccm[0], awb.carriedWB.y),
              std::tuple(16384, 3456u, -5, 18.f));
    frame->hr.on = 1;
    match_to_master(*frame, master);
    // With hr on, each gain is a quarter of what it was: 2048 becomes 512.
    EXPECT_THAT(frame->wbGains, ElementsAre(512, 256, 256, 1024));
}

TEST_F(WhiteBalanceFilter, LargeFacesReachTheCoreInThePixelsOfItsStatisticsAndSoDoesSnow) {
    with_bench([](Bench& it) {
        CROIService regions("ROI", nullptr, 0, 0);
        CProcWindowService windows("Windows", nullptr, 4, 4);
        const sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {{100, 20, 1900, 900}, {50, 10, 9, 9}};
        const sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {{2000, 1000}};
        windows.ProcWindowSet(0, 0, crops, sizes, false, 0b11, 0b1, {}, {}, false, false, false,
                              false);
        const auto node = std::make_unique<_sROIInfoNode>();
        // Publishes a list of faces, runs a frame and returns the rectangle that the core reports.
        // The time stamp rises with each list so that it differs from the one before.
        const auto focus_among = [&](std::initializer_list<sFloatRect> rects) {
            node->numWindows = 0;
            for (const sFloatRect& rect : rects) {
                sROIWindow& face = node->windows[node->numWindows++];
                face.rect = rect;
                // The rectangle at 0.75 stands for a window without a detected face. It is the
                // largest of all, so it would win if its flag were ignored.
                face.producerFlags[0] = rect.x != 0.75f;
            }
            ++node->timeStamp;
            regions.AddROI(eROIIndex_Face, node.get());
            return std::to_array(it.frames(1).fdFace);
        };
        const sFloatRect small = {0.5f, 0.5f, 0.125f, 0.1875f}, middle = {0, 0.25f, 0.125f, 0.25f},
                         large = {0.25f, 0.5f, 0.25f, 0.25f}, absent = {0.75f, 0, 0.25f, 0.5f};
        it.scene.meta.onTheFlyStats = 0;
        // The large face starts at pixel 500, 500 of the 2000 by 1000 frame. Both crops are taken
        // off: 500 - 100 - 50 = 350 and 500 - 20 - 10 = 470.
        EXPECT_THAT(focus_among({small, middle, large, absent}), ElementsAre(350, 470, 500, 250));
        it.scene.meta.onTheFlyStats = 1;
        // Statistics taken on the fly see the first crop alone, so 250 - 20 = 230. Across, 0 - 100
        // would be negative and is clamped to 0, while the size stays.
        EXPECT_THAT(focus_among({small, middle}), ElementsAre(0, 230, 250, 250));
        // At 46875 pixels the small face is under the limit, and no face is reported.
        EXPECT_THAT(focus_among({small}), ElementsAre(0, 0, 0, 0));
        focus_among({middle});
        regions.ResetROIByChannel(0);
        EXPECT_THAT(it.frames(1).fdFace, ElementsAre(0, 0, 0, 0)) << "it has been switched off";

        CClassifierService classifier("Classes", nullptr);
        for (const float confidence : {1.f, 0.999f}) {
            sCIspCmdSceneClassifierSet classes = {};
            std::ranges::fill(classes.confidences, confidence);
            classifier.CClassifiersSet(0, &classes);
            it.frame();
            EXPECT_EQ(it.frame().host.snowSceneHint, confidence == 1);
        }
    });
}

TEST_F(WhiteBalanceFilter, WhatItCannotDoIsRefusedAndAChannelBeyondTheLastMeansTheLast) {
    with_bench(
        [&](Bench& it) {
            const auto scheme_to = [&](std::size_t ch) {
                return awb_command::SchemeSet.send(it.filter, {ch, true}, AWB_SCHEME_TAP_TO_WB);
            };
            // Channel 2 exists by number but has no record in this use case, so the command is
            // refused instead of going to another channel.
            EXPECT_EQ(scheme_to(2), -1);
            EXPECT_THAT(said(), HasSubstr("AWB: command (31) send to wrong channel 2, original 2"));
            EXPECT_EQ(scheme_to(9), 0);
            eAWBScheme scheme = {};
            // Channel 4 is the last one, and reading it back shows where the command for channel 9
            // went.
            it.filter.SchemeGet(4, &scheme);
            EXPECT_EQ(scheme, AWB_SCHEME_TAP_TO_WB);

            // None of these numbers belongs to a command that the filter accepts; 78 is the first
            // beyond the table.
            for (const std::int32_t opcode : {5, 11, 18, 23, 78, 1000})
                EXPECT_EQ(awb_command::Command<>{opcode}.send(it.filter, {0, true}), -1);
            EXPECT_EQ(it.filter.SchemeSet(0, AWB_SCHEME_PIXEL_FILTER), -1);
            EXPECT_EQ(it.filter.PropertyWrite(0, 7, 1, PELLUM_FOR_EVER), -1);
            // Nine points are more than the curve takes; the same holds for the next curve, and an
            // empty table is refused too.
            EXPECT_EQ(it.filter.LowLightWPBlendingSet(0, {9, {}, {}}), -1);
            EXPECT_EQ(it.filter.CCMStrengthTuningTableSet(0, {9, {}, {}}), -1);
            EXPECT_EQ(it.filter.SkinToWhiteLutSet(0, {}), -1);
            // After all the refusals the channel still works.
            EXPECT_TRUE(it.frame().to_capture);
        },
        AWB_MULTICH_BACK_ALL);
}

TEST_F(WhiteBalanceFilter, AfterAnyFlashesCommandsAndStopsTheNextStreamFindsTheGreyCard) {
    const char* const text = std::getenv("AWB_FILTER_STEPS");
    const int steps = text != nullptr ? std::atoi(text) : 400;
    with_bench([&](Bench& it) {
        // A fixed seed repeats the same sequence each time, so a failure can be reproduced with
        // the same number of steps.
        std::mt19937 random(1);
        const auto below = [&](std::uint32_t end) { return std::uint32_t(random() % end); };
        it.tamper = [&](const HostBlock& block) {
            // In about one frame in eight, one of the block's offsets is replaced. The range runs
            // slightly past the buffer's end, so some offsets lie outside it altogether.
            if (below(8) == 0) block.header()->offsets[below(12)] = below(Bench::input_size + 64);
        };
        for (int step = 0; step < steps; ++step) {
            sMetaData& meta = it.scene.meta;
            it.scene.kelvin = 2500 + below(5000);
            it.statistics_from_host = below(4) == 0;
            meta.format.path = static_cast<std::uint8_t>(below(8));
            meta.masterCam = below(8) != 0;
            meta.flash.ledType = eFlashLEDType{below(14)};
            // The phases run from 0 to 7, which takes in values on either side of the six named
            // ones.
            meta.flash.exposurePhase = below(8);
            const sAWBBracketingParams bracket = {below(3), {}};
            // In about a quarter of the steps the test keeps a result buffer to itself, so the
            // filter may find the pool empty.
            const HeldBuffer taken = below(4) == 0 ? HeldBuffer::From(&it.results) : HeldBuffer();
            // clang-format off
            switch (below(16)) {
            case 0: it.restart(); break;
            case 1: it.filter.UpdateSuspend(0, true); break;
            case 2: it.filter.UpdateResume(0, true); break;
            case 3: it.filter.BracketingParamsSet(0, &bracket, true); break;
            case 4: it.filter.SchemeSet(0, eAWBScheme{below(6)}); break;
            case 5: it.filter.PreflashRunCntSet(0, below(3), below(3), true); break;
            case 6: it.filter.ChannelStart(0); break;
            case 7: it.filter.Reset(0, true); break;
            }
            // clang-format on
            it.frame(below(8));
        }
        // The disturbances end here: a valid block, a master camera and no flash. The restart then
        // clears what the last steps left behind.
        it.tamper = nullptr;
        it.statistics_from_host = false;
        it.scene.meta.masterCam = 1;
        it.scene.meta.flash = {};
        it.scene.kelvin = 4000;
        it.restart();
        it.filter.SchemeSet(0, AWB_SCHEME_2D_HISTOGRAM);
        // After 150 frames the histogram has had time to arrive, whatever state the random steps
        // ended in.
        EXPECT_NEAR(it.frames(150).wbGains[0], red_gain_for(4000), 500);
    });
}

} // namespace
} // namespace camera::test
