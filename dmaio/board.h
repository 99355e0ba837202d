#pragma once
// The hardware that the DMA-I/O firmware drives: where its blocks lie, their registers and
// interrupt lines. Firmware and models read the same description.
//
// A shim couples one channel direction of a peripheral to a FIFO. Shims live in five blocks and are
// numbered through all of them, for each direction by itself.

#include <array>
#include <cstddef>
#include <cstdint>

namespace dmaio {

struct RegisterWindow {
    std::uint64_t address;
    std::uint32_t size;
};

inline constexpr RegisterWindow shim_control{0x238000000, 0x1000};
inline constexpr RegisterWindow shim_fabric{0x238004000, 0x4000}; ///< mapped, otherwise left alone
/// Known only to the host, which tells the firmware.
inline constexpr RegisterWindow power_manager{0x23b700000, 0x88000};

inline constexpr std::uint32_t shim_count = 49; ///< of each direction

struct ShimBlock {
    char name;
    RegisterWindow window; ///< D and E: known only to the host, like the power manager
    std::uint8_t first_shim;
    std::uint8_t shims;
    std::uint32_t interrupts; ///< offset of its interrupt registers
    std::uint8_t error_line, timeout_line, service_line;
};
inline constexpr std::array<ShimBlock, 5> shim_blocks{{
    {'A', {0x238100000, 0x100000}, 0, 5, 0xfd100, 1, 2, 3},
    {'B', {0x238200000, 0x100000}, 5, 9, 0xfd100, 13, 14, 15},
    {'C', {0x238300000, 0x100000}, 14, 14, 0xfd100, 21, 22, 23},
    {'D', {0x238400000, 0x100000}, 28, 13, 0xfd200, 56, 57, 58},
    {'E', {0x238500000, 0x100000}, 41, 8, 0xfd200, 53, 54, 55},
}};

inline constexpr std::size_t built_in_blocks = 3; ///< the first ones: A to C

/// Offsets in the window of a block. Every shim has a page for its registers and its data.
namespace shim_window {
inline constexpr std::uint32_t size = 0x4000;
inline constexpr std::uint32_t to_device = 0x1000, from_device = 0x1800; ///< registers
/// Bytes go through a FIFO in the order in which they are written or read, in units of 1 to 8, at
/// whatever offset of its data window.
inline constexpr std::uint32_t to_device_data = 0x2000, from_device_data = 0x3000;
} // namespace shim_window

/// 32 bits each, counted from the shim's registers of one direction.
namespace shim_register {
inline constexpr std::uint32_t target_low = 0, target_high = 4;
inline constexpr std::uint32_t fifo = 8;       ///< size in words << 16 | first word
inline constexpr std::uint32_t threshold = 12; ///< the level that asks for service
inline constexpr std::uint32_t run = 16;       ///< 0 stops and empties the FIFO
inline constexpr std::uint32_t interrupt_enable = 20;
inline constexpr std::uint32_t status = 28;
inline constexpr std::uint32_t level = 0x7fff; ///< of the status: bytes that may be moved now
} // namespace shim_register

/// The shims of a block share this much FIFO memory in each direction.
inline constexpr std::uint32_t fifo_memory = 0x4000;

/// A pair of registers has one bit for each shim of the block: those to the device, then, four
/// bytes on, those from it.
inline constexpr std::uint32_t from_device_pair = 4;

/// Pairs, counted from the block's interrupt registers.
namespace shim_interrupt {
inline constexpr std::uint32_t service_masks = 0x00; ///< a one keeps a shim quiet
inline constexpr std::uint32_t mask_service = 0x08, unmask_service = 0x10; ///< written with ones
inline constexpr std::uint32_t service_pending = 0x18;
inline constexpr std::uint32_t error_masks = 0x40, errors = 0x58;
inline constexpr std::uint32_t clear_timeouts = 0x80, timeouts = 0x98;
/// Blocks A to C have all this a second time, so far behind, for another processor.
inline constexpr std::uint32_t second_set = 0x100;
} // namespace shim_interrupt
/// Errors before the masks, counted from the window of the block: a pair.
inline constexpr std::uint32_t raw_errors = 0xfd008;

/// Block E also tells which access of the bus has failed.
namespace bus_error {
inline constexpr std::uint32_t status = 0xfc004;
inline constexpr std::uint32_t write_address = 0xfc008, write_id = 0xfc00c;
inline constexpr std::uint32_t read_address = 0xfc010, read_id = 0xfc014;
} // namespace bus_error

/// Registers of the power manager that a crash report shows.
inline constexpr std::array<std::uint32_t, 5> power_registers{0x84068, 0x840b8, 0x840c0, 0x840c8,
                                                              0x840d0};

} // namespace dmaio
