// What a channel's statistics measure, and where.

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/stat_settings.h"
#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/Cresk/tables.h"
#include "camera/drivers/Algorithm/LTM/ltm_blocks.h"
#include "camera/filters/AlgoControl/CAlgoControlBayerProc.h"
#include "camera/filters/AlgoControl/CAlgoControlNoiClrProc.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/filters/Algorithm/3A/pixel_filter_selection.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/wire/properties.h"

using camera::must, camera::quotient, camera::stat_tell, camera::whole;

namespace {

void component_set(CFEStat& stat, eCFEStatComponent component, const sBTRect& region, bool on) {
    must(stat.ComponentRegionSet(component, region, true));
    must(stat.ComponentEnable(component, on, true));
}

bool pipeline_maps_tones(const sDSCChannelInfo& chDescr) {
    return ltm_takes(chDescr.fesOutputWidth >> chDescr.bSBSEnabled,
                     chDescr.fesOutputHeight >> chDescr.bSBSEnabled);
}

/// The windows that the host has placed for focus and exposure.
void host_windows_set(CFEStat& stat, const sDSCChannelInfo& chDescr) {
    constexpr int first_host_exposure_window = 4;
    const auto has_area = [](const sCIspRectNormalized& it) {
        return it.width != 0 && it.height != 0;
    };
    const auto region = [&](const sCIspRectNormalized& window, bool on) {
        return on ? camera::MapNormalizedRawRect2Stat(chDescr, window) : sBTRect{};
    };
    for (int i = 0; i < std::ssize(chDescr.windowAF); ++i) {
        const bool on = has_area(chDescr.windowAF[i]) && chDescr.windowAFFlags[i];
        must(stat.AFWindowSet(i, region(chDescr.windowAF[i], on), true));
        must(stat.AFWindowEnable(i, on, true));
    }
    for (int i = first_host_exposure_window; i < std::ssize(chDescr.windowAE); ++i) {
        const bool on = has_area(chDescr.windowAE[i]);
        must(stat.AEWindowSet(i, region(chDescr.windowAE[i], on), true));
        must(stat.AEWindowEnable(i, on, true));
    }
}

} // namespace

sBTRect sDSCChannelInfoCresk::TileGrid::Over(const sBTRect& shown) const {
    const auto side = [](std::uint32_t length, std::uint32_t tiles) {
        return std::max(quotient(length / 1000, tiles) & ~3u, 4u) * tiles;
    };
    return {shown.x + static_cast<std::int32_t>(shown.width * area.x / 1000),
            shown.y + static_cast<std::int32_t>(shown.height * area.y / 1000),
            side(shown.width * area.width, across), side(shown.height * area.height, down)};
}

// --- at a channel's set-up -----------------------------------------------------------------------

void CDSControllerCresk::DefaultConfigurationSetup(Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    DefaultSetupAE(ch);
    // These outlive a sleep within the session.
    must(chDescr.hAE->SlowSyncFlashSet(ch, false, true));
    must(chDescr.hAE->FDMeteringConfigSet(ch, {}, true));
    must(chDescr.hAE->FdaeWeightMultiplierSet(ch, 16, true));
    DefaultSetupAF(ch);
    DefaultSetupAWB(ch);
    DefaultSetupLSC(ch);
    DefaultSetupToneCurve(ch);
    must(hBayerProc->ALSCOperationModeSet(ch, eALSCOpMode{0}));
    must(hBayerProc->ALSEnableSet(ch, false, eCIspALSMethod{2}));

    // White balance has to know the colour space in which its statistics come.
    UpdateSetFileParams(ch);
    if (chDescr.hAWB != nullptr) {
        must(chDescr.hAWB->CSCConfigUpdate(ch, camera::default_csc));
        must(chDescr.hAWB->ColorHistConfigUpdate(ch, camera::default_color_histogram));
    }
}

/// Each start needs it: the statistics engine loses these settings with its power or to another
/// camera, and its filter the choice of pixels with a reset.
void CDSControllerCresk::UpdateSetFileParams(std::size_t ch) {
    if (!SlotIsFree(ch)) return;
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    CFEStat& stat = *cresk.hFEStat;
    const auto tell = [&stat](const auto&... settings) { (must(stat_tell(stat, settings)), ...); };
    tell(cresk.csc, cresk.csc2, cresk.colorHist, cresk.cscGamma, cresk.focusTaps,
         cresk.focusColours, cresk.focusThresholds);
    must(stat.StatPixelOutputConfig(0, cresk.pixelOutputSource));
    must(stat.LocalHistMetaDataEnable(cresk.localHistogramForHost));
    for (unsigned modes = 0; modes < 16; ++modes) {
        std::uint16_t windows = 0;
        for (std::size_t window = 0; window < cresk.focusSumModes.size(); ++window)
            if (cresk.focusSumModes[window] == modes) windows |= 1u << window;
        if (windows != 0)
            must(stat.AFHorzFiltSumModeSet(windows, modes & 1, modes & 2, modes & 4, modes & 8));
    }
}

// --- with a configuration ------------------------------------------------------------------------

/// Statistics are taken without the black level. Focus gets it back, at the sensor's own scale.
void CDSControllerCresk::StatisticsBlackLevelSet(const Channel& chDescr, CFEStat& stat) {
    must(stat.BlackLevelSet(chDescr.blackLevel, chDescr.sensorConfig.pixelMaxValue,
                            RawPixelCountGet(chDescr.sensorConfig.rawFormat)));
}

int CDSControllerCresk::FEStatPipeInit(std::size_t ch, CFEStat& stat) {
    const Channel& chDescr = channelInfo[ch];
    const sPixelFilterSelection& selection = *GetPixelFilterSeletionConfig(ch, {});
    for (std::uint32_t window = 0; window < std::size(selection.windows); ++window)
        must(stat.AWBAEPixelFilterSel(window, selection.windows[window], true));
    must(stat.TilePixelFilterSel(selection.tiles, true));

    const std::uint32_t width = chDescr.sensorRect.width, height = chDescr.sensorRect.height;
    must(stat.ComponentRegionSet(FESTAT_DECIMATION, whole(width & ~3u, height & ~3u), true));
    must(stat.DecimationConfig(chDescr.statDecimationH, chDescr.statDecimationV));
    for (const eCFEStatComponent component : {FESTAT_BLC, FESTAT_IBLC})
        component_set(stat, component, whole(width & ~1u, height & ~1u), true);
    must(stat.AFCountValidPixEnableSet(false));
    if (SensorAvailable(ch)) StatisticsBlackLevelSet(chDescr, stat);
    must(stat.PixelFilterConfig(camera::every_pixel));

    // Above 120 frames a second the consumers take turns: each gets every fourth frame.
    constexpr std::uint16_t high_rate = 120 << 8;
    const bool everyFrame = chDescr.frameRateMax < high_rate;
    return stat.OutputStatsConfig(chDescr.frameRateMax > high_rate
                                      ? sCFEStatsOutConfig{{everyFrame, 0, 4, 0, 4, 2, 4, 3, 4}}
                                      : sCFEStatsOutConfig{{everyFrame, 0, 1, 0, 1, 0, 1, 0, 1}},
                                  true);
}

// --- at a start ----------------------------------------------------------------------------------

void CDSControllerCresk::SecondaryStatPipeConfig(Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    CFEStat& own = *channelInfoCresk[ch].hFEStat;
    must(FEStatPipeInit(ch, own));
    if (std::exchange(chDescr.statsLentToPartner, false)) {
        hFlow->DualStatBindingReset(ch);
        hFlow->BindFEStatPrimary(ch);
    }
    hFlow->BindFEStatSecondary(ch, chDescr.dualFlow, chDescr.bUseSecondaryStatAF);
    if (!chDescr.dualFlow) return;

    // The partner's filter sees this channel's frames.
    const std::size_t partner = camera::partner_of(ch);
    CFEStat& borrowed = *channelInfoCresk[partner].hFEStat;
    must(FEStatPipeInit(ch, borrowed));
    StatWindowsSet(ch, borrowed);
    channelInfo[partner].statsLentToPartner = true;
    eStreamingMode mode = STREAMING_MODE_OTF;
    must(own.ModeGet(&mode));
    must(borrowed.ModeSet(mode, true));
    must(borrowed.SlinMemSet(camera::focus_linearisation.data(), FESTAT_GAMMA_POINTS, 0));
}

void CDSControllerCresk::StatWindowsSet(std::size_t ch, CFEStat& stat) {
    const Channel& chDescr = channelInfo[ch];
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    const sBTRect frame = whole(chDescr.sensorRect.width, chDescr.sensorRect.height);
    const sBTRect area = camera::mapped_area(chDescr), wholeView = camera::unzoomed_area(chDescr);
    const sOutputConfig& preview = chDescr.outputConfig[chDescr.besOutSel];

    must(stat.InputSizeConfig(frame.width, frame.height));
    must(stat.CropScaleWindowSet(static_cast<std::uint16_t>(preview.width),
                                 static_cast<std::uint16_t>(preview.height), area, true));
    component_set(stat, FESTAT_LSC, frame, cresk.shadingStatistics);
    ThumbnailsSet(chDescr, stat);
    must(chDescr.hIC->PropertyWrite(ch, camera::property::statistics_on, 1));
    must(stat.ComponentEnable(FESTAT_DPR, false, true));

    TilesSet(ch, stat);
    must(stat.AFTileSetup(area, true));
    must(stat.ComponentEnable(FESTAT_AF_TILES, true, true));
    component_set(stat, FESTAT_ROW_COLUMN_SUMS, cresk.rowColumnSums ? wholeView : sBTRect{},
                  cresk.rowColumnSums);
    component_set(stat, FESTAT_COLOR_HISTOGRAM, wholeView, true);
    for (int window = 0; window < std::ssize(cresk.balanceWindows); ++window)
        must(BalanceWindowSet(ch, stat, window));
    component_set(stat, FESTAT_HISTOGRAM_0, area, true);
    component_set(stat, FESTAT_HISTOGRAM_1, area, cresk.histogram1);
    must(stat.ComponentEnable(FESTAT_SLIN, false, true));
    host_windows_set(stat, chDescr);
    MovingWindowsSet(chDescr, stat);

    FixedPatternWindowSet(ch);
    LocalHistogramsSet(ch, stat);
}

/// Unless the host has placed it: all that the preview can show, or none for the second. A zoom
/// or a rest leaves it where it is.
int CDSControllerCresk::BalanceWindowSet(std::size_t ch, CFEStat& stat, int window) {
    const Channel& chDescr = channelInfo[ch];
    auto& hosts = channelInfoCresk[ch].balanceWindows[window];
    const bool on = hosts || window != 1;
    if (hosts && !chDescr.standby) hosts->place = camera::StatWindowMap(chDescr, hosts->asked);
    const sBTRect place = hosts ? hosts->place : on ? camera::unzoomed_area(chDescr) : sBTRect{};
    const int rc = stat.AWBWindowSet(window, place, true);
    return rc != 0 ? rc : stat.AWBWindowEnable(window, on, true);
}

/// They are parts of what the preview shows, which a start knows only behind its zoom.
void CDSControllerCresk::HostsWindowsPlace(std::size_t ch) {
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    for (int window = 0; window < std::ssize(cresk.balanceWindows); ++window)
        if (cresk.balanceWindows[window]) must(BalanceWindowSet(ch, *cresk.hFEStat, window));
    FixedPatternWindowSet(ch);
}

/// They have a place in the frame by now.
void CDSControllerCresk::MovingWindowsSet(const Channel& chDescr, CFEStat& stat) {
    constexpr std::uint32_t with_faces = 2;
    const auto& it = channelInfoCresk[chDescr.id].movingWindows;
    must(stat.AF4FDWindowSet(it.ofFace, it.scale, true));
    must(stat.AF4FDEnableSet(chDescr.focusNow.strictness == with_faces, true));
    must(stat.AF4FDSourceSet(it.faceSource < 2, it.faceSource, true));
    must(stat.AFFloatingWindowSet(it.floating, true));
}

void CDSControllerCresk::TilesSet(std::size_t ch, CFEStat& stat) {
    const sBTRect area = camera::mapped_area(channelInfo[ch]);
    const sDSCChannelInfoCresk::TileGrid& grid = channelInfoCresk[ch].tiles;
    const sBTRect window = grid.Over(area);
    must(stat.TileSetup(static_cast<std::uint16_t>(window.width / grid.across),
                        static_cast<std::uint16_t>(window.height / grid.down), window, true));
    must(stat.ComponentEnable(FESTAT_TILES, true, true));
}

void CDSControllerCresk::FixedPatternWindowSet(std::size_t ch) {
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    if (!cresk.fixedPatternWindow) return;
    const sBTRect window = camera::StatWindowMap(channelInfo[ch], *cresk.fixedPatternWindow);
    const auto rows = static_cast<std::uint16_t>(window.height);
    must(cresk.hFEStat->FPNSSizeSet(window, {{rows, rows}, {}}, true));
}

/// Both the statistics and the pipeline make thumbnails for the local tone mapping, of frames that
/// are large enough for it.
void CDSControllerCresk::ThumbnailsSet(const Channel& chDescr, CFEStat& stat) {
    constexpr int pipeline_global_histogram = 22;
    constexpr std::uint32_t statistics_sources[] = {4, 5, 6, 0},
                            pipeline_sources[] = {2, 4, 5, 6, 0, 6};
    const auto off = [](std::uint16_t index) { return sThumbnailConfig{index, false, 1, 2}; };

    const std::uint32_t width = chDescr.sensorRect.width, height = chDescr.sensorRect.height;
    if (ltm_takes(width, height)) {
        const sLTMBlockSize blocks = GetLTMBlockSize(width, height);
        for (std::uint16_t i = 0; i < std::size(statistics_sources); ++i)
            must(stat.ThumbnailConfigSet({i, true, 1, statistics_sources[i]}, true));
        must(stat.ComponentRegionSet(FESTAT_THUMBNAIL,
                                     whole(blocks.extent.width, blocks.extent.height), true));
        must(stat.ThumbnailDownsampleSet(static_cast<std::uint16_t>(blocks.thumbnailBlock.width),
                                         static_cast<std::uint16_t>(blocks.thumbnailBlock.height),
                                         true));
    } else {
        for (std::uint16_t i = 0; i < MAX_THUMBNAIL_COUNT; ++i)
            must(stat.ThumbnailConfigSet(off(i), true));
    }

    const bool maps = pipeline_maps_tones(chDescr);
    for (std::uint16_t i = 0; i < MAX_THUMBNAIL_COUNT; ++i) {
        const sThumbnailConfig used = {i, i + 1 < MAX_THUMBNAIL_COUNT, 1, pipeline_sources[i]};
        must(hNoiClrProc->ThumbnailConfigSet(chDescr.id, maps ? used : off(i)));
    }
    must(hNoiClrProc->ComponentEnable(chDescr.id, pipeline_global_histogram, maps));
}

/// Eight blocks by six, for the local tone mapping or the host. A zoom leaves them where they are.
void CDSControllerCresk::LocalHistogramsSet(std::size_t ch, CFEStat& stat) {
    constexpr int pipeline_local_histogram = 21;
    const Channel& chDescr = channelInfo[ch];
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    const bool maps = pipeline_maps_tones(chDescr), forHost = cresk.localHistogramForHost;
    must(hNoiClrProc->ComponentEnable(ch, pipeline_local_histogram,
                                      maps && (cresk.localHistogramForLtm || forHost)));
    const bool forLtm =
        cresk.localHistogramForLtm && cresk.ltmInputSrc == cresk.LTM_INPUT_SOURCE_STATISTICS;
    if (!maps || !(forLtm || forHost))
        return must(stat.ComponentEnable(FESTAT_LOCAL_HISTOGRAM, false, true));

    const sBTRect area = camera::unzoomed_area(chDescr);
    const auto blockWidth = static_cast<std::uint16_t>(area.width / 64 * 8);
    const auto blockHeight = static_cast<std::uint16_t>(area.height / 48 * 8);
    must(stat.LocalhistConfigSet({2, blockWidth, blockHeight}, true));
    component_set(stat, FESTAT_LOCAL_HISTOGRAM, {area.x, area.y, blockWidth * 8u, blockHeight * 6u},
                  true);
}

// --- between the rear cameras --------------------------------------------------------------------

void CDSControllerCresk::MapRefCamNormalizedRect2TargetCam(std::size_t targetCh,
                                                           const sCIspRectNormalized* in,
                                                           sCIspRectNormalized* out) const {
    constexpr std::size_t super_wide = 4;
    PELLUM_CHECK(PRE, camera::is_rear(targetCh));
    const std::uint32_t group = SyncGroupMask(targetCh);
    const float toTele = static_cast<float>(channelInfo[targetCh].fovDeltaX) / camera::zoom_1x;
    const float toWide = static_cast<float>(channelInfo[targetCh].fovDeltaY) / camera::zoom_1x;
    // Each camera's zoom against the wide one.
    const float reference = camera::has_channel(group, super_wide)    ? quotient(1.0f, toWide)
                            : camera::has_channel(group, WIDE_CAM_CH) ? 1.0f
                                                                      : toTele;
    const float target = targetCh == TELE_CAM_CH ? toTele : 1.0f;
    CProcWindowService::MapRawNormalizedRect(quotient(reference, target), in, out);
}
