#include "camera/filters/DCN/modules/fd/platforms.h"

#include "camera/filters/DCN/modules/fd/refuse.h"

#include <iterator>

namespace {

struct Board {
    std::uint32_t board, platform;
};
constexpr Board boards[] = {
    {162, 1}, {172, 2}, {173, 2}, {175, 2}, {194, 2}, {195, 3}, {196, 4}, {167, 5},
    {168, 6}, {169, 7}, {170, 8}, {80, 9},  {81, 10}, {82, 11}, {83, 12}, {174, 20},
};
constexpr const char* names[] = {"Q37",  "Q57",  "Q51",  "W59",  "V935", "V930", "V976",
                                 "V973", "V735", "V730", "V776", "V778", "V636", "V633",
                                 "V635", "V630", "Q87",  "Q81",  "W869", "Q22"};

} // namespace

SysPlatformId SysPlatformIdFromBoard(std::uint32_t board) {
    for (const Board& it : boards)
        if (it.board == board) return SysPlatformId{it.platform};
    return kSysPlatformIdUnknown;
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
