#pragma once
// All that is around the camera's firmware, in this process or under the monitor: the chip's
// models, a board with its cameras, and the host with its driver.

#include "chip/devices/camera/cameras.h"
#include "chip/host/camera/camera_host.h"

namespace chip {

class CameraSystem {
  public:
    /// `image` is what the firmware says about itself.
    CameraSystem(Coprocessor& coprocessor, const sVersionRecord& image,
                 std::uint32_t board_id = 194);

    /// Starts the firmware, which powers the camera on, and tells it where the chip's power and
    /// performance managers are.
    bool boot();
    /// With a loss of power, during which `meanwhile` is called.
    bool sleep(const std::function<void()>& meanwhile = [] {});

    CameraWrapper wrapper;
    CameraBoard board;
    Cameras cameras;
    PellumHost host;
    CameraHost camera;
    PellumHost::Offer offer;
};

} // namespace chip
