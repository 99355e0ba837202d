#pragma once
// Section 25: tone mapping, colour, histograms and sharpening.

#include "camera/IspEngine/registers/description.h"

namespace isp::colour {

inline constexpr Section section = {
    .id = 25,
    .pieces =
        Pieces()
            .stages(0x50000,
                    {0, 0x30, 0x100, 0x23C, 0x2A0, 0x31C, 0x3B8, 0x3C8, 0x3D8, 0x4DC, 0x558}, 0x5D4)
            .stages(0x50600, {0}, 0xA4) // ports
            .stages(0x54000, {0, 0x2C, 0x48, 0x70, 0xB0, 0x1DC, 0x208}, 0x270)
            .then({reads(132, 0x7C37C), reads(133, 0x7C3A0),
                   reads_linear(134, 0x7C3C4).companion(4).unit(1), reads(138, 0x7C404),
                   writes_linear(139, 0x7C868), writes_linear(140, 0x7C884),
                   Range{0x7C8A0, 0x7C8BC}, writes(141, 0x7C8C0).compressible(),
                   writes(143, 0x7C918).compressible().chroma(), writes(145, 0x7C970),
                   writes(146, 0x7C9A4).chroma()}),
    // Placeholders: all ports but the gamma's, and the sizes of the spare tables.
    .tables =
        {
            {97, 0x50600, 257},               // tone mapping: mix
            {98, 0x50608, 257},               // global curve
            {99, 0x50610, 64},                // spare
            {100, 0x50618, 64},               // spare
            {101, 0x50620, 81},               // compensation gains
            result_table(102, 0x50628, 1024), // global histogram
            {103, 0x50630, 17 * 17 * 17, 3},  // colour look-up
            {104, 0x50638, 65, 3},            // its gamma
            {105, 0x503CC, 257, 3},           // gamma
            result_table(106, 0x50640, 1024), // histograms of the output
            result_table(107, 0x50648, 64),   // spare
            {108, 0x50650, 65},               // local contrast
            {109, 0x50658, 35},               // merge of bands: reciprocals
            {110, 0x50660, 257},              // mix
            {111, 0x50668, 129},              // sharpening
            {112, 0x50670, 65},
            {113, 0x50678, 65},
            {114, 0x50680, 64},              // spare
            {115, 0x50688, 64},              // spare
            {116, 0x50690, 64},              // spare
            result_table(117, 0x50698, 256), // B histogram
        },
    .results = {{0x7C914, 0x7C914}, {0x7C96C, 0x7C96C}}, // ends of compressed outputs
};

} // namespace isp::colour
