#pragma once
// When a projector is too hot, in degrees Celsius.

namespace heat {

inline constexpr float unread = -999, absolute_zero = -273;
inline constexpr float too_hot = 70, cool_again = 60, frost = -10;

constexpr bool is_read(float celsius) { return celsius > absolute_zero; }

} // namespace heat
