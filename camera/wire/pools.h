#pragma once
// The pools of a channel to which the host lends buffers.

#include <cstdint>

enum eCIspPool : std::uint16_t {
    CISP_POOL_META = 0,
    CISP_POOL_RENDERED = 1,
    CISP_POOL_FD = 2,
    CISP_POOL_RAW = 3,
    CISP_POOL_STAT_PIXELOUTPUT = 4,
    CISP_POOL_RAW_AUX = 5,
    CISP_POOL_YCC = 6,
    CISP_POOL_CAPTURE_FULL_RES = 7,
    CISP_POOL_META_CAPTURE_FULL_RES = 8,
    CISP_POOL_RENDERED_SCL1 = 9,
    CISP_POOL_VIO = 24,
    CISP_POOL_TOT = 29,
};

inline constexpr std::uint32_t CISP_POOL_IDS_PER_CHANNEL = 31;

/// The identifier under which a buffer is lent.
constexpr std::uint32_t cisp_pool_id(std::uint64_t channel, std::uint64_t pool) {
    return static_cast<std::uint32_t>(channel * CISP_POOL_IDS_PER_CHANNEL + pool);
}
