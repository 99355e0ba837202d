/*
 * Turns the wanted brightness into the gain that one frame takes towards it, with 256 standing for
 * 1. Biased() only returns the target scaled by lux and bias; targetSceneBrightness, which the
 * range check and both gains compare with, has to be set before they are called. EVMinus keeps no
 * ratio of its own: the caller hands in the last one and gets it back moved.
 */
#include "camera/drivers/Algorithm/3A/exposure/Target.h"

namespace aaa::exposure {

void Target::SetBias(u16 bias, u32 id, bool relative) {
    exposureBiasTarget = bias;
    // A relative bias leaves the reference alone, for Biased() to replace once exposure isn't
    // held: 512 over 256 gives 512.
    exposureBiasRatio = relative ? u32(gain_for(bias, std::max(exposureBiasRef, 1u))) : unity;
    if (!relative) exposureBiasRef = bias;
    exposureBiasId = id;
}

u64 Target::Biased(u32 lux, bool hold) {
    static constexpr CurvePoint scaleByLux[] = {
        {20, 161}, {80, 222}, {160, 256}, {320, 296}, {2600, 442}};
    u64 target = inputTargetBrightness;
    if (luxTargetEnable) target = target * interpolate(scaleByLux, u16(lux)) >> 8;
    if (hold) return target * exposureBiasRef;
    if (std::exchange(exposureBiasRatio, unity) != unity) exposureBiasRef = exposureBiasTarget;
    return target * exposureBiasTarget;
}

bool Target::InRange(u32 brightness, bool wasStable) const {
    const u64 target = targetSceneBrightness;
    // At a target of 200 and a margin of 8, ratios from 245 to 266 pass, so brightness from 192 to
    // 208.
    const u64 margin = std::max(stableRangeGoIn, wasStable ? stableRangeGoOut / 2 : 0);
    const u64 ratio = gain_for(brightness, target);
    return ratio >= gain_for(target - std::min(margin, target), target) &&
           ratio <= gain_for(target + margin, target);
}

u32 Target::FullGain(u32 brightness) const {
    return limit32(gain_for(targetSceneBrightness, std::max(brightness, 5u)));
}

u32 Target::CalculateTargetGain(u32 brightness, float pace) const {
    const u32 full = FullGain(brightness);
    const bool up = full >= unity;
    const float error = up ? float(full) / unity : unity / float(std::max(full, 1u));
    const float far = error - 1.2f, urgency = far > 0 ? std::min(far * far + 1, 4.0f) : 0.5f;
    const float speed = up ? gainConvSpeed.up : gainConvSpeed.down;
    const float part = std::min((pace != 0 ? pace * urgency * speed : speed) / 256, 1.0f);
    float step = error * part + (1 - part);
    // Up to 4 the step stays as it is; beyond that a root slows it, so 7 becomes 5.
    if (step > 3) step = std::min(step - 3, std::sqrt(step - 3)) + 3;

    const float gain = up ? step : 1 / step;
    const u32 fixed = saturate<u32>(gain * unity);
    // A step that rounding would swallow is made a little larger.
    if (fixed < unity - 1 || fixed > unity + 1 || gain == 1) return fixed;
    // Bounded by the full gain, so the enlarged step can't overshoot the target.
    return gain > 1 ? std::min(fixed + 2, full) : std::max(fixed - 2, full);
}

u64 EVMinus::EVMinuAdjustment(u64 eit, u32 pixelClock, u32& ratio, bool immediate) {
    if (!evMinusEnable) {
        evMinusConverging = false;
        ratio = unity;
        return eit;
    }
    constexpr u32 most = 6 * unity - 1; // the statistics can't make up for more
    const s32 full = s32(std::min(evMinusRatio, most));
    const CurvePoint fade[] = {{evMinusMin, full}, {evMinusMax, unity}};
    const s32 time = s32(std::min<u64>(quotient(eit * 1'000'000, pixelClock), evMinusMax));
    const s32 missing = interpolate(fade, time) - s32(ratio);
    // With the default ratio of 362 a step is 3, so going there from 256 takes 36 calls.
    const s32 step = immediate ? std::abs(missing) : std::max((full - s32(unity)) >> 5, 3);
    evMinusConverging = std::abs(missing) > step;
    ratio += std::clamp(missing, -step, step);
    return gain_for(eit, ratio);
}

} // namespace aaa::exposure
