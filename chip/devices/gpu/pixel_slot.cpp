/*
 * Runs render jobs: a step adds the job's value to a sum in memory, and the last step also walks
 * the chain of pages that vertex work left and adds what they hold. The chain's start is a
 * register and its length is pages_, which a write to load_count latches and which has to be there
 * before the last step. Pages go back in that step if pixel_frees_pages asks for it, or on a write
 * to pixel_free_pages.
 */
#include "chip/devices/gpu/data_masters.h"

#include "graphics/registers.h"

#include <utility>

namespace chip {

namespace {

namespace gpu = graphics::gpu;

// Parts of the state that the firmware carries without knowing it: the chain of pages, and the
// progress.
constexpr std::uint32_t load_count = 0x14558, count_to_load = 0x14578, first_page = 0x172d8,
                        saved_steps = 0x16100;
// In the slot's result and in its control register.
constexpr std::uint64_t was_completed = 1 << 0, is_restored = 1 << 4;

constexpr GpuSlot::Range own_registers[] = {
    {0x10008},          {0x10018, 0x10050}, {0x10210},          {0x10220},
    {0x10850, 0x10858}, {0x10930},          {0x10b10},          {0x14440},
    {0x14518},          {0x14528},          {0x14558},          {0x14568},
    {0x14578},          {0x14610, 0x14618}, {0x14648, 0x14660}, {0x14688},
    {0x15020, 0x15058}, {0x15100, 0x15518}, {0x16020},          {0x16030, 0x16048},
    {0x16058},          {0x16090},          {0x16100, 0x16108}, {0x16300, 0x16308},
    {0x17230, 0x17248}, {0x17280, 0x17298}, {0x172a8},          {0x172b8},
    {0x172c8},          {0x172d8},
};
constexpr GpuSlot::Description description{
    .data_master = GpuDataMaster::pixel,
    .registers = own_registers,
    .job = gpu_pixel_job,
    .context = gpu::pixel_context.offset,
    .current_work = 0x10b10,
    .progress = 0x16300,
    .busy_time = gpu::pixel_busy.offset,
    .time_stamps = 0x10850,
    .done = gpu::interrupt::pixel_done,
};

} // namespace

GpuPixelSlot::GpuPixelSlot(GpuParts& parts, std::uint32_t number)
    : GpuGeometrySlot(description, parts, number, gpu::pixel_parameter_buffer.offset) {}

void GpuPixelSlot::reset() {
    GpuSlot::reset();
    pages_ = 0;
}

void GpuPixelSlot::write(std::uint64_t offset, std::uint64_t value) {
    switch (offset) {
    case gpu::pixel_start.offset:
        return control(value);
    case load_count:
        pages_ = registers_[count_to_load];
        return;
    case gpu::pixel_stop.offset:
        return ask_to_stop();
    case gpu::pixel_free_pages.offset:
        free_pages();
        // A fault on the way through the chain freezes the slot, and then this interrupt stays
        // away.
        if (!has_faulted()) interrupt(gpu::interrupt::pixel_saved);
        return;
    default:
        return GpuSlot::write(offset, value);
    }
}

void GpuPixelSlot::control(std::uint64_t value) {
    // Taken before try_to_withdraw(), which makes the slot idle: a count loaded for work that
    // hasn't been started yet survives a withdrawal that finds nothing to take back.
    const bool starts = value & 1, has_work = state_ != State::idle;
    registers_[gpu::pixel_start.offset] = starts ? 0 : try_to_withdraw();
    if (starts)
        start(registers_[gpu::pixel_control.offset] & is_restored
                  ? static_cast<std::uint32_t>(registers_[saved_steps])
                  : 0);
    else if (has_work && registers_[gpu::pixel_start.offset] == 0)
        pages_ = 0;
}

bool GpuPixelSlot::step() {
    memory<std::uint64_t>(job_.sum) += job_.value;
    // ring() counts a step after it returns: with 3 steps the chain is read while steps_done_ is
    // 2.
    if (steps_done_ + 1 < job_.steps) return true;
    std::uint64_t page = registers_[first_page];
    for (std::uint64_t i = 0; i < pages_; ++i) {
        const GpuGeometry read = geometry(page);
        memory<std::uint64_t>(job_.sum) += read.value;
        page = read.next;
    }
    if (registers_[gpu::pixel_frees_pages.offset] & 1) free_pages();
    return true;
}

// The count is zeroed as it is passed on, so a second call gives no page back twice.
void GpuPixelSlot::free_pages() { give_back(registers_[first_page], std::exchange(pages_, 0)); }

void GpuPixelSlot::end(bool is_complete) {
    if (!is_complete) pages_ = 0; // they come with the render when it goes on, in whichever slot
    // Set before the interrupt, so that the firmware finds the result when it answers.
    registers_[gpu::pixel_result.offset] = is_complete ? was_completed : 0;
    signal_done();
}

} // namespace chip
