#pragma once
// Ways of the core to sleep, from waiting for the next interrupt to going off.

#include "kernel/status.h"

#include <cstdint>

/// Around every loss of power: tells the platform's devices.
kor_status KOR_platform_hibernate(std::uint32_t power_state);
kor_status KOR_platform_resume(std::uint32_t power_state);

/// Saves the processor's state and returns 1; when the next start resumes it, the same call returns
/// 0. Interrupts are masked around it.
std::uint32_t _kor_arch_hibernate();

/// Waits in a state that the core may lose. Returns 1 when it did.
std::uint32_t wait_for_interrupt_retention();

/// Lets the core's power go, whatever the registers need to come back. Returns after the next
/// start; from KOR_POWER_OFF there is no return. Interrupts are masked.
void _kor_sleep_without_power(std::uint32_t power_state, bool tell_host);
/// Sleeps as deeply as the next interrupt allows. Interrupts are masked, and stay pending.
void _kor_sleep_until_interrupt(std::uint32_t power_state);

/// Waits for the end.
[[noreturn]] void _kor_arch_dead_loop();
/// The same after telling the host that the core may be switched off.
[[noreturn]] void _kor_arch_power_off_loop();
