#pragma once
// Windows of the accelerometer's samples, and their spectra.

#include "alwayson/motion/core/VQStatWindow.h"

#include <span>

/// The latest 256 samples at one rate.
struct VQWindowSet : VQStatWindow<VQVector, 256> {
    explicit VQWindowSet(int hertz) : kind(hertz) {}

    const int kind;         ///< the rate
    std::uint64_t time = 0; ///< of the newest sample
};

/// Magnitudes. Without a window, a sine of 1 g in the middle of a bin gives 8.
using VQSpectrum = std::array<float, 128>;

struct VQSpectra {
    std::array<VQSpectrum, 3> axes;
    VQSpectrum sum;
};

class VQSpectrumTransform {
  public:
    VQSpectrumTransform();

    /// These last until the next call. Samples that are still missing count as zeros.
    const VQSpectra& spectrum(const VQWindowSet& source, bool windowed);
    /// Adds to `half` what the newest `count` samples of the source give at half their rate.
    static void decimate(const VQWindowSet& source, std::size_t count, VQWindowSet& half);

  private:
    std::array<float, 256> fHamming, fInput, fOutput;
    VQSpectra fSpectra;
};

/// Somebody who is shown each pass's spectra.
class VQSpectrumConsumer {
  public:
    /// Windowed spectra of this rate, in place of the plain ones.
    virtual bool wantsPreliminary(int /*kind*/) const { return false; }
    /// For every rate.
    virtual void consume(const VQWindowSet& source, const VQSpectra& spectra) = 0;

    VQSpectrumConsumer* nextConsumer = nullptr;

  protected:
    ~VQSpectrumConsumer() = default;
};

/// Both ends count.
inline float VQ_sum_of_bins(const VQSpectrum& spectrum, std::size_t first, std::size_t last) {
    float sum = 0;
    for (std::size_t bin = first; bin <= last; ++bin)
        sum += spectrum[bin];
    return sum;
}

/// The smallest key comes first. For a handful of elements, whose order among equals it keeps.
template <typename Range, typename Key>
void VQ_sort(Range&& range, Key key) {
    for (auto first = range.begin(); first != range.end(); ++first) {
        const auto pick = std::ranges::min_element(first, range.end(), {}, key);
        std::rotate(first, pick, pick + 1);
    }
}
