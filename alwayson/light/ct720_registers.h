#pragma once
// The light sensor CT720. Numbers in several registers have their low byte first.

#include <cstdint>

namespace ct720 {

enum Register : std::uint8_t {
    enable = 0x80,
    integration = 0x81, ///< 256 less its cycles
    wait = 0x8e,
    gain = 0x8f,
    identity = 0x92,
    status = 0x93, ///< the four counts follow
    zero_offsets = 0xa0,
    clear_interrupt = 0xb0,
    identifier = 0xe3,
};

inline constexpr std::uint8_t identity_bits = 0xfc, identity_value = 0xe8;
inline constexpr std::uint8_t running = 0x13, saturation_interrupt = 0x20; ///< of `enable`
inline constexpr std::uint8_t valid = 1 << 1, saturated = 1 << 2;          ///< of the status
inline constexpr std::uint8_t both_interrupts = 3;

inline constexpr std::uint32_t cycle_time = 2780; ///< microseconds
/// The count at which a channel saturates.
constexpr std::uint32_t full_scale(std::uint32_t cycles) {
    return cycles < 64 ? cycles * 1024 : 0xffff;
}

} // namespace ct720
