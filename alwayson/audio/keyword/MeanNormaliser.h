#pragma once
// Subtracts the mean of a sliding window from the frame in its middle, which is so half a window
// late.

#include "alwayson/audio/keyword/blob_wire.h"
#include "alwayson/audio/keyword/memory.h"

namespace nde {

class MeanNormaliser {
  public:
    [[nodiscard]] bool setup(const NormParameters& parameters, std::size_t dimension, Arena& arena);
    /// Empty until half a window has come.
    std::span<const float> normalise(std::span<const float> frame);
    void reset();
    /// Sheds the rounding errors that the running sum has gathered.
    void rebuildSum();
    /// The frames that have come and not gone on yet.
    std::uint32_t waiting() const { return waiting_; }

  private:
    float* slot(std::uint32_t index) { return &ring_[index % parameters_.window * sum_.size()]; }

    NormParameters parameters_;
    std::span<float> ring_, sum_, out_;
    std::uint32_t write_ = 0;
    std::uint32_t waiting_ = 0, summed_ = 0; ///< frames
};

} // namespace nde
