#include "arch/native/processor.h"

#include "arch/native/control.h"
#include "arch/native/stack.h"
#include "arch/native/state.h"
#include "arch/translation.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace arch {
namespace native {

namespace {

// Context::state. The first two are also the interrupt inputs.
constexpr std::uint32_t irq_bit = 1;
constexpr std::uint32_t fiq_bit = 2;
constexpr std::uint32_t serror_bit = 4;
constexpr std::uint32_t exception_bit = 8; ///< not in thread context
constexpr std::uint32_t all_masked = irq_bit | fiq_bit | serror_bit;

// The host gets a turn at least once a millisecond, even if the firmware never waits for anybody.
constexpr std::uint64_t longest_turn = counter_hz / 1000;
// Taking an interrupt takes time: a line that nobody lowers then ends in a time limit, not a hang.
constexpr std::uint64_t exception_ticks = 12;

struct GenericTimer {
    std::uint64_t deadline = 0;
    std::uint32_t control = 0;
    bool output = false;

    static constexpr std::uint32_t enable = 1, mask = 2, met = 4;

    bool is_met(std::uint64_t time) const {
        return (control & enable) != 0 && static_cast<std::int64_t>(time - deadline) >= 0;
    }
    bool level(std::uint64_t time) const { return is_met(time) && (control & mask) == 0; }
    std::uint64_t next_event(std::uint64_t time) const {
        return (control & (enable | mask)) == enable && !is_met(time) ? deadline : never;
    }
};

struct Processor {
    std::uint64_t time = 0;
    std::uint64_t next_check = never; ///< nothing changes by itself before
    std::uint32_t state = 0;
    std::uint32_t inputs = 0;
    bool running = false; ///< the firmware, that is: the host otherwise
    Vectors vectors;
    Context* current = nullptr;
    Context boot;     ///< keeps the boot context until a kernel provides a place
    Context firmware; ///< keeps whatever the firmware does while the host has its turn
    Context host;
    Turn turn = Turn::stopped;
    std::uint64_t turn_end = never;
    std::array<GenericTimer, 2> timers;
    Surroundings* surroundings = nullptr;
    void (*entry)(std::uint64_t) = nullptr;
    std::uint64_t argument = 0;
    std::array<char, 1024> last_words = {};
};
constinit Processor cpu;

// A kind without tuning of its own.
std::uint64_t cpu_identification = 0x610f0150;

GenericTimer& timer(Timer which) { return cpu.timers[static_cast<std::size_t>(which)]; }

void give_turn(Turn why) {
    cpu.turn = why;
    cpu.firmware.state = cpu.state;
    switch_stack(cpu.firmware, cpu.host);
}

void update_timers() {
    for (const Timer which : {Timer::physical, Timer::virtual_}) {
        GenericTimer& it = timer(which);
        const bool level = it.level(cpu.time);
        if (level == it.output) continue;
        it.output = level;
        if (cpu.surroundings != nullptr) cpu.surroundings->timer_output(which, level);
    }
    cpu.next_check = std::min(next_event(), cpu.running ? cpu.turn_end : never);
}

[[gnu::noinline]] void check_time() {
    update_timers();
    if (cpu.running && cpu.time >= cpu.turn_end) give_turn(Turn::relaxed);
}

void enter(void (*vector)()) {
    if (vector == nullptr) {
        last_words("an exception arrived, but no kernel has installed a vector for it");
        stop();
    }
    const std::uint32_t state = cpu.state;
    Context* const interrupted = cpu.current != nullptr ? cpu.current : &cpu.boot;
    cpu.state |= all_masked | exception_bit;
    vector();
    cpu.state = state;
    if ((state & exception_bit) != 0) return; // whoever was interrupted first decides
    Context* const next = cpu.current != nullptr ? cpu.current : &cpu.boot;
    if (next == interrupted) return;
    interrupted->state = state;
    cpu.state = next->state;
    switch_stack(*interrupted, *next);
}

[[gnu::noinline]] void take_pending() {
    while (cpu.running && (cpu.inputs & ~cpu.state) != 0) {
        const bool fast = (cpu.inputs & ~cpu.state & fiq_bit) != 0;
        enter(fast ? cpu.vectors.fiq : cpu.vectors.irq);
        spend(exception_ticks);
    }
}

void set_input(std::uint32_t bit, bool level) {
    cpu.inputs = level ? cpu.inputs | bit : cpu.inputs & ~bit;
}

[[noreturn]] void fail_without_firmware(const char* what) {
    std::fprintf(stderr, "%s, but no firmware is running here. %s\n", what, cpu.last_words.data());
    std::abort();
}

} // namespace

void spend(std::uint64_t ticks) {
    cpu.time += ticks;
    if (cpu.time >= cpu.next_check) [[unlikely]]
        check_time();
}

void take_interrupts() {
    if ((cpu.inputs & ~cpu.state) != 0) [[unlikely]]
        take_pending();
}

Surroundings* surroundings() { return cpu.surroundings; }

// --- for kernels -----------------------------------------------------------------------------

Context* current() { return cpu.current; }

void set_current(Context* context) {
    cpu.current = context;
    const bool adopts = context != nullptr && (cpu.state & exception_bit) == 0;
    if (adopts) context->stack = running_stack();
}

void install(const Vectors& vectors) { cpu.vectors = vectors; }

void service_call() {
    if (!cpu.running) fail_without_firmware("a system call");
    enter(cpu.vectors.service);
    take_interrupts();
}

void last_words(const char* text) {
    std::snprintf(cpu.last_words.data(), cpu.last_words.size(), "%s", text);
}

void bus_fault(std::uintptr_t address, bool write) {
    std::array<char, 80> text;
    std::snprintf(text.data(), text.size(), "no device answers a %s at 0x%llx",
                  write ? "write" : "read", static_cast<unsigned long long>(address));
    last_words(text.data());
    if (cpu.running && cpu.vectors.fault != nullptr)
        enter_fault(
            {address, reinterpret_cast<std::uintptr_t>(__builtin_return_address(0)), write});
    stop();
}

bool is_firmware_running() { return cpu.running; }
bool fault_is_wanted() { return cpu.running && cpu.vectors.fault != nullptr; }

void enter_fault(const Fault& fault) {
    cpu.state |= all_masked | exception_bit;
    cpu.vectors.fault(fault);
    last_words("the kernel went on after a fault");
    stop();
}

// --- for the model of the chip ---------------------------------------------------------------

void power_on(Surroundings& surroundings, void (*entry)(std::uint64_t), std::uint64_t argument) {
    release_all_stacks();
    reset_translation();
    catch_faults();
    const std::uint64_t time = cpu.time;
    cpu = {};
    cpu.time = time;
    cpu.surroundings = &surroundings;
    cpu.entry = entry;
    cpu.argument = argument;
    prepare(
        cpu.firmware,
        [](void*) {
            cpu.entry(cpu.argument);
            stop();
        },
        nullptr);
    cpu.firmware.state = all_masked;
    cpu.turn = Turn::relaxed;
}

void power_off() {
    release_all_stacks();
    cpu = {};
}

namespace {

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

} // namespace

Turn run() {
    if (cpu.turn == Turn::stopped) return cpu.turn;
    const std::uint32_t state = cpu.state;
    cpu.running = true;
    cpu.turn_end = cpu.time + longest_turn;
    cpu.next_check = 0;
    cpu.state = cpu.firmware.state;
    {
        const LeaksDontCount during_the_turn;
        switch_stack(cpu.host, cpu.firmware);
    }
    cpu.state = state;
    cpu.running = false;
    return cpu.turn;
}

void set_irq(bool level) { set_input(irq_bit, level); }
void set_fiq(bool level) { set_input(fiq_bit, level); }

std::uint64_t now() { return cpu.time; }

std::uint64_t next_event() {
    return std::min(cpu.timers[0].next_event(cpu.time), cpu.timers[1].next_event(cpu.time));
}

void advance_to(std::uint64_t time) {
    cpu.time = std::max(cpu.time, time);
    update_timers();
}

void identify_as(std::uint64_t identification) { cpu_identification = identification; }

const char* stop_text() { return cpu.last_words.data(); }

} // namespace native

using namespace native;

// --- interrupt masks -------------------------------------------------------------------------

bool irq_enabled() { return (cpu.state & irq_bit) == 0; }

bool irq_disable() {
    const bool was_enabled = irq_enabled();
    cpu.state |= irq_bit;
    return was_enabled;
}

void irq_enable() {
    cpu.state &= ~irq_bit;
    take_interrupts();
}

bool irq_pending() { return (cpu.inputs & irq_bit) != 0; }

void fiq_disable() { cpu.state |= fiq_bit; }

void fiq_enable() {
    cpu.state &= ~fiq_bit;
    take_interrupts();
}

void serror_disable() { cpu.state |= serror_bit; }
void serror_enable() { cpu.state &= ~serror_bit; }

bool in_thread_context() { return (cpu.state & exception_bit) == 0; }

// --- waiting ---------------------------------------------------------------------------------

void wait_for_interrupt() {
    while (cpu.inputs == 0) {
        if (cpu.running) {
            give_turn(Turn::asleep);
            continue;
        }
        if (next_event() == never) fail_without_firmware("a wait for an interrupt");
        advance_to(next_event());
    }
    take_interrupts();
}

void relax() {
    spend(relax_ticks);
    if (cpu.running) give_turn(Turn::relaxed);
    take_interrupts();
}

void stop() {
    if (!cpu.running) fail_without_firmware("a stop");
    cpu.state |= all_masked;
    for (;;)
        give_turn(Turn::stopped);
}

// --- order: one thread of this process does everything -----------------------------------------

void barrier() { asm volatile("" ::: "memory"); }
void memory_barrier() { asm volatile("" ::: "memory"); }
void instruction_barrier() {}

// --- time ------------------------------------------------------------------------------------

std::uint64_t counter() {
    spend(access_ticks);
    take_interrupts();
    return cpu.time;
}

std::uint32_t counter_frequency() { return counter_hz; }

void timer_set_ticks(Timer which, std::uint32_t ticks) {
    timer(which).deadline = cpu.time + static_cast<std::uint64_t>(static_cast<std::int32_t>(ticks));
    update_timers();
    take_interrupts();
}

std::int32_t timer_ticks(Timer which) {
    return static_cast<std::int32_t>(timer(which).deadline - cpu.time);
}

void timer_set_control(Timer which, std::uint32_t control) {
    timer(which).control = control & (GenericTimer::enable | GenericTimer::mask);
    update_timers();
    take_interrupts();
}

std::uint32_t timer_control(Timer which) {
    const GenericTimer& it = timer(which);
    return it.control | (it.is_met(cpu.time) ? GenericTimer::met : 0);
}

// --- identification --------------------------------------------------------------------------

std::uint64_t processor_identification() { return cpu_identification; }
std::uint64_t auxiliary_identification() { return 0; }

} // namespace arch
