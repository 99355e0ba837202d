#pragma once
// The grid of eight blocks by six over which tones are mapped locally.

#include "camera/records/geometry.h"

#include <algorithm>

struct sLTMBlockSize {
    sRectSize block, extent;
    sRectSize thumbnailBlock;     ///< pixels that make one of a thumbnail
    std::uint16_t phaseX, phaseY; ///< of the frame's edge in the grid, of 65536 a block
};

/// Smaller frames have no local tone mapping.
constexpr bool ltm_takes(std::uint32_t width, std::uint32_t height) {
    return width >= 544 && height >= 416;
}

/// The grid is centred, with half a block to spare. Only for frames that it takes.
constexpr sLTMBlockSize GetLTMBlockSize(std::uint32_t width, std::uint32_t height) {
    constexpr std::uint32_t across = 8, down = 6, largest = 512;
    const auto side = [=](std::uint32_t length, std::uint32_t blocks) {
        return std::min(2 * length / (2 * blocks + 1) / 8 * 8, largest);
    };
    const auto phase = [](std::uint32_t spare, std::uint32_t block) {
        return static_cast<std::uint16_t>(32768 - (spare + 1) / 2 * 65536 / block);
    };
    const std::uint32_t w = side(width, across), h = side(height, down);
    return {{w, h},
            {across * w, down * h},
            {w / 4, h / 4},
            phase(width - across * w, w),
            phase(height - down * h, h)};
}
static_assert(GetLTMBlockSize(4032, 3024).phaseX == 14996);
static_assert(GetLTMBlockSize(4032, 3024).phaseY == 15820);
