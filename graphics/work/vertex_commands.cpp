#include "graphics/core/reports.h"
#include "graphics/work/contexts.h"
#include "graphics/work/execution.h"
#include "graphics/work/parameter_buffers.h"

namespace graphics {

namespace {

constexpr std::array<std::uint32_t, 11> word_registers = {0x14c88, 0x10130, 0x10120, 0x10128,
                                                          0x14c78, 0x14c68, 0x14c70, 0x14c80,
                                                          0x14ca8, 0x10170, 0x10168};
constexpr std::array<std::uint32_t, 13> long_registers = {
    0x10140, 0x14820, 0x14c98, 0x14ca0, 0x10148, 0x10138, 0x10108,
    0x10110, 0x10118, 0x14c38, 0x14c30, 0x14c20, 0x11850};

/// Keeps what the slot has done. False when that isn't all of the work.
bool collect(const wire::FinishVertex& command) {
    const bool was_stopped = read(gpu::vertex_result) & 2;
    if (was_stopped && !command.no_save)
        kqoSaveContextHandshake(*command.saved, {command.trace_value, command.owner});
    store_vertex_geometry(*command.results);
    return !was_stopped;
}

} // namespace

Flow kick_vertex(Execution& run) {
    const auto& command = run.at<wire::KickVertex>();
    __builtin_prefetch(command.saved);
    __builtin_prefetch(command.work);
    set_context(gpu::vertex_context, command.context);
    use_parameter_buffer(DataMaster::vertex, run.slot, command.parameter_buffer);
    load_registers(word_registers, command.words.get());
    load_registers(long_registers, command.long_words.get());
    const TracedWork work{command.trace_value, command.owner};
    if (command.saved->valid)
        kqoRestoreContextHandshake(*command.saved, *command.work, work);
    else
        start_geometry(*command.work);

    wire::SlotStatus& status = command.status[run.slot];
    status.owner = work.owner;
    status.stop_requested = 0;
    status.flag_b = wire::SlotStatus::running;
    status.flag_a = 1;
    const std::uint32_t is_complete = command.already_complete;
    trace(TraceCode::vertex_kicked, work.value, 0,
          run.kick_details(command.trace_field, is_complete), work.owner);
    if (is_complete)
        kqoGPUEvents |= 1u << (gpu::interrupt::vertex_done + run.slot);
    else
        write(gpu::vertex_start, 1);
    return run.skip(sizeof command);
}

Flow finish_vertex(Execution& run) {
    const auto& command = run.at<wire::FinishVertex>();
    trace(TraceCode::vertex_finished, command.trace_value, 0, run.slot, command.owner);
    wire::SlotStatus& status = command.status[run.slot];
    const bool is_aborted = status.flag_b == wire::SlotStatus::aborted;
    if (is_aborted) command.saved->valid = 0; // the pages of an earlier stop are gone
    const bool is_done = !is_aborted && collect(command);
    status.vacate();
    if (!is_done) return run.give_slot_up(command.branch);
    command.parameter_buffer->vertex_work_done += 1;
    run.complete(command.completion, DataMaster::vertex);
    return run.skip(sizeof command);
}

} // namespace graphics
