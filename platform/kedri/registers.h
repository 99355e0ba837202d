#pragma once
// Physical addresses around the neural accelerator's coprocessor.

#include <cstdint>

namespace kedri {

inline constexpr std::uint64_t ram_size = 0x1000000; ///< from address 0
inline constexpr std::uint32_t shared_base = 0x1000000, shared_size = 0xdf000000;
inline constexpr std::uint32_t extra_heap_size_min = 0x1000000;

/// All registers but the power manager's. The firmware sees them at their own addresses.
inline constexpr std::uint64_t devices = 0x281000000, devices_size = 0x1000000;
inline constexpr std::uint64_t core = 0x281000000, wrapper = 0x281400000;
inline constexpr std::uint64_t core_power = core + 0x140008; ///< 64 bits
inline constexpr std::uint64_t scratch_registers = 0x281840050;
inline constexpr std::uint64_t console_uart = 0x281880000; ///< a placeholder

/// Each side sets the other's bits and clears its own.
namespace doorbell {
inline constexpr std::uint64_t host_sets = 0x281844000, firmware_clears = 0x281848000;
inline constexpr std::uint64_t firmware_sets = 0x28184c000, host_clears = 0x281850000;
} // namespace doorbell

/// The framework's interrupt sources.
namespace source {
inline constexpr unsigned all_doorbells = 17; ///< also the controller's external line
inline constexpr unsigned timer = 105;        ///< has no line
inline constexpr unsigned first_doorbell = 111, doorbells = 32;
} // namespace source

} // namespace kedri
