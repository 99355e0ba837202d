// The global tone curve, the HDR ratio that its filter finds, and local tone mapping.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/tables.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/AlgoControl/CAlgoControlNoiClrProc.h"
#include "camera/filters/Algorithm/3A/CLTM.h"
#include "camera/filters/Algorithm/3A/CToneCurve.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"

namespace camera {

namespace {

// --- the tone curve ------------------------------------------------------------------------------

template <bool on>
int tone_curve_enable(CreskCall& call) {
    // Start and stop share this body. The direction is a template argument, so neither command
    // needs a record.
    return call.controller.ToneCurveEnable(call.channel.id, on);
}

template <bool suspend>
int tone_curve_suspend(CreskCall& call) {
    // Hold takes the whole channel, not just its number as ToneCurveEnable does.
    return call.controller.ToneCurveHold(call.channel, suspend);
}

int tone_params_set(CreskCall& call, const sCIspCmdVemraChToneCurveParamSet& record) {
    return call.channel.hGammaCurve->CurveParamSet(record.params);
}

// The filter writes straight into the record that goes back to the host, so nothing is copied
// here.
int tone_params_get(CreskCall& call, sCIspCmdVemraChToneCurveParamGet& record) {
    return call.channel.hGammaCurve->CurveParamGet(&record.params);
}

int histogram_enable(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    return call.channel.hGammaCurve->HistogramOutputEnable(record.value != 0);
}

// Only the shape of the curves is judged here, and no values go on to the filter. Channels and
// points must match as a pair: 1 with 257 or 4 with 65. One channel with 65 points is refused,
// though each number is valid in the other pair.
int bracketing_curve_set(CreskCall& call, const sCIspCmdChToneCurveCustomBracketingSet& it) {
    const bool known =
        (it.channelCount == 1 && it.points == 257) || (it.channelCount == 4 && it.points == 65);
    return known ? 0 : call.Refuse("a curve has 257 points, or four times 65");
}

// This switch belongs to algorithm control, not to the channel's own tone curve filter, so it goes
// by channel number.
int sqrt_curve_enable(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    return call.controller.hAlgoControl->SqrtToneCurveEnable(call.channel.id, record.value != 0);
}

// Three commands share this body and differ only in the property number that the table gives them:
// 0xA41, 0xA42 or 0xA51. The value isn't checked here.
template <std::uint32_t property>
int hdr_ratio_set(CreskCall& call, const wire::Value<std::uint32_t>& record) {
    return call.channel.hGammaCurve->PropertyWrite(property, record.value, PELLUM_FOR_EVER);
}

// --- local tone mapping --------------------------------------------------------------------------

/// The RGB tone curve goes with the filter, but stays the host's choice.
void ltm_curve_follow(CreskCall& call, bool on) {
    // When the host hasn't asked for the curve, there is nothing to follow, and neither start nor
    // stop touches it.
    if (!call.channel.ltmRgbToneCurveEnabled) return;
    call.controller.LTMRGBToneCurveEnable(call.channel.id, on);
    // A stop passes false to the call above. Setting the flag again keeps the host's choice
    // whatever that call does with it, so the next ltm_start() brings the curve back.
    call.channel.ltmRgbToneCurveEnabled = true;
}

// The filter must run before its curve is switched on. If it fails to start, its code is returned
// at once, with ltmEnabled and the curve as they were.
int ltm_start(CreskCall& call) {
    if (const int rc = call.controller.LTMRun(call.channel, true); rc != 0) return rc;
    call.channel.ltmEnabled = true;
    ltm_curve_follow(call, true);
    return 0;
}

// The reverse order of ltm_start(): the curve goes first, while the filter still runs. ltmEnabled
// is cleared only once the filter has really stopped.
int ltm_stop(CreskCall& call) {
    ltm_curve_follow(call, false);
    if (const int rc = call.controller.LTMRun(call.channel, false); rc != 0) return rc;
    call.channel.ltmEnabled = false;
    return 0;
}

template <bool lock>
int ltm_lock(CreskCall& call) {
    constexpr int local_tone_mapping = 8;
    // A single | is needed here. With || a failure of the first lock would skip the second, while
    // this way both are called and the result is nonzero if either fails, as in 0 | -1 = -1.
    return call.controller.hTimeMachine->LockLTM(call.channel.id, lock) |
           call.controller.hNoiClrProc->SubBlockLock(call.channel.id, local_tone_mapping, lock);
}

// Modes 0 to 4 are taken. A higher one, such as 5, leaves the filter and both stored modes alone,
// but is still echoed and answered with 0.
int ltm_mode_set(CreskCall& call, const wire::Value<std::uint16_t>& record) {
    constexpr std::uint16_t last_mode = 4;
    if (record.value <= last_mode) {
        call.channel.hLTM->ModeSet(eLTMMode{record.value});
        // A stream's start sends the mode anew.
        call.channel.ltmMode = call.channel.ltmAppliedMode = record.value;
    }
    call.Echo("  LTM Mode Set [%u] %s\n", record.value, "");
    return 0;
}

// The host's own switch for the curve. ltm_curve_follow() later repeats it around a start or stop
// if the channel's flag is set.
int ltm_curve_enable(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    return call.controller.LTMRGBToneCurveEnable(call.channel.id, record.value != 0);
}

int ltm_hlg_enable(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    return call.channel.hLTM->EnableHLGGammaCurve(record.value != 0);
}

// Pairs such as suspend and resume are two instances of one template, so a change to the body
// reaches both commands. CUSTOM_SET is only acknowledged, by accept.
constexpr HostHandler<CreskCall> tone_handlers[] = {
    on<CISP_CMD_CH_TONE_CURVE_CUSTOM_SET, accept>,
    on<CISP_CMD_CH_HISTOGRAM_ENABLE, histogram_enable>,
    on<CISP_CMD_CH_TONE_CURVE_CUSTOM_BRACKETING_SET, bracketing_curve_set>,
    on<CISP_CMD_CH_SQRT_TONECURVE_ENABLE, sqrt_curve_enable>,
    on<CISP_CMD_CH_LTM_START, ltm_start>,
    on<CISP_CMD_CH_LTM_STOP, ltm_stop>,
    on<CISP_CMD_CH_LTM_UPDATE_SUSPEND, ltm_lock<true>>,
    on<CISP_CMD_CH_LTM_UPDATE_RESUME, ltm_lock<false>>,
    on<CISP_CMD_CH_LTM_MODE_SET, ltm_mode_set>,
    on<CISP_CMD_CH_LTM_RGB_TONE_CURVE_ENABLE, ltm_curve_enable>,
    on<CISP_CMD_CH_LTM_HLG_GAMMA_CURVE_ENABLE, ltm_hlg_enable>,
    on<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_START, tone_curve_enable<true>>,
    on<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_STOP, tone_curve_enable<false>>,
    on<CISP_CMD_VEMRA_CH_TONE_CURVE_PARAM_SET, tone_params_set>,
    on<CISP_CMD_VEMRA_CH_TONE_CURVE_PARAM_GET, tone_params_get>,
    on<CISP_CMD_VEMRA_CH_TONE_CURVE_UPDATE_SUSPEND, tone_curve_suspend<true>>,
    on<CISP_CMD_VEMRA_CH_TONE_CURVE_UPDATE_RESUME, tone_curve_suspend<false>>,
    on<CISP_CMD_VEMRA_CH_HDRRATIO_CLIPSCORE_IIRSTRENGTH_SET, hdr_ratio_set<0xA41>>,
    on<CISP_CMD_VEMRA_CH_HDRRATIO_HIGHLIGHTCLIP_DETECTION_SENSITIVITY_SET, hdr_ratio_set<0xA42>>,
    on<CISP_CMD_VEMRA_CH_HDRRATIO_MANUAL_SET, hdr_ratio_set<0xA51>>,
};

} // namespace

HostHandlers<CreskCall> tone_commands() { return tone_handlers; }

} // namespace camera
