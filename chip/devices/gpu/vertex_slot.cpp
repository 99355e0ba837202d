/*
 * Builds geometry: each step takes a page from the parameter manager, writes the job's value into
 * it and puts it at the head of a chain kept in two registers, first_page and page_count. With no
 * page left the slot waits, until a write to vertex_resume or vertex_restart has the step tried
 * again. A start register written with bit 0 clear announces a stop, and vertex_stop carries it
 * out. Progress saved after that is taken up by a restore before the next start.
 */
#include "chip/devices/gpu/data_masters.h"

#include "graphics/registers.h"

#include <utility>

namespace chip {

namespace {

namespace gpu = graphics::gpu;

// Parts of the state that the firmware carries without knowing it: the chain of pages, and the
// progress.
constexpr std::uint32_t load_count = 0x14550, count_to_load = 0x14570, page_count = 0x14580,
                        first_page = 0x172d0, saved_steps = 0x173e0;

constexpr GpuSlot::Range own_registers[] = {
    {0x10100, 0x10170}, {0x10208},          {0x10218},          {0x10860, 0x10868},
    {0x10938},          {0x10b38},          {0x14438},          {0x14500},
    {0x14510},          {0x14520},          {0x14530},          {0x14550},
    {0x14560},          {0x14570},          {0x14580},          {0x145e8, 0x145f8},
    {0x146a8},          {0x146b8},          {0x14820},          {0x14c20, 0x14c50},
    {0x14c60, 0x14cd8}, {0x14ce8, 0x14d00}, {0x17200, 0x17218}, {0x17260, 0x17278},
    {0x172a0},          {0x172b0},          {0x172c0},          {0x172d0},
    {0x172e0, 0x172f8}, {0x17360, 0x17378}, {0x173e0},
};
constexpr GpuSlot::Description description{
    .data_master = GpuDataMaster::vertex,
    .registers = own_registers,
    .job = gpu_vertex_job,
    .context = gpu::vertex_context.offset,
    .current_work = 0x10b38,
    .progress = 0x14cf0,
    .busy_time = gpu::vertex_busy.offset,
    .time_stamps = 0x10860,
    .done = gpu::interrupt::vertex_done,
};

} // namespace

GpuVertexSlot::GpuVertexSlot(GpuParts& parts, std::uint32_t number)
    : GpuGeometrySlot(description, parts, number, gpu::vertex_parameter_buffer.offset) {}

void GpuVertexSlot::reset() {
    GpuSlot::reset();
    is_restored_ = is_stop_announced_ = false;
}

void GpuVertexSlot::write(std::uint64_t offset, std::uint64_t value) {
    switch (offset) {
    case gpu::vertex_start.offset:
        return control(value);
    case gpu::geometry_set_up.offset:
        registers_[page_count] = registers_[first_page] = 0;
        return;
    case load_count:
        registers_[page_count] = registers_[count_to_load];
        return;
    case gpu::vertex_stop.offset:
        return stop();
    case gpu::stop_acknowledge.offset:
        // A job stopped after an announcement has raised vertex_stopped instead of done; done
        // comes with this answer.
        return signal_done();
    case gpu::vertex_save.offset:
        registers_[saved_steps] = steps_done_;
        return;
    case gpu::vertex_restore.offset:
        is_restored_ = true;
        return;
    case gpu::vertex_resume.offset:
    case gpu::vertex_restart.offset:
        return go_on();
    default:
        return GpuSlot::write(offset, value);
    }
}

void GpuVertexSlot::control(std::uint64_t value) {
    is_stop_announced_ = !(value & 1);
    registers_[gpu::vertex_start.offset] = is_stop_announced_ ? try_to_withdraw() : 0;
    if (is_stop_announced_) return;
    // A restore holds for one start; the next one without it begins at step 0.
    start(std::exchange(is_restored_, false) ? static_cast<std::uint32_t>(registers_[saved_steps])
                                             : 0);
}

// A slot that waits for memory is in the middle of a step, and can't be saved there.
void GpuVertexSlot::stop() {
    // An announced stop leaves a waiting slot waiting: the job ends after the step that go_on()
    // lets through. Unannounced, it is given up here with its pages, which go back before
    // break_off() can start a queued partner that may need them.
    if (is_stop_announced_ || state_ != State::waiting) return ask_to_stop();
    give_back(registers_[first_page], std::exchange(registers_[page_count], 0));
    break_off();
}

bool GpuVertexSlot::step() {
    const auto page = parts_.parameters.take(descriptor(), context());
    // The chain hasn't been touched yet, so the step can be repeated as a whole.
    if (!page) {
        interrupt(gpu::interrupt::vertex_out_of_memory);
        return false;
    }
    // After pages 5 and 9 the register holds 9, page 9 links to 5, and page 5 to what was there
    // before, 0 after geometry_set_up. The link has to be written before the register is replaced.
    geometry(*page) = {static_cast<std::uint32_t>(registers_[first_page]), job_.value};
    registers_[first_page] = *page;
    ++registers_[page_count];
    return true;
}

void GpuVertexSlot::end(bool is_complete) {
    constexpr std::uint64_t was_stopped = 1 << 1;
    // A job that completes in spite of an announced stop has nothing to resume, and ends with
    // done.
    const bool has_state = !is_complete && is_stop_announced_;
    registers_[gpu::vertex_result.offset] = has_state ? was_stopped : 0;
    has_state ? interrupt(gpu::interrupt::vertex_stopped) : signal_done();
}

} // namespace chip
