#pragma once
// Section 37: a small map of a frame's hues.

#include "camera/IspEngine/registers/description.h"

namespace isp::hue_map {

inline constexpr Section section = {
    .id = 37,
    .pieces = Pieces()
                  .stages(0x4000, {0, 0x2C}, 0x70)
                  .then({reads_wide(203, 0x78048), reads_wide(204, 0x78074), reads(205, 0x780A0),
                         reads(206, 0x780C4), writes(207, 0x785C4)}),
};

} // namespace isp::hue_map
