/*
 * Answers the performance state register and hands other offsets to plain register memory. A new
 * state reaches the listener at once; the changing bit stays up for a while after it, and is
 * dropped by the first read past the deadline.
 */
#include "chip/devices/gpu/power_manager.h"

#include "chip/devices/gpu/layout.h"
#include "graphics/registers.h"

namespace chip {

using graphics::power_manager::changing;
using graphics::power_manager::performance_state;

GpuPowerManager::GpuPowerManager(Clock& clock, Listener changed)
    : clock_(clock), changed_(std::move(changed)),
      others_("power manager", gpu_layout::power_manager.size) {}

std::uint64_t GpuPowerManager::read(std::uint64_t offset, unsigned bytes) {
    if (offset != performance_state.offset) return others_.read(offset, bytes);
    if (!is_stuck_ && clock_.now() >= settles_at_) is_changing_ = false;
    return state_ | (is_changing_ ? changing : 0);
}

void GpuPowerManager::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (offset != performance_state.offset) return others_.write(offset, bytes, value);
    // 120 ticks, counted anew from each request, even one for the state already set.
    constexpr std::uint64_t settling_time = 5 * 24; // ticks
    // Without the changing bit a write is no request and leaves nothing behind.
    if (!(value & changing)) return;
    is_changing_ = true;
    settles_at_ = clock_.now() + settling_time;
    set_state(value & (changing - 1));
}

void GpuPowerManager::set_state(std::uint32_t state) {
    if (state == state_) return;
    state_ = state;
    changed_(state);
}

} // namespace chip
