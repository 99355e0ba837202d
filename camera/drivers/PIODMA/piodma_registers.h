#pragma once
// The registers of the DMA that writes the ISP's registers.

#include <cstdint>

namespace piodma_registers {

inline constexpr std::uint32_t interrupt_status = 0x04, interrupt_enable = 0x08;
inline constexpr std::uint32_t status = 0x0C; ///< free slots, and completions from bit 16 on
inline constexpr std::uint32_t windows = 0x24;
inline constexpr std::uint32_t destination = 0x44, source = 0x4C; ///< a low and a high word
inline constexpr std::uint32_t command = 0x54;

} // namespace piodma_registers
