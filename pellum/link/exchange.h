#pragma once

#include "pellum/link/ring.h"
#include "pellum/types.h"

/// Tells the other side once more that there are messages. Answers 0.
int IOProcessorRingDoorbellAgain(const sIOPChannel* ring);

namespace pellum {

/// Sends a message to the host and waits for the answer in the same buffer, whose cache lines are
/// the message's alone. `answered` is what the ring's manager signals. `outsize` says how long the
/// answer may be, then how long it is. A host that is too late, or answers wrongly, is a fault.
int exchange(sIOPChannel* ring, SEMA answered, void* message, std::uint32_t insize,
             std::uint32_t* outsize, int timeout);

struct Patience {
    int timeout = 0; ///< of one wait, after which the host's doorbell is rung again
    unsigned waits = 0;
};
inline constexpr int exchange_timed_out = static_cast<int>(0x8000000f); ///< the kernel's status

/// The same with a host that may stay silent: the message is then left to it, and its late answer
/// is dropped. -1 when the host holds all slots of the ring.
int exchange(sIOPChannel* ring, SEMA answered, void* message, std::uint32_t insize,
             std::uint32_t* outsize, const Patience& patience);

/// Before the host reads memory, and before the firmware reads what the host has written.
void clean(const void* address, std::size_t size);
void invalidate(const void* address, std::size_t size);

} // namespace pellum
