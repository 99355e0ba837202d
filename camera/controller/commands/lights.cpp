// A camera's torch and flash, its status LED, and what its supplies report.

#include "arch/saturate.h"
#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

/// Focus has to know whether the scene is lit by us. The rear cameras share the torch, and no other
/// camera's light is one. An order that is refused changes nothing.
int focus_light_tell(BaseCall& call, bool on, int rc) {
    const sDSCChannelInfo& it = call.channel;
    if (rc == 0 && is_rear(it.id))
        it.hAF->PropertyWrite(it.id, property::lit_by_torch, on, PELLUM_FOR_EVER);
    return rc;
}
int torch_on(BaseCall& call, const wire::Value<wire::u32>& level) {
    return focus_light_tell(call, level.value != 0,
                            call.channel.hIC->LEDTorchSet(call.channel.id, level.value));
}
int torch_off(BaseCall& call) {
    const sDSCChannelInfo& it = call.channel;
    if (it.id == IR_CAM_CH) {
        // A projector's sequence, or an identification, would light it again in the next frame.
        const sAEProjectorRepeatSequenceParams none = {};
        it.hAE->ProjectorRepeatParamsSet(it.id, &none, true);
        if (it.started || it.standby) identification_end(call.controller, it); // else it waits
    }
    return focus_light_tell(call, false, it.hIC->LEDTurnOff(it.id));
}

int indicator_set(BaseCall& call, const sCIspCmdChLEDIndicator& it) {
    return call.channel.hIC->LEDIndicatorSet(call.channel.id, it.current, it.control, it.on);
}

int torch_color_mode_set(BaseCall& call, const wire::Pair<wire::u16>& it) {
    if (it.first > 3) return call.Refuse("no such colour mode");
    return passed<&CICBase::LEDTorchColorModeSet>(call, it);
}

int torch_currents_get(BaseCall& call, wire::Answer<sCIspLEDCurrents>& answer) {
    auto& [cool, warm] = answer.value;
    const int rc = call.channel.hIC->LEDTorchCurrentsGet(call.channel.id, &cool, &warm);
    call.Echo("  LED Torch Currents Get [%d, %d] %s\n", cool, warm, verdict(rc));
    return rc;
}

/// The host's numbers for the two projectors are one below the drivers'.
int led_type_set(BaseCall& call, const wire::Pair<wire::u16>& it) {
    const bool projector = it.first == 3 || it.first == 4;
    return call.channel.hIC->LEDParmsSet(call.channel.id, it.first + projector, it.second);
}

int led_colors_set(BaseCall& call, sCIspCmdChLEDColorConfigParamsSet& it) {
    if (!call.Sent(it.rows, it.count)) return call.Refuse("the table isn't all there");
    return call.channel.hIC->LEDColorConfigParamsSet(call.channel.id, it.cctMin, it.cctMax,
                                                     it.count, it.rows);
}

int led_luminances_set(BaseCall& call, sCIspCmdChLEDLumaConfigParamsSet& it) {
    if (!call.Sent(it.rows, it.count)) return call.Refuse("the table isn't all there");
    return call.channel.hIC->LEDLumaConfigParamsSet(call.channel.id, it.luminanceRatio, it.count,
                                                    it.rows);
}

// --- the status LED ------------------------------------------------------------------------------

int status_led_set(BaseCall& call, const wire::Value<wire::u16>& brightness) {
    return call.channel.hIC->StatusLEDBrightnessManSet(brightness.value);
}
int status_led_get(BaseCall& call, wire::Answer<wire::u16>& brightness) {
    return call.channel.hIC->StatusLEDBrightnessManGet(&brightness.value);
}
int status_led_debug(BaseCall& call, const sCIspCmdChStatusLEDDebugSet& it) {
    return call.channel.hIC->StatusLEDDebugSet(it.setting, it.first, it.second);
}

// --- temperatures and voltages -------------------------------------------------------------------

int projector_temperatures_read(BaseCall& call, sCIspProjectorTemperatures& answer) {
    constexpr int order[] = {1, 2, 0, 4, 5, 3, 6};
    sCICProjectorTemp reading = {};
    const int rc = call.channel.hIC->ProjectorTemperatureGet(call.channel.id, &reading);
    const float* const t = reading.temperatures;
    for (std::size_t i = 0; i < std::size(order); ++i)
        answer.values[i] = arch::saturate<std::int32_t>(t[order[i]] * 100);
    call.Echo("{%f, %f, %f, %f, %f, %f} %f, %s\n", t[0], t[1], t[2], t[3], t[4], t[5], t[6],
              verdict(rc));
    return rc;
}

int projector_temperatures_get(BaseCall& call, wire::Answer<sCIspProjectorTemperatures>& answer) {
    return projector_temperatures_read(call, answer.value);
}

int supply_read(BaseCall& call, sCIspCmdChPlatformInfoGet::PowerSupply& answer) {
    sCICPowerSupplyInfo info = {};
    info.input = answer.input;
    const int rc = call.channel.hIC->PowerSupplyInfoGet(call.channel.id, &info);
    const float *const t = info.temperatures, *const v = info.voltages;
    for (std::size_t i = 0; i < std::size(info.voltages); ++i) {
        answer.temperatures[i] = arch::saturate<std::uint32_t>(t[i] * 100);
        answer.voltages[i] = arch::saturate<std::uint32_t>(v[i] * 10000);
    }
    answer.status = info.status;
    call.Echo("Power Supply Info Get {%f C, %f C, %f C, %f C, %f V, %f V, %f V, %f V, S:%d} %s\n",
              t[0], t[1], t[2], t[3], v[0], v[1], v[2], v[3], info.status, verdict(rc));
    return rc;
}

int platform_info_get(BaseCall& call, sCIspCmdChPlatformInfoGet& it) {
    if (it.type == it.power_supply) return supply_read(call, it.supply);
    return it.type == it.projector ? projector_temperatures_read(call, it.temperatures) : 0;
}

constexpr HostHandler<BaseCall> light_handlers[] = {
    on<CISP_CMD_CH_LED_TORCH_OFF, torch_off>,
    on<CISP_CMD_CH_LED_TORCH_ON, torch_on>,
    on<CISP_CMD_CH_PROJECTOR_OFF, torch_off>,
    on<CISP_CMD_CH_PROJECTOR_ON, torch_on>,
    on<CISP_CMD_CH_LED_TORCH_ON_INDICATOR, indicator_set>,
    on<CISP_CMD_CH_LED_TORCH_MANUAL_SET, passed<&CICBase::LEDTorchManualSet>>,
    on<CISP_CMD_CH_LED_TORCH_COLOR_MODE_SET, torch_color_mode_set>,
    on<CISP_CMD_CH_LED_TORCH_CURRENTS_GET, torch_currents_get>,
    on<CISP_CMD_CH_LED_NTC_STATUS_GET,
       echoed<"  Strobe NTC status Get [%d] %s\n", passed<&CICBase::StrobeNTCStatusGet>>>,
    on<CISP_CMD_CH_LED_NTC_STATUS_ENABLE,
       echoed<"  Strobe NTC status Enabled [%d] %s\n", passed<&CICBase::StrobeNTCStatusGetEnable>>>,
    on<CISP_CMD_CH_LED_PARAMETERS_SET,
       echoed<"  Projector Sel  [Type %u, Param %u] %s\n", led_type_set>>,
    on<CISP_CMD_CH_LED_SELECT_ON, passed<&CICBase::LEDFlashlightSelectSet>>,
    on<CISP_CMD_CH_LED_COLOR_CONFIG_PARAMS_SET, led_colors_set>,
    on<CISP_CMD_CH_LED_LUMA_CONFIG_PARAMS_SET, led_luminances_set>,
    on<CISP_CMD_CH_LED_PREFLASH_MAX_CURR_SET, passed<&CICBase::LEDPreFlashCurrentSet>>,
    on<CISP_CMD_CH_LED_MAINFLASH_MAX_CURR_SET, passed<&CICBase::LEDMainFlashCurrentSet>>,
    on<CISP_CMD_CH_LED_TORCH_MAX_CURR_SET, passed<&CICBase::LEDTorchCurrentSet>>,
    on<CISP_CMD_CH_LED_TOTAL_STROBE_OVERRIDE_SET, passed<&CICBase::LEDTotalStrobeOverrideSet>>,
    on<CISP_CMD_CH_LED_FLASHLIGHT_MAX_CURR_SET, passed<&CICBase::LEDFlashlightCurrentSet>>,

    on<CISP_CMD_CH_STATUS_LED_MBRIGHTNESS_SET, status_led_set>,
    on<CISP_CMD_CH_STATUS_LED_MBRIGHTNESS_GET, status_led_get>,
    on<CISP_CMD_CH_STATUS_LED_DEBUG_SET, status_led_debug>,

    on<CISP_CMD_CH_PROJECTOR_TEMPERATURE_GET, projector_temperatures_get>,
    on<CISP_CMD_CH_PLATFORM_INFO_GET, platform_info_get>,
};

} // namespace

HostHandlers<BaseCall> light_commands() { return light_handlers; }

} // namespace camera
