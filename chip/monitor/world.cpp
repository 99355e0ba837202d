#include "chip/monitor/world.h"

#include "arch/processor.h"
#include "chip/monitor/interrupts.h"

#include <algorithm>

namespace chip::monitor::world {

namespace {

std::atomic_flag taken;

// Memory can change without a device access, so the host also looks by itself: soon at first, then
// ever more rarely while nothing happens. In counter ticks.
constexpr std::uint32_t shortest_nap = 24 * 5;
constexpr std::uint32_t longest_nap = 24 * 1000;
std::uint32_t nap = shortest_nap;
bool alarm_is_set;

std::atomic<bool> host_sleeps;

void set_alarm() {
    if (alarm_is_set) return; // it may ring early, that does no harm and is cheaper
    alarm_is_set = true;
    ARCH_WRITE(cnthp_tval_el2, nap);
    ARCH_WRITE(cnthp_ctl_el2, 1);
}

void stop_alarm() {
    ARCH_WRITE(cnthp_ctl_el2, 0);
    alarm_is_set = false;
}

} // namespace

void enter() {
    while (taken.test_and_set(std::memory_order_acquire))
        while (taken.test(std::memory_order_relaxed))
            arch::relax();
}

void leave() { taken.clear(std::memory_order_release); }

void pause() {
    host_sleeps = true;
    leave();
    set_alarm();
    arch::wait_for_interrupt(); // interrupts are masked here: they only end the sleep
    for (auto source = interrupts::take(); source != interrupts::Source::none;
         source = interrupts::take()) {
        if (source == interrupts::Source::host_timer) stop_alarm();
        interrupts::finish(source);
    }
    const bool woken = !host_sleeps.exchange(false);
    nap = woken ? shortest_nap : std::min(2 * nap, longest_nap);
    enter();
}

void changed() {
    if (!host_sleeps.exchange(false)) return;
    interrupts::wake(0);
    arch::relax(); // the host answers at once
}

} // namespace chip::monitor::world
