#pragma once
// The registers of the dot projector's chip that its driver uses.

#include <cstdint>

namespace fenwa_registers {

enum : std::uint8_t {
    identity = 0x00,
    chip_thermometer = 0x03,
    state = 0x07,
    pulse_count = 0x08, ///< above two bits
    throttle_1 = 0x0A,
    throttle_2 = 0x0C,
    module_thermometer = 0x0E,
    cc_state = 0x1C, ///< of the block that keeps the currents constant
    cc_detail = 0x1E,
    otp_access = 0x24, ///< also its page
    cleared_at_reset = 0x29,
    arm = 0x2E,
    wake = 0x31,
    latch = 0x46,
    followers = 0x48, ///< 0x20: S0, 0x10: S1
    selection = 0x49,
    selection_c = 0x4A,
    currents = 0x4B, ///< of A0, B0 and B1
    repeats = 0x54,
    test = 0x55,
    delay = 0x57, ///< 20 bits, the low byte first
    idle_voltage = 0x5F,
    interval = 0x61, ///< like the delay
    masks = 0x85,
    otp_window = 0xB0,
    test_mode = 0xBC,
    trim_access = 0xBF,
    follower_currents = 0xE0,
    trim_start = 0xE4,
    cc_status = 0xF0,
};
inline constexpr std::uint8_t faults[] = {0x7C, 0x7E, 0x80, 0x82, 0x84};
inline constexpr std::uint8_t wake_up = 0x10, latch_next = 4, test_ends = 0x1F;

} // namespace fenwa_registers
