#pragma once
// Draws into YCbCr frames. Pure functions, which never write outside the frame and leave the cache
// alone.

#include "camera/records/regions.h"

namespace overlay {

struct Canvas {
    std::uint8_t* luma;
    /// Cb and Cr for each 2 x 2 pixels. Null: `luma` has Y, Cb, Y, Cr for each pair of pixels.
    std::uint8_t* chroma;
    std::int32_t width, height;
    std::size_t stride;            ///< of both planes
    std::int32_t xOffset, yOffset; ///< move all that is drawn
};

/// An outline, two pixels thick. A rectangle as large as the frame isn't drawn, nor one that begins
/// within four pixels of its right or lower edge.
void DrawRect(const Canvas& canvas, _eColor color, const sFloatRect& rect);

/// The node's rectangles, and its map as a thumbnail with the rectangles once more. Nothing when
/// the thumbnail doesn't fit, or the frame has only one plane.
void DrawSaliency(const Canvas& canvas, const sROISaliencyNode& node,
                  const sSaliencyDisplayCfg& settings);

} // namespace overlay
