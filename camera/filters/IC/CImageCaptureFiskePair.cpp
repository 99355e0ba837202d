/*
 * Joins two camera filters into one group: it builds them with their state machines, and sees
 * their commands, properties and exposure results before they do. A command or property that the
 * pair doesn't take goes on to the camera, perhaps with a changed value. Sync properties set
 * syncMode, which together with the master's machine decides whether the cameras are in step.
 * Exposure results then pass, are cached while the pair falls out of step, or wait as the one
 * bracket it holds. A stopping camera clears its own share of this state, and the last one also
 * clears the host's settings.
 */
#include "camera/filters/IC/CImageCaptureFiskePair.h"

#include "camera/filters/IC/core/common.h"
#include "camera/records/exposure/capture_messages.h"
#include "camera/wire/properties.h"
#include "pellum/make.h"

CImageCaptureFiskePair::CImageCaptureFiskePair(const char* name, CObject* parent, int priority,
                                               std::size_t channelBase, std::size_t chTot,
                                               const Kind& kind)
    : CImageCaptureWrapper(name, parent, priority, channelBase, chTot), kind_(kind) {
    constexpr std::size_t events = 32;
    PELLUM_CHECK(PRE, chTot == cameras);
    hFSMMaster.Create(kind.masterTable, "MASTER", this, events, events, "hFSMMaster != 0");
    for (std::size_t i = 0; i < cameras; ++i) {
        // The machine below is given this element's address, and the element points back to the
        // pair, so neither may move after construction.
        slaves[i].pair = this;
        slaves[i].camera = i;
        slaves[i].hFSM.Create(kind.slaveTable, "SLAVE", &slaves[i], events, events,
                              "slaves[i].hFSM != 0");
    }
}

void CImageCaptureFiskePair::InstallDevices() {
    constexpr int priority = 60;
    for (std::size_t i = 0; i < cameras; ++i) {
        const std::size_t channel = channelBaseNumber + i;
        // An empty board name counts as none, and the kind's own name for that camera is used.
        const char* const boardName = ic::connectivity(channel).name;
        hIC[i] = pellum::create<Stub>("hIC[i] != 0",
                                      kind_.boardNames && *boardName ? boardName : kind_.names[i],
                                      this, priority, channel, this);
        Camera(i).InstallDevices();
    }
}

int CImageCaptureFiskePair::Info() const {
    const int printed = CImageCaptureWrapper::Info();
    hFSMMaster.Log(Outputter());
    for (const Slave& slave : slaves)
        slave.hFSM.Log(Outputter());
    return printed;
}

void CImageCaptureFiskePair::ChannelStopped(std::size_t ch) {
    StreamEnds(ch);
    // Signals are held only for the slave, so a master that stops leaves them alone.
    if (ch == SlaveCam()) heldSignals_ = 0;
    CImageCaptureWrapper::ChannelStopped(ch);
    // While one camera still runs, the host's sync mode, roles and ratios stay in force for it.
    if (!Camera(0).hFSM.In(ic::State::OFF) || !Camera(1).hFSM.In(ic::State::OFF)) return;
    // What the host has set ends with its session.
    CImageCaptureFiskePair::SyncControlSet(SYNC_STOP);
    masterCamPreview = ClockSyncMasterCam = 0;
    exposureRatio = usualRatio;
    longExposure = false;
}

/// Nothing stays behind for the camera's next stream, and no buffer of its pools.
void CImageCaptureFiskePair::StreamEnds(std::size_t ch) {
    // With both flags and exposure at 0, the camera's next StartStreaming() takes the exposure
    // from its sensor setting instead of one left over from this stream.
    Camera(ch).deferredAE.updateFlags = 0;
    Camera(ch).deferredAE.exposure = 0;
    Camera(ch).awaitsMaster = false;
    Camera(ch).recoveryFrameCountdown = 0;
    slaves[ch].framesRemaining = 0;
    slaves[ch].syncedFrame = false;
    slaves[ch].cachedAE.Release();
    // A waiting bracket is dropped only when the camera it was made for stops. The other camera, 1
    // - ch, is then told that it missed its part.
    if (ch != bracketCam) return;
    if (const HeldBuffer request = std::move(bracketingRequest))
        BracketMissed(1 - ch, *request.as<sAEMetaDataExt>());
}

void CImageCaptureFiskePair::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref,
                                             std::size_t size, void* extra) {
    // Pins are numbered through both cameras: the quotient is the camera and the remainder its
    // input. CIC_INPUT_TOT + CIC_INPUT_AE is thus the exposure input of camera 1.
    if (pin % CIC_INPUT_TOT == CIC_INPUT_AE) {
        PELLUM_CHECK(ASSERT, buffers == 1);
        if (AeIntercept(pin / CIC_INPUT_TOT, ref[0])) return;
    }
    CImageCaptureWrapper::BufferProcessor(pin, buffers, ref, size, extra);
}

void CImageCaptureFiskePair::DataProcessor(std::size_t pin, std::size_t size, void* data) {
    // The addressed camera handles the message first. A dropped group burst concerns its partner
    // too, which is called directly and so doesn't pass it back here.
    CImageCaptureWrapper::DataProcessor(pin, size, data);
    if (pin % CIC_INPUT_TOT == CIC_INPUT_AE &&
        camera::load<u32>(data) == capture_message::group_burst_dropped)
        Camera(1 - pin / CIC_INPUT_TOT).DataProcessor(CIC_INPUT_AE, size, data);
}

/// True: the pair has taken the buffer over.
bool CImageCaptureFiskePair::AeIntercept(std::size_t ch, CBuffer* buffer) {
    const Stub& camera = Camera(ch);
    const auto* const result = HeldBuffer::Share(buffer).as<sAEMetaDataExt>();
    if (result == nullptr) return false;
    const bool captures = camera.IsCapturing() && !camera.IsStopping();
    // Without both cameras in step there can be no common burst: the partner is told so, and the
    // result itself still goes on to its own camera.
    if (!(captures && InStep()) && result->bracketingCapture) BracketMissed(1 - ch, *result);
    if (!captures) return false;
    // SYNC_STOP turns the mode off at once, but the machines may still be active. A result with
    // something to update is kept for that time, and a later one replaces it; one without flags
    // goes on to the camera.
    if (syncMode == SYNC_OFF && (hFSMMaster.Active() || slaves[ch].hFSM.Active())) {
        if (result->updateFlags == 0) return false;
        PELLUM_TRACE(debugLevel_, " %s: expsoure update cached 0x%x", NameGet(),
                     result->updateFlags);
        slaves[ch].cachedAE = HeldBuffer(buffer);
        return true;
    }
    if (!InStep() || !result->bracketingCapture || !camera.AeResultIsValid(*result)) return false;

    // From here on the buffer is the pair's, so a refused request returns true as well: the camera
    // must not get it.
    HeldBuffer request(buffer);
    if (bracketingRequest) {
        PELLUM_ERROR(debugLevel_, "%s: a bracket waits already; result %u is refused", NameGet(),
                     result->counter);
        return true;
    }
    bracketingRequest = std::move(request);
    bracketCam = ch;
    // A flash counts as one frame. Otherwise focus moves take frames too, and one is added: 3
    // bracket frames with 2 moves give 3 + 2 + 1 = 6.
    framesToCapture = result->bracketMode == AE_BRACKET_MODE_FLASH
                          ? 1
                          : result->bracketFrameCount + result->focusMoveCount + 1u;
    PELLUM_TRACE(debugLevel_, " %s: received bracketing capture request (%zu)", NameGet(),
                 static_cast<std::size_t>(framesToCapture));
    return true;
}

bool CImageCaptureFiskePair::GroupCommand(std::size_t ch, std::int32_t opcode, void* arguments) {
    auto* const words = static_cast<std::byte*>(arguments) + sizeof(camera::ChannelHead);
    // What the stream leaves is cleared as the stop comes in, and again in ChannelStopped() for
    // whatever arrived in between. The command itself still goes on to the camera.
    if (opcode == ic_command::CaptureStop.opcode) StreamEnds(ch);
    if (opcode == ic_command::CaptureStart.opcode && syncMode == SYNC_CAPTURE_ONLY && InStep() &&
        Camera(1 - ch).IsCapturing()) {
        CAMERA_REFUSE("%s: two cameras can't run in sync mode %u", NameGet(), syncMode);
        return true;
    }
    // A negative camera means both.
    if (opcode == ic_command::CaptureNow.opcode && camera::load<std::int32_t>(arguments) < 0) {
        if (camera::load<u32>(words) != 1) return true;
        framesToCapture = 1;
        hFSMMaster.PostIfActive(Event::MASTER_SYNC_START);
        return true;
    }

    const bool write = opcode == ic_command::PropertyWrite.opcode;
    if (!write && opcode != ic_command::PropertyRead.opcode) return false;
    auto [id, value] = camera::load<std::array<u32, 2>>(words);
    const std::optional<u32> answer = write ? std::nullopt : PropertyRead(ch, id);
    const bool taken = write ? PropertyWrite(ch, id, value) : answer.has_value();
    value = answer.value_or(value);
    // The value is written back even if the pair doesn't take the command: this carries a read's
    // answer to the caller and a replaced frame period on to the camera.
    std::memcpy(words + sizeof(id), &value, sizeof(value));
    return taken;
}

/// A slave whose master has stopped would wait in vain for the end of another frame.
void CImageCaptureFiskePair::CommandDone(std::size_t ch, std::int32_t opcode) {
    Stub& camera = Camera(ch);
    if (opcode != ic_command::CaptureStop.opcode || !Follows(ch) ||
        Camera(ClockSyncMasterCam).streaming || !camera.hFSM.In(ic::State::STOPPING))
        return;
    heldSignals_ = 0;
    camera.hFSM.Post(ic::Event::OUTOFSYNC_ERR);
}

/// False: it goes on to the camera, with `value`.
bool CImageCaptureFiskePair::PropertyWrite(std::size_t ch, u32 id, u32& value) {
    // The subtraction is unsigned, so a channel below the base wraps to a huge number and fails
    // the range checks below. With base 2, channel 3 gives 1.
    const std::size_t named = value - channelBaseNumber;
    switch (id) {
    case SENSOR_INTERFACE:
        Camera(ch).SelectSifInterface(value);
        return true;
    case FRAME_PERIOD:
        // In a sync mode, a period of 0 stands for the pair's default, and the camera receives
        // that instead.
        if (value == 0 && syncMode != SYNC_OFF) value = kind_.slavePeriod;
        return false;
    case SYNC_CONTROL:
        SyncControlSet(value);
        return true;
    case CLOCK_MASTER:
        // An infrared camera can only follow, and sensors in step keep their roles.
        if (named < (channelBaseNumber == 0 ? cameras : 1) &&
            (named == ClockSyncMasterCam || !hFSMMaster.Active()))
            ClockSyncMasterCam = named;
        else
            CAMERA_REFUSE("Unsupported clock master %d", value);
        return true;
    case PREVIEW_MASTER:
        if (named >= cameras) return CAMERA_REFUSE("Unsupported preview master %d", value), true;
        masterCamPreview = named;
        PreviewMasterChanged();
        return true;
    case EXPOSURE_RATIO:
    case EXPOSURE_TIME_RATIO:
        // The value has 8 fractional bits: 384 becomes 1.5. The comparison picks the element, 0
        // for the whole ratio and 1 for the share of time.
        exposureRatio[id == EXPOSURE_TIME_RATIO] = static_cast<float>(value) / 256;
        return true;
    case camera::property::follower_gain_cap:
    case camera::property::follower_longest_exposure:
        // The camera stores the new limit itself; the flag makes its exposure due again without a
        // new result.
        slaves[ch].rematch = true;
        return false;
    case LONG_EXPOSURE:
        slaves[1].rematch = true;
        longExposure = value != 0;
        return true;
    case SENSOR_SYNC_MODE:
        return InStep(); // the pair has given the sensors their roles
    default:
        // A write to the statistics master is swallowed without effect, since MeteredCam() decides
        // it. Unknown properties go on to the camera.
        return id == STATISTICS_MASTER;
    }
}

std::optional<std::uint32_t> CImageCaptureFiskePair::PropertyRead(std::size_t ch, u32 id) const {
    switch (id) {
    case SYNC_CONTROL:
        return syncMode;
    case PREVIEW_MASTER:
        return masterCamPreview;
    case LONG_EXPOSURE:
        return longExposure;
    case STATISTICS_MASTER:
        return channelBaseNumber + MeteredCam(ch);
    default:
        return {};
    }
}

/// Until its master starts, the other camera streams alone.
void CImageCaptureFiskePair::SyncControlSet(u32 control) {
    switch (control) {
    case SYNC_START:
        syncMode = SYNC_HARDWARE;
        if (Camera(ClockSyncMasterCam).IsCapturing()) TriggerSyncStart();
        return;
    case SYNC_STOP:
        // The mode changes first, so InStep() is already false while SyncStop() runs.
        syncMode = SYNC_OFF;
        return SyncStop(true);
    case SYNC_CAPTURE:
        if (BothCapture())
            return CAMERA_REFUSE("%s: two cameras can't run in sync mode %u", NameGet(),
                                 u32{SYNC_CAPTURE_ONLY});
        // No frames are due yet: a later CaptureNow for both cameras, or a bracket, sets the
        // count.
        framesToCapture = 0;
        syncMode = SYNC_CAPTURE_ONLY;
        return hFSMMaster.PostIfActive(Event::MASTER_SYNC_START);
    default:
        CAMERA_REFUSE("wrong value ! \n");
    }
}
