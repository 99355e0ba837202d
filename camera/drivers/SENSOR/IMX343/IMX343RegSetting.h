#pragma once
// The IMX343's modes, and which register tables load them.

#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace imx343 {

inline constexpr std::uint32_t fast_clock = 801'600'000, slow_clock = 792'000'000;

constexpr imx::Shared shared(std::uint16_t sensorId, std::uint32_t pixClk) {
    return {sensorId, pixClk, 16, 2, 0x0100041E};
}

// clang-format off
/// The last is only its relatives': both exposures of the whole array, one below the other.
inline constexpr imx::Shape shapes[] = {
//   size        offset   binned
    {4224, 3024,  0,   0},
    {4032, 3024, 96,   0},
    {4224, 2376,  0, 324},
    {2112, 1188,  0, 322, 1, 1},
    {4224, 2376,  0, 324},
    {4224, 2376,  0, 324},
    {4032, 3024, 96,   0},
    {4224, 2376,  0, 324},
    {2112, 1512,  0,   0, 1, 1},
    {4224, 6048,  0,   0},
};
inline constexpr imx::Readout readout[] = {
//   columns   rows       crop
    { 0, 4223,   0, 3023},
    {96, 4127,   0, 3023},
    { 0, 4223, 324, 2699},
    { 0, 4223, 320, 2703, 0, 2},
    { 0, 4223, 320, 2703, 0, 4},
    { 0, 4223, 320, 2703, 0, 4},
    {96, 4127,   0, 3023},
    { 0, 4223, 320, 2703, 0, 4},
    { 0, 4223,   0, 3023},
    { 0, 4223,   0, 3023},
};

inline constexpr auto IMX343_Configs = imx::make_modes(shared(0x343, fast_clock), shapes, {
//   fps           line  frame
    {0x3BF0,  768, 4192, 3184},
    {0x3BF0,  768, 4192, 3184},
    {0x3BF0,  768, 4192, 3184},
    {0xEFC2, 1536, 2216, 1504},
    {0x77E1, 1280, 2592, 2576},
    {0x77E1, 1280, 2496, 2676},
    {0x1DF8,  768, 4128, 6472},
    {0x3BF0, 1280, 2496, 5352},
    {0x3BF0, 1536, 2216, 5956},
});
inline constexpr auto IMX343_ES2_Configs = imx::make_modes(shared(0x343, fast_clock), shapes, {
    {0x3C02,  768, 4128, 3236},
    {0x3C02,  768, 4128, 3236},
    {0x3C02,  768, 4128, 3236},
    {0xEFE1, 1536, 2216, 1508},
    {0x780F, 1280, 2592, 2576},
    {0x7805, 1280, 2496, 2676},
    {0x1E02,  768, 4128, 6472},
    {0x3C0F, 1280, 2496, 5352},
    {0x3C02, 1536, 2216, 6028},
});
inline constexpr auto IMX343_ES2_198_Configs = imx::make_modes(shared(0x343, slow_clock), shapes, {
    {0x3BFD,  768, 4128, 3198},
    {0x3BFD,  768, 4128, 3198},
    {0x3BFD,  768, 4128, 3198},
    {0xF030, 1536, 2216, 1488},
    {0x781C, 1280, 2592, 2544},
    {0x7805, 1280, 2496, 2644},
    {0x1DFD,  768, 4128, 6396},
    {0x3C02, 1280, 2496, 5288},
    {0x3C02, 1536, 2216, 5956},
});
// clang-format on

inline constexpr std::size_t SENSORIMX343_MAX = IMX343_Configs.size();
inline constexpr auto IMX343_Readout_Position = std::span(readout).first(SENSORIMX343_MAX);
inline constexpr auto es1 = IMX_MODE_TABLE(IMX343_Configs, IMX343_Readout_Position);
inline constexpr auto es2 = IMX_MODE_TABLE(IMX343_ES2_Configs, IMX343_Readout_Position);
inline constexpr auto es2_198 = IMX_MODE_TABLE(IMX343_ES2_198_Configs, IMX343_Readout_Position);

inline constexpr std::uint16_t IMX343_ALPDP_Freq[] = {31080, 30500, 30020, 29950};

/// The register tables of one module project, by pixel-clock configuration where there are two.
struct Tables {
    const char* title;
    sSensorRegCfgPtrs sets;
    std::uint32_t version;
    std::uint32_t patchedVersion = 0; ///< with the late patch
    std::uint8_t patchCount = 0;
};

// PLACEHOLDER: the lengths of the mode tables and the versions of ES2 are the IMX353's.
constexpr Tables for_es1(const char* title) {
    return {title, sSensorRegCfgPtrs::alike(es1, 556, SENSORIMX343_MAX, 105), 0x00'09'09};
}
constexpr std::array<Tables, 2> for_es2(const char* title, std::uint8_t patchCount) {
    const auto sets = [](const imx::ModeTable& table) {
        return sSensorRegCfgPtrs::alike(table, 403, SENSORIMX343_MAX, 289);
    };
    return {{{title, sets(es2_198), 0x02'07'02, 0x03'02'02, patchCount},
             {title, sets(es2), 0x02'07'00, 0x03'02'00, patchCount}}};
}
inline constexpr Tables GA = for_es1("GA ES1 Sensor"), GB = for_es1("GB ES1 Sensor");
inline constexpr auto GAE = for_es2("GAE ES2 Sensor", 15), GAF = for_es2("GAF ES2 Sensor", 15);
inline constexpr auto GB_ES2 = for_es2("GB ES2 Sensor", 16);

/// The analogue trims that follow a mode's table: 15 pairs, and up to two switches.
/// PLACEHOLDER: the trims' values are the module supplier's; these are zeros.
inline imx::RegisterList late_patch(std::size_t count) {
    constexpr std::uint16_t trims[] = {0x4905, 0x448A, 0x48CB, 0x448E, 0x4915,
                                       0x44A2, 0x48DB, 0x44A6, 0x4925, 0x492D,
                                       0x44BA, 0x44C6, 0x48EB, 0x44BE, 0x44CA};
    imx::RegisterList list(count);
    for (const std::uint16_t trim : trims)
        list.add({{trim, 0}});
    if (count > std::size(trims) + 1) list.add({{0xD944, 0x01}});
    if (count > std::size(trims)) list.add({{0xD945, 0x0E}});
    return list;
}

} // namespace imx343
