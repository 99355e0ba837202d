#pragma once
// Bilinear interpolation inside one cell of a grid, in integers.

#include <cstdint>

/// At the corners (c0, c3), (c0, c1), (c2, c3) and (c2, c1).
struct _BIDataPoints {
    std::int32_t p0, p1, p2, p3;
};
struct _BIDataPointsCoord {
    std::int32_t c0, c1, c2, c3;
};

struct CInterpolation {
    /// Each step is cut towards zero. Outside the cell the answer is still a mean of the corners; a
    /// cell without a size gives 0.
    static constexpr std::int32_t BilinearInterpolate(const _BIDataPoints& points,
                                                      const _BIDataPointsCoord& cell,
                                                      std::int32_t x, std::int32_t y) {
        const std::int32_t top = Between(points.p0, points.p2, cell.c0, cell.c2, x);
        const std::int32_t bottom = Between(points.p1, points.p3, cell.c0, cell.c2, x);
        return Between(bottom, top, cell.c1, cell.c3, y);
    }

  private:
    static constexpr std::int32_t Between(std::int64_t first, std::int64_t second,
                                          std::int64_t from, std::int64_t to, std::int64_t at) {
        const std::int64_t gone = at > from ? at - from : from - at;
        const std::int64_t left = at > to ? at - to : to - at;
        if (gone + left == 0) return 0;
        return static_cast<std::int32_t>((first * left + second * gone) / (gone + left));
    }
};
