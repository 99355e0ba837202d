#pragma once
// Two maps of normalised disparities become one.

#include <cstddef>
#include <cstdint>
#include <span>

/// Both maps have rows of the same length in bytes.
struct DisparityMaps {
    std::span<std::byte> projector;
    std::span<const std::byte> pair;
    std::size_t stride;
};
/// Where the projector's map has no value, it gets the pair's. Rows are taken in groups of eight
/// values, the last one whole. False, and no change: a map is smaller than that.
bool fuse_disparities(const DisparityMaps& maps, std::size_t width, std::size_t height);
