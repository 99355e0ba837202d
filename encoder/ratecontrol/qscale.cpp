/*
 * Turns QPs into quantiser steps and back through one table whose steps double every six entries,
 * and raises complexities to the power 0.75. Both directions count from the entry that the QP
 * offset selects, so they agree for any depth.
 */
#include "encoder/ratecontrol/qscale.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

constexpr std::array<float, 64> steps = [] {
    std::array<float, 64> table{};
    for (std::uint32_t i = 0; i < table.size(); ++i)
        table[i] = static_cast<float>(0.85 / 16 * sixthPower(i)); // entry 24 is 0.85
    return table;
}();

/// Four Newton steps leave less than one unit of the last place.
float InverseSquareRoot(float value) {
    float root = std::bit_cast<float>(0x5F375A86 - (std::bit_cast<std::uint32_t>(value) >> 1));
    for (int step = 0; step < 4; ++step)
        root = root * (1.5f - 0.5f * value * root * root);
    return root;
}

float SquareRoot(float value) { return value * InverseSquareRoot(value); }

} // namespace

float QScale::OfQp(std::int32_t qp) const { return steps[std::clamp(first + qp, 0, 63)]; }

std::int32_t QScale::ToQp(double step) const {
    if (step < steps[first]) return 0;
    // Nearest is meant by ratio: up to the geometric mean of two entries the lower one wins. A
    // step above the table gives its last QP.
    for (std::int32_t i = first + 1; i < 64; ++i)
        if (step <= steps[i]) return (step / steps[i - 1] <= steps[i] / step ? i - 1 : i) - first;
    return 63 - first;
}

float ComplexityPower(float complexity) {
    // Scaled to one decade first: the cube of a large value would not fit.
    constexpr struct {
        float scale, power;
    } decades[] = {{1e0f, 1.0f},    {1e1f, 5.623413f}, {1e2f, 31.622776f}, {1e3f, 177.82794f},
                   {1e4f, 1000.0f}, {1e5f, 5623.413f}, {1e6f, 31622.776f}, {1e7f, 177827.94f}};
    const auto* decade = decades;
    while (decade != std::end(decades) - 1 && complexity >= (decade + 1)->scale)
        ++decade;
    // For 2000 the decade is 1000 and the mantissa 2: the fourth root of 8 is 1.68, and times
    // 177.8 that makes 299.
    const float mantissa = complexity / decade->scale;
    return SquareRoot(SquareRoot(mantissa * mantissa * mantissa)) * decade->power;
}
