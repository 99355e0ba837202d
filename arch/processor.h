#pragma once
// The processor as firmware sees it. Each port defines these functions inline where one instruction
// does it. Safe everywhere, interrupt handlers included, unless a line says otherwise.

#include <cstdint>

namespace arch {

// --- interrupt masks -------------------------------------------------------------------------
/// Masks IRQ. True when it was unmasked before: hand that to irq_restore().
bool irq_disable();
void irq_enable();
bool irq_enabled();
inline void irq_restore(bool was_enabled);
/// True while the interrupt input is raised, masked or not.
bool irq_pending();
void fiq_disable();
void fiq_enable();
void serror_disable();
void serror_enable();

/// Masks IRQ while it lives.
class IrqMask {
  public:
    IrqMask() : was_enabled_(irq_disable()) {}
    ~IrqMask() { irq_restore(was_enabled_); }
    IrqMask(const IrqMask&) = delete;
    IrqMask& operator=(const IrqMask&) = delete;

  private:
    bool was_enabled_;
};

/// True on a thread's stack pointer, false inside an exception or interrupt handler.
bool in_thread_context();

// --- waiting ---------------------------------------------------------------------------------
/// Sleeps until an interrupt is pending, masked or not.
void wait_for_interrupt();
/// Belongs into every loop that polls memory or a register which somebody else changes: natively
/// the rest of the chip runs here, on the machine the other cores get their turn.
void relax();
/// The end of the road: masks everything and sleeps for ever. Natively it returns to the test.
[[noreturn]] void stop();

// --- order -----------------------------------------------------------------------------------
void barrier();             ///< dsb sy: all earlier accesses are done
void memory_barrier();      ///< dmb sy: earlier accesses come before later ones
void instruction_barrier(); ///< isb

// --- time ------------------------------------------------------------------------------------
std::uint64_t counter();
std::uint32_t counter_frequency();

/// The two generic timers that firmware may use. Each raises its interrupt while its deadline has
/// passed and it is enabled and not masked.
enum class Timer : std::uint8_t { physical, virtual_ };
void timer_set_ticks(Timer timer, std::uint32_t ticks_from_now);
std::int32_t timer_ticks(Timer timer);
void timer_set_control(Timer timer, std::uint32_t control); ///< bit 0 enable, bit 1 mask
std::uint32_t timer_control(Timer timer);                   ///< also bit 2: the condition is met

// --- identification --------------------------------------------------------------------------
std::uint64_t processor_identification(); ///< MIDR_EL1
std::uint64_t auxiliary_identification(); ///< AIDR_EL1

inline void irq_restore(bool was_enabled) {
    if (was_enabled) irq_enable();
}

} // namespace arch

#ifdef FW_IMAGE
#include "arch/aarch64/processor.h"
#endif
