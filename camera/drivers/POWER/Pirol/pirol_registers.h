#pragma once
// The registers of the power chip that the cameras' supply uses.
//
// What an output feeds depends on the board. `V` and `I` are the converter's channels that measure
// it, if there are any.
//
//                       V    I   194, 195             196                 other boards
//     lens_supply      153  185  the actuators of all lenses
//     ldo_4             18   19  front, analogue      front               front
//     ldo_9             20   21  wide, converter      wide                wide
//     ldo_10            22   23  wide, digital        wide                tele and infrared
//     ldo_15            24   25  front, digital       front               front
//     ldo_17            26   27  tele, analogue                           tele and infrared
//     ldo_18            28   29  tele, digital        infrared            wide
//     ldo_19            30   31  infrared, analogue   infrared            all cameras
//     ldo_20            32   33  wide or projector    wide or projector   wide
//     ldo_21            34   35  3.3 V of the rear cameras and of the projector
//     ldo_22            36   37  tele, converter                          tele
//     wide_switch                wide                 wide                wide
//     tele_switch                infrared, digital                        tele
//     front_switch                                                        front
//     infrared_switch                                                     infrared
//
// On board 164 the tele camera needs the wide one's switch, too, and the front cameras the tele
// camera's.

#include <cstdint>

namespace pirol_registers {

enum : std::uint16_t {
    // --- regulators: 1 is on, and 0 off ---
    lens_supply = 0x302,
    ldo_4 = 0x303,
    ldo_9 = 0x304,
    ldo_10 = 0x305,
    ldo_15 = 0x306,
    ldo_17 = 0x307,
    ldo_18 = 0x308,
    ldo_19 = 0x309,
    ldo_20 = 0x30A,
    ldo_21 = 0x30B,
    ldo_22 = 0x30C,
    // It isn't known what these feed.
    regulator_30d = 0x30D, ///< channel 10
    regulator_30e = 0x30E, ///< channel 240; off whenever no rear camera is on
    regulator_311 = 0x311,
    regulator_314 = 0x314,

    // --- switches: 0x81 is on, and 0x80 off ---
    flash_enable = 0x900, ///< of the rear cameras' flash chips
    wide_switch = 0x902,
    tele_switch = 0x904,
    front_switch = 0x906,
    infrared_switch = 0x908,
    projector_enable = 0x90A,
    io_supply = 0x910, ///< 1.8 V
    switch_912 = 0x912,
    brell_status = 0x914, ///< from the projector's thermometer to its lasers
    switch_916 = 0x916,   ///< it gets 0x41 with the tele camera
    tuskin_status = 0x91C,

    // --- codes of the regulators' voltages ---
    lens_voltage = 0x1901,
    ldo_4_voltage = 0x2100,
    ldo_9_voltage = 0x2200,
    ldo_10_voltage = 0x2300,
    ldo_15_voltage = 0x2500,
    ldo_18_voltage = 0x2700,
    ldo_19_voltage = 0x2800,
    ldo_20_voltage = 0x2900,
    ldo_22_voltage = 0x2B00,

    // --- the converter ---
    adc_select = 0x4000,
    adc_result = 0x4001,
    adc_status = 0x415A,

    // --- the chip itself ---
    power_faults = 0x0240,
    identification = 0x0360,
    straps = 0x09C3,
    test_mode = 0x7000, ///< 1 while it is open
    unlock = 0x7001,    ///< four bytes that open it
    // It isn't known what these set.
    setting_928 = 0x0928,
    setting_929 = 0x0929,
    setting_190f = 0x190F,
    setting_1932 = 0x1932,
};

/// The set-up writes a second register of each switch.
constexpr std::uint16_t second_of(std::uint16_t load_switch) { return load_switch + 1; }

} // namespace pirol_registers
