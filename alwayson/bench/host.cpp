// always-on-bench-host IMAGE: counts the firmware's instructions for a frame of the inertial chip,
// from its FIFO to the host's rings.

#include "alwayson/demo/machine.h"
#include "chip/monitor/world.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <memory>

namespace {

constexpr std::uint32_t period = 1250; ///< microseconds
/// About a tenth of the period at 24 MHz.
constexpr unsigned to_reach = 3300;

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
    // What the host does while the firmware is at work would count as the firmware's. So it keeps
    // still for as long as a batch may take, and reads once a batch.
    const auto keep_still = [&] {
        constexpr std::uint64_t ticks_a_frame = 24 * 12;
        chip::monitor::world::keep_still(machine.core.now() + ticks_a_frame * batch);
        return false;
    };
    for (unsigned done = 0; done < frames; done += batch) {
        machine.core.run_until(24 * batch * period, keep_still);
        machine.host.poll();
    }
    machine.hub.listen([](const chip::hub::Report&) {});
    const auto instructions = static_cast<unsigned>(machine.core.instructions() - before);
    return samples >= 2 * (frames - batch) ? instructions / (samples / 2) : 0;
}

constexpr std::uint32_t batches[] = {1, 8, 48};
using Counts = std::array<unsigned, std::size(batches)>;

Counts measure_image(const char* image, bool may_idle) {
    const auto machine = std::make_unique<HubMachine>();
    auto boot = chip::hub::Boot::quiet();
    boot.may_idle = may_idle;
    Counts counts{};
    if (machine->start(image, boot) && machine->hub.open())
        std::ranges::transform(batches, counts.begin(),
                               [&](std::uint32_t batch) { return measure(*machine, batch); });
    return counts;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    // An idle processor also pays for the kernel's way into each sleep and out of it.
    const Counts awake = measure_image(argv[1], false), idling = measure_image(argv[1], true);
    std::printf("instructions a frame, both sensors at 800 Hz\n"
                "                    awake  idling\n");
    bool has_reached = true;
    for (std::size_t i = 0; i < awake.size(); ++i) {
        const bool is_judged = batches[i] == 8;
        std::printf("  in batches of %2u %6u  %6u", batches[i], awake[i], idling[i]);
        if (is_judged) std::printf("   to reach, awake: %u", to_reach);
        std::printf("\n");
        has_reached &= awake[i] != 0 && idling[i] != 0 && (!is_judged || awake[i] <= to_reach);
    }
    return has_reached ? 0 : 1;
}
