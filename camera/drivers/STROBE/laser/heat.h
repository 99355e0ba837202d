#pragma once
// When a projector is too hot, in degrees Celsius. A hot laser shines stronger than it was
// calibrated for, and may damage the optics that spread its light: never raise these.

namespace heat {

inline constexpr float unread = -999, absolute_zero = -273;
/// From the first on it rests, until it is cooler than the second. The third only warns the host.
inline constexpr float too_hot = 70, cool_again = 60, frost = -10;

constexpr bool is_read(float celsius) { return celsius > absolute_zero; }

} // namespace heat
