// Channels from their set-up over their streams to their tear-down.

#include "camera/common/controller/test/whole_camera.h"

namespace camera::test {

TEST_F(WholeCamera, StartsAndStops) {
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(camera.start(0b1111));
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(wide));
        ASSERT_TRUE(camera.stop());
        ASSERT_TRUE(system.sleep());
    }
}

} // namespace camera::test
