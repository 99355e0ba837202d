// The exposure of the main flash.

#include "camera/drivers/Algorithm/3A/exposure/Flash.h"

namespace aaa::exposure {

void write_exposure(sAEMetaData& ae, const EITUpdateParams& set) {
    ae.exposure = set.exposure;
    ae.gainAnalog = set.analogGain;
    ae.gainDigi = set.digitalGain;
    ae.vFrameSize = std::min(set.vFrameSize, longest_frame);
    ae.currentEIT = set.currentEIT;
    ae.sifrShutter = set.sifrShutter;
    ae.sifrAG = set.sifrAG;
    ae.sifrDG = set.sifrDG;
    ae.sifrWeight = set.sifrWeight;
    ae.sifrSkipRatio = set.sifrOn;
    ae.sifrTurningOff = set.sifrTurningOff;
    ae.RDOffset = set.RDOffset;
}

void Flash::Publish(sAEMetaData& ae) {
    s.curParams.currentEIT = ComputeEIT(s.curParams, s.ev0Ratio);
    write_exposure(ae, s.curParams);
    ae.flashRecord.exposureUs =
        limit32(quotient(ae.exposure * u64{1'000'000}, s.limits.pixelClock));
    s.flashExposureOverride = true;
}

/// A main flash that is bright enough is taken at the sensor's full resolution.
void Flash::LeaveBinningForMainFlash(EITUpdateParams& from) {
    const s32 inUse = s.limits.contextSwitchConfigCurr;
    if (s.contextSwitchMode == CONTEXT_SWITCH_MODE_LOW_LIGHT ||
        (inUse != CONTEXT_SWITCH_CONFIG_LOW_LIGHT &&
         inUse != CONTEXT_SWITCH_CONFIG_HIGH_FPS_BINNED))
        return;
    constexpr u64 darkest = 40;
    const u64 binning = quotient(unity, s.calibration.eitBoundaries[inUse].uGainFactor);
    const u64 main = (u64{flashRatioB} * flashRatioA >> 8) * std::max(preFlash.brightness, 1u) >> 8;
    AE_MESSAGE("Binning %d flash off %d (lux %d), preflash %d (lux %d), mainFlashLux %f\n",
               u32(binning), flashOff.brightness, flashOff.luxLevel, preFlash.brightness,
               preFlash.luxLevel, mainFlashLuxF);
    if (main * s.limits.maxEIT <= s.curParams.currentEIT * binning * darkest) return;
    s.contextSwitchConfigNext = CONTEXT_SWITCH_CONFIG_NORMAL;
    s.limits.gainFactor = unity;
    from.exposure = limit32(from.exposure * binning);
}

/// Digital gain goes first, then analog gain, then time, and at last the flash's power.
u32 Flash::Darken(EITUpdateParams& set, u64 adjustment) const {
    for (u16* const gain : {&set.digitalGain, &set.analogGain}) {
        if (*gain <= unity) continue;
        const u64 lowered = adjustment * *gain >> 8;
        *gain = u16(std::max<u64>(lowered, unity));
        if (lowered >= unity) return 0;
        adjustment = lowered;
    }
    const u64 shortest = s.limits.TicksOfLines(std::max(params.uMinVirtFrmHeightMainFlash, 1u));
    if (set.exposure > shortest) {
        const u64 time = adjustment * set.exposure >> 8;
        set.exposure = u32(std::max(time, shortest));
        if (time >= shortest) return 0;
        adjustment = gain_for(time, shortest);
    }
    if (mainFlashBrightnessDiff == 0) return 0;
    const float ambientLux = mainFlashLuxF - mainFlashBrightnessDiff;
    const float needed = mainFlashLuxF * float(adjustment) / unity - ambientLux;
    return std::clamp(saturate<u32>(needed * unity / mainFlashBrightnessDiff), 1u, unity);
}

u32 Flash::AdjustEITParams(u64 adjustment) {
    EITUpdateParams set = preFlash.set;
    s.contextSwitchConfigNext = CONTEXT_SWITCH_CONFIG_NONE;
    LeaveBinningForMainFlash(set);

    // What a limit takes away, the adjustment is to make up.
    const auto limit = [&](auto& value, u32 most) {
        if (value <= most) return;
        adjustment = limit32(adjustment * value / most);
        value = most;
    };
    const u32 mostAnalog = bounded(params.uMaxAGainMainFlash, unity, 0xffff);
    const u32 mostDigital = bounded(params.uMaxDGainMainFlash, unity, 0xffff);
    if (params.uMaxShutterMainFlash != 0) limit(set.exposure, params.uMaxShutterMainFlash);
    limit(set.analogGain, mostAnalog);
    limit(set.digitalGain, mostDigital);
    adjustment = std::max<u64>(adjustment, params.uMinExpAdjMainFlash);
    AE_MESSAGE("%s: AdjustEIT: ExpAdj %#X, ShutterEIT %d, AGain %#X, DGain %#X", NameGet(),
               u32(adjustment), set.exposure, set.analogGain, set.digitalGain);

    const auto raise = [&](u16& gain, u32 most) {
        const u64 room = gain_for(most, gain);
        gain = u16(adjustment < room ? adjustment * gain >> 8 : most);
        adjustment = adjustment < room ? unity : gain_for(adjustment, room);
    };
    const u32 power = adjustment < unity ? Darken(set, adjustment) : 0;
    if (adjustment > unity) raise(set.analogGain, mostAnalog);
    if (adjustment > unity) raise(set.digitalGain, mostDigital);
    s.curParams.exposure = set.exposure;
    s.curParams.analogGain = set.analogGain;
    s.curParams.digitalGain = set.digitalGain;
    return power;
}

void Flash::AdjustParamsForMainFlash(sAEMetaData& ae) {
    mainFlashTargetAdj = limit32(u64{s.target.exposureBias} * mainFlashTarget >> 8);
    mainFlashTargetLux =
        s.Lux(s.limits.gainFactor).lux(float(mainFlashTargetAdj), preFlash.set.currentEIT);
    EITUpdateParams& set = s.curParams;
    sAEFlashRecord& record = ae.flashRecord;
    const SlowSync::Decision& sync = slowSync.decision;
    if (sync.active) {
        set.exposure = saturate<u32>(sync.exposure);
        set.analogGain = limit16(sync.gain);
        set.digitalGain = unity;
        set.vFrameSize = std::max(s.limits.virtFrmHeight, u32(s.limits.Lines(set.exposure)));
        record.flashPowerScale = 0;
        record.flashTimed = 1;
        record.flashDelayUs =
            saturate<u32>(quotient(sync.window * 1e6f, float(s.limits.pixelClock)));
    } else {
        const float ratio = mainFlashLuxF != 0 ? mainFlashTargetLux / mainFlashLuxF : 1;
        const u32 adjustment = std::max(saturate<u32>(ratio * unity + 0.5f), 1u);
        AE_MESSAGE("%s: TargetLux: ExpAdj %#X, TargetBR %d, CurEIT %d, TargetLux %f", NameGet(),
                   adjustment, mainFlashTargetAdj, u32(preFlash.set.currentEIT),
                   mainFlashTargetLux);
        record.flashPowerScale = AdjustEITParams(adjustment);
        record.flashTimed = flashTimingWord >> 16 != 0;
        record.flashDelayUs = flashTimingWord & 0xffff;
    }
    record.flashTimingA = 1000;
    record.flashTimingB = 3600;

    set.sifrOn = 0;
    set.sifrTurningOff = sync.active || preFlash.set.sifrOn > 0;
    set.sifrAG = set.sifrDG = unity;
    set.sifrShutter = limit32(s.limits.TicksOfLines(4));
    set.RDOffset = s.solver.sifrLines;
    s.flashSequenceActive = false;
    Publish(ae);
}

void Flash::ManualFlashExposureOverride(sAEMetaData& ae) {
    if (!manual.enable) return;
    constexpr u32 longestUs = 300'000;
    manual.integrationTime = std::min(manual.integrationTime, longestUs);
    EITUpdateParams& set = s.curParams;
    set.exposure = u32(s.limits.Ticks(manual.integrationTime));
    set.analogGain = manual.analogGain;
    set.digitalGain = manual.digitalGain;
    set.vFrameSize = std::max(set.vFrameSize, u32(s.limits.Lines(set.exposure)) + 1);
    ae.flashRecord.flashTimed = 0;
    ae.flashRecord.flashDelayUs = 0;
    Publish(ae);
}

void Flash::AddRestoreParamsForMainFlash(sAEMetaDataExt& ae, const sFlashAEParams& back) const {
    EITUpdateParams main = s.curParams;
    main.vFrameSize = ae.vFrameSize;
    main.exposure = ae.exposure;
    main.analogGain = ae.gainAnalog;
    main.digitalGain = ae.gainDigi;
    main.currentEIT = ae.currentEIT;
    const EITUpdateParams* const sets[] = {&preFlash.set, &main, &back.set};
    for (u8 index = 0; index < std::size(sets); ++index) {
        const EITUpdateParams& from = *sets[index];
        EITUpdateParams& frame = ae.pair.masterFrames[index] = {};
        frame.request = index == 0 ? ae.updateFlags : ae.updateFlags & ~AE_REQUEST_FLASH;
        frame.vFrameSize = from.vFrameSize;
        frame.exposure = from.exposure;
        frame.analogGain = from.analogGain;
        frame.digitalGain = from.digitalGain;
        frame.currentEIT = from.currentEIT;
        frame.currentEITCopy = from.currentEITCopy;
        frame.sifrShutter = from.sifrShutter;
        frame.sifrAG = from.sifrAG;
        frame.sifrDG = from.sifrDG;
        frame.RDOffset = from.RDOffset;
        frame.sifrTurningOff = index == 0 && from.sifrOn > 0;
        // Under a lock nobody else would switch the second exposure on again.
        if (index == 2) frame.sifrOn = from.sifrOn, frame.sifrWeight = from.sifrWeight;
        frame.bracketMode = AE_BRACKET_MODE_FLASH;
        frame.bracketRatio = frame.nextBracketRatio = unity;
        frame.bracketIndex = index;
        frame.firstBracket = index == 0;
        frame.lastBracket = index + 1u == std::size(sets);
    }
    ae.bracketingCapture = 1;
    ae.bracketMode = AE_BRACKET_MODE_FLASH;
    ae.bracketFrameCount = std::size(sets);
}

} // namespace aaa::exposure
