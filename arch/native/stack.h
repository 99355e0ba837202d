#pragma once
// Stacks and the switch between them, known to AddressSanitizer.

#include "arch/native/processor.h"

#include <cstddef>

namespace arch::native {

struct Stack {
    std::byte* base = nullptr;
    std::size_t size = 0;
    void (*entry)(void*) = nullptr;
    void* argument = nullptr;
    void* sanitizer_stack = nullptr; ///< what AddressSanitizer keeps for it while it isn't in use
    bool taken = false;
    bool searched = false; ///< for pointers, by the search for leaked memory
};

/// Leaves the running code in `from` and goes on with `to`. Returns when somebody switches back.
void switch_stack(Context& from, Context& to);

/// The stack that this code runs on.
Stack* running_stack();

/// All stacks but the host's are free again: nobody on them will ever run.
void release_all_stacks();

} // namespace arch::native
