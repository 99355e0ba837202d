#pragma once
// Section 22: the temporal and spatial noise filters, between matrices and gammas.

#include "camera/IspEngine/registers/description.h"

namespace isp::noise {

inline constexpr Section section = {
    .id = 22,
    .pieces =
        Pieces()
            .stages(0x40000, {0, 0x24, 0x54, 0xD0, 0xE0, 0x15C, 0x460, 0x60C, 0x688, 0x698}, 0x710)
            .then({reads(87, 0x7C06C), reads(88, 0x7C090).compressible(),
                   reads(90, 0x7C0D8).compressible().chroma(), writes(92, 0x7C4E8).compressible(),
                   writes(94, 0x7C540).compressible().chroma(), writes_linear(96, 0x7C598),
                   writes(97, 0x7C5B4)}),
    // Placeholders: the ports of 78 to 85, 87, 90 and 92, and the sizes of the spare tables.
    .tables =
        {
            {77, 0x400D4, 257, 3},         // first gamma
            {78, 0x40244, 64},             // spare
            {79, 0x4024C, 325},            // temporal filter: motion
            {80, 0x4025C, 33},             // noise of luma
            {81, 0x40264, 81},             // of luma and chroma
            {82, 0x4026C, 33},             //
            {83, 0x40274, 64},             // spare
            result_table(84, 0x40450, 64), // its statistics
            result_table(85, 0x40458, 64), // spare
            {86, 0x4046C, 33},             // spatial filter: noise of luma
            {87, 0x40478, 33},             // spare
            {88, 0x40480, 289},            // of Cb
            {89, 0x40488, 289},            // of Cr
            {90, 0x40490, 64},             // spare
            {91, 0x405B8, 65},             // vertical filter
            {92, 0x4068C, 257, 3},         // second gamma
        },
};

} // namespace isp::noise
