#pragma once

#include "camera/records/focus_pixels/sensor.h"

namespace PDAF {

/// For what is done along x, and then the same along y.
inline constexpr std::int32_t Vector2::*axes[] = {&Vector2::x, &Vector2::y};

constexpr int area(const Rect& it) { return std::max(it.size.x, 0) * std::max(it.size.y, 0); }

/// Makes a length `to`, about its middle.
constexpr void resize(std::int32_t& start, std::int32_t& size, int to) {
    start += size / 2 - to / 2;
    size = to;
}

} // namespace PDAF
