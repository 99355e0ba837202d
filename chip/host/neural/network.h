#pragma once
// A network as its author describes it: a chain of layers on 8-bit tensors. Tensors lie in memory
// row by row, with the channels of a pixel side by side.

#include "chip/devices/neural/layer_registers.h"

#include <vector>

namespace chip {

struct TensorShape {
    std::uint32_t width, height, channels;
    layer::Element element = layer::Element::int8;
    std::int32_t zero = 0; ///< the value that stands for 0

    std::uint32_t size() const { return width * height * channels; }
};

/// layer_registers.h says what each operation does.
struct NetworkLayer {
    struct Padding {
        std::uint32_t left = 0, top = 0, right = 0, bottom = 0;
    };

    layer::Operation operation = layer::Operation::idle; ///< an idle one passes its input on
    std::uint32_t width = 1, height = 1;                 ///< of the window
    std::uint32_t step_x = 1, step_y = 1;
    Padding padding = {};
    std::int32_t min = -128, max = 255; ///< within these and the element's range

    // Convolutions only.
    std::uint32_t groups = 1;
    std::vector<std::int8_t> weights = {}; ///< by output channel, row, column, input channel
    std::vector<std::int32_t> bias = {};   ///< one for each output channel
    float scale = 1;
    std::int32_t zero = 0; ///< of the output, which has the input's element

    TensorShape output(TensorShape input) const {
        if (operation == layer::Operation::idle) return input;
        input.width = (padding.left + input.width + padding.right - width) / step_x + 1;
        input.height = (padding.top + input.height + padding.bottom - height) / step_y + 1;
        if (operation == layer::Operation::convolution) {
            input.channels = static_cast<std::uint32_t>(bias.size());
            input.zero = zero;
        }
        return input;
    }
};

struct Network {
    TensorShape input;
    std::vector<NetworkLayer> layers;

    TensorShape output() const {
        TensorShape shape = input;
        for (const NetworkLayer& layer : layers)
            shape = layer.output(shape);
        return shape;
    }
};

} // namespace chip
