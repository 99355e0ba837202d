// The cycle of a frame. It is prepared and armed when the one before has ended, described to the
// host when it starts, and done when its last output is.

#include "camera/filters/IC/core/common.h"

#include "camera/system/tunables/TunableManager.h"

void CImageCaptureAbrin::NewFrameProcessing(eStreamingMode mode) {
    TracePoint(KTRACE_EVENT_ENTER_NFP);
    frameSent = forceStandby = false;
    armedMode = StreamingMode();
    framesAtRest = armedMode == STREAMING_MODE_STANDBY ? framesAtRest + 1 : 0;
    TunableManager::GetInstance()->ConfigRTDma(channel, mode != STREAMING_MODE_STANDBY,
                                               static_cast<u32>(channel), 0);
    if (framesToSkip > 0) --framesToSkip;
    ++newFrameCounter;
    AEUpdateTrigger(false);
    hSensor->SensorAgileMipiTrigger();
    UpdateAFDelayedList();
    FrameDescribe();
    // Whoever wants this frame has yet to say so.
    CConfigDrv::Instance(nullptr)->DataDestinationConfig(eDataSource{currSetting->statInputIndex},
                                                         DATA_DST_NONE, REGISTER_BANK_0);

    Event event = Event::DROP_FRAME;
    const bool rests = mode == STREAMING_MODE_STANDBY;
    if (pMetaDataBuf && !rests) MiscBufferRequest(); // the host would get its back unused
    if (pMetaDataBuf && hProjector != nullptr) hProjector->Describe();
    if (pMetaDataBuf && (!IsReplaying() || rests || ReplayFrameMetaInputSetup())) {
        UpdateZoomParam();
        UpdateProcWindow();
        switch (forceStandby ? STREAMING_MODE_STANDBY : mode) {
        case STREAMING_MODE_DMA:
            event = Event::GO_DMA;
            break;
        case STREAMING_MODE_OTF:
            event = Event::GO_OTF;
            break;
        case STREAMING_MODE_DMA_OTF:
            event = Event::GO_DMA_OTF;
            break;
        case STREAMING_MODE_SIF_DMA:
            event = Event::GO_SIF_DMA;
            break;
        default:
            event = Event::GO_STANDBY;
        }
    }
    hFSM.Post(options.recoveryMask & 0xF0 ? Event::GO_STANDBY : event);
    TracePoint(KTRACE_EVENT_EXIT_NFP);
}

/// Who the next frame is: its number and its time are those that it is expected to get.
void CImageCaptureAbrin::FrameDescribe() {
    sMetaData& meta = *currSetting;
    const sSensorModeConfig& mode = SensorConfig();
    MetaRefresh(meta);
    FocusDescribe(meta);
    // The task has come too late for a frame that was lit.
    if (clock.frameCount != meta.frameCount && hFSMFlash.In(ic::FlashState::STROBE_MAINFLASH_AWB))
        hFSMFlash.Post(ic::FlashEvent::STROBE_FRAME_LOST);
    FlashDescribe(meta);
    meta.frameCount = clock.frameCount + 1;
    meta.timestamp = NextFrameTime();
    hSensor->ImageDataRegionGet(config.index, &meta.imageDataRegion);
    meta.sensorWidth = mode.width;
    meta.sensorHeight = IsSifrOn() ? meta.imageDataRegion.height : mode.height;
    meta.sensorSize = {mode.width, mode.height};
    meta.configIndex = static_cast<u16>(config.index);
    meta.readoutTime = arch::saturate<u32>(hSensor->MicrosecondPerHLineGet() *
                                           static_cast<float>(zoom.sensorReadOutCropRect.height));
    meta.pdpPreset = hSensor->PDPPresetGet(config.index);
    meta.statInputIndex = static_cast<u32>(sifIndex) + DATA_SOURCE_VELMO_SENS0;
    // The host may order the next burst while frames of this one are still to come.
    if (!meta.ae.bracketingCapture || meta.ae.bracketIndex == 0)
        options.bracketFrames = options.nextBracketFrames;
    if (const u8 index = meta.ae.bracketIndex;
        meta.ae.bracketingCapture && meta.ae.bracketMode >= AE_BRACKET_MODE_UNIFIED &&
        meta.ae.bracketMode <= AE_BRACKET_MODE_MULTI_CHANNEL &&
        index < options.bracketFrames.count) {
        meta.tm.reqCaptureFrameType = options.bracketFrames.properties[index];
        meta.tm.bGenerateReflowAWB = options.bracketFrames.reflow[index].bGenerateReflowAWB;
        meta.tm.bApplyReflowAWB = options.bracketFrames.reflow[index].bApplyReflowAWB;
    }

    frameInMemory.reset();
    frameInfo = {};
    frameInfo.frameCount = meta.frameCount;
    frameInfo.width = config.rawWidth;
    frameInfo.height = config.rawHeight;
    frameInfo.semaAckReady = semaArray[ic::semaAckReady];
    frameInfo.semaAckDrop = semaArray[ic::semaAckDrop];
}

ic::u64 CImageCaptureAbrin::NextFrameTime() const {
    return clock.risingVSyncTime != 0 ? clock.risingVSyncTime + framePeriodTicks : IspTimeCodeGet();
}

/// Only a frame that is captured can be the still that the host has asked for, and none that is the
/// picture of a burst or a flash already. An infrared camera's sequences may never end.
void CImageCaptureAbrin::StillRequestTake(sMetaData& meta) {
    const bool taken = meta.ae.bracketingCapture || meta.ae.preBracket || meta.tm.bFlashCapture;
    if (options.captureNow == 0 || (taken && !IsInfrared())) return;
    --options.captureNow;
    meta.tm.bCaptureNow = 1;
}

/// A still whose frame is lost, as when its link breaks, becomes that of a later one.
void CImageCaptureAbrin::StillRequestReturn(const sMetaData& meta) {
    if (meta.tm.bCaptureNow) ++options.captureNow;
}

void CImageCaptureAbrin::DMAModeGo() {
    const bool captured = RawBufferRequest(true);
    if (streams & ic::STREAM_IMAGE) {
        CaptureDataSend2Stat();
        CaptureDataSend2AFEProc();
    }
    if (options.visionRawResize || currSetting->visionResizeRequest) VisionResizeSetup();
    SensorInterfaceGo();
    MetaBufferGet();
    if (!captured) hFSM.Post(Event::DROP_RAW_CAPTURE);
}

/// The frame keeps its record until it is done.
void CImageCaptureAbrin::SifDMAModeGo() {
    const bool captured = RawBufferRequest(true);
    if (streams & ic::STREAM_IMAGE) CaptureDataSend2AFEProc();
    if (options.visionRawResize || currSetting->visionResizeRequest) VisionResizeSetup();
    SensorInterfaceGo();
    if (!captured) hFSM.Post(Event::DROP_RAW_CAPTURE);
}

/// Frames may have begun while the statistics were waited for, and the video's stabiliser goes by
/// the time that is sent. A film's frames have theirs.
void CImageCaptureAbrin::FrameSendAhead() {
    if (!IsReplaying()) currSetting->timestamp = NextFrameTime();
    CaptureDataSend(pMetaDataBuf.get());
}

// In these two the hand-shake has taken the statistics' signal, or has waited for it long enough.

void CImageCaptureAbrin::OTFModeGo() {
    StillRequestTake(*currSetting);
    CaptureDataSend2Stat();
    CaptureDataSend2AFEProc();
    FrameSendAhead();
    hFSM.Post(Event::ACK_READY);
}

void CImageCaptureAbrin::DMAOTFModeGo() {
    const bool captured = RawBufferRequest(false);
    CaptureDataSend2Stat();
    CaptureDataSend2AFEProc();
    if (options.visionRawResize || currSetting->visionResizeRequest) VisionResizeSetup();
    FrameSendAhead();
    if (!captured) hFSM.Post(Event::DROP_RAW_CAPTURE);
    hFSM.Post(Event::ACK_READY);
}

void CImageCaptureAbrin::StandbyModeGo() {
    BuffersRelease();
    SkipOneFrameGo();
}

void CImageCaptureAbrin::SkipOneFrameGo() {
    SensorInterfaceUnArm();
    MetaBufferGet();
    if (IsReplaying()) ReplayFrameSkip();
}

void CImageCaptureAbrin::ReadyToArm(bool dma) {
    const bool armed = SensorInterfaceGo();
    MetaBufferGet();
    if (!armed) hFSM.Post(dma ? Event::UNARM_WAITDMA : Event::UNARM_WAITIDLE);
}

void CImageCaptureAbrin::FSMRisingVsync() {
    if (currSetting == nullptr) return;
    LostFramesRecord();
    UpdateHostMetaData(pHostMetaDataBuf.get());
    ProcessAtSOF();
    ComputeBLC();
    NoGelDetection();
    GaldrinBoostModeProcess();
    if (hMipiDrv != nullptr && hMipiDrv->ErrorCheck() != 0 && RecoveryEnabled())
        hFSM.Post(Event::MIPI_ERR);
}

void CImageCaptureAbrin::ProcessAtSOF() {
    sMetaData& meta = *currSetting;
    meta.sensorTemperature = sensorTemperature = hSensor->SensorTemperatureReadGet();
    meta.slin.rangeExpansion[0] = meta.slin.rangeExpansion[1] = ic::unity;
    if (meta.slin.isHDR || meta.slin.slinEnable) {
        const u32 ratio =
            StreamingMode() == STREAMING_MODE_SIF_DMA ? meta.ae.hdrRatio : hSensor->HdrRatioGet();
        sSensorHDRInfo info = {};
        hSensor->HDRConfigGet(config.index, ratio, &info);
        if (meta.slin.isHDR) hSensor->HDRConfigUpdate(config.index);
        HDRSlinCurveUpdate(info);
    }
    if (StreamingMode() == STREAMING_MODE_DMA && !pCapturedFrame &&
        ic::is_requested(*FrameSetting()) && !IsStopping() &&
        (sync.frameSkippingInterval == 1 || sync.defaultInterval == 1))
        PELLUM_ERROR(debugLevel_, "%s: Raw buffer unavailable!\n", NameGet());
}

/// Faults show only while the frame passes, so the host is told of them at its end.
void CImageCaptureAbrin::HostBlockComplete() {
    if (hProjector != nullptr) hProjector->FrameEnd();
    auto* const input = HostBlock(pHostMetaDataBuf.get()).section<sCIspMetaDataSharedInput>();
    if (input == nullptr) {
        // The next block tells of a fault, but what was near or hot may be so no longer.
        errors.frameWord &= ~CProjectorControl::momentary;
        return;
    }
    input->projectorState = HasProjector() ? static_cast<u8>(hStrobe->ProjectorState(false)) : 255;
    input->frameErrors = errors.frameWord;
    // A projector's fault stays until the projector is reset.
    const bool sticky = errors.frameWord & 0x80 && projector.errorWord & 1;
    errors.frameWord &= sticky ? 0xA0 : 0;
}

void CImageCaptureAbrin::OneFrameDone() {
    CaptureRequestProcess();
    if (streams != ic::STREAM_IMAGE) SplitPDDescribe(*currSetting);
    HostBlockComplete();
    if (HasTofProjector()) hStrobe->NextPulse({});

    const eStreamingMode mode = armedMode;
    if (pCapturedFrame) RawDMADisable();
    if (mode == STREAMING_MODE_DMA && pCapturedFrame) {
        PELLUM_CHECK(ASSERT, pMetaDataBufPrev);
        FrameDeliver(pMetaDataBufPrev);
    } else if (mode == STREAMING_MODE_SIF_DMA && pCapturedFrame &&
               buffPool_[CIC_POOL_METADATA] != nullptr &&
               buffPool_[CIC_POOL_METADATA]->BufferInPoolGet() > 0) {
        FrameDeliver(pMetaDataBuf);
        MetaBufferGet();
    } else if (mode == STREAMING_MODE_DMA || mode == STREAMING_MODE_SIF_DMA) {
        if (sync.frameSkippingInterval == 1 && !IsReplaying())
            CLogger::Print("%s: frame dropped=%d (%d)\n", NameGet(), ++droppedFrames,
                           clock.frameCount);
    } else if (pCapturedFrame && pHostMetaDataBuf) {
        SifCompressedSizeProcess(pHostMetaDataBuf.get());
    }
    BuffersRelease();
    // The next frame gets the record of one that isn't sent.
    if (mode == STREAMING_MODE_SIF_DMA && !frameSent) camera::renew(*currSetting);
    if (hProjector != nullptr) {
        hProjector->ExposureDescribe();
        sProjectorMeta& next = currSetting->projector;
        next.status = hProjector->SkipsNext();
        PELLUM_MESSAGE(debugLevel_, "%s[%d]: %x %d\n", NameGet(), clock.frameCount, next.evaluation,
                       next.status);
    }

    if (IsReplaying() && !ReplayFrameDone()) return;
    if (hFSMContextSwitch.In(ic::SwitchState::CONTEXT_SWITCH_ARMED)) {
        hFSM.Post(Event::CS_START);
        hFSMContextSwitch.Post(ic::SwitchEvent::CONTEXT_SWITCH_START);
    } else {
        hFSM.Post(streams != ic::STREAM_IMAGE ? Event::NEXT : Event::GO_SDP_DMA);
    }
}

/// A frame that is in memory gets the number and the time that it really had.
void CImageCaptureAbrin::FrameDeliver(const HeldBuffer& metaData) {
    sMetaData& meta = *metaData.as<sMetaData>();
    const FrameStamp frame = frameInMemory.value_or(capturedFrame);
    meta.frameCount = frameInfo.frameCount = frame.frameCount;
    meta.timestamp = frame.timestamp;
    meta.skip = framesToSkip > 0;
    frameInfo.semaAckReady = frameInfo.semaAckDrop = 0;
    if (pHostMetaDataBuf) SifCompressedSizeProcess(pHostMetaDataBuf.get());
    CaptureDataSend(metaData.get());
}

void CImageCaptureAbrin::SplitPDDescribe(sMetaData& meta) {
    hSensor->SplitPDInfoGet(&meta.spd);
    const sShiftMapMeta& window = meta.spd.pceMeta;
    if (options.debug & ic::trace_split_pd)
        CLogger::Print("%s spd meta data[%d]: %s {%d, %d, %d, %d} ofst {%d, %d} delt %llu\n",
                       NameGet(), clock.frameCount, meta.spd.enable ? "ON" : "OFF", window.startX,
                       window.startY, window.endX, window.endY, window.offsets[0],
                       window.offsets[1], ic::us(IspTimeCodeGet() - clock.risingVSyncTime));
}

void CImageCaptureAbrin::BuffersRelease() {
    if (pCapturedFrame && !frameSent) StillRequestReturn(*FrameSetting());
    for (HeldBuffer* const buffer :
         {&pSifrCapturedFrame, &pCapturedFrame, &pSensorNonImageData, &statOutBuffer0,
          &statOutBuffer1, &pHostMetaDataBuf, &pMetaDataBufPrev})
        buffer->Release();
}
