// Construction, resets and the header.

#include "camera/filters/FESTAT/pipe/common.h"
#include "camera/filters/FESTAT/pipe/layout.h"

// Puts a pipe into its starting state, returns it there between streams, and keeps the header that
// describes its statistics. The constructor copies matrices and taps from the engine, which must
// hold its default values by then, as it must whenever CoefficientsReload runs: frames apply their
// gains to these copies. The header is filled from several sides: scale from the axes, settings
// from the engine, places of the areas from festat::place_areas. Placing comes last because it
// works on what the engine has just reported, and it yields the buffer size.
StatsPipe::StatsPipe(const CObject& owner, std::size_t channel, StatsEngine& engine)
    : owner_(owner), channel_(channel), engine_(engine) {
    header_.localHistBins = FE_LOCAL_HISTOGRAM_BINS;
    header_.faceAFWindow = header_.floatingAFWindow = FE_STATS_NO_WINDOW;
    HeaderScaleSet(0, 0);
    Reset();
    CoefficientsReload();
}

void StatsPipe::Reset() {
    constexpr u32 camera_focus_response = 7;
    colorHistDestination = nullptr;
    pixelOutputSource = camera_focus_response;
    pixelOutputDestination = 0;
    outputs = {{1, 0, 1, 0, 1, 0, 1, 0, 1}};
    std::ranges::fill(black_, 0);
    std::ranges::fill(blackOut_, 0);
}

void StatsPipe::CoefficientsReload() {
    engine_.CCMCoefficientsGet(ccm_);
    engine_.csc2CoefficientsGet(csc2_);
    engine_.AFbayerYCSCCoeffGet(bayerLuma_);
    engine_.AFHorzFiltCoefGet(horizontalTaps_);
}

void StatsPipe::ResetDecimationSetting() {
    // The next stream's frames restore the windows: there are two banks of them.
    bracket_ = {.saved = bracket_.saved,
                .restoresDue = bracket_.applied ? 2 : bracket_.restoresDue};
    // Fresh values also mark both banks as stale. The axes keep their ratio and limit; below, the
    // crop becomes the whole input again.
    given_ = {};
    for (festat::Axis* const axis : {&x, &y}) {
        axis->shift = 0;
        axis->cropStart = 0;
        axis->cropSize = axis->input;
    }
}

// --- areas ---------------------------------------------------------------------------------------

StatsPipe::Area StatsPipe::Area::of(const sBTRect& rect) {
    return {festat::Span::of(rect.x, rect.width), festat::Span::of(rect.y, rect.height)};
}

sBTRect StatsPipe::Area::rect() const {
    return {static_cast<std::int32_t>(x.start), static_cast<std::int32_t>(y.start),
            static_cast<u32>(x.size()), static_cast<u32>(y.size())};
}

// Registers take no negative place and none above 0x1FFC: a start of -20 becomes 0, and an end of
// 9000 becomes 8188.
sBTRegion StatsPipe::Area::region() const {
    const auto fitted = [](std::int64_t place) {
        return festat::half_word(std::clamp<std::int64_t>(place, 0, festat::Axis::largest));
    };
    return {fitted(x.start), fitted(y.start), fitted(x.end), fitted(y.end)};
}

// The vertical size goes first here, unlike in the rectangles.
sStatSize StatsPipe::Area::size() const {
    return {festat::half_word(y.size()), festat::half_word(x.size())};
}

// --- the header ----------------------------------------------------------------------------------

void StatsPipe::HeaderScaleSet(std::int64_t width, std::int64_t height) {
    header_.inputWidth = festat::half_word(width);
    header_.inputHeight = festat::half_word(height);
    header_.decimationX = x.shift;
    header_.decimationY = y.shift;
    header_.scaleX = x.ratio;
    header_.scaleY = y.ratio;
}

// Asks the engine, not the stored regions, so the header names the place where the tiles really
// begin after crop and scaling.
void StatsPipe::StatHdrTileOffsetUpdate() {
    sBTRect tiles;
    engine_.RegionGet(FESTAT_TILES, &tiles);
    header_.tileStartX = festat::half_word(tiles.x);
    header_.tileStartY = festat::half_word(tiles.y);
}

/// The areas are placed anew each time: a command may have changed the size of any.
void StatsPipe::HeaderUpdate() {
    // Has to come before the engine is asked, or the header would describe windows that are moved
    // afterwards.
    ValidateFloatingWindow();
    engine_.StatsHdrGet(&header_);
    bufferSize_ = festat::place_areas(header_, HasDenseTiles());
}

// The header is refreshed before the check, which sees the new tile counts through the pointer.
// Dense tiles exist for channels 0 and 1; for others their size is reported as 0.
void StatsPipe::StatHdrBufferFill() {
    const _FE_3A_Stats_Fiske* const pStatHdr = &header_;
    engine_.StatsHdrGet(&header_);
    PELLUM_CHECK(ASSERT, pStatHdr->numTilesX > 0 && pStatHdr->numTilesY > 0);
    StatHdrTileOffsetUpdate();
    bufferSize_ = festat::place_areas(header_, HasDenseTiles());
    header_.afTileSize = HasDenseTiles() ? header_.denseTileBytes : 0;
    PELLUM_MESSAGE(DbgLevelGet(), "%s: misc %d tile %d, thumbnail %d, localhist %d, fpns %d\n",
                   NameGet(), header_.misc.offset, header_.tiles.offset, header_.thumbnail.offset,
                   header_.localHist.offset, header_.fpns.offset);
    PELLUM_MESSAGE(DbgLevelGet(), "%s: afTileoffset %d afTileSize %d afTileStatSize %d total %d\n",
                   NameGet(), header_.afTileOffset, header_.afTileSize, header_.afTileSize,
                   header_.statBufferSizeTotal);
    PELLUM_MESSAGE(DbgLevelGet(), "%s: afTileStartX %d Y %d width (%d x %d)\n", NameGet(),
                   header_.afTileStartX, header_.afTileStartY, header_.afTileWidth,
                   header_.afTileHeight);
}
