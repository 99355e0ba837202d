#include "chip/host/neural/procedure.h"

#include "arch/round_up.h"
#include "chip/devices/neural/layer.h"

#include <algorithm>

namespace chip {

layer::Tensor packed(const TensorShape& shape, layer::Place place) {
    const std::uint32_t element = shape.element == layer::Element::half ? 2 : 1;
    return {.place = place,
            .element = shape.element,
            .zero = shape.zero,
            .width = shape.width,
            .height = shape.height,
            .channels = shape.channels,
            .column_stride = element * shape.channels,
            .row_stride = element * shape.width * shape.channels,
            .channel_stride = element,
            .object_stride = element * shape.size()};
}

Procedure lay_out(const Network& network) {
    constexpr std::uint32_t alignment = 64;
    const auto works = [](const NetworkLayer& it) {
        return it.operation != layer::Operation::idle;
    };
    std::uint32_t half = alignment;
    TensorShape shape = network.input;
    for (const NetworkLayer& it : network.layers) {
        shape = it.output(shape);
        half = std::max<std::uint32_t>(half, arch::round_up(shape.size(), alignment));
    }
    Procedure procedure{{}, {network.input.size()}, shape.size(), 2 * half};

    auto working = std::ranges::count_if(network.layers, works);
    shape = network.input;
    layer::Tensor input = packed(shape, {input_bar, 0});
    for (const NetworkLayer& it : network.layers) {
        layer::Tensor output = input;
        if (works(it)) {
            shape = it.output(shape);
            output = --working == 0 ? packed(shape, {output_bar, 0})
                                    : packed(shape, {scratch_bar, working % 2 ? half : 0});
        }
        procedure.steps.push_back({it, input, output});
        input = output;
    }
    return procedure;
}

layer::Registers describe(const Step& step, std::vector<std::byte>& kernel) {
    const auto keep = [&](const auto& values) {
        kernel.resize(arch::round_up(kernel.size(), std::size_t{16}));
        const layer::Place place{kernel_bar, static_cast<std::uint32_t>(kernel.size())};
        const std::span bytes = std::as_bytes(std::span(values));
        kernel.insert(kernel.end(), bytes.begin(), bytes.end());
        return place;
    };
    const NetworkLayer& it = step.layer;
    const std::int32_t lowest = step.output.element == layer::Element::int8 ? -128 : 0;
    return {
        .operation = it.operation,
        .input = step.input,
        .output = step.output,
        .objects = step.objects,
        .window = {it.width, it.height, it.step_x, it.step_y, it.padding.left, it.padding.top},
        .min = std::max(it.min, lowest),
        .max = std::min(it.max, lowest + 255),
        .groups = it.groups,
        .weights = it.operation == layer::Operation::correlation ? step.weights : keep(it.weights),
        .bias = keep(it.bias),
        .scale = it.scale,
        .weights_stride = step.weights_stride,
    };
}

std::vector<std::byte> compute(const Procedure& procedure,
                               std::vector<std::vector<std::byte>> inputs) {
    std::vector<std::byte> buffers[second_input_bar + 1];
    buffers[scratch_bar].resize(procedure.scratch);
    buffers[output_bar].resize(procedure.output);
    std::ranges::move(inputs, &buffers[input_bar]);
    const auto memory = [&](layer::Place place, std::uint64_t size, layer::Access) {
        const std::span all(buffers[place.bar]);
        return place.offset + size <= all.size() ? all.subspan(place.offset, size) : all.first(0);
    };
    for (const Step& step : procedure.steps)
        if (!layer::compute(describe(step, buffers[kernel_bar]), memory)) return {};
    return buffers[output_bar];
}

} // namespace chip
