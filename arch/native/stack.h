#pragma once
// Stacks and the switch between them, known to AddressSanitizer.

#include "arch/native/processor.h"

#include <cstddef>
#include <vector>

namespace arch::native {

struct Stack {
    enum class Use : std::uint8_t {
        free,
        taken,
        abandoned, ///< by a start of the firmware that may yet resume what ran before
    };

    std::byte* base = nullptr;
    std::size_t size = 0;
    void (*entry)(void*) = nullptr;
    void* argument = nullptr;
    void* sanitizer_stack = nullptr; ///< what AddressSanitizer keeps for it while it isn't in use
    const Context* owner = nullptr;
    Use use = Use::free;
    bool searched = false; ///< for pointers, by the search for leaked memory
};

/// Leaves the running code in `from` and goes on with `to`. Returns when somebody switches back.
void switch_stack(Context& from, Context& to);

/// The stack that this code runs on.
Stack* running_stack();

/// As prepare(), for a new start of the firmware. Other threads are abandoned: the first prepare()
/// of a cold start ends them, revive_threads() brings them back.
void prepare_boot(Context& context, void (*entry)(void*));
void revive_threads();

/// All stacks but the host's are free again: nobody on them will ever run.
void release_all_stacks();

/// What is on the stack of a context that doesn't run. Putting it back makes everything undone that
/// happened there since.
std::vector<std::byte> stack_content(const Context& context);
void restore_stack(const Context& context, const std::vector<std::byte>& content);

} // namespace arch::native
