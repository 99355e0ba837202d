/*
 * Steers the spread of HDR exposures by the share of pixels that the tone curve lifts to its top
 * levels. BuildEndHist fills the features, and Process then has one of two searches turn them into
 * a smoothed score and a signed count of frames. When the count reaches upCount or -downCount, the
 * ratio or the bias takes a small step and the count starts again. A forced value skips the
 * scoring and makes the search forget its score.
 */
#include "camera/drivers/Algorithm/3A/exposure/CAEHdrExposureRatio.h"

using namespace aaa;
using namespace aaa::exposure;

void CAEHdrExposureRatio::Initialize() {
    // Ratio and bias are at least 1, so no output is zero and the first one counts as changed.
    // Settings made through properties stay.
    lastOutput = 0;
    resetScore = firstFrame = true;
}

void CAEHdrExposureRatio::BuildEndHist(const sRGBHistStats& histograms, const ToneCurve& curve) {
    const auto lastInputBelow = [&](u32 level, int input) {
        // Curve values run to 65535 and levels to 255; multiplying across compares them without
        // losing precision. For level 254 the walk passes inputs with a curve value of 65278 or
        // more and stops at the first below, or at 0.
        while (input > 0 && u32{curve[input]} * 255 >= level * 65535)
            --input;
        return input;
    };
    constexpr int bins = 256;
    const int top = lastInputBelow(scoring.topLevel, bins);
    const int below = lastInputBelow(scoring.topLevel - 1, top);
    // Under a curve that never gets to the top level, the last bin stands for it.
    const int topStart = std::min(top, bins - 1), belowEnd = top - 1;
    for (int colour = 0; colour < 3; ++colour) {
        const auto sum = [&](int from, int to) {
            float count = 0;
            for (int bin = from; bin < to; ++bin)
                count += float(histograms.bins[colour][bin]);
            return count;
        };
        // Even slots hold the band and odd slots the top, in the order of scoring.coef. If the
        // band is empty the loop doesn't run and the sum is 0.
        features[2 * colour] = sum(below, belowEnd);
        features[2 * colour + 1] = sum(topStart, bins);
    }
}

void CAEHdrExposureRatio::calcDirectionCounter(const sMetaData& meta) {
    float score = 0;
    // Dividing by both sides of the histogram makes the count a share of the picture, and the
    // fourth root lifts small shares: 0.0001 becomes 0.1. Callers must have ruled out a side of
    // zero.
    for (std::size_t i = 0; i < std::size(features); ++i)
        score +=
            scoring.coef[i] * power(features[i] / meta.rgbHistWidth / meta.rgbHistHeight, 0.25f);
    score += scoring.constant;
    // After a reset the new score stands alone. Otherwise, with iirCoef at 0.5, a score of 0.4
    // after 0.2 gives 0.3.
    smoothedScore = std::exchange(resetScore, false)
                        ? score
                        : score * (1 - scoring.iirCoef) + scoring.iirCoef * smoothedScore;
    // The gap between the factors stops the count from flipping near the threshold. With 0.36, 1.1
    // and 1.2, scores from about 0.396 count up, those to 0.3 count down, and those between leave
    // the count alone.
    if (smoothedScore >= scoring.scoreThreshold * scoring.upFactor)
        dirCounter = std::min<int>(dirCounter + 1, upCount);
    else if (smoothedScore <= scoring.scoreThreshold / scoring.downFactor)
        dirCounter = std::max(dirCounter - 1, -downCount);
}

/// A frame that is processed again keeps its own value.
bool CAEHdrExposureRatio::IsForced(const sMetaData& meta) const {
    constexpr u8 reprocessed = 5;
    return forced && meta.format.path != reprocessed;
}

void CAEHdrExposureRatio::ForgetScore() {
    smoothedScore = 0;
    dirCounter = 0;
    // Scores from before a forced value mustn't weigh on the next one, which is therefore taken
    // unsmoothed.
    resetScore = true;
}

void CAEHdrExposureRatio::StepRatio(const sMetaData& meta, bool mayRise) {
    // Dim scenes can't spare the light for a short exposure.
    const float light = float(std::clamp<int>(meta.ae.luxLevel, 500, 1000) - 500);
    // The ceiling grows with the light level from minRatio at 500 to maxRatio at 1000. For a range
    // of 1 to 8, level 750 gives 4.5.
    const float most = minRatio + light * (maxRatio - minRatio) / 500;
    const bool mayFall = meta.hdrRatioDecreaseAllowed || meta.hdrRatioDecreaseAllowed2;
    // A rise is 2 percent and a fall 1 percent. A ratio above the ceiling comes down without
    // permission or count, but still in small steps, so the exposure doesn't jump.
    if (mayRise && ratio < most && dirCounter >= upCount)
        ratio = std::min(most, ratio * 1.02f);
    else if (ratio > most || (mayFall && dirCounter <= -downCount && ratio > minRatio))
        ratio = std::max(minRatio, ratio * 0.99f);
    else
        return;
    dirCounter = 0;
}

bool CAEHdrExposureRatio::searchOptExposureRatio(const sMetaData& meta) {
    const float applied = std::clamp(float(meta.ae.hdrRatio) / unity, minRatio, maxRatio);
    if (firstFrame) ratio = applied;
    // Two rises beyond what exposure applied count as ahead: for 2 that is above about 2.08. The
    // ratio then waits, and Process reports a change so that the value is sent again.
    const bool ahead = ratio > applied * 1.02f * 1.02f;
    // Equal limits leave nothing to search, and they win over a forced value.
    if (minRatio == maxRatio || IsForced(meta)) {
        ratio = minRatio == maxRatio ? maxRatio : forcedValue;
        ForgetScore();
    } else if (!disabled && meta.rgbHistWidth != 0 && meta.rgbHistHeight != 0) {
        calcDirectionCounter(meta);
        StepRatio(meta, !ahead);
    }
    return ahead;
}

void CAEHdrExposureRatio::searchOptAEBais(const sMetaData& meta) {
    constexpr float minBias = 1, maxBias = 4;
    scoring = biasScoring;
    if (firstFrame) aeBias = std::clamp(float(meta.ae.ev0Ratio) / unity, minBias, maxBias);
    if (IsForced(meta)) {
        aeBias = forcedValue;
        return ForgetScore();
    }
    if (disabled || meta.rgbHistWidth == 0 || meta.rgbHistHeight == 0) return;
    calcDirectionCounter(meta);
    const bool rises = dirCounter >= upCount && aeBias < maxBias;
    if (!rises && !(dirCounter <= -downCount && aeBias > minBias)) return;
    // Rounding keeps the bias on a grid of eighths: from 2 the step goes from 8 to 9, which gives
    // about 2.18.
    const float step = std::round(logarithm2(aeBias) * 8) + (rises ? 1 : -1); // eighths of a stop
    aeBias = std::clamp(exponential2(step / 8), minBias, maxBias);
    dirCounter = 0;
}

void CAEHdrExposureRatio::Process(const sMetaData& meta, sAEHDRExposureOutputMeta& out) {
    const auto fixed = [](float value) { return saturate<u16>(value * unity); };
    out.changed = false;
    // A forced value goes out even while the search is disabled.
    out.hold = disabled && !forced;
    if (mode == HDR_ADJUST_AE_BIAS) searchOptAEBais(meta);
    if (mode == HDR_ADJUST_EXPOSURE_RATIO) out.changed = searchOptExposureRatio(meta);
    if (mode == HDR_ADJUST_AE_BIAS || mode == HDR_ADJUST_EXPOSURE_RATIO) {
        out.mode = HDRexposureAdjustmentMode(mode);
        out.value = fixed(mode == HDR_ADJUST_AE_BIAS ? aeBias : ratio);
        out.changed |= out.value != lastOutput;
        if (!out.hold) lastOutput = out.value; // exposure doesn't hear of the others
    }
    out.iirCoef = fixed(scoring.iirCoef);
    out.smoothedScore = fixed(smoothedScore);
    out.scoreThreshold = fixed(scoring.scoreThreshold);
    // Both flags are cleared last, since hold and the searches read them above.
    firstFrame = forced = false;
}

bool CAEHdrExposureRatio::PropertyWrite(u32 id, u32 value) {
    const float real = float(value) / unity;
    switch (id) {
    case AE_HDR_PROPERTY_DISABLE:
    case AE_HDR_PROPERTY_ENABLE:
        disabled = id == AE_HDR_PROPERTY_DISABLE;
        return true;
    case AE_HDR_PROPERTY_FORCE_UNITY:
    case AE_HDR_PROPERTY_FORCE:
        forced = true;
        forcedValue = id == AE_HDR_PROPERTY_FORCE ? std::clamp(real, 1.0f, 7.5f) : 1;
        return true;
    case AE_HDR_PROPERTY_UP_COUNT:
        upCount = s16(value);
        return true;
    case AE_HDR_PROPERTY_DOWN_COUNT:
        downCount = s16(value);
        return true;
    case AE_HDR_PROPERTY_MIN_RATIO:
        // The two limits are clamped against each other, so minRatio can't pass maxRatio whichever
        // is written first.
        minRatio = std::clamp(real, 1.0f, maxRatio);
        return true;
    case AE_HDR_PROPERTY_MAX_RATIO:
        maxRatio = std::clamp(real, minRatio, 8.0f);
        return true;
    case AE_HDR_PROPERTY_IIR_COEF:
        scoring.iirCoef = std::min(real, 1.0f);
        return true;
    case AE_HDR_PROPERTY_THRESHOLD:
        scoring.scoreThreshold = std::min(real, 1.0f);
        return true;
    case AE_HDR_PROPERTY_MODE:
        mode = value;
        return true;
    }
    AE_ERROR("%s:PropertyWrite %d not handled!\n", NameGet(), id);
    return false;
}

bool CAEHdrExposureRatio::PropertyRead(u32 id, u32& value) const {
    AE_REQUIRE(id == AE_HDR_PROPERTY_RATIO);
    value = u32(ratio * unity);
    return true;
}
