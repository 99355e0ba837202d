/*
 * Judges sample by sample whether one axis swings near its stops. UpdateAndCheck filters target,
 * error and position, sums the energies of the first two, then acts by esState: a hold only tests
 * for too much motion, a check also counts crossings of the limits and judges them. Energies,
 * counts and the last level carry over from call to call, while the state itself is only read
 * here.
 */
#include "camera/drivers/OIS/OscillationFilter.h"

#include <algorithm>

namespace {

float filtered(float x, sBiquadFilter& filter, const sBiquadCoeff& by) {
    // Copies the coefficients alone; the filter's past stays, so settings can change while it
    // runs.
    static_cast<sBiquadCoeff&>(filter) = by;
    return CalculateBiquadFilter(x, &filter);
}

} // namespace

OscillationFilter::Code OscillationFilter::UpdateAndCheck(int target, int error, int position,
                                                          const sLCOisEsDetection& params,
                                                          int upper, int lower, bool withBuffer) {
    const float moved = filtered(static_cast<float>(target) / 256, target_, params.esHighPass);
    const float missed = filtered(static_cast<float>(error) / 256, error_, params.esHighPass);
    targetEnergy_ += moved * moved;
    errorEnergy_ += missed * missed;
    // Not divided by 256, because the limits in Count have the same 8 fraction bits.
    const float level = filtered(static_cast<float>(position), position_, params.esLowPass);

    Code code = quiet;
    if (params.esState == sLCOisEsDetection::hold) {
        if (ClearIfTooLarge(params.esHoldLength, params)) code = tooMuchMotion;
    } else if (params.esState == sLCOisEsDetection::checking ||
               params.esState == sLCOisEsDetection::checkingGrown) {
        if (ClearIfTooLarge(params.esSectionLength, params)) {
            code = tooMuchMotion;
        } else {
            Count(level, upper, lower, params.esBandWidth, withBuffer);
            code = Judge(params, withBuffer);
        }
    }
    // Kept in every state, so that the first sample of a check has a predecessor to cross from.
    lastLevel_ = level;
    return code;
}

bool OscillationFilter::ClearIfTooLarge(std::uint32_t samples, const sLCOisEsDetection& params) {
    // The settings are per sample: with the defaults, a section of 600 at 2000 allows the target
    // 1,200,000 µm².
    const auto most = [&](std::uint32_t each) {
        return static_cast<float>(samples) * static_cast<float>(each);
    };
    const bool isTooLarge = targetEnergy_ > most(params.esTargetEnergyMax) ||
                            errorEnergy_ > most(params.esErrorEnergyMax);
    if (isTooLarge) targetEnergy_ = errorEnergy_ = 0;
    return isTooLarge;
}

void OscillationFilter::Count(float level, int upper, int lower, int width, bool withBuffer) {
    // Counts the crossing, not the stay: a lens that remains beyond the limit adds one.
    const auto rose_above = [&](int limit) {
        return level > static_cast<float>(limit) && !(lastLevel_ > static_cast<float>(limit));
    };
    const auto fell_below = [&](int limit) {
        return level < static_cast<float>(limit) && !(lastLevel_ < static_cast<float>(limit));
    };
    counts_.aboveUpper += rose_above(upper);
    counts_.belowLower += fell_below(lower);
    if (!withBuffer) return;
    counts_.nearUpper += rose_above(upper - width);
    counts_.nearLower += fell_below(lower + width);
}

OscillationFilter::Code OscillationFilter::Judge(const sLCOisEsDetection& params, bool withBuffer) {
    const auto exceeds = [&](float energy, std::uint32_t times) {
        return errorEnergy_ > energy * static_cast<float>(times);
    };
    // By default the error needs more than 240 * 600 = 144,000 µm², however young the section is.
    if (!exceeds(static_cast<float>(params.esErrorEnergyMin), params.esSectionLength)) return quiet;
    const bool swings = exceeds(targetEnergy_, params.esLevelRatio);
    if (!withBuffer)
        return swings && std::max(counts_.aboveUpper, counts_.belowLower) >= params.esCountThreshold
                   ? swingsAtUpper
                   : quiet;

    Code code = quiet;
    // A reported count starts again from 0; if both sides are due, the lower one keeps its count
    // for a later sample.
    const auto take = [&](std::uint32_t& count, Code found) {
        if (code != quiet || count < params.esCountThreshold) return;
        code = found;
        count = 0;
    };
    if (exceeds(targetEnergy_, params.esBandRatio)) {
        take(counts_.nearUpper, nearUpper);
        take(counts_.nearLower, nearLower);
    }
    if (!swings) return code;
    return counts_.belowLower >= params.esCountThreshold   ? swingsAtLower
           : counts_.aboveUpper >= params.esCountThreshold ? swingsAtUpper
                                                           : code;
}
