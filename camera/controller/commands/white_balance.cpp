// White balance: its switches, manual control and tuning. The filter judges the values; here a
// table is only held against the length of its command.

#include "camera/controller/commands/forward.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"

namespace camera {

namespace {

template <bool on>
int awb_enable(BaseCall& call) {
    // The direction is a template argument, so start and stop are two instances of one body and
    // read no record.
    return call.controller.AWBEnable(call.channel.id, on);
}

template <bool suspend>
int awb_suspend(BaseCall& call) {
    // Suspending is a call of its own: the controller isn't told to turn white balance off, as
    // awb_enable<false> does.
    return call.controller.AWBSuspend(call.channel.id, suspend);
}

/// For the methods that take a value by its address.
template <auto method, auto... more>
constexpr auto awb_pointed = [](BaseCall& call, const auto& it) {
    // The address points into the command's own record, so the value isn't copied here. Extra
    // template arguments follow it: the manual setters get a closing true that way, while the
    // tuning tables pass none.
    return (call.channel.hAWB->*method)(call.channel.id, &it.value, more...);
};

// For records with a count and that many entries. The count comes from the host, so it is checked
// against the length of the command before the filter gets the entries. The braces build whatever
// pair of pointer and length the method takes, so one body fits tables with different kinds of
// entry.
template <auto method>
constexpr auto awb_table = [](BaseCall& call, const auto& it) {
    if (!call.Sent(it.entries, it.count)) return call.Refuse("the table isn't all there");
    return (call.channel.hAWB->*method)(call.channel.id, {it.entries, it.count});
};

/// The host's byte is an enumeration or a flag to the filter.
template <auto method, typename Type>
constexpr auto awb_byte_set = [](BaseCall& call, const wire::Value<wire::u8>& it) {
    // There is no range check: a byte that the enumeration has no name for reaches the filter as
    // it is, and the filter's result goes back to the host.
    return (call.channel.hAWB->*method)(call.channel.id, Type{it.value});
};
template <auto method, typename Type>
constexpr auto awb_byte_get = [](BaseCall& call, wire::Answer<wire::u8>& it) {
    // The getter writes through a pointer to its own type, which may differ in size from the
    // wire's byte, so it can't be given the answer directly. The local starts as zero, so a getter
    // that fails without writing leaves 0 in the answer. For a bool, true becomes 1.
    Type value = {};
    const int rc = (call.channel.hAWB->*method)(call.channel.id, &value);
    it.value = static_cast<wire::u8>(value);
    return rc;
};

// --- manual control ------------------------------------------------------------------------------

int awb_cct_manual(BaseCall& call, const wire::Value<sCAWBManualCCT>& it) {
    // The setter's code is kept for the echo and then returned, so the log and the host agree on
    // the outcome.
    const int rc = awb_pointed<&CAWBBase::ManualCCTSet, true>(call, it);
    call.Echo("  AWB CCT Manual %u, tag %u %s\n", it.value.cct, it.value.tag, verdict(rc));
    return rc;
}

// Both ends of the range are written straight into the answer, in the order in which the filter's
// method takes them.
int awb_cct_range_get(BaseCall& call, sCIspCmdChAWBManualCCTRangeGet& it) {
    return call.channel.hAWB->ManualCCTRangeGet(call.channel.id, &it.value[0], &it.value[1]);
}

int awb_gains_manual(BaseCall& call, const wire::Value<sCAWBManualWBGain>& it) {
    const int rc = awb_pointed<&CAWBBase::ManualWBGainSet, true>(call, it);
    // The names bind to the fields by position, so the order must follow the declaration of
    // sCAWBManualWBGain, with the tag last.
    const auto& [red, green, blue, tag] = it.value;
    call.Echo("  AWB Manual WB Gain [R 0x%x, G 0x%x, B 0x%x] tag %u,  %s\n", red, green, blue, tag,
              verdict(rc));
    return rc;
}

// Same path as the other manual gains, but this record has only two ratios to echo.
int awb_calibration_manual(BaseCall& call, const wire::Value<sCAWBManualColorCalGain>& it) {
    const int rc = awb_pointed<&CAWBBase::ManualColorCalGainSet, true>(call, it);
    call.Echo("  AWB Manual ColorCal Gain [rg 0x%x, bg 0x%x] %s\n", it.value.rg, it.value.bg,
              verdict(rc));
    return rc;
}

// One command turns the second gain on and off. The flag travels inside the record and isn't
// looked at here except for the log.
int awb_second_gain_manual(BaseCall& call, const wire::Value<sCAWBManual2ndGain>& it) {
    const int rc = awb_pointed<&CAWBBase::Manual2ndGainSet, true>(call, it);
    call.Echo("  AWB 2nd Gain Manual %s %s\n", it.value.enable != 0 ? "enabled" : "disabled",
              verdict(rc));
    return rc;
}

int awb_second_gain_get(BaseCall& call, sCIspCmdChAWB2ndGainGet& it) {
    // The binding must be a reference. With a plain auto the filter would write into a copy, and
    // the host's answer would stay as it was.
    auto& [red, green, blue] = it.value;
    return call.channel.hAWB->Current2ndGainGet(call.channel.id, &red, &green, &blue);
}

int awb_bracketing_set(BaseCall& call, const sCIspCmdChAWBBracketingParamsSet& it) {
    // An empty bracket never reaches the filter. The handler returns 0 and reports through the
    // call's status that it can't be done now, which is not the same as a refusal.
    if (it.count == 0) {
        call.status = CISP_STATUS_NOT_NOW;
        return 0;
    }
    if (!call.Sent(it.entries, it.count)) return call.Refuse("the bracket isn't all there");
    sAWBBracketingParams params = {it.count, {}};
    std::copy_n(it.entries, it.count, params.values);
    return call.channel.hAWB->BracketingParamsSet(call.channel.id, &params, true);
}

// --- tuning --------------------------------------------------------------------------------------

int awb_lux_clip_set(BaseCall& call, wire::Value<wire::u16>& lux) {
    // The tuning may change the value in place, which is why the record isn't const here. It has
    // to come first, so that the filter gets the adjusted limit and not the one that the host
    // sent.
    call.controller.Tuning(call.channel.id).CCMLuxClipAdjust(&lux.value);
    return call.channel.hAWB->CCMLuxClipSet(call.channel.id, lux.value);
}

int awb_skin_table_set(BaseCall& call, const sCIspCmdVemraChAWBSkinToWhiteLUTSet& it) {
    // This record has no count. The table's length is fixed by the type of its array, and the
    // command must be long enough to hold all of it.
    if (!call.Sent(it.entries, std::size(it.entries)))
        return call.Refuse("the table isn't all there");
    return call.channel.hAWB->SkinToWhiteLutSet(call.channel.id, it.entries);
}

/// No core reads these models, so neither does anybody know their size.
int awb_model_list_set(BaseCall& call, const wire::Value<wire::u32>& count) {
    // The pointer is tested first, since a call through a null one would be undefined. A channel
    // without the filter gets a refusal.
    if (call.channel.hAWB == nullptr) return call.Refuse("it has no white balance");
    return call.channel.hAWB->SlaveCameraListColorMatchingModelSet(call.channel.id, count.value,
                                                                   &count.value + 1);
}

using AWB = CAWBVemra;

// clang-format off
constexpr HostHandler<BaseCall> white_balance_handlers[] = {
    on<CISP_CMD_CH_AWB_START, awb_enable<true>>,
    on<CISP_CMD_CH_AWB_STOP, awb_enable<false>>,
    on<CISP_CMD_CH_AWB_UPDATE_SUSPEND, awb_suspend<true>>,
    on<CISP_CMD_CH_AWB_UPDATE_RESUME, awb_suspend<false>>,
    on<CISP_CMD_CH_AWB_BRACKETING_PARAMS_SET, awb_bracketing_set>,
    on<CISP_CMD_CH_AWB_FLASH_GAIN_SET, awb_pointed<&CAWBBase::GainsUnderFlashSet, true>>,
    on<CISP_CMD_VEMRA_CH_AWB_SCHEME_SET, awb_byte_set<&AWB::SchemeSet, eAWBScheme>>,
    on<CISP_CMD_VEMRA_CH_AWB_SCHEME_GET, awb_byte_get<&AWB::SchemeGet, eAWBScheme>>,
    on<CISP_CMD_VEMRA_CH_AWB_RGB_COLORSPACE_SET, awb_byte_set<&AWB::RgbColorspaceSet, eAWBColorspace>>,
    on<CISP_CMD_VEMRA_CH_AWB_RGB_COLORSPACE_GET, awb_byte_get<&AWB::RgbColorspaceGet, eAWBColorspace>>,
    on<CISP_CMD_VEMRA_CH_AWB_SUSPEND_UPON_AE_STABLE_SET, passed<&AWB::SuspendUponAEStableSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_SUSPEND_UPON_AE_STABLE_GET, passed<&AWB::SuspendUponAEStableGet>>,
    on<CISP_CMD_VEMRA_CH_AWB_TEMPORAL_COHERENCE_FILTER_SET, passed<&AWB::TemporalCoherenceFilterSet>>,

    on<CISP_CMD_CH_AWB_CCT_MANUAL, awb_cct_manual>,
    on<CISP_CMD_CH_AWB_MANUAL_CCT_RANGE_GET, awb_cct_range_get>,
    on<CISP_CMD_CH_AWB_MANUAL_WB_GAIN_SET, awb_gains_manual>,
    on<CISP_CMD_CH_AWB_MANUAL_COLORCAL_GAIN_SET, awb_calibration_manual>,
    on<CISP_CMD_CH_AWB_2ND_GAIN_MANUAL, awb_second_gain_manual>,

    on<CISP_CMD_CH_AWB_CCT_GET, passed<&CAWBBase::CurrentCCTGet>>,
    on<CISP_CMD_CH_AWB_2ND_GAIN_GET, awb_second_gain_get>,
    on<CISP_CMD_VEMRA_CH_AWB_PRE_CCM_GAIN_GET, passed<&AWB::PreCCMGainGet>>,
    on<CISP_CMD_VEMRA_CH_AWB_CCM_GET, passed<&AWB::CCMGet>>,
    on<CISP_CMD_VEMRA_CH_AWB_CALIBRATION_MATRIX_GET, passed<&AWB::CalibrationMatrixGet>>,
    on<CISP_CMD_VEMRA_CH_AWB_STABLE_GET,
       echoed<"  AWB Stable Get [%u]  %s\n", awb_byte_get<&AWB::StableGet, bool>>>,

    on<CISP_CMD_VEMRA_CH_AWB_HISTOGRAM_WEIGHT_SET, awb_table<&AWB::HistogramWeightSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_PROJECTION_POINT_SET, awb_table<&AWB::ProjectionPointSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_DAYLIGHT_PROJECTION_POINT_SET, awb_table<&AWB::DaylightProjectionPointSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_SNOWSCENE_PROJECTION_POINT_SET, awb_table<&AWB::SnowSceneProjectionPointSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_HISTOGRAM_X_TO_CCT_LUT_SET, awb_table<&AWB::HistogramXToCCTLutSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_POST_TINT_PARAM_SET, awb_table<&AWB::PostTintParamSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_SKIN_TO_WHITE_LUT_SET, awb_skin_table_set>,
    on<CISP_CMD_VEMRA_CH_AWB_2D_CCM_SET, awb_pointed<&AWB::CCM2DCoefficientSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_CCM_LUX_CLIP_SET, awb_lux_clip_set>,
    on<CISP_CMD_VEMRA_CH_AWB_MIX_LIGHTING_X_LOC_SET, passed<&AWB::MixLightingXLocSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_MIX_LIGHTING_CCM_SET, passed<&AWB::MixLightingCCMSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_TILE_STATS_Y_THRESHOLD_SET, passed<&AWB::TileStatsYThresholdSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_RATIO_SPACE_2ND_GAIN_THRESHOLD_SET, passed<&AWB::RatioSpace2ndGainThresholdSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_HISTOGRAM_TRIM_FILTER_V_SET, passed<&AWB::HistogramTrimFilterVSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_HISTOGRAM_TRIM_FILTER_H_SET, passed<&AWB::HistogramTrimFilterHSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_HISTOGRAM_TRIM_SCALE_PROFILE_SET, awb_pointed<&AWB::HistogramTrimScaleProfileSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_FLASH_PROJECTION_CONFIG_SET, awb_pointed<&AWB::FlashProjectionConfigSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_SLAVE_CAMERA_COLOR_MATCHING_MODEL_SET, awb_pointed<&AWB::SlaveCameraColorMatchingModelSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_SLAVE_CAMERA_COLOR_CONFIG_SET, awb_pointed<&AWB::SlaveCameraColorConfigSet>>,
    on<CISP_CMD_VEMRA_CH_AWB_SLAVE_CAMERA_LIST_COLOR_MATCHING_MODEL_SET, awb_model_list_set>,
};
// clang-format on

} // namespace

// The table picks a helper by the form of the filter's method. awb_pointed is for methods that
// take a value's address, awb_table for counted entries, and the byte helpers for enumerations and
// flags. A command gets a function of its own where it needs an echo, another check or a step
// before the call. The table has static storage, so it stays valid for as long as the program
// runs.
HostHandlers<BaseCall> white_balance_commands() { return white_balance_handlers; }

} // namespace camera
