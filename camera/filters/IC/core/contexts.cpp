// A sensor's contexts: binned for low light, fast, or at a quadra sensor's full resolution. The
// machine "ICContext" knows which is wanted. Where that takes another configuration, "ICCS" changes
// to it between two frames, and waits for a frame of the sensor and for the ISP's answer.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/IC/algorithms/context_exposure.h"

using fsm::on, fsm::state;
using enum ic::ContextEvent;
using enum ic::ContextState;
using enum ic::SwitchEvent;
using enum ic::SwitchState;

// clang-format off
constinit const sCFSMElem CImageCaptureAbrin::icFSMDefinitionCS[] = {
    sCFSMElem::Header("ICCS"),
    state<CONTEXT_SWITCH_IDLE>,
        on<FVSYNC,               CONTEXT_SWITCH_IDLE>,
        on<CONTEXT_SWITCH_ARM,   CONTEXT_SWITCH_ARMED>,
        on<CONTEXT_SWITCH_STOP,  CONTEXT_SWITCH_IDLE>,
    state<CONTEXT_SWITCH_ARMED>,
        on<FVSYNC,               CONTEXT_SWITCH_ARMED>,
        on<CONTEXT_SWITCH_START, CONTEXT_SWITCH,             &Self::ContextSwitchInit>,
        on<CONTEXT_SWITCH_STOP,  CONTEXT_SWITCH_IDLE>,
    state<CONTEXT_SWITCH>,
        on<FVSYNC,               CONTEXT_SWITCH,             &Self::FSMEventContextSwitchFsync>,
        on<CONTEXT_SWITCH_ABORT, CONTEXT_SWITCH_IDLE,        &Self::FSMEventContextSwitchCompleted>,
        on<CONTEXT_SWITCH_DONE,  CONTEXT_SWITCH_WAIT_ISP>,
        on<ISP_CONFIGURED,       CONTEXT_SWITCH_WAIT_SENSOR>,
        on<CONTEXT_SWITCH_STOP,  CONTEXT_SWITCH_IDLE>,
    state<CONTEXT_SWITCH_WAIT_SENSOR>,
        on<FVSYNC,               CONTEXT_SWITCH_WAIT_SENSOR, &Self::FSMEventContextSwitchFsync>,
        on<CONTEXT_SWITCH_DONE,  CONTEXT_SWITCH_IDLE,        &Self::FSMEventContextSwitchCompleted>,
        on<CONTEXT_SWITCH_STOP,  CONTEXT_SWITCH_IDLE>,
    state<CONTEXT_SWITCH_WAIT_ISP>,
        on<FVSYNC,               CONTEXT_SWITCH_WAIT_ISP,    &Self::FSMCmdProcessor>,
        on<ISP_CONFIGURED,       CONTEXT_SWITCH_IDLE,        &Self::FSMEventContextSwitchCompleted>,
        on<CONTEXT_SWITCH_ABORT, CONTEXT_SWITCH_IDLE,        &Self::FSMEventContextSwitchCompleted>,
        on<CONTEXT_SWITCH_STOP,  CONTEXT_SWITCH_IDLE>,
    sCFSMElem::End(),
};

// Each row names an event, the next state and, where there is work, an action. CONTEXT_SWITCH_OFF
// is accepted in every state and has no action, so a reset can't arm another switch.
// CONTEXT_SWITCH_QUIT takes back a step that an action found impossible or needless.
// CONTEXT_NORMAL has no row for it, so an action that posts it relies on the new state being in
// force when the event is handled.
constinit const sCFSMElem CImageCaptureAbrin::icFSMDefinitionContexts[] = {
    sCFSMElem::Header("ICContext"),
    state<CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_TO_LOW_LIGHT,          CONTEXT_LOWLIGHT_BINNING,   &Self::FSMEventNormal2LowLight>,
        on<CONTEXT_SWITCH_TO_QUARD_FULL_RES,     CONTEXT_QUDRA_FULL_RES,     &Self::FSMEventNormal2QudraFullRes>,
        on<CONTEXT_SWITCH_EXIT_HIGH_FPS,         CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_PENDING_HIGH_FPS,      CONTEXT_PENDING_HIGHFPS>,
        on<CONTEXT_SWITCH_TO_HIGH_FPS,           CONTEXT_HIGHFPS,            &Self::FSMEventNormal2HighFPS>,
    state<CONTEXT_QUDRA_FULL_RES>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_QUIT,                  CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_EXIT_QUARD_FULL_RES,   CONTEXT_NORMAL,             &Self::FSMEventQudraFullRes2Normal>,
    state<CONTEXT_LOWLIGHT_BINNING>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_EXIT_LOW_LIGHT,        CONTEXT_NORMAL,             &Self::FSMEventLowLigth2Normal>,
        on<CONTEXT_SWITCH_TO_HIGH_FPS,           CONTEXT_LOWLIGHT_HIGHFPS,   &Self::FSMEventLowLigth2HighFPS>,
    state<CONTEXT_LOWLIGHT_HIGHFPS>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_EXIT_LOW_LIGHT,        CONTEXT_NORMAL,             &Self::FSMEventLowLigth2Normal>,
        on<CONTEXT_SWITCH_QUIT,                  CONTEXT_LOWLIGHT_BINNING>,
        on<CONTEXT_SWITCH_EXIT_HIGH_FPS,         CONTEXT_LOWLIGHT_BINNING,   &Self::FSMEventLowLightHighFPS2LowLight>,
    state<CONTEXT_PENDING_HIGHFPS>,
        on<CONTEXT_SWITCH_QUIT,                  CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_EXIT_HIGH_FPS,         CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_TO_HIGH_FPS,           CONTEXT_HIGHFPS,            &Self::FSMEventNormal2HighFPS>,
    state<CONTEXT_HIGHFPS>,
        on<CONTEXT_SWITCH_QUIT,                  CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_AE_HIGHFPS,            CONTEXT_HIGHFPS_NONBINNING>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_TO_LOW_LIGHT,          CONTEXT_LOWLIGHT_BINNING,   &Self::FSMEventNormal2LowLight>,
        on<CONTEXT_SWITCH_PENDING_EXIT_HIGH_FPS, CONTEXT_PENDING_HIGHFPS_EXIT>,
        on<CONTEXT_SWITCH_EXIT_HIGH_FPS,         CONTEXT_NORMAL,             &Self::FSMEventHighFPS2Normal>,
    state<CONTEXT_PENDING_HIGHFPS_EXIT>,
        on<CONTEXT_SWITCH_QUIT,                  CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_EXIT_HIGH_FPS,         CONTEXT_NORMAL,             &Self::FSMEventHighFPS2Normal>,
    state<CONTEXT_HIGHFPS_NONBINNING>,
        on<CONTEXT_SWITCH_OFF,                   CONTEXT_NORMAL>,
        on<CONTEXT_SWITCH_TO_LOW_LIGHT,          CONTEXT_LOWLIGHT_BINNING,   &Self::FSMEventNormal2LowLight>,
        on<CONTEXT_SWITCH_EXIT_HIGH_FPS,         CONTEXT_NORMAL,             &Self::FSMEventAEHighFPS2Normal>,
    sCFSMElem::End(),
};
// clang-format on

namespace {

constexpr auto normal = CONTEXT_SWITCH_CONFIG_NORMAL, low_light = CONTEXT_SWITCH_CONFIG_LOW_LIGHT,
               fast_binned = CONTEXT_SWITCH_CONFIG_HIGH_FPS_BINNED,
               fast = CONTEXT_SWITCH_CONFIG_HIGH_FPS,
               full_resolution = CONTEXT_SWITCH_CONFIG_FULL_RESOLUTION;

} // namespace

// --- which context -------------------------------------------------------------------------------

bool CImageCaptureAbrin::HasOtherConfiguration() const {
    // Valid indices end at the total less one, so an answer at or above the total means that there
    // is no partner. With 4 configurations, 3 is usable and 4 is none.
    return hSensor->ContextSwitchConfigGet(config.index) < hSensor->TotalConfigsGet();
}

/// Arms the switch, and answers true, if the sensor has another configuration for it.
bool CImageCaptureAbrin::ContextRequest(eContextSwitchConfiguration from,
                                        eContextSwitchConfiguration to) {
    // A refusal here leaves from and to as they were, so a switch that is under way keeps its own
    // pair.
    if (!streaming || IsStopping() || hFSMContextSwitch.Active()) return false;
    contexts.from = from;
    contexts.to = to;
    // The sensor gets the address of contexts.to and may replace the wanted context with one that
    // it supports. Later steps therefore read contexts.to and not the argument, even when no
    // switch turns out to be needed.
    const bool needed =
        hSensor->IsContextSwitchRequired(from, to, &contexts.to) != CImageSensor::noContextSwitch &&
        HasOtherConfiguration();
    // This only arms. The sensor is untouched until CONTEXT_SWITCH_START arrives and runs
    // ContextSwitchInit.
    if (needed) hFSMContextSwitch.Post(CONTEXT_SWITCH_ARM);
    return needed;
}

void CImageCaptureAbrin::ContextChange(eContextSwitchConfiguration from,
                                       eContextSwitchConfiguration to) {
    // ContextRequest answers false for several reasons, so two of them are tested again. During a
    // switch or without a stream nothing may change here. Otherwise the present configuration
    // already serves the wanted context: its kind is recorded at once and the waiting exposure
    // request is answered, because no completed switch will do it later.
    if (ContextRequest(from, to) || hFSMContextSwitch.Active() || !streaming) return;
    currSetting->binningKind = contexts.to;
    ContextResultEnque();
}

/// The exposure control's request is served in the configuration that is in use.
void CImageCaptureAbrin::ContextResultEnque() {
    // The flag is cleared before the request is queued, so one request is served once, either here
    // or in ContextSwitchAEUpdate.
    if (std::exchange(contexts.requested, false)) AeEnque(contexts.request);
    if (flash.contextSwitchNeeded) hFSMFlash.Post(ic::FlashEvent::STROBE_CONTEXT_SWITCH_DONE);
}

// Keeps a copy until the outcome of the switch is known. A second call before that replaces the
// first request.
void CImageCaptureAbrin::ContextSwitchParamsSet(const sAEMetaDataExt& ae) {
    contexts.request = ae;
    contexts.requested = true;
}

void CImageCaptureAbrin::FSMEventNormal2LowLight() { ContextChange(normal, low_light); }
void CImageCaptureAbrin::FSMEventLowLigth2Normal() { ContextChange(low_light, normal); }
void CImageCaptureAbrin::FSMEventLowLigth2HighFPS() { ContextChange(low_light, fast_binned); }
void CImageCaptureAbrin::FSMEventLowLightHighFPS2LowLight() {
    ContextChange(fast_binned, low_light);
}
void CImageCaptureAbrin::FSMEventHighFPS2Normal() { ContextChange(fast_binned, normal); }
void CImageCaptureAbrin::FSMEventQudraFullRes2Normal() { ContextRequest(full_resolution, normal); }
// The way into CONTEXT_HIGHFPS_NONBINNING changed no configuration, so the way out needs no switch
// either and restores just the recorded kind.
void CImageCaptureAbrin::FSMEventAEHighFPS2Normal() { currSetting->binningKind = normal; }

// If the switch can't be armed, the still is called off: its state goes back to idle, a waiting
// exposure request is served as things are, and QUIT brings the machine back from
// CONTEXT_QUDRA_FULL_RES to normal.
void CImageCaptureAbrin::FSMEventNormal2QudraFullRes() {
    if (ContextRequest(normal, full_resolution)) return;
    exposure.quadraFullResCaptureState = exposure.QUADRA_FULL_RES_IDLE;
    if (streaming) ContextResultEnque();
    hFSMContexts.Post(CONTEXT_SWITCH_QUIT);
}

/// A frame that is longer than it must be gets fast by its exposure alone.
void CImageCaptureAbrin::FSMEventNormal2HighFPS() {
    // At the configuration's own frame length nothing is left to shorten, so another configuration
    // is needed. With a frameLength of 3000, a frame of 3000 lines takes this path and one of 6000
    // goes on below.
    if (currSetting->ae.vFrameSize == SensorConfig().frameLength)
        return ContextChange(normal, fast_binned);
    eContextSwitchConfiguration next = CONTEXT_SWITCH_CONFIG_NONE;
    // Only what the sensor writes to next counts here, not the answer. If it stays NONE the sensor
    // has no such mode and the machine quits. Otherwise CONTEXT_SWITCH_AE_HIGHFPS moves on to the
    // state whose exit also leaves the configuration alone.
    hSensor->IsContextSwitchRequired(normal, fast, &next);
    if (next == CONTEXT_SWITCH_CONFIG_NONE) return hFSMContexts.Post(CONTEXT_SWITCH_QUIT);
    currSetting->binningKind = fast;
    hFSMContexts.Post(CONTEXT_SWITCH_AE_HIGHFPS);
}

/// The next stream begins in the configuration that this one began in.
void CImageCaptureAbrin::ContextsReset() {
    // STOP leads every state of the switch to idle without an action, so
    // FSMEventContextSwitchCompleted doesn't run for a switch that is cut off.
    hFSMContextSwitch.Post(CONTEXT_SWITCH_STOP);
    hFSMContexts.Post(CONTEXT_SWITCH_OFF);
    exposure.quadraFullResCaptureState = exposure.QUADRA_FULL_RES_IDLE;
    exposure.captureRequestCountdown = 0;
    contexts.requested = contexts.passedOver = false;
    // Taking the index out empties it, so a second reset does nothing. A stream that began in
    // configuration 0 and ends in 2 goes back to 0; one that has already returned to 0 sets
    // nothing.
    const auto first = std::exchange(contexts.firstIndex, {});
    if (first && *first != config.index) CmdConfigurationSet(*first);
}

// --- the switch ----------------------------------------------------------------------------------

void CImageCaptureAbrin::ContextSwitchInit() {
    SensorInterfaceUnArm();
    hSif->Enable(false, true);
    const sNotificationMsg message = {
        NOTIFICATION_CONTEXT_SWITCH,
        {{static_cast<u32>(contexts.from), static_cast<u32>(contexts.to)}}};
    CPipe* const pipe = outputPipe_[CIC_OUTPUT_ERROR];
    const bool told = pipe != nullptr && PostData(pipe, &message, sizeof(message));
    SensorConfigurationSwitch();
    // The switch ends when both the sensor's frame and ISP_CONFIGURED have come, in either order.
    // If the message couldn't be posted no answer is due, and without this event the machine would
    // stay in CONTEXT_SWITCH_WAIT_ISP until an abort or a stop.
    if (!told) hFSMContextSwitch.Post(ISP_CONFIGURED); // nobody will answer
}

void CImageCaptureAbrin::SensorConfigurationSwitch() {
    const u32 oldIndex = config.index;
    // This must be a copy: ConfigurationAdopt changes the current configuration below, and the
    // exposure has to be converted from the old one.
    const sSensorModeConfig old = SensorConfig();
    // Only the first switch of a stream records its origin; the switches after it must not
    // overwrite what ContextsReset returns to.
    if (!contexts.firstIndex) contexts.firstIndex = oldIndex;
    hSensor->ContextSwitchStreamingSuspend();
    if (hSensor->InterfaceType() == ic::interface_mipi && !hSensor->IsSimulated()) {
        hMipiDrv->InterruptDisable(CMipiCsi2::ALL);
        hMipiDrv->OnOff(false);
    }
    ConfigurationAdopt(config.lastIndex = hSensor->ContextSwitchConfigGet(oldIndex));
    config.rawWidth = config.sensorWidth;
    config.rawHeight = config.sensorHeight;
    // The sensor loses its window and pulse settings with the switch, so neither may count as set
    // any longer.
    zoom.sensorWindowed = flash.pulseIsSet = false;
    CaptureDataConfig();

    hI2C->RegisterVBlankMargin(nullptr, nullptr);
    hSensor->ContextSwitch(oldIndex);
    hSensor->OutputSizeSet(config.sensorWidth, config.sensorHeight);
    ReceiverPrepare();
    // The exposure is written after the sensor has its new configuration and before it streams
    // again, so that the first frame is already exposed by it. The frame rate is read afterwards,
    // since the frame length may have changed here.
    ContextSwitchAEUpdate(old, SensorConfig());
    currSetting->slin.isHDR = hSensor->IsHDRConfiguration(config.index);
    currentFrameRate = FrameRateOf(hSensor->TotalVGet());
    // The receiver listens before the sensor resumes; in the other order the start of the first
    // frame could be missed.
    ReceiverStart(0);
    hSensor->ContextSwitchStreamingResume();
    hI2C->RegisterVBlankMargin(GetVBlankMargin, this);
    WatchdogStart(frameDoneTimeoutFrames);
}

void CImageCaptureAbrin::ContextSwitchAEUpdate(const sSensorModeConfig& old,
                                               const sSensorModeConfig& mode) {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    sAEMetaData& now = currSetting->ae;
    sAEMetaDataExt &ae = exposure.update, &request = contexts.request;
    const bool requested = std::exchange(contexts.requested, false);
    const bool still = requested && request.captureState == 2;
    // Rows still queued were computed for the old configuration's lines and clocks, and the record
    // of written values no longer matches the sensor.
    queue.UpdateFlush();
    exposure.written = {};

    // A still, or a search for the focus, ends with the exposure that was before it.
    const bool excursion = contexts.to == full_resolution ||
                           (contexts.to == fast_binned && options.highFpsAFRestoreAE);
    // The exchange yields whether the previous switch was such an excursion. Going from normal to
    // full resolution finds false, saves the present exposure and sets the flag; going back to
    // normal finds true and takes the saved exposure as it is, without ExposureCarry.
    if (std::exchange(contexts.resumes, excursion) && contexts.to == normal) {
        SaveEitParams(ae, contexts.resume, 0);
    } else {
        if (excursion) contexts.resume = now;
        SaveEitParams(ae, still ? request : now, 0);
        ae.exposure = still ? request.exposure : now.exposure;
        ExposureCarry(ae, old, mode);
    }
    // Those that have been passed over since are later ones.
    if (requested && !contexts.passedOver) exposure.lastAEUpdateCounter = request.counter;
    // The frame's counter has 16 bits, so 0x12345 is carried as 0x2345.
    ae.counter = static_cast<u16>(exposure.lastAEUpdateCounter);
    ae.hdrRatio = static_cast<u16>(hSensor->HdrRatioGet());
    ae.updateFlags |= AE_REQUEST_SENSOR_GAIN_REWRITE;

    // The sensor rests, and has forgotten: all is written, and at once.
    now.exposure = 0;
    CImageCaptureAbrin::AEUpdateSplitAndEnque(ae, false);
    // Rows normally go out frame by frame. Here the queue is emptied in one go, and bracket frames
    // are queued only after this loop because they must stay spread over frames.
    while (queue.UpdateQueueSize() != 0) {
        const sUpdateRow row = queue.UpdateGet();
        RowWrite(row);
        RowRecord(row);
    }
    if (requested && request.bracketingCapture) BracketCarry(old, mode);
}

void CImageCaptureAbrin::ExposureCarry(sAEMetaData& ae, const sSensorModeConfig& old,
                                       const sSensorModeConfig& mode) {
    // Exposure and all three gains go in as one total. That is why the digital and sensor gains
    // become unity below: left as they were, they would be applied twice.
    const u64 eit =
        ic::carried_eit(ae.exposure, {ae.gainAnalog, ae.gainDigi, ae.gainSensor}, old, mode);
    const u64 step = ic::flicker_step(currSetting->ae.flickerFreq, mode);
    ae.vFrameSize =
        contexts.to == full_resolution ? ic::still_frame_length(eit, step, mode) : mode.frameLength;
    // The limit is the frame's length in clocks: 5000 clocks a line and 3000 lines make
    // 15,000,000. The product is formed in 64 bits so that a long frame can't wrap.
    const auto [clocks, gain] = ic::split_eit(eit, step, u64{mode.lineLength} * ae.vFrameSize);
    ae.exposure = clocks;
    ae.gainAnalog = gain;
    ae.gainDigi = ae.gainSensor = ic::unity;
    ae.updateFlags |= AE_REQUEST_FRAME_LENGTH;
    AdjustExposure(ae, true);
    AdjustAEGains(ae);
}

/// The way back begins when its last frame has been taken.
void CImageCaptureAbrin::BracketCarry(const sSensorModeConfig& old, const sSensorModeConfig& mode) {
    const sAEMetaDataExt& request = contexts.request;
    sAEMetaDataExt& ae = exposure.update = request;
    for (std::size_t frame = 0; frame < request.bracketFrameCount; ++frame) {
        GetEitParams(ae, request, frame);
        // Frames are numbered from the request's counter: 100 with three frames gives 100, 101 and
        // 102. The last number then becomes 103 for the way back, or stays 102 in flash mode.
        ae.counter = static_cast<u16>(request.counter + frame);
        ExposureCarry(ae, old, mode);
        CImageCaptureAbrin::AEUpdateSplitAndEnque(ae, false);
    }
    // A flash has its way back among its frames.
    exposure.lastAEUpdateCounter = ae.counter + (ae.bracketMode != AE_BRACKET_MODE_FLASH);
    exposure.captureRequestCountdown =
        std::max(static_cast<u32>(exposure.aeUpdateQueue.UpdateQueueSize()), 1u);
}

/// One frame is enough for the sensor.
void CImageCaptureAbrin::FSMEventContextSwitchFsync() {
    // Serves two states. In CONTEXT_SWITCH the DONE event leads on to waiting for the ISP; in
    // CONTEXT_SWITCH_WAIT_SENSOR the ISP has answered already and DONE completes the switch.
    UpdateAFDelayedList();
    hFSMContextSwitch.Post(CONTEXT_SWITCH_DONE);
}

void CImageCaptureAbrin::FSMEventContextSwitchCompleted() {
    if (IsStopping()) return;
    if (hThumbDMAOut == nullptr) GetThumbOutputDMA();
    hSif->Enable(true, true);
    // The kind is recorded only now, so that until the switch is over the setting still names the
    // former one. CS_STOP goes to the main machine last, when all of this is in place.
    currSetting->binningKind = contexts.to;
    if (std::exchange(contexts.passedOver, false)) AeNumberShow();
    hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_CONTEXT_SWITCH_DONE);
    hFSM.Post(Event::CS_STOP);
}
