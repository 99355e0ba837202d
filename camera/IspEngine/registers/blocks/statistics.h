#pragma once
// The two statistics engines. Sections 18 and 19 prepare the pixels, 39 and 40 measure them. Both
// halves count their registers from the engine's base.

#include "camera/IspEngine/registers/blocks/phase_pixels.h"
#include "camera/IspEngine/registers/blocks/statistics_fields.h"

namespace isp::statistics {

inline constexpr std::uint32_t bases[] = {0x1C000, 0x28000};

constexpr std::uint32_t inputs(int unit) { return 0x781C0 + 0xD0 * unit; }
constexpr std::uint32_t outputs(int unit) { return 0x78968 + 0x260 * unit; }

constexpr Section front(int unit) {
    const int dma = 44 + 15 * unit, table = 12 * unit;
    const std::uint32_t in = inputs(unit), out = outputs(unit);
    return {
        .id = 18 + unit,
        .base = bases[unit],
        .pieces = Pieces()
                      .then({writes_linear(dma, out), writes(dma + 1, out + 0x1C),
                             writes(dma + 2, out + 0x50), writes(dma + 3, out + 0x84),
                             writes(dma + 4, out + 0xB8)})
                      .stages(bases[unit],
                              {0, 0x2C, 0x54, 0x94, 0x1A8, 0x260, 0x274, 0x2FC, 0x3A0, 0x400, 0x600,
                               0x800, 0x9A8, 0xA30, 0xAB0, 0xB48, 0xBD4, 0xC50},
                              0xCD4)
                      .then({Range{0x1E0, 0x1E0}.in(out), Range{0x220, 0x23C}.in(out),
                             reads_linear(dma + 11, in), reads(dma + 12, in + 0x1C),
                             reads_linear(dma + 13, in + 0x40)}),
        .tables =
            {
                {table, 0x088, 257, 4}, // linearisation
                phase_pixels::gain_table(table + 1, 0x94),
                result_table(table + 2, 0x3C8, 64),
                {table + 3, 0x3D0, 64}, // spare; port and size are placeholders
                {table + 4, 0x3D8, 64}, // the same
            },
        // Counts of defects, and the windows' sums: the second half has no results of its own.
        .results = {{0x1C0, 0x1CC}, {0x4A00, 0x60BC}},
        .resets = front_resets,
    };
}

constexpr Section back(int unit) {
    const int dma = 49 + 15 * unit, table = 12 * unit;
    const std::uint32_t out = outputs(unit);
    return {
        .id = 39 + unit,
        .base = bases[unit],
        .pieces = Pieces()
                      .then({writes_linear(dma, out + 0xEC).unit(2),
                             writes_linear(dma + 1, out + 0x108).unit(2),
                             writes_linear(dma + 2, out + 0x124),
                             writes_linear(dma + 3, out + 0x140).unit(1),
                             writes_linear(dma + 4, out + 0x15C), writes(dma + 5, out + 0x178)})
                      .stages(bases[unit], {0x4000, 0x4A00, 0x60C0}, 0x61BC)
                      .then({Range{0x200, 0x210}.in(out), reads(dma + 9, inputs(unit) + 0x5C)}),
        .tables =
            {
                result_table(table + 6, 0x425C, 4096),  // colour histogram
                {table + 7, 0x426C, 64},                // spare; port and size are placeholders
                {table + 8, 0x4574, 257},               // focus curve
                result_table(table + 9, 0x4740, 1024),  // histogram; the size is a placeholder
                result_table(table + 10, 0x479C, 1024), // second histogram; a placeholder
                {table + 11, 0x6140, 64},               // spare; a placeholder
                {table + 5, 0x40B4, 257},               // gamma
            },
        .resets = back_resets,
    };
}

} // namespace isp::statistics
