// always-on-bench-host IMAGE: counts the firmware's instructions for a frame of the inertial chip,
// from its FIFO to the host's rings.

#include "alwayson/demo/machine.h"

#include <cstdio>

namespace {

constexpr std::uint32_t period = 1250; ///< microseconds
/// A tenth of the period at 24 MHz.
constexpr unsigned to_reach = 3000;

/// With both sensors at 800 Hz. 0 when samples are missing.
unsigned measure(HubMachine& machine, std::uint32_t batch) {
    for (const char* const sensor : {"accel", "gyro"})
        if (!machine.hub.set(sensor, zeph::property::latency, batch * period) ||
            !machine.hub.set(sensor, zeph::property::interval, period))
            return 0;
    machine.hub.pass(100'000); // the gyroscope settles

    constexpr unsigned frames = 960;
    unsigned samples = 0;
    machine.hub.listen([&samples](const chip::hub::Report&) { ++samples; });
    const std::uint64_t before = machine.core.instructions();
    machine.hub.pass(frames * period);
    machine.hub.listen([](const chip::hub::Report&) {});
    const auto instructions = static_cast<unsigned>(machine.core.instructions() - before);
    return samples >= 2 * (frames - batch) ? instructions / (samples / 2) : 0;
}

} // namespace

int main(int argc, char** argv) {
    static HubMachine machine;
    if (argc != 2 || !machine.start(argv[1]) || !machine.hub.open()) return 2;
    std::printf("instructions a frame, both sensors at 800 Hz\n");
    bool has_reached = true;
    for (const std::uint32_t batch : {1, 8, 48}) {
        const unsigned count = measure(machine, batch);
        std::printf("  in batches of %2u %6u", batch, count);
        if (batch == 8) std::printf("   to reach: %u", to_reach);
        std::printf("\n");
        has_reached &= count != 0 && (batch != 8 || count <= to_reach);
    }
    return has_reached ? 0 : 1;
}
