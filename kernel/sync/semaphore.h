#pragma once
// Binary semaphores: a signal is kept until somebody waits, further signals add nothing. Each
// signal wakes one thread, the most urgent, and of equals the one that came first.

#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

struct kor_thread;

inline constexpr std::uint64_t KOR_SEMAPHORE_STATE_EMPTY = 0;
inline constexpr std::uint64_t KOR_SEMAPHORE_STATE_SIGNALLED = 1;

/// The state, or who waits: one thread by itself, or with bit 1 set the first nub of a chain.
struct _kor_semaphore {
    std::uint64_t value = KOR_SEMAPHORE_STATE_EMPTY;
};
static_assert(sizeof(_kor_semaphore) == 8);

/// The semaphore starts empty whatever the start value. KOR_ST_NO_MEMORY when it can't be recorded.
kor_status KOR_semaphore_init(_kor_semaphore* semaphore, std::uint32_t start_value);
/// Nobody may be waiting. KOR_ST_NOT_FOUND when it was never initialised.
kor_status KOR_semaphore_uninit(_kor_semaphore* semaphore);

/// KOR_ST_NOT_WOKEN when no thread waited: the next wait returns at once. Safe in interrupt
/// handlers.
kor_status KOR_semaphore_signal(_kor_semaphore* semaphore);

/// Takes a signal that is there, or answers KOR_ST_LOCK_BUSY. Safe in interrupt handlers.
kor_status KOR_semaphore_try(_kor_semaphore* semaphore);
/// KOR_ST_SIGNALLED, KOR_ST_HAS_WAITERS, or KOR_ST_NOT_WOKEN for neither.
kor_status KOR_semaphore_status(const _kor_semaphore* semaphore);

/// Takes from the heap now what so many semaphores with so many waiters each would take later.
kor_status KOR_semaphore_preallocate(std::uint32_t semaphores, std::uint32_t waiters);

// Waiting is for threads only.
kor_status KOR_semaphore_wait(_kor_semaphore* semaphore);
/// At most so many microseconds, then KOR_ST_TIMED_OUT. With 0 it never blocks.
kor_status KOR_semaphore_wait_timeout(_kor_semaphore* semaphore, std::int64_t microseconds);

/// Waits for the first signal to any semaphore of the list, which ends with a null pointer, and
/// stores the one that fired unless `which` is null.
kor_status KOR_semaphore_wait_multiple(_kor_semaphore** which, _kor_semaphore* const* list);
/// The same for a caller that knows their number. It has masked IRQ and hands over what
/// KOR_disable_interrupts answered; it is restored on return.
kor_status _kor_semaphore_wait_list(_kor_semaphore** fired, _kor_semaphore* const* semaphores,
                                    std::size_t count, bool irq_was_enabled);

/// Puts a blocked thread whose priority has changed into its new place among the waiters. IRQ is
/// masked.
void _kor_semaphore_requeue_thread(kor_thread* thread);
