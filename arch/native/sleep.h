#pragma once
// Sleep that costs the processor its power: everything but memory is lost and comes back.

#include "arch/native/processor.h"
#include "arch/translation.h"

#include <cstddef>
#include <vector>

namespace arch::native {

class Sleep {
  public:
    /// As setjmp() is for jumps: true at once; after the next start, wake() lets the same call
    /// return once more, with false. The stack, masks, vectors, current context and translation are
    /// then what they were. The object must not lie on the stack.
    bool keep();
    [[noreturn]] void wake();

  private:
    Context context_;
    std::vector<std::byte> stack_;
    Context* current_ = nullptr;
    Vectors vectors_;
    std::uint64_t tables_[2] = {};
    std::uint64_t translation_control_ = 0;
    std::uint64_t memory_attributes_ = 0;
    std::uint64_t system_control_ = 0;
    bool woken_ = false;
};

} // namespace arch::native
