#pragma once
// A GPIO controller: one register for each pin, and the interrupt status of seven groups.

#include <cstdint>

namespace gpio_registers {

inline constexpr std::uint32_t pins = 256, groups = 7, pins_per_bank = 32;

constexpr std::uint32_t pin(std::uint32_t number) { return 4 * number; }
inline constexpr std::uint32_t level = 1 << 0;
inline constexpr unsigned mode_shift = 1;
inline constexpr std::uint32_t mode = 7 << mode_shift;
enum Mode : std::uint32_t { input, output, high, low, rising, falling, both_edges, masked };
inline constexpr unsigned function_shift = 5;
inline constexpr std::uint32_t function = 3 << function_shift; ///< not 0: a block has the pin
inline constexpr std::uint32_t pull = 3 << 7;
inline constexpr std::uint32_t input_enable = 1 << 9;
inline constexpr std::uint32_t drive = 1 << 13 | 1 << 15;
inline constexpr std::uint32_t option = 1 << 14;
inline constexpr unsigned group_shift = 16;
inline constexpr std::uint32_t group = 7 << group_shift; ///< all ones: none

/// A bit for each pin of the bank; writing ones clears them.
constexpr std::uint32_t status(std::uint32_t group_number, std::uint32_t bank) {
    return 0x800 + group_number * 64 + bank * 4;
}

inline constexpr std::uint32_t enable = 786 * 4;

} // namespace gpio_registers
