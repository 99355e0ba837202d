#pragma once
// What a host does for any two firmwares on the media bus: it lets each ring the other's doorbell,
// lends both the same rings, and serves both while it waits.

#include "camera/neighbour/orders.h"
#include "camera/neighbour/places.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/host/pellum/pellum_host.h"

namespace neighbour {

inline constexpr std::uint64_t millisecond = 24'000; ///< in ticks

inline constexpr sVersionRecord shared_window = [] {
    sVersionRecord record = {};
    record.shared_base = shared_base;
    record.shared_size = shared_size;
    return record;
}();

class Wiring {
  public:
    /// With room for a message and an acknowledgement for each ticket.
    static constexpr std::uint32_t ample_ring = 0x1c000;

    Wiring(chip::Coprocessor& camera, chip::Wrapper& camera_wrapper, chip::Coprocessor& neural,
           chip::Wrapper& neural_wrapper);
    ~Wiring();
    Wiring(const Wiring&) = delete;
    Wiring& operator=(const Wiring&) = delete;

    // What each is bound to. The ring that the neural side writes is always ample.
    Rings of_camera(std::uint32_t camera_ring = ample_ring) const;
    Rings of_neural(std::uint32_t camera_ring = ample_ring) const;
    /// The one that the camera writes, or the other.
    std::byte* ring_of(bool camera) const { return for_camera_.data + (camera ? 0 : ample_ring); }

  private:
    chip::Coprocessor &camera_, &neural_;
    const chip::SharedMemory for_camera_, for_neural_;
};

/// Until the condition holds. False when their time is over, or the camera has stopped.
bool serve_both(chip::PellumHost& camera, chip::PellumHost& neural,
                const std::function<bool()>& condition);

} // namespace neighbour
