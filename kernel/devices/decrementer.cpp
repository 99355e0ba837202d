/*
 * Counts down ticks on the processor's virtual timer and then calls one callback. A wait longer
 * than the timer can hold is split: the rest stays in the device, and go_on programs it when a
 * part is over. The timer's interrupt either goes on at once or triggers a secondary line, at
 * whose turn the same step runs. Start attaches the handlers and sets the clock rate, without
 * which program fails its assertion.
 */
#include "kernel/devices/decrementer.h"

#include "arch/processor.h"
#include "kernel/devices/timebase.h"

#include <algorithm>

namespace {

constexpr arch::Timer timer = arch::Timer::virtual_;
constexpr std::uint32_t timer_interrupt = kor_interrupt::local;
constexpr std::uint32_t enabled = 1;
constexpr std::uint32_t longest = 0x7fffffff; // the timer's value is signed

kor_decrementer& self(kor_device* device) { return *static_cast<kor_decrementer*>(device); }

void set_callback(kor_device* device, void (*callback)(void*), void* argument) {
    self(device).callback = callback;
    self(device).argument = argument;
}

void program(kor_device* device, std::uint64_t ticks) {
    kor_decrementer* const instance = &self(device);
    KOR_ASSERT("decrementer", instance->rate.hertz() != 0);
    // The handler must not run while remainder and timer belong to different waits.
    const arch::IrqMask masked;
    // A wait of 0 counts as 1, so the callback comes by the interrupt and not from within this
    // call.
    ticks = std::max<std::uint64_t>(ticks, 1);
    const auto now = static_cast<std::uint32_t>(std::min<std::uint64_t>(ticks, longest));
    // For 0x80000000 ticks the timer gets 0x7fffffff and 1 is left.
    instance->remainder = ticks - now;
    // An old value that has run down would fire as soon as the timer is on.
    arch::timer_set_ticks(timer, longest);
    arch::timer_set_control(timer, enabled);
    arch::timer_set_ticks(timer, now);
}

// Sums the part that the timer counts and the parts still to come. A timer that has run below zero
// adds 0, and one that is off leaves the output untouched.
kor_status remaining(kor_device* device, std::uint64_t* ticks) {
    if ((arch::timer_control(timer) & enabled) == 0) return KOR_ST_NOT_ACTIVE;
    *ticks =
        self(device).remainder + static_cast<std::uint64_t>(std::max(arch::timer_ticks(timer), 0));
    return KOR_ST_OK;
}

std::uint64_t to_us(kor_device* device, std::uint64_t ticks) {
    return self(device).rate.to_us_at_least(ticks);
}
std::uint64_t to_ticks(kor_device* device, std::uint64_t us) {
    return self(device).rate.to_ticks_at_least(us);
}

/// The ticks that the timer could count at once are over.
void go_on(void* device) {
    kor_decrementer& decrementer = *static_cast<kor_decrementer*>(device);
    // A long wait passes here once for each part. 0x100000000 ticks leave 0x80000001 after the
    // first part is programmed, 2 after the second and 0 after the third, whose end calls the
    // callback.
    if (decrementer.remainder)
        program(&decrementer, decrementer.remainder);
    else if (decrementer.callback)
        decrementer.callback(decrementer.argument);
}

void handle_interrupt(void* device) {
    // A timer that has run down holds its interrupt raised, so without this the handler would be
    // entered again and again.
    arch::timer_set_control(timer, 0);
    const std::uint32_t secondary = static_cast<kor_decrementer*>(device)->secondary_interrupt;
    if (secondary)
        KOR_DEV_CALL("decrementer", kor_icu::trigger, KOR_dev_wrapper_icu, secondary);
    else
        go_on(device);
}

kor_status start(kor_decrementer& decrementer) {
    decrementer.rate = kor_clock_rate(arch::counter_frequency());
    // A countdown from before the start must not interrupt once the handler is enabled.
    arch::timer_set_control(timer, 0);
    // The secondary line is made ready before the timer's interrupt is enabled, because
    // handle_interrupt may trigger it from then on.
    if (const std::uint32_t secondary = decrementer.secondary_interrupt) {
        if (const kor_status status = KOR_interrupt_attach(secondary, go_on, &decrementer))
            return status;
        if (const kor_status status =
                KOR_DEV_CALL("decrementer", kor_icu::configure, KOR_dev_wrapper_icu, secondary,
                             kor_icu::software))
            return status;
        KOR_interrupt_enable(secondary);
    }
    if (const kor_status status =
            KOR_interrupt_attach(decrementer.interrupt, handle_interrupt, &decrementer))
        return status;
    KOR_interrupt_enable(decrementer.interrupt);
    return KOR_ST_OK;
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    switch (operation) {
    case KOR_DEV_START:
        return start(self(device));
    case KOR_DEV_NOTHING:
    case KOR_DEV_RESTART:
    case KOR_DEV_HIBERNATE:
    case KOR_DEV_RESUME:
        return KOR_ST_OK;
    case KOR_DEV_SET_FREQUENCY: {
        const auto freq = static_cast<std::uint32_t>(argument);
        // A rate of 0 would make conversions meaningless and fail the assertion in program.
        KOR_ASSERT("decrementer", freq);
        self(device).rate = kor_clock_rate(freq);
        return KOR_ST_OK;
    }
    case KOR_DEV_ENABLE_TIMER:
        // Only 0 has an effect; program is what switches the timer on.
        if (argument == 0) arch::timer_set_control(timer, 0);
        return KOR_ST_OK;
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

// Slot 5 is empty, so remaining stands at 6, as kor_dec expects.
KOR_METHOD_TABLE kor_method block[] = {
    KOR_METHOD(dispatch),     _kor_dev_bad_method, _kor_dev_bad_method,
    KOR_METHOD(set_callback), KOR_METHOD(program), _kor_dev_bad_method,
    KOR_METHOD(remaining),    KOR_METHOD(to_us),   KOR_METHOD(to_ticks),
};

} // namespace

constexpr kor_decrementer::kor_decrementer() : kor_device(block), interrupt(timer_interrupt) {}
constinit kor_decrementer _kor_decrementer;
constinit kor_device* const KOR_DEV_DECREMENTER = &_kor_decrementer;

void _kor_decrementer_set_deadline(kor_device* decrementer, std::int64_t from_now) {
    // A negative time becomes 0 microseconds, and program still makes at least one tick of it.
    const std::uint64_t ticks =
        KOR_DEV_CALL("decrementer", kor_dec::to_ticks, decrementer,
                     static_cast<std::uint64_t>(std::max<std::int64_t>(from_now, 0)));
    KOR_DEV_CALL("decrementer", kor_dec::program, decrementer, ticks);
}

void _kor_decrementer_program_at(kor_device* decrementer, std::uint64_t time) {
    const std::uint64_t now = KOR_timebase_get_time(KOR_DEV_TIMEBASE);
    // The unsigned difference wraps for a time that has passed, and the cast makes it negative: 90
    // at time 100 gives -10, which counts as now.
    _kor_decrementer_set_deadline(decrementer, static_cast<std::int64_t>(time - now));
}
