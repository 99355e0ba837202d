// The host has a lens measured, on a device that is whole.

#include "camera/controller/test/whole_camera.h"
#include "camera/records/host/metadata.h"
#include "camera/records/host/sections_3a.h"

namespace camera::test {

using chip::CameraStream;

namespace {

// Has the resonances, end stops and field of a stabilised lens measured by its host, at rest and
// under running streams, and lets its driver chip overheat. SetUp fits the actuator before the
// base class sets the device up. expect_resonances asks for the focus axis first and the sideways
// axes second, and can be repeated within one session. The tests differ in what runs around the
// measurement and in what must be left unharmed by it.
struct MeasuredLens : WholeCamera {
    void SetUp() override {
        system.cameras.fit(wide, chip::actuators::ad5844);
        WholeCamera::SetUp();
    }
    void expect_resonances() {
        const auto focus = camera.ask<CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION>(wide);
        ASSERT_TRUE(focus);
        // The results have eight fractional bits, so 75 arrives as about 19200 and is divided by
        // 256 before the comparison.
        EXPECT_NEAR(focus->value.resFreqQ8 / 256, 75, 3);
        EXPECT_NEAR(focus->value.resQQ8 / 256, 6, 1);
        EXPECT_EQ(focus->value.flags, 0u);
        const auto sideways = camera.ask<CISP_CMD_CH_CAMERA_GLD_IDENT_CALIBRATION>(wide);
        ASSERT_TRUE(sideways);
        // The frequency is checked for one sideways axis and the quality for the other, so both
        // take part.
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
    EXPECT_LT(std::abs(stops->value.endStopShiftNX / 256), 4);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_CAMERA_APS_GLD_INTR_CALIBRATION>(wide));
    const auto stop = camera.ask<CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION>(wide);
    ASSERT_TRUE(stop);
    EXPECT_EQ(stop->value.fitCount, 3);
    // The result goes back unchanged, so the command has to accept what the calibration itself has
    // produced.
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
    expect_resonances();
    // Twenty more frames of each stream must follow, also from the front camera, which wasn't
    // measured.
    EXPECT_TRUE(stream.wait_for_frames(20) && other.wait_for_frames(20));

    // The oldest chip switches the rear cameras on and off around each measurement.
    system.wrapper.isp_config().identification = 0x0008'01d5;
    expect_resonances();
    EXPECT_TRUE(stream.wait_for_frames(20) && other.wait_for_frames(20));
    EXPECT_TRUE(stream.stop() && other.stop() && camera.stop());
}

TEST_F(MeasuredLens, IsHeldAgainAfterItsChipHasOverheated) {
    chip::PositionActuator& lens = system.cameras.floating_lens(wide);
    const auto aside = [&] { return lens.lens().place(); };
    const auto focus_mode = [&] {
        // A request that fails yields LC_APS_MODE_TOT, so the comparison with an expected mode
        // fails instead of an empty answer being read.
        const auto mode = camera.ask<CISP_CMD_CH_APS_RUN_MODE_INUSE_GET>(wide);
        return mode ? mode->value : LC_APS_MODE_TOT;
    };
    CameraStream stream(camera, wide);
    unsigned told = 0;
    stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
        const auto words = delivery.of(CISP_POOL_META);
        const auto* const af =
            HostBlock(words.data(), words.size()).section<sCIspMetaDataSharedAF>();
        // Counts the deliveries that tell of a shutdown, not the shutdowns. One overheating must
        // therefore be told in exactly one of them.
        told += af != nullptr && af->thermalShutdown != 0;
    };
    system.board.front_end().set_detail(chip::Detail::none); // nobody looks at these frames
    ASSERT_TRUE(camera.start(1 << wide) && stream.configure(small_configuration) && stream.start());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_APS_RUN_MODE_SET>(wide, {.value = LC_APS_MODE_CLOSED_LOOP}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_OIS_RUN_MODE_SET>(wide, {.value = LC_OIS_MODE_REST}));
    // Positions have eight fractional bits: 40 is sent as 10240 and -30 as -7680.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_OIS_POSITION_SET>(wide, {.first = 40 << 8, .second = -30 << 8}));
    ASSERT_TRUE(stream.wait_for_frames(6));
    EXPECT_NEAR(aside().x, 40, 3);
    EXPECT_NEAR(aside().y, -30, 3);
    EXPECT_EQ(told, 0u);

    lens.overheat();
    ASSERT_TRUE(stream.wait_for_frames(2));
    EXPECT_EQ(told, 1u);
    EXPECT_EQ(focus_mode(), LC_APS_MODE_GCOL);
    ASSERT_TRUE(stream.wait_for_frames(20));
    // At its set place the lens would be 50 from the centre, as the root of 40 * 40 + 30 * 30.
    // Below 10 it is no longer held there.
    EXPECT_LT(std::hypot(aside().x, aside().y), 10);
    EXPECT_EQ(told, 1u);

    // The host takes its buffers back, and lends them again.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_BUFFER_POOL_RETURN>(wide, {.id = CISP_POOL_META}));
    ASSERT_TRUE(stream.wait_for_frames(20));
    // Neither mode nor position is set again by the host, so both must have been kept over the
    // shutdown.
    EXPECT_EQ(focus_mode(), LC_APS_MODE_CLOSED_LOOP);
    EXPECT_NEAR(aside().x, 40, 3);
    EXPECT_NEAR(aside().y, -30, 3);
    EXPECT_TRUE(stream.stop() && camera.stop());
}

} // namespace
} // namespace camera::test
