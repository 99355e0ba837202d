#pragma once
// The IMX314's modes and clocks, and the register tables that load them.

#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace imx314 {

inline constexpr std::uint32_t pixel_clock = 349'714'284;
inline constexpr imx::Shared shared = {0x314, pixel_clock, 64, 1, 0x01000416};

// clang-format off
inline constexpr imx::Shape es1_shapes[] = {
//   size        offset   binned
    {3856, 2340,   0,  0},
    {3120, 2336, 368,  2},
    {3840, 2160,   8, 88},
    {3088, 2320, 384, 10},
    {3088, 1170, 384, 10, 0, 1},
};
inline constexpr auto IMX314_Configs = imx::make_modes(shared, es1_shapes, {
//   fps         line  frame
    { 7672, 297, 4608, 2532},
    { 7672, 297, 4608, 2532},
    { 7672, 289, 4736, 2532},
    { 7672, 296, 4616, 2528},
    {15344, 296, 4616, 1264},
});
inline constexpr imx::Readout es1_readout[] = {
//   columns    rows
    {  0, 3855,  0, 2339},
    {368, 3855,  0, 2339},
    {  8, 3855, 88, 2255},
    {  0, 3855,  0, 2339},
    {368, 3855,  0, 2339},
};

inline constexpr imx::Shape es2_shapes[] = {
    es1_shapes[0], es1_shapes[1], es1_shapes[2], es1_shapes[3],
    {3856, 1170,   0,  0, 0, 1},
};
inline constexpr auto IMX314_ES2_Configs = imx::make_modes(shared, es2_shapes, {
    { 7672, 296, 4616, 2528},
    { 7672, 296, 4616, 2528},
    { 7672, 296, 4616, 2528},
    { 7672, 296, 4616, 2528},
    {15344, 296, 4616, 1264},
});
inline constexpr imx::Readout es2_readout[] = {
//   columns    rows      crop
    {  0, 3855,  0, 2339},
    {368, 3855,  0, 2339, 0,  2},
    {  8, 3855, 88, 2255},
    {384, 3855,  0, 2331, 0, 10},
    {  0, 3855,  0, 2339},
};
// clang-format on

inline constexpr auto es1 = IMX_MODE_TABLE(IMX314_Configs, es1_readout);
inline constexpr auto es2 = IMX_MODE_TABLE(IMX314_ES2_Configs, es2_readout);

/// For 10-bit pixels, which all modes have: the multipliers of the link's PLL.
inline constexpr std::uint16_t IMX314_MIPI_Freq_10[] = {1555, 1546, 1552, 1584, 1585, 1586,
                                                        1588, 1590, 1591, 1592, 1593, 1543,
                                                        1582, 1570, 1569, 1532, 1545};
inline constexpr std::uint8_t mipi_predivider = 12;

struct ChargePump {
    std::uint8_t code;
    std::uint32_t hz;
};
inline constexpr ChargePump IMX314_ChargePump_Freq[] = {{5, 24'979'591}, {6, 21'857'142}};

inline constexpr imx::Field exposure{0x015E, 2}, frame_length{0x0166, 2}, line_length{0x016A, 2};
inline constexpr imx::Field x_start{0x016C, 2}, x_end{0x016E, 2}, y_start{0x0170, 2},
    y_end{0x0172, 2};
inline constexpr imx::Field width{0x0174, 2}, height{0x0176, 2}, binning{0x017D};
inline constexpr imx::Field crop_x{0x018A, 2}, crop_y{0x018C, 2};
inline constexpr imx::Field pattern_width{0x0624, 2}, pattern_height{0x0626, 2};
inline constexpr imx::Field second_model_id{0xD400, 2}; ///< behind the access sequence

/// 16 pairs.
constexpr std::array<imx::Write, 8> window_of(const imx::ModeTable& table, unsigned int set) {
    const imx::Readout& readout = table.readout[set];
    return {x_start(readout.xStart),        x_end(readout.xEnd),
            y_start(readout.yStart),        y_end(readout.yEnd),
            width(table.modes[set].width),  height(table.modes[set].height),
            crop_x(readout.digScopeXStart), crop_y(readout.digScopeYStart)};
}

/// 11 pairs.
constexpr std::array<imx::Write, 6> timing_of(const sSensorModeConfig& mode) {
    return {exposure(imx::initial_exposure),
            frame_length(mode.frameLength),
            line_length(mode.lineLength),
            height(mode.height),
            binning(mode.binH),
            pattern_height(mode.height)};
}

/// Clocks and lanes, and the whole array.
inline imx::RegisterList common_list(const imx::ModeTable& table, std::size_t count) {
    imx::RegisterList list(count);
    list.add({{0x0114, table.modes[0].lanes}}).add_pixel_clock(pixel_clock);
    list.add(timing_of(table.modes[0])).add(window_of(table, 0));
    return list;
}

} // namespace imx314
