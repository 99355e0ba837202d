#include "camera/filters/IC/CImageCaptureFiskeStub.h"

#include "camera/filters/IC/CImageCaptureWrapper.h"
#include "camera/filters/IC/core/common.h"

namespace {

constexpr ic::u16 whole_exposure = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH |
                                   AE_REQUEST_ANALOG_GAIN | AE_REQUEST_ISP_GAIN |
                                   AE_REQUEST_SENSOR_GAIN;

} // namespace

CImageCaptureFiskeStub::CImageCaptureFiskeStub(const char* name, CObject* parent, int priority,
                                               std::size_t virtualCh, CImageCaptureWrapper* wrapper)
    : CImageCaptureFiske(name, parent, priority, virtualCh, false), wrapper_(*wrapper),
      camera_(virtualCh - wrapper->channelBaseNumber) {
    PELLUM_CHECK(PRE, virtualCh >= wrapper->channelBaseNumber);
}

/// The camera travels beside the arguments: not all commands have a channel among them.
int CImageCaptureFiskeStub::Cmd(sCIOObjectCmd* cmd, int timeout) {
    cmd->message.route = static_cast<u16>(camera_ + 1);
    return wrapper_.Cmd(cmd, timeout);
}

void CImageCaptureFiskeStub::CmdDeferringRequest() { wrapper_.CmdDeferringRequest(); }
void CImageCaptureFiskeStub::CmdAcknowledge() { wrapper_.CmdAcknowledge(); }
void CImageCaptureFiskeStub::CmdRefuse() { wrapper_.CmdRefuse(); }
void CImageCaptureFiskeStub::CmdAbandon() { wrapper_.CmdAbandon(); }

int CImageCaptureFiskeStub::ChannelStart(std::size_t) { return wrapper_.ChannelStart(camera_); }
int CImageCaptureFiskeStub::ChannelStop(std::size_t, int timeout) {
    return wrapper_.ChannelStop(camera_, timeout);
}
int CImageCaptureFiskeStub::BindInput(std::size_t, std::size_t port, std::size_t pin, CPipe* pipe) {
    return wrapper_.BindInput(camera_, port, pin, pipe);
}
int CImageCaptureFiskeStub::BindOutput(std::size_t, std::size_t port, std::size_t pin,
                                       CPipe* pipe) {
    return wrapper_.BindOutput(camera_, port, pin, pipe);
}
int CImageCaptureFiskeStub::BindBufferPool(std::size_t, std::size_t port, std::size_t pin,
                                           CBufferPool* pool) {
    return wrapper_.BindBufferPool(camera_, port, pin, pool);
}

// --- in step with others -------------------------------------------------------------------------

void CImageCaptureFiskeStub::SensorRoleSet(u32 role) {
    hDetectedSensor->SyncModeSet(role);
    sensorRole_ = role; // last: "Capture_start" may be programming the sensor
}

/// It learns its role with its configuration.
bool CImageCaptureFiskeStub::SensorProgram() {
    const u32 role = sensorRole_;
    if (std::exchange(roleInForce_, role) != role) config.lastIndex = ic::none32;
    return CImageCaptureFiske::SensorProgram();
}

/// A film goes on: its sensor is at rest.
void CImageCaptureFiskeStub::SensorRoleApply() {
    if (streaming && !IsReplaying() && sensorRole_ != roleInForce_) hFSM.Post(Event::MIPI_ERR);
}

/// A slave waits in IDLE, where commands run at once and a stop needs no frame: its master's start
/// may lie behind them in the mailbox.
void CImageCaptureFiskeStub::StartStreaming() {
    if (roleInForce_ != sensorRole_) return Reprogram(); // has changed meanwhile
    if (deferredAE.updateFlags == 0 && deferredAE.exposure == 0) {
        SaveEitParams(deferredAE, currSetting->ae, 0);
        deferredAE.exposure = currSetting->ae.exposure;
        CImageCaptureFiske::PendingExposureTake(deferredAE);
    } else if (deferredAE.updateFlags == 0 && !IsRepeatingIR()) {
        deferredAE.updateFlags = whole_exposure; // what is in force may be a burst's
    }
    readsFewRows_ = false;
    sync.tag = {};
    awaitsMaster = wrapper_.Follows(camera_) && !hSensor->IsSimulated() && !IsReplaying();
    if (awaitsMaster) return StreamingPrepare();
    CImageCaptureFiske::StartStreaming();
    if (!wrapper_.InStep()) DeferredApply();
}

/// Frames after a fault aren't trusted at once. Those after a new role are.
void CImageCaptureFiskeStub::Restart() {
    constexpr u32 untrusted = 2;
    const bool isFault = sensorRole_ == roleInForce_;
    recoveryFrameCountdown = isFault && !wrapper_.Follows(camera_) ? untrusted : 0;
    frameSent = false;
    PauseBreak();
    MetaBufferGet();
    Reprogram();
    hFSM.Post(Event::RESTART);
}

void CImageCaptureFiskeStub::Reprogram() {
    streamingStartPending = true;
    CaptureDataStart(0, true);
}

bool CImageCaptureFiskeStub::IsRunning() const {
    return streaming && !isSilent && !IsStopping() && recoveryFrameCountdown == 0 &&
           !hFSM.In(State::MIPI_RECOVERY_PHASE0, State::MIPI_RECOVERY_PHASE1);
}

ic::SensorTiming CImageCaptureFiskeStub::Timing() const {
    const sSensorModeConfig& mode = SensorConfig();
    return {mode.pixClk, mode.lineLength, mode.frameLength,
            std::max(hSensor->FrameSizeQuery(1, true), 1u)};
}

void CImageCaptureFiskeStub::AEUpdateSplitAndEnque(sAEMetaDataExt& ae, bool force) {
    // Behind a stop only the queue is emptied: what is kept here would expose the next stream.
    if (!IsCapturing() || IsStopping() || (force && !IsBeingProgrammed()) || bypassesDeferral_)
        return CImageCaptureFiske::AEUpdateSplitAndEnque(ae, force);
    if (ae.updateFlags > AE_REQUEST_FLASH) {
        // What this update says nothing about stays as the last one had it.
        sUpdateRow::Meta merged = sUpdateRow::Meta::Of(ae), last = sUpdateRow::Meta::Of(deferredAE);
        const u16 due = std::exchange(last.request, u16{0xFF});
        merged.Inherit(last);
        constexpr u16 anyLight = AE_REQUEST_PROJECTOR | AE_REQUEST_INFRARED;
        const u16 light = ae.updateFlags & anyLight ? 0 : due & anyLight;
        // A burst may drop it, and what shines must not outlast an order to go dark.
        if (ae.updateFlags & anyLight) exposure.lightIsHosts = false;
        const ProjectorMode mode = deferredAE.irFrameRecords[0]; // or a pattern in its place
        const u32 programme = deferredAE.programme;
        deferredAE = ae;
        if (light != 0) deferredAE.irFrameRecords[0] = mode, deferredAE.programme = programme;
        deferredAE.exposure = merged.exposure.exposure;
        deferredAE.vFrameSize = merged.frameLength.v;
        deferredAE.gainAnalog = merged.gain.gA;
        deferredAE.gainSensor = merged.gDS;
        deferredAE.gainDigi = merged.gD;
        deferredAE.updateFlags |= (due & 0xFF) | light;
    }
    if (wrapper_.InStep() || IsBeingProgrammed()) return;
    deferredAE.updateFlags = 0;
    CImageCaptureFiske::AEUpdateSplitAndEnque(ae, false);
}

void CImageCaptureFiskeStub::PendingExposureTake(sAEMetaData& ae) {
    if (!IsBeingProgrammed()) CImageCaptureFiske::PendingExposureTake(ae);
    sUpdateRow::Meta::Of(deferredAE).Impose(ae);
}

void CImageCaptureFiskeStub::PendingLightEnd() {
    CImageCaptureFiske::PendingLightEnd();
    deferredAE.irFrameRecords[0] = {}; // or a pattern in its place
}

bool CImageCaptureFiskeStub::BurstWaits() {
    return wrapper_.HoldsBurst() || CImageCaptureFiske::BurstWaits();
}

void CImageCaptureFiskeStub::DeferredApply() {
    if (IsBeingProgrammed()) return; // its start does it
    if (deferredAE.updateFlags != 0) CImageCaptureFiske::AEUpdateSplitAndEnque(deferredAE, true);
    deferredAE.updateFlags = 0;
}

void CImageCaptureFiskeStub::DeferredReturn() {
    if (!exposure.lightIsHosts && !(deferredAE.updateFlags & AE_REQUEST_PROJECTOR)) {
        deferredAE.updateFlags |= AE_REQUEST_INFRARED;
        deferredAE.ir.pattern = 0;
    }
    if (deferredAE.exposure != 0) deferredAE.updateFlags |= whole_exposure;
}

void CImageCaptureFiskeStub::AeControlNow(const sAEMetaDataExt& result) {
    bypassesDeferral_ = true;
    AeControl(result);
    bypassesDeferral_ = false;
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    DeferredFollow(queue);
    // A flash brings its own way back.
    if (result.bracketMode != AE_BRACKET_MODE_FLASH || queue.UpdateQueueSize() == 0) return;
    if (const auto& last = queue[queue.UpdateQueueSize() - 1].meta) last->Impose(deferredAE);
}

/// Exposure control waits for the last number of what is queued, so what follows has to keep it.
void CImageCaptureFiskeStub::DeferredFollow(CImageCaptureAEMultiQ& queue) {
    for (std::size_t row = 0; row < queue.UpdateQueueSize(); ++row)
        if (queue[row].meta) deferredAE.counter = queue[row].meta->counter;
}

/// One frame of each period is captured, and every one that belongs to a burst, a flash or a
/// capture of the group. For the others the sensor reads only a few rows.
void CImageCaptureFiskeStub::NewFrameProcessing(eStreamingMode mode) {
    constexpr u32 fewRows = 8;
    if (recoveryFrameCountdown != 0) { // it isn't trusted yet
        CImageCaptureFiske::NewFrameProcessing(STREAMING_MODE_STANDBY);
        --recoveryFrameCountdown;
        return;
    }
    const bool wanted =
        wrapper_.IsSyncedFrame(camera_) || BurstFramesLeft() != 0 || flash.inProgress;
    if (wanted) sync.skipCounter = 0;
    const bool skipped = sync.skipCounter != 0 || (sync.frameSkippingInterval == 0 && !wanted);
    const bool shortened = skipped && wrapper_.InStep() && hSensor->IsReadOutWindowSupported();
    if (std::exchange(readsFewRows_, shortened) && !shortened)
        zoom.sensorWindowed = zoom.sensorCropChanged = true;
    CImageCaptureFiske::NewFrameProcessing(skipped ? STREAMING_MODE_STANDBY : mode);
    if (shortened) SensorWindowSet({0, 0, config.sensorWidth, fewRows}, true);
    hSensor->UpdateQuietTime();
    sync.skipCounter =
        sync.skipCounter + 1 >= sync.frameSkippingInterval ? 0 : sync.skipCounter + 1;
}
