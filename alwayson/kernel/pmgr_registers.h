#pragma once
// The power manager's registers for one block. The board's table tells where they are.

#include <cstdint>

namespace pmgr_registers {

// The power-state register.
inline constexpr std::uint32_t requested = 0xf, actual = 0xf0;
inline constexpr std::uint32_t event_0 = 1 << 8, event_1 = 1 << 9; ///< writing ones clears them
inline constexpr std::uint32_t events = event_0 | event_1;
inline constexpr std::uint32_t minimum = 0xf << 16;
inline constexpr std::uint32_t reset = 1u << 31;
inline constexpr std::uint32_t state_off = 0, state_gated = 4, state_on = 15;

// The configuration register.
inline constexpr std::uint32_t busy = 1 << 30;

} // namespace pmgr_registers
