#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/power/controllers.h"

namespace graphics {

namespace {

struct Energy {
    std::uint64_t amount;  ///< as the host's statistics want it
    float total;           ///< to be added to the record's
    std::uint64_t average; ///< power over the time
};

/// What each state costs, weighed by the time in it, which is taken.
Energy estimate(wire::PowerRecord& power, std::uint32_t time) {
    std::uint64_t sum = 0;
    for (std::uint32_t state = 1; state <= performance_state_count(); ++state) {
        sum += std::uint64_t{kqoHostConfig.performance[state]} * power.weighted_residencies[state];
        power.weighted_residencies[state] = 0;
    }
    const std::uint64_t energy = sum / ticks_per_microsecond;
    return {energy, static_cast<float>(energy) / 1e6f, time ? sum / time : 0};
}

std::uint32_t read_counters() {
    return static_cast<std::uint32_t>(read(gpu::energy) + read(gpu::more_energy));
}

Energy measure(wire::PowerRecord& power, std::uint32_t time) {
    // They are gone while the GPU is off, and what they held before was carried over.
    const bool is_on = power.performance_state != 0;
    const std::uint64_t count = std::uint64_t{power.energy_carried} + (is_on ? read_counters() : 0);
    power.energy_carried = 0;
    return {count * 10, static_cast<float>(count) / 1e5f, time ? count * 240 / time : 0};
}

} // namespace

void carry_energy(wire::PowerRecord& power) {
    if (power.energy_counters) power.energy_carried += read_counters();
}

void kqoAccountEnergy(wire::PowerRecord& power, std::uint32_t time) {
    const auto [amount, total, average] =
        power.energy_counters ? measure(power, time) : estimate(power, time);
    power.energy = power.energy + total;
    kqoStatsAdd(Statistics::energy, amount);
    power.energy_total += amount;
    kqoFirmwareArea->energy = power.energy_total;
    trace(TraceCode::energy, amount);
    power.average_power = static_cast<std::uint32_t>(average);
}

} // namespace graphics
