/*
 * Keeps time in ticks and wakes tasks or signals semaphores when their time has come. Task
 * timeouts and pool timers share one list sorted by due tick, so KS_ISRtick only has to look at
 * its head. Pool timers move between that list and the list of free ones, both linked through the
 * alarm's next field.
 */
#include "rtxc/scheduler.h"

#include <new>

/// One timer of the pool. A free one stands in the list of free ones through its alarm.
struct _clkblk {
    rtxc::Alarm alarm;
    std::uint32_t period = 0;
    SEMA semaphore = 0;
};

namespace rtxc {

std::size_t ntmrs = 0;
std::uint32_t clkrate = 1000;

namespace {

std::uint32_t ticks = 0;
Alarm* alarms = nullptr; ///< the next one first, and the older one among equals
_clkblk* clkq = nullptr;
Alarm* free_timers = nullptr;

/// Right across the wrap of the tick counter.
bool is_before(std::uint32_t a, std::uint32_t b) { return static_cast<std::int32_t>(a - b) < 0; }

/// The alarm is the first member of what it belongs to.
_clkblk& timer_of(Alarm& alarm) { return reinterpret_cast<_clkblk&>(alarm); }
// In a Task the alarm isn't the first member, so its offset is subtracted to find the task.
Task& task_of(Alarm& alarm) {
    return *reinterpret_cast<Task*>(reinterpret_cast<std::byte*>(&alarm) - offsetof(Task, alarm));
}

void expire(Alarm& alarm) {
    if (alarm.kind == Alarm::task) {
        Task& task = task_of(alarm);
        if ((task.state & waiting) != 0) leave_semaphores(task);
        return wake(task, 0);
    }
    _clkblk& timer = timer_of(alarm);
    // Off the list first, because set_alarm links the alarm in without unlinking it.
    cancel_alarm(alarm);
    if (timer.period != 0) set_alarm(alarm, Alarm::timer, timer.period);
    KS_ISRsignal(timer.semaphore);
}

} // namespace

// The alarm must be off. Its distance has to stay below 2^31 ticks for is_before to order it
// rightly: at tick 0xFFFFFFFE, 5 ticks ahead is 3, which still sorts behind 0xFFFFFFFF.
void set_alarm(Alarm& alarm, Alarm::Kind kind, std::uint32_t from_now) {
    alarm.kind = kind;
    alarm.due = ticks + from_now;
    Alarm* before = nullptr;
    Alarm* after = alarms;
    while (after != nullptr && !is_before(alarm.due, after->due)) {
        before = after;
        after = after->next;
    }
    alarm.previous = before;
    alarm.next = after;
    (before == nullptr ? alarms : before->next) = &alarm;
    if (after != nullptr) after->previous = &alarm;
}

void cancel_alarm(Alarm& alarm) {
    // A second cancel does nothing; the links of an alarm that is off may be stale or belong to
    // the free list.
    if (alarm.kind == Alarm::off) return;
    (alarm.previous == nullptr ? alarms : alarm.previous->next) = alarm.next;
    if (alarm.next != nullptr) alarm.next->previous = alarm.previous;
    alarm.kind = Alarm::off;
}

} // namespace rtxc

using namespace rtxc;

int rtxc_timer_create(std::size_t count) {
    delete[] clkq;
    clkq = new (std::nothrow) _clkblk[count];
    alarms = free_timers = nullptr;
    if (clkq == nullptr) return -1;
    ntmrs = count;
    // Filled from the back, so that the first timer handed out is number 0.
    for (std::size_t i = count; i > 0; --i) {
        clkq[i - 1].alarm.next = free_timers;
        free_timers = &clkq[i - 1].alarm;
    }
    return 0;
}

void rtxc_timer_ticks_per_second_set(std::uint32_t rate) { clkrate = rate; }
std::uint32_t rtxc_timer_convert_ms_to_ticks(std::uint32_t ms) {
    // The product needs 64 bits. Fractions are dropped: at 100 ticks per second, 25 ms become 2
    // ticks and 9 ms become 0.
    return static_cast<std::uint32_t>(std::uint64_t{clkrate} * ms / 1000);
}

_clkblk* KS_alloc_timer() {
    const arch::IrqMask mask;
    Alarm* const alarm = free_timers;
    if (alarm == nullptr) return nullptr;
    free_timers = alarm->next;
    return &timer_of(*alarm);
}

void KS_free_timer(_clkblk* timer) {
    const arch::IrqMask mask;
    cancel_alarm(timer->alarm);
    timer->alarm.next = free_timers;
    free_timers = &timer->alarm;
}

void KS_start_timer(_clkblk* timer, std::uint32_t first, std::uint32_t period, SEMA semaphore) {
    const Request request(Service::start_timer);
    cancel_alarm(timer->alarm);
    timer->period = period;
    timer->semaphore = semaphore;
    // A first of 0 expires at the next tick, just as 1 does.
    set_alarm(timer->alarm, Alarm::timer, first);
}

void KS_stop_timer(_clkblk* timer) {
    const Request request(Service::stop_timer);
    cancel_alarm(timer->alarm);
}

void KS_ISRtick() {
    const arch::IrqMask mask;
    ++ticks;
    // Several alarms can be due at one tick. The loop ends only because expire takes the head off
    // the list or puts it at a later tick.
    while (alarms != nullptr && !is_before(ticks, alarms->due))
        expire(*alarms);
}
