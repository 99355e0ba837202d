#pragma once
// The actuators AD5843 and AD5844 on the bus. A chip answers at three addresses: the first takes a
// register's number and two bytes, high byte first; the second, the stream's, takes and gives bytes
// without a number; the third isn't used.

#include <cstdint>

namespace focus::ad584x {

inline constexpr std::uint8_t usual_address = 0x3C, other_address = 0x1C;

/// The registers that all chips have at the same place.
enum : std::uint8_t {
    identification = 0x00, ///< its low byte names the chip
    revision = 0x01,       ///< 0: a sample that nobody supports
    control = 0x02,        ///< supplies of the sensors; 0x0800 resets the chip
    start = 0x03,
    ois_x = 0x04, ///< a code in bits 0 to 10, the drives' mode in bits 11 and 12
    ois_y = 0x05,
    focus_drive = 0x06, ///< like ois_x
};

struct Registers {
    std::uint8_t identity;
    std::uint8_t afe_offset, ois_bias, aps_current, afe_gain;
    /// How the coil's steps are softened: a period in bits 0 to 7, a mode in bits 8 and 9.
    std::uint8_t ringing;
    std::uint16_t ois_supply, aps_supply; ///< bits of `control`
    bool softens_by_step = true;          ///< the length of a step chooses the mode
    /// The focus coil's resistance, if the chip measures it, in so many ohms a count.
    std::uint8_t coil_monitor = 0;
    float ohms_a_count = 0;
};

/// It answers 2 or 3, and only at the other address. Of the first revision, `afe_offset` and the
/// Hall sensors' trims have changed places.
inline constexpr Registers ad5842 = {.identity = 0x03,
                                     .afe_offset = 0x08,
                                     .ois_bias = 0x0A,
                                     .aps_current = 0x09,
                                     .afe_gain = 0x0E,
                                     .ringing = 0x0F,
                                     .ois_supply = 0x00A0,
                                     .aps_supply = 0x0110,
                                     .softens_by_step = false,
                                     .coil_monitor = 0x1D,
                                     .ohms_a_count = 2000 / 4095.0f / 14.389051f};
inline constexpr Registers ad5843 = {.identity = 0x04,
                                     .afe_offset = 0x08,
                                     .ois_bias = 0x09,
                                     .aps_current = 0x0A,
                                     .afe_gain = 0x0E,
                                     .ringing = 0x0F,
                                     .ois_supply = 0x00A0,
                                     .aps_supply = 0x0110};
inline constexpr Registers ad5844 = {.identity = 0x05,
                                     .afe_offset = 0x0B,
                                     .ois_bias = 0x0C,
                                     .aps_current = 0x0D,
                                     .afe_gain = 0x11,
                                     .ringing = 0x12,
                                     .ois_supply = 0x0090,
                                     .aps_supply = 0x0120};

/// The loops that the AD5844 closes by itself.
namespace loops {

enum : std::uint8_t {
    focus_target = 0x09,
    prepare = 0x1B,
    ois_words = 0x1C, ///< twelve
    x_gain = 0x28,    ///< a gain and a high pass, in three registers
    x_notches = 0x2B, ///< two, of five registers each
    y_gain = 0x35,
    y_notches = 0x38,
    sensor_scale = 0x42, ///< 20 bits, in two registers
    self_interaction = 0x44,
    x_interaction = 0x45,
    y_interaction = 0x46,
    focus_gain = 0x47,
    focus_notches = 0x4A,
    ois_mode = 0x54,
    focus_mode = 0x55,
    switches = 0x56, ///< bit 0: the stabiliser's loop is open; bit 1: the focus loop; bit 15: swap
    status = 0xFF,   ///< bit 6: shut down by heat
};

} // namespace loops

} // namespace focus::ad584x
