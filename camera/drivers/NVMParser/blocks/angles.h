#pragma once
// Single-precision trigonometry that is the same on every processor: rounded from double.

#include <cmath>
#include <numbers>

namespace nvm {

inline constexpr double degree = std::numbers::pi / 180;

inline float sine(float radians) { return static_cast<float>(std::sin(double{radians})); }
inline float cosine(float radians) { return static_cast<float>(std::cos(double{radians})); }
constexpr double radians(double degrees) { return degrees * std::numbers::pi / 180; }

} // namespace nvm
