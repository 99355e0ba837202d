#pragma once
// How a time-of-flight sensor is to measure. The host sends these records as they stand: a bank's
// is an image of the sensor's registers.

#include <cstddef>
#include <cstdint>

struct sCIspTofBankCommandParams {
    std::uint8_t bank;    ///< 0 to 3
    std::uint8_t context; ///< 0 to 7; 4 stands for the bank's own number
    std::uint8_t checksumCheck;
    std::uint8_t reserved;
    std::uint16_t checksum; ///< of a bank that is only shifted
};
static_assert(sizeof(sCIspTofBankCommandParams) == 6);

/// Where the sensor looks for each of the projector's 12 x 12 spots, row after row.
struct sCIspTofBankSpCfg {
    static constexpr unsigned columns = 12, rows = 12, spots = columns * rows;

    std::uint8_t spx[spots], spy[spots];
    std::uint8_t registers[144];
    std::uint8_t refSpx[2]; ///< two spots for reference
    std::uint8_t reserved[2];
};

struct sCIspTofBankConfig {
    std::uint8_t frame[2]; ///< high byte first
    sCIspTofBankSpCfg spots;
    std::uint8_t registers[1158];
    std::uint8_t vbdPeriod[4]; ///< high byte first
    std::uint8_t rest[36];
};
static_assert(sizeof(sCIspTofBankConfig) == 1636);
static_assert(offsetof(sCIspTofBankConfig, spots.refSpx) == 434);
static_assert(offsetof(sCIspTofBankConfig, vbdPeriod) == 1596);

/// The first silicon's bank: it has no such monitor.
struct sCIspTofBankConfigES1 {
    std::uint8_t frame[2];
    sCIspTofBankSpCfg spots;
    std::uint8_t registers[1180];
};
static_assert(sizeof(sCIspTofBankConfigES1) == 1618);

struct sCIspTofBankXyShiftParams {
    std::uint8_t x, y;
};

/// Up to 16 entries; the second byte of one is a modulation frequency.
template <std::size_t bytes>
struct sCIspTofTable {
    static constexpr std::uint8_t most = 15;

    std::uint8_t last; ///< the index of the last entry in use
    std::uint8_t entries[most + 1][bytes];
};
struct sCIspTofPriModulation : sCIspTofTable<4> {};
struct sCIspTofPriModulationES1 : sCIspTofTable<3> {};
struct sCIspTofDithering : sCIspTofTable<4> {};

struct sCIspTofGlobalConfig {
    sCIspTofPriModulation modulation;
    sCIspTofDithering dithering;
    std::uint8_t reserved[2];
    std::uint8_t registers[19];
};
static_assert(sizeof(sCIspTofGlobalConfig) == 151);

struct sCIspTofSpecConfigES1 {
    std::uint8_t bytes[12];
};
struct sCIspTofGlobalConfigES1 {
    sCIspTofSpecConfigES1 spec;
    sCIspTofPriModulationES1 modulation;
    std::uint8_t reserved[2];
    std::uint8_t value[2]; ///< low byte first
    std::uint8_t last;
};
static_assert(offsetof(sCIspTofGlobalConfigES1, value) == 63);

/// The order in which the banks' contexts take turns.
struct sCIspTofTransmitterBankContext {
    std::uint8_t bytes[5];
};

/// The breakdown voltage of this module's pixels, as a polynomial of the temperature.
struct sTofCalData {
    std::uint8_t version;
    std::uint16_t vset, die;
    float p0, p1, p2, scale;
};
static_assert(sizeof(sTofCalData) == 24 && offsetof(sTofCalData, p0) == 8);
