/*
 * Holds constant tables indexed by mode number: picture shape, timing, rows read and exposure
 * offset, with the register sets for each silicon revision beside them. The rows of these tables
 * belong together, so a mode is added or moved in all of them at once.
 */
#pragma once
// The IMX403's modes, and which register tables load them.

#include "camera/drivers/SENSOR/IMX343/IMX343RegSetting.h"

namespace imx403 {

// clang-format off
inline constexpr imx::Shape shapes[] = {
//   size        offset   binned
    {4224, 3176, 0,   0},
    {4224, 6336, 0,   4},
    {4224, 2376, 0, 400},
    {4224, 3176, 0,   0},
    {2112, 1188, 0, 400, 1, 1},
    {4224, 2376, 0, 400},
    {2112, 1588, 0,   0, 1, 1},
    {4224, 6048, 0,  76},
};
// The fps column counts in 1/256: 0x3BFD is 15,357 / 256, about 60. The clock has to agree:
// 1,020,000,000 / (2,532 x 6,716) is about 60 too, so a new line or frame length needs a new rate.
inline constexpr auto IMX403_Configs =
    imx::make_modes({0x403, 1'020'000'000, 16, 2, 0x0100041E}, shapes, {
//   fps          line  frame
    {0x3BFD, 256, 2532,  6716},
    {0x1DF8, 256, 2532, 13428},
    {0x3BFD, 256, 2532,  6716},
    {0x1DFD, 512, 5936,  5728},
    {0xEFFD, 256, 2476,  1716},
    {0x77FD, 256, 2532,  3358},
    {0x3BFD, 256, 2476,  6868},
    {0x1DF8, 256, 2532, 13428},
});
// Last rows are included, and the crop is taken from both ends. Mode 7 reads 64 to 3111, which is
// 3,048 rows; less 12 at each end that is 3,024, half of its shape's 6,048 for two exposures, and
// 64 + 12 is its offset of 76.
inline constexpr imx::Readout IMX403_Readout_Position[] = {
//   columns  rows       crop   alignment
    {0, 4223,   0, 3175, 0,  0, 16, 8},
    {0, 4223,   0, 3175, 0,  4, 16, 8},
    {0, 4223, 400, 2775, 0,  0, 16, 8},
    {0, 4223,   0, 3175, 0,  0, 16, 8},
    {0, 4223, 400, 2775, 0,  0, 16, 8},
    {0, 4223, 400, 2775, 0,  0, 16, 8},
    {0, 4223,   0, 3175, 0,  0, 16, 8},
    {0, 4223,  64, 3111, 0, 12, 16, 8},
};
// clang-format on

inline constexpr auto modes = IMX_MODE_TABLE(IMX403_Configs, IMX403_Readout_Position);
// Follows the table by itself, but the register sets below repeat the 8 by hand.
inline constexpr std::size_t SENSORIMX403_MAX = IMX403_Configs.size();

/// By mode, in pixel clocks.
inline constexpr std::uint32_t fine_integration[] = {6496, 6496, 6496, 0, 6456, 6496, 6456};

/// The link's rates, by agile array.
inline constexpr std::uint16_t IMX403_ALPDP_Freq[] = {37550, 37820, 38200, 38500, 39130, 39240};
// Seven rates against six in the first array, so an index valid here may be out of range there.
inline constexpr std::uint16_t IMX403_ALPDP_Freq2[] = {20730, 20890, 20180, 20380,
                                                       20630, 20920, 19910};

using imx343::Tables;
inline constexpr Tables ES1 = {"IMX403 Sensor", sSensorRegCfgPtrs::alike(modes, 475, 8, 49),
                               0x03'03'00};
inline constexpr Tables ES2_Mv2 = {"IMX403 ES2 Mv2 Sensor",
                                   sSensorRegCfgPtrs::alike(modes, 240, 8, 44), 0x10'00'00};
inline constexpr Tables ES2_Mv3 = {"IMX403 ES2 Mv3 Sensor",
                                   sSensorRegCfgPtrs::alike(modes, 231, 8, 53), 0x10'00'00};
inline constexpr std::size_t es1_first_count = 466; ///< pairs that ES1 gets before the others

} // namespace imx403
