#pragma once
// The inertial chip: registers of one byte behind an SPI address, and the frames of its FIFO.

#include <cstdint>

namespace bmi262_registers {

inline constexpr std::uint8_t read_bit = 0x80; ///< of an address on the bus

inline constexpr std::uint8_t manufacturer = 0x00, bosch = 0xe4;
inline constexpr std::uint8_t device = 0x01, bmi262 = 8, bmi282 = 12;
inline constexpr std::uint8_t revision = 0x02;
inline constexpr std::uint8_t interface = 0x11;
inline constexpr std::uint8_t pin_mode = 0x14;
inline constexpr std::uint8_t interrupts = 0x15, watermark_interrupt = 4;

inline constexpr std::uint8_t fifo_control = 0x16;
inline constexpr std::uint8_t watermark = 0x3f;   ///< frames
inline constexpr std::uint8_t fifo_enable = 0x40; ///< clearing it empties the FIFO

inline constexpr std::uint8_t power = 0x17;
inline constexpr std::uint8_t rate = 0x07; ///< the period is 1250 microseconds, shifted by this
inline constexpr std::uint8_t accel_only = 0x10, both_sensors = 0x20;
inline constexpr std::uint8_t accel_cycles = 0x40, gyro_cycles = 0x80;

inline constexpr std::uint8_t auxiliary = 0x18, auxiliary_rate = 0x17;
inline constexpr std::uint8_t accel_range = 0x19, gyro_range = 0x1b;
inline constexpr std::uint8_t range = 0x03; ///< each step halves it
inline constexpr std::uint8_t gyro_filter = 0x1a;
inline constexpr std::uint8_t averaging = 0x1c; ///< bits 0 and 1: gyroscope; 4 and 5: accelerometer
inline constexpr std::uint8_t status = 0x1d;
inline constexpr std::uint8_t fifo_data = 0x2d; ///< the address stays here while it is read

struct Frame {
    static constexpr std::uint8_t invalid = 0x7f; ///< the header, when the FIFO was empty
    static constexpr std::uint8_t has_temperature = 1, has_accel = 2, has_gyro = 4; ///< flags
    static constexpr unsigned rate_shift = 4;

    std::uint8_t header, flags;
    std::uint8_t unused[4];
    std::int16_t temperature; ///< in 512ths of a degree above 25 Celsius
    std::int16_t accel[3], gyro[3];
};
static_assert(sizeof(Frame) == 20);

} // namespace bmi262_registers
