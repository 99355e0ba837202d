/*
 * Chooses whose still macroblocks a frame uses, the host's bitmap or the encoder's own count, and
 * grades how far their QP may drop. accepts only asks whether the map could be read; take does the
 * mapping and can still fail.
 */
#include "encoder/codec/host_static_areas.h"

#include "encoder/control/MappedMemory.h"

#include <bit>

namespace host_static_areas {

namespace {
bool hasMap(const MIREL_PICMGMT_PARAMS& picture) {
    return picture.staticAreaSubMode == lower && picture.bHostStaticMap;
}
} // namespace

bool accepts(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t mapWords) {
    return !hasMap(picture) || Mapped<std::uint32_t>::IsPossible(picture.staticAreaMap, mapWords);
}

bool take(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t mapWords, const StaticAreas& areas,
          std::uint32_t threshold, StaticAreas::Flags& flags) {
    if (!hasMap(picture)) {
        areas.CalculateLowerMbQpFlag(flags, threshold);
        return true;
    }
    const Mapped<std::uint32_t> map(picture.staticAreaMap, mapWords);
    if (!map) return false;
    flags.count = 0;
    // Stores the word and counts its bits in one go, so count always matches words.
    for (std::uint32_t i = 0; i < mapWords; ++i)
        flags.count += static_cast<std::uint32_t>(std::popcount(flags.words[i] = map.get()[i]));
    return true;
}

} // namespace host_static_areas

std::int32_t furtherLowering(std::uint32_t lowered, std::uint32_t withResidual) {
    std::int32_t steps = 0;
    // With 100 lowered and 20 with a residual, the limits 25, 50 and 75 are passed but not 15,
    // which gives 3 steps. None lowered gives 0.
    for (const std::uint64_t percent : {15, 25, 50, 75})
        steps += withResidual < lowered * percent / 100;
    return steps;
}
