#include "camera/IspEngine/Fiske/CIspOperationCvPipeFiske.h"

#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/common/SysUtil.h"

namespace {
constexpr std::uint32_t cv_pipe_base = isp::vision::cv_bases[0];
} // namespace

CIspOperationCvPipeFiske::CIspOperationCvPipeFiske(const char* name, CObject* parent,
                                                   const Config* pConfig, void* pSharedMemory,
                                                   std::size_t size)
    : CIspOperationFiske(name, parent, {eDataSource{26}, 34, 24, 33},
                         SharedMemory("pSharedMemory", pSharedMemory, size, GetPIOMemroySize())) {
    if (pConfig != nullptr) setConfig(*pConfig);
    ISP_LOG(50, "CvPipe. pio %d r %zu w %zu", static_cast<int>(size), size - readBackSize,
            readBackSize);
}

void CIspOperationCvPipeFiske::Config::Info(int level) const {
#define SHOW(field) PELLUM_ERROR(level, "%s = %d", #field, field)
    SHOW(pipeId), SHOW(inputWidth), SHOW(inputHeight), SHOW(inputFormat);
    SHOW(outWidth), SHOW(outHeight), SHOW(xInitY), SHOW(xInitC), SHOW(yInitY), SHOW(yInitC);
    SHOW(xStepY), SHOW(xStepC), SHOW(yStepY), SHOW(yStepC), SHOW(csc.enable);
    SHOW(mms.enable), SHOW(mms.xStart), SHOW(mms.yStart), SHOW(mms.xSize), SHOW(mms.ySize);
    for (std::size_t c = 0; c < 3; ++c)
        SHOW(mms.validValMin[c]), SHOW(mms.validValMax[c]);
#undef SHOW
}

void CIspOperationCvPipeFiske::setConfig(const Config& cfg) {
    using namespace isp::vision::cv;
    static constexpr Run runs[] = {{32, isp::Range{0, scaler_stage - 4}.in(cv_pipe_base)},
                                   {72, isp::Range{scaler_stage, last}.in(cv_pipe_base)}};
    PELLUM_CHECK(ASSERT, cfg.pipeId == 0);
    PELLUM_CHECK(ASSERT, cfg.inputWidth % 2 == 0);
    config_ = cfg;
    const auto& csc = cfg.csc;
    const auto& mms = cfg.mms;
    ISP_LOG(200, " CvPipe. pipe %d mms %d csc %d", cfg.pipeId, mms.enable & 1, csc.enable & 1);

    SetPackets(runs);
    set(ValuesOf(runs[0], cv_pipe_base), input_format(cfg.inputFormat),
        input_size(cfg.inputWidth, cfg.inputHeight), input_options[0](4), input_options[1](5));
    const Values values = ValuesOf(runs[1], cv_pipe_base);
    set(values, output_size(cfg.outWidth, cfg.outHeight), start[0](cfg.xInitY, cfg.yInitY),
        start[1](cfg.xInitC, cfg.yInitC), step[0](cfg.xStepY, cfg.yStepY),
        step[1](cfg.xStepC, cfg.yStepC), conversion.bypass((csc.enable & 1) == 0));
    set_row(values, conversion.first_offset, csc.offsetIn, 3);
    set_row(values, conversion.coefficients, csc.coefficients, 9);
    set_row(values, conversion.second_offset, csc.offsetOut, 3);
    set_row(values, conversion.clip_min, csc.min, 3);
    set_row(values, conversion.clip_max, csc.max, 3);
    set(values, extremes_on(mms.enable & 1), extremes_width(cfg.outWidth),
        extremes_start(mms.xStart, mms.yStart), extremes_size(mms.xSize, mms.ySize));
    for (std::uint32_t c = 0; c < 3; ++c)
        set(values, extremes_valid[c](mms.validValMin[c], mms.validValMax[c]));
}

void CIspOperationCvPipeFiske::configDMA(CISPLogicalDMAManagerFiske* pDmaManager,
                                         Buffers bufList) const {
    const std::size_t nbrOfBuffer = bufList.size();
    PELLUM_CHECK(ASSERT, nbrOfBuffer == CVPIPE_BUFFER_TOT);
    DisableChannels(pDmaManager);
    for (unsigned int i = 0; i < CVPIPE_BUFFER_STATISTICS; ++i) {
        const _sBufferInfo& it = bufList[i];
        if (!it.active || it.baseAddr == nullptr) continue;
        PELLUM_CHECK_TEXT(ASSERT, "(size_t)(bufList[i]->baseAddr) % 64 == 0",
                          it.Address() % 64 == 0);
        PELLUM_CHECK_TEXT(ASSERT, "bufList[i]->stride % 64 == 0", it.stride % 64 == 0);
        Move(*pDmaManager->GetDma(isp::vision::cv::first_channel(0) + i, false), it, it.format, 1);
        ISP_LOG(50, "CvPipe dma[%d] fmt %d w %d h %d s %zu", i, it.format, it.width, it.height,
                it.stride);
    }
}

void CIspOperationCvPipeFiske::Operate(RunTimeResource& resource,
                                       const sCIspBuffer (&buffers)[CVPIPE_BUFFER_TOT]) {
    constexpr int timeout = 100;
    _sBufferInfo records[CVPIPE_BUFFER_TOT];
    std::ranges::transform(buffers, records, [](const auto& it) { return _sBufferInfo(it); });
    configDMA(resource.pDmaManager, records);
    const bool measures = (config_.mms.enable & 1) != 0;
    if (const auto took = StartAndWait(
            resource, measures ? &buffers[CVPIPE_BUFFER_STATISTICS] : nullptr, 2, timeout))
        return void(ISP_LOG(40, "CvPipe used %.3fms", *took));

    ReportTimeOut("CvPipe", timeout);
    for (unsigned int bank = 0; bank < isp::bank_count; ++bank)
        PELLUM_ERROR(debugLevel_, "CvPipe cvif(%d) %d csc(%d) %d", bank,
                     ReadBank(bank, cv_pipe_base + isp::vision::cv::scaler_stage), bank,
                     ReadBank(bank, cv_pipe_base + isp::vision::cv::conversion.bypass.offset));
    config_.Info(debugLevel_);
    PELLUM_CHECK(ASSERT, 0);
}

int CIspOperationCvPipeFiske::ISRCvPipeDone(void* resource, unsigned int status,
                                            eQispInterruptSource, unsigned int,
                                            unsigned int semaphore) {
    static_cast<RunTimeResource*>(static_cast<CIspOperationRuntimeResourceFiske*>(resource))
        ->doneTime = IspTimeCodeGet();
    return RunTimeResource::SignalIf(status, 0x3000, semaphore);
}

void CIspOperationCvPipeFiske::ReadAllResultFromHW(unsigned int bankIdIn, void* pContext) {
    if (pContext == nullptr) return void(ISP_LOG(50, "Readback context is null"));
    Statistics result = {};
    for (std::uint32_t c = 0; c < 3; ++c) {
        const auto [count, min, max, sum, sumsq] =
            ReadMeasured(bankIdIn, cv_pipe_base, isp::vision::cv::measured, c);
        result.count[c] = count;
        result.min[c] = min;
        result.max[c] = max;
        result.sum[c] = sum;
        result.sumsq[c] = sumsq;
        ISP_LOG(40, "CvP MMS[%d] count %d min %d max %d sum %llu sumsq %llu", c, count, min, max,
                static_cast<unsigned long long>(sum), static_cast<unsigned long long>(sumsq));
    }
    WriteResult(pContext, &result, sizeof(result));
}
