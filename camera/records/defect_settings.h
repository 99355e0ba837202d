#pragma once
// How a raw scaler finds and replaces defective pixels. The defect filter computes it.

#include <cstddef>
#include <cstdint>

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
