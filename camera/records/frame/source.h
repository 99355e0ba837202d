#pragma once
// Where a frame comes from, and which others belong to it.

#include <cstdint>

/// Where a frame comes from, and how its pixels lie.
struct alignas(8) sCaptureFormat {
    std::uint8_t input;
    std::uint8_t path;        ///< eStreamingMode
    std::uint8_t pixelFormat; ///< eFEPixelFormat
    std::uint8_t firstPixel;  ///< eFEFirstPixelType
    std::uint8_t packType : 4, compandType : 4;
    std::uint8_t bit40 : 1, : 7;
    std::uint8_t compressed : 1, : 7;
    std::uint8_t unused;
};
static_assert(sizeof(sCaptureFormat) == 8);

/// Frames of different cameras that belong together have the same tag. It counts the frames since
/// the cameras have fallen in step, and wraps.
struct sSyncTag {
    std::uint32_t tag : 24;
    std::uint32_t chInSync : 4; ///< also the frame's kind
    std::uint32_t : 3;
    std::uint32_t msEnabled : 1; ///< master and slave
};
static_assert(sizeof(sSyncTag) == 4);

namespace camera {

/// How much later the second tag's frame was taken; below zero if it comes late. No frame is later
/// than a few others: where it seems so, the cameras have fallen in step again and count anew.
constexpr std::int32_t frames_between(std::uint32_t first, std::uint32_t second) {
    constexpr std::int32_t range = 1 << 24, most_late = 16;
    const auto between = static_cast<std::int32_t>((second - first) % range);
    return between < range - most_late ? between : between - range;
}

} // namespace camera
