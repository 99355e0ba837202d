/*
 * Copies a warp's description out of the host's parameter block and refuses it unless the tiles
 * fit the scaler's limits and both pictures' memory. Read goes from the header to the formats, the
 * buffers, the tiles and at last the matrices, and each step relies on the ones before it. Locate
 * turns a tile into the address, stride and offsets of one plane's channel. The check runs it for
 * each plane just for its refusal; WindowOf runs it again when the window itself is wanted.
 */
#include "camera/IspEngine/agent/WarpJob.h"

#include "camera/IspEngine/driver/CISPBESProcDrv.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/IspEngine/registers/stage_access.h"

#include <bit>

isp::Refusal WarpJob::Read(isp::HostBytes parameters) {
    sCIspGeneralProcessParamHeader header;
    ISP_REQUIRE_TEXT("pProcessParam != 0", isp::copy_from(parameters, 0, header));
    // An offset of 0 stands for a missing tile description, which is refused. From here on the
    // checks use the copy in `info`, not the host's block.
    const std::uint64_t tilesAt = header.offsets[CISP_GENERAL_PROCESS_PARAM_STABILIZATION];
    ISP_REQUIRE_TEXT("NULL != pPicTileInfo",
                     tilesAt != 0 && isp::copy_from(parameters, tilesAt, info));

    // This offset lies right behind the header, and is read only if the descriptor count reaches
    // that far. While it is 0, the settings given to the constructor stay in force.
    std::uint32_t compressionAt = 0;
    if (header.totDescriptors > CISP_GENERAL_PROCESS_PARAM_COMPRESS)
        isp::copy_from(parameters, sizeof(header), compressionAt);
    bringsCompression = compressionAt != 0;
    if (bringsCompression)
        ISP_REQUIRE_TEXT("offset + sizeof(compressCfg) <= paramSize",
                         isp::copy_from(parameters, compressionAt, compressCfg));

    const _sCBesWarpPicTileInfo* const pPicTileInfo = &info;
    ISP_REQUIRE(0 < (pPicTileInfo->tileCount & 0xFF));
    ISP_REQUIRE(SCBESWARPCMD_MAXIMUM_NBR >= (pPicTileInfo->tileCount & 0xFF));
    ISP_REQUIRE(sharpnessKnob <= MAX_SCALER_SHARPNESS_KNOB_LEVEL);
    // The order matters: this sets the plane counts and sample sizes, CheckPictures then makes
    // sure that the buffers and planes exist, and only after that may Locate dereference them.
    ISP_TRY(DecodeFormats());
    ISP_TRY(CheckPictures());
    std::size_t slices = 0;
    for (const sCBesWarpCmd& tile : Tiles()) {
        ISP_TRY(Check(&tile));
        // Added after the tile's check, which has limited its count to MAX_BES_WARP_SLICES.
        slices += tile.warpSliceCount;
    }

    // The matrices of all tiles follow the tile description in one run: tiles with 3 and 5 slices
    // need 8 of them. Their length is compared with the block's before anything is allocated or
    // copied.
    const std::uint64_t matricesAt = tilesAt + sizeof(info), bytes = slices * sizeof(sWarpMatrix);
    ISP_REQUIRE_TEXT("offset + sizeof(warpArray) <= paramSize",
                     matricesAt + bytes <= parameters.size());
    ISP_REQUIRE_TEXT("NULL != warpArray", warpArray.Resize(slices));
    std::memcpy(warpArray.All().data(), parameters.data() + matricesAt, bytes);
    return nullptr;
}

isp::Refusal WarpJob::DecodeFormats() {
    static constexpr eDMAPixelFormat inputs[] = {
        DMA_PIXEL_FORMAT_YCC4208_2PLANE, DMA_PIXEL_FORMAT_YCC4228_1PLANE,
        DMA_PIXEL_FORMAT_YCC42010_2PLANE, DMA_PIXEL_FORMAT_YCC42210_1PLANE};
    const std::uint32_t inputFormat = info.inputFormat, outputFormat = info.outputFormat;
    // These are singled out so that the refusal names the reason; the test for the supported
    // outputs would turn them away as well.
    const bool isPicOut422 = outputFormat == GENERAL_PROCESS_OUTPUT_YCC422 ||
                             outputFormat == GENERAL_PROCESS_OUTPUT_YCC422_10 ||
                             outputFormat == GENERAL_PROCESS_OUTPUT_YCC422_10_PACKED;
    const bool packed = outputFormat == GENERAL_PROCESS_OUTPUT_YCC420_10_PACKED;
    const bool deep = packed || outputFormat == GENERAL_PROCESS_OUTPUT_YCC420_10;
    // The format is the index into `inputs` below, so this bound has to come first.
    ISP_REQUIRE(inputFormat <= CISP_INPUT_FORMAT_YCC422_10);
    ISP_REQUIRE(0 == isPicOut422);
    ISP_REQUIRE_TEXT("outputFormat == 0 || outputFormat == 18 || outputFormat == 19",
                     deep || outputFormat == GENERAL_PROCESS_OUTPUT_YCC420);

    // A 10-bit sample takes 10 bits when packed and 16 otherwise. Only the output format tells
    // which, and the answer holds for a 10-bit input too: with an 8-bit output, such an input is
    // read as 16 bits per sample.
    const std::uint32_t deepBits = packed ? 10 : 16;
    packType = packed ? FE_PIXEL_PACKED : FE_PIXEL_UNPACKED;
    Picture &in = pictures[INPUT], &out = pictures[OUTPUT];
    in.format = inputs[inputFormat];
    // Relies on the enum's order: a one-plane format added to `inputs` must have a value below the
    // first two-plane one.
    in.planes = in.format >= DMA_PIXEL_FORMAT_YCC4208_2PLANE ? 2 : 1;
    if (inputFormat >= CISP_INPUT_FORMAT_YCC420_10) in.bits = deepBits;
    // An 8-bit output keeps the members' initial values: two planes, 8 bits a sample and the
    // scaler's 8-bit format.
    if (!deep) return nullptr;
    out.format = DMA_PIXEL_FORMAT_YCC42010_2PLANE;
    out.bits = deepBits;
    scalerFormat = BES_PROC_OUTPUT_YCC420_10;
    return nullptr;
}

isp::Refusal WarpJob::CheckPictures() const {
    // The plane's number is compared before its pointer is asked for. The buffer itself is
    // dereferenced unconditionally, so both null tests must precede the first call.
    const auto has = [this](Side side, std::size_t plane) {
        const CBuffer& it = *pictures[side].buffer;
        return plane < it.Planes().size() && it.DataPointer(plane) != nullptr;
    };
    const bool isPicIn422 = pictures[INPUT].planes == 1;
    ISP_REQUIRE_TEXT("NULL != picIn", pictures[INPUT].buffer != nullptr);
    ISP_REQUIRE_TEXT("NULL != picOut", pictures[OUTPUT].buffer != nullptr);
    ISP_REQUIRE_TEXT(isPicIn422 ? "NULL != pPicIn" : "NULL != pPicInLuma", has(INPUT, 0));
    ISP_REQUIRE_TEXT("NULL != pPicInChroma", isPicIn422 || has(INPUT, 1));
    ISP_REQUIRE_TEXT("NULL != pPicOutLuma", has(OUTPUT, 0));
    // The output has two planes in every case, because DecodeFormats refuses 4:2:2 there.
    ISP_REQUIRE_TEXT("NULL != pPicOutChroma", has(OUTPUT, 1));
    if (!IsCompressed(INPUT)) return nullptr;
    ISP_REQUIRE_TEXT("(pPicTileInfo->tileCount & 0xFF) == 0x1", info.tileCount == 1);
    ISP_REQUIRE(!isPicIn422);
    return nullptr;
}

isp::Refusal WarpJob::Check(const sCBesWarpCmd* cmd) const {
    // The warp's grid has at most 255 cells of 32 pixels.
    constexpr std::uint32_t largestInput = 8191, largestOutput = 8160;
    const std::uint32_t inWidth = cmd->inputW, inHeight = cmd->inputH;
    const std::uint32_t outWidth = cmd->outputW, outHeight = cmd->outputH;
    ISP_REQUIRE(cmd->warpSliceCount <= MAX_BES_WARP_SLICES);
    // Being a power of two isn't enough, and neither is the range: 48 fails the first test and 256
    // the last.
    ISP_REQUIRE_TEXT("warpSliceHeight is 16, 32, 64 or 128",
                     std::has_single_bit(cmd->warpSliceHeight) && cmd->warpSliceHeight >= 16 &&
                         cmd->warpSliceHeight <= 128);
    ISP_REQUIRE(inWidth != 0);
    ISP_REQUIRE(inHeight != 0);
    // The output is 4:2:0 and Locate halves its size for chroma, so an odd width or height would
    // lose a part of a pair or a row.
    ISP_REQUIRE(outWidth % 2 == 0);
    ISP_REQUIRE(outHeight % 2 == 0);
    ISP_REQUIRE(outWidth >= 128);
    ISP_REQUIRE(outHeight >= 64);
    ISP_REQUIRE(inWidth <= largestInput && inHeight <= largestInput);
    ISP_REQUIRE(outWidth <= largestOutput && outHeight <= largestOutput);
    const std::uint32_t hScale = isp::scale_of(inWidth, outWidth);
    const std::uint32_t vScale = isp::scale_of(inHeight, outHeight);
    ISP_REQUIRE(hScale >= 0x4000);
    ISP_REQUIRE(vScale >= 0x4000);
    // The windows are thrown away. What counts is that each plane is tried, since chroma has a
    // stride and a size of its own.
    for (const Side side : {INPUT, OUTPUT})
        for (std::size_t plane = 0; plane < pictures[side].planes; ++plane) {
            Window window;
            ISP_TRY(Locate(*cmd, side, plane, window));
        }
    return nullptr;
}

WarpJob::Window WarpJob::WindowOf(const sCBesWarpCmd& tile, Side side, std::size_t plane) const {
    Window window;
    // Meant for a tile of a job that Read has accepted. The same call has then succeeded once, so
    // a refusal here is a broken contract and not bad input.
    ISP_MUST(ASSERT, Locate(tile, side, plane, window));
    return window;
}

namespace {

/// The channel finds the window's rows through the header, and keeps within both areas.
isp::Refusal locate_compressed(const CBuffer::Plane& plane, const sCIspCompressPlaneConfig& cfg,
                               WarpJob::Window& it) {
    const auto start = reinterpret_cast<std::uintptr_t>(plane.block);
    it.compression = &cfg;
    // Header and payload are both counted from the plane's start. With the block at 0x10000,
    // headerOffset 0x80, headerSize 0x200 and dataOffset 0x400, the header runs from 0x10080 to
    // 0x10280 and the payload starts at 0x10400, so they don't overlap.
    it.addr = start + cfg.headerOffset;
    it.stride = cfg.headerStride;
    it.payload = start + cfg.dataOffset;
    it.size = static_cast<std::uint32_t>(plane.size);
    ISP_REQUIRE_TEXT("addr == (addr>>7<<7)", it.addr % isp::dma::compression_alignment == 0);
    ISP_REQUIRE_TEXT("cmpBase >= (size_t)addr + hdrSize", it.payload >= it.addr + cfg.headerSize);
    ISP_REQUIRE_TEXT("(cmpBase - (size_t)addr) + cmpSize <= size",
                     std::uint64_t{cfg.dataOffset} + cfg.dataSize <= it.size &&
                         cfg.headerOffset < it.size);
    return nullptr;
}

/// A channel's address is a multiple of 64; the rest of the way to the window is counted in units,
/// pixels or pairs, of `unitBits`. `it` has the window's place in the plane at first.
isp::Refusal locate_plain(const CBuffer::Plane& plane, std::uint64_t unitBits, std::uint64_t units,
                          std::uint64_t rows, WarpJob::Window& it) {
    constexpr std::uint32_t alignment = isp::dma::address_alignment;
    // The end of the window's row in bytes, rounded up. For packed 10-bit luma, 128 pixels from
    // pixel 6 on end at bit 1340, which makes 168 bytes.
    const std::uint64_t stride = plane.stride, rowEnd = ((it.offsetX + units) * unitBits + 7) / 8;
    ISP_REQUIRE_TEXT("stride == (stride>>6<<6)",
                     stride % alignment == 0 && stride <= isp::dma::stride.mask());
    // The last row counts only up to its own end, so a plane needn't have a full stride behind it.
    ISP_REQUIRE_TEXT("the tile lies inside its picture",
                     rowEnd <= stride && (it.offsetY + rows - 1) * stride + rowEnd <= plane.size);

    // Packed samples don't end at a byte: there the channel counts from the row's start.
    const std::uint64_t skipped = unitBits % 8 == 0 ? it.offsetX : 0;
    // For 8-bit luma with the block at 4096, a stride of 256 and a window at (100, 2), the
    // position is 4096 + 512 + 100 = 4708. The address becomes 4672, and the 36 bytes left over
    // become offsetX 36. With packed 10-bit samples the position is the row's start, 4608, and
    // offsetX stays 100.
    const std::uint64_t position = reinterpret_cast<std::uintptr_t>(plane.block) +
                                   it.offsetY * stride + skipped * unitBits / 8;
    const std::uint64_t restBits = position % alignment * 8;
    // The bytes below the aligned address must make whole units, or no offset could express them.
    // Packed 10-bit luma that starts 16 bytes past a multiple of 64 leaves 128 bits and is
    // refused.
    ISP_REQUIRE_TEXT("(leftOver % pixelSize == 0)", restBits % unitBits == 0);
    it.addr = position - position % alignment;
    it.stride = static_cast<std::uint32_t>(stride);
    it.offsetX = static_cast<std::uint32_t>(it.offsetX - skipped + restBits / unitBits);
    // The rows are already part of the address; leaving them here would count them twice.
    it.offsetY = 0;
    return nullptr;
}

} // namespace

isp::Refusal WarpJob::Locate(const sCBesWarpCmd& tile, Side side, std::size_t plane,
                             Window& it) const {
    const Picture& picture = pictures[side];
    const CBuffer::Plane& memory = picture.buffer->Planes()[plane];
    const bool reads = side == INPUT;
    const std::uint32_t x = reads ? tile.inputStartX : tile.outputStartX;
    const std::uint32_t y = reads ? tile.inputStartY : tile.outputStartY;
    // Chroma has half the columns, counted in pairs, and half the rows: a tile at (64, 32) starts
    // at pair 32 of row 16. The window's width and height stay those of the tile for both planes.
    const std::uint32_t halving = plane != 0 ? 2 : 1;
    // Clears the compression pointer and the fields that go with it, which the plain path never
    // writes.
    it = {};
    it.width = reads ? tile.inputW : tile.outputW;
    it.height = reads ? tile.inputH : tile.outputH;
    it.offsetX = x / halving;
    it.offsetY = y / halving;

    if (IsCompressed(side)) {
        const sCIspCompressPlaneConfig& cfg = reads ? compressCfg.inputCompressCfg[0][plane]
                                                    : compressCfg.outputCompressCfg[0][plane];
        if (reads) ISP_REQUIRE(cfg.tileMode == CISP_COMPRESS_TILE_MODE_32x4);
        if (!reads) ISP_REQUIRE(cfg.tileMode == CISP_COMPRESS_TILE_MODE_16x8);
        ISP_TRY(locate_compressed(memory, cfg, it));
    } else {
        // In one plane an odd start would exchange Cb and Cr.
        if (picture.planes == 1) ISP_REQUIRE_TEXT("inputStartX % 2 == 0", x % 2 == 0);
        // A unit is what one step of offsetX covers: a Cb and Cr pair in a chroma plane, a luma
        // sample with one chroma sample in a one-plane picture, or a single luma sample. Unpacked
        // 10-bit chroma thus has units of 32 bits.
        const std::uint32_t samples = plane != 0 || picture.planes == 1 ? 2 : 1;
        ISP_TRY(locate_plain(memory, samples * picture.bits, it.width / halving,
                             it.height / halving, it));
    }
    // Tested last because locate_plain shrinks the offsets: whole-byte units leave fewer than 64
    // and no rows. Packed and compressed planes can keep a large offsetX, so the limit still
    // matters.
    const std::uint32_t largestOffset = isp::dma::reading.offset_x.mask();
    ISP_REQUIRE_TEXT("offsetX and offsetY fit the channel",
                     it.offsetX <= largestOffset && it.offsetY <= largestOffset);
    return nullptr;
}
