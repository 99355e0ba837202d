// Firmware without a kernel: starts both timers, watches the counter until they are due, and tells
// what it saw. With an argument it also gives the host's model work.
#include "chip/monitor/test/stopwatch.h"

#include "arch/mmio.h"
#include "arch/processor.h"

#include <algorithm>

using namespace stopwatch;

extern "C" void guest_interrupt() {}

extern "C" void guest_main(std::uint64_t gives_work) {
    constexpr std::uint32_t enabled_and_masked = 3, due = 4;
    const auto start = arch::counter();
    arch::timer_set_ticks(arch::Timer::physical, physical_period);
    arch::timer_set_ticks(arch::Timer::virtual_, virtual_period);
    arch::timer_set_control(arch::Timer::physical, enabled_and_masked);
    arch::timer_set_control(arch::Timer::virtual_, enabled_and_masked);
    if (gives_work) arch::write64(address + work, 1);

    std::uint64_t last = start, longest = 0;
    const auto wait_for = [&](arch::Timer timer) {
        while (!(arch::timer_control(timer) & due)) {
            arch::relax();
            const auto now = arch::counter();
            longest = std::max(longest, now - last);
            last = now;
        }
        return last - start;
    };
    arch::write64(address + physical_ticks, wait_for(arch::Timer::physical));
    arch::write64(address + virtual_ticks, wait_for(arch::Timer::virtual_));
    arch::write64(address + longest_step, longest);
}
