#pragma once
// What the demonstrations share: a camera that keeps the middle of its frames, and a look at them.

#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/LensController/CLensControllerFiske.h"

#include <cmath>

/// With a controller for its lens. Both stay for good.
inline RawCamera& wide_camera(CImageCaptureWrapper& cameras, std::uint32_t mode, sRectSize kept) {
    constexpr int lens_priority = 42;
    auto& lenses = *new (std::nothrow) CLensControllerFiske("Lenses", nullptr, lens_priority, 16,
                                                            ISP_CAMERA_CHANNEL_TOT);
    auto& camera = *new (std::nothrow) RawCamera(cameras, 0, 0, mode);
    camera.filter.LensControllerSet(&lenses);
    lenses.SetupLensDeviceByChannel(0, camera.filter.DevicesGet().focus, nullptr, nullptr,
                                    &camera.filter);

    sZoomParam zoom = {};
    zoom.valid.sensorReadOutCrop = true;
    zoom.sensorReadOutCropRect = {static_cast<int>(camera.sensor.width - kept.width) / 8 * 4,
                                  static_cast<int>(camera.sensor.height - kept.height) / 8 * 4,
                                  kept.width, kept.height};
    camera.filter.ZoomUpdate(0, &zoom);
    return camera;
}

/// The greens in the middle of a frame.
struct Middle {
    double level;    ///< above black
    double contrast; ///< the mean step between neighbours, as a part of the level
};

inline Middle middle_of(const RawCamera::Frame& frame) {
    constexpr std::size_t side = 64, greens = side * side / 2;
    const std::size_t pitch = frame.raw->Stride() / 2;
    const auto* const pixels = frame.raw.as<std::uint16_t>() +
                               (frame.info.height - side) / 2 * pitch +
                               (frame.info.width - side) / 2;
    double sum = 0, steps = 0;
    for (std::size_t y = 0; y < side; ++y)
        for (std::size_t x = 1 - y % 2; x < side; x += 2) {
            sum += pixels[y * pitch + x];
            steps += std::abs(pixels[y * pitch + x + 2] - pixels[y * pitch + x]);
        }
    const double level =
        sum / greens - frame.block().section<sCIspMetaDataSharedInput>()->blackLevel;
    return {level, steps / greens / level};
}
