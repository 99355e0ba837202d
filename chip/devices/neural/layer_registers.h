#pragma once
// The engine's registers that describe one layer of a network. They are a placeholder of our own:
// the firmware never looks at them, and only the model and the program writer know them.
//
// Each TD starts from zeros and writes a whole layer, so the engine can change lists between any
// two.

#include <cstdint>

namespace chip::layer {

inline constexpr std::uint32_t first_register = 0x40; ///< as an index of words

enum class Operation : std::uint32_t {
    idle = 1, ///< 0 is left to TDs that have lost their registers
    /// Sums (input - its zero) x weight in 32 bits, from the bias on; then times the scale, rounded
    /// to even, plus the output's zero, clamped. Padding counts as the input's zero. An output of
    /// half floats is the sum times the scale.
    convolution,
    max_pooling, ///< of the window's elements inside the input, clamped
    /// Sums input x weight over all channels, times the scale. All three are half floats, so the
    /// weights can be another layer's output.
    correlation,
};

enum class Element : std::uint32_t { int8, uint8, half };

struct Place {
    std::uint32_t bar; ///< the base-address register that `offset` counts from
    std::uint32_t offset;
};

struct Tensor {
    Place place;
    Element element;
    std::int32_t zero; ///< the value that stands for 0
    std::uint32_t width, height, channels;
    std::uint32_t column_stride, row_stride, channel_stride, object_stride; ///< bytes
};

struct Window {
    std::uint32_t width, height;
    std::uint32_t step_x, step_y;
    std::uint32_t left, top; ///< padding; that on the other sides follows from the output's size
};

struct Registers {
    Operation operation;
    Tensor input, output;
    std::uint32_t objects; ///< the layer works on each by itself
    Window window;
    std::int32_t min, max; ///< of the output

    // Convolutions; a correlation has weights and a scale.
    std::uint32_t groups; ///< each sees and makes its own share of the channels
    Place weights;        ///< int8: by output channel, row, column, and input channel of the group
    Place bias;           ///< int32, by output channel
    float scale;
    /// A correlation's weights go by channel, row and column. Bytes from one channel to the next.
    std::uint32_t weights_stride;
};
inline constexpr std::uint32_t register_count = sizeof(Registers) / 4;

} // namespace chip::layer
