// The whole road of a frame: from the scene through all of the firmware to a picture in the host's
// buffer.

#include "camera/common/SysUtil.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/demo/Chart.h"
#include "camera/drivers/FE/sif_registers.h"
#include "camera/filters/AICam/wire.h"
#include "chip/devices/calibration/measured.h"
#include "chip/host/camera/shading.h"

namespace camera::test {
namespace {

using chip::PreviewStream, demo::Chart, demo::frame_number;
using Picture = PreviewStream::Picture;

// Starts the wide and the front camera before each test and looks through the log after it. The
// stream itself belongs to the wide camera, so a test that wants the front one makes a second
// PreviewStream.
struct PreviewRoad : WholeCamera {
    // The first is a configuration number for configure(), the other two the size of the preview
    // output.
    static constexpr std::uint32_t whole_sensor = 0, width = 1056, height = 756;

    void SetUp() override {
        WholeCamera::SetUp();
        // One bit for each camera that is to run; the shifts bind tighter than the |.
        ASSERT_TRUE(camera.start(1 << wide | 1 << front));
    }
    void TearDown() override {
        // Any "ERR" in the log fails a test whose own expectations all held. A test that provokes
        // refusals on purpose therefore has to clear the log before it ends.
        EXPECT_THAT(log, testing::Not(testing::HasSubstr("ERR")));
        WholeCamera::TearDown();
    }
    // Asks the sensor for its frame at the moment of the call, so it is meant to be called from
    // on_picture, while the picture is at hand. Pictures of the front camera must name their
    // channel, or they are compared with the wide camera's view.
    Chart chart_in(const Picture& picture, std::uint16_t channel = wide) {
        return {system.board.scene(), system.cameras[channel].frame(), picture};
    }
    // Checks only what holds under any sensible exposure and white balance: which component leads
    // in the coloured patches, and that the greys get darker one by one. Exact values are left to
    // the first test.
    static void expect_the_chart(const Chart& chart) {
        // Index of the largest component: {40, 180, 60} gives 1, green. On a tie the first one
        // counts.
        const auto strongest = [&](unsigned patch) {
            const chip::Rgb8 colour = chart.shown(patch);
            return std::ranges::max_element(colour) - colour.begin();
        };
        EXPECT_EQ(strongest(Chart::red), 0);
        EXPECT_EQ(strongest(Chart::green), 1);
        EXPECT_EQ(strongest(Chart::blue), 2);
        // Relies on the grey patches being numbered without a gap from white to black. The last
        // comparison is that of black with the patch before it, so grey + 1 never goes past black.
        for (unsigned grey = Chart::white; grey < Chart::black; ++grey)
            EXPECT_GT(chart.shown(grey)[1], chart.shown(grey + 1)[1]);
    }
    // {7, 8, 9} passes; {7, 9} fails, because 9 isn't 7 + 1. A repeated or swapped number fails as
    // well. An empty list passes, so callers first wait for pictures.
    static void expect_no_gap(const std::vector<std::uint32_t>& numbers) {
        for (std::size_t i = 1; i < numbers.size(); ++i)
            EXPECT_EQ(numbers[i], numbers[0] + i);
    }

    // Made after the base class, whose camera it refers to, and destroyed before it. At this point
    // the camera isn't started yet; SetUp() does that.
    PreviewStream stream{camera, wide};
};

TEST_F(PreviewRoad, PicturesComeInOrderAndTheFirstHasTheColoursThatItsMetadataPromise) {
    std::vector<std::uint32_t> numbers;
    stream.on_picture = [&](const Picture& picture) {
        numbers.push_back(frame_number(picture));
        EXPECT_FALSE(picture.overrun);
        if (const char* const path = std::getenv("PREVIEW_PNG")) picture.save(path);
        Chart chart = chart_in(picture);
        expect_the_chart(chart);
        // The condition on numbers.size() lets only the first picture into the loop. Each of its
        // patches must come within 3 steps of what expected() gives, in all three components;
        // later pictures need only pass expect_the_chart().
        for (unsigned patch = 0; patch < Chart::patches && numbers.size() == 1; ++patch)
            for (std::size_t i = 0; i < 3; ++i)
                EXPECT_NEAR(chart.shown(patch)[i], chart.expected(patch)[i], 3) << patch;
    };
    ASSERT_TRUE(stream.configure(whole_sensor, width, height) && stream.start());
    ASSERT_TRUE(stream.wait_for_pictures(count_from("PREVIEW_FRAMES", 4)));
    ASSERT_TRUE(stream.stop());
    expect_no_gap(numbers);
}

/// The factory has measured it, and the host says how a module without tint sees grey.
TEST_F(PreviewRoad, GreyIsGreyWhateverTheModulesTint) {
    chip::Scene& scene = system.board.scene();
    chip::Optics& optics = scene.optics[wide];
    scene.surfaces = chip::subjects::grey_card();
    std::array<std::uint8_t, 3> colour = {};
    // Keeps the middle of the latest picture only, so what is judged below is the last one, after
    // the camera has had time to settle.
    stream.on_picture = [&](const Picture& it) { colour = it.ycc(width / 2, height / 2); };
    // The tints differ in kind: the first favours red over blue, the second weakens both against
    // green.
    for (const auto& [kelvin, tint] :
         {std::pair{5000, chip::Rgb{1.07f, 1, 0.93f}}, {2850, {0.93f, 1, 0.93f}}}) {
        scene.light.kelvin = kelvin;
        optics.tint = tint;
        // Measures these very optics, so it has to come after the tint is set. The ratios go to
        // the firmware as red and blue under the lamp, then red and blue in daylight.
        const auto [lamp, daylight] =
            chip::calibration::measured_module(chip::calibration::Position::wide, optics).colours;
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_COLOR_CAL_ABS_OVERRIDE>(
            wide, {.ratios = {lamp.red, lamp.blue, daylight.red, daylight.blue}, .enable = 1}));
        ASSERT_TRUE(chip::start_shading_and_tones(camera, wide) &&
                    stream.configure(binned, width, height));
        // The stop at the end of each round lets the next one configure the stream anew.
        ASSERT_TRUE(stream.start() && stream.wait_for_pictures(10) && stream.stop());
        // 128 is the neutral value of both chroma components, so a grey card has to come within 4
        // of it whatever the light and tint.
        EXPECT_NEAR(colour[1], 128, 4) << kelvin;
        EXPECT_NEAR(colour[2], 128, 4) << kelvin;
    }
}

/// What the sensor interface has compressed, the raw scalers read again.
TEST_F(PreviewRoad, RawFramesMayBeCompressed) {
    std::vector<std::uint32_t> numbers;
    stream.on_picture = [&](const Picture& picture) {
        numbers.push_back(frame_number(picture));
        expect_the_chart(chart_in(picture));
    };
    ASSERT_TRUE(stream.configure(small_configuration, 1008, 756));
    // Sent after configure() and before start(), so that the first frame is already written
    // compressed. The reply is looked at below, before the start: a refusal ends the test instead
    // of letting it pass on uncompressed frames.
    const auto set = camera.ask<CISP_CMD_CH_SIF_PIXEL_FORMAT_SET>(
        wide, {.format = FE_PIXEL_FORMAT_RAW10, .compress = 1});
    ASSERT_TRUE(set && stream.start() && stream.wait_for_pictures(3) && stream.stop());
    expect_no_gap(numbers);
}

// Numbers are kept for each output separately. The second stream must show exactly the frames of
// the preview, and the still must be of a frame that came as a preview, too.
TEST_F(PreviewRoad, TwoStreamsAndAStillHaveTheirOwnSizesAndTheStillCostsNoPreview) {
    std::vector<std::uint32_t> numbers[PreviewStream::outputs];
    stream.on_picture = [&](const Picture& picture) {
        numbers[picture.output].push_back(frame_number(picture));
        EXPECT_FALSE(picture.overrun);
        expect_the_chart(chart_in(picture));
    };
    ASSERT_TRUE(stream.configure(small_configuration, 1008, 756) &&
                stream.set_output(stream.second, 1024, 768) &&
                stream.set_output(stream.still, 1280, 960) && stream.start());
    // Pictures are awaited on both sides of the still, so that a preview frame lost to it would
    // show up as a gap.
    ASSERT_TRUE(stream.wait_for_pictures(2) && stream.take_still() && stream.wait_for_pictures(2));
    ASSERT_TRUE(stream.stop());
    expect_no_gap(numbers[stream.preview]);
    EXPECT_EQ(numbers[stream.second], numbers[stream.preview]);
    ASSERT_THAT(numbers[stream.still], testing::SizeIs(1));
    EXPECT_THAT(numbers[stream.preview], testing::Contains(numbers[stream.still][0]));
}

TEST_F(PreviewRoad, TwoCamerasShowTheirOwnViewsAndOneStopsWithoutHarmToTheOther) {
    PreviewStream other(camera, front);
    std::vector<std::uint32_t> numbers;
    stream.on_picture = [&](const Picture& picture) {
        numbers.push_back(frame_number(picture));
        expect_the_chart(chart_in(picture));
    };
    // Here the chart is looked for in the front sensor's frame; the default channel would give the
    // wrong view.
    other.on_picture = [&](const Picture& picture) { expect_the_chart(chart_in(picture, front)); };
    // The native machine has no memory for two whole sensors and their statistics.
    ASSERT_TRUE(stream.configure(small_configuration, 1008, 756) && stream.start());
    const auto size = camera.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(front);
    // Each round configures, starts and stops the front camera while the wide one keeps streaming.
    // More rounds put more such changes into the one list of numbers that is checked at the end.
    for (unsigned round = count_from("CAMERA_ROUNDS", 1); round != 0; --round)
        ASSERT_TRUE(other.configure(whole_sensor, size->width / 2, size->height / 2) &&
                    other.start() && other.wait_for_pictures(1) && other.stop());
    // One more picture after the front camera has stopped shows that the wide one still runs; the
    // list without a gap shows that it ran all along.
    ASSERT_TRUE(stream.wait_for_pictures(1) && stream.stop());
    expect_no_gap(numbers);
}

TEST_F(PreviewRoad, ExposureFollowsAFilmOfTheWidestFramesInASessionWithAFrontCamera) {
    constexpr std::uint32_t widest = 4;
    std::vector<int> brightness;
    // The middle of a picture of 1056 by 594; component 0 is the luma.
    stream.on_picture = [&](const Picture& it) { brightness.push_back(it.ycc(528, 297)[0]); };
    system.board.scene().surfaces = chip::subjects::wall();
    // The session names both cameras, though only the wide one gets a stream here.
    ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(
        {.numCh = 2, .chMask = 1 << wide | 1 << front}));
    ASSERT_TRUE(stream.configure(widest, 1056, 594) && stream.start() &&
                stream.wait_for_pictures(8) && stream.stop());
    // Exposure has to have climbed within the 8 pictures: if the first reads 30, the last must
    // read more than 60.
    EXPECT_GT(brightness.back(), 2 * brightness.front());
}

/// Those that wait for buffers have the settings of their time, and end no sooner.
TEST_F(PreviewRoad, PicturesThatTheHostHasNoBuffersForHoldUpNoCommandAndComeWithTheBuffers) {
    // The temporal filter runs as well, so that the stop further down meets frames that are still
    // waiting.
    ASSERT_TRUE(stream.configure(small_configuration, 1008, 756) &&
                stream.set_output(stream.second, 1024, 768) &&
                camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_START>(wide) &&
                camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_ENABLE>(wide) && stream.start() &&
                stream.wait_for_pictures(3));
    camera.listen(wide, nullptr); // what comes back isn't lent again
    // Long enough for the pictures to use up the buffers that were lent before. From then on
    // finished frames have nowhere to go, and the two commands below must be answered all the
    // same.
    pass(400);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {{}, CISP_OUTPUT_SCALER_1, 0}));
    EXPECT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_STOP>(wide));

    unsigned pictures = 0;
    camera.listen(wide, [&](const chip::CameraHost::Delivery& it) {
        // Counts a delivery only if it has a pin and bytes from the rendered pool; the condition
        // adds 0 or 1.
        pictures += it.pin && !it.of(CISP_POOL_RENDERED).empty();
    });
    // Two planes, the second half as large as the first. The larger output has 1024 * 768 =
    // 786,432 bytes of luma, which fits into 1 << 20.
    ASSERT_TRUE(camera.lend(wide, CISP_POOL_RENDERED, 4, {1 << 20, 1 << 19}));
    pass(80);
    EXPECT_GE(pictures, 4u) << "two are new";
    EXPECT_TRUE(stream.stop());
}

// Lets pictures wait without buffers, changes something, then lends buffers and checks that only
// pictures made after the change arrive. Whether a picture is new is told by a byte that an old
// one wouldn't have written and by the time in its metadata.
TEST_F(PreviewRoad, PicturesThatWaitForBuffersOutlastNeitherARestNorTheirSizeAndFormat) {
    // One stride and one buffer size serve every case: 1088 holds a row of 528 ten-bit pixels at
    // two bytes each, or of 1056 eight-bit ones, which is 1056 bytes either way. The height of 756
    // is that of the doubled picture.
    constexpr std::uint32_t ten_bits = 18, stride = 1088, large = stride * height;
    constexpr std::byte untouched{0xA5};
    // Gives 528 by 378, or 1056 by 756 with times = 2.
    const auto layout = [](std::uint32_t format, std::uint32_t times = 1) {
        return sCIspCmdChOutputConfigSet{.width = 528 * times,
                                         .height = 378 * times,
                                         .format = format,
                                         .stride = {stride, stride},
                                         .bufferHeight = 378 * times};
    };
    const auto preview = [&](auto... how) {
        return bool{camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SET>(wide, layout(how...))};
    };
    const auto unscaled = [&](std::uint32_t format) {
        return bool{camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(wide, layout(format))};
    };
    std::uint64_t woken = 0; // in milliseconds
    // The buffers are asked back only once the camera is at rest.
    const auto rest = [&] {
        return camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}) &&
               camera.ask<CISP_CMD_CH_BUFFER_RETURN>(wide);
    };
    // The time is noted before the command, so a frame begun after waking can't seem older than
    // it. The clock has 24,000 ticks in a millisecond.
    const auto wake = [&] {
        woken = machine.now() / 24'000;
        return bool{camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0})};
    };
    // The cases run in this order and each starts from what the one before has left. That is why
    // "size at rest" first goes back to the small size: "size" leaves the doubled one.
    const struct {
        const char* name;
        std::function<bool()> change;
        std::uint32_t pool;
        // Byte 2 * 528 - 1 = 1055 ends the first row in ten bits, while a row in eight bits ends
        // at 527. Byte large - stride begins row 755, while the small picture ends with row 377.
        // After a rest any byte will do, since there the timestamp decides.
        std::size_t last; ///< byte that only new pictures have
    } changes[] = {
        {"rest", [&] { return rest() && wake(); }, CISP_POOL_RENDERED, 0},
        {"format", [&] { return preview(ten_bits); }, CISP_POOL_RENDERED, 2 * 528 - 1},
        {"unscaled format", [&] { return unscaled(ten_bits); }, CISP_POOL_YCC, 2 * 528 - 1},
        {"size", [&] { return preview(0, 2); }, CISP_POOL_RENDERED, large - stride},
        {"size at rest", [&] { return preview(0) && rest() && preview(0, 2) && wake(); },
         CISP_POOL_RENDERED, large - stride},
    };
    const std::size_t block = camera.ask<CISP_CMD_CH_INFO_GET>(wide)->metaData.size;
    ASSERT_TRUE(stream.configure(binned, width, height) &&
                camera.ask<CISP_CMD_CH_YCC_DMAOUT_CROP_SET>(wide, {.value = {0, 0, 528, 378}}) &&
                unscaled(0) && preview(0) &&
                camera.lend(wide, CISP_POOL_YCC, 4, {large, large / 2}) && stream.start());
    for (const auto& [name, change, pool, last] : changes) {
        SCOPED_TRACE(name);
        camera.listen(wide, nullptr); // from now on the host keeps its pictures
        pass(150);
        camera.free_buffers(wide);
        // Metadata gets buffers but pictures get none, so frames are finished and then wait for
        // their pictures' memory.
        ASSERT_TRUE(camera.lend(wide, CISP_POOL_META, 20, {block}));
        pass(100);
        EXPECT_TRUE(change());
        unsigned pictures = 0;
        camera.listen(wide, [&](const chip::CameraHost::Delivery& it) {
            const auto picture = it.of(pool), about = it.of(CISP_POOL_META);
            if (!it.pin || picture.empty()) return;
            ++pictures;
            EXPECT_NE(picture[last], untouched);
            // A picture may come without metadata; then only its byte is checked.
            if (about.empty()) return;
            const auto began = HostBlock(about.data(), about.size()).header()->timestamp.value();
            EXPECT_GE(began / ISP_TIME_CODES_PER_MS, woken);
        });
        // Both outputs run in every case, so both pools get buffers, filled with a value that
        // shows whether the picture has reached the byte looked at.
        for (const std::uint32_t each : {CISP_POOL_RENDERED, CISP_POOL_YCC})
            ASSERT_TRUE(camera.lend(wide, each, 4, {large, large / 2}, untouched));
        pass(150);
        // Only 4 buffers were lent, so more than 4 pictures means that they go round again and the
        // stream is really running.
        EXPECT_GT(pictures, 4u);
    }
    EXPECT_TRUE(stream.stop());
}

/// Then each of the engine's requests is a frame's that waits, so that no other can begin.
TEST_F(PreviewRoad, PhotographsAndPreviewsThatWaitTogetherGoOnWithTheirBuffers) {
    constexpr std::uint16_t newest = 2;
    stream.still_blocks = 10;
    ASSERT_TRUE(stream.configure(small_configuration, 1008, 756) &&
                stream.set_output(stream.still, 1280, 960) &&
                camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide, {{}, 4, newest}) &&
                stream.start() && stream.wait_for_pictures(6));
    const std::size_t block = camera.ask<CISP_CMD_CH_INFO_GET>(wide)->metaData.size;
    camera.listen(wide, nullptr);
    // Each photograph gets buffers for its metadata but none for its picture, so that it has to
    // wait along with the previews.
    for (int still = 0; still < 4; ++still) {
        EXPECT_TRUE(
            camera.lend(wide, CISP_POOL_META_CAPTURE_FULL_RES, 2, {block}) &&
            camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(wide, {.retain = 1, .mode = newest}));
        pass(40);
    }
    pass(800);
    unsigned pictures[2] = {};
    camera.listen(wide, [&](const chip::CameraHost::Delivery& it) {
        pictures[0] += it.pin && !it.of(CISP_POOL_RENDERED).empty();
        pictures[1] += it.pin && !it.of(CISP_POOL_CAPTURE_FULL_RES).empty();
    });
    // Both kinds get buffers of 5 << 18 = 1,310,720 bytes for the luma; a still needs 1280 * 960 =
    // 1,228,800.
    for (const std::uint32_t pool : {CISP_POOL_RENDERED, CISP_POOL_CAPTURE_FULL_RES})
        ASSERT_TRUE(camera.lend(wide, pool, 4, {5 << 18, 5 << 17}));
    ASSERT_TRUE(camera.lend(wide, CISP_POOL_META, 4, {block}));
    pass(500);
    // More than twice the 4 buffers lent, so previews have gone on after those that waited.
    EXPECT_GT(pictures[0], 8u);
    EXPECT_EQ(pictures[1], 2u);
    EXPECT_TRUE(stream.stop());
}

TEST_F(PreviewRoad, APropertyTakesAPhotograph) {
    constexpr std::uint32_t snapshot = 0x506;
    ASSERT_TRUE(stream.configure(binned, 528, 378) && stream.set_output(stream.still, 1056, 756) &&
                stream.start() && stream.wait_for_pictures(3));
    // Waits on the still output; a preview picture wouldn't show that the property did anything.
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {.property = snapshot, .value = 1}) &&
                stream.wait_for_pictures(1, stream.still));
    EXPECT_TRUE(stream.stop());
}

/// What the history had before is no longer what the camera sees.
TEST_F(PreviewRoad, APhotographAfterARestIsANewOne) {
    std::uint32_t newest = 0, photograph = 0;
    stream.on_picture = [&](const Picture& picture) {
        (picture.output == stream.still ? photograph : newest) = frame_number(picture);
    };
    ASSERT_TRUE(stream.configure(small_configuration, 1008, 756) &&
                stream.set_output(stream.still, 1280, 960) &&
                camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
                    wide, {.depth = 2, .frameSelectionType = 2}) &&
                stream.start() && stream.wait_for_pictures(6) &&
                camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    pass(1000);
    // Read after the pause, so that pictures still delivered on the way into the rest count as old
    // ones.
    const std::uint32_t before = newest;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}));
    // Right after waking the history may have no frame to give, and a still is refused. Hence the
    // repeated tries, and hence the log is cleared at the end.
    for (int i = 0; i < 20 && !stream.take_still(); ++i)
        pass(10);
    // With 40 as the last number before the rest, a picture out of the old history would have a
    // number near 40; the new one needs at least 51. If no still comes at all, photograph stays 0
    // and this fails.
    EXPECT_GT(photograph, before + 10);
    EXPECT_TRUE(stream.stop());
    log.clear(); // of refusals
}

/// Pictures may wait for the next doorbell, but not the memory that a start or a stop asks for, nor
/// what a sleep would leave untold.
TEST_F(PreviewRoad, AHostThatHearsOfManyPicturesAtOnceWaitsForNothingElse) {
    ASSERT_TRUE(camera.ask<CISP_CMD_FRAME_COALESCE_FREQ_SET>({.cadence = 33'333}));
    const std::uint64_t before = machine.now();
    // SetUp() has already started the camera, so it is stopped first. Both together may take 200
    // ms, at 24,000 ticks each.
    ASSERT_TRUE(camera.stop() && camera.start(1 << wide));
    EXPECT_LT(machine.now() - before, 200 * 24'000u);

    ASSERT_TRUE(stream.configure(small_configuration, 1008, 756) && stream.start() &&
                stream.wait_for_pictures(6));
    camera.listen(wide, nullptr);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STOP>(wide) && camera.ask<CISP_CMD_CH_BUFFER_RETURN>(wide));
    // The host polls once within the sleep and must then have every buffer back: news of returned
    // buffers can't be left for a doorbell that comes after it.
    EXPECT_TRUE(system.sleep([&] {
        system.host.poll();
        EXPECT_EQ(camera.lent(wide), 0u);
    }));
    log.clear(); // of refusals
}

/// The firmware's own raw buffers are counted for the history of the start.
TEST_F(PreviewRoad, AHistoryMayGetLongerWhileThePreviewRuns) {
    ASSERT_TRUE(stream.configure(binned, 528, 378) && stream.start() &&
                stream.wait_for_pictures(3));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide, {{}, 6, 2}));
    // Far more pictures than the 6 frames of the new history, so the preview must go on after the
    // history has filled up.
    EXPECT_TRUE(stream.wait_for_pictures(20));
    EXPECT_TRUE(stream.stop());
}

TEST_F(PreviewRoad, DetectorsSeeATenBitStreamAsAnyOther) {
    constexpr std::uint32_t small = 8, ten_bits = 18, debug_data = 1 << 4;
    std::vector<std::byte> list;
    // The bytes are copied, because the buffer they lie in goes back to the camera. The latest
    // list replaces the one before.
    stream.on_delivery = [&](const chip::CameraHost::Delivery& it) {
        const std::span<const std::byte> bytes = it.of(CISP_POOL_FD);
        if (it.pin && !bytes.empty()) list.assign(bytes.begin(), bytes.end());
    };
    /// The largest level that faces are looked for in.
    const auto seen = [&](std::uint32_t format) {
        list.clear();
        // 528 pixels take 1056 bytes in ten bits and 528 in eight; the strides become 1088 and
        // 576, both multiples of 64.
        const std::uint32_t stride = format == ten_bits ? width + 32 : width / 2 + 48;
        EXPECT_TRUE(stream.configure(small, width, height) &&
                    camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SET>(
                        wide, {.width = width / 2,
                               .height = height / 2,
                               .colorRangeMode = CISP_COLOR_RANGE_FULL_601,
                               .format = format,
                               .stride = {stride, stride},
                               .bufferHeight = height / 2}) &&
                    camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(
                        wide, {.property = 0x1B02, .value = debug_data}) &&
                    camera.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(wide, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_FACE_DETECTION_START>(wide) &&
                    camera.lend(wide, CISP_POOL_FD, 4, {kesto::size_with_debug_data}) &&
                    stream.start() && stream.wait_for_pictures(4) && stream.stop());
        // Also guards the reads below, which take an offset out of the list.
        if (list.size() < kesto::size_with_debug_data) return std::vector<std::byte>();
        // The debug data follow the results, and the offset of a section counts from the start of
        // the debug data, so both are added.
        const std::byte* const level =
            &list[sizeof(sCIspKestoResults) +
                  reinterpret_cast<const sCIspKestoDebugData&>(list[sizeof(sCIspKestoResults)])
                      .sections[0]
                      .offset];
        // The first 264 * 100 = 26,400 bytes are enough for the comparison.
        return std::vector(level, level + width / 4 * 100);
    };
    const std::vector<std::byte> bytes = seen(0);
    ASSERT_FALSE(bytes.empty());
    // Two black levels would be alike without proving anything.
    EXPECT_NE(std::ranges::max(bytes), std::byte{0});
    // Exposure settles in between.
    const auto alike = [](std::byte a, std::byte b) { return std::abs(int(a) - int(b)) <= 3; };
    EXPECT_TRUE(std::ranges::equal(seen(ten_bits), bytes, alike));
}

using TwoExposures = WholeCamera;

/// A card, and beside it a bright window with a pattern that the long exposure clips.
TEST_F(TwoExposures, AWindowKeepsItsPatternAndTheRestItsLevel) {
    constexpr std::uint32_t with_two = 9;
    constexpr float left = -0.09f, top = -0.045f, pitch = 0.045f;
    constexpr std::size_t columns = 5, pieces = 15;
    // Piece 4 has the greatest brightness, 1.3, and serves below as the sample of what the long
    // exposure clips.
    constexpr float brightness[pieces] = {0.3f,  0.6f, 0.8f,  1.0f,  1.3f, //
                                          1.25f, 0.9f, 1.1f,  0.82f, 1.2f, //
                                          0.95f, 1.3f, 0.85f, 1.15f, 1.0f};
    // Five columns and three rows about the middle: piece 7 is in column 2 and row 1, so at (0,
    // 0).
    const auto place = [&](std::size_t i) {
        return std::pair(left + float(i % columns) * pitch, top + float(i / columns) * pitch);
    };
    auto& surfaces = system.board.scene().surfaces = chip::subjects::grey_card(3);
    for (std::size_t i = 0; i < pieces; ++i)
        surfaces.push_back(
            {.area = chip::Area::around(place(i).first, place(i).second, pitch, pitch),
             .colour = chip::grey(0.9f),
             .metres = 1,
             .lit = brightness[i]});

    ASSERT_TRUE(camera.start(1 << tele) && chip::start_shading_and_tones(camera, tele));
    PreviewStream stream(camera, tele);
    std::array<float, pieces> levels = {};
    int wall = 0;
    // Finds each piece of the window in the picture: locate() gives its place in the sensor's
    // frame, and the ratio of the widths scales both coordinates to the picture. levels and wall
    // always hold the values of the latest picture.
    stream.on_picture = [&](const Picture& picture) {
        if (const char* const path = std::getenv("PREVIEW_PNG")) picture.save(path);
        const chip::SensorFrame& frame = system.cameras[tele].frame();
        const chip::Shot shot(system.board.scene(), frame);
        const float scale = float(picture.width) / float(frame.width);
        const auto level = [&](float x, float y) {
            const auto at = shot.locate(x, y);
            return picture.ycc(std::uint32_t(at.x * scale), std::uint32_t(at.y * scale))[0];
        };
        for (std::size_t i = 0; i < pieces; ++i)
            levels[i] = level(place(i).first, place(i).second);
        // A spot on the card, past the last row of the window, which lies at 0.045.
        wall = level(0, 0.08f);
    };
    const auto size = camera.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(tele, {.configuration = with_two});
    ASSERT_TRUE(stream.configure(with_two, size->width / 4, size->height / 8) && stream.start());
    ASSERT_TRUE(stream.wait_for_pictures(20));
    // Copied here because the callback goes on overwriting levels and wall. After the next command
    // and 12 more pictures they show the same scene with the recovery off.
    const auto recovered = levels;
    const int wall_beside_it = wall;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_HR_ENABLE>(tele, {.first = 0, .second = 0}));
    ASSERT_TRUE(stream.wait_for_pictures(12) && stream.stop());

    // How like the scene it is where the long exposure shows nothing but white.
    const auto likeness = [&](const std::array<float, pieces>& seen) {
        double n = 0, x = 0, y = 0, xx = 0, yy = 0, xy = 0;
        for (std::size_t i = 0; i < pieces; ++i) {
            if (levels[i] != levels[4]) continue;
            const double a = brightness[i], b = seen[i];
            ++n, x += a, y += b, xx += a * a, yy += b * b, xy += a * b;
        }
        const double spread = (n * xx - x * x) * (n * yy - y * y);
        // If all values seen are equal, the spread is 0, and 0 is returned instead of a division
        // by it. That is the case for levels itself, whose chosen pieces are equal by definition,
        // so the test can ask for exactly 0.
        return spread > 0 ? (n * xy - x * y) / std::sqrt(spread) : 0;
    };
    RecordProperty("likeness", std::to_string(likeness(recovered)));
    // With too few clipped pieces the correlation would say little.
    EXPECT_GE(std::ranges::count(levels, levels[4]), 10) << "the window isn't clipped";
    EXPECT_GT(likeness(recovered), 0.95);
    EXPECT_EQ(likeness(levels), 0);
    EXPECT_NEAR(wall_beside_it, wall, 6) << "local tones follow the window, too";
    EXPECT_EQ(log.find("pellumSemaWait"), std::string::npos); // each frame is measured in time
}

TEST_F(TwoExposures, AnExposureByHandGetsAFrameThatHasRoomForBoth) {
    constexpr std::uint32_t with_two = 9, microseconds = 20'000;
    ASSERT_TRUE(camera.start(1 << tele));
    PreviewStream stream(camera, tele);
    const auto size = camera.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(tele, {.configuration = with_two});
    ASSERT_TRUE(stream.configure(with_two, size->width / 4, size->height / 8) && stream.start());
    // Automatic exposure is suspended first, or it would replace the values set by hand. The 8
    // pictures give the new time a chance to reach the sensor.
    ASSERT_TRUE(stream.wait_for_pictures(4) && camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(tele) &&
                camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
                    tele, {.time = microseconds, .analogGain = 256}) &&
                stream.wait_for_pictures(8));
    EXPECT_NEAR(system.cameras[tele].frame().exposure.seconds * 1e6, microseconds, 100);
    // Sets the time alone this time; the frame must follow to 25,000 microseconds.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_INTEGRATION_TIME_SET>(tele, {.value = microseconds + 5000}) &&
        stream.wait_for_pictures(8));
    EXPECT_NEAR(system.cameras[tele].frame().exposure.seconds * 1e6, microseconds + 5000, 100);

    // Reads the register of the tele camera's own front end in the live bank, so it tells what the
    // hardware is set to, not what was asked for.
    const auto makes_thumbnails = [&] {
        constexpr std::uint32_t live_bank = 1,
                                stage = fe::sif::places[tele].fep + fe::fep::thumbnail;
        return fe::fep::thumbnail_on.of(system.board.isp().bank(live_bank).read(stage)) != 0;
    };
    EXPECT_TRUE(makes_thumbnails());
    EXPECT_TRUE(stream.stop());
    EXPECT_FALSE(makes_thumbnails()) << "the next stream may have one exposure";
}

} // namespace
} // namespace camera::test
