#pragma once
// The ISP's interrupt sources, for the configuration driver and for its model. A source is some
// bits of a status register, which a write of ones clears; the word before it enables them.

#include <cstdint>

inline constexpr unsigned INTERRUPT_SRC_FISKE_TOTAL = 60;
inline constexpr int PLATFORM_INT_QISP_FIRST = 32, PLATFORM_INT_QISP_LAST = 83;

struct sISPInterruptMapping {
    std::uint16_t platformIntSrc; ///< the line; at most two sources share one, and are neighbours
    std::uint16_t status;         ///< in the configuration block
    std::uint32_t bits;

    constexpr std::uintptr_t enable() const { return status - 4u; }
};

/// By eQispInterruptSource.
inline constexpr sISPInterruptMapping FiskeISPInterruptMapping[INTERRUPT_SRC_FISKE_TOTAL] = {
    {32, 0x010, 0x03FFFFFF}, // 0
    {33, 0x354, 0x00009F8F}, // 1: sensor interfaces 0 to 3
    {34, 0x3B4, 0x00009F8F}, {35, 0x410, 0x00009F8F},
    {36, 0x428, 0x00009F8F}, {37, 0x060, 0x01FFFFFF}, // 5
    {38, 0x440, 0x000000FF}, // 6: side bands 0 to 3, input and output in turn
    {38, 0x460, 0x0000001F}, {39, 0x448, 0x000000FF},
    {39, 0x468, 0x0000001F}, {40, 0x450, 0x000000FF},
    {40, 0x470, 0x0000001F}, {41, 0x458, 0x000000FF},
    {41, 0x478, 0x0000001F}, {42, 0x354, 0x00006010}, // 14: sensor interfaces 0 to 3
    {43, 0x3B4, 0x00006010}, {44, 0x410, 0x00006010},
    {45, 0x428, 0x00006010}, {46, 0x354, 0x00000060}, // 18: sensor interfaces 0 to 3
    {47, 0x3B4, 0x00000060}, {48, 0x410, 0x00000060},
    {49, 0x428, 0x00000060}, {50, 0x500, 0x000000FF}, // 22
    {50, 0x080, 0x007E0000}, {51, 0x374, 0x0000C000}, // 24: statistics DMA, units 0 and 1 in turn
    {52, 0x3D4, 0x0000C000}, {53, 0x374, 0xA0000000},
    {54, 0x3D4, 0xA0000000}, {55, 0x374, 0x50000000},
    {56, 0x3D4, 0x50000000}, {57, 0x374, 0x0F000000},
    {58, 0x3D4, 0x0F000000}, {59, 0x36C, 0x00FF0000}, // 32: statistics windows, likewise
    {60, 0x3CC, 0x00FF0000}, {61, 0x36C, 0x0000FFFF},
    {62, 0x3CC, 0x0000FFFF}, {63, 0x36C, 0x04000000},
    {64, 0x3CC, 0x04000000}, {65, 0x36C, 0x01000000},
    {66, 0x3CC, 0x01000000}, {67, 0x36C, 0x02000000},
    {68, 0x3CC, 0x02000000}, {69, 0x374, 0x00380000}, // 42: statistics DMA, likewise
    {70, 0x3D4, 0x00380000}, {71, 0x374, 0x00420000},
    {72, 0x3D4, 0x00420000}, {73, 0x374, 0x00840000},
    {74, 0x3D4, 0x00840000}, {75, 0x37C, 0x000000FF}, // 48
    {76, 0x3DC, 0x000000FF}, {77, 0x374, 0x00010000},
    {77, 0x068, 0x00000050}, {78, 0x3D4, 0x00010000},
    {78, 0x068, 0x000000A0}, {79, 0x070, 0x7FFFFFFF}, // 54
    {79, 0x080, 0x0001FFFF}, {80, 0x068, 0x3FFFFF0F},
    {81, 0x088, 0x1FFFFFFF}, // 57: a data source is done; bit 0 is the first source
    {82, 0x590, 0x000000FF}, // 58
    {83, 0x078, 0x0000000F},
};

namespace isp_config {

inline constexpr unsigned source_done = 57;
constexpr unsigned side_band_input_source(unsigned long block) {
    return 6 + 2 * static_cast<unsigned>(block);
}
constexpr unsigned side_band_output_source(unsigned long block) {
    return side_band_input_source(block) + 1;
}

} // namespace isp_config
