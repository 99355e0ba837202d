#pragma once
// The command word that every I2C path of the hub speaks, and the plain controller that takes such
// words through a FIFO.

#include <cstdint>

namespace i2c_word {
inline constexpr std::uint32_t byte = 0xff;    ///< to send, or how many to read
inline constexpr std::uint32_t start = 1 << 8; ///< the byte is an address
inline constexpr std::uint32_t stop = 1 << 9;
inline constexpr std::uint32_t read = 1 << 10;
inline constexpr std::uint32_t forbidden = 0xff000000;
inline constexpr std::uint32_t for_reading = 1; ///< in an address byte
} // namespace i2c_word

namespace i2c_registers {

inline constexpr std::uint32_t command_fifo = 0x00, receive_fifo = 0x04;
inline constexpr std::uint32_t levels = 0x08; ///< bits 0 to 7: commands; 8 to 15: bytes received

inline constexpr std::uint32_t status = 0x14, interrupt_enable = 0x18;
inline constexpr std::uint32_t commands_taken = 1 << 16, bytes_arrived = 1 << 20;
inline constexpr std::uint32_t no_acknowledge = 1 << 21, jammed = 7 << 24;
inline constexpr std::uint32_t ended = 1 << 27, in_progress = 1 << 28;
inline constexpr std::uint32_t errors = 0x7a00040;

inline constexpr std::uint32_t control = 0x1c; ///< bits 0 to 7: the clock's divider
inline constexpr std::uint32_t reset_fifos = 3 << 9, start_up = 0x700;

/// The first of five; its two low bytes are the FIFOs' thresholds.
inline constexpr std::uint32_t configuration = 0x2c;
inline constexpr std::uint32_t size = 0x40;

} // namespace i2c_registers
