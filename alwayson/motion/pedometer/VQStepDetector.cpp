/*
 * Filters the chosen axis sample by sample and turns its swings into steps. For each pass detect
 * takes over the gait's band and frequency, then feeds examine, which checks a finished swing for
 * size and timing before countStep moves the walk from candidates to counted steps. The walk's
 * state, the extremes and the times outlast a pass, so a swing may span two of them; fSteps and
 * fTimeOfSteps start anew. The gait analysis must have found a band first.
 */
#include "alwayson/motion/pedometer/VQStepDetector.h"

#include <numeric>
#include <utility>

void VQStepDetector::abandonWalk() {
    fWalkState = idle;
    fCandidates = 0;
    fEarly = fLateness = 0;
    fAmplitudeThreshold = base_threshold; // who has run may walk now
}

void VQStepDetector::reset() {
    abandonWalk();
    // With no band remembered, the next followBand sees a change and clears the frequencies and
    // extremes too.
    fBand.reset();
}

/// A sinc under a Hamming window, cut one hertz above the cadence that it is meant for.
void VQStepDetector::chooseFilter(float key) {
    fKey = key;
    const float cut = 2 * vq::pi * (key + 1) / 50;
    for (std::size_t i = 0; i < fCoefficients.size(); ++i) {
        // With an even number of taps the offset runs from 31.5 to 0.5 and never reaches zero. The
        // other half mirrors this one and isn't stored.
        const float place = static_cast<float>(i), offset = (taps - 1) / 2.f - place;
        fCoefficients[i] = std::sin(cut * offset) / offset *
                           (0.54f - 0.46f * std::cos(2 * vq::pi * place / (taps - 1)));
    }
    // Doubled for the mirrored half, so that a constant signal passes unchanged and can be
    // compared with the plain mean.
    const float gain = 2 * std::accumulate(fCoefficients.begin(), fCoefficients.end(), 0.f);
    for (float& coefficient : fCoefficients)
        coefficient /= gain;
}

void VQStepDetector::followBand() {
    if (std::exchange(fBand, fGait.band()) != fGait.band()) {
        fFrequencies.clear();
        fAmplitudeThreshold = fAgrees ? 0.1f : base_threshold;
        // The extremes of the former axis say nothing about the new one.
        fLow = fHigh = 0;
    }
    fStepPeriod = 1 / fGait.step().frequency;
    fFrequencies.push(fGait.step().frequency);
    // The filter changes only when the mean is half a hertz away from its key: with key 2, a mean
    // of 2.7 Hz selects 2.5 and so a cut at 3.5 Hz.
    if (const float usual = fFrequencies.mean(); std::fabs(usual - fKey) >= 0.5f)
        chooseFilter(std::clamp(std::floor(2 * usual) / 2, 2.f, 4.f));
    const float slowest = std::max(fStepPeriod, 1 / std::max(fGait.fMinFrequency, 0.8f));
    fPatience = fOptions.onTreadmill ? 10 : std::min(3.5f * slowest, isSlowAndSure() ? 4.5f : 3);
}

unsigned VQStepDetector::detect(const VQWindowSet& samples, std::size_t count, std::uint32_t period,
                                const VQGaitAnalysis::Options& options) {
    fOptions = options;
    // Must precede followBand, whose threshold and patience depend on it.
    fAgrees = fGait.historiesAgree();
    followBand();
    fSteps = 0;
    fTimeOfSteps = 0;

    std::array<float, VQWindowSet::capacity> signal;
    for (std::size_t i = 0; i < signal.size(); ++i)
        signal[i] = samples[i][*fBand];
    for (std::size_t back = count; back-- > 0;) {
        // The window ends at the sample that is `back` places from the newest, so the oldest one
        // reaches 63 samples beyond `count`.
        const float* const window = &signal[signal.size() - back - taps];
        float value = 0, sum = 0;
        for (std::size_t i = 0; i < taps / 2; ++i) {
            const float pair = window[i] + window[taps - 1 - i];
            value = vq::mad(fCoefficients[i], pair, value);
            sum += pair;
        }
        fNow = vq::age(samples.time, (back + taps / 2) * period); // the filter's delay
        examine(value, sum / taps);
    }
    return fSteps;
}

void VQStepDetector::examine(float value, float mean) {
    constexpr float hysteresis = 0.05f; // g; noise around the mean mustn't count as a swing
    float elapsed = vq::seconds_in(vq::age(fNow, fStepStart));
    if (elapsed > fPatience) abandonWalk();
    const float level = value - mean;
    // A swing is complete once the level has been above the hysteresis and then falls below its
    // negative; the extremes in between give its height.
    fLow = std::min(fLow, level), fHigh = std::max(fHigh, level);
    if (level > hysteresis) fRising = true;
    if (!fRising || level > -hysteresis) return;

    fRising = false;
    const float swing = std::exchange(fHigh, level) - std::exchange(fLow, level);
    if (!isAccepted(swing, vq::age(fNow, std::exchange(fLastExtreme, fNow)))) {
        // A walk survives one bad swing as confirmed; a second in a row ends it.
        if (fWalkState == walking)
            fWalkState = confirmed;
        else
            abandonWalk();
        return;
    }
    // Set even if the swing then proves too early, which is why isInTime keeps the merged time in
    // fEarly.
    fStepStart = fNow;
    if (fOptions.onTreadmill || fCandidates == 0 || isInTime(elapsed, swing)) countStep(elapsed);
}

bool VQStepDetector::isAccepted(float swing, std::uint64_t interval) {
    constexpr std::uint64_t shortest = 200'000; // a run has up to four steps a second
    const std::uint64_t longest = fOptions.onTreadmill ? 4'000'000
                                  : isSlowAndSure()    ? 4'500'000
                                                       : 2'500'000;
    if (interval <= shortest || interval >= longest || swing <= fAmplitudeThreshold) return false;
    // Outside a session the threshold follows the swings: from 0.15, a swing of 1 g moves it to
    // 0.12 + 0.05 = 0.17.
    if (!fOptions.inSession)
        fAmplitudeThreshold =
            0.8f * fAmplitudeThreshold + 0.2f * std::max(swing / 4, base_threshold);
    return true;
}

/// A swing that comes too early becomes part of the next one.
bool VQStepDetector::isInTime(float& elapsed, float swing) {
    elapsed += std::exchange(fEarly, 0);
    const float periods = elapsed / fStepPeriod;
    // With a period of 0.5 s, a swing after 0.3 s is held back; another 0.25 s later makes 0.55 s,
    // or 1.1 periods, and passes.
    if (periods < 0.8f) {
        fEarly = elapsed;
        return false;
    }
    if (periods > 2.4f && (periods > 3 || swing < 0.45f)) {
        // The caller comes here only with candidates left, so the decrement can't wrap.
        fWalkState = --fCandidates == 0 ? idle : std::min(fWalkState, confirmed);
        return false;
    }
    // The period is known only to a bin, so a little lateness is none.
    fLateness = periods > 1.2f ? fLateness + periods - 1 : 0;
    return true;
}

void VQStepDetector::countStep(float elapsed) {
    // The swing that confirms a walk is the third on a treadmill, the fifth in a session and
    // otherwise the seventh.
    const unsigned confirming = (fOptions.onTreadmill ? 4 : fOptions.inSession ? 6 : 8) - 1;
    if (fGait.fMode == fGait.no_gait && fOptions.inSession && fGait.showsStrides())
        fGait.fMode = fGait.walking;
    // Those of a confirmed walk have been counted.
    if (fGait.fMode == fGait.no_gait && fWalkState >= confirmed) fCandidates = 0;
    if (fCandidates == 0) fWalkStart = fNow;
    if (fGait.fMode == fGait.no_gait) {
        // The spectrum lags: these may yet turn out to be a walk's first steps.
        fCandidates = std::min(fCandidates + 1, confirming - 1);
        fWalkState = collecting;
        return;
    }
    if (fWalkState >= confirmed) {
        fSteps += stepsIn(elapsed);
        fCandidates = confirming;
        fWalkState = walking;
    } else if (++fCandidates == confirming) {
        // The candidates are counted all at once, as none of them has been so far.
        fSteps += fCandidates * (fGait.fHalfFactor >= 1 ? 2 : 1);
        fWalkState = confirmed;
    } else {
        fWalkState = collecting;
        return;
    }
    // Taking the later time leaves out the pause before a new walk.
    fTimeOfSteps += vq::age(fNow, std::max(fLastCounted, fWalkStart));
    fLastCounted = fNow;
    fStepAmplitudes.push(std::sqrt(std::sqrt(fAmplitudeThreshold)));
}

/// Two where a swing has been missed, and twice that where each swing is a stride.
unsigned VQStepDetector::stepsIn(float elapsed) {
    const float periods = elapsed / fStepPeriod;
    const bool has_skipped =
        fGait.fBandPeak.prominence >= 0.55f && periods > 1.5f &&
        (periods <= 2.5f || (periods < 3.5f && fGait.hasPeakNear(1 / elapsed)));
    // Three swings of 1.3 periods each add up to a lateness of 0.9: one swing was missed.
    const bool has_missed = has_skipped || (fLateness >= 0.8f && fLateness < 1.2f);
    if (has_missed) fLateness = 0;
    const bool is_stride = fGait.fHalfFactor >= 0.3f &&
                           vq::seconds_in(vq::age(fNow, fLastCounted)) >= 0.65f * fStepPeriod &&
                           fGait.step().frequency <= 1.15f * fGait.fMinFrequency;
    return (has_missed ? 2 : 1) * (is_stride ? 2 : 1);
}
