#pragma once
// The registers of the projector's capacitance sensor. Words lie 32 bytes apart, high byte first.

#include <cstddef>
#include <cstdint>

namespace tuskin_registers {

enum : std::uint16_t {
    thresholds_1 = 0x0080, ///< four numbers of 20 bits, over three words
    thresholds_2 = 0x00A0,
    thresholds_3 = 0x00C0,
    gain_calibration = 0x0880,
    scan_result = 0x1800,
    identification = 0x3FE0,
    otp = 0x4000,
    trigger_1 = 0x8820,
    trigger_2 = 0x8840,
    status = 0x8860,
    arm = 0x8880,
    control_mask = 0x88A0,
    control = 0x88C0,
    scan_status = 0x88E0,
};
inline constexpr std::uint32_t scan = 1, power = 2; ///< of the control
inline constexpr std::size_t otp_chunk = 64;        ///< a page's bytes
inline constexpr std::uint16_t otp_stride = 0x200;

} // namespace tuskin_registers
