/*
 * Puts a command's stream into a data master's queue, hands it to the scheduler and takes the
 * queue back when the stream has ended. choose_queue notes a free queue in the table, and
 * kqoPublishQueue then copies the staged record into that entry and gives it to the scheduler
 * through give_to. release_queue_entries finds ended streams by comparing the table's busy bits
 * with the scheduler's ready bits. kqoRepublishQueues repeats give_to for entries that are still
 * busy, since the table outlives a scheduler reset.
 */
#include "graphics/work/queues.h"

#include "graphics/core/events.h"
#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/work/bits.h"

namespace graphics {

namespace {

constexpr std::uint32_t all_queues = (1u << wire::queue_count) - 1;

/// For streams without a channel.
wire::u32 shared_slot_mask;

// An index above 1 is only logged and then treated like 1, which gives all slots. With groups
// 0b011 and 0b100, a channel of index 0 that never preempts gets 0b100, and others get 0b111.
// Where the second group is empty, all_slots is the answer for everyone.
std::uint32_t slots_for(const wire::Channel& channel, const kqoDataMasterScheduler& slots) {
    const std::uint32_t index = channel.slot_mask_index;
    if (index > 1) kqoLogPrintf("ERROR: no slot mask %u", index);
    // The second group runs beside the first: its work needn't push anything aside.
    const std::uint32_t second_group = slots.slot_groups[1];
    return index == 0 && channel.never_preempts == 1 && second_group ? second_group
                                                                     : slots.all_slots;
}

// Needs kqoInterruptLock. The scheduler keeps a pointer to the channel's mask, not a copy, so all
// queues of one channel narrow and widen the same word.
void give_to(kqoDataMasterScheduler& slots, std::uint32_t queue, const wire::QueueEntry& work) {
    wire::Channel* const channel = work.channel;
    const std::uint32_t allowed = channel ? slots_for(*channel, slots) : slots.all_slots;
    wire::u32& mask = channel ? channel->slot_mask : shared_slot_mask;
    // Without a slot in use nothing would ever widen an empty mask again.
    const std::uint32_t narrowed = mask & allowed;
    // With mask 0b011 and allowed 0b100, nothing is left. If a queue with this mask holds a slot,
    // the mask stays 0 and release() widens it later; otherwise it becomes 0b100 at once.
    mask = narrowed || slots.has_slot_with(mask) ? narrowed : allowed;

    const std::uint64_t stream = work.stream;
    // Start and position begin equal; kqoReleaseSchedulerSlot relies on the start to rewind. The
    // allowed slots are kept as the value to which release() resets the mask.
    slots.queues[queue] = {stream, stream, 0, allowed, work.stamp_entry};
    // A lower number is more urgent in most_urgent_queue.
    slots.queue_priority[queue] = work.order;
    slots.queue_slot_mask[queue] = &mask;
    slots.ready_queues |= 1u << queue;
}

} // namespace

// Reserves nothing: the free bit is cleared only by kqoPublishQueue, so a second call before that
// picks the same queue. Free 0b1100 and allowed 0b1010 leave 0b1000, which is queue 3.
bool choose_queue(wire::QueueTable& table, std::uint32_t allowed) {
    const std::uint32_t free = table.free_queues & allowed & all_queues;
    table.chosen = free ? lowest(free) : no_queue;
    if (!free) trace(TraceCode::no_free_queue, table.scheduler, table.free_queues, allowed);
    return free != 0;
}

// choose_queue must have answered true before. The modulo keeps the indices inside their arrays,
// but doesn't notice that no queue was chosen.
void kqoPublishQueue(wire::QueueTable& table, std::uint32_t identifier) {
    const std::uint32_t queue = table.chosen % wire::queue_count;
    const std::uint32_t which = table.scheduler % kqoSchedulers.size();
    wire::QueueTable::Entry& entry = table.entries[queue];
    entry.work = table.staging;
    entry.released = 0;
    table.free_queues &= ~(1u << queue);
    table.busy_entries |= 1u << queue;
    {
        const kor_lock_guard guard(kqoInterruptLock);
        give_to(kqoSchedulers[which], queue, entry.work);
    }
    trace(TraceCode::queue_published, which, queue, table.free_queues, identifier);
    table.chosen = no_queue;
    post_commands();
}

void kqoRepublishQueues(wire::QueueTable& table, Scheduler which) {
    table.scheduler = static_cast<std::uint32_t>(which);
    if (!table.initialised) {
        for (std::uint8_t queue = 0; queue < wire::queue_count; ++queue)
            table.entries[queue].number = queue;
        table.chosen = no_queue;
        table.free_queues = all_queues;
        table.busy_entries = 0;
        table.initialised = 1;
    }
    // After a reset no queue has a slot, so give_to opens a mask that was left empty instead of
    // waiting for a release.
    for (const std::uint32_t queue : members(table.busy_entries & all_queues))
        if (!table.entries[queue].released)
            give_to(scheduler(which), queue, table.entries[queue].work);
}

// A queue that is busy here but no longer ready in the scheduler has ended. Busy 0b0111 and ready
// 0b0101 free queue 1 and leave 0b0101, so the answer is false. A table that was empty already
// answers true.
bool release_queue_entries(wire::QueueTable& table, Scheduler which) {
    const std::uint32_t busy = table.busy_entries & all_queues;
    const std::uint32_t ended = busy & ~scheduler(which).ready_queues;
    if (!ended) return busy == 0;
    // Marked before the busy bits change, so an entry that is still busy but already released
    // isn't run again by kqoRepublishQueues.
    for (const std::uint32_t queue : members(ended))
        table.entries[queue].released = 1;
    table.busy_entries = busy & ~ended;
    table.free_queues |= ended;
    return busy == ended;
}

const wire::QueueEntry* queue_entry_in(DataMaster kind, std::uint32_t slot) {
    const std::uint32_t queue = scheduler(kind).queue_of_slot[slot];
    return queue < no_queue ? &queue_table(kind).entries[queue].work : nullptr;
}

wire::Command* command_of(const wire::QueueEntry& work) {
    wire::Channel* const channel = work.channel;
    const std::uint32_t index = work.ring_index;
    return channel && index < channel->ring->size ? channel->slots[index].get() : nullptr;
}

// The count goes on past the end of a list that is too short, so callers must limit it before they
// index. Both lists use the same index for the same work, and a command may be null where its
// channel isn't.
std::uint32_t kqoFindOldestWork(DataMaster kind, std::span<wire::Channel*> channels,
                                std::span<wire::Command*> commands) {
    const kqoDataMasterScheduler& slots = scheduler(kind);
    const std::uint32_t preferred = slots.active_slots & slots.preferred_slots;
    const SlotList list = slots.oldest_first(preferred ? preferred : slots.all_slots);
    std::uint32_t count = 0;
    for (const std::uint32_t slot : std::span(list.slots).first(list.count)) {
        const wire::QueueEntry* const work = queue_entry_in(kind, slot);
        if (!work) continue;
        if (count < channels.size()) channels[count] = work->channel;
        if (count < commands.size()) commands[count] = command_of(*work);
        ++count;
    }
    return count;
}

} // namespace graphics
