#pragma once
// A layer of the network. Its weights stay in the blob.

#include "alwayson/audio/keyword/blob_wire.h"
#include "alwayson/audio/keyword/memory.h"

namespace nde {

class KeywordLayer {
  public:
    /// Null for an unknown kind, for data that don't suit the dimensions, and without room.
    static KeywordLayer* create(LayerKind kind, std::uint32_t inputs, std::uint32_t outputs,
                                Bytes data, Arena& arena);

    /// The two don't overlap.
    void forward(const float* x, float* y) {
        compute(x, y);
        if (activation_) activation_(y, static_cast<int>(outputs_));
    }
    virtual void resetState() {}

    using Activation = void (*)(float* values, int count);

  protected:
    ~KeywordLayer() = default;
    virtual bool setup(Bytes data, Arena& arena) = 0;
    virtual void compute(const float* x, float* y) = 0;

    std::uint32_t inputs_ = 0, outputs_ = 0;

  private:
    Activation activation_ = nullptr;
};

} // namespace nde
