#include "camera/neighbour/host/Products.h"

namespace neighbour {

Products::Products(chip::monitor::Core& camera_core, chip::monitor::Core& neural_core)
    : system(camera_core, shared_window), core_(camera_core), neural_(neural_core),
      wiring_(camera_core, system.wrapper.core(), neural_core, neural_.wrapper().core()) {
    const auto listen = [this](LogKind, std::string_view line) { log += line; };
    system.host.log().listen(listen);
    neural_.link().log().listen(listen);
}

/// A driver that waits serves only its own firmware.
void Products::ring() {
    system.host.poll();
    neural_.link().poll();
    core_.set_alarm(*this, core_.now() + millisecond);
}

bool Products::start(std::uint32_t channels) {
    ring();
    return neural_.start() && system.boot() && system.camera.start(channels);
}

bool Products::bind() {
    const auto answer = neural_.ask(CQEL_CMD_IPC_ENDPOINT_SET, neural_endpoint(wiring_));
    return answer && answer->header.status == CQEL_STATUS_SUCCESS &&
           system.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>({.rings = camera_rings(wiring_)});
}

bool Products::unbind() {
    return system.camera.ask<CISP_CMD_IPC_ENDPOINT_UNSET>() &&
           neural_.ask<sCQelCmdIpcEndpoint>(CQEL_CMD_IPC_ENDPOINT_UNSET);
}

} // namespace neighbour
