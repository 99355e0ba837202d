#include "camera/IspEngine/Fiske/CIspOperationVisPipeFiske.h"

#include "arch/saturate.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "pellum/make.h"

#include <cstring>

namespace {

constexpr std::uint32_t vis_pipe_base = isp::vision::pipe_bases[1];
constexpr std::uint32_t vis_pipe_pdp = vis_pipe_base + isp::vision::phase_pixel_stage;
constexpr isp::Table vis_pipe_gains = isp::phase_pixels::gain_table(120, vis_pipe_pdp);
constexpr std::uint32_t luma_pixel_type = 2;
constexpr std::size_t vis_pipe_input = 0, vis_pipe_output = 2;
constexpr std::uint32_t packed = 1 << 6; ///< added to a raw format

/// The formats of YCC stand for their luma.
eDMAPixelFormat vis_pipe_format(std::uint32_t format) {
    constexpr std::uint32_t luma_8 = 0, luma_16 = 1;
    if (format == luma_8) return DMA_PIXEL_FORMAT_RAW8;
    if (format == luma_16) return DMA_PIXEL_FORMAT_RAW16;
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      format >= CISP_INPUT_FORMAT_RAW16 && format <= CISP_INPUT_FORMAT_RAW8);
    return eDMAPixelFormat{CISP_INPUT_FORMAT_RAW8 - format};
}

} // namespace

CIspOperationVisPipeFiske::CIspOperationVisPipeFiske(const char* name, CObject* parent,
                                                     const Config* pConfig, void* pSharedMemory,
                                                     std::size_t size)
    : CIspOperationFiske(name, parent,
                         {eDataSource{29}, 30, 19, 30, GPISP_GC_PRIMITIVE_VISPIPESKEY},
                         SharedMemory("pSharedMemory", pSharedMemory, size, GetPIOMemroySize())) {
    if (pConfig != nullptr) setConfig(*pConfig);
    ISP_LOG(50, "Visp. pio %d r %zu w %zu", static_cast<int>(size), size - readBackSize,
            readBackSize);
}

int CIspOperationVisPipeFiske::RunTimeResource::Acquire() {
    CIspOperationRuntimeResourceFiske::Acquire(ISRVisPipeDone);
    hPDP = pellum::make<CISPPDPDrvFiske>("hPDP", "VisPipe1PDP", nullptr, pRegConfig,
                                         isp::map.section_at(vis_pipe_pdp), vis_pipe_pdp);
    return 0;
}

void CIspOperationVisPipeFiske::RunTimeResource::Release() {
    hPDP.reset();
    CIspOperationRuntimeResourceFiske::Release();
}

// --- settings ------------------------------------------------------------------------------------

void CIspOperationVisPipeFiske::configReset(Config& cfg) {
    std::memset(&cfg, 0, sizeof(cfg));
    for (sCIspGeneralProcessParamVisPipe& it : cfg.pipe) {
        it.preIn.pixType = luma_pixel_type;
        it.res.bypass = 1;
    }
}

void CIspOperationVisPipeFiske::getResizeConfig(ResizeConfig& res, const ResizeUserConfig& user) {
    const auto fixed = [](float value, float unit) {
        return arch::saturate<std::uint32_t>(value * unit);
    };
    const auto across = static_cast<float>(double{user.cropWidth} / user.outWidth);
    const auto down = static_cast<float>(double{user.cropHeight} / user.outHeight);
    const bool shrinks = across > 1 || down > 1;
    res = {user.inputSize,
           user.outWidth,
           user.outHeight,
           fixed(user.cropLeft, 8),
           fixed(user.cropTop, 8),
           fixed(across, 65536),
           fixed(down, 65536),
           fixed(1 / across, 65536),
           fixed(1 / down, 65536),
           shrinks,
           shrinks};
}

void CIspOperationVisPipeFiske::configRes(Config& cfg, const ResizeConfig& res,
                                          unsigned int visPipeId) {
    PELLUM_CHECK(ASSERT, visPipeId == 1);
    cfg.usingVisPipe0 = 0;
    cfg.usingVisPipe1 = 1;
    cfg.inputWidth = res.inputSize & 0xFFFF;
    cfg.inputHeight = res.inputSize >> 16;
    sCIspGeneralProcessParamVisPipe& it = cfg.pipe[visPipeId];
    it.preIn.downSize = 0;
    it.preIn.pixType = luma_pixel_type;
    it.res = {0,         res.downScaleX, res.downScaleY, res.outWidth, res.outHeight, res.initX,
              res.initY, res.stepX,      res.stepY,      res.invStepX, res.invStepY};
}

void CIspOperationVisPipeFiske::configMms(Config& cfg,
                                          const sCIspGeneralProcessParamVisPipeMMS& mms,
                                          unsigned int visPipeId) {
    PELLUM_CHECK(ASSERT, visPipeId == 1);
    cfg.pipe[visPipeId].mms = mms;
}

void CIspOperationVisPipeFiske::setConfig(const Config& cfg) {
    using namespace isp::vision;
    constexpr std::uint32_t kPdpMemSize = vis_pipe_gains.entries, port = vis_pipe_gains.port;
    static constexpr Run runs[] = {{64, {vis_pipe_base, vis_pipe_base + 4}},
                                   {72, {vis_pipe_pdp, vis_pipe_base + 0x404}},
                                   {1060, {port, port}},
                                   {1064, {port + isp::port::data}, kPdpMemSize}};
    const auto& [preIn, res, mms, pdpCfg] = cfg.pipe[1];
    const bool withGains = (pdpCfg.enable & 1) != 0;
    PELLUM_CHECK(ASSERT, cfg.usingVisPipe0 == 0);
    PELLUM_CHECK(ASSERT, cfg.usingVisPipe1 == 1);
    if (preIn.pixType != 0) PELLUM_CHECK(ASSERT, 0 == preIn.rawHBinEn);
    PELLUM_CHECK(ASSERT, preIn.x < (1 << preIn.subFactPowH));
    PELLUM_CHECK(ASSERT, preIn.y < (1 << preIn.subFactPowV));
    if (withGains) {
        PELLUM_CHECK(ASSERT, sizeof(pdpCfg.gainMem) >= pdpCfg.tblSize * sizeof(uint32_t));
        PELLUM_CHECK(ASSERT, pdpCfg.tblSize == kPdpMemSize);
    }

    cb = {1, mms.enable != 0};
    const std::uint32_t width = cfg.inputWidth >> (preIn.subFactPowH + preIn.rawHBinEn);
    const std::uint32_t height = cfg.inputHeight >> preIn.subFactPowV;
    ISP_LOG(200, " VisP. pipe %d  mms %d", cb.pipeId, cb.usingMMS);
    ISP_LOG(50, "BinEn %d PowH %d PowV %d", preIn.rawHBinEn, preIn.subFactPowH, preIn.subFactPowV);
    ISP_LOG(50, "Coeffs %d %d %d", preIn.coeffs[0], preIn.coeffs[1], preIn.coeffs[2]);
    ISP_LOG(50, "PreX %d PreY %d", preIn.x, preIn.y);
    ISP_LOG(50, "PreW %d PreH %d", width, height);

    SetPackets(std::span(runs).first(withGains ? 4 : 2));
    set(ValuesOf(runs[0], vis_pipe_base), input_size(cfg.inputWidth, cfg.inputHeight));
    const Values values = ValuesOf(runs[1], vis_pipe_base);
    if (withGains) {
        std::ranges::copy(pdpCfg.registers, &values[phase_pixel_stage]);
        std::copy_n(pdpCfg.gainMem, kPdpMemSize, ValuesOf(runs[3], 0).words);
        // The run of registers passes the table's port: it writes the first entry, harmlessly.
        set(ValuesOf(runs[1], port), isp::whole(isp::port::index(0)),
            isp::Field<>{isp::port::data, 0, 20}(pdpCfg.gainMem[0]));
    } else {
        set(values, isp::phase_pixels::bypass.in(phase_pixel_stage)(true));
    }
    set(values, defects_bypass(true), down_size(preIn.downSize), pixel_type(preIn.pixType),
        subsample_wide(preIn.rawHBinEn), subsample_x(preIn.subFactPowH),
        subsample_y(preIn.subFactPowV), subsample_offset_x(preIn.x), subsample_offset_y(preIn.y),
        luma_weights[0](preIn.coeffs[0]), luma_weights[1](preIn.coeffs[1]),
        luma_weights[2](preIn.coeffs[2]), look_up_bypass(true), noise_filter_bypass(true));
    set(ValuesOf(runs[1], vis_pipe_base + resizer_stage), resizer::bypass(res.bypass & 1),
        resizer::enlarges_x(res.modeX & 1), resizer::enlarges_y(res.modeY & 1),
        resizer::source_size(width, height), resizer::output_size(res.outWidth, res.outHeight),
        resizer::start_x(res.initX), resizer::start_y(res.initY), resizer::step_x(res.stepX),
        resizer::step_y(res.stepY), resizer::inverse_step_x(res.invStepX),
        resizer::inverse_step_y(res.invStepY));
    set(values, extremes::on(mms.enable), extremes::input_width(res.outWidth),
        extremes::start(mms.xStart, mms.yStart), extremes::size(mms.xSize, mms.ySize),
        extremes::valid(mms.valid, mms.valid >> 16));
}

// --- a run ---------------------------------------------------------------------------------------

void CIspOperationVisPipeFiske::configDMA(CISPLogicalDMAManagerFiske* pDmaManager,
                                          Buffers buffers) const {
    const std::size_t nbrOfBuffer = buffers.size();
    PELLUM_CHECK(ASSERT, nbrOfBuffer == GPISP_GC_PRIMITIVE_VISPIPESKEY_IO_BUFFER_ID_TOT);
    DisableChannels(pDmaManager);
    const auto move = [&](const char* end, int channel, const _sBufferInfo& picture) {
        if (cb.pipeId != 1 || !picture.active) return;
        const eDMAPixelFormat format = vis_pipe_format(picture.format & ~packed);
        CISPLogicalDMA& dma = *pDmaManager->GetDma(channel, false);
        if ((picture.format & packed) != 0)
            PELLUM_CHECK(ASSERT, picture.Address() % isp::dma::address_alignment == 0);
        dma.replicateEn = false; // that is for words without samples
        Move(dma, picture, format, format == DMA_PIXEL_FORMAT_RAW8 ? 1 : 2);
        if ((picture.format & packed) != 0) dma.packType = FE_PIXEL_PACKED;
        ISP_LOG(50, "VisPipesKey Operation DMA VisPipe 1 %s format %d w %d h %d", end, format,
                picture.width, picture.height);
    };
    move("SRC", isp::vision::pipe_input(1), buffers[vis_pipe_input]);
    move("DST", isp::vision::pipe_output(1), buffers[vis_pipe_output]);
}

void CIspOperationVisPipeFiske::Operate(RunTimeResource& resource, const sCIspBuffer* pInputs,
                                        const sCIspBuffer* pOutputs, std::size_t numInputs,
                                        std::size_t numOutputs) {
    constexpr int timeout = 100;
    PELLUM_CHECK(PRE, pInputs);
    PELLUM_CHECK(PRE, pOutputs);
    PELLUM_CHECK(PRE, numInputs == 1);
    PELLUM_CHECK(PRE, numOutputs == (cb.usingMMS ? 2 : 1));
    PELLUM_CHECK(PRE, cb.pipeId == 1);
    _sBufferInfo buffers[GPISP_GC_PRIMITIVE_VISPIPESKEY_IO_BUFFER_ID_TOT];
    buffers[vis_pipe_input] = _sBufferInfo(pInputs[0]);
    buffers[vis_pipe_output] = _sBufferInfo(pOutputs[0]);
    configDMA(resource.pDmaManager, buffers);
    if (const auto took = StartAndWait(resource, cb.usingMMS ? &pOutputs[1] : nullptr, 0, timeout))
        return void(ISP_LOG(50, "VISPIPE: %.3fms", *took));
    ReportTimeOut("VisPipe", timeout);
    ReportStages();
    PELLUM_CHECK(ASSERT, 0);
}

void CIspOperationVisPipeFiske::ReportStages() const {
    for (unsigned int bank = 0; bank < isp::bank_count; ++bank)
        for (unsigned int unit = 0; unit < std::size(isp::vision::pipe_bases); ++unit) {
            const auto at = [&](std::uint32_t offset) {
                return ReadBank(bank, isp::vision::pipe_bases[unit] + offset);
            };
            const auto pair = [&](const char* a, std::uint32_t first, const char* b,
                                  std::uint32_t second) {
                PELLUM_ERROR(debugLevel_, "VisPipe %s%d(%d) %d %s%d(%d) %d", a, unit, bank,
                             at(first), b, unit, bank, at(second));
            };
            pair("pdp", 0x02C, "dpr", 0x140);
            pair("pre", 0x1F8, "lut", 0x208);
            pair("vnf", 0x218, "res", 0x3B0);
            PELLUM_ERROR(debugLevel_, "VisPipe mms%d(%d) %d", unit, bank, at(0x3D8));
        }
}

int CIspOperationVisPipeFiske::ISRVisPipeDone(void*, unsigned int status, eQispInterruptSource,
                                              unsigned int, unsigned int semaphore) {
    return RunTimeResource::SignalIf(status, 0xC000, semaphore);
}

void CIspOperationVisPipeFiske::ReadAllResultFromHW(unsigned int bankIdIn, void* pContext) {
    if (pContext == nullptr) return void(ISP_LOG(50, "Readback context is null"));
    ISP_LOG(50, "bank %d", bankIdIn);
    const sCIspVisPipeMMSResult it =
        ReadMeasured(bankIdIn, vis_pipe_base, isp::vision::extremes::measured, 0);
    WriteResult(pContext, &it, sizeof(it));
    ISP_LOG(50, "MMS readBack: %d %d %d %llu %llu", it.count, it.min, it.max,
            static_cast<unsigned long long>(it.sum), static_cast<unsigned long long>(it.sumsq));
}
