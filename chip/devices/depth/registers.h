#pragma once
// The depth engine's registers that start it, and that bring and take its pictures. Those that say
// how pictures relate are in settings.cpp.

#include <cstdint>

namespace chip::depth {

/// Read channels that work together: where they are started, and the first one's number.
struct StartGroup {
    std::uint32_t starts;
    unsigned channel, count;
};
inline constexpr StartGroup pictures = {0x3C, 0, 2}, planes = {0x48, 3, 3};
inline constexpr std::uint32_t plane_size = 0xEC; ///< of all three
inline constexpr std::uint32_t formats[] = {0x74, 0x78}, read_sizes[] = {0xB0, 0xC4};
inline constexpr std::uint32_t scalers[] = {0x1000, 0x2000};
inline constexpr std::uint32_t match_count = 0x8050;
/// Bit 20: the first picture's cells are looked for in the second one, or the other way round.
inline constexpr std::uint32_t second_is_primary = 0x90A0;
inline constexpr std::uint32_t cell_range_x = 0x90B0, cell_range_y = 0x90B4;
inline constexpr std::uint32_t point_window_x = 0x15020, point_window_y = 0x15024;
inline constexpr std::uint32_t carriers[] = {0x17000, 0x19000};

inline constexpr std::uint32_t write_enables = 0x1A000, disparity_format = 0x1A008,
                               write_status = 0x1A0A8;
/// What a pixel gets without a surface.
inline constexpr std::uint32_t disparity_hole = 0x1A014, distance_hole = 0x1A024;
constexpr std::uint32_t data_counter(unsigned channel) { return 0x1A0D0 + 8 * channel; }

/// Offsets within a channel's registers.
constexpr std::uint32_t read_channel(unsigned channel) { return 0x1E040 + 0x28 * channel; }
inline constexpr std::uint32_t read_packing = 0x0C, read_address = 0x10, read_stride = 0x14;
inline constexpr std::uint32_t address_bits = ~63u, stride_bits = 0x3FFF'FFC0;
/// The first two have changed places.
constexpr std::uint32_t write_channel(unsigned channel) {
    return 0x1F040 + 0x30 * (channel < 2 ? 1 - channel : channel);
}
inline constexpr std::uint32_t write_address = 0x14, write_stride = 0x18, write_size = 0x20;

enum WriteChannel : unsigned {
    disparity_map = 0,
    distance_map = 1,
    picture_codes = 3,
    picture_tiles = 4,
    points = 5,
    cells_dx = 8,
    cells_dy = 9,
    cells_score = 10,
    refined_dx = 12,
    refined_dy = 13,
    refined_score = 14,
};

} // namespace chip::depth
