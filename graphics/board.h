#pragma once
// Where things are that the host doesn't tell.

#include <cstddef>
#include <cstdint>

namespace graphics::board {

// Physical addresses.
inline constexpr std::uint64_t core = 0x206000000;
inline constexpr std::uint64_t wrapper = 0x206400000;

/// Firmware addresses that are the host's: it maps there what it wants the firmware to see.
inline constexpr std::uintptr_t host_space = 0x66000000;
inline constexpr std::uintptr_t host_space_end = 0x78000000;
/// Where the firmware looks at the GPU's virtual memory.
inline constexpr std::uintptr_t gpu_windows = 0x78000000;

} // namespace graphics::board
