#pragma once
// Some of the GPU's handshakes hang now and then, until a unit is forced to stay awake.

#include "graphics/core/gpu.h"

#include <cstdint>

namespace graphics {

/// Whether bit 0 of the register gets the value in time.
bool wait_for_bit(Register32 reg, bool value, std::uint32_t microseconds);
/// The same, and after that time with force, for as long as the GPU works.
void wait_or_force(Register32 reg, bool value, std::uint32_t microseconds);

/// Writes the value, and waits until the GPU has cleared bit 0.
void ask_gpu(Register32 reg, std::uint32_t value = 1);

} // namespace graphics
