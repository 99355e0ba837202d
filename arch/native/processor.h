#pragma once
// The processor natively: what a kernel's native port builds on. Threads are contexts with stacks
// of their own inside this process; an exception is a call of the kernel's vector on the stack of
// whoever is interrupted, and a thread switch is the kernel setting another current context.
//
// Interrupts arrive where the mask is lifted, at register and counter accesses, in relax() and
// while waiting. Time is virtual: reading the counter or a register moves it on by a small fixed
// step, waiting moves it to the next event, so that tests are fast and repeat exactly.

#include <cstdint>

namespace arch::native {

struct Stack;

/// Where a thread that doesn't run is kept. Belongs to the kernel's thread record; zeroed before
/// its first use.
struct Context {
    void* stack_pointer = nullptr;
    Stack* stack = nullptr;
    std::uint32_t state = 0; ///< the interrupt masks that come back with the thread
};

/// The first switch to `context` calls entry(argument) in thread context with interrupts unmasked.
/// The entry must not return. A context may be prepared again after its thread has ended.
///
/// The stack is the port's own: code with sanitizers and the C library of this machine need several
/// times what the firmware reserves for its processor.
void prepare(Context& context, void (*entry)(void*), void* argument);
/// Gives the stack back: the thread is gone. One that ends itself calls this before it switches
/// away.
void release(Context& context);

/// The context that the next exception saves into and that its return goes on with, as the thread
/// pointer register is on the processor. Setting it inside a vector switches threads; setting it
/// outside gives the running code a new place to be saved in (the boot context becomes a thread).
/// Null until a kernel sets it: the boot context is then kept aside.
Context* current();
void set_current(Context* context);

/// A synchronous exception other than a system call.
struct Fault {
    std::uintptr_t address = 0;
    std::uintptr_t program_counter = 0;
    bool write = false;
};

/// The kernel's exception vectors. Each is called with all interrupts masked, outside thread
/// context. `fault` must not return: report and stop. Without it a fault of the firmware is
/// reported as any crash of this process.
struct Vectors {
    void (*service)() = nullptr;
    void (*irq)() = nullptr;
    void (*fiq)() = nullptr;
    void (*fault)(const Fault& fault) = nullptr;
};
void install(const Vectors& vectors);

/// The system-call instruction: enters vectors.service; returns when the caller runs again.
void service_call();

/// What the firmware has to say before it stops: the test that runs it shows the text.
void last_words(const char* text);

} // namespace arch::native
