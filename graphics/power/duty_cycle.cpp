#include "graphics/power/duty_cycle.h"

#include "graphics/core/event_timer.h"
#include "graphics/core/shared.h"
#include "graphics/power/performance_state.h"

#include <algorithm>

namespace graphics {

namespace {

using wire::DutyMode;
using wire::DutyPhase;

/// The lower state comes first.
void dither(wire::PowerRecord& power) {
    const std::uint32_t upper_part = power.limit % 100;
    power.duty_fraction = static_cast<float>(upper_part) / 100;
    const std::uint64_t now = firmware_time();
    const std::uint64_t switch_time =
        power.period_start + period_ticks(power) * (100 - upper_part) / 100;
    power.next_switch = switch_time;
    if (switch_time <= now) {
        power.selected_step = 1;
    } else {
        power.duty_phase = DutyPhase::waits_for_switch;
        kqoDitherTimer.arm((switch_time - now) / ticks_per_microsecond);
    }
    follow_selected_step(power);
}

/// First the GPU gets rid of its work, then it is off for the rest of the time that the limit asks
/// for.
void switch_off_for_a_while(wire::PowerRecord& power) {
    const std::uint32_t on_part = power.limit;
    power.duty_fraction = static_cast<float>(on_part) / 100;
    const std::uint64_t fixed = std::uint64_t{kqoOptions.duty_cycle} * ticks_per_microsecond;
    const std::uint64_t wanted = fixed ? fixed : period_ticks(power) * (100 - on_part) / 100;
    const std::uint64_t passed = firmware_time() - power.period_start;
    if (passed >= wanted) {
        power.duty_phase = DutyPhase::none;
        power.selected_step = 1;
        return follow_selected_step(power);
    }
    power.off_time_left = static_cast<std::uint32_t>(std::min<std::uint64_t>(wanted - passed, ~0u));
    power.duty_phase = DutyPhase::on;
    if (power.in_off_phase) return; // the GPU is being drained already
    power.in_off_phase = 1;
    kqoPostEvent(kqoInterruptEvents, interrupt_event::draining);
    kqoPostEvent(kqoMainEvents, main_event::drain);
    kqoDitherTimer.cancel();
    kqoPowerWakeTimer.cancel();
}

} // namespace

std::uint64_t period_ticks(const wire::PowerRecord& power) {
    return std::uint64_t{power.period} * 1000 * ticks_per_microsecond;
}

void follow_selected_step(wire::PowerRecord& power) {
    // Until the first period is over the steps are the host's, and state 0 would switch the GPU off
    // under its work.
    const std::uint32_t state = std::clamp<std::uint32_t>(power.steps[power.selected_step & 1], 1,
                                                          performance_state_count());
    if (state == power.performance_state) return;
    update_weighted_residency(power, firmware_time());
    kqoChangePerformanceState(state);
}

void switch_to_upper_step(wire::PowerRecord& power) {
    power.last_switch = firmware_time();
    power.selected_step = 1;
    follow_selected_step(power);
    power.duty_phase = DutyPhase::none;
}

void kqoDutyCycleStep(wire::PowerRecord& power) {
    switch (DutyMode{power.duty_mode}) {
    case DutyMode::constant:
        return follow_selected_step(power);
    case DutyMode::dither:
        return dither(power);
    case DutyMode::on_off:
        return switch_off_for_a_while(power);
    }
}

} // namespace graphics
