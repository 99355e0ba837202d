// The regions of the components, and how they follow crop, zoom and decimation.

#include "camera/common/services/CTuningParamService.h"
#include "camera/filters/FESTAT/pipe/common.h"
#include "camera/filters/FESTAT/pipe/dense_grid.h"
#include "camera/records/pipeline/shading_grid.h"

using festat::Blocks, festat::down4, festat::half_word, festat::has_area, festat::Span;

namespace {

// What the engine can do.
constexpr std::int64_t narrowest_tile = 8, lowest_tile = 4;
// The lowest block height holds for thumbnails and local histograms alike.
constexpr std::int64_t narrowest_thumbnail_step = 16, narrowest_histogram_block = 64,
                       lowest_block = 2;

} // namespace

// Uses the crop and shift that the axes hold at the moment. A result is out of date as soon as
// these change, which is why given_ keeps the unmapped rectangles and they are mapped again at
// each placing.
StatsPipe::Area StatsPipe::Mapped(const sBTRect& rect) const {
    const Area it = Area::of(rect);
    return {x.region(it.x), y.region(it.y)};
}

sBTRect StatsPipe::Unmapped(const sBTRect& rect) const {
    const Area it = Area::of(rect);
    return Area{x.unmap(it.x), y.unmap(it.y)}.rect();
}

// Lets the engine's region setters share one order of corners: start x, start y, end x, end y. The
// area must already be mapped, as nothing is converted here.
void StatsPipe::RegionSet(RegionSetter setter, const Area& area) {
    const auto [x0, y0, x1, y1] = area.region();
    (engine_.*setter)(x0, y0, x1, y1);
}

// --- commands ------------------------------------------------------------------------------------

void StatsPipe::ComponentRegionSet(eCFEStatComponent component, const sBTRect& rect) {
    PELLUM_CHECK_TEXT(ASSERT, "false",
                      component != FESTAT_DPR && component != FESTAT_SLIN &&
                          component < FESTAT_COMPONENT_TOTAL);
    // The decimation's own region is passed on unmapped and isn't kept in given_. The next
    // DecimationAndCropUpdate therefore replaces it.
    if (component == FESTAT_DECIMATION)
        return RegionSet(&StatsEngine::SDECRegionSet, Area::of(rect));
    // Stored before placing, because RegionPlace reads it from here, now and again after each
    // change of crop or decimation.
    given_.regions[component] = rect;
    RegionPlace(component);
}

// The scale comes from the crop alone; the width and height are just logged.
void StatsPipe::CropScaleWindowSet(u16 width, u16 height, const sBTRect& crop) {
    HeaderScaleSet(x.scale(crop.width), y.scale(crop.height));
    // Until this is set, UpdateAFFD and ProcessAWBFDInput let no face move a window.
    zoomConfigured_ = true;
    PELLUM_MESSAGE(DbgLevelGet(), "%s: FD4AF CropScaleSet: w %d, h%d  %d , %d, w %d h %d\n",
                   NameGet(), width, height, crop.x, crop.y, crop.width, crop.height);
}

void StatsPipe::TileIntervalSet(u16 width, u16 height) {
    // Kept for TilesPlace, which works out the interval anew from it at the next placing. The
    // region isn't placed again here.
    given_.tile = {width, height};
    // The engine takes the vertical interval first.
    engine_.TileIntervalSet(half_word(y.scale(height) + 3), half_word(x.scale(width) + 3));
}

void StatsPipe::ThumbnailDownsampleSet(u16 width, u16 height) {
    // The step and the region can arrive in either order: ThumbnailsPlace does nothing until it
    // has a step, and this places the region again once there is one.
    given_.thumbnailStep = {width, height};
    RegionPlace(FESTAT_THUMBNAIL);
}

void StatsPipe::LocalhistConfigSet(const sLocalhistConfig& config) {
    // Has to be stored before RegionPlace, which reads the block size from given_.
    given_.localHistBlock = {config.blockWidth, config.blockHeight};
    engine_.LocalHistogramConfig(config.input);
    RegionPlace(FESTAT_LOCAL_HISTOGRAM);
}

void StatsPipe::StatZoomUpdate(const sCFEStatZoom& zoom) {
    const auto rect = [](const sRect16& it) { return sBTRect{it.x, it.y, it.width, it.height}; };
    CropScaleWindowSet(zoom.scaledWidth, zoom.scaledHeight, rect(zoom.crop));
    // The tile and the step are stored first because placing the regions below reads them. The
    // other way round, the new regions would be divided by the old sizes.
    given_.tile = {zoom.tileWidth, zoom.tileHeight};
    given_.thumbnailStep = {zoom.thumbnailStepX, zoom.thumbnailStepY};
    ComponentRegionSet(FESTAT_TILES, rect(zoom.tiles));
    ComponentRegionSet(FESTAT_AF_TILES, rect(zoom.afTiles));
    ComponentRegionSet(FESTAT_HISTOGRAM_0, rect(zoom.histogram));
    ComponentRegionSet(FESTAT_HISTOGRAM_0B, rect(zoom.histogram));
    ComponentRegionSet(FESTAT_THUMBNAIL, rect(zoom.thumbnail));
    // Makes the next DecimationProcess write the whole configuration for each bank, even where the
    // crop hasn't moved.
    std::ranges::fill(given_.bankIsStale, true);
}

// --- placing -------------------------------------------------------------------------------------

void StatsPipe::RegionPlace(eCFEStatComponent component) {
    // Used by the plain components. Those with a function of their own start again from given_,
    // because they have to fit blocks or tiles and not just a rectangle.
    const Area area = Mapped(given_.regions[component]);
    switch (component) {
    case FESTAT_BLC:
    case FESTAT_IBLC:
    case FESTAT_LSC:
        return engine_.StageRegionSet(component, area.region());
    case FESTAT_COLOR_HISTOGRAM:
        return RegionSet(&StatsEngine::ColorHistogramRegionSet, area);
    case FESTAT_ROW_COLUMN_SUMS:
        return RegionSet(&StatsEngine::LumaRowSumRegionSet, area);
    case FESTAT_HISTOGRAM_0:
        return RegionSet(&StatsEngine::HistogramRegionSet, area);
    case FESTAT_HISTOGRAM_0B:
        return RegionSet(&StatsEngine::Histogram0BRegionSet, area);
    case FESTAT_TILES:
        return TilesPlace();
    case FESTAT_THUMBNAIL:
        return ThumbnailsPlace();
    case FESTAT_LOCAL_HISTOGRAM:
        return LocalHistogramsPlace();
    case FESTAT_FPNS:
        // Nothing goes to the engine here; just the size in the header follows the region.
        header_.fpnsSize = area.size();
        return;
    case FESTAT_AF_TILES:
        return DenseGridPlace(false);
    // Components without a case keep their rectangle in given_ but have nothing to place.
    default:
        return;
    }
}

// Tiles, thumbnails and local histograms keep their number of blocks through every crop and
// decimation. That is why a buffer that was sized before the first frame is large enough for all.

void StatsPipe::TilesPlace() {
    const Area given = Area::of(given_.regions[FESTAT_TILES]);
    // With a tile size, the region and the interval are worked out together, so that they match.
    // Without one, the region is merely mapped and the interval in the engine stays as it is.
    if (given_.tile) {
        const Blocks across = x.blocks(given.x, given_.tile.width, 4, narrowest_tile);
        const Blocks down = y.blocks(given.y, given_.tile.height, 4, lowest_tile);
        RegionSet(&StatsEngine::TileRegisonSet, {across.span, down.span});
        engine_.TileIntervalSet(half_word(down.step), half_word(across.step));
    } else {
        RegionSet(&StatsEngine::TileRegisonSet, Mapped(given.rect()));
    }
    StatHdrTileOffsetUpdate();
}

void StatsPipe::ThumbnailsPlace() {
    // Without a step there are no blocks to fit, so the engine and the header are left alone.
    if (!given_.thumbnailStep) return;
    const Area given = Area::of(given_.regions[FESTAT_THUMBNAIL]);
    const Blocks across =
        x.blocks(given.x, given_.thumbnailStep.width, 2, narrowest_thumbnail_step);
    const Blocks down = y.blocks(given.y, given_.thumbnailStep.height, 2, lowest_block);
    // Where the blocks are too many for the frame, the last ones lie outside and stay black.
    const Area area = {Span::of(x.pulled_in(across.span).start, across.span.size()),
                       Span::of(y.pulled_in(down.span).start, down.span.size())};
    RegionSet(&StatsEngine::ThumbnailRegionSet, area);
    engine_.ThumbnailDownsampleFactorSet(half_word(across.step), half_word(down.step));
    // The header repeats the values that the engine has just been given. Whoever changes one has
    // to change the other, or readers of the buffer will look for the blocks in the wrong place.
    header_.thumbnailStartX = half_word(area.x.start);
    header_.thumbnailStartY = half_word(area.y.start);
    header_.thumbnailDownsampleX = half_word(across.step);
    header_.thumbnailDownsampleY = half_word(down.step);
    header_.thumbnailSize = area.size();
}

void StatsPipe::LocalHistogramsPlace() {
    // The region may be set before the block size is known; LocalhistConfigSet then places it
    // later.
    if (!given_.localHistBlock) return;
    const Area given = Area::of(given_.regions[FESTAT_LOCAL_HISTOGRAM]);
    const Blocks across =
        x.blocks(given.x, given_.localHistBlock.width, 1, narrowest_histogram_block);
    const Blocks down = y.blocks(given.y, given_.localHistBlock.height, 1, lowest_block);
    const Area area = {across.span, down.span};
    RegionSet(&StatsEngine::LocalHistRegionSet, area);
    engine_.LocalHistogramBlockSizeSet(half_word(across.step), half_word(down.step));
    header_.localHistBlockWidth = half_word(across.step);
    header_.localHistBlockHeight = half_word(down.step);
    header_.localHistSize = area.size();
}

// --- shading -------------------------------------------------------------------------------------

void StatsPipe::ShadingGridPlace() {
    // The scaled intervals are worked out first because the offsets below are taken against them,
    // plus one, and not against the intervals that were given.
    const u16 width = half_word(x.scale(given_.shadingInterval.width));
    const u16 height = half_word(y.scale(given_.shadingInterval.height));
    engine_.ShadingGridSet({
        .intervalX = width,
        .intervalY = height,
        .spacingX = half_word(x.scale(given_.shadingSpacing.width)),
        .spacingY = half_word(y.scale(given_.shadingSpacing.height)),
        .offsetX = x.grid_offset(given_.shadingOffset.width, width + 1),
        .offsetY = y.grid_offset(given_.shadingOffset.height, height + 1),
    });
}

void StatsPipe::ShadingProcess(const uLensShadingConfiguration& grid) {
    // A table needs both an address and a size. Without them the stage is switched off and its
    // last grid isn't touched.
    const bool usable = grid.tableAddress != 0 && grid.tableSize != 0;
    engine_.StageEnable(FESTAT_LSC, usable);
    if (usable)
        LSCConfig({grid.firstPixel,
                   grid.intervalX,
                   grid.intervalY,
                   grid.offsetX,
                   grid.offsetY,
                   grid.spacingX,
                   grid.spacingY,
                   reinterpret_cast<void*>(grid.tableAddress),
                   grid.tableSize,
                   {}});
}

// --- focus tiles ---------------------------------------------------------------------------------

/// Region 0 is the middle of the grid's region. Unless `whole`, the grid ends below it.
void StatsPipe::DenseGridPlace(bool whole) {
    if (!HasDenseTiles()) return;
    // Mapped anew from given_, so the grid follows the current crop and shift.
    const Area all = Mapped(given_.regions[FESTAT_AF_TILES]);
    const Area centre = {all.x.centre(), all.y.centre()};
    // This writes the grid to the header, where the mapping below reads it, so the two can't
    // change places. RegionPlace asks for the short grid and a followed face for the whole one, as
    // a face may lie below the centre.
    ConfigDenseAFTile(all, whole ? all.y.end : centre.y.end);
    // Clears the flags of all regions, that of the face included, since their cells refer to the
    // old grid. The face has to be mapped again afterwards.
    std::ranges::fill(header_.afRoiEnable, 0);
    MapAFRoi2DenseAFTileGrid(0, centre, 5, 3);
}

void StatsPipe::ConfigDenseAFTile(const Area& region, std::int64_t maxY) {
    const auto valid = [](Span it) { return Span{down4(it.start), down4(it.end)}; };
    // The columns are bounded just by the axis's largest value, while the rows below must also end
    // by maxY.
    const Blocks across = festat::dense_tiles(region.x, valid(region.x), FE_AF_TILE_COLUMNS_MAX,
                                              festat::Axis::largest);
    const Blocks down = festat::dense_tiles(region.y, valid(region.y), FE_AF_TILE_ROWS_MAX, maxY);
    const auto word = [](std::int64_t value) { return static_cast<std::int32_t>(value); };
    header_.denseGrid = {word(across.span.start), word(down.span.start), word(across.span.end),
                         word(down.span.end),     word(across.step),     word(down.step),
                         word(across.count),      word(down.count)};
    header_.afTileColumns = half_word(across.count);
    header_.afTileRows = half_word(down.count);
    // The size in bytes for the tiles that are really used, not for the largest grid; a grid of 10
    // by 6 counts 60 elements.
    header_.afTileSize = static_cast<u32>(across.count * down.count) * sizeof(_AF_Tile_Stat_Elem);
    RegionSet(&StatsEngine::AFTileRegisonSet, {across.span, down.span});
    engine_.AFTileIntervalSet(half_word(down.step), half_word(across.step));
    engine_.AFTileOutSelectSet(AF_TILE_OUT_ALL);
    engine_.AFTileIntegralModeSet(AF_TILE_OUT_ALL, true);
}

/// A region for which the grid has too few tiles stays unmapped.
void StatsPipe::MapAFRoi2DenseAFTileGrid(u32 roi, const Area& region, u32 cellsX, u32 cellsY) {
    // The same mapped region that the grid was placed in, so both start from the same origin.
    const Area valid = Mapped(given_.regions[FESTAT_AF_TILES]);
    const auto clipped = [](Span it, Span to) {
        return Span{std::max(it.start, down4(to.start)), std::min(it.end, down4(to.end))};
    };
    Area area = {clipped(region.x, valid.x), clipped(region.y, valid.y)};
    // A size of 0 or less means that the region and the grid's region don't overlap. It is logged,
    // and the region is then tried unclipped; cells_of still decides whether it can be mapped.
    if (area.x.size() <= 0 || area.y.size() <= 0) {
        const auto [x0, y0, x1, y1] = area.region();
        PELLUM_WARNING(DbgLevelGet(), "invalid af tile region startX %d startY %d endX %d endY %d",
                       x0, y0, x1, y1);
        area = region;
    }
    // Positions are measured from the start of the valid region, so that tile numbers count from
    // the grid and not from the frame. The size stays the same.
    const auto relative = [](Span it, Span to) {
        return Span::of(it.start - down4(to.start), it.size());
    };
    const sAFDenseGrid& grid = header_.denseGrid;
    const auto across =
        festat::cells_of(relative(area.x, valid.x), grid.tileWidth, grid.columns, cellsX);
    const auto down =
        festat::cells_of(relative(area.y, valid.y), grid.tileHeight, grid.rows, cellsY);

    sAFRoiMap& map = header_.afRoi;
    // Both directions must have found enough tiles. A result in one of them alone leaves the
    // region disabled.
    header_.afRoiEnable[roi] = across && down;
    // Set before the return, so a region that fails doesn't keep its old count. Its other entries
    // stay as they were, so readers must go by the count or the flag.
    map.cellCount[roi] = across && down ? cellsX * cellsY : 0;
    if (map.cellCount[roi] == 0) return;
    map.cellsX[roi] = cellsX;
    map.cellsY[roi] = cellsY;
    map.firstColumn[roi] = across->first;
    map.lastColumn[roi] = across->last;
    map.firstRow[roi] = down->first;
    map.lastRow[roi] = down->last;
    map.columns[roi] = map.columnsCopy[roi] = across->tiles();
    map.rows[roi] = map.rowsCopy[roi] = down->tiles();
    // Cells are numbered row by row: with five across, cell 7 is in column 2 of row 1.
    for (u32 cell = 0; cell < map.cellCount[roi]; ++cell) {
        const u32 columns[] = {across->start(cell % cellsX), across->end(cell % cellsX)};
        const u32 rows[] = {down->start(cell / cellsX), down->end(cell / cellsX)};
        // The lower bit of the corner picks left or right and the upper one top or bottom: 0 is
        // top left, 1 top right, 2 bottom left, 3 bottom right.
        for (u32 corner = 0; corner < 4; ++corner) {
            map.corner[corner].x[roi][cell] = columns[corner % 2];
            map.corner[corner].y[roi][cell] = rows[corner / 2];
        }
        // The last column belongs to the cell, hence the one that is added: columns 3 to 5 with
        // tiles 16 wide make 48 pixels.
        map.cellSize.x[roi][cell] = (columns[1] - columns[0] + 1) * grid.tileWidth;
        map.cellSize.y[roi][cell] = (rows[1] - rows[0] + 1) * grid.tileHeight;
    }
}

// --- crop and decimation -------------------------------------------------------------------------

void StatsPipe::DecimationProcess(const sMetaData& meta, const sBTRect& crop, unsigned bank) {
    PELLUM_CHECK(PRE, bank < std::size(given_.cropOfBank));
    // Without tuning for the sensor, the pending shifts keep their last values.
    if (CSensorTuningParam* const tuning = CTuningParamService::OfSensor(meta.sensorId)) {
        u8 shiftX = 0, shiftY = 0;
        tuning->StatDecimationGet(meta.configIndex, meta.frameRate, &shiftX, &shiftY,
                                  meta.onTheFlyStats == 0);
        // A shift is cut down to 0 or 1, so a tuning value of 2 still halves just once.
        given_.pendingShiftX = shiftX != 0;
        given_.pendingShiftY = shiftY != 0;
    }
    // Compared with the shifts in use, not with the last pending ones. The change concerns all
    // banks, as the others still hold regions for the old shift.
    if (given_.pendingShiftX != x.shift || given_.pendingShiftY != y.shift)
        std::ranges::fill(given_.bankIsStale, true);

    // The axes are shared by the banks, so they take this crop even if nothing is written below;
    // mapping and the test for faces outside the crop depend on it.
    x.cropStart = crop.x;
    x.cropSize = crop.width;
    y.cropStart = crop.y;
    y.cropSize = crop.height;
    // Stores the new crop and compares the old one with it in a single step. It stands apart from
    // the condition below so that the crop is recorded in any case.
    const bool moved = !festat::same(std::exchange(given_.cropOfBank[bank], crop), crop);
    // The exchange comes first so that the flag is cleared even when the crop moved; after the ||,
    // it could be skipped and cause a needless update later.
    if (std::exchange(given_.bankIsStale[bank], false) || moved) DecimationAndCropUpdate();
}

// Replays what is kept in given_ for the new crop and shifts. A setting that isn't stored there
// won't survive a change of crop.
void StatsPipe::DecimationAndCropUpdate() {
    // The shifts must come first, because the scaling and mapping below use them.
    x.shift = given_.pendingShiftX;
    y.shift = given_.pendingShiftY;
    HeaderScaleSet(x.limited(x.scale(x.input)), y.limited(y.scale(y.input)));

    // A frame from the host may end within a pair of quads, which can't be halved.
    const auto measured = [](const festat::Axis& axis) {
        // With a shift of 1 the size is rounded down to a multiple of 4, otherwise to an even one:
        // 4030 becomes 4028 or stays 4030. An axis without a limit uses the crop's size.
        return (axis.limit != 0 ? axis.limit : axis.cropSize) & (axis.shift != 0 ? ~3u : ~1u);
    };
    RegionSet(&StatsEngine::SDECRegionSet, Area::of({0, 0, measured(x), measured(y)}));
    engine_.DecimationConfig(x.shift, y.shift);

    // Windows 2 and 3 follow the face.
    for (const u32 id : {0, 1, 4, 5, 6, 7})
        if (has_area(given_.exposureWindows[id])) AEWindowSet(id, given_.exposureWindows[id]);
    // Windows without an area were not set, so they are passed over here, as are the empty regions
    // below.
    for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id)
        if (has_area(given_.focusWindows[id])) ConfigAFWindow(id, given_.focusWindows[id]);
    for (u32 component = 0; component < FESTAT_COMPONENT_TOTAL; ++component)
        if (has_area(given_.regions[component])) RegionPlace(eCFEStatComponent{component});
    if (given_.shadingInterval) ShadingGridPlace();
    // Comes last, after the placements have written their new sizes and steps to the header.
    StatHdrBufferFill();
}
