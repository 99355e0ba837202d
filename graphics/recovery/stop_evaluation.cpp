/*
 * Decides between three firmware states: normal, stopping and failed. It counts the groups of
 * slots that ought to move, how many of them the progress check suspects or has seen stopped, and
 * whether any work has started or ended since. Only when all of them look bad and nothing is new
 * does the GPU count as failed; otherwise it is stopping until nothing is raised any more. Failed
 * is final here: evaluate_stop doesn't leave it.
 */
#include "graphics/recovery/stop_evaluation.h"

#include "graphics/core/events.h"
#include "graphics/core/gpu.h"
#include "graphics/core/shared.h"
#include "graphics/recovery/hang_detection.h"
#include "graphics/recovery/pending_work.h"
#include "graphics/work/scheduler.h"

namespace graphics {

namespace {

using wire::FirmwareStatus;
using wire::ProgressCheck;

/// Over every group of slots that is in use.
struct Groups {
    std::uint32_t busy = 0;
    std::uint32_t suspect = 0;
    std::uint32_t stopped = 0;
    bool has_news = false; ///< something has started or ended since a group was looked at
};

template <typename Function>
void for_each_group(Function function) {
    for (const DataMaster kind : all_data_masters)
        for (std::uint32_t group = 0; group < group_count(kind); ++group)
            function(kind, group, progress_checks(kind)[group]);
}

void describe_hang(DataMaster kind, std::uint32_t group) {
    const kqoDataMasterScheduler& slots = scheduler(kind);
    // The oldest slot of the group stands for the hang. When there is none, the sequence is
    // reported as 0 and the slot as no_slot.
    const std::uint32_t slot = slots.oldest_slot(slots.slot_groups[group]);
    FirmwareStatus& status = firmware_status();
    status.hang_valid = 1;
    status.hang_sequence = slot == no_slot ? 0 : slots.slot_sequence[slot];
    status.slot_valid = 1;
    status.slot = slot;
    status.fault_valid = 1;
    status.data_master = static_cast<std::uint32_t>(kind);
}

Groups look_at_groups() {
    Groups groups;
    const std::uint64_t latest = latest_timing_mark();
    for_each_group([&](DataMaster kind, std::uint32_t group, const ProgressCheck& check) {
        // A skipped group isn't counted as busy either, so it can't keep the others from being
        // judged stuck.
        if (!should_move(kind, group)) return; // what it waits for may be what hangs
        // The count is 0 only for the first group that gets here, so that one is described and
        // later ones don't overwrite it.
        if (groups.busy++ == 0) describe_hang(kind, group);
        groups.suspect += check.state == ProgressCheck::suspect;
        groups.stopped += check.state == ProgressCheck::stopped;
        // Compute work may run for any time: that alone is no reason to give up.
        const std::uint64_t looked_at = kind == DataMaster::compute ? 0 : std::uint64_t{check.time};
        // With the latest mark at 500, a group looked at at 480 has news and one looked at at 520
        // has none. For compute the time is taken as 0, so any mark above 0 is news and prevents a
        // failure.
        groups.has_news |= looked_at < latest;
    });
    return groups;
}

bool is_stuck(const Groups& groups) {
    // Three busy groups with one stopped and two suspect are stuck; if one of the three is
    // neither, they aren't. Suspects alone are never enough, and with no busy group the first test
    // fails.
    return groups.stopped != 0 && groups.busy == groups.suspect + groups.stopped &&
           !groups.has_news;
}

} // namespace

void evaluate_stop() {
    FirmwareStatus& status = firmware_status();
    if (status.state == FirmwareStatus::failed) return;
    if (std::ranges::any_of(all_data_masters, is_in_use) && is_anything_raised()) {
        // The groups are looked at only here, so the hang fields in the status may be filled even
        // when the outcome is just stopping.
        if (is_stuck(look_at_groups())) {
            status.state = FirmwareStatus::failed;
            kqoGPUHalted = true;
        } else {
            status.state = FirmwareStatus::stopping;
        }
    } else if (status.state == FirmwareStatus::stopping) {
        status.state = FirmwareStatus::normal;
        // The main thread is told to look at all queues again, because work may have been left
        // over while the state was stopping.
        if (has_unfinished_work()) kqoPostEvent(kqoMainEvents, main_event::all_queues);
    }
}

} // namespace graphics
