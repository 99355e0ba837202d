// What a channel's statistics measure: colour spaces, tiles and windows, the filters for focus,
// and the image that they can put out.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/stat_settings.h"
#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/filters/FESTAT/CFEStat.h"
#include "camera/imageflow/pool_ids.h"

namespace camera {

namespace {

sDSCChannelInfoCresk& stat_settings(const CreskCall& call) {
    return call.controller.channelInfoCresk[call.channel.id];
}
CFEStat& stat_filter(const CreskCall& call) { return *stat_settings(call).hFEStat; }

int stat_config_get(CreskCall& call, wire::Answer<sCIspFEStatConfig>& it) {
    sCFEStatConfig config = {};
    const int rc = stat_filter(call).ConfigGet(&config);
    const auto& tiles = stat_settings(call).tiles;
    it.value = {static_cast<wire::u32>(config.size), static_cast<wire::u32>(config.alignment),
                tiles.across, tiles.down};
    return rc;
}

// --- colour --------------------------------------------------------------------------------------

/// Each start tells the statistics all that is kept. Until then the engine may be another camera's,
/// and at rest no frame would empty the filter's queue.
int tell_own_engine(const CreskCall& call, auto tell) {
    const bool takes = !call.channel.standby && call.controller.SlotIsFree(call.channel.id);
    return takes ? tell(stat_filter(call)) : 0;
}

template <auto kept>
constexpr auto stat_choice = [](CreskCall& call, const auto& it) {
    const auto& value = stat_settings(call).*kept = it.value;
    return tell_own_engine(call, [&](CFEStat& stat) { return stat_tell(stat, value); });
};

/// White balance has to know how its statistics are made, and may refuse that.
template <auto tell, auto kept>
constexpr auto stat_colour_set = [](CreskCall& call, const auto& it) {
    if (call.channel.hAWB == nullptr) return call.Refuse("it has no white balance");
    const int rc = (call.channel.hAWB->*tell)(call.channel.id, it.value);
    return rc != 0 ? rc : stat_choice<kept>(call, it);
};

/// The engine may be another camera's now, or have lost them in a sleep.
template <auto kept>
constexpr auto stat_colour_get = [](CreskCall& call, auto& it) {
    it.value = stat_settings(call).*kept;
    return 0;
};

/// The answer waits for the next frame.
int stat_histogram_capture(CreskCall& call,
                           wire::RecordOf<CISP_CMD_VEMRA_CH_COLOR_HIST_CAPTURE>& it) {
    if (!call.channel.started) return call.Refuse("no frames come");
    return stat_filter(call).ColorHistCapture(it.value.data());
}

// --- tiles and windows ---------------------------------------------------------------------------

int stat_tiles_set(CreskCall& call, const wire::Value<sCIspTileRegion>& it) {
    constexpr unsigned most = 16;
    const auto& [across, down, area] = it.value;
    if (across - 1u >= most || down - 1u >= most || call.controller.WindowParamsValidate(area))
        return call.Refuse("no such grid of tiles");
    stat_settings(call).tiles = {across, down, area};
    if (!takes_windows(call.channel)) return 0;
    return tell_own_engine(
        call, [&](CFEStat& stat) { return call.controller.TilesSet(call.channel.id, stat), 0; });
}

/// Not before a start has placed them, nor while it rests and they have changed or another camera
/// has its engine.
bool has_own_windows(const CreskCall& call) {
    return call.channel.bStatWindowsSet && !call.channel.bStatAreasWait &&
           call.controller.SlotIsFree(call.channel.id);
}

/// The other four of the eight are exposure's.
constexpr bool is_awb_window(std::int32_t winID) { return winID >= 0 && winID < 4; }

int awb_window_set(CreskCall& call, const sCIspCmdVemraChAWBWindowParamSet& it) {
    if (!is_awb_window(it.winID) || call.controller.WindowParamsValidate(it.window))
        return call.Refuse("no such window");
    stat_settings(call).balanceWindows[it.winID] = {it.window,
                                                    StatWindowMap(call.channel, it.window)};
    const int rc =
        takes_windows(call.channel) && has_own_windows(call)
            ? call.controller.BalanceWindowSet(call.channel.id, stat_filter(call), it.winID)
            : 0;
    call.Echo("  AWB Window Set [#%d: %u, %u, %u, %u] %s\n", it.winID, it.window.x, it.window.y,
              it.window.width, it.window.height, verdict(rc));
    return rc;
}

int awb_window_get(CreskCall& call, sCIspCmdVemraChAWBWindowParamGet& it) {
    if (!is_awb_window(it.winID)) return call.Refuse("no such window");
    if (const auto& hosts = stat_settings(call).balanceWindows[it.winID];
        hosts && !has_own_windows(call))
        return it.window = hosts->asked, 0;
    sBTRect region = {};
    const int rc = stat_filter(call).AWBWindowGet(it.winID, &region);
    it.window = StatWindow2User(call.channel, region);
    return rc;
}

int stat_sum_window_set(CreskCall& call, const wire::Value<sCIspRectNormalized>& it) {
    if (call.controller.WindowParamsValidate(it.value)) return call.Refuse("no such window");
    stat_settings(call).fixedPatternWindow = it.value;
    if (!takes_windows(call.channel)) return 0;
    return tell_own_engine(
        call, [&](CFEStat&) { return call.controller.FixedPatternWindowSet(call.channel.id), 0; });
}

int stat_sums_enable(CreskCall& call, const wire::Value<sCFEStatFPNSConfig>& it) {
    return stat_filter(call).FPNSConfigSet(it.value, true);
}

int stat_local_histogram_enable(CreskCall& call, const wire::Value<wire::u8>& enable) {
    stat_settings(call).localHistogramForHost = enable.value != 0;
    const bool placed = takes_windows(call.channel);
    return tell_own_engine(call, [&](CFEStat& stat) {
        if (placed) call.controller.LocalHistogramsSet(call.channel.id, stat);
        return stat.LocalHistMetaDataEnable(enable.value != 0);
    });
}

int stat_raw_average_enable(CreskCall& call, const wire::Value<wire::u8>& enable) {
    return stat_filter(call).RawAvgModeEnable(enable.value != 0);
}

// --- focus ---------------------------------------------------------------------------------------

constexpr unsigned focus_filters = 2;

constexpr eFEAF2DFitlerColorSpace focus_space(wire::u32 colorSpace) {
    return colorSpace == 1 ? FEAF_SPACE_BAYER_Y : FEAF_SPACE_CAMERA_Y;
}

/// Until the next frame, which brings its own.
int stat_taps_set(CreskCall& call, const sCIspCmdVemraChAFFilterCoeffSet& it) {
    if (it.filter >= focus_filters) return call.Refuse("no such filter");
    return tell_own_engine(call, [&](CFEStat& stat) {
        return stat.AF2DFilterCoefSet(focus_space(it.colorSpace), it.filter,
                                      std::bit_cast<sAF2DFilterTaps>(it.taps));
    });
}

int stat_taps_get(CreskCall& call, sCIspCmdVemraChAFFilterCoeffGet& it) {
    if (it.filter >= focus_filters) return call.Refuse("no such filter");
    sAF2DFilterTaps taps = {};
    const int rc =
        stat_filter(call).AF2DFilterCoefGet(focus_space(it.colorSpace), it.filter, &taps);
    std::ranges::copy(taps.tap, it.taps);
    return rc;
}

int stat_sum_mode_set(CreskCall& call, const wire::Value<sCIspAFHorzFiltSumMode>& it) {
    const auto& [gr, r, b, gb] = it.value.mode;
    const int modes = (gr != 0) | (r != 0) << 1 | (b != 0) << 2 | (gb != 0) << 3;
    auto& kept = stat_settings(call).focusSumModes;
    for (std::size_t window = 0; window < kept.size(); ++window)
        if ((it.value.windows >> window & 1) != 0) kept[window] = static_cast<wire::u8>(modes);
    return tell_own_engine(call, [&](CFEStat& stat) {
        return stat.AFHorzFiltSumModeSet(it.value.windows, gr, r, b, gb);
    });
}

// --- the image of the statistics' pixels ---------------------------------------------------------

constexpr bool is_pixel_source(wire::u32 source) { return source >= 1 && source <= 9; }

/// The host counts from 1; all else switches the output off.
constexpr wire::u32 StatPixelOutputSrcConvert(wire::u32 source) {
    return is_pixel_source(source) ? source - 1 : 0xFFFFFFFF;
}

sStatPixelOutputInfo StatPixelOutputWidthRatioGet(const sDSCChannelInfo& chDescr,
                                                  wire::u32 source) {
    const wire::u16 ratio = source == 6 || source == 7 ? 2 : 4, bytes = source <= 5 ? 4 : 1;
    return {ratio, ratio, bytes, static_cast<wire::u16>(chDescr.sensorRect.width / ratio),
            static_cast<wire::u16>(chDescr.sensorRect.height / ratio)};
}

int stat_pixel_source_set(CreskCall& call, const wire::Pair<wire::u32>& it) {
    const wire::u32 destination = it.first, source = StatPixelOutputSrcConvert(it.second);
    stat_settings(call).pixelOutputSource = source;
    return tell_own_engine(
        call, [&](CFEStat& stat) { return stat.StatPixelOutputConfig(destination, source); });
}

int stat_pixel_info_get(CreskCall& call, sCIspCmdVemraChStatPixelOutputInfoGet& it) {
    if (!is_pixel_source(it.source)) return call.Refuse("no such source");
    it.info = StatPixelOutputWidthRatioGet(call.channel, it.source);
    return 0;
}

int StatPixelOutputBufferConfigure(CreskCall& call, const wire::Value<wire::u32>& source) {
    constexpr std::size_t pool = CIMAGEFLOW_POOL_ID_STAT_PIXELOUTPUT;
    if (!is_pixel_source(source.value)) return call.Refuse("no such source");
    if (!call.controller.PoolIsIdle(call.channel, pool))
        return call.Refuse("the channel has no such pool, or its buffers are lent");
    const sStatPixelOutputInfo info = StatPixelOutputWidthRatioGet(call.channel, source.value);
    if (info.width == 0 || info.height == 0) return call.Refuse("it has no configuration");
    const std::size_t stride = arch::round_up(std::size_t{info.bytesPerPixel} * info.width, 64);
    call.controller.PoolConfigure(*call.channel.dynPool[pool], stride * info.height, stride);
    return 0;
}

using Kept = sDSCChannelInfoCresk;

// clang-format off
constexpr HostHandler<CreskCall> statistics_handlers[] = {
    on<CISP_CMD_VEMRA_CH_FESTAT_CONFIG_GET, stat_config_get>,

    on<CISP_CMD_VEMRA_CH_CSC_CONFIG_SET, stat_colour_set<&CAWBVemra::CSCConfigUpdate, &Kept::csc>>,
    on<CISP_CMD_VEMRA_CH_CSC2_CONFIG_SET, stat_colour_set<&CAWBVemra::CSC2ConfigUpdate, &Kept::csc2>>,
    on<CISP_CMD_VEMRA_CH_COLOR_HIST_CONFIG_SET, stat_colour_set<&CAWBVemra::ColorHistConfigUpdate, &Kept::colorHist>>,
    on<CISP_CMD_VEMRA_CH_CSC_CONFIG_GET, stat_colour_get<&Kept::csc>>,
    on<CISP_CMD_VEMRA_CH_CSC2_CONFIG_GET, stat_colour_get<&Kept::csc2>>,
    on<CISP_CMD_VEMRA_CH_COLOR_HIST_CONFIG_GET, stat_colour_get<&Kept::colorHist>>,
    on<CISP_CMD_VEMRA_CH_CSC_GAMMA_SET, stat_choice<&Kept::cscGamma>>,
    on<CISP_CMD_VEMRA_CH_COLOR_HIST_CAPTURE, stat_histogram_capture>,

    on<CISP_CMD_VEMRA_CH_TILE_REGION_SET, stat_tiles_set>,
    on<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_SET, awb_window_set>,
    on<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_GET, awb_window_get>,
    on<CISP_CMD_VEMRA_CH_ROW_COL_SUM_WINDOW_PARAM_SET, stat_sum_window_set>,
    on<CISP_CMD_VEMRA_CH_ROW_COL_SUM_ENABLE, stat_sums_enable>,
    on<CISP_CMD_VEMRA_CH_LOCAL_HISTOGRAM_ENABLE, stat_local_histogram_enable>,
    on<CISP_CMD_VEMRA_CH_RAW_AVERAGE_ENABLE, stat_raw_average_enable>,

    on<CISP_CMD_VEMRA_CH_AFFILTER_COEFF_SET, stat_taps_set>,
    on<CISP_CMD_VEMRA_CH_AFFILTER_COEFF_GET, stat_taps_get>,
    on<CISP_CMD_VEMRA_CH_AFHORZFILT_COEFF_SET, stat_choice<&Kept::focusTaps>>,
    on<CISP_CMD_VEMRA_CH_AFHORZFILT_ENABLE_SET, stat_choice<&Kept::focusColours>>,
    on<CISP_CMD_VEMRA_CH_AFHORZFILT_THD_SET, stat_choice<&Kept::focusThresholds>>,
    on<CISP_CMD_VEMRA_CH_AFHORZFILT_SUMMODE_SET, stat_sum_mode_set>,

    on<CISP_CMD_VEMRA_CH_STATPIXELDMAOUTPUT_SOURCE_SET, stat_pixel_source_set>,
    on<CISP_CMD_VEMRA_CH_STATPIXELDMAOUTPUT_INFO_GET, stat_pixel_info_get>,
    on<CISP_CMD_VEMRA_CH_EDGE_MAP_CONFIGURE, StatPixelOutputBufferConfigure>,
};
// clang-format on

} // namespace

HostHandlers<CreskCall> statistics_commands() { return statistics_handlers; }

} // namespace camera
