/*
 * Boots neural-fw in a process of its own, binds it to a running camera, and from then on lets it
 * catch up at each alarm of the camera's clock.
 */
#include "camera/neighbour/test/Accelerator.h"

#include "camera/neighbour/test/processes.h"

namespace neighbour {

Accelerator::Accelerator(camera::test::CameraDevice& device)
    : device_(device), core_(process_of("neural_fw_process", &device.machine)),
      wiring_(device.machine, device.system.wrapper.core(), core_, neural_.wrapper().core()) {
    neural_.hardware().tasks().count_only_waiting(true); // else it reads that count 10,000 times
    neural_.link().log().listen([this](LogKind, std::string_view line) { log_ += line; });
    if (!neural_.start() || !bind_neural(neural_, wiring_))
        throw std::runtime_error("the neural accelerator doesn't start: " + log_);
    // The offset between the clocks: with the camera at 5,000,000 ticks and the core at 200,000 it
    // is 4,800,000.
    started_at_ = device.machine.now() - core_.now();
    // Sets the first alarm, so that the accelerator already keeps up while the camera is asked
    // below.
    ring();
    if (!device.camera.ask<CISP_CMD_IPC_ENDPOINT_SET>({.rings = camera_rings(wiring_)}))
        throw std::runtime_error("the camera doesn't take the neural accelerator");
}

// Without this the machine would keep an alarm for an object that is gone.
Accelerator::~Accelerator() { device_.machine.set_alarm(*this, chip::Clock::never); }

/// It is as far as the camera each time.
void Accelerator::ring() {
    const std::uint64_t now = device_.machine.now();
    while (started_at_ + core_.now() < now) {
        core_.run(now - started_at_);
        neural_.link().poll();
    }
    device_.machine.set_alarm(*this, now + millisecond);
}

} // namespace neighbour
