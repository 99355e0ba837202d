/*
 * Tells the host that the wide camera is to have a dot projector, finds the strobe driver and
 * attaches it to filter 0, then sets up that camera with its list of modes and starts it. The
 * driver has to be attached before the camera is configured and started. A null result can also
 * mean that the start has failed.
 */
#pragma once
// A camera with a dot projector. The wide one takes the infrared camera's place.

#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/filters/IC/CImageCaptureAbrin.h"
#include "camera/filters/IC/demo/picture.h"
#include "camera/filters/IC/demo/play.h"
#include "camera/filters/IC/demo/script.h"
#include "camera/records/host/section_of_pulse.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/port/port.h"

// The pause gives the host time to act on the line.
inline void ask_host(const char* format, auto... values) {
    CLogger::Print(format, values...);
    pellum::port::sleep(2);
}

/// Null: there is no projector.
inline RawCamera* lit_camera(CImageCaptureWrapper& cameras,
                             std::initializer_list<ProjectorMode> modes,
                             std::uint32_t sensor_mode = 6, sRectSize kept = {128, 96}) {
    constexpr unsigned long infrared = 3;
    ask_host("%s", raw_projector);
    auto& filter = *static_cast<CImageCaptureAbrin*>(cameras.CaptureFilterGet(0));
    CStrobeDriver* const driver = CStrobeFenwa::IsAttached(
        CSystemConfigurator::Instance()->SMBInstanceGet(0), "Dots", &filter, infrared);
    if (driver == nullptr) return nullptr;
    filter.AttachDevice(DEVICE_STROBE, driver);
    RawCamera& camera = wide_camera(cameras, sensor_mode, kept);
    play(camera, modes);
    camera.filter.LEDTorchSet(0, 1);
    return camera.Start() == 0 ? &camera : nullptr;
}
