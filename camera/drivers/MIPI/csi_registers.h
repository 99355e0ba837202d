#pragma once
// The registers of a CSI-2 receiver, and of the wrapper around it.

#include <cstdint>

namespace csi_registers {

namespace rx {
enum : std::uint32_t {
    version = 0x00,
    lanes = 0x04, ///< less one
    phy_enable = 0x08,
    phy_release = 0x0C, ///< 0: held in reset
    receiver_release = 0x10,
    phy_state = 0x14,
    errors_1 = 0x20, ///< cleared by reading
    errors_2 = 0x24,
    error_enable_1 = 0x28,
    error_enable_2 = 0x2C,
    test_control = 0x30,
    test_data = 0x34,
};
inline constexpr std::uint32_t test_clear = 1, test_clock = 2, test_enable = 1 << 16;
} // namespace rx

namespace wrap {
enum : std::uint32_t {
    enable = 0x00,
    interrupt_status = 0x0C,
    interrupt_enable = 0x10,
    error_status = 0x1C,
    second_enable = 0x20,
    format = 0x28, ///< bits 0 to 7: the samples' bits, less 8, halved
    size = 0x30,
    filter_1 = 0x3C,
    filter_2 = 0x40,
    filter_3 = 0x44,
};
inline constexpr std::uint32_t reset_request = 1 << 16;
inline constexpr std::uint32_t receiver_error = 1, wrapper_error = 1 << 10;
} // namespace wrap

} // namespace csi_registers
