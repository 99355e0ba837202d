#pragma once
// The ISP's configuration block, for its driver and for its model.

#include <cstdint>

namespace isp_config {

inline constexpr std::uintptr_t base = 0x22B800000;
inline constexpr std::uintptr_t size = 0x1000;

inline constexpr std::uintptr_t identification = 0x000; ///< generation and revision, 16 bits each
inline constexpr std::uintptr_t control = 0x008;
inline constexpr std::uint32_t control_on = 1;
inline constexpr std::uintptr_t timer_config = 0x0CC;
inline constexpr std::uint32_t timer_enable = 1u << 31;
inline constexpr std::uint32_t timer_divider = 0xF; ///< a power of two
inline constexpr std::uintptr_t time_code_low = 0x0D0, time_code_high = 0x0D4;
inline constexpr std::uintptr_t input_select = 0x5E0;

/// Of the timers and the SMBus controllers, in Hz.
inline constexpr std::uint32_t reference_clock = 24'000'000;

// The front end's own two registers lie apart.
inline constexpr std::uintptr_t front_end = 0x22BAA4300;
inline constexpr std::uintptr_t front_end_size = 0x10;
inline constexpr std::uintptr_t front_end_reset = 0x0, front_end_control = 0x8;

} // namespace isp_config
