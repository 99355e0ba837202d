#pragma once
// Section 37: a small map of a frame's hues.

#include "camera/IspEngine/registers/stages.h"

namespace isp::hue_map {

// Offsets count from the block's base.
inline constexpr std::uint32_t base = 0x4000;
inline constexpr Pair source_size = {0x00};
inline constexpr Flag on = {0x14, 0};
inline constexpr Field<> first_pixel = {0x14, 3, 2};
/// The other control bits, as they are while the block is in use.
inline constexpr Setting options = {0x14, 0x13E66, 0x2002};
inline constexpr Field<> motion_on = {0x18, 0, 4};
inline constexpr Field<> motion_range_x = {0x18, 16, 4}, motion_range_y = {0x18, 24, 4};
inline constexpr Field<> components_on = {0x1C, 0, 3};
inline constexpr Signed offset = {0x20, 0, 16}, gain = {0x24, 0, 16};
inline constexpr Field<> reciprocal_clips = {0x28, 0, 16}, clips = {0x40, 0, 16}; ///< of R, G, B
inline constexpr Field<> ratio = {0x4C, 0, 16};

inline constexpr Section section = {
    .id = 37,
    .pieces = Pieces()
                  .stages(base, {0, 0x2C}, 0x70)
                  .then({reads_wide(203, 0x78048), reads_wide(204, 0x78074), reads(205, 0x780A0),
                         reads(206, 0x780C4), writes(207, 0x785C4)}),
};

} // namespace isp::hue_map
