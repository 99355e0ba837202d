#pragma once
// The accelerometer's last seconds at three rates, and the spectra of them for whoever wants some.

#include "alwayson/motion/activity/spectrum.h"
#include "alwayson/motion/core/records.h"

class VQAccelWindows {
  public:
    using Chunk = std::array<VQSample, 32>;
    /// At 50 Hz: what a chunk brings, and what lies between two passes.
    static constexpr std::size_t chunk_samples = 16, pass_samples = 128;

    void addConsumer(VQSpectrumConsumer& consumer);
    /// True when a pass is due. The consumers have had their spectra then.
    bool add(const Chunk& chunk);

    VQWindowSet at100{100}, at50{50}, at25{25};
    std::uint32_t measuredPeriod = 0; ///< of the raw samples, in microseconds; 0 at first

  private:
    void measurePeriod(std::uint64_t interval);
    void transform(const VQWindowSet& source, bool windowed);

    VQSpectrumTransform fTransform;
    VQSpectrumConsumer* fConsumers = nullptr;
    std::uint32_t fSampleCounter = 0, fIntervalSum = 0, fIntervals = 0;
};
