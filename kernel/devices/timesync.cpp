#include "kernel/devices/timesync.h"

#include "kernel/devices/decrementer.h"
#include "kernel/devices/timebase.h"
#include "kernel/time/timer.h"

#include <algorithm>

namespace {

constexpr std::uint64_t idle_sleep = 9; ///< a power state that keeps the counter

kor_status operate(kor_device* device, std::uint32_t operation, std::uint64_t argument = 0) {
    return KOR_DEV_CALL("timesync", kor_dispatch, device, operation, argument, nullptr);
}

void set_local_time(const kor_timesync& sync, std::uint64_t time) {
    _kor_timebase_set_time(sync.timebase, static_cast<std::int64_t>(time));
}

void remember(kor_timesync& sync, std::uint64_t local, std::uint64_t source) {
    sync.local_reference = local;
    sync.source_reference = source;
}

kor_status start(kor_timesync& sync) {
    if (!sync.timebase) sync.timebase = KOR_DEV_TIMEBASE;
    if (!sync.decrementer) sync.decrementer = KOR_DEV_DECREMENTER;
    if (sync.source) {
        if (const kor_status status = operate(sync.source, KOR_DEV_START)) return status;
        const std::uint64_t time = KOR_timebase_get_time(sync.source);
        if (sync.mode == kor_timesync::Mode::keep_difference)
            remember(sync, KOR_timebase_get_time(sync.timebase), time);
        else
            set_local_time(sync, time);
    }
    return sync.wake_timer ? operate(sync.wake_timer, KOR_DEV_START) : KOR_ST_OK;
}

void hibernate(kor_timesync& sync) {
    if (_kor_timer_next_deadline(&sync.next_deadline)) sync.next_deadline = 0;
    if (sync.wake_timer && sync.next_deadline) {
        operate(sync.wake_timer, KOR_DEV_ENABLE_TIMER, 1);
        _kor_decrementer_program_at(sync.wake_timer, sync.next_deadline);
    }
    if (sync.source) sync.hibernated_at = KOR_timebase_get_time(sync.timebase);
}

/// The time never goes back.
void set_time_from_source(kor_timesync& sync, std::uint64_t power_state) {
    const std::uint64_t source = KOR_timebase_get_time(sync.source);
    std::uint64_t local = source;
    if (sync.mode == kor_timesync::Mode::keep_difference) {
        const bool counter_lost = power_state != idle_sleep;
        if (counter_lost) operate(sync.timebase, KOR_DEV_RESTART);
        local = counter_lost ? KOR_timebase_get_time(sync.timebase)
                             : source + (sync.local_reference - sync.source_reference);
        local = std::max(sync.hibernated_at, local);
        if (counter_lost) remember(sync, local, source);
    }
    set_local_time(sync, std::max(sync.hibernated_at, local));
}

void resume(kor_timesync& sync, std::uint64_t power_state) {
    if (sync.source) set_time_from_source(sync, power_state);
    if (sync.next_deadline) _kor_decrementer_program_at(sync.decrementer, sync.next_deadline);
    if (sync.wake_timer) operate(sync.wake_timer, KOR_DEV_ENABLE_TIMER, 0);
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    kor_timesync& sync = *static_cast<kor_timesync*>(device);
    switch (operation) {
    case KOR_DEV_START:
        return start(sync);
    case KOR_DEV_NOTHING:
    case KOR_DEV_RESTART:
        return KOR_ST_OK;
    case KOR_DEV_HIBERNATE:
        hibernate(sync);
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        resume(sync, argument);
        return KOR_ST_OK;
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

KOR_METHOD_TABLE kor_method block[] = {KOR_METHOD(dispatch), _kor_dev_bad_method,
                                       _kor_dev_bad_method};

} // namespace

constexpr kor_timesync::kor_timesync() : kor_device(block) {}
constinit kor_timesync KOR_dev_timesync_0;
