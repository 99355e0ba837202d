#pragma once
// The smallest interrupt dispatcher: the processor's own virtual timer drives the kernel tick, 1 ms
// long, and nothing else interrupts. For programs that have no platform layer.

namespace rtxc {
void start_tick();
} // namespace rtxc
