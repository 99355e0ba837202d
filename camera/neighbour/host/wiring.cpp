/*
 * Lays two rings in one block of memory that both coprocessors reach, and maps each one's
 * interrupt registers into the other's address space. of_camera and of_neural describe the same
 * rings from either end, so that what one writes the other reads. Both need the same camera_ring,
 * or the two sides disagree on that ring's length.
 */
#include "camera/neighbour/host/wiring.h"

namespace neighbour {

Wiring::Wiring(chip::Coprocessor& camera, chip::Wrapper& camera_wrapper, chip::Coprocessor& neural,
               chip::Wrapper& neural_wrapper)
    : camera_(camera), neural_(neural), for_camera_(camera.lend(2 * ample_ring)),
      for_neural_(neural.share(for_camera_)) {
    constexpr std::uint64_t window_size = 0x1000;
    camera.attach(neural_doorbell.window(), window_size, neural_wrapper.interrupts());
    neural.attach(camera_doorbell.window(), window_size, camera_wrapper.interrupts());
}

Wiring::~Wiring() {
    // The neural side's share was made from the camera's block, so it goes first.
    neural_.take_back(for_neural_);
    camera_.take_back(for_camera_);
}

Rings Wiring::of_camera(std::uint32_t camera_ring) const {
    const auto first = static_cast<std::uint32_t>(for_camera_.address);
    // The camera writes at offset 0 and reads at 0x1c000; of_neural has it the other way round.
    // Each gets the other's doorbell to ring.
    return {first + ample_ring,    ample_ring,           first, camera_ring,
            neural_doorbell.set(), neural_doorbell.bit()};
}

Rings Wiring::of_neural(std::uint32_t camera_ring) const {
    const auto first = static_cast<std::uint32_t>(for_neural_.address);
    return {first,      camera_ring,           first + ample_ring,
            ample_ring, camera_doorbell.set(), camera_doorbell.bit()};
}

bool serve_both(chip::PellumHost& camera, chip::PellumHost& neural,
                const std::function<bool()>& condition) {
    constexpr std::uint64_t patience = 2000 * millisecond;
    chip::Coprocessor& core = camera.coprocessor();
    for (const std::uint64_t start = core.now();; core.pause()) {
        camera.poll();
        neural.poll();
        // Looked at before the time, so a condition met in the last round still counts.
        if (condition()) return true;
        if (core.stopped() || core.now() - start > patience) return false;
    }
}

} // namespace neighbour
