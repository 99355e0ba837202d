#pragma once
// The IMX229's modes and link rates, and the register tables that load them.

#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace imx229 {

inline constexpr std::uint32_t pixel_clock = 280'800'000;

// clang-format off
inline constexpr imx::Shape shapes[] = {
//   size        offset    binned
    {3264, 2456,   0,   0},
    {3264, 1844,   0, 306},
    {1632,  924,   0, 302, 1, 1},
    {1632, 1228,   0,   0, 1, 1},
    {1280,  720, 992, 868},
};
inline constexpr auto IMX229_Configs = imx::make_modes({0x229, pixel_clock, 64, 1, 0x528}, shapes, {
//   fps         line  frame
    { 7672, 319, 3448, 2717},
    { 7672, 319, 3448, 2717},
    {30689, 615, 1784, 1314},
    {15352, 615, 1784, 2626},
    { 7672, 319, 3448, 2717},
});
// clang-format on

/// The module's defects are counted from the first mode's corner, not from the array's.
inline constexpr auto readout = [] {
    std::array<imx::Readout, std::size(shapes)> rows = {};
    for (std::size_t i = 0; const imx::Shape& shape : shapes)
        rows[i++] = {shape.xOffset,
                     static_cast<std::uint16_t>(shape.xOffset + (shape.width << shape.binW) - 1),
                     shape.yOffset,
                     static_cast<std::uint16_t>(shape.yOffset + (shape.height << shape.binH) - 1)};
    return rows;
}();
inline constexpr auto modes = IMX_MODE_TABLE(IMX229_Configs, readout);

struct MipiRate {
    static constexpr std::uint8_t predivider = 2, binnedTiming = 0xAF;

    std::uint16_t multiplier; ///< of 6 MHz
    std::uint8_t timing;      ///< unbinned
};
inline constexpr MipiRate IMX229_V63x_MIPI_Freq[] = {{145, 0x10}, {143, 0x10}, {141, 0x10},
                                                     {136, 0x10}, {134, 0x96}, {130, 0x96},
                                                     {121, 0x10}, {122, 0x10}, {132, 0x96}};

/// Behind both access sequences.
inline constexpr imx::Write common_settings[] = {
    {0x0114, 0x03}, {0x0128, 0x00}, {0x012A, 0x0C}, {0x012B, 0x00}, {0x0157, 0x00}, {0x0162, 0x0D},
    {0x0164, 0x00}, {0x0170, 0x01}, {0x0171, 0x01}, {0x018C, 0x0A}, {0x018D, 0x0A}, {0x0301, 0x05},
    {0x0303, 0x01}, {0x0304, 0x02}, {0x0305, 0x02}, {0x0306, 0x00}, {0x0307, 0x75}, {0x0309, 0x0A},
    {0x030B, 0x01}, {0x030C, 0x00}, {0x030D, 0x98}, {0x4767, 0x0F}, {0x4750, 0x14}, {0x47B4, 0x14},
    {0x4540, 0x00}, {0x5E54, 0x00}};

inline imx::RegisterList common_list() {
    imx::RegisterList list(32);
    list.add(imx::access_sequence).add(imx::second_access_sequence).add(common_settings);
    return list;
}

inline imx::RegisterList mode_list(unsigned int set) {
    struct Row {
        std::uint16_t exposure, frameLength, xStart, xEnd, yStart, yEnd, width, height;
    };
    static constexpr Row rows[] = {
        {0x0AA0, 0x0AA0, 0x0004, 0x0CC3, 0x0004, 0x099B, 0x0CC0, 0x0998},
        {0x0AA0, 0x0AA0, 0x0004, 0x0CCB, 0x0136, 0x0869, 0x0CC8, 0x0734},
        {0x0280, 0x0290, 0x0004, 0x0CCB, 0x0130, 0x0867, 0x0664, 0x039C},
        {0x0510, 0x0520, 0x0004, 0x0CCB, 0x0000, 0x0997, 0x0664, 0x04CC},
        {0x0AA0, 0x0AA0, 0x03E4, 0x08EB, 0x0364, 0x063B, 0x0500, 0x02D0}};
    using imx::word;
    const Row& row = rows[set];
    const bool binned = imx::is_binned(IMX229_Configs[set]);
    const bool farRight = row.xStart > 0xFF; // otherwise the common table has the high byte
    imx::RegisterList list(19 + farRight);
    list.add({word(0x015A, row.exposure),
              word(0x0160, row.frameLength),
              {0x0163, binned ? 0xF0 : 0x78},
              farRight ? word(0x0164, row.xStart) : imx::Write(0x0165, row.xStart),
              word(0x0166, row.xEnd),
              word(0x0168, row.yStart),
              word(0x016A, row.yEnd),
              word(0x016C, row.width),
              word(0x016E, row.height),
              word(0x0174, binned ? 0x0303 : 0),
              {0xD01F, binned ? 0xAF : 0x10}});
    return list;
}

} // namespace imx229
