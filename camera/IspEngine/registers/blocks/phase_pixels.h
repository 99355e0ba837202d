#pragma once
// The stage that evens out phase-detection pixels. Six blocks have one.

#include "camera/IspEngine/registers/description.h"

namespace isp::phase_pixels {

/// Four grids of 17 x 17 gains.
constexpr Table gain_table(int id, std::uint32_t stage) {
    return {.id = id, .port = stage + 0x34, .entries = 4 * 289, .page_entries = 289};
}

} // namespace isp::phase_pixels
