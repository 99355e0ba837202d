#pragma once
// Where the engine's model finds what starts it, and what brings and takes its pictures. Those that
// say how pictures relate are in settings.cpp.

#include "camera/drivers/PDE/engine_registers.h"
#include "camera/drivers/PDE/tarsa_registers.h"

namespace chip::depth {

/// Read channels that work together: where they are started, and the first one's number.
struct StartGroup {
    std::uint32_t starts;
    unsigned channel, count;
};
inline constexpr StartGroup pictures = {tarsa::picture_starts, 0, 2},
                            planes = {tarsa::plane_starts, 3, 3};
inline constexpr std::uint32_t plane_size = tarsa::plane_size; ///< of all three
inline constexpr std::uint32_t formats[] = {tarsa::picture_format, tarsa::second_format},
                               read_sizes[] = {TARSA_READ_SIZE_0, TARSA_READ_SIZE_1};
inline constexpr std::uint32_t scalers[] = {TARSA_SCALER_0, TARSA_SCALER_1};
inline constexpr std::uint32_t match_count = TARSA_PSB_DEPTH_BIN_0;
/// Bit 20: the first picture's cells are looked for in the second one, or the other way round.
inline constexpr std::uint32_t second_is_primary = TARSA_RG + tarsa::match::options;
inline constexpr std::uint32_t cell_range_x = TARSA_RG_ROI_X, cell_range_y = TARSA_RG_ROI_Y;
inline constexpr std::uint32_t point_window_x = TARSA_GMS + tarsa::points::window_x,
                               point_window_y = TARSA_GMS + tarsa::points::window_y;
inline constexpr std::uint32_t carriers[] = {TARSA_RGS_0, TARSA_RGS_1};

inline constexpr std::uint32_t write_enables = TARSA_WRITE_ENABLES,
                               disparity_format = write_enables + tarsa::output::disparity_format,
                               write_status = write_enables + tarsa::output::status;
/// What a pixel gets without a surface.
inline constexpr std::uint32_t disparity_hole = write_enables + tarsa::output::disparity_hole,
                               distance_hole = write_enables + tarsa::output::distance_hole;
constexpr std::uint32_t data_counter(unsigned channel) {
    return write_enables + tarsa::output::data_counters + 8 * channel;
}

/// Offsets within a channel's registers.
constexpr std::uint32_t read_channel(unsigned channel) {
    return TARSA_READ_CHANNELS + 0x28 * channel;
}
inline constexpr std::uint32_t read_packing = tarsa::read_channel::packing,
                               read_address = tarsa::read_channel::address,
                               read_stride = tarsa::read_channel::stride;
inline constexpr std::uint32_t address_bits = ~63u, stride_bits = 0x3FFF'FFC0;
/// The first two have changed places.
constexpr std::uint32_t write_channel(unsigned channel) {
    return TARSA_WRITE_CHANNELS + 0x30 * (channel < 2 ? 1 - channel : channel);
}
inline constexpr std::uint32_t write_address = tarsa::write_channel::address,
                               write_stride = tarsa::write_channel::stride,
                               write_size = tarsa::write_channel::size;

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
