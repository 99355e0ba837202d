// The face detector's maps, and what the host hears of key points.

#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/records/faces/detection.h"
#include "camera/wire/general_process.h"

#include <numeric>

namespace camera::test {
namespace {

using AlgoDetection = AlgoBench;

std::array<int, 4> lengths_of(sSize16 first, sSize16 second) {
    return {first.width, first.height, second.width, second.height};
}

TEST_F(AlgoDetection, TheCropBecomesMapsWhileItsConfigurationFits) {
    with_channel([&](AlgoChannel& channel) {
        CAlgoControl& algo = channel.algo;
        const ChannelHead head = {0, true};
        const auto configure = [&](std::uint32_t width) {
            channel.Give(CALGOCONTROL_INPUT_FD_CONFIG, [&](void* data) {
                auto& it = *static_cast<sFDPreConfig*>(data);
                it.id = 7;
                it.mapWidth = width;
                it.mapHeight = 96;
            });
            channel.Receive();
        };
        const auto maps_after = [&](const AlgoChannel::Edit& edit = {}) {
            channel.Process(edit);
            return channel.Sent(CALGOCONTROL_OUTPUT_TME);
        };
        // Side by side, the source is half the frame. Its right half has white, red, green and
        // blue.
        const sSize16 source = {AlgoChannel::width / 2, AlgoChannel::height / 2};
        const sBTRect right = {288, 0, 288, 216};
        sSize16 map = {}, map2 = {};
        algo_command::QueryFDMapSize.send(algo, head, source, right, sSize16{128, 96}, &map.width,
                                          &map.height, &map2.width, &map2.height);
        EXPECT_EQ(lengths_of(map, map2), (std::array{128, 96, 256, 192}));
        EXPECT_NE(algo_command::SetFDCropRegion.send(algo, head, source, sBTRect{290, 0, 288, 216},
                                                     std::uint16_t{0}, false),
                  0);
        EXPECT_EQ(
            algo_command::SetFDCropRegion.send(algo, head, source, right, std::uint16_t{0}, false),
            0);
        algo_command::SetFDOutputSize.send(algo, head, 128u, 96u);
        map = map2 = {};
        algo_command::GetFDMapSize.send(algo, head, &map.width, &map.height, &map2.width,
                                        &map2.height);
        EXPECT_EQ(lengths_of(map, map2), (std::array{128, 96, 256, 192}));

        configure(128);
        EXPECT_TRUE(maps_after().empty()) << "not enabled";
        algo.FDEnable(0, true);
        const Output preview = channel.Process();
        {
            const auto sent = channel.Sent(CALGOCONTROL_OUTPUT_TME);
            ASSERT_EQ(sent.size(), 1u);
            const auto& header = *sent[0].buffers[0].as<sFDMapHeader>();
            EXPECT_EQ(header.frameCount, preview.number());
            EXPECT_EQ(header.preConfigId, 7);
            EXPECT_EQ(lengths_of(header.mapSize, header.map2Size), lengths_of(map, map2));
            for (int i = 0; i < 4; ++i) {
                const Ycc shown = preview.columns()[4 + i];
                EXPECT_NEAR(int(header.map[0][128 * 50 + 32 * i + 16]), shown[0], 2) << i;
                EXPECT_NEAR(int(header.map[1][64 * 25 + 16 * i + 8]), shown[1], 2) << i;
                EXPECT_NEAR(int(header.map[2][64 * 25 + 16 * i + 8]), shown[2], 2) << i;
                EXPECT_NEAR(int(header.map[6][256 * 100 + 64 * i + 32]), shown[0], 2) << i;
            }
        }
        EXPECT_TRUE(maps_after([](sMetaData& it) { it.fdSuppress2 = 1; }).empty());
        EXPECT_TRUE(maps_after([](sMetaData& it) { it.masterCamPreview = 0; }).empty());
        channel.Process({}, FRAME_KIND_STILL);
        EXPECT_TRUE(channel.Sent(CALGOCONTROL_OUTPUT_TME).empty());
        channel.Send([](sMetaData& it) {
            it.format.path = STREAMING_MODE_REPROCESS;
            it.statInputIndex = DATA_SOURCE_VELMO_BES_PROC_DMA;
        });
        algo.ReProcessingGo(0);
        channel.Receive();
        EXPECT_TRUE(channel.Sent(CALGOCONTROL_OUTPUT_TME).empty()) << "it is in colour already";
        configure(64);
        EXPECT_TRUE(maps_after().empty()) << "made for another size";

        const auto own_crop = [](std::int32_t x) {
            return [x](sMetaData& it) {
                it.proc.fdCropValid = 1;
                it.proc.fdCrop = {x, 0, 128, 192};
                it.proc.fdOutWidth = 64;
                it.proc.fdOutHeight = 96;
            };
        };
        EXPECT_EQ(maps_after(own_crop(0)).size(), 1u);
        EXPECT_TRUE(maps_after(own_crop(500)).empty()) << "it leaves the picture";
    });
}

TEST_F(AlgoDetection, TheHostHearsHowKeyPointsAreLookedFor) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.PDEEnable(0, true, false);
        channel.algo.KeyPointEnableSet(0, true);
        channel.Give(CALGOCONTROL_INPUT_KEY,
                     [](void* data) { static_cast<sKeypointSetting*>(data)->threshold[24] = 99; });
        channel.Receive();
        const auto report = [&] {
            return *channel.Process().host().section<sCIspMetaDataSharedKeypoints>();
        };
        const auto full = report();
        EXPECT_EQ(full.enable, 1);
        EXPECT_EQ(full.threshold[24], 99);
        const auto [width, height] = full.size;
        ASSERT_GT(width, 100);
        EXPECT_EQ(
            lengths_of(full.tileSize, full.gridCell),
            (std::array{(width - 8) / 5, (height - 8) / 5, (width - 10) / 20, (height - 10) / 20}));

        channel.algo.KeyPointConfigSet(0,
                                       {std::uint16_t(width / 2), std::uint16_t(height / 2), 0, 4});
        const auto half = report();
        EXPECT_EQ(lengths_of(half.size, half.gridCell),
                  (std::array{width / 2, height / 2, 0, (height / 2 - 10) / 4}));

        // The second output leaves the pyramid to a step of its own.
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::pyramid), 1, 1);
        channel.algo.OutputSizeSet(0, channel.width, channel.height, 0, channel.height,
                                   IMAGE_BE_OUTPUT_1);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        channel.algo.AuxSclPyrConfig(0, true, true, 3);
        const auto in_steps = report();
        EXPECT_EQ(in_steps.enable, 1);
        EXPECT_EQ(lengths_of(in_steps.size, in_steps.gridCell),
                  lengths_of(half.size, half.gridCell));
    });
}

TEST_F(AlgoDetection, ATeleCamerasKeyPointsLieInAllThatItSees) {
    board.isp().set_detail(chip::Detail::none);
    with_pipeline([&](Pipeline& pipeline) {
        const auto windows = std::make_unique<CProcWindowService>("Windows", nullptr, 4, 8);
        AlgoChannel channel(pipeline, 1);
        channel.algo.PDEEnable(1, true, false);
        channel.algo.KeyPointEnableSet(1, true);
        const Output output = channel.Process();
        const sBTRect seen = output.host().section<sCIspMetaDataSharedKeypoints>()->region;
        EXPECT_THAT((std::array{seen.width, seen.height}),
                    ElementsAre(channel.width, channel.height));
    });
}

/// A white dot in the black column.
TEST_F(AlgoDetection, TheDetectorGoesByTheNewestSettingAndItsPointsGoToTheirFilter) {
    with_channel([&](AlgoChannel& channel) {
        constexpr std::size_t dotX = 72, dotY = 400;
        for (std::size_t i = 0; i < 6 * 6; ++i)
            channel.Pixel(dotX + i % 6 - 3, dotY + i / 6 - 3) = 1000;
        channel.algo.PDEEnable(0, true, false);
        channel.algo.KeyPointEnableSet(0, true);
        for (const std::uint32_t configId : {5, 6}) {
            channel.Give(CALGOCONTROL_INPUT_KEY, [&](void* data) {
                auto& it = *static_cast<sKeypointSetting*>(data);
                std::ranges::fill(it.threshold, std::uint16_t(configId == 5 ? 400 : 0xFFFF));
                it.threshold[2] = 77;
                it.responseShift = 4;
                it.keyOutShift = 3;
                it.configId = configId;
            });
            channel.Receive();
            const Output output = channel.Process();
            const auto size = output.host().section<sCIspMetaDataSharedKeypoints>()->size;
            const std::vector<Message> sent = channel.Sent(CALGOCONTROL_OUTPUT_KEY);
            ASSERT_EQ(sent.size(), 1u);
            ASSERT_EQ(sent[0].buffers.size(), 4u);
            const auto& record = *sent[0].buffers[3].as<sVisionKeypointOutput>();
            EXPECT_EQ(record.configId, configId);
            EXPECT_EQ(record.thresh[2], 77);
            EXPECT_EQ(record.responseShift, 4);
            EXPECT_EQ(record.keyOutShift, 3);
            EXPECT_EQ(std::accumulate(std::begin(record.tileCount), std::end(record.tileCount), 0u),
                      record.keyCount);
            EXPECT_EQ(record.blkX, (size.width - 8) / 5);
            const auto* const points = reinterpret_cast<const sKeyPointWord*>(
                reinterpret_cast<const std::byte*>(&record + 1) + record.keyOutOffset);
            const bool found = std::any_of(points, points + record.keyCount, [&](sKeyPointWord it) {
                return std::abs(int(it.x) - int(dotX * size.width / channel.width)) <= 1 &&
                       std::abs(int(it.y) - int(dotY * size.height / channel.height)) <= 1;
            });
            EXPECT_EQ(found, configId == 5);
        }
    });
}

} // namespace
} // namespace camera::test
