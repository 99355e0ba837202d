/*
 * Moves the GPU between performance states and keeps account of the time spent in each.
 * kqoSetPerformanceState() does the register work and stamps the start and end of the change;
 * kqoChangePerformanceState() wraps it in the interrupt lock and uses those stamps to close the
 * old state's time and open the new one's. The power record holds the state and the counters that
 * all of these functions share.
 */
#include "graphics/power/performance_state.h"

#include "graphics/core/gpu.h"
#include "graphics/core/pio_poll.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/power/estimator.h"

#include <algorithm>

namespace graphics {

namespace {

constexpr Register32 power_block_control{0};

bool has_power_block() {
    return !kqoHostConfig.no_power_block && window(wire::Window::power_block);
}

void poll_manager(std::uint32_t mask, std::uint32_t expected, std::uint32_t microseconds) {
    kqoPIOPoll({wire::Window::power_manager, power_manager::performance_state.offset, expected,
                mask, "kqoPollGorrowReg"},
               microseconds);
}

/// The power block has to let go first.
void prepare_power_off() {
    // Writes 2 and then polls, for up to 1000 microseconds, until that bit reads as 0.
    constexpr std::uint32_t release = 2, microseconds = 1000;
    write(power_block_control, release, wire::Window::power_block);
    kqoPIOPoll({wire::Window::power_block, power_block_control.offset, 0, release,
                "KQOHALPreInactivePowerStateChange"},
               microseconds);
    arch::barrier();
}

} // namespace

std::uint32_t performance_state() {
    // The result serves as an index into the residency counters, so a value that is too large is
    // cut to the last state.
    return std::min<std::uint32_t>(power_record().performance_state,
                                   wire::performance_state_count - 1);
}

void kqoSetPerformanceState(std::uint32_t state, Poll poll, std::uint32_t microseconds) {
    wire::PowerRecord& power = power_record();
    constexpr std::uint32_t number = 0xf;
    state &= number;
    if (state != 0 && has_failed()) return; // it would switch the GPU on again
    // `changing` has to be clear before a new state is written. `Poll::after` skips this wait for
    // an earlier change.
    if (poll != Poll::after) poll_manager(power_manager::changing, 0, microseconds);
    power.performance_state = state;
    arch::barrier();
    if (kqoHostConfig.wait_for_power_block && has_power_block() && state == 0) prepare_power_off();
    {
        // With interrupts masked, the time stamp and the register write that it stands for stay
        // close together.
        const arch::IrqMask masked;
        power.change_started = firmware_time();
        write(power_manager::performance_state, state | power_manager::changing,
              wire::Window::power_manager);
    }
    if (has_power_block()) {
        write(power_block_control, 1, wire::Window::power_block);
        arch::barrier();
    }
    // For state 3 this waits until the low four bits read 3 and `changing` is clear. With
    // `Poll::before` nothing is waited for, and `change_finished` is merely the time after the
    // write.
    if (poll != Poll::before) poll_manager(number | power_manager::changing, state, microseconds);
    power.change_finished = firmware_time();
}

void kqoChangePerformanceState(std::uint32_t state) {
    if (has_failed()) return;
    wire::PowerRecord& power = power_record();
    // Has to be read before the change, which overwrites the state in the record.
    const std::uint32_t previous = performance_state();
    {
        constexpr std::uint32_t microseconds = 250;
        const kor_lock_guard guard(kqoInterruptLock);
        kqoSetPerformanceState(state, Poll::both, microseconds);
        kqoProgramPowerModel(EstimatorStep::state_change);
    }
    // The old state is charged up to the start of the change and the new one counts from its end,
    // so the change itself belongs to neither. Entered at 1000, started at 5000 and finished at
    // 5200: the old state gets 4000, and the new one begins at 5200.
    add_residency(power, previous, power.change_started);
    power.state_entered = power.change_finished;
    report_performance_state(true);
    wire::FirmwareArea& area = *kqoFirmwareArea;
    area.lowest_performance_state = std::min<std::uint32_t>(area.lowest_performance_state, state);
    area.performance_state = state;
    arch::barrier();
    trace(TraceCode::performance_state, state, previous);
}

void add_residency(wire::PowerRecord& power, std::uint32_t state, std::uint64_t end) {
    power.residencies[state] += end - power.state_entered;
    power.state_entered = end;
}

void update_weighted_residency(wire::PowerRecord& power, std::uint64_t now) {
    const auto low = static_cast<std::uint32_t>(now);
    // The unsigned 32-bit difference survives a wrap: from 0xfffffff0 to 0x10 is 0x20 ticks. A
    // weight of 0, as after a power-off, adds nothing. The time goes to the present state, so call
    // this before the state changes.
    power.weighted_residencies[performance_state()] +=
        (low - power.weighted_at) * power.residency_weight;
    power.weighted_at = low;
}

void report_performance_state(bool flag) {
    const wire::PowerRecord& power = power_record();
    kqoStatsAdd(Statistics::performance_state, flag, power.reason, power.performance_state,
                power.saving.limiting_filter, firmware_time());
}

} // namespace graphics
