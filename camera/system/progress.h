#pragma once
// How far the board has come on its way back from sleep. If it hangs there, the host finds the last
// of these codes in a scratch register.

#include "pellum/link/CEnvironment.h"

namespace camera::progress {

inline constexpr std::uint32_t spmi_gpios_reset = 0x5A060200;
inline constexpr std::uint32_t bridged_bus_reset = 0x5A060200; ///< plus the bus's number
inline constexpr std::uint32_t first_gpios_reset = 0x5A060280;
/// By bank, plus the section.
inline constexpr std::uint32_t loading_section[] = {0x5A060300, 0x5A060380};

inline void report(std::uint32_t code) {
    constexpr std::size_t scratch_register = 6;
    CEnvironment::LogToGPR(code, scratch_register);
}

} // namespace camera::progress
