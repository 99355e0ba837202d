/*
 * Drives jobs by the clock's alarm. start() copies the job and sets the alarm for its delay, or
 * queues it behind a partner that uses the same buffer. ring() first begins the job and then does
 * one step at a time, until the work is complete, stopped, faulted or short of memory. Ending goes
 * through finish(), which frees the slot, lets a queued partner start and leaves the result to
 * end().
 */
#include "chip/devices/gpu/slot.h"

#include "chip/devices/gpu/layout.h"
#include "graphics/registers.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

using What = GpuActivity::What;

constexpr std::uint64_t microsecond = 24; // ticks

} // namespace

bool GpuSlot::has(std::uint64_t offset) const {
    return std::ranges::any_of(description_.registers, [offset](const Range& range) {
        return offset >= range.first && offset <= range.last;
    });
}

std::uint64_t GpuSlot::read(std::uint64_t offset) {
    if (offset == description_.busy_time) return std::exchange(busy_time_, 0);
    if (offset == description_.progress) return steps_done_;
    if (offset == description_.current_work)
        return state_ == State::idle ? 0 : registers_[description_.job];
    return registers_[offset];
}

void GpuSlot::reset() {
    parts_.clock.set_alarm(*this, Clock::never);
    registers_.clear();
    state_ = State::idle;
    steps_done_ = 0;
    busy_time_ = 0;
}

void GpuSlot::start(std::uint32_t steps_done) {
    job_ = job_in_memory();
    steps_done_ = steps_done;
    is_stop_wanted_ = false;
    state_ = has_to_queue() ? State::queued : State::starting;
    report(steps_done ? What::resumed : What::started);
    // The fault is asked for first, so that a queued job whose address can't be read freezes too.
    // A queued job gets no alarm here: its partner's become_idle() sets it.
    if (!has_faulted() && state_ == State::starting) wake_in(job_.delay);
}

void GpuSlot::go_on() {
    if (state_ != State::waiting) return;
    state_ = State::running;
    report(What::resumed);
    wake_in(job_.step_time);
}

std::uint64_t GpuSlot::try_to_withdraw() {
    constexpr std::uint64_t has_begun = 1 << 17;
    if (state_ == State::idle) return 0; // also behind work that has ended
    if (state_ != State::queued && state_ != State::starting) return has_begun;
    become_idle();
    report(What::withdrawn);
    return 0;
}

void GpuSlot::break_off() {
    if (state_ != State::idle && state_ != State::frozen) finish(false);
}

void GpuSlot::ring() {
    // Tries again a microsecond later with the state untouched, so no step is lost or counted.
    if (is_held_up()) return wake_in(1);
    if (state_ == State::starting) {
        state_ = State::running;
        registers_[description_.time_stamps] = parts_.clock.now();
    } else {
        const bool is_done = step();
        if (has_faulted()) return;
        // No alarm is set: the slot rests until go_on(), and the same step is tried again.
        if (!is_done) {
            state_ = State::waiting;
            return report(What::out_of_memory);
        }
        ++steps_done_;
        busy_time_ += job_.step_time * microsecond;
    }
    // With 2 steps the first alarm begins the job and the third completes it. A job without steps,
    // or a restored count that has reached the total, ends as soon as it begins. A stop wanted
    // during the last step still counts as complete.
    const bool is_complete = steps_done_ >= job_.steps;
    if (is_complete || is_stop_wanted_) return finish(is_complete);
    wake_in(job_.step_time);
}

bool GpuSlot::has_to_queue() {
    constexpr std::uint64_t buffer = graphics::gpu::vertex_parameter_buffer.offset;
    // Registers that were never written compare as 0, so two slots without a buffer set take turns
    // too.
    return partner_ && partner_->state_ != State::idle &&
           partner_->registers_[buffer] == registers_[buffer];
}

void GpuSlot::become_idle() {
    parts_.clock.set_alarm(*this, Clock::never);
    state_ = State::idle;
    if (!partner_ || partner_->state_ != State::queued) return;
    partner_->state_ = State::starting;
    partner_->wake_in(partner_->job_.delay);
}

void GpuSlot::finish(bool is_complete) {
    // Comes first, so that the slot is idle by the time end() raises its interrupt.
    become_idle();
    registers_[description_.time_stamps + sizeof(std::uint64_t)] = parts_.clock.now();
    report(is_complete ? What::finished : What::stopped);
    end(is_complete);
}

bool GpuSlot::has_faulted() {
    const auto context = parts_.mmu.take_fault();
    if (!context) return false;
    state_ = State::frozen;
    report(What::faulted);
    parts_.page_fault(description_.data_master, *context);
    return true;
}

void GpuSlot::wake_in(std::uint32_t microseconds) {
    // A time of hangs sets no alarm, and the job stays as it is until something else moves it.
    // Otherwise 2 microseconds are 48 ticks.
    if (microseconds != GpuJob::hangs)
        parts_.clock.set_alarm(*this, parts_.clock.now() + microseconds * microsecond);
}

void GpuSlot::report(What what) const {
    parts_.report({description_.data_master, number_, job_.name, what});
}

// --- slots with a parameter buffer --------------------------------------------------------------

std::uint64_t GpuGeometrySlot::read(std::uint64_t offset) {
    constexpr std::uint64_t has_let_go = 1 << 16;
    const bool lets_go = offset == buffer_register_ && state_ == State::idle;
    return GpuSlot::read(offset) | (lets_go ? has_let_go : 0);
}

GpuGeometry& GpuGeometrySlot::geometry(std::uint64_t page) {
    return memory<GpuGeometry>(page << gpu_layout::geometry_page_shift);
}

void GpuGeometrySlot::give_back(std::uint64_t first_page, std::uint64_t count) {
    // The count ends the walk; a link of 0 doesn't. A page's link is read after the page went
    // back, so nothing may take the page in between.
    for (auto page = static_cast<std::uint32_t>(first_page); count-- > 0;
         page = geometry(page).next)
        parts_.parameters.give_back(descriptor(), context(), page);
}

} // namespace chip
