/*
 * Blends in two nested steps, first along the columns of up to two rows and then between them, so
 * that at most four pixels are asked for.
 */
#pragma once

#include "chip/devices/isp/stages/painter.h"

namespace chip::isp {

/// Between a picture's pixels; places have 16 fraction bits. Beyond its edges lie copies of them.
inline Pixel interpolate(const Picture& picture, Point size, std::int64_t x, std::int64_t y) {
    const auto inside = [](std::int64_t place, std::int32_t pixels) {
        return static_cast<std::int32_t>(
            std::clamp<std::int64_t>(place, 0, std::int64_t{std::max(pixels - 1, 0)} << 16));
    };
    const auto between = [](std::int32_t place, const auto& at) {
        Pixel it = at(place >> 16);
        // A whole place returns before the next pixel is asked for. Places stop at the last one,
        // so nothing beyond it is read.
        if ((place & 0xFFFF) == 0) return it;
        const Pixel next = at((place >> 16) + 1);
        for (std::size_t n = 0; n < it.size(); ++n)
            it[n] = blend(it[n], next[n], place & 0xFFFF);
        return it;
    };
    return between(inside(y, size.y), [&](std::int32_t row) {
        return between(inside(x, size.x), [&](std::int32_t column) {
            return picture({column, row});
        });
    });
}

} // namespace chip::isp
