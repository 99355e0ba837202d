/*
 * Builds a board's channels inside one firmware, with both ends served by managers of its own.
 * FakeChannelCreate() lays a channel table in shared memory, makes a target and a host manager for
 * each group found in it, and activates the two with each other as peer. From then on a signal of
 * one side goes straight to the other. The managers are filed in two static lists, which the
 * lookups by name search, so creation has to come first.
 */
#include "pellum/link/CFakeChannel.h"

#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/link/CSharedMemoryHost.h"
#include "pellum/link/hooks.h"
#include "pellum/make.h"

using pellum::ChannelGroup;
using pellum::ChannelPlaces;

namespace {

ChannelPlaces target_places, host_places;

CFakeChannel* build(const char* side, CObject* parent, int priority, const ChannelGroup& group) {
    char name[CObject::nameSize];
    parent->NameAppend(name, side, static_cast<int>(group.number));
    auto* const manager =
        pellum::create<CFakeChannel>("manager != 0", name, parent, priority, group);
    return manager;
}

CChannelManager* manager(const ChannelPlaces& places, const char* name) {
    const pellum::ChannelPlace* const place = places.Find(name);
    return place != nullptr ? place->manager : nullptr;
}
std::size_t index(const ChannelPlaces& places, const char* name) {
    // Where size_t has 64 bits this is 4294967295 and not the largest value, so compare with
    // 0xffffffff.
    constexpr std::size_t unknown = 0xffffffff;
    const pellum::ChannelPlace* const place = places.Find(name);
    return place != nullptr ? place->index : unknown;
}

} // namespace

CFakeChannel::CFakeChannel(const char* name, CObject* parent, int priority,
                           const ChannelGroup& group)
    : CChannelManager(name, parent, group.count), group_(group), priority_(priority) {}

void CFakeChannel::Activate(CFakeChannel* peer) {
    // The pointer is turned into one to the base class before it becomes a void*, because a void*
    // may only be cast back to the type it was made from.
    DoorBellSet([](void* other) { Signal(other); }, static_cast<CChannelManager*>(peer));
    // The rings are set up before Spawn(), so that the manager's task doesn't find them
    // unfinished.
    for (std::size_t i = 0; i < group_.count; ++i)
        Init(i, group_.channels[i]);
    Spawn(priority_, none);
}

void FakeChannelCreate(CObject* parent, int hostPriority, int targetPriority) {
    pellum::install_ring_hooks();
    std::size_t tot;
    const std::size_t size = ChannelTableSizeGet(&tot);
    PELLUM_CHECK(ASSERT, tot != 0);
    void* const sharedMem = sm_malloc(size);
    PELLUM_CHECK(ASSERT, sharedMem != 0);
    std::byte* const table = ChannelTableCreate(sharedMem);

    // `first` runs over all channel indices, not over groups. An index for which channel_group()
    // gives an empty group gets no managers.
    for (std::size_t first = 0; first < tot; ++first) {
        const ChannelGroup group = pellum::channel_group(first, table, false);
        if (group.count == 0) continue;
        CFakeChannel* const target = build("ChManTarget", parent, targetPriority, group);
        // The same table is read a second time with the last argument true, which gives the host's
        // view of the group.
        CFakeChannel* const host =
            build("ChManHost", parent, hostPriority, pellum::channel_group(first, table, true));
        // Both managers have to exist before either is activated, as each takes the other's
        // address for its doorbell.
        target->Activate(host);
        host->Activate(target);
        target_places.Add(group, target);
        // Filed with the same group as the target, so that a name is looked up alike on both
        // sides.
        host_places.Add(group, host);
    }
}

CChannelManager* FakeChannelManagerTargetGet(const char* name) {
    return manager(target_places, name);
}
CChannelManager* FakeChannelManagerHostGet(const char* name) { return manager(host_places, name); }
std::size_t FakeChannelIndexTargetGet(const char* name) { return index(target_places, name); }
std::size_t FakeChannelIndexHostGet(const char* name) { return index(host_places, name); }
