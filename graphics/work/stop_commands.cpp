// Work that the hardware hasn't begun is taken back and will start from the beginning. Other work
// is asked to save itself, and its own finish command gives the slot up.

#include "graphics/core/reports.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/execution.h"

namespace graphics {

namespace {

using wire::PixelSlotStatus, wire::SlotStatus;

// In a start register.
constexpr std::uint32_t cancel = 2, undecided = 1 << 16, has_begun = 3 << 17;

template <typename Status>
bool is_meant(const Status& status, std::uint64_t owner) {
    return !status.stop_requested && (owner == 0 || owner == status.owner);
}

/// The slot lets go of its parameter buffer.
void drop_buffer(Register32 buffer) {
    constexpr std::uint32_t dropped = 1 << 16;
    change(buffer, ~0xffu, 0);
    wait_until_set(buffer, dropped);
}

template <typename Status>
void take_back(DataMaster kind, std::uint32_t slot, Status& status, TraceCode trace_code) {
    trace(trace_code, 0, 0, slot, status.owner);
    account_slot_to(kind, slot, nullptr);
    forget_mark(scheduler(kind), slot); // it begins anew, perhaps in another slot
    kqoReleaseSchedulerSlot(scheduler(kind), slot);
    status.vacate();
}

template <typename Status>
void ask_to_stop(Register32 stop, std::uint32_t slot, Status& status, TraceCode trace_code) {
    trace(trace_code, 0, 0, slot, status.owner);
    write(stop, 1);
    status.stop_requested = 1;
}

/// Work that has ended looks to the hardware like work that hasn't begun, and must not run twice.
/// It may have ended since its events were last read.
bool has_just_ended(DataMaster kind, std::uint32_t slot) {
    return scheduler(kind).has_news(slot, read(gpu::interrupt_status));
}

/// The channel's next frame is still to stop. It may need memory for that which comes only behind
/// this one's render.
bool has_to_go_on(std::uint32_t slot, const SlotStatus& status) {
    const std::uint32_t other = slot ^ 1;
    const SlotStatus& next = vertex_record().slots[other];
    return next.flag_a && next.stop_requested && next.owner == status.owner &&
           next.flag_b != SlotStatus::stopped &&
           !scheduler(DataMaster::vertex).has_news(other, kqoGPUEvents);
}

// These answer whether the slot stays busy until it has stopped.

bool stop_vertex(std::uint32_t slot, SlotStatus& status) {
    if (status.flag_b == SlotStatus::aborted || has_to_go_on(slot, status)) return false;
    write(gpu::vertex_slot, slot);
    write(gpu::vertex_start, cancel);
    if (read(gpu::vertex_start) & (undecided | has_begun)) {
        ask_to_stop(gpu::vertex_stop, slot, status, TraceCode::vertex_stop);
        return true;
    }
    if (has_just_ended(DataMaster::vertex, slot)) return false;
    drop_buffer(gpu::vertex_parameter_buffer);
    take_back(DataMaster::vertex, slot, status, TraceCode::vertex_taken_back);
    return false;
}

bool stop_pixel(std::uint32_t slot, PixelSlotStatus& status) {
    if (status.deferred || status.state == PixelSlotStatus::partial) return false;
    write(gpu::pixel_slot, slot);
    write(gpu::pixel_start, cancel);
    wait_until_clear(gpu::pixel_start, undecided);
    if (read(gpu::pixel_start) & has_begun) {
        ask_to_stop(gpu::pixel_stop, slot, status, TraceCode::pixel_stop);
        return true;
    }
    if (has_just_ended(DataMaster::pixel, slot)) return false;
    constexpr std::uint64_t without_geometry = 1 << 1;
    if (!(read(gpu::pixel_control) & without_geometry)) drop_buffer(gpu::pixel_parameter_buffer);
    take_back(DataMaster::pixel, slot, status, TraceCode::pixel_taken_back);
    return false;
}

bool stop_compute(std::uint32_t slot, SlotStatus& status) {
    ask_to_stop(gpu::compute_stop, slot, status, TraceCode::compute_stop);
    return true;
}

/// Its finish command is about to run, or waits for the pages only.
bool has_ended(const kqoDataMasterScheduler& slots, std::uint32_t slot) {
    constexpr std::uint32_t after_its_end = 1u << gpu::interrupt::pixel_saved;
    return slots.has_news(slot, kqoGPUEvents) ||
           (slots.kind == Scheduler::pixel && slots.wait_mask[slot] == after_its_end);
}

/// The youngest first, so that none begins in the place of one that was stopped.
template <typename Status>
void stop_each(DataMaster kind, const Execution& run, bool (*stop)(std::uint32_t, Status&)) {
    const auto& command = run.at<wire::StopSlots>();
    kqoDataMasterScheduler& slots = scheduler(kind);
    const SlotList list = slots.oldest_first(run.bits(28, 31));
    for (std::uint32_t i = list.count; i-- > 0;) {
        const std::uint32_t slot = list.slots[i];
        Status& status = reinterpret_cast<Status*>(std::uint64_t{command.status})[slot];
        if (!is_meant(status, command.owner) || has_ended(slots, slot) || !stop(slot, status))
            continue;
        slots.reserving_slots |= 1u << slot;
        slots.excluded_queues[slot] = command.excluded_queues;
    }
}

} // namespace

Flow stop_slots(Execution& run) {
    const auto kind = static_cast<DataMaster>(run.bits(24, 27));
    if (kind == DataMaster::vertex) stop_each(kind, run, stop_vertex);
    if (kind == DataMaster::pixel) stop_each(kind, run, stop_pixel);
    if (kind == DataMaster::compute) stop_each(kind, run, stop_compute);
    return run.skip(sizeof(wire::StopSlots));
}

void stop_vertex_work_beside(std::uint32_t slot) {
    kqoDataMasterScheduler& slots = scheduler(DataMaster::vertex);
    auto& status = vertex_record().slots;
    const std::uint32_t other = slot ^ 1;
    const bool stops = (slots.active_slots >> other & 1) &&
                       is_meant(status[other], status[slot].owner) && !has_ended(slots, other) &&
                       stop_vertex(other, status[other]);
    // Nothing begins before both are free, or it would be in front.
    slots.reserving_slots |= 1u << slot | std::uint32_t{stops} << other;
    slots.excluded_queues[slot] = slots.excluded_queues[other] = 0xffff;
}

Flow stop_compute_work(Execution& run) {
    const auto& command = run.at<wire::StopComputeWork>();
    const std::uint32_t slot = run.bits(28, 31);
    const auto& slots = compute_record().slots;
    const bool is_running = run.bits(24, 27) == index_of(DataMaster::compute) &&
                            slot < slots.size() && slots[slot].flag_b == 1;
    const std::uint64_t owner = command.owner;
    if (is_running && (owner == 0 || owner == command.status->owner)) {
        SlotStatus& status = *command.status;
        if (!status.stop_requested) stop_compute(slot, status);
        change(gpu::compute_control, gpu::discard_compute_work, gpu::discard_compute_work);
        status.flag_a = 1;
        trace(TraceCode::compute_discarded, 0, 0, slot, status.owner);
    }
    return run.skip(sizeof command);
}

} // namespace graphics
