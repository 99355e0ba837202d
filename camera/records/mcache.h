#pragma once
// What the host has granted the ISP's streams of the chip's memory cache.

#include <array>
#include <cstdint>

struct sMCacheInfo {
    std::uint32_t size = 0;
    std::uint8_t numofDsIds = 0;
    std::array<std::uint8_t, 3> dsIds = {};
    bool valid = false;
};
using sMCacheTable = std::array<sMCacheInfo, 5>; ///< by stream

inline constexpr sMCacheTable mcache_released = {
    {{0, 1, {4}}, {0, 3, {10, 11, 12}}, {0, 1, {4}}, {0, 1, {4}}, {0, 1, {13}}}};
