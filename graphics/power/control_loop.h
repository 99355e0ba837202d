#pragma once
// What the firmware's controllers have in common: an average that they keep near a target. Every
// number comes from the host, so that none may break the arithmetic.

#include "arch/saturate.h"
#include "graphics/wire/power_record.h"

#include <algorithm>
#include <cstdint>

namespace graphics {

constexpr float ratio(float dividend, float divisor) {
    return divisor == 0 ? 0 : dividend / divisor;
}

/// To an integer power, which may be negative.
constexpr float power_of(float base, std::int32_t exponent) {
    const bool inverse = exponent < 0;
    float result = 1;
    for (std::uint32_t n = inverse ? 0u - static_cast<std::uint32_t>(exponent)
                                   : static_cast<std::uint32_t>(exponent);
         n; n >>= 1, base *= base)
        if (n & 1) result *= base;
    return inverse ? ratio(1, result) : result;
}

/// An average after so many steps with the same input.
constexpr float advance(float average, float input, float alpha, float beta, std::int32_t steps) {
    if (steps == 1) return alpha * average + beta * input;
    const float kept = power_of(alpha, steps);
    if (input == 0) return kept * average;
    return kept * average + ratio(beta * input * (1 - kept), 1 - alpha);
}

struct GainSet {
    float alpha;
    float beta;
    float integral;
    float proportional;
};
template <typename Controller>
GainSet gains_of(const Controller& c, bool fast) {
    const auto pick = [fast](const wire::GainPair& gain) -> float {
        return fast ? gain.fast : gain.normal;
    };
    return {pick(c.alpha), pick(c.beta), pick(c.integral_gain), pick(c.proportional_gain)};
}

inline void store(wire::Gains& in_use, const GainSet& gains) {
    in_use.alpha = gains.alpha;
    in_use.beta = gains.beta;
    in_use.integral = gains.integral;
    in_use.proportional = gains.proportional;
}

/// One step towards the target. Answers with the controller's output, or what the host wants there.
template <typename Controller>
float regulate(Controller& c, const GainSet& gains, float average, std::uint32_t target) {
    const auto clamp = [&](float value) {
        const float lowest = c.lowest, highest = c.highest;
        return std::min(std::max(value, lowest), highest);
    };
    const float error = average - static_cast<float>(target);
    const float integral = clamp(c.integral + gains.integral * error);
    const float below = average - static_cast<float>(target - c.target_offset);
    const float override = c.output_override;
    const float output = override != 0 ? override : clamp(integral + gains.proportional * below);
    c.error = error;
    c.integral = integral;
    c.output = output;
    return output;
}

/// A controller's output as a limit of performance.
template <typename Controller>
std::uint32_t scaled_output(const Controller& c) {
    const std::int32_t lowest = c.output_minimum, highest = c.output_maximum;
    const auto scaled = arch::saturate<std::int32_t>(c.output * c.output_scale);
    return static_cast<std::uint32_t>(c.output_base) +
           static_cast<std::uint32_t>(std::min(std::max(scaled, lowest), highest));
}

} // namespace graphics
