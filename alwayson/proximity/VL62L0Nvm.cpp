#include "alwayson/proximity/VL62L0Nvm.h"

#include <algorithm>

namespace {

namespace nvm = vl62l0::nvm;

VL62L0Nvm::SerialNumber serial_number_in(const VL62L0Nvm::Image& image) {
    constexpr char alphabet[] = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZZZ";
    constexpr std::size_t code_bits = 6, last_code = sizeof alphabet - 2;
    VL62L0Nvm::SerialNumber text;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::uint8_t* const pair = &image[nvm::serial_number + i * code_bits / 8];
        const std::size_t code =
            (pair[0] << 8 | pair[1]) >> (16 - code_bits - i * code_bits % 8) & 63;
        text[i] = image[nvm::controller_revision] < 33 ? static_cast<char>(code + ' ')
                                                       : alphabet[std::min(code, last_code)];
    }
    return text;
}

void invert_into(std::span<std::uint8_t> to, const std::uint8_t* from) {
    std::transform(from, from + to.size(), to.begin(), [](std::uint8_t each) { return ~each; });
}

/// The good channels nearest to the middle of the array, as many as are wanted.
void choose_channels(VL62L0Nvm& made, std::size_t wanted) {
    constexpr std::size_t first = 72;
    constexpr std::uint8_t order[] = {11, 14, 10, 15, 9, 12, 8, 13, 5, 16, 4, 17,
                                      1,  20, 0,  21, 7, 18, 6, 19, 3, 22, 2, 23};
    for (const std::size_t channel : order) {
        const std::size_t byte = (first + channel) / 8, bit = 1 << (first + channel) % 8;
        if (made.enabledCount == wanted || !(made.goodMap[byte] & bit)) continue;
        made.enabledMap[byte] |= bit;
        ++made.enabledCount;
    }
}

} // namespace

VL62L0Nvm VL62L0Nvm::parse(const Image& image) {
    const std::uint8_t controller = image[nvm::controller_revision];
    const auto as_signed = [&](std::size_t at) -> float {
        return static_cast<std::int8_t>(image[at]);
    };
    VL62L0Nvm made{.image = image, .serialNumber = serial_number_in(image)};
    std::ranges::transform(nvm::channels(controller), made.oscillator.begin(), [&](auto channel) {
        const float fraction = channel.fraction != 0 ? as_signed(channel.fraction) : 0;
        return OscillatorChannel{channel.megahertz, 1 + fraction / 10000,
                                 std::min(image[channel.trim], vl62l0::last_trim)};
    });

    invert_into(made.defaultMap, &image[nvm::default_map]);
    if (const std::size_t third = image[nvm::base_step] >> 6; third != 0)
        invert_into(std::span(made.goodMap).subspan(6 * (third - 1), 6),
                    &image[nvm::good_channels]);
    choose_channels(made, image[controller >= 39 ? nvm::channel_count : nvm::early_channel_count]);

    made.baseStep = image[nvm::base_step] & 63;
    made.stepCount = image[nvm::step_count] < 8 ? 10 : image[nvm::step_count] / 8;
    made.distanceOffset = as_signed(nvm::distance_offset) * (controller >= 33 ? 0.5f : 0.2f);
    made.grade = ~image[nvm::grade] & 7;
    return made;
}
