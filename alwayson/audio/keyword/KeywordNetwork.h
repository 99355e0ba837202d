#pragma once
// The feed-forward network of the blob's network section.

#include "alwayson/audio/keyword/KeywordLayer.h"

namespace nde {

class KeywordNetwork {
  public:
    /// Two vectors of floats and one of bytes lie on the stack while the network runs. At this
    /// dimension they take two thirds of the voice trigger's.
    static constexpr std::uint32_t largest_dimension = 448;

    [[nodiscard]] bool setup(Bytes section, Arena& arena);
    void forward(const float* input, float* output);
    void resetState();
    const NetworkHeader& shape() const { return header_; }

  private:
    NetworkHeader header_;
    std::uint32_t largest_ = 0;
    std::span<KeywordLayer*> layers_;
};

} // namespace nde
