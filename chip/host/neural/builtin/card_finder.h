#pragma once
// The layers that know the face card: a square that is brighter than what is around it, with two
// eyes and a mouth that are darker than its middle.

#include "chip/host/neural/builtin/builder.h"

namespace chip::builtin {

/// From the card's centre, in its size.
inline constexpr float eye_across = 0.22f, eye_down = -0.17f, mouth_down = 0.25f;

/// A shrunk picture. All other lengths are in the pixels of the picture that it was made from.
struct Grid {
    Tensor brightness;
    float pixel_width, pixel_height;
};

/// Two layers. For `width` by `height` pixels of the grid from (x, y) on, and with a channel for
/// each size: up to `full_match` where such a card has its centre, else 0.
Tensor match_cards(Builder& net, const Grid& grid, const std::vector<float>& sizes, std::uint32_t x,
                   std::uint32_t y, std::uint32_t width, std::uint32_t height);
inline constexpr float full_match = 8;

/// What each anchor's cell holds, and filters that read it.
struct Cells {
    Tensor features;
    Filter strength; ///< 0 without a card; 16 for each full match, up to 255
    Filter dx, dy;   ///< from the anchor to the middle of all matches
    Filter size, log_size;
};
/// Three layers.
Cells find_cards(Builder& net, const Grid& grid, const std::vector<float>& sizes,
                 const Anchors& columns, const Anchors& rows);

} // namespace chip::builtin
