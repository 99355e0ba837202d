/*
 * Decodes raw network outputs into places, sizes and scores. element reads one value at the offset
 * that the tensor's layout gives, and the other functions build on it. The face detector's answer
 * is the peak of one plane, with the box read from the other planes at the same cell. The scene
 * detector's answer comes from decoding every box of every cell at every scale and keeping the
 * best score.
 */
#include "chip/host/neural/builtin/readings.h"

#include "chip/devices/neural/half.h"

namespace chip::builtin {

float element(Result result, const Tensor& tensor, std::uint32_t x, std::uint32_t y,
              std::uint32_t channel, std::uint32_t object) {
    const std::byte* const at = &result[offset_of(tensor, x, y, channel, object)];
    if (tensor.element == Element::half) return layer::read_half(at);
    return tensor.element == Element::int8 ? float(static_cast<std::int8_t>(*at))
                                           : float(static_cast<std::uint8_t>(*at));
}

// The search starts from the value at 0, 0 and not from zero, so it also works where all values
// are negative.
Peak peak(Result result, const Tensor& tensor, std::uint32_t channel, std::uint32_t object) {
    Peak best{0, 0, element(result, tensor, 0, 0, channel, object)};
    for (std::uint32_t y = 0; y < tensor.height; ++y)
        for (std::uint32_t x = 0; x < tensor.width; ++x)
            if (const float it = element(result, tensor, x, y, channel, object); it > best.value)
                best = {x, y, it};
    return best;
}

// When nothing matches, the result is cell 0, 0 with a score of 0 and whatever box that cell
// holds, so look at the score before the place.
Sighting strongest_face(Result result) {
    const Peak best = peak(result, face::output, face::match);
    const auto plane = [&](face::Plane it) {
        return element(result, face::output, best.column, best.row, it);
    };
    const auto offset = [&](face::Plane it) {
        return (plane(it) - face::offset_zero) * face::offset_scale;
    };
    return {0,
            best.column,
            best.row,
            best.value / 255,
            face::columns.at(best.column) + offset(face::dx),
            face::rows.at(best.row) + offset(face::dy),
            plane(face::size)};
}

namespace {

// Decodes one box of one cell. Each output holds the channels of its boxes one after the other:
// with 4 offsets to a box, box 1 has channels 4 to 7.
Sighting sighting(Result result, std::uint32_t number, std::uint32_t box, std::uint32_t x,
                  std::uint32_t y) {
    const detection::Scale& scale = detection::scales[number];
    const auto value = [&](const detection::Output& it, std::uint32_t a_box, std::uint32_t n) {
        return it.scale * element(result, scale.of(it, a_box), x, y, box * a_box + n);
    };
    float logit = value(scale.classes, scale.has_negatives() ? 1 : 2, 0);
    // The score is a sigmoid of the lead that the positive logit has over its rival. The rival is
    // the largest of several negatives at a scale that has them, and otherwise the first of the
    // box's two classes.
    if (scale.has_negatives()) {
        float negative = -INFINITY;
        for (std::uint32_t n = 0; n < detection::negative_logits; ++n)
            negative = std::fmax(negative, value(scale.negatives, detection::negative_logits, n));
        logit -= negative;
    } else {
        logit = value(scale.classes, 2, 1) - logit;
    }
    // Offsets count in box sizes and the size is a logarithm, so three zeros mean a box of exactly
    // this size at the cell's own place.
    const float size = scale.box_size[box];
    return {number,
            x,
            y,
            1 / (1 + std::exp(-logit)),
            scale.columns.at(x) + size * value(scale.offsets, 4, 0),
            scale.rows.at(y) + size * value(scale.offsets, 4, 1),
            size * std::exp(value(scale.offsets, 4, 2))};
}

} // namespace

Sighting strongest_detection(Result result) {
    Sighting best = {};
    for (std::uint32_t number = 0; const detection::Scale& scale : detection::scales) {
        for (std::uint32_t box = 0; box < scale.boxes; ++box)
            for (std::uint32_t y = 0; y < scale.rows.count; ++y)
                for (std::uint32_t x = 0; x < scale.columns.count; ++x)
                    if (const Sighting it = sighting(result, number, box, x, y);
                        it.score > best.score)
                        best = it;
        ++number;
    }
    return best;
}

// A softmax over the channels at column 0, row 0. The scale turns stored steps into logits, so it
// has to go in before the exponential.
float probability(Result result, const Tensor& logits, float scale, std::uint32_t channel,
                  std::uint32_t object) {
    const auto odds = [&](std::uint32_t n) {
        return std::exp(scale * element(result, logits, 0, 0, n, object));
    };
    float sum = 0;
    for (std::uint32_t n = 0; n < logits.channels; ++n)
        sum += odds(n);
    return odds(channel) / sum;
}

} // namespace chip::builtin
