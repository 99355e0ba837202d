// What the core hands out: to the capture filter, to the other algorithms and to the host.

#include "camera/drivers/Algorithm/3A/exposure/CAEAFE.h"
#include "camera/records/exposure/second_exposure.h"

#include <cstring>

using namespace aaa;
using namespace aaa::exposure;

void CAEAFE::GetMetaData(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                         const sFlashMetaData* flashData) {
    EITUpdateParams& set = s.curParams;
    // Taking the request also clears it, so calling again without a new iteration adds no flags.
    // Flags that the caller has already set in ae are kept.
    ae.updateFlags |= std::exchange(set.request, 0);
    set.pendingFlag = set.frameUserData[0] = set.frameUserData[1] = 0;
    write_exposure(ae, set);
    ae.sifrFrame = meta.isSifrOn;
    ae.flickerFreq = s.limits.flickerFreq;
    ae.gainFactor = s.limits.gainFactor;
    ae.gainFactor32 = unity;
    ae.gainCap = limit16(s.limits.maxHighAGC);
    ae.gainCapped = s.solver.gainCapped;
    ae.isStable = s.isStable;
    ae.hdrRatio = s.hdrExposureRatio;
    ae.ev0Ratio = limit16(s.ev0Ratio);
    ae.evMinusSettled = !s.evMinus.evMinusConverging;
    ae.exposureBias = u16(s.target.exposureBias);
    ae.exposureBiasId = s.target.exposureBiasId;
    // This is how far the lock reference lies above the metered frame: a reference of 2000 against
    // 1000 gives 512, twofold. Zero means that there's no EV lock.
    ae.aeLockRatio =
        s.aeMode == AE_MODE_EV_LOCK ? limit16(gain_for(s.aeLockRefEIT, set.previousEIT)) : 0;
    // The capture filter switches once for each result that is pending.
    ae.contextSwitchConfig = std::exchange(s.contextSwitchConfigNext, CONTEXT_SWITCH_CONFIG_NONE);
    // Both flags are derived from the copy in ae, because the exchange above has already reset the
    // member.
    ae.contextSwitchPending = ae.contextSwitchConfig != CONTEXT_SWITCH_CONFIG_NONE;
    ae.contextSwitchLowLight = ae.contextSwitchConfig == CONTEXT_SWITCH_CONFIG_LOW_LIGHT;

    const Meter& meter = s.meter;
    const bool mainFlash = flashData != nullptr && flashData->mainFlashFired != 0;
    ae.brightness = saturate<s32>(meter.lumaTrimmedMean + 0.5);
    ae.sceneBrightness = ae.flashRecord.sceneBrightness = meter.curSceneBrightnessEstimate;
    // When the main flash has fired, its own target replaces the one that Process set for the
    // scene.
    ae.targetBrightness = mainFlash ? flash.mainFlashTarget : s.target.targetSceneBrightness;
    ae.luxLevel = limit16(meter.luxLevel);
    ae.luxLevelLow = limit16(meter.luxLevelLow);
    ae.luxLevelHigh = limit16(meter.luxLevelHigh);
    ae.luxCalibScale = calibration.lux.scale;
    ae.luxCalibShift = calibration.lux.shift;
    ae.meteringMode = u16(meter.meteringMode);
    ae.pseudoYWeightR = meter.pseudoYWeightR;
    ae.pseudoYWeightG = meter.pseudoYWeightG;
    ae.pseudoYWeightB = meter.pseudoYWeightB;
    ae.numTilesX = u16(meter.grid.numTilesX);
    ae.numTilesY = u16(meter.grid.numTilesY);
    // The copy covers the grid in use. Entries of ae.tileLuma outside it keep what the caller had
    // there.
    meter.grid.each([&](u32 y, u32 x) { ae.tileLuma[y][x] = meter.tileLuma[y][x]; });
    ae.minTileLuma = meter.minTileLuma;
    ae.maxTileLuma = meter.maxTileLuma;
    ae.maxTileLumaChange = meter.maxTileLumaChange;
    ae.fdExposureDebug = s.faces.debug;
    ae.fdToneGain = s.faces.fdToneGain;

    // The count bounds the three copies below, so entries past it aren't written and a reader has
    // to go by the count.
    const u16 flickers = ae.photometerFlickerCount = extras.photometerFlickerCount;
    ae.photometerStatus = extras.photometerStatus;
    std::copy_n(extras.photometerFlickerFreq, flickers, ae.photometerFlickerFreq);
    std::copy_n(extras.photometerFlickerA, flickers, ae.photometerFlickerA);
    std::copy_n(extras.photometerFlickerB, flickers, ae.photometerFlickerB);

    ae.flashRecord.mainFlashTarget = flash.mainFlashTarget;
    ae.flashOffLux = limit16(flash.flashOff.luxLevel);
    ae.flashOffLuxLow = limit16(flash.flashOff.luxLevelLow);
    ae.flashOffLuxHigh = limit16(flash.flashOff.luxLevelHigh);
    ae.flashOffLuxF = flash.flashOffLuxF;
    ae.preFlashLuxF = flash.preFlashLuxF;
    ae.mainFlashCenterLux = saturate<u32>(flash.mainFlashCenterLux);
    ae.slowSyncActive = flash.slowSync.decision.active;
    // A factor of 1 leaves things as they are, and the flash's own adjustment applies only in
    // flash state 1.
    ae.flashLTMAdjustment = meta.flash.flashState == 1 ? flash.flashLTMAdjustment : 1;
    meter.grid.pack(flash.flashFraction, ae.flashFraction);

    // The host section reports flickerChanged, so it has to be filled before the next statement
    // clears the flag.
    if (host != nullptr) GetHostMetaData(meta, *host);
    s.flickerChanged = false; // frames that are only reported on have no change of their own
    // Only a regular request becomes the base for the next steps. Flash, bracketing and manual
    // exposures are left out, or PlanSteps would count from an EIT that automatic exposure didn't
    // choose.
    if (ae.updateFlags == 0 || s.flashExposureOverride || ae.bracketingCapture ||
        ae.aeMode != AE_UPDATE_REGULAR)
        return;
    lastEITUpdateParams = set;
    // The request gets the number after lastRequestCounter. Until frameCounter reaches it,
    // RequestIsOnItsWay answers true and Running() gives these settings.
    lastEITUpdateSeq = lastRequestCounter + 1;
    lastEITUpdateValid = true;
}

void CAEAFE::GetHostMetaData(const sMetaData& meta, HostSection& host) const {
    // The parameter is a reference to an array, so sizeof gives the full 8 bytes rather than the
    // size of a pointer. Copying bytes avoids reading a 64-bit value through 32-bit words.
    const auto words = [](u32(&to)[2], u64 value) { std::memcpy(to, &value, sizeof(to)); };
    const Meter& meter = s.meter;
    const u64 prevEIT = s.curParams.previousEIT;
    // A frame from another camera leaves the field alone, so it can't replace the master's answer.
    if (meta.masterCam) host.aeStable = s.isStable;
    host.flickerFreq = s.limits.flickerFreq;
    host.flickerFreqChanged = s.flickerChanged;
    host.exposureMode = s.solver.exposureMode;
    host.exposureAtLimit = s.solver.exposureAtLimit;
    host.atMaxFrame = s.solver.atMaxFrame;
    host.gainCapped = s.solver.gainCapped;
    host.exposureBias = u16(s.target.exposureBias);
    host.targetBrightness = s.target.targetSceneBrightness;
    words(host.prevEIT, prevEIT);
    host.aeMode = u16(s.aeMode);
    // This is the inverse of the ratio in GetMetaData: a frame with 1000 against a reference of
    // 2000 gives 128, one half.
    host.aeLockEITRatio = u16(gain_for(prevEIT, s.aeLockRefEIT));
    words(host.aeLockRefEIT, s.aeLockRefEIT);

    host.meteringMode = u16(meter.meteringMode);
    host.sceneBrightness = meter.curSceneBrightnessEstimate;
    host.prevSceneBrightness = meter.prevSceneBrightnessEstimate;
    host.brightness = saturate<s32>(meter.lumaTrimmedMean + 0.5);
    host.luxLevel = meter.luxLevel;
    host.luxLevelLow = meter.luxLevelLow;
    host.luxLevelHigh = meter.luxLevelHigh;
    host.numTilesX = u8(meter.grid.numTilesX);
    host.numTilesY = u8(meter.grid.numTilesY);
    host.maxTileLumaChange = meter.maxTileLumaChange;
    host.tileLumaValid = extras.tilesMatrixMetaData;
    // Without the tile matrix the grid's entries are zeroed, so that luma from an earlier frame
    // isn't mistaken for this one's. tileLumaValid tells the two cases apart.
    if (extras.tilesMatrixMetaData)
        meter.grid.pack(meter.tileLuma, host.tileLuma);
    else
        std::fill_n(host.tileLuma, meter.grid.count(), 0);
    host.sceneCenterAvg = s.scene.results.sceneCenterAvg;
    host.sceneBrightMask = s.scene.results.sceneBrightMask;
    host.sceneAvg = s.scene.results.sceneAvg;
    host.sceneBrightWeight = s.scene.results.sceneBrightWeight;
    host.sceneReserved = 0;
    meter.grid.pack(s.scene.sceneWeights, host.sceneWeights);

    host.photometerStatus = u16(extras.photometerStatus);
    const u16 flickers = extras.photometerFlickerCount;
    std::copy_n(extras.photometerFlickerFreq, flickers, host.photometerFlickerFreq);
    std::copy_n(extras.photometerFlickerA, flickers, host.photometerFlickerA);
    std::copy_n(extras.photometerFlickerB, flickers, host.photometerFlickerB);

    const FaceMeter& faces = s.faces;
    host.faceCount = faces.FaceCount();
    // The length is that of the host's field, so faces.debug must not be smaller than it.
    std::memcpy(host.fdExposureDebug, &faces.debug, sizeof(host.fdExposureDebug));
    // Only the slots for coverage, luma and the rectangle are filled below, so the rest has to be
    // cleared first.
    std::ranges::fill(host.bodyDebug, 0);
    host.bodyDebug[body_debug_coverage] = faces.lastFaces.coverage;
    host.bodyDebug[body_debug_luma] = faces.lastFaces.luma;
    // The rectangle goes in as raw bytes, starting at its own slot. A change to sCIspFDRect
    // changes how many slots it takes.
    std::memcpy(host.bodyDebug + body_debug_rect, &faces.lastFaceRect, sizeof(sCIspFDRect));
    host.bodyDebugLast = faces.roiFrame;
    host.sceneClassValue = faces.sceneClassValue;
    // The confidence is reported in thousandths: 0.85 becomes 850.
    host.stageConfidence = saturate<u16>(faces.stageConfidence * 1000);
    host.fdExposureState = faces.stage.stageState;
    host.fdExposureOut[0] = faces.stage.stageAverage;
    host.fdExposureOut[1] = faces.stage.stageWeight;
    host.fdExposureOut[2] = faces.stage.stageCount;
    // The product is formed in 64 bits, so it can't overflow before it's narrowed.
    host.motionA = s32(s64{s.motion.motionParam0} * 2);
    // The multiplication comes before the division to keep precision: 3 gives 192 / 6 = 32, while
    // dividing first would give 0.
    host.motionB = s32(s64{s.motion.motionParam1} * 64 / 6);

    GetHostFlashData(meta, host);
    host.aeValid = 1;
}

void CAEAFE::GetHostFlashData(const sMetaData& meta, HostSection& host) const {
    const Grid grid = s.meter.grid;
    host.flashOffBrightness = flash.flashOff.brightness;
    host.flashOffLux = saturate<u32>(flash.flashOffLuxF);
    host.flashOffFaceCount = flash.flashOffFaceCount;
    host.preFlashBrightness = flash.preFlash.brightness;
    host.preFlashLux = saturate<u32>(flash.preFlashLuxF);
    host.mainFlashLux = saturate<u32>(flash.mainFlashLuxF);
    host.mainFlashCenterLux = saturate<u32>(flash.mainFlashCenterLux);
    host.mainFlashTargetAdj = flash.mainFlashTargetAdj;
    host.mainFlashTargetLux = saturate<u32>(flash.mainFlashTargetLux);
    host.flashRequestParam = flash.flashRequestParam;
    grid.pack(flash.flashFraction, host.flashFraction);
    grid.pack(flash.flashOffTileLuma, host.flashOffTileLuma);
    grid.pack(flash.preFlashTileLuma, host.preFlashTileLuma);

    const SlowSync& sync = flash.slowSync;
    // Ticks of the pixel clock become microseconds: 480000 ticks at 48 MHz are 10000.
    const auto microseconds = [&](float ticks) {
        return saturate<s32>(quotient(ticks * 1e6f, float(s.limits.pixelClock)));
    };
    // Small lux values would vanish as whole numbers, so 0.25 is reported as 250.
    const auto thousandths = [](float lux) { return saturate<s32>(lux * 1000); };
    // With the report off, the host keeps what it had in this field, while the other slow sync
    // values are still written.
    if (!meta.slowSyncReportOff) host.slowSyncActive = sync.decision.active;
    host.slowSyncExposureUs = microseconds(sync.decision.window);
    host.slowSyncExposure2Us = microseconds(sync.decision.exposure);
    host.slowSyncGain = sync.decision.gain;
    host.ssAmbientLux = thousandths(sync.published.ambient);
    host.ssSalientAmbientLux = thousandths(sync.published.salientAmbient);
    host.ssFlashLux = thousandths(sync.published.flash);
    host.ssSalientFlashLux = thousandths(sync.published.salientFlash);
    host.ssFaceOffLux = thousandths(sync.ssFaceOff);
    host.ssFacePreLux = thousandths(sync.ssFacePre);
    host.ssGainA = saturate<s32>(sync.ssGainA);
    host.ssGainB = saturate<s32>(sync.ssGainB);
    host.ssExcessA = saturate<s32>(sync.ssExcessA);
    host.ssExcessB = saturate<s32>(sync.ssExcessB);
}

void CAEAFE::GetIntermediateGain(const sMetaData& meta, sAEMetaData& ae) const {
    // Gains reach the sensor sooner than a new exposure time. For the frames in between, this
    // finds a gain that takes the old exposure half of the way, which makes sense only if a new
    // time was requested.
    if (!(ae.updateFlags & AE_REQUEST_EXPOSURE)) return;
    const sAEMetaData& now = meta.ae;
    const auto factor = [](u16 gain) { return float(gain) / unity; };
    const float from = factor(now.gainAnalog) * float(now.exposure) * factor(now.gainDigi) *
                       factor(now.gainSensor);
    // Example: 1000 ticks at a total gain of 2 count as 2000, and a new setting of 3000 ticks at
    // an analog gain of 1 counts as 3000. Half way is 2500.
    const u64 halfWay = saturate<u64>((from + factor(ae.gainAnalog) * float(ae.exposure)) * 0.5f);
    // Reaching this with the present exposure would take a gain of one or less, so there's nothing
    // to bridge.
    if (halfWay <= now.exposure) return;
    ae.updateFlags |= AE_REQUEST_INTERMEDIATE_GAIN;
    // In the example 2500 over 1000 ticks gives 640, a gain of 2.5, unless the highest gain
    // allowed is lower.
    ae.intermediateGain =
        limit16(std::min<u64>(gain_for(halfWay, now.exposure), s.limits.maxHighAGC));
    // The EIT is taken from the capped gain, not from the half-way value, so it matches what is
    // really asked for.
    ae.intermediateEIT = (u64{ae.intermediateGain} * now.exposure >> 8) * s.ev0Ratio >> 8;
}

// --- single exposures ----------------------------------------------------------------------------

void CAEAFE::HandOutOne(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                        const sFlashMetaData* flashData) {
    // GetMetaData reads bracketingCapture to decide whether it remembers the request, so values
    // left in ae from a bracket have to go before the call.
    ae.bracketingCapture = ae.bracketFrameCount = ae.focusMoveCount = ae.bracketFlag = 0;
    GetMetaData(meta, ae, host, flashData);
}

namespace {

/// What an iteration settles, but none runs while exposure is held.
void settle(State& s, const sMetaData& meta, const sAEMetaData& ae) {
    // With the feature off, an old ratio would still scale the EITs computed after this.
    if (!s.evMinus.evMinusEnable) s.ev0Ratio = unity;
    // The configuration is the one that the metadata names, which may have changed while no
    // Process followed it.
    if (is_configuration(ae.contextSwitchConfig) &&
        ae.contextSwitchConfig != s.limits.contextSwitchConfigCurr)
        s.UpdateEITBoundaries(ae.contextSwitchConfig);
    s.FollowSifr(meta.channel);
}

} // namespace

void CAEAFE::GetMetaDataExpBias(const sMetaData& meta, u64 eit, sAEMetaDataExt& ae,
                                HostSection* host, bool apply) {
    Follow(meta);
    s.holdExposure = apply;
    EITUpdateParams& set = s.curParams;
    if (apply) {
        // This has to come first, since it may reset the ratio and move the limits that the next
        // lines use.
        settle(s, meta, ae);
        // The bias ratio has 8 fractional bits: 512 turns an EIT of 10000 into 20000.
        eit = s.target.exposureBiasRatio * eit >> 8;
        // The ratio is divided out because ComputeEIT takes it into account again below: at a
        // ratio of 128, an EIT of 1000 is solved as 2000.
        eit = s.limits.Limited(s.evMinus.evMinusEnable ? gain_for(eit, s.ev0Ratio) : eit);
        if (const std::optional<u32> table = TableInUse())
            s.solver.ByTable(eit, *table, set);
        else
            SetParamsToMeetTargetEIT(eit, set, 0);
        set.currentEIT = ComputeEIT(set, s.ev0Ratio);
        // Solving may have cut the request down to the gains. A single exposure has to carry its
        // full settings, so the rest is added back.
        set.request |= request_all;
    } else {
        // GetMetaData adds the request to the flags in ae, so both have to be zero for a record
        // that reports without changing anything.
        set.request = ae.updateFlags = 0;
    }
    HandOutOne(meta, ae, host);
}

void CAEAFE::GetMetaDataExpManual(const sMetaData& meta, sAEMetaDataExt& ae,
                                  CAEManualExposureGainSet& manual, HostSection* host,
                                  const SensorConfigParams& sensor) {
    // Microseconds become ticks, rounded to the nearest: 10000 at 48 MHz are 480000. The product
    // is formed in 64 bits, as it would overflow 32.
    const auto ticks = [&](u32 time) {
        return limit32(rounded_quotient(u64{time} * sensor.pixelClock, 1'000'000));
    };
    // Rates are in 1/256 frames per second. At 480 MHz a rate of 7680, which is 30 frames per
    // second, leaves 16000000 ticks per frame, or 3200 lines of 5000 ticks.
    const auto linesAt = [&](u32 rate) {
        return quotient(gain_for(sensor.pixelClock, rate), sensor.lineLength);
    };
    settle(s, meta, ae);
    // This is a reference, so the caller finds the rate that was really used in its own record.
    // Zero means no fixed rate and isn't bounded.
    u32& rate = manual.frameRate;
    if (rate != 0)
        rate = std::min<u32>(std::max<u32>(rate, sensor.minFrameRate), sensor.maxFrameRate);
    // At a rate of 7680 the period is 33333 microseconds, and a longer integration time is cut to
    // it. Without a rate the time has no such bound.
    const u64 period = rate != 0 ? 256'000'000 / rate : ~u64{0};
    const u32 time = u32(std::min<u64>(manual.integrationTime, period));
    const std::optional<u32> beside = camera::sifr_period_beside(time, rate, sensor.maxFrameRate);
    // The value in beside may be read only where this is true, which is why each use below depends
    // on sifr.
    const bool sifr = meta.isSifrOn && beside;

    EITUpdateParams& set = s.curParams;
    set.exposure = ticks(time);
    set.analogGain = manual.analogGain;
    set.digitalGain = manual.digitalGain;
    set.sifrOn = sifr;
    set.sifrWeight = 1; // automatic exposure may have faded it
    set.sifrTurningOff = 0;
    // The short exposure takes a quarter of the long one, at most the time beside it: for 20000
    // microseconds and 4000 beside, it's 4000 rather than 5000.
    set.sifrShutter = sifr ? ticks(std::min(time / 4, *beside)) : 0;
    set.sifrAG = sifr ? manual.analogGain : 0;
    set.sifrDG = sifr ? manual.digitalGain : 0;
    set.RDOffset = sifr ? saturate<u32>(quotient(*beside, sensor.lineTime)) : 0;
    // Behind a flash it comes back with this length, into which the sensor then fits it.
    const u64 needed =
        quotient(set.exposure, sensor.lineLength) + set.RDOffset + s.limits.sensorBlanking0;
    // A fixed rate decides the length. Otherwise the frame is as long as the exposure needs,
    // within the shortest frame and the slowest rate: a need of 2500 lines between 2200 and 6000
    // stays 2500.
    set.vFrameSize = limit32(rate != 0 ? linesAt(rate)
                                       : std::min(std::max<u64>(needed, sensor.minFrameLength),
                                                  linesAt(sensor.minFrameRate)));
    // A sensor gain below unity, including an unset 0, counts as unity, so it can't reduce the EIT
    // or wipe out the digital gains at the end.
    const u64 sensorGain = std::max<u64>(manual.sensorDigitalGain, unity);
    set.currentEIT = ComputeEIT(set, s.ev0Ratio) * sensorGain >> 8;
    set.request |= request_all;
    if (rate == 0) set.request |= AE_REQUEST_FRAME_FITS;

    ae.manualExposureParam = manual.tag;
    ae.gainSensor = manual.sensorDigitalGain;
    ae.sifrSensorDigitalGain = sifr ? manual.sensorDigitalGain : 0;
    // This mode has to be set before the result is handed out, as it keeps GetMetaData from
    // recording a manual exposure as the last automatic request.
    ae.aeMode = AE_UPDATE_MANUAL;
    // The record carries the sensor gain in fields of its own. Folding it into the digital gains
    // before this call would count it twice.
    HandOutOne(meta, ae, host);

    // An exposure that comes back behind a flash has no gain for the sensor apart.
    for (u16* const gain : {&set.digitalGain, &set.sifrDG})
        *gain = limit16(*gain * sensorGain >> 8);
}

// --- flash ---------------------------------------------------------------------------------------

void CAEAFE::GetBrightnessDiff(u32 ratioA, u16 ratioB, bool evaluate, u32 requestParam) {
    // The ratios are stored even if nothing is evaluated, so a caller can set them ahead of a
    // later call.
    flash.flashRatioA = ratioA;
    flash.flashRatioB = ratioB;
    // The evaluation needs the metadata of a followed frame, and without one there's nothing to
    // compare.
    if (!evaluate || curMeta == nullptr) return;
    flash.flashRequestParam = requestParam;
    flash.GetBrightnessDiff(*curMeta, services_);
}

void CAEAFE::GetMainFlashBrightnessInfo(u32& main, u32& difference) const {
    main = saturate<u32>(flash.mainFlashLuxF);
    difference = saturate<u32>(flash.mainFlashBrightnessDiff);
}

void CAEAFE::RestoreFlashOffAEParams(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                                     const sFlashAEParams* record,
                                     const sFlashMetaData* flashData) {
    Follow(meta);
    // The frame is metered with its own exposure, so this has to happen before RestoreAEParams
    // brings the earlier settings back.
    EstimateCurrentBrightness();
    // Without a record from the caller, the settings that the flash code kept itself are used.
    // This is a reference, and it's read until the lux values below are written.
    const sFlashAEParams& back = record != nullptr ? *record : flash.ambient;
    s.contextSwitchConfigNext = CONTEXT_SWITCH_CONFIG_NONE;
    if (record != nullptr) {
        s.target.inputTargetBrightness = back.inputTargetBrightness;
        // The switch is handed out by GetMetaData through contextSwitchConfigNext, while the gain
        // factor that belongs to it is taken over at once.
        if (back.contextSwitchConfig != s.limits.contextSwitchConfigCurr) {
            s.contextSwitchConfigNext = back.contextSwitchConfig;
            s.limits.gainFactor = back.gainFactor;
        }
    }
    flash.RestoreAEParams(back);
    HandOutOne(meta, ae, host, flashData);
    // GetMetaData has just written the lux of the current frame, so the restored values have to be
    // set after it.
    ae.luxLevel = limit16(back.luxLevel);
    ae.luxLevelLow = limit16(back.luxLevelLow);
    ae.luxLevelHigh = limit16(back.luxLevelHigh);
    // This comes last, because back may refer to flash.ambient and is read up to the line above.
    flash.Finish();
}
