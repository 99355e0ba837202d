#pragma once
// Waiting for what somebody else brings about. Who changes something that a condition looks at
// wakes the object's waiters with _kor_thread_wakeup. For threads only.

#include "kernel/threads/thread.h"

#include <cstdint>

/// As a time limit: never give up.
inline constexpr std::uint32_t KOR_FOREVER = 0xffffffff;

/// How long a call may take, in microseconds from when this is made.
class kor_time_limit {
  public:
    explicit kor_time_limit(std::uint32_t microseconds)
        : microseconds_(microseconds), started_(needs_clock() ? now() : 0) {}
    /// 0 when the time is over.
    std::uint32_t left() const { return needs_clock() ? left_by_clock() : microseconds_; }

  private:
    bool needs_clock() const { return microseconds_ != 0 && microseconds_ != KOR_FOREVER; }
    static std::uint64_t now();
    std::uint32_t left_by_clock() const;

    std::uint32_t microseconds_;
    std::uint64_t started_;
};

/// The caller has said what it waits for. Returns when that is woken, when the time is over, or
/// for no reason.
void _kor_wait_at_most(std::uint32_t microseconds);

/// False when the time is over and the condition still isn't met.
template <typename Condition>
bool _kor_wait_until(const void* object, const kor_time_limit& limit, Condition is_met) {
    bool met;
    for (;;) {
        // Named before the look: a change that comes after it ends the wait at once.
        KOR_thread_set_attribute(nullptr, KOR_THREAD_WAIT_OBJ, object);
        met = is_met();
        const std::uint32_t left = met ? 0 : limit.left();
        if (left == 0) break;
        _kor_wait_at_most(left);
    }
    KOR_thread_set_attribute(nullptr, KOR_THREAD_WAIT_OBJ, std::uintptr_t{0});
    return met;
}
template <typename Condition>
void _kor_wait_until(const void* object, Condition is_met) {
    _kor_wait_until(object, kor_time_limit(KOR_FOREVER), is_met);
}

/// Lets the others run for so long.
void _kor_sleep(std::uint64_t microseconds);
/// The same; KOR_ST_INVALID_ARGUMENT unless the time is positive.
kor_status KOR_scheduler_pause(std::int64_t microseconds);
/// Keeps the processor for so long. Safe everywhere.
void _kor_delay_us(std::uint64_t microseconds);
