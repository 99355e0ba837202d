// The whole road of key points: from the scene through the detector and two filters into the host's
// metadata.

#include "camera/common/controller/test/whole_camera.h"
#include "camera/records/detection.h"
#include "camera/standins/missing.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::test {
namespace {

struct Dot {
    double x, y; ///< as fractions of the picture
};

Dot brightest_in(const chip::PreviewStream::Picture& it) {
    std::array<std::uint32_t, 4> sum = {};
    for (std::uint32_t y = 0; y < it.height; ++y)
        for (std::uint32_t x = 0; x < it.width; ++x)
            if (it.ycc(x, y)[0] > 200) sum = {sum[0] + 1, sum[1] + x, sum[2] + y, 0};
    return {(double(sum[1]) / sum[0] + 0.5) / it.width,
            (double(sum[2]) / sum[0] + 0.5) / it.height};
}

TEST_F(WholeCamera, KeyPointsLieWhereThePictureShowsThem) {
    missing_subsystems = 0;
    constexpr std::uint32_t width = 1056, height = 756;
    system.board.scene().surfaces =
        chip::subjects::grey_card(2) +
        chip::Surfaces{{chip::Area::around(0.21f, -0.13f, 0.01f, 0.01f), chip::grey(0.95f), 2}};
    chip::PreviewStream stream(camera, wide);
    std::vector<std::uint16_t> thresholds;
    unsigned with_dot = 0;
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const how = block.section<sCIspMetaDataSharedKeypoints>();
        const auto* const found = block.section<sCIspMetaDataSharedFoundKeypoints>();
        ASSERT_TRUE(how && found);
        if (thresholds.empty() || thresholds.back() != how->threshold[12])
            thresholds.push_back(how->threshold[12]);
        const Dot dot = brightest_in(picture);
        with_dot += std::any_of(
            found->points, found->points + found->keyCount, [&](const sCIspKeypoint& it) {
                return std::abs(it.x + 0.5 - dot.x * how->size.width) < 4 &&
                       std::abs(it.y + 0.5 - dot.y * how->size.height) < 4 && it.magnitude > 0;
            });
    };
    ASSERT_TRUE(camera.start(1 << wide));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
        wide, {.section = CISP_META_DATA_KEYPOINTS, .enable = 1}));
    ASSERT_TRUE(stream.configure(binned, width, height));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(wide, {.first = 1}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_KEYPOINT_ENABLE_SET>(wide, {.value = 1}));
    constexpr std::uint32_t fixed_threshold = 0x1285;
    ASSERT_TRUE(stream.start(6));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, fixed_threshold, 700}));
    ASSERT_TRUE(stream.wait_for_pictures(12) && stream.stop());
    EXPECT_THAT(thresholds,
                testing::AnyOf(testing::ElementsAre(0, 700), testing::ElementsAre(0, 400, 700)));
    EXPECT_GE(with_dot, 3u);
}

} // namespace
} // namespace camera::test
