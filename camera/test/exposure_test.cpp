// Exposure in closed loop: the light reaches the firmware only through the sensor and the
// statistics, and the results act only through the sensor's registers.

#include "camera/common/controller/test/whole_camera.h"
#include "camera/records/host_sections_3a.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::test {
namespace {

TEST_F(WholeCamera, ExposureFollowsTheLight) {
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream{camera, wide};
    unsigned brightness = 0;
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        brightness = block.section<sCIspMetaDataSharedAE>()->sceneBrightness;
    };
    ASSERT_TRUE(stream.configure(8, 528, 378) && stream.start() && stream.wait_for_pictures(6));
    EXPECT_NEAR(brightness, 200, 8);
    system.board.scene().light.lux *= 4;
    ASSERT_TRUE(stream.wait_for_pictures(17));
    EXPECT_NEAR(brightness, 200, 8);
    ASSERT_TRUE(stream.stop());
}

} // namespace
} // namespace camera::test
