// The whole road of a frame: from the scene through all of the firmware to a picture in the host's
// buffer.

#include "camera/common/controller/test/whole_camera.h"
#include "camera/records/host_metadata.h"
#include "chip/devices/scene/shot.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::test {
namespace {

using Picture = chip::PreviewStream::Picture;

struct PreviewRoad : WholeCamera {
    static constexpr std::uint32_t whole_sensor = 0, width = 1056, height = 756;

    void SetUp() override {
        WholeCamera::SetUp();
        ASSERT_TRUE(camera.start(1 << wide | 1 << front));
    }
    static std::uint32_t number_of(const Picture& picture) {
        const HostBlock metadata(picture.metadata.data(), picture.metadata.size());
        EXPECT_TRUE(metadata);
        return metadata ? metadata.header()->frameCount : 0;
    }
    /// Where a direction of the view lies in the wide camera's picture.
    std::pair<std::uint32_t, std::uint32_t> place_of(float x, float y) {
        const auto at = chip::Shot(system.board.scene(), system.cameras[wide].frame()).locate(x, y);
        return {std::lround(at.x / 4), std::lround(at.y / 4)};
    }
    chip::Rgb8 patch(const Picture& picture, unsigned number) {
        const chip::Area area = chip::subjects::chart_patch(number);
        const auto [x, y] = place_of((area.left + area.right) / 2, (area.top + area.bottom) / 2);
        return picture.rgb(x, y);
    }

    chip::PreviewStream stream{camera, wide};
};

TEST_F(PreviewRoad, PicturesComeInOrderWithTheirMetadataAndShowTheChart) {
    constexpr unsigned blue = 12, green = 13, red = 14, white = 18, black = 23;
    std::vector<std::uint32_t> numbers;
    std::vector<chip::Rgb8> patches;
    stream.on_picture = [&](const Picture& picture) {
        numbers.push_back(number_of(picture));
        patches.clear();
        for (unsigned number = 0; number < 24; ++number)
            patches.push_back(patch(picture, number));
        if (const char* const path = std::getenv("PREVIEW_PNG")) picture.save(path);
    };
    ASSERT_TRUE(stream.configure(whole_sensor, width, height) && stream.start());
    ASSERT_TRUE(stream.wait_for_pictures(count_from("PREVIEW_FRAMES", 6)));
    ASSERT_TRUE(stream.stop());

    for (std::size_t i = 1; i < numbers.size(); ++i)
        EXPECT_EQ(numbers[i], numbers[0] + i);
    const auto strongest = [&](unsigned number) {
        return std::ranges::max_element(patches[number]) - patches[number].begin();
    };
    EXPECT_EQ(strongest(red), 0);
    EXPECT_EQ(strongest(green), 1);
    EXPECT_EQ(strongest(blue), 2);
    for (unsigned grey = white; grey < black; ++grey)
        EXPECT_GT(patches[grey][1], patches[grey + 1][1]);
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("ERR")));
}

} // namespace
} // namespace camera::test
