/*
 * Keeps a region of the sensor as a grid of tiles, with what the engine measured in each and a
 * summary over them. set() lays out the grid and marks the inner tiles, getNextChunk() picks the
 * tiles to measure next, and update() copies the results back, smooths the weights and sums up.
 * Results only reach the tiles of a region that is active and has been set. clear() drops the
 * measurements but keeps the grid, unset() drops both.
 */
#include "camera/filters/Algorithm/PDAF/region/Region.h"

#include "camera/filters/Algorithm/PDAF/axes.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <cmath>

namespace PDAF {
namespace {

using PixelEngine::Measure;

/// A part of an axis of the tiling that loses tiles at both ends.
struct Middle {
    int start, size;
    void shrink() {
        ++start;
        size -= 2;
    }
};

/// The tiles that count as the inner part of a region. A default region's has a largest size.
Middle inner_part(int tiles, int tileSize, int roiClass, int limit) {
    // Shrinking needs five tiles, so it leaves at least three. A user's region loses one tile at
    // each end, a default one as many as the limit asks: 11 tiles of 160 against 1000 go to 9, 7
    // and then 5, which measure 800.
    constexpr int fewest = 5;
    Middle it = {0, tiles};
    if (roiClass == USER_CLASS && it.size >= fewest) it.shrink();
    if (roiClass == DEFAULT_CLASS && limit != 0)
        while (it.size >= fewest && it.size * tileSize > limit)
            it.shrink();
    return it;
}

/// A host can answer anything.
void distrust(Measure& measure) {
    constexpr float farthest = 32768; // no lens has so many positions
    // Negated so that NaN is caught too, as it fails every comparison. Without VALID the measure
    // stays out of summarise() and applyDefocus().
    if (!(std::abs(measure.defocus) < farthest)) {
        measure.defocus = 0;
        measure.flags &= static_cast<std::uint8_t>(~PixelEngine::VALID);
    }
    // A negative error stands for none, and setGainErrorsOutsideRect() skips it.
    if (!std::isfinite(measure.gainError)) measure.gainError = -1;
}

// Stops at the largest 32-bit value where a plain cast would wrap to a small one.
std::uint32_t limited(std::uint64_t sum) {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(sum, 0xFFFFFFFF));
}

} // namespace

// --- where it is ---------------------------------------------------------------------------------

void Region::set(const Sensor& sensor, const Rect& clip, const Rect& wanted, RoiType type) {
    const SensorDescr& descr = *sensor.pDescr;
    roi = wanted;
    // An empty clip stands for the whole sensor.
    clipRect = clip.isEmpty() ? Rect::WithSize({descr.sizeX, descr.sizeY}) : clip;
    roiType = type;
    // Works out sensorRect, tileCount and tileSize, on which everything below depends.
    GetTiling(sensor, clipRect, roi, tilesMax, sensorRect, tileCount, tileSize);
    // Only tiles beyond the new grid are reset; those within keep their measurements and just get
    // a new inner mark.
    std::fill(tiles + tiling(), std::end(tiles), Tile());

    const int roiClass = class_of(type);
    PELLUM_CHECK_TEXT(ASSERT, "false", roiClass < ROI_CLASSES);
    const Vector2 limit = descr.focusTuning.roiSize[2];
    const Middle x = inner_part(tileCount.x, tileSize.x, roiClass, limit.x),
                 y = inner_part(tileCount.y, tileSize.y, roiClass, limit.y);
    const Rect inner = {{x.start, y.start}, {x.size, y.size}};
    Tile* tile = tiles;
    for (int row = 0; row < tileCount.y; ++row)
        for (int column = 0; column < tileCount.x; ++column)
            tile++->inner = inner.containsRect({{column, row}, {1, 1}});
}

// The tiles are reset before clear(), which would preserve their inner marks.
void Region::unset() {
    if (roiType == RoiType::NOTSET) return;
    std::fill(std::begin(tiles), std::end(tiles), Tile());
    clear();
    roi = clipRect = sensorRect = {};
    tileSize = tileCount = {};
    nextChunk_ = 0;
    age = never;
    roiType = RoiType::NOTSET;
    active = false;
}

// A region without a wanted rectangle has no grid to redo, so the clip is just kept for later.
void Region::setSensorClipRect(const Sensor& sensor, const Rect& clip) {
    if (clip == clipRect) return;
    if (roi.isEmpty())
        clipRect = clip;
    else
        set(sensor, clip, roi, roiType);
}

// The inner mark comes from the grid and not from a measurement, so it survives.
void Region::clear() {
    for (Tile& tile : tiles) {
        const bool inner = tile.inner;
        tile = {};
        tile.inner = inner;
    }
    summary = {};
    flare = 0;
}

// The last tiles may reach beyond the region and are cut there: in a region 400 wide, the third
// tile of 160 ends at 400 and not at 480.
Rect Region::getSensorRectForTiles(const Rect& tileRect) const {
    const Rect all = {{sensorRect.start.x + tileRect.start.x * tileSize.x,
                       sensorRect.start.y + tileRect.start.y * tileSize.y},
                      {tileRect.size.x * tileSize.x, tileRect.size.y * tileSize.y}};
    return Rect::between(all.start, {std::min(all.end().x, sensorRect.end().x),
                                     std::min(all.end().y, sensorRect.end().y)});
}

// --- what was measured ---------------------------------------------------------------------------

Rect Region::getNextChunk(const FocusTuning::Engine& engine, int tileBudget) {
    // The age starts over when a chunk is handed out, not when its results arrive.
    age = 0;
    return GetNextChunk(engine, tileCount, tileBudget, nextChunk_);
}

void Region::update(const Update& update, std::uint32_t logFlags) {
    constexpr std::uint32_t log_gain_errors = 0x100;
    const PixelEngine::Output& output = update.context.output;
    // Taken before the check below, so an inactive region learns the flare as well.
    flare = output.flare.intensity;
    Rect src, dst;
    GetValidUpdateSubset(update, tileCount, src, dst);
    if (!active || src.isEmpty()) return;

    for (int row = 0; row < src.size.y; ++row)
        for (int column = 0; column < src.size.x; ++column) {
            // The two grids have different row lengths. In a subset 4 tiles wide, column 2 of row
            // 1 is tile 6; with dst starting at (3, 2) in a region 10 wide, it goes to 5 + 3 * 10
            // = 35.
            const int from =
                          src.start.x + column + (src.start.y + row) * update.subsetTileRect.size.x,
                      to = dst.start.x + column + (dst.start.y + row) * tileCount.x;
            PELLUM_CHECK_TEXT(ASSERT, "both are tiles", from < tilesMax && to < tilesMax);
            Tile& tile = tiles[to];
            // Saved first, because the assignment overwrites it. The weight then moves a quarter
            // of the way: from 100 towards 140 it becomes 110. The shift rounds down, so a rise of
            // less than 4 has no effect, while a fall of 1 does.
            const int weight = tile.weight8;
            static_cast<PixelEngine::TileResult&>(tile) = output.tiles[from];
            tile.weight8 = static_cast<std::uint8_t>(weight + ((tile.weight8 - weight) >> 2));
            for (Measure& measure : tile.measures)
                distrust(measure);
        }
    // Has to follow distrust(), or a single NaN would spoil the mean.
    summarise();

    if ((logFlags & log_gain_errors) == 0) return;
    const auto percent = [&](int k) { return double{output.flare.percentileValues[k]} * 100; };
    CLogger::Print("PDAF::CH%d %-10s (%3d tiles) 10%% = %4.1f | 25%% = %4.1f | 50%% = %4.1f | "
                   "75%% = %4.1f | 90%% = %4.1f | FLARE = %d\n",
                   update.frameInfo.channel, "GAINERROR", tiling(), percent(0), percent(1),
                   percent(2), percent(3), percent(4), flare);
}

// Averages the defocus of valid tiles by confidence: 2 at 100 and 5 at 200 give 1200 / 300 = 4.
// The mean divides by the full 64-bit sum, not by the capped one. Without any confidence the
// defocus is 0 and flagged as low.
void Region::summarise() {
    std::uint64_t count = 0, confidence = 0;
    float sum = 0;
    for (const Tile& tile : used()) {
        const Measure& it = tile.measures[0];
        if ((it.flags & PixelEngine::VALID) == 0) continue;
        count += it.count;
        confidence += it.confidence;
        sum += it.defocus * static_cast<float>(it.confidence);
    }
    summary.count = limited(count);
    summary.confidence = limited(confidence);
    summary.defocus = confidence == 0 ? 0 : sum / static_cast<float>(confidence);
    summary.flags = confidence == 0 ? PixelEngine::LOW_CONFIDENCE : PixelEngine::VALID;
}

// Moving all valid tiles by the same amount moves their weighted mean by it too, so the summary is
// adjusted directly and not summed again.
void Region::applyDefocus(float delta) {
    const auto apply = [delta](Measure& it) {
        if ((it.flags & PixelEngine::VALID) != 0) it.defocus -= delta;
    };
    for (Tile& tile : used())
        for (Measure& measure : tile.measures)
            apply(measure);
    apply(summary);
}

void Region::setGainErrorsOutsideRect(const Rect& tileRect,
                                      PixelEngine::Output::Flare& flareOutput) const {
    // Appends to the values already there, so errors from several regions can be gathered in one
    // output.
    PELLUM_CHECK_TEXT(ASSERT, "flare.count <= PDAF::PixelEngine::NTILES",
                      flareOutput.count <= tilesMax);
    const Tile* tile = tiles;
    for (int row = 0; row < tileCount.y; ++row)
        for (int column = 0; column < tileCount.x; ++column) {
            // The pointer has to advance for skipped tiles too, to stay in step with row and
            // column.
            const float error = tile++->measures[0].gainError;
            if (tileRect.containsRect({{column, row}, {1, 1}}) || error < 0) continue;
            // Once the list is full, further errors are dropped.
            if (flareOutput.count < tilesMax) flareOutput.values[flareOutput.count++] = error;
        }
}

void Region::info(std::size_t channel, int index) const {
    const auto name = [](RoiType type) {
        switch (type) {
        case RoiType::NOTSET:
            return "NOTSET";
        case RoiType::DEFAULT:
            return "DEFAULT";
        case RoiType::TAP:
            return "TAP";
        case RoiType::HUMAN_FACE:
            return "HUMAN_FACE";
        case RoiType::HUMAN:
            return "HUMAN";
        case RoiType::PET:
            return "PET";
        case RoiType::SALIENCY:
            return "SALIENCY";
        }
        // Reached only by a value that matches no case above.
        PELLUM_CHECK_TEXT(ASSERT, "false", false);
        return "";
    };
    std::uint32_t count = 0, confidence = 0;
    for (const Tile& tile : used()) {
        const Measure& it = tile.measures[0];
        if ((it.flags & PixelEngine::VALID) == 0) continue;
        count += it.count;
        confidence += it.confidence;
    }
    CLogger::Print("CH%zu REGION%d    %-9s [RECT %04d x %04d @ (%04d, %04d)] [TILES %02d x %02d, "
                   "%04d x %04d px] [COUNT %8d, CONF %12d]\n",
                   channel, index, name(roiType), sensorRect.size.x, sensorRect.size.y,
                   sensorRect.start.x, sensorRect.start.y, tileCount.x, tileCount.y, tileSize.x,
                   tileSize.y, static_cast<int>(count), static_cast<int>(confidence));
}

} // namespace PDAF
