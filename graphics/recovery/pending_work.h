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

/// Groups of slots that are watched together.
constexpr std::uint32_t group_count(DataMaster kind) { return kind == DataMaster::pixel ? 2 : 1; }
bool is_slot_in_use(DataMaster kind, std::size_t slot);
bool is_in_use(DataMaster kind); ///< any of its slots
/// A slot of the group is in use.
bool kqoDataMasterBusy(DataMaster kind, std::uint32_t group);

/// What the progress check knows, by group.
std::span<wire::ProgressCheck> progress_checks(DataMaster kind);
/// It has seen a group stand still.
bool is_anything_raised();

/// Data masters with work aren't idle any more, and go on.
void kqoEndIdlePeriods();

} // namespace graphics
