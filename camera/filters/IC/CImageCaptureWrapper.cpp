#include "camera/filters/IC/CImageCaptureWrapper.h"

#include "camera/filters/IC/core/common.h"

namespace wrapper_command {

using ic_command::Command;
constexpr Command<std::size_t, CBufferPool*> BindBufferPool{-76};
constexpr Command<std::size_t, CPipe*> BindOutput{-77};
constexpr Command<> WaitForStart{-78};
constexpr Command<sCICWrapperCmdSessionStatusGet*> SessionStatusGet{-79};

} // namespace wrapper_command

CImageCaptureWrapper::CImageCaptureWrapper(const char* name, CObject* parent, int priority,
                                           std::size_t channelBase, std::size_t chTot)
    : CMultiFilter(name, parent, priority, chTot, 0, 1, 0, CIC_INPUT_TOT, 0, 0),
      channelBaseNumber(channelBase) {
    PELLUM_CHECK(ASSERT, chTot > 0 && chTot <= CICWRAPPER_CAM_MAX);
}

CImageCaptureWrapper::~CImageCaptureWrapper() {
    for (CImageCaptureAbrin*& filter : hIC)
        delete std::exchange(filter, nullptr);
}

void CImageCaptureWrapper::Retire() {
    if (task_ == 0) return;
    for (std::size_t ch = 0; ch < in_.channels; ++ch)
        ChannelStop(ch);
    Stop();
    TearDown();
}

void CImageCaptureWrapper::Run(bool) {
    constexpr std::size_t stack = 16384;
    InstallDevices();
    std::array<SEMA, CICWRAPPER_CAM_MAX * ic::signalCount> signals;
    for (std::size_t ch = 0; ch < in_.channels; ++ch)
        std::ranges::copy(hIC[ch]->SignalsHandOver(), &signals[ch * ic::signalCount]);
    Spawn(stack, in_.channels * ic::signalCount, signals.data(), true);
    Setup();
    Start();
    TracePoint(KTRACE_EVENT_IC_SETUP);
}

CICBase* CImageCaptureWrapper::CaptureFilterGet(std::size_t ch) const {
    PELLUM_CHECK_TEXT(PRE, "ch < inchannels", ch < in_.channels);
    return hIC[ch];
}

int CImageCaptureWrapper::ChannelStartAsync(std::size_t ch) {
    PELLUM_CHECK_TEXT(PRE, "ch < inchannels", ch < in_.channels, return -1);
    const auto captures = [](const CImageCaptureAbrin* it) { return it && it->IsCapturing(); };
    if (std::ranges::any_of(hIC, captures)) hIC[ch]->DevicesSearchAhead();
    return Request(IOObjectOpcode::channel_start, {ch, in_.index(ch, 0, 0), in_.per_channel()}, 0);
}

int CImageCaptureWrapper::WaitForAsyncStartDone(std::size_t ch) {
    return wrapper_command::WaitForStart.send(*this, {ch, true});
}

int CImageCaptureWrapper::ChannelReset(std::size_t channel) {
    if (const std::size_t ch = channel - channelBaseNumber; ch < in_.channels)
        hIC[ch]->ChannelReset();
    return 0;
}

int CImageCaptureWrapper::SessionStatusGet(sCICWrapperCmdSessionStatusGet* pSessionStatus) {
    return wrapper_command::SessionStatusGet.send(*this, {0, true}, pSessionStatus);
}

int CImageCaptureWrapper::BindOutput(std::size_t ch, std::size_t, std::size_t pin, CPipe* pipe) {
    return wrapper_command::BindOutput.send(*this, {ch, true}, pin, pipe);
}

int CImageCaptureWrapper::BindBufferPool(std::size_t ch, std::size_t, std::size_t pin,
                                         CBufferPool* pool) {
    return wrapper_command::BindBufferPool.send(*this, {ch, true}, pin, pool);
}

void CImageCaptureWrapper::ChannelStarted(std::size_t ch) {
    TracePoint(KTRACE_EVENT_ICWRAPPER_CH_STARTED);
    hIC[ch]->SetupExecute();
    hIC[ch]->Started();
    if (std::ranges::count(channelStarted_, false) == 0) AllChannelsReady();
}

void CImageCaptureWrapper::ChannelStopped(std::size_t ch) {
    if (hIC[ch]->hFSM.In(ic::State::OFF)) return;
    pendingZoom[ch].reset();
    hIC[ch]->Stopped();
    hIC[ch]->TearDownExecute();
}

void CImageCaptureWrapper::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                           std::size_t size, void* extra) {
    CImageCaptureAbrin& camera = *hIC[pin / CIC_INPUT_TOT];
    // A frame's shading is sent before it. Both wait here if another camera has kept the task.
    if (pin % CIC_INPUT_TOT == CIC_INPUT_REPROCESS) {
        CPipe* const shading = inputPipe_[pin - CIC_INPUT_REPROCESS + CIC_INPUT_LSC];
        if (pellumMsg sent; shading != nullptr && shading->Pend(&sent, 0) == 0)
            camera.BufferProcessor(CIC_INPUT_LSC, sent.buffers().size(), sent.references.buffers, 0,
                                   nullptr);
    }
    camera.BufferProcessor(pin % CIC_INPUT_TOT, count, buffers, size, extra);
}

void CImageCaptureWrapper::DataProcessor(std::size_t pin, std::size_t size, void* data) {
    hIC[pin / CIC_INPUT_TOT]->DataProcessor(pin % CIC_INPUT_TOT, size, data);
}

int CImageCaptureWrapper::SignalProcessor(SEMA semaphore) {
    for (CImageCaptureAbrin* const filter : hIC)
        if (filter != nullptr && filter->SignalProcessor(semaphore) == 0) break;
    return 0;
}

int CImageCaptureWrapper::CmdProcessor(std::size_t opcode, std::size_t size,
                                       std::size_t replyCapacity, void* arguments) {
    using Self = CImageCaptureWrapper;
    static constexpr camera::Handler own[] = {
        wrapper_command::BindOutput.on<&Self::CmdBindOutput>(),
        wrapper_command::BindBufferPool.on<&Self::CmdBindBufferPool>(),
        wrapper_command::WaitForStart.on<&Self::CmdWaitForStart>(),
        wrapper_command::SessionStatusGet.on<&Self::CmdSessionStatusGet>(),
        ic_command::MultiCamZoomUpdate.on<&Self::CmdMultiCamZoomUpdate>(),
    };
    const auto code = static_cast<std::int32_t>(opcode);
    const std::size_t ch =
        CmdRouteGet() != 0 ? CmdRouteGet() - 1u : camera::load<std::uint64_t>(arguments);
    const auto* const handler =
        std::ranges::find(own, static_cast<std::size_t>(code), &camera::Handler::opcode);
    if (ch >= in_.channels)
        CAMERA_REFUSE("%s: invalid channel %zu\n", NameGet(), ch);
    else if (handler != std::end(own))
        handler->run(static_cast<CIOObject*>(this), opcode, size, arguments);
    else if (!GroupCommand(ch, code, arguments)) {
        // What comes later than a zoom that waits for the next frame replaces it.
        if (code == ic_command::ZoomUpdate.opcode || code == ic_command::ProcWindowSizeSet.opcode ||
            code == ic_command::CaptureStop.opcode)
            ApplyPendingZoom(ch);
        hIC[ch]->CmdProcessor(opcode, size, replyCapacity, arguments), CommandDone(ch, code);
    }
    return 0;
}

void CImageCaptureWrapper::CmdBindOutput(const camera::ChannelHead& head, std::size_t pin,
                                         CPipe* pipe) {
    if (hIC[head.channel]->Consumers(pin, pipe) != 0) CmdRefuse();
}

void CImageCaptureWrapper::CmdBindBufferPool(const camera::ChannelHead& head, std::size_t pin,
                                             CBufferPool* pool) {
    if (hIC[head.channel]->BufferPool(pin, pool) != 0) CmdRefuse();
}

/// The start itself lay before this command in the mailbox.
void CImageCaptureWrapper::CmdWaitForStart(const camera::ChannelHead& head) {
    CImageCaptureAbrin& filter = *hIC[head.channel];
    if (filter.sensorBootState != ic::Progress::running) return;
    filter.awaited = ic::Awaited::device;
    CmdDeferringRequest();
}

void CImageCaptureWrapper::CmdSessionStatusGet(const camera::ChannelHead&,
                                               sCICWrapperCmdSessionStatusGet* status) {
    for (const CImageCaptureAbrin* const filter : hIC) {
        if (filter == nullptr || !filter->IsCapturing() || status->numCh >= status->MAX_CHANNELS)
            continue;
        const ic::Sync& sync = filter->sync;
        status->channels[status->numCh] = {static_cast<std::uint32_t>(filter->channel),
                                           syncMode != 0,
                                           sync.statisticsMaster,
                                           sync.previewMaster,
                                           static_cast<std::uint8_t>(filter->config.index),
                                           sync.skipCounter,
                                           static_cast<std::int32_t>(filter->clock.frameCount),
                                           sync.frameSkippingInterval};
        status->numCh = status->numCh + 1;
    }
}

void CImageCaptureWrapper::CmdMultiCamZoomUpdate(const camera::ChannelHead&, std::uint8_t count,
                                                 sMultiCamZoomCmdParam* zooms) {
    for (const auto& [channel, zoom] : std::span(zooms, count)) {
        const std::size_t ch = channel - channelBaseNumber;
        if (ch >= in_.channels) continue;
        if (zoom.applyNow || !InStep()) {
            ApplyPendingZoom(ch);
            hIC[ch]->ProcessZoomUpdate(zoom);
            continue;
        }
        // The sensor hasn't got the older one's crop yet, so the newer one may not leave it out.
        const bool owesCrop = pendingZoom[ch] && pendingZoom[ch]->valid.sensorReadOutCrop;
        pendingZoom[ch] = zoom;
        pendingZoom[ch]->valid.sensorReadOutCrop |= owesCrop;
    }
}

void CImageCaptureWrapper::ApplySynchronizedZoom() {
    for (std::size_t ch = 0; ch < in_.channels; ++ch)
        ApplyPendingZoom(ch);
}

void CImageCaptureWrapper::ApplyPendingZoom(std::size_t ch) {
    if (const auto zoom = std::exchange(pendingZoom[ch], {})) hIC[ch]->ProcessZoomUpdate(*zoom);
}
