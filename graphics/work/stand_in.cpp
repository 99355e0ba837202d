// A GPU without work: what the rest of the firmware calls, until the sources of this folder replace
// it.

#include "graphics/work/arbitration.h"
#include "graphics/work/command_processor.h"
#include "graphics/work/data_master_events.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/priority.h"
#include "graphics/work/scheduler.h"
#include "graphics/work/stamps.h"
#include "graphics/work/work_handlers.h"

#include "graphics/core/reports.h"
#include "graphics/wire/command.h"

namespace graphics {

std::array<kqoDataMasterScheduler, 4> kqoSchedulers;
// All zero from the start: no request to the host is open and run_again is false, and no function
// here changes that.
kqoStampState kqoStamps;

void hold_new_work(Scheduler which, bool hold) {
    trace(0x407, which, hold);
    scheduler(which).hold_new_work = hold;
}

void kqoInitDataMasters() {}
void kqoResetDataMasters() {}
void kqoResetWorkHandlers() {}
// This one gives a real answer: no work may start after a failure, or while the power state is
// draining or going off.
bool kqoCanStartWork(DataMaster) {
    return !has_failed() && !(kqoPowerState & (power_state::draining | power_state::going_off));
}
void kqoStopDataMaster(DataMaster, wire::Channel*, StopReason) {}
bool kqoStopComputeForGraphics() { return false; }
std::uint32_t kqoFindOldestWork(DataMaster, std::span<wire::Channel*>, std::span<wire::Command*>) {
    return 0;
}
// Any kind other than vertex and pixel gets the table of the compute record.
wire::QueueTable& queue_table(DataMaster kind) {
    return kind == DataMaster::vertex  ? vertex_record().queues
           : kind == DataMaster::pixel ? pixel_record().queues
                                       : compute_record().queues;
}
wire::Command* command_of(const wire::QueueEntry& work) {
    wire::Channel* const channel = work.channel;
    // Null for an entry without a channel and for an index behind the ring: with a size of 64, 63
    // is the last that is looked up. A channel that is set must have a ring.
    if (!channel || work.ring_index >= channel->ring->size) return nullptr;
    return channel->slots[work.ring_index];
}
bool release_queue_entries(DataMaster) { return true; }

void kqoProcessCommand() {}
std::uint32_t command_processor_state() { return 0; }
void kqoHandleDataMasterEvents(EventKind, bool) {}
void answer_vertex_slot(std::uint32_t, std::uint32_t) {}

void kqoAccountSlotCounters(DataMaster, std::uint32_t) {}
void clear_slot_accounting() {}
void kqoUpdateArbitrationUsage(bool) {}
void kqoUpdateArbitration() {}
std::uint32_t arbitration_usage(DataMaster, std::uint32_t) { return 0; }

std::uint32_t grow_parameter_buffer_of(std::uint32_t, std::uint32_t) { return 0; }
void forget_parameter_buffers() {}
void kqoRetireAllBeforePowerDown() {}

void kqoConsumeChannels(wire::Channel*, std::uint32_t, DataMaster) {}
// Nothing is taken over from the channels, so no pass would find work. The two passes answer that
// nothing more urgent has turned up, which gives a caller no reason to start anew.
bool stamps_can_progress(std::uint32_t) { return false; }
bool kqoDispatchStamps(std::uint32_t, DataMaster) { return false; }
bool kqoFreeStamps(std::uint32_t, DataMaster) { return false; }

// The same choice as in queue_table, so the queues and the priorities of a kind come from one
// record.
wire::PriorityTable& priorities(DataMaster kind) {
    return kind == DataMaster::vertex  ? vertex_record().priorities
           : kind == DataMaster::pixel ? pixel_record().priorities
                                       : compute_record().priorities;
}
void kqoPriorityTableInit(wire::PriorityTable&) {}
void kqoPriorityInsert(wire::PriorityTable&, wire::Channel*) {}
void kqoPriorityTick(wire::PriorityTable&, DataMaster) {}

} // namespace graphics
