/*
 * Reserves processors and switches them on and off through calls to the machine's firmware. The
 * order is take(), switch_on(), switch_off() on the processor itself, and give_back() once is_on()
 * has turned false.
 */
#include "chip/monitor/processors.h"

#include "arch/processor.h"

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace chip::monitor::processors {

extern "C" void monitor_start_processor(void** stack); // start.S

namespace {

constexpr std::size_t count = 8;
constexpr std::size_t stack_size = 0x10000;

struct Stack {
    // The room ends at 65520, so guest lies on a 16-byte boundary, as a stack pointer must, and a
    // Stack fills exactly 0x10000 bytes.
    alignas(16) std::array<std::byte, stack_size - 16> room;
    Guest* guest; ///< start.S finds it here
    void* unused;
};
std::array<Stack, count> stacks;
// Only processor 0 starts as taken, so the first take() returns 1.
std::array<bool, count> taken = {true};
unsigned coprocessors = 0;

// The machine's firmware switches processors: PSCI.
enum class Call : std::uint64_t {
    off = 0x84000002,
    on = 0xc4000003,
    affinity_info = 0xc4000004,
};
constexpr std::uint64_t is_off = 1;

std::uint64_t call(Call function, std::uint64_t first = 0, std::uint64_t second = 0,
                   std::uint64_t third = 0) {
    register std::uint64_t x0 asm("x0") = static_cast<std::uint64_t>(function);
    register std::uint64_t x1 asm("x1") = first;
    register std::uint64_t x2 asm("x2") = second;
    register std::uint64_t x3 asm("x3") = third;
    // The callee may change all four registers, so all are outputs too.
    asm volatile("smc #0" : "+r"(x0), "+r"(x1), "+r"(x2), "+r"(x3)::"memory");
    return x0;
}

} // namespace

unsigned take() {
    for (unsigned processor = 0; processor < count; ++processor)
        if (!taken[processor]) {
            taken[processor] = true;
            ++coprocessors;
            return processor;
        }
    std::printf("the machine has no processor left\n");
    std::abort();
}

void give_back(unsigned processor) {
    taken[processor] = false;
    --coprocessors;
}

// Counts reservations, whether or not the processors are on.
bool are_shared() { return coprocessors > 1; }

void switch_on(unsigned processor, Guest& guest) {
    Stack& stack = stacks[processor];
    stack.guest = &guest;
    // The guest must be in memory before the new processor looks for it.
    arch::barrier();
    if (call(Call::on, processor, reinterpret_cast<std::uintptr_t>(monitor_start_processor),
             reinterpret_cast<std::uintptr_t>(&stack.guest)) != 0)
        std::abort();
}

void switch_off() {
    // The call returns only when it has failed, so it is tried again.
    for (;;)
        call(Call::off);
}

// Any answer but 1 counts as on, including that of a processor still on its way.
bool is_on(unsigned processor) { return call(Call::affinity_info, processor) != is_off; }

} // namespace chip::monitor::processors
