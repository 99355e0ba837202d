#pragma once
// The registers of the SPMI controller, as its first master sees them.

#include <cstdint>

namespace spmi_registers {

inline constexpr std::uint32_t master_select = 0x000, clock_pauses = 0x004, queue_reset = 0x008;
inline constexpr std::uint32_t master_ids = 0x028, external_enables = 0x040, bus_enable = 0x090;

inline constexpr std::uint32_t queue_status = 0x400; ///< bits 16 to 22: words of responses
inline constexpr std::uint32_t request_queue_full = 1 << 9;
inline constexpr std::uint32_t is_empty = 1 << 24; ///< also of the faults
inline constexpr std::uint32_t request_fifo = 0x404, response_fifo = 0x408;

// A bit for each interrupt vector.
inline constexpr std::uint32_t vector_enables = 0x420, vector_status = 0x460, vector_words = 9;

inline constexpr std::uint32_t fault_status = 0xD00; ///< bits 16 to 18: faults
inline constexpr std::uint32_t fault_fifo = 0xD04;

/// In the configuration block, one for each of the three lines to the ISP.
inline constexpr std::uint32_t interrupt_routes = 0x034;

} // namespace spmi_registers
