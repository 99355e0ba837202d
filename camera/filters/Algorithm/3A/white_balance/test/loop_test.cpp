// White balance in the whole camera.

#include "camera/controller/test/whole_camera.h"
#include "camera/filters/Algorithm/3A/white_balance/demo/lamps.h"

namespace camera::test {
namespace {

using WhiteBalanceLoop = WholeCamera;

TEST_F(WhiteBalanceLoop, GreyStaysGreyInTheHostsPictureWhenTheLampChanges) {
    ASSERT_TRUE(camera.start(1 << wide));
    EXPECT_STREQ(demo::change_lamps(system, true), nullptr);
    // The log is looked at last, so an "ERR" written at any step before it fails the test even
    // where change_lamps() reports nothing.
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("ERR")));
}

} // namespace
} // namespace camera::test
