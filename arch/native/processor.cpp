#include "arch/processor.h"

#include "arch/fast_interrupts.h"
#include "arch/native/state.h"

namespace arch {

using namespace native;

namespace {

// A kind without tuning of its own.
constexpr std::uint64_t identification = 0x610f0150;

GenericTimer& timer(Timer which) { return cpu.timers[static_cast<std::size_t>(which)]; }

} // namespace

// --- interrupt masks -------------------------------------------------------------------------

bool irq_enabled() { return (cpu.state & irq_bit) == 0; }

bool irq_disable() {
    const bool was_enabled = irq_enabled();
    cpu.state |= irq_bit;
    return was_enabled;
}

void irq_enable() {
    cpu.state &= ~irq_bit;
    spend(1); // whoever polls a variable between two masked stretches sees the others at work
    take_interrupts();
}

bool irq_pending() { return (cpu.inputs & irq_bit) != 0; }

bool fiq_enabled() { return (cpu.state & fiq_bit) == 0; }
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

std::uint64_t processor_identification() { return identification; }
std::uint64_t auxiliary_identification() { return 0; }

} // namespace arch
