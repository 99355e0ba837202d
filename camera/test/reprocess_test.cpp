// Raw frames that the host sends back, through the whole firmware and the engine's model.

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/demo/Darkroom.h"
#include "camera/demo/Photographer.h"
#include "camera/drivers/FE/stage_registers.h"
#include "chip/devices/calibration/measured.h"
#include "chip/devices/scene/scene.h"
#include "pellum/link/CEnvironment.h"

namespace camera::test {
namespace {

using Input = sCIspMetaDataSharedInput;

// Exposes a frame with the sensor and keeps its raw data, its metadata block and the picture that
// came of it; then the host sends raw and block back. room.develop() puts the new picture into
// developed, and room.difference() compares it with original. Streaming and developing exclude
// each other: a test has to close the room before it exposes again, and open it before it
// develops. SetUp() leaves it open with a frame ready.
struct Reprocessing : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        system.board.scene().surfaces = chip::subjects::wall() + chip::subjects::colour_chart();
        ASSERT_TRUE(camera.start(1 << wide));
        ASSERT_TRUE(room.expose(binned, 14));
        ASSERT_TRUE(room.open());
    }
    /// Has the front-end scaler take only a part of the frame.
    bool show_part() {
        return camera.ask<CISP_CMD_CH_FES_CROP_SET>(wide, {.value = {400, 378, 1056, 756}}) &&
               camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 704, 504});
    }

    demo::Darkroom room{camera, wide};
};

TEST_F(Reprocessing, AFrameGivesThePictureThatItGaveAndThenTheSensorStreamsAgain) {
    // The light changes after the exposure, so a picture developed with present measurements
    // instead of the block's would differ.
    system.board.scene().light.lux /= 2;
    // Puts a foreign value into the block and keeps the real one. The returned block must have the
    // real one again, computed anew.
    const auto noise = std::exchange(room.recorded().section<Input>()->characterization[0], 1);
    ASSERT_TRUE(camera.ask<CISP_CMD_UMBEL2_CLOCK_SET>({.first = 7, .second = 8}));
    // The second time shows that developing leaves nothing behind that changes the next picture.
    for (int time = 0; time < 2; ++time) {
        ASSERT_TRUE(room.develop());
        EXPECT_LT(room.difference(), 1);
    }
    // This views the returned block without copying it, so it is read before the next frame is
    // developed.
    const HostBlock back(room.returned_block.data(), room.returned_block.size());
    EXPECT_EQ(back.section<Input>()->origin, 1);
    EXPECT_EQ(back.section<Input>()->characterization[0], noise) << "it is an older firmware's";
    EXPECT_EQ(back.header()->timestamp.value(), room.recorded().header()->timestamp.value());

    // The block's white balance counts, not the filter's.
    room.recorded().section<sCIspMetaDataSharedRawProc>()->wbGains[1] *= 2;
    ASSERT_TRUE(room.develop());
    EXPECT_GT(room.difference(), 5);

    ASSERT_TRUE(room.close());
    // The sensor's stream must work again. The clock pair set at the beginning must still be the
    // latest, so the host's frames may not have added one of their own.
    EXPECT_TRUE(room.expose(binned, 3));
    const auto clocks = CEnvironment::instance->clockPairs.Latest();
    EXPECT_TRUE(clocks && clocks->first == 7) << "videos would be steadied by the picture's";
}

TEST_F(Reprocessing, AFrameKeepsItsBlackLevelBehindACorrectedOne) {
    using namespace isp::statistics;
    // A corrected frame has had its black level subtracted, so the stage is bypassed for it. The
    // uncorrected one comes second to show that the bypass is taken back.
    for (const bool corrected : {true, false}) {
        room.recorded().section<Input>()->rawProcessed = corrected;
        ASSERT_TRUE(room.develop());
        const auto stage = system.board.isp().bank(0).read(bases[0] + black_level_stage);
        EXPECT_EQ((stage & fe::stage::bypass) != 0, corrected);
    }
    EXPECT_TRUE(room.close());
}

TEST_F(Reprocessing, AFrameWithoutABufferForItsPictureFails) {
    // The frame is sent without a place for its picture. It must be turned away at once, which
    // accepted tells, rather than be taken and never answered. The next frame then has to succeed
    // without reopening the room.
    room.names_output = false;
    EXPECT_FALSE(room.develop());
    EXPECT_FALSE(room.accepted);
    room.names_output = true;
    EXPECT_TRUE(room.develop());

    // Nor is one made where the output for photographs is off.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW>(wide, {.enable = 1}));
    // With the flow for stills the picture would go to the output for photographs, which nobody
    // has set up here. Switching the flow off again makes the same frame work.
    EXPECT_FALSE(room.develop());
    EXPECT_FALSE(room.accepted);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW>(wide, {.enable = 0}));
    EXPECT_TRUE(room.develop() && room.close());
}

TEST_F(Reprocessing, AFrameWithoutABufferForItsRawCopyFails) {
    // Asks for a raw copy beside the picture, for which the host has given no buffer. The flow for
    // stills is what makes such a copy, so the frame fails.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAPTURE_CONFIG>(wide, {.pdcRawEnable = 1}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW>(wide, {.enable = 1}));
    EXPECT_FALSE(room.develop());
    EXPECT_TRUE(room.close());

    // It was to become a photograph. The next client's becomes a preview, which has no such copy.
    constexpr std::uint32_t given_channels = 1;
    // The front camera is started first, so that one is running while the wide one's session ends
    // and begins anew. The flow for stills isn't switched on again, but the raw copy is, to show
    // that it alone does no harm.
    ASSERT_TRUE(camera.start(1 << front) &&
                camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1 << wide}) &&
                camera.start(1 << wide) && room.expose(binned, 14) && room.open() &&
                camera.ask<CISP_CMD_CH_CAPTURE_CONFIG>(wide, {.pdcRawEnable = 1}));
    EXPECT_TRUE(room.develop() && room.close());
}

TEST_F(Reprocessing, APartOfTheFrameStaysThatPartAfterARestartAndInTheDarkroom) {
    ASSERT_TRUE(room.close());
    // The room applies this while it exposes. It is taken away afterwards, so the next exposure
    // depends on what the stream itself has kept.
    room.arrange = [&] {
        return show_part() && camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x500});
    };
    ASSERT_TRUE(room.expose(binned, 14));
    room.arrange = nullptr;
    // Takes the first exposure's picture as if it had been developed. difference() then compares
    // two exposures, as the next one replaces original.
    room.developed = room.original;
    // Without a configuration the stream starts again with the one it had, and must show the same
    // part.
    ASSERT_TRUE(room.expose({}, 14));
    EXPECT_LT(room.difference(), 1);

    ASSERT_TRUE(room.open());
    for (int time = 0; time < 2; ++time) {
        ASSERT_TRUE(room.develop());
        EXPECT_LT(room.difference(), 1);
        // The second round develops from the block that the first one returned. It matches only if
        // that block still describes the part and not the whole frame.
        room.block = room.returned_block;
    }
    EXPECT_TRUE(room.close());
}

TEST_F(Reprocessing, TheStreamGoesOnWithItsOwnGeometryWithoutAConfiguration) {
    ASSERT_TRUE(room.close());
    room.arrange = [&] { return show_part(); };
    ASSERT_TRUE(room.expose(binned, 14));
    // This frame shows a part, the next one the whole. The part is developed between two exposures
    // of the whole, where its geometry could stay behind.
    const auto raw = room.raw, block = room.block;
    room.arrange = nullptr;
    ASSERT_TRUE(room.expose(binned, 14));
    const auto whole = room.original;

    ASSERT_TRUE(room.open());
    room.raw = raw, room.block = block;
    using Output = sCIspMetaDataSharedOutput;
    // A mark that the stream's own blocks don't have. If it turned up after the restart, the
    // firmware would have kept the host's output settings.
    std::ranges::fill(room.recorded().section<Output>()->chromaOffset, 1);
    ASSERT_TRUE(room.develop());
    ASSERT_TRUE(room.close());
    ASSERT_TRUE(room.expose({}, 14));
    room.developed = whole;
    EXPECT_LT(room.difference(), 1);
    EXPECT_THAT(room.recorded().section<Output>()->chromaOffset, testing::Each(0));
}

TEST_F(Reprocessing, AStillsCropAmidTheHostsFramesLeavesTheStreamItsView) {
    // The frame from SetUp() shows the whole view. Developed later, it has a geometry that differs
    // from the stream's.
    const auto raw = room.raw, block = room.block;
    ASSERT_TRUE(room.close());
    room.arrange = [&] {
        return camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_SET>(wide, {{}, 1408, 1008}) &&
               camera.ask<CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE>(wide, {.value = 1}) &&
               camera.ask<CISP_CMD_CH_CROP_SET>(wide, {.value = {176, 126, 1056, 756}}) &&
               camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x500});
    };
    ASSERT_TRUE(room.expose(binned, 14));
    room.arrange = nullptr;
    const auto shown = room.original;

    ASSERT_TRUE(room.open());
    room.raw = raw, room.block = block;
    // The crop for stills arrives while the room is open, when the geometry in use is that of the
    // host's frame. The stream must come back with the view it had before, not with one worked out
    // from that frame.
    ASSERT_TRUE(room.develop() && camera.ask<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET>(
                                      wide, {.crop = {0, 0, 2112, 1512}}));
    ASSERT_TRUE(room.close() && room.expose({}, 14));
    room.developed = shown;
    EXPECT_LT(room.difference(), 1);
}

TEST_F(Reprocessing, ABlockStillTellsWhichPartOfTheSensorThePictureShows) {
    constexpr std::uint32_t cropped_in_memory = 2, with_halved_lines = 4;
    const auto shown = [](std::vector<std::byte>& block) {
        const HostBlock it(block.data(), block.size());
        const sBTRect& rect = it.section<sCIspMetaDataSharedOutput>()->validRectRaw[0];
        return std::tuple(rect.x, rect.y, rect.width, rect.height);
    };
    const auto zoom = [&] {
        return bool{camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x800})};
    };
    const auto part = [&] { return show_part(); };
    // The part of the sensor is reached in different ways: by the scaler's crop, by that crop
    // behind halved lines, and by a zoom that crops in memory. The returned block must name the
    // same rectangle as the one that was sent.
    const std::pair<std::uint32_t, std::function<bool()>> frames[] = {
        {binned, part}, {with_halved_lines, part}, {cropped_in_memory, zoom}};
    for (const auto& [configuration, arrange] : frames) {
        ASSERT_TRUE(room.close());
        room.arrange = arrange;
        ASSERT_TRUE(room.expose(configuration, 3));
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = configuration}));
        ASSERT_TRUE(room.open());
        ASSERT_TRUE(room.develop());
        EXPECT_EQ(shown(room.returned_block), shown(room.block)) << configuration;
    }
    EXPECT_TRUE(room.close());
}

TEST_F(Reprocessing, APhotographShowsWhatThePreviewHasShown) {
    constexpr std::uint32_t photographs = 0, read_in_part = 1, cropped_in_memory = 2,
                            with_halved_lines = 4;
    const auto part = [&] { return show_part(); };
    const auto zoom = [&] {
        return bool{camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x800})};
    };
    // The last entry must stay the last, because the check behind the loop needs its block, in
    // which the sensor has left out rows at the top.
    const std::pair<std::uint32_t, std::function<bool()>> frames[] = {
        {binned, part}, {with_halved_lines, part}, {cropped_in_memory, zoom}, {read_in_part, zoom}};
    chip::PreviewStream stream(camera, wide);
    for (const auto& [configuration, arrange] : frames) {
        room.arrange = arrange;
        // The frame is exposed with its own configuration and then developed with the one for
        // photographs selected. The still output gets the picture's size before the room opens, so
        // that both flows give pictures that can be compared.
        ASSERT_TRUE(
            room.close() && room.expose(configuration, 14) &&
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = photographs}) &&
            stream.set_output(stream.still, room.width, room.height) && room.open());
        for (const std::uint32_t still : {0, 1}) {
            ASSERT_TRUE(
                camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW>(wide, {.enable = still}));
            EXPECT_TRUE(room.develop());
            EXPECT_LT(room.difference(), 1) << configuration << ' ' << still;
        }
    }

    // A photograph's own crop counts from the first row that the sensor has delivered.
    Input& input = *room.recorded().section<Input>();
    sRect16& delivered = input.sensorReadOutCropRect;
    ASSERT_GT(delivered.y, 0);
    input.window = input.rawDMASrcCropRect = {0, 0, delivered.width, delivered.height};
    input.windowOutput = {delivered.width, delivered.height};
    // The crop is as large as the picture, so nothing is scaled and a shift of a few rows would be
    // seen.
    input.fesCrop = {1200, 200, room.width, room.height};
    room.recorded().section<sCIspMetaDataSharedOutput>()->validRectYuv[2] = {0, 0, room.width,
                                                                             room.height};
    ASSERT_TRUE(room.develop());
    room.original = room.developed;
    // The crop counts from the first delivered row, so where that row lies on the sensor must not
    // matter: the picture has to stay the same with 0.
    delivered.y = 0;
    ASSERT_TRUE(room.develop());
    EXPECT_LT(room.difference(), 1);
    EXPECT_TRUE(room.close());
}

/// Only its own configuration halves lines.
TEST_F(Reprocessing, AFrameTooWideForOneScalerComesBackWhole) {
    constexpr std::uint32_t widest = 4, photographs = 0;
    ASSERT_TRUE(room.close());
    ASSERT_TRUE(room.expose(widest, 10));
    for (const std::uint32_t selected : {photographs, widest}) {
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = selected}));
        ASSERT_TRUE(room.open());
        ASSERT_TRUE(room.develop());
        EXPECT_LT(room.difference(), 1) << selected;
        // The room stays open for the last part of the test, with the frame's own configuration
        // selected.
        if (selected == widest) break;
        ASSERT_TRUE(room.close());
    }

    // Stills keep all columns: too many for a picture of this size, as the scalers make nothing
    // smaller than a quarter. It shows those on the left.
    Input& input = *room.recorded().section<Input>();
    // Sets the input's full width where the halved one was, so that the block asks for the columns
    // to be kept.
    const sSize16 size = input.windowOutput = input.size;
    input.window = {0, 0, size.width, size.height};
    input.fesCrop.width = size.width;
    ASSERT_TRUE(room.develop());
    const std::vector whole = std::exchange(room.original, room.developed);
    // Builds the expected picture from the whole one. The scaler takes in four columns for each of
    // its own, so column x shows what was at x * 4 * room.width / size.width. If the frame were
    // five times as wide as the picture, column 100 would show what column 80 did. The chroma
    // isn't rearranged and compares with itself.
    for (std::size_t i = 0; i < room.luma_size; ++i)
        room.original[i] = whole[i - i % room.width + i % room.width * 4 * room.width / size.width];
    EXPECT_LT(room.difference(), 3);
    EXPECT_TRUE(room.close());
}

struct ReprocessingOfTwoExposures : WholeCamera {
    ReprocessingOfTwoExposures() {
        using namespace chip::calibration;
        // The sensor's memory gets calibration data measured from this board's own optics, so that
        // the corrections fit the lens in the scene. Both are fitted before the camera starts.
        Module module = measured_module(Position::wide, system.board.scene().optics[wide]);
        system.cameras.fit(wide, chip::imx414, {.nvm = imx414_image(module)});
    }
    demo::Darkroom room{camera, wide};
};

TEST_F(ReprocessingOfTwoExposures, GivesThePictureWhicheverConfigurationIsSelected) {
    constexpr std::uint32_t one_exposure = 0, two_exposures = 4;
    ASSERT_TRUE(camera.start(1 << wide) && room.expose(two_exposures, 14));
    // The block says how the frame was exposed, so the picture must be the same even when a
    // configuration with one exposure is selected.
    for (const std::uint32_t selected : {two_exposures, one_exposure}) {
        ASSERT_TRUE(
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide, {.configuration = selected}));
        ASSERT_TRUE(room.open());
        EXPECT_TRUE(room.develop()) << selected;
        EXPECT_LT(room.difference(), 1) << selected;
        EXPECT_TRUE(room.close());
    }
}

/// By the room's light, in lux: it decides how much of the shading is corrected.
struct ReprocessingOfAFlash : WholeCamera, testing::WithParamInterface<float> {
    demo::Photographer it{camera, wide};
    demo::Darkroom room{camera, wide};
};
INSTANTIATE_TEST_SUITE_P(, ReprocessingOfAFlash, testing::Values(0.2f, 5.0f));

TEST_P(ReprocessingOfAFlash, GivesThePhotographThatItGaveAndThePreviewBehindItItsOwn) {
    system.board.scene().surfaces = chip::subjects::wall() + chip::subjects::colour_chart();
    system.board.scene().light.lux = GetParam();
    it.stream.raw_buffers = 8;
    ASSERT_TRUE(camera.start(1 << wide) && it.start(binned, room.width, room.height) &&
                it.stream.wait_for_pictures(10));
    std::vector<std::byte> raw, block, photograph;
    // Keeps the photograph's raw frame, block and picture as they pass, then hands each picture to
    // the handler that was there before, so that the photographer still gets it. Luma and chroma
    // are joined in that order because the room's pictures have the same layout.
    it.stream.on_picture = [&, take = it.stream.on_picture](const auto& picture) {
        if (picture.output == it.stream.still) {
            raw.assign(picture.raw.memory.begin(), picture.raw.memory.end());
            block.assign(picture.metadata.begin(), picture.metadata.end());
            photograph.assign(picture.luma.begin(), picture.luma.end());
            photograph.insert(photograph.end(), picture.chroma.begin(), picture.chroma.end());
        }
        take(picture);
    };
    ASSERT_TRUE(it.flash() && it.stream.stop());
    ASSERT_FALSE(raw.empty());

    // Replaces the flash frame in the room by one taken without flash. Its picture from the flow
    // for stills is kept as the yardstick for the end of the test.
    ASSERT_TRUE(room.expose(binned, 14));
    ASSERT_TRUE(it.stream.set_output(it.stream.still, room.width, room.height) && room.open() &&
                camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW>(wide, {.enable = 1}));
    ASSERT_TRUE(room.develop());
    const auto later_raw = room.raw, later_block = room.block, preview = room.developed;
    room.raw = raw, room.block = block, room.original = photograph;
    // The first round uses the block from the flash, the second the one that came back. The
    // photograph must come out the same from both.
    for (int time = 0; time < 2; ++time) {
        // A still's block would give it the size of its crop.
        room.recorded().section<sCIspMetaDataSharedOutput>()->validRectYuv[2] = {};
        ASSERT_TRUE(room.develop());
        EXPECT_LT(room.difference(), 1) << time;
        room.block = room.returned_block;
    }
    // Now the frame without flash again: the colours and shading of the flash mustn't have stayed
    // in the engine's settings.
    room.raw = later_raw, room.block = later_block, room.original = preview;
    ASSERT_TRUE(room.develop());
    EXPECT_LT(room.difference(), 1) << "as if by flash";
    EXPECT_TRUE(room.close());
}

TEST_F(Reprocessing, ABlockOfAnOlderVersionIsBroughtUpToDate) {
    // The block claims an older version and is 64 bytes longer than the present one. It has to be
    // accepted nevertheless, with the odd value in x left out of account, so that the picture is
    // the same as ever.
    room.recorded().header()->version = 1047;
    room.recorded().section<Input>()->sensorReadOutCropRect.x = 64; // only two builds counted it
    room.block.resize(room.block.size() + 64);
    ASSERT_TRUE(room.develop());
    EXPECT_LT(room.difference(), 1);
    EXPECT_THAT(log, testing::HasSubstr("Metadata version not matching, input(1047)"));
    EXPECT_TRUE(room.close());
}

TEST_F(Reprocessing, AFinishedPictureIsOnlyScaled) {
    constexpr std::uint8_t luma = 100, blue = 90, red = 160;
    room.recorded().section<Input>()->inputKind = 1; // 4:2:2 in one plane
    // Four bytes stand for two pixels: 100, 90, 100, 160 are luma, blue, luma, red. A uniform
    // picture comes out with these values unchanged if it is neither balanced nor toned.
    for (std::size_t i = 0; i < room.raw.size(); ++i)
        room.raw[i] = std::byte(std::array{luma, blue, luma, red}[i % 4]);
    ASSERT_TRUE(room.develop());
    // The chroma follows the luma and is half as large, so a quarter of the luma's size further on
    // is its middle.
    const std::byte* const chroma = &room.developed[room.luma_size * 5 / 4];
    EXPECT_EQ(room.developed[room.luma_size / 2], std::byte(luma));
    EXPECT_THAT((std::array{chroma[0], chroma[1]}),
                testing::ElementsAre(std::byte(blue), std::byte(red)));
    EXPECT_TRUE(room.close());
}

/// A photograph's block asks for all of its crop.
TEST_F(Reprocessing, AFrameThatIsTooLargeForItsBufferCostsNoLaterOne) {
    // The block is altered in each round, so a sound copy is kept to show that the same raw frame
    // works right afterwards.
    const auto sound = room.block;
    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(room.close() && stream.set_output(stream.still, room.width, room.height) &&
                room.open());
    for (const std::uint32_t still : {0, 1}) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW>(wide, {.enable = still}));
        Input& input = *room.recorded().section<Input>();
        const auto [width, height] = input.windowOutput;
        // Asks for the full window without scaling, which is more than the room's buffer holds.
        // The frame must fail, and the sound one behind it must succeed, in both flows.
        input.fesCrop = {0, 0, width, height};
        room.recorded().section<sCIspMetaDataSharedOutput>()->validRectYuv[2] = {0, 0, width,
                                                                                 height};
        EXPECT_FALSE(room.develop()) << still;
        room.block = sound;
        EXPECT_TRUE(room.develop()) << still;
        EXPECT_LT(room.difference(), 1) << still;
    }
    EXPECT_TRUE(room.close());
}

TEST_F(Reprocessing, WhatCannotBeReadGivesNoPictureAndDoesNoHarm) {
    const auto sound = room.block;
    // Each fault spoils one thing: an index, a kind or a format out of range, a black level that
    // is too high, a section that is absent or lies far outside the block, or a size that doesn't
    // fit the raw data. The last one changes the room's stride instead of the block.
    const std::function<void(sCIspMetaDataShared&, Input&)> faults[] = {
        [](auto&, Input& it) { it.configIndex = 200; },
        [](auto&, Input& it) { it.inputKind = 2; },
        [](auto&, Input& it) { it.inputKind = 9; },
        [](auto&, Input& it) { it.packType = 7; },
        [](auto&, Input& it) { it.blackLevel = 0xFFFF; },
        [](auto& header, Input&) { header.offsets[CISP_META_DATA_RAWPROC] = 0; },
        [](auto& header, Input&) { header.offsets[CISP_META_DATA_RGBPROC] = 0xFFFFFFF0; },
        [](auto& header, Input&) { header.version = 30, header.offsets[46] = 300; },
        [](auto&, Input& it) { it.size.width = 64; },
        [](auto&, Input& it) { it.size.width /= 2; },
        [&](auto&, Input&) { room.stride /= 2; },
    };
    const std::uint32_t stride = room.stride;
    for (int number = 0; const auto& fault : faults) {
        fault(*room.recorded().header(), *room.recorded().section<Input>());
        EXPECT_FALSE(room.develop()) << number;
        ++number;
        // Block and stride are both put back, so that no fault adds to the next one.
        room.block = sound;
        room.stride = stride;
    }
    // After the refusals the sound frame must still give its picture, which shows that none of
    // them has left the engine stuck or its settings changed.
    ASSERT_TRUE(room.develop());
    EXPECT_LT(room.difference(), 1);
    EXPECT_TRUE(room.close());
}

} // namespace
} // namespace camera::test
