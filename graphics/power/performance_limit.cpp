/*
 * Chooses the lowest of several performance limits and turns it into the two steps between which
 * the duty cycle moves. Limits count in hundredths of a performance state, so 250 lies halfway
 * between states 2 and 3. The record keeps the utilisation controller's own limit, the lowest of
 * the others and the winner, each with its reason.
 */
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/power/duty_cycle.h"

namespace graphics {

namespace {

using wire::DutyMode;

/// Who has set a limit, as the host reads it.
enum class Reason : std::uint32_t {
    utilisation,
    host_default,
    power_saving,
    first_host_limit = 6,
    second_host_limit,
};
struct Limit {
    Reason reason;
    std::uint32_t value;

    void lower_to(const Limit& other) {
        // The comparison is strict, so a tie keeps the reason that was there first: 300 from
        // utilisation and 300 from the host is reported as utilisation.
        if (other.value < value) *this = other;
    }
};

Limit outside_limit(const wire::PowerRecord& power) {
    Limit limit{Reason::host_default, power.power_controller.result};
    const std::uint32_t saving = power.saving.result;
    const bool saves = power.saving.enabled;
    if (saves) limit.lower_to({Reason::power_saving, saving});
    // Either condition shuts out the host's two limits. The power-saving limit has been applied by
    // then and still counts.
    if (power.power_controller.ignore_host_limits || (saves && power.saving.result_override))
        return limit;
    const std::uint32_t first = kqoFirmwareArea->host_limits[0],
                        second = kqoFirmwareArea->host_limits[1];
    trace(TraceCode::host_limits, first, second);
    // Zero means that the host has set no limit here, not that the GPU must stop.
    if (first) limit.lower_to({Reason::first_host_limit, first});
    if (second) limit.lower_to({Reason::second_host_limit, second});
    return limit;
}

} // namespace

void kqoSelectPerformanceLimit(wire::PowerRecord& power) {
    const Limit own{Reason::utilisation, power.utilisation.result};
    const Limit other = outside_limit(power);
    power.controller_reason = static_cast<std::uint32_t>(own.reason);
    power.controller_limit = own.value;
    power.other_reason = static_cast<std::uint32_t>(other.reason);
    power.other_limit = other.value;
    Limit chosen = own;
    chosen.lower_to(other);
    power.reason = static_cast<std::uint32_t>(chosen.reason);
    power.limit = chosen.value;

    const std::uint32_t most = performance_state_count() * 100;
    // 300 gives `constant` with steps 3 and 3, 250 gives `dither` with 2 and 3, and 50 gives
    // `on_off` with 0 and 1. A value cut to `most` is whole, so step + 1 doesn't pass the highest
    // state. `power.limit` keeps the uncut value.
    const std::uint32_t value = std::min(chosen.value, most), step = value / 100;
    const bool is_whole = value >= 100 && value % 100 == 0;
    power.duty_mode = is_whole ? DutyMode::constant : step ? DutyMode::dither : DutyMode::on_off;
    power.steps[0] = step;
    power.steps[1] = is_whole ? step : step + 1;
    power.selected_step = 0;
    power.duty_phase = wire::DutyPhase::none;
    power.duty_fraction = 1;
    power.off_time_left = 0;
    power.next_switch = 0;
    power.last_switch = 0;
}

} // namespace graphics
