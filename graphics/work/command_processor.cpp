/*
 * Interprets command streams for each scheduler in turn. kqoProcessCommand asks next_slot for a
 * slot until none is left or a command stops the scheduler, and run_slot feeds that slot's stream
 * to the handlers. The masked header picks the handler, and the handler's Flow says whether the
 * stream goes on. The position is kept in the queue between runs, so a stream that had to leave
 * continues where it stood.
 */
#include "graphics/work/command_processor.h"

#include "graphics/work/execution.h"
#include "graphics/work/stamps.h"

#include <utility>

namespace graphics {

namespace {

using namespace wire;

/// The scheduler whose turn it is; none between passes.
constexpr std::uint32_t between_passes = std::tuple_size_v<decltype(kqoSchedulers)>;
std::uint32_t current = between_passes;

Flow wait_for_events(Execution& run) {
    // When the event can't be taken the position stays, so this same command is tried again the
    // next time the slot is resumed.
    return run.take_event(run.bits(6, 31)) ? run.skip(sizeof run.header) : Flow::leaves;
}

Flow signal_threads(Execution& run) {
    const auto post_any = [events = run.bits(26, 31)](kqoEventWord& word, std::uint32_t mask) {
        if (events & mask) kqoPostEvent(word, events & mask);
    };
    if (run.bit(25)) {
        post_any(kqoInterruptEvents, interrupt_event::vertex_slots | interrupt_event::commands);
    } else {
        post_any(kqoMainEvents, main_event::all_queues);
        if (run.bit(31)) kqoPostEvent(kqoSamplerEvents, 1);
    }
    return run.skip(sizeof run.header);
}

Flow retire(Execution& run) {
    kqoDataMasterScheduler& slots = run.slots;
    // The index comes from the distance between addresses, so run.queue must be an element of
    // slots.queues.
    const auto queue = static_cast<std::uint32_t>(&run.queue - slots.queues.data());
    // With queue 1, ready queues 0b0110 become 0b0100.
    if (run.bit(30)) slots.ready_queues &= ~(1u << queue);
    if (slots.kind != Scheduler::control && !slots.skip_completion_once) {
        if (run.queue.stamp_entry) complete_stamp(*run.queue.stamp_entry);
        // The exchange clears the target before the value is written, so a later retire doesn't
        // write it again.
        if (u32* const target = std::exchange(slots.completion_target, nullptr))
            *target = slots.completion_value;
    }
    slots.release(run.slot);
    slots.queue_slot_mask[queue] = nullptr;
    // The result of skip is dropped because the slot has been released: bit 31 decides between
    // ending the scheduler's turn and trying another slot.
    run.skip(sizeof run.header);
    return run.bit(31) ? Flow::stops : Flow::leaves;
}

constexpr StreamHandlers handlers = [] {
    StreamHandlers table{};
    // The fill comes first, so that a command without an entry below still finds a handler.
    table.fill(run_machine_command);
    table[KQO_CMD_WAIT_EVENTS] = wait_for_events;
    table[KQO_CMD_SIGNAL_THREADS] = signal_threads;
    table[KQO_CMD_RETIRE] = retire;
    table[KQO_CMD_TIMESTAMPS] = mark_time;
    table[KQO_CMD_TRACE] = write_trace;
    table[KQO_CMD_BIND_PARAMETER_BUFFER] = bind_parameter_buffer;
    table[KQO_CMD_SAVE_CONTEXT] = save_context;
    table[KQO_CMD_RESTORE_CONTEXT] = restore_context;
    table[KQO_CMD_WORK_MARK] = mark_work;
    table[KQO_CMD_PARAMETER_SETUP] = set_up_partial_render;
    table[KQO_CMD_KICK_VERTEX] = kick_vertex;
    table[KQO_CMD_FINISH_VERTEX] = finish_vertex;
    table[KQO_CMD_KICK_PIXEL] = kick_pixel;
    table[KQO_CMD_FINISH_PIXEL] = finish_pixel;
    table[KQO_CMD_CONTINUE_PIXEL] = continue_pixel;
    table[KQO_CMD_FINISH_PIXEL_DIRECT] = finish_pixel_directly;
    table[KQO_CMD_STOP_SLOTS] = stop_slots;
    table[KQO_CMD_STOP_COMPUTE_WORK] = stop_compute_work;
    table[KQO_CMD_KICK_COMPUTE] = kick_compute;
    table[KQO_CMD_FINISH_COMPUTE] = finish_compute;
    return table;
}();

Flow run_slot(kqoDataMasterScheduler& slots, std::uint32_t slot) {
    // The slot is selected before any handler runs, since handlers use registers that belong to
    // the selected slot.
    if (slots.kind == Scheduler::pixel) write(gpu::pixel_slot, slot);
    if (slots.kind == Scheduler::vertex) write(gpu::vertex_slot, slot);
    kqoDataMasterScheduler::Queue& queue = slots.queues[slots.queue_of_slot[slot]];
    Execution run{slots, queue, slot, 0, queue.position};
    Flow flow;
    do {
        run.header = run.at<u32>();
        flow = handlers[run.header & stream_command_mask](run);
    } while (flow == Flow::goes_on);
    // Stored whatever the flow was, also after a retire.
    queue.position = run.position;
    return flow;
}

/// Work that has its slot already comes before new work.
std::uint32_t next_slot(kqoDataMasterScheduler& slots) {
    if (!slots.ready_queues || !slots.run_enabled) return no_slot;
    const std::uint32_t resumed = slots.slot_to_resume(kqoGPUEvents);
    // With new work on hold, resumed may be no_slot, which ends the scheduler's turn.
    return resumed != no_slot || slots.hold_new_work ? resumed : slots.take_slot();
}

} // namespace

void kqoProcessCommand() {
    // The loop ends with current at between_passes, so no reset is needed.
    for (current = 0; current < between_passes; ++current) {
        kqoDataMasterScheduler& slots = kqoSchedulers[current];
        std::uint32_t slot;
        while ((slot = next_slot(slots)) != no_slot && run_slot(slots, slot) != Flow::stops) {
        }
    }
}

// At scheduler 2 this gives 1 | 2 << 1 = 5; between passes bit 0 is clear.
std::uint32_t command_processor_state() { return (current != between_passes) | current << 1; }

} // namespace graphics
