#include "kernel/interrupts/handlers.h"

#include "kernel/port.h"
#include "kernel/threads/scheduler.h"

kor_status KOR_interrupt_attach(std::uint32_t identifier, kor_interrupt_handler handler,
                                void* argument) {
    return KOR_DEV_CALL("attach", kor_icu::attach, KOR_dev_wrapper_icu, identifier, handler,
                        argument);
}
std::uint32_t KOR_interrupt_enable(std::uint32_t identifier) {
    return KOR_DEV_CALL("enable", kor_icu::enable, KOR_dev_wrapper_icu, identifier, 1u);
}
std::uint32_t KOR_interrupt_disable(std::uint32_t identifier) {
    return KOR_DEV_CALL("enable", kor_icu::enable, KOR_dev_wrapper_icu, identifier, 0u);
}

extern "C" {

std::uint32_t _kor_arch_interrupt() {
    if (_kor_scheduler.accounting) [[unlikely]]
        _kor_tracekit_transition_context(kor_context::interrupt, true, true);
    KOR_DEV_CALL("interrupt", kor_icu::service, KOR_dev_wrapper_icu, kor_icu::Kind::irq);
    if (_kor_scheduler.accounting) [[unlikely]]
        _kor_tracekit_transition_context(kor_context::thread, false, false);
    return _kor_scheduler.switch_requested;
}

void _kor_arch_fast_interrupt() {
    if (_kor_scheduler.accounting) [[unlikely]]
        _kor_tracekit_transition_context(kor_context::fast_interrupt, true, true);
    KOR_DEV_CALL("interrupt", kor_icu::service, KOR_dev_wrapper_icu, kor_icu::Kind::fiq);
    if (_kor_scheduler.accounting) [[unlikely]]
        _kor_tracekit_transition_context(kor_context::thread, false, false);
}
}
