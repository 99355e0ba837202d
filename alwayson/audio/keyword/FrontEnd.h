#pragma once
// From samples to a vector of cepstral coefficients, or of log mel energies, for each frame.

#include "alwayson/audio/keyword/blob_wire.h"
#include "alwayson/audio/keyword/memory.h"

namespace nde {

class FrontEnd {
  public:
    /// False when the parameters make no sense or the tables don't fit.
    [[nodiscard]] bool setup(const FrontEndParameters& parameters, std::uint32_t sampleRate,
                             Arena& arena);

    /// Takes at most shift() samples, and answers whether they have completed a frame.
    bool feed(std::span<const std::int16_t> samples);
    /// The last frame's.
    std::span<const float> features() const { return features_; }
    std::uint32_t shift() const { return shift_; }

  private:
    static constexpr std::uint32_t points = 512, bins = points / 2 + 1;

    struct Filter {
        std::uint32_t start;
        std::span<float> weights;
    };

    bool buildWindow(std::uint32_t length, Arena& arena);
    bool buildFilterBank(float nyquist, Arena& arena);
    static bool buildFilter(Filter& filter, float left, float centre, float right, Arena& arena);
    bool buildCosineTransform(Arena& arena);
    void computeSpectrum();
    void computeFeatures();

    FrontEndParameters parameters_;
    std::uint32_t shift_ = 0;
    std::span<float> window_, cosines_, lifter_;
    std::span<Filter> filters_;

    /// A frame and, for the pre-emphasis, the sample after it.
    std::span<std::int16_t> carry_;
    std::uint32_t carried_ = 0;
    std::uint32_t toSkip_ = 0; ///< samples between two frames that don't touch
    std::span<float> frame_, spectrum_, energies_, features_;
};

} // namespace nde
