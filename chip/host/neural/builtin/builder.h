#pragma once
// Networks by hand. Weights are written as real numbers, in steps of the output for each step of
// the input, and the builder makes them 8-bit.

#include "chip/host/neural/builtin/layouts.h"

namespace chip::builtin {

/// The weights of one output channel; all 0 at first.
class Filter {
  public:
    Filter(std::uint32_t width, std::uint32_t height, std::uint32_t depth)
        : width_(width), height_(height), depth_(depth), weights_(width * height * depth) {}

    float& at(std::uint32_t x, std::uint32_t y, std::uint32_t channel) {
        return weights_[(y * width_ + x) * depth_ + channel];
    }
    /// Adds `weight` times the mean of a rectangle, which may cut pixels.
    void add_mean(float left, float top, float right, float bottom, float weight,
                  std::uint32_t channel = 0);
    /// Times a factor, plus an addend.
    Filter scaled(float factor, float addend = 0) const;

    float bias = 0;

  private:
    friend class Builder;
    std::uint32_t width_, height_, depth_;
    std::vector<float> weights_;
};

using Filters = std::vector<Filter>;

/// Filters that ignore their input.
Filters constants(const std::vector<float>& values, std::uint32_t depth);
/// A part of a tensor.
Tensor crop(Tensor it, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height);
Tensor channels(Tensor it, std::uint32_t first, std::uint32_t count);

class Builder {
  public:
    struct Moves {
        std::uint32_t step_x = 1, step_y = 1;
        std::uint32_t left = 0, top = 0; ///< padding
    };

    /// The input and the output have so many objects, one behind the other.
    Builder(const Tensor& input, std::uint32_t output_size, std::uint32_t objects = 1);

    /// A new place in the scratch buffer.
    Tensor scratch(std::uint32_t width, std::uint32_t height, std::uint32_t channels,
                   Element element = Element::uint8);

    // Each adds a step, and answers its output.
    Tensor convolve(const Tensor& input, const Filters& filters, const Moves& moves,
                    const Tensor& output);
    Tensor pool(const Tensor& input, std::uint32_t width, std::uint32_t height, const Moves& moves,
                const Tensor& output);
    /// The brightness of blocks of pixels; in colour, that of red and green.
    Tensor shrink(const Tensor& input, std::uint32_t across, std::uint32_t down);

    Procedure procedure;

  private:
    const std::uint32_t objects_;
};

} // namespace chip::builtin
