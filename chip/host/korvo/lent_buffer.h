#pragma once
// Memory that a Korvo firmware asks its host for.

#include "chip/coprocessor.h"
#include "kernel/link/wire.h"

namespace chip {

/// What the host has lent for one purpose.
class LentBuffer {
  public:
    explicit LentBuffer(Coprocessor& coprocessor) : coprocessor_(coprocessor) {}

    /// Memory for a request, and the message that answers it. Who asks again gets the same memory
    /// if it still suffices.
    kor_buffer_message lend(kor_buffer_message request);
    const SharedMemory& memory() const { return memory_; }

  private:
    Coprocessor& coprocessor_;
    SharedMemory memory_;
};

} // namespace chip
