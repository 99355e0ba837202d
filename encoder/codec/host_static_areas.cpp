#include "encoder/codec/host_static_areas.h"

#include <bit>

#include "encoder/control/MappedMemory.h"

namespace host_static_areas {

namespace {
bool hasMap(const MIREL_PICMGMT_PARAMS& picture) {
    return picture.staticAreaSubMode == lower && picture.bHostStaticMap;
}
} // namespace

bool accepts(const MIREL_PICMGMT_PARAMS& picture, uint32_t mapWords) {
    return !hasMap(picture) || Mapped<uint32_t>::IsPossible(picture.staticAreaMap, mapWords);
}

bool take(const MIREL_PICMGMT_PARAMS& picture, uint32_t mapWords, const StaticAreas& areas,
          uint32_t threshold, StaticAreas::Flags& flags) {
    if (!hasMap(picture)) {
        areas.CalculateLowerMbQpFlag(flags, threshold);
        return true;
    }
    const Mapped<uint32_t> map(picture.staticAreaMap, mapWords);
    if (!map) return false;
    flags.count = 0;
    for (uint32_t i = 0; i < mapWords; ++i)
        flags.count += static_cast<uint32_t>(std::popcount(flags.words[i] = map.get()[i]));
    return true;
}

} // namespace host_static_areas

int32_t furtherLowering(uint32_t lowered, uint32_t withResidual) {
    int32_t steps = 0;
    for (const uint64_t percent : {15, 25, 50, 75})
        steps += withResidual < lowered * percent / 100;
    return steps;
}
