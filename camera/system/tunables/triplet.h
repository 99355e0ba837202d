#pragma once

#include <cstdint>
#include <span>

/// The bits of a register that a tunable sets. `offset` counts from the base of its block.
template <typename Word>
struct TunableTripletOf {
    Word offset;
    Word mask;
    Word value;

    constexpr Word AppliedTo(Word old) const { return (value & mask) | (old & ~mask); }
};
using TunableTriplet = TunableTripletOf<std::uint32_t>;
using TunableTriplet64 = TunableTripletOf<std::uint64_t>;
static_assert(sizeof(TunableTriplet) == 12 && sizeof(TunableTriplet64) == 24);

using TunableTable = std::span<const TunableTriplet>;

/// How the ISP is used, as far as the priorities of its DMA depend on it. A block works on the fly,
/// at the sensor's pace, or from memory to memory (M2M).
enum eTunableMode : std::uint32_t {
    TUNABLE_MODE_DEFAULT,
    TUNABLE_MODE_M2M,
    TUNABLE_MODE_FRONT,
    TUNABLE_MODE_FRONT_M2M,
    TUNABLE_MODE_THREE_CAMERAS,
    TUNABLE_MODE_FOUR_CAMERAS,
    TUNABLE_MODE_KVZ, ///< face recognition
    TUNABLE_MODE_M2M_STATS0,
    TUNABLE_MODE_M2M_STATS1,
};
