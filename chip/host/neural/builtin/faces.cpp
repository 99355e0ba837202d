// The networks that look at a face that has been found, and the one for a covered lens.

#include "chip/host/neural/builtin/card_finder.h"
#include "chip/host/neural/builtin/networks.h"

#include <algorithm>
#include <cmath>

namespace chip::builtin {

namespace {

std::uint32_t nearest(float value) { return static_cast<std::uint32_t>(std::lround(value)); }

/// Two layers. A pixel for each eye, the picture's left first. Around it, the channels are the
/// brightest spot of an eye's size, and 255 less the darkest.
Tensor look_at_eyes(Builder& net, const Tensor& brightness, float card) {
    constexpr std::uint32_t step = 2;
    const std::uint32_t spot = nearest(0.11f * card), reach = nearest(0.14f * card / step);
    const std::uint32_t apart = nearest(2 * eye_across * card / step), around = 2 * reach + 1;
    const auto corner = [&](float from_centre) {
        const float centre = static_cast<float>(brightness.width) / 2 + from_centre * card;
        return nearest(centre - static_cast<float>(spot) / 2) - step * reach;
    };
    const Tensor region = crop(brightness, corner(-eye_across), corner(eye_down),
                               step * (apart + around - 1) + spot, step * (around - 1) + spot);
    Filter mean(spot, spot, 1);
    mean.add_mean(0, 0, static_cast<float>(spot), static_cast<float>(spot), 1);
    const Tensor spots = net.convolve(region, {mean, mean.scaled(-1, 255)}, {step, step},
                                      net.scratch(apart + around, around, 2));
    return net.pool(spots, around, around, {apart, 1}, net.scratch(2, 1, 2));
}

/// The logit of closed eyes, by the mean of so many. A closed eye is too thin to darken a spot by
/// half.
Filter closed_eyes(std::uint32_t eyes, float scale) {
    constexpr float darkest_share = 0.52f, logit_a_level = 0.1f;
    Filter it(eyes, 1, 2);
    it.add_mean(0, 0, static_cast<float>(eyes), 1, -darkest_share, 0);
    it.add_mean(0, 0, static_cast<float>(eyes), 1, -1, 1);
    it.bias = 255;
    return it.scaled(logit_a_level / scale);
}

} // namespace

Procedure attention_network(std::uint32_t) {
    Builder net(face_crop, attention::output.object_stride);
    const Filter closed = closed_eyes(2, attention::scale);
    net.convolve(look_at_eyes(net, face_crop, face_in_crop), {closed.scaled(0), closed}, {},
                 attention::output);
    return net.procedure;
}

/// Each match of the card lights the cells in which its landmarks lie. Nothing is ever occluded.
Procedure landmark_network(std::uint32_t) {
    constexpr std::uint32_t pixel = 4, cell = 2, reach = 10, window = 2 * reach + cell;
    constexpr float nothing = -8, for_match = 1.5f; // logits
    const std::vector sizes{face_in_crop / 1.15f, face_in_crop, face_in_crop * 1.15f};
    Builder net(face_crop, landmarks::output.object_stride);
    const Grid grid{net.shrink(face_crop, pixel, pixel), pixel, pixel};
    const Tensor matches =
        match_cards(net, grid, sizes, 0, 0, grid.brightness.width, grid.brightness.height);

    Filters maps(landmarks::output.channels, Filter(window, window, matches.channels));
    for (std::size_t n = 0; n < std::size(landmarks::points); ++n) {
        for (std::uint32_t size = 0; size < sizes.size(); ++size) {
            const float left = reach - landmarks::points[n].x * sizes[size] / pixel;
            const float top = reach - landmarks::points[n].y * sizes[size] / pixel;
            maps[n].add_mean(left, top, left + cell, top + cell,
                             cell * cell * for_match / full_match, size);
        }
    }
    for (Filter& map : maps)
        map = map.scaled(1 / landmarks::scale, nothing / landmarks::scale);
    net.convolve(matches, maps, {cell, cell, reach, reach}, landmarks::output);
    return net.procedure;
}

/// A cell is blank when nothing in it or next to it is above the noise.
Procedure obstruction_network(std::uint32_t) {
    constexpr float blank = 6, for_level = -0.75f; // logits
    Builder net(obstruction::input, obstruction::output.object_stride);
    const Tensor largest = net.pool(obstruction::input, 8, 8, {4, 4, 2, 2}, net.scratch(32, 32, 1));
    Filter logit(1, 1, 1);
    logit.at(0, 0, 0) = for_level;
    logit.bias = blank;
    net.convolve(largest, {logit.scaled(1 / obstruction::scale)}, {}, obstruction::output);
    return net.procedure;
}

/// A card never smiles, looks straight ahead, and has its eyes in their places.
Procedure attribute_network(std::uint32_t objects) {
    namespace out = attributes;
    constexpr float certain = 5; // a logit
    Builder net(out::input, out::output_size, objects);
    const Tensor eyes = look_at_eyes(net, net.shrink(out::input, 2, 2), out::face_in_crop / 2);
    for (std::uint32_t eye = 0; const out::Output& blink : {out::blink_right, out::blink_left}) {
        const Filter closed = closed_eyes(1, blink.scale);
        net.convolve(crop(eyes, eye++, 0, 1, 1),
                     {closed.scaled(0), closed, closed.scaled(0, -certain / blink.scale)}, {},
                     blink.tensor);
    }

    const auto constant = [&](const out::Output& output, std::vector<float> values) {
        for (float& value : values)
            value /= output.scale;
        net.convolve(eyes, constants(values, eyes.channels), {}, output.tensor);
    };
    constant(out::smile, {certain, 0});
    for (const out::Output& angle : {out::pitch, out::yaw, out::roll}) {
        std::vector<float> bins(angle.tensor.channels);
        bins[bins.size() / 2 - 1] = bins[bins.size() / 2] = certain; // 0 degrees lies between them
        constant(angle, bins);
    }
    constexpr float card = out::face_in_crop / out::input.width, y = 0.5f + eye_down * card;
    constant(out::eyes, {0.5f - eye_across * card, y, 0.5f + eye_across * card, y});
    return net.procedure;
}

} // namespace chip::builtin
