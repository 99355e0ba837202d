/*
 * Keeps the kernel tick running: start_tick sets off the virtual timer, and irqc arms it anew at
 * each interrupt before it counts the tick.
 */
#include "rtxc/bare/tick.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "rtxc/event_log.h"
#include "rtxc/port.h"

namespace {
void arm() { arch::timer_set_ticks(arch::Timer::virtual_, arch::counter_frequency() / 1000); }
} // namespace

void rtxc::start_tick() {
    arm();
    arch::timer_set_control(arch::Timer::virtual_, 1);
    arch::irq_enable();
}

extern "C" void* irqc(void* frame) {
    rtxc_logger_isr_enter();
    // Must precede the read below, or the interrupt's level would still be up.
    arm();
    arch::read32(rtxc::bare_device);
    KS_ISRtick();
    rtxc_logger_isr_exit();
    return KS_ISRexit(frame, 0);
}
