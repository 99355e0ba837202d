/*
 * Builds the sensor's twelve configurations and their readout positions at compile time and joins
 * them into one mode table. Beside it stand register lists: the long ones as a length with the
 * writes at either end, which List::make turns into a RegisterList, the short ones as plain
 * arrays. Several lists share an end piece, so changing one array can change more than one list.
 */
#pragma once
// The IMX590's configurations, and the register lists that load them.
//
// PLACEHOLDER: of each list the vendor's first and last entries are known, and its length.

#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace imx590 {

// slow is 2348 * 3264, the line length times the frame length of configurations 0 and 2. fast is
// twice that, while the other configurations have four times the product.
inline constexpr std::uint32_t slow = 7'663'872, fast = 15'327'744;

constexpr sSensorModeConfig configuration(std::uint32_t number) {
    const bool half = number == 0 || number == 2;
    sSensorModeConfig it = {};
    it.sensorId = 0x3650;
    it.width = 128;
    it.height = 256;
    it.binW = it.binH = 1;
    it.gain = 256;
    it.maxFps = 0x7800;
    it.minFps = 0x1E00;
    it.lineLength = half ? 2348 : 4696;
    it.frameLength = half ? 3264 : 6528;
    it.pixClk = half ? slow : fast;
    it.index = number;
    it.blackLevel = 16;
    it.settleTime = 2;
    it.clkDivisor = 0x12;
    return it;
}
inline constexpr auto IMX590_Configs = [] {
    std::array<sSensorModeConfig, 12> configs = {};
    for (std::uint32_t i = 0; i < configs.size(); ++i)
        configs[i] = configuration(i);
    return configs;
}();
inline constexpr auto IMX590_Readout_Position = [] {
    std::array<imx::Readout, 12> rows = {};
    // The ends are inclusive, so this is 256 by 512 positions, twice the configured 128 by 256 in
    // both directions.
    rows.fill({0, 255, 0, 511});
    return rows;
}();
inline constexpr auto modes = IMX_MODE_TABLE(IMX590_Configs, IMX590_Readout_Position);

struct List {
    std::size_t count;
    // The spans don't own their writes, so the arrays must outlive the List, as those at namespace
    // scope do.
    std::span<const imx::Write> first, last;

    imx::RegisterList make() const {
        imx::RegisterList list(count);
        list.add({first.begin(), first.end()}).end_with({last.begin(), last.end()});
        return list;
    }
};

inline constexpr imx::Write opening[] = {{0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0x6C}};
inline constexpr imx::Write running[] = {{0x0225, 0x01}, {0x0200, 0x01}};
// Here the write to 0x0200 isn't the last one; 0xD300 follows it.
inline constexpr imx::Write running_es1[] = {{0x0200, 0x01}, {0xD300, 0x00}};
inline constexpr imx::Write bank_select[] = {
    {0x01FC, 0x01}, {0x01FD, 0x00}, {0x01FE, 0x00}, {0x01FF, 0x04}};
inline constexpr imx::Write bank_end[] = {{0x01FE, 0x00}, {0x01FF, 0x00}};
inline constexpr imx::Write es2_start[] = {
    {0x0124, 0x01}, {0x0218, 0x0C}, {0x0214, 0x18}, {0x003C, 0x00}, {0x01EB, 0x19}};
// The order and the repeats matter: 0x30EB is written four times, and merging by address would
// keep only the last. self_test_access holds the same six writes, with 0x30EB as a 4-bit field.
inline constexpr imx::Write unlock[] = {{0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0xFF},
                                        {0x300B, 0xFF}, {0x30EB, 0x05}, {0x30EB, 0x09}};

inline constexpr List preamble = {33, opening, running}, preamble_3 = {34, opening, running};
inline constexpr List programme = {491, bank_select, bank_end},
                      programme_3 = {459, bank_select, bank_end};
inline constexpr List start_es2 = {17, es2_start, running}, start_es1 = {26, opening, running_es1};
inline constexpr List default_bank = {50, bank_select, bank_end};

inline constexpr imx::Write variant_0[] = {{0xB901, 0x01}, {0xB902, 0x02}, {0xB903, 0x01}};
inline constexpr imx::Write variant_1[] = {
    {0x4844, 0x01}, {0x484B, 0x2E}, {0x484D, 0x0A}, {0x4920, 0x10}};
inline constexpr imx::Write self_test_begin[] = {{0x5EC3, 0x00}, {0x0103, 0x01}};
inline constexpr imx::Write link_es1_first[] = {{0x485A, 0x00}, {0x485B, 0x03}, {0x485C, 0x03}};
inline constexpr imx::Write link_es1_last[] = {{0x40C5, 0x00}, {0x483D, 0x00}};
inline constexpr List link_es1 = {9, link_es1_first, link_es1_last};

} // namespace imx590
