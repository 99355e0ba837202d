#include "kernel/power/power.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/containers/atomic.h"
#include "kernel/devices/timebase.h"
#include "kernel/link/management.h"
#include "kernel/power/sleep.h"
#include "kernel/sync/wait.h"
#include "kernel/threads/scheduler.h"
#include "kernel/time/timer.h"

#include <algorithm>
#include <iterator>
#include <utility>

constinit kor_power _kor_power;

namespace {

// Callbacks take about 1 KB, and writing a crash log from one of them more than that again.
constexpr std::size_t stack_size = 4096;
constexpr std::uint32_t creation_priority = 62;
// Both out of other threads' reach: work goes before everything, and without work the thread is the
// one that runs when nobody else can.
constexpr std::uint32_t working_priority = 63;
constexpr std::uint32_t idle_priority = 0;
constexpr std::uintptr_t thread_mode = 2;

bool host_has_changed() {
    return _kor_power.overtaken_host_state != 0 ||
           _kor_power.requested_host_state != _kor_power.host_state;
}
bool shall_change() {
    return _kor_power.owes_answer || _kor_power.requested_state != _kor_power.state;
}

/// The host may announce something at any moment, which makes the thread urgent: that must not be
/// undone. Switches wait until it is decided.
void become_idle() {
    const bool was_paused = _kor_scheduler_pause();
    {
        const arch::IrqMask masked;
        if (!host_has_changed()) _kor_thread_set_base_priority(nullptr, idle_priority);
    }
    _kor_scheduler_resume(was_paused);
}

/// The host waits for an answer to each of its announcements.
std::uint32_t next_host_state() {
    const arch::IrqMask masked;
    const std::uint32_t overtaken = std::exchange(_kor_power.overtaken_host_state, 0);
    return _kor_power.followed_host_state = overtaken ? overtaken : _kor_power.requested_host_state;
}

void follow_host() {
    kor_power& power = _kor_power;
    _kor_thread_set_base_priority(nullptr, working_priority);
    const std::uint32_t previous = power.host_state, next = next_host_state();
    {
        const kor_lock_guard guard(power.lock);
        if (power.host_hook) power.host_hook(power.host_hook_argument, previous, next);
        power.host_callbacks.call_in_order(previous, next);
        if (power.host_hook) power.host_hook(power.host_hook_argument, next, next);
    }
    power.host_state = next;
    KOR_platform_ack_remote_power_state(next);
}

/// States that the host may ask for. In the last two the core runs, in the others it has no power.
constexpr std::uint32_t targets[] = {KOR_POWER_OFF, 2, 3, 4, 7, 8, KOR_POWER_REDUCED, KOR_POWER_ON};

/// A sleep is a round trip: everybody knows that it comes, and hears when it is over. What happens
/// meanwhile stays pending.
template <typename Sleep>
void visit(std::uint32_t state, std::uint32_t from, Sleep sleep) {
    const bool was_enabled = arch::irq_disable();
    arch::fiq_disable();
    sleep();
    arch::fiq_enable();
    arch::irq_restore(was_enabled);
    _kor_power.callbacks.call_in_order(state, from);
    _kor_power.state = from;
}

/// The power lock is held.
void go_to(std::uint32_t next) {
    kor_power& power = _kor_power;
    const std::uint32_t previous = power.state;
    if (next > previous)
        power.callbacks.call_in_order(previous, next);
    else
        power.callbacks.call_in_reverse(previous, next);
    power.state = next;
    if (next >= KOR_POWER_IDLE) return;
    visit(next, previous, [&] {
        _kor_sleep_without_power(next, true);
        // Unless the host has asked for something else on the way.
        _kor_swap_if(&power.requested_state, next, previous);
    });
}

/// What the host wants.
void change_state() {
    kor_power& power = _kor_power;
    _kor_thread_set_base_priority(nullptr, working_priority);
    {
        const kor_lock_guard guard(power.lock);
        const std::uint32_t next = power.requested_state;
        const bool is_target = std::ranges::find(targets, next) != std::end(targets);
        if (is_target && next != power.state) // the host may have taken its request back
            go_to(next);
        else
            _kor_swap_if(&power.requested_state, next, power.state); // the host gets to know
    }
    power.owes_answer = false; // before the answer: a request from now on wants its own
    KOR_platform_ack_local_power_state(power.state);
}

/// Nobody needs the coprocessor.
bool is_idle() { return _kor_power.references == 0 && !host_has_changed() && !shall_change(); }

bool is_timer_due() {
    std::uint64_t deadline;
    return _kor_timer_next_deadline(&deadline) == KOR_ST_OK &&
           deadline <= KOR_timebase_get_time(KOR_DEV_TIMEBASE) + _kor_power.idle_threshold;
}

void sleep_until_interrupt() {
    kor_power& power = _kor_power;
    if (is_timer_due()) {
        const auto threshold = static_cast<std::uint32_t>(
            std::min<std::uint64_t>(power.idle_threshold, KOR_FOREVER - 1));
        _kor_wait_until(&power, kor_time_limit(threshold), [] { return !is_idle(); });
        return;
    }
    _kor_thread_set_base_priority(nullptr, working_priority);
    const kor_lock_guard guard(power.lock);
    constexpr std::uint32_t deep_sleep = 8;
    const bool deep = power.sleep_mode == kor_power::SleepMode::as_deep_sleep;
    const std::uint32_t state = deep ? deep_sleep : std::uint32_t{KOR_POWER_IDLE};
    if (power.callbacks.try_in_reverse(power.state, state,
                                       [] { return _kor_power.references == 0; }))
        visit(state, power.state, [state] {
            // This thread is always there.
            if (is_idle() && _kor_thread_runnable_num() == 1) _kor_sleep_until_interrupt(state);
        });
}

void run(void*) {
    for (;;) {
        _kor_wait_until(&_kor_power, [] {
            return host_has_changed() || shall_change() || _kor_power.references == 0;
        });
        if (host_has_changed())
            follow_host();
        else if (shall_change())
            change_state();
        else
            sleep_until_interrupt();
        become_idle();
    }
}

} // namespace

void KOR_power_enable(std::uint32_t flag) {
    _kor_power.requested_state = KOR_POWER_ON;
    if (flag) _kor_power_vote(false);
    const bool was_paused = _kor_scheduler_pause();
    kor_thread* const thread =
        KOR_thread_create("power", run, nullptr, nullptr, stack_size, creation_priority);
    KOR_ASSERT("power", thread != KOR_THREAD_NONE);
    _kor_power.thread = thread;
    _kor_thread_set_base_priority(thread, working_priority);
    KOR_thread_set_attribute(thread, KOR_THREAD_MODE, thread_mode);
    _kor_scheduler_resume(was_paused);
}

kor_status KOR_power_register_callback(kor_power_callback callback, void* argument) {
    return _kor_power.callbacks.add(callback, argument);
}
kor_status _kor_power_register_host_callback(kor_power_callback callback, void* argument) {
    return _kor_power.host_callbacks.add(callback, argument);
}

void _kor_power_vote(bool take) {
    {
        const arch::IrqMask masked;
        if (take)
            ++_kor_power.references;
        else if (_kor_power.references != 0)
            --_kor_power.references;
    }
    _kor_thread_wakeup(&_kor_power);
}

void _kor_power_request(std::uint32_t state) {
    if (state == _kor_power.requested_state) return;
    _kor_power.requested_state = state;
    _kor_power.owes_answer = true;
    _kor_thread_wakeup(&_kor_power);
}

void _kor_power_set_host_state(std::uint32_t state) {
    if (state == _kor_power.requested_host_state)
        KOR_abort("Invalid AP power: %d\n", static_cast<int>(state));
    if (_kor_power.requested_host_state != _kor_power.followed_host_state)
        _kor_power.overtaken_host_state = _kor_power.requested_host_state;
    _kor_power.requested_host_state = state;
    if (!_kor_power.thread) return;
    _kor_thread_set_base_priority(_kor_power.thread, working_priority);
    _kor_thread_wakeup(&_kor_power);
}
