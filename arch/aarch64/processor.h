/*
 * Wraps the interrupt masks, barriers, waiting, the two generic timers and the identification
 * registers of the processor that executes the call. The immediates of daifset and daifclr name
 * the masks: 1 is FIQ, 2 IRQ, 4 SError and 8 debug. irq_disable() returns whether interrupts were
 * on before, so that a nested section can leave them off: call irq_enable() at its end only if
 * that was true.
 */
#pragma once

#include "arch/aarch64/sysreg.h"

namespace arch {

inline constexpr std::uint64_t irq_mask_bit = 1u << 7; ///< DAIF.I

inline bool irq_enabled() { return (ARCH_READ(daif) & irq_mask_bit) == 0; }
inline bool irq_disable() {
    const bool was_enabled = irq_enabled();
    asm volatile("msr daifset, #2" ::: "memory");
    return was_enabled;
}
inline void irq_enable() { asm volatile("msr daifclr, #2" ::: "memory"); }
// ISR_EL1 has IRQ at the same bit as DAIF. It shows a pending interrupt even while that is masked.
inline bool irq_pending() { return (ARCH_READ(isr_el1) & irq_mask_bit) != 0; }
inline void fiq_disable() { asm volatile("msr daifset, #1" ::: "memory"); }
inline void fiq_enable() { asm volatile("msr daifclr, #1" ::: "memory"); }
inline void serror_disable() { asm volatile("msr daifset, #4" ::: "memory"); }
inline void serror_enable() { asm volatile("msr daifclr, #4" ::: "memory"); }

/// Threads run on SP_EL0, everything else on SP_EL1.
inline bool in_thread_context() { return (ARCH_READ(spsel) & 1) == 0; }

inline void barrier() { asm volatile("dsb sy" ::: "memory"); }
inline void memory_barrier() { asm volatile("dmb sy" ::: "memory"); }
inline void instruction_barrier() { asm volatile("isb" ::: "memory"); }

// The dsb completes earlier memory accesses before the processor sleeps. A masked interrupt ends
// the wfi too, so a caller can test its condition and wait with interrupts masked without missing
// one.
inline void wait_for_interrupt() { asm volatile("dsb sy\n\twfi" ::: "memory"); }
inline void relax() { asm volatile("yield" ::: "memory"); }
[[noreturn]] inline void stop() {
    asm volatile("msr daifset, #15" ::: "memory");
    for (;;)
        wait_for_interrupt();
}

inline std::uint64_t counter() {
    instruction_barrier(); // the counter may otherwise be read ahead of what comes before
    return ARCH_READ(cntvct_el0);
}
inline std::uint32_t counter_frequency() {
    return static_cast<std::uint32_t>(ARCH_READ(cntfrq_el0));
}

// The hardware adds the ticks to the present count as a signed 32-bit number, so 0x80000000 and
// above would lie in the past.
inline void timer_set_ticks(Timer timer, std::uint32_t ticks) {
    if (timer == Timer::physical)
        ARCH_WRITE(cntp_tval_el0, ticks);
    else
        ARCH_WRITE(cntv_tval_el0, ticks);
}
// Goes negative once the deadline has passed, hence the signed result.
inline std::int32_t timer_ticks(Timer timer) {
    return static_cast<std::int32_t>(timer == Timer::physical ? ARCH_READ(cntp_tval_el0)
                                                              : ARCH_READ(cntv_tval_el0));
}
inline void timer_set_control(Timer timer, std::uint32_t control) {
    if (timer == Timer::physical)
        ARCH_WRITE(cntp_ctl_el0, control);
    else
        ARCH_WRITE(cntv_ctl_el0, control);
    instruction_barrier();
}
inline std::uint32_t timer_control(Timer timer) {
    return static_cast<std::uint32_t>(timer == Timer::physical ? ARCH_READ(cntp_ctl_el0)
                                                               : ARCH_READ(cntv_ctl_el0));
}

inline std::uint64_t processor_identification() { return ARCH_READ(midr_el1); }
inline std::uint64_t auxiliary_identification() { return ARCH_READ(aidr_el1); }

} // namespace arch
