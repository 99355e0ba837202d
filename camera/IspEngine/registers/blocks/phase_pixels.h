#pragma once
// The stage that evens out phase-detection pixels. Six blocks have one.

#include "camera/IspEngine/registers/stages.h"

namespace isp::phase_pixels {

// Offsets count from the stage's first register.
inline constexpr Field<> control = {0x00};
inline constexpr Flag bypass = {0x00, 0};
inline constexpr Signed black_level_in = {0x24, 0, 17}, black_level_out = {0x28, 0, 17};
inline constexpr Field<> aux_offset = {0x2C}, aux_max = {0x30}, aux_limit = {0x3C};
inline constexpr Field<> aux_pair = {0x40};
inline constexpr std::uint32_t pattern_count = 16;
inline constexpr Field<> pattern_config = {0x44}, pattern_size = {0xC4};
inline constexpr Pair pattern_start = {0x84};
inline constexpr Field<> grid_step_x = {0x104}, grid_step_y = {0x108}, grid_start = {0x10C};

/// Four grids of 17 x 17 gains.
constexpr Table gain_table(int id, std::uint32_t stage) {
    return {.id = id, .port = stage + 0x34, .entries = 4 * 289, .page_entries = 289};
}

} // namespace isp::phase_pixels
