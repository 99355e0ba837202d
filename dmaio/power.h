#pragma once

#include "kernel/power/power_state.h"

namespace dmaio {

/// After a change from this state registers have their reset values. In idle sleep the hardware
/// around the core stays on: its interrupts end the sleep, and FIFOs may be full.
constexpr bool has_lost_registers(std::uint32_t previous) {
    return previous > KOR_POWER_OFF && previous < KOR_POWER_IDLE;
}

} // namespace dmaio
