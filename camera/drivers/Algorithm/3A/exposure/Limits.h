#pragma once
// The sensor's timing, the limits of time and gain, and the ranges of EITs that follow from them.
// Times are in ticks of the pixel clock, frame heights in lines.

#include "camera/drivers/Algorithm/3A/exposure/Bands.h"

namespace aaa::exposure {

/// Where the limit solver turns from one way of adding exposure to the next.
struct EITModeRanges {
    u64 maxShutterEIT;           ///< with less than a band
    u64 shutterLimitEIT;         ///< within the host's limit of the time
    u64 gainCapInIntegrationEIT; ///< the longest time at the gain allowed while time can grow
    u64 minAGIntegrationEIT;     ///< the longest time at the least gain
    u64 maxFlickerEIT;           ///< the bands of a nominal frame at the least gain
    u64 maxAGCEIT;               ///< the same at the gain allowed at the nominal rate
    u64 maxFrameEIT;             ///< the bands of the longest frame at that gain
    u64 maxHighAGCEIT;           ///< the same at the highest
};

struct Limits : Part {
    explicit Limits(const CObject& core) : Part(core) { InitExposureModeRanges(); }

    // --- timing ---
    u32 pixelClock = 46'700'000;
    u32 virtFrmWidth = 2348, virtFrmHeight = 1632, maxVirtFrmHeight = 1632;
    u32 virtFrmOffsetX = 4, virtFrmOffsetY = 3;
    u32 sensorBlanking0 = 0; ///< lines that a frame needs beside its exposure
    u32 sensorBlanking1 = 0; ///< and beside its read-out
    u32 flickerFreq = 60 << 16;
    u64 unitFlickerEIT = 389'167; ///< one band
    u32 convNormLines = 1;        ///< a line more than a frame at 30 a second

    // --- gains ---
    u32 maxAGC = 1920, maxHighAGC = 4096; ///< at the nominal frame rate, and at any
    u32 uncappedAGC = 1920;               ///< maxAGC, were it not for the host's cap
    u32 minAG = unity;
    u32 maxGainCapInIntegration = 0; ///< 0: none
    u32 blankGainCap = 0;            ///< takes the place of maxHighAGC for one long exposure
    u32 maxDG = unity, maxDGForEIT = unity;
    u32 shutterGainScale = unity;
    u16 gainFactor = unity; ///< below 1 where binning collects more light
    u16 gainFactorConfig = unity;

    // --- times ---
    u64 minEIT = 157;
    u64 maxEITOfOneFrame = 3'832'093, maxITimeAtMaxFrame = 3'832'093;
    u32 maxFrameTicks = 3'831'936;
    u32 maxIntegrationTimeUs = ~0u;   ///< the host's or the camera's own; ~0: none
    u32 minEITwGainCapInMicroSec = 0; ///< below it minAG doesn't hold
    u32 shutterLimitUs = 0;
    u64 shutterLimit = 0, shutterLimitBanded = 0;

    // --- what InitExposureModeRanges makes of them ---
    EITModeRanges eitModeRanges = {};
    u64 minEITwGainCap = 0, maxFlickerConstrainedITime = 0, maxEIT = 0;

    eContextSwitchConfiguration contextSwitchConfigCurr = CONTEXT_SWITCH_CONFIG_NORMAL;
    bool paramsChanged = false; ///< the next iteration runs even in a stable scene
    bool rangesDirty = false;   ///< the EIT at which SIFR turns off is out of date

    u64 Ticks(u64 microseconds) const { return pixelClock * microseconds / 1'000'000; }
    u32 RoundedTicks(u64 microseconds) const {
        return limit32(rounded_quotient(pixelClock * microseconds, 1'000'000));
    }
    u32 Microseconds(u64 ticks) const {
        return limit32(rounded_quotient(ticks * 1'000'000, pixelClock));
    }
    u64 Lines(u64 ticks) const { return quotient(ticks, virtFrmWidth); }
    u64 LinesRoundedUp(u64 ticks) const { return Lines(ticks + virtFrmWidth - 1); }
    /// A time, unless the host allows only a shorter one.
    u64 WithinHosts(u64 ticks) const {
        return maxIntegrationTimeUs != ~0u ? std::min(ticks, Ticks(maxIntegrationTimeUs)) : ticks;
    }
    u64 TicksOfLines(u64 lines) const { return lines * virtFrmWidth; }
    Bands FlickerBands() const { return {pixelClock, flickerFreq}; }
    /// The mains frequency whose band is four lines: with it, flicker doesn't count.
    u32 HighestFlickerFreq() const {
        return limit32(rounded_quotient(u64{pixelClock} << 15, TicksOfLines(4)));
    }
    /// A cap below minAG wins: a burst may bring its own.
    u32 LeastGain() const { return std::min(minAG, maxHighAGC); }
    u32 GainCap() const { return blankGainCap != 0 ? blankGainCap : maxHighAGC; }
    /// Within what time and both gains can reach.
    u64 Limited(u64 eit) const;

    void InitExposureModeRanges();
    /// The host has set one, which is to hold in a steady scene, too.
    void HostsLimitSet() {
        InitExposureModeRanges();
        paramsChanged = rangesDirty = true;
    }
    /// The whole bands of a time that has any. It may grow by two thousandths for another one.
    u64 GetEITWithFlickerConstrained(u64 time, u64 band) const;
    void SetFlickerFreq(u32 frequency);
    void CheckFlickerFreq() const;
    /// Derives the limits of time from the frame's size.
    void Configure();
    void LimitIntegrationTime(u64 ticks);
    void SetShutterLimit(u32 microseconds);
    /// Takes a configuration's limits. `inUse` is null when there is none.
    void Adopt(eContextSwitchConfiguration context, const sEITParams& params,
               const sEITParams* inUse);
};

} // namespace aaa::exposure
