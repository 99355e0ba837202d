/*
 * Blocks the calling thread for a limited time, puts it to sleep, or spins. A limited wait starts
 * a timer on its own stack whose callback wakes the object that the thread waits for, then blocks
 * and cancels the timer. The caller names that object first and looks at its condition again
 * afterwards, because the return doesn't tell what ended the wait.
 */
#include "kernel/sync/wait.h"

#include "kernel/devices/timebase.h"
#include "kernel/threads/scheduler.h"
#include "kernel/time/timer.h"

namespace {

void wait() { KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_WAITING); }

} // namespace

std::uint64_t kor_time_limit::now() { return KOR_timebase_get_time(KOR_DEV_TIMEBASE); }

std::uint32_t kor_time_limit::left_by_clock() const {
    const std::uint64_t elapsed = now() - started_;
    // Of a limit of 500, 120 elapsed leave 380. From 500 on the answer is 0 and not a wrapped
    // difference.
    return elapsed < microseconds_ ? static_cast<std::uint32_t>(microseconds_ - elapsed) : 0;
}

void _kor_wait_at_most(std::uint32_t microseconds) {
    if (microseconds == KOR_FOREVER) return wait();
    void* const object = const_cast<void*>(_kor_current_thread->rt_wait_obj);
    if (!object) return; // woken already
    kor_timer alarm{};
    alarm.callback = [](void* waited_for) { _kor_thread_wakeup(waited_for); };
    alarm.argument = object;
    KOR_timer_call_after(&alarm, microseconds);
    wait();
    KOR_timer_cancel(&alarm);
}

void _kor_sleep(std::uint64_t microseconds) {
    volatile bool over = false;
    kor_timer alarm{};
    alarm.callback = [](void* flag) {
        *static_cast<volatile bool*>(flag) = true;
        // Comes after the flag is set, so that the woken thread finds its condition met.
        _kor_thread_wakeup(flag);
    };
    alarm.argument = const_cast<bool*>(&over);
    KOR_timer_call_after(&alarm, microseconds);
    // Returns only once the alarm has set the flag, so there is no cancel.
    _kor_wait_until(alarm.argument, [&] { return over; });
}

kor_status KOR_scheduler_pause(std::int64_t microseconds) {
    // Refused before the cast, which would turn -1 into an enormous time.
    if (microseconds <= 0) return KOR_ST_INVALID_ARGUMENT;
    _kor_sleep(static_cast<std::uint64_t>(microseconds));
    return KOR_ST_OK;
}

void _kor_delay_us(std::uint64_t microseconds) {
    const auto ticks = [] { return KOR_DEV_CALL("wait", kor_time::get_ticks, KOR_DEV_TIMEBASE); };
    const std::uint64_t end =
        ticks() + KOR_DEV_CALL("wait", kor_time::to_ticks, KOR_DEV_TIMEBASE, microseconds);
    while (ticks() < end)
        arch::relax();
}
