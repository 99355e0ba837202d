// A module's colour calibration, and the host's corrections of it. They reach white balance when
// the next configuration is selected.

#include "camera/bases/CICBase.h"
#include "camera/controller/commands/tables.h"

namespace camera {

namespace {

/// All zeros unless the module is calibrated.
sCICHwInfo calibration_of(const sDSCChannelInfo& chDescr) {
    sCICHwInfo hw = {};
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    return hw.calValid ? hw : sCICHwInfo{};
}

int gains_set(BaseCall& call, const sCIspCmdChColorCalDataSet& record) {
    constexpr std::uint32_t one_squared = unit_ratio * unit_ratio;
    for (std::size_t i = 0; i < std::size(record.gain); ++i)
        call.channel.inverseColorGain[i] =
            static_cast<std::uint16_t>(quotient(one_squared, record.gain[i]));
    return 0;
}

int gains_get(BaseCall& call, sCIspCmdChColorCalDataGet& record) {
    const sCICHwInfo hw = calibration_of(call.channel);
    record.calibration = hw.calBias[0] | std::uint32_t{hw.calBias[1]} << 16;
    record.gain[0] = hw.calBias[2];
    record.gain[1] = hw.calBias[3];
    return 0;
}

int ideal_set(BaseCall& call, const sCIspCmdChColorCalIdealSet& record) {
    const sCIspColorCalRatios& it = record.ratios;
    if (std::min({it.lowCCTrg, it.lowCCTbg, it.hiCCTrg, it.hiCCTbg}) == 0)
        return call.Refuse("an ideal ratio of 0");
    call.channel.colorCalIdealParams = it;
    call.channel.colorCalIdealValid = true;
    return 0;
}

int ideal_get(BaseCall& call, sCIspCmdChColorCalIdealGet& record) {
    record.ratios = call.channel.colorCalIdealParams;
    record.valid = call.channel.colorCalIdealValid;
    return 0;
}

int absolute_get(BaseCall& call, sCIspCmdChColorCalAbsGet& record) {
    const sCICHwInfo hw = calibration_of(call.channel);
    const bool overridden = call.channel.absColorCalOverrideEnable;
    record.ratios =
        overridden ? call.channel.absColorCalOverride
                   : sCIspColorCalRatios{hw.absCal[0], hw.absCal[1], hw.absCal[2], hw.absCal[3]};
    record.valid = overridden ? 1 : hw.absCalValid;
    return 0;
}

int absolute_override(BaseCall& call, const sCIspCmdChColorCalAbsOverride& record) {
    call.channel.absColorCalOverride = record.ratios;
    call.channel.absColorCalOverrideEnable = record.enable != 0;
    return 0;
}

constexpr HostHandler<BaseCall> color_handlers[] = {
    on<CISP_CMD_CH_BPC_START, accept>,
    on<CISP_CMD_CH_BPC_STOP, accept>,
    on<CISP_CMD_CH_MANUAL_BPC_GAIN_THRESHOLD_SET, accept>,
    on<CISP_CMD_CH_COLOR_CAL_DATA_SET, gains_set>,
    on<CISP_CMD_CH_COLOR_CAL_DATA_GET, gains_get>,
    on<CISP_CMD_CH_COLOR_CAL_IDEAL_SET, ideal_set>,
    on<CISP_CMD_CH_COLOR_CAL_IDEAL_GET, ideal_get>,
    on<CISP_CMD_CH_COLOR_CAL_ABS_GET, absolute_get>,
    on<CISP_CMD_CH_COLOR_CAL_ABS_OVERRIDE, absolute_override>,
};

} // namespace

HostHandlers<BaseCall> color_commands() { return color_handlers; }

} // namespace camera
