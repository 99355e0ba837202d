#pragma once
// Section 21: demosaic, gamma, matrix, the full-resolution scaler and the split into bands.

#include "camera/IspEngine/registers/description.h"

namespace isp::demosaic {

inline constexpr Section section = {
    .id = 21,
    .pieces = Pieces()
                  .stages(0x3C000, {0, 0x2C, 0x4C, 0x1E8, 0x1F8, 0x274, 0xC34, 0xCD0, 0xCF8, 0xD44},
                          0xD68)
                  .then({reads(79, 0x7C000), reads(80, 0x7C024), reads(81, 0x7C048),
                         writes(82, 0x7C470), writes_linear(83, 0x7C4A4).companion(8).unit(1)}),
    // The ports are placeholders.
    .tables =
        {
            {68, 0x3C168, 257},    // radial gains
            {69, 0x3C1EC, 257, 3}, // gamma
            {70, 0x3CCA0, 129},    // scaler: target mix
            {71, 0x3CCAC, 129},    // high frequencies
            {72, 0x3CCB8, 129},    // luminance
            {73, 0x3CCC4, 32},     // orientation
            {74, 0x3CCF0, 65},     // multi-band noise: inverse deviations
            {75, 0x3CD3C, 257},    // radial gains
            {76, 0x3CD64, 35},     // reciprocals of the split
        },
};

} // namespace isp::demosaic
