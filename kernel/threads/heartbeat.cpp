/*
 * Detects workloops that have stalled. Beginning a period clears each pulse, signals its loop and
 * arms the timer; the loop's handler sets the pulse again, and the timer's callback looks for one
 * that is still clear before it begins the next period. Stop and restart share a nesting count
 * under the lock, which keeps the timer off while a pulse is added.
 */
#include "kernel/threads/heartbeat.h"

#include "kernel/devices/timebase.h"

namespace {

void _kor_heartbeat_check(void* argument);

void begin_period(kor_heartbeat& heartbeat) {
    if (heartbeat.pulses.empty()) return;
    for (kor_pulse* pulse = heartbeat.pulses.first(); pulse; pulse = heartbeat.pulses.next(pulse)) {
        // Cleared before the signal: the other way round, an answer given at once would be wiped
        // out and the loop taken for stalled.
        pulse->pulsed = false;
        _kor_workloop_signal(pulse);
    }
    heartbeat.timer.callback = _kor_heartbeat_check;
    heartbeat.timer.argument = &heartbeat;
    KOR_timer_call_after(&heartbeat.timer, heartbeat.period);
}

/// Time goes on while the coprocessor is off, but no loop can answer: the check comes late then.
bool has_slept(const kor_heartbeat& heartbeat) {
    const std::uint64_t late =
        KOR_DEV_CALL("heartbeat", kor_time::get_ticks, KOR_DEV_TIMEBASE) - heartbeat.timer.deadline;
    // With a period of 2000000, a check that comes 1500000 microseconds after its deadline is past
    // the limit of 1000000 and blames nobody.
    return late >
           KOR_DEV_CALL("heartbeat", kor_time::to_ticks, KOR_DEV_TIMEBASE, heartbeat.period / 2);
}

void _kor_heartbeat_check(void* argument) {
    kor_heartbeat& heartbeat = *static_cast<kor_heartbeat*>(argument);
    if (has_slept(heartbeat)) return begin_period(heartbeat);
    const kor_pulse* pulse = heartbeat.pulses.first();
    while (pulse && pulse->pulsed)
        pulse = heartbeat.pulses.next(pulse);
    if (pulse && !(heartbeat.verdict && (heartbeat.verdict(pulse->workloop) & 1)))
        KOR_abort("No pulse on %p", static_cast<void*>(pulse->workloop));
    begin_period(heartbeat);
}

std::uint32_t answer(void* pulse) {
    static_cast<kor_pulse*>(pulse)->pulsed = true;
    return 0;
}

} // namespace

void _kor_heartbeat_watch(kor_heartbeat* heartbeat, kor_pulse* pulse, kor_workloop* workloop) {
    *pulse = {{.owner = pulse, .handler = answer}};
    _kor_workloop_add_source(workloop, pulse);
    // With the timer off, the check can't meet a list that is changing.
    _kor_heartbeat_stop(heartbeat);
    {
        const kor_lock_guard guard(heartbeat->lock);
        heartbeat->pulses.push_back(pulse);
    }
    _kor_heartbeat_restart(heartbeat);
}

void _kor_heartbeat_stop(kor_heartbeat* heartbeat) {
    const kor_lock_guard guard(heartbeat->lock);
    if (heartbeat->pauses++ == 0) KOR_timer_cancel(&heartbeat->timer);
}

void _kor_heartbeat_restart(kor_heartbeat* heartbeat) {
    const kor_lock_guard guard(heartbeat->lock);
    // A restart without a stop does nothing, where a plain decrement would wrap 0 to 4294967295.
    // Within a pause, watch takes the count from 1 to 2 and back, so the outer restart is the
    // first to signal the new pulse.
    if (heartbeat->pauses != 0 && --heartbeat->pauses == 0) begin_period(*heartbeat);
}
