#pragma once
// The IMX414 and the IMX514 as rows: modes, clocks, and where their modules keep what.

#include "camera/drivers/SENSOR/family/CImageSensorSifr.h"

namespace imx414 {

constexpr imx::Shared shared(std::uint16_t id, std::uint32_t pixelClock, std::uint16_t blackLevel) {
    return {id, pixelClock, blackLevel, 1, 0x0100041E};
}

// --- modes ---------------------------------------------------------------------------------------

// clang-format off
inline constexpr imx::Shape shapes_414[] = {
//   size       offset   binned
    {3392, 2324, 80,  60},
    {3392, 1908, 80, 268},
    {1696,  956, 80, 264, 1, 1},
    {3392, 2324, 80,  60},
    {3392, 4640, 80,  60},
    {3392, 3816, 80, 260},
    {1696, 1920, 80, 260, 1, 1},
    {1776, 1220,  0,   0, 1, 1},
    {3552, 2440,  0,   0},
    {3392, 1908, 80, 268},
};
inline constexpr auto IMX414_ConfigsV6 =
    imx::make_modes(shared(0x414, 820'800'000, 64), shapes_414, {
//   fps         line  frame
    { 7672, 256, 3856, 7094},
    { 7672, 256, 3856, 7094},
    {15344, 256, 3856, 3548},
    {15349, 256, 3856, 3548},
    { 7672, 256, 3856, 7094},
    { 7672, 256, 3856, 7094},
    {15344, 256, 3856, 3548},
    {15344, 256, 3856, 3548},
    { 7672, 256, 3856, 7094},
    {15344, 256, 3856, 3548},
});
/// For modules whose lens was measured without the array's border.
inline constexpr auto IMX414ConfigsEarly = [] {
    auto modes = IMX414_ConfigsV6;
    for (auto& mode : modes)
        if (mode.binW == 0) mode.xOffset = 0;
    for (const int whole : {0, 3, 4}) modes[whole].yOffset = 0;
    for (const int wide : {1, 5, 9}) modes[wide].yOffset = 208;
    modes[5].height = 1908;
    modes[9].index = 1;
    return modes;
}();
inline constexpr imx::Readout readout_414[] = {
    {80, 3471,  60, 2383},
    {80, 3471, 268, 2175},
    {80, 3471, 264, 2175},
    {80, 3471,  60, 2383},
    {80, 3471,  60, 2379},
    {80, 3471, 260, 2167},
    {80, 3471, 260, 2179},
    { 0, 3551,   0, 2439},
    { 0, 3551,   0, 2439},
    {80, 3471, 268, 2175},
};

inline constexpr imx::Shape shapes_514[] = {
    {4032, 3024,   0,   0},
    {3136, 2352, 448, 336},
    {4032, 2272,   0, 376},
    {2016, 1136,   0, 376, 1, 1},
    {4032, 6048,   0,   0},
    {3136, 4704, 448, 336},
    {4032, 4544,   0, 376},
    {2016, 1512,   0,   0, 1, 1},
};
inline constexpr auto IMX514_Configs =
    imx::make_modes(shared(0x514, 1'020'000'000, 16), shapes_514, {
    {15359, 212, 4712, 3608},
    {15359, 212, 4712, 3608},
    {15359, 212, 4712, 3608},
    {30706, 202, 4944, 1720},
    { 7679, 212, 4712, 7216},
    { 7679, 212, 4712, 7216},
    { 7679, 212, 4712, 7216},
    {15353, 202, 4944, 3440},
});
inline constexpr imx::Readout IMX514_Readout_Position[] = {
//   columns    rows       crop  alignment
    {  0, 4031,   0, 3023, 0, 0, 8},
    {448, 3583, 336, 2687, 0, 0, 8},
    {  0, 4031, 376, 2647, 0, 0, 8},
    {  0, 4031, 376, 2647, 0, 0, 8},
    {  0, 4031,   0, 3023, 0, 0, 8},
    {448, 3583, 336, 2687, 0, 0, 8},
    {  0, 4031, 376, 2647, 0, 0, 8},
    {  0, 4031,   0, 3023, 0, 0, 8},
};
// clang-format on

inline constexpr auto modes_414 = IMX_MODE_TABLE(IMX414_ConfigsV6, readout_414);
inline constexpr auto early_modes_414 = IMX_MODE_TABLE(IMX414ConfigsEarly, readout_414);
inline constexpr auto modes_514 = IMX_MODE_TABLE(IMX514_Configs, IMX514_Readout_Position);

// --- clocks --------------------------------------------------------------------------------------

inline constexpr std::uint16_t IMX414_LPDP_Freq_10[] = {27000, 26930, 25800, 26450, 25730};
inline constexpr std::uint16_t IMX514_LPDP_Freq_10[] = {33000, 32650, 32250, 31850, 31650, 32800};

struct ChargePump {
    std::uint8_t divider;
    std::uint32_t hz;
};
inline constexpr ChargePump IMX414_ChargePump_Freq[] = {
    {7, 29'314'285}, {8, 25'650'000}, {9, 22'800'000}};
inline constexpr ChargePump IMX514_ChargePump_Freq[] = {{8, 31'875'000}};

constexpr imx::linked::Link link_of(std::span<const std::uint16_t> rates) {
    return {.aux = {0x05E0, 15},
            .rates = rates,
            .highestLevel = 450,
            .lanes = 1,
            .lockedBits = 7,
            .lockedMask = 0x0F,
            .lockPolls = 1001,
            .passedCode = 0,
            .levelRegisters = 2};
}
inline constexpr imx::linked::Link link_414 = link_of(IMX414_LPDP_Freq_10),
                                   link_514 = link_of(IMX514_LPDP_Freq_10);

// --- the module's memory -------------------------------------------------------------------------

inline constexpr unsigned nvm_size = 5120, unique_id_at = nvm_size, unique_id_size = 16;

/// Where it has its fields.
struct Places {
    std::uint16_t flags = 0; ///< 0: it has none
    std::uint16_t build, code, lens, filter, actuator = 0, serial, leads = 0;
    std::uint16_t colourChoice, colours[2];
    std::uint16_t shading;
};
inline constexpr Places places_414 = {.flags = 513,
                                      .build = 515,
                                      .code = 516,
                                      .lens = 522,
                                      .filter = 518,
                                      .actuator = 521,
                                      .serial = 531,
                                      .colourChoice = 592,
                                      .colours = {583, 593},
                                      .shading = 608};

inline constexpr float shading_xs[] = {0.01f,  0.04f,  0.092f, 0.173f, 0.255f, 0.337f, 0.418f, 0.5f,
                                       0.582f, 0.663f, 0.745f, 0.827f, 0.908f, 0.96f,  0.99f};
inline constexpr float shading_ys[] = {0.01f,  0.05f,  0.133f, 0.255f, 0.378f, 0.5f,
                                       0.623f, 0.745f, 0.868f, 0.95f,  0.99f};

// clang-format off
inline constexpr imx::DefectSection defects[] = {
//   count most entries                     bits flag
    { 0, 255, 11,                           24, 0, imx::Cluster::block_2x4},
    { 1, 255, imx::DefectSection::follows,  26, 2, imx::Cluster::pair_2_apart},
    { 2, 255, imx::DefectSection::follows,  26, 2, imx::Cluster::pair_4_apart},
    { 3, 255, imx::DefectSection::follows,  25, 1, imx::Cluster::straight_4_apart},
    { 4, 255, imx::DefectSection::follows,  24},
    {.countAt = 5, .maximum = 0xFFFF, .entriesAt = imx::DefectSection::follows, .entryBits = 24, .wideCount = true},
    { 7, 255, imx::DefectSection::follows,  24},
    { 8, 255, imx::DefectSection::follows,  24},
    { 9, 255, imx::DefectSection::follows,  24},
    {10, 255, imx::DefectSection::follows,  24},
};
/// Found after the module was built.
inline constexpr imx::DefectSection late_defects[] = {{2016, 255, 2017, 24}};
// clang-format on

// --- the chips -----------------------------------------------------------------------------------

constexpr imx::Chip chip_of(std::uint16_t id, std::uint16_t lineLength, std::uint32_t frameLength,
                            std::uint32_t infoFlags) {
    using namespace imx::linked;
    return {.id = id,
            .address = 0x10,
            .busClock = 400'000,
            .interface = imx::Interface::lpdp,
            .registers = {{0x014D, 3},
                          {0x0155, 3},
                          {0x0149},
                          {0x014A, 2},
                          x_start,
                          scope_y_start,
                          output_width,
                          output_height},
            .lineLength = lineLength,
            .frameLength = frameLength,
            .hdrRatio = 1024,
            .testPatterns = 9,
            .nvmSize = nvm_size + unique_id_size,
            .nvmBase = 0xE000,
            .shading = {15, 11, shading_xs, shading_ys},
            .infoFlags = infoFlags,
            .infoWords = {376, 256},
            .basicModuleInfo = {false, true, false}};
}

struct Kind {
    const char* name;
    imx::Chip chip;
    const imx::ModeTable& modes;
    const imx::linked::Link& link;
    imx::PowerSequence powerOn, powerOff;
    std::uint8_t margin;              ///< lines by which a frame is longer than any exposure
    std::uint32_t fineIntegration[2]; ///< pixel clocks; of a binned mode, too
    std::uint32_t pixelClock;         ///< as the host is told
    std::span<const ChargePump> pumps;
    std::uint8_t pump;                    ///< at first
    bool sleepsByDefault;                 ///< its link, between two frames
    std::uint16_t registers, training[2]; ///< entries of a mode's list and of the link's
    // --- while it boots: how long a list takes, in ns, and the clock's besides, in ms ---
    std::uint32_t listTime, entryTime;
    std::uint8_t clockTime;
    std::uint8_t nvmCorrection, nvmPolls, nvmPause;
    std::uint16_t defectsAt;
};

/// Who a sensor says it is, before it has booted.
struct Identity {
    std::uint8_t fuse = 0, fref[2] = {};
    bool isMv2 = false;
    std::array<std::uint8_t, unique_id_size> uniqueId = {};
};
/// The silicons that are known.
struct Revisions {
    const char *name, *fuseFailure, *fref0Failure, *fref1Failure, *idFailure;
    std::uint8_t major;
    std::span<const std::uint8_t> mv2, mv3;
};

} // namespace imx414
