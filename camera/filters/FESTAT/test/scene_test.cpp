// What the records say of scenes whose answers are known.

#include "camera/common/services/CROIService.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/chroma_plane.h"
#include "camera/filters/FESTAT/test/rig.h"

#include <numeric>

namespace camera::test {
namespace {

// Gives the index of the first greatest bin, or 0 for an empty span. For a histogram stored as
// rows of 64, callers split the index: 1300 is row 20 (1300 / 64), column 20 (1300 % 64).
std::ptrdiff_t peak_of(std::span<const std::uint32_t> bins) {
    return std::ranges::max_element(bins) - bins.begin();
}

TEST_F(Statistics, TilesAndHistogramsFollowEachFramesOwnExposure) {
    // At quarter_lux 10 ms gives green 64 of 256. Four times the light in a quarter of the time,
    // 2.5 ms, must give the same 64.
    scene.light.lux = 4 * quarter_lux;
    with_meter([&](Meter& meter) {
        expose(meter, 2500);
        streaming(meter, [&] {
            {
                const auto it = meter.After(3);
                ASSERT_TRUE(it);
                for (unsigned tile = 0; tile < 256; ++tile)
                    ASSERT_NEAR(it.tile(tile % 16, tile / 16).green, 64, 1) << tile;
                EXPECT_NEAR(it.window(0).green, 64, 1);
                const std::span bins = it.histogram(0);
                // Each quad of 2x2 pixels is expected to count once, so the bins should sum to
                // about a quarter of the window's area.
                const double quads = it->aeWindowSize[0].area() / 4;
                EXPECT_NEAR(std::reduce(bins.begin(), bins.end()) / quads, 1, 0.12);
            }
            expose(meter, 5000);
            std::set<long> seen;
            for (int i = 0; i < 5; ++i) {
                const auto it = meter.Next();
                // The expected level comes from the exposure in the frame's own record, not from
                // the one last asked for: 2500 us gives 64 and 5000 us gives 128. Frames taken
                // before the change therefore pass too.
                EXPECT_NEAR(it.tile(8, 8).green, it.frame->ae.integrationTimeUs * 64 / 2500., 1.5);
                seen.insert(std::lround(it.tile(8, 8).green / 64));
            }
            // Levels of 64 and 128 round to 1 and 2. Both must turn up, so the five frames have to
            // straddle the change of exposure; otherwise the check above would have proved nothing
            // about it.
            EXPECT_THAT(seen, testing::ElementsAre(1, 2));
            // Eight times 2.5 ms would bring green to 512, twice the full scale, so the tile has
            // to sit at the top of its range.
            expose(meter, 20'000);
            EXPECT_GE(meter.After(3).tile(0, 15).green, 250);
        });
        EXPECT_THAT(said(), Not(HasSubstr("timeout")));
    });
}

TEST_F(Statistics, AWindowStaysOnItsRedPatchThroughCropAndDecimation) {
    scene.light.lux = quarter_lux;
    scene.surfaces.push_back(
        {.area = chip::Area::around(0.2f, -0.1f, 0.08f, 0.08f), .colour = {0.6f, 0.02f, 0.02f}});
    with_meter([&](Meter& meter) {
        // Replaces the sensor's tuning with one that asks for no decimation on either axis. It
        // carries the id of the sensor in the frame.
        struct Whole : CSensorTuningParam {
            explicit Whole(unsigned id) : CSensorTuningParam("Whole", nullptr) { id_ = id; }
            void StatDecimationGet(unsigned short, unsigned short, unsigned char* x,
                                   unsigned char* y, bool) override {
                *x = *y = 0;
            }
        };
        meter.filter.AEWindowSet(4, square_at(meter, 0, 0, 128), true);
        meter.filter.AEWindowEnable(4, true, true);
        // Red over green rather than plain red, so that the number depends on the colour under the
        // window and not on how bright it is.
        const auto redness = [&] {
            const Meter::Colour it = meter.After(3).window(4);
            return it.red / it.green;
        };
        streaming(meter, [&] {
            // The window still lies on the grey card at the centre, which gives the low ratio that
            // the patch is compared with.
            EXPECT_LT(redness(), 0.7);
            meter.filter.AEWindowSet(4, square_at(meter, 0.2f, -0.1f, 128), true);
            const double red = redness();
            EXPECT_GT(red, 1.2);
            // The window is not set again after the crop. An unchanged ratio shows that its place,
            // given in the sensor's pixels, was carried over to the cropped picture.
            ASSERT_EQ(crop(meter, {1600, 400, 1600, 1200}), 0);
            EXPECT_NEAR(redness(), red, 0.05);

            const auto before = meter.Next();
            Whole whole(before.frame->sensorId);
            // The registered parameters are kept and put back below, because the service is handed
            // the address of a local object that ends with this block. Only EXPECT checks stand in
            // between, since a failing ASSERT would return before the old ones are restored.
            CSensorTuningParam* const own = CTuningParamService::instance->TuningParams(0);
            CTuningParamService::instance->TuningParamRegister(0, &whole);
            EXPECT_NEAR(redness(), red, 0.05);
            // The earlier frame is still held and shows decimation 1, the new one 0. This proves
            // that the scale did change between the two equal ratios.
            EXPECT_EQ(before->decimationX, 1);
            EXPECT_EQ(meter.Next()->decimationX, 0);
            CTuningParamService::instance->TuningParamRegister(0, own);
        });
    });
}

TEST_F(Statistics, WhatTheSensorInterfaceHasHalvedIsNotHalvedAgain) {
    with_meter([&](Meter& meter) {
        constexpr std::uint32_t photographs = 0;
        RawCamera& camera = meter.camera;
        // The order matters: select the configuration, read it back into the camera's sensor
        // record, then let the meter configure itself from that record. All of it comes before
        // streaming starts.
        camera.filter.ConfigurationSet(0, photographs, true);
        camera.filter.ConfigurationGet(0, photographs, &camera.sensor, CONTEXT_SWITCH_CONFIG_NONE);
        meter.Configure();
        // One halving gives half the sensor's width; a second one in the meter would give a
        // quarter.
        streaming(meter, [&] { EXPECT_EQ(meter.Next()->inputWidth, camera.sensor.width / 2); });
    });
}

TEST_F(Statistics, WindowsFollowALargeFaceAndGoBackWhenItLeaves) {
    with_meter([&](Meter& meter) {
        const std::uint32_t width = meter.camera.sensor.width, height = meter.camera.sensor.height;
        const sBTRect home = square_at(meter, 0, 0, 256);
        meter.filter.AFWindowSet(3, home, true); // and off
        meter.filter.AF4FDWindowSet(3, 0x1000, true);
        meter.filter.AF4FDEnableSet(true, true);
        meter.filter.CropScaleWindowSet(640, 480, {0, 0, width, height}, true);
        std::uint64_t time = 0;
        // A side of 0 reports no windows, which means that the face has left. The time stamp grows
        // with each call so that each report is newer than the last, and the static node keeps its
        // address valid after the lambda returns.
        const auto with_face = [&](float side) {
            static _sROIInfoNode node;
            node.timeStamp = ++time;
            node.numWindows = side > 0;
            node.windows[0].rect = {0.1f, 0.2f, side, side};
            EXPECT_EQ(CROIService::instance->AddROI(eROIIndex_Face, &node), 0);
            return meter.After(3);
        };
        streaming(meter, [&] {
            // A size between two thresholds: too small to begin following, yet large enough to
            // keep a face that is already followed. The same value is therefore refused here and
            // accepted after the larger face.
            constexpr float between = 0.035f;
            EXPECT_FALSE(with_face(between)->afWindowEnable[3]) << "too small to focus on";
            {
                const auto it = with_face(0.25f);
                const double across = it->inputWidth, down = it->inputHeight;
                EXPECT_NEAR(it->afWindowStartX[3], 0.1 * across, 4);
                EXPECT_NEAR(it->afWindowStartY[3], 0.2 * down, 4);
                EXPECT_NEAR(it->afWindowSize[3].width, 0.25 * across, 4);
                // White balance windows cover only part of the face. With a side of 0.25, window 2
                // is 0.4 * 0.25, a tenth of the input's width, and window 3 is 0.6 * 0.25, or 0.15
                // of its height.
                EXPECT_NEAR(it->awbWindowSize[2].width, 0.4 * 0.25 * across, 4);
                EXPECT_NEAR(it->awbWindowSize[3].height, 0.6 * 0.25 * down, 4);
                EXPECT_EQ(it->afRoiEnable[1], 1u);
                EXPECT_NEAR(with_face(between)->afWindowStartX[3], 0.1 * across, 4);
            }
            const auto it = with_face(0);
            sBTRect back;
            // The window must be back at the place set before any face came, and still off, as it
            // was then.
            meter.filter.AFWindowGet(3, &back);
            EXPECT_NEAR(back.x, home.x, 8);
            EXPECT_FALSE(it->afWindowEnable[3]);
            EXPECT_FALSE(it->awbWindowEnable[2] || it->awbWindowEnable[3] || it->afRoiEnable[1]);
        });
    });
}

TEST_F(Statistics, ATapsFocusTilesCoverAllOfItsWindows) {
    with_meter([&](Meter& meter) {
        constexpr int side = 160;
        const sBTRect corner = square_at(meter, -0.1f, 0, side);
        streaming(meter, [&] {
            meter.Next();
            // Sixteen touching squares form a 4 by 4 block, filled row by row: id 6 goes to column
            // 2, row 1.
            for (int id = 0; id < 16; ++id)
                meter.FocusOn(id, {corner.x + id % 4 * side, corner.y + id / 4 * side, side, side});
            const auto it = meter.After(3);
            const sAFRoiMap& map = it->afRoi;
            EXPECT_EQ(it->afRoiEnable[2], 1u);
            EXPECT_EQ(map.cellCount[2], 16u);
            const int width = it->denseGrid.tileWidth, height = it->denseGrid.tileHeight;
            // The tiles are compared with four window widths in the input's pixels. Tiles do not
            // line up with window edges, hence a tolerance counted in whole tiles.
            EXPECT_NEAR(int(map.columns[2]) * width, 4 * it->afWindowSize[0].width, 4 * width);
            EXPECT_NEAR(int(map.rows[2]) * height, 4 * it->afWindowSize[0].height, 4 * height);
            // firstColumn counts from one, so one is taken off before it is turned into pixels.
            EXPECT_NEAR(it->denseGrid.startX + int(map.firstColumn[2] - 1) * width,
                        it->afWindowStartX[0], 2 * width);
        });
    });
}

TEST_F(Statistics, TheColourHistogramPeaksWhereWhiteBalanceLooksForTheLight) {
    scene.light.lux = quarter_lux;
    with_meter([&](Meter& meter) {
        streaming(meter, [&] {
            std::set<std::ptrdiff_t> columns;
            for (const double kelvin : {2850, 4000, 6500}) {
                scene.light.kelvin = kelvin;
                const auto it = meter.After(3);
                const auto [r, g, b] = it.window(0);
                const awb::Point bin = awb::ChromaPlane().GetBinIndices(
                    {float(r), float(g), float(b)}, awb::AWB_STAT_RGB);
                const std::ptrdiff_t peak = peak_of(it.colour_histogram());
                // The plane's origin lies 16 bins into the histogram, and 0.5 moves the peak to
                // the middle of its bin. For example, a bin.x of 10.2 expects 26.2, and a peak in
                // column 26 counts as 26.5.
                EXPECT_NEAR(peak % 64 + 0.5, bin.x + 16, 0.75) << kelvin;
                EXPECT_NEAR(peak / 64 + 0.5, bin.y + 16, 1.25) << kelvin;
                columns.insert(peak % 64);
            }
            // Three lights must give three columns, so a peak that stays put cannot pass by
            // tolerance alone.
            EXPECT_EQ(columns.size(), 3);

            std::vector<std::uint32_t> copy(64 * 64);
            EXPECT_EQ(meter.filter.ColorHistCapture(copy.data()), 0);
            EXPECT_EQ(peak_of(copy), peak_of(meter.Next().colour_histogram()));
        });
    });
}

TEST_F(Statistics, EachFocusWindowIsSharpestAtItsOwnSubjectsDistance) {
    // A lens that ignores its arguments and focuses wherever the test puts it, so the sweep sets
    // the distance directly.
    struct : chip::Lens {
        double dioptres(std::uint64_t, std::uint64_t) const override { return at; }
        double at = 0;
    } lens;
    scene.optics[0].lens = &lens;
    scene.light.lux = quarter_lux;
    // The left half of the view is a card at 0.2 m and the right half one at 0.5 m. Their
    // reciprocals, 5 and 2 dioptres, are the peaks expected below.
    scene.surfaces = chip::subjects::textured_card({.right = 0}, 0.2f) +
                     chip::subjects::textured_card({.left = 0}, 0.5f);
    with_meter([&](Meter& meter) {
        meter.FocusOn(1, square_at(meter, -0.3f, 0, 512));
        meter.FocusOn(2, square_at(meter, 0.3f, 0, 512));
        Results results(meter.camera);
        const auto sweep = [&](bool tuned) {
            sAFMetaData result = {};
            result.request = 1;
            result.newStats[0] = tuned;
            results.post(result);
            meter.After(2);
            std::vector<std::uint32_t> near, far, dense;
            // The lens moves one dioptre a step from 0 to 7, so an index into the three vectors is
            // also the focus in dioptres.
            for (lens.at = 0; lens.at < 8; ++lens.at) {
                const auto it = meter.After(1);
                near.push_back(std::uint32_t(it.sharpness(1)));
                far.push_back(std::uint32_t(it.sharpness(2)));
                // A dense tile sums all that lie above it and to its left.
                const auto* const last_row = it->At<_AF_Tile_Stat_Elem>(it->afTileOffset) +
                                             (it->afTileRows - 1) * it->afTileColumns;
                // Taken in the last row, a third of the way across, the running sum covers only
                // the left part of the view. That is all near card, so it has to peak at 5 as
                // window 1 does.
                const auto& sums = last_row[it->afTileColumns / 3].filters;
                dense.push_back(
                    std::uint32_t((tuned ? sums.bayerY_15x3_bpf : sums.bayerY_3x3)[0] >> 8));
            }
            EXPECT_EQ(peak_of(near), 5);
            EXPECT_EQ(peak_of(far), 2);
            EXPECT_EQ(peak_of(dense), 5);
            // Sharpness must not fall anywhere from 0 to 5 dioptres, or a search could stop at a
            // false peak.
            EXPECT_TRUE(std::is_sorted(near.begin(), near.begin() + 6));
        };
        streaming(meter, [&] { sweep(false), sweep(true); });
    });
}

TEST_F(Statistics, RowSumsShowBandsUnlessTheExposureIsAWholeSwingOfTheLight) {
    // Light on 50 Hz mains swings 100 times a second, so one swing lasts 10 ms.
    scene.light = {.lux = quarter_lux, .mains_hertz = 50};
    with_meter([&](Meter& meter) {
        const auto swing = [&](std::uint32_t microseconds) {
            expose(meter, microseconds);
            const auto [least, most] = std::ranges::minmax(meter.After(3).row_sums());
            return double(most - least) / most;
        };
        streaming(meter, [&] {
            // Rows start at different moments of the swing. An exposure of 10 ms takes in one
            // whole swing from any start, so the rows agree; 8.333 ms leaves part of it out, and
            // the rows differ by where they began.
            EXPECT_LT(swing(10'000), 0.02);
            EXPECT_GT(swing(8333), 0.12);
        });
    });
}

} // namespace
} // namespace camera::test
