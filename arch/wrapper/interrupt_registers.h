#pragma once
// The registers of a core's interrupt controller, all of 32 bits.

#include <cstdint>

namespace interrupt_registers {

inline constexpr std::uint32_t pulse = 0x808, options = 0x80c;
/// What comes next: its kind in bits 16 to 18, its number below. The line is then masked.
inline constexpr std::uint32_t event = 0x81c;

// A bit for each external line.
inline constexpr std::uint32_t trigger_set = 0x900, trigger_clear = 0x980;
inline constexpr std::uint32_t mask_set = 0xa00, mask_clear = 0xa80;

// A word for each eight local sources, the timers among them.
inline constexpr std::uint32_t local_setting = 0xc00;
inline constexpr std::uint32_t local_mask_set = 0xc10, local_mask_clear = 0xc18;
inline constexpr std::uint32_t local_masked = 1 << 1;

} // namespace interrupt_registers
