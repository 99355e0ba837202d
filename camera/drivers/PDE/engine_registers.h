#pragma once
// Names for the depth engine's registers: what the driver writes, and the engine's model reads. The
// offsets count from the block's start, which stands in tarsa_registers.h. Where a register has
// two numbers, the low half is for x or the width.

#include <cstdint>

namespace tarsa {

using Offset = std::uint32_t;

/// A lens's centre, the scale of its distortion, and the table of that.
struct Lens {
    Offset centre, scale, table;
    /// In the block that begins there.
    constexpr Lens in(Offset block) const { return {block + centre, block + scale, block + table}; }
};

/// The window's first block.
inline constexpr Offset picture_starts = 0x0003C, ///< of two read channels
    plane_starts = 0x00048,                       ///< and of three that follow
    picture_format = 0x00074, second_format = 0x00078, plane_size = 0x000EC;

namespace read_channel {
inline constexpr Offset packing = 0x0C, address = 0x10, stride = 0x14, size = 0x1C;
}
namespace write_channel {
inline constexpr Offset is_on = 0x00, address = 0x14, stride = 0x18, size = 0x20;
}

/// Matches the pictures.
namespace match {
inline constexpr Offset options = 0x0A0; ///< bit 20: the pictures are exchanged
inline constexpr unsigned is_exchanged = 20;
inline constexpr Offset window_x = 0x0D0,
                        window_y = 0x0D8;       ///< for all places, instead of a prediction
inline constexpr Offset prediction_use = 0x11C; ///< 0 in bits 27 and 28: none
} // namespace match

/// Where a match may lie.
namespace prediction {
inline constexpr Offset neighbours = 0x000; ///< nine registers
inline constexpr Offset planes[] = {0x078,
                                    0x09C}, ///< homographies of the two ends of a place's line
    lines[] = {0x0C0, 0x0E4};
inline constexpr Lens primary = {0x108, 0x114, 0x200}, secondary = {0x128, 0x134, 0x300};
inline constexpr Lens bent = {0x118, 0x124,
                              0x400}; ///< puts the secondary lens's distortion back in
} // namespace prediction

/// Takes the lenses' distortion out of matches.
namespace straighten {
inline constexpr Lens primary = {0x004, 0x034, 0x200}, secondary = {0x01C, 0x03C, 0x800};
} // namespace straighten

/// Makes normalised disparities of matches.
namespace disparity {
inline constexpr Offset secondary_corner = 0x004, primary_corner = 0x00C;
inline constexpr Offset factor = 0x014, most = 0x020;
inline constexpr Offset depth_x = 0x024, depth_y = 0x028, depth_one = 0x030;
inline constexpr Offset secondary_map = 0x040, primary_map = 0x058;
} // namespace disparity

/// Carries disparities to an output's pixels.
namespace carrier {
inline constexpr Offset options = 0x000; ///< bit 0: it is on
inline constexpr Lens source = {0x03C, 0x048, 0x480}, target = {0x054, 0x06C, 0x300};
inline constexpr Offset map = 0x098;
/// One over the distance, as a polynomial of the disparity.
inline constexpr Offset square = 0x0C4, linear = 0x0C8, constant = 0x0CC;
/// What a step between the cameras adds: for x and y, 4 and 8 bytes apart.
inline constexpr Offset step_one = 0x0D0, parallax = 0x0DC, step = 0x0E4;
} // namespace carrier

/// Collects matches as points.
namespace points {
inline constexpr Offset window_x = 0x020, window_y = 0x024;
}

/// Makes distances of disparities.
namespace distance {
inline constexpr Offset options = 0x0, slope = 0x4, offset = 0x8;
}

/// Behind the write enables.
namespace output {
inline constexpr Offset disparity_format = 0x008, disparity_hole = 0x014; ///< a hole: no surface
inline constexpr Offset distance_format = 0x018, distance_hole = 0x024;
inline constexpr Offset status = 0x0A8, data_counters = 0x0D0; ///< 8 bytes for each channel
} // namespace output

} // namespace tarsa
