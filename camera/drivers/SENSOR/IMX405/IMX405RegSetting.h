/*
 * Holds constant tables only: the picture shapes, timing and readout windows of two sensors, and
 * the register sets for each silicon. A mode's number is its row, so the shapes, timings and
 * readouts of one sensor must stay in the same order, and so must the fine integration list. The
 * shapes and timings are joined into modes, those are paired with the readouts, and the resulting
 * mode tables are what the register sets are built on.
 */
#pragma once
// The modes of the IMX405 and the IMX505, and which register tables load them.

#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace imx405 {

// Both sensors share everything here but the id, so a change to a constant affects the two of
// them.
constexpr imx::Shared shared(std::uint16_t sensorId) {
    return {sensorId, 1'020'000'000, 16, 1, 0x01000416};
}

// clang-format off
inline constexpr imx::Shape shapes[] = {
//   size        offset   binned
    {4224, 3176, 0,   0},
    {4224, 3176, 0,   0},
    {4224, 2376, 0, 400},
    {4224, 2376, 0, 400},
    {4224, 6336, 0,   4},
    {4224, 4768, 0, 396},
    {2112, 1188, 0, 400, 1, 1},
    {2112, 1588, 0,   0, 1, 1},
};
// The rate is a fraction: 15344 / 256 is 59.94 frames a second. Halving it to 7672 goes with
// doubling the frame from 3608 to 7216 lines.
inline constexpr auto IMX405_Configs = imx::make_modes(shared(0x405), shapes, {
//   fps         line  frame
    {15344, 256, 4712, 3608},
    { 7672, 256, 4712, 7216},
    {15344, 256, 4712, 3608},
    { 7672, 256, 4712, 7216},
    { 7672, 256, 4712, 7216},
    { 7672, 256, 4712, 7216},
    {61440, 512, 2556, 1664},
    {30720, 512, 2556, 3328},
});
// Bounds are inclusive: rows 400 to 2775 are 2376, which binning halves to the 1188 of mode 6. In
// mode 5, 2408 rows less 12 at either end leave 2384, half of its 4768.
inline constexpr imx::Readout IMX405_Readout_Position[] = {
//   columns  rows       crop   alignment
    {0, 4223,   0, 3175, 0,  0, 16, 8},
    {0, 4223,   0, 3175, 0,  0, 16, 8},
    {0, 4223, 400, 2775, 0,  0, 16, 8},
    {0, 4223, 400, 2775, 0,  0, 16, 8},
    {0, 4223,   0, 3175, 0,  4, 16, 8},
    {0, 4223, 384, 2791, 0, 12, 16, 8},
    {0, 4223, 400, 2775, 0,  0, 16, 8},
    {0, 4223,   0, 3175, 0,  0, 16, 8},
};

// The offset of 160 centres the 3840 columns in 4160, leaving 160 on either side.
inline constexpr imx::Shape shapes_505[] = {
    {4160, 2808,   0,   0},
    {3840, 2808, 160,   0},
    {4160, 2336,   0, 236},
    {2080, 1168,   0, 236, 1, 1},
    {3840, 5600, 160,   4},
    {4160, 4672,   0, 236},
    {1920, 1404, 160,   0, 1, 1},
    {3840, 2760,   0,   0},
};
inline constexpr auto IMX505_Configs = imx::make_modes(shared(0x505), shapes_505, {
    {15360, 256, 4712, 3608},
    {15360, 256, 4712, 3608},
    {15360, 256, 4712, 3608},
    {61440, 512, 2556, 1664},
    { 7680, 256, 4712, 7216},
    { 7680, 256, 4712, 7216},
    {15360, 512, 2556, 6648},
    {15344, 256, 4712, 3608},
});
/// The last mode has none: it begins at the array's corner.
inline constexpr imx::Readout IMX505_Readout_Position[] = {
    {  0, 4159,   0, 2807},
    {160, 3999,   0, 2807},
    {  0, 4159, 236, 2571},
    {  0, 4159, 236, 2571},
    {160, 3999,   0, 2799},
    {  0, 4159, 236, 2571},
    {160, 3999,   0, 2807},
};
// clang-format on

inline constexpr auto modes_405 = IMX_MODE_TABLE(IMX405_Configs, IMX405_Readout_Position);
inline constexpr auto modes_505 = IMX_MODE_TABLE(IMX505_Configs, IMX505_Readout_Position);

// By mode number; the last two, with the larger value, are the binned modes.
inline constexpr std::uint32_t fine_405[] = {6128, 6128, 6128, 6128, 6128, 6128, 6632, 6632};
inline constexpr std::uint32_t fine_505[] = {6128, 6128, 6128, 6128, 6128, 6128, 6128};

// Not sorted, so a position says nothing about the size of the value there.
inline constexpr std::uint16_t ALPDP_Freq[] = {31050, 30050, 30500, 30800, 31350};

/// The register tables of one silicon.
struct Tables {
    const char* title;
    sSensorRegCfgPtrs sets;
    std::uint32_t version;
    std::uint16_t before = 0; ///< pairs that are sent before the common table
};
// The order of these definitions matters: fast_405 copies the sets of later_405 and differs from
// it only in title and version.
inline constexpr Tables first_405 = {"IMX405 ES1 Sensor",
                                     sSensorRegCfgPtrs::alike(modes_405, 167, 8, 60), 0x00'03'03,
                                     248},
                        later_405 = {"IMX405 ES2 Sensor",
                                     sSensorRegCfgPtrs::alike(modes_405, 155, 8, 44), 0x01'01'01},
                        fast_405 = {"IMX405 ES2 Sensor 24MHz", later_405.sets, 0x21'01'01},
                        all_505 = {"IMX505 ES1 Sensor",
                                   [] {
                                       auto sets = sSensorRegCfgPtrs::alike(modes_505, 150, 8, 48);
                                       // The other modes share a count of 48; mode 7 has one more
                                       // and is corrected after the common construction.
                                       sets.modeCounts[7] = 49;
                                       return sets;
                                   }(),
                                   0x01'00'04};

} // namespace imx405
