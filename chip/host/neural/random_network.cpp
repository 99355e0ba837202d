#include "chip/host/neural/random_network.h"

#include <algorithm>

namespace chip {

namespace {

class Dice {
  public:
    explicit Dice(std::uint32_t seed) : state_(seed) { next(); }
    std::uint32_t roll(std::uint32_t low, std::uint32_t high) {
        return low + next() % (high - low + 1);
    }
    std::int32_t around(std::int32_t middle, std::int32_t spread) {
        return middle - spread +
               static_cast<std::int32_t>(roll(0, static_cast<std::uint32_t>(2 * spread)));
    }

  private:
    std::uint32_t next() {
        state_ = state_ * 6364136223846793005 + 1442695040888963407;
        return static_cast<std::uint32_t>(state_ >> 33);
    }
    std::uint64_t state_;
};

std::int32_t middle_of(layer::Element element) { return element == layer::Element::int8 ? 0 : 128; }

void add_kernel(NetworkLayer& it, const TensorShape& input, Dice& dice) {
    do
        it.groups = dice.roll(1, input.channels);
    while (input.channels % it.groups != 0);
    const std::uint32_t taps = it.width * it.height * input.channels / it.groups;
    it.bias.resize(it.groups * dice.roll(1, std::max(12 / it.groups, 1u)));
    it.weights.resize(it.bias.size() * taps);
    for (std::int8_t& weight : it.weights)
        weight = static_cast<std::int8_t>(dice.around(0, 127));
    for (std::int32_t& bias : it.bias)
        bias = dice.around(0, 3000);
    it.zero = dice.around(middle_of(input.element), 30);

    // Sums grow with the root of their terms. Powers of two bring ties to the rounding.
    std::uint32_t divisor = 64;
    while (divisor * divisor < 64 * 64 * taps)
        divisor *= 2;
    const float factor = dice.roll(0, 1) ? 1 : static_cast<float>(dice.roll(700, 1400)) / 1000;
    it.scale = factor / static_cast<float>(divisor);
}

NetworkLayer random_layer(const TensorShape& input, Dice& dice) {
    NetworkLayer it;
    const bool pools = dice.roll(0, 3) == 0;
    it.operation = pools ? layer::Operation::max_pooling : layer::Operation::convolution;
    it.width = dice.roll(pools ? 2 : 1, 5);
    it.height = dice.roll(1, 5);
    it.step_x = std::min(dice.roll(0, 2) / 2 + 1, it.width);
    it.step_y = std::min(dice.roll(0, 2) / 2 + 1, it.height);
    const auto pad = [&](std::uint32_t size, std::uint32_t window, std::uint32_t& before,
                         std::uint32_t& behind) {
        do {
            before = dice.roll(0, window - 1);
            behind = dice.roll(0, window - 1);
        } while (before + size + behind < window);
    };
    pad(input.width, it.width, it.padding.left, it.padding.right);
    pad(input.height, it.height, it.padding.top, it.padding.bottom);
    if (dice.roll(0, 2) == 0) {
        it.min = dice.around(middle_of(input.element) - 70, 50);
        it.max = dice.around(middle_of(input.element) + 90, 30);
    }
    if (!pools) add_kernel(it, input, dice);
    return it;
}

} // namespace

Network random_network(std::uint32_t seed) {
    Dice dice(seed);
    Network network{{dice.roll(4, 24), dice.roll(4, 24), dice.roll(1, 8)}, {}};
    network.input.element = dice.roll(0, 1) ? layer::Element::uint8 : layer::Element::int8;
    network.input.zero = dice.around(middle_of(network.input.element), 30);
    for (std::uint32_t left = dice.roll(1, 6); left > 0; --left)
        network.layers.push_back(random_layer(network.output(), dice));
    return network;
}

void fill_randomly(std::span<std::byte> bytes, std::uint32_t seed) {
    Dice dice(~seed);
    for (std::byte& byte : bytes)
        byte = static_cast<std::byte>(dice.roll(0, 255));
}

std::uint32_t digest(std::span<const std::byte> bytes, std::uint32_t earlier) {
    for (const std::byte byte : bytes)
        earlier = (earlier ^ static_cast<std::uint32_t>(byte)) * 0x01000193;
    return earlier;
}

} // namespace chip
