/*
 * Builds one event record about a failure and posts it to the host. The culprit comes from the
 * firmware status, where fault capture leaves its findings, so that has to run first to be of use
 * here. The state of the four schedulers and the vertex work handed in are added, and the failure
 * is counted under the culprit's group.
 */
#include "graphics/recovery/failure_report.h"

#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/work/command_processor.h"
#include "graphics/work/commands.h"
#include "graphics/work/queues.h"

namespace graphics {

namespace {

struct Culprit {
    // All ones mean that no work could be named; the group is then 0.
    std::uint32_t work = ~0u;
    std::uint32_t group = 0;
};

/// What runs in the slot that the failure is about.
Culprit find_culprit() {
    const wire::FirmwareStatus& status = firmware_status();
    // A fault can be known without its slot, as capture_gpu_fault() leaves it, and then slot 0 is
    // looked at. The index is checked before it is cast to a data master.
    const std::uint32_t index = status.data_master, slot = status.slot_valid ? status.slot : 0;
    if (!status.fault_valid || index > 2 || slot >= slots_per_data_master) return {};
    const wire::QueueEntry* const entry = queue_entry_in(static_cast<DataMaster>(index), slot);
    const wire::Command* const command = entry ? command_of(*entry) : nullptr;
    const wire::StampSlot* const stamp = command ? stamp_of(*command) : nullptr;
    if (!stamp) return {};
    // The upper half of the 64-bit tag names the work.
    return {static_cast<std::uint32_t>(stamp->command_tag() >> 32), entry->channel->group};
}

/// Three flags, and the queue of the slot that was taken first.
std::uint32_t snapshot(const kqoDataMasterScheduler& slots) {
    // The queue number starts at bit 3: run enabled, nothing held or waiting and queue 5 give 1 |
    // 5 << 3 = 41. The caller packs four such values eight bits apart, so a queue number must fit
    // into five bits.
    const std::uint32_t slot = slots.oldest_slot(slots.all_slots);
    const std::uint32_t queue = slot == no_slot ? no_queue : slots.queue_of_slot[slot];
    return (slots.run_enabled != 0) | (slots.hold_new_work != 0) << 1 |
           (slots.waiting_slots != 0) << 2 | queue << 3;
}

} // namespace

void report_failure(std::span<wire::Command* const> vertex_work) {
    const Culprit culprit = find_culprit();
    wire::EventRecord record{};
    record.type = static_cast<std::uint32_t>(wire::Event::failure);
    record.token = kqoMapRequestRing->token;
    record.failed_work = culprit.work;
    record.failed_channel = culprit.group;
    record.processor_state = command_processor_state();
    record.schedulers = snapshot(scheduler(Scheduler::vertex)) |
                        snapshot(scheduler(Scheduler::pixel)) << 8 |
                        snapshot(scheduler(Scheduler::compute)) << 16 |
                        snapshot(scheduler(Scheduler::control)) << 24;
    // Work beyond the record's room is left out, and unused places stay zero from the record's
    // initialisation.
    for (std::size_t i = 0; i < vertex_work.size() && i < record.vertex_work.size(); ++i)
        record.vertex_work[i] = as_word(vertex_work[i]);
    post_event_record(record);
    kqoStatsAdd(Statistics::failure, 0, culprit.group);
}

} // namespace graphics
