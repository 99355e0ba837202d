#pragma once

#include "alwayson/motion/activity/spectrum.h"

struct VQPeak {
    float frequency = 0, value = 0;
    float prominence = 0; ///< 1 on no background at all
};
/// The highest first; zeros after the last.
using VQPeaks = std::array<VQPeak, 6>;

struct VQPeakSearch {
    float lowest, highest; ///< hertz
    float floor;           ///< no background counts as lower
    float leastProminence;
};
/// The rate is 25, 50 or 100.
VQPeaks VQ_find_peaks(const VQSpectrum& spectrum, int rate, const VQPeakSearch& search);

/// The peaks in which the pedometer looks for a gait.
class VQSpectralPeaks final : public VQSpectrumConsumer {
  public:
    struct Block {
        std::array<VQPeaks, 3> axes;
        VQPeaks combined;
    };
    void consume(const VQWindowSet& source, const VQSpectra& spectra) override;

    Block at100{}, at50{}, at25{};
    /// At 50 Hz: up to 3 Hz, and from there to 9 Hz.
    float lowAmplitude = 0, highAmplitude = 0;
};
