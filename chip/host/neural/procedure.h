#pragma once
// A network with every tensor at its place in the buffers of a call: what the program writer turns
// into TDs, one for each step. Unlike a chain it can branch, and its layouts are free.

#include "chip/host/neural/network.h"

#include <cstddef>
#include <span>

namespace chip {

/// The base-address registers, for a layer::Place.
enum Bar : std::uint32_t {
    td_bar,
    kernel_bar,
    scratch_bar,
    output_bar,
    input_bar,
    second_input_bar
};

/// Of the layer's padding only left and top count, and its zero is the output's.
struct Step {
    NetworkLayer layer = {};
    layer::Tensor input = {}, output = {};
    std::uint32_t objects = 1;
    layer::Place weights = {}; ///< a correlation's, with their stride
    std::uint32_t weights_stride = 0;
};

struct Procedure {
    std::vector<Step> steps = {};
    std::vector<std::uint32_t> inputs = {}; ///< bytes of each; one or two
    std::uint32_t output = 0, scratch = 0;  ///< bytes
};

/// Row by row, with the channels of a pixel side by side.
layer::Tensor packed(const TensorShape& shape, layer::Place place);
/// Results go back and forth between the halves of the scratch buffer; the last is the output.
Procedure lay_out(const Network& network);
/// Appends the step's weights to the kernel section.
layer::Registers describe(const Step& step, std::vector<std::byte>& kernel);

/// What the engine makes of these inputs in an output of zeros. Empty when a step makes no sense.
std::vector<std::byte> compute(const Procedure& procedure,
                               std::vector<std::vector<std::byte>> inputs);

} // namespace chip
