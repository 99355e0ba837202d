// The host takes gains, matrix and curves out of the algorithms' hands.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/forward.h"
#include "camera/imageflow/filters.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

constexpr std::uint32_t ltm_strength_mode = 0x204, ltm_manual_strength = 0x205, ltm_spare = 0x206;

int replay_option_change(CreskCall& call, std::uint32_t mask, std::uint32_t bits) {
    CICBase& capture = *call.channel.hIC;
    std::uint32_t word = 0;
    if (capture.PropertyRead(call.channel.id, property::replay_rate, &word) != 0) return -1;
    return capture.PropertyWrite(call.channel.id, property::replay_rate,
                                 (word & ~mask) | (bits & mask));
}

int manual_mode_apply(CreskCall& call, eCIspManualControlType type, eControlMode mode) {
    sDSCChannelInfo& chDescr = call.channel;
    const auto enable = [&](eControlType control) {
        return call.controller.hAlgoControl->ManualControlEnable(chDescr.id, control, mode);
    };
    // What is held stays as it is because its filter makes nothing new.
    const bool holds = mode == CONTROL_MODE_HOLD;
    const auto ltm_hold = [&] {
        return holds ? chDescr.hLTM->UpdateSuspend(true) : chDescr.hLTM->UpdateResume(true);
    };
    switch (type) {
    case CISP_MANUAL_CONTROL_WB:
        return enable(CONTROL_TYPE_WB);
    case CISP_MANUAL_CONTROL_FLASH_WB:
        return enable(CONTROL_TYPE_FLASH_WB);
    case CISP_MANUAL_CONTROL_CCM:
        return enable(CONTROL_TYPE_CCM);
    case CISP_MANUAL_CONTROL_GTC:
        return enable(CONTROL_TYPE_GTC) | call.controller.ToneCurveHold(chDescr, holds);
    case CISP_MANUAL_CONTROL_LTM:
        return enable(CONTROL_TYPE_LTM) | ltm_hold();
    case CISP_MANUAL_CONTROL_LTM_GTC:
        return enable(CONTROL_TYPE_LTM_GTC) | ltm_hold();
    case CISP_MANUAL_CONTROL_LTM_STRENGTH:
        return chDescr.hLTM->PropertyWrite(ltm_strength_mode, mode, PELLUM_FOR_EVER);
    case CISP_MANUAL_CONTROL_REPLAY_OPTION:
        return replay_option_change(call, 3u << 30, mode == CONTROL_MODE_MANUAL ? 1u << 31 : 0);
    default:
        return 0;
    }
}

int manual_mode_set(CreskCall& call, const sCIspCmdChManualControlEnable& it) {
    if (it.mode > CONTROL_MODE_MANUAL) return call.Refuse("no such mode");
    const int rc = manual_mode_apply(call, it.type, it.mode);
    call.Echo("Set mode %u, type %u. %s\n", it.mode, it.type, verdict(rc));
    return rc;
}

std::size_t values_needed(const sCIspCmdChManualControlConfig& it) {
    constexpr std::size_t by_type[] = {3, 9, 257, 2, 257, 1, 2, 3, 0};
    if (it.type >= std::size(by_type)) return 0;
    return by_type[it.type] +
           (it.type == CISP_MANUAL_CONTROL_LTM ? MANUAL_LTM_LINES * it.values[1] / 2 : 0);
}

int manual_values_set(CreskCall& call, const sCIspCmdChManualControlConfig& it) {
    if (!call.Sent(it.values, values_needed(it))) return call.Refuse("the values don't fit");
    CAlgoControl& algo = *call.controller.hAlgoControl;
    const std::size_t ch = call.channel.id;
    const std::uint16_t* const values = it.values;
    switch (it.type) {
    case CISP_MANUAL_CONTROL_WB:
    case CISP_MANUAL_CONTROL_FLASH_WB:
        return algo.ManualControlConfigWB(ch, values, it.type == CISP_MANUAL_CONTROL_FLASH_WB);
    case CISP_MANUAL_CONTROL_CCM:
        return algo.ManualControlConfigCCM(ch, reinterpret_cast<const std::int16_t*>(values));
    case CISP_MANUAL_CONTROL_GTC:
        return algo.ManualControlConfigGTC(ch, values);
    case CISP_MANUAL_CONTROL_LTM:
        return algo.ManualControlConfigLTM(ch, (values[0] & 0xFF) != 0, values[1], values + 2);
    case CISP_MANUAL_CONTROL_LTM_GTC:
        return algo.ManualControlConfigLTMGTC(ch, values);
    case CISP_MANUAL_CONTROL_LTM_STRENGTH:
        return call.channel.hLTM->PropertyWrite(ltm_manual_strength, values[0], PELLUM_FOR_EVER);
    case CISP_MANUAL_CONTROL_LTM_SPARE:
        return call.channel.hLTM->PropertyWrite(ltm_spare, load<std::uint32_t>(values),
                                                PELLUM_FOR_EVER);
    case CISP_MANUAL_CONTROL_REPLAY_OPTION:
        return replay_option_change(call, 1, values[0]);
    }
    return 0;
}

constexpr HostHandler<CreskCall> manual_handlers[] = {
    on<CISP_CMD_CH_ISP_MANUAL_CONTROL_ENABLE, manual_mode_set>,
    on<CISP_CMD_CH_ISP_MANUAL_CONTROL_CONFIG, manual_values_set>,
};

} // namespace

HostHandlers<CreskCall> manual_commands() { return manual_handlers; }

} // namespace camera
