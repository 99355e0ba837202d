/*
 * Evaluates a model at a temperature: either one line, or eight lines blended into each other
 * around seven centres. Lines give degrees a second, which bias_on turns into the radians of the
 * result. Neither VQ_bias_at checks its model, so VQ_is_usable has to be asked first.
 */
#include "alwayson/motion/bias/temperature_models.h"

#include "alwayson/motion/core/log.h"

namespace {

/// Below this temperature the models are poor.
constexpr float cold_gyroscope = 20;

bool is_usable_line(vq::BiasLine line) {
    return is_usable(line.slope) && is_usable(line.intercept);
}

VQVector bias_on(vq::BiasLine line, float temperature) {
    return (line.slope * temperature + line.intercept) * vq::radians_per_degree;
}

/// In hundredths of a degree a second.
float table_error(const vq::BiasTable& table, float temperature) {
    constexpr std::size_t last = sizeof table.errors - 1;
    // Entries lie 4 degrees apart from 2 degrees on: 12 degrees give 2.5, halfway between entries
    // 2 and 3. Beyond the ends the outermost entry holds.
    const float place = std::clamp((temperature - 2) / 4, 0.f, float{last});
    // At the upper end this leaves a fraction of 1, so below + 1 stays inside the table.
    const std::size_t below = std::min(static_cast<std::size_t>(place), last - 1);
    return std::lerp(static_cast<float>(table.errors[below]),
                     static_cast<float>(table.errors[below + 1]),
                     place - static_cast<float>(below));
}

} // namespace

bool VQ_is_usable(const vq::BiasFit& fit) { return is_usable_line(fit.line); }

bool VQ_is_usable(const vq::BiasTable& table) {
    bool usable = vq::is_usable(table.halfWidth);
    // Eight lines have seven centres between them, so the last turn must not read one.
    for (std::size_t i = 0; i < 8; ++i)
        usable &= is_usable_line(table.lines[i]) && (i == 7 || vq::is_usable(table.centres[i]));
    return usable;
}

VQTemperatureBias VQ_bias_at(const vq::BiasFit& fit, float temperature) {
    constexpr std::uint8_t stale_hours = 96;
    const VQVector bias = bias_on(fit.line, temperature);
    VQ_log_detail("SENSOR,GyroBiasEstimator,temperature,%f,bias.x,%f,.y,%f,.z,%f", temperature,
                  bias.x, bias.y, bias.z);
    return {bias, temperature < cold_gyroscope || fit.hours > stale_hours, vq::radians_per_degree};
}

VQTemperatureBias VQ_bias_at(const vq::BiasTable& table, float temperature) {
    std::size_t edge = 0;
    while (edge < 6 && table.centres[edge] + table.halfWidth <= temperature)
        ++edge;
    const float beyond = temperature - table.centres[edge];
    // With a centre of 30 and a half-width of 2, 31 degrees give 0.75, which the smooth step below
    // raises to 0.84. A half-width of zero must not reach the division.
    const float place = table.halfWidth > 0
                            ? std::clamp(beyond / (2 * table.halfWidth) + 0.5f, 0.f, 1.f)
                            : static_cast<float>(beyond >= 0);
    const VQVector below = bias_on(table.lines[edge], temperature);
    const VQVector above = bias_on(table.lines[edge + 1], temperature);
    const VQVector bias = below + (above - below) * (place * place * (3 - 2 * place));
    const float error = table_error(table, temperature) * (vq::radians_per_degree / 100);
    VQ_log_detail("SENSOR,GyroBiasEstimator,temperature,%f,bias.x,%f,.y,%f,.z,%f,error,%f",
                  temperature, bias.x, bias.y, bias.z, error);
    return {bias, temperature < cold_gyroscope, error};
}
