/*
 * Lets the power controller catch up on periods in which the GPU drew nothing: the sample is 0,
 * the filter advances by several steps in one call, and the regulator runs once on the outcome.
 */
#include "graphics/power/control_loop.h"
#include "graphics/power/controllers.h"

namespace graphics {

void catch_up_power_control(wire::PowerRecord& power, std::uint32_t periods) {
    wire::PowerController& control = power.power_controller;
    control.sample = 0;
    const bool fast = control.fast_response && control.filtered > 0 && control.fast_threshold == 0;
    const GainSet gains = gains_of(control, fast);
    store(control.gains, gains);

    const auto most = static_cast<std::int32_t>(std::min(periods, 0x7fffffffu));
    // 10 periods with an exponent of 4 make 4 steps. The cut to 0x7fffffff keeps the signed count
    // from turning negative.
    const std::int32_t steps = std::min(std::int32_t{control.filter_exponent}, most);
    const float filtered = advance(control.filtered, 0, gains.alpha, gains.beta, steps);
    control.filtered = filtered;
    regulate(control, gains, filtered, control.target);
    // A host that has switched its other limits off has set this one itself.
    if (!control.ignore_host_limits) control.result = scaled_output(control);
}

} // namespace graphics
