#pragma once
// How a raw scaler finds and replaces defective pixels. The defect filter computes it.

#include "camera/records/pixel_formats.h"

#include <cstddef>
#include <cstdint>

inline constexpr std::size_t DPC_MAX_STATIC_DEFECTS = 600, DPC_MAX_DYN_DEFECTS = 4096;

/// What the settings for a frame depend on. Gains have 8 fraction bits.
struct sRawProcDPCFrame {
    std::uint16_t rawParams[2];
    struct PerFrame {
        std::uint16_t lux, unused0;
        std::uint32_t unused1, exposureTime, unused2;
        std::uint16_t gainAnalog, gainDigital, gainIsp, gainExtra;
    } frame;
    std::int32_t frameCount;
    std::uint32_t dynListNumDefects;
    sBTRGGB16 whiteBalance;
    std::uint16_t hdrRatio;
    std::uint8_t noiseFromTables, binned, noiseKeyFlag;
    std::uint16_t configIndex;
    std::uint32_t sensorId;
    eFEFirstPixelType firstPixel;
};
struct sRawProcDPCList {
    std::uint32_t dynList[DPC_MAX_DYN_DEFECTS];
};
/// What the defect filter gets: the defects that a scaler has found, and behind them what algorithm
/// control says of the frame.
struct sRawProcDPCStats : sRawProcDPCList, sRawProcDPCFrame {};
static_assert(sizeof(sRawProcDPCStats) == 16444);

struct sRawProcDPCCreskConfig {
    std::uint32_t flags; ///< bit 0 bypasses, bit 1: there is a static list
};

/// Arrays are by colour; a curve has 33 points over the signal's level.
struct sRawProcDPCCreskSettings {
    std::uint32_t count; ///< of static defects
    sRawProcDPCCreskConfig config;
    std::uint32_t maxDynCount;
    std::uint16_t curves[6][4][33];
    std::uint8_t firstLevels[4], secondLevels[4], mode[4];
    std::uint16_t limits[4];
    std::int16_t kernels[4][24];
    std::uint16_t lastCurve[4][33];
    std::uint8_t shifts[2][3];
    std::uint8_t limit;
};
static_assert(sizeof(sRawProcDPCCreskSettings) == 2080);

/// What the defect filter posts.
struct sRawProcDPCCreskParams {
    std::uint32_t staticList[513];
    sRawProcDPCCreskSettings dpcSettings;
    std::int32_t frameCount; ///< of the frame that it is meant for
};
static_assert(sizeof(sRawProcDPCCreskParams) == 4136);

/// The same two for the first generation of the block, whose curves have five points.
struct sRawProcDPCSettings {
    std::uint32_t count, control, maxDynCount;
    std::uint16_t thresholds[4][4][5]; ///< two kinds for finding, two for despeckling
    std::uint8_t maxima[3][4];         ///< corner, edge, centre
    std::uint16_t limits[4];
    std::int16_t kernels[32];
};
struct sRawProcDPCParams {
    std::uint32_t staticList[512];
    std::uint16_t knob;
    sRawProcDPCSettings dpcSettings;
    std::int32_t frameCount;
};
static_assert(sizeof(sRawProcDPCParams) == 2312);
