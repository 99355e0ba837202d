#include "kernel/sleep.h"

#include "arch/processor.h"
#include "kernel/device.h"
#include "kernel/devices/wrapper.h"
#include "kernel/handoff.h"
#include "kernel/port.h"

namespace {

void tell_platform(std::uint32_t operation, std::uint32_t state) {
    KOR_DEV_CALL("hibernate", kor_dispatch, KOR_DEV_WISPWRAP, operation, state, nullptr);
}

} // namespace

kor_status KOR_platform_hibernate(std::uint32_t power_state) {
    tell_platform(KOR_DEV_HIBERNATE, power_state);
    return KOR_ST_OK;
}
kor_status KOR_platform_resume(std::uint32_t power_state) {
    tell_platform(KOR_DEV_RESUME, power_state);
    return KOR_ST_OK;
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
