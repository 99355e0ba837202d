/*
 * Cuts a part of the sensor into tiles on the focus grid and deals them out in pieces of whole
 * columns. GetTiling fixes the number and size of the tiles, GetNextChunk walks over the columns
 * with a cursor that the caller keeps, and GetValidUpdateSubset picks the tiles of a finished
 * piece that can be stored. The last two share margin(): pieces overlap by twice what is dropped
 * at an inner edge, so the kept columns join without a gap.
 */
#include "camera/filters/Algorithm/PDAF/region/tiling.h"

#include "camera/filters/Algorithm/PDAF/axes.h"
#include "pellum/check.h"

namespace PDAF {
namespace {

constexpr int parts(int length, int part) { return (length - 1 + part) / part; }

/// One axis of a tiling, in cells of the focus grid.
struct Cells {
    /// A last tile narrower than this makes the others wider instead.
    static constexpr int narrow = 64; // pixels

    // The first two count grid steps, while step itself is in pixels.
    int cells, tile, step;

    int count() const { return parts(cells, tile); }
    // 33 cells in tiles of 8 with a step of 4 would leave a last tile of 4 pixels, so 4 tiles of 9
    // cells replace the 5. Rounding up can't raise the count, so a limit that held before still
    // holds.
    void even_out() {
        int tiles = count();
        tile = std::min(tile, cells);
        const int sliver = cells % tile * step;
        if (sliver == 0 || sliver >= narrow || tiles < 2) return;
        --tiles;
        tile = parts(cells, tiles);
    }
};

/// How many tiles at a piece's inner edge lack neighbours.
int margin(int level0, int level1, int neighbourhood) {
    return std::max({level0 - 1, level1 - 1, neighbourhood > 0 ? (neighbourhood - 1) / 2 : 0, 0});
}

} // namespace

void GetTiling(const Sensor& sensor, const Rect& clipRect, const Rect& roi, int tileCountMax,
               Rect& sensorRect, Vector2& tileCount, Vector2& tileSize) {
    const SensorDescr& descr = *sensor.pDescr;
    const Vector2 step = {descr.focusGrid.spacingX, descr.focusGrid.spacingY},
                  focusTileSize = {descr.focusTuning.tileSizeX, descr.focusTuning.tileSizeY};
    // Whatever lies nearer to a point of the grid than to the next belongs to it.
    const Rect wanted = Rect{{roi.start.x - step.x / 2, roi.start.y - step.y / 2},
                             {roi.size.x + step.x - 1, roi.size.y + step.y - 1}}
                            .intersected(clipRect);
    Vector2 start = wanted.start, end = wanted.end();
    const bool empty = Grid::SnapRect(descr.focusGrid, start.x, start.y, end.x, end.y);
    sensorRect = Rect::between(start, end);
    tileCount = tileSize = {0, 0};
    if (empty) return;

    PELLUM_CHECK_TEXT(ASSERT, "(step > 0).all()", step.x > 0 && step.y > 0);
    PELLUM_CHECK(ASSERT, (focusTileSize.x % step.x) == 0);
    PELLUM_CHECK(ASSERT, (focusTileSize.y % step.y) == 0);
    Cells x = {sensorRect.size.x / step.x, focusTileSize.x / step.x, step.x},
          y = {sensorRect.size.y / step.y, focusTileSize.y / step.y, step.y};
    // Tiles grow by one cell on both axes until the product fits. The limit must be at least 1,
    // because neither count falls below that.
    for (; x.count() * y.count() > tileCountMax; ++x.tile, ++y.tile)
        ;
    x.even_out();
    y.even_out();
    tileCount = {x.count(), y.count()};
    tileSize = {x.tile * step.x, y.tile * step.y};
    PELLUM_CHECK_TEXT(ASSERT, "tileCount.product() <= tileCountMax",
                      tileCount.x * tileCount.y <= tileCountMax);
}

Rect GetNextChunk(const FocusTuning::Engine& engine, const Vector2& tileCount, int tileBudget,
                  int& next) {
    constexpr int most = PixelEngine::NTILES;
    const int lost = 2 * margin(engine.levels[0], engine.levels[1], engine.neighbourhood);
    const int budget = tileBudget >= 1 && tileBudget < most ? tileBudget : most;
    // With lost + 1 columns the cursor moves on by at least one, however small the budget is.
    const int columns =
        std::min(std::max(tileCount.y == 0 ? 0 : budget / tileCount.y, lost + 1), tileCount.x);
    const int start = std::clamp(next, 0, tileCount.x - columns), end = start + columns;
    // 10 columns in pieces of 4 with a margin of 1 start at 0, 2, 4 and 6, then at 0 again.
    next = end < tileCount.x ? end - lost : 0;
    return {{start, 0}, {columns, tileCount.y}};
}

void GetValidUpdateSubset(const Update& update, const Vector2& tileCount, Rect& src, Rect& dst) {
    const PixelEngine::Params& params = update.context.params;
    const auto& levels = params.flow.levels;
    const int lost = margin(static_cast<int>(levels[0]), static_cast<int>(levels[1]),
                            params.correlationEnabled != 0 ? params.neighbourhood : 0);
    const Rect& chunk = update.subsetTileRect;
    src = {{0, 0}, chunk.size};
    for (const auto axis : axes) {
        // Only inner edges lose tiles: at the region's own edge no other piece could supply them.
        const int before = chunk.start.*axis > 0 ? lost : 0,
                  after = tileCount.*axis > chunk.end().*axis ? lost : 0;
        src.start.*axis = before;
        src.size.*axis -= before + after;
    }
    dst = Rect{{chunk.start.x + src.start.x, chunk.start.y + src.start.y}, src.size}.intersected(
        Rect::WithSize(tileCount));
    // If the tiling has fewer tiles than the piece reaches to, dst was cut at its far end. src
    // must shrink alike, since the two are matched tile by tile.
    src.size = {std::min(src.size.x, dst.size.x), std::min(src.size.y, dst.size.y)};
}

} // namespace PDAF
