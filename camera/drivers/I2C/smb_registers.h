#pragma once
// The registers of an on-chip I2C master.

#include <cstdint>

namespace smb {

enum : std::uintptr_t {
    transmit = 0x00,
    receive = 0x04,
    fifo_status = 0x08, ///< transfers pending in bits 0-7, above them the words to transmit
    XFSTA = 0x0C,
    pin_sample = 0x10,
    SMSTA = 0x14,
    interrupt_mask = 0x18,
    control = 0x1C,
    timing_2 = 0x2C,
    timing_1 = 0x30,
    timing_3 = 0x34,
    timing_4 = 0x3C,
};

// With a byte to transmit; after `read` it is the count.
inline constexpr std::uint32_t start = 0x100, stop = 0x200, read = 0x400;
inline constexpr std::uint32_t transmit_capacity = 120;
inline constexpr std::uint32_t receive_empty = 0x100;

inline constexpr std::uint32_t SDA = 1 << 3, SCL = 1 << 4, MTF = 1 << 17, MRNE = 1 << 19,
                               NACK = 1 << 21, MTO = 1 << 23, JAM = 1 << 24, XEN = 1 << 27;
inline constexpr std::uint32_t errors = MTF | NACK | MTO;
inline constexpr std::uint32_t jam_status = 0x17FEFEE7;
inline constexpr std::uint32_t transferring = 7u << 28; ///< of XFSTA

inline constexpr std::uint32_t divider_field = 0xFF, flush = 0x700, enable = 0x800;

} // namespace smb
