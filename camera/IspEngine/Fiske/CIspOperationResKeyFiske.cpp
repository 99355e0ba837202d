#include "camera/IspEngine/Fiske/CIspOperationResKeyFiske.h"

#include "arch/round_up.h"
#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "camera/IspEngine/registers/blocks/vision.h"

namespace {

namespace detector_block = isp::vision::key;

/// By slot. The result has none.
constexpr _eISPHWFiskeDMAId res_key_channels[] = {182, 184, 183, 185, 186, 187};

/// The points' buffer is one line, whatever shape it was given.
std::uint64_t point_bytes(const CIspOperationFiske::_sBufferInfo& buffer) {
    return arch::round_up(std::uint64_t{buffer.width} * buffer.height, isp::dma::address_alignment);
}

constexpr std::uint32_t raw_pixel_size(std::uint32_t format) {
    return format == CISP_INPUT_FORMAT_RAW16 ? 2 : 1;
}

} // namespace

CIspOperationResKeyFiske::CIspOperationResKeyFiske(const char* name, CObject* parent,
                                                   const Config* pConfig, void* pSharedMemoryBuffer,
                                                   std::size_t size)
    : CIspOperationFiske(
          name, parent, {eDataSource{30}, 31, 20, 31, GPISP_GC_PRIMITIVE_VELMO_RES_KEY},
          SharedMemory("pSharedMemoryBuffer", pSharedMemoryBuffer, size, sharedMemorySize())) {
    if (pConfig != nullptr) setConfig(*pConfig);
}

// --- settings ------------------------------------------------------------------------------------

isp::Refusal CIspOperationResKeyFiske::Check(const Config& cfg) {
    ISP_REQUIRE(cfg.usingRes == 0);
    ISP_REQUIRE(cfg.usingKey == 1);
    ISP_REQUIRE(cfg.key.bypass == 0);
    ISP_REQUIRE(cfg.key.bypassGlobLUT == 1);
    return nullptr;
}

void CIspOperationResKeyFiske::setConfig(const Config& cfg) {
    using namespace detector_block;
    static constexpr Run run = {48, {base, last}};
    ISP_MUST(PRE, Check(cfg));
    SetPackets({&run, 1});
    set(ValuesOf(run, 0), input_size(cfg.inputWidth, cfg.inputHeight), input_is_luma(true),
        isp::vision::resizer::bypass.in(resizer_stage)(true));

    const sCIspGeneralProcessParamKey& key = cfg.key;
    const Values values = ValuesOf(run, stage);
    set(values, bypass(key.bypass), flow(key.flow), mode(key.mode), suppress(key.nonMaxSuppress),
        response_shift(key.responseShift), look_up_bypass(key.bypassGlobLUT),
        pared_grid_on(key.paredGridEn), subsample_x(key.subSampX), subsample_y(key.subSampY),
        response_output[0](key.keyOutputResp0), response_output[1](key.keyOutputResp1),
        pared_grid_outputs(key.paredGridNumOut));
    set(values, channels(key.flow1NumChans), bit_width(key.flow1BitWidth),
        blur_kernel[0](key.flow1BlurKernel0), blur_kernel[1](key.flow1BlurKernel1),
        blur_kernel[2](key.flow1BlurKernel2), blur_output[0](key.flow1OutputBlur0),
        blur_output[1](key.flow1OutputBlur1), extra_test(key.flow1ExtraTestEn),
        extra_test_threshold(key.flow1ExtraTestThresh));
    set(values, source_size(cfg.inputWidth, cfg.inputHeight),
        tiles_start(key.activeStartX, key.activeStartY), tile_size(key.blockSizeX, key.blockSizeY));
    for (std::uint32_t row = 0; row < tiles; ++row)
        set_row(values, thresholds[row * tiles], key.responseMapThreshold[row], tiles);
    set(values, norm[0](key.keyNorm0), norm[1](key.keyNorm1), output_shift(key.keyOutShift),
        most(key.keyOutMax), most_in_row(key.keyLineMax));
    set(values, pared_grid_start(key.paredGridStartX, key.paredGridStartY),
        pared_cell_size(key.paredBlockSizeX, key.paredBlockSizeY), pared_columns(key.numParedGridX),
        pared_rows(key.numParedGridY));
}

void CIspOperationResKeyFiske::InfoKeyConfig(const Config& cfg, int level) {
#define SHOW(field) PELLUM_MESSAGE(level, #field " = %d", cfg.field)
    SHOW(usingRes), SHOW(usingKey), SHOW(inputWidth), SHOW(inputHeight), SHOW(inputFormat);
    SHOW(key.bypass), SHOW(key.flow), SHOW(key.mode), SHOW(key.nonMaxSuppress);
    SHOW(key.responseShift), SHOW(key.bypassGlobLUT), SHOW(key.paredGridEn);
    SHOW(key.subSampX), SHOW(key.subSampY), SHOW(key.keyOutputResp0), SHOW(key.keyOutputResp1);
    SHOW(key.paredGridNumOut), SHOW(key.flow1NumChans), SHOW(key.flow1BitWidth);
    SHOW(key.flow1BlurKernel0), SHOW(key.flow1BlurKernel1), SHOW(key.flow1BlurKernel2);
    SHOW(key.flow1OutputBlur0), SHOW(key.flow1OutputBlur1);
    SHOW(key.flow1ExtraTestEn), SHOW(key.flow1ExtraTestThresh);
    SHOW(key.activeStartX), SHOW(key.activeStartY), SHOW(key.blockSizeX), SHOW(key.blockSizeY);
    for (int y = 0; const auto& row : cfg.key.responseMapThreshold)
        PELLUM_MESSAGE(level, "key.responseMapThreshold[%d][0~4] = %d %d %d %d %d", y++, row[0],
                       row[1], row[2], row[3], row[4]);
    SHOW(key.keyNorm0), SHOW(key.keyNorm1), SHOW(key.keyOutShift);
    SHOW(key.keyOutMax), SHOW(key.keyLineMax);
    SHOW(key.paredGridStartX), SHOW(key.paredGridStartY);
    SHOW(key.paredBlockSizeX), SHOW(key.paredBlockSizeY);
    SHOW(key.numParedGridX), SHOW(key.numParedGridY);
#undef SHOW
}

// --- buffers -------------------------------------------------------------------------------------

isp::Refusal CIspOperationResKeyFiske::Check(std::size_t slot, const _sBufferInfo& buffer,
                                             std::uint64_t room) {
    constexpr isp::Refusal outside = "Insufficient buf. size: Action Buffer out of bound";
    constexpr std::uint32_t alignment = isp::dma::address_alignment;
    if (slot == RES_KEY_RESULT) return sizeof(sCIspResKeyResult) <= room ? nullptr : outside;

    const std::uint32_t fmt = buffer.format, pixelSize = raw_pixel_size(fmt);
    const std::uint64_t leftOver = buffer.Address() % alignment;
    ISP_REQUIRE(fmt == CISP_INPUT_FORMAT_RAW8 || fmt == CISP_INPUT_FORMAT_RAW16);
    ISP_REQUIRE((leftOver % pixelSize == 0));
    if (slot == RES_KEY_POINTS) {
        ISP_REQUIRE_TEXT("offsetX == 0", leftOver == 0);
        return point_bytes(buffer) <= room ? nullptr : outside;
    }

    if (slot == RES_KEY_INPUT) {
        // A detector that gets no pixels never ends.
        ISP_REQUIRE(buffer.width != 0);
        ISP_REQUIRE(buffer.height != 0);
    }
    const std::uint64_t row = std::uint64_t{buffer.width} * pixelSize, stride = buffer.stride;
    ISP_REQUIRE_TEXT("stride == (stride>>6<<6)",
                     stride % alignment == 0 && stride <= isp::dma::stride.mask());
    ISP_REQUIRE_TEXT("src.r.Size.f.Width == width", buffer.width <= isp::dma::reading.width.mask());
    ISP_REQUIRE_TEXT("src.r.Size.f.Height == height",
                     buffer.height <= isp::dma::reading.height.of(~0u));
    if (buffer.height == 0) return room != 0 ? nullptr : outside;
    ISP_REQUIRE(row <= stride);
    return (buffer.height - 1) * stride + std::max<std::uint64_t>(row, 1) <= room ? nullptr
                                                                                  : outside;
}

void CIspOperationResKeyFiske::configDMA(CISPLogicalDMAManagerFiske* pDmaManager,
                                         Buffers buffers) const {
    const std::size_t nbrOfBuffer = buffers.size();
    PELLUM_CHECK(ASSERT, nbrOfBuffer == GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT);
    DisableChannels(pDmaManager);
    for (std::size_t slot = 0; slot < std::size(res_key_channels); ++slot) {
        const _sBufferInfo& buffer = buffers[slot];
        if (!buffer.active) continue;
        ISP_MUST(ASSERT, Check(slot, buffer, ~std::uint64_t{0}));
        CISPLogicalDMA& dma = *pDmaManager->GetDma(res_key_channels[slot], false);
        const std::uint32_t pixelSize = raw_pixel_size(buffer.format);
        Move(dma, buffer, pixelSize == 2 ? DMA_PIXEL_FORMAT_RAW16 : DMA_PIXEL_FORMAT_RAW8,
             pixelSize);
        if (slot != RES_KEY_POINTS) continue;
        ISP_LOG(100, "Matching: bufferId: %d, dmaId = %d", RES_KEY_POINTS, res_key_channels[slot]);
        dma.stride = 0;
        dma.size = static_cast<std::uint32_t>(point_bytes(buffer) / sizeof(sKeyPointWord));
    }
}

// --- a run ---------------------------------------------------------------------------------------

void CIspOperationResKeyFiske::Operate(CIspOperationRuntimeResourceFiske& resource,
                                       const sCIspBuffer* pBufs, std::size_t numBufs) {
    PELLUM_CHECK(PRE, pBufs);
    PELLUM_CHECK(PRE, numBufs <= GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT);
    _sBufferInfo buffers[slots];
    const sCIspBuffer* pResult = nullptr;
    for (const sCIspBuffer& it : std::span(pBufs, numBufs)) {
        const std::size_t slot = it.info.bufferId;
        PELLUM_CHECK_TEXT(
            ASSERT, "pBufs[i]->info.bufferId < GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT",
            slot < slots);
        PELLUM_CHECK_TEXT(ASSERT, "dmaMask[pBufs[i]->info.bufferId] == 0", !buffers[slot].active);
        buffers[slot] = _sBufferInfo(it);
        if (slot == RES_KEY_RESULT) pResult = &it;
    }
    for (const _sBufferInfo& it : buffers)
        it.Info(debugLevel_);
    ISP_LOG(50, "KEY: config dma");
    configDMA(resource.pDmaManager, buffers);
    ISP_LOG(50, "KEY: start hardware");
    ISP_LOG(50, "KEY: wait hardware");
    const double milliseconds = *StartAndWait(resource, pResult, 0, PELLUM_FOR_EVER);
    ISP_LOG(40, "KEY: %.3fms", milliseconds);
}

int CIspOperationResKeyFiske::ISRKeyProcDone(void*, unsigned int status, eQispInterruptSource,
                                             unsigned int, unsigned int semaphore) {
    return CIspOperationRuntimeResourceFiske::SignalIf(status, 0x10000, semaphore);
}

std::uint32_t CIspOperationResKeyFiske::KeyCountGet() const {
    return ReadBank(LastBankGet(), detector_block::count.in(detector_block::stage).offset);
}

void CIspOperationResKeyFiske::ReadAllResultFromHW(unsigned int bankIdIn, void* pContext) {
    using namespace detector_block;
    if (pContext == nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "Readback context is null");
        return;
    }
    ISP_LOG(100, "bank %d", bankIdIn);
    const auto read = [&](isp::Field<> it) { return ReadBank(bankIdIn, stage + it.offset); };
    sCIspResKeyResult result = {read(count), read(clipped), {}};
    for (std::uint32_t y = 0; y < tiles; ++y)
        for (std::uint32_t x = 0; x < tiles; ++x)
            result.tileCount[x][y] = static_cast<std::uint16_t>(read(tile_counts[y * tiles + x]));
    WriteResult(pContext, &result, sizeof(result));
    ISP_LOG(50, "[keyTest] keyCount %d\n", result.keyCount);
    ISP_LOG(50, "[keyTest] numClipped %d\n", result.numClipped);
}
