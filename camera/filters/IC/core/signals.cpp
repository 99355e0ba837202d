// What the task does when an interrupt, a timer or a helper signals.

#include "camera/filters/IC/core/common.h"

#include "camera/system/tunables/TunableManager.h"

namespace {

/// The host's tools follow the frames of flashes and brackets.
void trace_requested_frame(std::size_t channel, const ic::FrameClock& clock) {
    ic::trace_to_host(channel, 7, clock.frameCount, static_cast<ic::u32>(clock.fallingVSyncTime),
                      static_cast<ic::u32>(clock.risingVSyncTime));
}

} // namespace

int CImageCaptureAbrin::SignalProcessor(SEMA semaphore) {
    const auto found = std::ranges::find(semaArray, semaphore);
    if (found == semaArray.end()) {
        PELLUM_TRACE(debugLevel_, " signal=%d\n", static_cast<int>(semaphore));
        return -1;
    }
    SignalProcess(static_cast<ic::Signal>(found - semaArray.begin()));
    return 0;
}

void CImageCaptureAbrin::SignalProcess(ic::Signal signal) {
    switch (signal) {
    case ic::risingVSynch:
        return FrameStarted();
    case ic::frameDoneSema:
        return FrameEnded();
    case ic::dmaDoneSema:
        TracePoint(KTRACE_EVENT_DMADONE);
        return hFSM.Post(Event::DMADONE);
    case ic::semaAckReady:
        return hFSM.Post(Event::ACK_READY);
    case ic::frameDoneTimerSema:
        return WatchdogExpired();
    case ic::sifErrorSema:
        return SifErrorProcess();
    case ic::axiErrorSema:
        return AxiErrorProcess();
    case ic::armSema:
        if (clock.armTime == 0 || clock.armTime < clock.risingVSyncTime) return;
        PELLUM_ERROR(debugLevel_, "%s: SIF not armed (fc %d, total %d,config=%d)", NameGet(),
                     clock.frameCount, errors.missedArmCount, config.index);
        PELLUM_ERROR(debugLevel_, "%s: RVsync@%lld, GO@%lld, diff(%duS) TS: %f", NameGet(),
                     ic::us(clock.risingVSyncTime), ic::us(clock.armTime),
                     static_cast<int>(ic::us(clock.armTime - clock.risingVSyncTime)),
                     ic::seconds(IspTimeCodeGet()));
        return;
    case ic::mipiErrorSema:
        PELLUM_ERROR(debugLevel_, "Got mipiError!");
        errors.frameWord |= 1;
        if (!streaming || !RecoveryEnabled()) return;
        if (hMipiDrv != nullptr) hMipiDrv->ErrorReport();
        return hFSM.Post(Event::MIPI_ERR);
    case ic::flashDelaySema:
        hFSMFlash.Post(ic::FlashEvent::STROBE_DELAY_DONE);
        if (!hFSMFlash.Active()) Answer(ic::Awaited::flash); // or the next one begins
        return;
    case ic::afTimerSema:
        return hFSMFocus.DelayDone();
    case ic::i2cSema:
        return hFSMOis.Post(ic::OisEvent::OIS_HALL_POS_AVAILABLE);
    case ic::oisTimerSema:
        return hFSMOis.Post(ic::OisEvent::OIS_NEXT);
    case ic::i2cApsSema:
        return hFSMAps.Post(ic::ApsEvent::APS_APS_POS_AVAILABLE);
    case ic::apsTimerSema:
        return hFSMAps.Post(ic::ApsEvent::APS_NEXT);
    case ic::oisModeSwitchSema:
        if (std::exchange(ois.switchPending, false) && hOis != nullptr && ois.state != ois.stopped)
            OisLoopRateAdjust(1000);
        return;
    case ic::streamingStartSema:
        if (captureStartState != ic::Progress::done) return;
        if (hAutoFocus != nullptr && !IsStopping() && !startArguments.restart) FocusStart();
        if (streamingStartPending && !IsStopping() && sensorConfigured) StartStreaming();
        Answer(ic::Awaited::streaming, sensorConfigured);
        if (sensorBootState != ic::Progress::running) Answer(ic::Awaited::device);
        if (hFSM.In(State::SHORT_START_STOP_WAIT)) hFSM.Post(Event::STOP);
        return;
    case ic::semaSensorBootDone:
        CLogger::Print("%s SensorBootDone. ictask %d @ %llu\n", NameGet(),
                       static_cast<int>(captureStartState), ic::now_us());
        if (captureStartState != ic::Progress::running) Answer(ic::Awaited::device);
        return;
    case ic::replaySema:
        return ReplayFrameFeed();
    case ic::projectorTimerSema:
        if (hProjector != nullptr) hProjector->TimerExpired();
        return;
    default:
        return;
    }
}

void CImageCaptureAbrin::FrameStartStamp(u64 timeCode) {
    clock.risingVSyncTime = timeCode;
    clock.inProgress = true;
    ++clock.frameCount;
}

void CImageCaptureAbrin::FrameEndStamp() {
    clock.fallingVSyncTime = IspTimeCodeGet();
    clock.inProgress = false;
    capturedFrame = {clock.frameCount, clock.risingVSyncTime};
}

void CImageCaptureAbrin::FrameStarted() {
    lastStartedFrame = clock.frameCount;
    CSystemConfigurator::Instance()->PMPBandWidthUpdate();
    const sMetaData* const meta = FrameSetting();
    ic::trace_to_host(channel, 2, 0, meta ? meta->frameCount : 0,
                      meta ? meta->ae.integrationTimeUs : 0);
    startedIsRequested = meta != nullptr && ic::is_requested(*meta);
    if (startedIsRequested) trace_requested_frame(channel, clock);
    if (!streaming) return;
    framePeriodTicks = ic::quotient(u64{IspTimestampFrequency()} * 256, currentFrameRate);
    if (hLPDP != nullptr) {
        const int link = static_cast<int>(channel);
        errors.lpdpErrorCount = hLPDP->ErrorCheck(link, static_cast<u16>(config.index),
                                                  hSensor->GetLPDPChannelAssignment(link));
    }
    PauseStep();
    ic::profile("\tRVSYNC");
    hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_RVSYNC);
    hFSM.Post(Event::RVSYNC);
    AwaitedCmdAge();
    FlashAge();
    if (options.debugHalt) DebugHalt();
}

void CImageCaptureAbrin::FrameEnded() {
    ic::trace_to_host(channel, 2, 1);
    TunableManager::GetInstance()->InitRTDmaConfig(channel, true);
    CSystemConfigurator::Instance()->PMPBandWidthUpdate();
    if (hSensor != nullptr && hSensor->IsSimulated()) FrameEndStamp();
    isSilent = false;
    if (streaming) {
        ic::profile("\tFVSYNC");
        hFSMContextSwitch.PostIfActive(ic::SwitchEvent::FVSYNC);
        if (!hFSM.In(State::MIPI_RECOVERY_PHASE0)) // or the frame is lost
            hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_FRAMEDONE);
        const bool stopInfrared = channel == IR_CAM_CH && hFSM.In(State::STOPPING);
        hFSM.Post(stopInfrared ? Event::FVSYNC_STOP_IR : Event::FVSYNC);
    }
    if (startedIsRequested) trace_requested_frame(channel, clock);
}

void CImageCaptureAbrin::SifErrorProcess() {
    constexpr u32 errorsPerRecovery = 128;
    ++errors.sifErrorCount;
    if (options.reportErrors != 0 && CRPCClient::instance != nullptr) {
        CLogger::Print("ch %zu: Reporting Error %#x to Driver!\n", channel, errors.sifStatus);
        CRPCClient::instance->ErrorNotification(0, errors.sifStatus, static_cast<u32>(channel));
    }
    PELLUM_ERROR(debugLevel_, "ch %zu: SIF errors: Irq=%#x, fc(%d), config(%d)!", channel,
                 errors.sifStatus, clock.frameCount, config.index);
    if (errors.sifErrorCount % errorsPerRecovery == 0) Signal(ic::mipiErrorSema);
}

void CImageCaptureAbrin::AxiErrorProcess() {
    const CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    const std::pair<const char*, u32> registers[] = {{"R FE", isp.AXIRFEError()},
                                                     {"R BE", isp.AXIRBEError()},
                                                     {"W FE", isp.AXIWFEError()},
                                                     {"W FE2", isp.AXIWFEError2()},
                                                     {"W BE", isp.AXIWBEError()}};
    for (const auto& [where, bits] : registers)
        if (bits != 0)
            PELLUM_ERROR(debugLevel_, "%s: AXIError: %s (0x%x) # %d ", NameGet(), where, bits,
                         clock.frameCount);
    if (const u32 status = std::exchange(errors.axiStatus, 0))
        PELLUM_ERROR(debugLevel_, "%s: axiError: (0x%x) # %d ", NameGet(), status,
                     clock.frameCount);
}

/// Never waits: the controller may be waiting for this filter. What finds no room is lost.
void CImageCaptureAbrin::Notify(eNotificationId id) {
    CPipe* const pipe = outputPipe_[CIC_OUTPUT_ERROR];
    const sNotificationMsg notification = {id, {}};
    if (pipe != nullptr) PostData(pipe, &notification, sizeof(notification));
}

void CImageCaptureAbrin::WatchdogExpired() {
    constexpr u64 sensorDiagnosis = 0xEAA0A;
    watchdogRuns = false;
    if (!streaming) {
        PELLUM_ERROR(debugLevel_, "Received frameDone Timeout when streaming is not started yet!");
        return;
    }
    // A sensor that rests misses no frame: the watchdog only sees to a sender who waits for one.
    if (pause.state == ic::StreamPause::paused) return FSMCmdProcessor();
    isSilent = true;
    // The sensor may go on with its pulses, and without frames nobody looks whether they may come.
    if (hProjector != nullptr)
        hProjector->Interrupt();
    else if (HasTofProjector())
        hStrobe->NextPulse({});
    PELLUM_ERROR(
        debugLevel_,
        "%s: Frame done timeout! rvsync signaled %d, proccessed %d. mipi errcnt %d @%llu uS\n",
        NameGet(), clock.frameCount, lastStartedFrame,
        hMipiDrv != nullptr ? hMipiDrv->CounterGet() : 0, ic::now_us());
    if (hMipiDrv != nullptr) hMipiDrv->ErrorReport();
    CLogger::Log("Sensor frm cnt: %d\n", hSensor->GetFrameCount());
    hSensor->SpecialFn(sensorDiagnosis, 0, 0, 0);
    hFSM.Log(CLogger::Log);
    Notify(NOTIFICATION_FRAMEDONE_TIMEOUT);

    // No frame will end. Neither a sender nor a state that knows no time-out may wait for one.
    if (awaited == ic::Awaited::queuedCommand) FSMCmdProcessor();
    Answer(ic::Awaited::flash);
    FlashAge(); // which frames' starts would see to
    if (flash.record.active) WatchdogStart(frameDoneTimeoutFrames);
    if (hFSM.In(State::FRAME_UNARM_WAITDMA, State::FRAME_UNARM_WAITIDLE, State::STOPPING_W_VSYNC))
        hFSM.Post(Event::FVSYNC);
    if (hFSM.In(State::STOPPING_IR)) {
        pMetaDataBufPrev.Release(); // the frame in flight isn't delivered
        hFSM.Post(Event::DMADONE);
    }
    if (IsStopping() || (options.recoveryMask != 0 && !hSensor->IsSimulated()))
        hFSM.Post(Event::FRAMEDONE_TIMEOUT);
}
