#pragma once
// Runs kernel code as a firmware does: from the boot context on, with threads and interrupts.

#include "kernel/threads/thread.h"

#include <functional>
#include <string>

namespace kernel_test {

/// Runs the firmware's main function to its end. Once for each process: the kernel has one life.
void run(std::function<void()> main);
/// The same for a firmware that has to abort. Answers with its last words.
std::string abort_of(std::function<void()> main);

/// Turns the boot context into a thread of this priority, with interrupts on.
void become_thread(unsigned priority);

/// A thread that runs the body and then stays suspended.
kor_thread* spawn(unsigned priority, std::function<void()> body);

/// Interrupts the caller: the handler runs in interrupt context.
void interrupt(std::function<void()> handler);

} // namespace kernel_test
