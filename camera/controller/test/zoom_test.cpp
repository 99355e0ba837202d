// What zoom and crops make of the host's pictures.

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/IspEngine/registers/blocks/statistics_fields.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/records/host/sections.h"
#include "camera/records/pipeline/outputs.h"
#include "chip/devices/calibration/measured.h"
#include "chip/host/camera/phase_engine.h"
#include "chip/host/camera/preview_stream.h"

#include <cmath>

namespace camera::test {

namespace {

// Boots the board, starts the wide and tele cameras and streams configuration 0 of the wide one
// into a preview of 1056 x 756. A callback keeps a thinned-out copy of each picture's first
// component in `latest`, and the first picture stays in `unzoomed` as the reference. A test
// changes a zoom or a crop and then asks `likeness()` which part of the reference it now sees, or
// asks the firmware through `crop()` and `focus_window()`. A test that replaces the callback can't
// use `likeness()` afterwards, as `latest` is no longer filled.
struct Zooming : WholeCamera {
    // A quarter of 4224 x 3024 along each axis, the frame that the crops below are counted in. So
    // the middle half, 2112 x 1512, still has twice the preview's pixels each way and needs no
    // enlarging.
    static constexpr std::uint32_t width = 1056, height = 756;
    /// As fractions of the unzoomed picture.
    struct View {
        // The defaults are the whole picture, so `likeness({})` compares with the unzoomed view.
        // One size serves both axes, and x + size and y + size must not exceed 1, or `likeness()`
        // would read beyond the reference.
        float x = 0, y = 0, size = 1;
    };

    void SetUp() override {
        WholeCamera::SetUp();
        ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
        // Set before the stream starts, so that the first picture already fills `latest`, from
        // which the reference is taken.
        stream.on_picture = [this](const chip::PreviewStream::Picture& it) {
            EXPECT_FALSE(it.overrun);
            latest.clear();
            // Every fourth pixel of every fourth row gives 264 x 189 = 49896 samples, row after
            // row. `likeness()` relies on this order to turn an index back into a place.
            for (std::uint32_t y = 0; y < height; y += step)
                for (std::uint32_t x = 0; x < width; x += step)
                    latest.push_back(it.ycc(x, y)[0]);
        };
        // Waiting for one picture here guarantees that there is something to copy as the reference
        // below.
        ASSERT_TRUE(stream.configure(0, width, height) && stream.start() &&
                    stream.wait_for_pictures(1));
        // Taken before a test can zoom; all later views are fractions of this picture.
        unzoomed = latest;
    }

    /// The correlation of the next settled picture with that part of the first.
    double likeness(View view) {
        // Three pictures, so that one made before the last change isn't judged. What counts is the
        // last one delivered, as each replaces `latest`.
        EXPECT_TRUE(stream.wait_for_pictures(3));
        constexpr std::size_t columns = width / step, rows = height / step;
        double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
        for (std::size_t i = 0; i < latest.size(); ++i) {
            // Finds the reference sample that sample i should show. With `doubled`, column 0 comes
            // from 0.25 * 264 = 66 and column 263 from 66 + 131.5, cut to 197; row 0 comes from
            // 47.25, cut to 47.
            const auto x = std::size_t(view.x * columns + view.size * float(i % columns));
            const auto y = std::size_t(view.y * rows + view.size * float(i / columns));
            const double is = latest[i], was = unzoomed[y * columns + x];
            // One pass gathers all the sums that the correlation needs, so no means have to be
            // known beforehand.
            a += is, b += was, aa += is * is, bb += was * was, ab += is * was;
        }
        const double n = double(latest.size());
        // Pearson's coefficient: 1 for the same content, near 0 for unrelated content. An even
        // change of brightness or contrast between the two pictures doesn't lower it, so a
        // different exposure isn't taken for a different view. A picture of one flat value gives 0
        // / 0, and that NaN fails comparisons in either direction.
        return (n * ab - a * b) / std::sqrt((n * aa - a * a) * (n * bb - b * b));
    }
    /// A stop switches the outputs off.
    bool rest() { return stream.stop() && stream.set_output(stream.preview, width, height); }
    // The factor is a fixed-point number in which 0x400 is 1x, so 0x800 is 2x and 0xC00 is 3x. The
    // result tells whether the command succeeded, not which factor was achieved: the firmware may
    // limit it.
    bool zoom(std::uint16_t factor) {
        return bool(camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = factor}));
    }
    sCIspRect crop(std::uint16_t channel = wide) {
        return camera.ask<CISP_CMD_CH_CROP_GET>(channel)->crop;
    }
    /// In thousandths of the preview.
    std::array<std::uint16_t, 4> focus_window() {
        // The same window on the sensor has other thousandths when the preview shows another part
        // of the frame. Tests therefore compare this reading to find out which output the firmware
        // takes for the preview.
        const sCIspRectNormalized it =
            camera.ask<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_GET>(wide)->window;
        return {it.x, it.y, it.width, it.height};
    }

    // Must divide both width and height; otherwise the callback would take more columns than
    // `likeness()` counts, and each row would be compared with a shifted one.
    static constexpr std::uint32_t step = 4;
    static constexpr View doubled = {0.25f, 0.25f, 0.5f};
    chip::PreviewStream stream{camera, wide};
    std::vector<std::uint8_t> latest, unzoomed;
};

/// Its read-out changes only between streams.
struct ZoomOfAnImx514 : testing::Test, CameraDevice {
    // Not built on WholeCamera, whose SetUp boots at once: the sensor has to be fitted before the
    // firmware boots and looks for it. The members are initialized by the time this body runs, so
    // `nvm` is ready.
    ZoomOfAnImx514() : CameraDevice(194) { system.cameras.fit(tele, chip::imx514, {.nvm = nvm}); }
    // Boots too, as this fixture has no SetUp of its own. Each test has to call it before anything
    // else, with the sensor configuration that it needs.
    bool start(std::uint32_t configuration) {
        return system.boot() && camera.start(1 << tele) &&
               stream.configure(configuration, width, height) && stream.start() &&
               stream.wait_for_pictures(1);
    }
    bool rest() { return stream.stop() && stream.set_output(stream.preview, width, height); }

    static constexpr std::uint32_t width = 784, height = 378;
    // Has to stand before `nvm`, which is made from it, since members are initialized in the order
    // of their declaration. It uses the scene's optics for tele, so calibration and simulated
    // pictures describe the same lens.
    chip::calibration::Module module = chip::calibration::measured_module(
        chip::calibration::Position::tele, system.board.scene().optics[tele]);
    const chip::calibration::Image nvm = chip::calibration::imx514_image(module);
    chip::PreviewStream stream{camera, tele};
};

} // namespace

// Zooms a running stream to 2x and back, and checks the crop that the firmware reports as well as
// the pictures themselves.
TEST_F(Zooming, TheMiddleDoublesInSizeWhileFramesFlow) {
    EXPECT_EQ(camera.ask<CISP_CMD_CH_MAX_ZOOM_FACTOR_GET>(wide)->value.max, 0x1000);
    ASSERT_TRUE(zoom(0x800));
    // Half of 4224 x 3024 is 2112 x 1512, and centring it leaves (4224 - 2112) / 2 = 1056 columns
    // and (3024 - 1512) / 2 = 756 rows at either side.
    EXPECT_EQ(crop(), (sCIspRect{1056, 756, 2112, 1512}));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_CURRENT_ZOOM_FACTOR_GET>(wide)->value.factor[0], 0x800);
    EXPECT_GT(likeness(doubled), 0.9);
    // The counterpart of the check above: a picture that looked like both views would prove
    // nothing.
    EXPECT_LT(likeness({}), 0.5);

    // A factor below 1x is raised to 0x400 rather than refused, and the reply carries the factor
    // that was taken.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x200})->value, 0x400);
    EXPECT_GT(likeness({}), 0.95);
}

// Makes each change between stop and start, then checks that pictures, windows and statistics
// regions agree with it once the stream runs again. The second half moves the same crop from the
// scaler to the front end.
TEST_F(Zooming, WhatIsSetWhileTheStreamRestsComesWithItsStart) {
    using namespace isp::statistics;
    // Reads the right end of a statistics region straight from the simulated registers, so it
    // shows what the hardware was told rather than what a command reports.
    const auto end_of = [this](const isp::Region& region) {
        return get(system.board.isp().bank(0), region.end.in(bases[0]).x);
    };
    // The local histogram is switched on here because its region is compared with the ordinary
    // histogram's further down.
    ASSERT_TRUE(rest() &&
                camera.ask<CISP_CMD_VEMRA_CH_LOCAL_HISTOGRAM_ENABLE>(wide, {.value = 1}) &&
                zoom(0x800) && stream.start());
    EXPECT_GT(likeness(doubled), 0.9);
    constexpr sCIspRectNormalized hosts = {250, 250, 500, 500};
    ASSERT_TRUE(
        rest() && zoom(0x400) &&
        camera.ask<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_SET>(wide, {.winID = 1, .window = hosts}) &&
        stream.start());
    EXPECT_GT(likeness({}), 0.95);
    const auto placed =
        camera.ask<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_GET>(wide, {.winID = 1})->window;
    // The host's thousandths are turned into pixels and back, and rounding on the way may cost a
    // few of them.
    EXPECT_NEAR(placed.x, hosts.x, 3);
    EXPECT_NEAR(placed.y, hosts.y, 3);
    EXPECT_NEAR(placed.width, hosts.width, 3);
    EXPECT_NEAR(placed.height, hosts.height, 3);
    // With the zoom back at 1x, the window that the host hasn't placed must span the full width
    // again, not the half that was seen at 2x.
    const auto balanced = camera.ask<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_GET>(wide)->window;
    EXPECT_EQ((std::array{balanced.x, balanced.width}), (std::array<std::uint16_t, 2>{0, 1000}));
    // Different blocks may round the end of a region differently, so 64 is allowed; a region left
    // at the 2x view would be much further off.
    EXPECT_NEAR(end_of(local::histogram_region), end_of(histogram.region), 64);
    EXPECT_NEAR(end_of(luma_sums::region), end_of(histogram.region), 64);

    // The front end takes the middle at half its size; the scaler has nothing left to do.
    ASSERT_TRUE(rest());
    // The output size is still that of the larger source, so the start below has to fail until a
    // size is set that the crop can fill.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_CROP_SET>(wide, {.value = {1056, 756, 2112, 1512}}));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_START>(wide).status, failed) << "it would have to enlarge";
    EXPECT_EQ(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 126, 94}).status, failed);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, width, height}));
    // The front end now delivers just 1056 columns, and a crop from column 2 on would end at 1058.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_CROP_SET>(wide, {.value = {2, 0, width, height}}).status,
              failed);
    ASSERT_TRUE(stream.start());
    EXPECT_GT(likeness(doubled), 0.9);
}

// Sets the region of interest while the stream rests and looks in the firmware's log for the
// visible area that phase detection worked with. The host's phase engine has to be served before
// focus pixels are enabled and used.
TEST_F(Zooming, PhaseDetectionKnowsFromTheFirstFrameOnWhatIsSeen) {
    constexpr std::uint32_t correct_and_collect = 0x7E, phase_logging = 0x783, visible = 1 << 10;
    chip::serve_phase_engine(camera.rpc());
    ASSERT_TRUE(
        rest() &&
        camera.ask<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(wide, {.value = correct_and_collect}) &&
        camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, phase_logging, visible}) &&
        camera.ask<CISP_CMD_CH_CAMERA_CONTROL_ROI_SET>(wide, {.value = {0, 0, 500, 500}}) &&
        stream.start() &&
        camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(wide, {.value = {.focusPixelsEnable = 1}}) &&
        stream.wait_for_pictures(9));
    // The region's 500 thousandths of 4224 x 3024 are 2112 x 1512, from the corner at 0, 0. `log`
    // gathers all lines since boot, so the line may have come at any time while the pictures were
    // awaited.
    EXPECT_THAT(log, testing::HasSubstr("VISIBLE    [ 2112 x 1512 @ (   +0,    +0) ]"));
}

// Calls the firmware's window service directly, which works because firmware and test share a
// process, and maps a square of 100 pixels from the scaler's picture to the sensor's frame.
TEST_F(Zooming, APlaceInThePictureIsFoundInTheSensorsFrameAfterAStopToo) {
    const auto place = [&] {
        constexpr std::uint32_t newest = 1000;
        sBTRect it = {0, 0, 100, 100};
        CProcWindowService::instance->MapAbsoluteRect(wide, DOMAIN_BES0, DOMAIN_SENSOR, &it, &it,
                                                      newest, false);
        return std::array<std::int64_t, 3>{it.x, it.y, it.width};
    };
    const auto stream_again = [&] {
        return rest() && stream.start() && stream.wait_for_pictures(3);
    };
    // Two halvings follow each other: the front end makes 2112 of 4224 columns and the scaler 1056
    // of those. So 100 pixels of the picture are 400 on the sensor.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 2 * width, 2 * height}));
    ASSERT_TRUE(stream_again());
    EXPECT_THAT(place(), testing::ElementsAre(0, 0, 400));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, width, height}));
    // The front end now halves the middle and the scaler takes its output as it is: 100 pixels
    // become 200, and the corner lies at the crop's, 1056, 756.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_CROP_SET>(wide, {.value = {1056, 756, 2112, 1512}}));
    // The second round changes no setting; it shows that a mere stop and start keeps the mapping.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(stream_again());
        EXPECT_THAT(place(), testing::ElementsAre(1056, 756, 200));
    }
}

// Makes the second output the preview, with a crop of its own, and checks that standby doesn't
// hand the role back to the first. The focus window is read both at rest and after waking.
TEST_F(Zooming, ARestLeavesThePreviewAsItWasChosen) {
    ASSERT_TRUE(rest() && stream.set_output(stream.second, width, height) && stream.start() &&
                stream.wait_for_pictures(1, stream.second));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_PREVIEW_SCALER_SET>(wide, {.value = stream.second}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CROP_SCL1_SET>(wide, {.value = {1056, 756, 2112, 1512}}));
    const auto before = focus_window();
    for (const std::uint8_t enter : {1, 0}) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = enter}));
        EXPECT_EQ(focus_window(), before);
    }
}

// Gives the two scaler outputs different views, so that the end of the tile statistics tells which
// of them is being measured. The preview then changes by choice, by choice at rest, by switching
// an output off and by adding the colour block's output.
TEST_F(Zooming, WhatANewPreviewShowsIsMeasuredWhateverMakesItOne) {
    using namespace isp::statistics;
    unsigned told = stream.outputs;
    stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        const HostBlock block(it.metadata.data(), it.metadata.size());
        told = block.section<sCIspMetaDataSharedInput>()->previewStream;
    };
    // Gives the firmware 300 ms to apply the change to new frames before the register is read.
    const auto measured = [this] {
        pass(300);
        return get(system.board.isp().bank(0), tiles::region.end.in(bases[0]).x);
    };
    const auto choose = [this](std::uint8_t output) {
        return bool{camera.ask<CISP_CMD_CH_PREVIEW_SCALER_SET>(wide, {.value = output})};
    };
    const auto at_rest = [this](auto change) {
        return camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}) && change() &&
               camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0});
    };
    ASSERT_TRUE(rest() && stream.set_output(stream.second, width, height) &&
                camera.ask<CISP_CMD_CH_CROP_SCL1_SET>(wide, {.value = {1056, 756, 2112, 1512}}) &&
                stream.start());
    const std::uint32_t whole = measured();
    ASSERT_TRUE(choose(stream.second));
    // The second output's crop ends at column 1056 + 2112 = 3168 instead of 4224, so the measured
    // region must end further left.
    const std::uint32_t middle = measured();
    EXPECT_LT(middle, whole);
    EXPECT_EQ(told, stream.second);
    ASSERT_TRUE(at_rest([&] { return choose(stream.preview); }));
    EXPECT_EQ(measured(), whole);
    EXPECT_EQ(told, stream.preview);
    // `enable` is left out, which switches the first scaler off. The second is the scaler output
    // that remains, so its middle is measured.
    ASSERT_TRUE(at_rest([&] {
        return bool{camera.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {.output = CISP_OUTPUT_SCALER_0})};
    }));
    EXPECT_EQ(measured(), middle);
    // An output of the colour block that shows the whole frame takes over as the preview, although
    // the second scaler still runs.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
        wide, {.width = 4224, .height = 3024, .stride = {4224, 4224}}));
    EXPECT_EQ(measured(), whole);
}

/// Taps and a pinch make more changes than there are records for what waits for a camera's next
/// frame.
TEST_F(Zooming, ACameraThatWakesMeasuresWhatWasTappedAndZoomedByThen) {
    using namespace isp::statistics;
    // The zooms run from 0x800 - 8 * 119 = 0x448 up to 0x800, and the taps from 519 down to 400.
    // The last pair is thus exactly the state in which `zoomed` was measured.
    constexpr std::uint16_t last = 0x800, steps = 120;
    // Collects the ends of five regions and one colour limit. The limit isn't a place, so it shows
    // that settings other than windows arrive too.
    const auto measured = [this] {
        EXPECT_TRUE(stream.wait_for_pictures(3));
        std::vector<std::uint32_t> ends;
        for (const isp::Region& region : {tiles::region, histogram.region, focus::region(0),
                                          window::region(4), window::region(0)})
            ends.push_back(get(system.board.isp().bank(0), region.end.in(bases[0]).x));
        ends.push_back(system.board.isp().bank(0).read(bases[0] + csc.maximum.offset));
        return ends;
    };
    // Reads the colour settings first and changes one entry, so the rest goes back as it was. One
    // tap makes three separate changes: colour limit, focus window and exposure window.
    const auto tap = [this](std::uint16_t at) {
        const sCIspRectNormalized place = {at, at, 100, 100};
        sFEStatCSCConfig colours = camera.ask<CISP_CMD_VEMRA_CH_CSC_CONFIG_GET>(wide)->value;
        colours.maximum[0] = at;
        return camera.ask<CISP_CMD_VEMRA_CH_CSC_CONFIG_SET>(wide, {.value = colours}) &&
               camera.ask<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>(wide,
                                                                 {.winID = 0, .window = place}) &&
               camera.ask<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET>(
                   wide, {.winID = CISP_VEMRA_AE_WIN_0, .window = place});
    };
    // No tap touches this white balance window again, so its later moves come from the zoom alone.
    ASSERT_TRUE(tap(400) && camera.ask<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_SET>(
                                wide, {.winID = 0, .window = {100, 100, 200, 200}}));
    const auto whole = measured();
    ASSERT_TRUE(zoom(last));
    const auto zoomed = measured();
    // Vectors compare by their first differing element, so this says that the first region that
    // changed ends further left.
    EXPECT_LT(zoomed, whole);
    ASSERT_TRUE(zoom(0x400));
    EXPECT_EQ(measured(), whole);

    // Leaves the hardware with a tap at 100 before the rest, so that stale registers can't pass
    // for the expected ones.
    ASSERT_TRUE(tap(100) && camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    pass(200);
    for (std::uint16_t left = steps; left-- > 0;)
        ASSERT_TRUE(zoom(last - 8 * left) && tap(400 + left)) << left;
    // Read while the camera still rests: the answer must already include the last tap and zoom,
    // and waking mustn't change it.
    const std::uint16_t left = focus_window()[0];
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}));
    EXPECT_EQ(measured(), zoomed);
    EXPECT_EQ(focus_window()[0], left);
}

// Records the focus window for a set of outputs, stops, switches some of them on again without
// configuring them, and expects the same choice of preview.
TEST_F(Zooming, AnOutputThatIsOnlySwitchedOnAgainIsThePreviewAgain) {
    // Starts the channel just long enough to read the window. Each call ends with a stop, which
    // switches the outputs off, so the outputs have to be switched on again before the next call.
    const auto window_of_stream = [&] {
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_START>(wide));
        const auto window = focus_window();
        EXPECT_TRUE(camera.stop_channel(wide));
        return window;
    };
    const auto switch_on = [&](auto output) {
        return bool{camera.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {.output = output, .enable = 1})};
    };
    constexpr wire::Value<sCIspRect> middle = {.value = {1056, 756, 2112, 1512}};
    ASSERT_TRUE(stream.stop() &&
                camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = 0}) &&
                stream.set_output(stream.second, width, height) &&
                camera.ask<CISP_CMD_CH_CROP_SCL1_SET>(wide, middle));
    const auto of_second = window_of_stream();
    ASSERT_TRUE(switch_on(CISP_OUTPUT_SCALER_1));
    EXPECT_EQ(window_of_stream(), of_second);

    ASSERT_TRUE(stream.set_output(stream.preview, width, height) &&
                camera.ask<CISP_CMD_CH_CROP_SET>(wide, middle) &&
                camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
                    wide, {.width = 4224, .height = 3024, .stride = {4224, 4224}}));
    // Two outputs are on: the first scaler shows the middle and the colour block the whole frame.
    // The reading is the colour block's, as the last check of this test confirms.
    const auto of_colour_block = window_of_stream();
    ASSERT_TRUE(switch_on(CISP_OUTPUT_SCALER_0) && switch_on(CISP_OUTPUT_YCC));
    EXPECT_EQ(window_of_stream(), of_colour_block);
    // With the colour block left off, the first scaler is the preview, and its crop to the middle
    // gives other thousandths.
    ASSERT_TRUE(switch_on(CISP_OUTPUT_SCALER_0));
    EXPECT_NE(window_of_stream(), of_colour_block) << "that is off";
}

/// From the zoom on, memory holds only the rows that it shows.
TEST_F(Zooming, WhatTheColourBlocksOwnPreviewShowsIsMeasuredBehindAZoomToo) {
    constexpr std::uint32_t cropped_in_memory = 2;
    // No scaler output is set, so the colour block's output is the preview. Its crop is the middle
    // half of 4224 x 2368 and is delivered unscaled.
    ASSERT_TRUE(
        stream.stop() &&
        camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = cropped_in_memory}) &&
        camera.ask<CISP_CMD_CH_YCC_DMAOUT_CROP_SET>(wide, {.value = {1056, 592, 2112, 1184}}) &&
        camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
            wide, {.width = 2112, .height = 1184, .stride = {2112, 2112}}) &&
        camera.ask<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>(wide, {.window = {400, 400, 200, 200}}) &&
        camera.ask<CISP_CMD_CH_START>(wide));
    const auto before = focus_window();
    // A factor of 1x changes nothing that is seen, but it still counts as a zoom and changes which
    // rows are kept; the focus window must not move with them.
    ASSERT_TRUE(zoom(0x400));
    EXPECT_EQ(focus_window(), before);
    EXPECT_TRUE(camera.stop_channel(wide));

    // Memory holds all rows of the host's own frames.
    unsigned pictures = 0;
    // Counts the deliveries that really carry a picture of the colour block, since others may
    // bring different buffers.
    camera.listen(wide, [&](const chip::CameraHost::Delivery& it) {
        pictures += it.pin && !it.of(CISP_POOL_YCC).empty();
    });
    const std::size_t block = camera.ask<CISP_CMD_CH_INFO_GET>(wide)->metaData.size;
    // Starting and stopping the host's own frames comes first; the outputs and buffers are then
    // set up for an ordinary start. The second plane has half the rows, 592 for 1184, as its
    // colour is halved vertically.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(wide) &&
                camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP>(wide) &&
                camera.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {{}, CISP_OUTPUT_YCC, 1}) &&
                camera.lend(wide, CISP_POOL_META, 4, {block}) &&
                camera.lend(wide, CISP_POOL_YCC, 4, {2112 * 1184, 2112 * 592}) &&
                camera.ask<CISP_CMD_CH_START>(wide));
    pass(300);
    EXPECT_GT(pictures, 2u);
    EXPECT_TRUE(camera.stop_channel(wide));
}

// Leaves a zoom behind that keeps few rows in memory, then adds outputs that show more, both while
// stopped and while streaming.
TEST_F(Zooming, OutputsThatComeLaterGetAllRowsThatTheyShow) {
    constexpr std::uint32_t cropped_in_memory = 2, w = 1056, h = 594;
    std::array<std::uint32_t, 2> rows = {};
    stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        const HostBlock block(it.metadata.data(), it.metadata.size());
        const auto& shown = block.section<sCIspMetaDataSharedOutput>()->validRectRaw;
        rows = {shown[0].height, shown[1].height};
    };
    const auto zoom_and_stop = [&] {
        return stream.stop() && stream.configure(cropped_in_memory, w, h) && stream.start() &&
               zoom(0x800) && stream.wait_for_pictures(3) && stream.stop();
    };
    // A preview of 4 * 594 = 2376 rows needs the whole height of the frame, so the zoom's rows no
    // longer suffice.
    ASSERT_TRUE(zoom_and_stop() && stream.set_output(stream.preview, 4 * w, 4 * h) &&
                stream.set_output(stream.second, w, h) &&
                camera.ask<CISP_CMD_CH_SCALER_CROP_SCL1_SET>(wide, {.value = {0, 0, 2 * w, h}}) &&
                stream.start());
    EXPECT_TRUE(stream.wait_for_pictures(3));
    EXPECT_EQ(rows[0], 4 * h);

    ASSERT_TRUE(zoom_and_stop() && stream.set_output(stream.preview, w, h) &&
                stream.set_output(stream.second, w, h) && stream.start() &&
                stream.wait_for_pictures(3));
    // Outputs of the old size keep the 2x zoom: both show half the height, 2 * 594 = 1188 rows.
    EXPECT_EQ(rows, (std::array{2 * h, 2 * h}));

    const auto in_memory = [&] {
        return camera.ask<CISP_CMD_CH_FES_CROP_SIZE_GET>(wide)->value.height;
    };
    EXPECT_LT(in_memory(), 4 * h);
    // This output is added while the stream runs, and the front end has to widen its source at
    // once.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
        wide, {.width = 4 * w, .height = 4 * h, .stride = {4 * w, 4 * w}}));
    EXPECT_EQ(in_memory(), 4 * h);
    EXPECT_TRUE(stream.stop());
}

// Tries each of five settings against each of four events that shouldn't disturb it, then applies
// the setting once more. The events follow each other without a reset, so damage by one would also
// show in the next.
TEST_F(Zooming, WhatTheHostHasSetStaysWhateverElseItDoes) {
    constexpr std::uint32_t w = 1056, h = 592;
    // In numbers: 4224 x 2368 for all, 2112 x 1184 from 1056, 592 for the part, and 528 x 296 from
    // 2112, 592 for the small one.
    constexpr wire::Value<sCIspRect> all = {.value = {0, 0, 4 * w, 4 * h}},
                                     part = {.value = {w, h, 2 * w, 2 * h}},
                                     small = {.value = {2 * w, h, w / 2, h / 2}};
    std::array<sBTRect, 2> shown = {};
    stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        const HostBlock block(it.metadata.data(), it.metadata.size());
        std::ranges::copy_n(block.section<sCIspMetaDataSharedOutput>()->validRectRaw, 2,
                            shown.begin());
    };
    const auto outputs = [&] {
        return stream.set_output(stream.preview, w, h) && stream.set_output(stream.second, w, h);
    };
    using Step = std::pair<const char*, std::function<bool()>>;
    const auto crop_second = [&] { return bool{camera.ask<CISP_CMD_CH_CROP_SCL1_SET>(wide, all)}; };
    // This switch isn't turned off again in the test, so the setting that uses it stands last.
    const auto front_end_shrinks = [&] {
        return bool{camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE>(wide, {.value = 1})};
    };
    const Step settings[] = {
        {"zoom", [&] { return zoom(0x800); }},
        {"crop", [&] { return bool{camera.ask<CISP_CMD_CH_CROP_SET>(wide, part)}; }},
        {"small crop", [&] { return bool{camera.ask<CISP_CMD_CH_CROP_SET>(wide, small)}; }},
        {"own crop", [&] { return bool{camera.ask<CISP_CMD_CH_SCALER_CROP_SET>(wide, part)}; }},
        {"zoom behind a front end that shrinks",
         [&] { return front_end_shrinks() && crop_second() && zoom(0x800); }}};
    const Step events[] = {
        {"the other's crop", crop_second},
        {"rest",
         [&] {
             return camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}) &&
                    camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0});
         }},
        {"stop and a still's crop",
         [&] {
             return stream.stop() &&
                    camera.ask<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET>(wide, {.crop = all.value}) &&
                    outputs() && stream.start();
         }},
        {"host's frames", [&] {
             return stream.stop() && camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(wide) &&
                    camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP>(wide) && outputs() &&
                    stream.start();
         }}};
    const auto face_window_width = [&] {
        return camera.ask<CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_GET>(wide)->value.width;
    };
    // Twelve numbers: the rectangles of both outputs, four each, and the focus window. Comparing
    // them as one list catches a change in either output or in what is measured.
    const auto seen = [&] {
        EXPECT_TRUE(stream.wait_for_pictures(3));
        std::vector<std::uint32_t> numbers;
        for (const sBTRect& it : shown)
            numbers.insert(numbers.end(),
                           {std::uint32_t(it.x), std::uint32_t(it.y), it.width, it.height});
        std::ranges::copy(focus_window(), std::back_inserter(numbers));
        return numbers;
    };
    constexpr std::uint32_t cropped_in_memory = 2;
    for (const auto& [setting, set] : settings) {
        // Stopping and configuring anew gives each setting the same start. The second output gets
        // its crop here already, so the event that sets it again should change nothing.
        ASSERT_TRUE(stream.stop() && stream.configure(cropped_in_memory, w, h) && outputs() &&
                    crop_second() && stream.start() && set());
        const auto before = seen();
        // The face detection window has to cover the full width of whatever the preview shows,
        // whichever setting made it so.
        EXPECT_NEAR(face_window_width(), 1000, 3) << setting;
        for (const auto& [event, happen] : events) {
            ASSERT_TRUE(happen()) << event;
            EXPECT_EQ(seen(), before) << setting << ", " << event;
        }
        ASSERT_TRUE(set());
        EXPECT_EQ(seen(), before) << setting << ", again";
    }
}

// Switches the second scaler to its other source, then zooms the two outputs by different factors
// with a single command.
TEST_F(Zooming, TheSecondOutputHasItsOwnZoomWhateverItsSource) {
    sBTRect mapped = {};
    stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        const HostBlock block(it.metadata.data(), it.metadata.size());
        mapped = block.section<sCIspMetaDataSharedOutput>()->validRectYuv[1];
    };
    ASSERT_TRUE(rest() && stream.set_output(stream.second, width, height) &&
                camera.ask<CISP_CMD_CH_SECONDARY_SCALER_SOURCE_SET>(wide, {.value = 1}) &&
                stream.start() && stream.wait_for_pictures(3));
    EXPECT_EQ((std::array{mapped.width, mapped.height}), (std::array{width, height}));
    // `bes` is the factor of the first output and `aux` that of the second; they come back as
    // entries 0 and 1 below.
    ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_ZOOM>(
        {.numCh = 1, .entries = {{.channel = wide, .bes = 0x400, .aux = 0x800}}}));
    const auto achieved = camera.ask<CISP_CMD_CH_CURRENT_ZOOM_FACTOR_GET>(wide)->value;
    EXPECT_EQ(achieved.factor[0], 0x400);
    EXPECT_EQ(achieved.factor[1], 0x800);
}

// Sets a crop whose corner lies inside a tile and reads from the controller's own state where it
// was put: 42, 12 moves back to 32, 8. Moving back rather than on keeps the requested corner in
// the picture.
TEST_F(Zooming, ACompressedPictureBeginsAtATileWithoutAnyZoom) {
    const auto& controller = dynamic_cast<CDSControllerBase&>(*CObject::GetByName("MSC"));
    ASSERT_TRUE(stream.stop() &&
                camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
                    wide, {.width = 4224, .height = 3024, .stride = {4224, 4224}, .compress = 1}) &&
                camera.ask<CISP_CMD_CH_YCC_DMAOUT_CROP_SET>(wide, {.value = {42, 12, 2112, 1512}}));
    const sBTRect& crop = controller.channelInfo[wide].yccCrop;
    EXPECT_EQ((std::array{crop.x, crop.y}), (std::array{32, 8}));
}

// The colour block's output shows the whole frame and becomes the preview in place of the zoomed
// scaler. Configuring a capture output with another format ends it, and the scaler has to be the
// preview again.
TEST_F(Zooming, AnOutputThatAnotherFormatEndsIsNoPreview) {
    constexpr sCIspCmdChOutputConfigSet planes = {
        .width = 4224, .height = 3024, .stride = {4224, 4224}};
    sCIspCmdChOutputConfigSet packed = planes;
    packed.format = CISP_OUTPUT_FORMAT_YUV422;
    // Packed 4:2:2 puts brightness and colour in one plane, two bytes for each pixel, so a row
    // takes 8448 bytes.
    packed.stride[0] *= 2;
    ASSERT_TRUE(zoom(0x800));
    const auto middle = focus_window();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(wide, planes));
    EXPECT_NE(focus_window(), middle) << "it shows all";
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CONFIG_SET>(wide, packed));
    EXPECT_EQ(focus_window(), middle);
}

// Replaces a 2x zoom by a crop to the whole frame. The later crop of the second output makes the
// firmware work out its crops again, and the old factor mustn't be used for that.
TEST_F(Zooming, AZoomThatACropHasReplacedDoesntComeBack) {
    ASSERT_TRUE(zoom(0x800) && rest());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CROP_SET>(wide, {.value = {0, 0, 4224, 3024}}));
    ASSERT_TRUE(stream.start());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CROP_SCL1_SET>(wide, {.value = {0, 0, 4000, 3000}}));
    EXPECT_GT(likeness({}), 0.95);
}

// Asks for a second output of 2112 x 1512 while the front end delivers 1056 x 756. The stream runs
// without that output's pictures until the front end's frames grow, with no new start.
TEST_F(Zooming, AnOutputThatIsTooLargeForTheFramesComesWithLargerOnes) {
    const auto front_end = [&](std::uint32_t w, std::uint32_t h) {
        return bool{camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, w, h})};
    };
    ASSERT_TRUE(rest() && front_end(width, height) &&
                stream.set_output(stream.second, 2 * width, 2 * height) && stream.start() &&
                stream.wait_for_pictures(3));
    EXPECT_EQ(stream.pictures(stream.second), 0u);
    ASSERT_TRUE(front_end(2 * width, 2 * height));
    EXPECT_TRUE(stream.wait_for_pictures(2, stream.second));
}

// With side-by-side processing off, the full width of 4224 can't be started. Scaling to 2112 in
// the front end makes the start possible, and the view stays whole.
TEST_F(Zooming, TheWidestFramesAreTakenSideBySideOrScaledFirst) {
    ASSERT_TRUE(stream.stop() && camera.ask<CISP_CMD_CH_SBS_ENABLE>(wide, {.value = 0}) &&
                stream.configure(0, width, height));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_START>(wide).status, failed);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 2 * width, 2 * height}));
    ASSERT_TRUE(stream.start());
    EXPECT_GT(likeness({}), 0.95);
}

// Sends the frames elsewhere for 300 ms and then back to colour processing, where the preview must
// go on as before.
TEST_F(Zooming, FramesForElsewhereAreOnlyMeasured) {
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_PROCESSING_CONFIG>(
        wide, {.value = CISP_CAM_PROCESSING_MODE_ELSEWHERE}));
    pass(300);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_PROCESSING_CONFIG>(
        wide, {.value = CISP_CAM_PROCESSING_MODE_COLOR}));
    EXPECT_GT(likeness({}), 0.95);
}

TEST_F(Zooming, ACropMovesTheViewAndTheFrontEndShrinksToItOnRequest) {
    // The second round sets each crop after the other kind has been used, so it shows that either
    // one replaces the other.
    for (int time = 0; time < 2; ++time) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_CROP_SET>(wide, {.value = {2112, 756, 2112, 1512}}));
        EXPECT_GT(likeness({0.5f, 0.25f, 0.5f}), 0.9);
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_SCALER_CROP_SET>(wide, {.value = {0, 0, 4224, 3024}}));
        EXPECT_GT(likeness({}), 0.95);
    }

    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 2112, 1512}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE>(wide, {.value = 1}));
    // Counted in the front end's output of 2112 x 1512, so on the sensor it stands for 2112 x 1512
    // from 0, 756.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CROP_SET>(wide, {.value = {0, 378, width, height}}));
    // The front end's output has a least size, which is a little more than the crop.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_FES_CROP_SIZE_GET>(wide)->value,
              (sCIspRect{0, 680, 2328, 1664}));
    // The front end still halves, but from row 680 on, so the crop moves to keep its place: 680 +
    // 2 * 38 = 756.
    EXPECT_EQ(crop(), (sCIspRect{0, 38, width, height}));
    EXPECT_GT(likeness({0, 0.25f, 0.5f}), 0.9);

    // A photograph may show more than the preview.
    constexpr sCIspRect whole = {0, 0, 4224, 3024};
    // The preview's own crop stays, but the front end has to take the whole frame again so that
    // the photograph gets its rows.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CROP_SET>(wide, {.value = whole}));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_FES_CROP_SIZE_GET>(wide)->value, whole);
    EXPECT_GT(likeness({0, 0.25f, 0.5f}), 0.9);
}

/// The front end would have to grow while the host lends buffers for its output.
TEST_F(Zooming, AStillsCropThatIsRefusedChangesNothing) {
    constexpr sCIspRect middle = {1056, 756, 2112, 1512};
    ASSERT_TRUE(rest() && camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 2112, 1512}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE>(wide, {.value = 1}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
        wide, {.width = 2112, .height = 1512, .stride = {2112, 2112}}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CROP_SET>(wide, {.value = {528, 378, width, height}}));
    // Accepted, because no buffer has been lent yet and this middle part can be had. It is the
    // value that has to survive the refusal.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET>(wide, {.crop = middle}));
    // From here on the size of the front end's output is tied to the lent buffer of 2112 x 1512,
    // so the order of this and the two crops matters.
    ASSERT_TRUE(camera.lend(wide, CISP_POOL_YCC, 1, {2112 * 1512, 2112 * 756}));
    EXPECT_EQ(
        camera.ask<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET>(wide, {.crop = {0, 0, 4224, 3024}}).status,
        failed);
    EXPECT_EQ(camera.ask<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_GET>(wide)->crop, middle);
}

// One client lets the front end follow the crops; after a stop and a new start, the next client's
// crop must leave the front end's source alone.
TEST_F(Zooming, TheFrontEndShrinksToNoCropOfTheNextClients) {
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE>(wide, {.value = 1}));
    ASSERT_TRUE(camera.stop() && camera.start(1 << wide) && stream.configure(0, width, height) &&
                stream.start());
    const auto source = [&] { return camera.ask<CISP_CMD_CH_FES_CROP_SIZE_GET>(wide)->value; };
    const sCIspRect whole = source();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CROP_SET>(wide, {.value = {0, 504, 4224, 2016}}));
    EXPECT_EQ(source(), whole) << "the second output would show less";
}

// Runs wide and tele together and zooms them by a group command, by a command with a factor for
// each, and by both in turn while wide is stopped.
TEST_F(Zooming, ThePairZoomsAsOneCameraOrEachByItsOwnFactor) {
    chip::PreviewStream other(camera, tele);
    ASSERT_TRUE(stream.stop() && stream.configure(small_configuration, 504, 378));
    // The fixture's callback reads up to 1056 x 756, far beyond the pictures of 504 x 378 that
    // come from here on.
    stream.on_picture = nullptr;
    // The native machine has no memory for the whole of the second sensor.
    ASSERT_TRUE(other.configure(binned, 504, 378) && stream.start() && other.start());
    const auto factors = [&] {
        const auto of = [&](std::uint16_t ch) {
            return camera.ask<CISP_CMD_CH_CURRENT_ZOOM_FACTOR_GET>(ch)->value.factor[0];
        };
        return std::pair<int, int>(of(wide), of(tele));
    };
    // Accepts up to 8 above the requested factor, as a crop in whole pixels can't meet each factor
    // exactly, but nothing below it.
    const auto near = [](int a, int b) {
        using testing::AllOf, testing::Ge, testing::Le;
        return testing::Pair(AllOf(Ge(a), Le(a + 8)), AllOf(Ge(b), Le(b + 8)));
    };
    // Addressed to a group instead of a channel. Tele gets half of wide's factor: 0xC00 gives
    // 0x600. For 0x600 it would be 0x300, which is raised to 1x, 0x400.
    wire::Value<wire::u16> together = {.header = {.dest = {.group = 1}}, .value = 0xC00};
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(together));
    EXPECT_THAT(factors(), near(0xC00, 0x600));
    const auto& controller = dynamic_cast<CDSControllerBase&>(*CObject::GetByName("MSC"));
    // A reference into the controller's state, so the check at the end of the test sees the value
    // of that time.
    const auto& told = controller.channelInfo[wide].lastZoom.axisFactors;
    EXPECT_THAT(told, testing::Each(testing::AllOf(testing::Ge(0xC00), testing::Le(0xC10))));
    together.value = 0x600;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(together));
    EXPECT_THAT(factors(), near(0x600, 0x400));

    // Without the group, each factor is limited by itself: 0x200 is raised to 0x400 and 0x800 is
    // kept.
    sCIspCmdMultiCamZoom each = {.numCh = 2, .entries = {{wide, 0x200}, {tele, 0x800}}};
    ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_ZOOM>(each));
    EXPECT_THAT(factors(), near(0x400, 0x800));
    each.entries[0].channel = front; // which isn't set up
    // A valid change for tele beside an invalid entry: the command fails as a whole, so tele has
    // to stay at 0x800.
    each.entries[1].bes = 0x400;
    EXPECT_EQ(camera.ask<CISP_CMD_MULTICAM_ZOOM>(each).status, failed);
    EXPECT_THAT(factors(), near(0x400, 0x800));

    // At rest, too, the latter takes the former's place.
    together.value = 0xC00;
    // Just wide is stopped here, while tele goes on streaming. The individual zoom comes after the
    // group's and must be the one that counts at the start.
    ASSERT_TRUE(stream.stop() && camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(together) &&
                camera.ask<CISP_CMD_MULTICAM_ZOOM>({.numCh = 1, .entries = {{wide, 0x800}}}) &&
                stream.set_output(stream.preview, 504, 378) && stream.start());
    EXPECT_THAT(told, testing::Each(0x400));
    EXPECT_TRUE(other.wait_for_pictures(2) && other.stop());
}

TEST_F(ZoomOfAnImx514, CountsWhenTheCameraWakesOrStarts) {
    ASSERT_TRUE(start(3));
    const auto zoom = [&] {
        return camera.ask<CISP_CMD_CH_CURRENT_ZOOM_FACTOR_GET>(tele)->value.factor[0];
    };
    // The first round zooms the running camera to 0x600, the second puts it in standby and zooms
    // to 0x800. The factor is read at once in both, so a camera at rest has to report it too.
    for (const std::uint8_t rests : {0, 1}) {
        const auto factor = static_cast<std::uint16_t>(0x600 + 0x200 * rests);
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = rests}) &&
                    camera.ask<CISP_CMD_MULTICAM_ZOOM>({.numCh = 1, .entries = {{tele, factor}}}));
        EXPECT_NEAR(zoom(), factor, 8);
    }
    // The same for a stopped stream: the factor set before the start has to hold once pictures
    // flow.
    ASSERT_TRUE(rest() && camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(tele, {.value = 0x600}) &&
                stream.start() && stream.wait_for_pictures(2));
    EXPECT_NEAR(zoom(), 0x600, 8);
}

// Reads from the metadata how many rows the sensor reads out. They may be fewer when both preview
// and photograph show the middle, but all 2352 are needed as soon as a photograph's crop shows
// them.
TEST_F(ZoomOfAnImx514, LeavesOutNoRowsThatAPhotographShows) {
    // The middle leaves out 294 rows above and below: 294 + 1764 + 294 = 2352.
    constexpr sCIspRect all = {0, 0, 3136, 2352}, middle = {0, 294, 3136, 1764};
    sCIspRect preview = middle;
    std::uint32_t rows = 0;
    stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        const HostBlock block(it.metadata.data(), it.metadata.size());
        rows = block.section<sCIspMetaDataSharedInput>()->sensorReadOutCropRect.height;
    };
    // The photograph's crop can be set by two commands, here and below. Each has to be heeded for
    // itself, so `check` runs with one and then with the other.
    const auto scaled = [&](const sCIspRect& crop) {
        return bool{camera.ask<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET>(tele, {.crop = crop})};
    };
    const auto unscaled = [&](const sCIspRect& crop) {
        return bool{camera.ask<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CROP_SET>(tele, {.value = crop})};
    };
    const auto stream_on = [&] { return stream.start() && stream.wait_for_pictures(2); };
    ASSERT_TRUE(start(1) && camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(tele, {.value = 0x800}));
    // Begins each round with a read-out that really is shortened, then widens the photograph's
    // crop either while streaming or between stop and start. It uses `preview` by reference, so
    // the later change of that variable counts.
    const auto check = [&](auto photograph_set) {
        for (const bool streams : {true, false}) {
            ASSERT_TRUE(rest() && photograph_set(middle) &&
                        camera.ask<CISP_CMD_CH_CROP_SET>(tele, {.value = preview}) && stream_on());
            EXPECT_LT(rows, all.height);
            ASSERT_TRUE(streams ? photograph_set(all) && stream.wait_for_pictures(3)
                                : rest() && photograph_set(all) && stream_on());
            EXPECT_EQ(rows, all.height) << streams;
        }
        // Puts the crop back, as the next call may use the other command, and a crop left at all
        // rows would keep the read-out from being shortened.
        ASSERT_TRUE(photograph_set(middle));
    };
    check(scaled);
    check(unscaled);
    // The front end leaves out as much, but only of the preview.
    preview = {0, 0, 1792, 1008};
    ASSERT_TRUE(
        rest() && camera.ask<CISP_CMD_CH_FES_CROP_SET>(tele, {.value = middle}) &&
        camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(tele, {{}, preview.width, preview.height}));
    check(scaled);
    check(unscaled);
    EXPECT_TRUE(stream.stop());
}

} // namespace camera::test
