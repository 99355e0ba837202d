/*
 * Builds constexpr Section descriptions, computed from a unit number for the repeated blocks and
 * listed outright for the memory inputs. Each unit owns five channel numbers, so units 0 to 3 stay
 * below 20, where the inputs begin.
 */
#pragma once
// Sections 1 to 8: the four sensor interfaces and their side bands. Sections 9 to 14: the channels
// that bring raw frames back from memory.

#include "camera/IspEngine/registers/description.h"

namespace isp::sensor_interface {

// Takes odd ids, leaving the even ones to side_band: unit 2 gives id 5, base 0x80E8 and channels
// 10, 11 and 13.
constexpr Section section(int unit) {
    const std::uint32_t base = 0x8000 + 0x74 * unit, dma = 0x785F8 + 0xDC * unit;
    return {
        .id = 1 + 2 * unit,
        .base = base,
        .pieces = Pieces()
                      .stages(base, {0}, 0x70)
                      .stages(0xC000 + 0x4000 * unit, {0, 0x110}, 0x154)
                      .then({writes(5 * unit, dma), writes(5 * unit + 1, dma + 0x34).compressible(),
                             writes(5 * unit + 3, dma + 0x8C)}),
        .results = {{0x34, 0x60}},
    };
}

// Its channel registers lie 0xC0 past section's `dma`, inside the same 0xDC stride, so both
// strides must change together.
constexpr Section side_band(int unit) {
    const std::uint32_t base = 0x18158 + 0x9C * unit;
    return {
        .id = 2 + 2 * unit,
        .base = base,
        .pieces = Pieces()
                      .then({writes_linear(5 * unit + 4, 0x786B8 + 0xDC * unit)})
                      .stages(base, {0, 0x64}, 0x98),
    };
}

// No entry takes the number after a compressible channel (21, 23), just as section skips 5 * unit
// + 2.
inline constexpr Section inputs[] = {
    {.id = 9, .pieces = Pieces().then({reads(20, 0x780E8).compressible()})},
    {.id = 10, .pieces = Pieces().then({reads(22, 0x78130).compressible()})},
    {.id = 11, .pieces = Pieces().then({reads(24, 0x78178)})},
    {.id = 12, .pieces = Pieces().then({reads(25, 0x7819C)})},
    {.id = 13, .pieces = Pieces().then({reads(26, 0x78000)})},
    {.id = 14, .pieces = Pieces().then({reads(27, 0x78024).chroma()})},
};

} // namespace isp::sensor_interface
