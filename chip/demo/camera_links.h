#pragma once
// The three links between the hub and the camera, and the host's part in them: it lends both the
// same rings, lets each ring the other's doorbell, and tells first the hub and then the camera.

#include "alwayson/camera_link_wire.h"
#include "camera/wire/system_commands.h"
#include "chip/devices/core/wrapper.h"
#include "chip/host/camera/camera_host.h"
#include "chip/host/hub/hub_host.h"

namespace chip::demo {

class CameraLinks final : Device {
  public:
    struct End {
        Coprocessor& core;
        Wrapper& wrapper;
    };
    CameraLinks(const End& hub, const End& camera);
    ~CameraLinks();

    // One of the two gets a new core with new devices: before that, and after.
    void leave(const Coprocessor& core);
    void meet(const Coprocessor& core);

    /// The hub empties the rings; nothing must be under way.
    bool open(hub::HubHost& hub, CameraHost& camera);
    /// For as long as the camera sleeps.
    bool close(hub::HubHost& hub);
    /// Meanwhile the camera isn't told that messages have come; then it is.
    void hold(bool on);

  private:
    using Index = zeph::link::Index;
    static constexpr std::uint32_t ring_size = 0x2000;

    zeph::link::Configuration of_hub(Index index) const;
    sCIspRingPair of_camera(Index index) const;

    void ring();

    // The page of the hub's where it announces messages.
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    const End hub_, camera_;
    SharedMemory for_hub_, for_camera_;
    bool is_configured_ = false; ///< the hub takes its rings once
    bool is_held_ = false;
};

} // namespace chip::demo
