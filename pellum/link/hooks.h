#pragma once
// What the rings need of the firmware: memory, and one lock for all of them.

/// Masks interrupts; `context` is a word that keeps what the unlock needs.
void ChannelInterruptLock(void* context);
void ChannelInterruptUnlock(void* context);

namespace pellum {

/// Before the first ring.
void install_ring_hooks();

} // namespace pellum
