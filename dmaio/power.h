#pragma once

#include "kernel/power_state.h"

namespace dmaio {

/// The coprocessor has come up from a sleep that the hardware around it wasn't awake in. In idle
/// sleep that stays on: its interrupts end the sleep, and FIFOs may be full.
constexpr bool has_lost_registers(std::uint32_t previous, std::uint32_t next) {
    return next == KOR_POWER_ON && previous > KOR_POWER_OFF && previous < KOR_POWER_IDLE;
}

} // namespace dmaio
