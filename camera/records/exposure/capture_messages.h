#pragma once
// What exposure control tells the capture filter besides its results: up to four words, the first
// of which begins with the kind.

#include <cstdint>

namespace capture_message {

/// The second word tells whether the projector has one.
inline constexpr std::uint32_t window = 1u << 28;
/// With its strobe type and gain; the second word has its time in µs, and the frame rate.
inline constexpr std::uint32_t first_exposure = 2u << 28;
inline constexpr std::uint32_t pause = 3u << 28, resume = pause | 1; ///< the sensor
inline constexpr std::uint32_t darkness = 4u << 28;
/// The host has ordered a burst of this camera, or of its whole group, that won't come.
inline constexpr std::uint32_t burst_dropped = 5u << 28, group_burst_dropped = burst_dropped | 1;

constexpr std::uint32_t kind_of(std::uint32_t word) { return word & 0xF0000000; }
constexpr std::uint32_t value_of(std::uint32_t word) { return word & 0x0FFFFFFF; }

} // namespace capture_message
