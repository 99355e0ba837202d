// What the host hears of a frame in its block of metadata, and gets besides the picture.

#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/setup/host_tables.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_for_depth.h"
#include "camera/records/host/sections_slaves.h"

#include <numeric>

namespace camera::test {
namespace {

using AlgoReports = AlgoBench;

/// The first frame of two cameras in step.
auto together(bool leads) {
    // The returned edit holds its own copy of leads, so it stays valid after this call is over.
    return [leads](sMetaData& meta) {
        meta.masterCam = meta.masterCamPreview = leads;
        // Both cameras give tag 1, so this suits one frame from each. Tests that send more take
        // the tag from a counter.
        meta.syncTag = {.tag = 1, .chInSync = 2, .msEnabled = 1};
    };
}

// All sixteen black levels get a value of their own, so a set or a colour that lands in the wrong
// place shows up.
TEST_F(AlgoReports, TheBlockKeepsAllBlackLevelsTheHostsOwnTagsAndFullShading) {
    with_channel([&](AlgoChannel& channel) {
        const Output output = channel.Process([](sMetaData& meta) {
            for (int colour = 0; colour < 4; ++colour) {
                meta.blc.average[0][colour] = 10 + colour;
                meta.blc.average[1][colour] = 20 + colour;
                meta.blc.latest[0][colour] = 30 + colour;
                meta.blc.latest[1][colour] = 40 + colour;
            }
            meta.awb.manualParam = 7;
            meta.awb.manualTint = 8;
        });
        const auto& raw = *output.host().section<sCIspMetaDataSharedRawProc>();
        EXPECT_THAT(raw.blackAverage, ElementsAre(10, 11, 12, 13));
        // The other three sets follow as average[1], latest[0] and latest[1]. Their last colour,
        // 3, is 20 + 3 = 23, then 33 and 43.
        for (int set = 0; set < 3; ++set)
            EXPECT_EQ(raw.blackOthers[set][3], 23 + 10 * set);
        const auto& balance = *output.host().section<sCIspMetaDataSharedAWB>();
        EXPECT_THAT(balance.manualTags, ElementsAre(7, 8));
        EXPECT_EQ(balance.lscStrength, LSC_FULL_STRENGTH) << "for when the host sends its grids";
    });
}

/// The lens's driver fills the block, unless the block has come later.
TEST_F(AlgoReports, ABlockWithoutTheLensGetsItFromTheFrame) {
    with_channel([](AlgoChannel& channel) {
        // With mode 0 the frame still carries a current of 40 and a position of -512, but the
        // block must show zeros. With mode 3 both come through as they are.
        for (const std::uint32_t mode : {0, 3}) {
            const Output output = channel.Process([&](sMetaData& meta) {
                // Emptied first, so that nothing but the three values set here can reach the block
                // from the frame's lens.
                meta.lens = {};
                meta.lens.oisMode = mode;
                meta.lens.oisCoilCurrent = 40;
                meta.lens.oisPosition[1] = -512;
            });
            const auto& input = *output.host().section<sCIspMetaDataSharedInput>();
            EXPECT_EQ(input.oisMode, mode);
            EXPECT_EQ(input.lensOisCoilCurrent, mode != 0 ? 40 : 0);
            EXPECT_EQ(input.lensOisMeanPosition[1], mode != 0 ? -512 : 0);
        }
    });
}

TEST_F(AlgoReports, AFramesHistogramsGoToTheToneCurveOrElseToTheHost) {
    with_channel([&](AlgoChannel& channel) {
        constexpr int colour_histogram = 32;
        // Integer division drops the rest at each step: a height of 864 would give 432 and then
        // 388 rows.
        const std::uint32_t rows = channel.height / 2 * 9 / 10; // a preview's lowest don't count
        // A counted pixel falls into one bin of a colour, so the sum of one colour's bins is the
        // number of pixels measured.
        const auto pixels_in = [](const sRGBHistStats& it) {
            return std::accumulate(std::begin(it.bins[0]), std::end(it.bins[0]), 0u);
        };
        channel.algo.ComponentEnable(0, colour_histogram, true);
        channel.frameCount = 1;
        // The output is a temporary that lives just long enough for reading one flag. Further down
        // it is kept in a variable, because a reference into its block is used over several lines.
        EXPECT_EQ(algo::HostHistogram(channel.Process(with_hue_map).host())->flags[0], 0);
        // If nothing was sent, at() throws here instead of reading past the end. The message is
        // kept, as its buffer is read on the next line.
        const Message measured = channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST).at(0);
        EXPECT_EQ(pixels_in(*measured.buffers[0].as<sRGBHistStats>()), channel.width / 2 * rows);

        // From here on the way is the other one: nothing goes to the output, and the host's block
        // carries a histogram with the same number of pixels.
        channel.algo.LTMRGBToneCurveEnable(0, true);
        const Output output = channel.Process();
        EXPECT_THAT(channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST), IsEmpty());
        const sCIspHistMetaData& it = *algo::HostHistogram(output.host());
        EXPECT_THAT(it.flags, ElementsAre(1, 1, 0, 1));
        EXPECT_EQ(pixels_in(it.histograms), channel.width / 2 * rows);
        EXPECT_GT(output.host().section<sCIspMetaDataSharedRGBProc>()->hdrScore, 0);
    });
}

TEST_F(AlgoReports, AStillBringsItsMendedRawFrameWhenTheHostWantsIt) {
    with_channel([&](AlgoChannel& channel) {
        // Sends one frame and tells whether a buffer came in the slot before the scaler. Each call
        // also checks that the block's rawProcessed says the same, so the host isn't told of a
        // buffer that it didn't get.
        const auto mended = [&](eFrameKind kind) {
            const Output output = channel.Process({}, kind);
            const bool brought = bool(output.message.buffers[FLOW_FRAME_PRE_SCALE]);
            EXPECT_EQ(output.host().section<sCIspMetaDataSharedInput>()->rawProcessed, brought);
            return brought;
        };
        // A still brings no such buffer before it is switched on, and a preview brings none even
        // afterwards.
        EXPECT_FALSE(mended(FRAME_KIND_STILL));
        channel.algo.PDCRawEnable(0, false, true);
        EXPECT_TRUE(mended(FRAME_KIND_STILL));
        EXPECT_FALSE(mended(FRAME_KIND_PREVIEW));
    });
}

TEST_F(AlgoReports, ASlavesPictureThatOnlyTheDepthEngineWantsStaysHere) {
    struct Picture {
        // The first is read from the slave's descriptor, the second from the buffers that came
        // out. The two differ when a picture is made but kept here.
        bool made, sent;
        bool operator==(const Picture&) const = default;
    };
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        AlgoChannel& slave = *cameras[1];
        pipeline.algo.MSControlEnable(0b11);
        // Sets the slave's mode, then sends one frame of each camera, master first, and tells what
        // became of the slave's picture.
        const auto in_mode = [&](std::uint32_t mode, const AlgoChannel::Edit& edit = {}) {
            pipeline.algo.SlaveCameraProcessingConfig(1, mode);
            std::vector<Output> outputs;
            for (const auto& camera : cameras) {
                camera->Send([&](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = camera->ch == 0;
                    // The tags match only while both cameras have sent equally many frames, which
                    // is why each call sends one of each. The mask keeps 24 bits, so a count of
                    // 0x1000000 starts again at 0.
                    meta.syncTag = {
                        .tag = meta.frameCount & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                    // The caller's edit comes last, so it could also change what was set for the
                    // pair.
                    if (edit) edit(meta);
                });
                // This is overwritten in each round, so after the loop it holds what was received
                // last, for the slave.
                outputs = camera->Receive();
            }
            const bool sent = std::ranges::any_of(outputs, [](const Output& output) {
                return bool(output.message.buffers[FLOW_FRAME_STREAM0]);
            });
            // The descriptor shows the latest frame, so it has to be read before another one is
            // sent.
            return Picture{(slave.Descriptor().destMask[0] & algo::DEST_BES) != 0, sent};
        };
        EXPECT_EQ(in_mode(CISP_CAM_PROCESSING_MODE_COLOR), (Picture{true, true}));
        EXPECT_EQ(in_mode(CISP_CAM_PROCESSING_MODE_INFRARED), (Picture{false, false}));
        // Each call sends another infrared frame of the slave and looks whether the engine's
        // colour output was on for it, though no picture is made.
        const auto measures_tones = [&] {
            in_mode(CISP_CAM_PROCESSING_MODE_INFRARED);
            return (slave.Descriptor().destMask[0] & algo::DEST_COLOUR) != 0;
        };
        // The two calls above were frames 0 and 1, and these are 2 to 7. The ninth frame is the
        // first one without the measurement.
        for (int frame = 2; frame < 8; ++frame)
            EXPECT_TRUE(measures_tones()) << "it has just begun";
        EXPECT_FALSE(measures_tones()) << "it has done so just now";
        // Time brings the next measurement, not the number of frames: none is sent during this
        // pause, yet the very next one measures again.
        pellum::port::sleep(300);
        EXPECT_TRUE(measures_tones());
        // Taking the messages empties the output, and the result is dropped on purpose. Otherwise
        // the tables of earlier frames would be counted with the one expected below.
        slave.Sent(CALGOCONTROL_OUTPUT_LTM);
        pellum::port::sleep(300);
        in_mode(CISP_CAM_PROCESSING_MODE_COLOR, with_hue_map);
        EXPECT_EQ(slave.Sent(CALGOCONTROL_OUTPUT_LTM).size(), 1u) << "in its second step";
        // With this on, the infrared slave's picture is made but still doesn't leave the filter.
        // In colour it is made and sent, as before.
        slave.algo.PDEEnable(0, true, false);
        EXPECT_EQ(in_mode(CISP_CAM_PROCESSING_MODE_INFRARED), (Picture{true, false}));
        EXPECT_EQ(in_mode(CISP_CAM_PROCESSING_MODE_COLOR), (Picture{true, true}));
    });
}

// The master's tables belong to an exposure of 20 ms, the slave's frames to 10 ms. The product
// told for the slave has to shrink in the same proportion: 1000 * 10 / 20 = 500.
TEST_F(AlgoReports, ASlavesTonesAreToldInItsOwnExposureAlsoWithoutAPicture) {
    with_pipeline([](Pipeline& pipeline) {
        const auto master = std::make_unique<AlgoChannel>(pipeline, 0),
                   slave = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        pipeline.algo.SlaveCameraProcessingConfig(1, CISP_CAM_PROCESSING_MODE_INFRARED);
        // The slave runs in infrared, where no picture leaves it, so its tables are asked for
        // explicitly.
        pipeline.algo.SetMetaDataRequired(1, eCIspMetaDataUseCase{0}, CISP_META_DATA_LTM_LUTS,
                                          true);
        // The product is written after tables_for has had the same buffer in hand, so the 1000 is
        // what counts in the end.
        master->Give(CALGOCONTROL_INPUT_LTM, [](void* data) {
            tables_for(0)(data);
            static_cast<sLTMMetaDataBuffer*>(data)->meta.exposureProduct = 1000;
        });
        for (std::uint32_t tag = 1; tag < 11; ++tag) {
            // Everything is captured by value, as the inner edit is used after this lambda has
            // returned. Both cameras of a round share the tag and differ in exposure and in who
            // leads.
            const auto exposed_for = [=](std::uint32_t microseconds, bool leads) {
                return [=](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = leads;
                    meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                    meta.ae.integrationTimeUs = microseconds;
                };
            };
            // The master goes first, so the slave's frame finds a partner with its tag.
            master->Process(exposed_for(20'000, true));
            const Output output = slave->Process(exposed_for(10'000, false));
            const auto& luts = *output.host().section<sCIspMetaDataSharedLTMLuts>();
            EXPECT_EQ(luts.exposureProduct.value(), 500u) << tag;
        }
    });
}

// Fills the slave's block with a pattern, lets it be copied into the master's block, and compares
// the bytes place by place.
TEST_F(AlgoReports, AMastersBlockHasCopiesFromItsSlaves) {
    // A row of the table says where a value lies in the slave's entry, how long it is, and the
    // section and offset it comes from. The first one, {2, 2, input, 388}, means that bytes 2 and
    // 3 of the entry equal bytes 388 and 389 of the slave's input section.
    constexpr auto input = CISP_META_DATA_INPUT, ae = CISP_META_DATA_AE, af = CISP_META_DATA_AF;
    constexpr struct {
        std::size_t at, bytes;
        eCIspMetaDataSection section;
        std::size_t from;
    } copies[] = {
        {2, 2, input, 388},   {4, 4, input, 520},   {8, 4, input, 592}, {12, 4, input, 360},
        {16, 12, input, 348}, {28, 4, input, 420},  {32, 4, input, 24}, {36, 4, input, 364},
        {44, 2, ae, 4},       {46, 2, ae, 5252},    {48, 2, ae, 8},     {51, 1, input, 40},
        {52, 4, ae, 0},       {56, 2, ae, 1716},    {58, 2, ae, 588},   {60, 4, ae, 28},
        {64, 4, ae, 584},     {68, 4, ae, 36},      {72, 4, af, 2728},  {80, 2, af, 26},
        {84, 4, af, 2736},    {88, 4, af, 3360},    {92, 24, af, 3364}, {116, 8, input, 524},
        {124, 8, input, 612}, {132, 4, input, 428}, {180, 4, af, 2748}, {400, 4, ae, 5252}};
    with_pipeline([&](Pipeline& pipeline) {
        const auto master = std::make_unique<AlgoChannel>(pipeline, 0),
                   slave = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        std::vector<std::byte> recorded(slave->layout.size());
        // As 37 is odd, 256 bytes in a row all differ, and the second term sets apart bytes that
        // lie 256 from each other. Byte 1 is 37, while byte 257 is 37 + 11 = 48. A copy from a
        // wrong offset is thus likely to be seen.
        for (std::size_t i = 0; i < recorded.size(); ++i)
            recorded[i] = std::byte(i * 37 + i / 256 * 11);
        // The directory comes after the pattern, which would otherwise overwrite it, and the
        // sections couldn't be found.
        slave->layout.write_directory(*HostBlock(recorded.data(), recorded.size()).header());

        // The master's output is already in hand when the slave's frame is sent. Its block is
        // completed afterwards, so the entry may be read only once the slave's frame has been
        // received.
        const Output shown = master->Process(together(true));
        slave->Send(together(false), FRAME_KIND_PREVIEW, recorded);
        const std::vector<Output> others = slave->Receive();
        ASSERT_EQ(others.size(), 1u);
        const auto& slaves = *shown.host().section<sCIspMetaDataSharedMultiSlave>();
        EXPECT_EQ(slaves.numSlaves, 1u);
        EXPECT_EQ(slaves.slaves[0].channel, 1);
        EXPECT_EQ(slaves.slaves[0].outputSize.width, slave->previewWidth);
        // Seen as plain bytes, the entry can be compared by the offsets of the table, whatever the
        // types of its members.
        const auto entry = std::as_bytes(std::span(slaves.slaves, 1));
        for (const auto& [at, bytes, section, from] : copies)
            EXPECT_TRUE(std::ranges::equal(entry.subspan(at, bytes),
                                           others[0].host().bytes(section).subspan(from, bytes)))
                << at;
    });
}

TEST_F(AlgoReports, APhotographDoesntWaitForAPartnersThatIsLost) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto master = std::make_unique<AlgoChannel>(pipeline, 0),
                   slave = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        // Sends a frame of one camera; channel 0 leads.
        const auto show = [&](AlgoChannel& camera, eFrameKind kind = FRAME_KIND_PREVIEW) {
            return camera.Process(
                [&](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = camera.ch == 0;
                    meta.syncTag = {
                        .tag = meta.frameCount & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                },
                kind);
        };
        const Output still = show(*master, FRAME_KIND_STILL);
        // The reference stays valid because still holds the buffer until the end of the test.
        const CBuffer& block = *still.message.buffers[FLOW_FRAME_HOST_METADATA].get();
        show(*master), show(*slave);
        // One reference is the test's own, through still. The other belongs to the wait for the
        // slave's photograph, which is never sent.
        EXPECT_EQ(block.GetRetain(), 2);
        // This pause has to be longer than the wait. Afterwards only the test's reference may be
        // left, and it must have been given back by time alone.
        pellum::port::sleep(1200);
        EXPECT_EQ(block.GetRetain(), 1) << "though no frame has come since";
    });
}

// The host's picture comes between the frames of a pair. It must change neither the window noted
// for the preview nor the partner that the slave's frame finds.
TEST_F(AlgoReports, APictureOfTheHostsIsNothingThatTheCamerasSee) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto windows = std::make_unique<CProcWindowService>("Windows", nullptr, 4, 8);
        const auto master = std::make_unique<AlgoChannel>(pipeline, 0),
                   slave = std::make_unique<AlgoChannel>(pipeline, 1);
        pipeline.algo.MSControlEnable(0b11);
        master->frameCount = 5;
        const Output shown = master->Process(together(true));
        // Reads the window that is noted for frame 5 of the first pipe, anew at each call.
        const auto seen_in = [&] {
            return windows->ProcWindowAbsoluteCropGet(0, PROC_WINDOW_CROP_ALGO, 5)->width;
        };
        EXPECT_EQ(seen_in(), master->width);
        // The host's picture gets the preview's number again. If its window were noted too, it
        // would replace the preview's, and half the width would be seen.
        master->frameCount = 5;
        master->Process([](sMetaData& meta) { meta.zoom.windows.outputCrop[0].width /= 2; },
                        FRAME_KIND_GENERAL_PROCESS);
        EXPECT_EQ(seen_in(), master->width);
        slave->Process(together(false));
        // The slave still joins the master's first frame, which has the same tag, although the
        // host's picture came after it.
        EXPECT_EQ(shown.host().section<sCIspMetaDataSharedMultiSlave>()->numSlaves, 1u);
    });
}

TEST_F(AlgoReports, TheWideCameraTellsWhatTheTeleCameraSees) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto windows = std::make_unique<CProcWindowService>("Windows", nullptr, 4, 8);
        sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {};
        sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {};
        // Both cameras get the same whole window, so the corners below follow from the ratio of
        // their views alone.
        crops[PROC_WINDOW_CROP_FES] = AlgoChannel::whole;
        sizes[PROC_WINDOW_SIZE_SENSOR] =
            sizes[PROC_WINDOW_SIZE_FES] = {AlgoChannel::width, AlgoChannel::height};
        for (const std::uint8_t pipe : {0, 1})
            windows->ProcWindowSet(pipe, 0, crops, sizes, false, 1 << PROC_WINDOW_CROP_FES, 0b11,
                                   VISION_PIPE0_FROM_BES0, PDE_BESIDE_VISION0, true, false, false,
                                   false);
        const auto wide = std::make_unique<AlgoChannel>(pipeline, 0);
        // Returns the first and the last corner, which lie opposite each other. They are copied,
        // as the output and its block end with this lambda.
        const auto corners = [&] {
            const Output output = wide->Process([](sMetaData& meta) { meta.msFovRatio[0] = 2; });
            const auto& seen = output.host().section<sCIspMetaDataSharedPairView>()->relativeFOV;
            return std::array<int, 4>{seen[0][0], seen[0][1], seen[3][0], seen[3][1]};
        };
        EXPECT_THAT(corners(), ElementsAre(0, 0, 0, 0)) << "it is alone";
        pipeline.algo.MSControlEnable(0b11);
        // With a ratio of 2 the other camera sees the middle half of each side, from 1/4 to 3/4.
        // In thousandths that is 250 to 750.
        EXPECT_THAT(corners(), ElementsAre(250, 250, 750, 750));

        // The view is told in the sensor's own columns, so it grows with the binning even though
        // the frame keeps its size.
        const auto seen = [&](std::uint8_t binW) {
            wide->Process([=](sMetaData& meta) { meta.binW = binW; });
            return wide->Descriptor().previewFOVInRaw.width;
        };
        const std::uint32_t unbinned = seen(0);
        // The binning counts as a power of two: 2 means 1 << 2 = 4 columns in one.
        EXPECT_EQ(seen(2), 4 * unbinned);
    });
}

TEST_F(AlgoReports, AFingerOverTheLensIsReportedOnceByEachCameraOfAGroup) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        CPipe findings("Findings", nullptr, 2);
        // Only channel 0 has the pipe, so the slave's flag has to come by way of the group.
        pipeline.algo.BindInput(0, 0, CALGOCONTROL_INPUT_FOD, &findings);
        // Sends one frame of each camera, with matching tags, and returns their flags by channel.
        const auto flags = [&] {
            std::array<int, 2> all = {};
            for (const auto& camera : cameras) {
                const Output output = camera->Process([&](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = camera->ch == 0;
                    meta.syncTag = {
                        .tag = meta.frameCount & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                });
                all[camera->ch] = output.host().section<sCIspMetaDataSharedInput>()->fodFlag;
            }
            return all;
        };
        const auto find = [&] {
            // The bytes are sent as they lie in memory: 4 + 4 + 1 and 3 of padding, so sizeof
            // gives 12. The order of the members is part of the message.
            const struct {
                std::uint32_t value;
                float score;
                std::uint8_t flag;
            } finding = {5, 0.5f, 1};
            pellumMsg message = {};
            message.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(finding));
            std::memcpy(&message.data, &finding, sizeof(finding));
            findings.Post(&message, 0);
            pellum::port::sleep(1);
        };
        find();
        EXPECT_THAT(flags(), ElementsAre(0, 0)) << "they run alone";
        pipeline.algo.MSControlEnable(0b11);
        find();
        EXPECT_THAT(flags(), ElementsAre(1, 1));
        // No new finding was posted in between, so the flags have to be gone with the next pair of
        // frames.
        EXPECT_THAT(flags(), ElementsAre(0, 0));
        // The pipe is a local of this lambda, so it is unbound before it is destroyed.
        pipeline.algo.BindInput(0, 0, CALGOCONTROL_INPUT_FOD, nullptr);
    });
}

TEST_F(AlgoReports, GainsAndCurveFollowTheFlashAndHighlightRecovery) {
    with_channel([&](AlgoChannel& channel) {
        const auto colour_of = [&](const AlgoChannel::Edit& edit, eFrameKind kind) {
            const Output output = channel.Process(edit, kind);
            const auto& it = *output.host().section<sCIspMetaDataSharedRGBProc>();
            return std::array<int, 3>{it.totalGain, it.normGain, it.sqrtToneCurve};
        };
        // A frame lit by a flash, with a digital gain of 512. The parameter only says whether it
        // was the main flash.
        const auto lit = [](std::uint16_t byMainFlash) {
            return [=](sMetaData& meta) {
                meta.strobeActive = meta.flash.flashState = 1;
                meta.flash.mainFlashFired = byMainFlash;
                meta.ae.gainDigi = 512;
            };
        };
        channel.algo.PropertyWrite(0, 0x140B, 1);
        // The two gains run against each other: with 256 the second is 551, with twice as much it
        // is 551 / 2 = 275 without the rest.
        EXPECT_THAT(colour_of(lit(0), FRAME_KIND_STILL), ElementsAre(512, 275, 0));
        // Nothing but mainFlashFired differs from the line above, and it alone turns the curve on.
        EXPECT_THAT(colour_of(lit(1), FRAME_KIND_STILL), ElementsAre(512, 275, 1));
        EXPECT_THAT(colour_of(with_hue_map, FRAME_KIND_PREVIEW), ElementsAre(256, 551, 0));
    });
}

TEST_F(AlgoReports, AFlashAndTheHostsPicturesLeaveAloneWhatThePreviewsHold) {
    with_channel([&](AlgoChannel& channel) {
        // Sends one value as both the white balance's gain and the matrix's first entry, and
        // returns what the block says was used. Only a still has the flash.
        const auto colour_of = [&](std::uint16_t gain, eFrameKind kind) {
            const Output output = channel.Process(
                [=](sMetaData& meta) {
                    meta.wbGains[0] = meta.awb.gains[0] = gain;
                    meta.awb.ccm[0] = static_cast<std::int16_t>(gain);
                    meta.strobeActive = meta.flash.flashState = meta.flash.mainFlashFired =
                        kind == FRAME_KIND_STILL;
                },
                kind);
            const auto& it = *output.host().section<sCIspMetaDataSharedRawProc>();
            return std::array<int, 2>{it.wbGains[0], it.ccm[0]};
        };
        // Taken before the hold begins, as these are the values that the hold has to keep.
        const auto before = colour_of(5000, FRAME_KIND_PREVIEW);
        for (const eControlType type : {CONTROL_TYPE_WB, CONTROL_TYPE_CCM})
            channel.algo.ManualControlEnable(0, type, CONTROL_MODE_HOLD);
        // The lit still doesn't take the held gain. Only the gain is checked here, for the host's
        // picture the matrix too.
        EXPECT_NE(colour_of(9000, FRAME_KIND_STILL)[0], before[0]);
        const auto own = colour_of(9000, FRAME_KIND_GENERAL_PROCESS);
        EXPECT_TRUE(own[0] != before[0] && own[1] != before[1]);
        // The preview offers 6000 but gets what was in use at 5000, so neither of the pictures in
        // between has replaced the held values.
        EXPECT_EQ(colour_of(6000, FRAME_KIND_PREVIEW), before);
    });
}

TEST_F(AlgoReports, AFrameOfABracketHasItsOwnKnobs) {
    // It stands outside with_channel because the callback writes to it by reference for as long as
    // jobs are started.
    std::uint32_t level = 0;
    // Notes the gamma table's second entry as each job starts, so the curve that the engine really
    // gets can be compared with the one told to the host.
    board.isp().on_start = [&](const chip::isp::Job& job) {
        level = job.bank.table(algo::TABLE_GAMMA)[1];
    };
    with_channel([&](AlgoChannel& channel) {
        sCIspBracketingTuningInfo brackets = {};
        brackets.bracketCount = 2;
        auto& second = brackets.brackets[1];
        second.yshKnob = 200;
        second.rnfKnob = 30;
        second.mbnrMode = algo::MBNR_MODE_OFF;
        channel.algo.BracketingTuningSet(0, &brackets);
        // A count of 1 picks brackets[1], the second one, whose knobs were set above.
        const Output output = channel.Process(
            [](sMetaData& meta) { meta.ae.preBracket = meta.tm.uBracketingCount = 1; },
            FRAME_KIND_STILL);
        EXPECT_EQ(output.host().section<sCIspMetaDataSharedLuxAdaptive>()->yshKnob, 200);
        EXPECT_EQ(output.host().section<sCIspMetaDataSharedRawProc>()->rnfKnob, 30);
        EXPECT_FALSE(channel.Descriptor().tuning.mbnrEnableCurr);
        // The level of the scene's own curve, kept to compare with the block once the engine runs
        // with the square root.
        const std::uint32_t scenes = level;

        // The host's own pictures of one are developed alike.
        second.negativeEVMultiPass = algo::TONE_CURVE_SQRT;
        // The changed brackets are handed over once more before the next frames.
        channel.algo.BracketingTuningSet(0, &brackets);
        for (const eFrameKind kind : {FRAME_KIND_STILL, FRAME_KIND_GENERAL_PROCESS}) {
            const Output developed = channel.Process(
                [](sMetaData& meta) {
                    meta.ae.bracketMode = AE_BRACKET_MODE_UNIFIED;
                    meta.tm.uBracketingCount = 1;
                },
                kind);
            const auto& tones = *developed.host().section<sCIspMetaDataSharedRGBProc>();
            // Entry 1 lies at 1/256 of the range, and its root is 1/16. With 65536 as the whole,
            // that makes 4096.
            EXPECT_EQ(level, 4096) << "the square root of 1/256";
            EXPECT_TRUE(tones.sqrtToneCurve);
            EXPECT_EQ(tones.toneCurve[1], scenes) << "for the picture that becomes of them";
        }
    });
}

TEST_F(AlgoReports, PicturesLieInTheMiddleOfTheirBuffers) {
    with_channel([&](AlgoChannel& channel) {
        // Of 215 rows the picture takes 208. Half of the 7 left is 3, which is rounded down to the
        // even 2.
        channel.algo.OutputSizeSet(0, channel.previewWidth, 208, 0, 215, IMAGE_BE_OUTPUT_0);
        channel.Process();
        EXPECT_EQ(channel.Descriptor().flowState[0].streams[FLOW_OUT_STRM_BESPROC].config[0].y, 2)
            << "a row of chroma has two of luma";
        channel.algo.OutputSizeSet(0, channel.width, 800, 0, 864, IMAGE_BE_OUTPUT_STILL);
        channel.Process({}, FRAME_KIND_STILL);
        // (864 - 800) / 2 = 32, which is even already.
        EXPECT_EQ(channel.Descriptor().paramBES.stillOutStrmRect.y, 32);

        // Of a crop with 1000 rows the sensor has delivered 864.
        channel.algo.OutputSizeSet(0, channel.width, 800, 0, 800, IMAGE_BE_OUTPUT_STILL);
        channel.Process(
            [](sMetaData& meta) {
                meta.zoom.windows.outputCrop[IMAGE_BE_OUTPUT_STILL] = {0, 0, AlgoChannel::width,
                                                                       1000};
            },
            FRAME_KIND_STILL);
        // The height shrinks with what was delivered: 800 * 864 / 1000 = 691 without the rest, and
        // 690 as an even number.
        EXPECT_EQ(channel.Descriptor().paramBES.stillOutStrmRect.height, 690);
    });
}

TEST_F(AlgoReports, CropsAreToldInTheSensorsColumnsThoughOnlyPreviewsHaveThemHalved) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto windows = std::make_unique<CProcWindowService>("Windows", nullptr, 4, 8);
        const sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {};
        // Both masks are 0 and there are no sizes, so this call brings only the modes and no
        // windows.
        windows->ProcWindowSet(0, 0, crops, nullptr, false, 0, 0, VISION_PIPE0_FROM_BES0,
                               PDE_BESIDE_VISION0, false, true, false, false);
        const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
        channel->algo.DualRsclEnable(0, true, true);
        const Output still = channel->Process(
            [](sMetaData& meta) {
                meta.zoom.windows.outputCrop[IMAGE_BE_OUTPUT_STILL] = {288, 0, 576, 864};
                meta.zoom.windows.outputCrop[IMAGE_BE_OUTPUT_1] = {144, 0, 288, 864};
            },
            FRAME_KIND_STILL);
        const auto& told = *still.host().section<sCIspMetaDataSharedInput>();
        // Output 1's crop is given in halved columns, and twice 144 and 288 is 288 and 576. The
        // still's crop is given in full and must stay as it is, so one pair of numbers fits all
        // three.
        for (const sRect16& it : {told.stillCrop, told.readOutCrop2, told.readOutCrop3})
            EXPECT_EQ(std::pair(int{it.x}, int{it.width}), std::pair(288, 576));
    });
}

TEST_F(AlgoReports, NoOlderFramesScoreStaysNorItsBytesInTheSpareSection) {
    constexpr std::size_t spare_section = 58, head = 36;
    with_channel([&](AlgoChannel& channel) {
        // The section is switched on before the layout's size is taken, so the buffer has room for
        // it.
        channel.layout.enable(spare_section, true);
        // Every byte starts as 0xAA, as in a buffer that was used before. Whatever is 0 in the end
        // was written for this frame.
        std::vector<std::byte> old(channel.layout.size(), std::byte{0xAA});
        channel.layout.write_directory(*HostBlock(old.data(), old.size()).header());
        channel.Send({}, FRAME_KIND_PREVIEW, old);
        const std::vector<Output> outputs = channel.Receive();
        ASSERT_EQ(outputs.size(), 1u);
        EXPECT_EQ(outputs[0].host().section<sCIspMetaDataSharedRGBProc>()->hdrScore, 0);
        const auto section = outputs[0].host().bytes(spare_section);
        // Just the first 36 bytes are cleared; the byte after them must keep its old value.
        EXPECT_EQ(std::ranges::count(section.first(head), std::byte{}), head);
        EXPECT_EQ(section[head], std::byte{0xAA});
    });
}

TEST_F(AlgoReports, TheDepthInputsSizeFollowsTheShapeOfTheOutputThatDecides) {
    with_channel([&](AlgoChannel& channel) {
        channel.layout.enable(sCIspMetaDataSharedDepthInput::section, true);
        // The height is 512 or 400 for a width of 640, which are shapes of 1.25 and 1.6. An output
        // of 280 by 200 has 1.4, nearer to the first, and one of 288 by 200 has 1.44, nearer to
        // the second.
        for (const auto& [decides, width, expected] :
             {std::tuple(IMAGE_BE_OUTPUT_0, 280, 512), std::tuple(IMAGE_BE_OUTPUT_1, 288, 400)}) {
            channel.algo.OutputSizeSet(0, std::uint16_t(width), 200, 0, 200, decides);
            // Output 0 stays on in the second round, so there output 1 decides although both are
            // running.
            channel.algo.OutputStreamEnable(0, decides, true, 0);
            const Output output = channel.Process();
            const auto& depth = *output.host().section<sCIspMetaDataSharedDepthInput>();
            EXPECT_THAT((std::array{depth.size.width, depth.size.height}),
                        ElementsAre(640, expected));
        }
    });
}

} // namespace
} // namespace camera::test
