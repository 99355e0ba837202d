/*
 * Fills in a DMA channel from a Transfer and enables it only if the checks for its kind of move
 * pass. A picture channel goes through set_up: describe copies the geometry, place sets the
 * address and answers the room behind it, and the later checks read both from there. Linear
 * channels, compressed pictures, tables and plain pictures then part ways. Fields may already have
 * changed when a check fails, so only the answer, which is the channel's enabled state, tells
 * whether it may run.
 */
#include "camera/filters/Flow/transfer.h"

#include "arch/round_up.h"
#include "camera/IspEngine/driver/Fiske/CISPLogicalDMAFiske.h"
#include "camera/IspEngine/registers/map.h"
#include "pellum/buffers/CBufferPool.h"

namespace flow {

namespace {

struct Sample {
    std::uint32_t bits; ///< 0: there is no such format
    std::uint32_t per_pixel = 1;
};

constexpr Sample sample_of(eDMAPixelFormat format) {
    constexpr std::uint32_t single_plane_16 = 5;
    // The first formats are numbered by depth: 0 to 4 give 8, 10, 12, 14 and 16 bits.
    if (format <= DMA_PIXEL_FORMAT_RAW16) return {8 + 2 * format};
    if (format == single_plane_16 || format == DMA_PIXEL_FORMAT_ARGB565) return {16};
    if (format == DMA_PIXEL_FORMAT_ARGB8888) return {8, 4};
    if (format == DMA_PIXEL_FORMAT_ARGB16) return {16, 4};
    if (format < DMA_PIXEL_FORMAT_YCC4228_1PLANE || format > DMA_PIXEL_FORMAT_COMPONENT10)
        return {0};
    // Even numbers have 8 bits and odd ones 10. In the single-plane 4:2:2 formats a pixel has its
    // luma and one chroma sample; for chroma channels extent_of does the doubling itself.
    return {format % 2 == 0 ? 8u : 10u, format <= DMA_PIXEL_FORMAT_YCC42210_1PLANE ? 2u : 1u};
}

/// What a channel touches, in rows and in bytes of a row.
struct Extent {
    std::uint64_t rows, bytes;
};

/// Nothing for an empty picture. `margins`: the offsets count once, or on both sides.
std::optional<Extent> extent_of(const CISPLogicalDMA& dma, const isp::Channel& channel, bool packed,
                                std::uint32_t margins) {
    const Sample sample = sample_of(dma.pixelFormat);
    // A pyramid's chroma is programmed with its own size, all other chroma with the luma's: also in
    // the temporal filter's references, whose format tells only a sample's bits.
    const bool is_level = dma.pixelFormat >= DMA_PIXEL_FORMAT_COMPONENT8;
    const std::uint32_t across = channel.is_chroma && !is_level ? 2 : 1;
    const std::uint32_t down = channel.is_chroma && is_420(dma.pixelFormat) ? 2 : 1;
    // Signed, so that a window that starts beyond the picture gives a negative count, which is
    // refused below, and doesn't wrap to a huge one.
    std::int64_t columns = dma.width / across, rows = dma.height / down;
    // The window's end is exclusive and is cut to the picture. If either end is 0 there is no
    // window, and the whole picture counts.
    if (dma.endX != 0 && dma.endY != 0) {
        columns = std::min<std::int64_t>(columns, dma.endX) - dma.startX;
        rows = std::min<std::int64_t>(rows, dma.endY) - dma.startY;
    }
    if (sample.bits == 0 || columns <= 0 || rows <= 0) return {};
    // Unpacked samples fill whole bytes. A row of 64 luma samples of 10 bits takes 80 bytes packed
    // and 128 unpacked; its chroma has 32 columns of two samples, and so takes the same.
    const std::uint64_t step = packed ? sample.bits : arch::round_up(sample.bits, 8);
    const std::uint64_t samples =
        (columns + margins * dma.offsetX) * (channel.is_chroma ? 2 : sample.per_pixel);
    return Extent{static_cast<std::uint64_t>(rows) + dma.offsetY, (samples * step + 7) / 8};
}

bool fits_registers(const CISPLogicalDMA& dma, const isp::Channel& channel) {
    const isp::dma::Layout& layout = *isp::dma::layout_of(channel);
    // Puts the value into the field and reads it back; one that is too wide loses its upper bits
    // and comes back different.
    const auto holds = [](isp::Field<> field, std::uint32_t value) {
        return field.of(field(value).bits) == value;
    };
    // The engine works out a compressed layout for every channel that could have one.
    const bool known = dma.pixelFormat <= DMA_PIXEL_FORMAT_RAW16 ||
                       (dma.pixelFormat >= DMA_PIXEL_FORMAT_YCC4228_1PLANE &&
                        dma.pixelFormat <= DMA_PIXEL_FORMAT_YCC42010_2PLANE);
    return (known || !channel.is_compressible) && holds(layout.width, dma.width) &&
           holds(layout.height, dma.height) && holds(layout.offset_x, dma.offsetX) &&
           holds(layout.offset_y, dma.offsetY) &&
           (!channel.writes ||
            (holds(layout.start_x, dma.startX) && holds(layout.end_x, dma.endX) &&
             holds(layout.start_y, dma.startY) && holds(layout.end_y, dma.endY)));
}

/// Sets address, size and stride. Answers the bytes from there to the plane's end, or nothing.
std::optional<std::uint64_t> place(CISPLogicalDMA& dma, const CBuffer& buffer, std::size_t plane,
                                   const Transfer& transfer, std::size_t usual_stride) {
    if (plane >= buffer.Planes().size() || buffer.DataPointer(plane) == nullptr) return {};
    if (transfer.offset > buffer.Size(plane) && !transfer.isTable) return {};
    const std::uint64_t room = buffer.Size(plane) - transfer.offset;
    const std::size_t stride = transfer.stride.value_or(usual_stride);
    dma.addr = reinterpret_cast<std::uintptr_t>(buffer.DataPointer(plane)) + transfer.offset;
    dma.size = transfer.size.value_or(static_cast<std::uint32_t>(room));
    // The channel keeps 16 bits of the stride. The comparison below refuses one that was cut, such
    // as 65600, which would become 64.
    dma.stride = static_cast<std::uint16_t>(stride);
    if (dma.stride != stride || dma.addr % isp::dma::address_alignment != 0) return {};
    return room;
}

/// The header lies at the channel's address, the payload behind it.
bool compress(CISPLogicalDMAFiske& dma, const isp::Channel& channel, const CBuffer& buffer,
              std::size_t plane) {
    constexpr std::uint32_t alignment = isp::dma::compression_alignment, tile_modes = 3;
    // Only buffers of such a pool have a layout of header and payload to read.
    if (!buffer.Owner()->IsCompressBufferPool()) return false;
    const auto [tileMode, headerMode, headerOffset, headerStride, headerSize, dataOffset, dataSize,
                prediction] = buffer.Owner()->CompressConfigGet(plane).words;
    // Kept because the address is about to move to the header, while the payload's offset counts
    // from here.
    const std::uint64_t start = dma.addr;
    if (tileMode >= tile_modes || headerMode > 3 || alignment > headerSize) return false;
    if (headerOffset + headerSize > dataOffset || dataOffset + dataSize > buffer.Size(plane))
        return false;
    dma.addr += headerOffset;
    dma.size = static_cast<std::uint32_t>(buffer.Size(plane) - headerOffset);
    if (dma.addr % alignment != 0 || (start + dataOffset) % alignment != 0) return false;
    const std::optional<Extent> extent = extent_of(dma, channel, true, 2);
    if (!extent) return false;
    // Only a channel that writes is held to the payload's size, of which whole alignment units
    // count.
    if (channel.writes && extent->rows * extent->bytes > dataSize / alignment * alignment)
        return false;

    dma.DMACompTileModeConfig(static_cast<unsigned char>(tileMode));
    dma.DMACompHdrModeConfig(static_cast<unsigned char>(headerMode), 0, prediction & 1);
    dma.DMACompBfrConfig(headerStride, headerSize, start + dataOffset, dataSize, 0);
    return true;
}

bool program_linear(CISPLogicalDMAFiske& dma, const Transfer& transfer, std::uint64_t room) {
    if (transfer.ringBytes == 0) return dma.size <= room;
    // With a ring, the channel touches only the ring's memory, however many bytes pass through it,
    // so its blocks are what must fit. 100 bytes make 2 blocks, which need 128 bytes of room.
    const _sCmpnDmaParameterCmpn ring = {transfer.ringContext, 1, transfer.RingBlocks(), 0, {}};
    dma.DMACmpnConfig(&ring, nullptr);
    return std::uint64_t{ring.numBlocks} * Transfer::ringBlock <= room;
}

// Chroma gets its offsets and window in its own units, but width and height stay the luma's, and
// extent_of divides those. In 4:2:0 a window at x 16 that is 32 wide becomes 8 to 24 for chroma.
void describe(CISPLogicalDMA& dma, const isp::Channel& channel, const Transfer& transfer) {
    const sFlowWindow &picture = transfer.picture, &window = transfer.window;
    const int across = channel.is_chroma && has_two_planes(transfer.format) ? 2 : 1;
    const int down = channel.is_chroma && is_420(transfer.format) ? 2 : 1;
    dma.width = picture.width;
    dma.height = picture.height;
    dma.offsetX = picture.x / across;
    dma.offsetY = picture.y / down;
    dma.startX = static_cast<std::uint16_t>(window.x / across);
    dma.startY = static_cast<std::uint16_t>(window.y / down);
    dma.endX = static_cast<std::uint16_t>((window.x + window.width) / across);
    dma.endY = static_cast<std::uint16_t>((window.y + window.height) / down);
    dma.pixelFormat = transfer.format;
    dma.packType = transfer.packType;
    dma.formatBit17 = transfer.isAlgorithmData;
    dma.offset = transfer.sampleOffset;
    dma.replicateEn = channel.bytes == isp::dma::linear_bytes;
}

bool set_up(CISPLogicalDMAFiske& dma, const CBuffer& buffer, std::size_t plane,
            const Transfer& transfer) {
    const isp::Channel& channel = isp::map.channels[dma.dmaId];
    const bool linear = channel.bytes == isp::dma::linear_bytes;
    // This comes first because the register and extent checks read the channel's fields, not the
    // transfer.
    describe(dma, channel, transfer);
    const std::optional room =
        place(dma, buffer, plane, transfer, linear ? 0 : buffer.Stride(plane));
    if (!room) return false;
    // Linear channels leave here, before the checks of picture size and stride, which mean nothing
    // for a run of bytes.
    if (linear) return program_linear(dma, transfer, *room);
    if (!fits_registers(dma, channel)) return false;
    if (transfer.compressed) return compress(dma, channel, buffer, plane);
    if (dma.stride % isp::dma::address_alignment != 0) return false;
    // A table may lie outside this buffer, so the room isn't compared for it.
    if (transfer.isTable) return true;
    const std::optional extent = extent_of(dma, channel, transfer.packType == FE_PIXEL_PACKED, 1);
    // The last row needs only its own bytes, not a full stride: 48 rows of 64 bytes at a stride of
    // 128 need 47 * 128 + 64 = 6080. extent_of never answers with zero rows, so the subtraction
    // can't wrap.
    return extent && extent->bytes <= dma.stride &&
           (extent->rows - 1) * dma.stride + extent->bytes <= *room;
}

} // namespace

bool program(CISPLogicalDMAFiske& dma, const CBuffer& buffer, std::size_t plane,
             const Transfer& transfer) {
    const bool compressible = CISPLogicalDMAFiske::compressionSanityCheck(dma.dmaId);
    dma.setCompEn(transfer.compressed && compressible);
    // A compressed transfer on a channel that can't compress is refused before set_up touches
    // anything, and the channel is turned off.
    dma.Enable((compressible || !transfer.compressed) && set_up(dma, buffer, plane, transfer));
    return dma.enabled;
}

bool program_bytes(CISPLogicalDMA& dma, const CBuffer& buffer, std::size_t plane,
                   const Transfer& transfer) {
    // No geometry is set here, so the size alone is compared. Without one in the transfer it is
    // the rest of the plane.
    const std::optional room = place(dma, buffer, plane, transfer, 0);
    dma.Enable(room && dma.size <= *room);
    return dma.enabled;
}

} // namespace flow
