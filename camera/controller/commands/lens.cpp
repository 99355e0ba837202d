// The focus actuator: where the lens is, and how far it may go.

#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/LensController/CLensController.h"

namespace camera {

namespace {

template <std::uint16_t sCICFocusConfig::*field>
constexpr auto lens_value_get = [](BaseCall& call, auto& answer) {
    sCICFocusConfig config = {};
    const int rc = call.channel.hIC->FocusConfigGet(call.channel.id, &config);
    answer.value = config.*field;
    return rc;
};
constexpr auto lens_position_get =
    echoed<"  AF Focus Position Get [%u] %s\n", lens_value_get<&sCICFocusConfig::position>>;

int lens_limits_get(BaseCall& call, wire::Answer<sCIspFocusLimits>& answer) {
    sCICFocusConfig config = {};
    const int rc = call.channel.hIC->FocusConfigGet(call.channel.id, &config);
    answer.value = {config.minimum, config.maximum};
    return rc;
}

int lens_position_set(BaseCall& call, const sCIspCmdChFocusPositionSet& it) {
    CDSControllerBase& controller = call.controller;
    const std::size_t ch = call.channel.id;
    int rc;
    if (controller.directFocusPosition) {
        rc = call.channel.hIC->FocusPositionSet(ch, it.motion, it.position, true);
        rc |= controller.hLensController->FocusPositionSet(ch, it.motion, it.position);
    } else {
        controller.AFTriggerSet(it.header.dest);
        rc = call.channel.hAF->ManualPositionSet(ch, it.motion, it.position, true);
    }
    call.Echo("  AF Focus Position Set [%u] %s\n", it.position, verdict(rc));
    return rc;
}

int native_limits_shift(BaseCall& call, const wire::Pair<wire::u8>& bits) {
    const auto shifted = [](std::uint32_t limit, std::uint8_t by) {
        return static_cast<std::uint16_t>(by < 16 ? limit << by : 0);
    };
    return call.channel.hIC->NativeFocusLimitsSet(
        call.channel.id, shifted(call.channel.nativeFocusMin, bits.first),
        shifted(call.channel.nativeFocusMax, bits.second), true);
}

int native_limits_get(BaseCall& call, wire::Answer<sCIspNativeFocusLimits>& answer) {
    auto& [lower, upper, bits] = answer.value;
    const int rc =
        call.channel.hIC->NativeFocusLimitsGet(call.channel.id, &lower, &upper, &bits, true);
    call.Echo("  Native Focus Limit Get [%u, %u  %u bits] %s\n", lower, upper, bits, verdict(rc));
    return rc;
}

int actuator_enable(BaseCall& call, sCIspCmdChFocusEnable& it) {
    const int rc = call.channel.hIC->FocusEnable(call.channel.id, it.enable != 0, it.position,
                                                 &it.notSupported, true);
    call.Echo("  Focus Enable [%u, %u  %u] %s %s\n", it.enable, it.position, it.notSupported,
              it.notSupported != 0 ? "Not Supported" : "", verdict(rc));
    return rc;
}

int gravity_override(BaseCall& call, const sCIspCmdChFocusGravityZOverride& it) {
    const std::size_t ch = call.channel.id;
    int rc = call.channel.hIC->FocusGravityZOverride(ch, it.enable != 0, it.gravity, true);
    rc |= call.controller.hLensController->FocusGravityZOverride(ch, it.enable != 0, it.gravity);
    call.Echo("  Focus Gravity Z Override [%u %d] %s\n", it.enable, it.gravity, verdict(rc));
    return rc;
}

constexpr HostHandler<BaseCall> lens_handlers[] = {
    on<CISP_CMD_CH_FOCUS_LIMITS_SET,
       echoed<"  Focus Limit Set [%u, %u] %s\n", passed<&CICBase::FocusLimitsSet, true>>>,
    on<CISP_CMD_CH_FOCUS_LIMITS_GET, lens_limits_get>,
    on<CISP_CMD_CH_FOCUS_POSITION_SET, lens_position_set>,
    on<CISP_CMD_CH_FOCUS_POSITION_GET, lens_position_get>,
    on<CISP_CMD_CH_AF_FOCUS_POS_GET, lens_position_get>,
    on<CISP_CMD_CH_FOCUS_STEP_SIZE_SET,
       echoed<"  Focus Step size Set [%u] %s\n", passed<&CICBase::FocusStepSizeSet, true>>>,
    on<CISP_CMD_CH_FOCUS_STEP_SIZE_GET,
       echoed<"  Focus Step size Get [%u] %s\n", lens_value_get<&sCICFocusConfig::stepSize>>>,
    on<CISP_CMD_CH_FOCUS_CAL_BITSHIFT_SET, native_limits_shift>,
    on<CISP_CMD_CH_FOCUS_DAC_LIMITING_ENABLE,
       echoed<"  Focus DAC Limiting Enable [%u] %s\n",
              passed<&CICBase::FocusDACLimitingEnable, true>>>,
    on<CISP_CMD_CH_FOCUS_DAC_POSITION_GET, lens_value_get<&sCICFocusConfig::dacPosition>>,
    on<CISP_CMD_CH_FOCUS_ENABLE, actuator_enable>,
    on<CISP_CMD_CH_FOCUS_GRAVITY_Z_OVERRIDE, gravity_override>,
    on<CISP_CMD_CH_FOCUS_NATIVE_LIMITS_SET, echoed<"  Native Focus Limit Set [%u, %u] %s\n",
                                                   passed<&CICBase::NativeFocusLimitsSet, true>>>,
    on<CISP_CMD_CH_FOCUS_NATIVE_LIMITS_GET, native_limits_get>,
    on<CISP_CMD_CH_FOCUS_RINGING_CONTROL_SET, passed<&CLensController::EnableAFRingingControlSet>>,
    on<CISP_CMD_CH_FOCUS_RINGING_CONTROL_GET, passed<&CLensController::EnableAFRingingControlGet>>,
};

} // namespace

HostHandlers<BaseCall> lens_commands() { return lens_handlers; }

} // namespace camera
