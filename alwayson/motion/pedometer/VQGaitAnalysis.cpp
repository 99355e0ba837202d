/*
 * Works out from the peaks of shared spectra whether someone is on foot, how vigorously, and
 * whether the best axis shows steps or strides of two. A pass of analyse() sums up the wide and
 * the narrow combined spectrum, takes the strength from one of them, derives mode and frequency
 * limits from it, picks an axis within those limits, and then checks and classifies the result.
 * Later stages read members that earlier ones set, above all fUsesNarrow, which selects the
 * spectrum behind block(), so the order matters. Histories and the previous strength carry
 * evidence from pass to pass.
 */
#include "alwayson/motion/pedometer/VQGaitAnalysis.h"

#include <utility>

namespace {

// In hertz: a little more than a bin of the spectrum, and than two.
constexpr float one_bin = 0.1984127f, two_bins = 0.3968254f;
constexpr float slowest_gait = 0.4f;
/// Prominences, as tuned.
constexpr float noticeable = 0.5f, clear_peak = 0.55f, confident = 0.6f;

bool is_near(float a, float b, float tolerance = one_bin) { return std::fabs(a - b) <= tolerance; }

// The same, double or half: 1.0 and 2.3 match, since 2.0 is within 0.397 of 2.3.
bool is_harmonic(float a, float b) {
    return is_near(a, b, two_bins) || is_near(2 * a, b, two_bins) || is_near(a, 2 * b, two_bins);
}

/// Zeros when there is none.
template <typename Test>
VQPeak first_peak(const VQPeaks& list, Test test) {
    const auto found = std::ranges::find_if(
        list, [&](const VQPeak& peak) { return peak.value > 0 && test(peak); });
    return found == list.end() ? VQPeak{} : *found;
}

/// The peaks that are prominent and high enough, from the lowest frequency up.
VQPeaks by_frequency(const VQPeaks& list, float leastProminence, float leastValue = 0) {
    // Slots that stay unfilled are zeros, so callers can index past the last chosen peak and get a
    // frequency of 0.
    VQPeaks chosen{};
    const auto end = std::ranges::copy_if(list, chosen.begin(), [&](const VQPeak& peak) {
                         return peak.frequency >= slowest_gait && peak.value > leastValue &&
                                peak.prominence >= leastProminence;
                     }).out;
    VQ_sort(std::span(chosen.begin(), end), &VQPeak::frequency);
    return chosen;
}

float score_of(const VQPeak& peak) { return peak.value * (peak.prominence + 0.5f); }

} // namespace

void VQGaitAnalysis::reset() {
    fBand.reset();
    fMode = no_gait;
    fBandHistories = {};
}

bool VQGaitAnalysis::analyse(const Options& options) {
    fOptions = options;
    fPeaksA = summarise(fPeaks.at50.combined, 8, noticeable, fPeaksA.strength);
    fPeaksB = summarise(fPeaks.at25.combined, 2.4f, confident, fPeaksB.strength);
    // Frequencies above 14/3, about 4.67, are stored as 0, which historiesAgree() doesn't take for
    // a match.
    const auto plausible = [](float frequency) { return frequency > 14.f / 3 ? 0 : frequency; };
    fWidePartners.push(plausible(fPeaksA.partner.frequency));
    fNarrowPartners.push(plausible(fPeaksB.partner.frequency));
    // chooseStrength() sets fUsesNarrow, which chooseMode() needs through block(); windowTop()
    // then needs the limits from chooseMode().
    chooseMode(chooseStrength());
    if (!chooseBand(windowTop())) return false;

    const Summary own = summarise(block().axes[*fBand], 8, noticeable, 0);
    fBandPeak = own.fundamental, fBandPartner = own.partner;
    if (!options.onTreadmill && !options.inSession) checkGait();
    fHalfFactor = 0;
    fWindowClass = classifyWindow();
    // Updated after classifyWindow(), which compares the step with the previous pass's frequency.
    fLastFrequency = step().frequency;
    // Pushed last, so in the next pass the older of the two entries is from two passes before.
    fEarlierPeaks.push(fPeaks.at50);
    return true;
}

// --- how vigorous -----------------------------------------------------------------------------

VQGaitAnalysis::Summary VQGaitAnalysis::summarise(const VQPeaks& list, float limit,
                                                  float leastProminence, float before) const {
    Summary summary;
    summary.fundamental = first_peak(list, [&](const VQPeak& peak) {
        return peak.prominence > std::max(leastProminence, clear_peak) && peak.frequency < limit;
    });
    // For a fundamental of 2.0 that is 0.80 to 1.20. With no fundamental its frequency is 0 and
    // nothing qualifies.
    const auto is_half = [&](const VQPeak& peak) {
        return peak.frequency >= slowest_gait && peak.frequency < summary.fundamental.frequency &&
               is_near(peak.frequency, summary.fundamental.frequency / 2);
    };
    summary.partner = first_peak(list, is_half);

    int counted = 0;
    float last = 0;
    for (const VQPeak& peak : by_frequency(list, 0)) {
        if (counted == 4 || peak.value == 0 || peak.frequency >= limit ||
            peak.frequency - last < slowest_gait ||
            !(peak.prominence > noticeable || is_half(peak)))
            continue;
        summary.strength += std::sqrt(peak.value);
        last = peak.frequency;
        ++counted;
    }
    // A gait has harmonics, unless it is very slow.
    if (counted < 2 && summary.fundamental.frequency >= 1.5f) summary.strength = 0;
    // A rise counts at once, a fall by 30 percent a pass: from 4 to 2 gives 0.6 + 2.8 = 3.4.
    if (summary.strength < before) summary.strength = 0.3f * summary.strength + 0.7f * before;
    return summary;
}

/// A weak gait is told better by the finer spectrum.
float VQGaitAnalysis::chooseStrength() {
    const bool is_wide_sure =
        std::min(fPeaksA.fundamental.prominence, fPeaksA.partner.prominence) > confident;
    const bool halves = fPeaksB.partner.value > 0 &&
                        is_near(fPeaksB.partner.frequency, fPeaksA.partner.frequency / 2);
    // The bound doubles when the narrow spectrum has a partner at half the frequency of the wide
    // one's. With strengths of 5 (wide) and 2.5 (narrow) and an unsure wide spectrum, the narrow
    // one is used just in that case.
    fUsesNarrow =
        !is_wide_sure && fPeaksB.strength > 2 && fPeaksA.strength < (halves ? 7.2f : 3.6f);
    return fUsesNarrow ? fPeaksB.strength : fPeaksA.strength;
}

void VQGaitAnalysis::chooseMode(float strength) {
    const VQPeaks& combined = block().combined;
    const float needed = fOptions.isWalking ? noticeable : clear_peak;
    const bool has_evidence = std::max(combined[0].prominence, combined[1].prominence) >= needed &&
                              (fPeaksA.fundamental.frequency <= 2 || combined[1].value > 0);
    // fBand is still the previous pass's choice here; before there is one, the combined spectrum
    // stands in.
    const VQPeak highest =
        first_peak(fBand ? block().axes[*fBand] : combined,
                   [](const VQPeak& peak) { return peak.prominence >= noticeable; });
    const bool is_slow = fUsesNarrow || fPeaksA.fundamental.frequency <= strength - 0.4f;
    // The first test that holds decides, so the order matters: given evidence, a peak of 8 at 2.5
    // Hz is too slow for running and counts as brisk.
    fMode = fOptions.forcesWalking                               ? walking
            : !has_evidence                                      ? no_gait
            : highest.value > 7.25f && highest.frequency > 2.72f ? running
            : highest.value > 5.75f                              ? brisk
            : strength > 2.8f                                    ? walking
            : strength > 2 && is_slow                            ? faint
                                                                 : no_gait;
    // On a treadmill there always is a gait.
    if (fOptions.onTreadmill) fMode = std::max(fMode, walking);

    // The bounds rise with the strength, along a line for each mode.
    struct Line {
        float from, span, most;
        float least_step[2], least_peak[2];
    };
    constexpr Line lines[] = {{2, 0.8f, 0.8f, {0.8f, 1.2f}, {0.4f, 0.5f}},
                              {2.8f, 4.4f, 1, {1.2f, 1.5f}, {0.5f, 0.6f}},
                              {7.2f, 4.1f, 1, {1.5f, 2}, {0.6f, 0.85f}},
                              {0, 1, 1, {2, 2}, {0.85f, 0.85f}}};
    // no_gait shares the line of faint. For walking at a strength of 5 the share is 2.2 / 4.4 =
    // 0.5, which gives a step minimum of 1.35, a low bound of 0.55 and a high one of 2.7.
    const Line& line = lines[std::max(fMode, faint) - faint];
    const float share = std::min((strength - line.from) / line.span, line.most);
    fMinFrequency = std::lerp(line.least_step[0], line.least_step[1], share);
    fLowFrequency = std::lerp(line.least_peak[0], line.least_peak[1], share);
    fHighFrequency = 2 * fMinFrequency;
}

// --- which axis, and how fast -----------------------------------------------------------------

/// The highest frequency that the steps can have.
float VQGaitAnalysis::windowTop() {
    if (fOptions.onTreadmill) return fHighFrequency;
    const float reference = block().combined[0].value;
    const VQPeaks lowest = by_frequency(block().combined, clear_peak, 0.2f * reference);
    // Also taken when there is no second peak, whose frequency is then 0. fHighFrequency stays as
    // it was.
    if (lowest[1].frequency < fLowFrequency)
        return std::max(fHighFrequency, lowest[0].frequency) + one_bin;
    if (fMode == running) return fHighFrequency;
    // With peaks at 0.9, 1.3 and 1.8 the third is double the first, so a high but less prominent
    // second one is passed over and the top becomes 1.8 plus a bin, if the limit below allows.
    const bool skips_second = lowest[2].frequency > fLowFrequency &&
                              is_near(lowest[0].frequency, lowest[2].frequency / 2) &&
                              lowest[1].prominence < confident &&
                              lowest[1].value >= 0.4f * reference;
    return fHighFrequency =
               std::min(lowest[skips_second ? 2 : 1].frequency + one_bin, fHighFrequency + 0.4f);
}

bool VQGaitAnalysis::chooseBand(float top) {
    const auto newest = [this](std::size_t band) { return fBandHistories[band].newest(); };
    fBestBand = 0;
    for (std::size_t band = 0; band < 3; ++band) {
        const VQPeaks& list = block().axes[band];
        const VQPeak inside = first_peak(list, [&](const VQPeak& peak) {
            return peak.frequency > fLowFrequency && peak.frequency <= top &&
                   peak.prominence > noticeable;
        });
        // Pushes once a pass, but twice while the history is empty, so oldest() has a peak from
        // the first pass on. An axis without a peak in the window falls back on the first of its
        // list.
        do
            fBandHistories[band].push(inside.value > 0 ? inside : list[0]);
        while (!fBandHistories[band].full());
        if (score_of(newest(band)) > score_of(newest(fBestBand))) fBestBand = band;
    }
    // Both peaks are from this pass, as the loop has just pushed them. Without a band the old one
    // is zeros, and a peak with a value wins.
    const VQPeak best = newest(fBestBand), old = fBand ? newest(*fBand) : VQPeak{};
    if (best.frequency <= 0) return false;
    // A change costs a step now and then, so the other axis has to be clearly better.
    const float faster = best.frequency - old.frequency;
    // A faster axis is favoured: 4 at 2.0 Hz against 3.5 at 1.4 Hz counts as 5, which beats 1.35 *
    // 3.5 = 4.725.
    const float favour = faster > two_bins ? 1.25f : faster < -two_bins ? 0.75f : 1;
    if (best.value * favour > 1.35f * old.value || score_of(best) * favour > 1.2f * score_of(old))
        fBand = fBestBand;
    return true;
}

bool VQGaitAnalysis::hasPeakNear(float frequency) const {
    return std::ranges::any_of(block().axes[*fBand], [&](const VQPeak& peak) {
        return peak.prominence > clear_peak && is_near(peak.frequency, frequency, two_bins);
    });
}

bool VQGaitAnalysis::showsStrides() const {
    return std::ranges::any_of(fPeaks.at100.axes, [](const VQPeaks& list) {
        // The more prominent the peak, the less height it needs: 2.4 near a prominence of 0.5, 2.1
        // at 0.55, and 1.5 from 0.65 up.
        const VQPeak& peak = list[0];
        return peak.prominence > noticeable &&
               peak.value > std::max(1.5f, 2.4f - 6 * (peak.prominence - noticeable));
    });
}

bool VQGaitAnalysis::historiesAgree() const {
    if (!fOptions.inSession) return false;
    for (const auto* const history : {&fWidePartners, &fNarrowPartners})
        for (const float frequency : *history) {
            int agreeing = 0;
            // Counts the passes in which either history fits; at least 3 of the 4 kept are needed,
            // and the frequency's own pass is one of them. Both rings are pushed together, so one
            // size serves both.
            for (std::size_t k = 0; k < history->size(); ++k)
                agreeing += is_harmonic(frequency, fWidePartners[k]) ||
                            is_harmonic(frequency, fNarrowPartners[k]);
            if (frequency != 0 && agreeing > 2) return true;
        }
    return false;
}

// --- is it a gait at all? ---------------------------------------------------------------------

/// Fast steps are vigorous ones; a fast and feeble rhythm is a vehicle's.
bool VQGaitAnalysis::isGait() const {
    const float partner = fPeaksA.partner.frequency;
    const float rhythm =
        !fUsesNarrow && partner > 0 ? std::min(partner, step().frequency) : step().frequency;
    // The history holds two peaks, so the oldest is the previous pass's. A fast rhythm at about
    // double that one skips the tests of vigour.
    const bool was_half =
        rhythm > 2 && is_near(rhythm / 2, fBandHistories[*fBand].oldest().frequency, two_bins);
    if (!was_half) {
        // At 2.5 Hz the strength has to reach 15.3 - 10.99 = 4.31.
        if (rhythm > 2 && fPeaksA.strength < 6.12f * rhythm - 10.99f) return false;
        const float vigour = std::max(std::sqrt(fBandPeak.value) + std::sqrt(fBandPartner.value),
                                      std::sqrt(step().value));
        const bool is_sure = std::min(fBandPeak.prominence, fBandPartner.prominence) > confident;
        if (rhythm >= 1.5f && !is_sure && vigour < 0.75f * rhythm - 0.28f) return false;
    }
    return fUsesNarrow || (partner > 0 && fPeaksA.fundamental.frequency < 4) ||
           fPeaks.lowAmplitude > 3 || fPeaks.highAmplitude <= 2.2f * fPeaks.lowAmplitude;
}

/// A gait that has lasted is forgiven two doubtful passes.
void VQGaitAnalysis::checkGait() {
    if (fMode == no_gait) {
        // A count of 2 uses up the forgiveness, which has to be earned again by two good passes.
        fGaitCount = 0, fNoGaitCount = 2;
    } else if (isGait()) {
        fGaitCount = std::min(fGaitCount + 1, 2), fNoGaitCount = 0;
    } else if (fGaitCount == 2 && fNoGaitCount < 2) {
        ++fNoGaitCount;
    } else {
        fMode = no_gait;
    }
}

// --- steps, or strides of two? ----------------------------------------------------------------

VQGaitAnalysis::WindowClass VQGaitAnalysis::classifyWindow() {
    using enum WindowClass;
    if (fMode == no_gait) return none;
    const VQPeaks &own = block().axes[*fBand], &wide = fPeaks.at50.combined;
    if ((fBandPeak.frequency > 0.8f && wide[0].value < 1.2f) ||
        fBandPeak.frequency > 1.2f * fMinFrequency)
        return steps;
    // A result of unclear ends the search here too, whereas the narrow spectrum below is heeded
    // just when it says more than that.
    if (const WindowClass found = candidateTest(own, fBandPeak); found != none) return found;
    if (const WindowClass found = candidateTest(wide, fPeaksA.fundamental); found != none)
        return found;
    if (fMode <= walking && persists())
        if (const WindowClass found = candidateTest(fPeaks.at25.combined, fPeaksB.fundamental);
            found > unclear)
            return found;
    // Strides are the slower of the two: a sway at half the frequency shows that these are steps.
    const auto sways = [&](const VQPeaks& list) {
        return std::ranges::any_of(list, [&](const VQPeak& peak) {
            return peak.prominence > noticeable && peak.frequency >= slowest_gait &&
                   is_near(peak.frequency, step().frequency / 2, 0.1f);
        });
    };
    if (std::ranges::any_of(fPeaks.at25.axes, sways)) return steps;
    if (halfFrequencyTest(own) || halfFrequencyTest(wide)) return strides;

    // fWindowClass still has the previous pass's class. Strides that go on at the same frequency
    // stay strides even above the minimum for steps.
    const bool goes_on =
        fWindowClass == strides && is_near(step().frequency, fLastFrequency, two_bins);
    if (!goes_on && step().frequency >= fMinFrequency) return steps;
    fHalfFactor = 1;
    return strides;
}

/// The best band's peak is one of the lowest, and was so two passes ago.
bool VQGaitAnalysis::persists() const {
    if (!fEarlierPeaks.full()) return false;
    const float frequency = fBandHistories[fBestBand].newest().frequency;
    const auto value_in = [&](const VQPeaks& list, float leastProminence) {
        float value = 0;
        for (const VQPeak& peak : std::span(list).first(3))
            if (peak.prominence >= leastProminence && is_near(peak.frequency, frequency))
                value = peak.value;
        return value;
    };
    const VQSpectralPeaks::Block& earlier = fEarlierPeaks.oldest();
    const float combined = value_in(by_frequency(earlier.combined, noticeable), 0);
    return value_in(fPeaks.at50.combined, clear_peak) > 0 && combined > 0 &&
           value_in(by_frequency(earlier.axes[fBestBand], noticeable), 0) > 0.3f * combined;
}

VQGaitAnalysis::WindowClass VQGaitAnalysis::candidateTest(const VQPeaks& list,
                                                          const VQPeak& fundamental) const {
    const float f = fundamental.frequency;
    if (fundamental.prominence < clear_peak) return WindowClass::unclear;
    // The fundamental is half the step's frequency, as 0.9 is to 1.8, so it is the strides' and
    // the band has the steps.
    if (f > fLowFrequency / 2 && is_near(f, step().frequency / 2, 0.17857143f))
        return WindowClass::steps;
    if (f < 2.5f * fLowFrequency || !is_near(f, fBandPeak.frequency)) return WindowClass::none;
    // Odd multiples of half the frequency belong to strides, so the peak itself is the steps'.
    const bool has_odd_harmonic = std::ranges::any_of(list, [&](const VQPeak& peak) {
        // With f at 1.8, a peak near 2.7 or 4.5 counts if it is prominent and has over 0.3 of the
        // fundamental's value; one near 3.6 is an ordinary double and doesn't.
        const float other = peak.frequency;
        return other > f + two_bins && !is_near(f, other / 2, 0.29761904f) &&
               (is_near(other, 1.5f * f) || is_near(other, 2.5f * f)) &&
               peak.value > 0.3f * fundamental.value && peak.prominence > noticeable;
    });
    return has_odd_harmonic ? WindowClass::by_odd_harmonic : WindowClass::none;
}

bool VQGaitAnalysis::halfFrequencyTest(const VQPeaks& list) {
    const VQPeak twice = first_peak(list, [&](const VQPeak& peak) {
        return peak.prominence >= noticeable &&
               is_near(peak.frequency, 2 * fBandPeak.frequency, two_bins);
    });
    if (twice.value == 0 || twice.frequency > fHighFrequency ||
        !is_near(step().frequency, twice.frequency / 2, two_bins))
        return false;
    // A step peak of 3 over a double of 2 gives 1.5. The test above has ruled out a divisor of 0.
    fHalfFactor = step().value / twice.value;
    return true;
}
