#pragma once
// The brightness that the scene is to get, and how fast exposure goes there.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

namespace aaa::exposure {

struct Target {
    u32 inputTargetBrightness = 200;   ///< the one in use, which may be a face's
    u32 restingTargetBrightness = 200; ///< without faces: the host's, or that of binning
    u32 savedTargetBrightness = 200;   ///< the host's
    u32 targetSceneBrightness = 200;   ///< with lux and bias
    bool luxTargetEnable = false;

    u32 exposureBias = unity;
    u32 exposureBiasTarget = unity;
    /// While exposure is held: the bias that it was found with, and the new one over that.
    u32 exposureBiasRef = unity, exposureBiasRatio = unity;
    u32 exposureBiasId = 0xdeadbeef;

    u32 stableRangeGoIn = 8, stableRangeGoOut = 8;
    struct Speeds {
        u8 down = 255, up = 255; ///< from a long exposure to a short one, and back
    } gainConvSpeed, savedConvSpeed;

    void Rest(u32 target) { inputTargetBrightness = restingTargetBrightness = target; }
    void SetByHost(u32 target) { Rest(savedTargetBrightness = target); }
    void SetBias(u16 bias, u32 id, bool relative);
    /// With lux and bias, and 8 fraction bits. Unless exposure is held, a new bias now counts.
    u64 Biased(u32 lux, bool hold);
    bool InRange(u32 brightness, bool wasStable) const;
    /// The ratio that would meet the target in one step.
    u32 FullGain(u32 brightness) const;
    /// The part of it that a frame takes. With a `pace`, large errors go faster and small ones
    /// slower; it is 1 at 30 frames a second. 0: by the speed alone.
    u32 CalculateTargetGain(u32 brightness, float pace) const;
};

/// In bright light the sensor gets less than the target, and tone mapping makes up for it.
struct EVMinus {
    bool evMinusEnable = false, evMinusConverging = false;
    u16 evMinusMin = 2083, evMinusMax = 7692; ///< µs of EIT, between which it fades out
    u32 evMinusRatio = 362;

    /// Moves `ratio` a step towards what the EIT calls for, and answers the EIT reduced by it.
    u64 EVMinuAdjustment(u64 eit, u32 pixelClock, u32& ratio, bool immediate);
};

} // namespace aaa::exposure
