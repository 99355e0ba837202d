/*
 * Makes repeatable example inputs for each network. sample_object paints one card for a slot,
 * shifted by an amount that follows from its number, and sample_inputs joins as many objects as
 * the procedure takes. The correlation also needs templates, which are computed here by running
 * the exemplar network first.
 */
#include "chip/host/neural/builtin/samples.h"

#include "chip/host/neural/builtin/networks.h"

namespace chip::builtin {

namespace {

Bytes sample_object(std::uint32_t slot, std::uint32_t number) {
    // Number 3 gives dx 6, dy -4 and closed eyes. The face detector's card then lies at 105 + 48 =
    // 153 and 112 - 32 = 80.
    const auto dx = static_cast<float>(number * 2 % 7), dy = -static_cast<float>(number * 3 % 5);
    const bool eyes_open = number % 2 == 0;
    const auto card = [&](const Tensor& input, float x, float y, float size, float moves) {
        return paint(card_on_wall(x + moves * dx, y + moves * dy, size, eyes_open), input);
    };
    switch (slot) {
    case NEXO_NET_Z415_FD2D:
        return card(face::input, 105, 112, 80, 8);
    case NEXO_NET_AICAM_SSD:
        return card(detection::input, 283.5f, 203.5f, 90, 20);
    case NEXO_NET_KESTO_TRK_EXEMPLAR:
        return card(tracker::exemplar, 32, 32, 32, 0.25f);
    case NEXO_NET_KESTO_TRK_XCORR:
        return card(tracker::instance, 64, 64, 32, 4);
    case NEXO_NET_KESTO_ATTR:
        return card(attributes::input, 64, 64, attributes::face_in_crop, 0.5f);
    case NEXO_NET_Z415_OD:
        // There is no wall here, so all around the card stays 0.
        return paint(subjects::face_card(64 + dx, 64 + dy, 80), obstruction::input);
    default:
        return normalise(card(face_crop, 64, 64, face_in_crop, 1));
    }
}

} // namespace

std::vector<Bytes> sample_inputs(std::uint32_t slot, std::uint32_t procedure,
                                 std::uint32_t variant) {
    std::vector<Bytes> inputs(1);
    for (std::uint32_t object = 0; object <= procedure; ++object) {
        // Object 1 of variant 0 equals object 0 of variant 1.
        const Bytes bytes = sample_object(slot, variant + object);
        inputs[0].insert(inputs[0].end(), bytes.begin(), bytes.end());
    }
    // The same procedure and variant make template n belong to the card in instance n. The inner
    // call is for another slot, so it goes no deeper.
    if (slot == NEXO_NET_KESTO_TRK_XCORR)
        inputs.push_back(compute(procedure_of(NEXO_NET_KESTO_TRK_EXEMPLAR, procedure),
                                 sample_inputs(NEXO_NET_KESTO_TRK_EXEMPLAR, procedure, variant)));
    return inputs;
}

} // namespace chip::builtin
