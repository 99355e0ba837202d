#pragma once
// PLACEHOLDER: the certificates, patches and clock settings that these sensors boot from are the
// vendor's. Driver and model agree on these bytes instead.

#include <cstdint>

namespace vd56 {

/// What the built-in lists write to a register.
constexpr std::uint8_t stand_in(unsigned address) {
    return static_cast<std::uint8_t>(address * 151 + (address >> 8) * 29 + 7);
}
/// The first registers of the clock's list; a command follows them.
inline constexpr std::uint16_t g0_clock[] = {0x0303, 0x0308, 0x030A, 0x0301, 0x0302};
inline constexpr std::uint16_t g2_clock[] = {0x0240, 0x0242, 0x0244, 0x0246, 0x0247, 0x0248};

} // namespace vd56
