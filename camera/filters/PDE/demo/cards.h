#pragma once
// What the demonstrations and the benchmark share with their hosts: the cards before the infrared
// camera, how maps show them, and the lines by which firmwares ask for files and pictures.

#include "chip/devices/calibration/depth_files.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

/// In tangents from straight ahead. The camera sees 0.75 to each side, and 0.89 up and down.
struct DepthCard {
    float x, y;
    unsigned millimetres;
};
inline constexpr float card_size = 0.4f;
inline constexpr DepthCard depth_cards[] = {
    {-0.35f, -0.45f, 300}, {0.35f, -0.45f, 500}, {-0.35f, 0.45f, 800}, {0.35f, 0.45f, 1200}};
inline constexpr unsigned depth_wall = 2000;

/// The size of depth maps. Their stride counts bytes.
inline constexpr unsigned map_width = 552, map_height = 656, map_stride = 1152;

/// Where a map shows a place of the view.
struct MapPlace {
    unsigned x, y;
    MapPlace(float view_x, float view_y)
        : x(static_cast<unsigned>(view_x / pitch + map_width / 2.0f)),
          y(static_cast<unsigned>(view_y / pitch + map_height / 2.0f)) {}
    static constexpr float pitch = 1.5f / map_width;
};

/// How many of a card's pixels lie within 2 % of its distance, in per mille. `map.at(x, y)` has
/// millimetres.
unsigned right_share(const auto& map, const DepthCard& card) {
    constexpr float reach = card_size / 2 - 0.05f; // its edges have pixels of the wall, too
    const MapPlace first(card.x - reach, card.y - reach), last(card.x + reach, card.y + reach);
    unsigned right = 0, all = 0;
    for (unsigned y = first.y; y < last.y; ++y)
        for (unsigned x = first.x; x < last.x; ++x) {
            const unsigned it = map.at(x, y);
            right += 50 * std::max(it, card.millimetres) <= 51 * std::min(it, card.millimetres);
            ++all;
        }
    return 1000 * right / all;
}
inline constexpr unsigned good_share = 950;

/// The size of infrared pictures.
inline constexpr unsigned infrared_width = 1104, infrared_height = 1312;

/// The projector lights the cards.
inline constexpr char depth_cards_line[] = "cards\n";
/// Pictures are costly as long as their dots can be seen: 1 is on, 0 is off.
inline constexpr char depth_detail_format[] = "look closely %u\n";
/// The projector gets a knock, and is turned by so many milliradians to the right and ahead.
inline constexpr char depth_knock_format[] = "knock %d %d\n";
/// A depth map for people: its name, address, width, height and stride.
inline constexpr char depth_map_format[] = "map %s %zx %u %u %u\n";

/// One of the factory's files, by the type that it is loaded with, for this address. Its size comes
/// before it, in a block of its own.
inline constexpr char depth_file_format[] = "factory file %x %zx\n";
inline constexpr std::size_t depth_file_room = 1 << 20, depth_file_head = 64;
