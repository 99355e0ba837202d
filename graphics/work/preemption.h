#pragma once
// When work that runs has to make way: for a more urgent class, or for a channel that has had much
// less time. On the main thread.

#include "graphics/work/priority.h"

#include <cstdint>

namespace graphics {

/// Work is in flight, and all of it belongs to these classes (a byte for each).
inline bool has_only(const kqoPriorityTable& table, std::uint32_t classes) {
    const std::uint32_t active = table.in_flight_classes;
    return active != 0 && (active & ~classes) == 0;
}

/// Stops the oldest work if a more urgent class is queued. True when it has.
bool kqoPreemptCheck(kqoPriorityTable& table, DataMaster kind);

/// Stops compute work, and lets none start until the progress check says so.
void hold_compute(kqoPriorityTable& compute);
/// The same if it has only work of these classes.
void kqoPreemptCompute(kqoPriorityTable& compute, std::uint32_t classes);

/// At every progress check: forgets old costs and takes turns among channels.
void kqoPriorityTick(kqoPriorityTable& table, DataMaster kind);

/// Numbers the queues in the table's order, those of `last` behind all others of their class, and
/// stops that channel's work; without a channel, all work.
void kqoResequenceQueues(kqoPriorityTable& table, DataMaster kind, wire::Channel* last);

} // namespace graphics
