/*
 * Puts modes into the projector's table from slot 10 on and has each played once in turn. Three
 * modes give the order 10, 11, 12, and then 64 as filler.
 */
#pragma once

#include "camera/filters/IC/demo/RawCamera.h"

#include <algorithm>

/// One of the projector's modes a frame, over and over.
inline int play(RawCamera& camera, std::initializer_list<ProjectorMode> modes) {
    // Slots 10 to 63 take 54 modes at most.
    constexpr std::uint16_t first = 10, last = 64;
    std::uint16_t order[64], repeats[64] = {};
    std::ranges::fill(order, last);
    for (std::uint16_t i = 0; ProjectorMode mode : modes) {
        mode.mode = order[i] = static_cast<std::uint16_t>(first + i);
        camera.filter.ProjectorLUTSet(0, &mode, 0);
        repeats[i++] = 1;
    }
    return camera.filter.ProjectorSequenceSet(0, order, repeats);
}
