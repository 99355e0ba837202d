#include "kernel/devices/timebase.h"

#include "arch/processor.h"

namespace {

kor_timebase& self(kor_device* device) { return *static_cast<kor_timebase*>(device); }

std::uint64_t get_ticks(kor_device* device) { return arch::counter() + self(device).offset; }

std::uint32_t set_ticks(kor_device* device, std::uint64_t ticks) {
    const arch::IrqMask masked;
    self(device).offset = ticks - arch::counter();
    return 1;
}

std::uint64_t to_us(kor_device* device, std::uint64_t ticks) {
    return self(device).rate.to_us(ticks);
}
std::uint64_t to_ticks(kor_device* device, std::uint64_t us) {
    return self(device).rate.to_ticks(us);
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    kor_timebase& timebase = self(device);
    switch (operation) {
    case KOR_DEV_START:
        timebase.rate = kor_clock_rate(arch::counter_frequency());
        timebase.offset = 0;
        return KOR_ST_OK;
    case KOR_DEV_NOTHING:
        return KOR_ST_OK;
    case KOR_DEV_RESTART:
        timebase.offset = 0;
        return KOR_ST_OK;
    case KOR_DEV_HIBERNATE:
        timebase.hibernated_at = get_ticks(device);
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        set_ticks(device, timebase.hibernated_at);
        return KOR_ST_OK;
    case KOR_DEV_SET_FREQUENCY: {
        const std::uint64_t argument1 = argument;
        KOR_ASSERT("timebase", argument1);
        timebase.rate = kor_clock_rate(static_cast<std::uint32_t>(argument1));
        return KOR_ST_OK;
    }
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

KOR_METHOD_TABLE kor_method block[] = {
    KOR_METHOD(dispatch),  _kor_dev_bad_method, _kor_dev_bad_method,  KOR_METHOD(get_ticks),
    KOR_METHOD(set_ticks), KOR_METHOD(to_us),   KOR_METHOD(to_ticks),
};

} // namespace

constexpr kor_timebase::kor_timebase() : kor_device(block) {}
constinit kor_timebase _kor_timebase;
constinit kor_device* const KOR_DEV_TIMEBASE = &_kor_timebase;

std::uint64_t KOR_timebase_get_time(kor_device* timebase) {
    const std::uint64_t ticks = KOR_DEV_CALL("timebase", kor_time::get_ticks, timebase);
    return KOR_DEV_CALL("timebase", kor_time::to_us, timebase, ticks);
}

void _kor_timebase_set_time(kor_device* timebase, std::int64_t microseconds) {
    if (microseconds < 0) return;
    const std::uint64_t ticks = KOR_DEV_CALL("timebase", kor_time::to_ticks, timebase,
                                             static_cast<std::uint64_t>(microseconds));
    KOR_DEV_CALL("timebase", kor_time::set_ticks, timebase, ticks);
}
