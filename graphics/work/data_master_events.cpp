/*
 * Answers the GPU's events for the vertex slots and gets slots without memory going again.
 * acknowledge_events clears the event bits, answers the GPU and notes the new state in the slot's
 * flag_b, which look_at reads to find the slots that need help. StalledSlot then takes one step:
 * resume, ask the host, save for a partial render, restore after it, or abort. What can't be
 * decided yet stays in the shared records until a later pass looks again.
 */
#include "graphics/work/data_master_events.h"

#include "graphics/core/events.h"
#include "graphics/core/reports.h"
#include "graphics/sampling/sampler.h"
#include "graphics/work/bits.h"
#include "graphics/work/command_processor.h"
#include "graphics/work/contexts.h"
#include "graphics/work/execution.h"
#include "graphics/work/handshake.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/partial_render.h"
#include "graphics/work/queues.h"
#include "graphics/work/scheduler.h"
#include "graphics/work/stamps.h"
#include "kernel/memory/cache.h"

namespace graphics {

namespace {

using wire::SlotStatus;
using OutOfMemory = wire::VertexRecord::OutOfMemory;

constexpr std::uint32_t both_slots = all_slots_of(DataMaster::vertex);

// Null when the slot has no queue entry, so callers have to check.
wire::Command* work_in(std::uint32_t slot) {
    const wire::QueueEntry* const entry = queue_entry_in(DataMaster::vertex, slot);
    return entry ? command_of(*entry) : nullptr;
}

/// Counters are sampled where work begins and ends: an interruption is such a place.
void sample(Mark mark, std::uint32_t slot, const wire::Command* work) {
    const wire::SamplingRecord& sampling = kqoInitRecord->sampling;
    if (work && sampling.enabled && (sampling.flags & wire::sampling_flag::at_boundaries))
        kqoSampleCounters({mark, index_of(DataMaster::vertex), slot, work->vertex.sample_value,
                           work->vertex.submission, work});
}

// --- what the GPU says --------------------------------------------------------------------------

std::uint32_t take_slots(unsigned first_event) {
    // Only the bits found are cleared. With first_event 4 and both slots pending, 0x70 gives slots
    // 3 and leaves 0x40.
    const std::uint32_t slots = kqoGPUEvents >> first_event & both_slots;
    kqoGPUEvents &= ~(slots << first_event);
    return slots;
}

// Leaves the slot selected, which the acknowledgement that the caller writes next depends on.
void announce(TraceCode trace_code, std::uint32_t slot) {
    const wire::Command* const work = work_in(slot);
    trace(trace_code, work ? std::uint32_t{work->vertex.submission} : 0, 0, slot);
    write(gpu::vertex_slot, slot);
}

void enter(std::uint32_t slot, SlotStatus::VertexState state) {
    // Its finish command may have been faster: a free slot waits for nothing.
    SlotStatus& status = vertex_record().slots[slot];
    if (status.flag_a) status.flag_b = state;
    // It stood still for a reason.
    const std::uint32_t group = scheduler(Scheduler::vertex).slot_group[slot];
    wire::u32& suspicion = vertex_record().progress[group].state;
    // Any other value means that the group was under suspicion. The event explains the standstill,
    // so the suspicion is taken back and recovery told to stop.
    if (suspicion == wire::ProgressCheck::moving) return;
    suspicion = wire::ProgressCheck::moving;
    kqoPostEvent(kqoRecoveryEvents, recovery_event::stop);
}

/// Answers which slots need a look.
std::uint32_t acknowledge_events() {
    const std::uint32_t stopped = take_slots(gpu::interrupt::vertex_stopped);
    for (const std::uint32_t slot : members(stopped)) {
        announce(TraceCode::vertex_stopped, slot);
        write(gpu::stop_acknowledge, 1);
        enter(slot, SlotStatus::stopped);
        stop_vertex_work_beside(slot); // it had to go on until now
    }
    if (stopped && (kqoInterruptPowerState & power_state::draining))
        kqoPostEvent(kqoMainEvents, main_event::all_queues);

    const std::uint32_t full = take_slots(gpu::interrupt::vertex_out_of_memory);
    for (const std::uint32_t slot : members(full)) {
        constexpr std::uint32_t microseconds = 30;
        announce(TraceCode::vertex_without_memory, slot);
        write(gpu::out_of_memory_acknowledge, 1);
        wait_or_force(gpu::out_of_memory_acknowledge, false, microseconds);
        enter(slot, SlotStatus::out_of_memory);
        // The sample taken here ends a stretch that go_on begins anew when the slot runs again.
        sample(Mark::end, slot, work_in(slot));
    }
    // Slots without memory come first. With no event at all both slots are looked at, since a
    // finished render or the host's answer may have changed what a stalled one can do.
    return full ? full : stopped ? stopped : both_slots;
}

// --- a slot without memory ----------------------------------------------------------------------

/// Renders that are still to come give pages back; then the host may give more; and when nothing
/// else helps, what is there is rendered now.
class StalledSlot {
  public:
    // state_, record_ and render_ refer to the shared records, so assigning to them changes what
    // later passes and other code see.
    StalledSlot(std::uint32_t slot, wire::Command& work, wire::ParameterBuffer& buffer)
        : slot_(slot), work_(work), buffer_(buffer), state_(vertex_record().slots[slot].flag_b),
          record_(vertex_record().out_of_memory[slot]),
          render_(pixel_record().partial_renders[slot]) {}

    void look() {
        // Saved work only waits for its partial render. Otherwise the slot is without memory, and
        // while the host's answer is outstanding nothing is done.
        if (state_ == SlotStatus::saved) {
            if (is_partial_render_done(slot_)) restore();
        } else if (record_.answer != OutOfMemory::asked) {
            // Work is aborted only if the host has given it up, no stop is under way and the
            // channel's next frame doesn't depend on it; in the other cases it still gets memory.
            is_given_up() && !is_stopping() && !is_needed_first() ? abort() : find_memory();
        }
    }

  private:
    /// The host may have said so since the record came into the cache.
    bool is_given_up() const {
        const wire::u32& request = work_.vertex.stop_requested;
        KOR_cache_clean_invalidate(&request, sizeof request);
        return request != 0;
    }

    /// It needs memory to come to a place where it can be saved, and goes on from there.
    bool is_stopping() const { return vertex_record().slots[slot_].stop_requested; }

    /// The channel's next frame may fill its own buffer at any moment, and then gets pages only
    /// behind this one's render: without them it can't stop for this one, either.
    bool is_needed_first() const {
        // There are two slots, so the exclusive or turns 0 into 1 and 1 into 0.
        const std::uint32_t other = slot_ ^ 1;
        const SlotStatus &own = vertex_record().slots[slot_], &next = vertex_record().slots[other];
        return next.flag_a && next.owner == own.owner && parameter_buffer_of(other) != &buffer_ &&
               scheduler(Scheduler::vertex).oldest_slot(both_slots) == slot_;
    }

    void find_memory() {
        // The count of handled renders belongs to one buffer, so it starts again when the slot has
        // come to another.
        if (record_.parameter_buffer != as_word(&buffer_)) {
            record_.parameter_buffer = as_word(&buffer_);
            record_.handled = 0;
        }
        const std::uint32_t renders = buffer_.renders_done;
        // Renders finished since the last try may have given pages back, so the work resumes once
        // for them. With 5 done and 4 handled it resumes; if it stalls again at 5, the next means
        // is tried.
        if (record_.handled != renders) {
            record_.handled = renders;
            return resume();
        }
        // Fewer renders than finished vertex work means that some are still to come: at 4 against
        // 6 it is worth waiting for them, and the main thread is told to go on.
        if (renders != buffer_.vertex_work_done)
            return kqoPostEvent(kqoMainEvents, main_event::queue_1);

        const bool may_ask = work_.vertex.ask_host || kqoFirmwareArea->options.always_ask_host;
        // Asks once: the answer is then asked, and the next line but one leaves. Work that may not
        // ask keeps none as its answer and is saved at once.
        if (record_.answer == OutOfMemory::none && may_ask) ask_host();
        const std::uint32_t answer = record_.answer;
        if (answer == OutOfMemory::asked) return;
        // The answer is used up, so the next stall can ask again.
        record_.answer = OutOfMemory::none;
        answer == OutOfMemory::resume ? resume() : save();
    }

    void ask_host() {
        // The context register read below belongs to the selected slot.
        write(gpu::vertex_slot, slot_);
        wire::EventRecord event{};
        event.type = static_cast<std::uint32_t>(wire::Event::out_of_memory);
        // Takes bits 8 to 13: 0x5234 gives 0x52 & 0x3f = 0x12.
        event.context = read(gpu::vertex_context) >> 8 & 0x3f;
        event.parameter_buffer = buffer_.index;
        event.question = buffer_.questions;
        event.slot = slot_;
        buffer_.questions += 1;
        // Set before the event is posted, so that a quick answer from the host isn't overwritten.
        record_.answer = OutOfMemory::asked;
        trace(TraceCode::host_asked_for_memory, work_.vertex.submission, event.context,
              event.parameter_buffer, event.question);
        post_event_record(event);
    }

    void abort() {
        stop_vertex_work_beside(slot_); // it would end first, and their renders wait for each other
        write(gpu::vertex_slot, slot_);
        write(gpu::vertex_stop, 1);
        // look_at passes over this state, so aborted work isn't resumed or saved afterwards.
        state_ = SlotStatus::aborted;
        record_.answer = OutOfMemory::none; // the host's was for this work
        trace(TraceCode::vertex_aborted, work_.vertex.submission, buffer_.array);
        work_.vertex.stop_requested = 0;
        KOR_cache_clean(&work_.vertex.stop_requested, sizeof(wire::u32)); // it may ask again
    }

    void save() {
        const wire::VertexCommand& command = work_.vertex;
        write(gpu::vertex_slot, slot_);
        // The geometry must be stored and its pages counted before the render is requested,
        // because restore loads it from this record again.
        store_vertex_geometry(geometry());
        count_pages(geometry());
        buffer_.saves += 1;
        // The row marks that vertex work waits for this render; restore puts ~0u back when none
        // does.
        render_.waiting_vertex_work = command.render_row;
        render_.started += 1;
        wait_for_partial_render(slot_, nullptr);
        request_partial_render(slot_,
                               {command.render_row, command.render_entry, command.stamp.row});
        kqoPostEvent(kqoMainEvents, main_event::queue_1);
        // From now on look waits for the partial render in place of searching for memory.
        state_ = SlotStatus::saved;
    }

    void resume() {
        // The geometry registers still hold this work's state, so unlike restore nothing is
        // loaded.
        select(false);
        go_on(gpu::vertex_resume);
        if (wire::RenderStatistics* const statistics = geometry().statistics)
            statistics->resumes += 1;
    }

    void restore() {
        constexpr std::uint32_t after_partial_render = 3;
        buffer_.restores += 1;
        render_.waiting_vertex_work = ~0u;
        // Selecting comes before the registers are loaded, so that they are written for this slot.
        select(true);
        load_vertex_geometry(geometry());
        write(gpu::geometry_set_up, after_partial_render);
        // The reset is asked for after the geometry and its set-up are written, and before the
        // work is restarted.
        ask_gpu(gpu::geometry_reset);
        go_on(gpu::vertex_restart);
        if (wire::RenderStatistics* const statistics = geometry().statistics)
            statistics->restores += 1;
    }

    void select(bool restores) {
        write(gpu::vertex_slot, slot_);
        trace(TraceCode::vertex_goes_on, work_.vertex.submission, restores, buffer_.page_count);
    }

    // Memory allocation is let go first, then the work itself, by vertex_resume if it only stood
    // still or by vertex_restart if it was saved.
    void go_on(Register32 how) {
        write(gpu::allocation_resume, 1);
        write(how, 1);
        sample(Mark::begin, slot_, &work_);
        state_ = SlotStatus::running;
    }

    wire::WorkRecord& geometry() const { return *work_.vertex.saved_context; }

    std::uint32_t slot_;
    wire::Command& work_;
    wire::ParameterBuffer& buffer_;
    wire::u32& state_;
    OutOfMemory& record_;
    wire::PixelRecord::PartialRender& render_;
};

void look_at(std::uint32_t slot) {
    const SlotStatus& status = vertex_record().slots[slot];
    const std::uint32_t state = status.flag_b;
    // Free slots and those that run, have stopped or were aborted need nothing here.
    if (status.flag_a != 1 || (state != SlotStatus::out_of_memory && state != SlotStatus::saved))
        return;
    wire::Command* const work = work_in(slot);
    wire::ParameterBuffer* const buffer = parameter_buffer_of(slot);
    if (work && buffer)
        StalledSlot(slot, *work, *buffer).look();
    else
        kqoLogPrintf("ERROR: vertex slot %u is out of memory, and has no parameter buffer", slot);
}

} // namespace

void kqoHandleDataMasterEvents(EventKind kind, bool force) {
    if (kind == EventKind::commands) return process_commands();
    // With force the GPU's events aren't acknowledged; their bits stay pending for the next pass
    // without it.
    for (const std::uint32_t slot : members(force ? both_slots : acknowledge_events()))
        look_at(slot);
}

void answer_vertex_slot(std::uint32_t slot, OutOfMemory::Answer answer) {
    // Only noted here: find_memory acts on it when the slot is next looked at.
    vertex_record().out_of_memory[slot].answer = answer;
}

} // namespace graphics
