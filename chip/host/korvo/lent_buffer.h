#pragma once
// Memory that a Korvo firmware asks its host for, and the messages in which both speak of it.

#include "chip/coprocessor.h"

namespace chip {

/// Where a buffer lies, in the low 54 bits of a message. Address 0: the firmware wants one.
struct BufferMessage {
    std::uint64_t payload;

    constexpr std::uint64_t address() const { return payload & 0x0000'0fff'ffff'ffff; }
    constexpr std::size_t size() const {
        const std::size_t count = payload >> 44 & 0xff;
        if (payload >> 52 & 1) return count << 12;
        if (payload >> 53 & 1) return count << 20;
        return 0;
    }
};

/// What the host has lent for one purpose.
class LentBuffer {
  public:
    explicit LentBuffer(Coprocessor& coprocessor) : coprocessor_(coprocessor) {}

    /// Memory for a request, and the message that answers it. Who asks again gets the same memory
    /// if it still suffices.
    BufferMessage lend(BufferMessage request);
    const SharedMemory& memory() const { return memory_; }

  private:
    Coprocessor& coprocessor_;
    SharedMemory memory_;
};

} // namespace chip
