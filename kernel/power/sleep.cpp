#include "kernel/power/sleep.h"

#include "arch/processor.h"
#include "kernel/devices/device.h"
#include "kernel/devices/wrapper.h"
#include "kernel/diagnostics/statistics.h"
#include "kernel/image.h"
#include "kernel/link/management.h"
#include "kernel/memory/cache.h"
#include "kernel/port.h"
#include "kernel/power/handoff.h"
#include "kernel/power/power.h"
#include "kernel/power/power_context.h"
#include "kernel/threads/scheduler.h"

namespace {

void tell_platform(std::uint32_t operation, std::uint32_t state) {
    KOR_DEV_CALL("hibernate", kor_dispatch, KOR_DEV_WISPWRAP, operation, state, nullptr);
}

void set_minimum_power_state(std::uint32_t state) {
    if (const auto hook = KOR_image.platform.set_minimum_power_state) hook(state);
}

} // namespace

kor_status KOR_platform_hibernate(std::uint32_t power_state) {
    tell_platform(KOR_DEV_HIBERNATE, power_state);
    set_minimum_power_state(0);
    _kor_statistics_sleep();
    if (_kor_scheduler.accounting) _kor_tracekit_transition_context(kor_context::idle, true, false);
    return KOR_ST_OK;
}
kor_status KOR_platform_resume(std::uint32_t power_state) {
    tell_platform(KOR_DEV_RESUME, power_state);
    set_minimum_power_state(2);
    if (_kor_scheduler.accounting)
        _kor_tracekit_transition_context(kor_context::thread, false, false);
    _kor_statistics_wake();
    return KOR_ST_OK;
}

void _kor_sleep_without_power(std::uint32_t power_state, bool tell_host) {
    KOR_platform_hibernate(power_state);
    if (power_state == KOR_POWER_OFF || _kor_arch_hibernate()) {
        arm_do_whole_dcache(true, false);
        if (tell_host) KOR_platform_ack_local_power_state(power_state);
        _kor_arch_power_off_loop();
    }
    _kor_handoff_set_stopped(false);
    KOR_platform_resume(power_state);
}

namespace {

void wait_in_lost_state(std::uint32_t power_state) {
    constexpr std::uint32_t deepest_with_cache = 7;
    if (power_state > deepest_with_cache || _kor_power.clean_cache)
        arm_do_whole_dcache(true, false);
    if (_kor_arch_has_retention())
        arm_hb_wake_count += wait_for_interrupt_retention();
    else
        _kor_arch_wait_for_interrupt();
    // The registers are still there: the next start is a cold one. It reads the flag in memory.
    arm_resume_flag = arm_resume_address = 0;
    KOR_cache_clean(&arm_resume_flag, sizeof arm_resume_flag);
}

} // namespace

void _kor_sleep_until_interrupt(std::uint32_t power_state) {
    KOR_platform_hibernate(power_state);
    if (_kor_power.sleep_mode == kor_power::SleepMode::only_wait) {
        _kor_arch_wait_for_interrupt();
    } else if (_kor_power.keep_context) {
        ++arm_hb_sleep_count;
        wait_in_lost_state(power_state);
    } else if (_kor_arch_hibernate()) {
        wait_in_lost_state(power_state);
    }
    KOR_platform_resume(power_state);
}

void _kor_arch_wait_for_interrupt() { arch::wait_for_interrupt(); }

// These cores keep their state while they wait.
std::uint32_t wait_for_interrupt_retention() {
    arch::wait_for_interrupt();
    return 0;
}

void _kor_arch_dead_loop() { arch::stop(); }

void _kor_arch_power_off_loop() {
    _kor_handoff_set_stopped(true);
    _kor_arch_dead_loop();
}
