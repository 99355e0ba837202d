// Commands that time or steer frames, and two cameras in a group.

#include "camera/common/services/CROIService.h"
#include "camera/filters/AlgoControl/slaves.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/records/host_sections_slaves.h"

namespace camera::test {
namespace {

struct AlgoCommands : AlgoBench {
    AlgoCommands() { board.isp().set_detail(chip::Detail::none); }
};

TEST_F(AlgoCommands, PropertiesReadBackAndUnknownOnesAreZero) {
    with_channel([&](AlgoChannel& channel) {
        const std::array<std::uint32_t, 3> cases[] = {
            {0x802, 3, 3}, {0x1404, 0x100, 1}, {0x140B, 1, 0}, {0x1413, 2, 1}, {0x808, 1, 0}};
        for (const auto& [id, written, expected] : cases) {
            std::uint32_t value = 99;
            EXPECT_EQ(channel.algo.PropertyWrite(0, id, written), 0);
            EXPECT_EQ(channel.algo.PropertyRead(0, id, &value), 0);
            EXPECT_EQ(value, expected) << std::hex << id;
        }
    });
}

TEST_F(AlgoCommands, AFramesStepsWaitUntilTheHostAllowsThem) {
    with_channel([&](AlgoChannel& channel) {
        const auto with_hue_map = [](sMetaData& meta) {
            meta.isSifrOn = meta.hr.on = 1;
            meta.hr.gain = 8192;
            meta.hr.downSampleX = meta.hr.downSampleY = 8;
            meta.hr.exposureRatio = 4;
        };
        channel.algo.PropertyWrite(0, 0x1415, 0);
        for (const std::uint32_t release : {0x1415, 0x1416}) {
            channel.Send(with_hue_map);
            EXPECT_THAT(channel.Receive(), testing::IsEmpty());
            channel.algo.PropertyWrite(0, release, 1);
            EXPECT_THAT(channel.Receive(), testing::SizeIs(1));
        }
    });
}

TEST_F(AlgoCommands, OdometrysLevelFollowsTheOutputAndItsCrop) {
    with_channel([&](AlgoChannel& channel) {
        using Size = std::pair<std::uint32_t, std::uint32_t>;
        const auto level = [&](sSize16 size, std::uint16_t padding, sRectSize crop, int factor) {
            CAlgoControl& it = channel.algo;
            it.OutputSizeSet(0, size.width, size.height, padding, size.height, IMAGE_BE_OUTPUT_0);
            it.ScalerCropSet(0, {0, 0, crop.width, crop.height}, IMAGE_BE_OUTPUT_0);
            sPyrVioOutputConfigInfo info = {};
            it.PYRVIOOutputConfig(0, &info, static_cast<std::uint16_t>(factor << 10));
            return Size(info.width, info.height);
        };
        EXPECT_EQ(level({1920, 1080}, 8, {1920, 1080}, 1), Size(1920, 1088));
        EXPECT_EQ(level({1920, 1080}, 8, {1920, 1080}, 4), Size(480, 272));
        EXPECT_EQ(level({4032, 3024}, 0, {4032, 3024}, 2), Size(960, 720));
        EXPECT_EQ(level({1000, 700}, 0, {2200, 1600}, 2), Size(550, 400));
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, false, 0);
        EXPECT_EQ(level({1000, 700}, 0, {2200, 1600}, 2), Size(0, 0));
    });
}

TEST_F(AlgoCommands, TheMastersBlockTellsOfItsSlaveAlsoAfterTheyChangePlaces) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        pipeline.algo.MSControlEnable(0b11);
        const auto as = [](bool master, std::uint32_t tag) {
            return [=](sMetaData& meta) {
                meta.masterCam = meta.masterCamPreview = master;
                meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
            };
        };
        for (std::uint32_t tag = 0; const std::size_t master : {0, 0, 1, 1, 0}) {
            cameras[master]->Send(as(true, ++tag));
            cameras[master ^ 1]->Send(as(false, tag));
            const std::vector<Output> pictures = cameras[master]->Receive();
            ASSERT_THAT(pictures, testing::SizeIs(1)) << tag;
            EXPECT_THAT(cameras[master ^ 1]->Receive(), testing::SizeIs(1)) << tag;
            const auto& group = *pictures[0].host().section<sCIspMetaDataSharedMultiSlave>();
            EXPECT_EQ(group.numSlaves, 1u) << tag;
            EXPECT_EQ(group.slaves[0].channel, master ^ 1);
            EXPECT_EQ(group.slaves[0].outputSize.width, AlgoChannel::previewWidth);
        }
        cameras[0]->Process(as(true, 9)); // its slave never comes, and the stop frees the block
    });
}

TEST_F(AlgoCommands, ThePartnerGetsTheFacesInItsOwnView) {
    with_pipeline([&](Pipeline&) {
        const auto regions = std::make_unique<CROIService>("Regions", nullptr, 0, 0);
        const auto tele = std::make_unique<sAlgoControlChDescr>();
        tele->channel = 1;
        tele->fovRatio = 0.5f;
        struct {
            sCIspFDProcDescr descr;
            sCIspFDProcFaceDescr faces[13];
        } found = {};
        found.descr.faceCount = 1000;
        found.descr.timeStamp[0] = 5;
        for (std::uint32_t id = 0; sCIspFDProcFaceDescr & face : found.faces) {
            face.normalized[0] = {450, 450, 100, 100};
            face.present = 1;
            face.id = id++;
        }
        found.faces[0].normalized[0] = {0, 0, 200, 200};
        found.faces[3].normalized[0] = {400, 400, 200, 200};

        algo::FaceResult result;
        ASSERT_TRUE(GenerateSlaveFDResult(0, *tele, std::as_bytes(std::span(&found, 1)), result));
        EXPECT_EQ(result.descr.faceCount, 11u);
        EXPECT_EQ(result.faces[0].id, 1u);
        EXPECT_NEAR(result.faces[0].normalized[0].width, 200, 1);
        EXPECT_EQ(result.descr.focusFaceIndex, 2);
        _sROIInfoNode node;
        ASSERT_EQ(regions->GetLatest(eROIIndex_Face, &node, 1), 0);
        EXPECT_EQ(node.numWindows, 11u);
        EXPECT_NEAR(node.windows[node.primaryWindow].rect.width, 0.4f, 0.002f);
    });
}

} // namespace
} // namespace camera::test
