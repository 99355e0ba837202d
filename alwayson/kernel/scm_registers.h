#pragma once
// A script controller: channels that run lists of bus command words on an I2C or SPI bus, and
// append what they read to a ring in memory. All registers have 32 bits.

#include <cstdint>

namespace scm_registers {

// --- the block ---
inline constexpr std::uint32_t block_control = 0;
inline constexpr std::uint32_t run = 1 << 0; ///< the block clears it when a channel fails
inline constexpr std::uint32_t block_idle = 1 << 4, halt = 1 << 8;
inline constexpr std::uint32_t block_options = 4, notifications = 1 << 13;
inline constexpr std::uint32_t block_configuration = 8;
inline constexpr std::uint32_t error_status = 12; ///< two words; writing ones clears them
inline constexpr std::uint32_t bus_error = 1 << 0, while_reading = 1 << 1;
// Bit 2n of these is set while channel n has its done interrupt on, and a reason for it.
inline constexpr std::uint32_t threshold_status = 20; ///< as many entries as its threshold
inline constexpr std::uint32_t done_status = 24;      ///< without a threshold: any entry
inline constexpr std::uint32_t block_size = 28;

// --- a channel ---
inline constexpr std::uint32_t channel_size = 128;
constexpr std::uint32_t channel(std::uint32_t number) { return 256 + channel_size * number; }

inline constexpr std::uint32_t control = 0;
inline constexpr std::uint32_t enable = 1 << 0; ///< the block clears it when the channel fails
inline constexpr std::uint32_t idle = 1 << 1, on_pin = 1 << 2;
inline constexpr std::uint32_t kick = 1 << 4; ///< reads 1 until the run has begun
inline constexpr std::uint32_t done_interrupt = 1 << 6, error_interrupt = 1 << 8;
inline constexpr std::uint32_t overflow = 1 << 10; ///< a run had to wait for room; a 1 clears it
inline constexpr std::uint32_t wrapped = 1 << 11;  ///< the ring is full
inline constexpr unsigned threshold_shift = 16;
inline constexpr std::uint32_t threshold = 0xff << threshold_shift;

inline constexpr std::uint32_t bus_configuration = 4, bus_divider = 8;
inline constexpr std::uint32_t spi_16_bits = 1 << 15, spi_32_bits = 1 << 16;
inline constexpr std::uint32_t pin_options = 12, pin_high = 1 << 3, threshold_seen = 1 << 5;
inline constexpr std::uint32_t period_options = 16, start_at_once = 1 << 29;
inline constexpr std::uint32_t fault_time = 20; ///< two words
inline constexpr std::uint32_t period = 28, periodic = 1u << 31, period_count = 0x3fffffff;
inline constexpr std::uint32_t commands = 40; ///< two words, like every address
inline constexpr std::uint32_t command_count = 48;
inline constexpr std::uint32_t ring = 52;
inline constexpr std::uint32_t ring_words = 60, restart_ring = 1 << 20;
inline constexpr std::uint32_t write_position = 64, read_position = 72; ///< addresses
inline constexpr std::uint32_t ring_entries = 80;

/// Each entry starts with the time of its run's beginning: 22 high bits, then the low word.
inline constexpr std::uint32_t header_words = 2, time_high_bits = 0x3fffff;

} // namespace scm_registers
