#pragma once
// Interrupts of the GPU, and of its interrupt controller.

#include <cstdint>

namespace graphics {

void kqoRegisterInterrupts();

/// Those that the firmware wants to hear of.
std::uint32_t interrupt_mask();
/// From now on the GPU may interrupt.
void enable_interrupts();
/// The line stays masked from an interrupt on until its cause has been dealt with.
void enable_gpu_interrupt();

} // namespace graphics
