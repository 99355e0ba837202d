/*
 * Runs samples through a low-pass while a window of 164 fills, then averages the newest part of
 * that window instead. A gap of 0.08 s or more drops the window and its measured rate, and the
 * low-pass takes over again. Both ways lead to emit(), which holds back outputs that don't advance
 * in time and derives the vertical speed.
 */
#include "alwayson/motion/elevation/VQPressureFilter.h"

#include <utility>

bool VQPressureFilter::add(float pascal, std::uint64_t time) {
    const std::uint64_t before = std::exchange(fLastTime, time);
    const float interval = before == 0 ? 0.04f : vq::seconds_in(time - before);
    if (interval >= 0.08f) {
        fRate.reset();
        fSamples.clear();
        fLatest.clear();
        return smoothAtFirst(pascal, interval, time);
    }
    if (fSamples.empty()) fStartTime = time;
    fLatest.push(pascal);
    // At a low rate a single outlier would weigh too much.
    const bool takes_median = fRate && fRate->hertz <= 22.5f;
    // The median of three: 101300, 101400 and 101302 give 101302. A known rate implies a full
    // window, so fLatest holds three by now.
    fSamples.push(takes_median ? std::clamp(fLatest[0], std::min(fLatest[1], fLatest[2]),
                                            std::max(fLatest[1], fLatest[2]))
                               : pascal);
    if (!fRate && fSamples.full()) classifyRate(time);
    return fRate ? average(time) : smoothAtFirst(pascal, interval, time);
}

bool VQPressureFilter::smoothAtFirst(float pascal, float interval, std::uint64_t time) {
    if (!fStartFilter) {
        fStartFilter.emplace(start_time_constant, interval);
        if (fOutput) fStartFilter->settle(fOutput->value);
        fStartOutputTime = time;
    }
    fStartFilter->tune(start_time_constant, interval);
    const float smooth = fStartFilter->feed(pascal);
    if (time - fStartOutputTime <= vq::one_second / 3) return false;
    fStartOutputTime = time;
    fSpread = -1;
    return emit({smooth, vq::age(time, 1'591'549)});
}

void VQPressureFilter::classifyRate(std::uint64_t time) {
    const float hertz = (fSamples.capacity - 1) / vq::seconds_in(std::max(time - fStartTime, 1UL));
    // First and length add up to 164, so the mean covers the newest samples: 128 of them at 25 Hz
    // are 5.12 s. A third of the step spaces the outputs.
    fRate = hertz > 28.5f   ? RateClass{0, 164, 32, hertz}
            : hertz > 22.5f ? RateClass{36, 128, 25, hertz}
                            : RateClass{60, 104, 20, hertz};
    fCounter = 0;
    fStartFilter.reset();
}

bool VQPressureFilter::average(std::uint64_t time) {
    if (fCounter++ % (fRate->step / 3) != 0) return false;
    float least = fSamples.newest(), most = least;
    for (std::size_t i = 142; i < fSamples.size(); ++i)
        least = std::min(least, fSamples[i]), most = std::max(most, fSamples[i]);
    fSpread = most - least;
    const float lag = 1e6f / fRate->hertz * static_cast<float>(fRate->length) / 2;
    return emit({VQStatistics<float>(fSamples, fRate->first, fRate->first + fRate->length).mean(),
                 vq::age(time, static_cast<std::uint64_t>(lag))});
}

bool VQPressureFilter::emit(VQTimedValue output) {
    // The output is stored even when it is held back below. At 25 Hz the first mean is stamped
    // 2.56 s back, behind the low-pass with its 1.59 s; the next mean is compared with that first
    // one and passes.
    const std::optional<VQTimedValue> before = std::exchange(fOutput, output);
    if (!before) {
        followAltitude(VQ_altitude_at(output.value));
        return true;
    }
    if (output.time <= before->time) return false; // the mean lags more than the low-pass
    if (output.time - before->time < vq::one_second / 2)
        followAltitude(VQ_altitude_at(output.value));
    else
        fAltitudes.clear(), fVerticalSpeed = 0;
    return true;
}

/// The speed is the median of the slopes between all pairs, which a slammed door doesn't move.
void VQPressureFilter::followAltitude(float altitude) {
    // An empty ring is filled with the first altitude, so the speed starts at 0.
    do
        fAltitudes.push(altitude);
    while (!fAltitudes.full());
    std::array<float, 15> slopes;
    auto slope = slopes.begin();
    for (std::size_t k = 1; k < fAltitudes.size(); ++k)
        for (std::size_t i = 0; i < k; ++i)
            *slope++ = (fAltitudes[k] - fAltitudes[i]) / static_cast<float>(k - i);
    // Six entries make 15 slopes, and index 7 is their middle; one bad entry touches five. Entries
    // lie about a third of a second apart, hence the 3: 0.1 m between them is 0.3 m/s.
    std::ranges::nth_element(slopes, slopes.begin() + 7);
    fVerticalSpeed = 3 * std::fabs(slopes[7]);
}
