// The ways down: the orderly stop, which waits for the frame in flight and parks the lens, and the
// restart after an error.

#include "camera/filters/IC/core/common.h"

void CImageCaptureAbrin::CaptureStopProcess() {
    const double duration = ic::seconds(IspTimeCodeGet() - streamingStartTime);
    if (streaming && duration < 0.3)
        PELLUM_WARNING(debugLevel_, "%s: very short start-stop duraton  (%f seconds, fc %d)!",
                       NameGet(), duration, clock.frameCount);
    if (IsStopping()) Hold(ic::Awaited::stop); // with the first, whose sender may not have waited
    ReplayFrameFeed();                         // its end goes on with the stop
    hFSMFlash.Post(ic::FlashEvent::STROBE_RESET); // first: the stop may switch the strobe off
    hFSM.Post(Event::STOP);
    if (IsReplaying()) ReplayStop();
    if (std::exchange(busesDetached, false))
        for (auto* const device :
             std::initializer_list<CDeviceDriverPeripheral*>{hSensor, hAutoFocus, hStrobe})
            if (device != nullptr) device->IOControllerRestore();
}

bool CImageCaptureAbrin::IsStopping() const {
    using enum State;
    return hFSM.In(STOPPING, STOPPING_IR, STOPPING_STREAMING, STOPPING_STREAMING_W_VSYNC,
                   STOPPING_STREAMING_W_DMA, STOPPING_W_FOCUS_VSYNC, STOPPING_W_VSYNC,
                   STOPPING_W_ACK, SHORT_START_STOP_WAIT);
}

/// FOCUS_SETTLED follows.
void CImageCaptureAbrin::LensPark() {
    if (hAutoFocus == nullptr || FocusIsParked()) return hFSM.Post(Event::FOCUS_SETTLED);
    hFSMFocus.fast = false;
    StartMoveToPosition(0, true);
}

void CImageCaptureAbrin::FSMEventStopInIdle() {
    Hold(ic::Awaited::stop);
    LensPark();
    OisStop();
}

void CImageCaptureAbrin::FSMStopping() {
    if (hProjector != nullptr) hProjector->StopRequest();
    OisStop();
    if (pause.state == ic::StreamPause::paused) {
        CLogger::Print("sensor in pause state, restarting %llu\n", ic::now_us());
        PauseWaitOut();
        hSensor->StreamingStart();
        UpdateCoolDownState();
    }
    pause.state = ic::StreamPause::running;
    pause.start = pause.minimum = 0;
    WatchdogStart(2 * frameDoneTimeoutFrames);
    Hold(ic::Awaited::stop);
}

void CImageCaptureAbrin::FSMStoppedOTF() {
    if (const std::size_t pending = exposure.aeUpdateQueue.UpdateQueueSize())
        PELLUM_WARNING(debugLevel_, "%s: #%d pending AE Updates at stop", NameGet(),
                       static_cast<int>(pending));
    if (pCapturedFrame && !frameSent) return; // its DMA's end goes on with the stop
    hDMAOut->Enable(false);
    hFSM.Post(Event::DMADONE);
}

void CImageCaptureAbrin::FSMStopStreaming() {
    HostBlockComplete();
    if (armedMode == STREAMING_MODE_DMA && pCapturedFrame && pMetaDataBufPrev) {
        pMetaDataBufPrev.as<sMetaData>()->tm.bLastFrame = 1;
        FrameDeliver(pMetaDataBufPrev);
    }
    RawDMADisable();
    BuffersRelease();
    hSif->Enable(false, true);
    LensPark();
}

/// A sensor is stopped between two frames.
void CImageCaptureAbrin::FSMEventStoppingFocusSettled() {
    if (hSensor == nullptr || !streaming || !hSensor->IsStreaming() || IsReplaying())
        return hFSM.Post(Event::FVSYNC);
    WatchdogStart(frameDoneTimeoutFrames);
    if (streams != ic::STREAM_IMAGE) hFSM.Post(Event::GO_SDP_DMA);
}

void CImageCaptureAbrin::FSMEventStoppingAckReady() {
    SensorInterfaceGo();
    LensPark();
}

void CImageCaptureAbrin::FSMStopped() {
    if (captureStartState == ic::Progress::running) {
        streamingStartPending = false;
        hFSM.Post(Event::SHORT_STOP);
        CLogger::Print("%s CAPTURE_STOP: ic prep task still running! %d %llu\n", NameGet(),
                       static_cast<int>(captureStartState), ic::now_us());
        return;
    }
    if (captureStartState == ic::Progress::done) {
        CaptureDataStop(false);
        hI2C->RegisterVBlankMargin(nullptr, nullptr);
    }
    captureStartState = ic::Progress::none;
    ReplayEnd();
    ContextsReset();
    if (hProjector != nullptr) PendingLightEnd(); // also what no frame's end has let through
    if (hAutoFocus != nullptr) FocusDeinit();
    PendingControlFlush();
    BuffersRelease();
    options.captureNow = 0; // of this stream's frames
    MetaBufferRelease();
    if (hSensor != nullptr) InterruptsControl(true, static_cast<int>(sifIndex));
    InterruptsControl(true, commonInterrupts);
    InterruptsUnregister();
    hThumbDMAOut = nullptr;
    ic::timer_return(focus.afMultiStepTimer);
    pause.state = ic::StreamPause::running;
    Answer(ic::Awaited::stop);
}

/// The frame in flight won't be finished, and isn't delivered.
void CImageCaptureAbrin::FSMAbort() {
    PELLUM_ERROR(debugLevel_, "%s Aborting @%f", NameGet(), ic::seconds(IspTimeCodeGet()));
    frameSent = true;
    pMetaDataBufPrev.Release();
    FSMStopStreaming();
    FSMStopped();
}

/// For a channel that is taken down while it captures: no interrupt or task may outlive it.
void CImageCaptureAbrin::StopAtOnce() {
    if (IsStopped()) return;
    while (captureStartState == ic::Progress::running)
        port::sleep(1);
    hFSMFlash.Post(ic::FlashEvent::STROBE_RESET);
    OisStop();
    frameSent = true;
    FSMStopped();
    FSMTearDown();
    hFSM.Reset();
}

void CImageCaptureAbrin::RawDMADisable() {
    if (config.format.compressed)
        hDMAOut->CmpEnable(false);
    else
        hDMAOut->Enable(false);
    if (pSensorNonImageData) hThumbDMAOut->Enable(false);
}

void CImageCaptureAbrin::CaptureDataStop(bool restarts) {
    port::stop_timer(pFrameDoneTimer);
    port::clear(semaArray[ic::frameDoneTimerSema]);
    watchdogRuns = false;
    SensorInterfaceUnArm();
    RawDMADisable();
    // The next stream may have no second exposure to make a thumbnail of.
    if (IsSifrOn()) hSif->ThumbConfig(false, 0, 0, 0, 0, false);
    const bool real = !hSensor->IsSimulated();
    if (real && hMipiDrv != nullptr && hSensor->InterfaceType() == ic::interface_mipi) {
        hMipiDrv->InterruptDisable(CMipiCsi2::ALL);
        hMipiDrv->OnOff(false);
        hMipiDrv->Reset();
    }
    if (real && hLPDP != nullptr && hSensor->InterfaceType() == ic::interface_lpdp) {
        const CScopedLock turn(hLPDP->turn);
        hLPDP->PowerOnOff(false, static_cast<int>(channel), static_cast<u16>(config.index));
    }
    if (restarts) {
        if (hProjector != nullptr) hProjector->Interrupt(); // what is on goes on with the frames
    } else if (hStrobe != nullptr) {
        if (hProjector != nullptr) hProjector->Stop();
        hStrobe->PowerOff();
    }
    if (streaming && streams != ic::STREAM_IMAGE) SidebandConfigure(false);
    PELLUM_MESSAGE(debugLevel_, "Sensor frm cnt: %d\n", hSensor->GetFrameCount());
    hSensor->StreamingStop();
    if (!real) hSensor->StreamingStopSimulate();
    if (pCapturedFrame && pMetaDataBuf && !frameSent) CaptureDataSend(pMetaDataBuf.get());

    lscCounter = ltmCounter = 0;
    zoom.deferred.reset();
    streaming = false;
    if (!restarts) options.quadraFullResCaptureEnable = 0;
    if (start.keepExposureOnRestart && currSetting != nullptr) {
        start.savedAE = currSetting->ae;
        start.savedAWB = currSetting->awb;
        start.savedExposureValid = true;
    }
}

void CImageCaptureAbrin::MipiErrorRecovery() {
    PELLUM_CHECK(PRE, hSensor != 0);
    ++errorRecoveryCount;
    PELLUM_ERROR(debugLevel_, "%s: Perform error recovery (%d), fc(%d).", NameGet(),
                 errorRecoveryCount, clock.frameCount);
    hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_FRAME_LOST);
    RawDMADisable(); // before its buffer is somebody else's
    BuffersRelease();
    CaptureDataStop(true);
    if (hMipiDrv != nullptr) hMipiDrv->ErrorRecover();
    Restart();
}

void CImageCaptureAbrin::OutOfSyncErrorRecoverStart() {
    PELLUM_CHECK(PRE, hSensor != 0);
    CLogger::Print("%s: Perform error recovery start fc(%d)\n", NameGet(), clock.frameCount);
    BuffersRelease();
    Restart();
    hFSM.Post(Event::RESTART);
}

void CImageCaptureAbrin::Restart() {
    frameSent = false;
    recoveryFrameCountdown = 2;
    PauseBreak();
    MetaBufferGet();
    CaptureDataStartExecute(0, true);
    StartStreaming();
}

void CImageCaptureAbrin::FSMEventMipiRecovery() {
    if (recoveryFrameCountdown == 0 || --recoveryFrameCountdown == 0) hFSM.Post(Event::RESTART);
}

void CImageCaptureAbrin::FSMEventFrameDoneTimeout() {
    if (RecoveryEnabled()) MipiErrorRecovery();
}
