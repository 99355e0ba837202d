// The two networks that search a whole picture.

#include "chip/host/neural/builtin/card_finder.h"
#include "chip/host/neural/builtin/networks.h"

#include <cmath>

namespace chip::builtin {

namespace {

/// Each is about a fifth larger than the one before, which is as far as a match reaches.
std::vector<float> sizes_from(float smallest, std::size_t count) {
    std::vector<float> sizes{smallest};
    while (sizes.size() < count)
        sizes.push_back(sizes.back() * 1.189f);
    return sizes;
}

/// The same logits for each box: one bin is certain.
void certain_bin(Builder& net, const Tensor& any, const detection::Scale& scale,
                 const detection::Output& output, std::uint32_t bins, std::uint32_t bin) {
    constexpr float certain = 5;
    std::vector<float> logits(scale.boxes * bins);
    for (std::uint32_t box = 0; box < scale.boxes; ++box)
        logits[box * bins + bin] = certain / output.scale;
    net.convolve(any, constants(logits, any.channels), {}, scale.of(output, bins));
}

/// Cards are reported with one of the scale's boxes. Without cells, none is ever seen.
void write_scale(Builder& net, const Tensor& any, const detection::Scale& scale, const Cells* cells,
                 std::uint32_t box) {
    constexpr float no_card = -3.5f, for_strength = 0.3f; // logits; the background's is 0
    constexpr std::uint32_t sides = 4;
    const Tensor& input = cells != nullptr ? cells->features : any;
    const std::uint32_t logits = scale.has_negatives() ? 1 : 2;
    Filters classes = constants(std::vector<float>(scale.boxes * logits), input.channels);
    Filters offsets = constants(std::vector<float>(scale.boxes * sides), input.channels);
    for (std::uint32_t face = logits - 1; face < classes.size(); face += logits)
        classes[face].bias = no_card / scale.classes.scale;
    if (cells != nullptr) {
        const float size = scale.box_size[box], steps = 1 / scale.offsets.scale;
        Filter& face = classes[(box + 1) * logits - 1];
        face = cells->strength.scaled(for_strength / scale.classes.scale, face.bias);
        offsets[box * sides] = cells->dx.scaled(steps / size);
        offsets[box * sides + 1] = cells->dy.scaled(steps / size);
        offsets[box * sides + 2] = offsets[box * sides + 3] =
            cells->log_size.scaled(steps, -steps * std::log(size));
    }
    net.convolve(input, classes, {}, scale.of(scale.classes, logits));
    net.convolve(input, offsets, {}, scale.of(scale.offsets, sides));
    if (scale.has_negatives()) {
        const std::vector<float> zeros(scale.boxes * detection::negative_logits);
        net.convolve(any, constants(zeros, any.channels), {},
                     scale.of(scale.negatives, detection::negative_logits));
    }
    certain_bin(net, any, scale, scale.roll, detection::roll_bins, detection::upright_bin);
    certain_bin(net, any, scale, scale.yaw, detection::yaw_bins, detection::frontal_bin);
}

} // namespace

/// Cards of 50 to 150 pixels.
Procedure face_detector(std::uint32_t) {
    Builder net(face::input, face::output.object_stride);
    const Grid grid{net.shrink(face::input, 5, 4), 5, 4};
    const Cells cells = find_cards(net, grid, sizes_from(52, 7), face::columns, face::rows);

    // The match has a layer of its own: its weight would leave the others too few bits.
    net.convolve(cells.features, {cells.strength}, {}, channels(face::output, face::match, 1));
    const std::uint32_t others = face::output.channels - 1;
    Filters box = constants(std::vector<float>(others), cells.features.channels);
    box[face::dx - 1] = cells.dx.scaled(1 / face::offset_scale, face::offset_zero);
    box[face::dy - 1] = cells.dy.scaled(1 / face::offset_scale, face::offset_zero);
    box[face::size - 1] = cells.size;
    net.convolve(cells.features, box, {}, channels(face::output, 1, others));
    return net.procedure;
}

/// Cards of 40 to 350 pixels: scales 1 to 4 each search a picture half as wide as the one before.
Procedure scene_detector(std::uint32_t) {
    constexpr std::size_t searching_first = 1, searching_last = 4;
    constexpr std::uint32_t boxes[] = {0, 1, 0, 1, 1, 0}; // the nearest to the sizes of its cards
    Builder net(detection::input, detection::output_size);
    Grid grid{net.shrink(detection::input, 4, 4), 4, 4};
    const Tensor any = grid.brightness;
    for (std::size_t n = 0; n < std::size(detection::scales); ++n) {
        const detection::Scale& scale = detection::scales[n];
        if (n < searching_first || n > searching_last) {
            write_scale(net, any, scale, nullptr, 0);
            continue;
        }
        if (n != searching_first)
            grid = {net.shrink(grid.brightness, 2, 2), 2 * grid.pixel_width, 2 * grid.pixel_height};
        const std::vector sizes = sizes_from(10 * grid.pixel_width, n == searching_last ? 2 : 4);
        const Cells cells = find_cards(net, grid, sizes, scale.columns, scale.rows);
        write_scale(net, any, scale, &cells, boxes[n]);
    }
    return net.procedure;
}

} // namespace chip::builtin
