#pragma once
// Board 194's wide camera and a meter behind it, through a lens without shading.

#include "camera/filters/FESTAT/demo/Meter.h"
#include "camera/filters/IC/test/capture_rig.h"

namespace camera::test {

struct Statistics : Capture {
    Statistics() {
        scene.surfaces = chip::subjects::grey_card();
        scene.optics[0].vignetting = {};
    }

    void with_meter(const std::function<void(Meter&)>& body) {
        with_camera([&](RawCamera& camera) {
            Meter meter(camera, 0);
            expose(meter, 10'000);
            body(meter);
        });
    }
    /// The body runs while frames flow, and every buffer has to come back.
    static void streaming(Meter& meter, const std::function<void()>& body,
                          eBankOpMode banks = BANK_OP_MODE_SINGLE,
                          eStreamingMode mode = STREAMING_MODE_OTF) {
        ASSERT_EQ(meter.Start(banks), 0);
        ASSERT_EQ(meter.camera.Start(mode), 0);
        body();
        EXPECT_EQ(meter.camera.Stop(), 0);
        EXPECT_EQ(meter.Stop(), 0);
        EXPECT_TRUE(meter.camera.PoolsAreFull());
    }
    static void expose(Meter& meter, std::uint32_t microseconds) {
        meter.camera.filter.ManualExposureGainSet(meter.camera.channel, microseconds, 0x100, 0x100,
                                                  0x100, 0, 0, true);
    }
    static int crop(Meter& meter, const sBTRect& to) {
        sZoomParam zoom = {};
        zoom.valid.sensorReadOutCrop = true;
        zoom.sensorReadOutCropRect = to;
        return meter.camera.filter.ZoomUpdate(meter.camera.channel, &zoom);
    }
    /// A square of the sensor's pixels about a point of the view.
    sBTRect square_at(const Meter& meter, float x, float y, int side) const {
        const sCICConfigurationGet& sensor = meter.camera.sensor;
        const float scale = float(sensor.width) / 2 / scene.optics[0].field;
        return {int(float(sensor.width) / 2 + x * scale) - side / 2,
                int(float(sensor.height) / 2 + y * scale) - side / 2, unsigned(side),
                unsigned(side)};
    }

    /// Gives green a quarter of its full scale in 10 ms.
    static constexpr double quarter_lux = 3021.0 * 256 / 200;
    chip::Scene& scene = board.scene();
};

} // namespace camera::test
