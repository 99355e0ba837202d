#include "chip/devices/neural/layer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace chip::layer {

namespace {

constexpr std::uint32_t extent_max = 4096; ///< in any direction
constexpr std::uint32_t window_max = 64;
constexpr std::uint64_t steps_max = 1u << 30;

bool in_range(std::uint32_t value, std::uint32_t max) { return value >= 1 && value <= max; }

bool fits(Element element, std::int32_t value) {
    const std::int32_t lowest = element == Element::int8 ? -128 : 0;
    return value >= lowest && value <= lowest + 255;
}

bool makes_sense(const Tensor& it) {
    return it.element <= Element::uint8 && fits(it.element, it.zero) &&
           in_range(it.width, extent_max) && in_range(it.height, extent_max) &&
           in_range(it.channels, extent_max);
}

/// Along one axis: every window has some of the input in it.
bool touches(std::uint32_t input, std::uint32_t output, std::uint32_t window, std::uint32_t step,
             std::uint32_t padding) {
    return in_range(window, window_max) && in_range(step, window_max) && padding < window &&
           (output - 1) * step < input + padding;
}

bool makes_sense(const Registers& it) {
    const Tensor &in = it.input, &out = it.output;
    const Window& window = it.window;
    if (!makes_sense(in) || !makes_sense(out) || !fits(out.element, it.min) ||
        !fits(out.element, it.max) || it.min > it.max ||
        !touches(in.width, out.width, window.width, window.step_x, window.left) ||
        !touches(in.height, out.height, window.height, window.step_y, window.top))
        return false;
    if (it.operation == Operation::max_pooling) return in.channels == out.channels;
    return it.operation == Operation::convolution && it.groups != 0 &&
           in.channels % it.groups == 0 && out.channels % it.groups == 0 && std::isfinite(it.scale);
}

/// A tensor with its memory.
class Elements {
  public:
    Elements(const Tensor& tensor, const Memory& memory, Access access)
        : tensor_(tensor),
          bytes_(memory(tensor.place,
                        offset(tensor.width - 1, tensor.height - 1, tensor.channels - 1) + 1,
                        access)) {}

    bool exist() const { return !bytes_.empty(); }
    std::int32_t get(std::uint32_t x, std::uint32_t y, std::uint32_t channel) const {
        const auto byte = static_cast<std::uint8_t>(bytes_[offset(x, y, channel)]);
        return tensor_.element == Element::int8 ? static_cast<std::int8_t>(byte) : byte;
    }
    void set(std::uint32_t x, std::uint32_t y, std::uint32_t channel, std::int32_t value) const {
        bytes_[offset(x, y, channel)] = static_cast<std::byte>(value);
    }

  private:
    std::uint64_t offset(std::uint64_t x, std::uint64_t y, std::uint64_t channel) const {
        return x * tensor_.column_stride + y * tensor_.row_stride +
               channel * tensor_.channel_stride;
    }
    const Tensor& tensor_;
    const std::span<std::byte> bytes_;
};

/// Calls visit(x, y, place in the window) for the input's pixels under an output's window.
template <typename Visit>
void under_window(const Registers& layer, std::uint32_t out_x, std::uint32_t out_y, Visit visit) {
    const Window& window = layer.window;
    for (std::uint32_t row = 0; row < window.height; ++row) {
        for (std::uint32_t column = 0; column < window.width; ++column) {
            // In the padding before the input, these wrap around.
            const std::uint32_t x = out_x * window.step_x + column - window.left;
            const std::uint32_t y = out_y * window.step_y + row - window.top;
            if (x < layer.input.width && y < layer.input.height)
                visit(x, y, row * window.width + column);
        }
    }
}

template <typename Value>
void fill(const Registers& layer, const Elements& output, Value value) {
    for (std::uint32_t y = 0; y < layer.output.height; ++y)
        for (std::uint32_t x = 0; x < layer.output.width; ++x)
            for (std::uint32_t channel = 0; channel < layer.output.channels; ++channel)
                output.set(x, y, channel, std::clamp(value(x, y, channel), layer.min, layer.max));
}

void pool(const Registers& layer, const Elements& input, const Elements& output) {
    fill(layer, output, [&](std::uint32_t out_x, std::uint32_t out_y, std::uint32_t channel) {
        std::int32_t largest = INT32_MIN;
        under_window(layer, out_x, out_y, [&](std::uint32_t x, std::uint32_t y, std::uint32_t) {
            largest = std::max(largest, input.get(x, y, channel));
        });
        return largest;
    });
}

std::int32_t requantise(std::int32_t sum, const Registers& layer) {
    constexpr float beyond_any_clamp = 1024;
    const float scaled = static_cast<float>(sum) * layer.scale;
    const float rounded = std::nearbyint(std::clamp(scaled, -beyond_any_clamp, beyond_any_clamp));
    return static_cast<std::int32_t>(rounded) + layer.output.zero;
}

bool convolve(const Registers& layer, const Elements& input, const Elements& output,
              const Memory& memory) {
    const std::uint32_t depth = layer.input.channels / layer.groups;
    const std::uint32_t group_outputs = layer.output.channels / layer.groups;
    const std::uint64_t kernel = std::uint64_t{layer.window.width} * layer.window.height * depth;
    const std::span weights = memory(layer.weights, kernel * layer.output.channels, Access::read);
    const std::span biases = memory(layer.bias, 4 * layer.output.channels, Access::read);
    if (weights.empty() || biases.empty()) return false;

    fill(layer, output, [&](std::uint32_t out_x, std::uint32_t out_y, std::uint32_t channel) {
        std::uint32_t sum; // wraps around, as an accumulator does
        std::memcpy(&sum, &biases[4 * channel], sizeof(sum));
        const std::uint32_t first = channel / group_outputs * depth;
        under_window(layer, out_x, out_y, [&](std::uint32_t x, std::uint32_t y, std::uint32_t at) {
            const std::byte* const weight = &weights[channel * kernel + at * depth];
            for (std::uint32_t i = 0; i < depth; ++i)
                sum += static_cast<std::uint32_t>((input.get(x, y, first + i) - layer.input.zero) *
                                                  static_cast<std::int8_t>(weight[i]));
        });
        return requantise(static_cast<std::int32_t>(sum), layer);
    });
    return true;
}

} // namespace

std::optional<std::uint64_t> compute(const Registers& layer, const Memory& memory) {
    if (layer.operation == Operation::idle) return 0;
    if (!makes_sense(layer)) return std::nullopt;
    const bool pools = layer.operation == Operation::max_pooling;
    const std::uint64_t steps = std::uint64_t{layer.output.width} * layer.output.height *
                                layer.output.channels * layer.window.width * layer.window.height *
                                (pools ? 1 : layer.input.channels / layer.groups);
    const Elements input(layer.input, memory, Access::read);
    const Elements output(layer.output, memory, Access::write);
    if (steps > steps_max || !input.exist() || !output.exist()) return std::nullopt;

    if (pools)
        pool(layer, input, output);
    else if (!convolve(layer, input, output, memory))
        return std::nullopt;
    return steps;
}

} // namespace chip::layer
