#pragma once
// The chips that drive a lens, as the bus sees them. Mechanics and optics are placeholders.

#include <cstdint>

namespace chip {

struct ActuatorChip {
    struct Words {
        std::uint16_t first = 1, last = 0;
        constexpr bool has(unsigned word) const { return word >= first && word <= last; }
    };
    static constexpr int no_register = -1;
    static constexpr double milliamperes_a_code = 100.0 / 1023;

    std::uint8_t bus_address = 0x0C;
    std::uint16_t identity = 0; ///< the two bytes from register 0 on
    /// Where a command word goes, which words carry a code of ten bits and where, and which switch
    /// the current off. All other writes are settings.
    int code_register = no_register;
    Words codes = {0, 0x3FF};
    unsigned shift = 0;
    Words off = {};
    bool by_charge = false; ///< it has no code: a train of pulses moves it

    /// The codes that focus a level camera on infinity, and on the nearest that is promised.
    std::uint16_t infinity_code = 96, macro_code = 496;
    double micrometres_a_milliampere = 5.44;
};

namespace actuators {

inline constexpr ActuatorChip ad5820 = {.codes = {0, 0x3FFF}, .shift = 4, .off = {0x8000, 0xFFFF}};
inline constexpr ActuatorChip dw9712 = ad5820, dw9717a = ad5820;
inline constexpr ActuatorChip ad5823 = {.code_register = 0x04, .codes = {0, 0x7FF}};
inline constexpr ActuatorChip dw9718 = {.code_register = 0x02};
inline constexpr ActuatorChip rohm64241 = {.codes = {0xC000, 0xC7FF}, .off = {0, 0x7FFF}};
inline constexpr ActuatorChip rohm64290 = rohm64241;
inline constexpr ActuatorChip rohm64742 = {.codes = {0xC000, 0xCBFF}, .off = {0, 0x7FFF}};
/// The identity's second byte is the revision.
inline constexpr ActuatorChip ad5816 = {.bus_address = 0x0E,
                                        .identity = 0x2406,
                                        .code_register = 0x03,
                                        .infinity_code = 133,
                                        .macro_code = 400};
inline constexpr ActuatorChip sx8750 = {.identity = 0x0140,
                                        .code_register = 0x00,
                                        .infinity_code = 320,
                                        .macro_code = 620,
                                        .micrometres_a_milliampere = 4.4};
inline constexpr ActuatorChip stamfi = {.bus_address = 0x70,
                                        .identity = 0x0800,
                                        .by_charge = true,
                                        .infinity_code = 320,
                                        .macro_code = 620};

} // namespace actuators

} // namespace chip
