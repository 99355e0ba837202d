#pragma once
// The IMX303's modes, and which register tables load them.

#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace imx303 {

constexpr imx::Shared shared(std::uint32_t pixClk) { return {0x303, pixClk, 64, 1, 0x01000416}; }

// clang-format off
inline constexpr imx::Shape shapes[] = {
//   size        offset   binned
    {4096, 3072,  0,   0},
    {4032, 3024, 32,  24},
    {4096, 2304,  0, 384},
    {2048, 1152,  0, 384, 1, 1},
    {4032, 3024, 32,  24},
    {2048, 1152,  0, 384, 1, 1},
    {4032, 3024, 32,  24},
    {4032, 3024, 32,  24},
};
inline constexpr auto IMX303_Configs = imx::make_modes(shared(801'600'000), shapes, {
//   fps          line  frame clock
    { 7672,  710, 4416, 6048},
    { 7672,  710, 4416, 6048},
    {15344,  710, 4416, 3024},
    {61363, 1350, 2320, 1440},
    { 7672,  441, 7104, 3760},
    {30689,  710, 4416, 1520, 805'478'400},
    {14336,  710, 4416, 3248},
    { 7672,  710, 4416, 6048},
});
inline constexpr auto IMX303_ES2_Configs = imx::make_modes(shared(1'603'200'000), shapes, {
    { 7672,  748, 8376, 6384},
    { 7672,  748, 8376, 6384},
    {15344,  748, 8376, 3192},
    {61363, 1414, 4432, 1504},
    { 7672,  882, 7104, 7520},
    {30689,  748, 8376, 1592, 1'600'151'040},
    {15104,  748, 8376, 3248},
    { 7672,  748, 8376, 3192},
});
// clang-format on

inline constexpr imx::Readout whole = {0, 4095, 0, 3071}, video = {0, 4095, 384, 2687};
inline constexpr imx::Readout photo = {32, 4063, 24, 3047}, photo_to_edge = {32, 4095, 24, 3047};
inline constexpr imx::Readout es1_readout[] = {whole, photo, video, video, photo, video, photo};
inline constexpr imx::Readout es2_readout[] = {whole,         photo, video,         video,
                                               photo_to_edge, video, photo_to_edge, photo_to_edge};

inline constexpr auto es1 = IMX_MODE_TABLE(IMX303_Configs, es1_readout);
inline constexpr auto es2 = IMX_MODE_TABLE(IMX303_ES2_Configs, es2_readout);

/// On ES1 the last mode is loaded as mode 1.
inline constexpr auto es1_sets = sSensorRegCfgPtrs::alike(es1, 282, 7, 87);
inline constexpr sSensorRegCfgPtrs es2_sets = {&es2, 299, {77, 78, 78, 82, 78, 82, 78, 78}};
inline constexpr std::size_t es1_trailer_count = 78;

inline constexpr std::uint16_t IMX303_ALPDP_Freq[] = {25750, 25790, 26165, 26350,
                                                      26575, 26960, 26830, 25825};

} // namespace imx303
