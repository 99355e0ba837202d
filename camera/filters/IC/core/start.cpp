// From the start command to a sensor that streams.

#include "camera/filters/IC/core/common.h"

#include "pellum/tasks/CTaskPool.h"

using ic::Progress;

namespace {

bool is_of_burst(const sUpdateRow& row) { return row.meta && row.meta->bracketingCapture; }

} // namespace

void CImageCaptureAbrin::CaptureStartProcess() {
    PELLUM_TRACE(debugLevel_, " CMD=CIC_CMD_CAPTURE_START received");
    if (captureStartState != Progress::none)
        CLogger::Print("%s capture start task already %s!\n", NameGet(),
                       captureStartState == Progress::running ? "STARTED" : "DONE");
    hFSM.Post(Event::START);
}

void CImageCaptureAbrin::StreamingStartProcess() {
    PELLUM_TRACE(debugLevel_, " CMD=CIC_CMD_STREAMING_START, capturePrepareState=%d\n",
                 static_cast<int>(captureStartState));
    if (streaming) return;
    streamingStartTime = IspTimeCodeGet();
    if (IsReprocessing()) return;
    if (captureStartState == Progress::none || !hFSM.In(State::IDLE))
        return CAMERA_REFUSE("%s: streaming can't start before capture has", NameGet());
    if (captureStartState == Progress::done) {
        if (sensorConfigured) return StartStreaming();
        return CAMERA_REFUSE("%s: the sensor has no configuration", NameGet());
    }
    streamingStartPending = true;
    Hold(ic::Awaited::streaming);
}

void CImageCaptureAbrin::FSMStart() {
    clock = {};
    lastStartedFrame = ic::none32;
    streamingStartPending = false;
    isSilent = false;
    options.bracketFrames = options.nextBracketFrames = {};
    currSetting = nullptr;
    for (const ic::Signal stale : {ic::risingVSynch, ic::frameDoneSema, ic::dmaDoneSema})
        port::clear(semaArray[stale]);
    if (hAutoFocus != nullptr) {
        if (focus.afMultiStepTimer == nullptr)
            focus.afMultiStepTimer = CSystemConfigurator::Instance()->ISPTimerGet();
        PELLUM_CHECK_TEXT(ASSERT, "h->afMultiStepTimer != 0", focus.afMultiStepTimer != nullptr);
        FocusInit();
    }
    GetThumbOutputDMA();
    InterruptsRegister();
    InterruptsControl(false, commonInterrupts);
    if (hSensor == nullptr) return hFSM.Post(Event::STOP);
    InterruptsControl(false, static_cast<int>(sifIndex));
    MetaBufferGet();

    if (IsReplaying()) {
        BusesDetach();
        frameDoneTimeoutFrames = 0xFFFF;
    }
    if (!IsReprocessing()) CaptureDataStart(0, false);
}

/// Programming a sensor takes long, and the filter's task may have another camera to serve.
void CImageCaptureAbrin::CaptureDataStart(u32 settleAdjust, bool restart) {
    captureStartState = Progress::running;
    startArguments = {settleAdjust, restart};
    const TASK task = CTaskPool::Instance()->Spawn("Capture_start", CTaskPool::PriorityGet(0),
                                                   ic::helper_stack, CapturePrepTask, this, true);
    PELLUM_CHECK(ASSERT, task != (TASK)0);
}

void CImageCaptureAbrin::CapturePrepTask() {
    auto& filter = *static_cast<CImageCaptureAbrin*>(CTaskPool::InqTaskArg());
    PELLUM_TRACE(filter.debugLevel_, " start");
    filter.CaptureDataStartExecute(filter.startArguments.settleAdjust,
                                   filter.startArguments.restart);
    PELLUM_TRACE(filter.debugLevel_, " done");
    {
        const port::Section section; // the filter may go as soon as it sees the state
        filter.captureStartState = Progress::done;
        filter.Signal(ic::streamingStartSema);
    }
    CTaskPool::Instance()->Terminate(0);
}

void CImageCaptureAbrin::CaptureDataStartExecute(u32 settleAdjust, bool restart) {
    PELLUM_CHECK(ASSERT, IspTimestampFrequency() == 6000000);
    clock.risingVSyncTime = clock.fallingVSyncTime = clock.armTime = 0;
    clock.inProgress = false;
    TracePoint(KTRACE_EVENT_CaptureDataStartExecute);
    const sSensorModeConfig& mode = SensorConfig();
    PELLUM_CHECK_TEXT(PRE, "pSensorConfig->totalVMin > pSensorConfig->height",
                      mode.frameLength > mode.height);
    zoom.sensorWindowed = false;
    if (!restart) {
        config.rawWidth = config.sensorWidth;
        config.rawHeight = config.sensorHeight;
        hSensor->ImageDataRegionGet(config.index, &config.imageRegion);
        CaptureDataConfig();
        hI2C->RegisterVBlankMargin(GetVBlankMargin, this);
        if (hProjector != nullptr) hProjector->Start();
        // They have lost their registers with the supply.
        if (HasTofProjector())
            hStrobe->PowerOn();
        else if (HasFlash())
            hStrobe->Reset();
    }
    zoom.sensorCropChanged = true; // the sensor forgets its window with its configuration
    flash.pulseIsSet = false;
    ic::trace_to_host(channel, 0, 7);
    TracePoint(KTRACE_EVENT_INIT_SENSOR);

    // After a restart the watchdog sees to a sensor that sends nothing.
    sensorConfigured = (ReceiverExists() && SensorProgram()) || restart;
    exposure.inSensor.Restart(exposure.busErrors.emplace(hI2C->CounterGet()));
    if (!sensorConfigured) return;
    ReceiverPrepare();
    config.lastIndex = config.startIndex = config.index;
    hSensor->OutputSizeSet(config.sensorWidth, config.sensorHeight);
    StartFrameRateSet();
    ReceiverStart(settleAdjust);
    if (restart)
        StartExposureRestore();
    else
        StartExposureSet();
    StartSifrSet();
    errors.missedArmCount = 0;

    hSif->InputSet(static_cast<eImageSensorInterface>(hSensor->InterfaceType()), channel);
    hSif->Enable(false, true);
    hSif->SifDMAPacked(false);
    SifBinParamGet(&zoom.sifBinH, &zoom.sifBinV);
    hSif->BinConfig(zoom.sifBinH != 0 || zoom.sifBinV != 0,
                    static_cast<u16>(config.sensorWidth >> zoom.sifBinH),
                    static_cast<u16>(config.sensorHeight >> zoom.sifBinV));
    BlackLevelStart();
    PELLUM_TRACE(debugLevel_, " Done");
    TracePoint(KTRACE_EVENT_CaptureDataStartExecuteDone);
}

/// False: the sensor doesn't take the configuration, as when it hasn't booted.
bool CImageCaptureAbrin::SensorProgram() {
    hSensor->InputClockSet(SensorInputClockGet(sifIndex));
    if (options.nvmLoadSize != 0 && !std::exchange(options.nvmLoaded, true))
        hSensor->NVMDataLoadFromSensor(0, options.nvmLoadSize);
    const bool keeps =
        config.warmStartup && hSensor->KeepsConfiguration() && config.index == config.lastIndex;
    if (keeps) hSensor->TotalVSizeSet(SensorConfig().frameLength); // it may have got dark since
    const u32 lost = hI2C->CounterGet();
    const bool configured = keeps || hSensor->ConfigSet(config.index) == 0;
    if (!configured)
        PELLUM_ERROR(debugLevel_, "%s: the sensor refuses configuration %u", NameGet(),
                     config.index);
    currSetting->slin.isHDR = hSensor->IsHDRConfiguration(config.index);
    TestPatternSend();
    // A write that got lost leaves a register as the host has forced it.
    hSensor->CustomSettingsProgram(configured && !keeps && hI2C->CounterGet() == lost);
    return configured;
}

void CImageCaptureAbrin::TestPatternSend() {
    const u32 pattern = options.testPattern; // the host may change it meanwhile
    const bool on = pattern != ic::none32;
    hSensor->TestPatternSet(on ? pattern : 0, on);
}

/// A module may carry a sensor whose lanes the board leads nowhere.
bool CImageCaptureAbrin::ReceiverExists() const {
    const bool exists = hSensor->IsSimulated() || (hSensor->InterfaceType() == ic::interface_mipi
                                                       ? hMipiDrv != nullptr
                                                       : hLPDP != nullptr || IsReplaying());
    if (!exists) PELLUM_ERROR(debugLevel_, "%s: the sensor's lanes have no receiver", NameGet());
    return exists;
}

void CImageCaptureAbrin::ReceiverPrepare() {
    if (hSensor->IsSimulated()) return;
    if (hSensor->InterfaceType() == ic::interface_mipi) {
        PELLUM_CHECK(PRE, hMipiDrv);
        hMipiDrv->Reset();
        hMipiDrv->InterruptEnable(CMipiCsi2::ALL);
        hMipiDrv->DataFormatSet(SensorConfig().rawFormat);
        hMipiDrv->ResolSet(config.sensorWidth, config.sensorHeight);
        hMipiDrv->ShadowRegistersUpdate();
    } else if (hSensor->InterfaceType() == ic::interface_lpdp && !IsReplaying()) {
        PELLUM_CHECK(PRE, hLPDP);
        CLogger::Print("%s: sensW: %d, sensH: %d\n", "CaptureDataStartExecute", config.sensorWidth,
                       config.sensorHeight);
        const int link = static_cast<int>(channel);
        const CScopedLock turn(hLPDP->turn);
        hLPDP->ResolSet(config.sensorWidth, config.sensorHeight);
        hLPDP->LinkRateSet(hSensor->LpdpFreqGet(0));
        hLPDP->LinkTraining(link, static_cast<u16>(config.index),
                            hSensor->GetLPDPChannelAssignment(link));
        hSensor->FullLinkTraining();
        hLPDP->EqualizationWorkaround();
    }
}

void CImageCaptureAbrin::ReceiverStart(u32 settleAdjust) {
    if (hSensor->IsSimulated() || hSensor->InterfaceType() != ic::interface_mipi) return;
    const sSensorModeConfig& mode = SensorConfig();
    const auto lanes = static_cast<eCSO2LaneCnt>(mode.lanes);
    hMipiDrv->DataLaneCountSet(lanes);
    hMipiDrv->DphyControl(true, lanes, static_cast<u8>(mode.settleTime + settleAdjust),
                          hSensor->MipiFreqGet(hSensor->MipiFreqConfigGet()));
    // Bits 0-3 are the data lanes', and the next the clock's.
    const u32 polarity = ic::connectivity(channel).lanePolarity;
    hMipiDrv->DphyPolarityControlData(polarity & 0xF);
    hMipiDrv->DphyPolarityControlClock((polarity & 0x10) != 0);
    hMipiDrv->OnOff(true);
}

/// Only who asks for a rate writes it down, or the next stream would begin with this one's.
void CImageCaptureAbrin::StartFrameRateSet() {
    if (start.hostFrameRate != 0) start.rateByHand = std::exchange(start.hostFrameRate, 0);
    for (const u32 rate : {std::exchange(start.pulseRate, 0), start.rateByHand, frameRate})
        if (rate != 0) {
            const u32 taken = hSensor->FrameRateSet(static_cast<u16>(
                std::clamp<u32>(rate, SensorConfig().minFps, SensorConfig().maxFps)));
            currentFrameRate = taken != 0 ? taken : rate; // a simulated sensor doesn't say
            // Some keep their frame's length where it holds two exposures.
            const sSensorModeConfig& mode = SensorConfig();
            const auto lines = static_cast<u32>(
                ic::quotient(u64{mode.pixClk} * 256, u64{mode.lineLength} * currentFrameRate));
            if (IsSifrOn() && hSensor->TotalVGet() != lines) hSensor->TotalVSizeSet(lines);
            return;
        }
    currentFrameRate = FrameRateOf(hSensor->TotalVGet());
}

void CImageCaptureAbrin::StartExposureSet() {
    sAEMetaData& ae = currSetting->ae;
    ae.vFrameSize = hSensor->TotalVGet();
    const u32 pulse = std::exchange(start.pulseTime, 0);
    const u32 wanted = start.savedExposureValid               ? start.savedAE.integrationTimeUs
                       : pulse != 0                           ? pulse
                       : start.hostExposureTime != ic::none32 ? start.hostExposureTime
                       : start.initExposureTime != ic::none32 ? start.initExposureTime
                                                              : 0;
    const u32 time = std::min(wanted, MicrosecondsOf(AdjustExposure(ic::none32, ae.vFrameSize)));
    if (time != 0) {
        ae.integrationTimeUs = time;
        ae.exposure = ExposureOf(time);
        ExposureSend(ae.exposure, [&] { return hSensor->ExposureUpdate(ae.exposure); });
        // Some sensors allow an exposure alone no more than half a frame, less their margin.
        const float margin = static_cast<float>(hSensor->IntegrationMarginGet(ae.vFrameSize)) *
                             hSensor->MicrosecondPerHLineGet();
        if (static_cast<float>(time) > hSensor->OneFrameTimeGet() / 2 - margin)
            ExposureSend(ae.exposure, [&] {
                return hSensor->ExposureWithTotalVUpdate(ae.vFrameSize, ae.exposure);
            });
    }

    const auto once = [](u16& gain) {
        return gain != ic::none16 ? std::exchange(gain, ic::none16) : ic::unity;
    };
    if (start.savedExposureValid) {
        IC_COPY_ROWS(ae, start.savedAE, gainAnalog, vFrameSize);
        // An exposure that no longer fits is made up for with gain.
        if (time != 0)
            ae.gainAnalog = arch::saturate<u16>(
                ae.gainAnalog * (static_cast<float>(wanted) / static_cast<float>(time)));
    } else if (start.hostAnalogGain != ic::none16) {
        ae.gainAnalog = once(start.hostAnalogGain);
        ae.gainSensor = once(start.hostSensorDigitalGain);
        ae.gainDigi = once(start.hostDigitalGain);
    } else {
        return;
    }
    AdjustAEGains(ae);
    hSensor->AnalogGainUpdate(ae.gainAnalog);
    if (ae.gainSensor != ic::unity) hSensor->DigitalGainUpdate(ae.gainSensor);
}

/// After an error the stream goes on with the last exposure that was asked for, and a burst with
/// the frame that it got to.
void CImageCaptureAbrin::StartExposureRestore() {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    sAEMetaData& ae = currSetting->ae;
    if (!BurstIsUnderWay()) {
        if (!IsRepeatingIR()) exposure.irUpdateQueue.UpdateFlush(); // an ended sequence's last rows
        while (queue.UpdateQueueSize() != 0) {
            const sUpdateRow row = queue.UpdateGet();
            // It would go on with what it has, and nobody may ask for the dark again.
            if (row.projector && hStrobe != nullptr) ProjectorWrite(row);
            if (row.projector) exposure.lightIsOver = row.projector->inBurst;
            RowRecord(row);
        }
        if (IsRepeatingIR()) RepeatingIRRestart();
    } else if (exposure.unsent) {
        queue.UpdatePutBack(*exposure.unsent);
    } else if (const auto& next = exposure.written[0].exposure) {
        ae.exposure = next->exposure;
        if (const auto& length = exposure.written[0].frameLength) ae.vFrameSize = length->v;
    }
    exposure.unsent.reset();
    exposure.written = {};
    exposure.slipped = false;
    if (ae.exposure != 0) {
        ExposureSend(ae.exposure, [&] {
            // Some take the two together only while they stream.
            hSensor->TotalVSizeSet(ae.vFrameSize);
            hSensor->ExposureUpdate(ae.exposure);
            return hSensor->ExposureWithTotalVUpdate(ae.vFrameSize, ae.exposure);
        });
        currentFrameRate = FrameRateOf(hSensor->TotalVGet());
    }
    hSensor->AnalogGainUpdate(ae.gainAnalog);
    hSensor->DigitalGainUpdate(ae.gainSensor);
}

bool CImageCaptureAbrin::BurstIsUnderWay() {
    const bool returns = exposure.unsent && is_of_burst(*exposure.unsent);
    return BurstFramesLeft() != 0 || (returns && BurstsGoOn());
}

/// Up to the burst's last row.
std::size_t CImageCaptureAbrin::BurstFramesLeft() {
    if (!BurstsGoOn()) return 0;
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    std::size_t left = queue.UpdateQueueSize();
    while (left != 0 && !is_of_burst(queue[left - 1]))
        --left;
    return left;
}

/// A flash and a projector begin anew by themselves.
bool CImageCaptureAbrin::BurstsGoOn() const { return !IsInfrared() && !hFSMFlash.Active(); }

void CImageCaptureAbrin::StartSifrSet() {
    sAEMetaData& ae = currSetting->ae;
    currSetting->isSifrOn = ae.sifrFrame = IsSifrOn();
    const float weight = ae.sifrWeight;
    SecondExposureChoose(ae, currentFrameRate);
    // In a steady scene automatic exposure wouldn't fade it anew.
    if (startArguments.restart) ae.sifrWeight = weight;
    ae.sifrTimeUs = MicrosecondsOf(ae.sifrShutter);
    ae.RDOffset = hSensor->SifrReadoutOffsetQuery(ae.RDOffset);
    ae.vFrameSize = hSensor->TotalVGet();
    if (!ae.sifrFrame) return;
    if (ae.sifrSkipRatio == 0) { // its configuration has switched it on
        hSensor->SifrSkipRatioSet(0);
        hSensor->AnalogGainUpdate(ae.gainAnalog, ae.sifrAG);
    } else if (ae.exposure != 0) {
        ExposureSend(ae.exposure, [&] {
            return hSensor->ExposureWithTotalVUpdate(ae.vFrameSize, ae.RDOffset, ae.exposure,
                                                     ae.sifrShutter);
        });
    }
    if (BurstFramesLeft() != 0) return;
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    for (std::size_t i = 0; i < queue.UpdateQueueSize(); ++i) { // a gain that was set at rest
        if (queue[i].gain) queue[i].gain->skipRatio = ae.sifrSkipRatio;
        if (auto& meta = queue[i].meta) {
            meta->gain.skipRatio = ae.sifrSkipRatio;
            meta->gain.sifrWeight = ae.sifrWeight;
        }
    }
}

void CImageCaptureAbrin::BlackLevelStart() {
    const sSensorModeConfig& mode = SensorConfig();
    blc.history.Restart();
    blc.blcPedestal = static_cast<u16>(mode.blackLevel << (16 - RawPixelCountGet(mode.rawFormat)));
    if (hSensorTuning == nullptr) return;
    hSensorTuning->DynamicBLCSettingGet(static_cast<u16>(config.index), &blc.dynamicBLC);
    hSensor->BlackLevelClampEnable(!blc.dynamicBLC);
}

void CImageCaptureAbrin::StreamingPrepare() {
    streamingStartPending = false;
    if (std::exchange(testPatternIsDue, false)) TestPatternSend();
    focus.history.oldest = focus.history.msafCount = 0;
    ic::clear(focus.history.entries);
    if (const auto deferred = std::exchange(zoom.deferred, {}); deferred && ZoomIsValid(*deferred))
        ZoomApply(*deferred);
}

void CImageCaptureAbrin::StartStreaming() {
    StreamingPrepare();
    currSetting->frameRate = static_cast<u16>(currentFrameRate);
    StreamingAnnounce(StartDeviceStreaming(0, 0, 0));
    PELLUM_MESSAGE(debugLevel_, "StartStreaming():done\n");
    ic::trace_to_host(channel, 0, 8);
    TracePoint(KTRACE_EVENT_CH_STARTED);
    if (CTimeProfiler::instance != nullptr) CTimeProfiler::instance->ProfilingEnd();
}

void CImageCaptureAbrin::StartStreamingSlave(u32 frameLength, u32 exposure, u32 analogGain) {
    PELLUM_CHECK_TEXT(PRE, "hSensor!= 0", hSensor != nullptr && currSetting != nullptr);
    currentFrameRate = FrameRateOf(frameLength);
    currSetting->frameRate = static_cast<u16>(currentFrameRate);
    sAEMetaData& ae = currSetting->ae;
    ae.exposure = exposure;
    ae.integrationTimeUs = MicrosecondsOf(exposure);
    ae.gainAnalog = static_cast<u16>(analogGain);
    ae.vFrameSize = frameLength;
    StreamingAnnounce(StartDeviceStreaming(frameLength, exposure, ae.gainAnalog));
    PELLUM_MESSAGE(debugLevel_, "%s: Start slave streaming, v %d, exp %d %ffps\n", NameGet(),
                   frameLength, exposure, currentFrameRate / 256.0);
}

void CImageCaptureAbrin::StartStreamingSlaveVUpdate(u32 rate) {
    PELLUM_CHECK_TEXT(PRE, "hSensor!= 0", hSensor != nullptr && currSetting != nullptr);
    currentFrameRate = rate;
    currSetting->frameRate = static_cast<u16>(rate);
    hSensor->FrameRateSet(static_cast<u16>(rate));
    sAEMetaData& ae = currSetting->ae;
    ae.vFrameSize = hSensor->TotalVGet();
    StreamingAnnounce(StartDeviceStreaming(
        ae.vFrameSize, std::max(ae.exposure, GetMinExposure(config.index)), ae.gainAnalog));
}

void CImageCaptureAbrin::StreamingAnnounce(int result) {
    streaming = true;
    if (!IsReplaying()) hFSM.Post(result == 0 ? Event::STREAMING_STARTED : Event::STREAMING_FAILED);
    if (hSensor->IsSimulated()) hSensor->StreamingStartSimulate();
    WatchdogStart(frameDoneTimeoutFrames);
}

int CImageCaptureAbrin::StartDeviceStreaming(u32 frameLength, u32 time, u16 analogGain) {
    streams = ic::STREAM_IMAGE;
    if (sharesBus) hI2C->RegisterVBlankMargin(GetVBlankMargin, this); // it asks the last one
    if (hLPDP != nullptr && !hSensor->IsSimulated()) SidebandConfigure(true);
    // Not every driver can start with an exposure.
    const bool exposed = frameLength != 0 && time != 0 && analogGain != 0;
    int result =
        exposed ? ExposureSend(
                      time, [&] { return hSensor->StreamingStart(frameLength, time, analogGain); })
                : 0;
    if (!exposed || !hSensor->IsStreaming()) result = hSensor->StreamingStart();
    // Behind a link that was silent a frame has to come first.
    if (hProjector != nullptr && pause.state == ic::StreamPause::running && !isSilent)
        hProjector->StreamStarted();
    return result;
}

/// The link carries at most one stream beside the image.
void CImageCaptureAbrin::SidebandConfigure(bool on) {
    const sSensorStreamInfo* const info = hSensor->StreamInfoGet(config.index);
    if (info == nullptr) return;
    const u32 sidebands = info[1].available | info[2].available << 1 | info[3].available << 2;
    if (sidebands == 0) return;
    if (on) streams = sidebands | (info[DATA_IMAGE].available ? u32{ic::STREAM_IMAGE} : 0);
    if (!on && info[3].available) splitPDEnable = false;

    const std::size_t index = info[3].available ? 3 : info[1].available ? 1 : 2;
    const sSensorStreamInfo& stream = info[index];
    const auto type = index == 2 ? SIDEBAND_TYPE_1 : SIDEBAND_TYPE_0;
    if (ic::connectivity(channel).SDPOut[type] == SB_DATA_DST_NONE) {
        streams = ic::STREAM_IMAGE; // the board has no way for it
        return;
    }
    SidebandSwitch(stream, type, on);
    if (on)
        CLogger::Print("%s StartDeviceStreaming: cfg %d sdp %x ON size %d @ %llu\n", NameGet(),
                       config.index, streams, static_cast<int>(stream.size), ic::now_us());
}

/// The receiver counts how often it is switched on and off, so it hears only of changes.
void CImageCaptureAbrin::SidebandSwitch(const sSensorStreamInfo& stream,
                                        eImageSensorSideBandDataType type, bool on) {
    if (std::exchange(sidebandOn, on) == on) return;
    if (stream.tag != 0)
        hLPDP->SidebandDataConfigure(channel, static_cast<int>(config.index), type,
                                     static_cast<u16>(stream.tag), on);
    else if (stream.records != nullptr && stream.recordCount != 0)
        hLPDP->SidebandDataConfigure(channel, on, type,
                                     static_cast<const sStreamIDSel*>(stream.records),
                                     static_cast<int>(stream.recordCount));
}

/// A faster rate is known a frame before the sensor runs at it.
ic::u32 CImageCaptureAbrin::SlowestRate() const {
    const u32 described = currSetting != nullptr ? currSetting->frameRate : 0;
    return described != 0 ? std::min(described, currentFrameRate) : currentFrameRate;
}

/// A follower waits for its leader's pulses, however short its own frames are.
void CImageCaptureAbrin::WatchdogStart(u32 frames) {
    u32 rate = SlowestRate();
    if (sync.leader != nullptr && sync.leader->streaming)
        rate = std::min(rate, sync.leader->SlowestRate());
    const auto milliseconds = static_cast<u32>(frames * ic::quotient(256000, rate));
    port::clear(semaArray[ic::frameDoneTimerSema]);
    port::start_timer(pFrameDoneTimer, std::max(milliseconds, 1u), 0,
                      semaArray[ic::frameDoneTimerSema]);
    watchdogRuns = true;
}
