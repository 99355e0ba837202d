// The whole road of key points: from the scene through the detector and two filters into the host's
// metadata.

#include "camera/controller/test/whole_camera.h"
#include "camera/filters/Algorithm/Keypoint/demo/DotWatch.h"

namespace camera::test {
namespace {

TEST_F(WholeCamera, KeyPointsLieWhereThePictureShowsThem) {
    ASSERT_TRUE(camera.start(1 << wide));
    demo::DotWatch dot(camera);
    ASSERT_TRUE(dot.watch(system.board.scene(), 12));
    EXPECT_THAT(dot.thresholds, testing::ElementsAre(400));
    EXPECT_GE(dot.found, 3u);
}

} // namespace
} // namespace camera::test
