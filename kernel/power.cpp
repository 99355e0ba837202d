#include "kernel/power.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/atomic.h"
#include "kernel/link/management.h"
#include "kernel/scheduler.h"
#include "kernel/wait.h"

constinit kor_power _kor_power;

namespace {

constexpr std::size_t stack_size = 2048;
constexpr std::uint32_t creation_priority = 62;
// Both out of other threads' reach: work goes before everything, and without work the thread is the
// one that runs when nobody else can.
constexpr std::uint32_t working_priority = 63;
constexpr std::uint32_t idle_priority = 0;
constexpr std::uintptr_t thread_mode = 2;

bool host_has_changed() { return _kor_power.requested_host_state != _kor_power.host_state; }
bool shall_change() { return _kor_power.requested_state != _kor_power.state; }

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

void follow_host() {
    kor_power& power = _kor_power;
    _kor_thread_set_base_priority(nullptr, working_priority);
    const std::uint32_t previous = power.host_state, next = power.requested_host_state;
    {
        const kor_lock_guard guard(power.lock);
        if (power.host_hook) power.host_hook(power.host_hook_argument, previous, next);
        power.host_callbacks.call_in_order(previous, next);
        if (power.host_hook) power.host_hook(power.host_hook_argument, next, next);
    }
    power.host_state = next;
    KOR_platform_ack_remote_power_state(next);
}

/// States that the core runs in.
bool is_awake(std::uint32_t state) { return state == KOR_POWER_ON || state == KOR_POWER_REDUCED; }

void change_state() {
    kor_power& power = _kor_power;
    _kor_thread_set_base_priority(nullptr, working_priority);
    {
        const kor_lock_guard guard(power.lock);
        const std::uint32_t previous = power.state, next = power.requested_state;
        if (!is_awake(next)) // can't be, and the host gets to know
            _kor_swap_if(&power.requested_state, next, previous);
        else if (next > previous)
            power.callbacks.call_in_order(previous, next);
        else
            power.callbacks.call_in_reverse(previous, next);
        if (is_awake(next)) power.state = next;
    }
    KOR_platform_ack_local_power_state(power.state);
}

void run(void*) {
    for (;;) {
        _kor_wait_until(&_kor_power, [] { return host_has_changed() || shall_change(); });
        if (host_has_changed())
            follow_host();
        else
            change_state();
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
    _kor_thread_wakeup(&_kor_power);
}

void _kor_power_set_host_state(std::uint32_t state) {
    if (state == _kor_power.requested_host_state)
        KOR_abort("Invalid AP power: %d\n", static_cast<int>(state));
    _kor_power.requested_host_state = state;
    if (!_kor_power.thread) return;
    _kor_thread_set_base_priority(_kor_power.thread, working_priority);
    _kor_thread_wakeup(&_kor_power);
}
