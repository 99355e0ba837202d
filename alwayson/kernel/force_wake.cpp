/*
 * Counts the requests for a power domain: the first sets the request bits and the last release
 * clears them. Callers learn that the domain is ready by polling, by a callback or by waiting in
 * place, and all three ask is_ready(). A lock guards the count and the steps that go with it. Two
 * limits, on one stretch awake and on the share of time awake, abort the firmware when exceeded.
 * KOR_DEV_START must come first, since it maps the registers and prepares the timers.
 */
#include "alwayson/kernel/force_wake.h"

#include "kernel/power/power.h"
#include "kernel/sync/wait.h"

#include <bit>
#include <utility>

kor_status dev_force_wake::start() {
    if (const kor_status failure = KOR_dev_map_registers(this)) return failure;
    settle_timer_.argument = watchdog_.argument = this;
    settle_timer_.callback = [](void* self) {
        static_cast<dev_force_wake*>(self)->settled_ = true;
    };
    watchdog_.callback = [](void* argument) {
        const auto& self = *static_cast<dev_force_wake*>(argument);
        // The limit is in microseconds and the message in milliseconds: 5000 is shown as 5.
        KOR_abort("%s wdog (on > %llums)", self.name(),
                  static_cast<unsigned long long>(self.settings_.longest_on_time / 1000));
    };
    // Either limit arms the watchdog from the start; KOR_FORCE_WAKE_ARM_WATCHDOG can change that
    // later.
    watchdog_armed_ = settings_.longest_on_time != 0 || settings_.highest_duty_cycle != 0;
    log_.setUp(PowerStateLog::off_on);
    if (settings_.report_group) log_.publish({0, settings_.report_group, "Power"});
    return KOR_ST_OK;
}

std::uint32_t dev_force_wake::status() const {
    const std::uint32_t field = settings_.domain.status_field;
    // For a field of 0xf0 and a register of 0x35 this gives 3. The field mustn't be 0, which both
    // callers rule out beforehand.
    return (read(settings_.domain.status) & field) >> std::countr_zero(field);
}

// Either sign is enough: the settling time is over, or the status field shows the awake value. A
// domain without a status field depends on settled_ alone.
bool dev_force_wake::is_ready() const {
    return settled_ || (settings_.domain.status_field != 0 && status() == settings_.domain.awake);
}

void dev_force_wake::assert_wake() {
    const kor_lock_guard guard(lock());
    // Later requests only count; timers, log and request bits belong to the first.
    if (references_++ != 0) return;
    log_.enter(1);
    if (watchdog_armed_ && settings_.longest_on_time != 0)
        KOR_timer_call_after(&watchdog_, settings_.longest_on_time);
    change(settings_.domain.request, 0, settings_.domain.request_bits);
    // If the host is running, a domain with this setting counts as ready at once and needs no
    // timer.
    if (settings_.ready_while_host_runs && _kor_host_power_state == KOR_POWER_ON)
        settled_ = true;
    else if (settings_.settle_delay != 0)
        KOR_timer_call_after(&settle_timer_, settings_.settle_delay);
}

void dev_force_wake::deassert_wake() {
    const kor_lock_guard guard(lock());
    if (references_ == 0) KOR_abort("Unbalanced force_wakeup_deassert");
    if (--references_ != 0) return;
    log_.enter(0);
    // The timer is stopped before the flag is cleared, since a late callback would mark a released
    // domain as settled.
    KOR_timer_cancel(&settle_timer_);
    settled_ = false;
    // The vote is given back once, however many callers waited.
    if (std::exchange(holds_vote_, false)) _kor_power_vote(false);
    change(settings_.domain.request, settings_.domain.request_bits, 0);
    KOR_timer_cancel(&watchdog_);
    if (watchdog_armed_ && settings_.highest_duty_cycle != 0) check_duty_cycle();
}

// The share is taken over all the time since the log was set up and rounded down: 309 of 1000
// microseconds count as 30%, which a limit of 30 still allows. A log without any time is skipped,
// as it would divide by zero.
void dev_force_wake::check_duty_cycle() {
    const std::uint64_t on = log_.read(1).microseconds, all = on + log_.read(0).microseconds;
    if (all != 0 && on * 100 / all > settings_.highest_duty_cycle)
        KOR_abort("%s wdog (duty cycle > %u%%)", name(), settings_.highest_duty_cycle);
}

void dev_force_wake::wake_and_wait() {
    assert_wake();
    if (settings_.settle_delay != 0 && !settled_) {
        // The caller spends the settling time here and sets the flag itself, without relying on
        // the timer.
        _kor_delay_us(settings_.settle_delay);
        settled_ = true;
    }
    // This has no timeout of its own. The settings must offer a way to become ready: a delay, a
    // status field or ready_while_host_runs.
    while (!is_ready())
        arch::relax();
    const kor_lock_guard guard(lock());
    // However many callers wait, one vote is cast; the last release withdraws it.
    if (settings_.holds_processor && !std::exchange(holds_vote_, true)) _kor_power_vote(true);
}

// The first call comes straight from dispatch(), the later ones from the request's timer. Once the
// domain is ready the callback is made and the timer isn't set again.
void dev_force_wake::poll(void* argument) {
    kor_wake_request& request = *static_cast<kor_wake_request*>(argument);
    if (request.device->is_ready())
        request.ready(request.context);
    else
        KOR_timer_call_after(&request.poll, request.device->settings_.poll_interval);
}

kor_status dev_force_wake::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    auto* const request = static_cast<kor_wake_request*>(out);
    switch (operation) {
    case KOR_DEV_START:
        return start();
    case KOR_FORCE_WAKE_ASSERT:
        assert_wake();
        return KOR_ST_OK;
    case KOR_FORCE_WAKE_DEASSERT:
        // The polling ends before the reference goes, so a request that was given up doesn't go on
        // asking after the domain.
        if (request) KOR_timer_cancel(&request->poll);
        deassert_wake();
        return KOR_ST_OK;
    case KOR_FORCE_WAKE_ARM_WATCHDOG:
        watchdog_armed_ = argument != 0;
        // Disarming stops a running timer. Arming starts none for a domain that is already awake:
        // the limit applies from the next first request.
        if (!watchdog_armed_) KOR_timer_cancel(&watchdog_);
        return KOR_ST_OK;
    case KOR_FORCE_WAKE_IS_READY:
        return is_ready() ? KOR_ST_OK : KOR_ST_NOT_ACTIVE;
    case KOR_FORCE_WAKE_ASYNC:
        // The check comes before the assertion, so a refused call leaves no reference to give
        // back.
        if (!request || !request->ready) return KOR_ST_INVALID_ARGUMENT;
        assert_wake();
        request->device = this;
        request->poll.callback = poll;
        request->poll.argument = request;
        poll(request);
        return KOR_ST_OK;
    case KOR_FORCE_WAKE_AND_WAIT:
        wake_and_wait();
        return KOR_ST_OK;
    case KOR_FORCE_WAKE_IS_ASSERTED:
        // This asks the register and not the count, and any one of the request bits is enough.
        return read(settings_.domain.request) & settings_.domain.request_bits ? KOR_ST_OK
                                                                              : KOR_ST_NOT_ACTIVE;
    case KOR_FORCE_WAKE_READ_STATUS:
        if (settings_.domain.status_field == 0) return KOR_ST_BAD_CONFIGURATION;
        *static_cast<std::uint32_t*>(out) = status();
        return KOR_ST_OK;
    default:
        return dispatch_common(operation, argument, out);
    }
}
