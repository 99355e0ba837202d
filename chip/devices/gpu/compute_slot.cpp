/*
 * Runs compute jobs on top of GpuSlot: register writes start, resume, stop or break off the work,
 * step() does one unit of it and end() leaves the result. A stopped job keeps its progress in its
 * own memory, where a later resume finds it.
 */
#include "chip/devices/gpu/data_masters.h"

#include "graphics/registers.h"

namespace chip {

namespace {

namespace gpu = graphics::gpu;

constexpr GpuSlot::Range own_registers[] = {
    {0x10180, 0x10188}, {0x10200}, {0x10870, 0x10878}, {0x10928},          {0x10b60},
    {0x11238},          {0x11f00}, {0x14000},          {0x14038, 0x14040},
};
constexpr GpuSlot::Description description{
    .data_master = GpuDataMaster::compute,
    .registers = own_registers,
    .job = gpu_compute_job,
    .context = gpu::compute_context.offset,
    .current_work = 0x10b60,
    .progress = 0x11238,
    .busy_time = gpu::compute_busy.offset,
    .time_stamps = 0x10870,
    .done = 0,
};

} // namespace

GpuComputeSlot::GpuComputeSlot(GpuParts& parts) : GpuSlot(description, parts, 0) {}

void GpuComputeSlot::write(std::uint64_t offset, std::uint64_t value) {
    switch (offset) {
    case gpu::compute_start.offset:
        return start(0);
    case gpu::compute_resume.offset:
        return start(job_in_memory().saved_steps);
    case gpu::compute_stop.offset:
        return ask_to_stop();
    case gpu::compute_control.offset:
        // Breaking off comes before the base class handles the write, which it does in either
        // case.
        if (value & gpu::discard_compute_work) break_off();
        [[fallthrough]];
    default:
        return GpuSlot::write(offset, value);
    }
}

bool GpuComputeSlot::step() {
    memory<std::uint64_t>(job_.sum) += job_.value;
    return true;
}

void GpuComputeSlot::end(bool is_complete) {
    constexpr std::uint64_t was_stopped = 1 << 1;
    // Stopped after 3 of 10 steps, the job holds 3 and compute_resume starts from there, so that
    // no step adds to the sum twice.
    if (!is_complete) job_in_memory().saved_steps = steps_done_;
    registers_[gpu::compute_result.offset] = is_complete ? 0 : was_stopped;
    // After a fault the result is still written, but the end isn't signalled.
    if (!has_faulted()) signal_done();
}

} // namespace chip
