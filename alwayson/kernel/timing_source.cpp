/*
 * Makes one pulse out of two toggles, the first in start() and the second in the timer's callback.
 * Their counter readings, not the requested time, give its true length.
 */
#include "alwayson/kernel/timing_source.h"

#include "kernel/power/power.h"

std::uint64_t dev_timing_source::toggle() {
    // With interrupts off, nothing can come between the pin's edge and the reading.
    const arch::IrqMask masked;
    const std::uint32_t offset = gpio_registers::pin(pin_);
    controller_.write(offset, controller_.read(offset) ^ gpio_registers::level);
    return arch::counter();
}

void dev_timing_source::start(std::uint32_t microseconds, kor_event_source* finished) {
    _kor_power_vote(true); // waking from idle would lengthen the pulse
    finished_ = finished;
    timer_.argument = this;
    timer_.callback = [](void* argument) {
        auto& self = *static_cast<dev_timing_source*>(argument);
        self.ended_at = self.toggle();
        _kor_power_vote(false);
        _kor_workloop_signal(self.finished_);
    };
    controller_.set_output(pin_, false);
    began_at = toggle();
    KOR_timer_call_after(&timer_, microseconds);
}
