#include "chip/monitor/world.h"

#include "arch/processor.h"
#include "chip/monitor/interrupts.h"

#include <algorithm>
#include <utility>

namespace chip::monitor::world {

namespace {

std::atomic_flag taken;

// Memory can change without a device access, so the host also looks by itself: soon at first, then
// ever more rarely while nothing happens. In counter ticks.
constexpr std::uint32_t shortest_nap = 24 * 5;
constexpr std::uint32_t longest_nap = 24 * 1000;
std::uint32_t nap = shortest_nap;

constexpr std::uint64_t never = ~std::uint64_t{0};
std::uint64_t wanted = never; ///< when the host has something to do
/// As it is set. It may ring early, that does no harm and is cheaper.
std::atomic<std::uint64_t> alarm = never;

std::atomic<bool> host_sleeps;

std::atomic<unsigned> holds;
std::uint64_t hold_began;
std::atomic<std::uint64_t> held_ticks;

void set_alarm(std::uint64_t time) {
    if (alarm <= time) return;
    alarm = time;
    ARCH_WRITE(cnthp_cval_el2, time + ARCH_READ(cntvoff_el2));
    ARCH_WRITE(cnthp_ctl_el2, 1);
}

void stop_alarm() {
    ARCH_WRITE(cnthp_ctl_el2, 0);
    alarm = never;
}

/// Comes back without the world.
void sleep() {
    leave();
    arch::wait_for_interrupt(); // interrupts are masked here: they only end the sleep
    for (auto source = interrupts::take(); source != interrupts::Source::none;
         source = interrupts::take()) {
        if (source == interrupts::Source::host_timer) stop_alarm();
        interrupts::finish(source);
    }
}

} // namespace

void enter() {
    while (taken.test_and_set(std::memory_order_acquire))
        while (taken.test(std::memory_order_relaxed))
            arch::relax();
    catch_up();
}

void leave() { taken.clear(std::memory_order_release); }

bool hold_time() {
    if (holds == 0) hold_began = arch::counter();
    return holds++ == 0;
}

bool release_time() {
    if (holds == 1) {
        held_ticks += arch::counter() - hold_began;
        catch_up();
    }
    return --holds == 0;
}

bool time_is_held() { return holds != 0; }

void catch_up() {
    const std::uint64_t held = held_ticks;
    const std::uint64_t missed = held - ARCH_READ(cntvoff_el2);
    if (missed == 0) return;
    ARCH_WRITE(cntvoff_el2, held);
    ARCH_WRITE(cntp_cval_el0, ARCH_READ(cntp_cval_el0) + missed);
    ARCH_WRITE(cnthp_cval_el2, ARCH_READ(cnthp_cval_el2) + missed);
    arch::instruction_barrier();
}

std::uint64_t now() { return time_is_held() ? hold_began : arch::counter(); }

void pause() {
    host_sleeps = true;
    set_alarm(std::min(arch::counter() + nap, wanted));
    sleep();
    const bool woken = !host_sleeps.exchange(false);
    nap = woken ? shortest_nap : std::min(2 * nap, longest_nap);
    enter();
    // A host that waits for a core rings no alarms. Woken again and again for one that is overdue,
    // it would never let that core have its turn.
    if (now() >= wanted) wanted = never;
}

void pause_without_alarms() {
    const std::uint64_t kept = std::exchange(wanted, never);
    pause();
    wanted = std::min(wanted, kept);
}

void keep_still(std::uint64_t until) {
    set_alarm(until);
    sleep();
    enter();
}

void call_host() { interrupts::wake(0); }

void changed() {
    if (!host_sleeps.exchange(false)) return;
    interrupts::wake(0);
    arch::relax(); // the host answers at once
}

void wake_host_at(std::uint64_t time) {
    wanted = time;
    if (time < alarm) changed(); // it sets its alarm anew when it goes back to sleep
}

} // namespace chip::monitor::world
