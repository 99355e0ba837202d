#pragma once
// A DMA shim: FIFO memory that the channels of some peripherals share. The controller's window has
// the interrupts, and each channel has a window of its own. The places of `command`, `level` and
// `data`, and the fields of `fifo` and `threshold`, are placeholders.

#include <cstdint>

namespace shim_registers {

inline constexpr std::uint32_t controller_size = 0x2000, channel_size = 0x1000;

enum class Direction : std::uint32_t { receive, transmit };

// --- the controller; a bit for each channel ---

/// In the order of their interrupt lines.
enum class Group : std::uint32_t { threshold, second, unavailable };
inline constexpr Group groups[] = {Group::threshold, Group::second, Group::unavailable};
/// The status shows what is raised and enabled.
inline constexpr std::uint32_t disable = 8, enable = 16, status = 24;

constexpr std::uint32_t interrupts(std::uint32_t shim, Group group, Direction direction) {
    constexpr std::uint32_t group_offsets[] = {0, 128, 64};
    return 4352 + 256 * shim + group_offsets[static_cast<std::uint32_t>(group)] +
           4 * static_cast<std::uint32_t>(direction);
}

// --- a channel ---

constexpr std::uint32_t block(Direction direction) {
    return direction == Direction::transmit ? 0 : 2048;
}
inline constexpr std::uint32_t command = 8, flush = 1;
/// Its place in the pool and, above it, its size; both in words.
inline constexpr std::uint32_t fifo = 12, fifo_size_shift = 16;
/// In entries: a mantissa of four bits and, above it, a power of four.
inline constexpr std::uint32_t threshold = 20, exponent_shift = 4;
inline constexpr std::uint32_t largest_mantissa = 15, largest_exponent = 3;
inline constexpr std::uint32_t level = 24; ///< bytes
/// An access of any width moves so many bytes. One that the FIFO can't serve is "unavailable".
inline constexpr std::uint32_t data = 32;

} // namespace shim_registers
