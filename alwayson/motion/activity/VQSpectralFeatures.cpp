/*
 * Condenses spectra and samples into the fixed feature array for the classifier. consume() is
 * called per window: the 100 Hz kind fills the vibration features, through RunAnalysis and the sum
 * with the previous spectrum, and the 50 Hz kind fills the band, gait and sample features and
 * marks the array valid. Each kind overwrites only its own entries, so the array mixes the latest
 * results of both.
 */
#include "alwayson/motion/activity/VQSpectralFeatures.h"

namespace {

/// The mean of the bins from `first` up to `end`, and one deviation.
float high_level_of(const VQSpectrum& spectrum, std::size_t first, std::size_t end) {
    const VQStatistics<float> bins(spectrum, first, end);
    return bins.mean() + std::sqrt(bins.variance());
}

/// Goes through a 100 Hz spectrum's runs and the gaps between them.
class RunAnalysis {
  public:
    static constexpr float bin_width = 100.f / 256;
    struct Stretch {
        enum { none, run, gap } type = none;
        int first = 0, end = 0;
        float level = 0;

        // For a run, end is its last strong bin: bins 20 to 30 make 11 bins, a width of 10 steps
        // or 3.9 Hz, and a centre of 9.77 Hz. A run of one bin has width 0.
        int bins() const { return type == none ? 0 : end - first + 1; }
        float width() const { return static_cast<float>(end - first) * bin_width; }
        float centre() const { return static_cast<float>(first) * bin_width + width() / 2; }
    };

    RunAnalysis(const VQSpectrum& spectrum, const VQPeaks& peaks)
        : fSpectrum(spectrum), fPeaks(peaks) {
        constexpr int first_bin = 6, last_bin = 127, widest_dip = 3;
        const float high = high_level_of(spectrum, first_bin, last_bin);
        int opened = -1, last_high = -1;
        const auto close = [&](int next) {
            if (opened >= 0) push(stretch(Stretch::run, opened, last_high));
            if (next > last_high + 1) push(stretch(Stretch::gap, last_high + 1, next));
        };
        for (int bin = first_bin; bin <= last_bin; ++bin) {
            if (spectrum[bin] <= high) continue;
            // Up to two weak bins are bridged: after a strong bin 20, bin 23 continues the run,
            // while bin 24 closes it and opens another.
            if (opened < 0 || bin - last_high > widest_dip) close(bin), opened = bin;
            last_high = bin;
        }
        if (opened != last_bin) close(last_bin);
        // A run is judged only when the next stretch arrives, so this empty one flushes a run that
        // reaches the last bin.
        push({});

        // With 2 and 4 bins the narrower run is dropped; with 9 and 5 both stay, as no more than 5
        // are asked for.
        const int needed = std::min(std::max(best[0].bins(), best[1].bins()), 5);
        for (Stretch& run : best)
            if (run.bins() < needed) run = {};
    }

    Stretch best[2]; ///< the second is the one that was the best before
    VQStatistics<float> prominences;

  private:
    float meanOf(int first, int end) const {
        // Averages up to the bin before end, but at least one: first = end = 20 gives bin 20
        // itself.
        end = std::clamp<int>(end, first + 1, fSpectrum.size());
        return VQ_sum_of_bins(fSpectrum, first, end - 1) / static_cast<float>(end - first);
    }
    Stretch stretch(decltype(Stretch::type) type, int first, int end) const {
        return {type, first, end, meanOf(first, end)};
    }

    void push(const Stretch& next) {
        // Runs come in order of frequency, and one of five bins or more replaces even a wider one
        // before it. So best[0] is not necessarily the widest.
        if (next.type == Stretch::run && (next.bins() >= best[0].bins() || next.bins() > 4))
            best[1] = best[0], best[0] = next;
        if (fLast.type == Stretch::run) judgePeaks(next);
        fBeforeLast = fLast;
        fLast = next;
    }
    /// Those in the last run: against its own level if it is wide, else against its neighbours'.
    void judgePeaks(const Stretch& next) {
        // A narrow run is mostly the peak itself, so its own level would hide the prominence. The
        // stretch before it is averaged with the one after, of which only the nearest four bins
        // count if it is long.
        float background = fLast.bins() > 3 ? fLast.level : fBeforeLast.level;
        if (fLast.bins() <= 3 && next.type != Stretch::none)
            background =
                (background + (next.bins() > 3 ? meanOf(next.first, next.first + 4) : next.level)) /
                2;
        for (const VQPeak& peak : fPeaks) {
            const auto bin = static_cast<int>(peak.frequency / bin_width + 0.5f);
            // A prominence above 0.6 means a peak of more than 2.5 times the background.
            if (peak.value > 0 && bin >= fLast.first && bin <= fLast.end)
                if (const float prominence = 1 - background / peak.value; prominence > 0.6f)
                    prominences.add(prominence);
        }
    }

    const VQSpectrum& fSpectrum;
    const VQPeaks& fPeaks;
    Stretch fLast, fBeforeLast;
};

} // namespace

void VQSpectralFeatures::consume(const VQWindowSet& source, const VQSpectra& spectra) {
    if (source.kind == 100) describeVibration(spectra.sum, source.time);
    if (source.kind != 50) return;
    describeBands(spectra);
    describeSamples(source);
    fFeaturesValid = true;
}

void VQSpectralFeatures::describeVibration(const VQSpectrum& sum, std::uint64_t time) {
    // Two passes together cover the same five seconds as the other features.
    VQSpectrum& both = fPreviousSpectrum;
    // With no recent predecessor the spectrum is added to itself, so the total keeps the scale of
    // two passes.
    if (fPreviousTime == 0 || time - fPreviousTime >= 10'240'000) both = sum;
    for (std::size_t bin = 0; bin < sum.size(); ++bin)
        both[bin] += sum[bin];

    const VQPeaks peaks = VQ_find_peaks(both, 100, {8, 50, 0.05f, 0});
    fFeatures[peak_total] = 0;
    for (const VQPeak& peak : peaks)
        fFeatures[peak_total] += peak.value;
    const RunAnalysis runs(both, peaks);
    for (std::size_t i = 0; i < 2; ++i) {
        fFeatures[run_centre + i] = runs.best[i].centre();
        fFeatures[run_level + i] = runs.best[i].level;
        fFeatures[run_width + i] = runs.best[i].width();
    }
    fFeatures[run_prominence] = runs.prominences.mean();
    // `both` refers to this same member, and `runs` and `peaks` were made from the sum in it;
    // storing the single spectrum any earlier would spoil them. It also keeps sums from piling up
    // over passes.
    fPreviousSpectrum = sum;
    fPreviousTime = time;
}

void VQSpectralFeatures::describeBands(const VQSpectra& spectra) {
    // At 50 Hz a bin is 0.195 Hz wide, so the low band is about 0.6 to 4.9 Hz and the high one 7
    // to 24.8 Hz.
    constexpr std::size_t first_low = 3, last_low = 25, first_high = 36, last = 127;
    VQVector high, low;
    for (std::size_t axis = 0; axis < 3; ++axis) {
        high[axis] = VQ_sum_of_bins(spectra.axes[axis], first_high, last);
        low[axis] = VQ_sum_of_bins(spectra.axes[axis], first_low, last_low);
    }
    std::size_t strongest = 0, weakest = 0;
    for (std::size_t axis = 1; axis < 3; ++axis) {
        if (high[axis] >= high[strongest]) strongest = axis;
        if (high[axis] <= high[weakest]) weakest = axis;
    }
    fFeatures[high_band_power] = high[strongest];
    fFeatures[high_band_contrast] = (high[strongest] - spectra.axes[strongest][last]) -
                                    (high[weakest] - spectra.axes[weakest][last]);
    fFeatures[low_band_power] = largest_magnitude(low);

    const float mean = VQ_sum_of_bins(spectra.sum, first_low, last) / (last - first_low + 1);
    // The end is exclusive here but inclusive in VQ_sum_of_bins, hence the + 1.
    const float high_level = high_level_of(spectra.sum, first_low, last + 1);
    VQStatistics<float> outstanding;
    for (const float value : std::span(spectra.sum).subspan(first_low))
        if (value > high_level) outstanding.add(value);
    fFeatures[peakiness] = mean > 0 ? outstanding.mean() / mean : 0;

    // Clears the total and all five pairs, as fewer peaks than last time would otherwise leave old
    // values behind.
    std::fill(fFeatures.begin() + gait_peak_total, fFeatures.end(), 0);
    std::size_t next = gait_peaks;
    for (const VQPeak& peak : VQ_find_peaks(spectra.sum, 50, {0.5f, 7, 0.125f, 0})) {
        // Peaks come strongest first, so the five pairs go to the strongest that qualify. Unused
        // entries of the result have prominence 0 and are skipped here.
        if (peak.prominence <= 0.3f || next == fFeatures.size()) continue;
        fFeatures[next++] = peak.prominence;
        fFeatures[next++] = peak.value;
        fFeatures[gait_peak_total] += peak.value;
    }
}

void VQSpectralFeatures::describeSamples(const VQWindowSet& source) {
    VQStatistics<VQVector> polar; // magnitude, tilt and azimuth
    for (const VQVector sample : source)
        polar.add({length(sample), tilt_of(sample), std::atan2(sample.y, sample.x)});
    const VQVector variance = polar.variance();
    fFeatures[tilt_spread] =
        (std::sqrt(variance.y) + std::sqrt(variance.z)) * vq::degrees_per_radian;
    // The mean magnitude must be known before the deviations from it can be summed, hence the
    // second loop.
    const float usual = polar.mean().x;
    fFeatures[magnitude_spread] = 0;
    for (const VQVector sample : source)
        fFeatures[magnitude_spread] += std::fabs(length(sample) - usual) / 8;
}
