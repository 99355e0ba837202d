/*
 * Lays out the board's channels in shared memory and remembers which manager serves which name.
 * The table holds the descriptors first and then the rings, with the places computed by
 * ring_offset(). RealChannelCreate() walks the board's rows, builds a manager for each group and
 * enters it in served, where the lookups, Ring() and Resume() find it. Until then the lookups find
 * nothing.
 */
#include "pellum/link/channel_table.h"

#include "arch/round_up.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/link/CRealChannel.h"
#include "pellum/make.h"

#include <cstring>

using pellum::board;
using pellum::ChannelRow;

namespace {

// The table begins at a cache line.
constexpr std::size_t alignment = 64;

// The descriptors of all channels come first, then the rings in order. For two channels with 4 and
// 8 slots the rings begin after 2 descriptors and after 2 descriptors plus 4 entries; asked for
// channel 2, it gives the end of the table.
std::size_t ring_offset(std::size_t channel) {
    std::size_t offset = board.channels.size() * sizeof(pellumIOPChannelDescriptor);
    for (const ChannelRow& row : board.channels.first(channel))
        offset += row.slots * sizeof(pellumIOPMessageEntry);
    return offset;
}

pellum::ChannelPlaces served;

} // namespace

std::size_t ChannelTableSizeGet(std::size_t* total) {
    *total = board.channels.size();
    // The spare bytes let ChannelTableCreate() round up the start of any memory it gets, which
    // skips at most 63.
    return ring_offset(board.channels.size()) + alignment;
}

std::byte* ChannelTableCreate(void* memory) {
    std::byte* const table = arch::round_up(static_cast<std::byte*>(memory), alignment);
    auto* descriptor = reinterpret_cast<pellumIOPChannelDescriptor*>(table);
    for (std::size_t i = 0; i < board.channels.size(); ++i, ++descriptor) {
        const ChannelRow& row = board.channels[i];
        // strncpy fills the rest of the field with zeros, so nothing that lay in the memory before
        // shows behind a short name.
        std::strncpy(descriptor->name, row.name, sizeof(descriptor->name));
        descriptor->direction = row.direction;
        descriptor->group = row.group;
        descriptor->slots = row.slots;
        descriptor->ring = board.address_of(table + ring_offset(i));
    }
    return table;
}

namespace pellum {

ChannelGroup channel_group(std::size_t first, std::byte* table, bool host_view) {
    ChannelGroup group{.number = board.channels[first].group};
    for (std::size_t i = 0; i < board.channels.size(); ++i) {
        const ChannelRow& row = board.channels[i];
        if (row.group != group.number) continue;
        // An earlier channel has this group already. With the groups 0, 1, 0 the calls for 0 and 1
        // give channels {0, 2} and {1}, and the call for 2 gives nothing, so the group gets one
        // manager.
        if (i < first) return {};
        PELLUM_CHECK_TEXT(ASSERT, "total <= most", group.count < ChannelGroup::most);
        group.channels[group.count++] = {
            .name = row.name,
            .direction = TypeAdjust(host_view, row.direction),
            .slots = reinterpret_cast<pellumIOPMessageEntry*>(table + ring_offset(i)),
            .count = row.slots,
        };
    }
    return group;
}

// Counts in the same board order as channel_group(), so an index here is the channel's index in
// its manager.
void ChannelPlaces::Add(const ChannelGroup& group, CChannelManager* manager) {
    std::size_t index = 0;
    for (std::size_t i = 0; i < board.channels.size(); ++i)
        if (board.channels[i].group == group.number) places_[i] = {manager, index++};
}

const ChannelPlace* ChannelPlaces::Find(const char* name) const {
    for (std::size_t i = 0; i < board.channels.size(); ++i)
        if (places_[i].manager != nullptr && std::strcmp(board.channels[i].name, name) == 0)
            return &places_[i];
    return nullptr;
}

void ChannelPlaces::Ring() const {
    // A manager appears once for each of its channels; index 0 picks it just once.
    for (const ChannelPlace& place : places_)
        if (place.manager != nullptr && place.index == 0) place.manager->DoorBellNow();
}

void ChannelPlaces::Resume() const {
    for (const ChannelPlace& place : places_)
        if (place.manager != nullptr && place.index == 0) place.manager->Start();
}

} // namespace pellum

void RealChannelRing() { served.Ring(); }
void RealChannelResume() { served.Resume(); }

void RealChannelCreate(CObject* parent, std::byte* table, bool host_view, int priority) {
    for (std::size_t first = 0; first < board.channels.size(); ++first) {
        const pellum::ChannelGroup group = pellum::channel_group(first, table, host_view);
        if (group.count == 0) continue;
        char name[CObject::nameSize];
        parent->NameAppend(name, "ChMan", static_cast<int>(group.number));
        auto* const manager = pellum::create<CRealChannel>("manager != 0", name, parent, priority,
                                                           host_view, group.number, group.all());
        served.Add(group, manager);
    }
}

// On -1 the outputs are left as they were.
int RealChannelGet(const char* name, CChannelManager** manager, std::size_t* index) {
    const pellum::ChannelPlace* const place = served.Find(name);
    if (place == nullptr) return -1;
    *manager = place->manager;
    *index = place->index;
    return 0;
}

CChannelManager* RealChannelManagerTargetGet(const char* name) {
    const pellum::ChannelPlace* const place = served.Find(name);
    return place != nullptr ? place->manager : nullptr;
}

// 0 is also the index of a group's first channel, so only the manager's lookup tells an unknown
// name apart.
std::size_t RealChannelIndexTargetGet(const char* name) {
    const pellum::ChannelPlace* const place = served.Find(name);
    return place != nullptr ? place->index : 0;
}
