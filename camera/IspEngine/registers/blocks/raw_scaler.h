#pragma once
// Sections 15 and 16: the two raw scalers. Section 17: the registers that merge their halves.

#include "camera/IspEngine/registers/blocks/phase_pixels.h"

namespace isp::raw_scaler {

inline constexpr std::uint32_t bases[] = {0x30000, 0x34000};
/// The channel that writes a scaler's pixels before they are scaled.
constexpr int unscaled_output(int unit) { return 33 + 8 * unit; }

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
                {table, 0x060, 257, 4}, // linearisation
                {table + 1, 0x0D0, 64}, // spare
                {table + 2, 0x0D8, 64}, // spare
                {table + 3, 0x0E0, 64}, // spare
                phase_pixels::gain_table(table + 4, 0xEC),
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
    };
}

/// Written when a job starts, not with the rest of its bank.
inline constexpr Range critical_path = {0x5EC, 0x630};
inline constexpr Section merge = {.id = 17, .pieces = Pieces().then({critical_path})};

} // namespace isp::raw_scaler
