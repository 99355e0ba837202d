#pragma once
// How a vision pipe shares a reduction between its subsampler, which halves, and its resizer.

#include "camera/records/geometry.h"

#include <algorithm>
#include <optional>

struct sVisionSubsampling {
    bool toLuma;                    ///< Bayer quads become pixels: the first halving
    std::uint32_t factorX, factorY; ///< further halvings
    bool wide;                      ///< and one more of the width
    // As the resizer sees them.
    sRectSize source;
    sBTRect crop;
};

/// Nothing if the crop leaves the source, or the resizer can't do the rest.
constexpr std::optional<sVisionSubsampling> vision_subsampling(sRectSize source, sBTRect crop,
                                                               sRectSize output, bool force) {
    constexpr std::uint32_t widest = 4096, largest_step = 8, largest_size = 8191;
    if (crop.x < 0 || crop.y < 0 || output.width == 0 || output.height == 0) return {};
    if (std::uint64_t{crop.width} + crop.x > source.width) return {};
    if (std::uint64_t{crop.height} + crop.y > source.height) return {};
    if (std::max({source.width, source.height, output.width, output.height}) > largest_size)
        return {};

    const bool wide = source.width > widest;
    const auto level = [force](std::uint32_t ratio) -> std::uint32_t {
        return ratio >= 64 ? 4 : ratio >= 32 ? 3 : ratio >= 4 ? 2 : ratio >= 2 || force ? 1 : 0;
    };
    std::uint32_t x = level(crop.width / output.width >> wide),
                  y = level(crop.height / output.height);
    // The first halving is of both directions, and rows aren't subsampled without columns.
    if (x != 0 || y != 0) x = std::max(x, 1u), y = std::max(y, 1u);
    if (x == 1 && y == 2 && (crop.height >> y) / output.width < 4)
        y = 1;
    else if (x == 1 && y > 1)
        x = 2;

    const std::uint32_t across = x + wide;
    const sBTRect seen = {crop.x >> across, crop.y >> y, crop.width >> across, crop.height >> y};
    // Its steps, and their inverses, are below 8.
    const auto in_reach = [](std::uint32_t in, std::uint32_t out) {
        return in < largest_step * out && out < largest_step * in;
    };
    if (!in_reach(seen.width, output.width) || !in_reach(seen.height, output.height)) return {};
    return sVisionSubsampling{
        x != 0, x - (x != 0), y - (y != 0), wide, {source.width >> across, source.height >> y},
        seen};
}
