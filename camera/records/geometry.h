#pragma once
// Regions and sizes in pixels.

#include <cstdint>

struct sBTRect {
    std::int32_t x, y;
    std::uint32_t width, height;
};
static_assert(sizeof(sBTRect) == 16);

/// The end lies behind the last pixel.
struct sBTRegion {
    std::uint16_t startX, startY, endX, endY;
};

struct sRectSize {
    std::uint32_t width, height;
};
static_assert(sizeof(sRectSize) == 8);

/// As fractions of a frame, unless its user says otherwise.
struct sFloatRect {
    float x, y, width, height;
};
static_assert(sizeof(sFloatRect) == 16);

/// In thousandths of a frame.
struct sCIspRectNormalized {
    std::uint16_t x, y, width, height;
};
static_assert(sizeof(sCIspRectNormalized) == 8);

// As the host gets them.
struct sSize16 {
    std::uint16_t width, height;
};
struct sRect16 {
    std::uint16_t x, y, width, height;

    static constexpr sRect16 of(const sBTRect& rect) {
        using u16 = std::uint16_t;
        return {u16(rect.x), u16(rect.y), u16(rect.width), u16(rect.height)};
    }
};
