/*
 * Keeps running scores for daylight, for a lamp that flickers and for a change of light, and
 * derives from the lamp score how much of a chroma histogram's past to keep. Each update takes the
 * slot at `curPtr` as the newest sample, reduces the ring to averages and deviations, and
 * multiplies what the tuning curves make of them, so one poor factor pulls a score down. Ring and
 * scores stay in the caller's metadata, where the histogram's weight finds the lamp score of the
 * last update.
 */
#include "camera/drivers/Algorithm/3A/white_balance/assists/CAWBAFEPhotometerAssist.h"

#include "camera/drivers/Algorithm/3A/white_balance/colour/curve.h"

using namespace awb;

namespace {

using Photometer = sPhotometerAWBMetadata;

/// Levels of light are the square roots of lux.
constexpr struct {
    std::array<float, 3> pastWeights = {0.5f, 0.25f, 0.25f}; ///< the newest first
    float dayScoreThreshold = 0.05f, lightScoreThreshold = 0.05f, lightChangeThreshold = 0.5f;
    float minLuxSqrt = 1, minIrRatio = 0.01f;
    float maxMixWeight = 0.95f;
    Curve irRatioDayTable = {{0.2f, 0}, {0.35f, 1}, {0.7f, 1}, {0.8f, 0.25f}};
    Curve freqConfDayTable = {{12, 1}, {20, 0.8f}, {32, 0.1f}, {40, 0}};
    Curve luxDayTable = {{5, 0}, {15, 0.05f}, {30, 0.8f}, {80, 1}};
    Curve irRatioLightTable = {{0.05f, 1}, {0.2f, 0.5f}, {0.3f, 0.5f}, {0.35f, 1}};
    Curve freqConfLightTable = {{20, 0}, {30, 0.2f}, {60, 0.5f}, {100, 1}};
    Curve irStdLightTable = {{0.01f, 1}, {0.1f, 0.5f}, {0.15f, 0.1f}, {0.2f, 0}};
    Curve luxStdLightTable = {{10, 1}, {16, 0.6f}, {25, 0.2f}, {32, 0.1f}};
    Curve luxRatioChangeTable = {{1, 0}, {2, 0.2f}, {3, 0.8f}, {4, 1}};
    Curve irRatioChangeTable = {{1, 0}, {5, 0.1f}, {10, 0.5f}, {15, 1}};
} photometerTuning;

constexpr struct {
    // A shift to larger x is borne twice as far as one to smaller x: the factor is 1 at 4 one way,
    // at 2 the other.
    Curve centroidShiftUpTable = {{1, 1.05f}, {2, 1}, {3, 0.95f}, {4, 0.9f}};
    Curve centroidShiftDownTable = {{2, 1.05f}, {4, 1}, {6, 0.95f}, {8, 0.9f}};
    Curve lightScoreMixTable = {{0.25f, 0.8f}, {0.6f, 0.9f}, {0.8f, 1}, {1, 1.1f}};
    Curve luxChangeMixTable = {{0.25f, 1}, {0.5f, 1}, {0.75f, 0.75f}, {1, 0.5f}};
} chromaHistTuning;

template <typename T>
float sample(const Photometer& it, const Photometer::Ring<T>& ring, std::size_t age) {
    // Adding `slots` first keeps the unsigned difference from wrapping: with `curPtr` at 1, age 3
    // is slot (1 + 8 - 3) % 8 = 6.
    return ring[(it.curPtr + it.slots - age) % it.slots];
}

// Needs `pastSize` of at least 1. Levels of 20, 10 and 10, newest first, give 15 now, a mean of
// 13.3 and a deviation of 4.7.
template <typename T>
Photometer::Reading reading_of(const Photometer& it, const Photometer::Ring<T>& ring) {
    double now = 0, sum = 0, squares = 0;
    for (std::size_t age = 0; age < it.pastSize; ++age) {
        const double value = sample(it, ring, age);
        if (age < photometerTuning.pastWeights.size())
            now += value * photometerTuning.pastWeights[age];
        sum += value;
        squares += value * value;
    }
    const double mean = sum / it.pastSize, variance = squares / it.pastSize - mean * mean;
    // With fewer than three samples the weights used add up to less than 1, so the plain mean
    // stands in.
    if (it.pastSize < photometerTuning.pastWeights.size()) now = mean;
    // Rounding can push the variance of equal samples just below zero, which has no real root.
    return {float(now), float(mean), variance > 0 ? std::sqrt(float(variance)) : 0};
}

// At least 1 whichever way the value moved; `least` bars a division by zero, so 0 against 3 with a
// least of 1 gives 3.
float larger_over_smaller(float a, float b, float least) {
    return std::max({a, b, least}) / std::max(std::min(a, b), least);
}

float change_score(const Photometer& it) {
    const auto ratio = [&](const auto& ring, float least) {
        return larger_over_smaller(sample(it, ring, 0), sample(it, ring, 1), least);
    };
    const auto& tuning = photometerTuning;
    return std::max(tuning.luxRatioChangeTable(ratio(it.luxSqrt, tuning.minLuxSqrt)),
                    tuning.irRatioChangeTable(ratio(it.irRatio, tuning.minIrRatio)));
}

} // namespace

void CAWBAFEPhotometerAssist::updatePhotometerDetectionOutput(Photometer& it) {
    const auto& tuning = photometerTuning;
    // Counts the new sample before the averages divide by `pastSize`.
    if (it.pastSize < it.slots) ++it.pastSize;
    if (it.pastSize == 2) {
        // The first sample came before exposure and the detector had settled.
        it.luxSqrt[0] = it.luxSqrt[1];
        it.freqConf[0] = it.freqConf[1];
    }
    it.photometerResults = {reading_of(it, it.irRatio), reading_of(it, it.freqConf),
                            reading_of(it, it.luxSqrt)};
    const auto& [infrared, flicker, light] = it.photometerResults;

    float day = tuning.irRatioDayTable(infrared.now), lamp = 0, change = 0;
    // The first sample after a restart is judged by infrared alone, as its flicker and light
    // aren't settled.
    if (it.pastSize > 1 || it.output.update)
        day *= tuning.freqConfDayTable(flicker.now) * tuning.luxDayTable(light.now);
    if (it.pastSize >= tuning.pastWeights.size()) {
        lamp = tuning.freqConfLightTable(flicker.now) * tuning.luxStdLightTable(light.deviation) *
               tuning.irRatioLightTable(infrared.now) * tuning.irStdLightTable(infrared.deviation);
        change = change_score(it);
    }

    const auto averaged = [&](float now, float before) {
        return it.output.update ? mix(before, now, 0.5f) : now;
    };
    // Halving alone would never quite reach 0: a day score of 0.08 with nothing new becomes 0.04,
    // which is under 0.05 and is cut to 0.
    const auto significant = [](float score, float threshold) {
        return score >= threshold ? score : 0;
    };
    it.dayS = significant(averaged(day, it.dayS), tuning.dayScoreThreshold);
    it.lightS = significant(averaged(lamp, it.lightS), tuning.lightScoreThreshold);
    // Not averaged, so a change shows at once. With steady infrared, a light ratio of 3 scores 0.8
    // and stays, while 2 scores 0.2 and becomes 0.
    it.lightChangeScore = significant(change, tuning.lightChangeThreshold);
    it.output.update = true;
    it.input.update = false;
    // Comes last, because the readings above take `curPtr` for the newest sample.
    it.curPtr = u8((it.curPtr + 1u) % it.slots);
}

float CAWBAFEPhotometerAssist::calcTemproalFilterForChromaHist(const Photometer& it,
                                                               const Histogram& chromaHist,
                                                               const Histogram& chromaHistCur,
                                                               const Mask& mask, u16 prevLux,
                                                               u16 lux, float wpX) {
    const auto& tuning = chromaHistTuning;
    const float luxChange = photometerTuning.luxRatioChangeTable(
        larger_over_smaller(lux, prevLux, photometerTuning.minLuxSqrt));
    // If the past has nothing under the mask, `wpX` stands in; if the current histogram has
    // nothing, the shift is 0.
    const Point kept = weighted_centroid(chromaHist, mask).point_or({wpX, 0});
    const float shift = weighted_centroid(chromaHistCur, mask).point_or(kept).x - kept.x;
    const float byShift =
        shift < 0 ? tuning.centroidShiftUpTable(-shift) : tuning.centroidShiftDownTable(shift);
    // The cap leaves the new histogram at least 5 percent. A fourfold change of light, a lamp
    // score of 1 and a shift of -2 give 0.5 * 1.1 * 1 = 0.55.
    return std::min(photometerTuning.maxMixWeight,
                    tuning.luxChangeMixTable(luxChange) *
                        (tuning.lightScoreMixTable(it.lightS) * byShift));
}
