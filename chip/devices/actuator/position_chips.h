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
    bool has_loops = false; ///< of its own

    double codes_a_milliampere = 2047.0 / 300;
    static constexpr int full_scale = 1023;
};

namespace actuators {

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
