#pragma once
// The power manager, for the power-control service and for its model. The host tells where it is.

#include <cstdint>

namespace power_manager {

inline constexpr unsigned domain_count = 7; ///< those that can be switched
inline constexpr unsigned back_end = 5, depth = 6;

/// A domain's one register takes requests and shows its state.
constexpr std::uintptr_t control(unsigned domain) { return 8 * domain; }
inline constexpr std::uint32_t request_on = 0x3FF, request_off = 0x3F0;
inline constexpr std::uint32_t state_bits = 0xFF, state_on = 0xFF, state_off = 0x00;

/// Enables the depth block's address translation, which forgets this without power.
inline constexpr std::uintptr_t depth_smmu = 0x22BA1E000;

} // namespace power_manager
