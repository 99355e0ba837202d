#pragma once
// What the kernel asks of the processor: a place to keep a stopped task, and a way to go on with
// another one. A frame is what an exception saves; returning with another frame switches tasks.

#include "rtxc/kernel.h"

namespace rtxc::port {

void install_vectors();
void set_vector_base(std::uintptr_t address);
std::uintptr_t vector_base();
std::uint64_t processor_features(); ///< ID_AA64PFR0_EL1

/// A place for the running code, which becomes a task.
void* adopt();
/// The first run with this frame calls start() in thread context with interrupts unmasked.
void* prepare(Task& task, void (*start)());
/// The task will never run again.
void release(Task& task);

/// Enters RTXCHandler; returns when the caller's frame is gone on with. IRQ masked.
void service_call();

/// The end of a task that found a fault. Others may go on; natively the test gets the text.
[[noreturn]] void halt(const char* text);

} // namespace rtxc::port

extern "C" {
/// Called in exception context with what was interrupted; both answer what to go on with.
void* RTXCHandler(void* frame);
void* irqc(void* frame); ///< the platform's interrupt dispatcher; ends with KS_ISRexit
}
