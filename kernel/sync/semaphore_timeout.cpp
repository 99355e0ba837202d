/*
 * Turns a wait with a limit into a wait for two semaphores, the caller's and a private one that a
 * timer signals.
 */
#include "arch/processor.h"
#include "kernel/containers/atomic.h"
#include "kernel/sync/semaphore.h"
#include "kernel/time/timer.h"

kor_status KOR_semaphore_wait_timeout(_kor_semaphore* semaphore, std::int64_t microseconds) {
    if (microseconds < 0) return KOR_ST_INVALID_ARGUMENT;
    if (_kor_swap_if(&semaphore->value, KOR_SEMAPHORE_STATE_SIGNALLED, KOR_SEMAPHORE_STATE_EMPTY))
        return KOR_ST_OK;
    // Checked after the swap, so that a limit of 0 still takes a signal that is there.
    if (microseconds == 0) return KOR_ST_TIMED_OUT;

    // The end of the time is a signal like any other.
    _kor_semaphore expired;
    kor_timer timer{};
    timer.callback = [](void* argument) {
        KOR_semaphore_signal(static_cast<_kor_semaphore*>(argument));
    };
    timer.argument = &expired;
    KOR_timer_call_after(&timer, static_cast<std::uint64_t>(microseconds));

    // The caller's semaphore stands first, so its signal wins when both have one.
    _kor_semaphore* const semaphores[] = {semaphore, &expired, nullptr};
    _kor_semaphore* fired = nullptr;
    const kor_status status = _kor_semaphore_wait_list(&fired, semaphores, 2, arch::irq_disable());
    // This signal came from the timer itself, so nothing is left to cancel. Otherwise the timer,
    // which lies on this stack, must be cancelled before returning, after errors too.
    if (fired == &expired) return KOR_ST_TIMED_OUT;
    KOR_timer_cancel(&timer);
    return status;
}
