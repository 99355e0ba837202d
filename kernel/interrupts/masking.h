#pragma once
// Keeping interrupts away, for firmware. Safe everywhere.

#include "arch/fast_interrupts.h"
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
inline bool KOR_are_interrupts_enabled() { return arch::irq_enabled(); }

/// The same pair without the statistics of how long interrupts were off.
inline bool KOR_disable_all_interrupts() { return arch::irq_disable(); }
inline bool KOR_restore_all_interrupts(bool was_enabled) {
    arch::irq_restore(was_enabled);
    return was_enabled;
}

/// Masks or unmasks fast interrupts. True when they were unmasked before.
inline bool KOR_enable_fiq(bool enable) {
    const bool was_enabled = arch::fiq_enabled();
    enable ? arch::fiq_enable() : arch::fiq_disable();
    return was_enabled;
}

/// False in interrupt and exception handlers.
inline bool KOR_arch_in_thread_context() { return arch::in_thread_context(); }
