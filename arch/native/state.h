#pragma once
// What the native port's own sources share. Nobody else needs this.

#include "arch/native/control.h"
#include "arch/native/processor.h"

namespace arch::native {

// Each register or counter access takes 0.25 us, near enough to a real bus; a polling loop sees
// time pass in microseconds.
inline constexpr std::uint64_t access_ticks = 6;
inline constexpr std::uint64_t relax_ticks = 24;

/// Moves the clock on by what the running code has just done. Timers may change their outputs, and
/// the host may get its turn.
void spend(std::uint64_t ticks);
/// Takes every interrupt that is pending and not masked.
void take_interrupts();

Surroundings* surroundings();

bool is_firmware_running();

/// An access that nothing answers. Memory faults of the firmware reach enter_fault() by themselves
/// once catch_faults() was called.
[[noreturn]] void bus_fault(std::uintptr_t address, bool write);
[[noreturn]] void enter_fault(const Fault& fault);
bool fault_is_wanted();
void catch_faults();

} // namespace arch::native
