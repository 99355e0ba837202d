#include "graphics/recovery/compute_watchdog.h"

#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/wire/command.h"
#include "graphics/work/scheduler.h"
#include "graphics/work/stamps.h"
#include "graphics/work/work_handlers.h"

#include <bit>

namespace graphics {

namespace {

const wire::Command* watched;

/// The work that somebody else could want to interrupt, or null.
const wire::QueueEntry* running_background_work() {
    const wire::SlotStatus& slot = compute_record().slots[0];
    if (slot.stop_requested != 1 || slot.flag_b != 1 || slot.flag_a != 0) return nullptr;
    const std::uint32_t queue = scheduler(DataMaster::compute).queue_of_slot[0];
    if (queue >= no_queue) return nullptr;
    const wire::QueueEntry& work = compute_record().queues.entries[queue].work;
    constexpr std::uint32_t background = 3;
    return work.channel && work.channel->priority_class == background ? &work : nullptr;
}

void ask_host(wire::Channel& channel, const wire::Command* command) {
    channel.host_requests += 1;
    ++kqoStamps.host_requests;
    const std::uint64_t tag = command->compute.stamp.command_tag();
    wire::EventRecord record{};
    record.type = static_cast<std::uint32_t>(wire::Event::request);
    record.reason = 1;
    record.kind = static_cast<std::uint32_t>(DataMaster::compute);
    record.tag = std::rotl(tag, 32);
    post_event_record(record);
    trace(0x19, command, tag & 0xffffffff, tag >> 32);
}

} // namespace

void watch_compute() {
    if (kqoOptions.stop_test_mask || !kqoCanStartWork(DataMaster::compute)) return;
    wire::u32& count = compute_record().watchdog;
    const wire::QueueEntry* const work = running_background_work();
    if (!work) {
        count = 0;
        return;
    }
    wire::Channel& channel = *work->channel;
    const wire::Command* const command = command_of(*work);
    if (command != watched) {
        watched = command;
        count = command ? 1 : 0;
        return;
    }
    constexpr std::uint32_t patience = 10;
    if (!command) return;
    count += 1;
    if (count < patience) return;
    count = 0;
    if (!kqoStopComputeForGraphics()) return;
    ask_host(channel, command);
    watched = nullptr;
}

} // namespace graphics
