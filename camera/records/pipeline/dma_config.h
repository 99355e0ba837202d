#pragma once
// The section of the host's metadata in which a frame's DMA channels describe what they move.

#include "camera/records/host/metadata.h"

struct sDMAConfigInfo {
    std::uint8_t enabled, packed;
    std::uint8_t pixelFormat, bitsPerPixel;
    std::uint16_t width, height;
    char description[32];
};
static_assert(sizeof(sDMAConfigInfo) == 40);

struct sDMAConfigSection {
    static constexpr eCIspMetaDataSection section = CISP_META_DATA_DMA;

    std::uint32_t count;
    sDMAConfigInfo entries[16];
};
static_assert(sizeof(sDMAConfigSection) == 644);
