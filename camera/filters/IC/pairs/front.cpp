// The front pair. Its machines know which of the two frames has ended first.

#include "camera/filters/IC/CImageCaptureFiskeDualFront.h"
#include "camera/filters/IC/core/common.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTimerPool.h"

#include <bit>

using fsm::on, fsm::state;
using enum ic::MasterState;
using enum ic::SlaveState;
using enum ic::SyncEvent;

// clang-format off
constinit const sCFSMElem CImageCaptureFiskeDualFront::MasterFSMDefinition[] = {
    sCFSMElem::Header("IC_MASTER"),
    state<MASTER_IDLE>,
        on<HW_SYNC_TRIGGER,        MASTER_WAIT_SYNC,      &Self::FSMMasterHWSyncTrigger>,
        on<MASTER_FV,              MASTER_IDLE>,
        on<MASTER_RESTART,         MASTER_IDLE>,
    state<MASTER_WAIT_SYNC>,
        on<MASTER_FV,              MASTER_WAIT_SYNC,      &Self::FSMMasterSyncProcessFrame>,
        on<MASTER_RV,              MASTER_WAIT_SYNC,      &Self::FSMMasterSyncingRising>,
        on<MASTER_SYNC_STOP,       MASTER_IDLE,           &Self::FSMMasterSyncExit>,
        on<MASTER_SLAVE_SYNCED,    MASTER_LOCKED>,
        on<MASTER_FV_NOSYNC,       MASTER_LOCKED,         &Self::FSMMasterSyncProcessFrame>,
    state<MASTER_LOCKED>,
        on<MASTER_SYNC_START,      MASTER_LOCKED,         &Self::FSMMasterCaptureFrame>,
        on<MASTER_FV,              MASTER_WAIT_FOR_SLAVE, &Self::FSMMasterSyncProcessFrame>,
        on<MASTER_RV,              MASTER_LOCKED,         &Self::FSMMasterSyncingRising>,
        on<MASTER_SYNC_STOP,       MASTER_IDLE,           &Self::FSMMasterSyncExit>,
        on<MASTER_SLAVE_DONE,      MASTER_WAIT_FV>,
        on<MASTER_FV_NOSYNC,       MASTER_LOCKED,         &Self::FSMMasterSyncProcessFrame>,
    state<MASTER_WAIT_FOR_SLAVE>,
        on<MASTER_SLAVE_PROCESSED, MASTER_LOCKED>,
        on<MASTER_FV,              MASTER_LOCKED>,
        on<MASTER_RV,              MASTER_WAIT_FOR_SLAVE, &Self::FSMMasterSyncingRising>,
        on<MASTER_SLAVE_SYNCED,    MASTER_LOCKED>,
        on<MASTER_SYNC_STOP,       MASTER_IDLE,           &Self::FSMMasterSyncExit>,
    // Nothing leads here, so the watchdog restarts nothing.
    state<MASTER_ERROR>,
        on<MASTER_SLAVE_SYNCED,    MASTER_LOCKED>,
        on<MASTER_FV,              MASTER_IDLE>,
        on<MASTER_RV,              MASTER_ERROR>,
        on<MASTER_RESTART,         MASTER_IDLE,           FSMMasterErrHandleRestart>,
        on<MASTER_SYNC_STOP,       MASTER_IDLE,           &Self::FSMMasterSyncExit>,
    state<MASTER_WAIT_FV>,
        on<MASTER_FV,              MASTER_LOCKED,         &Self::FSMMasterSyncProcessFrame>,
        on<MASTER_RV,              MASTER_WAIT_FV,        &Self::FSMMasterSyncingRising>,
        on<MASTER_SYNC_STOP,       MASTER_IDLE,           &Self::FSMMasterSyncExit>,
    sCFSMElem::End(),
};
// The state tells which frame has ended first. If the slave's has, SLAVE_FV leads from
// SLAVE_LOCKED to SLAVE_DEFERRED, where it waits for SLAVE_MASTER_PROCESSED. If the master's has,
// SLAVE_MASTER_DONE leads to SLAVE_WAIT_FV, and the slave's own end closes the frame. Another
// start or end while it is deferred means SLAVE_ERROR, which the master's next end or a stop
// leaves again. The frame is counted on the way back to SLAVE_LOCKED, so once for either order.
constinit const sCFSMElem CImageCaptureFiskeDualFront::SlaveFSMDefinition[] = {
    sCFSMElem::Header("IC_SLAVE"),
    state<SLAVE_IDLE>,
        on<HW_SYNC_TRIGGER,        SLAVE_WAIT_FOR_FIRST_SYNC, &Slave::FSMSlaveHWSyncTrigger>,
        on<SLAVE_FV,               SLAVE_IDLE>,
        on<SLAVE_RV,               SLAVE_IDLE>,
    state<SLAVE_LOCKED>,
        on<SLAVE_FV,               SLAVE_DEFERRED>,
        on<SLAVE_RV,               SLAVE_LOCKED,              &Slave::FSMSlaveSyncingRising>,
        on<SLAVE_SYNC_STOP,        SLAVE_IDLE,                &Slave::FSMSlaveSyncExit>,
        on<SLAVE_MASTER_DONE,      SLAVE_WAIT_FV>,
        on<SLAVE_FV_NOSYNC,        SLAVE_LOCKED,              &Slave::FSMSlaveSyncProcessFrame>,
    state<SLAVE_WAIT_FV>,
        on<SLAVE_FV,               SLAVE_LOCKED,              &Slave::FSMSlaveSyncProcessFrame>,
        on<SLAVE_RV,               SLAVE_WAIT_FV,             &Slave::FSMSlaveSyncingRising>,
        on<SLAVE_SYNC_STOP,        SLAVE_IDLE,                &Slave::FSMSlaveSyncExit>,
    state<SLAVE_DEFERRED>,
        on<SLAVE_FV,               SLAVE_ERROR>,
        on<SLAVE_RV,               SLAVE_ERROR>,
        on<SLAVE_SYNC_STOP,        SLAVE_IDLE,                &Slave::FSMSlaveSyncExit>,
        on<SLAVE_MASTER_PROCESSED, SLAVE_LOCKED,              &Slave::FSMSlaveSyncProcessFrame>,
    state<SLAVE_ERROR>,
        on<SLAVE_FV,               SLAVE_ERROR>,
        on<SLAVE_RV,               SLAVE_ERROR>,
        on<SLAVE_SYNC_STOP,        SLAVE_IDLE,                &Slave::FSMSlaveSyncExit>,
        on<SLAVE_MASTER_PROCESSED, SLAVE_LOCKED,              &Slave::FSMSlaveSyncProcessFrame>,
    state<SLAVE_WAIT_FOR_FIRST_SYNC>,
        on<SLAVE_SYNC_STOP,        SLAVE_IDLE,                &Slave::FSMSlaveSyncExit>,
        on<SLAVE_MASTER_DONE,      SLAVE_WAIT_FOR_FIRST_SYNC>,
        on<SLAVE_RV,               SLAVE_LOCKED,              &Slave::FSMSlaveSyncingRising>,
    sCFSMElem::End(),
};
// clang-format on

CImageCaptureFiskeDualFront::CImageCaptureFiskeDualFront(const char* name, CObject* parent,
                                                         int priority, std::size_t channelBase,
                                                         std::size_t chTot)
    : CImageCaptureFiskePair(
          name, parent, priority, channelBase, chTot,
          {{"FrontRGB", "FrontIR"}, false, 1, MasterFSMDefinition, SlaveFSMDefinition}),
      pErrorRestartTimer(CTimerPool::Instance()->Acquire()),
      errorRestartTimerSema(CSemaphorePool::Instance()->ObjectAcquire()) {
    // WatchdogRestart and the destructor use the timer and the semaphore without testing them, so
    // a pool that had none to give has to be noticed here.
    PELLUM_CHECK(ASSERT, pErrorRestartTimer != 0);
    PELLUM_CHECK(ASSERT, errorRestartTimerSema != (SEMA)0);
}

CImageCaptureFiskeDualFront::~CImageCaptureFiskeDualFront() {
    Retire();
    // The timer is stopped before the semaphore is cleared: running out in between, it would
    // signal a semaphore that goes back to the pool for somebody else.
    port::stop_timer(pErrorRestartTimer);
    CTimerPool::Instance()->Return(pErrorRestartTimer);
    port::clear(errorRestartTimerSema);
    CSemaphorePool::Instance()->Return(errorRestartTimerSema);
}

// --- commands ------------------------------------------------------------------------------------

/// The mode outlasts a stop: the next start brings the two into step again.
bool CImageCaptureFiskeDualFront::GroupCommand(std::size_t ch, std::int32_t opcode,
                                               void* arguments) {
    const bool starts = opcode == ic_command::CaptureStart.opcode;
    // This start would bring the two into step, though nobody is yet.
    if (starts && syncMode == SYNC_CAPTURE_ONLY && Camera(1 - ch).IsCapturing()) {
        // Refused before the pair's own handling sees the command, so nothing has to be undone.
        // The answer is the one for a command that has been taken.
        CAMERA_REFUSE("%s: two cameras can't run in sync mode %u", NameGet(), syncMode);
        return true;
    }
    const bool taken = CImageCaptureFiskePair::GroupCommand(ch, opcode, arguments);
    // A start of the master's counts as running, whatever the camera itself says so early. A slave
    // that starts alone triggers nothing; the master's later start then brings in both.
    // TriggerSyncStart itself returns if the mode is SYNC_OFF.
    const bool masterRuns = ch == masterCam || Camera(masterCam).IsCapturing();
    if (starts && !taken && masterRuns) TriggerSyncStart();
    if (opcode == ic_command::CaptureStop.opcode && syncMode != SYNC_OFF) {
        PELLUM_MESSAGE(debugLevel_, "%s MASTER_SYNC_STOP\n", NameGet());
        // Only frame ends in step restart the watchdog, so after the stop it would run out.
        port::stop_timer(pErrorRestartTimer);
        // If the master has been stopped, the slave may go on, and its sensor must be told to
        // stream without pulses. If the slave itself has been stopped, there is nothing to tell.
        SyncStop(ch != slaveCam);
    }
    return taken;
}

void CImageCaptureFiskeDualFront::SyncControlSet(u32 control) {
    if (control != SYNC_START_OWN_RATE) return CImageCaptureFiskePair::SyncControlSet(control);
    syncMode = SYNC_OWN_RATE;
    // With the master still off, the mode is only remembered, and the master's start in
    // GroupCommand triggers the rest.
    if (Camera(masterCam).IsCapturing()) TriggerSyncStart();
}

// --- the frames' starts and ends -----------------------------------------------------------------

/// The machines tell each other of the frames, and the log.
#define POST(machine, event)                                                                       \
    (machine.Active() ? (PELLUM_MESSAGE(debugLevel_, "%s post " #event "\n", NameGet()),           \
                         machine.Post(Event::event))                                               \
                      : void())

int CImageCaptureFiskeDualFront::SignalProcessor(SEMA semaphore) {
    const auto found = SignalOf(semaphore);
    // Signals are recognised by their place in a camera's semaArray; a semaphore that is in
    // neither is ignored.
    if (!found) return 0;
    const auto [ch, signal] = *found;
    Stub& camera = Camera(ch);
    if (ch == slaveCam) ColorLensTell();
    // Out of step there is no order to keep between the two cameras, so the signal goes straight
    // to its own.
    if (!InStep() || !camera.streaming) return camera.SignalProcess(signal), 0;

    // Both methods hand the signal on to the camera themselves, or hold it. Falling through to the
    // end of this method would process the same frame end twice.
    if (signal == ic::frameDoneSema) return ch == masterCam ? MasterFrameEnd() : SlaveFrameEnd(), 0;
    // The memory signal of a held frame must not overtake its frame end. SlaveRelease later
    // delivers the frame end first and then this one.
    if (ch == slaveCam && signal == ic::dmaDoneSema && SlaveIsHeld()) return SlaveHold(signal), 0;
    // What is held goes to the camera before the timer's signal does, so the camera has seen the
    // frame's end when it deals with the timeout.
    if (ch == slaveCam && signal == ic::frameDoneTimerSema) SlaveRelease();
    if (signal == ic::risingVSynch) {
        if (ch == PreviewCam()) ApplySynchronizedZoom();
        if (ch == masterCam) {
            MasterFrameStart();
        } else {
            // Asked before SLAVE_RV is posted, because that event leaves this state. The slave's
            // first frame start takes the master from MASTER_WAIT_SYNC to MASTER_LOCKED, and then
            // the slave to SLAVE_LOCKED.
            if (slaves[ch].hFSM.In(ic::SlaveState::SLAVE_WAIT_FOR_FIRST_SYNC))
                POST(hFSMMaster, MASTER_SLAVE_SYNCED);
            POST(slaves[ch].hFSM, SLAVE_RV);
        }
    }
    camera.SignalProcess(signal);
    return 0;
}

/// Depth may be wanted as the colour camera sees it, whose view narrows as its lens moves out. 0
/// stands for a camera that is off, but is also the logical position at infinity: hence the code.
void CImageCaptureFiskeDualFront::ColorLensTell() {
    const Stub& color = Camera(masterCam);
    sMetaData* const meta = Camera(slaveCam).currSetting;
    if (meta == nullptr) return;
    const bool focuses = color.streaming && color.hAutoFocus != nullptr;
    meta->projector.colorFocusPosition =
        focuses ? static_cast<std::int16_t>(color.hAutoFocus->FocusDACPositionGet()) : 0;
}

void CImageCaptureFiskeDualFront::MasterFrameStart() {
    PELLUM_MESSAGE(debugLevel_, "%s post MASTER_RV continousSync %d\n", NameGet(), syncMode);
    // The slave has missed a frame. Its next end must not be taken for that one's.
    if (hFSMMaster.In(ic::MasterState::MASTER_WAIT_FOR_SLAVE)) {
        POST(hFSMMaster, MASTER_SLAVE_SYNCED);
        // This stands in for the end that never came: the slave goes from SLAVE_WAIT_FV back to
        // SLAVE_LOCKED and the frame is counted, but its camera gets no signal. Otherwise the next
        // end would close the old frame, and the pairs would stay shifted by one.
        if (slaves[slaveCam].hFSM.In(ic::SlaveState::SLAVE_WAIT_FV))
            POST(slaves[slaveCam].hFSM, SLAVE_FV);
    }
    hFSMMaster.Post(Event::MASTER_RV);
}

void CImageCaptureFiskeDualFront::MasterFrameEnd() {
    auto& slave = slaves[slaveCam].hFSM;
    PELLUM_MESSAGE(debugLevel_, "%s post MASTER_FV from %d\n", NameGet(),
                   static_cast<int>(hFSMMaster.Get()));
    // The machine goes first. From MASTER_LOCKED or MASTER_WAIT_FV its action assigns the roles,
    // sets the sync tags and applies the exposures, and the camera finds them in place when it
    // handles the frame end on the next line.
    hFSMMaster.Post(Event::MASTER_FV);
    Camera(masterCam).SignalProcess(ic::frameDoneSema);
    // A slave that has ended first is let go and its frame counted. One that is still in
    // SLAVE_LOCKED learns that the master is done, and moves to SLAVE_WAIT_FV.
    if (slave.In(SLAVE_DEFERRED, SLAVE_ERROR))
        POST(slave, SLAVE_MASTER_PROCESSED);
    else
        POST(slave, SLAVE_MASTER_DONE);
    // Last, so that the slave's held frame end reaches its camera after the master's, with the
    // slave's machine already back in SLAVE_LOCKED. With nothing held this does nothing.
    SlaveRelease();
}

void CImageCaptureFiskeDualFront::SlaveFrameEnd() {
    auto& slave = slaves[slaveCam].hFSM;
    WatchdogRestart();
    slave.Post(Event::SLAVE_FV);
    PELLUM_MESSAGE(debugLevel_, "%s posted SLAVE_FV state %d\n", NameGet(),
                   static_cast<int>(slave.Get()));
    // Only the first early end tells the master, which goes from MASTER_LOCKED to MASTER_WAIT_FV.
    // A second one finds the slave in SLAVE_ERROR and is merely held.
    if (slave.In(SLAVE_DEFERRED)) POST(hFSMMaster, MASTER_SLAVE_DONE);
    if (slave.In(SLAVE_DEFERRED, SLAVE_ERROR)) return SlaveHold(ic::frameDoneSema);
    Camera(slaveCam).SignalProcess(ic::frameDoneSema);
    FlashCatchUp();
    // Reported after the camera has handled its frame, and only if the slave is in step. It takes
    // the master from MASTER_WAIT_FOR_SLAVE back to MASTER_LOCKED; a master still waiting there at
    // its next frame start takes the slave's frame for missed.
    if (slave.In(SLAVE_LOCKED)) POST(hFSMMaster, MASTER_SLAVE_PROCESSED);
}

#undef POST

void CImageCaptureFiskeDualFront::WatchdogRestart() {
    constexpr u32 frames = 3;
    // A rate of 8000 gives a period of 32, and the timer runs for 3 * 32 = 96. A very high rate
    // can give 0, which is raised to 1 below.
    const auto period = static_cast<u32>(ic::quotient(256000, Camera(slaveCam).currentFrameRate));
    port::start_timer(pErrorRestartTimer, std::max(frames * period, 1u), 0, errorRestartTimerSema);
}

void CImageCaptureFiskeDualFront::FSMMasterErrHandleRestart(CImageCaptureFiskePair& pair) {
    auto& self = static_cast<Self&>(pair);
    port::stop_timer(self.pErrorRestartTimer);
    self.hFSMMaster.Post(Event::HW_SYNC_TRIGGER);
    self.slaves[slaveCam].hFSM.Post(Event::HW_SYNC_TRIGGER);
    for (std::size_t ch = 0; ch < cameras; ++ch)
        self.Camera(ch).OutOfSyncErrorRecoverStart();
}

// --- the next frames -----------------------------------------------------------------------------

std::size_t CImageCaptureFiskeDualFront::RolesAssign() {
    // FSMMasterSyncProcessFrame reads flashCam right after this call, to point the other camera at
    // the one whose flash it follows.
    flashCam = PreviewCam();
    PeriodSet(masterCamPreview, true); // the other one keeps the host's, also while it is alone

    short x = 0, y = 0;
    Camera(masterCam).hSensor->OpticalCenterGet(&x, &y);
    sDistortionMeta& lens = Camera(masterCam).currSetting->distortion;
    // The words are unsigned but carry the bits of floats, so 1.0 is stored as 0x3F800000. The
    // centre goes to words 1 and 2 and words 3 and 4 of the first array, and to words 2 and 3 of
    // the second.
    for (u32* const centre : {lens.first + 1, lens.second + 2, lens.first + 3}) {
        centre[0] = std::bit_cast<u32>(static_cast<float>(x));
        centre[1] = std::bit_cast<u32>(static_cast<float>(y));
    }
    // The statistics come from the master whichever camera is previewed, and the synchronous
    // update starts from it too.
    return masterCam;
}

/// The infrared camera's exposure control knows nothing of the pulses, and a frame that is too long
/// misses every second one. Its lasers need their rest between two floods all the same.
void CImageCaptureFiskeDualFront::OwnBurstFit(sAEMetaDataExt& request) {
    constexpr double rest = 16.5e-3; // seconds
    const Stub &master = Camera(masterCam), &slave = Camera(slaveCam);
    const ic::SensorTiming timing = slave.Timing();
    const u32 longest =
        ic::following_frame_length(master.Timing(), timing, master.currSetting->ae.vFrameSize);
    auto* const frames = const_cast<EITUpdateParams*>(slave.BracketFrames(request));
    for (EITUpdateParams& frame : std::span(frames, request.bracketFrameCount))
        if (timing.Seconds(longest) - double(frame.exposure) / timing.pixelClock >= rest)
            frame.vFrameSize = std::min(frame.vFrameSize, longest);
}

/// It runs a little faster than its master, to be ready for the first pulse.
void CImageCaptureFiskeDualFront::SlaveStart(std::size_t) {
    Stub &master = Camera(masterCam), &slave = Camera(slaveCam);
    PELLUM_MESSAGE(debugLevel_, "%s slave streamon\n", NameGet());
    const u32 rate = master.currentFrameRate;
    // The margin is a thirty-second: a master at 7680 starts its slave at 7920. In SYNC_OWN_RATE
    // the slave runs as fast as its configuration allows.
    slave.StartStreamingSlaveVUpdate(syncMode == SYNC_OWN_RATE ? slave.SensorConfig().maxFps
                                                               : rate + rate / 32);
    master.currSetting->ae.sentFrameSize = master.currSetting->ae.vFrameSize;
    // The other restart is at a frame end of the slave's. Starting the watchdog here covers a
    // slave that never delivers its first one.
    WatchdogRestart();
}

void CImageCaptureFiskeDualFront::ExposuresApply(std::size_t, bool both) {
    Stub &master = Camera(masterCam), &slave = Camera(slaveCam);
    sAEMetaDataExt &led = master.deferredAE, &own = slave.deferredAE;
    if (own.updateFlags == 0) slave.DeferredFollow(slave.exposure.irUpdateQueue);
    // With the slave not running, the exchange isn't evaluated, and the way back stays due for a
    // later frame.
    if (both && std::exchange(slaves[slaveCam].rematch, false)) slave.DeferredReturn();
    // Read before DeferredApply, so the answer doesn't depend on what that call leaves in the
    // flags.
    const bool due = led.updateFlags != 0;
    led.aeMode = own.aeMode = AE_UPDATE_SYNCHRONISED;
    master.DeferredApply();
    // A projector's sequence begins with frames as its camera would have them alone.
    const bool begins = syncMode == SYNC_HARDWARE && slave.IsRepeatingIR() &&
                        !slave.exposure.irBracketing && !slave.exposure.irFrameAlone;
    // The slave is left as it is unless the master changes, a projector's sequence begins or the
    // slave has an update of its own. A change of the master's alone is enough, since the slave's
    // frame length is derived from the master's.
    if (!both || !(due || begins || own.updateFlags != 0)) return;

    if (syncMode == SYNC_HARDWARE) {
        own.vFrameSize =
            ic::following_frame_length(master.Timing(), slave.Timing(), led.vFrameSize);
        own.updateFlags |= AE_REQUEST_FRAME_LENGTH;
        own.updateFlags &= ~AE_REQUEST_FRAME_FITS; // the pulses decide
        PELLUM_TRACE(debugLevel_,
                     " frameDuration %f adjusted (exp %d (%dms), ag 0x%x dg 0x%x, v %d, sdg 0x%x",
                     slave.Timing().Seconds(own.vFrameSize), own.exposure,
                     own.integrationTimeUs / 1000, own.gainAnalog, own.gainDigi, own.vFrameSize,
                     own.gainSensor);
    } else if (own.updateFlags == 0) {
        // Only a master with an update leads here, since `begins` needs SYNC_HARDWARE and the
        // slave's own flags are empty. The slave then gets a request that changes no exposure but
        // still accompanies the master's.
        own.updateFlags = AE_REQUEST_METADATA_ONLY;
    }
    // A projector's programme exposes its camera itself.
    const bool exposes = own.updateFlags & AE_REQUEST_EXPOSURE || !slave.HasProjector();
    // An exposure of 0 means there is none to fit. Otherwise both flags are set, even if only the
    // frame length was asked for, so that a shortened exposure and the gains belonging to it go
    // out together.
    if (exposes && own.exposure != 0 && syncMode == SYNC_HARDWARE) {
        // An exposure that no longer fits would stretch the frame beyond the next pulse.
        own.updateFlags |= AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN;
        slave.AdjustExposure(own, true);
        slave.AdjustAEGains(own);
    }
    slave.AEUpdateRepeatingIRVsize(own);
}

void CImageCaptureFiskeDualFront::BracketApply(std::size_t reference, sAEMetaDataExt& request,
                                               bool both) {
    Stub &master = Camera(masterCam), &slave = Camera(slaveCam);
    // What has waited for the infrared camera gives way to its own burst, and comes behind it.
    if (reference == slaveCam) slaves[slaveCam].rematch |= slave.deferredAE.updateFlags != 0;
    // Done before AeControlNow takes the request, because the frames are shortened in place.
    if (reference == slaveCam && both && syncMode == SYNC_HARDWARE) OwnBurstFit(request);
    request.aeMode = AE_UPDATE_SYNCHRONISED;
    Camera(reference).AeControlNow(request);
    PELLUM_TRACE(debugLevel_, " %s:  MasterCam bracketing done", NameGet());
    // Only a burst of the master's has frames for a follower. FollowerFrames also fills
    // followerResult, which the lines below read, so it has to be called before them.
    if (!both || reference != masterCam || FollowerFrames(slaveCam, request) == nullptr) return;

    const sAEMetaData& now = slave.currSetting->ae;
    // A copy: the loop overwrites `ae` for each frame, while followerResult stays as the source of
    // them all.
    sAEMetaDataExt& ae = slave.exposure.update = followerResult;
    for (std::size_t k = 0; k < request.bracketFrameCount; ++k) {
        slave.GetEitParams(ae, followerResult, k);
        // A frame without light has been made for a colour camera, in its clocks.
        if (!(ae.updateFlags & (AE_REQUEST_PROJECTOR | AE_REQUEST_INFRARED))) {
            ae.updateFlags &= ~AE_REQUEST_FOCUS;
            ae.exposure = now.exposure, ae.gainAnalog = now.gainAnalog;
            // Sensor gain and digital gain become one. With a sensor gain of twice unity and a
            // digital gain of one and a half, the result is three times unity. The product is
            // formed in 32 bits before it is divided.
            ae.gainDigi = ic::gain16(u32{now.gainSensor} * now.gainDigi / ic::unity);
        }
        // Frame k of the slave follows frame k of the master's burst, so the two stay paired even
        // if the burst's frames differ in length.
        ae.vFrameSize = ic::following_frame_length(master.Timing(), slave.Timing(),
                                                   master.BracketFrames(request)[k].vFrameSize);
        ae.updateFlags |= AE_REQUEST_FRAME_LENGTH;
        ae.counter = now.counter; // its exposure control has numbers of its own
        slave.AeAdjust(ae);
        PELLUM_TRACE(debugLevel_,
                     " ICDF:DUALBKT:IR[%d] = req 0x%x(%d), exp %u, v %u, p (%d, %d), flow %d\n",
                     static_cast<int>(k), ae.updateFlags, ae.aeMode, ae.exposure, ae.vFrameSize,
                     ae.ir.pattern, ae.ir.subMode, ae.bracketMode);
        // Each frame is queued as an update of its own, in the burst's order. Exposure, gains and
        // length must be final by now.
        slave.AEUpdateSplitAndEnque(ae, true);
    }
    // The next ExposuresApply with both running sees this and calls DeferredReturn on the slave.
    slaves[slaveCam].rematch = true; // the way back
    PELLUM_TRACE(debugLevel_, " %s: Processed bracketing request", NameGet());
}

/// A frame that the projector skips has no partner.
bool CImageCaptureFiskeDualFront::NextFrameCounts(std::size_t ch) const {
    // MasterSlaveSynchronousUpdate adds up these answers for the sync tag. If the master's frame
    // counts and the projector skips the slave's, the tag says 1 and not 2.
    const CProjectorControl* const projector = Camera(ch).hProjector;
    return (projector == nullptr || !projector->SkipsNext()) &&
           CImageCaptureFiskePair::NextFrameCounts(ch);
}
