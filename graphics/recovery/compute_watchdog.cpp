/*
 * Counts how often in a row the same background command is found in compute slot 0 and stops it
 * when patience runs out. Different work starts the count anew, and no such work sets it to zero.
 * After a successful stop the host is asked about the command's channel and the command is
 * forgotten.
 */
#include "graphics/recovery/compute_watchdog.h"

#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/wire/command.h"
#include "graphics/work/control_channel.h"
#include "graphics/work/queues.h"
#include "graphics/work/stamp_signals.h"
#include "graphics/work/work_handlers.h"

namespace graphics {

namespace {

// Only compared with the present command, to tell whether it is still the same one.
const wire::Command* watched;

/// The work that somebody else could want to interrupt, or null.
const wire::QueueEntry* running_background_work() {
    const wire::SlotStatus& slot = compute_record().slots[0];
    if (slot.stop_requested != 1 || slot.flag_b != 1 || slot.flag_a != 0) return nullptr;
    const wire::QueueEntry* const work = queue_entry_in(DataMaster::compute, 0);
    constexpr std::uint32_t background = 3;
    return work && work->channel && work->channel->priority_class == background ? work : nullptr;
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
    // The first sighting has set the count to 1, so the tenth in a row gets here. The count is
    // cleared before the attempt; if the stop is refused, the command has ten more calls.
    if (count < patience) return;
    count = 0;
    if (!kqoStopComputeForGraphics()) return;
    const wire::StampSlot& stamp = command->compute.stamp;
    ask_host_about(channel, stamp, Request::compute_was_stopped);
    trace(TraceCode::compute_hangs, command, stamp.value, stamp.row);
    watched = nullptr;
}

} // namespace graphics
