#pragma once
// The actuators ROHM64303 and ROHM64305 on the bus. The first address takes a register's number and
// two bytes, high byte first; the next one gives what the position sensor measures.

#include <cstdint>

namespace focus::rohm6430x {

inline constexpr std::uint8_t address = 0x0C, sensor_address = address + 1;

enum : std::uint8_t {
    identification = 0x00, ///< 3: ROHM64303; 5 and 9: the ROHM64305's two variants
    revision = 0x01,
    control = 0x02, ///< 0: off; else see below
    drive = 0x03,   ///< a code of 11 bits, with no current in the middle
    bias = 0x04,    ///< of the position sensor
    resonance = 0x06,
    coil_monitor = 0x0A,
    afe_offset = 0x10, ///< of the sensor's amplifier
    afe_offset_c = 0x12,
    parking = 0x3E,
};

enum : std::uint16_t { off = 0, on = 0x0101, on_softened = 0x0301, no_current = 0x0400 };

} // namespace focus::rohm6430x
