#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/drivers/Algorithm/LTM/CLTMDrvLTM51.h"
#include "camera/filters/Algorithm/test/tone_filters.h"
#include "camera/records/capture/messages.h"
#include "camera/records/exposure/settings.h"
#include "camera/test/rig.h"

namespace tone_test {
namespace {

using ToneFilters = camera::test::Rig;

TEST_F(ToneFilters, LocalTablesNeedShadingAndAStillsDisplaceOthers) {
    run([] {
        const auto station = std::make_unique<LtmStation>();
        LtmStation& it = *station;
        it.frame(FRAME_KIND_PREVIEW, false);
        EXPECT_EQ(it.answer(), nullptr);
        EXPECT_EQ(it.filter.PropertyWrite(LTM_PROPERTY_VERSION, 0, PELLUM_FOR_EVER), 0);
        EXPECT_EQ(it.filter.StartRGBToneCurve(), -1);

        it.filter.UpdateSuspend(true);
        it.frame();
        EXPECT_NE(it.answer(), nullptr) << "there is nothing else to hold";
        it.filter.UpdateResume(true);
        it.frame(), it.frame();
        const sLTMMetaDataBuffer* const tables = it.answer();
        EXPECT_EQ(tables->meta.frameCount, it.meta.frameCount - 1);
        EXPECT_GT(tables->luts[5 * 384 + 2 * 33 + 1], 2 * 2048) << "a shadow";
        it.frame(), it.frame(FRAME_KIND_STILL);
        EXPECT_EQ(it.answer()->meta.frameCount, it.meta.frameCount);

        it.filter.UpdateSuspend(true);
        it.frame();
        EXPECT_EQ(it.answer(), nullptr);
        it.filter.UpdateResume(true);
        it.header.planes = 4;
        it.frame();
        EXPECT_EQ(it.answer(), nullptr);
    });
}

TEST_F(ToneFilters, HalfOfThePixelsAreCountedAndAllOfThemMapped) {
    run([] {
        const auto it = std::make_unique<LtmStation>();
        it->frame();
        const sLTMMetaDataBuffer* const tables = it->answer();

        const auto seen = std::make_unique<ltm_test::Gathered>();
        seen->Of(ltm_test::room, 4);
        const auto driver = std::make_unique<CLTMDrvLTM51>("Driver", nullptr);
        const auto expected = std::make_unique<sLTMMetaDataBuffer>();
        driver->InitParamsSet(1920, 1080, eLTMMode{4});
        ASSERT_TRUE(driver->Process(it->meta, seen->statistics(), *expected));
        for (const int entry : {384 + 33 + 2, 2 * 384 + 6 * 33 + 16, 5 * 384 + 2 * 33 + 1})
            EXPECT_NEAR(tables->luts[entry], expected->luts[entry], 600) << entry;
    });
}

TEST_F(ToneFilters, TheDetectorsFacesReachTheBlocks) {
    run([] {
        const auto regions = std::make_unique<CROIService>("Regions", nullptr, 16, 4);
        const auto windows = std::make_unique<CProcWindowService>("Windows", nullptr, 1, 4);
        sProcWindowRect crops[PROC_WINDOW_CROP_TOT];
        sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT];
        std::ranges::fill(crops, sProcWindowRect{0, 0, 1920, 1080});
        std::ranges::fill(sizes, sProcWindowSize{1920, 1080});
        windows->ProcWindowSet(0, 0, crops, sizes, false, ~0u, ~0u, {}, {}, false, false, false,
                               false);
        const auto node = std::make_unique<_sROIInfoNode>();
        node->timeStamp = 1;
        node->numWindows = 2;
        node->windows[0].rect = {0, 0, 0.2f, 0.2f}; // not valid
        node->windows[1].rect = {0.8f, 0.8f, 0.2f, 0.2f};
        node->windows[1].producerFlags[0] = 1;
        ASSERT_EQ(regions->AddROI(eROIIndex_Face, node.get()), 0);

        const auto it = std::make_unique<LtmStation>();
        sAWBMetaData& awb = it->meta.awb;
        awb.useSkinOnlyGains = 1;
        awb.fdMixWeightQ8 = 256;
        awb.ccm[0] = awb.ccm[4] = awb.ccm[8] = awb.gains[0] = 4096;
        awb.skinOnlyGains[0] = 8192;
        it->frame();
        const sLTMMetaDataBuffer* const tables = it->answer();
        EXPECT_EQ(tables->luts[33], 4096);
        EXPECT_GT(tables->luts[8 * 672 + 10 * 60 + 33], 7800);

        // A zoom leaves half of the rows to the previews, and all to a still.
        node->timeStamp = 2;
        node->windows[1].rect = {0.4f, 0.48f, 0.2f, 0.04f};
        ASSERT_EQ(regions->AddROI(eROIIndex_Face, node.get()), 0);
        crops[PROC_WINDOW_CROP_FES] = {0, 270, 1920, 540};
        sizes[PROC_WINDOW_SIZE_FES] = {1920, 540};
        windows->FsclEnableSet(0, true, false);
        windows->ProcWindowSet(0, 0, crops, sizes, false, ~0u, ~0u, {}, {}, false, false, false,
                               false);
        for (const bool still : {false, true}) {
            it->meta.proc.hithUseCase = still;
            it->header.image.height = still ? 1080 : 540;
            it->frame();
            const std::uint16_t* const column = it->answer()->luts + 4 * 60 + 33;
            EXPECT_NEAR(column[3 * 672], column[4 * 672], 40) << "in the middle, " << still;
        }
        regions->ResetROIByChannel(0);
        it->frame();
        EXPECT_EQ(it->answer()->luts[8 * 672 + 10 * 60 + 33], 4096) << "it has been switched off";

        // A flash lights the left of a zoomed preview. Its photograph's blocks cover all.
        const auto preview = [&](sProcWindowSize scaled, sProcWindowRect shown, bool sideBySide) {
            sizes[PROC_WINDOW_SIZE_FES] = scaled;
            crops[PROC_WINDOW_CROP_BES0] = shown;
            windows->ProcWindowSet(0, 0, crops, sizes, false, ~0u, ~0u, {}, {}, sideBySide, false,
                                   false, false);
        };
        preview({1920, 540}, {480, 270, 960, 540}, false);
        it->meta.proc.hithUseCase = awb.flashWPActive = 1;
        awb.flashWPParam = 1;
        awb.flashGains[0] = 8192;
        for (int tile = 0; tile < 256; ++tile)
            it->meta.ae.flashFraction[tile] = tile % 16 < 3 ? 1024 : 0;
        const auto expect_left = [&] {
            it->frame();
            const std::uint16_t* const row = it->answer()->luts + 3 * 672 + 33;
            EXPECT_EQ(row[3 * 60], 4096 + 4096 * 3 / 4);
            EXPECT_EQ(row[5 * 60], 4096);
        };
        expect_left();
        // So it does where the front end has halved the frame.
        preview({960, 270}, {240, 135, 480, 270}, true);
        expect_left();
    });
}

TEST_F(ToneFilters, ACurveWaitsForTheHostAndForTheLastToArrive) {
    run([] {
        const auto station = std::make_unique<CurveStation>();
        CurveStation& it = *station;
        it.request.sequence = 40;
        it.gather(0, 255);
        EXPECT_EQ(it.frame(), nullptr);
        it.filter.UpdateResume(true);
        EXPECT_NE(it.frame(), nullptr);

        it.gather(60, 120);
        EXPECT_EQ(it.frame(), nullptr);
        it.request.sequence = 41;
        it.request.still = 1;
        EXPECT_EQ(it.frame(), nullptr);
        it.request.still = 0;
        it.request.bracket = 1;
        EXPECT_NE(it.frame(), nullptr);
        it.request.sequence = 42;
        it.request.bracket = 0;
        EXPECT_NE(it.frame(), nullptr) << "after a bracket it follows the light again";
        it.request.sequence = 43;

        it.request.path = STREAMING_MODE_REPROCESS;
        it.filter.HistogramOutputEnable(true);
        const sToneCurveMetaData* const replayed = it.frame();
        EXPECT_EQ(replayed->hostSection.whiteWeight, 80);
        EXPECT_EQ(replayed->histogram.histograms.bins[3][60], 3 * (1'000'000u / 61));

        it.filter.Stop();
        it.filter.Start();
        it.request.path = 0;
        EXPECT_EQ(it.frame()->hostSection.whiteWeight, 110) << "it follows the light again";

        it.filter.CurveParamSet({4, 100, 128, 260, 64});
        it.filter.Stop();
        it.filter.Start();
        it.request.path = STREAMING_MODE_REPROCESS;
        EXPECT_EQ(it.frame()->hostSection.whiteWeight, 100);
    });
}

TEST_F(ToneFilters, UnderAFlashTheCurveGoesByTheLeastLightBeforeIt) {
    run([] {
        const auto it = std::make_unique<CurveStation>();
        it->filter.UpdateResume(true);
        it->gather(0, 255);
        for (const auto& [phase, lux] : {std::pair{1, 800}, {2, 100}, {0, 3000}, {4, 300}}) {
            it->meta.flash.exposurePhase = phase;
            it->meta.flash.active = phase != 1;
            it->meta.ae.luxLevel = std::uint16_t(lux);
            it->request.still = phase != 4;
            it->meta.strobeActive = phase == 4;
            it->request.lux = 50000;
            it->frame();
        }
        EXPECT_EQ(it->last.as<sToneCurveMetaData>()->hostSection.whiteWeight, 182);
    });
}

TEST_F(ToneFilters, ClippedHighlightsRaiseTheHdrRatio) {
    run([] {
        const auto it = std::make_unique<CurveStation>();
        it->meta.slin.isHDR = 1;
        it->meta.ae.luxLevel = 2000;
        it->gather(200, 255);
        it->frame();
        pellumMsg message;
        ASSERT_EQ(it->ratios.Pend(&message, 0), 0);
        EXPECT_GT(camera::load<sAEHDRExposureOutputMeta>(message.references.extra).value, 256);
    });
}

} // namespace
} // namespace tone_test
