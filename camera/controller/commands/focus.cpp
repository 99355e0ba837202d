// Autofocus: how it searches, and when.

#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"

namespace camera {

namespace {

/// The firmware's hint then sets up and starts the searches, and the host's say is ignored.
bool firmware_decides(const BaseCall& call) {
    std::uint32_t on = 0;
    call.channel.hAF->PropertyRead(call.channel.id, AF_PROPERTY_FIRMWARE_HINT, &on);
    return on != 0;
}

template <auto handler>
constexpr auto unless_firmware_decides = [](BaseCall& call, auto& record) -> int {
    return firmware_decides(call) ? 0 : handler(call, record);
};

/// For the filter's setters that take their record by its address.
template <auto method>
constexpr auto focus_set = [](BaseCall& call, auto& record) -> int {
    return (call.channel.hAF->*method)(call.channel.id, &record.value, true);
};

/// For the controller's own operations.
template <auto method, auto... more>
constexpr auto focus_operation = [](BaseCall& call, auto& record) -> int {
    return std::apply(
        [&](auto... values) {
            return (call.controller.*method)(call.channel.id, values..., more...);
        },
        detail::arguments_of(record));
};

/// For those that start a search, which may be one of a whole group's.
template <auto method>
constexpr auto focus_triggered = [](BaseCall& call, auto& record) -> int {
    if (call.controller.AFTriggerSet(call.command.chHdr.dest) != 0) return -1;
    return focus_operation<method>(call, record);
};

int search_positions_set(BaseCall& call, sCIspCmdChAFSearchPos& list) {
    if (list.count == 0 || !call.Sent(list.positions, list.count))
        return call.Refuse("a search has 1 to 256 positions");
    const sAFSearchPos positions = {list.positions, static_cast<std::uint16_t>(list.count)};
    return call.channel.hAF->SearchPositionSet(call.channel.id, &positions, true);
}

int search_positions_get(BaseCall& call, sCIspCmdChAFSearchPosGet& list) {
    if (!call.Fits(list.positions, 0)) return call.Refuse("no room for the answer");
    sAFSearchPos positions = {list.positions, 0};
    const int rc = call.channel.hAF->SearchPositionGet(call.channel.id, &positions);
    list.count = positions.count;
    return rc;
}

int soft_landing_set(BaseCall& call, const wire::Value<sCICFocusSoftLandingConfig>& config) {
    return call.channel.hIC->FocusSoftLandingConfigSet(call.channel.id, &config.value);
}

int high_rate_enable(BaseCall& call, const wire::Value<std::uint8_t>& on) {
    sDSCChannelInfo& it = call.channel;
    it.highFpsAF = on.value != 0;
    const int rc = it.hIC->HighFPSAFConfig(it.id, it.highFpsAF && it.contextSwitchEnabled);
    call.Echo("  High FrameRate AF Set [%s] %s\n", it.highFpsAF ? "ON" : "OFF", verdict(rc));
    return rc;
}

int window_weights_get(BaseCall& call, wire::Answer<sCIspAFWindowWeights>& weights) {
    return call.channel.hAF->WindowWeightGet(call.channel.id, weights.value.data());
}

int scan_history_get(BaseCall& call, sCIspCmdVemraChAFScanHistoryGet& it) {
    return call.channel.hAF->ScanHistoryGet(call.channel.id, &it.count, it.positions, &it.history);
}

int focus_pixels_control(BaseCall& call, const sCIspCmdVemraChAFFocusPixelsControl& it) {
    return call.controller.hPDAF->control(call.channel.id, it.operation, it.data);
}

int focus_tracking_enable(BaseCall& call, const wire::Value<std::uint8_t>& on) {
    constexpr std::uint32_t phase_tracking_property = 0x717;
    const std::size_t ch = call.channel.id;
    int rc = call.controller.hPDAF->PropertyWrite(ch, phase_tracking_property, on.value);
    for (const eAFProperty property : {AF_PROPERTY_DEFER_ONE_SHOT, AF_PROPERTY_KEEP_CONTINUOUS})
        if (rc == 0) rc = call.channel.hAF->PropertyWrite(ch, property, on.value, PELLUM_FOR_EVER);
    return rc;
}

/// The host has seen the scene change: focus again, as its last focus-now has said.
int focus_hint(BaseCall& call, const wire::Bare& header) {
    CDSControllerBase& controller = call.controller;
    const std::size_t ch = call.channel.id;
    const sAFFocusNow& how = call.channel.focusNow;
    PELLUM_MESSAGE(controller.DbgLevelGet(),
                   "focusHint: focusPixelsEnable = %d  lock = %d  strictness = %d  secFocus = %d  "
                   "intent = %d\n",
                   how.focusPixelsEnable, how.lock, how.strictness, how.secFocus, how.intent);
    if (controller.AFTriggerSet(header.dest) != 0) return -1;
    const int rc = controller.hPDAF->isEnabled(ch) ? call.channel.hAF->FocusHint(ch)
                   : how.secFocus == AF_CONTINUOUS_PEAK_TRACKING
                       ? controller.AFPeakTrackingStart(ch, how.direction, how.speed)
                       : controller.AFOneShot(ch);
    return rc != 0 ? rc : controller.hPDAF->focusHint(ch);
}

using Base = CDSControllerBase;
constexpr HostHandler<BaseCall> focus_handlers[] = {
    on<CISP_CMD_CH_AF_START, focus_operation<&Base::AFEnable, true>>,
    on<CISP_CMD_CH_AF_STOP, focus_operation<&Base::AFEnable, false>>,
    on<CISP_CMD_CH_AF_EARLYOUT_GET, passed<&CAFBase::EarlyOutParamGet>>,
    on<CISP_CMD_CH_AF_EARLYOUT_SET, focus_set<&CAFBase::EarlyOutParamSet>>,
    on<CISP_CMD_CH_AF_SEARCH_POS_GET, search_positions_get>,
    on<CISP_CMD_CH_AF_SEARCH_POS_SET, unless_firmware_decides<search_positions_set>>,
    on<CISP_CMD_CH_AF_ONE_SHOT, focus_triggered<&Base::AFOneShot>>,
    on<CISP_CMD_CH_AF_UPDATE_SUSPEND, passed<&CAFBase::UpdateSuspend, true>>,
    on<CISP_CMD_CH_AF_UPDATE_RESUME, passed<&CAFBase::UpdateResume, true>>,
    on<CISP_CMD_CH_AF_SOFTLANDING_SET, soft_landing_set>,
    on<CISP_CMD_CH_AF_SOFTLANDING_GET, passed<&CICBase::FocusSoftLandingConfigGet>>,
    on<CISP_CMD_CH_AF_HIGH_FRAMERATE_ENABLE, high_rate_enable>,
    on<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET, focus_set<&CAFBase::FocusNowHintFWParamsSet>>,
    on<CISP_CMD_CH_AF_FOCUSNOWHINTFW_GET, passed<&CAFBase::FocusNowHintFWParamsGet>>,
    on<CISP_CMD_CH_AF_NEWCBAFSTATS_SET, focus_set<&CAFBase::NewCBAFStatsParamsSet>>,
    on<CISP_CMD_CH_AF_NEWCBAFSTATS_GET, passed<&CAFBase::NewCBAFStatsParamsGet>>,
    on<CISP_CMD_CH_AF_FOCUS_RANGE_RESTRICTION_SET,
       focus_set<&CAFBase::FocusRangeRestrictionModeSet>>,
    on<CISP_CMD_CH_AF_FOCUS_RANGE_RESTRICTION_GET, passed<&CAFBase::FocusRangeRestrictionModeGet>>,
    on<CISP_CMD_CH_AF_PLINTOR_SET, focus_set<&CAFBase::PlintorParamsSet>>,
    on<CISP_CMD_CH_AF_PLINTOR_GET, passed<&CAFBase::PlintorParamsGet>>,
    on<CISP_CMD_CH_AF_NEWCBAFSEARCH_SET, focus_set<&CAFBase::NewCBAFSearchParamsSet>>,
    on<CISP_CMD_CH_AF_NEWCBAFSEARCH_GET, passed<&CAFBase::NewCBAFSearchParamsGet>>,

    on<CISP_CMD_VEMRA_CH_AF_WINDOW_WEIGHT_GET, window_weights_get>,
    on<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET, passed<&CAFBase::PeakPredictEnable, true>>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_POS_OVERRIDE_SET, focus_operation<&Base::AFOverrideFocusPos>>,
    on<CISP_CMD_VEMRA_CH_AF_PEAK_TRACKING_ENABLE, focus_operation<&Base::AFPeakTrackingEnable>>,
    on<CISP_CMD_VEMRA_CH_AF_PEAK_TRACKING_START, focus_triggered<&Base::AFPeakTrackingStart>>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_MODE_SET, focus_operation<&Base::AFFocusModeSet>>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_MODE_GET, focus_operation<&Base::AFFocusModeGet>>,
    on<CISP_CMD_VEMRA_CH_AF_MATRIX_MODE_CONFIG_SET,
       unless_firmware_decides<passed<&CAFVemra::MatrixModeConfigSet, true>>>,
    on<CISP_CMD_VEMRA_CH_AF_MATRIX_MODE_CONFIG_GET, passed<&CAFVemra::MatrixModeConfigGet>>,
    on<CISP_CMD_VEMRA_CH_AF_MATRIX_MODE_DEBUG_GET, passed<&CAFVemra::MatrixModeDebugGet>>,
    on<CISP_CMD_VEMRA_CH_AF_SCAN_HISTORY_GET, scan_history_get>,
    on<CISP_CMD_VEMRA_CH_AF_CONTINUOUS_FOCUS_ENABLE, passed<&CAFVemra::ContinuousFocusEnable>>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_PIXELS_ENABLE, passed<&CAFVemra::PDAFEnable>>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_PIXELS_CONTROL, focus_pixels_control>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_HINT, unless_firmware_decides<focus_hint>>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_TRACKING_ENABLE, focus_tracking_enable>,
};

} // namespace

HostHandlers<BaseCall> focus_commands() { return focus_handlers; }

} // namespace camera
