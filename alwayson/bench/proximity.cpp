// proximity-bench-host IMAGE: counts the firmware's instructions from the end of a scan until it is
// ready for the next, with all five reports on.

#include "alwayson/demo/machine.h"
#include "chip/host/hub/hid_host.h"
#include "chip/monitor/world.h"

#include <algorithm>
#include <cstdio>
#include <utility>

int main(int argc, char** argv) {
    using namespace zeph::proximity;
    using chip::hub::set_report;
    /// Half of what the longest scan leaves of the shortest period, at 24 MHz.
    constexpr unsigned to_reach = 40'000;
    static HubMachine machine;
    chip::hub::HubHost& hub = machine.hub;
    if (argc != 2 || !machine.start(argv[1]) || !hub.open() ||
        !set_report(hub, "prox", feature::input_mask, std::uint8_t{0x1f}) ||
        !set_report(hub, "prox", feature::force_state_report, true) ||
        !set_report(hub, "prox", feature::mode, Mode::active) || !hub.pass(100'000))
        return 2;

    // Nothing, an object that is far, and one that is near.
    machine.world.nearest_object.set(machine.now() + 0.2, {0.08, 0.88});
    machine.world.nearest_object.set(machine.now() + 0.4, {0.03, 0.88});
    std::size_t reports = 0;
    hub.listen([&](const chip::hub::Report&) { ++reports; });

    // Instructions can be read only when the firmware reaches a device. So a count runs from the
    // last access before the scan's end, through the work and the sleep after it, to the first
    // access of the next start.
    constexpr std::uint64_t sleep_ticks = 24 * 1000, slice_ticks = 24 * 300;
    std::optional<std::uint64_t> at_end, accessed_at;
    std::uint64_t scans = 0, sum = 0, most = 0;
    const auto stop_count = [&] {
        const std::uint64_t count =
            machine.core.instructions() - *std::exchange(at_end, std::nullopt);
        ++scans, sum += count, most = std::max(most, count);
    };
    machine.core.listener = [&](const chip::Device&, std::uint64_t, bool) {
        const auto before = std::exchange(accessed_at, machine.core.now());
        if (at_end && before && *accessed_at - *before > sleep_ticks) stop_count();
    };
    machine.board.proximity->on_scan = [&](const auto&) {
        if (at_end) stop_count(); // after a change of mode the scan has begun at once
        at_end = machine.core.instructions();
        accessed_at.reset();
    };

    // What the host does while the firmware is at work would count as the firmware's.
    machine.core.run_until(24 * 800'000, [&] {
        if (!at_end) machine.host.poll();
        chip::monitor::world::keep_still(machine.core.now() + slice_ticks);
        return false;
    });
    hub.pass(0);
    if (scans < 40 || reports + 10 < 5 * scans) return 1;
    std::printf("instructions after a proximity scan: %u on average, %u at most   to reach: %u\n",
                static_cast<unsigned>(sum / scans), static_cast<unsigned>(most), to_reach);
    return most <= to_reach ? 0 : 1;
}
