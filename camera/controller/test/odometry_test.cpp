/*
 * Runs a whole simulated camera and checks what its odometry path gives the host. Commands set the
 * sizes, a scale factor and lists of operations and actions; a preview stream brings the pictures,
 * and results come back in buffers of their own pool. The fixture copies a delivery that has both
 * a result and metadata into a list, which the tests compare with the scene, the sizes and the
 * settings sent. Sizes come first, because the answer of sections is what start needs for its
 * buffers; start then enables the path, lends, streams and sends the lists.
 */
#include "camera/bases/command.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/records/host/metadata.h"
#include "chip/host/camera/general_process.h"
#include "chip/host/camera/preview_stream.h"

#include <random>

namespace camera::test {
namespace {

struct Odometry : WholeCamera {
    using Bytes = chip::general_process::Bytes;
    // The number of key slots. The same number goes into the operation, the action and the blob's
    // size, and these have to agree.
    static constexpr std::uint16_t most = 256;

    // A copy of one result, taken during its delivery, so that it can be looked at after the
    // buffer has gone back.
    struct Output {
        Bytes bytes;
        sCIspVioOutputHeader header;
        sCIspVioShared shared;
        std::size_t points;
        std::uint32_t metadata_frame;
    };

    void SetUp() override {
        WholeCamera::SetUp();
        ASSERT_TRUE(camera.start(1) && stream.configure(small_configuration, 640, 480));
        // A delivery without a result or without metadata is passed over, so an entry in outputs
        // has both from the same delivery. The result is read at fixed places: its header at 0,
        // the shared settings at byte 64 and the key count at byte 576.
        stream.on_delivery = [this](const chip::CameraHost::Delivery& delivery) {
            const auto it = delivery.of(CISP_POOL_VIO), block = delivery.of(CISP_POOL_META);
            if (it.empty() || block.empty()) return;
            outputs.push_back({{it.begin(), it.end()},
                               load<sCIspVioOutputHeader>(it.data()),
                               load<sCIspVioShared>(&it[64]),
                               load<sCIspResKeyResult>(&it[576]).keyCount,
                               load<sCIspMetaDataShared>(block.data()).frameCount});
        };
    }
    // The list must fit into the record's array, since the copy itself checks no bounds. False
    // means that the camera refused the list, which some tests expect.
    bool set(eCIspVioConfigType type, const Bytes& list) {
        sCIspCmdChVioConfig record = {.type = type, .size = std::uint32_t(list.size())};
        std::ranges::copy(list, record.list);
        return bool(camera.ask<CISP_CMD_CH_VIO_SET_CONFIG>(wide, record));
    }
    /// The size of the output then.
    std::uint32_t sections(std::uint32_t blob, std::uint32_t reserve, std::uint32_t dump) {
        // Both settings are sent before the size is asked for, so the answer already counts them.
        // Their own results are dropped, so that a test may send sizes the camera refuses.
        camera.ask<CISP_CMD_CH_VIO_SET_BLOB_SIZE>(wide, {.value = blob});
        camera.ask<CISP_CMD_CH_VIO_SET_META_RESERVE>(wide, {.first = reserve, .second = dump});
        return camera.ask<CISP_CMD_CH_VIO_GET_OUTPUT_SIZE>(wide)->value;
    }
    /// For each `period`th frame, on the preview made smaller by that factor.
    bool start(std::uint32_t size, std::uint16_t factor, std::uint32_t period = 1) {
        using namespace chip::general_process;
        // The factor travels with ten fractional bits: 1 goes out as 1024 and 4 as 4096. The
        // buffers are larger than the output by guard_bytes and filled with the guard, so that a
        // write behind the output's end can be seen later.
        if (!camera.ask<CISP_CMD_CH_VIO_DOWN_SCALE_FACTOR_SET>(
                wide, {.factor = std::uint16_t(factor << 10)}) ||
            !camera.ask<CISP_CMD_CH_VIO_SET_RUN_TIME_PARAM>(wide, {.frameDecimation = period}) ||
            !camera.ask<CISP_CMD_CH_VIO_SET_ENABLE>(wide, {.value = 1}) ||
            !camera.lend(wide, CISP_POOL_VIO, 3, {size + guard_bytes}, guard) || !stream.start() ||
            !stream.wait_for_pictures(1))
            return false;
        const sCIspVioInputConfig it = camera.ask<CISP_CMD_CH_VIO_INPUT_CONFIG_GET>(wide)->value;
        constexpr std::uint32_t ignored = 4096; // the picture begins where its buffer does
        const sCIspActionBuffer input = {0, ignored, std::uint16_t(it.stride),
                                         std::uint16_t(it.height), std::uint16_t(it.width)};
        // One operation and one action, made for the size the camera has just told. They stay in
        // members so that a test can send spoilt copies and put the good ones back.
        const Operation operation[] = {{key_config(it.width, it.height, 6000, most)}};
        const Action action[] = {{local(0), key_slots(input, 0, 0, most)}};
        operations = operation_list(operation);
        actions = action_list(action);
        return set(CISP_VIO_CONFIG_OPERATIONS, operations) && set(CISP_VIO_CONFIG_ACTIONS, actions);
    }
    // Front end and ISP are set together, so that both work at the same level of detail.
    void set_detail(chip::Detail detail) {
        system.board.front_end().set_detail(detail);
        system.board.isp().set_detail(detail);
    }
    /// The last of so many more.
    Output next(std::size_t count = 3) {
        // The goal counts from what is there now, so older outputs do not satisfy it. If pictures
        // stop, or the stream has counted more than 100, an empty Output comes back; tests that
        // need a real one look for that, for example by its bytes.
        for (const std::size_t goal = outputs.size() + count; outputs.size() < goal;)
            if (!stream.wait_for_pictures(1) || stream.pictures() > 100) return {};
        return outputs.back();
    }

    static constexpr std::size_t guard_bytes = 256;
    static constexpr std::byte guard{0xA5};
    chip::PreviewStream stream{camera, wide};
    Bytes operations, actions;
    std::vector<Output> outputs;
};

TEST_F(Odometry, DotsReachTheHostWithTheirFrame) {
    // A reference into the scene, so the patches added below are seen by the camera. They make a
    // grid of five by five, with x from 0 to -0.4 and y from 0 to -0.32, which is where the 25
    // points come from.
    chip::Surfaces& surfaces = system.board.scene().surfaces = chip::subjects::grey_card();
    // The preview shows the upper left of the view.
    for (int i = 0; i < 25; ++i)
        surfaces.push_back({chip::Area::around(-0.1f * (i % 5), -0.08f * (i / 5), 0.005f, 0.005f),
                            chip::grey(1), 1});
    // These sizes are only asked about. The next call replaces them before any buffer is lent.
    EXPECT_EQ(sections(100, 0, 0), 2752u);
    const std::uint32_t size = sections(chip::general_process::key_bytes(most), 0, 4000);
    ASSERT_TRUE(start(size, 1));

    // Three outputs go by before the detail becomes fine; the points are then counted in the one
    // that comes next.
    next();
    set_detail(chip::Detail::fine);
    const Output it = next(1);
    EXPECT_EQ(it.points, 25u);

    // One number comes from the result and one from the metadata of the same delivery, so this
    // fails if a result is handed over with another frame.
    EXPECT_EQ(it.metadata_frame, it.header.frameCount);
    EXPECT_EQ(it.header.outputSize, size);
    const auto dump = it.header.sections[CISP_VIO_SECTION_DUMP];
    // The dump is the last section and ends where the output does. Byte size - 1 is therefore its
    // last one, and a guard still standing there would mean that the dump was not written to its
    // end.
    EXPECT_EQ(dump.offset + dump.size, size);
    EXPECT_NE(it.bytes[size - 1], guard);

    // Sent while the stream runs and without a frameDecimation. The output must show the new
    // threshold and still the period of 1 that start had set.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_VIO_SET_RUN_TIME_PARAM>(wide, {.responseThreshold = 65000}));
    const Output strict = next(1);
    set_detail(chip::Detail::coarse);
    // An empty Output from next would have no points either; the threshold of 65000 below shows
    // that a real one came.
    EXPECT_EQ(strict.points, 0u);
    EXPECT_EQ(strict.shared.frameDecimation, 1u);
    EXPECT_EQ(strict.shared.responseThreshold, 65000u);

    // Two pictures pass after the switch, so that results still under way arrive before the list
    // is cleared. The two pictures after that must bring none.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_VIO_SET_ENABLE>(wide, {.value = 0}) &&
                stream.wait_for_pictures(2));
    outputs.clear();
    EXPECT_TRUE(stream.wait_for_pictures(2) && outputs.empty());
    // Enabled again without a word about the threshold, which must have outlasted the pause.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_VIO_SET_ENABLE>(wide, {.value = 1}));
    EXPECT_EQ(next().shared.responseThreshold, 65000u);
    EXPECT_TRUE(stream.stop());
}

TEST_F(Odometry, ASmallPictureIsTheRightLevelOfThePyramid) {
    chip::Surfaces& surfaces = system.board.scene().surfaces = chip::subjects::grey_card();
    // Three by three patches, with sides twice those of the other test's, since the picture is
    // made smaller by 4 here. Each must still give one point.
    for (int i = 0; i < 9; ++i)
        surfaces.push_back({chip::Area::around(-0.15f * (i % 3), -0.12f * (i / 3), 0.01f, 0.01f),
                            chip::grey(1), 1});
    // A session for the host's own pictures takes nothing from the stream.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_GENERAL_PROCESS_START>(wide, {}));
    // The argument is worked out before start begins, so the sizes are in force when the path is
    // enabled, and the answer is the size of the buffers lent.
    ASSERT_TRUE(start(sections(chip::general_process::key_bytes(most), 0, 0), 4));
    next();
    set_detail(chip::Detail::fine);
    EXPECT_EQ(next(1).points, 9u);
    set_detail(chip::Detail::coarse);
    EXPECT_TRUE(stream.stop());
}

TEST_F(Odometry, ItsPicturesAreAsLargeAsTheHostIsToldAlsoBehindASleep) {
    // 4194304 bytes, far more than a picture of 640 by 480 made smaller by 4 can fill. The dump's
    // real size is therefore read from the output's header.
    constexpr std::uint32_t whole_picture = 4 << 20;
    set_detail(chip::Detail::none);
    const std::uint32_t size = sections(chip::general_process::key_bytes(most), 0, whole_picture);
    ASSERT_TRUE(start(size, 4));
    ASSERT_TRUE(stream.stop() && system.sleep() && stream.configure(small_configuration, 640, 480));
    // After the sleep the buffers are lent anew, but neither factor, enabling nor lists are sent
    // again: the resume command has to bring them back.
    ASSERT_TRUE(camera.lend(wide, CISP_POOL_VIO, 3, {size + guard_bytes}, guard) &&
                camera.ask<CISP_CMD_CH_VIO_SET_SUSPEND_RESUME>(wide, {.value = 0}) &&
                stream.start());
    const Output it = next();
    const auto told = camera.ask<CISP_CMD_CH_VIO_INPUT_CONFIG_GET>(wide)->value;
    const std::uint32_t picture = it.header.sections[CISP_VIO_SECTION_DUMP].size;
    // The dump must be a whole number of rows and at least as many as the host was told. With a
    // stride of 192 and a height of 120, say, that is 23040 bytes or more, in steps of 192.
    EXPECT_EQ(picture % told.stride, 0u);
    EXPECT_GE(picture / told.stride, told.height);
    EXPECT_TRUE(stream.stop());
}

TEST_F(Odometry, TheHostIsToldOfTheOutputThatItsPicturesComeFrom) {
    set_detail(chip::Detail::none);
    const std::uint32_t size = sections(chip::general_process::key_bytes(most), 0, 0);
    // The second output is set up before the start. The size told must then be its 320 by 240 and
    // not the preview's 640 by 480.
    ASSERT_TRUE(stream.set_output(stream.second, 320, 240) && start(size, 1));
    const auto told = camera.ask<CISP_CMD_CH_VIO_INPUT_CONFIG_GET>(wide)->value;
    EXPECT_THAT((std::array{told.width, told.height, told.stride}),
                testing::ElementsAre(320, 240, 320));
    EXPECT_FALSE(next().bytes.empty());
    EXPECT_TRUE(stream.stop());
}

TEST_F(Odometry, HasNoCompressedPictures) {
    constexpr sCIspCmdChOutputConfigSet compressed = {
        .width = 640, .height = 480, .stride = {640, 640}, .bufferHeight = 480, .compress = 1};
    constexpr std::uint32_t head = 4096, body = 640 * 480;
    sCIspCmdChBufferPoolInfoSet layout = {
        .type = CISP_POOL_RENDERED_SCL1, .alignment = 128, .dataBlocks = 2, .compress = 1};
    // Both planes get the same layout: a head of 4096 bytes, then a body of 640 * 480 = 307200.
    // Hence the two sizes of 311296 that are lent below.
    for (auto& plane : std::span(layout.planes, 2))
        plane.compressed = {0, 0, 0, 64, head, head, body, 0, 0};
    set_detail(chip::Detail::none);
    const std::uint32_t size = sections(chip::general_process::key_bytes(most), 0, 0);
    // Plain pictures run first and must give an output, so that the silence later can be put down
    // to the compression.
    ASSERT_TRUE(start(size, 1));
    EXPECT_FALSE(next().bytes.empty());
    ASSERT_TRUE(stream.stop() && camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET>(wide, compressed) &&
                camera.ask<CISP_CMD_CH_BUFFER_POOL_CONFIG_SET>(wide, layout) &&
                camera.lend(wide, CISP_POOL_RENDERED_SCL1, 4, {head + body, head + body}) &&
                camera.lend(wide, CISP_POOL_VIO, 3, {size}) &&
                camera.ask<CISP_CMD_CH_VIO_SET_ENABLE>(wide, {.value = 1}) && stream.start());
    // What the plain pictures left goes away first. Six compressed pictures must then arrive
    // without a single output, and the question for the input's size must be refused.
    outputs.clear();
    EXPECT_TRUE(stream.wait_for_pictures(6, stream.second));
    EXPECT_TRUE(outputs.empty());
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_VIO_INPUT_CONFIG_GET>(wide));
    EXPECT_TRUE(stream.stop());
}

TEST_F(Odometry, ALevelsSizeIsKnownBeforeTheStart) {
    set_detail(chip::Detail::none);
    ASSERT_TRUE(stream.configure(binned, 528, 378));
    // Only the factor is set here, neither the enabling nor the stream. The size told now must
    // match the one told when everything runs.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_VIO_DOWN_SCALE_FACTOR_SET>(wide, {.factor = 2 << 10}));
    const auto told = [this] {
        const auto it = camera.ask<CISP_CMD_CH_VIO_INPUT_CONFIG_GET>(wide)->value;
        return std::array{it.width, it.height, it.stride};
    };
    const auto before = told();
    ASSERT_TRUE(start(sections(chip::general_process::key_bytes(most), 0, 0), 2));
    next();
    EXPECT_EQ(told(), before);
    EXPECT_TRUE(stream.stop());
}

TEST_F(Odometry, TakesEverySecondFrameAlsoOfASlowedStream) {
    set_detail(chip::Detail::none);
    ASSERT_TRUE(stream.configure(binned, 528, 378));
    // Rates have eight fractional bits, so 30 frames a second go out as 7680.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide, {.value = 30 << 8}));
    ASSERT_TRUE(start(sections(chip::general_process::key_bytes(most), 0, 0), 1, 2));
    next();
    outputs.clear();
    EXPECT_TRUE(stream.wait_for_pictures(12));
    // Every second of 12 pictures makes 6. One more or less is allowed, as the count may begin or
    // end between a picture and its result.
    EXPECT_NEAR(double(outputs.size()), 6, 1);
    EXPECT_TRUE(stream.stop());
}

/// The other camera keeps the filter alive.
TEST_F(Odometry, AThresholdHoldsOverItsCamerasSession) {
    constexpr std::uint32_t given_channels = 1;
    set_detail(chip::Detail::none);
    ASSERT_TRUE(camera.start(1 << front));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_VIO_SET_RUN_TIME_PARAM>(wide, {.responseThreshold = 65000}));
    // Only the wide camera is stopped; the front one stays up. What start sends later names no
    // threshold, so the 65000 in the output must come from before the stop.
    ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1 << wide}) &&
                camera.start(1 << wide) && stream.configure(small_configuration, 640, 480));
    ASSERT_TRUE(start(sections(chip::general_process::key_bytes(most), 0, 0), 1));
    EXPECT_EQ(next(1).shared.responseThreshold, 65000u);
    EXPECT_TRUE(stream.stop());
}

TEST_F(Odometry, ARateOutlastsItsCamera) {
    constexpr std::uint32_t given_channels = 1;
    constexpr std::uint16_t odometry = 22;
    // Asks the decimation service itself, without a command. The call fills four variables, of
    // which the last is the period in frames.
    const auto period = [] {
        int index = -1, table = -1;
        std::uint32_t pattern = 0, frames = 0;
        CPipelineDecimationService::instance->GetConfigSetting(odometry, index, table, pattern,
                                                               frames);
        return frames;
    };
    const auto end = [this](std::uint16_t channel) {
        return bool(
            camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1u << channel}));
    };
    ASSERT_TRUE(camera.start(1 << front) &&
                camera.ask<CISP_CMD_CH_VIO_SET_RUN_TIME_PARAM>(front, {.frameDecimation = 5}));
    // First the camera that did not set the rate goes and returns, then the one that did set it
    // goes. The 5 must stand both times.
    EXPECT_TRUE(end(wide) && camera.start(1 << wide));
    EXPECT_EQ(period(), 5u);
    EXPECT_TRUE(end(front));
    EXPECT_EQ(period(), 5u);
}

TEST_F(Odometry, GoesWithPicturesOfTenBits) {
    // Ten bits take two bytes for each pixel, so a row of 640 pixels has a stride of 1280.
    constexpr sCIspCmdChOutputConfigSet deep = {.width = 640,
                                                .height = 480,
                                                .format = CISP_OUTPUT_FORMAT_YUV420_10,
                                                .stride = {1280, 1280},
                                                .bufferHeight = 480};
    // Here it matters only that the commands are accepted; no output is waited for.
    const auto enable = [&] {
        return bool{camera.ask<CISP_CMD_CH_VIO_SET_ENABLE>(wide, {.value = 1})};
    };
    const auto begin = [&] { return bool{camera.ask<CISP_CMD_CH_START>(wide)}; };
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_VIO_DOWN_SCALE_FACTOR_SET>(wide, {.factor = 2 << 10}));
    // Three orders of events are tried: enabled before the deep output is set and started, enabled
    // while a deep main output runs, and enabled again after the second output has become deep as
    // well.
    ASSERT_TRUE(enable() && camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET>(wide, deep));
    EXPECT_TRUE(begin());
    ASSERT_TRUE(camera.stop_channel(wide) && stream.configure(small_configuration, 640, 480) &&
                camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SET>(wide, deep) && begin());
    EXPECT_TRUE(enable());
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET>(wide, deep) && enable());
    EXPECT_TRUE(camera.stop_channel(wide));
}

TEST_F(Odometry, AListMayHaveAllOperations) {
    using namespace chip::general_process;
    // As many operations as there are slots, 256 copies of one, to show that a full list fits into
    // the record and is accepted.
    const std::vector<Operation> all(most, {key_config(640, 480, 6000, most)});
    EXPECT_TRUE(set(CISP_VIO_CONFIG_OPERATIONS, operation_list(all)));
}

TEST_F(Odometry, SpoiltListsAndSizesCostOnlyTheirFrames) {
    const std::uint32_t blob = chip::general_process::key_bytes(most), size = sections(blob, 0, 0);
    set_detail(chip::Detail::none);
    ASSERT_TRUE(start(size, 2));
    // The fixed seed makes the spoilt lists the same in each run.
    std::mt19937 random(3);
    // Takes the list by value, so the members stay whole. Up to three bytes change; about half of
    // these fall anywhere, the others at 160 + 84 * k + j with k below 7 and j below 16, for
    // example 160 + 168 + 5 = 333. The random shift makes small values frequent. One list in eight
    // is cut short, perhaps to nothing.
    const auto spoilt = [&](Bytes list) {
        for (unsigned changes = random() % 4; changes != 0; --changes)
            list[random() % 2 ? random() % list.size()
                              : (160 + random() % 7 * 84 + random() % 16) % list.size()] =
                std::byte(random() >> random() % 32);
        return random() % 8 == 0 ? Bytes(&list[0], &list[random() % list.size()]) : list;
    };
    for (unsigned round = count_from("ODOMETRY_ROUNDS", 12); round != 0; --round) {
        set(CISP_VIO_CONFIG_OPERATIONS, spoilt(operations));
        set(CISP_VIO_CONFIG_ACTIONS, spoilt(actions));
        // Shifted by a random amount, so that small sizes turn up as well as huge ones. A quarter
        // of the rounds use it for the blob, an eighth for the dump.
        const std::uint32_t other = random() >> random() % 32;
        sections(random() % 4 == 0 ? other : blob, 0, random() % 8 == 0 ? other : 0);
        // Whatever was sent, refused or not, the preview itself must go on.
        ASSERT_TRUE(stream.wait_for_pictures(1));
    }
    EXPECT_FALSE(set(CISP_VIO_CONFIG_ACTIONS, Bytes(3)));
    // Good lists and the first sizes return, and within four pictures at least one output must
    // come again: the spoilt ones may leave nothing behind.
    ASSERT_TRUE(set(CISP_VIO_CONFIG_OPERATIONS, operations) &&
                set(CISP_VIO_CONFIG_ACTIONS, actions));
    sections(blob, 0, 0);
    const std::size_t before = outputs.size();
    EXPECT_TRUE(stream.wait_for_pictures(4) && outputs.size() > before);
    // Looks at the outputs of all rounds. Their last 256 bytes lie behind the size that was lent
    // for, so a changed guard means that some list or size led to a write beyond the output.
    for (const Output& it : outputs)
        EXPECT_THAT(std::span(it.bytes).last(guard_bytes), testing::Each(guard));
    EXPECT_TRUE(stream.stop());
}

} // namespace
} // namespace camera::test
