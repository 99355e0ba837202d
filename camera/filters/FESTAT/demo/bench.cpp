// ./bench statistics. The host counts from a frame's end to the arming of the next: that is the
// capture filter's work, the collecting of the statistics, and the setting up for the next frame.

#include "camera/filters/FESTAT/demo/Meter.h"
#include "camera/filters/IC/demo/script.h"

bool raw_script(CImageCaptureWrapper& cameras) {
    constexpr std::uint32_t video_mode = 6, half_a_blanking = 220'000;
    auto& camera = *new (std::nothrow) RawCamera(cameras, 0, 0, video_mode);
    Meter& meter = *new (std::nothrow) Meter(camera, 0);
    for (int window = 0; window < 16; ++window)
        meter.FocusOn(window, {400 + 800 * (window % 4), 300 + 600 * (window / 4), 600, 400});
    camera.filter.ManualExposureGainSet(0, 5000, 0x100, 0x100, 0x100, 0, 0, true);
    meter.Start();
    camera.Start(STREAMING_MODE_OTF);
    bool whole = static_cast<bool>(meter.After(2));

    const auto stream = [&](const char* what, auto before_each) {
        CLogger::Print("%s", raw_count_begins);
        for (std::uint16_t i = 0; i < 20; ++i) {
            before_each(i);
            whole = meter.Next() && whole;
        }
        CLogger::Print("%s%u %s", raw_count_mark, half_a_blanking, what);
    };
    SAY("%82s", "at most");
    stream("from a frame's end to the next one's set-up", [](int) {});
    stream("the same with a new crop for every frame", [&](std::uint16_t i) {
        sZoomParam zoom = {};
        zoom.valid.sensorReadOutCrop = true;
        zoom.sensorReadOutCropRect = {16 * i, 12 * i, camera.sensor.width - 32 * i,
                                      camera.sensor.height - 24 * i};
        camera.filter.ZoomUpdate(0, &zoom);
    });
    return camera.Stop() == 0 && meter.Stop() == 0 && whole;
}
