#pragma once
// Runs kernel code as a firmware does: from the boot context on, with threads and interrupts.

#include <functional>
#include <string>

namespace kernel_test {

/// Runs the firmware's main function until the firmware stops, by main's return or an abort, and
/// answers with its last words. Once for each process: the kernel has one life.
std::string run(std::function<void()> main);

/// Turns the boot context into a thread; interrupts are on from here.
void become_thread(unsigned priority);

/// Interrupts the caller: the handler runs in interrupt context.
void interrupt(std::function<void()> handler);

} // namespace kernel_test
