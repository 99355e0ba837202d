/*
 * Lets the firmware send commands to its own control scheduler. The two stop functions build a
 * command with the data master and the slots' status address, and kqoSubmitControlChannel writes
 * it to the channel's single buffer, publishes the queue and waits. Because it waits for the ready
 * queues to empty, the buffer can be used again by the next call.
 */
#include "graphics/work/control_channel.h"

#include "graphics/core/events.h"
#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/wire/stream.h"
#include "graphics/work/queues.h"

#include <cstring>

namespace graphics {

namespace {

/// False when no queue is free: the GPU has halted long ago.
bool kqoPrepareControlChannel(wire::QueueTable& queues) {
    // Old entries are released first, so that their queues can be chosen again.
    release_queue_entries(queues, Scheduler::control);
    return choose_queue(queues, ~0u);
}

/// Every command has run before the next is written, so one buffer does for all.
template <typename Command>
void kqoSubmitControlChannel(const Command& command) {
    wire::ControlChannel& channel = kqoInitRecord->control_channel;
    if (!kqoPrepareControlChannel(channel.queues)) return;
    static_assert(sizeof command + sizeof wire::end_of_stream <= sizeof channel.stream);
    std::memcpy(channel.stream.data(), &command, sizeof command);
    // The end marker directly follows the command, so the interpreter doesn't run into what a
    // longer command left in the buffer.
    std::memcpy(channel.stream.data() + sizeof command, &wire::end_of_stream,
                sizeof wire::end_of_stream);
    // Cleared first, so no field of the previous entry is published again.
    channel.queues.staging = {};
    channel.queues.staging.stream = as_word(channel.stream.data());
    trace(TraceCode::control_command, command.header, channel.queues.chosen);
    kqoPublishQueue(channel.queues, 0);

    const std::uint32_t& ready = scheduler(Scheduler::control).ready_queues;
    // The ready bits are cleared on the interrupt thread, by retire for one, hence the atomic load
    // in each round. A failure also ends the wait, as the bits may then never clear.
    wait_for_gpu([&] { return __atomic_load_n(&ready, __ATOMIC_ACQUIRE) == 0 || has_failed(); });
    post_commands(); // for the slots that are free now
}

std::uint64_t slot_status_of(DataMaster kind) {
    return kind == DataMaster::vertex  ? as_word(&vertex_record().slots)
           : kind == DataMaster::pixel ? as_word(&pixel_record().slots)
                                       : as_word(&compute_record().slots);
}

constexpr unsigned data_master_shift = 24, slots_shift = 28; // in a header

} // namespace

void kqoStopDataMaster(DataMaster kind, wire::Channel* work, StopReason reason) {
    // Each data master has one bit: with index 2, a mask of 4 turns its stops off.
    if (kqoOptions.stop_mask >> index_of(kind) & 1) return;
    wire::StopSlots command{};
    // Index 1 with reason 3 adds 1 << 24 | 3 << 28 = 0x31000000 to the command number.
    command.header = wire::KQO_CMD_STOP_SLOTS | index_of(kind) << data_master_shift |
                     static_cast<std::uint32_t>(reason) << slots_shift;
    command.status = slot_status_of(kind);
    command.owner = as_word(work);
    command.excluded_queues = 0xffff; // who comes next is decided when the slots are free
    kqoSubmitControlChannel(command);
}

bool kqoStopComputeForGraphics() {
    // kick_compute sets flag_b to 1 when work starts, so another value means there is nothing to
    // stop.
    if (compute_record().slots[0].flag_b != 1) return false;
    wire::StopComputeWork command{};
    command.header = wire::KQO_CMD_STOP_COMPUTE_WORK | index_of(DataMaster::compute)
                                                           << data_master_shift;
    command.status.address = slot_status_of(DataMaster::compute);
    kqoSubmitControlChannel(command);
    return true;
}

} // namespace graphics
