/*
 * Maps boards to platform ids, and ids to names and groups. The ids count from 1 in the order of
 * the name table, and the group ranges rest on the same order.
 */
#include "camera/filters/DCN/modules/fd/platforms.h"

#include "camera/filters/DCN/modules/fd/refuse.h"
#include "camera/system/traits/board_traits.h"

#include <iterator>

namespace {

// Id 1 is the first entry and id 20 the last, so a name put in between would shift the later ones
// and the ranges below.
constexpr const char* names[] = {"Q37",  "Q57",  "Q51",  "W59",  "V935", "V930", "V976",
                                 "V973", "V735", "V730", "V776", "V778", "V636", "V633",
                                 "V635", "V630", "Q87",  "Q81",  "W869", "Q22"};

} // namespace

SysPlatformId SysPlatformIdFromBoard(std::uint32_t board) {
    return SysPlatformId{camera::traits_of(board).detector_device(board)};
}

const char* SysPlatformName(SysPlatformId id) {
    return id == kSysPlatformIdUnknown || id > std::size(names) ? "Unknown" : names[id - 1];
}

FwDetectorPlatformGroup fwDetectorGroupOf(SysPlatformId id) {
    if ((id >= 1 && id <= 4) || (id >= 17 && id <= 20)) return FwDetectorPlatformGroup::A;
    return id >= 5 && id <= 16 ? FwDetectorPlatformGroup::B : FwDetectorPlatformGroup::other;
}

bool fwDetectorIsKnown(SysPlatformId id) {
    return id != kSysPlatformIdUnknown || fwDetectorRefuse("Unknown platform ID!\n");
}
