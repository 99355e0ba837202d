/*
 * Translates a crop in sensor pixels into cell ranges and byte offsets within the buffers of one
 * or two raw scalers. The crop is first split so that each cell is read from one scaler. For each
 * part that is not empty, its range of cells follows from the focus grid's spacing. In the modes
 * with a separate plane of pixel values, find_pixels then adds where the part begins in that plane
 * and how long its rows are. Checks guard the alignment on which the divisions rely.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/input_geometry.h"

#include "pellum/check.h"

namespace PDAF {
namespace {

constexpr int PDAFPIXELDATA_DMA_NROWPIXELSTRIDES_MAX = 2;

/// Divides a crop between the two scalers, at the focus grid's column next to the middle of their
/// overlap.
void split(const Grid& focusGrid, const Rect& crop, const Rect* slices, Rect (&crops)[2]) {
    // With one scaler there is nothing to divide: the crop must lie wholly in its slice, and the
    // other part stays empty.
    if (slices[0].isEmpty() || slices[1].isEmpty()) {
        if (!slices[1].isEmpty()) {
            crops[1] = crop.intersected(slices[1]);
            PELLUM_CHECK(PRE, crops[1] == crop);
        } else {
            crops[0] = crop.intersected(slices[0]);
            PELLUM_CHECK(PRE, crops[0] == crop);
        }
        return;
    }
    PELLUM_CHECK(PRE, slices[0].start.y == slices[1].start.y);
    PELLUM_CHECK_TEXT(PRE, "slices[0].size .y == slices[1].size .y",
                      slices[0].size.y == slices[1].size.y);
    PELLUM_CHECK(PRE, slices[0].end().x > slices[1].start.x);
    // With slices from 0 to 2100 and from 2000 to 4000 the middle is 2050. A grid from 16 in steps
    // of 32 moves it down to 2032. The overlap must be wide enough to hold such a column, which
    // the two checks after this ensure.
    int x = (slices[1].start.x + slices[0].end().x) / 2;
    x -= (x - focusGrid.startX) % focusGrid.spacingX;
    PELLUM_CHECK(ASSERT, x <= slices[0].end().x);
    PELLUM_CHECK(ASSERT, x >= slices[1].start.x);

    const Rect left = Rect::between(slices[0].start, {x, slices[0].end().y});
    crops[0] = crop.intersected(left);
    // The crop ends left of the cut, so the second scaler has no part in it.
    if (crops[0] == crop) return;
    if (crops[0].isEmpty()) {
        crops[1] = crop.intersected(slices[1]);
        PELLUM_CHECK(ASSERT, crops[1] == crop);
        return;
    }
    PELLUM_CHECK(ASSERT, crops[0].start == crop.start);
    PELLUM_CHECK(ASSERT, crops[0].size.y == crop.size.y);
    PELLUM_CHECK(ASSERT, crops[0].size.x <= crop.size.x);
    // Begins exactly where the left part ends, so that no cell is taken twice or lost. Whether the
    // second slice holds it is checked by the caller.
    crops[1] = Rect::between({crops[0].end().x, crop.start.y}, crop.end());
    PELLUM_CHECK(PRE, crops[0].unifyWithRect(crops[1]) == crop);
}

FocusLayout cropped(const FocusLayout& layout, const Rect& rect) {
    FocusLayout part;
    FocusLayout::Crop(layout, rect.start.x, rect.start.y, rect.end().x, rect.end().y, part);
    FocusLayout::Sort(part);
    return part;
}

/// The lengths of a plane's rows, in values: they take turns.
struct RowLengths {
    int n = 0;
    std::uint32_t lengths[PDAFPIXELDATA_DMA_NROWPIXELSTRIDES_MAX] = {};

    // Patterns of one row must follow each other in the plane, as they are gathered by equal
    // startY.
    explicit RowLengths(const FocusLayout& plane) {
        for (const FocusPattern* row = plane.begin(); row != plane.end();) {
            std::uint32_t length = 0;
            const int y = row->grid.startY;
            // Two values are stored for each focus pixel.
            for (; row != plane.end() && row->grid.startY == y; ++row)
                length += 2 * static_cast<std::uint32_t>(row->grid.countX);
            // Equal neighbours count as one length, so a plane of even rows has n = 1. Lengths 80,
            // 40, 80 in a row would need a third entry and fail the check.
            if (n != 0 && length == lengths[n - 1]) continue;
            PELLUM_CHECK(ASSERT, n < PDAFPIXELDATA_DMA_NROWPIXELSTRIDES_MAX);
            lengths[n++] = length;
        }
        PELLUM_CHECK_TEXT(ASSERT, "j == nRowPixelStrides", n != 0);
    }
    // With lengths 80 and 40, row 5 has 5 % 2 = 1 and so 40 values.
    std::uint32_t operator[](int row) const { return lengths[row % n]; }
};

// Counts the values that lie before the crop's first one in the plane. The plane holds focus
// pixels only, so the offset comes from counting them and not from sensor coordinates.
void find_pixels(const SensorDescr& sensorDescr, const FocusLayout& layout, const Rect& crop,
                 const Rect& fpcRect, PixelEngine::Geometry::AFE& to) {
    const FocusLayout plane = cropped(sensorDescr.focusLayout, fpcRect);
    const RowLengths lengths(plane);
    const Vector2 imageSize = fpcRect.size;
    // Relative to the corner of fpcRect, because plane is cropped again from there.
    const Rect cropRegion = {{crop.start.x - fpcRect.start.x, crop.start.y - fpcRect.start.y},
                             crop.size};
    PELLUM_CHECK(ASSERT, PDAF::Rect::WithSize(imageSize).containsRect(cropRegion));

    // All rows above the crop, over the full width of the plane.
    const FocusLayout above = cropped(plane, Rect::WithSize({imageSize.x, cropRegion.start.y}));
    const FocusLayout left =
        cropped(plane, {{0, cropRegion.start.y}, {cropRegion.start.x, crop.size.y}});
    int cropCountX, cropCountY, aboveCountX, aboveCountY, leftCountX, leftCountY;
    FocusLayout::GetCombinedCount(layout, cropCountX, cropCountY);
    FocusLayout::GetCombinedCount(above, aboveCountX, aboveCountY);
    FocusLayout::GetCombinedCount(left, leftCountX, leftCountY);
    // Nothing lies to the left if the crop begins at the plane's edge, so there are no rows to
    // compare then.
    PELLUM_CHECK_TEXT(ASSERT, "cropCountY == leftCountY",
                      left.count == 0 || cropCountY == leftCountY);

    // Three rows above with 80, 40 and 80 values and 10 pixels to the left make 200 + 20 = 220
    // values, or 440 bytes at two bytes each.
    std::uint32_t before = 2 * static_cast<std::uint32_t>(leftCountX);
    for (int row = 0; row < aboveCountY; ++row)
        before += lengths[row];
    to.fpcOffset = 2 * before;
    // The turn of the lengths goes on from the rows above: after three rows, the crop's first row
    // has the second length.
    to.fpcStrides[0] = 2 * lengths[aboveCountY];
    to.fpcStrides[1] = 2 * lengths[aboveCountY + 1];
}

} // namespace

void GetPixelEngineInputGeometryForCrop(const SensorDescr& sensorDescr, unsigned int mode,
                                        unsigned int verticalMode, const Rect& crop,
                                        const Rect* afeRects, const Rect* fpcRects,
                                        PixelEngine::Geometry::AFE* afeGeom) {
    const Grid& grid = sensorDescr.focusGrid;
    Rect crops[2] = {};
    // A scaler without a part of the crop keeps these defaults, as the loop skips it.
    std::fill_n(afeGeom, 2, PixelEngine::Geometry::AFE{});
    split(grid, crop, afeRects, crops);
    for (int k = 0; k < 2; ++k) {
        if (crops[k].isEmpty()) continue;
        const Rect& afeRect = afeRects[k];
        // Crop and rectangle must both consist of whole cells, or the divisions below would cut
        // off a remainder unnoticed.
        PELLUM_CHECK(PRE, ((crops[k].start.x - sensorDescr.focusGrid.startX) %
                           sensorDescr.focusGrid.spacingX) == 0);
        PELLUM_CHECK(PRE, ((crops[k].start.y - sensorDescr.focusGrid.startY) %
                           sensorDescr.focusGrid.spacingY) == 0);
        PELLUM_CHECK(PRE, (crops[k].size.x % sensorDescr.focusGrid.spacingX) == 0);
        PELLUM_CHECK(PRE, (crops[k].size.y % sensorDescr.focusGrid.spacingY) == 0);
        PELLUM_CHECK_TEXT(PRE, "afeRect.containsRect(crop)", afeRect.containsRect(crops[k]));
        PELLUM_CHECK(PRE, ((afeRect.start.x - sensorDescr.focusGrid.startX) %
                           sensorDescr.focusGrid.spacingX) == 0);
        PELLUM_CHECK(PRE, ((afeRect.start.y - sensorDescr.focusGrid.startY) %
                           sensorDescr.focusGrid.spacingY) == 0);
        PELLUM_CHECK(PRE, (afeRect.size.x % sensorDescr.focusGrid.spacingX) == 0);
        PELLUM_CHECK(PRE, (afeRect.size.y % sensorDescr.focusGrid.spacingY) == 0);
        PELLUM_CHECK_TEXT(PRE, "false", verticalMode <= 1);

        const FocusLayout layout = cropped(sensorDescr.focusLayout, crops[k]);
        PixelEngine::Geometry::AFE& to = afeGeom[k];
        // -1 means that the crop has no pixels of that direction. Otherwise the first pattern in
        // sorted order sets the type.
        to.initH = to.initV = -1;
        for (const FocusPattern& pattern : layout) {
            PELLUM_CHECK_TEXT(ASSERT, "false", pattern.pixelType <= V1);
            std::int32_t& init = pattern.pixelType <= H1 ? to.initH : to.initV;
            if (init == -1) init = static_cast<std::int32_t>(pattern.pixelType);
        }
        const auto cells_x = [&](int length) {
            return static_cast<std::uint32_t>(length / grid.spacingX);
        };
        const auto cells_y = [&](int length) {
            return static_cast<std::uint32_t>(length / grid.spacingY);
        };
        to.cellCountX = cells_x(afeRect.size.x);
        to.cellCountY = cells_y(afeRect.size.y);
        // From a rectangle at 16 with a spacing of 32, a crop from 80 to 400 gives cells 2 to 12,
        // the end not included.
        to.cellStartX = cells_x(crops[k].start.x - afeRect.start.x);
        to.cellStartY = cells_y(crops[k].start.y - afeRect.start.y);
        to.cellEndX = cells_x(crops[k].end().x - afeRect.start.x);
        to.cellEndY = cells_y(crops[k].end().y - afeRect.start.y);
        to.verticalMode = verticalMode;

        PELLUM_CHECK_TEXT(ASSERT, "false", mode <= PixelEngine::AFE_DUAL);
        // These modes have no separate plane of pixel values, so the offset and strides keep their
        // defaults.
        if (mode >= PixelEngine::AFE) {
            PELLUM_CHECK(PRE, fpcRects[k].isEmpty());
            continue;
        }
        // Ensures that the crop's position in the plane is not negative in find_pixels.
        PELLUM_CHECK(PRE, fpcRects[k].containsRect(afeRects[k]));
        find_pixels(sensorDescr, layout, crops[k], fpcRects[k], to);
    }
}

} // namespace PDAF
