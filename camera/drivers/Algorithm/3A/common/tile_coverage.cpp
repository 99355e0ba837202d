/*
 * Adds a rectangle's share of every tile it touches to the table. Each axis becomes an Extent,
 * clamped to the grid, and the product of the two overlaps is added to what the tile already has,
 * so overlapping rectangles count twice.
 */
#include "camera/drivers/Algorithm/3A/common/tile_coverage.h"

namespace aaa {

namespace {

/// A rectangle along one axis, in 256ths of a tile.
struct Extent {
    static constexpr s32 tile = 256, grid = grid_side * tile;
    s32 begin, end;

    Extent(s64 start, u32 length, s64 region_start, u32 region_length) {
        // A region of length 0 puts both ends at 0, and a rectangle wholly outside has equal ends
        // as well: neither reaches a tile.
        const auto place = [&](s64 pixel) {
            return s32(std::clamp<s64>(quotient((pixel - region_start) * grid, s64{region_length}),
                                       0, grid));
        };
        begin = place(start);
        end = place(start + length);
    }
    s32 first_tile() const { return begin / tile; }
    bool reaches(s32 index) const { return index * tile < end; }
    s32 overlap(s32 index) const {
        return std::min(end, (index + 1) * tile) - std::max(begin, index * tile);
    }
};

} // namespace

void add_coverage(TileCoverage& coverage, const sCIspFDRect& rect, const sCIspFDRect& region) {
    const Extent across(rect.x, rect.width, region.x, region.width);
    const Extent down(rect.y, rect.height, region.y, region.height);
    // Half a tile across and a whole one down add 128 * 256 >> 8 = 128.
    for (s32 row = down.first_tile(); down.reaches(row); ++row)
        for (s32 column = across.first_tile(); across.reaches(column); ++column)
            coverage[row][column] += u16(down.overlap(row) * across.overlap(column) >> 8);
}

} // namespace aaa
