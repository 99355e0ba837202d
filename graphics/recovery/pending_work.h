#pragma once
// Whether there is anything to do.

#include "graphics/core/shared.h"

#include <cstdint>
#include <span>

namespace graphics {

/// Some of the host's work hasn't been taken over, or isn't done.
bool has_unfinished_work();
/// The same for the main thread, which also tidies its queue tables here: who may have interrupted
/// it must not.
bool kqoWorkPending();

bool are_host_queues_empty();

constexpr std::uint32_t slot_count(DataMaster kind) {
    constexpr std::uint32_t counts[] = {2, 3, 1};
    return counts[static_cast<std::size_t>(kind)];
}
/// Groups of slots that are watched together.
constexpr std::uint32_t group_count(DataMaster kind) { return kind == DataMaster::pixel ? 2 : 1; }
bool is_slot_in_use(DataMaster kind, std::size_t slot);
/// A slot of the group is in use.
bool kqoDataMasterBusy(DataMaster kind, std::uint32_t group);

/// What the progress check knows, by group.
std::span<wire::ProgressCheck> progress_checks(DataMaster kind);

/// Data masters with work aren't idle any more, and go on.
void kqoEndIdlePeriods();

} // namespace graphics
