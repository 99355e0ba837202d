/*
 * Turns the host's figures for the current performance state, together with the measured
 * temperature, into the coefficients of the GPU's power estimator. Each call takes a fresh Supply
 * for the state and computes the leakage from it; the dynamic part is left out at the end of a
 * period, and the table of event weights is written only at a power-up. The power record supplies
 * the leakage factors and receives the temperature.
 */
#include "graphics/power/estimator.h"

#include "graphics/core/gpu.h"
#include "graphics/core/register_steps.h"
#include "graphics/core/shared.h"
#include "graphics/power/control_loop.h"
#include "graphics/power/performance_state.h"

#include <cmath>

namespace graphics {

namespace {

constexpr Register64 dynamic_power{0x10dc0};
constexpr Register32 leakage_power{0x10e70};

// Weights of the events that the estimator counts.
constexpr RegisterStep set_up[] = {
    write64(0x10dd0, 0),
    write64(0x10dd8, 0x0040100401004010),
    write64(0x10de0, 0),
    write64(0x10de8, 0),
    write64(0x10df0, 0),
    set64(0x10dc8, 0x800000),
    write64(0x10df8, 0x000f000000000000),
    write64(0x10e00, 0x000f000000000000),
    write64(0x10e08, 0x0f111111),
    write64(0x10e10, 0x000f2222),
    write64(0x10e18, 0xf333),
    set64(0x10dc8, 0x400000),
    write32(0x12300, 0x700),
    write64(0x123a0, 2),
    write64(0x123a8, 0xb6),
    write64(0x123b0, 0x55),
    write64(0x123b8, 0x6f),
    write64(0x123c0, 0x17),
    write64(0x123c8, 0x22),
    write64(0x123d8, 0x67),
    write64(0x12398, 1),
    write32(0x13b00, 0x700),
    write64(0x13b48, 0xc),
    write64(0x13b08, 1),
    write32(0x11600, 0x700),
    write64(0x11770, 6),
    write64(0x11778, 0x10),
    write64(0x11780, 1),
    write64(0x11788, 3),
    write64(0x11790, 2),
    write64(0x11798, 4),
    write64(0x117a8, 9),
    write64(0x117b0, 0x22),
    write64(0x117b8, 0x1b),
    write64(0x117c0, 0x36),
    write64(0x117c8, 8),
    write64(0x117d0, 5),
    write64(0x117d8, 3),
    write64(0x117f0, 0xe),
    write64(0x117f8, 0x1a),
    write64(0x11800, 4),
    write64(0x11808, 0xc),
    write64(0x11768, 1),
    write32(0x13f00, 0x700),
    write64(0x13f40, 0xe),
    write64(0x13f48, 0xe),
    write64(0x13f08, 1),
    write32(0x1a300, 0x700),
    write64(0x1a358, 1),
    write32(0x13300, 0x700),
    write64(0x13328, 1),
    write32(0x18b00, 0x700),
    write64(0x18bb8, 300),
    write64(0x18b88, 1),
    write32(0x15800, 0x700),
    write64(0x158a8, 1),
    write64(0x14f90, 1),
    write32(0x14a00, 0x700),
    write64(0x14a58, 1),
    write64(0x10da0, 5),
};

// A snapshot of one state's figures as floats. The period is 1000 divided by the performance, so
// 500 gives 2, and a performance of 0 gives 0 instead of a division by zero.
struct Supply {
    explicit Supply(std::uint32_t state)
        : voltage(static_cast<float>(kqoHostConfig.voltage[state])),
          second_voltage(static_cast<float>(kqoHostConfig.second_voltage[state])),
          cores(kqoHostConfig.estimator_ratio[state]), scale(kqoHostConfig.estimator_scale[state]),
          period(ratio(1000.0f, static_cast<float>(kqoHostConfig.performance[state]))) {}
    float voltage;
    float second_voltage;
    float cores; ///< the second supply feeds one less
    float scale;
    float period;
};

// Dynamic power grows with the square of the voltage. One 64-bit write carries three values, at
// bits 0, 16 and 32. With a scale of 1 and a voltage of 800 the square is 640000, which makes the
// first about 8590 and the third, with a sixteenth of the factor, about 537.
void program_dynamic_power(const Supply& supply) {
    const float a = supply.scale * 0.013421773f, b = supply.scale * 0.00083886075f;
    const float square = supply.voltage * supply.voltage;
    const float second_square = supply.second_voltage * supply.second_voltage;
    const auto first = arch::saturate<std::uint64_t>(a * square);
    const auto second = arch::saturate<std::uint64_t>((supply.cores - 1) * a * second_square);
    const auto third = arch::saturate<std::uint64_t>(b * square);
    write(dynamic_power, first | second << 16 | third << 32);
}

// The low 15 bits count in steps of 1/64, so a reading of 1600 is 25. Without a window for the
// sensor the answer is 0.
float read_temperature() {
    constexpr Register32 sensor{0};
    constexpr std::uint32_t value = 0x7fff;
    if (!window(wire::Window::temperature)) return 0;
    return static_cast<float>(read(sensor, wire::Window::temperature) & value) * 0.015625f;
}

/// Leakage grows with voltage and temperature.
void program_leakage(const Supply& supply) {
    wire::PowerRecord& power = power_record();
    const float temperature = read_temperature();
    power.temperature = arch::saturate<std::uint32_t>(temperature);
    // Only the formula is capped: at 130 the record says 130, while the exponents below use 125.
    const float counted = std::min(temperature, 125.0f);
    constexpr float e = 2.7182817f;
    // The temperature's factor makes 25 degrees more about double this growth; for the second
    // supply they add about 45 percent.
    const float first_growth = std::pow(e, supply.voltage * 0.0015123951f + counted * 0.027946668f);
    const float second_growth =
        std::pow(e, supply.second_voltage * 0.0051295813f + counted * 0.014805865f);
    const float first =
        ratio(supply.period * (power.leakage[0] * 0.030061845f * first_growth), supply.voltage) /
        0.004f;
    // Shared out among the cores that this supply feeds. With one core, or without a second
    // voltage, ratio makes it 0.
    const float second =
        ratio(ratio(supply.period * (power.leakage[1] * 0.0043889075f * second_growth),
                    supply.second_voltage) /
                  0.004f,
              supply.cores - 1);
    write(leakage_power,
          arch::saturate<std::uint32_t>(first) | arch::saturate<std::uint32_t>(second) << 16);
}

} // namespace

void kqoProgramPowerModel(EstimatorStep step) {
    if (!power_record().energy_counters || !is_power_managed()) return;
    const Supply supply(performance_state());
    // The dynamic part depends on the state alone, so it needs no update at the end of a period.
    // Leakage does, as the temperature moves in between.
    if (step != EstimatorStep::period) program_dynamic_power(supply);
    program_leakage(supply);
    if (step == EstimatorStep::power_up) run(set_up);
}

} // namespace graphics
