// Crops and sizes, without a camera.

#include "camera/controller/Cresk/fes_sizing.h"
#include "camera/controller/Cresk/zoom_mapping.h"
#include "camera/controller/base/face_geometry.h"
#include "camera/controller/rectangles.h"

#include <gmock/gmock.h>

#include <random>

namespace camera {

namespace {

using Numbers = std::array<std::int64_t, 4>;
Numbers numbers_of(const sBTRect& it) { return {it.x, it.y, it.width, it.height}; }

/// As a configuration leaves it, with one output.
sDSCChannelInfo channel_of(sRectSize sensor, sRectSize output, std::uint8_t halved = 0) {
    sDSCChannelInfo it;
    it.rawWidth = sensor.width;
    it.rawHeight = it.fesOutputHeight = sensor.height;
    it.sbsShift = halved;
    it.sensorRect = it.sensorReadOutCrop = it.auxCrop = whole(sensor.width, sensor.height);
    const sBTRect frame = it.zoom1xFesCrop = it.fesCrop = it.yccCrop = it.FrontEndFrame();
    it.fesOutputWidth = it.fesOutputWidthSet = frame.width;
    it.fesRef = {frame, size_of(frame)};
    it.zoom1xBesCrop.fill(frame);
    it.croppedRectScaler.fill(frame);
    it.outputConfig.fill({.width = frame.width, .height = frame.height});
    it.outputConfig[0] = {.width = output.width, .height = output.height};
    it.fes.bFESZoomOut0 = true;
    return it;
}

void front_end_set(sDSCChannelInfo& it, const sBTRect& crop, sRectSize size) {
    it.fes.bFESCropFirst = true;
    it.fesRef = {it.zoom1xFesCrop = crop, size};
    it.fesOutputWidth = it.fesOutputWidthSet = size.width;
    it.fesOutputHeight = size.height;
    it.zoom1xBesCrop.fill(it.yccCrop = whole(size.width, size.height));
}

ZoomGeometry zoomed_to(const sDSCChannelInfo& it, std::uint16_t zoom, bool force1x = false) {
    return MapZoomFactor(it, {zoom_limits(it, 0, 10)}, zoom, force1x);
}

} // namespace

TEST(Zoom, TheScalerCropsUntilItWouldEnlargeAndTheRestIsLeftOver) {
    const sDSCChannelInfo channel = channel_of({4224, 3024}, {1056, 756});
    const std::tuple<int, Numbers, int> cases[] = {{0x400, {0, 0, 4224, 3024}, 0x400},
                                                   {0x800, {1056, 756, 2112, 1512}, 0x400},
                                                   {0x2000, {1584, 1134, 1056, 756}, 0x800}};
    for (const auto& [zoom, crop, residual] : cases) {
        const ZoomGeometry it = zoomed_to(channel, zoom);
        EXPECT_EQ(numbers_of(it.croppedRectScaler[0]), crop);
        EXPECT_EQ(numbers_of(it.fesCrop), numbers_of(channel.sensorRect));
        EXPECT_EQ(it.residual[0], residual);
    }
    EXPECT_EQ(numbers_of(cropped_by_residual(whole(1056, 756), 0xC00)),
              (Numbers{352, 252, 352, 252}));
}

TEST(Zoom, AnOutputThatEnlargesKeepsItsCropAndTheOtherOneZooms) {
    sDSCChannelInfo channel = channel_of({4224, 3024}, {1056, 756});
    channel.fes.bFESZoomOut1 = true;
    channel.outputConfig[1] = channel.outputConfig[0];
    const sBTRect small = channel.zoom1xBesCrop[0] = {1000, 900, 528, 378};
    for (const auto& [zoom, crop] :
         {std::pair<int, Numbers>{0x400, {0, 0, 4224, 3024}}, {0x800, {1056, 756, 2112, 1512}}}) {
        const ZoomGeometry it = zoomed_to(channel, zoom);
        EXPECT_EQ(numbers_of(it.croppedRectScaler[0]), numbers_of(small));
        EXPECT_EQ(numbers_of(it.croppedRectScaler[1]), crop);
    }
}

TEST(Zoom, AFrontEndThatScalesZoomsFirst) {
    sDSCChannelInfo channel = channel_of({4224, 3024}, {1056, 756});
    front_end_set(channel, whole(4224, 3024), {2112, 1512});
    const ZoomGeometry it = zoomed_to(channel, 0xC00);
    EXPECT_EQ(numbers_of(it.fesCrop), (Numbers{1056, 756, 2112, 1512}));
    EXPECT_EQ(numbers_of(it.croppedRectScaler[0]), (Numbers{352, 252, 1408, 1008}));
    EXPECT_EQ(zoom_of(channel, it.fesCrop, it.croppedRectScaler[0], 0)[0], 0xC00);
}

TEST(Zoom, SensorAndDmaLeaveOutWhatNobodyShows) {
    sDSCChannelInfo channel = channel_of({4224, 3024}, {1056, 756});
    channel.cropOption = {true, true, 512, 100, 64, 16};
    ZoomGeometry it = zoomed_to(channel, 0x800);
    EXPECT_EQ(numbers_of(it.sensorReadOutCrop), (Numbers{1024, 700, 2176, 1624}));
    EXPECT_EQ(numbers_of(it.dmaSrcCrop), (Numbers{0, 48, 2176, 1520}));
    EXPECT_EQ(numbers_of(it.croppedRectScaler[0]), (Numbers{32, 8, 2112, 1512}));

    EXPECT_EQ(zoomed_to(channel, 0x410).sensorReadOutCrop.height, 3024u); // less than a step
    channel.sifrEnabled = true; // the second exposure's rows follow those of the first
    it = zoomed_to(channel, 0x800);
    EXPECT_EQ(numbers_of(it.sensorReadOutCrop), numbers_of(channel.sensorRect));
    EXPECT_EQ(numbers_of(it.croppedRectScaler[0]), (Numbers{32, 756, 2112, 1512}));
    channel.sifrEnabled = false;

    channel.cropOption.keepReadOutCrop = true;
    EXPECT_EQ(zoomed_to(channel, 0x800).sensorReadOutCrop.height, 3024u);
    EXPECT_EQ(zoomed_to(channel, 0x800, true).croppedRectScaler[0].width, 4224u);

    // A stream that began with the middle keeps it, until an output shows more.
    channel.sensorReadOutCrop = {0, 700, 4224, 1624};
    EXPECT_EQ(zoomed_to(channel, 0x800).sensorReadOutCrop.height, 1624u);
    EXPECT_EQ(zoomed_to(channel, 0x400).croppedRectScaler[0].height, 3024u);
}

TEST(Zoom, EveryCropLiesInsideItsSource) {
    std::mt19937 random;
    const auto between = [&](std::uint32_t low, std::uint32_t high) {
        return static_cast<std::uint32_t>(low + random() % (high - low + 1));
    };
    const auto inside = [&](const sBTRect& frame) {
        const std::uint32_t width = between(4, frame.width), height = between(4, frame.height);
        return sBTRect{int(between(0, frame.width - width)), int(between(0, frame.height - height)),
                       width, height};
    };
    for (int round = 0; round < 20000; ++round) {
        const sRectSize sensor = {between(160, 1100) * 4, between(120, 800) * 4};
        sDSCChannelInfo it =
            channel_of(sensor, {between(2, 5000), between(2, 4000)}, between(0, 1));
        if (const sBTRect crop = inside(it.FrontEndFrame()); between(0, 1))
            front_end_set(it, crop, size_of(inside(crop)));
        for (sBTRect& crop : it.zoom1xBesCrop)
            if (between(0, 1)) crop = inside(crop);
        it.fes.bFESZoomOut1 = between(0, 1);
        const auto step = [&] { return std::uint16_t(between(0, 8) * 16); };
        it.cropOption = {between(0, 1) != 0, between(0, 1) != 0, step(), step(), step(), step()};

        const auto zoom = [&] {
            return std::uint16_t(between(zoom_1x, round % 2 ? 0xFFFF : 0x1000));
        };
        const ZoomGeometry got = between(0, 1)
                                     ? zoomed_to(it, zoom())
                                     : MapPerOutputZoomFactor(it, {zoom_limits(it, 0, 10)},
                                                              {zoom(), zoom(), zoom()}, false);
        const sBTRect &readOut = got.sensorReadOutCrop, &dma = got.dmaSrcCrop;
        const sBTRect scaled = whole(got.fesOutput.width, got.fesOutput.height);
        ASSERT_TRUE(lies_inside(readOut, it.sensorRect)) << round;
        ASSERT_TRUE(lies_inside(dma, whole(readOut.width, readOut.height))) << round;
        ASSERT_TRUE(lies_inside(got.fesCrop, whole(dma.width >> it.sbsShift, dma.height))) << round;
        ASSERT_TRUE(lies_inside(scaled, whole(got.fesCrop.width, got.fesCrop.height))) << round;
        for (const sBTRect& crop :
             {got.croppedRectScaler[0], got.croppedRectScaler[1], got.yccCrop})
            ASSERT_TRUE(lies_inside(crop, scaled)) << round;
    }
}

TEST(FrontEndScaler, ItShrinksToWhatTheOutputsShowButNotBelowItsLeast) {
    sDSCChannelInfo channel = channel_of({4000, 3000}, {640, 480});
    front_end_set(channel, whole(4000, 3000), {2000, 1500});
    EXPECT_FALSE(optimal_fes(channel));

    channel.fes.cropReq = {sBTRect{100, 200, 800, 600}, sBTRect{500, 300, 600, 600}};
    sScaledWindow fes = optimal_fes(channel).value();
    EXPECT_EQ(numbers_of(fes.rect), (Numbers{200, 400, 2000, 1400}));
    EXPECT_EQ(std::pair(fes.size.width, fes.size.height), std::pair(1000u, 700u));
    EXPECT_EQ(numbers_of(crop_in_fes(channel, fes, *channel.fes.cropReq[1])),
              (Numbers{400, 100, 600, 600}));

    channel.fes.cropReq = {sBTRect{900, 0, 200, 100}};
    fes = optimal_fes(channel).value();
    EXPECT_EQ(numbers_of(fes.rect), (Numbers{1168, 0, 1664, 832}));
    EXPECT_EQ(std::pair(fes.size.width, fes.size.height), std::pair(832u, 416u));
}

/// Side by side, its least output may be more than the frame has at the host's scale.
TEST(FrontEndScaler, AnOutputShowsWhatWasAskedForWhereTheFrameEnds) {
    const std::tuple<sRectSize, sRectSize, sBTRect> cases[] = {
        {{4032, 3024}, {1280, 960}, {0, 120, 1280, 720}},
        {{4032, 3024}, {1280, 960}, {400, 200, 640, 360}},
        {{4032, 2272}, {1280, 720}, {0, 0, 1280, 720}},
        {{4032, 3024}, {640, 480}, {320, 0, 320, 240}},
        {{3392, 2324}, {1280, 876}, {0, 76, 1280, 720}}};
    for (const auto& [sensor, size, asked] : cases) {
        sDSCChannelInfo channel = channel_of(sensor, {1280, 720});
        channel.bSBSEnabled = true;
        front_end_set(channel, whole(sensor.width, sensor.height), size);
        channel.fes.cropReq[0] = asked;
        const sScaledWindow fes = optimal_fes(channel).value();
        const auto shown = [](const sScaledWindow& by, const sBTRect& crop) {
            const double x = double(by.rect.width) / by.size.width,
                         y = double(by.rect.height) / by.size.height;
            return std::array{by.rect.x + x * crop.x, by.rect.y + y * crop.y, x * crop.width,
                              y * crop.height};
        };
        EXPECT_THAT(shown(fes, crop_in_fes(channel, fes, asked)),
                    testing::Pointwise(testing::DoubleNear(10), shown(channel.fesRef, asked)));
        const sRectSize largest = largest_fes_output(channel, {4224, 3176});
        EXPECT_LE(fes.size.width, largest.width);
        EXPECT_LE(fes.size.height, largest.height);
    }
}

TEST(FrontEndScaler, AStillHasTheColumnsThatHalvedLinesLeaveOut) {
    sDSCChannelInfo channel = channel_of({4224, 2376}, {1056, 594}, 1);
    front_end_set(channel, whole(2112, 2376), {2112, 1188});
    channel.fes.cropReq[0] = sBTRect{528, 298, 1056, 594};
    channel.fes.bUnionOut2Crop = true;
    for (const auto& [still, seen] :
         {std::pair<sBTRect, Numbers>{{0, 0, 4224, 2376}, {0, 0, 2112, 2376}},
          {{2114, 594, 2110, 1188}, {528, 594, 1584, 1190}}}) {
        channel.croppedRectScaler[IMAGE_BE_OUTPUT_STILL] = still;
        EXPECT_EQ(numbers_of(optimal_fes(channel).value().rect), seen);
    }
}

TEST(FrontEndScaler, EachSideOfItsLargestOutputRisesToItsOwnLeast) {
    sDSCChannelInfo channel = channel_of({4000, 3000}, {640, 480});
    front_end_set(channel, whole(4000, 3000), {2000, 300});
    const sRectSize size = largest_fes_output(channel, {4224, 3176});
    EXPECT_EQ(std::pair(size.width, size.height), std::pair(2100u, 416u));
}

TEST(FaceGeometry, TheDetectorsInputHasTheShapeOfItsWindow) {
    sDSCChannelInfo channel = channel_of({4000, 3000}, {640, 480});
    channel.fdWindowMapMode = 0;
    const std::tuple<sCIspRectNormalized, Numbers, std::pair<unsigned, unsigned>> cases[] = {
        {{0, 0, 1000, 1000}, {0, 0, 4000, 3000}, {448, 336}},
        {{0, 250, 1000, 500}, {0, 750, 4000, 1500}, {448, 168}},
        {{990, 0, 10, 112}, {3872, 0, 128, 336}, {128, 336}}};
    for (const auto& [window, crop, size] : cases) {
        channel.fdUserWindow = window;
        UpdateFDCrop(channel);
        EXPECT_EQ(std::bit_cast<std::uint64_t>(fd_window_for_host(channel)),
                  std::bit_cast<std::uint64_t>(window));
        const sScaledWindow input = ComputeFDParam(channel);
        EXPECT_EQ(numbers_of(input.rect), crop);
        EXPECT_EQ(std::pair(input.size.width, input.size.height), size);
    }
}

} // namespace camera
