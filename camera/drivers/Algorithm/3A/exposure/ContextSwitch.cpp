/*
 * Decides for each frame whether the sensor should bin, and turns the wished EIT into one for the
 * configuration then in use. AdjustTargetEIT passes the frame to the method for the current
 * configuration. That one first lets Settle finish an earlier switch, then holds an estimated
 * brightness, or the EIT, against its threshold. When SwitchTo succeeds, speeds, targets and the
 * digital gain limit change together with the EIT. The thresholds for entering and leaving lie
 * apart, so that the choice doesn't swing to and fro.
 */
#include "camera/drivers/Algorithm/3A/exposure/ContextSwitch.h"

namespace aaa::exposure {

namespace {

/// A scene of which a tile changes by more than this is moving.
constexpr u32 still_scene = 30;

} // namespace

u64 ContextSwitch::AdjustTargetEIT(u64 eit, bool keepConfiguration) {
    if (s.contextSwitchMode == CONTEXT_SWITCH_MODE_OFF) return HandOverGainFactor(eit);
    if (s.holdExposure || keepConfiguration) return eit;
    switch (s.limits.contextSwitchConfigCurr) {
    case CONTEXT_SWITCH_CONFIG_NORMAL:
        return WhileNormal(eit);
    case CONTEXT_SWITCH_CONFIG_LOW_LIGHT:
        return WhileBinning(eit);
    default:
        return eit;
    }
}

/// Within one configuration: its gain factor comes in only when exposure has run out.
u64 ContextSwitch::HandOverGainFactor(u64 eit) {
    Limits& limits = s.limits;
    const u16 factor = limits.gainFactorConfig != 0 ? limits.gainFactorConfig : unity;
    // With a factor of 128, half of unity, an EIT at maxEIT is halved as the factor comes in. The
    // factor goes out only below maxEIT / (2 + 1), where the EIT is doubled. The gap between a
    // half and a third keeps one step from setting off the other.
    if (eit >= limits.maxEIT && limits.gainFactor != factor) {
        limits.gainFactor = factor;
        return eit * factor >> 8;
    }
    if (eit >= limits.maxEIT / (unity / factor + 1) || limits.gainFactor == unity) return eit;
    limits.gainFactor = unity;
    return gain_for(eit, factor);
}

u64 ContextSwitch::BinningGain() const {
    return quotient(Boundaries(CONTEXT_SWITCH_CONFIG_NORMAL).uGainFactor,
                    Boundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT).uGainFactor);
}

u64 ContextSwitch::Reach() const {
    return u32(BinningGain() * quotient(Boundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT).uMaxHighAGC,
                                        Boundaries(CONTEXT_SWITCH_CONFIG_NORMAL).uMaxHighAGC));
}

/// What the scene would meter with binning at its longest exposure. Bright tiles count for more.
u64 ContextSwitch::EstimateBrightnessForCS(u64 eit) const {
    static constexpr CurvePoint weightByLuma[] = {
        {0, 256},    {318, 257},  {359, 261},  {386, 268},  {416, 285},  {448, 324},  {493, 433},
        {622, 1020}, {659, 1148}, {688, 1210}, {713, 1244}, {741, 1263}, {773, 1273}, {802, 1278}};
    const sEITParams& binned = Boundaries(CONTEXT_SWITCH_CONFIG_LOW_LIGHT);
    const sEITParams& inUse = Boundaries(s.limits.contextSwitchConfigCurr);
    // While binning, the first two quotients are 1, and only maxEIT over eit is left. WhileNormal
    // passes maxEIT itself, which makes the last term unity, so its estimate fits only a scene
    // that already has the longest exposure. Its test for darkness asks for that, too.
    const u64 gain = u64{quotient(binned.uMaxHighAGC, inUse.uMaxHighAGC)} *
                     quotient(inUse.uGainFactor, binned.uGainFactor) *
                     gain_for(s.limits.maxEIT, eit);
    const Meter& meter = s.meter;
    if (meter.meteringMode == METERING_MODE_WINDOWS && meter.floatingWindowEnabled)
        return meter.meteredBrightness * gain >> 8;

    u64 sum = 0;
    meter.grid.each([&](u32 y, u32 x) {
        const u64 luma = (meter.tileLuma[y][x] * gain >> 8) * s.weights.centerWeightFDAE[y][x] >> 6;
        sum += interpolate(weightByLuma, limit16(luma)) * luma >> 8;
    });
    return quotient(sum, meter.grid.count());
}

void ContextSwitch::Settle(Phase done) {
    if (csState != switching) return;
    // After five frames csSwitching ends in any case, but the phase lasts until exposure is stable
    // or the gain is capped.
    if (++csFrameCount >= 5) csSwitching = false;
    if (!s.isStable && !s.solver.gainCapped) return;
    csSwitching = false;
    s.target.gainConvSpeed = s.target.savedConvSpeed;
    csState = done;
}

void ContextSwitch::TuneForLowLight() {
    constexpr u8 speed = 40, target = 100;
    s.target.gainConvSpeed = {speed, speed};
    s.target.Rest(target);
    s.faces.params.sceneTarget = s.faces.params.faceTarget = target;
}

void ContextSwitch::RestoreTuning() {
    constexpr sCAEFDExposureParameters usual;
    s.target.gainConvSpeed = s.target.savedConvSpeed;
    s.target.Rest(s.target.savedTargetBrightness);
    s.faces.params.sceneTarget = usual.sceneTarget;
    s.faces.params.faceTarget = usual.faceTarget;
}

bool ContextSwitch::SwitchTo(eContextSwitchConfiguration context) {
    if (!s.UpdateEITBoundaries(context)) return false;
    s.contextSwitchConfigNext = context;
    if (s.contextSwitchMode == CONTEXT_SWITCH_MODE_AUTO) {
        // A cap left over from the old configuration would let Settle end the new phase at once.
        s.solver.gainCapped = false;
        csSwitching = true;
        csState = switching;
        csFrameCount = 0;
    }
    return true;
}

u64 ContextSwitch::WhileBinning(u64 eit) {
    Limits& limits = s.limits;
    const u64 csBrightness = EstimateBrightnessForCS(s.curParams.currentEIT);
    const u64 point = contextSwitchTransitionPoint;
    Settle(low_light);
    bool bright = false;
    if (point == 0xffffffff) {
        bright = limits.maxEIT / (Reach() + 1) > eit;
    } else if (csBrightness <= point + point / 2 + point * Reach()) {
        // With a point of 50 and a Reach of 4, this branch holds up to 50 + 25 + 200 = 275, while
        // WhileNormal enters at 200 or less. Settle may just have put the saved speed back, so
        // this must follow it.
        TuneForLowLight();
    } else {
        s.target.gainConvSpeed = s.target.savedConvSpeed;
        bright =
            s.meter.maxTileLumaChange <= still_scene || s.flickerChanged || s.flashSequenceActive;
    }

    limits.maxDGForEIT = limits.maxDG;
    const bool leave = s.contextSwitchMode == CONTEXT_SWITCH_MODE_NORMAL ||
                       (s.contextSwitchMode == CONTEXT_SWITCH_MODE_AUTO && bright);
    if (!leave || !SwitchTo(CONTEXT_SWITCH_CONFIG_NORMAL)) return eit;
    RestoreTuning();
    // For a while, digital gain stands in for what binning gave.
    eit = s.curParams.currentEIT * BinningGain();
    // If the new EIT is twice maxEIT, the digital gain limit becomes 512, which is 2 with 8
    // fraction bits, but no more than Reach times the usual limit. WhileNormal later filters it
    // back towards maxDG.
    if (eit > limits.maxEIT)
        limits.maxDGForEIT =
            limit32(std::min(limits.maxDG * Reach(), gain_for(eit, limits.maxEIT)));
    return eit;
}

u64 ContextSwitch::WhileNormal(u64 eit) {
    Limits& limits = s.limits;
    const u64 csBrightness = EstimateBrightnessForCS(limits.maxEIT);
    Settle(normal);
    const bool dark = eit >= limits.maxEIT && s.solver.gainCapped &&
                      csBrightness <= contextSwitchTransitionPoint * Reach() &&
                      s.meter.maxTileLumaChange <= still_scene;
    const bool enter = s.contextSwitchMode == CONTEXT_SWITCH_MODE_LOW_LIGHT ||
                       (s.contextSwitchMode == CONTEXT_SWITCH_MODE_AUTO && dark);
    if (!enter || !SwitchTo(CONTEXT_SWITCH_CONFIG_LOW_LIGHT)) {
        limits.maxDGForEIT = IIRFilterBrightness(limits.maxDG, limits.maxDGForEIT, 96);
        return eit;
    }
    TuneForLowLight();
    limits.maxDGForEIT = limits.maxDG;
    // Like the way back, this starts from the exposure in use and not from the eit asked for, so
    // that the brightness carries over the switch.
    return quotient(s.curParams.currentEIT, BinningGain());
}

} // namespace aaa::exposure
