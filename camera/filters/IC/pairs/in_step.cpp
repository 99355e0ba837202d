// What both pairs do to get into step, at the end of each of the master's frames, and to leave it.

#include "camera/filters/IC/CImageCaptureFiskePair.h"
#include "camera/filters/IC/core/common.h"

namespace {

enum SensorRole : ic::u32 { sensor_alone, sensor_leads, sensor_follows };

/// Whose pictures the host wants from a burst that all sensors take part in.
enum BurstFlag : std::uint8_t { of_both = 1, of_this_camera = 2 };

} // namespace

// --- into step, and out of it --------------------------------------------------------------------

/// A master whose frames are the host's gives no pulses, so the other camera streams alone. Only
/// the frames of two films are paired without any.
void CImageCaptureFiskePair::TriggerSyncStart() {
    const Stub& master = Camera(ClockSyncMasterCam);
    if (syncMode == SYNC_OFF || master.hDetectedSensor == nullptr || master.IsReprocessing())
        return;
    if (master.IsReplaying() && !Camera(SlaveCam()).IsReplaying()) {
        if (InStep()) SyncStop(false);
        return;
    }
    const bool enters = !hFSMMaster.Active();
    if (enters) hFSMMaster.Post(Event::HW_SYNC_TRIGGER);
    if (Slave& slave = slaves[SlaveCam()];
        Camera(slave.camera).hDetectedSensor != nullptr && !slave.hFSM.Active())
        slave.hFSM.Post(Event::HW_SYNC_TRIGGER);
    for (std::size_t ch = 0; ch < cameras; ++ch) {
        PeriodSet(ch, ch == masterCamPreview);
        if (enters) Camera(ch).SensorRoleApply();
        // The first frames are prepared before any has ended.
        if (!Camera(ch).streaming)
            Camera(ch).sync.statisticsMaster = Camera(ch).sync.previewMaster =
                ch == masterCamPreview;
    }
}

void CImageCaptureFiskePair::PeriodSet(std::size_t ch, bool everyFrame) {
    ic::Sync& sync = Camera(ch).sync;
    sync.frameSkippingInterval = everyFrame                  ? 1
                                 : sync.defaultInterval != 0 ? sync.defaultInterval
                                                             : kind_.slavePeriod;
    if (sync.frameSkippingInterval == 1) sync.skipCounter = 0;
}

void CImageCaptureFiskePair::SyncStop(bool followerGoesOn) {
    const bool wasInStep = hFSMMaster.Active();
    slaves[SlaveCam()].hFSM.PostIfActive(Event::SLAVE_SYNC_STOP);
    for (std::size_t ch = 0; ch < cameras; ++ch)
        PeriodSet(ch, true);
    hFSMMaster.PostIfActive(Event::MASTER_SYNC_STOP);
    if (!wasInStep) return;

    // What has waited for the pair goes on by itself.
    slaveStarting = false;
    ApplySynchronizedZoom();
    for (std::size_t ch = 0; ch < cameras; ++ch)
        CameraLeave(ch);
    if (const HeldBuffer request = std::move(bracketingRequest)) {
        BracketMissed(1 - bracketCam, *request.as<sAEMetaDataExt>());
        Camera(bracketCam).AeControl(*request.as<sAEMetaDataExt>());
    }
    SlaveRelease();
    // Without its master's pulses the other sensor would send nothing.
    if (followerGoesOn) Camera(SlaveCam()).SensorRoleApply();
}

void CImageCaptureFiskePair::CameraLeave(std::size_t ch) {
    Stub& camera = Camera(ch);
    Slave& slave = slaves[ch];
    slave.framesRemaining = 0;
    slave.syncedFrame = slave.capturePending = false;
    camera.sync.statisticsMaster = camera.sync.previewMaster = true;
    camera.sync.tag = {};
    camera.sync.flashSource = camera.sync.leader = nullptr;
    const bool wasDue = std::exchange(slave.rematch, false);
    if (camera.IsCapturing()) {
        // The light of a burst, or of its start, would shine on.
        if (wasDue && camera.HasProjector()) camera.DeferredReturn();
        camera.DeferredApply();
    }
    camera.RepeatingIRLeave();
    if (const HeldBuffer cached = std::move(slave.cachedAE)) {
        camera.AeControl(*cached.as<sAEMetaDataExt>());
        PELLUM_TRACE(debugLevel_, " %s: restore AE", NameGet());
    }
    // Its sensor has been programmed to wait for pulses.
    if (std::exchange(camera.awaitsMaster, false)) camera.Reprogram();
}

void CImageCaptureFiskePair::FSMMasterHWSyncTrigger() {
    framesToCapture = syncTagCounter = 0;
    Camera(ClockSyncMasterCam).SensorRoleSet(sensor_leads);
}

void CImageCaptureFiskePair::FSMMasterSyncExit() {
    Camera(ClockSyncMasterCam).SensorRoleSet(sensor_alone);
}

void CImageCaptureFiskePair::Slave::FSMSlaveHWSyncTrigger() {
    pair->Camera(camera).SensorRoleSet(sensor_follows);
}

void CImageCaptureFiskePair::Slave::FSMSlaveSyncExit() {
    pair->Camera(camera).SensorRoleSet(sensor_alone);
}

// --- frame by frame ------------------------------------------------------------------------------

void CImageCaptureFiskePair::FSMMasterCaptureFrame() {
    for (Slave& slave : slaves)
        slave.capturePending = true;
}

void CImageCaptureFiskePair::FSMMasterSyncingRising() {
    masterFrameStart = Camera(ClockSyncMasterCam).clock.risingVSyncTime;
}

void CImageCaptureFiskePair::Slave::FSMSlaveSyncingRising() { pair->slaveStarting = false; }

void CImageCaptureFiskePair::Slave::CountFrame() {
    // A fault of the link costs frames, but no rows.
    framesRemaining = std::max<ic::u64>(framesRemaining, pair->Camera(camera).BurstFramesLeft());
    syncedFrame = framesRemaining != 0;
    framesRemaining -= syncedFrame;
}

void CImageCaptureFiskePair::Slave::FSMSlaveSyncProcessFrame() { CountFrame(); }

void CImageCaptureFiskePair::FSMMasterSyncProcessFrame() {
    for (Slave& slave : slaves)
        if (std::exchange(slave.capturePending, false) && Camera(slave.camera).streaming)
            slave.framesRemaining += framesToCapture;
    const std::size_t reference = RolesAssign();
    for (std::size_t ch = 0; ch < cameras; ++ch) {
        ic::Sync& sync = Camera(ch).sync;
        sync.statisticsMaster = ch == reference;
        sync.previewMaster = ch == PreviewCam();
        sync.flashSource = ch != flashCam ? &Camera(flashCam) : nullptr;
        sync.leader = ch == SlaveCam() ? &Camera(ClockSyncMasterCam) : nullptr;
    }

    // A slave that starts now prepares its first frame at once, and is alone in it.
    const auto tags_set = [&](u32 count) {
        for (std::size_t ch = 0; ch < cameras; ++ch)
            Camera(ch).sync.tag = Camera(ch).IsCapturing()
                                      ? sSyncTag{syncTagCounter & 0xFFFFFF, count & 15, 1}
                                      : sSyncTag{};
    };
    ++syncTagCounter;
    tags_set(0);
    tags_set(MasterSlaveSynchronousUpdate(reference));
    slaves[ClockSyncMasterCam].CountFrame();
    slaves[SlaveCam()].syncedFrame = slaves[SlaveCam()].framesRemaining != 0;
}

/// Answers how many cameras will deliver their next frame.
ic::u32 CImageCaptureFiskePair::MasterSlaveSynchronousUpdate(std::size_t ch) {
    Stub& slave = Camera(SlaveCam());
    if (!slave.IsRunning()) slaveStarting = false; // one that stays silent keeps nobody waiting
    if (slave.awaitsMaster && !Camera(ClockSyncMasterCam).IsStopping()) {
        slave.awaitsMaster = false;
        slave.sync.skipCounter = 0;
        SlaveStart(ch);
        PELLUM_TRACE(debugLevel_, " %s streaming started: totalV %d (sent %d) %f", slave.NameGet(),
                     slave.hSensor->TotalVGet(), slave.currSetting->ae.vFrameSize,
                     ic::seconds(IspTimeCodeGet()));
        slaveStarting = slaves[SlaveCam()].rematch = true;
    }
    if (slaveStarting || !Camera(ch).IsRunning()) return 0;

    const bool both = Camera(1 - ch).IsRunning();
    if (both) {
        const ic::u64 start = slave.clock.risingVSyncTime;
        PELLUM_MESSAGE(debugLevel_, "TS (s/m)  %f/%f, deltaTime %fus (%d)", ic::seconds(start),
                       ic::seconds(masterFrameStart),
                       (ic::seconds(start) - ic::seconds(masterFrameStart)) * 1e6,
                       static_cast<int>(start - masterFrameStart));
    }
    const bool bursts = bracketingRequest && Camera(bracketCam).IsRunning();
    if (bursts)
        BracketRun();
    else
        ExposuresApply(ch, both);
    // A burst of its partner's leaves a camera's exposure to the next frame.
    for (const std::size_t it : {ch, 1 - ch})
        if ((it == ch || both) && (!bursts || bracketCam == it))
            Camera(it).deferredAE.updateFlags = 0;
    return NextFrameCounts(ch) + (both && NextFrameCounts(1 - ch));
}

/// The other one, while this one has no frames: it hasn't begun, or rests.
std::size_t CImageCaptureFiskePair::AwakeCam(std::size_t ch) const {
    const auto sends = [this](std::size_t it) {
        return Camera(it).streaming && Camera(it).StreamingMode() != STREAMING_MODE_STANDBY;
    };
    const std::size_t other = 1 - ch;
    return !sends(ch) && sends(other) && Camera(other).IsRunning() ? other : ch;
}

bool CImageCaptureFiskePair::NextFrameCounts(std::size_t ch) const {
    const Stub& camera = Camera(ch);
    const bool comes = camera.StreamingMode() != STREAMING_MODE_STANDBY &&
                       camera.pause.state != ic::StreamPause::paused;
    return comes && (camera.sync.skipCounter == 0 || slaves[ch].framesRemaining != 0);
}

void CImageCaptureFiskePair::BracketRun() {
    const HeldBuffer held = std::move(bracketingRequest);
    sAEMetaDataExt& request = *held.as<sAEMetaDataExt>();
    const bool both = Camera(1 - bracketCam).IsRunning();
    if (!both) BracketMissed(1 - bracketCam, request);
    // Also if the other one leads before its end. Who only measures for both gives the leader's.
    if (MeteredCam(bracketCam) == PreviewCam()) request.bracketFlag |= of_this_camera;
    BracketApply(bracketCam, request, both);
    PELLUM_TRACE(debugLevel_, " %s:  Bracketing request done", NameGet());
    if (request.bracketMode == AE_BRACKET_MODE_FLASH) return;

    // No frame may be left out until the last row but that of the way back has been applied.
    const std::size_t rows = Camera(bracketCam).exposure.aeUpdateQueue.UpdateQueueSize();
    const ic::u64 frames = std::max<ic::u64>(framesToCapture + 1, rows) - 1;
    slaves[bracketCam].framesRemaining = frames;
    if (both) slaves[1 - bracketCam].framesRemaining = frames;
}

/// Its stabiliser was told of a bracket of both when the host ordered it, and waits for its end.
void CImageCaptureFiskePair::BracketMissed(std::size_t ch, const sAEMetaDataExt& request) {
    if (request.bracketFlag & of_both && Camera(ch).IsCapturing())
        Camera(ch).exposure.burstIsDropped = true;
}

bool CImageCaptureFiskePair::HasSlaveFrames(const sAEMetaDataExt& request) {
    const unsigned mode = request.bracketMode;
    if (mode >= AE_BRACKET_MODE_DUAL_AUTO && mode <= AE_BRACKET_MODE_DUAL_MANUAL)
        return request.pair.slaveFrames[0].exposure != 0; // none, if set by hand for one camera
    return mode == AE_BRACKET_MODE_DUAL_UNIFIED || mode == AE_BRACKET_MODE_MULTI_CHANNEL;
}

EITUpdateParams* CImageCaptureFiskePair::FollowerFrames(std::size_t follower,
                                                        const sAEMetaDataExt& request) {
    followerResult = request;
    followerResult.flashUpdate = followerResult.contextSwitchPending = 0;
    followerResult.bracketFlag &= of_both;
    followerResult.updateFlags &= ~AE_REQUEST_FLASH;
    if (HasSlaveFrames(request) && request.bracketMode != AE_BRACKET_MODE_MULTI_CHANNEL)
        std::ranges::copy(request.pair.slaveFrames, followerResult.pair.masterFrames);
    return const_cast<EITUpdateParams*>(Camera(follower).BracketFrames(followerResult));
}

// --- the order of the frames' ends ---------------------------------------------------------------

std::optional<std::pair<std::size_t, ic::Signal>>
CImageCaptureFiskePair::SignalOf(SEMA semaphore) const {
    for (std::size_t ch = 0; ch < cameras; ++ch) {
        const auto& signals = Camera(ch).semaArray;
        if (const auto found = std::ranges::find(signals, semaphore); found != signals.end())
            return {{ch, static_cast<ic::Signal>(found - signals.begin())}};
    }
    return {};
}

void CImageCaptureFiskePair::SlaveRelease() {
    const u32 held = std::exchange(heldSignals_, 0);
    for (const ic::Signal signal : {ic::frameDoneSema, ic::dmaDoneSema})
        if (held >> signal & 1) Camera(SlaveCam()).SignalProcess(signal);
    if (held != 0) FlashCatchUp();
}

/// A flash of the slave's has gone on only now, and the master may have prepared its next frame.
void CImageCaptureFiskePair::FlashCatchUp() {
    Stub& master = Camera(ClockSyncMasterCam);
    sMetaData* const next = master.FrameSetting();
    if (master.sync.flashSource != nullptr && next != nullptr &&
        next->frameCount == master.clock.frameCount + 1)
        master.FlashDescribe(*next);
}
