/*
 * Runs exceptions as plain calls on the stack of whoever they interrupt, and changes stacks after
 * the outermost one has returned. Interrupts come through take_pending() and system calls through
 * service_call(); both use enter(), which compares the current context before and after the
 * vector. Faults take their own way and end in a stop if their vector returns. All share `cpu`,
 * where an input's level and its mask have the same bit.
 */
#include "arch/native/stack.h"
#include "arch/native/state.h"

#include <cstdio>
#include <cstdlib>

namespace arch::native {

namespace {

// Taking an exception takes time: a line that nobody lowers, or threads that hand on to each other
// for ever, then end in a time limit, not a hang.
constexpr std::uint64_t exception_ticks = 12;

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
    // A nested exception leaves a new current context alone: the enter() of the outer one finds it
    // and switches.
    if ((state & exception_bit) != 0) return; // whoever was interrupted first decides
    Context* const next = cpu.current != nullptr ? cpu.current : &cpu.boot;
    if (next == interrupted) return;
    // The state is saved before the switch, because switch_stack() comes back here when something
    // switches to `interrupted` again.
    interrupted->state = state;
    cpu.state = next->state;
    switch_stack(*interrupted, *next);
}

} // namespace

void take_pending() {
    while (cpu.running && (cpu.inputs & ~cpu.state) != 0) {
        // With both inputs pending the fast one goes first. The loop asks anew each time, since a
        // vector may change levels and masks.
        const bool fast = (cpu.inputs & ~cpu.state & fiq_bit) != 0;
        enter(fast ? cpu.vectors.fiq : cpu.vectors.irq);
        spend(exception_ticks);
    }
}

Context* current() { return cpu.current; }

void set_current(Context* context) {
    cpu.current = context;
    const bool adopts = context != nullptr && (cpu.state & exception_bit) == 0;
    // Outside an exception the caller simply runs on, so its stack becomes that of the context.
    if (adopts) context->stack = running_stack();
}

void install(const Vectors& vectors) { cpu.vectors = vectors; }

void service_call() {
    if (!cpu.running) fail_without_firmware("a system call");
    enter(cpu.vectors.service);
    spend(exception_ticks);
    take_interrupts();
}

void enter_fault(const Fault& fault) {
    cpu.state |= all_masked | exception_bit;
    cpu.vectors.fault(fault);
    last_words("the kernel went on after a fault");
    stop();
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

void last_words(const char* text) {
    std::snprintf(cpu.last_words.data(), cpu.last_words.size(), "%s", text);
}

void fail_without_firmware(const char* what) {
    std::fprintf(stderr, "%s, but no firmware is running here. %s\n", what, cpu.last_words.data());
    std::abort();
}

} // namespace arch::native
