/*
 * Runs the commands that start pixel work in a slot and those that collect it. The kick and
 * continue handlers load the context and registers, restore saved state, start the hardware or
 * only pretend to, and mark the slot's status as occupied. The finish handlers then either put
 * stopped work aside, with its state saved and the slot given up, or report completion and vacate
 * the slot. finish_pixel may leave before it is through, and the status keeps `waits_for_save` so
 * that a later pass resumes at the right step.
 */
#include "graphics/core/reports.h"
#include "graphics/core/translation_cache.h"
#include "graphics/work/contexts.h"
#include "graphics/work/data_master_events.h"
#include "graphics/work/execution.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/partial_render.h"

namespace graphics {

namespace {

using wire::PixelSlotStatus;

// For a render in parts, kqoLoadPixelRenderRegisters writes some of these again, 0x15378 and
// 0x15380 among them, so this list has to be loaded before that call.
constexpr std::array<std::uint32_t, 17> render_words = {
    0x15378, 0x15380, 0x15120, 0x15128, 0x15130, 0x15138, 0x15140, 0x15148, 0x16038,
    0x10050, 0x15300, 0x15308, 0x15358, 0x14658, 0x14610, 0x14648, 0x16030};
constexpr std::array<std::uint32_t, 33> render_long_words = {
    0x10008, 0x15368, 0x15370, 0x10018, 0x15108, 0x15100, 0x15110, 0x15020, 0x15210,
    0x15320, 0x15310, 0x15318, 0x15328, 0x15330, 0x15338, 0x15340, 0x15400, 0x15420,
    0x15408, 0x15428, 0x153c0, 0x15410, 0x153c8, 0x15430, 0x153d0, 0x15418, 0x153d8,
    0x15438, 0x16040, 0x16090, 0x16048, 0x10038, 0x11890};
constexpr std::array<std::uint32_t, 15> continuation_words = {
    0x15378, 0x15380, 0x15120, 0x15128, 0x15130, 0x15138, 0x15140, 0x15148,
    0x16038, 0x16030, 0x10050, 0x15300, 0x15308, 0x15358, 0x14648};
/// Those of a render, but for two about its geometry.
constexpr std::array<std::uint32_t, 31> continuation_long_words = [] {
    // The size is the 33 offsets above less the two left out. If the source list grows alone, the
    // copy runs past the end and doesn't compile; if it shrinks, zero offsets are left at the
    // tail.
    std::array<std::uint32_t, 31> offsets{};
    std::ranges::copy_if(render_long_words, offsets.begin(), [](std::uint32_t offset) {
        return offset != 0x16090 && offset != 0x16048;
    });
    return offsets;
}();

void set_query_range(const wire::QueryRange& range) {
    const std::uint64_t start = range.start;
    // The signed difference rejects an end at or below the start: 0x1000 to 0x1040 gives 0x40 and
    // is used, 0x1040 to 0x1000 gives a negative number and writes 0.
    const bool is_there = start != 0 && static_cast<std::int64_t>(range.end - start) > 0;
    write(gpu::query_range, is_there ? std::uint32_t{range.value} : 0);
}

/// Work that isn't to run counts as done at once, but still gives its pages back.
void start(const Execution& run, bool in_name_only) {
    if (!in_name_only) return write(gpu::pixel_start, 1);
    // Raises the event bit of this slot by hand, since no hardware run will do it: pixel_done for
    // slot 0, the bit above it for slot 1.
    kqoGPUEvents |= 1u << (gpu::interrupt::pixel_done + run.slot);
    if (read(gpu::pixel_frees_pages) & 1) write(gpu::pixel_free_pages, 1);
}

void occupy(PixelSlotStatus& status, std::uint64_t owner, std::uint32_t state, bool is_deferred) {
    status.owner = owner;
    status.stop_requested = 0;
    status.deferred = is_deferred;
    status.state = state;
}

void vacate(const Execution& run, PixelSlotStatus& status) {
    // The slot's translations go while its status still shows it as taken.
    kqoInvalidateContextTLB(false, run.slot);
    status.vacate();
}

bool was_stopped() { return (read(gpu::pixel_result) & 1) == 0; }

// For both finish commands. The state is saved while the slot is still occupied, and neither a
// completion nor a finished render is counted, because the work has yet to go on.
template <typename Finish>
Flow put_aside(Execution& run, const Finish& command) {
    kqoSaveContextDirect(*command.saved, {command.trace_value, command.owner});
    vacate(run, command.status[run.slot]);
    return run.give_slot_up(command.branch);
}

void free_pages_now(const wire::FinishPixel& command) {
    trace(TraceCode::pixel_pages_freed, command.trace_value, 0, 0, command.owner);
    // kick_pixel has cleared this for the case without saved state, so it is set again before the
    // pages are freed.
    write(gpu::pixel_frees_pages, 1);
    write(Register32{0x14658}, 0);
    write(Register32{0x14610}, 0);
    write(gpu::pixel_free_pages, 1);
}

// Only the low eight bits tell buffers apart: 0x103 and 0x203 differ by 0x300, which the mask
// drops, so they count as the same. The vertex slot asked about stays selected afterwards.
bool vertex_slot_shares_buffer(std::uint32_t slot) {
    write(gpu::vertex_slot, slot);
    return ((read(gpu::vertex_parameter_buffer) ^ read(gpu::pixel_parameter_buffer)) & 0xff) == 0;
}

/// Vertex work may be waiting for the pages that the render has given back.
void wake_vertex_work() {
    if ((vertex_slot_shares_buffer(0) || vertex_slot_shares_buffer(1)) && is_vertex_waiting())
        kqoPostEvent(kqoInterruptEvents, interrupt_event::vertex_slots);
}

} // namespace

Flow kick_pixel(Execution& run) {
    const auto& command = run.at<wire::KickPixel>();
    __builtin_prefetch(command.words);
    __builtin_prefetch(command.long_words);
    set_context(gpu::pixel_context, command.context);
    use_parameter_buffer(DataMaster::pixel, run.slot, command.parameter_buffer);
    load_pixel_geometry(*command.work);
    load_registers(render_words, command.words.get());
    load_registers(render_long_words, command.long_words.get());
    if (kqoHostConfig.no_state_save) write(gpu::pixel_frees_pages, 0);
    const TracedWork work{command.trace_value, command.owner};
    if (command.saved->valid) kqoRestoreContextDirect(*command.saved, work);
    set_query_range(*command.range);
    const bool is_partial = *command.is_partial,
               is_in_parts = is_partial || *command.partial_renders;
    // After the register lists and the query range, because it replaces values that both have
    // written.
    if (is_in_parts) kqoLoadPixelRenderRegisters(*command.render);

    const std::uint32_t elsewhere = *command.started_elsewhere;
    trace(TraceCode::pixel_kicked, work.value, is_partial,
          run.kick_details(command.trace_field, elsewhere), work.owner);
    // Either an earlier kick has set the shared word, or this part of a split render may be
    // deferred. The word is then set below, so that a later kick that reads it is also started in
    // name only.
    const bool is_deferred = elsewhere || (is_in_parts && command.may_defer);
    start(run, is_deferred);
    if (is_deferred) {
        *command.started_elsewhere = 1;
        pixel_record().sequence += 1;
    }
    occupy(command.status[run.slot], work.owner,
           is_partial ? PixelSlotStatus::partial : PixelSlotStatus::started, is_deferred);
    return run.skip(sizeof command);
}

Flow finish_pixel(Execution& run) {
    const auto& command = run.at<wire::FinishPixel>();
    PixelSlotStatus& status = command.status[run.slot];
    const bool waits_anyway = *command.waits_for_save;
    // Only the first pass traces the end, looks for a stop and frees pages. Repeating that after a
    // wait would free the pages a second time.
    if (!status.waits_for_save) {
        trace(TraceCode::pixel_finished, command.trace_value, run.slot);
        if (!waits_anyway && was_stopped()) return put_aside(run, command);
        if (kqoHostConfig.no_state_save) free_pages_now(command);
    }
    // The event is asked for only if there is a reason to wait; otherwise the short circuit leaves
    // it alone.
    const bool waits = (waits_anyway || kqoHostConfig.no_state_save) &&
                       !run.take_event(1u << gpu::interrupt::pixel_saved);
    status.waits_for_save = waits;
    if (waits) return Flow::leaves;

    trace(TraceCode::pixel_saved, command.trace_value, 0, run.slot, command.owner);
    trace(TraceCode::pixel_collected, command.trace_value, 0, run.slot, command.owner);
    // A partial render isn't the end of its submission: it clears `started` for the waiting vertex
    // work and asks for one completion to be skipped. Only the other branch counts a finished
    // render and reports completion.
    if (*command.is_partial == 1) {
        end_partial_render(*command.render);
        run.slots.skip_completion_once = 1;
    } else {
        *command.renders_done += 1;
        run.complete(command.completion, DataMaster::pixel);
    }
    // Comes after end_partial_render, so that vertex work that wakes up finds the render done.
    wake_vertex_work();
    vacate(run, status);
    return run.skip(sizeof command);
}

Flow continue_pixel(Execution& run) {
    const auto& command = run.at<wire::ContinuePixel>();
    use_no_parameter_buffer(DataMaster::pixel, run.slot);
    set_context(gpu::pixel_context, command.context);
    load_registers(continuation_words, command.words.get());
    load_registers(continuation_long_words, command.long_words.get());
    set_query_range(*command.range);
    const TracedWork work{command.trace_value, command.owner};
    if (command.saved->valid) kqoRestoreContextDirect(*command.saved, work);
    // Held in the command itself, not behind a pointer as in kick_pixel, and nothing here changes
    // it.
    const std::uint32_t elsewhere = command.started_elsewhere;
    trace(TraceCode::pixel_kicked, work.value, 0x10,
          run.kick_details(command.trace_field, elsewhere), work.owner);
    start(run, elsewhere);
    occupy(command.status[run.slot], work.owner, PixelSlotStatus::continued, elsewhere);
    return run.skip(sizeof command);
}

Flow finish_pixel_directly(Execution& run) {
    const auto& command = run.at<wire::FinishPixelDirect>();
    trace(TraceCode::pixel_finished, command.trace_value, run.slot);
    trace(TraceCode::pixel_collected, command.trace_value, 0, run.slot, command.owner);
    // With no_save there is nothing to resume from, so even stopped work is completed below.
    if (was_stopped() && !command.no_save) return put_aside(run, command);
    vacate(run, command.status[run.slot]);
    run.complete(command.completion, DataMaster::pixel);
    return run.skip(sizeof command);
}

} // namespace graphics
