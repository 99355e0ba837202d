/*
 * Starts compute work and ends or suspends it. The word behind command.resume links the two
 * handlers: finish_compute sets it through kqoMarkDone when the work is to go on later, and
 * kick_compute reads it to choose between resume and start. Both keep the slot's status in step.
 */
#include "graphics/core/reports.h"
#include "graphics/work/contexts.h"
#include "graphics/work/execution.h"
#include "graphics/work/handshake.h"

namespace graphics {

Flow kick_compute(Execution& run) {
    constexpr std::array<std::uint32_t, 3> long_registers = {0x14020, 0x14000, 0x118d0};
    constexpr std::uint32_t resume_microseconds = 48;
    const auto& command = run.at<wire::KickCompute>();
    set_context(gpu::compute_context, command.context);
    load_registers(long_registers, command.long_words.get());

    const bool resumes = *command.resume;
    if (resumes) trace(TraceCode::compute_context, command.trace_value, 1, 0, command.owner);
    trace(TraceCode::compute_kicked, command.trace_value, 0,
          run.kick_details(command.trace_field, 0), command.owner);
    write(resumes ? gpu::compute_resume : gpu::compute_start, 1);
    if (resumes) wait_or_force(gpu::compute_resume, false, resume_microseconds);

    wire::SlotStatus& status = command.status[run.slot];
    status.owner = command.owner;
    // Cleared so that a request left from the slot's former work doesn't count for this one.
    status.stop_requested = 0;
    status.flag_b = 1;
    return run.skip(sizeof command);
}

Flow finish_compute(Execution& run) {
    const auto& command = run.at<wire::FinishCompute>();
    trace(TraceCode::compute_finished, command.trace_value, 0, run.slot, command.owner);
    change(gpu::compute_control, gpu::discard_compute_work, 0);
    wire::SlotStatus& status = command.status[run.slot];
    // Taken before the status is vacated. A result of 2 suspends the work, but with flag_a at 1
    // the same result completes it.
    const bool goes_on_later = (read(gpu::compute_result) & 2) && status.flag_a != 1;
    status.vacate();
    if (goes_on_later) {
        kqoMarkDone(*command.resume, {command.trace_value, command.owner});
        // The stream continues at the command's branch here, and the completion below isn't
        // reported.
        return run.give_slot_up(command.branch);
    }
    run.complete(command.completion, DataMaster::compute);
    return run.skip(sizeof command);
}

} // namespace graphics
