/*
 * Turns the factory's calibration block into figures for run time and corrects measured rates for
 * counts lost in bright light. derive_calibration runs first: it scales the rates, works out the
 * glass's cross talk and sets the level. SaturationCurve::fit picks a method by that level, a
 * search over dead times or a straight line, and falls back on a default curve when the values
 * allow no fit. lookUp interpolates between the curve's points, so their x values must rise
 * strictly.
 */
#include "alwayson/proximity/detector/calibration.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>

namespace quenti {

namespace {

using zeph::proximity::Calibration;
using zeph::proximity::CalibrationBlock;

constexpr float highest_rate = 42000;

constexpr SaturationCurve default_curve{
    {0, 965.6f, 1931.2f, 2896.7f, 3862.3f, 4827.9f, 5793.5f, 6759.1f, 7724.7f, 8690.2f},
    {0, 0.0394f, 0.0806f, 0.1239f, 0.1698f, 0.2191f, 0.2729f, 0.3334f, 0.4051f, 0.5034f}};

bool none_is_zero(std::initializer_list<float> values) {
    return std::ranges::count(values, 0.f) == 0;
}

/// Through double precision, so that the C library's last bit doesn't show.
float exponential(float power) { return static_cast<float>(std::exp(static_cast<double>(power))); }

/// Finds the channels' dead time that explains the loss in bright light.
SaturationCurve fit_dead_time(const Calibration& from) {
    if (!none_is_zero({from.dim_signal, from.bright_total, from.bright_signal, from.weight}))
        return default_curve;
    const float shared_delay = from.weight * 2.75e-9f;
    // The share of counts that gets through at a true rate, in counts per second, with delays in
    // seconds. The shared delay weighs only by the share that the channel's own delay lets pass.
    const auto passed = [=](float rate, float delay) {
        return exponential(-rate * (shared_delay * exponential(-rate * delay) + delay));
    };
    const auto trial = [](int i) { return static_cast<float>(i) * 4.5e-8f / 99 + 5e-9f; };

    // The signal ratio undoes the loss, with dim light taken as free of it: signals of 10 dim and
    // 8 bright turn a bright total of 20000 into 25000, times 1000 for counts per second.
    const float true_rate = 1000 * from.bright_total * from.dim_signal / from.bright_signal;
    float delay = trial(0), least = from.bright_total;
    for (int i = 0; i < 100; ++i) {
        const float error =
            std::fabs(true_rate * passed(true_rate, trial(i)) / 1000 - from.bright_total);
        if (error < least) least = error, delay = trial(i);
    }

    SaturationCurve curve;
    for (std::size_t j = 1; j < curve.x.size(); ++j) {
        const float rate = static_cast<float>(j) * (1000 * highest_rate) / 9;
        const float share = passed(rate, delay);
        curve.x[j] = rate / 1000 * share;
        curve.y[j] = 1 - share;
    }
    // With a long delay the measured rate falls again as the true rate grows: at 50 ns it peaks
    // near 20 million per second, under the 42 million of the last point. lookUp couldn't tell the
    // two branches apart.
    if (std::ranges::adjacent_find(curve.x, std::not_fn(std::less())) != curve.x.end())
        curve = default_curve;
    curve.fittedDelay = delay * 1e9f;
    return curve;
}

/// Finds the loss in dim light with which all three exposures lie on a line.
SaturationCurve fit_line(const Calibration& from) {
    if (!none_is_zero({from.dim_total, from.dim_signal, from.bright_total, from.bright_signal,
                       from.medium_total, from.medium_signal, from.weight}))
        return default_curve;
    const float x[] = {0, from.dim_total, from.bright_total, from.medium_total};
    const float mean_x = (x[1] + x[2] + x[3]) / 4;
    const float spread = x[1] * x[1] + x[2] * x[2] + x[3] * x[3] - 4 * mean_x * mean_x;
    if (spread == 0) return default_curve;

    // If no trial has a worst miss under 1, the slope stays at -1 and the test after the loop
    // chooses the default curve.
    float least = 1, intercept = 0, slope = -1;
    for (float passed = 0.9f; passed <= 1; passed += 0.005f) {
        const float y[] = {0, 1 - passed, 1 - from.bright_signal * passed / from.dim_signal,
                           1 - from.medium_signal * passed / from.dim_signal};
        const float mean_y = (y[1] + y[2] + y[3]) / 4;
        const float s = (x[1] * y[1] + x[2] * y[2] + x[3] * y[3] - 4 * mean_x * mean_y) / spread;
        const float q = mean_y - s * mean_x;
        float error = std::fabs(q);
        for (std::size_t i = 1; i < std::size(x); ++i)
            error = std::max(error, std::fabs(y[i] - (q + s * x[i])));
        if (error < least) least = error, intercept = q, slope = s;
    }
    if (!(intercept < 1 && slope > 0)) return default_curve;

    SaturationCurve curve;
    // The measured rate m at which the corrected rate m / (1 - intercept - slope * m) reaches
    // highest_rate. With intercept 0 and slope 0.00001 it is 42000 / 1.42, about 29577.
    const float last = (1 - intercept) * highest_rate / (slope * highest_rate + 1);
    for (std::size_t i = 1; i < curve.x.size(); ++i) {
        curve.x[i] = last * static_cast<float>(i) / 9;
        curve.y[i] = std::clamp(intercept + slope * curve.x[i], 0.f, 0.9f);
    }
    return curve;
}

} // namespace

Calibration derive_calibration(const CalibrationBlock& block, float weight) {
    const auto level = static_cast<std::uint8_t>(std::ranges::count_if(
        block.levels, [&](std::uint16_t first) { return block.version >= first; }));
    const float divisor = level == 1 ? weight : 1;
    Calibration made{.version = block.version,
                     .reference_step = block.reference_step,
                     .station = block.station,
                     .dark_signal = block.dark_signal,
                     .scale_signal = block.scale_signal,
                     .dim_total = block.dim.total / divisor,
                     .dim_signal = block.dim.signal / divisor,
                     .bright_total = block.bright.total / divisor,
                     .medium_total = level == 1 ? 0 : block.medium.total,
                     .bright_signal = block.bright.signal / divisor,
                     .medium_signal = level == 1 ? 0 : block.medium.signal,
                     .weight = weight,
                     .gain_mask = block.gain_mask,
                     .level = level,
                     .window = level == 3 ? block.window : std::uint8_t{0}};
    for (std::size_t i = 0; i < made.gain_factors.size(); ++i) {
        made.distance_offsets[i] = block.reference_distance - block.distance_references[i];
        made.gain_factors[i] = block.gain_references[i] == 0 ? 1 : 1000 / block.gain_references[i];
    }

    // The glass pulls every measured distance towards its own, by its share of the signal.
    const auto moment = [offset = made.distance_offsets[3]](const CalibrationBlock::Target& of) {
        return of.signal * (of.measured_distance + offset);
    };
    const auto &near = block.near_target, &far = block.far_target, &single = block.single_target;
    made.single_point_rate = single.signal - moment(single) / single.distance;
    // The model is signal * measured distance = (signal - c) * distance + c * d, for glass of rate
    // c at distance d. So moment - signal * distance is c * (d - distance), and subtracting the
    // two targets leaves c. With distances of 100 and 600, moments of 5020 and 6020 and signals of
    // 52 and 12, c is (-180 + 1180) / 500 = 2, and the next statement gives d = 600 - 1180 / 2 =
    // 10.
    made.cross_talk_rate =
        (moment(near) - near.signal * near.distance - (moment(far) - far.signal * far.distance)) /
        (far.distance - near.distance);
    made.cross_talk_distance = far.distance + moment(far) / made.cross_talk_rate -
                               far.signal * far.distance / made.cross_talk_rate;
    return made;
}

SaturationCurve SaturationCurve::fit(const Calibration& calibration) {
    if (calibration.level == 1) return fit_dead_time(calibration);
    return calibration.level == 2 || calibration.level == 3 ? fit_line(calibration) : default_curve;
}

SaturationCurve::Point SaturationCurve::lookUp(float total, float signal) const {
    std::size_t i = 1;
    while (i < x.size() && !(x[i] > total))
        ++i;
    // Outside the curve the loss at its nearer end holds. On the default curve a total of 1448.4
    // lies midway between the second and third points, so 0.06 is lost and a signal of 94 becomes
    // 100.
    const float lost = total < x.front() ? y.front()
                       : i == x.size()
                           ? y.back()
                           : y[i - 1] + (y[i] - y[i - 1]) * (total - x[i - 1]) / (x[i] - x[i - 1]);
    return {signal / (1 - lost), total / ((1 - lost) * highest_rate), lost};
}

} // namespace quenti
