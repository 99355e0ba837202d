#pragma once
// Where the coprocessor's hardware is. Translated or not, devices keep their addresses.

#include <cstdint>

namespace lindu {

// --- between the firmware and its host ---
inline constexpr std::uintptr_t scratch_registers = 0x22baa4100; ///< eight words
inline constexpr std::uintptr_t doorbells = 0x22baa4000;
namespace doorbell {
inline constexpr std::uintptr_t host_sets = 0xa00;
inline constexpr std::uintptr_t firmware_clears = 0xa04; ///< reads as what the host has set
inline constexpr std::uintptr_t firmware_sets = 0xa08;
inline constexpr std::uintptr_t host_clears = 0xa0c;
} // namespace doorbell

// --- interrupts ---
inline constexpr std::uintptr_t interrupt_controller = 0x22b400000;
inline constexpr std::uintptr_t wrapper_timers = 0x22baa4014; ///< four status words
inline constexpr std::uintptr_t wrapper_timer_stride = 0x20;
inline constexpr std::uintptr_t external_inputs = 0x22baa8000; ///< a word for each

// --- clocks and power ---
inline constexpr std::uintptr_t system_clock_mhz = 0x22b160020;
inline constexpr std::uintptr_t core_power = 0x22b140008; ///< 64 bits
inline constexpr std::uint64_t core_power_keep = 1 << 9;  ///< cleared before the core may go off
inline constexpr std::uintptr_t wrapper_enable = 0x22b400040;
inline constexpr std::uintptr_t wrapper_shutdown = 0x22b400048; ///< bit 0: the wrapper is done

inline constexpr std::uintptr_t performance_monitor = 0x210030000;
inline constexpr std::uintptr_t console_uart = 0x235204000;

/// Sources at the interrupt manager.
namespace source {
inline constexpr unsigned doorbells = 4; ///< one for each group of channels
inline constexpr unsigned wrapper_timers = 8;
inline constexpr unsigned external = 12;
inline constexpr unsigned physical_timer = 105;
inline constexpr unsigned virtual_timer = 106;
inline constexpr unsigned wrapper = 107; ///< four of them
inline constexpr unsigned total = 128;
} // namespace source

} // namespace lindu
