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

struct kqoDataMasterScheduler {
    struct Queue {
        std::uint64_t start;
        std::uint64_t position;
        std::uint64_t kicked_at;
        std::uint64_t return_position;
        std::uint32_t slot_mask_reset;
        wire::StampEntry* stamp_entry;
    };
    template <typename T>
    using PerSlot = std::array<T, slots_per_data_master>;

    std::uint32_t run_enabled;
    std::uint32_t hold_new_work; ///< only what runs already goes on
    std::uint32_t running;
    std::uint32_t waiting_slots;
    PerSlot<std::uint32_t> wait_mask;
    PerSlot<std::uint32_t> queue_of_slot;
    std::uint32_t ready_queues;
    std::uint32_t busy_queues;
    PerSlot<std::uint32_t> excluded_queues;
    std::uint64_t stream_base;
    std::uint64_t last_timing_mark;
    std::uint32_t kind;
    PerSlot<std::uint32_t> slot_sequence;
    std::uint32_t sequence;
    std::uint32_t active_slots;
    std::uint32_t preferred_slots;
    std::uint32_t all_slots;
    std::uint32_t reserving_slots;
    PerSlot<std::uint32_t> slot_group;
    std::array<std::uint32_t, wire::queue_count> queue_priority;
    std::array<wire::u32*, wire::queue_count> queue_slot_mask;
    std::array<Queue, wire::queue_count> queues;
    PerSlot<std::uint32_t> slot_groups; ///< the slots of each group
    wire::u32* completion_target;
    std::uint32_t completion_value;
    std::uint32_t skip_completion_once;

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
};

/// The schedulers have an order of their own.
enum class Scheduler : std::uint32_t { pixel, vertex, compute, control };
extern std::array<kqoDataMasterScheduler, 4> kqoSchedulers;
inline kqoDataMasterScheduler& scheduler(Scheduler which) {
    return kqoSchedulers[static_cast<std::size_t>(which)];
}
constexpr Scheduler scheduler_of(DataMaster kind) {
    constexpr Scheduler of[] = {Scheduler::vertex, Scheduler::pixel, Scheduler::compute};
    return of[static_cast<std::size_t>(kind)];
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

} // namespace graphics
