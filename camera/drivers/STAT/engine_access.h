#pragma once
// What the files of StatsEngine share.

#include "camera/IspEngine/registers/blocks/statistics_fields.h"
#include "camera/IspEngine/registers/stage_access.h"
#include "camera/drivers/STAT/StatsEngine.h"
#include "pellum/check.h"

namespace isp::statistics {

inline void set_aligned_region(StatsEngine& engine, Region region, std::uint32_t x0,
                               std::uint32_t y0, std::uint32_t x1, std::uint32_t y1) {
    set_region(engine, region, x0 & ~3u, y0 & ~3u, x1 & ~3u, y1 & ~3u);
}

inline void set_interval(StatsEngine& engine, Pair interval, std::uint32_t down,
                         std::uint32_t across) {
    set(engine, interval(std::max(across & ~3u, 8u), down & ~3u));
}

/// The lowest bit of each, the first one's lowest.
constexpr std::uint32_t bits_of(auto... flags) {
    std::uint32_t word = 0, place = 0;
    ((word |= (static_cast<std::uint32_t>(flags) & 1) << place++), ...);
    return word;
}

} // namespace isp::statistics
