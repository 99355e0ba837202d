// The controller's calculations.

#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/Fiske/resources.h"
#include "camera/controller/base/layouts.h"
#include "camera/controller/base/zoom_limits.h"

#include <gtest/gtest.h>

namespace camera {

// Holds the controller's pure calculations against numbers worked out by hand: the clock for a
// load, the memory layout of an output picture, the mapping of statistics windows to the sensor
// and back, and the limit of the zoom. No camera is started. Each test fills in a small record,
// calls the function and compares what it returns, so a test shares no state with the others.
TEST(ControllerArithmetic, TheClockHasAFifthToSpareWhereItsLevelAllows) {
    // A fifth is added to the load: 310 MHz becomes 372 and 430 becomes 516. Loads of 300 and 400
    // MHz stay as they are, since 360 and 480 would go beyond the level that the load itself
    // needs, and the last load is far beyond the top, which is 533.
    const struct {
        std::uint64_t load;
        eISPClock level;
        std::uint32_t frequency;
    } cases[] = {{300'000'000, ISP_CLOCK_VMIN, 300'000'000},
                 {310'000'000, ISP_CLOCK_VMID, 372'000'000},
                 {400'000'000, ISP_CLOCK_VMID, 400'000'000},
                 {430'000'000, ISP_CLOCK_VNOM, 516'000'000},
                 {9'000'000'000, ISP_CLOCK_VNOM, 533'000'000}};
    for (const auto& it : cases) {
        EXPECT_EQ(clock_for(it.load).level, it.level) << it.load;
        EXPECT_EQ(clock_for(it.load).frequency, it.frequency) << it.load;
    }
}

TEST(ControllerArithmetic, APictureMustFitItsStrides) {
    const sOutputConfig video = {
        .width = 1920, .height = 1080, .bufferHeight = 1080, .stride = {1920, 1920}};
    const auto layout = output_layout(video);
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->count, 2u);
    EXPECT_EQ(layout->size[0], 1920u * 1080);
    // The colours have half as many rows, 1080 / 2 = 540, with the same stride as the brightness.
    EXPECT_EQ(layout->size[1], 1920u * 540);
    // The picture lies in the middle of a higher buffer, with its padding below.
    sOutputConfig higher = video;
    // A buffer that is 8 rows higher than the picture puts 8 / 2 = 4 rows above it. The first
    // plane then takes 4 + 1080 + 16 rows and the second half of each part, 2 + 540 + 8.
    higher.bufferHeight = 1088;
    higher.paddingRows = 16;
    EXPECT_EQ(output_layout(higher)->size[0], 1920u * (1080 + 4 + 16));
    EXPECT_EQ(output_layout(higher)->size[1], 1920u * (540 + 2 + 8));
    higher.paddingRows = 17; // the last row has no colours of its own
    EXPECT_EQ(output_layout(higher)->size[1], 1920u * (540 + 2 + 8));

    using Spoil = void (*)(sOutputConfig&);
    // The list's type has to be spelled out, because each lambda has a type of its own and they
    // only meet as function pointers.
    for (const Spoil spoil : std::initializer_list<Spoil>{
             [](sOutputConfig& it) { it.format = 2; },
             [](sOutputConfig& it) { it.format = CISP_OUTPUT_FORMAT_YUV422; },
             [](sOutputConfig& it) { it.stride[1] = 1856; },
             [](sOutputConfig& it) { it.stride[0] = 1930; },
             [](sOutputConfig& it) { it.stride[0] = 0x10000; },
             [](sOutputConfig& it) {
                 it.format = CISP_OUTPUT_FORMAT_YUV422_2PLANE;
                 it.stride[2] = 1930;
             },
             [](sOutputConfig& it) { it.format = CISP_OUTPUT_FORMAT_Y_ONLY; },
             [](sOutputConfig& it) { it.bufferHeight = 1000; }}) {
        // Each change starts from a fresh copy of the valid configuration, so a refusal can't come
        // from the change before it.
        sOutputConfig config = video;
        spoil(config);
        EXPECT_FALSE(output_layout(config));
    }
}

TEST(ControllerArithmetic, WindowsAreOfWhatThePreviewShows) {
    sDSCChannelInfo channel;
    channel.fesCrop = whole(4000, 3000);
    channel.fesOutputWidth = 2000;
    channel.fesOutputHeight = 1500;
    channel.croppedRectScaler[0] = {500, 250, 1000, 1000};
    // Half of the 1000 pixels shown, after the crop's 500 and 250, is pixel 1000, 750 of the
    // output, and twice that on the sensor. The width of 900 thousandths would leave the view, so
    // it is cut to 500, which makes 1000 sensor pixels.
    const sBTRect window = StatWindowMap(channel, {500, 500, 900, 100});
    EXPECT_EQ(std::tuple(window.x, window.y, window.width, window.height),
              std::tuple(2000, 1500, 1000u, 200u));
    // The way back gives the width as it was cut, 500, and not the 900 that was asked for.
    const sCIspRectNormalized back = StatWindow2User(channel, window);
    EXPECT_EQ(std::tuple(back.x, back.y, back.width, back.height), std::tuple(500, 500, 500, 100));

    // The statistics count from the sensor's corner, whatever a zoom leaves out before them.
    channel.sensorReadOutCrop.y = 64;
    // Both crops are added to the window's place: 2000 + 32 across, and 1500 + 400 + 64 down.
    channel.dmaSrcCrop = {32, 400, 4000, 2000};
    const sBTRect zoomed = StatWindowMap(channel, {500, 500, 900, 100});
    EXPECT_EQ(std::pair(zoomed.x, zoomed.y), std::pair(2032, 1964));
}

TEST(ControllerArithmetic, ZoomEndsWhereAScalerWouldEnlarge) {
    sDSCChannelInfo channel;
    channel.fes.bFESZoomOut0 = true;
    channel.zoom1xBesCrop[0] = whole(4000, 3000);
    channel.outputConfig[0] = {.width = 1000, .height = 1000};
    // The tighter direction decides: 4000 / 1000 would allow 4, but 3000 / 1000 allows 3.
    EXPECT_EQ(zoom_limits(channel, 1024, 10).totalMax, 3 * zoom_1x);
    // The output's 1000 rows now need 1250 in the crop, which leaves 3000 / 1250 = 2.4.
    channel.zoomMarginEnabled = true; // a quarter more stays in the crop
    EXPECT_EQ(zoom_limits(channel, 1024, 10).totalMax, 3000 * zoom_1x / 1250);
}

} // namespace camera
