// What the capture filter posts. It never waits for room: a slow receiver loses frames.

#include "camera/filters/IC/core/common.h"

#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/records/pipeline/shading_grid.h"
#include "pellum/filters/CPipe.h"

// Packs buffers or plain data into messages and posts them to the filter's output pipes.
// CaptureDataSend takes a finished frame to the lens controller, the LTM and shading outputs and
// then the main output. A frame that is skipped, decimated or refused by the main output goes
// through StillRequestReturn instead. CaptureDataSend2Stat and CaptureDataSend2AFEProc use
// HandShake, which waits a limited time for an answer on one shared semaphore, so two handshakes
// must not overlap. ShadingSend has to run before the main post, because it may change
// lscBufferSent, from which that post picks its table.
bool CImageCaptureAbrin::Post(eCICOutput pin, std::initializer_list<CBuffer*> buffers,
                              bool withFrameInfo) {
    return Post(pin, std::span(buffers.begin(), buffers.size()), withFrameInfo);
}

bool CImageCaptureAbrin::Post(eCICOutput pin, std::span<CBuffer* const> buffers,
                              bool withFrameInfo) {
    CPipe* const pipe = outputPipe_[pin];
    // An output that nobody connected counts as success, so callers don't take it for a lost
    // frame.
    if (pipe == nullptr) return true;
    pellumMsg message = {};
    // The frame info is copied in any case; the size given here decides whether it belongs to the
    // message. The number is used up even if the post fails.
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, deliveredMessages_++,
                                     PELLUMMSG_REF_SIZE + (withFrameInfo ? sizeof(frameInfo) : 0));
    message.references.count = buffers.size();
    std::ranges::copy(buffers, message.references.buffers);
    std::memcpy(message.references.extra, &frameInfo, sizeof(frameInfo));
    return pipe->Post(&message, 0) == 0;
}

// Unlike Post it needs a pipe that exists, and the data must fit in the message's data field.
bool CImageCaptureAbrin::PostData(CPipe* pipe, const void* data, std::size_t size) {
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, deliveredMessages_++, size);
    std::memcpy(&message.data, data, size);
    return pipe->Post(&message, 0) == 0;
}

bool CImageCaptureAbrin::HandShake(eCICOutput pin, std::initializer_list<CBuffer*> buffers,
                                   int ticks, const char* who) {
    const SEMA ready = semaArray[ic::semaAckReady];
    // It has to come before the post: cleared afterwards, a quick answer to this very frame could
    // be lost.
    port::clear(ready); // a late answer for an earlier frame
    const u64 began = IspTimeCodeGet();
    if (!Post(pin, buffers)) {
        ++droppedMessages;
        PELLUM_WARNING(debugLevel_, "%s %s: the pipe is full, dropped=%d", NameGet(), who,
                       droppedMessages);
        // True here means that there is nothing to take back, as the receiver never got the
        // buffers. False is kept for a timeout. An unconnected pin would wait in vain for all its
        // ticks, so callers test the pipe first.
        return true;
    }
    if (port::wait(ready, ticks) == PELLUM_OK) return true;
    PELLUM_ERROR(debugLevel_, "%s %s pellumSemaWait timeout! %llu\n", NameGet(), who,
                 ic::us(IspTimeCodeGet() - began));
    return false;
}

void CImageCaptureAbrin::CaptureDataSend2Stat() {
    constexpr int ticks = 10;
    // With an interval of 3, frame 6 is sent and frame 7 isn't. The interval must not be 0.
    if (outputPipe_[CIC_OUTPUT_STAT0] == nullptr || currSetting->statsSkip == 1 ||
        currSetting->frameCount % options.statInterval != 0)
        return;
    for (const eCICOutput pin : {CIC_OUTPUT_STAT0, CIC_OUTPUT_STAT1}) {
        if (outputPipe_[pin] == nullptr) continue;
        CBuffer* const pixels = (pin == CIC_OUTPUT_STAT0 ? statOutBuffer0 : statOutBuffer1).get();
        // An empty message has the receiver forget a frame that it was too late for.
        if (!HandShake(pin,
                       {nullptr, pMetaDataBuf.get(), pHostMetaDataBuf.get(), currSettingHRLTM.get(),
                        lscBuffer.get(), nullptr, pixels},
                       ticks, "CaptureDataSend2Stat"))
            Post(pin, {nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr});
    }
}

void CImageCaptureAbrin::CaptureDataSend2AFEProc() {
    constexpr int ticks = 3;
    if (outputPipe_[CIC_OUTPUT_AFE] != nullptr)
        HandShake(CIC_OUTPUT_AFE, {pMetaDataBuf.get()}, ticks, "CaptureDataSend2AFEProc");
}

void CImageCaptureAbrin::CaptureDataSend(CBuffer* metaDataBuf) {
    sMetaData& meta = *static_cast<sMetaData*>(metaDataBuf->DataPointer());
    CBuffer* const host = pHostMetaDataBuf.get();
    frameSent = true;
    exposure.unsent.reset();
    if ((hAutoFocus != nullptr || hOis != nullptr) && streaming && !IsReplaying() &&
        host != nullptr) {
        // The burst's last frame may have been lost.
        meta.lens.oisModeSwitch = exposure.burstEnds || exposure.burstIsDropped;
        if (!Post(CIC_OUTPUT_LC, {nullptr, metaDataBuf, host, nullptr, nullptr, nullptr, nullptr}))
            PELLUM_WARNING(debugLevel_, "%s: LensController falls behind\n", NameGet());
        else if (!std::exchange(exposure.burstEnds, false)) // each burst has an end of its own
            exposure.burstIsDropped = false;
    }
    if (HasProjector() && meta.projector.status & 1) {
        PELLUM_MESSAGE(debugLevel_, "%s: projector control skipped, frame #%d dropped", NameGet(),
                       meta.frameCount);
        return StillRequestReturn(meta);
    }
    if (outputPipe_[CIC_OUTPUT_LTM] != nullptr && ltmBuffer) {
        if (!Post(CIC_OUTPUT_LTM, {ltmBuffer.get()}, false)) ++droppedMessages;
        // Released even if the post failed, so a table is offered once.
        ltmBuffer.Release();
    }
    ShadingSend(metaDataBuf);
    // Every second frame stops here, but the lens controller and the shading filter have already
    // had it.
    if (meta.outputDecimation == 2 && newFrameCounter % 2 == 0) return StillRequestReturn(meta);

    if (options.bankOpMode == 1) frameInfo.bank = (clock.frameCount + 1) % 2;
    if (auto* const output = HostBlock(host).section<sCIspMetaDataSharedOutput>())
        output->frameFlag = meta.frameFlag;
    const auto* const shading = lscBuffer.as<sLensShadingMeta>();
    // The table last handed to the shading filter goes with the frame, unless there is none yet or
    // the binning has changed.
    const bool newestShading = !lscBufferSent || (shading != nullptr && shading->binningChanged);
    constexpr u32 splitPDData = 0x2000 | ic::STREAM_SPLIT_PD;
    // Both bits of the mask must be set in streams; one alone gives no second buffer. An active
    // SIFR frame comes first.
    CBuffer* const second = meta.sifrActive ? pSifrCapturedFrame.get()
                            : splitPDEnable && (streams & splitPDData) == splitPDData
                                ? pCapturedFrame.get()
                                : nullptr;
    if (options.debug & ic::trace_split_pd)
        CLogger::Print("%s spd Frame[%d] sifr %d spd mode %x %d %s ptr %p delt %lld. Rvsync@%lld "
                       "Fvsync@%lld\n",
                       NameGet(), clock.frameCount, meta.sifrActive, streams, splitPDEnable,
                       meta.spd.on ? "ON" : "OFF", static_cast<void*>(second),
                       ic::us(IspTimeCodeGet() - clock.risingVSyncTime),
                       ic::us(clock.risingVSyncTime), ic::us(clock.fallingVSyncTime));
    std::array<CBuffer*, CIC_BUFFER_TOT> buffers = {};
    buffers[CIC_BUFFER_RAW] = buffers[CIC_BUFFER_RAW_REF] = pCapturedFrame.get();
    buffers[CIC_BUFFER_METADATA] = metaDataBuf;
    buffers[CIC_BUFFER_HOST_METADATA] = host;
    buffers[CIC_BUFFER_LSC] = (newestShading ? lscBuffer : lscBufferSent).get();
    buffers[CIC_BUFFER_STAT0] = statOutBuffer0.get();
    buffers[CIC_BUFFER_STAT1] = (meta.hr.on ? pSensorNonImageData : statOutBuffer1).get();
    buffers[CIC_BUFFER_SIFR] = second;
    if (StreamingMode() == STREAMING_MODE_SIF_DMA) buffers[CIC_BUFFER_STAT_LSC] = lscBuffer.get();
    if (Post(CIC_OUTPUT_0, buffers)) {
        // The wish is dropped only when the frame that can start the focus has really been
        // delivered.
        if (meta.af.flashFocusCanStart) flash.focusWanted = false;
        return;
    }
    ++droppedFrames;
    StillRequestReturn(meta);
    PELLUM_WARNING(debugLevel_, "%s: Processing not able to catch up, dropping frame #%d\n",
                   NameGet(), meta.frameCount);
}

/// The shading filter answers each table that it gets back with the next one. A frame whose crop
/// the table wasn't made for asks at once.
void CImageCaptureAbrin::ShadingSend(CBuffer* metaDataBuf) {
    constexpr u16 shadingSlot = 20;
    auto* const shading = lscBuffer.as<sLensShadingMeta>();
    if (shading == nullptr) return;
    const sMetaData& meta = *static_cast<sMetaData*>(metaDataBuf->DataPointer());
    std::ranges::copy(currSetting->awb.chromaticity, shading->chromaticity);
    const bool stale = std::memcmp(&shading->crop, &meta.zoom.crop, sizeof(sBTRect)) != 0;

    CPipelineDecimationService* const decimation = CPipelineDecimationService::instance;
    const bool due =
        (decimation == nullptr ||
         decimation->IsSlotReadyToRun(shadingSlot, meta.frameCount, meta.scaleRatio, channel)) &&
        lscPending && meta.lscUpdate == 1;
    // A table that isn't due goes out only for a crop it doesn't fit, and once: the first such
    // frame sets lscForwarded and the next returns here. A failed post sets nothing, so the
    // following frame tries again.
    if (!due && (!stale || lscForwarded)) return;
    if (!Post(CIC_OUTPUT_LSC, {metaDataBuf, lscBuffer.get()})) {
        PELLUM_TRACE(debugLevel_, " IC: CIC_OUTPUT_LSC error\n");
        return;
    }
    lscForwarded = lscForwarded || stale;
    if (!due) return;
    lscPending = false;
    lscBufferSent = lscBuffer;
}
