#pragma once
// What the lens-shading filter makes for a frame: grids of gains, and how they lie over the sensor.

#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"

#include <cstddef>

inline constexpr std::uint32_t LSC_TABLE_SIZE = 36864;

struct uLensShadingConfiguration {
    eFEFirstPixelType firstPixel;
    std::uint16_t intervalX, intervalY; ///< pixels from node to node, less one
    std::uint16_t offsetX, offsetY;     ///< of the sensor's first pixel in the grid
    std::uint16_t spacingX, spacingY;
    std::uint8_t reserved[8];
    std::uint64_t tableAddress;
    std::uint32_t tableSize;
};
static_assert(sizeof(uLensShadingConfiguration) == 40);

struct sLensShadingMeta {
    std::byte table[2][LSC_TABLE_SIZE]; ///< as the hardware reads them
    std::byte baseProfile[36976];       ///< at full strength
    uLensShadingConfiguration baseConfig;
    std::byte profile[36976]; ///< adapted to the light
    uLensShadingConfiguration config;
    std::byte state[108];
    std::uint32_t settingCounter;
    std::uint8_t binningChanged;
    sBTRect crop; ///< that it was made for
    std::uint32_t chromaticity[2];
    std::uint16_t normalisation[4608];
    std::uint32_t normalisationType;
};
static_assert(sizeof(sLensShadingMeta) == 157120 && offsetof(sLensShadingMeta, config) == 147720);
