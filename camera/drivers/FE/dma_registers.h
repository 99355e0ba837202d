#pragma once
// A DMA channel of the front end, for its driver and for the models.

#include "camera/drivers/FE/fields.h"

namespace fe::dma {

inline constexpr std::uintptr_t control = 0x00;
inline constexpr std::uint32_t enable = 1;
inline constexpr std::uintptr_t blocks = 0x04;
inline constexpr Field block_count = {0, 11};
inline constexpr std::uintptr_t frame_counter = 0x08; ///< its place is a placeholder
inline constexpr std::uintptr_t compand = 0x0C;       ///< of a source, this is the format word

// The format word.
inline constexpr Field pixel_format = {8, 8}; ///< eDMAPixelFormat
inline constexpr Field pack_type = {16, 1};   ///< eFEPixelPackType
inline constexpr std::uint32_t compand_on = 1 << 18, compand_second_curve = 1 << 19;

// The scale word.
inline constexpr Field pixel_offset = {0, 16}, pixel_scale = {16, 4}, scale_flag = {20, 1};

inline constexpr std::uint32_t address_bits = 0xFFFFFFC0, stride_bits = 0xFFC0;

/// What both directions have, a destination one word later than a source.
struct Layout {
    std::uintptr_t format, address, stride;
    Pair offset, size;
    std::uintptr_t scale;
};
inline constexpr Layout source = {0x0C, 0x10, 0x14, {0x18, position_bits}, {0x1C, size_bits}, 0x20};
inline constexpr Layout destination = {0x10, 0x14, 0x18, {0x1C, position_bits}, {0x20, size_bits},
                                       0x24};

// Only a destination has these.
inline constexpr Pair region_start = {0x2C, position_bits}, region_size = {0x30, size_bits};
inline constexpr std::uintptr_t compression = 0x34; ///< bit 0: on
inline constexpr std::uintptr_t header = 0x38;
inline constexpr Field header_words = {2, 28};
inline constexpr std::uintptr_t planes[] = {0x3C, 0x40, 0x44};
inline constexpr std::uint32_t plane_bits = 0xFFFFFF80;
inline constexpr std::uintptr_t tile = 0x54;
inline constexpr Field tile_offset = {0, 28};

} // namespace fe::dma
