/*
 * Runs the tone mapping driver over sequences of synthetic frames, and checks the exposure ratio,
 * the allocation and the scene measures on their own. `see` gathers a picture's statistics with
 * the current metadata and `process` runs the driver on them, so metadata has to be set before
 * either. The driver carries tables, flash state and properties from frame to frame. The order of
 * frames within a test therefore matters, and several tests compare with a second `Mapper` that
 * has another past.
 */
#include "camera/drivers/Algorithm/LTM/CLTMDrvLTM51.h"
#include "camera/drivers/Algorithm/LTM/LTM51/tone_model.h"
#include "camera/drivers/Algorithm/LTM/exposure_ratio.h"
#include "camera/drivers/Algorithm/LTM/test/scenes.h"

#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <random>

namespace {

using namespace ltm_test;
using Curve = std::vector<std::uint16_t>;

// A tile of 16 by 16 holds the levels from 0 to 255/256 once each.
float ramp(int x, int y) { return float(x % 16 + y % 16 * 16) / 256; }

/// A driver with its frames.
struct Mapper {
    Mapper() {
        driver->InitParamsSet(1920, 1080, eLTMMode{4});
        meta->frameCount = 10;
        meta->flash.exposurePhase = 1;
        meta->ae.luxLevel = 800;
        meta->ae.hdrRatio = 1024;
        meta->ae.integrationTimeUs = 10000;
        meta->ae.gainAnalog = meta->ae.gainSensor = meta->ae.gainDigi = 256;
    }
    void see(auto picture, bool still = false) {
        seen->Of(picture, computeExposureRatio(*meta));
        process(still);
    }
    void process(bool still = false) {
        meta->proc.hithUseCase = still;
        *out = {};
        // A failure here ends this function, not the test that called it.
        ASSERT_TRUE(driver->Process(*meta, seen->statistics(), *out));
    }
    /// A cell of the grid with its border.
    const std::uint16_t* cell(int row, int column) const {
        // The stride is in bytes and an entry has two. The blocks themselves begin at row 1 and
        // column 1.
        return out->luts + row * out->meta.stride / 2 + column * out->meta.cell_entries();
    }
    Curve curve(int row, int column) const {
        return {cell(row, column), cell(row, column) + LTM_CURVE_ENTRIES};
    }
    double shown(int row, int column, double level) const {
        const auto at = [](const std::uint16_t* table, double place) {
            // Table values over 65536 stay below 1, so the place in the global table stays below
            // 256 and has an upper neighbour. `level` has to be below 1 for the same reason.
            return std::lerp(table[int(place)], table[int(place) + 1], place - int(place)) / 65536;
        };
        return at(out->ltmGlobalLUT.data(), 256 * at(cell(row, column), 32 * level));
    }

    std::unique_ptr<CLTMDrvLTM51> driver = std::make_unique<CLTMDrvLTM51>("LTM", nullptr);
    std::unique_ptr<sMetaData> meta = std::make_unique<sMetaData>();
    std::unique_ptr<Gathered> seen = std::make_unique<Gathered>();
    std::unique_ptr<sLTMMetaDataBuffer> out = std::make_unique<sLTMMetaDataBuffer>();
};

struct LocalToneMapping : testing::Test, Mapper {};

TEST_F(LocalToneMapping, ShadowsOpenAndTheWindowKeepsItsSteps) {
    for (const bool rgbCurve : {false, true}) {
        driver->PropertyWrite(LTM_PROPERTY_RGB_TONE_CURVE, rgbCurve);
        // Tables go about half their way per frame, so after 12 frames some 1/4096 of the
        // difference is left.
        for (int frame = 0; frame < 12; ++frame)
            see(room);
        EXPECT_GT(shown(5, 2, 0.04), 2 * 0.04);
        for (double grey = 0.2; grey < 0.85; grey += 0.1)
            EXPECT_GT(shown(2, 6, grey + 0.1) - shown(2, 6, grey), 0.015) << grey;
        EXPECT_NE(curve(5, 2), curve(2, 6));
        EXPECT_EQ(out->meta.rgbToneCurveValid, rgbCurve);
    }
    // BT.709 at 1/256 is 4.5/256. Of 65535 that makes 1151.98, cut to 1151.
    EXPECT_EQ(out->rgbToneCurve[1], 1151);
    // Cells outside the six rows of eight blocks repeat the nearest block, here at two opposite
    // corners.
    EXPECT_EQ(curve(0, 0), curve(1, 1));
    EXPECT_EQ(curve(8, 10), curve(6, 8));
    // In bytes: 11 cells of 33 entries fill 363 of the 384 in a row.
    EXPECT_EQ(out->meta.stride, 768u);
    EXPECT_EQ(out->meta.compensationGains[80], 16384);
    EXPECT_EQ(out->bracketLuts[8 * 384 + 10 * 33 + 5], 5 * 2048);
}

TEST_F(LocalToneMapping, UniformStatisticsGiveEqualCurves) {
    // The pattern repeats after four pixels, so the blocks hold the same levels.
    see([](int x, int y) { return float(x % 4 + y % 4 * 4) / 40; });
    for (int block = 0; block < 48; ++block)
        EXPECT_EQ(curve(block / 8 + 1, block % 8 + 1), curve(1, 1)) << block;
    see(room);
    meta->ltmCurveMode = 2;
    see(room);
    EXPECT_EQ(curve(5, 2), curve(2, 6));
}

TEST_F(LocalToneMapping, TablesGoHalfTheirWayEachFrameUnlessFrozenOrFlashed) {
    // A first frame has no earlier tables to be mixed with, so it shows the goal that the smoothed
    // ones approach.
    Mapper unsmoothed;
    unsmoothed.see(room);
    const double goal = unsmoothed.cell(5, 2)[4];
    see(ramp);
    for (int frame = 0; frame < 4; ++frame) {
        const double left = goal - cell(5, 2)[4];
        see(room);
        EXPECT_NEAR((goal - cell(5, 2)[4]) / left, 0.5, 0.1) << frame;
    }
    driver->SetIIRStrength(64);
    // Freezing a second time must not replace the remembered 64 by the 256 of the frozen state.
    for (const std::uint32_t freeze : {1, 1, 0}) {
        driver->PropertyWrite(LTM_PROPERTY_FREEZE, freeze);
        EXPECT_EQ(driver->GetIIRStrength(), freeze ? 256 : 64);
    }
    const Curve before = curve(5, 2);
    // More than 256 counts as 256, so the next picture gets no share.
    driver->PropertyWrite(LTM_PROPERTY_FILTER_STRENGTH, 300);
    see(ramp);
    EXPECT_EQ(curve(5, 2), before);

    // Frozen from a stream's first frame on, it changes nothing, whatever was before.
    Mapper frozen;
    frozen.driver->PropertyWrite(LTM_PROPERTY_STRENGTH_MODE, 2);
    frozen.driver->PropertyWrite(LTM_PROPERTY_MANUAL_STRENGTH, 256);
    for (const int stream : {1, 2}) {
        frozen.see(room);
        // The middle of a straight curve: 65535 / 2, cut.
        EXPECT_EQ(frozen.cell(5, 2)[16], 32767) << stream;
        frozen.driver->DeInit();
        frozen.driver->InitParamsSet(1920, 1080, eLTMMode{4});
        // A changed exposure moves the place where old tables are read, so tables left from the
        // first stream would show in the second.
        frozen.meta->ae.integrationTimeUs /= 4;
    }

    // Half the exposure: the old curve is read at twice the level.
    meta->ae.integrationTimeUs /= 2;
    see(ramp);
    // Exact, since the strength of 300 set above still gives the ramp no share.
    EXPECT_EQ(cell(5, 2)[3], before[6]);

    // One sequence: the flash frame and the two after it go unsmoothed, then the full strength is
    // back.
    for (const auto& [phase, strength] : {std::pair{6, 0}, {1, 0}, {1, 0}, {1, 256}}) {
        meta->flash.exposurePhase = phase;
        see(room);
        EXPECT_EQ(out->meta.filterStrength, strength);
    }
}

TEST_F(LocalToneMapping, AFlashCountsByTheRootOfItsLight) {
    meta->ae.luxLevel = 100;
    see(room);
    // The rows are one sequence. A light of 500 over a level of 100 counts as 100 + sqrt(400) =
    // 120. One of 101 would count as 101, and halfway there from 120 is 110.5, cut to 110. The
    // first frame after the flash still counts its light, the second doesn't.
    for (const auto& [phase, light, seen_as] :
         {std::tuple{6, 500, 120}, {6, 101, 110}, {1, 500, 120}, {1, 500, 100}}) {
        meta->flash.exposurePhase = phase;
        meta->flash.mainFlashValues[1] = light;
        see(room);
        EXPECT_EQ(out->meta.sceneBrightness, seen_as) << phase;
    }
    // A pipeline without its filters doesn't smooth the tables, either.
    see(room);
    // This is the third frame after the flash, so smoothing is back, with 128 of 256 for the old
    // tables.
    EXPECT_EQ(out->meta.filterStrength, 128);
    meta->ltmPipelineFlags = 2;
    see(room);
    EXPECT_EQ(out->meta.filterStrength, 0);
}

TEST(ExposureRatio, CountsABracketsShareInStillsOnly) {
    const auto meta = std::make_unique<sMetaData>();
    meta->ae.hdrRatio = meta->ae.ev0Ratio = 512;
    meta->ae.gainDigi = 384;
    meta->ae.bracketingExpRatio = 128;
    // 2 * 2 * 1.5. The bracket's factor of a half has no part in it until the frame is a still.
    EXPECT_EQ(computeExposureRatio(*meta), 6);
    meta->proc.hithUseCase = 1;
    for (const int mode : {0, 1, 2, 5, 6, 7, 14, 15, 16, 17, 18}) {
        meta->ae.bracketMode = std::uint8_t(mode);
        const bool counts = mode == 1 || mode == 6 || (mode >= 15 && mode <= 17);
        EXPECT_EQ(computeExposureRatio(*meta), counts ? 3 : 6) << mode;
    }
    meta->hr.on = 1;
    // The loop above ended on a mode that doesn't count, so the ratio is 6 again. 1000 / 4096 is
    // raised to 1, and 65535 / 4096, about 15.9998, is lowered to 15.999.
    for (const auto& [gain, factor] : {std::pair{1000, 1.0f}, {8192, 2.0f}, {65535, 15.999f}}) {
        meta->hr.gain = std::uint16_t(gain);
        EXPECT_FLOAT_EQ(computeExposureRatio(*meta), 6 * factor);
    }
}

TEST_F(LocalToneMapping, StillsLeaveThePreviewsAlone) {
    Mapper undisturbed;
    for (Mapper* const it : {static_cast<Mapper*>(this), &undisturbed}) {
        it->driver->PropertyWrite(LTM_PROPERTY_RGB_TONE_CURVE, 1);
        it->driver->SetRGBToneCurveState(RGB_TONE_CURVE_RUNNING);
        it->meta->ae.fdToneGain = 1.5f;
    }
    for (int frame = 0; frame < 6; ++frame) {
        // Multiplying first makes the later division exact, so both drivers get the same exposure
        // for their previews.
        meta->ae.integrationTimeUs *= 4;
        for (int still = 0; still < frame % 3; ++still)
            see([&](int x, int y) { return ramp(x, y) / float(2 + still); }, true);
        meta->ae.integrationTimeUs /= 4;
        // The picture changes at frame 2, so later stills fall into the middle of the smoothing,
        // where a trace of them would show.
        see(frame < 2 ? ramp : room);
        undisturbed.see(frame < 2 ? ramp : room);
        EXPECT_EQ(std::memcmp(out.get(), undisturbed.out.get(), offsetof(sLTMMetaDataBuffer, meta)),
                  0)
            << frame;
    }
}

TEST_F(LocalToneMapping, BlocksNearAFaceOrInTheFlashGetTheOtherWhitePoint) {
    sAWBMetaData& awb = meta->awb;
    awb.useSkinOnlyGains = 1;
    awb.fdMixWeightQ8 = 256;
    std::ranges::copy(std::array{4096, 0, 0, -2049, 6144, 0, 0, 0, 4096}, awb.ccm);
    std::ranges::fill(awb.gains, 4096);
    // Against the applied gains, these double red and the flash gains below halve blue.
    std::ranges::copy(std::array{8192, 4096, 4096, 4096}, awb.skinOnlyGains);
    std::ranges::copy(std::array{4096, 4096, 4096, 2048}, awb.flashGains);
    sCIspFDProcDescr list = {};
    list.faceCount = 1;
    sCIspFDProcFaceDescr face = {};
    face.rect = {0, 0, 300, 200};
    driver->SetFaceData(list, &face);
    see(room);
    EXPECT_EQ(out->meta.stride, 1344u);
    // The nine coefficients stand three times each, row after row: here the doubled red thrice,
    // then the first copy of the next one, 0.
    EXPECT_EQ(Curve(cell(1, 1) + 33, cell(1, 1) + 37), (Curve{8192, 8192, 8192, 0}));
    // The second row's first coefficient, -2049 in two's complement. It is the same as in `ccm`:
    // doubling red gives -1.0005, and the inverse adds 1.5 * 0.3335.
    EXPECT_EQ(cell(1, 1)[33 + 9], 0xF7FF);
    // The block farthest from the face has a weight of 0 and keeps its colours.
    EXPECT_EQ(cell(6, 8)[33], 4096);
    EXPECT_EQ(out->bracketLuts[33], 8192);

    awb.flashWPActive = 1;
    awb.flashWPParam = 0.5f;
    // Lights the lower half of the map, rows 8 to 15.
    std::fill_n(meta->ae.flashFraction + 128, 128, 700);
    see(room);
    EXPECT_EQ(cell(1, 4)[59], 4096);
    // Halfway between 4096 and the 2048 that halved blue would give.
    EXPECT_EQ(cell(6, 4)[59], 3072);
}

TEST_F(LocalToneMapping, AnyStatisticsGiveRisingCurves) {
    std::mt19937 random(3);
    // The random shift spreads the values over many magnitudes, down to 0.
    const auto any = [&] { return float(random() >> random() % 32) / 0x1p32f; };
    const int rounds = getenv("LTM_ROUNDS") ? atoi(getenv("LTM_ROUNDS")) : 200;
    for (int round = 0; round < rounds; ++round) {
        switch (round % 5) {
        case 0:
            see([](int, int) { return 0.0f; });
            break;
        case 1:
            see([](int, int) { return 1.0f; });
            break;
        case 2:
            see([](int x, int y) { return float(x == 70 && y == 30); });
            break;
        case 3:
            see([&](int, int) { return any(); });
            break;
        default: // parts that don't agree, and metadata of any bits
            for (auto& histogram : seen->local)
                std::ranges::generate(histogram, any);
            std::ranges::generate(seen->global[round % 4], any);
            // About half of these words are shifted by 28 and hold 0 to 15, so that small values
            // turn up as well as huge ones.
            if (round > rounds / 2)
                std::generate_n(reinterpret_cast<std::uint32_t*>(meta.get()), sizeof(sMetaData) / 4,
                                [&] { return random() >> random() % 2 * 28; });
            // `see` would gather the statistics anew and lose the random ones.
            process(round % 3 == 0);
        }
        for (int row = 0; row < 9; ++row)
            for (int column = 0; column < 11; ++column) {
                const Curve it = curve(row, column);
                ASSERT_TRUE(std::ranges::is_sorted(it) && it[0] == 0 && it[32] == 65535) << round;
            }
        ASSERT_TRUE(std::ranges::is_sorted(out->ltmGlobalLUT) &&
                    std::ranges::is_sorted(out->rgbToneCurve));
        ASSERT_GT(out->ltmGlobalLUT[256], 65000) << round;
        // Properties last into the following rounds, so odd settings pile up.
        driver->PropertyWrite(0x0200 + random() % 16, random() >> random() % 32);
        driver->SetRGBToneCurveState(eRGBToneCurveState(random() % 3));
        meta->ae.hdrRatio = 256 << random() % 4;
    }
    // Nothing of that stays.
    Mapper fresh;
    *meta = *fresh.meta;
    driver->Reset();
    fresh.see(room);
    for (int frame = 0; frame < 30; ++frame)
        see(room);
    EXPECT_NEAR(cell(5, 2)[2], fresh.cell(5, 2)[2], 2);

    // Below the least size in `ltm_takes`, so the driver has to refuse and mark its output as not
    // valid.
    driver->ResetParams(352, 288);
    EXPECT_FALSE(driver->Process(*meta, seen->statistics(), *out));
    EXPECT_FALSE(out->meta.valid);
}

TEST(ToneAllocation, AddsUpToItsTotal) {
    std::mt19937 random(5);
    const auto any_bins = [&](float most) {
        ltm::Bins it;
        // At least a thousandth of `most`, so no bin is 0.
        std::ranges::generate(it, [&] { return most * float(1 + random() % 1000) / 1000; });
        return it;
    };
    for (int round = 0; round < 200; ++round) {
        const float total = float(round) / 8;
        ltm::Bins alloc;
        ltm::scaleToFitRange(alloc, any_bins(1).data(), any_bins(1).data(), any_bins(1).data(),
                             total);
        EXPECT_NEAR(std::accumulate(alloc.begin(), alloc.end(), 0.0), total, 1e-4);

        const ltm::Budget budget = {20, 4, 0.2f, 0.5f, ltm::straight<ltm::Knots>};
        const ltm::Knots curve = ltm::brightnessAllocTone(
            budget, any_bins(0.06f), {0.5f, total / 2}, any_bins(2), any_bins(1), {});
        EXPECT_NEAR(curve.back(), 20, 1e-3);
        // Knot 16 of 32 is the level 0.5, where the pair passed above allows `total / 2` at most.
        EXPECT_LE(curve[16], total / 2 + 1e-3);
    }
}

TEST(SceneMeasures, FlareAndGamut) {
    auto seen = std::make_unique<Gathered>();
    ltm::Lut scratch;
    seen->Of(ramp, 1);
    EXPECT_NEAR(ltm::calculateSceneFlare(seen->global, false, scratch).p99, 0.99, 1e-4);
    EXPECT_EQ(ltm::gamutBoundaryRatio(seen->statistics().thumbnail, false), 0);
    seen->Of([](int x, int y) { return 0.1f + 0.9f * ramp(x, y); }, 1);
    EXPECT_EQ(ltm::calculateSceneFlare(seen->global, false, scratch).level, 2);
    // Pure red at full scale. The grey picture before had no share at the boundary.
    for (auto& pixel : seen->thumbnail)
        pixel[1] = 65535, pixel[2] = pixel[3] = 0;
    EXPECT_EQ(ltm::gamutBoundaryRatio(seen->statistics().thumbnail, false), 9);
}

} // namespace
