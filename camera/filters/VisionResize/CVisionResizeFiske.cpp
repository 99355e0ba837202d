#include "camera/filters/VisionResize/CVisionResizeFiske.h"

#include "camera/IspEngine/common/CIspEngineServer.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/bases/post.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/filters/VisionResize/subsampling.h"
#include "camera/records/channels.h"
#include "camera/records/host/metadata.h"
#include "camera/records/metadata.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <bit>

namespace {

constexpr eQispInterruptSource vision_done{isp::vision::interrupt_source};
constexpr eDataDestination to_pipe{570}, to_infrared_pipe{571};
// In milliseconds. The capture filter doesn't wait longer than three for an announced frame's pipe.
constexpr int stop_limit = 250, next_frame_limit = 1;
constexpr std::uint8_t sections[] = {isp::vision::pipe(0).id, isp::vision::pipe(1).id};
/// By channel, for each pipe.
constexpr std::uint32_t pipe_sources[] = {0, 1, 2, 12}, infrared_pipe_sources[] = {9, 10, 11, 12};

CConfigDrv& configuration() { return *CConfigDrv::Instance(nullptr); }

/// What of the sensor's frame reaches the pipe: a zoom may cut it.
sRect16 passed_by_interface(const sMetaData& meta) {
    return std::bit_cast<sRect16>(meta.zoom.inputCrop);
}

/// The infrared sensor's own mode, whose image always has the same size.
bool is_fixed_mode(const sMetaData& meta) {
    return meta.sensorWidth == 1104 && meta.projector.kind == 1 &&
           (meta.sensorHeight == 1315 || meta.sensorHeight == 1312);
}

} // namespace

CVisionResizeFiske::CVisionResizeFiske(const char* name, CObject* parent, int priority, std::size_t,
                                       std::size_t channel, bool infrared)
    : CVisionResize(name, parent, priority, channel), pipe_("VisionStatsDrv", this, 0),
      semaDMADone(CSemaphorePool::Instance()->ObjectAcquire()),
      isrHandleDMADone(configuration().InterruptRegister(vision_done, ISRDMADoneIRQ, this)) {
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(PRE, channel < std::size(pipe_sources));
    PELLUM_CHECK(ASSERT, signalAvail == true);
    PELLUM_CHECK(ASSERT, semaDMADone != (SEMA)0);
    PELLUM_CHECK(ASSERT, isrHandleDMADone != 0);
    if (infrared) infraredPipe_.emplace("VisionStatsDrv1", this, 1);
    Spawn(4096, 1, &semaDMADone, true);
    Setup();
}

CVisionResizeFiske::~CVisionResizeFiske() { configuration().InterruptUnregister(isrHandleDMADone); }

int CVisionResizeFiske::Info() const {
    Outputter()("  channel = %d\n", static_cast<int>(channel_));
    return CVisionResize::Info();
}

int CVisionResizeFiske::ISRDMADoneIRQ(void* filter, unsigned int status, eQispInterruptSource) {
    if ((status & isp::vision::output_done) != 0)
        pellum::port::signal(static_cast<CVisionResizeFiske*>(filter)->semaDMADone);
    return 1;
}

// --- the way of a frame --------------------------------------------------------------------------

void CVisionResizeFiske::Started() {
    configuration().Unmask(vision_done);
    CVisionResize::Started();
}

void CVisionResizeFiske::Stopped() {
    FinishFrame(stop_limit);
    configuration().Mask(vision_done);
    CVisionResize::Stopped();
}

void CVisionResizeFiske::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                         std::size_t size, void* extra) {
    PELLUM_CHECK_TEXT(ASSERT, "0", pin == 0);
    PELLUM_CHECK(PRE, count == 3 && size == sizeof(sFrameExtraInfo));
    // One frame is armed at a time: the one in the pipe has ended, or its sensor has lost it.
    FinishFrame(next_frame_limit);
    frame_ = Frame{HeldBuffer(buffers[0]),
                   HeldBuffer(buffers[1]),
                   HeldBuffer(buffers[2]),
                   camera::load<sFrameExtraInfo>(extra),
                   {},
                   {}};
    pellum::port::clear(semaDMADone);
    const bool inPipe = InputProcessCommon(*frame_);
    if (const auto ready = static_cast<SEMA>(frame_->info.semaAckReady))
        pellum::port::signal(ready);
    if (!inPipe) ProcessCompleted();
}

// All channels' filters hear of every picture's end.
int CVisionResizeFiske::SignalProcessor(SEMA signal) {
    PELLUM_CHECK_TEXT(ASSERT, "0", signal == semaDMADone);
    if (!frame_) return 0;
    OutputFrame();
    ProcessCompleted();
    return 0;
}

void CVisionResizeFiske::FinishFrame(int milliseconds) {
    if (!frame_) return;
    if (pellum::port::wait(semaDMADone, milliseconds) == PELLUM_OK) OutputFrame();
    ProcessCompleted();
}

void CVisionResizeFiske::ProcessCompleted() {
    if (frame_->outBuff) pipe_.hProcPipe0ResDMA.Enable(false);
    if (frame_->outBuff1) infraredPipe_->hProcPipe0ResDMA.Enable(false);
    GivePipesBack(*frame_);
    frame_.reset();
}

void CVisionResizeFiske::OutputFrame() {
    const Frame& frame = *frame_;
    sFrameExtraInfo info = {};
    info.frameCount = frame.meta.as<sMetaData>()->frameCount;
    info.width = outputWidth;
    info.height = outputHeight;

    constexpr std::size_t extremes_at = 9324;
    const std::array<std::uint32_t, 7> read = pipe_.MMSReadBack();
    const std::uint32_t extremes[] = {read[0], read[2], read[3], read[4], read[5], read[6]};
    const std::span section = HostBlock(frame.hostMeta.get()).bytes(CISP_META_DATA_VISION);
    if (!section.empty()) std::memcpy(&section[extremes_at], extremes, sizeof(extremes));

    const auto post = [&](eCVisionResizeOutput pin, CBuffer* image,
                          std::initializer_list<CBuffer*> buffers) {
        if (image == nullptr) return;
        image->Invalidate();
        if (!camera::post_buffers(outputPipe_[pin], deliveredMessages_, buffers, info))
            PELLUM_WARNING(debugLevel_, "%s: Output pipe full", NameGet());
    };
    post(CVISIONRESIZE_OUTPUT_0, frame.outBuff.get(),
         {frame.raw.get(), frame.meta.get(), frame.hostMeta.get(), frame.outBuff.get()});
    post(CVISIONRESIZE_OUTPUT_1, frame.outBuff1.get(),
         {frame.outBuff1.get(), frame.meta.get(), frame.hostMeta.get()});
}

// --- the pipes -----------------------------------------------------------------------------------

bool CVisionResizeFiske::KeepPipe(Frame& frame, unsigned int unit) {
    CIspEngineServer* const engine = CIspEngineServer::pGlobalInstance;
    return frame.keeps[unit] = engine == nullptr || engine->KeepBank(sections[unit], frame.bank);
}

void CVisionResizeFiske::GivePipesBack(const Frame& frame) {
    CIspEngineServer* const engine = CIspEngineServer::pGlobalInstance;
    for (std::size_t unit = 0; engine != nullptr && unit < frame.keeps.size(); ++unit)
        if (frame.keeps[unit]) engine->GiveBankBack(sections[unit], frame.bank);
}

/// False: neither pipe will write anything.
bool CVisionResizeFiske::InputProcessCommon(Frame& frame) {
    const sMetaData* const pMetaData = frame.meta.as<sMetaData>();
    PELLUM_CHECK(PRE, pMetaData != nullptr);
    const sMetaData& meta = *pMetaData;
    const bool swapped = channel_ == TELE_CAM_CH || channel_ == RGB_CAM_CH;
    const eRegisterBank bank =
        frame.info.bank == (swapped ? 0 : 1) ? REGISTER_BANK_1 : REGISTER_BANK_0;
    frame.bank = bank;
    if (KeepPipe(frame, 0)) SmallImageSetUp(frame, meta, bank);
    if (infraredPipe_ && infraredOutput && KeepPipe(frame, 1)) InputProcessForIR(frame, meta, bank);
    return frame.outBuff || frame.outBuff1;
}

void CVisionResizeFiske::SmallImageSetUp(Frame& frame, const sMetaData& meta, eRegisterBank bank) {
    pipe_.RegisterBankSelect(eRegisterBankSelection{bank});
    const sRect16 frame_part = passed_by_interface(meta);
    SetUpInput(pipe_, meta, {frame_part.width, frame_part.height}, pipe_sources[channel_]);

    HeldBuffer image = HeldBuffer::From(buffPool_[CVISIONRESIZE_POOL_OUTPUT_HOST]);
    if (!image) image = HeldBuffer::From(buffPool_[CVISIONRESIZE_POOL_OUTPUT_INTERNAL_0]);
    if (!image) {
        PELLUM_WARNING(debugLevel_, "%s: output buffer unavailable, Bra [%d, %d] prj %d", NameGet(),
                       meta.ae.bracketingCapture, meta.ae.bracketIndex, meta.ae.probeMode);
    } else if (SetUpResizer(meta) && SetUpOutput(pipe_, *image.get(), outputWidth, outputHeight)) {
        frame.outBuff = std::move(image);
        configuration().DataDestinationConfig(eDataSource{meta.statInputIndex}, to_pipe, bank);
    } else {
        PELLUM_ERROR(debugLevel_, "%s: no image of %dx%d from [%d, %d][%d, %d] in this buffer",
                     NameGet(), outputWidth, outputHeight, inputCrop.x, inputCrop.y,
                     inputCrop.width, inputCrop.height);
    }
    if (!frame.outBuff) pipe_.hProcPipe0ResDMA.Enable(false);
}

void CVisionResizeFiske::SetUpInput(CVisionStatsDrvFiske& pipe, const sMetaData& meta, sSize16 size,
                                    std::uint32_t source) const {
    pipe.InputConfig({size.width, size.height, eFEPixelFormat{meta.format.pixelFormat},
                      eFEPixelPackType{meta.format.packType}},
                     source);
    const auto* const focus_pixels = reinterpret_cast<const PDAF::ISP::PDP*>(meta.pdpPreset);
    if (pdpEnable && focus_pixels != nullptr) {
        pipe.hProcPDP.PDPSetParams(*focus_pixels, meta.imageDataRegion.x, meta.imageDataRegion.y);
        pipe.hProcPDP.PDPSetBlackLevel(meta.blackLevel);
    }
    pipe.PDPEnable(pdpEnable && focus_pixels != nullptr);
    pipe.GlobalLutConfig(false);
    pipe.VNFEnable(false);
    pipe.MMSEnable(false);
}

bool CVisionResizeFiske::SetUpOutput(CVisionStatsDrvFiske& pipe, const CBuffer& buffer,
                                     std::uint32_t width, std::uint32_t height) const {
    const std::size_t stride = buffer.Stride(),
                      row = width << (outputFormat != DMA_PIXEL_FORMAT_RAW8);
    const auto address = reinterpret_cast<std::uintptr_t>(buffer.DataPointer());
    if (address == 0 || (address | stride) % 64 != 0 || stride > UINT16_MAX) return false;
    if (row == 0 || row > stride || height == 0 || stride * height > buffer.Size()) return false;
    CDMADrvFiskeDst& dma = pipe.hProcPipe0ResDMA;
    dma.Config(width, height, outputFormat, FE_PIXEL_UNPACKED, DMA_COMPAND_NONE);
    dma.DMAConfig(buffer.DataPointer(), stride, 0, 0);
    dma.Enable(true);
    return true;
}

bool CVisionResizeFiske::SetUpResizer(const sMetaData& meta) {
    CVisionResDrvFiske& resizer = pipe_.hProcRes;
    resizer.Enable(true);
    if (is_fixed_mode(meta)) {
        pipe_.MMSEnable(true);
        pipe_.MMSConfig(0, 0, 216, 256, 0, 65535, 216);
        pipe_.PreProcessingConfig(2, 2);
        pipe_.PreProcessingLumaCoeffSet(0, 0, 0);
        pipe_.PreProcessingSubsampleFactorSet(2, 2, false);
        resizer.SetResMode(false, false);
        resizer.SetSrcSize(276, 328);
        resizer.SetupRes(0, 0, 83968, 83968, 51150, 51150, 216, 256);
        return true;
    }
    const auto [left, top, width, height] = passed_by_interface(meta);
    const std::optional plan = vision_subsampling(
        {width, height}, {inputCrop.x - left, inputCrop.y - top, inputCrop.width, inputCrop.height},
        {outputWidth, outputHeight}, forceSubsample);
    if (!plan) return false;
    const sBTRect& crop = plan->crop;
    const bool xMode = crop.width < outputWidth, yMode = crop.height < outputHeight;
    pipe_.PreProcessingConfig(0, plan->toLuma);
    pipe_.PreProcessingLumaCoeffSet(4, 8, 4);
    pipe_.PreProcessingSubsampleFactorSet(plan->factorX, plan->factorY, plan->wide);
    resizer.SetSrcSize(plan->source.width, plan->source.height);
    resizer.SetupRes(crop.x, crop.y, crop.width, crop.height, outputWidth, outputHeight);
    resizer.SetResMode(xMode, yMode);
    PELLUM_MESSAGE(debugLevel_,
                   "VisPipe Config: %d %d %d, stepx %.3f stepy %.3f, xMode %d, yMode %d",
                   plan->factorX, plan->factorY, plan->wide, double{1} * crop.width / outputWidth,
                   double{1} * crop.height / outputHeight, xMode, yMode);
    return true;
}

void CVisionResizeFiske::InputProcessForIR(Frame& frame, const sMetaData& meta,
                                           eRegisterBank bank) {
    CVisionStatsDrvFiske& pipe = *infraredPipe_;
    const auto width = static_cast<std::uint16_t>(meta.sensorWidth),
               height = static_cast<std::uint16_t>(meta.sensorHeight);
    pipe.RegisterBankSelect(eRegisterBankSelection{bank});
    SetUpInput(pipe, meta, {width, height}, infrared_pipe_sources[channel_]);
    pipe.hProcPipe0ResDMA.Enable(false);
    HeldBuffer image = HeldBuffer::From(buffPool_[CVISIONRESIZE_POOL_OUTPUT_INFRARED]);
    if (!image || !SetUpOutput(pipe, *image.get(), width, height)) return;
    frame.outBuff1 = std::move(image);
    // The engine runs this pipe, too, and leaves its own settings.
    pipe.PreProcessingConfig(0, 0);
    pipe.PreProcessingLumaCoeffSet(0, 0, 0);
    pipe.PreProcessingSubsampleFactorSet(0, 0, false);
    pipe.hProcRes.Enable(false);
    pipe.hProcRes.SetSrcSize(width, height);
    pipe.hProcRes.SetupRes(0, 0, width, height, width, height);
    configuration().DataDestinationConfig(eDataSource{meta.statInputIndex}, to_infrared_pipe, bank);
}
