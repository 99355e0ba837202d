// Exposure in closed loop: the light reaches the firmware only through the sensor and the
// statistics, and the results act only through the sensor's registers.

#include "camera/common/controller/test/whole_camera.h"
#include "camera/records/host_sections_3a.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::test {
namespace {

TEST_F(WholeCamera, Look) {
    ASSERT_TRUE(camera.start(1 << wide));
    chip::PreviewStream stream{camera, wide};
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto& ae = *block.section<sCIspMetaDataSharedAE>();
        std::printf("%u: valid %d time %u gain %u %u %u br %u target %u lux %u stable %u req %x\n", block.header()->frameCount, ae.aeValid, ae.exposureTime, ae.gainAnalog, ae.gainSensor, ae.gainDigi, ae.sceneBrightness, ae.targetBrightness, ae.luxLevel, ae.aeStable, ae.requests);
    };
    ASSERT_TRUE(stream.configure(count_from("CFG", small_configuration), 320, 240) && stream.start());
    ASSERT_TRUE(stream.wait_for_pictures(25));
    system.board.scene().light.lux *= 4;
    ASSERT_TRUE(stream.wait_for_pictures(25));
    ASSERT_TRUE(stream.stop());
    std::cout << log;
}

} // namespace
} // namespace camera::test
