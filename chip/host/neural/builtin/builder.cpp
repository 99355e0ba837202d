#include "chip/host/neural/builtin/builder.h"

#include <algorithm>
#include <cmath>

namespace chip::builtin {

void Filter::add_mean(float left, float top, float right, float bottom, float weight,
                      std::uint32_t channel) {
    const auto share = [](std::uint32_t pixel, float from, float to) {
        const auto start = static_cast<float>(pixel);
        return std::max(std::min(start + 1, to) - std::max(start, from), 0.0f) / (to - from);
    };
    for (std::uint32_t y = 0; y < height_; ++y)
        for (std::uint32_t x = 0; x < width_; ++x)
            at(x, y, channel) += weight * share(x, left, right) * share(y, top, bottom);
}

Filter Filter::scaled(float factor, float addend) const {
    Filter it = *this;
    for (float& weight : it.weights_)
        weight *= factor;
    it.bias = bias * factor + addend;
    return it;
}

Filters constants(const std::vector<float>& values, std::uint32_t depth) {
    Filters filters;
    for (const float value : values)
        filters.emplace_back(1, 1, depth).bias = value;
    return filters;
}

Tensor crop(Tensor it, std::uint32_t x, std::uint32_t y, std::uint32_t width,
            std::uint32_t height) {
    it.place.offset = offset_of(it, x, y);
    it.width = width;
    it.height = height;
    return it;
}

Tensor channels(Tensor it, std::uint32_t first, std::uint32_t count) {
    it.place.offset = offset_of(it, 0, 0, first);
    it.channels = count;
    return it;
}

Builder::Builder(const Tensor& input, std::uint32_t output_size, std::uint32_t objects)
    : procedure{.inputs = {objects * input.object_stride}, .output = output_size},
      objects_(objects) {}

Tensor Builder::scratch(std::uint32_t width, std::uint32_t height, std::uint32_t channels,
                        Element element) {
    const Tensor it = packed({width, height, channels, element}, {scratch_bar, procedure.scratch});
    procedure.scratch += row_bytes(objects_ * it.object_stride);
    return it;
}

Tensor Builder::convolve(const Tensor& input, const Filters& filters, const Moves& moves,
                         const Tensor& output) {
    float largest = 0;
    for (const Filter& filter : filters)
        for (const float weight : filter.weights_)
            largest = std::max(largest, std::fabs(weight));
    NetworkLayer it{.operation = layer::Operation::convolution,
                    .width = filters[0].width_,
                    .height = filters[0].height_,
                    .step_x = moves.step_x,
                    .step_y = moves.step_y,
                    .padding = {moves.left, moves.top},
                    .groups = input.channels / filters[0].depth_,
                    .scale = (largest != 0 ? largest : 1) / 127};
    for (const Filter& filter : filters) {
        // What one weight loses in rounding the next one gets, so that their sum stays right.
        float rest = 0;
        for (const float weight : filter.weights_) {
            const float wanted = weight != 0 ? weight / it.scale + rest : 0;
            const float rounded = std::clamp(std::round(wanted), -127.0f, 127.0f);
            if (weight != 0) rest = wanted - rounded;
            it.weights.push_back(static_cast<std::int8_t>(rounded));
        }
        it.bias.push_back(static_cast<std::int32_t>(std::lround(filter.bias / it.scale)));
    }
    procedure.steps.push_back({it, input, output, objects_});
    return output;
}

Tensor Builder::pool(const Tensor& input, std::uint32_t width, std::uint32_t height,
                     const Moves& moves, const Tensor& output) {
    const NetworkLayer it{.operation = layer::Operation::max_pooling,
                          .width = width,
                          .height = height,
                          .step_x = moves.step_x,
                          .step_y = moves.step_y,
                          .padding = {moves.left, moves.top}};
    procedure.steps.push_back({it, input, output, objects_});
    return output;
}

Tensor Builder::shrink(const Tensor& input, std::uint32_t across, std::uint32_t down) {
    const Tensor lit = input.channels == 1 ? input : channels(input, 1, 2);
    Filter mean(across, down, lit.channels);
    for (std::uint32_t channel = 0; channel < lit.channels; ++channel)
        mean.add_mean(0, 0, static_cast<float>(across), static_cast<float>(down),
                      1.0f / static_cast<float>(lit.channels), channel);
    return convolve(lit, {mean}, {across, down},
                    scratch(input.width / across, input.height / down, 1));
}

} // namespace chip::builtin
