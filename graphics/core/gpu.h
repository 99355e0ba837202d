#pragma once
// Access to the GPU's registers, and waiting for them.

#include "arch/change.h"
#include "arch/processor.h"
#include "graphics/registers.h"
#include "graphics/wire/host_config.h"

#include <array>

namespace graphics {

/// Where the register windows are for the firmware, 0 for those that this GPU lacks.
extern std::array<std::uintptr_t, wire::window_count> kqoRegisterWindows;
inline std::uintptr_t window(wire::Window number) {
    return kqoRegisterWindows[static_cast<std::size_t>(number)];
}

template <typename T>
T read(Register<T> reg, wire::Window block = wire::Window::gpu) {
    return arch::read<T>(window(block) + reg.offset);
}
template <typename T>
void write(Register<T> reg, std::type_identity_t<T> value, wire::Window block = wire::Window::gpu) {
    arch::write<T>(window(block) + reg.offset, value);
}
/// Replaces the bits of the mask.
template <typename T>
void change(Register<T> reg, std::type_identity_t<T> mask, std::type_identity_t<T> value,
            wire::Window block = wire::Window::gpu) {
    arch::change<T>(window(block) + reg.offset, mask, value);
}

/// Once set, for the rest of the run: nobody waits for the GPU any more.
extern bool kqoGPUHalted;

/// The bits of the interrupt status that tell of a fault.
std::uint32_t fault_bits();
/// Nothing that a wait is for will come. While threads can't switch nobody sets the flag, so the
/// hardware and the host are asked themselves.
bool gpu_has_given_up();

/// Polls until the condition holds. False when the GPU has given up before.
template <typename Condition>
bool wait_for_gpu(Condition is_met) {
    while (!is_met()) {
        if (gpu_has_given_up()) return false;
        arch::relax();
    }
    return true;
}
template <typename T>
bool wait_until_clear(Register<T> reg, std::type_identity_t<T> bits) {
    return wait_for_gpu([&] { return (read(reg) & bits) == 0; });
}
template <typename T>
bool wait_until_set(Register<T> reg, std::type_identity_t<T> bits) {
    return wait_for_gpu([&] { return (read(reg) & bits) != 0; });
}

/// A register that each slot has for itself, or that stands in a bank of units.
std::uint64_t read_selected(std::uint32_t offset, std::uint32_t slot);
std::uint64_t read_banked(std::uint32_t offset, std::uint32_t slot, std::uint32_t bank);

/// The GPU's own clock.
std::uint64_t gpu_cycles();

} // namespace graphics
