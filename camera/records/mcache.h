#pragma once
// The streams' shares of the chip's memory cache, as the host has granted them.

#include <array>
#include <cstdint>

inline constexpr std::uint32_t CISP_MCACHE_STREAM_ID_WARPER_GDC = 1;
inline constexpr std::uint32_t CISP_MCACHE_STREAM_ID_TOT = 5;
inline constexpr std::uint8_t CISP_MAX_MCACHE_DSIDS = 3;

struct sMCacheInfo {
    std::uint32_t size; ///< bytes
    std::uint8_t numofDsIds;
    std::uint8_t dsId[CISP_MAX_MCACHE_DSIDS]; ///< what the stream's accesses are marked with
    bool valid;
    bool operator==(const sMCacheInfo&) const = default;
};

using sMCacheTable = std::array<sMCacheInfo, CISP_MCACHE_STREAM_ID_TOT>;

/// Before a stream has asked, and after it has given its share back.
inline constexpr sMCacheTable mcache_released = {{
    {0, 1, {4}, false},
    {0, 3, {10, 11, 12}, false},
    {0, 1, {4}, false},
    {0, 1, {4}, false},
    {0, 1, {13}, false},
}};
