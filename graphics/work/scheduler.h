#pragma once
// Which queue of command streams runs in which slot of which data master. Changed by the interrupt
// thread, or under kqoInterruptLock; the flags that hold work up are the main thread's.

#include "graphics/core/shared.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace graphics {

inline constexpr std::uint32_t slots_per_data_master = 3;
inline constexpr std::uint32_t no_queue = wire::no_queue;
inline constexpr std::uint32_t no_slot = ~0u;

constexpr std::uint32_t all_slots_of(DataMaster kind) { return (1u << slot_count(kind)) - 1; }

/// The schedulers have an order of their own.
enum class Scheduler : std::uint32_t { pixel, vertex, compute, control };

struct SlotList {
    std::array<std::uint32_t, slots_per_data_master> slots;
    std::uint32_t count;
};

struct kqoDataMasterScheduler {
    struct Queue {
        std::uint64_t start;
        std::uint64_t position;
        std::uint64_t return_position;
        std::uint32_t slot_mask_reset;
        wire::StampEntry* stamp_entry;
    };
    template <typename T>
    using PerSlot = std::array<T, slots_per_data_master>;

    std::uint32_t run_enabled;
    std::uint32_t hold_new_work; ///< only what runs already goes on
    std::uint32_t waiting_slots;
    PerSlot<std::uint32_t> wait_mask;
    PerSlot<std::uint32_t> queue_of_slot;
    std::uint32_t ready_queues;
    std::uint32_t busy_queues;
    PerSlot<std::uint32_t> excluded_queues;
    std::uint64_t last_timing_mark;
    Scheduler kind;
    PerSlot<std::uint32_t> slot_sequence;
    std::uint32_t sequence;
    std::uint32_t active_slots;
    std::uint32_t preferred_slots; ///< the hardware holds the others up for them: none in this GPU
    std::uint32_t all_slots;
    std::uint32_t reserving_slots; ///< asked to stop, and not yet free
    PerSlot<std::uint32_t> slot_group;
    std::array<std::uint32_t, wire::queue_count> queue_priority;
    std::array<wire::u32*, wire::queue_count> queue_slot_mask;
    std::array<Queue, wire::queue_count> queues;
    PerSlot<std::uint32_t> slot_groups; ///< the slots of each group
    wire::u32* completion_target;
    std::uint32_t completion_value;
    std::uint32_t skip_completion_once; ///< the stream that retires next was a partial render

    /// The active one among these that was taken first, preferred ones before others.
    std::uint32_t oldest_slot(std::uint32_t slots) const {
        slots &= active_slots;
        if (slots & preferred_slots) slots &= preferred_slots;
        std::uint32_t oldest = no_slot;
        for (std::uint32_t slot = 0; slot < slots_per_data_master; ++slot)
            if ((slots >> slot & 1) &&
                (oldest == no_slot ||
                 static_cast<std::int32_t>(slot_sequence[slot] - slot_sequence[oldest]) < 0))
                oldest = slot;
        return oldest;
    }
    SlotList oldest_first(std::uint32_t slots) const {
        SlotList list{};
        for (std::uint32_t slot; (slot = oldest_slot(slots)) != no_slot; slots &= ~(1u << slot))
            list.slots[list.count++] = slot;
        return list;
    }
    std::uint32_t group_of(std::uint32_t slot) const { return slot_groups[slot_group[slot]]; }
    /// One of the GPU's events is what the slot waits for.
    bool has_news(std::uint32_t slot, std::uint32_t events) const {
        return events & wait_mask[slot] << slot;
    }
    /// A queue with this slot mask has a slot.
    bool has_slot_with(const wire::u32& mask) const {
        return std::ranges::any_of(queue_of_slot, [&](std::uint32_t queue) {
            return queue != no_queue && queue_slot_mask[queue] == &mask;
        });
    }

    // These answer no_slot or no_queue when there is none.
    std::uint32_t slot_to_resume(std::uint32_t events) const;
    std::uint32_t most_urgent_queue() const; ///< that a free slot could take
    std::uint32_t take_slot();               ///< for that queue

    /// The slot is free again; its queue stays where it is.
    void release(std::uint32_t slot);
};

extern std::array<kqoDataMasterScheduler, 4> kqoSchedulers;
inline kqoDataMasterScheduler& scheduler(Scheduler which) {
    return kqoSchedulers[static_cast<std::size_t>(which)];
}
constexpr Scheduler scheduler_of(DataMaster kind) {
    constexpr Scheduler of[] = {Scheduler::vertex, Scheduler::pixel, Scheduler::compute};
    return of[static_cast<std::size_t>(kind)];
}
constexpr DataMaster data_master_of(Scheduler which) {
    constexpr DataMaster of[] = {DataMaster::pixel, DataMaster::vertex, DataMaster::compute};
    return of[static_cast<std::size_t>(which)];
}
inline kqoDataMasterScheduler& scheduler(DataMaster kind) { return scheduler(scheduler_of(kind)); }

/// When command streams have started or ended work last, on any data master.
inline std::uint64_t latest_timing_mark() {
    std::uint64_t latest = 0;
    for (const Scheduler which : {Scheduler::pixel, Scheduler::vertex, Scheduler::compute})
        latest = std::max(latest, scheduler(which).last_timing_mark);
    return latest;
}

/// Whether new work has to wait; says so in the trace.
void hold_new_work(Scheduler which, bool hold);

/// The slot's work never began: its queue goes back to its start.
void kqoReleaseSchedulerSlot(kqoDataMasterScheduler& slots, std::uint32_t slot);

/// No queues, and all slots free that the host allows.
void reset_schedulers();

} // namespace graphics
