// Some on the image only: this process has no memory for the largest frames.

#include "camera/test/configurations.h"

#include "camera/controller/test/whole_camera.h"

namespace camera::test {
namespace {

TEST_F(WholeCamera, StreamsInEachConfigurationOfItsWideCamera) {
    EXPECT_EQ(stream_each_configuration(system, wide), 9);
}

} // namespace
} // namespace camera::test
