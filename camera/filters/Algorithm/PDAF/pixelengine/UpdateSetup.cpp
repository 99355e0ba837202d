/*
 * Turns a frame's description and a region in sensor pixels into the geometry and parameters that
 * the pixel engine runs on. UpdateSetup() drives it: set_cells() converts the region to focus
 * cells, then either set_shift_map() completes the context for a shift map, or the input geometry,
 * the correlation layout, the scratch buffers and set_params() follow for pixel data. The mini map
 * comes last in both cases. The helpers write into one shared Update and often only where
 * something applies, which is why it has to be zero beyond its head and frame.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/PDAFPixelEngine.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/Update.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/input_geometry.h"
#include "camera/records/channels.h"
#include "camera/records/focus_pixels/curve.h"
#include "pellum/check.h"

#include <cmath>
#include <span>

namespace PDAF {
namespace {

using namespace PixelEngine;
using u32 = std::uint32_t;

// Tiles and region have to be whole numbers of grid cells, so the divisions below lose nothing.
// The tiles may reach beyond the region, which leaves the last ones partly filled, but they can't
// fall short of it.
void set_cells(const SensorDescr& descr, const Update& update, Geometry& geometry) {
    const Grid& grid = descr.focusGrid;
    const Vector2 roiSize = update.subsetSensorRect.size, tileSize = update.tileSize,
                  tiles = update.subsetTileRect.size;
    PELLUM_CHECK_TEXT(ASSERT, "(roiSize > 0).all()", roiSize.x > 0 && roiSize.y > 0);
    PELLUM_CHECK_TEXT(ASSERT, "(tiles.size >= 0).all()", tiles.x >= 0 && tiles.y >= 0);
    PELLUM_CHECK_TEXT(ASSERT, "(tileSize > 0).all()", tileSize.x > 0 && tileSize.y > 0);
    PELLUM_CHECK_TEXT(ASSERT, "(tileSize * (tiles.size) >= roiSize).all()",
                      tileSize.x * tiles.x >= roiSize.x && tileSize.y * tiles.y >= roiSize.y);
    PELLUM_CHECK(ASSERT, (tileSize.x % grid.spacingX) == 0);
    PELLUM_CHECK(ASSERT, (tileSize.y % grid.spacingY) == 0);
    PELLUM_CHECK_TEXT(ASSERT, "(roiSize .x % grid.spacingX) == 0", roiSize.x % grid.spacingX == 0);
    PELLUM_CHECK_TEXT(ASSERT, "(roiSize .y % grid.spacingY) == 0", roiSize.y % grid.spacingY == 0);
    geometry.type = descr.arrangement;
    geometry.roi = {u32(roiSize.x / grid.spacingX), u32(roiSize.y / grid.spacingY)};
    geometry.tile = {u32(tileSize.x / grid.spacingX), u32(tileSize.y / grid.spacingY),
                     static_cast<std::uint16_t>(tiles.x), static_cast<std::uint16_t>(tiles.y)};
    // The least tile width is asked for only with three or more tiles across. PAIRS_TOUCH has two
    // records in a cell, so that 8 cells are enough there where other layouts need 15.
    if (geometry.tile.countX < 3) return;
    PELLUM_CHECK_TEXT(ASSERT, "false", geometry.type < LAYOUTS);
    if (geometry.type == PAIRS_TOUCH)
        PELLUM_CHECK_TEXT(ASSERT, "pGeometry->tile.cellCountX * 2 >= 15",
                          geometry.tile.cellCountX * 2 >= 15);
    else
        PELLUM_CHECK_TEXT(ASSERT, "pGeometry->tile.cellCountX >= 15",
                          geometry.tile.cellCountX >= 15);
}

/// Lays profiles along an axis. `least` rows make a good one.
Geometry::Correlation profiles(u32 length, u32 tileAlong, u32 tilesAlong, u32 rows, u32 tileRows,
                               u32 least, u32 profileUpsampling) {
    Geometry::Correlation it = {};
    it.minRows = std::min(tileRows, least);
    it.groupCount = 4;
    // Takes the most groups, up to 4, that leave minRows to each. With 16 rows in a tile and at
    // least 7 wanted, 4 groups would have 4 rows and 3 groups 5, so it ends with 2 groups of 8. As
    // minRows is no more than tileRows, one group fits at the latest.
    while (it.groupCount > 1 && (tileRows < it.groupCount || tileRows / it.groupCount < it.minRows))
        --it.groupCount;
    for (u32 i = 0; i < it.groupCount; ++i)
        it.groupRows[i] = tileRows / it.groupCount + (i < tileRows % it.groupCount);
    // Whole tiles give all their groups, and a cut one those that still fit. For 30 rows in tiles
    // of 16 with groups of 8, one tile gives 2 profiles and the 14 rows left give a third; the
    // last 6 make another only if minRows allows it.
    it.profileCount = rows / tileRows * it.groupCount;
    u32 left = rows % tileRows;
    for (const u32 group : std::span(it.groupRows, it.groupCount))
        if (left >= group) {
            ++it.profileCount;
            left -= group;
        }
    if (left >= it.minRows) ++it.profileCount;

    PELLUM_CHECK(ASSERT, (PDAF::PixelEngine::CORR_SHIFTMAX % profileUpsampling) == 0);
    it.profileSize = length;
    it.profileUpsampling = profileUpsampling;
    // Samples are put between neighbours only, so 128 of them upsampled by 4 give 127 * 4 + 1 =
    // 509.
    it.upsampledSize = (length - 1) * profileUpsampling + 1;
    if (tilesAlong == 0) return it;
    // Chunks keep CORR_SHIFTMAX upsampled samples away from both ends, so that a shift by as much
    // still finds samples. The test for chunkEnd keeps the unsigned difference from wrapping when
    // a profile is shorter than its margins.
    const u32 margin = CORR_SHIFTMAX / profileUpsampling;
    it.chunkStart = margin * profileUpsampling;
    it.chunkEnd = length > margin + 1 ? (length - 1 - margin) * profileUpsampling : 0;
    it.chunkSize = profileUpsampling * tileAlong;
    // A chunk is as long as a tile, and a last one that is cut counts if it has at least 16
    // samples. With a chunkSize of 64, a chunkEnd of 480 gives 7 whole chunks and one of 32, so 8;
    // a chunkEnd of 460 leaves only 12 over and gives 7.
    it.chunkCount =
        it.chunkSize < 16 ? 0 : it.chunkEnd / it.chunkSize + (it.chunkEnd % it.chunkSize > 15);
    PELLUM_CHECK_TEXT(
        ASSERT,
        "corrGeometry.chunkCount * corrGeometry.profileCount <= PDAF::PixelEngine::CORR_NCHUNKS",
        it.chunkCount * it.profileCount <= CORR_NCHUNKS);
    return it;
}

void set_correlation(Geometry& geometry) {
    const auto& [roi, tile] = std::pair(geometry.roi, geometry.tile);
    const bool low = geometry.type == PAIRS_CROSS_LOW; // with rows half as far apart
    geometry.corr[0] = profiles(roi.cellCountX, tile.cellCountX, tile.countX, roi.cellCountY,
                                tile.cellCountY, low ? 12 : 7, 4);
    // The second set runs down the columns, with the axes swapped, and exists only for the cross
    // layouts, which have vertical rows. Others get a profileSize of 0, hence no profiles.
    geometry.corr[1] = low || geometry.type == PAIRS_CROSS
                           ? profiles(roi.cellCountY, tile.cellCountY, tile.countY, roi.cellCountX,
                                      tile.cellCountX, low ? 6 : 7, low ? 2 : 4)
                           : Geometry::Correlation{.upsampledSize = 1};
}

/// The sensor's noise at 65 signal levels, with 6 fraction bits.
void set_noise(const FrameInfo& frame, std::uint16_t (&table)[65]) {
    const auto [na, nb, nc] = frame.noiseModel;
    const float g = frame.sensorGain;
    const float a = nc * na * (nc * na), c = 8 * nc * nb * (8 * nc * nb);
    // Fits a variance of the form A + B * g * g through two points: a gain of 1 gives a, and a
    // gain of 8 gives c. The factors are 64/63 and 1/63, since 8 * 8 - 1 = 63. The part that grows
    // with the signal is added for each level below, in steps of 16.
    const float base = a * 1.0158731f - c * 0.015873017f + g * g * (c - a) * 0.015873017f;
    for (int i = 0; i < 65; ++i) {
        const float variance = base + nc * (g * static_cast<float>(16 * i));
        // A variance of 4 is a noise of 2 and is stored as 128. The fit can fall below zero, where
        // a root would be no number, and the cap keeps the cast within 16 bits.
        table[i] =
            variance >= 0
                ? static_cast<std::uint16_t>(std::min(64 * std::sqrt(variance) + 0.5f, 65535.0f))
                : 0;
    }
    table[0] = std::max<std::uint16_t>(table[0], 1);
}

/// How the layouts differ in what makes a measure good.
struct Expectations {
    float weight;
    Params::ContrastStep contrast[4];
    u32 countDivisor, weightFactor;
};
// Indexed with the sensor's arrangement, so the rows have to stay in the order of the layout
// values.
constexpr Expectations expectations[LAYOUTS] = {
    {3, {{5, 200}, {10, 50}, {20, 10}, {-1, 3}}, 1, 256},
    {3, {{5, 200}, {10, 50}, {20, 10}, {-1, 3}}, 1, 256},
    {0.5f, {{5, 200}, {10, 50}, {20, 10}, {-1, 3}}, 1, 768},
    {6, {{2, 200}, {5, 50}, {10, 10}, {-1, 3}}, 2, 256}};

/// The brighter the scene, the more flare is possible. A row of -1 is never reached.
Params::Flare flare(std::uint16_t lux) {
    Params::Flare it = {1,
                        {10, 25, 50, 75, 90},
                        {},
                        {{0, 0, 0.04f, 0.06f, 0.08f},
                         {0, 0, 0.05f, 0.075f, 0.1f},
                         {0, 0, 0.08f, 0.1f, 0.15f},
                         {0, 0, 0.2f, 0.3f, 0.5f}}};
    // At a lux of 600 only the first row of thresholds stays, at 250 or less none does, and above
    // 1000 the first four do.
    const int possible = lux > 1000 ? 4 : lux > 250 ? 1 : 0;
    for (int i = possible; i < Params::Flare::NINTENSITIES; ++i)
        std::ranges::fill(it.thresholds[i], -1.0f);
    return it;
}

void set_fusion(const FocusTuning::Engine& tuning, std::uint16_t lux, float noise, Fusion& fusion) {
    constexpr std::uint16_t dark = 16;
    fusion = tuning.fusion;
    if (fusion.enabled == 0) return;
    // The curves are scaled in the update's own copy, so the tuning stays as it is for the next
    // one. In the dark the noise doesn't change the confidence. Scaled confidences are capped at
    // 1, ratios are not.
    const float confidence = lux < dark ? 1 : EstimateCurve(tuning.fusionConfidenceGain, noise);
    const float ratio = EstimateCurve(tuning.fusionRatioGain, noise);
    for (CurvePoint& point : fusion.confidenceCurve)
        point.y = std::min(point.y * confidence, 1.0f);
    for (CurvePoint& point : fusion.ratioCurveCorr)
        point.y *= ratio;
    // A level of 0 in the tuning means that the correlation is never required, however strong the
    // noise.
    fusion.requireCorrelation =
        tuning.fusionRequireLevel != 0 && noise >= tuning.fusionRequireLevel;
}

void set_params(const SensorDescr& descr, RoiType roiType, unsigned char mergeMode,
                Update& update) {
    constexpr CurvePoint flare_thresholds[] = {{0, 20}, {50, 15}, {75, 6}, {100, 3}, {200, 2}};
    constexpr CurvePoint sign_mix[] = {{0.1f, 0.25f}, {0.2f, 0.4f}, {0.5f, 0.55f}, {0.9f, 0.7f},
                                       {2.6f, 0.85f}, {3.7f, 1},    {4.4f, 1},     {6.1f, 1},
                                       {8.9f, 1},     {10, 1}};
    const FrameInfo& frame = update.frameInfo;
    const FocusTuning::Engine& tuning = descr.focusTuning.engine;
    const Expectations& expected = expectations[descr.arrangement];
    const auto& [dc0, dc1, dc2, dc3] = descr.defocusConversion;
    const float noise = frame.noise();
    Context& context = update.context;
    Params& params = context.params;

    context.shiftOffset = dc0;
    context.shiftGain = dc1;
    context.defocusScale = dc2 * dc3;
    context.reserved1 = 1;
    context.afeValueShift = 4;
    update.biasScale = -((dc2 * dc3) * (dc1 * dc0));
    set_noise(frame, update.noiseTable);
    // Entry 32 is the noise at a signal of 512. Its square has 12 fraction bits, of which the
    // shift leaves 2: a noise of 2 is 128 here, and 128 * 128 >> 10 = 16, four times its variance
    // of 4. The square of any 16-bit entry fits into 32 bits.
    const u32 t = update.noiseTable[32];
    params.noiseVariance = static_cast<std::int32_t>(t * t >> 10);
    context.weightNormalizer =
        static_cast<float>(t * t) / 8192 * (dc1 / 2.5f * (dc1 / 2.5f)) * expected.weight;

    params.flow.levels[0] = static_cast<u32>(tuning.levels[0]);
    params.flow.levels[1] = static_cast<u32>(tuning.levels[1]);
    PELLUM_CHECK_TEXT(ASSERT, "pParams->levels[0] == 1", params.flow.levels[0] == 1);
    params.signMixGain = frame.channel != WIDE_CAM_CH ? 0 : EstimateCurve(sign_mix, noise);
    const int roiClass = static_cast<int>(roiType) >> 4;
    PELLUM_CHECK_TEXT(ASSERT, "false", roiClass <= 2);
    params.overrideFlagged = roiClass != 0;
    std::ranges::copy(expected.contrast, params.contrastSteps);
    params.mergeMode = mergeMode;
    params.checkValid = params.checkRange = 1;
    params.minPosition = 5;
    params.maxPosition = 0x7FFFFFFF;
    params.levelChecks[0] = {1, expected.countDivisor, expected.weightFactor, 2048, 384};
    params.levelChecks[1] = {1, expected.countDivisor, expected.weightFactor, 1024, 200};
    params.flareCheck = 1;
    // The second input counts for a quarter: 10 and 200 give 50, where the curve has 15, so the
    // threshold is 0.15.
    params.flareThreshold =
        EstimateCurve(flare_thresholds, std::max(std::abs(frame.flareInput[0]),
                                                 0.25f * std::abs(frame.flareInput[1]))) /
        100;
    params.flareThresholdFlared = 0.075f;
    set_fusion(tuning, frame.lux, noise, params.fusion);

    params.shiftMin = -CORR_SHIFTMAX;
    params.shiftMax = CORR_SHIFTMAX - 1;
    params.saturationLevel = 56000;
    params.saturationCount = 4;
    params.peakTolerance = -0.005f;
    params.ambiguityMargin = 0.01f;
    params.flatTolerance = 0.009f;
    params.minRange = 0.02f;
    params.minChunkContrast = 450;
    params.minChunkConfidence = 0.7f;
    params.contrastAtMinConfidence = 1000;
    params.contrastAtFullConfidence = 640;
    params.minConfidence = 0.6f;
    params.saturationCheck = params.ambiguityCheck = params.chunkValidation =
        tuning.corrChecks >= 1;
    params.neighbourhood = static_cast<std::int16_t>(tuning.neighbourhood);
    params.contrastGain = tuning.neighbourhood == 3 ? 8263 : 2867;
    params.flare = flare(frame.lux);
}

/// One axis of a region in a shift map.
struct MapRange {
    MapRange(int regionStart, int regionSize, int tileSize, int tiles, int mapStart, int mapSize,
             int cells) {
        // Rounds to the nearest cell: with 64 cells over 4000 pixels, a length of 100 is 1.6 cells
        // and becomes 2. Both ends are then held within the map, and a region outside it gets an
        // empty range, as end can't come before first.
        const auto to_cells = [&](int length) { return (cells * length + mapSize / 2) / mapSize; };
        const int offset = regionStart - mapStart;
        first = std::min(std::max(to_cells(offset), 0), cells);
        end = std::min(std::max(to_cells(offset + regionSize), first), cells);
        tile = std::max(to_cells(tileSize), 1); // one narrower than half a cell has one, too
        // Rounding can make the tiles too small for their count, so they grow until they cover the
        // range. Ten cells in tiles of 3 would take 4 tiles; if there are only 3, a tile gets (9 +
        // 3) / 3 = 4 cells.
        if ((end - first - 1 + tile) / tile > tiles) tile = (end - first - 1 + tiles) / tiles;
    }
    int first, end, tile;
};

void set_shift_map(const Sensor& sensor, Update& update) {
    const FrameInfo::ShiftMap& shiftMap = update.frameInfo.shiftMap;
    const Rect& region = update.sensorRect;
    PELLUM_CHECK_TEXT(ASSERT, "(update.sensorRect.size > 0).all()", !region.isEmpty());
    PELLUM_CHECK(ASSERT, !shiftMap.rect.isEmpty());
    // The range covers the whole region and all its tiles, unlike the cells from set_cells(),
    // which cover the subset.
    const MapRange x(region.start.x, region.size.x, update.tileSize.x, update.tileCount.x,
                     shiftMap.rect.start.x, shiftMap.rect.size.x, int(shiftMap.columns));
    const MapRange y(region.start.y, region.size.y, update.tileSize.y, update.tileCount.y,
                     shiftMap.rect.start.y, shiftMap.rect.size.y, int(shiftMap.rows));
    using u16 = std::uint16_t;
    Context& context = update.context;
    context.geometry.shiftMap = {u16(x.first),    u16(y.first), u16(x.end),  u16(y.end),
                                 shiftMap.stride, u16(x.tile),  u16(y.tile), 0};
    context.shiftOffset = 0.15f;
    context.shiftGain = 2.5f;
    context.defocusScale = sensor.config.binningX >= 2 && sensor.config.binningY >= 2 ? 3.8f : 3.7f;
    auto& params = context.params.shiftMap;
    params.enabled = 1;
    params.minCount = 24;
    params.keepPercent = 85;
    params.offset = static_cast<std::int16_t>(-shiftMap.offset);
    params.gain = shiftMap.gain;
    params.window = 3;
}

void set_mini_map(const MiniMap& from, const Update& update, Context& context) {
    auto& map = context.params.miniMap;
    auto& place = context.geometry.miniMap;
    map.enabled = map.low = map.high = 0;
    place = {};
    if (from.columns == 0 || from.rows == 0 || from.stride == 0) return;
    const auto columns = static_cast<std::int32_t>(from.columns), rows = from.rows;
    const Vector2 start = update.subsetSensorRect.start;
    map.enabled = 1;
    map.low = from.low;
    map.high = from.high;
    // Positions and tile sizes are in 256ths of a map cell. With 40 columns over a width of 4000,
    // a tile of 160 pixels is 40 * 256 * 160 / 4000 = 409, or about 1.6 cells. Dividing last keeps
    // that fraction.
    place = {static_cast<std::uint16_t>(columns),
             static_cast<std::uint16_t>(rows),
             static_cast<std::uint16_t>(from.stride),
             0,
             columns * 256 * (start.x - from.x) / from.width,
             rows * (start.y - from.y) * 256 / from.height,
             columns * 256 * update.tileSize.x / from.width,
             update.tileSize.y * 256 * rows / from.height};
    const std::uint64_t used = from.stride * static_cast<std::uint64_t>(rows);
    std::copy_n(from.data, std::min<std::uint64_t>(used, sizeof(map.data)), map.data);
}

} // namespace

void UpdateSetup(const Sensor& sensor, unsigned int mode, RoiType roiType, bool correlation,
                 unsigned char mergeMode, const MiniMap& miniMap, Update& update) {
    const SensorDescr& descr = *sensor.pDescr;
    const FrameInfo& frame = update.frameInfo;
    const Vector2 end = update.subsetTileRect.end();
    PELLUM_CHECK_TEXT(ASSERT, "(update.subsetTileRect.end() <= update.tileCount).all()",
                      end.x <= update.tileCount.x && end.y <= update.tileCount.y);
    PELLUM_CHECK_TEXT(ASSERT, "update.frameInfo.crop.containsRect(update.subsetSensorRect)",
                      frame.crop.containsRect(update.subsetSensorRect));
    PELLUM_CHECK_TEXT(ASSERT, "false", mode <= SHIFTMAP);

    Context& context = update.context;
    Geometry& geometry = context.geometry;
    context.contextTag = 272;
    context.inputMode = mode;
    context.engineImpl = 0;
    context.lensPosition = frame.focusPosition;
    // Has to come first, as the correlation's layout is built from the type and the cell counts
    // set here.
    set_cells(descr, update, geometry);
    if (mode == SHIFTMAP) {
        set_shift_map(sensor, update);
    } else {
        PELLUM_CHECK_TEXT(ASSERT, "false", descr.arrangement < LAYOUTS);
        GetPixelEngineInputGeometryForCrop(descr, mode, frame.afe.verticalMode,
                                           update.subsetSensorRect, frame.afe.rects,
                                           frame.fpc.rects, geometry.afe);
        context.params.correlationEnabled =
            descr.focusTuning.engine.corrSupported != 0 && correlation;
        if (context.params.correlationEnabled != 0) set_correlation(geometry);
        // Needs the correlation's geometry. Without correlation that is still zero, and all
        // buffers come out empty.
        SetupBuffers(&context);
        set_params(descr, roiType, mergeMode, update);
    }
    set_mini_map(miniMap, update, context);
}

} // namespace PDAF
