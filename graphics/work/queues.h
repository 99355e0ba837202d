#pragma once
// A data master's sixteen queues, each with one command's stream. The table in the host's memory
// remembers them, so that they can be given to the scheduler again after a loss of power.

#include "graphics/work/scheduler.h"

#include <cstdint>
#include <span>

namespace graphics {

inline wire::QueueTable& queue_table(DataMaster kind) {
    return kind == DataMaster::vertex  ? vertex_record().queues
           : kind == DataMaster::pixel ? pixel_record().queues
                                       : compute_record().queues;
}

/// Makes the lowest free one among these the chosen one. False when there is none.
bool choose_queue(wire::QueueTable& table, std::uint32_t allowed);
/// Lets what is staged run in the chosen queue. Not under kqoInterruptLock.
void kqoPublishQueue(wire::QueueTable& table, std::uint32_t identifier);
/// Gives a scheduler that has been reset its queues, and leaves it to the caller when they run. A
/// table that was never used is set up. Under kqoInterruptLock.
void kqoRepublishQueues(wire::QueueTable& table, Scheduler which);
/// Frees the queues whose streams have ended; true when none is left.
bool release_queue_entries(wire::QueueTable& table, Scheduler which);
inline bool release_queue_entries(DataMaster kind) {
    return release_queue_entries(queue_table(kind), scheduler_of(kind));
}

/// What runs in a slot, or null.
const wire::QueueEntry* queue_entry_in(DataMaster kind, std::uint32_t slot);
/// The record in the channel's ring that a queue works on, null when there is none.
wire::Command* command_of(const wire::QueueEntry& work);

/// What runs, the oldest first, as far as the lists have room. Answers how many there are.
std::uint32_t kqoFindOldestWork(DataMaster kind, std::span<wire::Channel*> channels,
                                std::span<wire::Command*> commands);

} // namespace graphics
