#pragma once
// The IMX356's modes, and which register tables load them.

#include "camera/drivers/SENSOR/IMX343/IMX343RegSetting.h"

namespace imx356 {

inline constexpr std::size_t SENSORIMX356_MAX = 10;

inline constexpr auto shapes = [] {
    auto all = std::to_array(imx343::shapes);
    all[3].yOffset = 324;
    all[7] = {4224, 4768, 0, 320};
    return all;
}();

// clang-format off
inline constexpr imx::Readout IMX356_Readout_Position[] = {
//   columns   rows       crop  alignment
    { 0, 4223,   0, 3023, 0, 0,  4},
    {96, 4127,   0, 3023, 0, 0,  4},
    { 0, 4223, 324, 2699, 0, 0,  4},
    { 0, 4223, 320, 2703, 0, 2, 16},
    { 0, 4223, 320, 2703, 0, 4, 16},
    { 0, 4223, 320, 2703, 0, 4, 16},
    {96, 4127,   0, 3023, 0, 0, 16},
    { 0, 4223, 320, 2703, 0, 0, 16},
    { 0, 4223,   0, 3023, 0, 0,  4},
    { 0, 4223,   0, 3023, 0, 0, 16},
};
inline constexpr auto IMX356_Configs = imx::make_modes(imx343::shared(0x356, imx343::fast_clock), shapes, {
//   fps            line  frame
    {0x3C02, 0x0BE, 4128, 3236},
    {0x3C02, 0x0BE, 4128, 3236},
    {0x3C02, 0x0BE, 4128, 3236},
    {0xEFE1, 0x162, 2216, 1508},
    {0x780F, 0x12F, 2592, 2576},
    {0x7805, 0x13A, 2496, 2676},
    {0x1E02, 0x0BE, 4128, 6472},
    {0x3C0F, 0x13A, 2496, 5352},
    {0x3C02, 0x162, 2216, 5956},
    {0x1DFD, 0x0BE, 4128, 6472},
});
inline constexpr auto IMX356_198_Configs = imx::make_modes(imx343::shared(0x356, imx343::slow_clock), shapes, {
    {0x3C02, 0x0BC, 4128, 3198},
    {0x3C02, 0x0BC, 4128, 3198},
    {0x3C02, 0x0BC, 4128, 3198},
    {0xEFE1, 0x15E, 2216, 1488},
    {0x780F, 0x12B, 2592, 2544},
    {0x7805, 0x136, 2496, 2644},
    {0x1E02, 0x0BC, 4128, 6396},
    {0x3C0F, 0x136, 2496, 5288},
    {0x3C02, 0x15E, 2216, 5956},
    {0x1DFD, 0x0BC, 4128, 6396},
});
// clang-format on

/// Pixel clocks that every exposure has beyond its lines.
inline constexpr std::uint16_t fine_integration[] = {724, 724, 724, 366, 0, 0, 724, 0, 366, 724};

// By pixel-clock configuration.
inline constexpr imx::ModeTable modes[] = {
    IMX_MODE_TABLE(IMX356_198_Configs, IMX356_Readout_Position),
    IMX_MODE_TABLE(IMX356_Configs, IMX356_Readout_Position)};
inline constexpr imx343::Tables GCPN[] = {
    {"198 Sensor", sSensorRegCfgPtrs::alike(modes[0], 409, SENSORIMX356_MAX, 281), 0x04'02'07, 0,
     17},
    {"Sensor", sSensorRegCfgPtrs::alike(modes[1], 409, SENSORIMX356_MAX, 281), 0x04'02'06, 0, 17}};

/// The module project's variant, by fab; each has trims of its own.
inline constexpr const char* variants[] = {"GCPN", nullptr, "GCPO", "GCPY"};

} // namespace imx356
