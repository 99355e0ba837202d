/*
 * Runs the clock of power periods and the accounting at the end of each. While the GPU is on,
 * end_period() measures the period, updates the controllers, selects a limit and arms the timer
 * again. After a power-up, go_on_with_periods() either resumes the period that was running or
 * accounts every one that ended meanwhile: the first with its recorded activity, the rest as idle.
 * Counters have to be updated before the limit is selected, and the duty cycle follows the
 * selection.
 */
#include "graphics/power/power_period.h"

#include "graphics/core/event_timer.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/power/controllers.h"
#include "graphics/power/duty_cycle.h"
#include "graphics/power/estimator.h"
#include "graphics/power/foreground.h"
#include "graphics/power/performance_state.h"
#include "kernel/memory/cache.h"

namespace graphics {

namespace {

using wire::DutyMode;
using wire::DutyPhase;

/// The host sees an odd number while the record changes, and then how many periods were accounted.
class Update {
  public:
    // From 6, two periods give 7 while the object lives and 10 afterwards. The final number is
    // worked out here, before the lowest bit is set.
    Update(wire::PowerRecord& power, std::uint32_t periods)
        : power_(power), after_((power.update_sequence & ~1u) + 2 * periods) {
        power.update_sequence |= 1;
    }
    // Runs at the end of the scope, so changes that the host must not see half done belong inside
    // it.
    ~Update() { power_.update_sequence = after_; }
    Update(const Update&) = delete;
    Update& operator=(const Update&) = delete;

  private:
    wire::PowerRecord& power_;
    std::uint32_t after_;
};

/// Weighed by the time in each state.
float average_performance(const wire::PowerRecord& power) {
    std::uint64_t sum = 0;
    const std::uint32_t states = performance_state_count();
    const auto time_in = [&](std::uint32_t state) {
        return static_cast<std::uint32_t>(power.residencies[state]);
    };
    // State 0 is left out, so time without power doesn't lower the average. 30 ticks in state 1
    // and 10 in state 2, with performances of 100 and 200, give 0.75 * 100 + 0.25 * 200 = 125. If
    // no time was spent in any of them, the result is 0 and nothing is divided.
    for (std::uint32_t state = 1; state <= states; ++state)
        sum += time_in(state);
    float average = 0;
    for (std::uint32_t state = 1; state <= states && sum; ++state)
        average += static_cast<float>(time_in(state)) / static_cast<float>(sum) *
                   static_cast<float>(kqoHostConfig.performance[state]);
    return average;
}

void close_residencies(wire::PowerRecord& power) {
    // Has to be computed before the loop clears the times that it is made from.
    power.average_performance = average_performance(power);
    for (std::uint32_t state = 0; state <= performance_state_count(); ++state)
        power.residencies[state] = 0;
}

void arm_for_rest(const wire::PowerRecord& power) {
    const std::uint64_t now = firmware_time(), end = power.period_end;
    // An end that has passed arms the timer with 0, as the unsigned difference would wrap to a
    // huge delay. A period of 0 means that no timer runs.
    if (power.period) kqoPowerPeriodTimer.arm(end > now ? (end - now) / ticks_per_microsecond : 0);
}

void report_controllers(const wire::PowerRecord& power) {
    trace(TraceCode::controllers, power.utilisation.result, power.power_controller.result,
          power.traced_2552, power.temperature);
}

// --- coming up -----------------------------------------------------------------------------------

void start_clock(wire::PowerRecord& power, std::uint64_t now) {
    power.previous_period = now;
    power.period_start = now;
    power.period_end = now + period_ticks(power);
    power.state_entered = now;
    power.weighted_at = static_cast<std::uint32_t>(now);
    power.residency_weight = 1;
    power.foreground_start = now;
    power.background_start = 0;
    power.foreground_time = 0;
    power.foreground_idle = 0;
    power.duty_phase = DutyPhase::none;
    power.started = 1;
}

/// The period that was running when the GPU went off isn't over.
void go_on_with_period(wire::PowerRecord& power, std::uint64_t now) {
    leave_foreground_idle();
    switch (DutyMode{power.duty_mode}) {
    case DutyMode::constant:
        power.duty_phase = DutyPhase::none;
        break;
    case DutyMode::on_off:
        // In this mode steps[0] is 0 and steps[1] is 1, so index 1 is the phase in which the GPU
        // is on.
        power.selected_step = 1;
        power.duty_phase = DutyPhase::none;
        break;
    case DutyMode::dither:
        // If the switch is still ahead, the timer gets what remains. If its time passed while the
        // GPU was off, the second step is taken at once.
        if (power.next_switch > now) {
            kqoDitherTimer.arm((power.next_switch - now) / ticks_per_microsecond);
            power.duty_phase = DutyPhase::waits_for_switch;
        } else {
            power.selected_step = 1;
            power.last_switch = now;
            power.duty_phase = DutyPhase::none;
        }
        break;
    default:
        fatal_error("kqoPowerHandlePowerUp", "Unknown Power state mode!");
    }
    follow_selected_step(power);
}

/// Periods without any work: all averages decay as if they had passed one by one.
void account_missed_periods(wire::PowerRecord& power, std::uint32_t periods) {
    constexpr std::uint32_t long_pause = 6;
    // kqoUpdatePowerLimit() takes this as its input, so it has to be 0 before the call.
    power.average_power = 0;
    const Update update(power, periods);
    if (!power.saving.enabled) catch_up_power_control(power, periods);
    kqoUpdatePowerLimit(power, periods);
    power.utilisation.utilisation = 0;
    // From six missed periods on, the utilisation controller starts afresh.
    if (periods >= long_pause) reset_utilisation_control(power);
}

void account_period(wire::PowerRecord& power) {
    // Closes the period in which the GPU went off, with its nominal length. close_accounts() has
    // already charged the last state's time, so no residency is added here.
    const std::uint64_t length = period_ticks(power);
    power.previous_period = power.period_start;
    power.period_start += length;
    power.accounted_time = static_cast<std::uint32_t>(length);
    const Update update(power, 1);
    close_residencies(power);
    kqoUpdateUtilisationControl(power);
    kqoAccountEnergy(power, power.accounted_time);
    kqoUpdatePowerLimit(power, 1);
}

void catch_up(wire::PowerRecord& power, std::uint64_t periods) {
    account_period(power);
    leave_foreground_idle();
    // With a length of 1000, a start of 5000 and a power-up at 8300, `periods` is 3. The first
    // moves the start to 6000 and the 2 missed ones to 8000, so the current period ends at 9000. A
    // length of 0 doesn't get here, since the caller then counts 0 periods.
    const std::uint64_t missed = periods - 1, length = period_ticks(power);
    if (missed)
        account_missed_periods(power,
                               static_cast<std::uint32_t>(std::min<std::uint64_t>(missed, ~0u)));
    power.period_start += missed * length;
    power.previous_period = power.period_start - length;
    power.period_end = power.period_start + length;
    kqoSelectPerformanceLimit(power);
    kqoDutyCycleStep(power);
}

} // namespace

void go_on_with_periods(wire::PowerRecord& power) {
    const std::uint64_t now = power.powered_up_at, length = period_ticks(power);
    if (!power.started) {
        start_clock(power, now);
        // `period` counts milliseconds and the timer takes microseconds.
        if (power.period) kqoPowerPeriodTimer.arm(std::uint64_t{power.period} * 1000);
        return;
    }
    // Both time marks move to the power-up, so the time spent off isn't charged to any state.
    power.weighted_at = static_cast<std::uint32_t>(now);
    power.state_entered = now;
    power.residency_weight = 1;
    const std::uint64_t periods = length ? (now - power.period_start) / length : 0;
    if (periods == 0)
        go_on_with_period(power, now);
    else
        catch_up(power, periods);
    arm_for_rest(power);
    report_controllers(power);
}

void end_period(wire::PowerRecord& power) {
    const std::uint64_t now = firmware_time(), start = power.period_start;
    // The measured length counts, not the nominal one. A late timer makes this period longer, and
    // the next one starts now.
    const auto length = static_cast<std::uint32_t>(now - start);
    power.previous_period = start;
    power.period_start = now;
    power.accounted_time = length;
    {
        const Update update(power, 1);
        // The time since the last change of state isn't in the counters yet. Without this,
        // close_residencies() would average without it.
        add_residency(power, performance_state(), now);
        close_residencies(power);
        update_weighted_residency(power, now);
        kqoAccountEnergy(power, length);
        kqoUpdatePowerLimit(power, 1);
        kqoUpdateUtilisationControl(power);
        report_controllers(power);
        KOR_cache_clean(&power, sizeof power);
        power.period_end = now + period_ticks(power);
        kqoProgramPowerModel(EstimatorStep::period);
        kqoSelectPerformanceLimit(power);
        trace(TraceCode::performance_limit, power.reason, power.limit);
    }
    // Works from the mode and steps that kqoSelectPerformanceLimit() has just stored, so it can't
    // move ahead of it.
    kqoDutyCycleStep(power);
    if (power.period) kqoPowerPeriodTimer.arm(std::uint64_t{power.period} * 1000);
}

} // namespace graphics
