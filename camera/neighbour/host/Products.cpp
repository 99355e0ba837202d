/*
 * Holds the two firmwares' hosts together, so that both are served whichever of them is waiting.
 * boot has to come first, as it starts the alarm that keeps doing this; bind and unbind then
 * connect the two.
 */
#include "camera/neighbour/host/Products.h"

namespace neighbour {

Products::Products(chip::monitor::Core& camera_core, chip::monitor::Core& neural_core)
    : camera(camera_core, shared_window), neural(neural_core),
      wiring(camera_core, camera.wrapper.core(), neural_core, neural.wrapper().core()),
      core_(camera_core) {
    const auto listen = [this](LogKind, std::string_view line) { log += line; };
    camera.host.log().listen(listen);
    neural.link().log().listen(listen);
}

/// A driver that waits serves only its own firmware.
void Products::ring() {
    camera.host.poll();
    neural.link().poll();
    // Sets itself again each time, and so runs every millisecond until the destructor cancels it.
    core_.set_alarm(*this, core_.now() + millisecond);
}

bool Products::boot(std::uint32_t channels) {
    ring();
    return neural.start() && camera.boot() && camera.camera.start(channels);
}

bool Products::bind() {
    return bind_neural(neural, wiring) &&
           camera.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>({.rings = camera_rings(wiring)});
}

bool Products::unbind() {
    return camera.camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>() && unbind_neural(neural);
}

} // namespace neighbour
