#include "camera/numerics/noise_curve.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace {

float square(float x) { return x * x; }
float from_fixed(std::uint32_t word) { return static_cast<float>(word) / 65536; }

/// The noise without light, from what was measured at gain 8 and at gain 1: one share arises before
/// the amplifier, one after it. Measurements that make a share negative leave it out.
float read_noise(float at_gain_8, float at_gain_1, float gain) {
    const float plain = square(at_gain_8) + square(at_gain_1);
    const float weighted = square(at_gain_1) + square(at_gain_8) / 64;
    const float before = std::sqrt(std::max(1.0332f * plain - 1.0481f * weighted, 0.0f));
    const float after = std::sqrt(std::max(2.064f * weighted - 1.0481f * plain, 0.0f));
    return std::sqrt(square(before) + square(after / gain));
}

} // namespace

void computeNoiseModelCurve(const sSensorNoiseModel* model, std::uint16_t gain, std::uint8_t shift,
                            const std::uint16_t* levels, std::uint8_t count, std::uint32_t* out) {
    const float g = static_cast<float>(gain) / 256;
    const float conversion = from_fixed(model->words[1]);
    const float dark = g * read_noise(from_fixed(model->words[2]), from_fixed(model->words[3]), g);
    for (unsigned i = 0; i < count; ++i) {
        const float shot = g * std::sqrt(levels[i] / g / conversion);
        const float noise = conversion * std::sqrt(square(shot) + square(dark));
        out[i] = arch::saturate<std::uint32_t>(std::ldexp(noise, shift) + 0.5f);
    }
}
