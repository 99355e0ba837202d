/*
 * Computes one layer of a network from its registers: a convolution, a max pooling or a
 * correlation of half floats. The settings are checked first, then the caller's Memory function is
 * asked for every span, and only when all are there does anything get written. The object loop
 * then runs one of three kernels, which share the output's clamp or the walk under a window. The
 * kernels check nothing themselves; their divisions, clamps and offsets rely on makes_sense having
 * passed.
 */
#include "chip/devices/neural/layer.h"

#include "chip/devices/neural/half.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace chip::layer {

namespace {

constexpr std::uint32_t extent_max = 4096; ///< in any direction
constexpr std::uint32_t window_max = 64, objects_max = 16;
constexpr std::uint64_t steps_max = 1u << 30;

// Zero is refused too, so code behind this check may subtract 1 from an extent without wrapping.
bool in_range(std::uint32_t value, std::uint32_t max) { return value >= 1 && value <= max; }

// From -128 to 127 for int8 and from 0 to 255 for everything else, halves included.
bool fits(Element element, std::int32_t value) {
    const std::int32_t lowest = element == Element::int8 ? -128 : 0;
    return value >= lowest && value <= lowest + 255;
}

bool makes_sense(const Tensor& it) {
    return it.element <= Element::half && fits(it.element, it.zero) &&
           in_range(it.width, extent_max) && in_range(it.height, extent_max) &&
           in_range(it.channels, extent_max);
}

/// Along one axis: every window has some of the input in it.
bool touches(std::uint32_t input, std::uint32_t output, std::uint32_t window, std::uint32_t step,
             std::uint32_t padding) {
    // The first window must reach past the padding and the last one start before the input ends.
    // Input 10, step 2 and padding 1 allow 6 outputs, as 5 * 2 < 11, but not 7. The extents are
    // checked before, which keeps the product small.
    return in_range(window, window_max) && in_range(step, window_max) && padding < window &&
           (output - 1) * step < input + padding;
}

bool makes_sense(const Registers& it) {
    const Tensor &in = it.input, &out = it.output;
    const Window& window = it.window;
    if (!makes_sense(in) || !makes_sense(out) || !in_range(it.objects, objects_max) ||
        !fits(out.element, it.min) || !fits(out.element, it.max) || it.min > it.max ||
        !touches(in.width, out.width, window.width, window.step_x, window.left) ||
        !touches(in.height, out.height, window.height, window.step_y, window.top))
        return false;
    const bool reads_halves = in.element == Element::half;
    const bool writes_halves = out.element == Element::half;
    // A correlation reads and writes halves and adds everything up into one channel; the other
    // operations read bytes only.
    if (it.operation == Operation::correlation)
        return reads_halves && writes_halves && out.channels == 1 && std::isfinite(it.scale);
    if (reads_halves) return false;
    if (it.operation == Operation::max_pooling)
        return in.channels == out.channels && !writes_halves;
    // The test for 0 has to precede the remainders. Since the groups divide both channel counts,
    // each group has at least one input and one output channel.
    return it.operation == Operation::convolution && it.groups != 0 &&
           in.channels % it.groups == 0 && out.channels % it.groups == 0 && std::isfinite(it.scale);
}

// The 64-bit parameters make all four products 64 bits wide.
std::uint64_t offset_in(const Tensor& it, std::uint64_t x, std::uint64_t y, std::uint64_t channel,
                        std::uint64_t object = 0) {
    return x * it.column_stride + y * it.row_stride + channel * it.channel_stride +
           object * it.object_stride;
}

/// A tensor's first object, with its memory.
struct Elements {
    const Tensor& tensor;
    std::byte* bytes;

    std::byte* at(std::uint32_t x, std::uint32_t y, std::uint32_t channel) const {
        return bytes + offset_in(tensor, x, y, channel);
    }
    // For tensors of bytes only; halves go through read_half.
    std::int32_t value(std::byte byte) const {
        return tensor.element == Element::int8 ? static_cast<std::int8_t>(byte)
                                               : static_cast<std::uint8_t>(byte);
    }
};

// Asks for the bytes from the first element to the end of the last one. Two rows of 3 bytes with a
// row stride of 64 need 64 + 2 + 1 = 67.
std::span<std::byte> memory_of(const Tensor& it, std::uint32_t objects, const Memory& memory,
                               Access access) {
    const auto last = offset_in(it, it.width - 1, it.height - 1, it.channels - 1, objects - 1);
    return memory(it.place, last + (it.element == Element::half ? 2 : 1), access);
}

/// Calls visit(x, y, place in the window) for the input's pixels under an output's window.
template <typename Visit>
void under_window(const Registers& layer, std::uint32_t out_x, std::uint32_t out_y, Visit visit) {
    const Window& window = layer.window;
    for (std::uint32_t row = 0; row < window.height; ++row) {
        for (std::uint32_t column = 0; column < window.width; ++column) {
            // In the padding before the input, these wrap around.
            const std::uint32_t x = out_x * window.step_x + column - window.left;
            const std::uint32_t y = out_y * window.step_y + row - window.top;
            // One comparison covers both sides: with left at 1, the first column of output 0
            // becomes 0xffffffff, which is no less than any width. Skipped pixels still count in
            // the place, so weights stay with their pixels.
            if (x < layer.input.width && y < layer.input.height)
                visit(x, y, row * window.width + column);
        }
    }
}

/// Calls make(x, y, where it goes) for a channel of the output.
template <typename Make>
void fill(const Elements& output, std::uint32_t channel, Make make) {
    for (std::uint32_t y = 0; y < output.tensor.height; ++y)
        for (std::uint32_t x = 0; x < output.tensor.width; ++x)
            make(x, y, output.at(x, y, channel));
}

// min must not exceed max, which makes_sense has checked. A negative result keeps its low eight
// bits, so -1 is stored as 0xff.
std::byte clamped(std::int32_t value, const Registers& layer) {
    return static_cast<std::byte>(std::clamp(value, layer.min, layer.max));
}

void pool(const Registers& layer, const Elements& input, const Elements& output) {
    for (std::uint32_t channel = 0; channel < layer.output.channels; ++channel)
        fill(output, channel, [&](std::uint32_t out_x, std::uint32_t out_y, std::byte* result) {
            // Never reaches the output, since touches grants every window at least one pixel.
            std::int32_t largest = INT32_MIN;
            under_window(layer, out_x, out_y, [&](std::uint32_t x, std::uint32_t y, std::uint32_t) {
                largest = std::max(largest, input.value(*input.at(x, y, channel)));
            });
            *result = clamped(largest, layer);
        });
}

void correlate(const Registers& layer, const Elements& input, const Elements& output,
               std::span<const std::byte> weights) {
    fill(output, 0, [&](std::uint32_t out_x, std::uint32_t out_y, std::byte* result) {
        // Sums of floats depend on their order, so another nesting of these loops could change the
        // last bits of a result.
        float sum = 0;
        under_window(layer, out_x, out_y, [&](std::uint32_t x, std::uint32_t y, std::uint32_t at) {
            for (std::uint32_t channel = 0; channel < layer.input.channels; ++channel)
                sum += read_half(input.at(x, y, channel)) *
                       read_half(&weights[std::size_t{channel} * layer.weights_stride + 2 * at]);
        });
        write_half(result, sum * layer.scale);
    });
}

void write_sum(std::byte* result, std::int32_t sum, const Registers& layer) {
    // Converting a float too large for an int32 is undefined, hence the clamp before the cast. It
    // can't change a result: even with the zero point added, 1024 - 128 = 896 is above every max,
    // and -1024 + 255 = -769 below every min.
    constexpr float beyond_any_clamp = 1024;
    const float scaled = static_cast<float>(sum) * layer.scale;
    // Halves get neither a zero point nor the limits.
    if (layer.output.element == Element::half) return write_half(result, scaled);
    const float rounded = std::nearbyint(std::clamp(scaled, -beyond_any_clamp, beyond_any_clamp));
    *result = clamped(static_cast<std::int32_t>(rounded) + layer.output.zero, layer);
}

/// A weight that isn't 0. Networks made by hand have few of them in large windows.
struct Tap {
    std::uint32_t column, row, channel;
    std::int32_t weight;
};

// How many input channels one output channel reads: 32 channels in 4 groups give 8.
std::uint32_t depth_of(const Registers& layer) { return layer.input.channels / layer.groups; }

std::vector<Tap> taps_of(const Registers& layer, std::span<const std::byte> weights,
                         std::uint32_t channel) {
    const Window& window = layer.window;
    const std::uint32_t depth = depth_of(layer);
    // The first input channel of this output's group. With 8 inputs, 4 outputs and 2 groups,
    // output 3 is in group 1 and starts at input 4.
    const std::uint32_t first = channel / (layer.output.channels / layer.groups) * depth;
    const std::byte* weight = &weights[std::size_t{channel} * window.width * window.height * depth];
    std::vector<Tap> taps;
    // The nesting follows the weights in memory, channels innermost, then columns, then rows. The
    // pointer moves on for zeros as well.
    for (std::uint32_t row = 0; row < window.height; ++row)
        for (std::uint32_t column = 0; column < window.width; ++column)
            for (std::uint32_t i = 0; i < depth; ++i, ++weight)
                if (*weight != std::byte{})
                    taps.push_back({column, row, first + i, static_cast<std::int8_t>(*weight)});
    return taps;
}

/// Adds a tap's share to a row of sums, which wrap around as accumulators do.
void accumulate(const Registers& layer, const Elements& input, const Tap& tap, std::uint32_t out_y,
                std::span<std::uint32_t> sums) {
    const Tensor& in = layer.input;
    const Window& window = layer.window;
    const std::uint32_t y = out_y * window.step_y + tap.row - window.top; // wraps in the padding
    if (y >= in.height) return;
    // The first output for which the tap is at this column of the input, or beyond.
    const auto reaches = [&](std::uint32_t x) -> std::size_t {
        const std::uint32_t padded = x + window.left;
        return padded > tap.column ? (padded - tap.column + window.step_x - 1) / window.step_x : 0;
    };
    // If the tap misses the input for every output, first isn't below end and the loop doesn't
    // run.
    const std::size_t first = reaches(0), end = std::min(reaches(in.width), sums.size());

    // Flipping the sign bit makes a signed byte an unsigned one that is 128 larger.
    const std::int32_t flip = in.element == Element::int8 ? 0x80 : 0, zero = in.zero + flip;
    const std::int32_t weight = tap.weight;
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(input.bytes);
    const std::uint64_t stride = std::uint64_t{window.step_x} * in.column_stride;
    std::uint64_t at =
        offset_in(in, first * window.step_x + tap.column - window.left, y, tap.channel);
    std::uint32_t* const row = sums.data();
    for (std::size_t x = first; x < end; ++x, at += stride)
        row[x] += static_cast<std::uint32_t>(((bytes[at] ^ flip) - zero) * weight);
}

void convolve(const Registers& layer, const Elements& input, const Elements& output,
              std::span<const std::byte> weights, std::span<const std::byte> biases) {
    // One row of sums, used again for each row and channel of the output.
    std::vector<std::uint32_t> sums(layer.output.width);
    for (std::uint32_t channel = 0; channel < layer.output.channels; ++channel) {
        // Found once per channel, because the weights are the same for every row.
        const std::vector<Tap> taps = taps_of(layer, weights, channel);
        std::uint32_t bias;
        std::memcpy(&bias, &biases[4 * channel], sizeof(bias));
        for (std::uint32_t y = 0; y < layer.output.height; ++y) {
            // Each row starts over from the bias, so nothing remains of the row before.
            std::ranges::fill(sums, bias);
            for (const Tap& tap : taps)
                accumulate(layer, input, tap, y, sums);
            for (std::uint32_t x = 0; const std::uint32_t sum : sums)
                write_sum(output.at(x++, y, channel), static_cast<std::int32_t>(sum), layer);
        }
    }
}

} // namespace

// Returns the number of steps the layer takes, 0 for an idle one, or nothing if it is refused. An
// output of 8 by 8 by 16 with a 3 by 3 window over 8 channels takes 1024 * 72 = 73728 for each
// object.
std::optional<std::uint64_t> compute(const Registers& layer, const Memory& memory) {
    if (layer.operation == Operation::idle) return 0;
    if (!makes_sense(layer)) return std::nullopt;
    const Tensor &in = layer.input, &out = layer.output;
    const bool pools = layer.operation == Operation::max_pooling;
    const bool convolves = layer.operation == Operation::convolution;
    const std::uint64_t window = std::uint64_t{layer.window.width} * layer.window.height;
    // What one output element reads: its own channel when pooling, its group's channels in a
    // convolution, all of them in a correlation.
    const std::uint64_t kernel = window * (pools ? 1 : convolves ? depth_of(layer) : in.channels);
    const std::uint64_t elements = std::uint64_t{out.width} * out.height * out.channels;
    // Has to come before the product below. With elements at most 2^30, a kernel at most 2^24 and
    // 16 objects, it stays within 2^58.
    if (elements > steps_max) return std::nullopt;
    const std::uint64_t steps = elements * kernel * layer.objects;

    const std::span inputs = memory_of(in, layer.objects, memory, Access::read);
    const std::span outputs = memory_of(out, layer.objects, memory, Access::write);
    std::span<std::byte> weights, biases;
    if (convolves) {
        weights = memory(layer.weights, kernel * out.channels, Access::read);
        biases = memory(layer.bias, 4 * out.channels, Access::read);
    } else if (!pools) {
        // The last channel needs only its own weights, two bytes each, not a full stride.
        const std::uint64_t last = std::uint64_t{in.channels - 1} * layer.weights_stride;
        weights = memory(layer.weights, last + 2 * window, Access::read);
    }
    // An empty span means that the memory can't be had, and the layer is then refused before any
    // output is written.
    if (steps > steps_max || inputs.empty() || outputs.empty() || (!pools && weights.empty()) ||
        (convolves && biases.empty()))
        return std::nullopt;

    // Objects differ only in where their input and output start; weights and biases serve them
    // all.
    for (std::uint64_t object = 0; object < layer.objects; ++object) {
        const Elements input{in, &inputs[object * in.object_stride]};
        const Elements output{out, &outputs[object * out.object_stride]};
        if (pools)
            pool(layer, input, output);
        else if (convolves)
            convolve(layer, input, output, weights, biases);
        else
            correlate(layer, input, output, weights);
    }
    return steps;
}

} // namespace chip::layer
