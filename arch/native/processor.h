#pragma once
// The processor natively: what a kernel's native port builds on. Threads are contexts with stacks
// of their own inside this process; an exception is a call of the kernel's vector on the stack of
// whoever is interrupted, and a thread switch is the kernel answering with another context.
//
// Interrupts arrive where the mask is lifted, at register accesses, in relax() and while waiting.
// Time is virtual: reading the counter or a register moves it on by a small fixed step, waiting
// moves it to the next event, so that tests are fast and repeat exactly.

#include <cstddef>
#include <cstdint>

namespace arch::native {

/// Where a thread that doesn't run is kept. Owned by the kernel's thread record; zeroed before use.
struct Context {
    void* stack_pointer = nullptr;
    std::byte* stack_base = nullptr;
    std::size_t stack_size = 0;
    void* sanitizer_stack = nullptr;
    std::uint32_t masks = 0; ///< the interrupt masks that come back with the thread
};

/// The next switch to `context` calls entry(argument) on the given stack, in thread context with
/// interrupts unmasked. The entry must not return.
void prepare(Context& context, void (*entry)(void*), void* argument, std::byte* stack_base,
             std::size_t stack_size);

/// The kernel's exception vectors. Each is called in exception context with IRQ masked, gets the
/// interrupted context and answers with the one to go on with (often the same).
struct Vectors {
    Context* (*service)(Context* current) = nullptr;
    Context* (*irq)(Context* current) = nullptr;
    Context* (*fiq)(Context* current) = nullptr;
};
void install(const Vectors& vectors);

/// What the firmware runs on from its start until its kernel switches for the first time.
Context& boot_context();

/// The system-call instruction: enters vectors.service and goes on with the context it answers.
void service_call();

} // namespace arch::native
