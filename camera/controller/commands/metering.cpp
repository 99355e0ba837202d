// Where automatic exposure looks, and what the photometer tells it.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/filters/FESTAT/CFEStat.h"

namespace camera {

namespace {

using wire::u8, wire::u16, wire::u32;

/// Of the statistics' eight windows, the first four are white balance's.
std::optional<int> metering_window(const sCIspCmdVemraChAEWindowParam& record) {
    // The host numbers its exposure windows separately from the statistics, so a winID of 2 lands
    // in slot 6 here. The same index addresses the channel's windowAE array and the statistics
    // filter, and the two must stay in step.
    constexpr int first = 4;
    // The range is tested before the sum, so an unknown winID comes back as an empty optional,
    // which both window handlers turn into a refusal.
    if (record.winID < CISP_VEMRA_AE_WIN_0 || record.winID > CISP_VEMRA_AE_WIN_3) return {};
    return first + record.winID;
}

// Keeps the window in the channel first, then programs the statistics from that kept copy if the
// channel takes windows at the moment. When it doesn't, the command still succeeds and the window
// remains stored.
int metering_window_set(CreskCall& call, const sCIspCmdVemraChAEWindowParam& record) {
    sDSCChannelInfo& chDescr = call.channel;
    const auto index = metering_window(record);
    // WindowParamsValidate answers nonzero for a bad window. Both tests come before the channel is
    // touched, so a refused command leaves the earlier window in place.
    if (!index || call.controller.WindowParamsValidate(record.window))
        return call.Refuse("no such window");
    // This is a reference to the channel's slot, not a copy. The mapping below writes through it,
    // so later reads of windowAE, such as metering_window_get's, see the mapped window.
    sCIspRectNormalized& window = chDescr.windowAE[*index] = record.window;
    // A command sent to a group carries one window for several cameras. For a rear camera it has
    // to be mapped to that camera's own view, and the source is the untouched record, so reading
    // and writing don't overlap.
    if (record.header.dest.group && is_rear(chDescr.id))
        call.controller.MapRefCamNormalizedRect2TargetCam(chDescr.id, &record.window, &window);

    int rc = 0;
    if (takes_windows(chDescr)) {
        CFEStat& stat = *call.controller.channelInfoCresk[chDescr.id].hFEStat;
        // The filter wants the rectangle in its own coordinates, so the normalized one is
        // converted here and isn't stored in converted form.
        rc = stat.AEWindowSet(*index, MapNormalizedRawRect2Stat(chDescr, window), true);
        // A window without area switches its slot off: 0 by 300 disables it just as 0 by 0 does.
        // The enable call is made even if setting the window failed, and the OR keeps either
        // failure.
        rc |= stat.AEWindowEnable(*index, window.width != 0 && window.height != 0, true);
    }
    // The number printed is the host's winID, without the offset of 4, while the rectangle is the
    // one stored after any mapping.
    call.Echo("  AE Window Set [#%d: %u, %u, %u, %u] %s\n", record.winID, window.x, window.y,
              window.width, window.height, verdict(rc));
    return rc;
}

// Answers from the channel's copy and doesn't ask the hardware, so it also works while the channel
// takes no windows.
int metering_window_get(CreskCall& call, sCIspCmdVemraChAEWindowParam& record) {
    const auto index = metering_window(record);
    if (!index) return call.Refuse("no such window");
    record.window = call.channel.windowAE[*index];
    return 0;
}

int metering_mode_set(CreskCall& call, const wire::Value<u8>& mode) {
    // The comma expression stores 2 as the command's status and then returns 0. An unknown mode is
    // thus reported through the status, not through the return code as a refusal would be.
    if (mode.value > METERING_MODE_FACES) return call.status = 2, 0;
    return call.channel.hAE->MeteringModeSet(call.channel.id, MeteringMode{mode.value}, true);
}

int metering_mode_get(CreskCall& call, wire::Answer<u8>& mode) {
    // Zeroed first, so that the answer has a defined mode even if the filter fails without filling
    // the parameters.
    sAEControlParam params = {};
    const int rc = call.channel.hAE->ControlParamGet(call.channel.id, &params);
    mode.value = u8(params.meteringMode);
    return rc;
}

int window_weights_set(CreskCall& call, const wire::Value<u8[4]>& weights) {
    return call.channel.hAE->WindowWeightSet(call.channel.id, weights.value, true);
}

int tile_weights_set(CreskCall& call, const sCIspCmdVemraChTileWeightsSet& it) {
    return call.channel.hAE->TileWeightsSet(call.channel.id, it.countX, it.countY, it.weights,
                                            true);
}

// Scales the three weights to shares of 4096, so their ratio matters and their size doesn't.
// Weights of 1, 2 and 1 sum to 4 and become 1024, 2048 and 1024.
int luma_weights_set(CreskCall& call, const wire::Value<sCIspAELumaWeights>& record) {
    const auto [red, green, blue] = record.value;
    // The OR is zero just when each weight is zero, which would make the divisor below zero.
    if ((red | green | blue) == 0) return call.Refuse("no colour counts");
    // The sum is taken once, in 32 bits. The largest share is 4096, when one colour has all the
    // weight, and that fits the 16-bit result.
    const auto share = [sum = u32{red} + green + blue](u32 part) {
        return u16(quotient(part << 12, sum));
    };
    return call.channel.hAE->PseudoYWeightSet(call.channel.id, share(red), share(green),
                                              share(blue));
}

/// The front camera's user is always near enough for a face.
int body_detection_set(CreskCall& call, const wire::Value<u8>& on) {
    // The host gets success here although nothing is passed to the filter.
    if (call.channel.id == RGB_CAM_CH) return 0;
    return call.channel.hAE->AeBodyDetectionSet(call.channel.id, on.value);
}

// Feeds one photometer record to two filters: exposure gets the frequencies, white balance the
// detection result. A failure in the first doesn't stop the second, and the return code joins
// both.
int flicker_report(CreskCall& call, const sCIspCmdVemraChAEFlickerFreqSet& it) {
    const sDSCChannelInfo& chDescr = call.channel;
    const char* const name = call.controller.NameGet();
    const int level = call.controller.DbgLevelGet();
    // These values become enumerators and a count for the filters below, so they are bounded
    // first. detectionStatus is signed and is tested for being negative before it is compared as
    // unsigned.
    if (it.count > CAE_PHOTOMETER_FLICKER_FREQ_MAX_COUNT || it.dataStatus > AE_PHOTOMETER_NO_DATA ||
        it.detectionStatus < 0 || u32(it.detectionStatus) > FLICKER_DETECITON_STATUS_TOTAL)
        return call.Refuse("no photometer reports that");
    // Both entries of each array are copied whatever the count says; it is the count that tells
    // the filter how many to heed.
    const sAEPhotometerData data = {eAEPhotometerDataStatus{it.dataStatus},
                                    it.count,
                                    {it.freq[0], it.freq[1]},
                                    {it.confidence[0], it.confidence[1]},
                                    {it.waveMatch[0], it.waveMatch[1]}};
    int rc = chDescr.hAE->FlickerFreqSet(chDescr.id, data, true, true);
    PELLUM_MESSAGE(level,
                   "[%s] CH=%zu AE FlickerFreqSet dataStatus=%u, count=%d, freq[0]=%d "
                   "confidence[0]=%d waveMatch[0]=%d %s \n",
                   name, chDescr.id, it.dataStatus, it.count, it.freq[0], it.confidence[0],
                   it.waveMatch[0], verdict(rc));
    // A channel may run without a white balance filter. That isn't an error: the result of the
    // exposure filter stands alone.
    if (chDescr.hAWB == nullptr) {
        PELLUM_MESSAGE(level, "[%s]: No AWB filter for CH %zu", name, chDescr.id);
        return rc;
    }
    // The check above lets the value FLICKER_DETECITON_STATUS_TOTAL itself through, and the
    // remainder turns it into 0. Smaller values pass unchanged.
    const eAWBFlickerDetectionStatus status{u32(it.detectionStatus) %
                                            FLICKER_DETECITON_STATUS_TOTAL};
    // The last field takes the second confidence, which the log line below prints as dcRatio. The
    // fields are positional, so their order must follow the structure's.
    rc |= chDescr.hAWB->FlickerDetectionResultSet(chDescr.id, {status,
                                                               {it.dc[0], it.dc[1]},
                                                               std::int32_t(it.irRatio),
                                                               it.confidence[0],
                                                               it.waveMatch[0],
                                                               it.confidence[1]});
    PELLUM_MESSAGE(level,
                   "[%s] CH = %zu AWB status=%u dc=(%d, %d) irRatio=%d freqConf=%d waveConf=%d "
                   "dcRatio=%d %s",
                   name, chDescr.id, status, it.dc[0], it.dc[1], it.irRatio, it.confidence[0],
                   it.waveMatch[0], it.confidence[1], verdict(rc));
    return rc;
}

// Builds a report with a single frequency and no confidence or wave match. Its first flag is false
// where flicker_report passes true, which tells the filter the two sources apart.
int flicker_hint(CreskCall& call, const wire::Value<u32>& frequency) {
    return call.channel.hAE->FlickerFreqSet(
        call.channel.id, {AE_PHOTOMETER_FLICKER, 1, {frequency.value}}, false, true);
}

// Commands that need a check, a conversion or a second filter have a handler above; the others go
// straight to a CAEVemra method through passed.
constexpr HostHandler<CreskCall> metering_handlers[] = {
    on<CISP_CMD_VEMRA_CH_AE_METERING_MODE_SET,
       echoed<"  AE Metering Mode Set [%u] %s\n", metering_mode_set>>,
    on<CISP_CMD_VEMRA_CH_AE_METERING_MODE_GET, metering_mode_get>,
    on<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET, metering_window_set>,
    on<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_GET, metering_window_get>,
    on<CISP_CMD_VEMRA_CH_AE_WINDOW_WEIGHT_SET, window_weights_set>,
    on<CISP_CMD_VEMRA_CH_TILE_WEIGHT_SET, tile_weights_set>,
    on<CISP_CMD_VEMRA_CH_AE_PSEUDO_Y_WEIGHT_SET, luma_weights_set>,
    on<CISP_CMD_VEMRA_CH_AE_DYNAMIC_SCENE_METERING_CONFIG_SET,
       passed<&CAEVemra::DynamicSceneMeteringConfigSet, true>>,
    on<CISP_CMD_VEMRA_CH_AE_DYNAMIC_SCENE_METERING_START,
       passed<&CAEVemra::DynamicSceneMeteringStart, true>>,
    on<CISP_CMD_VEMRA_CH_AE_DYNAMIC_SCENE_METERING_STOP,
       passed<&CAEVemra::DynamicSceneMeteringStop, true>>,
    on<CISP_CMD_VEMRA_CH_AE_FD_SCENE_METERING_CONFIG_SET,
       passed<&CAEVemra::FDMeteringConfigSet, true>>,
    on<CISP_CMD_VEMRA_CH_AE_FD_SCENE_METERING_CONFIG_GET, passed<&CAEVemra::FDMeteringConfigGet>>,
    on<CISP_CMD_CH_AE_CONTROL_BODY_DETECTION, body_detection_set>,
    on<CISP_CMD_VEMRA_CH_AE_TILES_MATRIX_METADATA_ENABLE,
       passed<&CAEVemra::TilesMatrixMetaDataEnable>>,

    on<CISP_CMD_VEMRA_CH_AE_MAX_FRAMERATE_GAIN_LIMIT_SET,
       passed<&CAEVemra::MaxFrameRateGainLimitSet, true>>,
    on<CISP_CMD_VEMRA_CH_AE_MAX_FRAMERATE_GAIN_LIMIT_GET,
       passed<&CAEVemra::MaxFrameRateGainLimitGet>>,
    on<CISP_CMD_VEMRA_CH_AE_BINNING_GAIN_LUX_THRESHOLD_SET,
       passed<&CAEVemra::BinningGainLuxThresholdSet>>,
    on<CISP_CMD_VEMRA_CH_AE_GAIN_CONVERGENCE_NORMALIZATION_SET,
       passed<&CAEVemra::GainConvergenceNormalizationSet>>,
    on<CISP_CMD_VEMRA_CH_AE_GAIN_CONVERGENCE_NORMALIZATION_GET,
       passed<&CAEVemra::GainConvergenceNormalizationGet>>,

    on<CISP_CMD_VEMRA_CH_AE_FLICKER_FREQ_SET, flicker_report>,
    on<CISP_CMD_VEMRA_CH_AE_FLICKER_FREQ_UPDATE_CURRENT_SET,
       echoed<"AE FlickerFreqUpdateCurrentSet freq=%d %s \n", flicker_hint>>,
};

} // namespace

// The table has static storage, so what is returned here may refer to it for as long as the
// program runs.
HostHandlers<CreskCall> metering_commands() { return metering_handlers; }

} // namespace camera
