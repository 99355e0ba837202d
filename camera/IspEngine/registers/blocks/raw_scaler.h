#pragma once
// Sections 15 and 16: the two raw scalers. Section 17: the registers that merge their halves.

#include "camera/IspEngine/registers/blocks/phase_pixels.h"

namespace isp::raw_scaler {

inline constexpr std::uint32_t bases[] = {0x30000, 0x34000};
/// The channel that writes a scaler's pixels before they are scaled.
constexpr int unscaled_output(int unit) { return 33 + 8 * unit; }

// Offsets count from a scaler's base.
inline constexpr Pair source_size = {0x0};
inline constexpr Field<> zero_bias = {0x4, 0, 16};
inline constexpr Field<> first_pixel = {0x8, 0, 2};

/// out = curve(in + offset), with a curve of 257 points and an offset for each colour.
namespace linearisation {
inline constexpr Flag bypass = {0x2C, 0};
inline constexpr Signed input_offset = {0x38, 0, 17};
constexpr int table(int unit) { return 24 + 16 * unit; }
} // namespace linearisation

inline constexpr Flag fixed_pattern_bypass = {0x6C, 0};
inline constexpr std::uint32_t phase_pixel_stage = 0xEC;
constexpr int phase_pixel_table(int unit) { return 28 + 16 * unit; }
inline constexpr std::uint32_t black_level_stage = 0x200;
inline constexpr GainStage black_level = GainStage::raw(black_level_stage);

/// Defect and focus pixels are replaced by one stage.
namespace defects {
inline constexpr Flag bypass = {0x288, 0};
inline constexpr Field<> static_table_on = {0x288, 1, 2};
inline constexpr Flag output_on = {0x288, 3}, correction_on = {0x288, 4}, mode = {0x288, 5};
inline constexpr Field<> switches = {0x288, 2, 4}; ///< the last four bits together
inline constexpr Field<> modes = {0x288, 6, 6}, more_modes = {0x288, 19, 3};
/// The bits that are off while defects aren't corrected.
inline constexpr Setting switched_off = {0x288, 0x100E32, 0};
inline constexpr Field<> static_table_words = {0x294, 2, 26};
inline constexpr Field<> output_bytes = {0x298, 0, 25};
inline constexpr Field<> values = {0x29C, 0, 12}; ///< 24 for each colour
inline constexpr std::uint32_t levels = 0x41C;    ///< three nibbles for each colour
inline constexpr Field<> limit = {0x444, 0, 8};
inline constexpr std::uint32_t shifts = 0x468; ///< two registers of three nibbles
inline constexpr Field<> counts = {0x478, 0, 24};
constexpr int curve_table(int unit, int curve) { return 29 + 16 * unit + curve; }
} // namespace defects

namespace focus_pixels {
inline constexpr Flag crosstalk_on = {0x288, 12}, correction_on = {0x288, 13};
inline constexpr Field<> crosstalk_modes = {0x288, 14, 2};
inline constexpr Field<> correction_modes = {0x288, 16, 3}, neighbour_modes = {0x288, 22, 4};
inline constexpr Field<> kernel_modes = {0x28C, 0, 2};
inline constexpr Flag mix_mode = {0x28C, 6}, limit_mode = {0x28C, 9};
inline constexpr Field<> neighbour_mask = {0x28C, 10, 8}, binned_modes = {0x28C, 20, 2};
inline constexpr Field<> collection = {0x28C, 22, 7};
// Rows of whole words.
inline constexpr Field<> crosstalk_shift = {0x750}, kernels = {0x75C}, mix_level = {0x8EC};
inline constexpr Field<> mix_offset = {0x8F4}, crosstalk_grid = {0x900}, limit = {0x914};
inline constexpr Field<> biases = {0x930}, collection_settings = {0x944};
constexpr int crosstalk_table(int unit) { return 36 + 16 * unit; }
constexpr int threshold_table(int unit) { return 37 + 16 * unit; }
constexpr int noise_table(int unit) { return 38 + 16 * unit; }
} // namespace focus_pixels

/// The horizontal scaler, FHS.
namespace horizontal {
inline constexpr Flag bypass = {0xA14, 0}, mode = {0xA14, 4};
inline constexpr Signed coefficients = {0xA18, 0, 16}; ///< four groups of five
inline constexpr Field<> output_width = {0xA68, 0, 13};
inline constexpr Field<> start = {0xA6C}; ///< five words
inline constexpr Field<> step = {0xA80};  ///< input over output, 16 fraction bits
inline constexpr Field<> end = {0xA84};
} // namespace horizontal

constexpr Resets reset_values(int unit) {
    return Resets()
        .with({{0x004, 0x2100},
               {0x008, 1},
               {0x02C, 0x80001},
               {0x06C, 1},
               {phase_pixel_stage, 1},
               {0x288, unit == 0 ? 0x80178u : 1},
               {0x28C, 0x200},
               {0x750, 12},
               {0x958, 0x0FFF0000},
               {0x95C, 0xFFF},
               {0xA14, 1},
               {0xA80, unit_step}})
        .neutral(black_level);
}
inline constexpr Resets resets[] = {reset_values(0), reset_values(1)};

constexpr Section section(int unit) {
    const int dma = 28 + 8 * unit, table = 24 + 16 * unit;
    const std::uint32_t in = 0x78360 + 0x40 * unit, out = 0x78E28 + 0xF0 * unit;
    return {
        .id = 15 + unit,
        .base = bases[unit],
        .pieces =
            Pieces()
                .stages(bases[unit], {0, 0x2C, 0x6C, 0xEC, 0x200, 0x288, 0x750, 0xA14}, 0xAC8)
                .then({reads(dma, in), reads_linear(dma + 1, in + 0x24),
                       writes_linear(dma + 2, out), writes_linear(dma + 3, out + 0x1C).unit(2),
                       writes_linear(dma + 4, out + 0x38).unit(2), writes(dma + 5, out + 0x54),
                       writes(dma + 6, out + 0x88), writes(dma + 7, out + 0xBC)}),
        // Placeholders: all ports but the gain table's, and the sizes of the three spare tables.
        .tables =
            {
                {table, 0x060, 257, 4, false, curves::straight}, // linearisation
                {table + 1, 0x0D0, 64},                          // spare
                {table + 2, 0x0D8, 64},                          // spare
                {table + 3, 0x0E0, 64},                          // spare
                phase_pixels::gain_table(phase_pixel_table(unit), phase_pixel_stage),
                {table + 5, 0x490, 33, 4}, // seven curves of the defect correction
                {table + 6, 0x498, 33, 4},
                {table + 7, 0x4A0, 33, 4},
                {table + 8, 0x4A8, 33, 4},
                {table + 9, 0x4B0, 33, 4},
                {table + 10, 0x4B8, 33, 4},
                {table + 11, 0x4C0, 33, 4},
                {table + 12, 0x4D0, 1296},  // focus pixels: crosstalk
                {table + 13, 0x4D8, 33, 4}, // thresholds
                {table + 14, 0x4E0, 65},    // noise
                {table + 15, 0xAC0, 240},
            },
        .results = {{0x478, 0x484}}, // counts of defects
        .resets = resets[unit],
    };
}

/// Written when a job starts, not with the rest of its bank.
inline constexpr Range critical_path = {0x5EC, 0x630};

// The two that follow have a register for each scaler.
inline constexpr Pair merge_columns = {0x5F0}; ///< first and end of those that it contributes
inline constexpr Pair merge_source_size = {0x5F8};
inline constexpr Field<> merge_control = {0x5EC};
inline constexpr std::uint32_t merge_on = 0x5D, merge_off = 0xF0;

inline constexpr Reset merge_resets[] = {{merge_control.offset, merge_off}};
inline constexpr Section merge = {
    .id = 17, .pieces = Pieces().then({critical_path}), .resets = merge_resets};

} // namespace isp::raw_scaler
