/*
 * Integer arithmetic on sampling grids and the layouts made of them, and the conversions of lens
 * positions to distances and of normalized rectangles to sensor pixels. Crop, Bin and SnapRect
 * treat each axis by itself, on a copy, so the caller's grid stays as it is.
 */
#include "camera/records/focus_pixels/geometry.h"

#include "camera/filters/Algorithm/PDAF/config/resample.h"
#include "pellum/check.h"

namespace PDAF {
namespace {

// Rounds up: a length of 17 at a spacing of 8 takes 3 steps. A negative length takes none.
constexpr int steps_to_cover(int length, int spacing) {
    return (std::max(length, 0) + spacing - 1) / spacing;
}

/// One axis of a grid.
struct Line {
    // References into a Grid, so crop changes that grid although it is const.
    std::int32_t &start, &count;
    const std::int32_t& spacing;

    int first_from(int at) const { return start + steps_to_cover(at - start, spacing) * spacing; }

    void crop(int from, int to) const {
        // Needs the old start and count, so it comes before both are set. Points 4, 12 ... 76
        // cropped to 10..40 leave 12, 20, 28 and 36: count 4, start 2.
        const int first = first_from(from), end = std::min(start + (count - 1) * spacing + 1, to);
        count = steps_to_cover(end - first, spacing);
        start = first - from;
    }
    bool snap(int& from, int& to) const {
        from = first_from(from);
        // The end must leave room for a whole cell: with points 0, 8 ... 80, a window of 5..50
        // becomes 8..48. The answer is true if no cell fits.
        const int limit = std::min(start + (count - 2) * spacing + 1, to - (spacing - 1));
        to = from + steps_to_cover(limit - from, spacing) * spacing;
        return to <= from;
    }
};

constexpr void bin_axis(std::int32_t& start, std::int32_t& spacing, int factor) {
    if (factor < 2) return;
    // Counts in pairs, so that an odd start stays odd and an even one even: 13 at factor 2 becomes
    // 1 + 2 * 3 = 7.
    start = start % 2 + 2 * (start / (2 * factor));
    spacing /= factor;
}

} // namespace

void Grid::Interp2D(const Grid& src, const Grid& dst, const std::int16_t* srcValues,
                    std::int16_t* dstValues) {
    resample(LatticeAxis{src.startX, src.spacingX, src.countX},
             LatticeAxis{src.startY, src.spacingY, src.countY}, srcValues, dst,
             [&](int value) { *dstValues++ = static_cast<std::int16_t>(value); });
}

Grid Grid::Crop(const Grid& grid, int x0, int y0, int x1, int y1) {
    Grid it = grid;
    Line{it.startX, it.countX, it.spacingX}.crop(x0, x1);
    Line{it.startY, it.countY, it.spacingY}.crop(y0, y1);
    return it;
}

Grid Grid::Bin(const Grid& grid, int binX, int binY) {
    Grid it = grid;
    bin_axis(it.startX, it.spacingX, binX);
    bin_axis(it.startY, it.spacingY, binY);
    return it;
}

bool Grid::SnapRect(const Grid& grid, int& x0, int& y0, int& x1, int& y1) {
    Grid it = grid;
    const bool no_width = Line{it.startX, it.countX, it.spacingX}.snap(x0, x1);
    const bool no_height = Line{it.startY, it.countY, it.spacingY}.snap(y0, y1);
    return no_width || no_height;
}

void FocusLayout::GetCombinedCount(const FocusLayout& layout, int& countX, int& countY) {
    countX = layout.count < 0 ? -1 : 0;
    countY = 0;
    // Patterns with the same startY form one row and must be neighbours, so the layout has to be
    // sorted first. Two patterns of 40x30 side by side, above two more, give 80x60.
    for (const FocusPattern* pPattern = layout.begin(); pPattern < layout.end();) {
        const Grid& row = pPattern->grid;
        const int yLastSize = row.countY, xLastSizeSum = countX;
        int xSize = 0;
        for (; pPattern < layout.end() && pPattern->grid.startY == row.startY; ++pPattern) {
            PELLUM_CHECK(ASSERT, pPattern->grid.countY == yLastSize);
            xSize += pPattern->grid.countX;
        }
        PELLUM_CHECK_TEXT(ASSERT, "xSize == xLastSizeSum", countY == 0 || xSize == xLastSizeSum);
        countX = xSize;
        countY += yLastSize;
    }
}

void FocusLayout::Sort(FocusLayout& layout) {
    std::sort(layout.patterns, layout.patterns + layout.count,
              [](const FocusPattern& a, const FocusPattern& b) {
                  return a.grid.startY != b.grid.startY ? a.grid.startY < b.grid.startY
                                                        : a.grid.startX < b.grid.startX;
              });
}

void FocusLayout::Crop(const FocusLayout& in, int x0, int y0, int x1, int y1, FocusLayout& out) {
    // This comes before `in` is read, so the two must be different objects.
    out = {};
    for (const FocusPattern& pattern : in) {
        const Grid grid = Grid::Crop(pattern.grid, x0, y0, x1, y1);
        if (grid.countX != 0 && grid.countY != 0)
            out.patterns[out.count++] = {pattern.pixelType, grid};
    }
}

// Interpolates between two points of the table, which must ascend by angle.
std::int16_t FocusDistanceModel::PositionToDistance(std::int16_t angle,
                                                    std::int16_t position) const {
    if (count == 0) return 0;
    std::uint32_t k = 1;
    while (k < count - 1 && points[k].angle <= angle)
        ++k;
    const auto &p = points[k - 1], &q = points[k];
    // An angle of 45 between 0 and 90 gives 128, half of 256. The clamp holds the end values
    // outside the table, and equal angles take q, which avoids a division by zero.
    const int t = q.angle == p.angle
                      ? 256
                      : std::clamp((angle - p.angle) * 256 / (q.angle - p.angle), 0, 256);
    const auto mix = [t](int from, int to) { return (t * to + (256 - t) * from) >> 8; };
    const int beyond = position - mix(p.infinityPosition, q.infinityPosition);
    if (beyond == 0) return 32767;
    const int divisor = mix(p.scale, q.scale) * beyond;
    // The result shrinks with the travel from the infinity position: a scale of 256 and 64 steps
    // beyond make the divisor 16384 and the result 1024.
    return static_cast<std::int16_t>(divisor == 0 ? 0
                                                  : std::clamp((1 << 24) / divisor, -32768, 32767));
}

Rect Sensor::normalizedConfigToAbsoluteSensor(const Rect& normalized, int scale) const {
    const Rect& whole = config.rect;
    // Rounds to the nearest: 333 of 1000 on a length of 4032 is 1342.656, so 1343.
    const auto scaled = [scale](int part, int length) {
        return (part * length + scale / 2) / scale;
    };
    const Rect asked = {
        {whole.start.x + scaled(normalized.start.x, whole.size.x),
         whole.start.y + scaled(normalized.start.y, whole.size.y)},
        {scaled(normalized.size.x, whole.size.x), scaled(normalized.size.y, whole.size.y)}};
    return asked.intersected(whole);
}

} // namespace PDAF
