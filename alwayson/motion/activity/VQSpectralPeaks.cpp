/*
 * Finds spectral peaks and measures how far they stand out from their flanks. VQ_find_peaks()
 * collects local maxima, merges close ones, sorts them by strength and keeps those prominent
 * enough, with shoulder_of() choosing where the background is read. VQSpectralPeaks::consume()
 * applies it to each axis and the sum, with one block of results per data rate.
 */
#include "alwayson/motion/activity/VQSpectralPeaks.h"

#include "alwayson/motion/core/log.h"

namespace {

/// The bin at which a peak's flank flattens out.
int shoulder_of(const VQSpectrum& spectrum, int peak, int direction, int rate) {
    const auto at = [&](int steps) { return std::clamp(peak + steps * direction, 0, 127); };
    const auto drop_after = [&](int steps) {
        return spectrum[at(steps)] - spectrum[at(steps + 1)];
    };
    // At 100 Hz the shoulder is the adjacent bin. At 50 Hz, values of 10, 4 and 3.9 going outwards
    // also stop after one step, as the drop of 0.1 is below a tenth of 6.
    const int farthest = std::min(rate == 25 ? 4 : rate == 50 ? 3 : 1, peak - 1);
    float steepest = drop_after(0);
    int steps = 1;
    for (; steps < farthest; ++steps) {
        steepest = std::max(steepest, drop_after(steps));
        if (drop_after(steps) < 0.1f * steepest) break;
    }
    return at(steps);
}

} // namespace

VQPeaks VQ_find_peaks(const VQSpectrum& spectrum, int rate, const VQPeakSearch& search) {
    const float width = static_cast<float>(rate) / 256;
    // From 2 to 126, because the loop reads two bins below and one above.
    const int first = std::max(static_cast<int>(std::min(search.lowest / width, 127.f) + 0.5f), 2);
    const int last = static_cast<int>(std::min(search.highest / width, 126.f));

    std::array<int, 20> bins;
    std::size_t count = 0;
    for (int bin = first; bin <= last; ++bin) {
        const float value = spectrum[bin];
        // The last test rejects a ripple on the falling flank of a stronger peak: a value of 1
        // fails if the bin two below holds 1.3.
        if (!(value > 0) || value < spectrum[bin - 1] || value < spectrum[bin + 1] ||
            spectrum[bin - 2] > 1.2f * value)
            continue;
        if (count != 0 && bin - bins[count - 1] <= 2) {
            // Of two maxima within two bins the earlier stays unless it is clearly weaker: 0.95
            // against 1 stays, 0.85 is replaced.
            if (spectrum[bins[count - 1]] < 0.9f * value) bins[count - 1] = bin;
        } else if (count < bins.size()) {
            bins[count++] = bin;
        }
    }
    VQ_sort(std::span(bins.data(), count), [&](int bin) { return -spectrum[bin]; });

    VQPeaks peaks{};
    auto next = peaks.begin();
    for (const int bin : std::span(bins.data(), std::min(count, peaks.size()))) {
        const auto background = [&](int direction) {
            return std::max(search.floor, spectrum[shoulder_of(spectrum, bin, direction, rate)]);
        };
        // A peak of 10 with shoulders of 2 and 4 has prominence 1 - 6 / 20 = 0.7. The floor holds
        // weak peaks down: 0.1 over a floor of 0.08 gets 0.2 at most.
        const float prominence = 1 - (background(-1) + background(1)) / (2 * spectrum[bin]);
        if (prominence >= search.leastProminence)
            *next++ = {static_cast<float>(bin) * width, spectrum[bin], prominence};
    }
    return peaks;
}

void VQSpectralPeaks::consume(const VQWindowSet& source, const VQSpectra& spectra) {
    // Where steps and their first harmonics are.
    constexpr float lowest = 0.4f, highest = 8, least_prominence = 0.42f;
    const int rate = source.kind;
    if (rate != 100 && rate != 50 && rate != 25) return VQ_log("Unexpected data rate!\n");
    Block& block = rate == 100 ? at100 : rate == 50 ? at50 : at25;
    // Cleared before the check for a full window, so a partial one leaves no peaks from earlier.
    block = {};
    if (!source.full()) return;
    for (std::size_t axis = 0; axis < 3; ++axis)
        block.axes[axis] =
            VQ_find_peaks(spectra.axes[axis], rate, {lowest, highest, 0.08f, least_prominence});
    block.combined = VQ_find_peaks(spectra.sum, rate, {lowest, highest, 0.12f, least_prominence});
    if (rate != 50) return;

    constexpr std::size_t at_3_hertz = 15, at_9_hertz = 46;
    // Bins 2 to 15 go to the low sum and 16 to 45 to the high one, as amplitudes rather than
    // powers.
    lowAmplitude = highAmplitude = 0;
    for (std::size_t bin = 2; bin < at_9_hertz; ++bin)
        (bin <= at_3_hertz ? lowAmplitude : highAmplitude) += std::sqrt(spectra.sum[bin]) / 4;
}
