/*
 * Derives a performance limit from the average power, once for each update and for any number of
 * elapsed periods. The input first feeds up to five filters, and those above their threshold
 * compete for the lowest power limit. That limit, capped and smoothed, becomes the regulator's
 * target, and the regulator's output is turned into headroom and then, through the host's table,
 * into hundredths of a performance state. The averages live in the saving record between calls and
 * start from zero when the host asks for a reload.
 */
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/power/control_loop.h"
#include "graphics/power/controllers.h"

#include <array>

namespace graphics {

namespace {

/// An average over so many periods. Without a length the latest period counts alone.
struct Filter {
    // A length of 4 gives alpha 0.75, beta 0.25 and at most 16 steps. A length of 0 or less is
    // raised to 1, which gives alpha 0 and beta 1.
    explicit Filter(std::int32_t wanted)
        : length(static_cast<float>(std::clamp(wanted, 1, longest))),
          most_steps(4 * std::clamp(wanted, 1, longest)), alpha((length - 1) / length),
          beta(1 / length) {}

    // Four times this is 0x7ffffffc, which just fits a signed 32-bit integer.
    static constexpr std::int32_t longest = 0x1fffffff; // so that the steps fit
    // Has to stay declared before `alpha` and `beta`: members are initialised in the order of
    // declaration, and both are computed from it.
    float length;
    std::int32_t most_steps;
    float alpha;
    float beta;
};

constexpr std::uint32_t most_filters = 5;

/// The host has new parameters: averages start anew with them.
void reload(wire::PowerSaving& saving) {
    wire::FirmwareArea& area = *kqoFirmwareArea;
    // Cleared before the settings are read, so a request that arrives during the copying stays set
    // and causes another reload.
    area.reload_filters = 0;
    saving.filter_count = area.filter_count;
    // All five are copied, whatever the count says; choose_limit() looks only at the first
    // `filter_count`.
    for (std::uint32_t i = 0; i < most_filters; ++i) {
        const wire::PowerFilterSettings& settings = area.filters[i];
        const Filter filter(settings.length);
        wire::PowerFilter& target = saving.filters[i];
        target.value = 0;
        target.limit = settings.limit;
        target.threshold = settings.threshold;
        target.most_steps = filter.most_steps;
        target.alpha = filter.alpha;
        target.beta = filter.beta;
    }
    const Filter target(area.target_length);
    saving.target_value = 0;
    saving.target_alpha = target.alpha;
    saving.target_beta = target.beta;

    const Filter controller(area.controller_length);
    saving.most_steps = controller.most_steps;
    saving.alpha.normal = controller.alpha;
    saving.beta.normal = controller.beta;
    saving.integral_gain.normal = area.integral_gain;
    saving.proportional_gain.normal = area.proportional_gain;
    saving.result_minimum = area.result_minimum;
    saving.average = 0;
    saving.integral = 0;
    saving.target = saving.default_limit;
}

std::int32_t steps_of(std::uint32_t periods, std::int32_t most) {
    const auto wanted = static_cast<std::int32_t>(std::min(periods, 0x7fffffffu));
    // At least one step is taken, even for zero periods. 100 periods with a maximum of 16 make 16
    // steps.
    return std::max(std::min(wanted, most), 1);
}

/// The lowest limit among the filters whose average is over their threshold.
void choose_limit(wire::PowerSaving& saving, std::uint32_t input, std::uint32_t periods) {
    // `limiting` is the filter's index plus one, and 0 means that the default limit holds. With a
    // default of 500 and two exceeded filters that have limits of 400 and 300, the result is 300
    // and filter 2.
    std::uint32_t limit = saving.default_limit, limiting = 0;
    const std::uint32_t count = std::min<std::uint32_t>(saving.filter_count, most_filters);
    for (std::uint32_t i = 0; i < count; ++i) {
        wire::PowerFilter& filter = saving.filters[i];
        const float value = advance(filter.value, static_cast<float>(input), filter.alpha,
                                    filter.beta, steps_of(periods, filter.most_steps));
        // Stored before the test below, so the average also moves on for a filter that doesn't
        // limit anything.
        filter.value = value;
        const std::uint32_t own = filter.limit;
        if (arch::saturate<std::uint32_t>(value) <= filter.threshold || own >= limit) continue;
        limit = own;
        limiting = i + 1;
    }
    saving.limit = limit;
    saving.limiting_filter = limiting;
}

/// The state that leaves so much headroom, in hundredths. The table ascends.
std::uint32_t limit_for_headroom(std::uint64_t headroom) {
    const auto& table = kqoHostConfig.headroom;
    std::uint32_t state = performance_state_count();
    state = state ? state - 1 : 0;
    // Finds the highest state whose entry fits the headroom, then interpolates towards the next.
    // With entries 0, 20 and 50, a headroom of 35 stops at state 1 and adds (35 - 20) * 100 / 30,
    // which gives 150.
    while (state > 0 && table[state] > headroom)
        --state;
    const std::uint32_t base = table[state];
    // Below the first entry there is nothing to interpolate from, and after the last nothing to
    // interpolate towards. Both return a whole state.
    if (base > headroom || state + 1 >= table.size()) return 100 * state;
    const std::uint32_t step = table[state + 1] - base;
    // Two equal neighbours would mean a division by zero, so they add no part.
    const std::uint64_t part = step ? (headroom - base) * 100 / step : 0;
    return static_cast<std::uint32_t>(100 * state + part);
}

std::uint32_t result_of(const wire::PowerSaving& saving, float output) {
    // A non-zero override is returned as it is, without the minimum and maximum below.
    if (const std::uint32_t override = saving.result_override) return override;
    const float highest = saving.highest;
    const auto used = arch::saturate<std::int32_t>(ratio(output * 100.0f, highest));
    // An output of 60 with a highest of 80 uses 75 percent and leaves 25. Use above 100 leaves 0.
    // A negative use leaves more than 100, and the subtraction is 64 bits wide because the lowest
    // 32-bit value would overflow it.
    const auto headroom = static_cast<std::uint64_t>(100 - std::int64_t{std::min(used, 100)});
    const std::uint32_t minimum = saving.result_minimum, maximum = saving.result_maximum;
    // The maximum is applied last, so it wins if the minimum is higher.
    return std::min(std::max(limit_for_headroom(headroom), minimum), maximum);
}

} // namespace

void kqoUpdatePowerLimit(wire::PowerRecord& power, std::uint32_t periods) {
    wire::PowerSaving& saving = power.saving;
    wire::FirmwareArea& area = *kqoFirmwareArea;
    if (!saving.enabled) return;
    if (area.reload_filters) reload(saving);
    const std::uint32_t input = power.average_power, cap = area.power_cap;
    saving.cap = cap;
    choose_limit(saving, input, periods);

    // The lower of limit and cap is smoothed: a limit of 300 under a cap of 250 feeds in 250.
    const float target_value = advance(
        saving.target_value, static_cast<float>(std::min<std::uint32_t>(saving.limit, cap)),
        saving.target_alpha, saving.target_beta, steps_of(periods, saving.target_most_steps));
    saving.target_value = target_value;
    const std::uint32_t override = area.power_target;
    // A target from the host replaces the smoothed one, which still advances above and is ready
    // when the host takes its target back.
    const std::uint32_t target = override ? override : arch::saturate<std::uint32_t>(target_value);
    saving.target = target;
    // Has to be stored before result_of() runs, which reads it for this same update.
    saving.result_override = area.performance_limit;
    saving.input = input;

    // The fast gains apply only while the input is below the average, so when power falls, and
    // only from the threshold upwards.
    const bool fast = saving.fast_response && saving.average > static_cast<float>(input) &&
                      input >= saving.fast_threshold;
    const GainSet gains = gains_of(saving, fast);
    store(saving.gains, gains);
    const float average = advance(saving.average, static_cast<float>(input), gains.alpha,
                                  gains.beta, steps_of(periods, saving.most_steps));
    saving.average = average;
    const std::uint32_t result = result_of(saving, regulate(saving, gains, average, target));
    saving.result = result;

    const auto whole_average = arch::saturate<std::uint32_t>(average);
    area.average_power = whole_average;
    const auto value = [&](std::size_t i) {
        return arch::saturate<std::uint32_t, float>(saving.filters[i].value);
    };
    kqoStatsAdd(Statistics::power_filters, value(0), value(1), value(2), value(3), value(4),
                whole_average);
    trace(TraceCode::power_limit, arch::saturate<std::uint32_t>(target_value), input, whole_average,
          result);
}

} // namespace graphics
