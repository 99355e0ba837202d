// The tracker's two networks. Both make the same features, of edges and spots; those of the
// exemplar's middle are the template, which the second slides over those of the instance.

#include "chip/host/neural/builtin/builder.h"
#include "chip/host/neural/builtin/networks.h"

namespace chip::builtin {

namespace {

constexpr std::uint32_t feature_window = 4, feature_count = 3;

/// Further channels of the output are 0.
Tensor make_features(Builder& net, const Tensor& picture, const Tensor& output) {
    constexpr float level = 1.0f / 255;
    Filters filters(output.channels, Filter(feature_window, feature_window, 1));
    filters[0].add_mean(0, 1, 2, 3, -level); // brighter to the right
    filters[0].add_mean(2, 1, 4, 3, level);
    filters[1].add_mean(1, 0, 3, 2, -level); // brighter below
    filters[1].add_mean(1, 2, 3, 4, level);
    filters[2].add_mean(0, 0, 4, 4, -2 * level); // brighter than its surroundings
    filters[2].add_mean(1, 1, 3, 3, 2 * level);
    return net.convolve(net.shrink(picture, tracker::stride, tracker::stride), filters, {}, output);
}

} // namespace

Procedure template_network(std::uint32_t objects) {
    using namespace tracker;
    constexpr std::uint32_t side = (template_.width - 1 + feature_window) * stride;
    constexpr std::uint32_t margin = (exemplar.width - side) / 2;
    Builder net(exemplar, objects * template_.object_stride, objects);
    make_features(net, crop(exemplar, margin, margin, side, side), template_);
    return net.procedure;
}

Procedure correlation_network(std::uint32_t objects) {
    using namespace tracker;
    constexpr std::uint32_t side = scores.width - 1 + template_.width;
    Builder net(instance, objects * scores.object_stride, objects);
    net.procedure.inputs.push_back(objects * template_.object_stride);
    const Tensor features =
        make_features(net, instance, net.scratch(side, side, feature_count, Element::half));

    // Each object has weights of its own, and so a step of its own.
    for (std::uint32_t object = 0; object < objects; ++object) {
        Step step{.layer = {.operation = layer::Operation::correlation,
                            .width = template_.width,
                            .height = template_.height},
                  .input = features,
                  .output = scores,
                  .weights = {second_input_bar, object * template_.object_stride},
                  .weights_stride = template_.channel_stride};
        step.input.place.offset = offset_of(features, 0, 0, 0, object);
        step.output.place.offset = offset_of(scores, 0, 0, 0, object);
        net.procedure.steps.push_back(step);
    }
    return net.procedure;
}

} // namespace chip::builtin
