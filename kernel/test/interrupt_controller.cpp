// The least that a kernel needs to be interrupted: one input that serves the processor's timer and
// the handlers that tests raise. Stands in the place of the wrapper's controller.

#include "kernel/test/firmware.h"

#include "arch/native/control.h"
#include "arch/processor.h"
#include "kernel/interrupts/handlers.h"

#include <utility>

namespace {

std::function<void()> raised;
kor_interrupt_handler timer_handler;
void* timer_argument;

bool timer_is_due() {
    constexpr std::uint32_t enabled_and_met = 5;
    return (arch::timer_control(arch::Timer::virtual_) & enabled_and_met) == enabled_and_met;
}

kor_status service(kor_device*, kor_icu::Kind) {
    if (timer_is_due()) timer_handler(timer_argument);
    if (const auto handler = std::exchange(raised, nullptr)) handler();
    arch::native::set_irq(timer_is_due());
    return KOR_ST_OK;
}

std::uint32_t enable(kor_device*, std::uint32_t, std::uint32_t) { return 0; }

kor_status attach(kor_device*, std::uint32_t, kor_interrupt_handler handler, void* argument) {
    timer_handler = handler;
    timer_argument = argument;
    return KOR_ST_OK;
}

const kor_method methods[] = {
    _kor_dev_bad_method, _kor_dev_bad_method, _kor_dev_bad_method, KOR_METHOD(service),
    _kor_dev_bad_method, KOR_METHOD(enable),  _kor_dev_bad_method, KOR_METHOD(attach),
};
kor_device controller(methods);

} // namespace

kor_device* const KOR_dev_wrapper_icu = &controller;

namespace kernel_test {

void interrupt(std::function<void()> handler) {
    raised = std::move(handler);
    arch::native::set_irq(true);
    (void)arch::counter(); // here it is taken
}

} // namespace kernel_test
