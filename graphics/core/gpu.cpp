/*
 * Holds the GPU's register windows and halt flag, and the reads that take more than one access.
 */
#include "graphics/core/gpu.h"

#include "graphics/core/shared.h"
#include "kernel/threads/scheduler.h"

namespace graphics {

std::array<std::uintptr_t, wire::window_count> kqoRegisterWindows;
bool kqoGPUHalted;

std::uint32_t fault_bits() {
    return gpu::interrupt::fault |
           (kqoHostConfig.second_fault_bit ? gpu::interrupt::second_fault : 0);
}

bool gpu_has_given_up() {
    if (!_kor_scheduler.paused) return kqoGPUHalted;
    return firmware_status().stop_requested || (read(gpu::interrupt_status) & fault_bits());
}

std::uint64_t read_selected(std::uint32_t offset, std::uint32_t slot) {
    // The selector decides what read_value returns, so no other selected or banked read may come
    // between these two accesses.
    write(gpu::read_selector, offset | std::uint64_t{slot} << gpu::selector::slot);
    return read(gpu::read_value);
}
std::uint64_t read_banked(std::uint32_t offset, std::uint32_t slot, std::uint32_t bank) {
    write(gpu::read_selector, offset | std::uint64_t{slot} << gpu::selector::slot |
                                  std::uint64_t{bank} << gpu::selector::bank |
                                  gpu::selector::banked);
    return read(gpu::read_value);
}

std::uint64_t gpu_cycles() {
    std::uint32_t high, low;
    do {
        high = read(gpu::cycles_high);
        low = read(gpu::cycles_low);
    } while (read(gpu::cycles_high) != high);
    // High is unchanged around the read of low, so the halves belong together. If low wraps from
    // 0xFFFFFFFF to 0 after high was read as 0, the second read gives 1 and the loop repeats.
    return std::uint64_t{high} << 32 | low;
}

} // namespace graphics
