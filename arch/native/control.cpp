/*
 * Runs the firmware as a coroutine beside the host, each on its own stack, under a simulated
 * clock. power_on() prepares the firmware's stack, run() switches to it, and give_turn() switches
 * back with the reason that run() then returns. update_timers() passes due alarms and changed
 * timer outputs to the surroundings. All of it shares the one global cpu, so power_on() has to
 * come before the first run().
 */
#include "arch/native/control.h"

#include "arch/native/caches.h"
#include "arch/native/stack.h"
#include "arch/native/state.h"
#include "arch/native/translation.h"

#include <algorithm>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace arch::native {

constinit Processor cpu;

namespace {

// The host gets a turn at least once a millisecond, even if the firmware never waits for anybody.
constexpr std::uint64_t longest_turn = counter_hz / 1000;

/// A firmware that stops abandons whatever its threads had allocated: that is no leak of the test.
class LeaksDontCount {
  public:
#ifdef __SANITIZE_ADDRESS__
    LeaksDontCount() { __lsan_disable(); }
    ~LeaksDontCount() { __lsan_enable(); }
#else
    LeaksDontCount() {}
    ~LeaksDontCount() {}
#endif
};

void set_input(std::uint32_t bit, bool level) {
    cpu.inputs = level ? cpu.inputs | bit : cpu.inputs & ~bit;
}

} // namespace

void power_on(Surroundings& surroundings, void (*entry)(std::uint64_t), std::uint64_t argument) {
    reset_translation();
    empty_cache(memory_space);
    catch_faults();
    // Done while the old surroundings are still in place, so that they hear of outputs that change
    // when the timers go off.
    for (GenericTimer& timer : cpu.timers)
        timer.control = 0;
    update_timers();
    // Read after update_timers(), whose alarm may have set a new one. Both outlive the reset, so
    // time doesn't jump back.
    const std::uint64_t time = cpu.time, alarm = cpu.alarm;
    cpu = {};
    cpu.time = time;
    cpu.alarm = alarm;
    cpu.surroundings = &surroundings;
    cpu.entry = entry;
    cpu.argument = argument;
    // The lambda captures nothing and finds entry and argument in cpu. stop() catches an entry
    // that returns.
    prepare_boot(cpu.firmware, [](void*) {
        cpu.entry(cpu.argument);
        stop();
    });
    cpu.firmware.state = all_masked;
    cpu.turn = Turn::relaxed;
}

void power_off() {
    release_all_stacks();
    const auto last_words = cpu.last_words;
    cpu = {};
    cpu.last_words = last_words; // somebody may still want to know them
}

void go_on_after_fork() {
    if (cpu.entry == nullptr) return;
    separate_cache();
    separate_memory();
    catch_faults(); // its timer has stayed behind
}

Turn run() {
    // A stopped firmware isn't resumed; power_on() sets the turn back to relaxed.
    if (cpu.turn == Turn::stopped) return cpu.turn;
    const std::uint32_t state = cpu.state;
    cpu.running = true;
    cpu.turn_end = cpu.time + longest_turn;
    cpu.next_check = 0;
    // The interrupt masks belong to whoever runs: the firmware's go in here, the caller's come
    // back after the switch.
    cpu.state = cpu.firmware.state;
    {
        const LeaksDontCount during_the_turn;
        switch_stack(cpu.host, cpu.firmware);
    }
    cpu.state = state;
    cpu.running = false;
    return cpu.turn;
}

// Returns when the host next calls run(), so never after Turn::stopped. The masks are saved first
// because run() then overwrites cpu.state.
void give_turn(Turn why) {
    cpu.turn = why;
    cpu.firmware.state = cpu.state;
    switch_stack(cpu.firmware, cpu.host);
}

void set_irq(bool level) { set_input(irq_bit, level); }
void set_fiq(bool level) { set_input(fiq_bit, level); }

std::uint64_t now() { return cpu.time; }

std::uint64_t next_event() {
    return std::min({cpu.timers[0].next_event(cpu.time), cpu.timers[1].next_event(cpu.time),
                     cpu.surroundings == nullptr ? never : cpu.alarm});
}

void set_alarm(std::uint64_t time) {
    cpu.alarm = time;
    // An earlier alarm has to bring the check forward; a later one is taken up when
    // update_timers() computes next_check again.
    cpu.next_check = std::min(cpu.next_check, time);
}

void update_timers() {
    if (cpu.time >= cpu.alarm && cpu.surroundings != nullptr) {
        // Cleared before the call, so that alarm() can set the next one.
        cpu.alarm = never;
        cpu.surroundings->alarm();
    }
    for (const Timer which : {Timer::physical, Timer::virtual_}) {
        GenericTimer& timer = cpu.timers[static_cast<std::size_t>(which)];
        const bool level = timer.level(cpu.time);
        if (level == timer.output) continue;
        // Stored before the call, so that a nested update_timers() doesn't report the same change
        // twice.
        timer.output = level;
        if (cpu.surroundings != nullptr) cpu.surroundings->timer_output(which, level);
    }
    cpu.next_check = std::min(next_event(), cpu.running ? cpu.turn_end : never);
}

void check_time() {
    update_timers();
    // Only the firmware can give its turn away; on the host's stack there is none to end.
    if (cpu.running && cpu.time >= cpu.turn_end) give_turn(Turn::relaxed);
}

void advance_to(std::uint64_t time) {
    // A time that has already passed leaves the clock alone, but the timers are still brought up
    // to date.
    cpu.time = std::max(cpu.time, time);
    update_timers();
}

const char* stop_text() { return cpu.last_words.data(); }

} // namespace arch::native
