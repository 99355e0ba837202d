/*
 * Answers whether the firmware still has something to do and which slots are busy, by reading the
 * host's rings, the priority tables, the stamps and the slot records without waiting for anything.
 * The checks build on each other: empty rings are one part of unfinished work, and that is one
 * part of what the main thread asks. Two functions also change state: the main thread's check may
 * release queue entries, and ending idle periods can post commands.
 */
#include "graphics/recovery/pending_work.h"

#include "graphics/core/events.h"
#include "graphics/power/idle_time.h"
#include "graphics/work/priority.h"
#include "graphics/work/queues.h"
#include "graphics/work/stamps.h"

#include <algorithm>

namespace graphics {

namespace {

template <typename Entry>
bool has_entries(const wire::Ring<Entry>& queue) {
    // Only inequality counts, so this also holds after the write position has wrapped round below
    // the read position.
    return queue.control->read != queue.control->write;
}

/// A table that was never used is all zeros.
bool has_channels(DataMaster kind) {
    constexpr std::uint32_t all = ~0u;
    const wire::PriorityTable& table = priorities(kind);
    // The marker comes first because a zeroed table has free_positions 0, which would read as
    // every position taken. In a table in use, 0xfffffffe means that position 0 is taken, and that
    // is enough to count as work.
    return table.marker && (table.free_positions != all || table.in_flight_classes != 0);
}

} // namespace

bool are_host_queues_empty() {
    return !has_entries(kqoInitRecord->control_queue) &&
           std::ranges::none_of(kqoInitRecord->work_queues,
                                [](const auto& queue) { return has_entries(queue); });
}

bool has_unfinished_work() {
    // A channel that has lost its place in a full table is only in the graph.
    return !are_host_queues_empty() || std::ranges::any_of(all_data_masters, has_channels) ||
           has_open_stamps();
}

// The tables are tidied only when nothing is unfinished, since the left side ends the expression
// otherwise. The first data master whose release returns false makes the result true, and those
// after it aren't tried in this call.
bool kqoWorkPending() {
    return has_unfinished_work() || !std::ranges::all_of(all_data_masters, [](DataMaster kind) {
               return release_queue_entries(kind);
           });
}

bool is_slot_in_use(DataMaster kind, std::size_t slot) {
    switch (kind) {
    case DataMaster::vertex:
        return vertex_record().slots[slot].flag_a == 1;
    case DataMaster::pixel:
        return pixel_record().slots[slot].state != 0;
    case DataMaster::compute:
        break;
    }
    return compute_record().slots[slot].flag_b == 1;
}

bool is_in_use(DataMaster kind) {
    for (std::size_t slot = 0; slot < slot_count(kind); ++slot)
        if (is_slot_in_use(kind, slot)) return true;
    return false;
}

bool kqoDataMasterBusy(DataMaster kind, std::uint32_t group) {
    const std::uint32_t slots = scheduler(kind).slot_groups[group];
    // With slots 0b0110 only slots 1 and 2 are looked at; a busy slot 0 belongs to another group
    // and doesn't count.
    for (std::size_t slot = 0; slot < slot_count(kind); ++slot)
        if ((slots >> slot & 1) && is_slot_in_use(kind, slot)) return true;
    return false;
}

std::span<wire::ProgressCheck> progress_checks(DataMaster kind) {
    switch (kind) {
    case DataMaster::vertex:
        return vertex_record().progress;
    case DataMaster::pixel:
        return pixel_record().progress;
    case DataMaster::compute:
        break;
    }
    return compute_record().progress;
}

bool is_anything_raised() {
    const auto& pixel = pixel_record().progress;
    // The states are joined as plain numbers, so any state but 0 counts as raised. The indexes
    // follow group_count: two groups for pixel, one for each of the others.
    return vertex_record().progress[0].state | pixel[0].state | pixel[1].state |
           compute_record().progress[0].state;
}

void kqoEndIdlePeriods() {
    bool any = false;
    for (const DataMaster kind : all_data_masters) {
        if (!priorities(kind).in_flight) continue;
        end_idle_period(kind);
        any = true;
    }
    // One post after the loop serves all data masters whose idle period has ended.
    if (any) post_commands();
}

} // namespace graphics
