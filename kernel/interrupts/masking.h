#pragma once
// Keeping interrupts away, for firmware. Safe everywhere.

#include "kernel/threads/scheduler.h"

/// Masks IRQ. True when it was unmasked before: hand that to KOR_restore_interrupts.
inline bool KOR_disable_interrupts() {
    const bool was_enabled = arch::irq_disable();
    if (_kor_scheduler.accounting) [[unlikely]]
        _kor_tracekit_interrupt_timing_start(was_enabled);
    return was_enabled;
}

inline void KOR_restore_interrupts(bool was_enabled) {
    if (_kor_scheduler.accounting) [[unlikely]]
        _kor_tracekit_interrupt_timing_stop(was_enabled);
    arch::irq_restore(was_enabled);
}

inline void KOR_enable_all_interrupts() { arch::irq_enable(); }

/// False in interrupt and exception handlers.
inline bool KOR_arch_in_thread_context() { return arch::in_thread_context(); }
