/*
 * Serves the power thread: it waits for event bits and sends them through a table to handlers that
 * run on this one thread. Reset has a handler of its own that cancels the timers, while the other
 * events end up in one switch. The handlers share the power record, whose duty phase decides what
 * an idle or drained GPU leads to. A power-up goes from holding local power through the slowest
 * performance state to the running periods, and results go to the interrupt and main threads as
 * events.
 */
#include "graphics/core/bodies.h"
#include "graphics/core/event_timer.h"
#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/power/duty_cycle.h"
#include "graphics/power/estimator.h"
#include "graphics/power/local_power.h"
#include "graphics/power/performance_state.h"
#include "graphics/power/power_off.h"
#include "graphics/power/power_period.h"
#include "graphics/sampling/timeline.h"
#include "kernel/power/power.h"

namespace graphics {

namespace {

using wire::DutyPhase;

// The time spent off is the distance from the time stamp powered_off_at, so that field must still
// hold the last power-off when this runs.
void announce_power_up(wire::PowerRecord& power) {
    const std::uint64_t now = firmware_time(), off_time = now - power.powered_off_at;
    const std::uint32_t state = performance_state();
    power.powered_up_at = now;
    kqoFirmwareArea->performance_state = state;
    trace(TraceCode::performance_state, state, 0, off_time);
    kqoStatsAdd(Statistics::power_up, off_time);
    report_performance_state(power.duty_mode == wire::DutyMode::on_off);
}

// A nonzero performance state means that the GPU already has one: then the waiting side is only
// told, and neither periods nor counters are touched. From zero, state 1 is asked for under power
// management, or just noted in the record without it.
void handle_power_up(wire::PowerRecord& power) {
    hold_local_power();
    if (power.performance_state != 0) {
        kqoPostEvent(kqoInterruptEvents, interrupt_event::powered_on);
        return;
    }
    constexpr std::uint32_t slowest = 1, microseconds = 1000;
    if (is_power_managed())
        kqoSetPerformanceState(slowest, Poll::both, microseconds);
    else
        power.performance_state = slowest;
    kqoPostEvent(kqoInterruptEvents, interrupt_event::powered_on);
    // Without power management there is no state to read back, no period to go on with and no
    // power-up to count.
    if (!is_power_managed()) return;
    {
        constexpr std::uint32_t number = 0xf;
        const kor_lock_guard guard(kqoInterruptLock);
        // The state is read back rather than assumed, and only its low four bits count: 0x35 would
        // give state 5.
        power.performance_state =
            read(power_manager::performance_state, wire::Window::power_manager) & number;
    }
    announce_power_up(power);
    kqoProgramPowerModel(EstimatorStep::power_up);
    go_on_with_periods(power);
    // Hang detection compares this count with the one it saw last and drops its saved register
    // values when they differ.
    power.power_ups += 1;
}

/// The main thread has seen to it that nothing runs any more.
void handle_drained(wire::PowerRecord& power) {
    if (power.duty_phase == DutyPhase::off_requested) return;
    power.in_off_phase = 0;
    if (power.duty_phase == DutyPhase::on) return kqoPowerOffGPU(power, false);
    // The limit was lifted meanwhile. The GPU stays on but is set up anew, and the timeline block
    // with it.
    pause_timeline();
    kqoPostEvent(kqoMainEvents, main_event::re_evaluate);
}

void cancel_guard() {
    if (!kqoPowerGuardTimer.is_armed()) return;
    kqoPowerGuardTimer.cancel();
    trace(TraceCode::guard_time_cancelled);
}

void set_random_state() {
    // The shift binds before the exclusive or, so the higher bits of the counter stir the lower
    // ones. With 0x1234 cycles the mix is 0x1234 ^ 0x12 = 0x1226, or 4646; of five states that
    // picks 4646 % 5 + 1 = 2. Adding one keeps clear of state 0, which stands for off, and the
    // count must not be zero because it divides.
    const std::uint64_t cycles = gpu_cycles(), mixed = cycles ^ cycles >> 8;
    constexpr std::uint32_t microseconds = 250;
    kqoSetPerformanceState(static_cast<std::uint32_t>(mixed % performance_state_count()) + 1,
                           Poll::both, microseconds);
}

// The events of the four timers act only when take() agrees, so an event bit alone is not enough
// to end a period or give up a vote.
void handle(PowerEvent event, wire::PowerRecord& power) {
    switch (event) {
    case PowerEvent::start:
        // The GPU is off, whatever an earlier run has left here.
        power.performance_state = 0;
        power.in_off_phase = 0;
        follow_local_power();
        return set_power_manager_value();
    case PowerEvent::powered_up:
        return handle_power_up(power);
    case PowerEvent::idle:
        // In the on and off phases idleness alone doesn't switch the GPU off; the other phases let
        // it.
        if (power.duty_phase != DutyPhase::on && power.duty_phase != DutyPhase::off)
            kqoPowerOffGPU(power, true);
        return;
    case PowerEvent::drained:
        return handle_drained(power);
    case PowerEvent::off_at_start:
        power.duty_phase = DutyPhase::off;
        return kqoReleaseLocalPowerDown();
    case PowerEvent::power_up_requested:
        return cancel_guard();
    case PowerEvent::period_over:
        // take() comes first, so the timer is asked even when a failure or missing power
        // management then keeps the period from being ended.
        if (kqoPowerPeriodTimer.take() && !has_failed() && is_power_managed()) end_period(power);
        return;
    case PowerEvent::off_phase_over:
        if (kqoPowerWakeTimer.take()) kqoPostEvent(kqoMainEvents, main_event::re_evaluate);
        return;
    case PowerEvent::dither:
        if (kqoDitherTimer.take()) switch_to_upper_step(power);
        return;
    case PowerEvent::guard_time_over:
        if (kqoPowerGuardTimer.take()) _kor_power_vote(false);
        return;
    case PowerEvent::host_request_13:
        power.host_request = 1;
        return;
    case PowerEvent::random_state:
        return set_random_state();
    // Reset has its own table entry and doesn't arrive here; the two host requests are accepted
    // without any effect.
    case PowerEvent::reset:
    case PowerEvent::host_request_11:
    case PowerEvent::host_request_12:
        return;
    }
}

void kqoPowerHandlePowerUp(std::uint32_t event, std::uint32_t*) {
    wire::PowerRecord& power = power_record();
    // The record is captured by reference, so the second trace shows duty mode, phase and limit as
    // the handler has left them.
    const auto report = [&](TraceCode code) {
        trace(code, event, power.duty_mode, power.duty_phase, power.limit);
    };
    report(TraceCode::power_event_begins);
    handle(static_cast<PowerEvent>(event), power);
    report(TraceCode::power_event_ends);
}

// Its entry stands first in the table, so timers are cancelled before a timer event of the same
// batch is looked at.
void kqoPowerReset(std::uint32_t, std::uint32_t*) {
    for (EventTimer* const timer :
         {&kqoPowerPeriodTimer, &kqoPowerWakeTimer, &kqoDitherTimer, &kqoPowerGuardTimer})
        timer->cancel();
}

// The event's number serves twice: as the bit to wait for and as the argument that
// kqoPowerHandlePowerUp casts back to a PowerEvent.
constexpr kqoEventHandlerEntry entry(PowerEvent event) {
    return {bit(event), kqoPowerHandlePowerUp, static_cast<std::uint32_t>(event)};
}
/// What comes first counts first: a power-up before the end of the period that it belongs to.
constexpr kqoEventHandlerEntry kqoPowerEventTable[] = {
    {bit(PowerEvent::reset), kqoPowerReset, 0},
    entry(PowerEvent::start),
    entry(PowerEvent::powered_up),
    entry(PowerEvent::drained),
    entry(PowerEvent::idle),
    entry(PowerEvent::off_phase_over),
    entry(PowerEvent::off_at_start),
    entry(PowerEvent::guard_time_over),
    entry(PowerEvent::power_up_requested),
    entry(PowerEvent::dither),
    entry(PowerEvent::host_request_11),
    entry(PowerEvent::period_over),
    entry(PowerEvent::host_request_12),
    entry(PowerEvent::host_request_13),
    entry(PowerEvent::random_state),
};

} // namespace

void kqoPowerThread(void*) {
    for (;;)
        dispatch(kqoPowerEventTable, kqoWaitEvents(kqoPowerEvents));
}

} // namespace graphics
