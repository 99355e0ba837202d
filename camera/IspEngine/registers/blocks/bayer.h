#pragma once
// Section 20: what is done to raw pixels at their final size. Noise, gains, shading, highlights.

#include "camera/IspEngine/registers/description.h"

namespace isp::bayer {

inline constexpr Section section = {
    .id = 20,
    .pieces = Pieces()
                  .stages(0x38000, {0, 0x2C, 0x238, 0x268, 0x4D8, 0x558, 0x5E0, 0x678}, 0x6C0)
                  .then({reads(74, 0x783E0), reads(75, 0x78404), writes_linear(76, 0x79008),
                         writes(77, 0x79024), writes(78, 0x79058)}),
    // The ports are placeholders.
    .tables =
        {
            {56, 0x3804C, 257},   // noise filter: radial gains
            {57, 0x380E8, 33, 4}, // inverse deviations
            {58, 0x385D0, 33},    // thresholds of the HRD
            {59, 0x38678, 65},    // highlights: mix clip
            {60, 0x38680, 129},   // input blend
            {61, 0x38688, 129},   // high-pass input blend
            {62, 0x38690, 289},   // recovery of red
            {63, 0x38698, 289},   // green
            {64, 0x386A0, 289},   // blue
            {65, 0x386A8, 325},   // soft clip
            {66, 0x386B0, 1089},  // band-pass weights
            {67, 0x386B8, 64},    // spare; the size is a placeholder
        },
};

} // namespace isp::bayer
