#pragma once
// The stages that correct raw pixels, for their drivers and for the models.

#include "camera/drivers/FE/fields.h"

namespace fe::stage {

inline constexpr std::uintptr_t control = 0x00;
inline constexpr std::uint32_t bypass = 1;
inline constexpr Pair region_start = {0x0C, 0x1FFC}, region_end = {0x10, 0x1FFC};

} // namespace fe::stage

/// Gain, offset and clip.
namespace fe::goc {

/// A register for each eColorChannel.
struct ByColour {
    std::uintptr_t first;
    Field field;
    constexpr std::uintptr_t operator[](unsigned colour) const { return first + 4 * colour; }
};
inline constexpr ByColour gain = {0x14, {0, 16}};
inline constexpr ByColour first_offset = {0x24, {0, 17}}, second_offset = {0x34, {0, 17}};
inline constexpr ByColour low_clip = {0x44, {0, 17}}, high_clip = {0x54, {0, 16}};
inline constexpr ByColour low_count = {0x64, {0, 22}}, high_count = {0x74, {0, 22}};

} // namespace fe::goc

/// Lens shading.
namespace fe::lsc {

inline constexpr std::uintptr_t first_pixel = 0x14;
inline constexpr Field first_pixel_type = {0, 2};
inline constexpr std::uintptr_t step_x = 0x18, step_y = 0x1C; ///< 2^32 / (interval + 1)
inline constexpr Pair spacing = {0x20, 3};
inline constexpr std::uintptr_t offset_x = 0x24, offset_y = 0x28;
inline constexpr Field grid_offset = {0, 29};

} // namespace fe::lsc
