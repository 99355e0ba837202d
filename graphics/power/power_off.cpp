/*
 * Switches the GPU off, either for a phase of its duty cycle or until there is work. Counters are
 * saved and the time accounts closed while the old state is still in force, and only then is state
 * 0 written. A short phase ends with a wake timer; otherwise the control processor is released, so
 * that it may power down too.
 */
#include "graphics/power/power_off.h"

#include "graphics/core/event_timer.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/translation_cache.h"
#include "graphics/power/controllers.h"
#include "graphics/power/foreground.h"
#include "graphics/power/local_power.h"
#include "graphics/power/performance_state.h"
#include "graphics/sampling/sampler.h"
#include "graphics/sampling/timeline.h"

namespace graphics {

namespace {

using wire::DutyPhase;

/// What the GPU knows is gone afterwards.
void save_counters(wire::PowerRecord& power) {
    pause_timeline();
    stop_sampler();
    carry_energy(power);
    kqoFlushGPUCaches();
}

void close_accounts(wire::PowerRecord& power, std::uint64_t now) {
    // Both calls charge the state that is still in the record, so this has to come before
    // switch_off() sets it to 0.
    add_residency(power, performance_state(), now);
    update_weighted_residency(power, now);
    // From here on the time without power adds nothing to the weighted residencies;
    // go_on_with_periods() sets the weight back to 1.
    power.residency_weight = 0;
    power.powered_off_at = now;
    enter_foreground_idle();
    kqoPowerPeriodTimer.cancel();
    kqoFirmwareArea->performance_state = 0;
    kqoStatsAdd(Statistics::power_off, now - power.powered_up_at);
}

void switch_off(wire::PowerRecord& power) {
    const std::uint32_t previous = performance_state();
    constexpr std::uint32_t microseconds = 1000;
    kqoSetPerformanceState(0, Poll::after, microseconds);
    trace(TraceCode::performance_state, 0, previous);
    report_performance_state(false);
    trace(TraceCode::controllers, power.utilisation.result, power.power_controller.result,
          power.traced_2552, power.temperature);
}

} // namespace

void kqoPowerOffGPU(wire::PowerRecord& power, bool forced) {
    // The GPU is off already, for a phase of its duty cycle. Its counters and accounts were closed
    // then, so only the phase changes and the processor is let go.
    if (forced && power.duty_phase == DutyPhase::off_requested) {
        power.duty_phase = DutyPhase::off;
        return kqoReleaseLocalPowerDown();
    }
    const bool for_a_while =
        !forced && power.duty_mode == wire::DutyMode::on_off && power.duty_phase == DutyPhase::on;
    power.duty_phase = for_a_while ? DutyPhase::off_requested : DutyPhase::off;
    kqoPostEvent(kqoInterruptEvents, interrupt_event::powered_off);
    save_counters(power);
    close_accounts(power, firmware_time());
    switch_off(power);
    // The GPU will come back by itself, so this returns without releasing the processor, and one
    // that wants to go `off` keeps waiting.
    if (for_a_while) return kqoPowerWakeTimer.arm(power.off_time_left / ticks_per_microsecond);
    kqoDitherTimer.cancel();
    kqoReleaseLocalPowerDown();
}

} // namespace graphics
