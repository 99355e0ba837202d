#include "camera/drivers/Algorithm/3A/exposure/Limits.h"

namespace aaa::exposure {

u64 Limits::Limited(u64 eit) const {
    const u64 most = maxEIT * maxDGForEIT >> 8;
    return eit > most ? most : std::max(eit, minEIT);
}

u64 Limits::GetEITWithFlickerConstrained(u64 time, u64 band) const {
    if (time < band || band == 0) return time;
    // Counts of bands have 12 fraction bits. Rounding up may add less than a hundredth.
    constexpr u64 mostRounding = 517 << 3;
    const u64 exact = (time << 12) / band, rounded = rounded_quotient(time, band) << 12;
    const u64 ratio = quotient(rounded << 12, exact);
    AE_MESSAGE("%s: BandsRound: %llu, BandsFrac: %llu,  %llu,  %llu.", NameGet(), ull(rounded),
               ull(exact), ull(ratio), ull(mostRounding));
    const u64 banded = std::max<u64>((ratio < mostRounding ? rounded : exact) >> 12, 1) * band;
    if (banded * 1000 <= time * 1002) return banded;
    AE_MESSAGE("%s: constrainedEIT %lld, targetEIT %lld unitFlickerEIT %lld\n", NameGet(),
               ll(banded), ll(time), ll(band));
    return banded - band;
}

void Limits::InitExposureModeRanges() {
    shutterLimit = Ticks(shutterLimitUs);
    const u64 limitBands = quotient(shutterLimit + unitFlickerEIT / 50, unitFlickerEIT);
    shutterLimitBanded = std::max<u64>(limitBands * unitFlickerEIT, 1);
    const u64 nominal = GetEITWithFlickerConstrained(maxEITOfOneFrame, unitFlickerEIT);
    const u64 longest = GetEITWithFlickerConstrained(maxITimeAtMaxFrame, unitFlickerEIT);
    const u32 growingGain = std::max(LeastGain(), maxGainCapInIntegration);
    // Whole bands may exceed the host's limit, which is in whole microseconds, by a trifle.
    const u64 cappedTime = maxGainCapInIntegration != 0 ? std::max(maxITimeAtMaxFrame, longest) : 0;
    const u32 shortScale = shutterLimit < unitFlickerEIT ? shutterGainScale : unity;
    eitModeRanges = {
        .maxShutterEIT = (unitFlickerEIT * LeastGain() >> 8) * shortScale >> 8,
        .shutterLimitEIT = shutterLimit * shutterGainScale >> 8,
        .gainCapInIntegrationEIT = cappedTime * growingGain >> 8,
        .minAGIntegrationEIT = cappedTime * LeastGain() >> 8,
        .maxFlickerEIT = (nominal * growingGain >> 8) * shutterGainScale >> 8,
        .maxAGCEIT = nominal * maxAGC >> 8,
        .maxFrameEIT = longest * maxAGC >> 8,
        .maxHighAGCEIT = longest * maxHighAGC >> 8,
    };
    minEITwGainCap = Ticks(minEITwGainCapInMicroSec);
    maxFlickerConstrainedITime = longest;
    maxEIT = eitModeRanges.maxHighAGCEIT;
}

void Limits::CheckFlickerFreq() const {
    if (flickerFreq < 40 << 16)
        AE_ERROR("%s: flickerFreq %f < 40", NameGet(), flickerFreq / 65536.0);
}

void Limits::SetFlickerFreq(u32 frequency) {
    flickerFreq = frequency;
    CheckFlickerFreq();
    // Without a frequency there are no bands, only lines.
    unitFlickerEIT = frequency != 0 ? FlickerBands().one() : TicksOfLines(1);
    InitExposureModeRanges();
}

void Limits::Configure() {
    const u64 nominal = minEIT + TicksOfLines(virtFrmHeight);
    const u64 longest = minEIT + TicksOfLines(maxVirtFrmHeight);
    maxEITOfOneFrame = WithinHosts(nominal);
    maxITimeAtMaxFrame = WithinHosts(longest);
    maxFrameTicks = limit32(TicksOfLines(maxVirtFrmHeight));
    SetFlickerFreq(flickerFreq);
    paramsChanged = true;
}

void Limits::LimitIntegrationTime(u64 ticks) {
    maxEITOfOneFrame = std::min(ticks, minEIT + TicksOfLines(virtFrmHeight));
    maxITimeAtMaxFrame =
        std::min(ticks, quotient(maxEITOfOneFrame * maxVirtFrmHeight, virtFrmHeight));
    InitExposureModeRanges();
}

void Limits::SetShutterLimit(u32 microseconds) {
    shutterLimitUs = microseconds;
    HostsLimitSet();
}

void Limits::Adopt(eContextSwitchConfiguration context, const sEITParams& params,
                   const sEITParams* inUse) {
    virtFrmWidth = params.uVirtFrmWidth;
    virtFrmHeight = params.uVirtFrmHeight;
    maxVirtFrmHeight = params.uMaxVirtFrmHeight;
    virtFrmOffsetX = params.uVirtFrmOffsetX;
    virtFrmOffsetY = params.uVirtFrmOffsetY;
    pixelClock = params.uPixelClock;
    minEIT = params.uMinEIT;
    uncappedAGC = params.uMaxAGC;
    maxAGC = std::min(params.uMaxAGC, params.uMaxHighAGC);
    maxHighAGC = params.uMaxHighAGC;
    // At a high frame rate, gain makes up for the time that the frames lack.
    const bool fast = context == CONTEXT_SWITCH_CONFIG_HIGH_FPS_BINNED ||
                      context == CONTEXT_SWITCH_CONFIG_HIGH_FPS;
    if (fast && inUse != nullptr)
        maxHighAGC =
            limit32(quotient(u64{inUse->uMaxVirtFrmHeight} * inUse->uMaxHighAGC, maxVirtFrmHeight));
    gainFactor = gainFactorConfig = params.uGainFactor;

    maxFrameTicks = limit32(TicksOfLines(maxVirtFrmHeight));
    maxEITOfOneFrame = WithinHosts(TicksOfLines(virtFrmHeight) + minEIT);
    maxITimeAtMaxFrame = WithinHosts(TicksOfLines(maxVirtFrmHeight) + minEIT);
    SetFlickerFreq(flickerFreq);
    convNormLines = u32(quotient(pixelClock, TicksOfLines(30))) + 1;
    contextSwitchConfigCurr = context;
    paramsChanged = rangesDirty = true;
}

} // namespace aaa::exposure
