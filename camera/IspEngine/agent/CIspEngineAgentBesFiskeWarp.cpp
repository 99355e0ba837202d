// A job that has been checked, tile by tile.

#include "camera/IspEngine/agent/CIspEngineAgentBesFiske.h"
#include "camera/IspEngine/registers/routes.h"

#include <bit>

namespace {

constexpr std::uint8_t warping_scaler = 0;
constexpr std::uint8_t scaler_section = 26;
constexpr _eISPHWFiskeDMAId grid_channel = 153;
/// By side, plain and compressed, and plane.
constexpr _eISPHWFiskeDMAId warp_channels[2][2][2] = {{{151, 152}, {147, 149}},
                                                      {{158, 159}, {154, 156}}};

// By side and plane.
constexpr const char* enabled_texts[2][2] = {
    {"Enable the BES Input: addrY %p strideInY %d width %d height %d\n",
     "Enable the BES Input: addrC %p strideInC %d width %d height %d\n"},
    {"Enable the BES Output: addrY %p strideOutY %d width %d height %d\n",
     "Enable the BES Output: addrC %p strideOutC %d width %d height %d\n"}};
constexpr const char* tiled_texts[2][2] = {
    {"Set up input tiled Luma: headersize %d datasize %d total %lu\n",
     "Set up input tiled Chroma: headersize %d datasize %d total %lu\n"},
    {"Set up output tiled Luma: headersize %d datasize %d total %lu\n",
     "Set up output tiled Chroma: headersize %d datasize %d total %lu\n"}};

/// Narrower pictures get more lines of the scaler's memory.
constexpr std::uint32_t line_configuration(std::uint32_t width) {
    return width > 2304 ? 0 : width > 1536 ? 1 : width > 1152 ? 2 : 3;
}

} // namespace

CIspEngineAgentBesFiske::Sizes CIspEngineAgentBesFiske::PicWarpTileProcess(const WarpJob& job) {
    const bool decompresses = job.IsCompressed(WarpJob::INPUT);
    const bool compresses = job.IsCompressed(WarpJob::OUTPUT);
    const bool tileMode = job.info.tileMode != 0 || decompresses;
    const sCBesWarpCmd& first = job.Tiles().front();
    ISP_LOG(50, "inputFormat=%d, outputFormat=%d\n", job.info.inputFormat, job.info.outputFormat);
    ISP_LOG(30, "tileInfo: tCount %d compEn[%d %d] inW[0] %d inH[0] %d outW[0] %d outH[0] %d\n",
            job.info.tileCount, decompresses, compresses, first.inputW, first.inputH, first.outputW,
            first.outputH);
    ISP_LOG(50, "original isTileMode=%d\n", job.info.tileMode);
    if (decompresses) ISP_LOG(50, "inCompEn: %d, forcing isTileMode=%d\n", decompresses, tileMode);
    std::uint32_t written[2] = {};
    const sWarpMatrix* matrices = job.warpArray.All().data();
    for (const sCBesWarpCmd& tile : job.Tiles()) {
        std::uint32_t words = 0;
        hDrv->SetWarperM3DmaBuffer(matrices, tile.warpSliceCount, tile.warpSliceHeight, tile.inputW,
                                   tile.inputH, tile.outputW, tile.outputH, 0, 0, 1,
                                   pWarpM3DmaBuffer, stripWords, &words);
        matrices += tile.warpSliceCount;
        SetUpScaler(job, tile, tileMode, words != 0);
        for (const unsigned int section : {26, 27, 41})
            pDmaManager->DisableAllDMABySection(section);
        for (const WarpJob::Side side : {WarpJob::INPUT, WarpJob::OUTPUT})
            for (std::size_t plane = 0; plane < job.pictures[side].planes; ++plane)
                SetUpChannel(job, tile, side, plane, side == WarpJob::OUTPUT ? written[plane] : 0);
        SetUpGrid(words);
        RunTile(tileMode);
        if (!compresses) continue;
        const std::uint32_t mask = isp::dma::tile_offset.mask();
        written[0] = hDrv->GetBesProcCompDmaDstLumaTileOffset() & mask;
        written[1] = hDrv->GetBesProcCompDmaDstChromaTileOffset() & mask;
        ISP_LOG(50, "luma offset %d\n", written[0]);
        ISP_LOG(50, "chroma offset %d\n", written[1]);
    }
    return {written[0], written[1]};
}

void CIspEngineAgentBesFiske::SetUpScaler(const WarpJob& job, const sCBesWarpCmd& tile,
                                          bool tileMode, bool withGrid) {
    constexpr std::uint32_t all_taps = 7, grid_from_core = 3, grid_from_steps = 0;
    constexpr std::uint8_t from_tiles = 3, from_stream = 4;
    const WarpJob::Picture& in = job.pictures[WarpJob::INPUT];
    ISP_LOG(50, tileMode ? "Program BES to Tile mode\n" : "Program BES to Streaming mode\n");
    ISP_LOG(50, "Enable the BES Output:in (%d %d) (%d %d) out (%d %d) (%d %d)\n", tile.inputStartX,
            tile.inputStartY, tile.inputW, tile.inputH, tile.outputStartX, tile.outputStartY,
            tile.outputW, tile.outputH);
    const auto sliceCode = static_cast<std::uint32_t>(std::countr_zero(tile.warpSliceHeight) - 3);
    for (std::uint8_t scaler = 0; scaler < (tileMode ? 1 : 2); ++scaler) {
        hDrv->SetOutputPictureSizeFormat(tile.inputW, tile.inputH, tile.outputW, tile.outputH, 0,
                                         job.scalerFormat, 1, 1, scaler, true, job.sharpnessKnob,
                                         in.format, false);
        hDrv->SetSrcSize(tile.inputW, tile.inputH, scaler);
        hDrv->SetupWarpConfig(sliceCode, 1, 1, all_taps, line_configuration(tile.inputW), 0, 0,
                              scaler, !tileMode, 0, withGrid ? grid_from_core : grid_from_steps,
                              !withGrid);
    }
    hDrv->ConfigInputSource(warping_scaler, tileMode ? from_tiles : from_stream);
    hDrv->EnableScaler(true, warping_scaler);
    hDrv->SetBesProcTileConfig(warping_scaler, true, in.planes == 2,
                               job.IsCompressed(WarpJob::OUTPUT));
}

/// `written`: the bytes of a compressed plane that earlier tiles have taken.
void CIspEngineAgentBesFiske::SetUpChannel(const WarpJob& job, const sCBesWarpCmd& tile,
                                           WarpJob::Side side, std::size_t plane,
                                           std::uint32_t written) {
    const WarpJob::Window it = job.WindowOf(tile, side, plane);
    const bool compressed = job.IsCompressed(side);
    CISPLogicalDMAFiske& dma =
        *pDmaManager->GetDma(warp_channels[side][compressed][plane], compressed);
    dma.addr = it.addr;
    dma.stride = static_cast<std::uint16_t>(it.stride);
    dma.width = static_cast<std::uint16_t>(it.width);
    dma.height = static_cast<std::uint16_t>(it.height);
    dma.offsetX = it.offsetX;
    dma.offsetY = it.offsetY;
    dma.size = it.size;
    dma.pixelFormat = job.pictures[side].format;
    dma.packType = job.packType;
    dma.replicateEn = false; // that is for words without samples
    if (const sCIspCompressPlaneConfig* const cfg = it.compression) {
        dma.DMACompTileModeConfig(static_cast<unsigned char>(cfg->tileMode));
        dma.DMACompHdrModeConfig(static_cast<unsigned char>(cfg->headerMode), 0,
                                 static_cast<unsigned char>(cfg->dataP));
        dma.DMACompBfrConfig(cfg->headerStride, cfg->headerSize, it.payload, cfg->dataSize,
                             written);
        ISP_LOG(50, tiled_texts[side][plane], cfg->headerSize, cfg->dataSize,
                static_cast<unsigned long>(it.size));
    }
    dma.Enable(true);
    ISP_LOG(50, enabled_texts[side][plane], reinterpret_cast<void*>(it.addr), it.stride, it.width,
            it.height);
}

void CIspEngineAgentBesFiske::SetUpGrid(std::uint32_t words) {
    if (words == 0) return void(ISP_LOG(50, "actualSizeInWord = %d, NO DMA input to M3\n", words));
    ISP_LOG(50, "actualSizeInWord = %d, enable DMA input to M3: %p\n", words,
            static_cast<void*>(pWarpM3DmaBuffer));
    CISPLogicalDMA& dma = *pDmaManager->GetDma(grid_channel, false);
    dma.addr = reinterpret_cast<std::uintptr_t>(pWarpM3DmaBuffer);
    dma.width = dma.height = dma.stride = 0;
    dma.size = words;
    dma.pixelFormat = DMA_PIXEL_FORMAT_ARGB8888;
    dma.packType = FE_PIXEL_UNPACKED;
    dma.formatBit17 = true;
    dma.Enable(true);
}

void CIspEngineAgentBesFiske::RunTile(bool tileMode) {
    const eDataSource source{tileMode ? 38u : 37u};
    pIspClient->DataDestinationConfig(source, isp::destination_of(scaler_section), reqId);
    ISP_LOG(50, "Starting the trigger the source: %d \n", source);
    pIspClient->SourceGo(source, reqId, dmaId, semaProcDone, 0, tileMode ? 0 : 2, false);
    pellum::port::wait(semaProcDone, PELLUM_FOR_EVER);
    ISP_LOG(50, "waited out the trigger the source: %d \n", source);
}
