/*
 * Decides which ready queue gets a free hardware slot and which running slot goes on when an event
 * arrives. take_slot asks most_urgent_queue, then marks queue and slot as taken; release undoes
 * that. The slot masks they change are reached through pointers that give_to stores, so a
 * channel's later work is confined by what its earlier work took. reset_schedulers has to run
 * before anything else, since a zeroed scheduler would name queue 0 in every slot.
 */
#include "graphics/work/scheduler.h"

#include "graphics/core/reports.h"
#include "graphics/work/bits.h"

namespace graphics {

std::array<kqoDataMasterScheduler, 4> kqoSchedulers;

// Only the oldest slot of each group is asked. With groups 0b011 and 0b100, all active and slot 0
// taken before slot 1, slot 0 without news rules out slot 1 as well, and slot 2 is asked next.
std::uint32_t kqoDataMasterScheduler::slot_to_resume(std::uint32_t events) const {
    if (!waiting_slots) return no_slot;
    std::uint32_t candidates = active_slots;
    if (candidates & preferred_slots) candidates &= preferred_slots;
    // The slots of a group end in the order in which they were taken.
    while (candidates) {
        const std::uint32_t slot = oldest_slot(candidates);
        if (has_news(slot, events)) return slot;
        candidates &= ~group_of(slot);
    }
    return no_slot;
}

std::uint32_t kqoDataMasterScheduler::most_urgent_queue() const {
    const std::uint32_t free_slots = all_slots & ~active_slots;
    if (!free_slots) return no_queue;
    std::uint32_t candidates = ready_queues & ~busy_queues;
    // A slot that was asked to stop keeps its excluded queues from starting until it is free.
    for (const std::uint32_t slot : members(reserving_slots))
        candidates &= ~excluded_queues[slot];

    std::uint32_t best = no_queue, best_priority = ~0u;
    for (const std::uint32_t queue : members(candidates)) {
        // On equal priority the queue met first stays. A priority of ~0u is never chosen.
        if (queue_priority[queue] >= best_priority) continue;
        const wire::u32* const allowed = queue_slot_mask[queue];
        if (!allowed || !(*allowed & free_slots)) continue;
        best = queue;
        best_priority = queue_priority[queue];
    }
    return best;
}

std::uint32_t kqoDataMasterScheduler::take_slot() {
    const std::uint32_t queue = most_urgent_queue();
    if (queue == no_queue) return no_slot;
    wire::u32& mask = *queue_slot_mask[queue];
    // Read once, so that the test, the choice of the slot and the new mask rest on the same value.
    const std::uint32_t allowed = mask, usable = allowed & all_slots & ~active_slots;
    if (!usable) return no_slot; // the word is in the host's memory
    // With allowed 0b111 and group 0b011, taking slot 0 leaves the mask at 0b010, so the channel's
    // next work can only take slot 1. After that the mask is 0.
    const std::uint32_t slot = lowest(usable);
    // What the channel submits next has to line up behind this.
    mask = allowed & group_of(slot) & ~(1u << slot);
    busy_queues |= 1u << queue;
    active_slots |= 1u << slot;
    // May wrap round: oldest_slot compares by signed difference.
    slot_sequence[slot] = sequence++;
    queue_of_slot[slot] = queue;
    return slot;
}

// Does nothing for a free slot. The queue's ready bit stays, so a queue that is still ready can be
// taken again and goes on from its position.
void kqoDataMasterScheduler::release(std::uint32_t slot) {
    const std::uint32_t queue = queue_of_slot[slot], others = ~(1u << slot);
    if (queue == no_queue) return;
    if (wire::u32* const mask = queue_slot_mask[queue]) {
        // Continues the example of take_slot: giving slot 0 back makes the mask 0b001, and slot 1
        // makes it 0b011. That is the whole group, so none of it is taken through this mask and
        // the reset value 0b111 applies again.
        const std::uint32_t allowed = *mask | 1u << slot;
        *mask = allowed == group_of(slot) ? queues[queue].slot_mask_reset : allowed;
    }
    skip_completion_once = 0;
    busy_queues &= ~(1u << queue);
    active_slots &= others;
    waiting_slots &= others;
    reserving_slots &= others;
    wait_mask[slot] = 0;
    excluded_queues[slot] = 0;
    queue_of_slot[slot] = no_queue;
}

void kqoReleaseSchedulerSlot(kqoDataMasterScheduler& slots, std::uint32_t slot) {
    // Looked up before release(), which forgets the slot's queue.
    const std::uint32_t queue = slots.queue_of_slot[slot];
    if (queue == no_queue) return;
    slots.queues[queue].position = slots.queues[queue].start;
    slots.release(slot);
}

void hold_new_work(Scheduler which, bool hold) {
    trace(TraceCode::new_work_held, which, hold);
    scheduler(which).hold_new_work = hold;
}

namespace {

using Groups = kqoDataMasterScheduler::PerSlot<std::uint32_t>;

void reset(Scheduler which, const Groups& groups, std::uint32_t enabled) {
    const std::uint32_t existing = groups[0] | groups[1] | groups[2];
    kqoDataMasterScheduler& slots = scheduler(which);
    slots = {};
    slots.run_enabled = 1;
    slots.kind = which;
    slots.queue_of_slot.fill(no_queue);
    // A choice that leaves no existing slot is ignored: for existing 0b11, enabled 0b10 gives
    // 0b10, but 0b100 gives 0b11.
    slots.all_slots = existing & enabled ? existing & enabled : existing;
    for (std::uint32_t group = 0; group < groups.size(); ++group) {
        slots.slot_groups[group] = groups[group] & slots.all_slots;
        for (const std::uint32_t slot : members(groups[group]))
            slots.slot_group[slot] = group;
    }
}

} // namespace

void reset_schedulers() {
    constexpr Groups groups[] = {{0b11}, {0b011, 0b100}, {0b1}}; // by data master
    for (const DataMaster kind : all_data_masters) {
        const bool use_all = kqoHostConfig.use_all_slots >> index_of(kind) & 1;
        const std::uint32_t enabled = kqoHostConfig.enabled_slots[index_of(kind)];
        reset(scheduler_of(kind), groups[index_of(kind)], use_all ? ~0u : enabled);
    }
    // Control isn't a data master, so the loop doesn't reach it.
    reset(Scheduler::control, {0b1}, ~0u);
}

} // namespace graphics
