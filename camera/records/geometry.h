#pragma once
// Regions and sizes in pixels.

#include <cstdint>

struct sBTRect {
    std::int32_t x, y;
    std::uint32_t width, height;
};
static_assert(sizeof(sBTRect) == 16);

struct sRectSize {
    std::uint32_t width, height;
};
static_assert(sizeof(sRectSize) == 8);
