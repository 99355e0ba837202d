/*
 * Renders lists of flat rectangles into the bytes of one input object, with soft edges where a
 * rectangle covers a pixel only in part. paint maps each surface into the view with one Stretch
 * per axis and blends it over what is already there, so the order of the list decides what lies in
 * front. normalise then evens out the levels of a finished crop.
 */
#include "chip/host/neural/builtin/pictures.h"

#include <algorithm>
#include <cmath>

namespace chip::builtin {

namespace {

/// The pixels between two edges, and how much of each is covered.
struct Stretch {
    // An edge at 48.5 pixels makes begin() 48 and covers(48) 0.5. A surface wholly outside the
    // view has both edges clamped to the same side, so begin() equals end() and nothing is
    // painted.
    Stretch(float its_from, float its_to, float view_from, float view_to, std::uint32_t pixels) {
        const auto size = static_cast<float>(pixels);
        from = std::clamp((its_from - view_from) / (view_to - view_from) * size, 0.0f, size);
        to = std::clamp((its_to - view_from) / (view_to - view_from) * size, 0.0f, size);
    }
    std::uint32_t begin() const { return static_cast<std::uint32_t>(from); }
    std::uint32_t end() const { return static_cast<std::uint32_t>(std::ceil(to)); }
    float covers(std::uint32_t pixel) const {
        return std::min(static_cast<float>(pixel + 1), to) -
               std::max(static_cast<float>(pixel), from);
    }
    float from, to;
};

// Adding a half before the cast rounds to the nearest level. The clamp comes first, so 255.5 is
// the most there can be and it still fits a byte.
std::byte level_of(float value) {
    return static_cast<std::byte>(static_cast<int>(std::clamp(value, 0.0f, 255.0f) + 0.5f));
}

} // namespace

Bytes paint(const Surfaces& surfaces, const Area& view, const Tensor& input) {
    const bool is_grey = input.channels == 1;
    Bytes bytes(input.object_stride);
    for (const Surface& it : surfaces) {
        const Stretch across(it.area.left, it.area.right, view.left, view.right, input.width);
        const Stretch down(it.area.top, it.area.bottom, view.top, view.bottom, input.height);
        // The square root is the gamma: unlike a power, it is the same on every processor.
        const auto level = [&](float share) { return 255 * std::sqrt(share * it.lit); };
        const auto [red, green, blue] = it.colour;
        // A grey input takes the green level alone. Otherwise the first channel is 255 wherever a
        // surface covers the pixel, followed by red, green and blue.
        const float levels[] = {is_grey ? level(green) : 255, level(red), level(green),
                                level(blue)};
        for (std::uint32_t y = down.begin(); y < down.end(); ++y) {
            for (std::uint32_t x = across.begin(); x < across.end(); ++x) {
                // Half covered across and half down makes a quarter: 255 over 0 then gives 63.75,
                // stored as 64.
                const float cover = across.covers(x) * down.covers(y);
                std::byte* const pixel = &bytes[offset_of(input, x, y)];
                for (std::uint32_t n = 0; n < input.channels; ++n)
                    pixel[n] =
                        level_of(cover * levels[n] + (1 - cover) * static_cast<int>(pixel[n]));
            }
        }
    }
    return bytes;
}

Bytes paint(const Surfaces& surfaces, const Tensor& input) {
    return paint(surfaces,
                 {0, 0, static_cast<float>(input.width), static_cast<float>(input.height)}, input);
}

Bytes normalise(Bytes crop) {
    double sum = 0, squares = 0;
    for (const std::byte level : crop) {
        sum += static_cast<int>(level);
        squares += static_cast<int>(level) * static_cast<int>(level);
    }
    const double mean = sum / static_cast<double>(crop.size());
    // A level one deviation above the mean becomes 119. An even crop has a deviation of 0, so the
    // divisor is kept at 1 or more and every level becomes 85.
    const double deviation = std::sqrt(squares / static_cast<double>(crop.size()) - mean * mean);
    for (std::byte& level : crop)
        level = level_of(static_cast<float>(85 + 34 * (static_cast<int>(level) - mean) /
                                                     std::max(deviation, 1.0)));
    return crop;
}

// The wall comes first because later surfaces are painted over it.
Surfaces card_on_wall(float x, float y, float size, bool eyes_open) {
    constexpr float far = 10'000;
    return Surfaces{{Area{-far, -far, far, far}}} +
           subjects::face_card(x, y, size, 0.5f, eyes_open);
}

} // namespace chip::builtin
