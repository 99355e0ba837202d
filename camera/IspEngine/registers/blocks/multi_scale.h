#pragma once
// Section 23 splits a picture into bands and writes them; section 24 reads and merges them.

#include "camera/IspEngine/registers/description.h"

namespace isp::multi_scale {

inline constexpr Section split = {
    .id = 23,
    .pieces = Pieces()
                  .stages(0x44000, {0, 0x28, 0xB0, 0x468}, 0x48C)
                  .then({reads(98, 0x7C134), writes_linear(115, 0x7C5E8).companion().unit(3),
                         writes_linear(118, 0x7C624).companion(8).unit(2),
                         writes_linear(122, 0x7C668).companion().unit(2),
                         writes_linear(125, 0x7C6A4).companion().unit(2),
                         writes_linear(128, 0x7C6E0).companion().unit(2)}),
    .tables =
        {
            {93, 0x4420C, 65},  // inverse noise; the port is a placeholder
            {94, 0x4445C, 257}, // radial gains
            {95, 0x44484, 35},  // reciprocals
        },
};

inline constexpr Section merge = {
    .id = 24,
    .pieces = Pieces()
                  .stages(0x48000, {0, 0x18}, 0x34)
                  .then({reads_linear(99, 0x7C158).companion().unit(3),
                         reads_linear(102, 0x7C194).companion(4).unit(2),
                         reads_linear(106, 0x7C1D4).companion().unit(2),
                         reads_linear(109, 0x7C210).companion().unit(2),
                         reads_linear(112, 0x7C24C).companion().unit(2), writes(131, 0x7C71C)}),
    .tables = {{96, 0x4802C, 35}}, // reciprocals
};

} // namespace isp::multi_scale
