#pragma once
// Where a frame comes from, and which others belong to it.

#include <cstdint>

/// Where a frame comes from, and how its pixels lie.
struct alignas(8) sCaptureFormat {
    std::uint8_t input;
    std::uint8_t path;        ///< eStreamingMode; also sourceKind, capture type, hdrModeKind
    std::uint8_t pixelFormat; ///< eFEPixelFormat
    std::uint8_t firstPixel;  ///< eFEFirstPixelType; also Bayer order
    std::uint8_t packType : 4, compandType : 4;
    std::uint8_t bit40 : 1, : 7;
    std::uint8_t compressed : 1, : 7;
    std::uint8_t unused;
};
static_assert(sizeof(sCaptureFormat) == 8);

/// Frames of different cameras that belong together have the same tag.
struct sSyncTag {
    std::uint32_t tag : 24;
    std::uint32_t chInSync : 4; ///< also the frame's kind
    std::uint32_t : 3;
    std::uint32_t msEnabled : 1; ///< master and slave
};
static_assert(sizeof(sSyncTag) == 4);
