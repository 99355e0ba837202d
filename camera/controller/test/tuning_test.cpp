// The host's knobs, and what it sets by hand: as bytes, and in the picture.

#include "camera/common/services/CNoiseModel.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/records/host/sections.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"

namespace camera::test {
namespace {

// Sends host commands to a whole simulated camera and checks what they do, in the replies and in
// the pictures and buffers that its stream delivers. SetUp starts the wide channel and configures
// a preview, whose callback keeps the latest picture's mean colour in a member. Raw payloads go
// out through send, on which by_hand builds to upload a table and then put its block in manual
// mode. Tests set their knobs, start the stream if they need pictures, and read the mean or count
// deliveries. A test that replaces on_picture gets no further means.
struct Tuning : WholeCamera {
    using Bytes = std::vector<std::uint8_t>;
    using Picture = chip::PreviewStream::Picture;
    static constexpr std::uint32_t width = 1008, height = 756;

    void SetUp() override {
        WholeCamera::SetUp();
        // The channels are passed as a mask, so the wide one is a shifted bit. The camera has to
        // run before the stream can send it a configuration.
        ASSERT_TRUE(camera.start(1 << wide) &&
                    stream.configure(small_configuration, width, height));
        stream.on_picture = [this](const Picture& it) {
            mean = {};
            // The samples lie on a 10 by 10 grid, from (50, 40) to (950, 715), which is inside the
            // 1008 by 756 picture. Adding a hundredth of each gives the mean without a division at
            // the end. Another picture size needs other steps.
            for (std::uint32_t y = 0; y < 10; ++y)
                for (std::uint32_t x = 0; x < 10; ++x)
                    for (std::size_t c = 0; c < 3; ++c)
                        mean[c] += it.rgb(50 + 100 * x, 40 + 75 * y)[c] / 100.0;
        };
    }

    /// Answers the payload, or nothing for a refusal.
    std::optional<Bytes> send(std::uint16_t id, Bytes payload) {
        // Three words go before the payload: a zero, the command and the channel. They are copied
        // in as bytes, so their order here is the order the firmware reads.
        const std::uint32_t header[] = {0, id, wide};
        const auto* const first = reinterpret_cast<const std::uint8_t*>(header);
        payload.insert(payload.begin(), first, first + sizeof(header));
        // The length sent is taken before the buffer grows. The 128 zero bytes behind it are room
        // for an answer longer than the question, and aren't part of the command. They stay in the
        // returned bytes, so a caller must cut the answer to size before comparing it, and an
        // accepted command without an answer still gives a value.
        const std::size_t sent = payload.size();
        payload.resize(sent + 128);
        if (camera.ask(std::as_writable_bytes(std::span(payload)), sent) != done) return {};
        return Bytes(payload.begin() + sizeof(header), payload.end());
    }
    // The payload is the type in byte 0, three zero bytes, and the 16-bit values from byte 4. The
    // block is switched to manual only once its table has been accepted, so false can mean that
    // either step was refused. The list needs at least one value, since the copy addresses the
    // byte at 4.
    bool by_hand(eCIspManualControlType type, const std::vector<std::uint16_t>& values) {
        Bytes payload(4 + 2 * values.size());
        payload[0] = static_cast<std::uint8_t>(type);
        std::memcpy(&payload[4], values.data(), 2 * values.size());
        return send(CISP_CMD_CH_ISP_MANUAL_CONTROL_CONFIG, payload) &&
               camera.ask<CISP_CMD_CH_ISP_MANUAL_CONTROL_ENABLE>(wide,
                                                                 {{}, type, CONTROL_MODE_MANUAL});
    }
    // Gives a straight line from 0 to end, rounded down: with 257 points and an end of 65535,
    // point 128 is 128 * 65535 / 256 = 32767 and the last one is exactly 65535. It takes at least
    // two points, as one would divide by zero.
    static std::vector<std::uint16_t> line_to(unsigned end, unsigned points = 257) {
        std::vector<std::uint16_t> curve;
        for (unsigned i = 0; i < points; ++i)
            curve.push_back(static_cast<std::uint16_t>(i * end / (points - 1)));
        return curve;
    }
    /// How many pictures come of the colour block's own output, and of the preview.
    std::pair<unsigned, unsigned> unscaled_and_scaled(std::size_t last_byte) {
        // The listener isn't taken away when this returns. It therefore holds last_byte by value
        // and counts in a member, where a late delivery does no harm, and the counts are cleared
        // before it is installed.
        count = {};
        camera.listen(wide, [this, last_byte](const chip::CameraHost::Delivery& it) {
            if (!it.pin) return; // the firmware has had no use for it
            const auto picture = it.of(CISP_POOL_YCC);
            // A byte other than zero at the picture's end shows that the frame was written down to
            // there, and not just that a buffer came back. The test for an empty picture has to
            // come first, as it guards the index.
            count.first += !picture.empty() && picture[last_byte] != std::byte{};
            count.second += !it.of(CISP_POOL_RENDERED).empty();
        });
        pass(150);
        return count;
    }
    /// One frame may be on its way already.
    std::array<double, 3> next_mean() {
        EXPECT_TRUE(stream.wait_for_pictures(2));
        return mean;
    }

    chip::PreviewStream stream{camera, wide};
    std::array<double, 3> mean = {};
    std::pair<unsigned, unsigned> count;
};

} // namespace

TEST_F(Tuning, WhatIsSetComesBackAndWhatIsOutOfRangeChangesNothing) {
    // The list is 32 bytes long, with a few values far apart, so that an answer cut short or
    // shifted doesn't compare equal.
    Bytes lux = {4, 0, 2, 0, 10, 0, 20, 0}, long_lux, gains = {1, 0, 0, 2};
    lux.resize(32), gains.resize(28);
    lux[0x14] = 70, lux[0x1C] = 3, lux[0x1E] = 5, gains[18] = 90;
    // This differs from the accepted list in byte 2 alone, 9 instead of 2, so that value must be
    // the reason for the refusal.
    long_lux = lux, long_lux[2] = 9;
    Bytes bands(19);
    // The answer to this one has another layout than the command: the 7 and 9 set in bytes 8 and 9
    // come back in bytes 9 and 10, between places that read 128. That is why its row spells out an
    // answer.
    bands[8] = 7, bands[9] = 9, bands[16] = 1;
    // A row that names no refused payload sends an empty one, which has to be refused for its
    // length. The question is what the getter needs to be told, such as which entry is meant, and
    // an empty answer means that the value itself is expected back.
    const struct {
        std::uint16_t set, get;
        Bytes value, refused = {}, question = {}, answer = {};
    } knobs[] = {
        {0x0A07, 0x0A08, {10}, {11}},
        {0x0A09, 0x0A0A, {1, 0, 0, 0, 200}, {3, 0, 0, 0, 1}, {1, 0, 0, 0}},
        {0x0A0B, 0x0A0C, {33}},
        {0x0A15, 0x0A16, lux, long_lux, {4, 0}},
        {0x0A17, 0x0A18, {0, 0, 0, 0}, {0, 0, 2, 0}},
        {0x0A34, 0x0A35, gains, Bytes(28)},
        {0x0A3B, 0x0A3C, bands, Bytes(19, 3), {}, {0, 0, 0, 0, 0, 128, 128, 128, 128, 7, 9, 128}},
        {0x0A3D, 0x0A3E, {2, 0, 0, 0, 44}, {3, 0, 0, 0, 1}, {2, 0, 0, 0}},
        {0x0A40, 0x0A41, {0, 0, 0, 0, 55}, {9, 0, 0, 0, 1}, {0, 0, 0, 0}},
        {0xC402, 0xC403, {66}},
    };
    // The order matters: the good value first, then the bad one, then the getter. What is read
    // back thus shows that the refusal left the setting as it was.
    for (const auto& it : knobs) {
        SCOPED_TRACE(wire::find(it.set)->name);
        EXPECT_TRUE(send(it.set, it.value));
        EXPECT_FALSE(send(it.set, it.refused));
        const Bytes& expected = it.answer.empty() ? it.value : it.answer;
        Bytes answer = send(it.get, it.question).value_or(Bytes());
        // The answer carries the spare room of send at its end, so it is cut to the length that
        // the row expects.
        answer.resize(expected.size());
        EXPECT_EQ(answer, expected);
    }

    Bytes brackets(1100), radial(516);
    brackets[0] = 22, radial[0] = 6;
    // These are checked for the refusal alone, with nothing read back.
    const std::pair<std::uint16_t, Bytes> refused[] = {{0x0158, {0, 0, 0, 0, 3, 0, 0, 0}},
                                                       {0x0159, {0, 0, 0, 0, 1, 0}},
                                                       {0x0A13, {3, 0, 0, 0}},
                                                       {0x0A14, {5, 0, 0, 0}},
                                                       {0x0A24, {5, 0}},
                                                       {0x0A3F, brackets},
                                                       {0x0B0A, {3, 0, 0}},
                                                       {0x0B12, {2, 0, 0, 0, 1}},
                                                       {0x8001, {16, 0, 0, 0}},
                                                       {0x8100, {2, 0, 0, 0}},
                                                       {0xC113, {}},
                                                       {0xC404, radial},
                                                       {0xC504, {0, 0, 1, 0, 1}},
                                                       {0xC50C, {2}}};
    for (const auto& [id, payload] : refused)
        EXPECT_FALSE(send(id, payload)) << wire::find(id)->name;
}

TEST_F(Tuning, TwiceTheRedGainGivesTwiceTheRedUnderAStraightCurve) {
    // These three make the picture's values proportional to the gains: a straight tone curve, a
    // matrix with 4096, which is one, on its diagonal so that no colour leaks into another, and
    // equal gains. With a bent curve twice the gain wouldn't give twice the value.
    ASSERT_TRUE(by_hand(CISP_MANUAL_CONTROL_GTC, line_to(65535)) &&
                by_hand(CISP_MANUAL_CONTROL_CCM, {4096, 0, 0, 0, 4096, 0, 0, 0, 4096}) &&
                by_hand(CISP_MANUAL_CONTROL_WB, {4096, 4096, 4096}) && stream.start());
    const auto before = next_mean();
    // Red must be well above black, or the ratios below would mean little.
    ASSERT_GT(before[0], 5);
    ASSERT_TRUE(by_hand(CISP_MANUAL_CONTROL_WB, {8192, 4096, 4096}));
    const auto after = next_mean();
    // Red is compared as a ratio to green, so that a change of the whole picture's brightness
    // cancels out. If red to green was 0.75 before, it has to be within 0.08 of 1.5 now.
    EXPECT_NEAR(after[0] / after[1], 2 * before[0] / before[1], 0.08);

    // A line that ends at 0 is 0 everywhere, so the means are exactly 0 whatever the scene and the
    // gains are.
    ASSERT_TRUE(by_hand(CISP_MANUAL_CONTROL_GTC, line_to(0)));
    EXPECT_THAT(next_mean(), testing::Each(0));
}

TEST_F(Tuning, AGridOfToneCurvesByHandReplacesTheFilters) {
    // Builds the values that follow the type: a zero, the stride in bytes, then lines of 11 curves
    // with 33 points each. Those take 363 values, or 726 bytes, so a shorter stride can't hold a
    // line and its curves are left at zero. Halving the stride turns bytes into values: with a
    // stride of 768, cell 12 is the second curve of the second line and starts at 2 + 384 + 33 =
    // 419.
    const auto grid = [](std::uint16_t stride, unsigned end) {
        std::vector<std::uint16_t> values = {0, stride};
        values.resize(2 + MANUAL_LTM_LINES * stride / 2);
        for (std::size_t cell = 0; cell < 11 * MANUAL_LTM_LINES && stride >= 726; ++cell)
            std::ranges::copy(line_to(end, 33),
                              &values[2 + cell / 11 * stride / 2 + cell % 11 * 33]);
        return values;
    };
    ASSERT_TRUE(chip::start_shading_and_tones(camera, wide) &&
                stream.configure(small_configuration, width, height));
    ASSERT_TRUE(stream.start() && stream.wait_for_pictures(4));
    // A stride of 724 is one value short of a line. The one of 3926 has room enough and is refused
    // too, while the 3904 further down is taken.
    EXPECT_FALSE(by_hand(CISP_MANUAL_CONTROL_LTM, grid(724, 0)));
    EXPECT_FALSE(by_hand(CISP_MANUAL_CONTROL_LTM, grid(3926, 0)));
    ASSERT_TRUE(by_hand(CISP_MANUAL_CONTROL_LTM, grid(768, 65535)));
    const double bright = next_mean()[1];
    // Two things change at once: the curves end at 4000 instead of 65535, about a sixteenth, and
    // the lines lie much further apart. The bound of a half leaves wide room for whatever else
    // shapes the brightness.
    ASSERT_TRUE(by_hand(CISP_MANUAL_CONTROL_LTM, grid(3904, 4000)));
    EXPECT_LT(next_mean()[1], bright / 2);
}

TEST_F(Tuning, TheNoiseFiltersStartAndStopWhilePicturesKeepTheirColours) {
    ASSERT_TRUE(stream.start());
    const auto plain = next_mean();
    const std::pair<std::uint16_t, Bytes> commands[] = {{0xC100, {}},
                                                        {0xC113, {}},
                                                        {0x0A2D, {99}},
                                                        {0x0A2F, {}},
                                                        {0xC111, {1, 0, 0, 0, 0, 0, 0, 0}},
                                                        {0xC112, {}},
                                                        {0xC401, {}},
                                                        {0x0A3A, {0, 0, 0, 0, 1, 0, 0, 0, 1}},
                                                        {0xC101, {}},
                                                        {0xC50E, {}}};
    // The commands go to a running stream one after the other, and what each of them sets stays in
    // force for those that follow. The comparison is with the mean from before the first, so a
    // slow drift over the list is noticed as well.
    for (const auto& [id, payload] : commands) {
        SCOPED_TRACE(wire::find(id)->name);
        ASSERT_TRUE(send(id, payload) && stream.wait_for_pictures(1));
        EXPECT_NEAR(mean[0] / mean[1], plain[0] / plain[1], 0.3);
    }
    // The 99 was set by 0x0A2D early in the list, so this also shows that the later commands left
    // it alone.
    EXPECT_EQ(send(0x0A2E, {}).value().front(), 99);
    EXPECT_TRUE(stream.stop());
    // The log is read after the stop, so that it includes what stopping writes.
    EXPECT_EQ(log.find("ERR"), log.npos);
}

TEST_F(Tuning, TheNoiseFiltersOfABinnedStreamHaveTheModelThatItsFramesTell) {
    // The first noise model mode that a binned stream prefers. Until it has been set, such a
    // stream uses mode 0.
    constexpr std::size_t averaged = 4;
    std::uint32_t told = 0, mode = 0;
    // This takes the place of the fixture's callback, and reads the model from the metadata that
    // comes with the picture.
    stream.on_picture = [&](const Picture& it) {
        const HostBlock block(it.metadata.data(), it.metadata.size());
        told = block.section<sCIspMetaDataSharedInput>()->characterization[0];
    };
    // The first pass sets modes 0 to 3, and the stream tells 100, the word of mode 0. The second
    // goes on from mode 4, as the counter is declared outside the loop, and the stream then tells
    // 100 + 4 = 104.
    for (const std::size_t modes : {averaged, CISP_CAMERA_CONFIG_MODE_TOTAL}) {
        for (; mode < modes; ++mode)
            ASSERT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_SENSOR_NOISE_MODEL_SET>(
                wide, {.mode = mode, .words = {100 + mode}}));
        ASSERT_TRUE(stream.configure(binned, 528, 378) && stream.start() &&
                    stream.wait_for_pictures(1) && stream.stop());
        EXPECT_EQ(told, modes > averaged ? 100 + averaged : 100) << "the plain one";
        // The model the frames tell must be the one that the firmware's own lookup gives for this
        // channel.
        EXPECT_EQ(CNoiseModel::instance->SensorNoiseModelGet(wide)->words[0], told);
    }
}

TEST_F(Tuning, TheColourBlocksOutputDeliversUntilItIsSwitchedOff) {
    // The last visible pixel of the first plane: 1024 * 755 + 1007 = 774127. The 16 bytes behind
    // it in the line are padding and say nothing about the picture.
    constexpr std::uint32_t stride = 1024, last = stride * (height - 1) + width - 1;
    const auto crop = [&](const sCIspRect& to) {
        return bool{camera.ask<CISP_CMD_CH_YCC_DMAOUT_CROP_SET>(wide, {.value = to})};
    };
    ASSERT_TRUE(crop({128, 64, width, height}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
        wide, {.width = width, .height = height, .stride = {stride, stride}}));
    // The second plane has half the size of the first, since its colour has half as many lines.
    // The buffers are lent before the start, so that the first frames can find them.
    ASSERT_TRUE(camera.lend(wide, CISP_POOL_YCC, 4, {stride * height, stride * height / 2}) &&
                stream.start());
    const auto [unscaled, scaled] = unscaled_and_scaled(last);
    // With one preview or none, the comparison below could hold without a single picture from the
    // colour block.
    EXPECT_GT(scaled, 1u);
    EXPECT_EQ(unscaled, scaled - 1) << "the flow leaves it out of frame 0";

    // A picture that its buffers can't hold costs the host no preview.
    for (const bool fits : {false, true}) {
        // The crop changes while the stream runs. The one that is too large, 2016 by 1512, comes
        // first, so the second pass also proves that the output recovers from it.
        ASSERT_TRUE(
            crop(fits ? sCIspRect{0, 0, width, height} : sCIspRect{0, 0, 2 * width, 2 * height}));
        // Frames made with the earlier crop get time to drain before the count begins, as
        // otherwise they would be counted for the new one.
        pass(100);
        const auto later = unscaled_and_scaled(last);
        EXPECT_EQ(later.first, fits ? later.second : 0);
        EXPECT_GT(later.second, 0u);
    }

    ASSERT_TRUE(camera.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {{}, CISP_OUTPUT_YCC, 0}));
    pass(1);
    const auto off = unscaled_and_scaled(last);
    EXPECT_EQ(off.first, 0u);
    EXPECT_GT(off.second, 0u);
    EXPECT_TRUE(stream.stop());
}

TEST_F(Tuning, TheColourBlocksOutputFollowsTheFrontEndsSizeInItsFormat) {
    // A line of 2048 bytes holds 1008 samples even at two bytes each, which is 2016, so one stride
    // serves both formats.
    constexpr std::uint32_t stride = 2048, bytes = stride * height;
    for (const auto format : {CISP_OUTPUT_FORMAT_YUV422_2PLANE, CISP_OUTPUT_FORMAT_YUV422_10}) {
        SCOPED_TRACE(format);
        // The output is configured for half the height, and the front end's size, sent after it,
        // has the full one. The byte checked below is in the last of 756 lines, which stays zero
        // if the output keeps to its own 378. Both planes are equally large, as 4:2:2 has colour
        // on every line.
        ASSERT_TRUE(stream.configure(small_configuration, width, height) &&
                    camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
                        wide, {.width = width,
                               .height = height / 2,
                               .format = format,
                               .stride = {stride, stride, stride}}) &&
                    camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, width, height}) &&
                    camera.lend(wide, CISP_POOL_YCC, 4, {bytes, bytes}) && stream.start());
        // An even byte, as the high ones of 10 bits may be 0.
        EXPECT_GT(unscaled_and_scaled(bytes - stride + width - 2).first, 0u);
        EXPECT_TRUE(stream.stop());
    }
}

TEST_F(Tuning, TheColourBlocksOutputsTakeAnotherFormatUnlessBuffersAreLent) {
    constexpr std::uint32_t stride = 2048;
    const sCIspCmdChOutputConfigSet planes = {
        .width = width, .height = height, .stride = {stride, stride}};
    sCIspCmdChOutputConfigSet packed = planes, compressed = planes;
    packed.format = CISP_OUTPUT_FORMAT_YUV422;
    compressed.compress = 1;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(wide, planes));
    // The rule has to hold for a fresh output and also for one that has streamed and been switched
    // on again, so the second pass goes through both before it lends.
    for (const bool switchedOnAgain : {false, true}) {
        ASSERT_TRUE(!switchedOnAgain ||
                    (stream.start() && stream.stop() &&
                     camera.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {{}, CISP_OUTPUT_YCC, 1})));
        ASSERT_TRUE(camera.lend(wide, CISP_POOL_YCC, 1, {stride * height, stride * height / 2}));
        for (const auto& other : {packed, compressed})
            EXPECT_FALSE(camera.ask<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CONFIG_SET>(wide, other))
                << switchedOnAgain;
        // Returning the buffers ends the restriction, without which the next pass and the change
        // of format after the loop would fail.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_BUFFER_RETURN>(wide));
    }
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CONFIG_SET>(wide, packed));
    // At this point the capture output is packed and the other one still has planes. The last step
    // gives both the same format.
    EXPECT_FALSE(camera.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {{}, CISP_OUTPUT_YCC, 1}))
        << "its buffers would be too small";
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(wide, packed));
}

/// The pyramid is made of what it writes.
TEST_F(Tuning, TheSecondOutputMayBeInTwoPlanesOrGrey) {
    constexpr std::uint32_t stride = 2048, bytes = stride * height;
    for (const auto format : {CISP_OUTPUT_FORMAT_YUV422_2PLANE, CISP_OUTPUT_FORMAT_Y_ONLY}) {
        SCOPED_TRACE(format);
        ASSERT_TRUE(stream.configure(small_configuration, width, height) &&
                    camera.ask<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET>(
                        wide, {.width = width,
                               .height = height,
                               .format = format,
                               .stride = {stride, stride, stride},
                               .bufferHeight = height}));
        // A grey picture has no colour plane, so its buffers consist of one part instead of two.
        ASSERT_TRUE(format == CISP_OUTPUT_FORMAT_Y_ONLY
                        ? camera.lend(wide, CISP_POOL_RENDERED_SCL1, 4, {bytes})
                        : camera.lend(wide, CISP_POOL_RENDERED_SCL1, 4, {bytes, bytes}));
        EXPECT_TRUE(stream.start() && stream.wait_for_pictures(3, stream.second) && stream.stop());
    }
    // The log has gathered the lines of both formats, so one look after the loop covers them.
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("doesn't fit")));
}

/// The still of an earlier configuration's scaler would take its place.
TEST_F(Tuning, TheColourBlockMakesTheStillsOfANewConfiguration) {
    constexpr std::uint32_t unscaled_stills = 19, stride = 1024;
    ASSERT_TRUE(stream.set_output(stream.still, width, height) &&
                stream.configure(small_configuration, width, height));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CROP_SET>(
        wide, {.value = {128, 64, width, height}}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CONFIG_SET>(
        wide, {.width = width, .height = height, .stride = {stride, stride}}));
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(wide, {.depth = 1, .frameSelectionType = 2}));
    // The size of the metadata buffers is asked for after the outputs are set, and the stream
    // starts only when both pools have their buffers.
    const auto info = camera.ask<CISP_CMD_CH_INFO_GET>(wide);
    ASSERT_TRUE(camera.lend(wide, CISP_POOL_META_CAPTURE_FULL_RES, 2, {info->metaData.size}) &&
                camera.lend(wide, unscaled_stills, 2, {stride * height, stride * height / 2}) &&
                stream.start() && stream.wait_for_pictures(3));
    unsigned stills = 0;
    stream.on_delivery = [&](const chip::CameraHost::Delivery& it) {
        const auto picture = it.of(unscaled_stills);
        // The same last pixel as for the preview's size, at 1024 * 755 + 1007, shows that the
        // still is complete.
        stills += !picture.empty() && picture[stride * (height - 1) + width - 1] != std::byte{};
    };
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(wide, {.retain = 1, .mode = 2}));
    pass(200);
    // Exactly one, since the capture asks to retain one frame: a second delivery would be as wrong
    // as none.
    EXPECT_EQ(stills, 1u);
    EXPECT_TRUE(stream.stop());
}

/// Its memory is as large as the frames that the front-end scaler may make.
TEST_F(Tuning, TheTemporalFilterFitsTheFramesOfEachStream) {
    const auto front_end = [&](std::uint32_t w, std::uint32_t h) {
        return bool{camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, w, h})};
    };
    // In the first pass the front end is set to 1008 by 756 before the filter starts, and in the
    // second it is left as configured. The pass with the small size comes first, so its limit must
    // not outlive the new configuration.
    for (const bool small : {true, false}) {
        ASSERT_TRUE(stream.configure(small_configuration, width, height));
        ASSERT_TRUE(!small || front_end(1008, 756));
        ASSERT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_START>(wide) &&
                    camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_ENABLE>(wide));
        EXPECT_TRUE(stream.start() && stream.wait_for_pictures(3));
        // A running stream refuses 2016 by 1512 if the filter was started for the small frames,
        // and takes it otherwise. Pictures have to go on in both cases.
        EXPECT_EQ(front_end(2016, 1512), !small);
        EXPECT_TRUE(stream.wait_for_pictures(3) && stream.stop());
    }
}

TEST_F(Tuning, VideoHdrHasItsNoiseReductionInEachStreamUnlessTheHostChoosesAnother) {
    const auto mode = [&] { return camera.ask<CISP_CMD_CH_MBNR_CONFIG_GET>(wide)->value[0].mode; };
    const auto rest = [&] {
        return stream.stop() && stream.set_output(stream.preview, width, height);
    };
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_VHDR_ENABLE>(wide, {.value = 1}) && stream.start());
    EXPECT_EQ(mode(), CISP_MBNR_MODE_MULTI_SCALE);
    // Nothing about noise reduction is sent between the two streams, so the second must choose the
    // mode again by itself.
    ASSERT_TRUE(rest() && stream.start());
    EXPECT_EQ(mode(), CISP_MBNR_MODE_MULTI_SCALE);
    // Now the host switches on noise reduction between the streams, and the start must leave that
    // choice in place although video HDR is still enabled.
    ASSERT_TRUE(rest() && camera.ask<CISP_CMD_CH_MBNR_ENABLE>(wide) && stream.start());
    EXPECT_NE(mode(), CISP_MBNR_MODE_MULTI_SCALE);
    EXPECT_TRUE(stream.stop());
}

} // namespace camera::test
