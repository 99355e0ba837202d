#pragma once
// Frames as the infrared camera would deliver them, painted by a host. Surfaces are measured in
// pixels of the small picture.

#include "chip/host/neural/builtin/pictures.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace infrared {

using chip::builtin::offset_of, chip::builtin::paint;

inline constexpr std::size_t small_stride = 448, small_size = small_stride * 256;
inline constexpr std::size_t raw_stride = 1408, raw_size = raw_stride * 1315;

/// What the detectors find faces in. A brightness of 1 makes white half of the range.
inline void paint_small(const chip::Surfaces& surfaces, float brightness, std::byte* to) {
    constexpr auto& input = chip::builtin::face::input;
    const chip::builtin::Bytes seen = paint(surfaces, input);
    for (std::uint32_t y = 0; y < input.height; ++y)
        for (std::uint32_t x = 0; x < input.width; ++x) {
            const auto level = static_cast<float>(seen[offset_of(input, x, y)]);
            const auto sample =
                static_cast<std::uint16_t>(std::min(32 * brightness * level, 16383.0f));
            std::memcpy(to + y * small_stride + 2 * x, &sample, sizeof(sample));
        }
}

/// The whole frame, for small faces: samples of 10 bits, four in five bytes. Two rows come first.
inline void paint_raw(const chip::Surfaces& surfaces, std::byte* to) {
    constexpr auto whole = chip::builtin::picture(1104, 1312, 1);
    const chip::builtin::Bytes seen = paint(surfaces, {0, 0, 215.4f, 256}, whole);
    for (std::uint32_t y = 0; y < whole.height; ++y)
        for (std::uint32_t x = 0; x < whole.width; x += 4) {
            std::uint64_t word = 0;
            for (std::uint32_t n = 0; n < 4; ++n)
                word |= std::uint64_t(seen[offset_of(whole, x + n, y)]) << (10 * n + 1);
            std::memcpy(to + (y + 2) * raw_stride + x / 4 * 5, &word, 5);
        }
}

} // namespace infrared
