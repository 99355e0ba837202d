// The lens controller's closed loops: the stabiliser (OIS), the focus with its position sensor
// (APS), and their calibration.

#include "camera/controller/commands/forward.h"
#include "camera/filters/LensController/CLensController.h"

namespace camera {

namespace {

using Lens = CLensController;

bool has_ois(const sDSCChannelInfo& it) { return it.oisSupported; }
bool has_aps(const sDSCChannelInfo& it) { return it.apsSupported || it.apsFlag2; }
bool has_first_aps(const sDSCChannelInfo& it) { return it.apsSupported; }

template <auto handler>
constexpr auto with_ois = only_if<has_ois, handler>;
template <auto handler>
constexpr auto with_aps = only_if<has_aps, handler>;
template <auto handler>
constexpr auto with_lens_power = powered<handler, POWER_RAIL_SENSOR, POWER_RAIL_FOCUS>;

/// Fails for a mode that the host has no number for.
template <auto get, auto modes>
int loop_mode_get(BaseCall& call, wire::Answer<wire::u32>& answer) {
    std::remove_const_t<decltype(modes)> mode = {};
    const int rc = (call.controller.hLensController->*get)(call.channel.id, &mode);
    answer.value = mode;
    return mode < modes ? rc : -1;
}

template <auto set, auto modes, detail::Text complaint>
int loop_mode_set(BaseCall& call, const wire::Value<wire::u32>& mode) {
    if (mode.value < modes)
        return (call.controller.hLensController->*set)(call.channel.id,
                                                       decltype(modes){mode.value});
    PELLUM_ERROR(call.controller.DbgLevelGet(), complaint.chars, mode.value);
    return -1;
}

/// Passes mode 0 in place of one that doesn't exist.
template <auto set, auto modes, detail::Text complaint>
int loop_mode_choose(BaseCall& call, const wire::Value<wire::u32>& mode) {
    const int rc = loop_mode_set<set, modes, complaint>(call, mode);
    return mode.value < modes ? rc : loop_mode_set<set, modes, complaint>(call, {});
}

// --- the supply ----------------------------------------------------------------------------------

int dynamic_voltage_enable(BaseCall& call, const wire::Value<wire::u8>& on) {
    const int rc = call.controller.hLensController->DynamicVoltageEnable(on.value != 0);
    call.controller.Print("[%s]  Enable Dynamic Voltage to [%d] %s\n", call.controller.NameGet(),
                          on.value, verdict(rc));
    return rc;
}

int dynamic_voltage_margin_set(BaseCall& call, const wire::Value<wire::s16>& margin) {
    const int rc = call.controller.hLensController->DynamicVoltageMarginSet(margin.value);
    call.controller.Print("[%s]  Set Dynamic Voltage Margin to  [%f] %s\n",
                          call.controller.NameGet(), real(margin.value), verdict(rc));
    return rc;
}

// --- the stabiliser ------------------------------------------------------------------------------

int ois_position_set(BaseCall& call, const wire::Pair<wire::s32>& it) {
    const int rc = passed<&Lens::OisPositionSet>(call, it);
    call.Echo("  OIS POS SET [%f, %f] %s\n", real(it.first), real(it.second), verdict(rc));
    return rc;
}

int ois_status_get(BaseCall& call, wire::Answer<wire::u32>& answer) {
    sCICOisStatus status = {};
    const int rc = call.channel.hIC->OisStatusGet(call.channel.id, &status);
    answer.value = status.status;
    return rc;
}

constexpr auto ois_bandwidth_access = [](BaseCall& call, auto& record) {
    CICBase& capture = *call.channel.hIC;
    const bool reads = record.header.id == CISP_CMD_CH_OIS_ABWC_PARAM_GET;
    int rc = 0;
    for (std::uint32_t property = 0x510; std::uint32_t & word : record.value.words)
        rc |= reads ? capture.PropertyRead(call.channel.id, property++, &word)
                    : capture.PropertyWrite(call.channel.id, property++, word);
    return rc;
};

template <auto set, detail::Text text>
int front_end_switch(BaseCall& call, const wire::Value<wire::u8>& on) {
    const int rc = passed<set>(call, on);
    call.Echo(text.chars, on.value != 0 ? "ON" : "OFF", verdict(rc));
    return rc;
}

// --- the position sensor -------------------------------------------------------------------------

template <auto set, detail::Text text>
int aps_length_set(BaseCall& call, const wire::Value<wire::s32>& length) {
    const int rc = passed<set>(call, length);
    call.Echo(text.chars, real(length.value), verdict(rc));
    return rc;
}

int aps_mode_set(BaseCall& call, const wire::Value<wire::u32>& it) {
    const std::uint32_t mode = it.value;
    const bool of_second_kind = mode == LC_APS_MODE_OFF || mode == LC_APS_MODE_DISTANCE ||
                                mode == LC_APS_MODE_GCOL || mode == LC_APS_MODE_AUTO;
    if (call.channel.apsSupported ? mode >= LC_APS_MODE_TOT : !of_second_kind) {
        PELLUM_ERROR(call.controller.DbgLevelGet(), "Invalid APS mode  0x%08x\n", mode);
        return -1;
    }
    const int rc = call.controller.hLensController->ApsRunModeSet(
        call.channel.id, eLCAbsolutePositionSystemMode{mode});
    call.Echo(" Set APS run mode [%u] %s\n", mode, verdict(rc));
    return rc;
}

int aps_mode_get(BaseCall& call, wire::Answer<wire::u32>& mode) {
    const int rc = loop_mode_get<&Lens::ApsRunModeGet, LC_APS_MODE_TOT>(call, mode);
    CLogger::Print("CISP_CMD_CH_APS_RUN_MODE_GET ch %zu modeRequested %d\n", call.channel.id,
                   mode.value);
    return rc;
}

int aps_mode_in_use_get(BaseCall& call, wire::Answer<wire::u32>& mode) {
    const int rc = loop_mode_get<&Lens::ApsRunModeInUseGet, LC_APS_MODE_TOT>(call, mode);
    CLogger::Print("CISP_CMD_CH_APS_RUN_MODE_INUSE_GET ch %zu modeInUse %d\n", call.channel.id,
                   mode.value);
    return mode.value != LC_APS_MODE_AUTO ? rc : -1;
}

int aps_offset_overwrite(BaseCall& call, const sCIspCmdChApsFocusOffsetOverwrite& it) {
    const int rc = call.controller.hLensController->ApsFocusOffsetOverwrite(
        call.channel.id, it.offset, it.flag != 0);
    call.Echo("  Overwrite Focus Offset with [%f] with flag %d %s\n", real(it.offset), it.flag,
              verdict(rc));
    return rc;
}

int aps_raw_offset_set(BaseCall& call, const sCIspCmdChApsRawOffset& it) {
    const int rc = call.controller.hLensController->ApsRawOffset(call.channel.id, it.a, it.b, it.c,
                                                                 it.d, it.e, it.f, it.g);
    call.Echo("  Set APS Raw Offset with [%d %d %f %f %d %f %f] %s\n", it.a, it.b, real(it.c),
              real(it.d), it.e, real(it.f), real(it.g), verdict(rc));
    return rc;
}

int aps_search_limits_set(BaseCall& call, const wire::Pair<wire::u32>& it) {
    const int rc = passed<&Lens::AFSearchLimitsSet>(call, it);
    call.Echo("  Set closed loop AF search limit with [ %f %f] %s\n", real(it.first),
              real(it.second), verdict(rc));
    return rc;
}

constexpr HostHandler<BaseCall> lens_loop_handlers[] = {
    on<CISP_CMD_CH_LC_DYNAMIC_VOLTAGE_ENABLE, dynamic_voltage_enable>,
    on<CISP_CMD_CH_LC_DYNAMIC_VOLTAGE_MARGIN_SET, dynamic_voltage_margin_set>,

    on<CISP_CMD_CH_OIS_POSITION_SET, with_ois<ois_position_set>>,
    on<CISP_CMD_CH_OIS_POSITION_GET, with_ois<passed<&Lens::OisPositionGet>>>,
    on<CISP_CMD_CH_OIS_RUN_MODE_SET,
       with_ois<echoed<
           " Set OIS run mode [%u] %s\n",
           loop_mode_set<&Lens::OisRunModeSet, LC_OIS_MODE_TOT, "Invalid OIS mode  0x%08x\n">>>>,
    on<CISP_CMD_CH_OIS_RUN_MODE_GET,
       with_ois<loop_mode_get<&Lens::OisRunModeGet, LC_OIS_MODE_TOT>>>,
    on<CISP_CMD_CH_OIS_BOOST_MODE,
       with_ois<echoed<" Set OIS boost mode [%u] %s\n",
                       loop_mode_set<&Lens::OisBoostModeSet, LC_OIS_BOOST_MODE_TOT,
                                     "Invalid OIS boost mode  0x%08x\n">>>>,
    on<CISP_CMD_CH_OIS_BOOST_MODE_GET,
       with_ois<loop_mode_get<&Lens::OisBoostModeGet, LC_OIS_BOOST_MODE_TOT>>>,
    on<CISP_CMD_CH_OIS_TEMPERATURE_GET, with_ois<passed<&Lens::OisTemperatureGet>>>,
    on<CISP_CMD_CH_OIS_STATUS_GET, with_ois<ois_status_get>>,
    on<CISP_CMD_CH_OIS_ABWC_PARAM_SET, with_ois<ois_bandwidth_access>>,
    on<CISP_CMD_CH_OIS_ABWC_PARAM_GET, with_ois<ois_bandwidth_access>>,
    on<CISP_CMD_CH_OIS_ACTUATOR_SET, with_ois<passed<&Lens::OisActuatorSet>>>,
    on<CISP_CMD_CH_OIS_ACTUATOR_GET, with_ois<passed<&Lens::OisActuatorGet>>>,
    on<CISP_CMD_CH_OIS_ENDSTOP_GET, with_ois<passed<&Lens::OisEndstopGet>>>,
    on<CISP_CMD_CH_OIS_ACTIVE_PREVIEW_LIMIT, with_ois<passed<&Lens::OisActivePreviewLimit>>>,
    on<CISP_CMD_CH_OIS_AFE_ON,
       with_ois<front_end_switch<&Lens::OisAFEOn, "  Set OIS AFE mode  [%s] %s\n">>>,

    on<CISP_CMD_CH_APS_POSITION_SET,
       with_aps<aps_length_set<&Lens::ApsPositionSet, "  APS POS SET [%f] %s\n">>>,
    on<CISP_CMD_CH_APS_POSITION_GET, with_aps<passed<&Lens::ApsPositionGet>>>,
    on<CISP_CMD_CH_APS_DISTANCE_SET,
       with_aps<aps_length_set<&Lens::ApsDistanceSet, "  APS DIS SET [%f] %s\n">>>,
    on<CISP_CMD_CH_APS_DISTANCE_GET, with_aps<passed<&Lens::ApsDistanceGet>>>,
    on<CISP_CMD_CH_APS_RUN_MODE_SET, with_aps<aps_mode_set>>,
    on<CISP_CMD_CH_APS_RUN_MODE_GET, with_aps<aps_mode_get>>,
    on<CISP_CMD_CH_APS_RUN_MODE_INUSE_GET, with_aps<aps_mode_in_use_get>>,
    on<CISP_CMD_CH_APS_BETA_OVERWRITE, accept>,
    on<CISP_CMD_CH_APS_FOCUS_OFFSET_OVERWRITE, with_aps<aps_offset_overwrite>>,
    on<CISP_CMD_CH_APS_GET_EFL, with_aps<passed<&Lens::ApsGetEFL>>>,
    on<CISP_CMD_CH_APS_ACTUATOR_SET, with_aps<passed<&Lens::ApsActuatorSet>>>,
    on<CISP_CMD_CH_APS_ACTUATOR_GET, with_aps<passed<&Lens::ApsActuatorGet>>>,
    on<CISP_CMD_CH_APS_AF_SEARCH_LIMITS_SET, with_aps<aps_search_limits_set>>,
    on<CISP_CMD_CH_APS_RAW_OFFSET, only_if<has_first_aps, aps_raw_offset_set>>,
    on<CISP_CMD_CH_PWM_MODE_SET,
       only_if<has_first_aps, echoed<"  Set PWM mode [%d %d] %s\n", passed<&Lens::PWMModeSet>>>>,
    on<CISP_CMD_CH_APS_AFE_ON,
       only_if<has_first_aps, front_end_switch<&Lens::ApsAFEOn, "  Set APS AFE mode [%s] %s\n">>>,
    on<CISP_CMD_CH_CAMERA_APS_CLAMPING_MODE_SET,
       loop_mode_choose<&Lens::APSClampingModeSet, LC_APS_CLAMPING_MODE_TOT,
                        "Invalid APS clamping mode  0x%08x\n">>,
    on<CISP_CMD_CH_CAMERA_APS_CLAMPING_MODE_GET,
       loop_mode_get<&Lens::APSClampingModeGet, LC_APS_CLAMPING_MODE_TOT>>,
    on<CISP_CMD_CH_APS_OFFSET_CORRECTION_SCHEME_SET,
       loop_mode_choose<&Lens::ApsOffsetCorrectionSchemeSet, LC_APS_OFFSET_CORR_SCHEME_TOT,
                        "Invalid Offset correctins scheme  0x%08x\n">>,
    on<CISP_CMD_CH_APS_MODE_SWITCH_ENABLE_SET, written<&Lens::PropertyWrite, 0x560>>,
    on<CISP_CMD_CH_APS_OFFSET_CALCULATION_ENABLE_SET, written<&Lens::PropertyWrite, 0x557>>,
    on<CISP_CMD_CH_APS_OFFSET_CORRECTION_ENABLE_SET, written<&Lens::PropertyWrite, 0x561>>,
    on<CISP_CMD_CH_DAC_CLAMP_ENABLE_SET, written<&CICBase::PropertyWrite, 0x558>>,
    on<CISP_CMD_CH_APS_OFFSET_MANUAL_SET, written<&CICBase::PropertyWrite, 0x559>>,

    // A calibration without _SET measures, and answers the result.
    on<CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION,
       with_lens_power<passed<&Lens::ApsFieldCalibration>>>,
    on<CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION_SET,
       powered<passed<&Lens::ApsFieldCalibrationSet>, POWER_RAIL_FOCUS>>,
    on<CISP_CMD_CH_CAMERA_GLD_ENDSTOP_CALIBRATION,
       with_lens_power<passed<&Lens::GldEndStopCalibration>>>,
    on<CISP_CMD_CH_CAMERA_GLD_ENDSTOP_CALIBRATION_SET,
       with_lens_power<passed<&Lens::GldEndStopCalibrationSet>>>,
    on<CISP_CMD_CH_CAMERA_GLD_IDENT_CALIBRATION,
       with_lens_power<passed<&Lens::GldIdentCalibration>>>,
    on<CISP_CMD_CH_CAMERA_GLD_IDENT_CALIBRATION_SET, passed<&Lens::GldIdentCalibrationSet>>,
    on<CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION, with_lens_power<passed<&Lens::AfIdentCalibration>>>,
    on<CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION_SET, passed<&Lens::AfIdentCalibrationSet>>,
    on<CISP_CMD_CH_CAMERA_APS_GLD_INTR_CALIBRATION,
       with_lens_power<passed<&Lens::ApsGldIntrCalibration>>>,
    on<CISP_CMD_CH_CAMERA_APS_GLD_INTR_CALIBRATION_SET, passed<&Lens::ApsGldIntrCalibrationSet>>,
    on<CISP_CMD_CH_PFL_DAC_FIT_GET, passed<&Lens::PflDacFitGet>>,
    on<CISP_CMD_CH_APS_OFFSET_EST_CALIBRATION_GET, passed<&Lens::ApsOffsetEstCalibrationGet>>,
    on<CISP_CMD_CH_APS_OFFSET_EST_CALIBRATION_SET, passed<&Lens::ApsOffsetEstCalibrationSet>>,
    on<CISP_CMD_CH_APS_STARTUP_CAL_STATS_GET, passed<&Lens::ApsStartupCalibrationGet>>,
};

} // namespace

HostHandlers<BaseCall> lens_loop_commands() { return lens_loop_handlers; }

} // namespace camera
