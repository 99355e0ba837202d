/*
 * Gives each register's offset, followed by masks for bits in it where there are any. A mask fits
 * only the register above it: 1 << 4 is send_break in control, automatic_flow_control in
 * modem_control and receive_flag in status.
 */
#pragma once
// The registers of the serial port, all of 32 bits.

#include <cstdint>

namespace uart_registers {

inline constexpr std::uint32_t line_control = 0x00;
inline constexpr std::uint32_t eight_bits = 3, two_stop_bits = 1 << 2, line_option = 1 << 8;

inline constexpr std::uint32_t control = 0x04;
// A field of two bits: receive_mode covers it, receive_by_processor is one value in it. Clear the
// field before setting a value, or old bits remain.
inline constexpr std::uint32_t receive_mode = 3 << 0, receive_by_processor = 1 << 0;
inline constexpr std::uint32_t transmit_mode = 3 << 2, transmit_by_processor = 1 << 2;
inline constexpr std::uint32_t send_break = 1 << 4, loop_back = 1 << 5, option = 1 << 10;
inline constexpr std::uint32_t timeout_counts = 1 << 7, timeout_interrupt = 1 << 11;
// Adds bits 7 and 9 to the interrupt's own bit 11. all_interrupts covers bits 11 to 14, so
// clearing that leaves these two set.
inline constexpr std::uint32_t timeout_interrupts = timeout_counts | 1 << 9 | timeout_interrupt;
inline constexpr std::uint32_t receive_interrupt = 1 << 12;
inline constexpr std::uint32_t transmit_interrupt = 1 << 13, error_interrupt = 1 << 14;
inline constexpr std::uint32_t all_interrupts = 0xf << 11, dma_option = 1 << 21;

inline constexpr std::uint32_t fifo_control = 0x08;
inline constexpr std::uint32_t use_fifos = 1 << 0;
inline constexpr std::uint32_t reset_receive_fifo = 1 << 1, reset_transmit_fifo = 1 << 2;
// Both cover whole fields of two bits: 4 and 5 for receiving, 6 and 7 for transmitting.
inline constexpr std::uint32_t receive_trigger = 3 << 4, transmit_trigger = 3 << 6;

inline constexpr std::uint32_t modem_control = 0x0c;
inline constexpr std::uint32_t request_to_send = 1 << 0, automatic_flow_control = 1 << 4;

inline constexpr std::uint32_t status = 0x10;
inline constexpr std::uint32_t data_ready = 1 << 0, holding_register_empty = 1 << 1;
inline constexpr std::uint32_t transmitter_empty = 1 << 2;
// Flags stay until they are written back.
inline constexpr std::uint32_t timeout_flag = 1 << 3, receive_flag = 1 << 4;
inline constexpr std::uint32_t transmit_flag = 1 << 5, error_flag = 1 << 6;

inline constexpr std::uint32_t error_status = 0x14;
inline constexpr std::uint32_t break_received = 1 << 3;

inline constexpr std::uint32_t fifo_status = 0x18;
// A plain count, neither an offset nor a mask.
inline constexpr std::uint32_t fifo_size = 16;
inline constexpr std::uint32_t receive_fifo_full = 1 << 8, transmit_fifo_full = 1 << 9;

inline constexpr std::uint32_t modem_status = 0x1c;
inline constexpr std::uint32_t transmit_data = 0x20;
inline constexpr std::uint32_t receive_data = 0x24;
inline constexpr std::uint32_t baud_divisor = 0x28;
inline constexpr std::uint32_t adjustment_0 = 0x34, adjustment_1 = 0x38;
inline constexpr std::uint32_t version = 0x3c;

} // namespace uart_registers
