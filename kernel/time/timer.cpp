/*
 * Serves many software timers from the one decrementer. Armed timers stand in a list ordered by
 * deadline, in timebase ticks, and the decrementer is programmed for the first; when it has run
 * down, expire calls the timers that are due and programs it for the next. Arming and cancelling
 * change the list with interrupts masked, and the decrementer is disabled once no timer is left.
 */
#include "kernel/time/timer.h"

#include "arch/processor.h"
#include "kernel/devices/decrementer.h"
#include "kernel/devices/timebase.h"

#include <algorithm>

namespace {

constinit kor_list<kor_timer, &kor_timer::link> timers; ///< the earliest first

std::uint64_t now() { return KOR_DEV_CALL("timer", kor_time::get_ticks, KOR_DEV_TIMEBASE); }

void enable_decrementer(bool on) {
    KOR_DEV_CALL("timer", kor_dispatch, KOR_DEV_DECREMENTER, KOR_DEV_ENABLE_TIMER, on ? 1 : 0,
                 nullptr);
}

void expire(void*);

/// Ticks can be handed over as they are when both devices count at one rate.
bool prepare_decrementer() {
    KOR_DEV_CALL("timer", kor_dec::set_callback, KOR_DEV_DECREMENTER, expire, nullptr);
    return KOR_DEV_CALL("timer", kor_time::to_ticks, KOR_DEV_TIMEBASE, 1u) ==
           KOR_DEV_CALL("timer", kor_dec::to_ticks, KOR_DEV_DECREMENTER, 1u);
}

void program_for(const kor_timer* timer) {
    // Runs once, when a timer is first programmed, and installs expire as the callback on the way.
    static const bool same_rate = prepare_decrementer();
    const std::uint64_t time = now();
    // A deadline that has passed gives 0 instead of wrapping round: for deadline 90 at time 100 it
    // is 100 - 100.
    const std::uint64_t ticks = std::max(timer->deadline, time) - time;
    if (same_rate)
        KOR_DEV_CALL("timer", kor_dec::program, KOR_DEV_DECREMENTER, ticks);
    else
        _kor_decrementer_set_deadline(
            KOR_DEV_DECREMENTER, static_cast<std::int64_t>(KOR_DEV_CALL("timer", kor_time::to_us,
                                                                        KOR_DEV_TIMEBASE, ticks)));
}

bool is_armed(const kor_timer* timer) { return timer->link.previous != nullptr; }

void unlink(kor_timer* timer) {
    timers.remove(timer);
    // The cleared link is what is_armed tests.
    timer->link = {};
}

/// Behind every timer that is due at the same time.
void insert(kor_timer* timer) {
    // Arming a timer again moves it, as it can stand in the list only once.
    if (is_armed(timer)) unlink(timer);
    if (timers.empty()) enable_decrementer(true);
    kor_timer* later = timers.first();
    while (later && later->deadline <= timer->deadline)
        later = timers.next(later);
    if (later)
        timers.insert_before(timer, later);
    else
        timers.push_back(timer);
}

void program_first() {
    if (timers.empty())
        enable_decrementer(false);
    else
        program_for(timers.first());
}

/// The decrementer has counted down.
void expire(void*) {
    while (kor_timer* const timer = timers.first()) {
        // The time is read anew for each timer, so those that fall due during a callback are
        // served in the same run.
        if (timer->deadline > now()) return program_for(timer);
        unlink(timer);
        if (timer->period) {
            // After a sleep it isn't called for each period that has passed meanwhile.
            const std::uint64_t missed = (now() - timer->deadline) / timer->period;
            // With deadline 1000, period 100 and time 1250, missed is 2 and the next deadline
            // 1300: later than now and still in step.
            timer->deadline += (missed + 1) * timer->period;
            insert(timer);
        }
        // Done before the callback, which may arm a timer and thereby enable the decrementer
        // again.
        if (timers.empty()) enable_decrementer(false);
        timer->callback(timer->argument);
    }
}

/// Some 35 years, which callers may mean by the largest number that they know.
constexpr std::uint64_t longest_delay = std::uint64_t{1} << 50;

void arm(kor_timer* timer, std::uint64_t microseconds, bool periodic) {
    const std::uint64_t ticks = KOR_DEV_CALL("timer", kor_time::to_ticks, KOR_DEV_TIMEBASE,
                                             std::min(microseconds, longest_delay));
    const arch::IrqMask masked;
    timer->deadline = now() + ticks;
    // 0 marks a single call, so a periodic timer whose interval comes to 0 ticks is called only
    // once.
    timer->period = periodic ? ticks : 0;
    insert(timer);
    // Others can wait for expire to program them. If arming moved the first timer back, the
    // decrementer still fires at the old time, and expire then programs it for whichever is first.
    if (timer == timers.first()) program_for(timer);
}

} // namespace

void KOR_timer_call_after(kor_timer* timer, std::uint64_t microseconds) {
    arm(timer, microseconds, false);
}

void KOR_timer_call_every(kor_timer* timer, std::uint64_t microseconds) {
    arm(timer, microseconds, true);
}

void KOR_timer_cancel(kor_timer* timer) {
    const arch::IrqMask masked;
    if (!is_armed(timer)) return;
    // Asked before unlinking; removing a later timer leaves the programmed time right.
    const bool was_first = timer == timers.first();
    unlink(timer);
    if (was_first) program_first();
}

// Answers the earliest deadline as a time on the timebase, not as a delay from now. With no timer
// armed the output stays untouched.
kor_status _kor_timer_next_deadline(std::uint64_t* microseconds) {
    const arch::IrqMask masked;
    if (timers.empty()) return KOR_ST_EMPTY;
    *microseconds =
        KOR_DEV_CALL("timer", kor_time::to_us, KOR_DEV_TIMEBASE, timers.first()->deadline);
    return KOR_ST_OK;
}
