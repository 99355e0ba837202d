#pragma once
// How much of each of the 16 x 16 tiles the faces cover.

#include "camera/drivers/Algorithm/3A/common/StatsView.h"

namespace aaa {

inline constexpr int grid_side = 16; ///< tiles
inline constexpr u32 whole_tile_cover = 256;

using TileCoverage = u16[grid_side][grid_side];

/// The part of the statistics' pixels that the tiles span.
inline sCIspFDRect tile_region(const StatsView::Header& header) {
    return {header.tileStartX, header.tileStartY, header.tileRegionWidth, header.tileRegionHeight};
}

/// Adds a rectangle's share of each tile. Both rectangles are in the statistics' pixels.
void add_coverage(TileCoverage& coverage, const sCIspFDRect& rect, const sCIspFDRect& region);

} // namespace aaa
