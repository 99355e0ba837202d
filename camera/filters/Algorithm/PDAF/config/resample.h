#pragma once
// Values between the points of a lattice. Beyond its first and last point they stay as they are
// there.

#include "camera/records/focus_pixels/geometry.h"

#include <algorithm>
#include <span>

namespace PDAF {

/// Where the columns or the rows of a lattice lie: evenly, or at places of their own.
struct LatticeAxis {
    int start, spacing, count;
    std::span<const std::int16_t> places = {};

    constexpr int operator[](int i) const {
        return places.empty() ? start + i * spacing : places[i];
    }

    struct Segment {
        int before, fraction, length;
        template <typename T>
        int mix(const T& first, const T& second) const {
            return ((length - fraction) * first + fraction * second) / length;
        }
    };
    constexpr Segment segment(int at) const {
        int k = 1;
        while (k < count - 1 && (*this)[k] <= at)
            ++k;
        const int start = (*this)[k - 1], length = (*this)[k] - start;
        return {k - 1, std::clamp(at - start, 0, length), length};
    }
};

/// Calls `store` with each value on `to`, row by row.
template <typename T, typename Store>
void resample(const LatticeAxis& columns, const LatticeAxis& rows, const T* values, const Grid& to,
              Store store) {
    for (int j = 0; j < to.countY; ++j) {
        const auto y = rows.segment(to.startY + j * to.spacingY);
        const T* const above = values + y.before * columns.count;
        const T* const below = above + columns.count;
        for (int i = 0; i < to.countX; ++i) {
            const auto x = columns.segment(to.startX + i * to.spacingX);
            store(y.mix(x.mix(above[x.before], above[x.before + 1]),
                        x.mix(below[x.before], below[x.before + 1])));
        }
    }
}

} // namespace PDAF
