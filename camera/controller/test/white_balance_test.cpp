// The host's commands for white balance and for the statistics, on the real filters.

#include "camera/controller/test/whole_camera.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "chip/host/camera/preview_stream.h"

#include <numeric>
#include <random>

namespace camera::test {
namespace {

// Sends the host's white balance and statistics commands as raw bytes to a camera with real
// filters, and checks the status, the answer and the gains told in the frames' metadata. SetUp
// starts the wide channel and configures a stream, which tests start themselves. The firmware
// answers in the buffer that send filled, so answer must be read before the next send replaces it.
// Tests that look at frames copy a metadata section out of the picture callback, and the last one
// mixes random payloads with streaming.
struct ColourCommands : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        ASSERT_TRUE(camera.start(1 << wide));
        ASSERT_TRUE(stream.configure(0, 1056, 756));
    }
    /// The payload's bytes, whatever the list of commands takes them for.
    eCIspCmdStatus send(std::uint16_t id, std::vector<std::uint8_t> payload, std::size_t room = 0) {
        const sCIspControllerCmdHdrCh header = {.id = id, .dest = {wide}};
        // The buffer has room for the longer of question and answer, but the length told to the
        // camera covers the question alone. A test can thus ask with nothing and still read
        // thousands of bytes back.
        reply.assign(sizeof(header) + std::max(payload.size(), room), std::byte{});
        std::memcpy(reply.data(), &header, sizeof(header));
        std::ranges::copy(std::as_bytes(std::span(payload)), reply.begin() + sizeof(header));
        // When no answer comes at all the status becomes 99, which keeps the result a plain status
        // that tests can compare and print.
        return camera.ask(reply, sizeof(header) + payload.size()).value_or(eCIspCmdStatus{99});
    }
    template <typename T>
    T answer(std::size_t offset) const {
        // The bytes are copied, as an offset needn't be aligned for T. Offsets count from the end
        // of the header, and the value must end within the payload or the room that send was
        // given.
        T value;
        std::memcpy(&value, &reply[sizeof(sCIspControllerCmdHdrCh) + offset], sizeof(value));
        return value;
    }
    template <typename T>
    static std::vector<std::uint8_t> values(std::initializer_list<T> list, std::size_t size = 0) {
        // The size is a minimum in bytes, filled up with zeros: a single word with a size of 40
        // gives that word and nine zero ones.
        std::vector<std::uint8_t> bytes(std::max(list.size() * sizeof(T), size));
        std::ranges::copy(std::as_bytes(std::span(list)),
                          reinterpret_cast<std::byte*>(bytes.data()));
        return bytes;
    }
    // These are pointers to functions, which don't carry default arguments. Callers therefore have
    // to write the size, even when it is 0.
    static constexpr auto words = values<std::uint32_t>;
    static constexpr auto halves = values<std::uint16_t>;

    chip::PreviewStream stream{camera, wide};
    std::vector<std::byte> reply;
};

TEST_F(ColourCommands, ValuesAndCountsAreHeldAgainstTheirLimitsAndTheCommandsLength) {
    // Lengths follow from the count in the first word. For 0x8307 that is 4 + 2 * 1026 bytes, and
    // one byte less fails. Seven entries fail at their full length, so there is a limit on the
    // count as well. For 0x8309, 30 words fit in 4 + 30 * 4 = 124 bytes, while 31 are refused
    // although all 128 are there.
    const struct {
        std::uint16_t id;
        // A count can also be so large that its length wraps: 0x40000001 words are 4 bytes in
        // 32-bit arithmetic, which would seem to fit in 124. Windows are held to an edge of 1000,
        // so one that starts at 1 and is 1000 wide is refused.
        std::vector<std::uint8_t> payload;
        eCIspCmdStatus status;
    } cases[] = {
        {0x0307, words({0}, 0), done},
        {0x0307, words({9}, 40), failed},
        {0x0307, words({2, 1}, 0), failed},
        {0x8305, {0}, failed},
        {0x8305, {5}, failed},
        {0x831D, {3}, failed},
        {0x8307, words({2}, 4 + 2 * 1026), done},
        {0x8307, words({2}, 4 + 2 * 1026 - 1), failed},
        {0x8307, words({7}, 4 + 7 * 1026), failed},
        {0x8309, words({30}, 124), done},
        {0x8309, words({31}, 128), failed},
        {0x8309, words({0x40000001}, 124), failed},
        {0x8322, words({7}, 32), failed},
        {0x830A, words({9}, 58), failed},
        {0x8311, words({6}, 52), done},
        {0x8311, words({7}, 60), failed},
        {0x8312, halves({0, 0, 0}, 0), failed},
        {0x831A, words({0}, 4 + 848), done},
        {0x831A, words({106}, 4 + 847), failed},
        {0x831F, words({0, 0, 0, 0, 0, 0, 5}, 76), failed},
        {0x8303, halves({4, 0, 0, 0, 10, 10}, 0), failed},
        {0x8303, halves({0, 0, 1, 0, 1000, 10}, 0), failed},
        {0xC001, halves({17, 16, 0, 0, 1000, 1000}, 0), failed},
        {0xC001, halves({16, 0, 0, 0, 1000, 1000}, 0), failed},
        {0xC005, words({}, 60), failed},
        {0xC010, words({1, 2}, 24), failed},
        {0xC012, words({10}, 0), failed},
    };
    for (const auto& [id, payload, status] : cases)
        EXPECT_EQ(send(id, payload), status)
            << std::hex << id << ", " << std::dec << payload.size();
    EXPECT_EQ(send(0x0304, {}, 3), failed);
    // The same question is answered further down, once a stream has run.
    EXPECT_EQ(send(0xC00C, {}, 16384), failed) << "no frames come";
}

TEST_F(ColourCommands, WhatIsSetComesBackInItsPlace) {
    // The getter's number follows that of its setter, as in 0x8305 and 0x8306.
    for (const std::uint16_t set : {0x8305, 0x830F, 0x831D}) {
        EXPECT_EQ(send(set, {1}), done);
        EXPECT_EQ(send(set + 1, {}, 4), done);
        EXPECT_EQ(answer<std::uint8_t>(0), 1) << std::hex << set;
    }
    EXPECT_EQ(send(0x0313, {}, 8), done);
    EXPECT_EQ(std::pair(answer<int>(0), answer<int>(4)), std::pair(2500, 6500));
    // The first word isn't part of what comes back, so the answer starts with the 11.
    EXPECT_EQ(send(0x030C, words({1, 11, 12, 13}, 0)), done);
    EXPECT_EQ(send(0x030D, {}, 12), done);
    EXPECT_EQ(std::pair(answer<int>(0), answer<int>(8)), std::pair(11, 13));
    // Green's row of a matrix to XYZ has its largest entry in the middle.
    EXPECT_EQ(send(0x831B, {}, 80), done);
    EXPECT_EQ(std::pair(answer<int>(0), answer<int>(4)), std::pair(2800, 6500));
    EXPECT_GT(answer<int>(44 + 16), std::max(answer<int>(44 + 12), answer<int>(44 + 20)));

    // The window is set at index 1 and read by the same index. Its four values start at byte 4 of
    // the answer, and may be off by up to 3.
    EXPECT_EQ(send(0x8303, halves({1, 0, 250, 100, 500, 300}, 0)), done);
    EXPECT_EQ(send(0x8302, words({1}, 0), 12), done);
    // The exchange hands out the old offset and moves on by two bytes, so the values are read at
    // 4, 6, 8 and 10.
    for (int offset = 4; const int expected : {250, 100, 500, 300})
        EXPECT_NEAR(answer<std::uint16_t>(std::exchange(offset, offset + 2)), expected, 3);

    EXPECT_EQ(send(0xC006, {}, 60), done);
    auto csc = answer<std::array<std::uint8_t, 60>>(0);
    EXPECT_EQ(answer<std::int16_t>(8), 2994);
    // Adding to the low byte is enough: 2994 is 0x0BB2, so nothing carries and the value becomes
    // 2995. The other bytes go back as they were read, since the command takes the whole block.
    ++csc[8];
    EXPECT_EQ(send(0xC005, {csc.begin(), csc.end()}), done);
    EXPECT_EQ(send(0xC006, {}, 60), done);
    EXPECT_EQ(answer<std::int16_t>(8), 2995);

    // Three leading values select the place and nine follow. The answer repeats all twelve, so the
    // first of the nine is at byte 6 and the last at byte 22.
    EXPECT_EQ(send(0xC010, halves({1, 0, 1, 1, 2, 3, 4, 5, 6, 7, 8, 9}, 0)), done);
    EXPECT_EQ(send(0xC011, halves({1, 0, 1}, 0), 24), done);
    EXPECT_EQ(std::pair(answer<short>(6), answer<short>(22)), std::pair(short{1}, short{9}));
    EXPECT_EQ(send(0xC00F, words({6}, 0), 16), done);
    EXPECT_THAT((answer<std::array<std::uint16_t, 5>>(4)),
                testing::ElementsAre(2, 2, 1, 2112, 1512));
}

TEST_F(ColourCommands, ATapBalancesOnItsWindowAndManualGainsReachTheFrames) {
    // Red fills the view, but for a grey strip on the left.
    system.board.scene().surfaces = {{.colour = {0.3f, 0.1f, 0.1f}},
                                     {.area = {-100, -100, 0, 100}, .colour = chip::grey(0.18f)}};
    system.board.scene().light.lux = 4000;
    sCIspMetaDataSharedAWB awb = {};
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        // The section is copied, as the block looks into the bytes of this one picture.
        awb = *block.section<sCIspMetaDataSharedAWB>();
    };
    // The red gain that makes grey neutral under the scene's light, with 4096 as one: if the
    // sensor saw red at half strength, it would be 8192.
    const float grey = 4096 / chip::sensor_white(system.board.scene().light.kelvin).r;
    ASSERT_TRUE(stream.start() && stream.wait_for_pictures(6));
    // With red all over the view, the automatic balance takes it for the light and turns red down,
    // well below what grey needs.
    EXPECT_LT(awb.wbGain[0], grey * 0.85);
    // The window spans 350 to 450 across, just left of the middle and so on the grey strip. It is
    // set before the scheme that uses it is chosen.
    EXPECT_EQ(send(0x8303, halves({0, 0, 350, 400, 100, 200}, 0)), done);
    EXPECT_EQ(send(0x8305, {AWB_SCHEME_TAP_TO_WB}), done);
    ASSERT_TRUE(stream.wait_for_pictures(20));
    EXPECT_NEAR(awb.wbGain[0], grey, grey * 0.08);

    EXPECT_EQ(send(0xC00C, {}, 16384), done);
    // The 4096 words fill the 16384 bytes asked for.
    const auto histogram = answer<std::array<std::uint32_t, 4096>>(0);
    EXPECT_GT(std::accumulate(histogram.begin(), histogram.end(), 0u), 10000u);

    // This holds the automatic balance, so that the gains sent next stay in the frames instead of
    // being replaced by its results.
    EXPECT_EQ(send(0x030F, {}), done);
    EXPECT_EQ(send(0x0312, words({0x2000, 0x1000, 0x3000, 0}, 0)), done);
    ASSERT_TRUE(stream.wait_for_pictures(6));
    EXPECT_THAT(awb.wbGain, testing::ElementsAre(0x2000, 0x1000, 0x3000));
    EXPECT_EQ(send(0x0301, {}), done);
    // The command is accepted even after 0x0301, but its red of 0x3000 must not reach the frames,
    // which keep the earlier 0x2000.
    EXPECT_EQ(send(0x0312, words({0x3000, 0x1000, 0x3000, 0}, 0)), done);
    ASSERT_TRUE(stream.wait_for_pictures(6) && stream.stop());
    EXPECT_EQ(awb.wbGain[0], 0x2000) << "stopped, it has no results";
}

TEST_F(ColourCommands, AHoldEndsWithTheNextStart) {
    sCIspMetaDataSharedAWB awb = {};
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        awb = *block.section<sCIspMetaDataSharedAWB>();
    };
    ASSERT_TRUE(stream.start() && stream.wait_for_pictures(2));
    EXPECT_EQ(send(0x030F, {}), done);
    EXPECT_EQ(send(0x0312, words({0x1000, 0x1000, 0x4000, 0}, 0)), done);
    ASSERT_TRUE(stream.wait_for_pictures(6));
    EXPECT_THAT(awb.wbGain, testing::ElementsAre(0x1000, 0x1000, 0x4000));
    // No command releases the hold: stopping, configuring and starting must do it. Blue was held
    // at 0x4000, so a gain below 0x3000 shows that the automatic balance is at work again.
    ASSERT_TRUE(stream.stop() && stream.configure(small_configuration, 1056, 756) &&
                stream.start() && stream.wait_for_pictures(20) && stream.stop());
    EXPECT_LT(awb.wbGain[2], 0x3000u);
}

struct ColoursOfAModuleThatNobodyHasMeasured : ColourCommands {
    // The module is fitted in the constructor because SetUp, which runs after it, already starts
    // the camera.
    ColoursOfAModuleThatNobodyHasMeasured() { system.cameras.fit(wide, chip::imx414); }
};

TEST_F(ColoursOfAModuleThatNobodyHasMeasured, AreCorrectedWhileTheHostSaysHow) {
    constexpr sCIspColorCalRatios ideal = {8000, 8000, 8000, 8000},
                                  measured = {8800, 7200, 8400, 7600};
    std::vector<double> told;
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto& input = *block.section<sCIspMetaDataSharedInput>();
        told.assign(std::begin(input.colorCal), std::end(input.colorCal));
    };
    // Every run configures the stream anew and stops it, so the ratios left in told are those of
    // the latest settings.
    const auto run = [&] {
        return stream.configure(0, 1056, 756) && stream.start() && stream.wait_for_pictures(6) &&
               stream.stop();
    };
    ASSERT_TRUE(run());
    const std::vector before = told;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_COLOR_CAL_IDEAL_SET>(wide, {.ratios = ideal}));
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_COLOR_CAL_ABS_OVERRIDE>(wide, {.ratios = measured, .enable = 1}));
    ASSERT_TRUE(run());
    // Each part is the measured ratio over the ideal one, with 0x4000 as one: 8800 / 8000 = 1.1
    // gives 18022.4. The tolerance of 2 leaves room for whole numbers.
    const auto parts = {1.1 * 0x4000, 0.9 * 0x4000, 1.05 * 0x4000, 0.95 * 0x4000};
    EXPECT_THAT(told, testing::Pointwise(testing::DoubleNear(2), parts));

    // Without the override the frames must tell exactly what they told at first, even though the
    // ideal ratios are still set.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_COLOR_CAL_ABS_OVERRIDE>(wide, {.enable = 0}) && run());
    EXPECT_EQ(told, before);
}

TEST_F(ColourCommands, RandomPayloadsStopNeitherTheFirmwareNorItsFrames) {
    // The seed is 1 unless the environment gives another, so a run can be repeated with the same
    // payloads.
    std::mt19937 random(count_from("CAMERA_SEED", 1));
    const auto ask_all = [&] {
        for (const wire::CommandRow& row : wire::commands) {
            // The upper byte of a command's number is its block, and three blocks are tried here,
            // without the two shading commands.
            const unsigned block = row.id >> 8;
            const bool shading = row.id == 0xC003 || row.id == 0xC01B;
            if ((block != 0x03 && block != 0x83 && block != 0xC0) || shading) continue;
            // Small values get past the checks, and large ones try them.
            std::vector<std::uint8_t> payload(row.size - sizeof(sCIspControllerCmdHdrCh));
            // Kind 0 is random throughout. Kind 1 has a first word from 0 to 7, likely to pass as
            // a count or index, and random bytes behind it. Kinds 2 and 3 make small 16-bit and
            // 32-bit values, by leaving the higher bytes zero.
            const unsigned kind = random() % 4;
            for (std::size_t i = 0; i < payload.size(); ++i)
                payload[i] = kind == 0                      ? random()
                             : kind == 1 && i >= 4          ? random()
                             : i % (kind == 2 ? 2 : 4) == 0 ? random() % (i < 4 ? 8 : 256)
                                                            : 0;
            // A refusal is a fine answer to a random payload, so the bound is on the status as a
            // whole. A command that gets no answer comes back as 99.
            ASSERT_LE(send(row.id, payload), not_now) << row.name;
        }
    };
    for (unsigned round = count_from("CAMERA_ROUNDS", 1); round != 0; --round) {
        // The first batch goes out before the stream starts, so that its settings meet the start,
        // and the later ones while frames are flowing.
        ask_all();
        ASSERT_TRUE(stream.set_output(stream.preview, 1056, 756) && stream.start() &&
                    stream.wait_for_pictures(1));
        for (int pass = 0; pass < 3; ++pass) {
            ask_all();
            send(0x0300, {});
            ASSERT_TRUE(stream.wait_for_pictures(2));
        }
        ASSERT_TRUE(stream.stop());
    }
}

} // namespace
} // namespace camera::test
