// The host has a lens measured, on a device that is whole.

#include "camera/common/controller/test/whole_camera.h"

namespace camera::test {

using chip::CameraStream;

namespace {

// Fits the wide channel with an actuator, has its lens identified and calibrated by command, and
// compares the answers with expected values, once without a stream and once while two channels
// stream. The actuator must be fitted before the base's SetUp runs. Both tests share
// expect_resonances, whose ASSERTs leave only that helper and not the test that called it.
struct MeasuredLens : WholeCamera {
    void SetUp() override {
        system.cameras.fit(wide, chip::actuators::ad5844);
        WholeCamera::SetUp();
    }
    void expect_resonances() {
        const auto focus = camera.ask<CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION>(wide);
        ASSERT_TRUE(focus);
        // The answers carry eight fraction bits: 19200 / 256 is 75, and 72 to 78 passes.
        EXPECT_NEAR(focus->value.resFreqQ8 / 256, 75, 3);
        EXPECT_NEAR(focus->value.resQQ8 / 256, 6, 1);
        EXPECT_EQ(focus->value.flags, 0u);
        const auto sideways = camera.ask<CISP_CMD_CH_CAMERA_GLD_IDENT_CALIBRATION>(wide);
        ASSERT_TRUE(sideways);
        EXPECT_NEAR(sideways->value.resFreqXQ8 / 256, 75, 3);
        EXPECT_NEAR(sideways->value.resQYQ8 / 256, 6, 1);
    }
};

TEST_F(MeasuredLens, HasItsPowerForThatLong) {
    ASSERT_TRUE(camera.start(1 << wide));
    expect_resonances();
    const auto stops = camera.ask<CISP_CMD_CH_CAMERA_GLD_ENDSTOP_CALIBRATION>(wide);
    ASSERT_TRUE(stops);
    EXPECT_EQ(stops->value.flags, 0u);
    // The shift may go either way: 1023 / 256 still passes, 1024 / 256 is 4 and fails.
    EXPECT_LT(std::abs(stops->value.endStopShiftNX / 256), 4);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_APS_GLD_INTR_CALIBRATION>(wide));
    const auto stop = camera.ask<CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION>(wide);
    ASSERT_TRUE(stop);
    EXPECT_EQ(stop->value.fitCount, 3);
    EXPECT_TRUE(
        camera.ask<CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION_SET>(wide, {.value = stop->value}));
    EXPECT_TRUE(camera.stop());
}

TEST_F(MeasuredLens, LosesNoFrameOfAStream) {
    CameraStream stream(camera, wide), other(camera, front);
    system.board.front_end().set_detail(chip::Detail::none); // nobody looks at these frames
    ASSERT_TRUE(camera.start(1 << wide | 1 << front));
    ASSERT_TRUE(stream.configure(small_configuration) && stream.start());
    ASSERT_TRUE(other.configure(0) && other.start());
    ASSERT_TRUE(stream.wait_for_frames(3) && other.wait_for_frames(3));
    // Measured only after both streams have delivered frames, so that the commands meet running
    // streams; the waits that follow check both again.
    expect_resonances();
    EXPECT_TRUE(stream.wait_for_frames(20) && other.wait_for_frames(20));
    EXPECT_TRUE(stream.stop() && other.stop() && camera.stop());
}

} // namespace
} // namespace camera::test
