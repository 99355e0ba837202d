/*
 * Computes the infrared camera's exposure from frame statistics and turns it into results for the
 * sensor, the projector and the host. EstimateCurrentBrightness meters the tiles and fdIrAE loads
 * irMeta from the metadata of the frame that was metered. SetParamsToMeetTargetEIT then runs the
 * law on irMeta and converts its time and gain into ticks, lines and request flags, which
 * GetMetaData publishes afterwards. irMeta is the state these steps share, and mode changes,
 * presets and pending doublets act by altering it.
 */
#include "camera/drivers/Algorithm/3A/exposure/CAEAFEIR.h"

#include <cstring>

using namespace aaa;
using namespace aaa::exposure;

CAEAFEIR::CAEAFEIR(const char* name, CObject* parent, Services& services)
    : CAEAFE(name, parent, services) {
    // A virtual call made while the base is constructed cannot reach this class's version, so it
    // is made here, once settings and irMeta exist.
    Initialize();
}

void CAEAFEIR::Initialize() {
    // The base goes first, because the lines below read s.limits and s.curParams.
    CAEAFE::Initialize();
    settings = {};
    irMeta = {};
    SetTargetBrightness(irMeta.irTarget);
    // In µs, a sixtieth of a second.
    SetMaxIntegrationTime(16'666);
    irMeta.irFrameRate = VsizeToFrameRate(s.limits.virtFrmHeight);
    irMeta.next = {ExposureToExpTimeUS(s.curParams.exposure)};
    irMeta.irGainedExposure = float(irMeta.next.time);
}

u32 CAEAFEIR::VsizeToFrameRate(u32 lines) const {
    // The pixel clock divided by the ticks of a frame, with 8 fraction bits: 30 frames a second
    // are 7680. Rate times lines is constant for a given clock, so the same formula also turns a
    // rate into lines, as FrameRateToVsize does. At least one line is assumed to keep the divisor
    // from being 0.
    return limit32(gain_for(s.limits.pixelClock, s.limits.TicksOfLines(std::max(lines, 1u))));
}

// --- settings ------------------------------------------------------------------------------------

bool CAEAFEIR::PropertyWrite(u32 id, u32 value) {
    // One that a bracket has kept back would shine when nobody wants light any more.
    if (id == AE_PROPERTY_MODE) {
        irMeta.irDoubletPending = false;
        // This can only clear the flag. It survives a change to a mode that also lights by need,
        // or to ir_mode_prepare.
        irMeta.litByNeed &= is_lit_by_need(value) || value == ir_mode_prepare;
    }
    // A mode write gets past both tests and still reaches the base. A value of 0 here makes the
    // sensor's minEIT the shortest time.
    if (id == AE_PROPERTY_IR_MIN_EXPOSURE)
        settings.irMinExposureUs = value;
    else if (id == AE_PROPERTY_IR_FORCE_TYPE_5)
        settings.irForceType5 = value != 0;
    else
        return CAEAFE::PropertyWrite(id, value);
    return true;
}

bool CAEAFEIR::PropertyRead(u32 id, u32& value) const {
    if (id != AE_PROPERTY_IR_FORCE_TYPE_5) return CAEAFE::PropertyRead(id, value);
    value = settings.irForceType5;
    return true;
}

void CAEAFEIR::SetMiscAEParams(const sAEIRMiscParam& param) {
    switch (param.miscType) {
    case sAEIRMiscParam::FLOW_VALUES:
        settings.irValueA = param.miscValue0;
        settings.irValueD = param.miscValue1;
        break;
    case sAEIRMiscParam::EXTRA_VALUE:
        settings.irValueC = param.miscValue0;
        break;
    case sAEIRMiscParam::FORCE_TYPE_6:
        // Only the low byte counts, so 0x100 switches it off. When on, it overrides every other
        // choice of pattern in the probe brackets.
        settings.irForceType6 = u8(param.miscValue0) != 0;
        break;
    }
}

// Puts the law in the state it would have after a frame with this time and gain, so that it
// continues from the preset.
void CAEAFEIR::initKVZAEParams(u32 timeUs, u16 gain, eStrobeType strobe) {
    irMeta.next = {timeUs, gain};
    irMeta.irPrevExposureUs = timeUs;
    // The product is formed in 64 bits, since a 16-bit gain times a 32-bit time can overflow 32.
    // Twice unity and 3000 µs give 6000.
    irMeta.irGainedExposure = float(u64{gain} * timeUs) / unity;
    irMeta.illumLevel = strobe == strobe_flood ? irMeta.full_light : 0;
}

void CAEAFEIR::StoreKVZAEParams(bool lit) {
    // The face metric is frozen along with the strobe, so later brackets choose their patterns by
    // this face and not by the one then in view.
    kvz = {lit ? strobe_flood : strobe_dark, s.faces.faces.fdDescr.faceMetric};
}

// --- a frame -------------------------------------------------------------------------------------

void CAEAFEIR::SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces,
                           HostSection* host) {
    // The base takes the faces in first, as the test below reads them from s.faces.
    CAEAFE::SetFaceData(descr, faces, host);
    const bool good =
        s.faces.FaceCount() != 0 && s.faces.faces.fdDescr.faceMetric > good_face_metric;
    settings.irValueB = good ? 4 : 2;
    if (host != nullptr) host->irValueB = settings.irValueB;
}

void CAEAFEIR::fdIrAE(const sMetaData& meta) {
    const u32 time = ExposureToExpTimeUS(meta.ae.exposure);
    irMeta.irFrameRate = VsizeToFrameRate(meta.ae.vFrameSize);
    irMeta.next = {time, meta.ae.gainAnalog};
    irMeta.irPrevExposureUs = time;
    // Converts the gained exposure from ticks to µs by the ratio of the frame's own time in both
    // units. If 24000 ticks last 1000 µs, an EIT of 48000 becomes 2000.
    irMeta.irGainedExposure = float(quotient(s.curParams.previousEIT * time, meta.ae.exposure));
    irMeta.histP90Bin = ninetieth_percentile(stats_.luma_histogram());
    irMeta.irTarget = s.target.inputTargetBrightness;
    // The whole scene counts unless a face is found below. irBrightness keeps the scene's value
    // even then, and -1 marks the lack of a face.
    irMeta.irMetered = irMeta.irBrightness = s.meter.curSceneBrightnessEstimate;
    irMeta.irFaceBrightness = -1;

    const auto faces = s.faces.Locate(stats_, false);
    if (faces.empty()) return;
    irMeta.irFaceBrightness = irMeta.irMetered =
        FaceLight::Of(s.meter.grid, s.meter.tileLuma, faces.first(1), tile_region(stats_.header()))
            .luma;
}

void CAEAFEIR::EstimateCurrentBrightness() {
    // Without statistics the earlier estimates stand.
    if (!HasStats()) return;
    Meter& meter = s.meter;
    MeterTiles(meter.PlainWeights(), true);
    const u32 brightness = meter.ComputedWeightedSum(meter.tileLuma, s.weights.tileWeights);
    // The former estimate moves to prevSceneBrightnessEstimate in the same step. A black frame
    // counts as 1, so the estimate is never 0.
    meter.prevSceneBrightnessEstimate =
        std::exchange(meter.curSceneBrightnessEstimate, std::max(brightness, 1u));
    // A frame with another strobe pattern says nothing about the exposure of the metered ones, so
    // irMeta keeps the values of the last frame that did.
    if (is_metered(curMeta->ae.strobePattern) && !curMeta->fdSuppress) {
        fdIrAE(*curMeta);
        s.target.inputTargetBrightness = s.target.targetSceneBrightness = irMeta.irTarget;
    }
    // Outside the condition on purpose of continuity: after a skipped frame this repeats the last
    // metered value.
    meter.meteredBrightness = irMeta.irMetered;
}

u32 CAEAFEIR::LitLimit() const {
    // No limit is expressed as the largest number, so callers can take the minimum without asking
    // whether there is one.
    return curMeta != nullptr && curMeta->irExposureLimitUs != 0 ? curMeta->irExposureLimitUs : ~0u;
}

bool CAEAFEIR::IsLit() const { return irMeta.illumLevel != 0 && s.aeMode != ir_mode_unlit; }

u32 CAEAFEIR::FrameSizeFor(u32 exposure) const {
    const Limits& limits = s.limits;
    // Long enough for the exposure and never shorter than virtFrmHeight, but maxVirtFrmHeight wins
    // over both.
    return std::min(std::max(limits.virtFrmHeight, u32(limits.Lines(exposure))),
                    limits.maxVirtFrmHeight);
}

void CAEAFEIR::KeepLitFramesApart(EITUpdateParams& set, u32 beforeUs) const {
    constexpr s64 leastUs = 16'500;
    const Limits& limits = s.limits;
    // Exposure ends with its frame, so it starts at the frame's length less its time, and the one
    // before started beforeUs ahead of the frame. A frame of 16666 µs with 3000 of exposure after
    // one of 2000 gives 15666, which is 834 too few. The difference is signed because the exposure
    // may exceed the frame.
    const s64 gap = s64{limits.Microseconds(limits.TicksOfLines(set.vFrameSize))} -
                    limits.Microseconds(set.exposure) + beforeUs;
    if (gap >= leastUs) return;
    // The extra line makes up for what is lost in rounding to whole lines.
    const u64 missing = limits.Lines(limits.RoundedTicks(leastUs - gap)) + 1;
    set.vFrameSize = u32(std::min<u64>(set.vFrameSize + missing, longest_frame));
}

/// Behind the last frame, and behind itself: a result holds until the next.
void CAEAFEIR::KeepLitFramesApart(EITUpdateParams& set) const {
    // The shorter of the two times gives the smaller gap, so a frame length that suits it suits
    // both neighbours. After 2000 µs and with 4000 of its own, 2000 is used.
    KeepLitFramesApart(set, std::min(irMeta.irPrevExposureUs, s.limits.Microseconds(set.exposure)));
}

// Here eit matters only while exposure is held; otherwise the time and gain come from the law and
// what irMeta has metered.
void CAEAFEIR::SetParamsToMeetTargetEIT(u64 eit, EITUpdateParams& set, u32) {
    const Limits& limits = s.limits;
    const u32 longest =
        std::min(limits.Microseconds(limits.maxITimeAtMaxFrame), limits.maxIntegrationTimeUs);
    const u32 shortest = settings.irMinExposureUs != 0 ? settings.irMinExposureUs
                                                       : limits.Microseconds(limits.minEIT);
    const sAEMetaData* const applied = curMeta != nullptr ? &curMeta->ae : nullptr;
    u32 pattern = applied != nullptr ? applied->strobePattern : strobe_dark;
    // With the host's bias, by which stability is judged. One that waits under a lock goes on
    // waiting.
    irMeta.irTarget = std::max(limit32(s.target.Biased(s.meter.luxLevel, true) >> 8), 1u);
    if (s.holdExposure && eit != 0) {
        // Below the shortest time the law would take the light away.
        irMeta.irGainedExposure = float(std::max(limits.Microseconds(eit), shortest));
        // With the metered value equal to the target, the law finds no error to correct and the
        // held exposure stands.
        irMeta.irMetered = irMeta.irTarget;
        // It was found with that light, which has ended with its stream.
        if (irMeta.litByNeed) pattern = strobe_flood;
    }
    // The projector's limit binds only lit frames, so the law gets both ceilings and the result is
    // cut to the limit only if it is lit.
    const u32 longestLit = std::min(LitLimit(), longest);
    irMeta.calculateNextSettings(s.aeMode, pattern,
                                 {shortest, longest, longestLit, limits.maxHighAGC});
    if (IsLit()) irMeta.next.time = std::min(irMeta.next.time, LitLimit());
    s.solver.gainCapped = irMeta.next.gain >= limits.maxHighAGC &&
                          irMeta.next.time >= (IsLit() ? longestLit : longest);

    set.exposure = limits.RoundedTicks(irMeta.next.time);
    set.analogGain = irMeta.next.gain;
    set.digitalGain = unity;
    set.sifrOn = set.sifrTurningOff = 0;
    // The length follows from the exposure already rounded to ticks, and the EIT below needs
    // exposure and gains to be final.
    set.vFrameSize = FrameSizeFor(set.exposure);
    if (irMeta.illumLevel != 0) KeepLitFramesApart(set);
    set.currentEIT = ComputeEIT(set, s.ev0Ratio);

    // An unchanged exposure needs only its gains sent, unless the limits have changed and the
    // timing must be set anew.
    const bool sameTime =
        applied != nullptr && applied->exposure == set.exposure && !limits.paramsChanged;
    const bool gainsOnly = sameTime || s.aeMode == ir_mode_lit_gain_only;
    set.request = AE_REQUEST_INFRARED | (gainsOnly ? request_gains : request_all);
}

// --- results -------------------------------------------------------------------------------------

void CAEAFEIR::MakeDoublet(sAEMetaDataExt& ae) {
    EITUpdateParams& set = s.curParams;
    // Both frames go out at unity gain, and s.curParams keeps that gain afterwards.
    set.analogGain = set.digitalGain = unity;
    // The order is fixed by the index: false is frame 0, the short one, and true is frame 1, lit
    // by the flood. Both share the frame length in s.curParams.
    for (const bool exposed : {false, true}) {
        EITUpdateParams& frame = ae.pair.masterFrames[exposed] = set;
        frame.request = ae.updateFlags;
        frame.exposure = exposed ? ae.exposure : ShortFrameExposure();
        frame.bracketMode =
            !exposed && irMeta.irDoubletTagged ? AE_BRACKET_MODE_IR_DOUBLET : AE_BRACKET_MODE_NONE;
        ae.ir.irStrobe[exposed] = exposed ? strobe_flood : strobe_doublet;
        ae.ir.irStrobeAux[exposed] = ae.ir.irStrobeAlt[exposed] = 0;
        ae.ir.irIndex[exposed] = -1;
    }
    ae.bracketFrameCount = 2;
    ae.aeMode = AE_UPDATE_SEQUENCE;
    // One request yields one doublet.
    irMeta.irDoubletPending = irMeta.irDoubletTagged = false;
}

void CAEAFEIR::GetMetaData(const sMetaData& meta, sAEMetaDataExt& ae, HostSection* host,
                           const sFlashMetaData* flashData) {
    // The base fills updateFlags and the exposure, on which the rest depends.
    CAEAFE::GetMetaData(meta, ae, host, flashData);
    if (ae.updateFlags & AE_REQUEST_PROJECTOR) {
        // The records share their place with ae.ir, so the strobe fields must stay untouched here.
        // Entry 0 belongs to the result itself; a bracket's records start at 1.
        ae.irFrameRecords[0] = {};
    } else if (ae.updateFlags & AE_REQUEST_INFRARED) {
        ae.ir.pattern = IsLit() ? strobe_flood : strobe_dark;
        ae.ir.subMode = ae.ir.probeMode = 0;
        ae.ir.index = -1;
    }
    ae.irMarker = s32(settings.irValueA);
    // A burst has frames of its own, also beside a repeated sequence.
    ae.aeMode = s.aeMode == ir_mode_follow && !ae.bracketingCapture ? AE_UPDATE_IR_EXPOSURE
                                                                    : AE_UPDATE_REGULAR;
    // A doublet waits for a result that is going to the sensor, and has its frames to itself.
    if (irMeta.irDoubletPending && s.aeMode != ir_mode_follow && ae.updateFlags != 0 &&
        !ae.bracketingCapture)
        MakeDoublet(ae);
    // Logged only now, because the format depends on the final aeMode.
    if (ae.updateFlags != 0) LogResult(ae);
    MiscHostMetadataSet(ae, host);
}

void CAEAFEIR::LogResult(const sAEMetaDataExt& ae) const {
    const auto ms = [&](u64 ticks) { return s.limits.Microseconds(ticks) / 1000.0; };
    const auto frameMs = [&](u32 lines) { return ms(s.limits.TicksOfLines(lines)); };
    if (ae.aeMode != AE_UPDATE_SEQUENCE) {
        CLogger::Log("AE-IR:AE# (0x%x, %d), exp %.3f(%u), vTime %.3f, ag 0x%x, aemode %u, ir %u\n",
                     ae.updateFlags, ae.aeMode, ms(ae.exposure), ae.exposure,
                     frameMs(ae.vFrameSize), ae.gainAnalog, s.aeMode, ae.ir.pattern);
        return;
    }
    for (int k = 0; k < 2; ++k) {
        const EITUpdateParams& set = ae.pair.masterFrames[k];
        CLogger::Log(k == 0 ? "AE-IR:AE#0 (0x%x, %d)(ec %d), exp %.3f(%u), vTime %.3f, ag 0x%x, "
                              "aemode %u, ir %u\n"
                            : "AE-IR:AE#1 (0x%x, %d)(ec %d), exp %.3f(%u), vTime %.3f, ag 0x%x, "
                              "aemode %u, ir %u\n",
                     set.request, ae.aeMode, ae.bracketFrameCount, ms(set.exposure), set.exposure,
                     frameMs(set.vFrameSize), set.analogGain, s.aeMode, ae.ir.irStrobe[k]);
    }
}

void CAEAFEIR::MiscHostMetadataSet(sAEMetaData& ae, HostSection* host) const {
    // This goes into the result, so it is set even when there is no host section.
    ae.aeModeCopy = s.aeMode;
    if (host == nullptr) return;
    host->irValueA = s32(settings.irValueA);
    host->irValueB = settings.irValueB;
    host->irValueC = settings.irValueC;
    host->irValueD = settings.irValueD;
    const auto faces = s.faces.faces.Rects();
    // Without a face the host gets a rectangle with all bits set.
    const sCIspFDRect face = faces.empty() ? sCIspFDRect{-1, -1, ~0u, ~0u} : faces.front();
    std::memcpy(host->bodyDebug + body_debug_rect, &face, sizeof(face));
    s.meter.grid.pack(s.meter.tileLuma, host->tileLuma);
    // The byte offset is divided by 4 to index an array of 32-bit words.
    host->fdExposureDebug[offsetof(sFDAEExposureDebugParams, highMark) / 4] = irMeta.histP90Bin;
}

void CAEAFEIR::GetMetaDataExpManual(const sMetaData& meta, sAEMetaDataExt& ae,
                                    CAEManualExposureGainSet& manual, HostSection* host,
                                    const SensorConfigParams& sensor) {
    constexpr u32 asLongAsAllowed = 0xca1b;
    // This value is a marker and not a time. It is replaced in the caller's set, so that the
    // comparison with the limit and the base both see a real time.
    if (manual.integrationTime == asLongAsAllowed)
        manual.integrationTime =
            meta.irExposureLimitUs != 0 ? meta.irExposureLimitUs : GetMaxIntegrationTime();
    // A pulse may be no longer than it was asked for, so light that goes on is asked for anew.
    const bool isLitByMode =
        (WantsLight() || s.aeMode == ir_mode_follow) && meta.ae.strobePattern == strobe_flood;
    const bool goesOn = (irMeta.litByNeed || isLitByMode) && manual.integrationTime <= LitLimit();
    // Set ahead of the base call, which builds the result from s.curParams.
    if (goesOn) {
        irMeta.illumLevel = irMeta.full_light;
        s.curParams.request |= AE_REQUEST_INFRARED;
    }
    CAEAFE::GetMetaDataExpManual(meta, ae, manual, host, sensor);
    if (goesOn) {
        // Too many floods in fast frames put the projector out.
        u32& lines = s.curParams.vFrameSize;
        // A frame rate chosen by the host is not overruled by the usual minimum length, only by
        // the distance between floods.
        if (manual.frameRate == 0) lines = std::max(lines, s.limits.virtFrmHeight);
        KeepLitFramesApart(s.curParams);
        // The base has already written the result, so the longer frame has to be copied into it
        // again.
        ae.vFrameSize = s.curParams.vFrameSize;
    }
    // Results with a special mode, such as a doublet's sequence, keep it.
    if (ae.aeMode == AE_UPDATE_REGULAR) ae.aeMode = AE_UPDATE_MANUAL;
}
