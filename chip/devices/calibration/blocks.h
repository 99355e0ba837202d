#pragma once
// One writer for each kind of block, in a source file a subject. Each is given the block's first
// byte, and takes its layout from the revisions.

#include "chip/devices/calibration/module.h"
#include "chip/devices/calibration/sheet.h"

namespace chip::calibration {

using BlockWriter = void(const Sheet& block, Module& module, const Revisions& revisions);

// identity_blocks.cpp
BlockWriter write_build, write_group_build;
void write_y37_build(const Sheet& image, Identity& identity);
void write_wide_build(const Sheet& block, Identity& identity);
void write_serial(const Sheet& at, std::array<std::uint32_t, 3>& serial);

// colour_blocks.cpp
BlockWriter write_colour, write_first_override, write_colour_override, write_colour_match;
BlockWriter write_shading, write_focus_pixel_correction, write_defects;
/// For modules without sections.
void write_summed_shading(const Sheet& block, Shading& shading, unsigned revision);
/// Byte 1 gets the CRC-8/DVB-S2 of so many bytes behind it.
void seal(const Sheet& block, std::size_t covered);
/// The byte behind so many makes their sum 0.
void write_complement(const Sheet& block, std::size_t covered);

// focus_sensor_blocks.cpp
BlockWriter write_focus_sensor;
/// For the builds that keep their coil's polynomial at a fixed place of the image.
void write_coil_apart(const Sheet& image, Module& module, const Revisions& revisions);

void write_wide_focus_sensor(const Sheet& image, sApsCalData& record);

// focus_pixel_blocks.cpp
/// The crosstalk lies behind the gains.
struct FocusPixelPlaces {
    std::size_t at, gain_pointer, crosstalk_pointer;
    std::size_t head; ///< bytes before the data of either
};
void write_focus_pixels(const Sheet& image, const FocusPixelPlaces& places,
                        const FocusPixelTables& tables);

// stabiliser_blocks.cpp
BlockWriter write_stabiliser, write_later_stabiliser;

// optics_blocks.cpp
BlockWriter write_distortion, write_extrinsic;
void write_y37_optics(const Sheet& image, Module& module, bool wide);

constexpr bool is_among(unsigned value, std::initializer_list<unsigned> values) {
    for (const unsigned each : values)
        if (each == value) return true;
    return false;
}

} // namespace chip::calibration
