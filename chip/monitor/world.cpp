#include "chip/monitor/world.h"

#include "arch/processor.h"
#include "chip/monitor/interrupts.h"

#include <algorithm>

namespace chip::monitor::world {

namespace {

std::atomic<std::uint32_t> next_turn;
std::atomic<std::uint32_t> current_turn;

// Memory can change without a device access, so the host looks by itself too: soon at first, then
// ever more rarely while nothing happens. In counter ticks.
constexpr std::uint32_t shortest_sleep = 24 * 5;
constexpr std::uint32_t longest_sleep = 24 * 1000;
std::uint32_t sleep = shortest_sleep;

std::atomic<bool> host_sleeps;

} // namespace

void enter() {
    const auto turn = next_turn.fetch_add(1);
    while (current_turn.load(std::memory_order_acquire) != turn)
        arch::relax();
}

void leave() { current_turn.fetch_add(1, std::memory_order_release); }

void pause() {
    host_sleeps = true;
    leave();
    ARCH_WRITE(cnthp_tval_el2, sleep);
    ARCH_WRITE(cnthp_ctl_el2, 1);
    arch::wait_for_interrupt(); // interrupts are masked here: they only end the sleep
    ARCH_WRITE(cnthp_ctl_el2, 0);
    for (auto source = interrupts::take(); source != interrupts::Source::none;
         source = interrupts::take())
        interrupts::finish(source);
    const bool woken = !host_sleeps.exchange(false);
    sleep = woken ? shortest_sleep : std::min(2 * sleep, longest_sleep);
    enter();
}

void changed() {
    if (!host_sleeps.exchange(false)) return;
    interrupts::wake(0);
    arch::relax(); // the host answers at once
}

} // namespace chip::monitor::world
