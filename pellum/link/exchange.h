#pragma once

#include "pellum/link/ring.h"
#include "pellum/types.h"

namespace pellum {

/// Sends a message to the host and waits for the answer in the same buffer, whose cache lines are
/// the message's alone. `answered` is what the ring's manager signals. `outsize` says how long the
/// answer may be, then how long it is. A host that is too late, or answers wrongly, is a fault.
int exchange(sIOPChannel* ring, SEMA answered, void* message, std::uint32_t insize,
             std::uint32_t* outsize, int timeout);

/// Before the host reads memory, and before the firmware reads what the host has written.
void clean(const void* address, std::size_t size);
void invalidate(const void* address, std::size_t size);

} // namespace pellum
