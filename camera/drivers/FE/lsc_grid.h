#pragma once
// Which nodes of a lens-shading grid a region of the image needs. Pure functions.

#include <algorithm>
#include <cstdint>

struct sLSCGridWindow {
    std::uint16_t first, size; ///< in nodes
};

/// Along one axis, for the pixels from `start` to before `end`. Even and odd nodes belong to the
/// two colour phases, and the odd ones lie `spacing` half nodes later.
constexpr sLSCGridWindow LSCGridWindow(std::uint32_t step, std::uint32_t spacing,
                                       std::uint32_t offset, std::uint32_t start,
                                       std::uint32_t end) {
    // Positions on the grid have 32 fraction bits.
    const std::uint64_t origin = 0x10000 | std::uint64_t{offset} << 17;
    const std::uint64_t from = origin + std::uint64_t{start} * step;
    const std::uint64_t to = origin + std::uint64_t{std::max(end, 1u) - 1} * step;
    const std::uint64_t shift = std::uint64_t{spacing} << 31;
    const auto even = [](std::uint64_t at) { return static_cast<std::uint16_t>(at >> 32 & ~1u); };
    const auto odd = [&](std::uint64_t at) {
        return at < shift ? even(at) : static_cast<std::uint16_t>((at - shift) >> 32 | 1);
    };
    const std::uint16_t first = std::min(even(from), odd(from)), last = std::max(even(to), odd(to));
    return {first, static_cast<std::uint16_t>(last - first + 3)};
}

/// `end` has x in its low half and y in its high half.
constexpr void GetLSCDMASetting(std::uint32_t stepX, std::uint32_t stepY, std::uint32_t spacingX,
                                std::uint32_t spacingY, std::uint32_t offsetX,
                                std::uint32_t offsetY, std::uint32_t startX, std::uint32_t startY,
                                std::uint64_t end, std::uint16_t* sizeX, std::uint16_t* sizeY,
                                std::uint16_t* firstX, std::uint16_t* firstY) {
    const sLSCGridWindow x =
        LSCGridWindow(stepX, spacingX, offsetX, startX, static_cast<std::uint32_t>(end));
    const sLSCGridWindow y =
        LSCGridWindow(stepY, spacingY, offsetY, startY, static_cast<std::uint32_t>(end >> 32));
    *sizeX = x.size;
    *sizeY = y.size;
    *firstX = x.first;
    *firstY = y.first;
}
