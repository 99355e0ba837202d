#pragma once
// The smallest platform: the processor's own virtual timer drives the kernel tick, 1 ms long, and
// one register serves for the rest. For programs that have no platform layer.

#include <cstdint>

namespace rtxc {

/// A character written there is printed. An interrupt handler reads it when it has dealt with the
/// timer: that is when the chip looks at the interrupt's level again.
inline constexpr std::uintptr_t bare_device = 0x200000000;

void start_tick();

} // namespace rtxc
