/*
 * Steers by how busy the foreground was in the period just ended. Each update turns the busy time
 * into a percentage, smooths it, feeds it to the regulator and scales the output into a result.
 * While the load is within the target and the result no higher than its base, the loop is reset
 * instead. Nonzero overrides replace the target and the result.
 */
#include "arch/processor.h"
#include "graphics/core/shared.h"
#include "graphics/power/control_loop.h"
#include "graphics/power/controllers.h"

namespace graphics {

namespace {

/// Percent of the accounted time, which the foreground starts anew.
std::uint32_t take_utilisation(wire::PowerRecord& power) {
    const arch::IrqMask masked; // the main thread goes on counting
    const std::uint64_t end = power.period_start;
    std::uint64_t busy = power.foreground_time;
    // Foreground work that is still running is counted up to the period's end, and the rest falls
    // to the next period because its start moves there too.
    if (!power.foreground_idle && end > power.foreground_start)
        busy += end - power.foreground_start;
    power.foreground_time = 0;
    power.foreground_start = end;
    const std::uint32_t period = power.accounted_time;
    // A busy time of 30 in a period of 120 gives 25 percent. More than 100 is cut off, and an
    // empty period counts as 0 instead of dividing by zero.
    return period ? static_cast<std::uint32_t>(std::min<std::uint64_t>(busy * 100 / period, 100))
                  : 0;
}

std::uint32_t result_of(const wire::UtilisationController& control) {
    const std::uint32_t override = control.result_override;
    return override ? override : scaled_output(control);
}

} // namespace

void reset_utilisation_control(wire::PowerRecord& power) {
    wire::UtilisationController& control = power.utilisation;
    // The filter begins at the target, so the next update starts without an old deviation.
    control.filtered = static_cast<float>(control.target_in_use);
    control.error = 0;
    control.integral = 0;
    control.output = 0;
    control.result = result_of(control);
}

void kqoUpdateUtilisationControl(wire::PowerRecord& power) {
    wire::UtilisationController& control = power.utilisation;
    const std::uint32_t override = kqoFirmwareArea->utilisation_target;
    const std::uint32_t target = override ? override : control.target;
    const std::uint32_t utilisation = take_utilisation(power);
    // Stored before the possible reset, which seeds the filter from this field.
    control.target_in_use = target;
    control.utilisation = utilisation;
    if (utilisation <= control.target &&
        control.result <= static_cast<std::uint32_t>(control.output_base))
        return reset_utilisation_control(power);

    const auto input = static_cast<float>(utilisation);
    // The fast gains are for a load that has dropped below its filtered value but not under the
    // threshold: 60 against a filtered 80 and a threshold of 50.
    const bool fast =
        control.fast_response && input < control.filtered && utilisation >= control.fast_threshold;
    const GainSet gains = gains_of(control, fast);
    const std::int32_t exponent = control.filter_exponent;
    const float filtered =
        advance(control.filtered, input, gains.alpha, gains.beta, std::min(exponent, 1));
    control.filtered = filtered;
    regulate(control, gains, filtered, target);
    control.result = result_of(control);
}

} // namespace graphics
