#pragma once
// What the classifier is told about five seconds of motion.

#include "alwayson/motion/activity/VQSpectralPeaks.h"

using VQFeatures = std::array<float, 25>;

class VQSpectralFeatures final : public VQSpectrumConsumer {
  public:
    /// A run is a stretch of strong bins: an engine's or a road's vibration.
    enum Feature {
        high_band_power,
        high_band_contrast,
        low_band_power,
        magnitude_spread,
        peak_total,
        peakiness,
        run_centre, ///< of the best run, then of the one before; so are the next two
        run_level = run_centre + 2,
        run_width = run_level + 2,
        tilt_spread = run_width + 2,
        run_prominence,
        gait_peak_total,
        gait_peaks, ///< five pairs of prominence and value
    };

    bool wantsPreliminary(int kind) const override { return kind == 50; }
    void consume(const VQWindowSet& source, const VQSpectra& spectra) override;

    const VQFeatures& features() const { return fFeatures; }
    bool featuresValid() const { return fFeaturesValid; }

  private:
    void describeVibration(const VQSpectrum& sum, std::uint64_t time);
    void describeBands(const VQSpectra& spectra);
    void describeSamples(const VQWindowSet& source);

    VQFeatures fFeatures{};
    bool fFeaturesValid = false;
    VQSpectrum fPreviousSpectrum{};
    std::uint64_t fPreviousTime = 0;
};
