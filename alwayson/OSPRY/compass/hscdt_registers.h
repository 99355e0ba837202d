#pragma once
// The two ALPS magnetometers, for their drivers and their models.

#include <array>
#include <cstdint>

namespace hscdt_registers {

inline constexpr std::uint8_t read_bit = 0x80;
/// How much each axis sees of the two others, row by row.
using CrossAxisBytes = std::array<std::int8_t, 6>;
inline constexpr float cross_axis_unit = 0.0005f;
inline constexpr float fine_sensitivity = 0.075f, coarse_sensitivity = 0.15f; ///< microtesla

namespace d602 {
inline constexpr std::uint8_t maker = 0x00, device = 0x01, revision = 0x02;
inline constexpr std::uint8_t pin_mode = 0x14, interrupts = 0x15, fifo_control = 0x16, mode = 0x17;
inline constexpr std::uint8_t fifo_data = 0x27, cross_axis = 0x6f;

inline constexpr std::uint8_t maker_id = 0xdd, device_id = 0x40;
inline constexpr std::uint8_t watermark = 0x3f, fifo_enable = 0x40, fifo_flush = 0x80;
inline constexpr std::uint8_t rate = 0x03, low_noise = 0x04, low_power = 0x08; ///< of `mode`

constexpr bool is_fine(std::uint8_t of_revision) {
    return of_revision == 0 || of_revision == 8 || of_revision == 18 || of_revision == 26 ||
           of_revision == 0x42 || of_revision == 0x4a;
}

struct Packet {
    static constexpr std::uint8_t invalid = 0x7f; ///< the status
    static constexpr std::uint8_t has_temperature = 1, has_field = 2, rate_shift = 4; ///< flags
    static constexpr std::uint32_t filler = 0xaaaaffff;

    std::uint8_t status, flags;
    std::uint16_t unused;
    std::uint32_t reserved;
    std::int16_t temperature; ///< 32 counts a degree
    std::array<std::int16_t, 3> field;
};
static_assert(sizeof(Packet) == 16);
} // namespace d602

namespace d601 {
inline constexpr std::uint8_t device = 0x00, data = 0x04, mode = 0x13, control = 0x14;
inline constexpr std::uint8_t cross_axis = 0x1a;

inline constexpr std::uint8_t device_id = 0x49;
inline constexpr std::uint8_t state = 0x03, measuring = 0x02, rate = 0x0c; ///< of `mode`

struct Sample {
    std::array<std::int16_t, 3> field;
    std::int16_t temperature; ///< 16 counts a degree
};
} // namespace d601

} // namespace hscdt_registers
