#pragma once

#include <cstdint>

/// The block with the sensors' clock gates and reset lines, and the ISP's pins.
inline constexpr std::uintptr_t sensor_control = 0x22BAA4000;
/// The word of a general pin that is driven, and high.
inline constexpr std::uint8_t sensor_pin_high = 0x41;
