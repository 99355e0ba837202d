#pragma once
// The firmware's threads and the locks between them.

#include "graphics/wire/reports.h"
#include "kernel/sync/lock.h"
#include "kernel/threads/thread.h"

#include <array>

namespace graphics {

using wire::Context;

/// By context; the exception context has none.
extern std::array<kor_thread*, wire::context_count> kqoThreads;
inline kor_thread* thread_of(Context context) {
    return kqoThreads[static_cast<std::size_t>(context)];
}
/// Threads that aren't the firmware's own count as the background.
Context current_context();

/// Creates all but the background thread, which runs already.
void create_threads();

/// Lets another thread finish what it is doing: returns when that waits for events.
void kqoRunThreadUntilWaiting(kor_thread* thread);

// Whoever holds two of these took them in this order.
/// Held by the interrupt thread while it works. Others take it around register sequences that must
/// not mix with that, and for the scheduling records.
extern kor_lock kqoInterruptLock;
/// Around the command-stream processor while counters are sampled.
extern kor_lock kqoCommandLock;
/// For the records of who runs in which slot, and their busy times.
extern kor_lock kqoSlotAccountingLock;
/// For the rings with events, trace and statistics.
extern kor_lock kqoTraceLock;

} // namespace graphics
