#pragma once
// The chips that move a lens along three axes and measure where it is, as the bus sees them.

#include <array>
#include <cstdint>

namespace chip {

struct PositionChip {
    /// What the two parts of one kind answer to. The next address has no registers: it sends all
    /// measurements, and takes both codes of the stabiliser.
    std::array<std::uint8_t, 2> addresses = {0x3C, 0x1C};
    std::uint8_t identity;
    std::uint16_t revision = 0x0003;
    std::uint8_t measurement_bytes;
    /// Which register has the Hall sensors' trims, and which bits of the control register supply
    /// them and the focus sensor.
    std::uint8_t trims;
    std::uint16_t hall_bias, focus_bias;
    bool has_loops = false;             ///< of its own
    std::uint8_t focus_code = 0x06;     ///< register
    std::uint8_t sideways_codes = 0x04; ///< two; the second address writes them, too
    std::uint16_t forget_all = 0x0800;  ///< to the control register

    /// Its thermometer's low nibble and byte in the measurements, and its scale.
    std::uint8_t thermometer = 7;
    double counts_at_zero = 1569, counts_a_degree = 5.72;

    double codes_a_milliampere = 2047.0 / 300;
    int zero_code = 0;         ///< no current
    bool starts_on = false;    ///< whatever its control register says
    bool sends_halves = false; ///< only the focus sensor's two cells, in a word each
    static constexpr int full_scale = 1023;
};

namespace actuators {

/// The oldest ones have no sensor for the focus.
inline constexpr PositionChip ad5840 = {.addresses = {0x0E, 0x0E},
                                        .identity = 0x01,
                                        .revision = 0x0002,
                                        .measurement_bytes = 5,
                                        .trims = 0x09,
                                        .hall_bias = 0x0020,
                                        .focus_bias = 0,
                                        .focus_code = 0x0D,
                                        .sideways_codes = 0x40, // nobody else does
                                        .forget_all = 0x0100,
                                        .thermometer = 3,
                                        .counts_at_zero = 1953.76,
                                        .counts_a_degree = 7.1917,
                                        .codes_a_milliampere = 8.9};
inline constexpr PositionChip ad5841 = {.addresses = {0x0E, 0x0E},
                                        .identity = 0x02,
                                        .revision = 0x0001,
                                        .measurement_bytes = 5,
                                        .trims = 0x07,
                                        .hall_bias = 0x0020,
                                        .focus_bias = 0,
                                        .forget_all = 0x0100,
                                        .thermometer = 3,
                                        .counts_at_zero = 1948,
                                        .counts_a_degree = 7.2,
                                        .codes_a_milliampere = 8.9};
inline constexpr PositionChip ad5842 = {.addresses = {0x1C, 0x1C},
                                        .identity = 0x03,
                                        .measurement_bytes = 6,
                                        .trims = 0x07,
                                        .hall_bias = 0x00A0,
                                        .focus_bias = 0x0110,
                                        .codes_a_milliampere = 8.9};
/// A single coil. Nobody uses the registers that would move the lens sideways.
constexpr PositionChip a_rohm6430x(std::uint8_t identity, double milliamperes) {
    constexpr std::uint8_t unused = 0x70;
    return {.addresses = {0x0C, 0x0C},
            .identity = identity,
            .revision = 0x00B1,
            .measurement_bytes = 6,
            .trims = unused,
            .hall_bias = 0,
            .focus_bias = 0,
            .focus_code = 0x03,
            .sideways_codes = unused,
            .codes_a_milliampere = 2047 / milliamperes,
            .zero_code = 1024,
            .starts_on = identity == 9,
            .sends_halves = true};
}
inline constexpr PositionChip rohm64303 = a_rohm6430x(3, 280);
/// In modules of the first builds, and in the later ones.
inline constexpr PositionChip rohm64305_early = a_rohm6430x(5, 245);
inline constexpr PositionChip rohm64305 = a_rohm6430x(9, 280);
inline constexpr PositionChip ad5843 = {.identity = 0x04,
                                        .measurement_bytes = 6,
                                        .trims = 0x07,
                                        .hall_bias = 0x00A0,
                                        .focus_bias = 0x0110};
inline constexpr PositionChip ad5844 = {.identity = 0x05,
                                        .measurement_bytes = 14,
                                        .trims = 0x0A,
                                        .hall_bias = 0x0090,
                                        .focus_bias = 0x0120,
                                        .has_loops = true};

} // namespace actuators

} // namespace chip
