#pragma once

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"
#include "camera/records/white_balance/tables.h"

namespace awb {

/// Where a level of light lies between two nodes. Beyond the ends both are the same.
struct LuxBlend {
    std::size_t lower = 0, upper = 0;
    s32 above = 0, span = 1; ///< lux

    constexpr float share() const { return float(above) / float(span); }
    constexpr s32 fixed_share() const { return above * 4096 / span; }
};

/// The levels of light for which masks, polygons and tints are given.
struct LuxNodes {
    std::array<u16, MAX_WEIGHT_MASK_LUXNODES> lux; ///< ascending
    std::size_t count;                             ///< at least two

    constexpr u16 operator[](std::size_t node) const { return lux[node]; }
    constexpr u16 last() const { return lux[count - 1]; }
    constexpr u16 last_but_one() const { return lux[count - 2]; }
    /// No light reaches a node that doesn't exist.
    constexpr bool reached(std::size_t node, u32 level) const {
        return node < count && level >= lux[node];
    }
    constexpr bool passed(std::size_t node, u32 level) const {
        return node < count && level > lux[node];
    }

    constexpr LuxBlend blend(u16 level) const {
        if (level < lux[0]) return {};
        if (level >= last()) return {count - 1, count - 1};
        std::size_t node = 0;
        while (level >= lux[node + 1])
            ++node;
        return {node, node + 1, level - lux[node], lux[node + 1] - lux[node]};
    }
};

} // namespace awb
