#pragma once
// What the firmwares of the demonstration and the benchmark share with their hosts: the cards
// before the infrared camera, and the lines by which they ask for files and pictures.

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

/// Of the infrared picture.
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
inline constexpr std::uint32_t calibration_file = 0xFF, sparse_references = 0x100,
                               weak_references = 0x140, dense_references = 0x180;
inline constexpr unsigned references_a_mode = 3;
constexpr double reference_celsius(unsigned number) { return 20.0 + 20 * number; }
