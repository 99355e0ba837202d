#pragma once
// Physical addresses around the encoder's coprocessor. Offsets in the window are in `registers.h`.

#include <cstdint>

namespace encoder_board {

inline constexpr std::uint64_t ram_size = 0x200000; ///< from address 0
/// Where the host's memory can be: its shared region, the extra heap, and all buffers.
inline constexpr std::uint32_t shared_base = 0x200000, shared_size = 0x2FE00000;
inline constexpr std::uint32_t extra_heap_size_min = 0xC00000;
/// Without a host the firmware takes so much for itself, from `shared_base` on.
inline constexpr std::uint32_t memory_without_host = 0x1000000;

inline constexpr std::uint64_t window = 0x266000000, window_size = 0x1400000; ///< a placeholder
inline constexpr std::uint64_t core = window + 0x1800000, wrapper = window + 0x1C00000;
inline constexpr std::uint64_t start_up_control = wrapper + 0x808;
inline constexpr std::uint64_t scratch_registers = window + 0x1050018; ///< eight
inline constexpr std::uint64_t console_uart = window + 0x1E00000;      ///< a placeholder

// Each side sets the other's bits and clears its own. A doorbell serves a group of channels.
namespace doorbell {
inline constexpr std::uint64_t firmware_sets = window + 0x1050008, host_sets = window + 0x105000C;
inline constexpr std::uint64_t host_clears = window + 0x1050010;
inline constexpr std::uint64_t firmware_clears = window + 0x1050014;
inline constexpr unsigned terminal = 0, commands = 1, memory = 2, notifications = 3, count = 4;
} // namespace doorbell

// The framework's interrupt sources. Those below 96 are the controller's external lines.
namespace source {
inline constexpr unsigned all_doorbells = 24;
inline constexpr unsigned timer = 111; ///< has no line
inline constexpr unsigned first_doorbell = 112;
} // namespace source

} // namespace encoder_board
