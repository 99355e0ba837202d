#pragma once
// What a DMA channel is to move, and the check that it stays inside its buffer. Buffers and sizes
// come from the host, so nothing is programmed that hasn't been checked.

#include "camera/filters/Flow/flow_settings.h"

#include <optional>

class CISPLogicalDMA;
class CISPLogicalDMAFiske;

namespace flow {

constexpr bool has_two_planes(eDMAPixelFormat format) {
    return format >= DMA_PIXEL_FORMAT_YCC4228_2PLANE && format <= DMA_PIXEL_FORMAT_YCC42010_2PLANE;
}
constexpr bool is_420(eDMAPixelFormat format) {
    return format == DMA_PIXEL_FORMAT_YCC4208_2PLANE || format == DMA_PIXEL_FORMAT_YCC42010_2PLANE;
}

struct Transfer {
    /// Where the picture lies in its plane, and its size. A chroma plane has the luma's numbers.
    sFlowWindow picture = {};
    eDMAPixelFormat format = DMA_PIXEL_FORMAT_RAW8;
    eFEPixelPackType packType = FE_PIXEL_UNPACKED;
    sFlowWindow window = {}; ///< the part that is written; empty: all

    std::uint64_t offset = 0; ///< bytes from the start of the plane
    // Unless they are the plane's own.
    std::optional<std::uint32_t> size = {}, stride = {};

    bool compressed = false;
    bool isAlgorithmData = false;
    /// A grid that the firmware has made for itself; it may lie outside the buffer that goes with
    /// it.
    bool isTable = false;
    std::uint16_t sampleOffset = 0;
    /// A companion channel moves `size` bytes through a ring of so many.
    std::uint32_t ringBytes = 0;
    std::uint8_t ringContext = 0;

    static constexpr std::uint32_t ringBlock = 64;
    constexpr std::uint32_t RingBlocks() const { return (ringBytes + ringBlock - 1) / ringBlock; }
};

/// Fills the channel in and enables it. False: the transfer doesn't fit the plane, or the hardware.
bool program(CISPLogicalDMAFiske& dma, const CBuffer& buffer, std::size_t plane,
             const Transfer& transfer);
/// For the face detector's channels, which move so many bytes.
bool program_bytes(CISPLogicalDMA& dma, const CBuffer& buffer, std::size_t plane,
                   const Transfer& transfer);

} // namespace flow
