// From a frame's statistics to a numbered result.

#include "camera/common/services/CLensService.h"
#include "camera/common/trace.h"
#include "camera/filters/Algorithm/3A/common/flash_phase.h"
#include "camera/filters/Algorithm/3A/common/frame_statistics.h"
#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"
#include "camera/records/capture/messages.h"
#include "camera/records/host/sections.h"
#include "pellum/filters/CPipe.h"

using aaa::exposure::request_all;

namespace {

/// The sensor runs fast for a focus search, and exposure must not get in its way.
bool in_fast_focus(const sMetaData& meta) {
    return meta.binningKind == CONTEXT_SWITCH_CONFIG_HIGH_FPS_BINNED;
}

} // namespace

// --- in and out ----------------------------------------------------------------------------------

void AEChannel::TakeFrame(CBuffer* stats, CBuffer* metadata, CBuffer* hostBuffer) {
    CBufferPool* const pool = owner.buffPool_[ch];
    if (owner.outputPipe_[ch] == nullptr || pool == nullptr) return;
    const HeldBuffer output = HeldBuffer::From(pool);
    if (!output) {
        AE_MESSAGE("%s: Output buffer unavailalbe.", NameGet());
        return;
    }
    auto* const pSetting = output.as<sAEMetaDataExt>();
    const auto* const pMetaData = static_cast<const sMetaData*>(metadata->DataPointer());
    PELLUM_CHECK_TEXT(ASSERT, "pcaeRec->pSetting != 0", pSetting != nullptr);
    PELLUM_CHECK(ASSERT, pMetaData != 0);
    *pSetting = {};
    // In a burst it goes to the infrared partner's frames, too, and one of an identification's is
    // taken for safe: the dots in it would shine unmeasured.
    pSetting->irMarker = -1;

    const sMetaData& meta = *pMetaData;
    const HostBlock host(hostBuffer);
    sCAEDesc inHand = {meta,         camera::statistics_of(meta, stats, host),
                       host,         host.section<sCIspMetaDataSharedAE>(),
                       output.get(), *pSetting};
    frame = &inHand;
    // Started in the midst of a stream, the numbers go on from the frames'. Behind a projector's
    // first dots another is on its way.
    const bool isFollowed = u16(updatesSent - meta.ae.counter) == 1 &&
                            !aaa::exposure::is_metered(meta.ae.strobePattern);
    if (framesReceived++ == 0 && !isFollowed) updatesSent = meta.ae.counter;
    // A slave's frames have had its master's results. It may take over under a flash of its own.
    if (!std::exchange(masterCam, meta.masterCam != 0) && masterCam) {
        bFirstFrame = true;
        updatesSent = meta.ae.counter;
        if (lock && !LockFollow()) HeldRestore();
    }
    if (State() <= STATE_AE_PREFLASH2) ProcessFDInput(meta);
    const bool inBracket =
        meta.ae.bracketingCapture && meta.ae.bracketMode != AE_BRACKET_MODE_FLASH;
    // In another camera's bracket this one may lead before its end.
    if (inBracket && !bracketingActive && lastFrame && !lastFrame->inBracket)
        pCAE->StoreAEParams(beforeBracket);
    if (const auto event = EventOf(meta)) Post(*event);
    lastFrame = {in_fast_focus(meta), meta.tm.bLastFrame != 0, inBracket,       meta.ae.counter,
                 meta.ae.status,      meta.ae.updateFlags,     ShownBy(meta.ae)};
    frame = nullptr;
}

/// Under a flash each result has to show before the next is made.
std::optional<eAEEvent> AEChannel::EventOf(const sMetaData& meta) const {
    using enum camera::FlashPhase;
    const camera::FlashPhase phase =
        meta.masterCam ? camera::flash_phase(meta.flash.flashPhase) : off;
    if (phase != off && !(phase == main && meta.flash.flashState) && !IsCurrent()) return {};
    return camera::flash_event(phase, {EV_AE_FLASHOFF, EV_AE_PREFLASH1, EV_AE_SUSPEND1,
                                       EV_AE_PREFLASH2, EV_AE_SUSPEND2, EV_AE_MAINFLASH});
}

void AEChannel::ProcessFDInput(const sMetaData& meta) {
    const auto place = [&](const sROIWindow& face) {
        return FrameFaces::InStatistics(meta, face.rect, 0.5f);
    };
    faces.Take(meta, PROC_WINDOW_SIZE_SENSOR, place);
    pCAE->SetFaceData(faces.descr, faces.faces);
}

void AEChannel::PostResult() {
    lastLux = frame->result.luxLevel;
    lastStable = frame->result.isStable;
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, owner.deliveredMessages_++,
                                     PELLUMMSG_REF_SIZE);
    message.references.count = 1;
    message.references.buffers[0] = frame->aeOutputMetaBuffer;
    const int rc = owner.outputPipe_[ch]->Post(&message, PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, rc == 0);
}

void AEChannel::PostWords(const std::array<u32, 4>& words) {
    CPipe* const pipe = owner.outputPipe_[ch];
    if (pipe == nullptr) return;
    pellumMsg message = {};
    message.header =
        pellumMsgHeader(pellumMsgKind::data, owner.deliveredMessages_++, sizeof(words));
    std::memcpy(&message.data, words.data(), sizeof(words));
    // A host's orders bring some, too, and may come faster than they are read.
    const int rc = pipe->Post(&message, PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, rc == 0);
}

void AEChannel::HostLockedSet(bool locked) {
    if (frame->hostAE != nullptr) frame->hostAE->aeSuspended = locked;
}

// --- whether the core runs -----------------------------------------------------------------------

void AEChannel::FollowBracket() {
    // The tele camera's stills have no statistics, so the first frame behind them ends it, too.
    if (frame->meta.ae.lastBracket || IsCurrent()) bracketingActive = false;
    if (!bracketingActive || bracketingCountdown-- != 0) return;
    bracketingActive = false;
    AE_WARNING("Waited and never saw bracketingCaptureLast!");
}

bool AEChannel::RunProcess(Purpose purpose) {
    const sMetaData& meta = frame->meta;
    const u32 together = aaa::firmware_services().sync_mask();
    const bool inStep = together >> ch & 1;
    // Nobody is awaited who has come into step, or who is no longer to. A slave may also rest from
    // its start on, or have lost its master.
    const bool late = owner.autoResumeFrames_ == 0 || --owner.autoResumeFrames_ == 0;
    owner.AutoResume(meta.syncTag.chInSync > 1 ? together
                     : inStep && !late         ? ~together
                                               : ~0u,
                     true);
    const bool waits = !bFirstFrame && (bracketingActive || restorePending || lockPending);
    const bool newest = !inStep || owner.IsNewest(meta.syncTag.tag);
    const u32 every = owner.processFreq_;
    const bool due = (every != 0 ? meta.frameCount % every : meta.frameCount) == 0;

    FollowBracket();
    if (IsCurrent()) restorePending = false;
    return (!waits || IsCurrent()) && newest && due && purpose != Purpose::skip &&
           meta.format.path != STREAMING_MODE_OTF && meta.masterCam;
}

// --- the core's turn -----------------------------------------------------------------------------

void AEChannel::SetStats() {
    const aaa::StatsView& stats = frame->stats;
    pCAE->SetStats(frame->meta, stats, {stats.thumbnails(), stats.header().thumbnailTotal});
}

void AEChannel::EstimateSceneBrightness() {
    pCAE->SetCurrentEITUpdateParam(frame->meta.ae);
    SetStats();
    pCAE->EstimateCurrentBrightness();
}

bool AEChannel::Process(Purpose purpose) {
    const sMetaData& meta = frame->meta;
    HostLockedSet(lock && (purpose == Purpose::regular || purpose == Purpose::skip));
    SetStats();
    if (const auto* const host = frame->hostAE;
        host != nullptr && meta.format.path == STREAMING_MODE_REPROCESS) {
        pCAE->SetCurrentEIT(camera::load<u64>(host->prevEIT));
        pCAE->SetPreSceneBrightness(host->prevSceneBrightness);
    } else {
        pCAE->SetCurrentEITUpdateParam(meta.ae);
    }
    pCAE->SetRequestCounter(updatesSent);

    const bool runs = RunProcess(purpose);
    runs ? Run(purpose) : Skip();
    FollowLens();
    ProcessMatchingSlave();
    return runs;
}

void AEChannel::Run(Purpose purpose) {
    const sMetaData& meta = frame->meta;
    sAEMetaDataExt& result = frame->result;
    framesSkipped = 0;
    u32 frequency = mains.Measure(frame->stats, meta.ae);
    constexpr u32 replayed = 2;
    if (const auto* const input = frame->host.section<sCIspMetaDataSharedInput>();
        input != nullptr && input->origin == replayed)
        frequency = meta.ae.flickerFreq;

    TracePoint(KTRACE_EVENT_B_AE);
    PostExposureControlProcess(false);
    if (lockPending) CompleteLock();
    // An exposure by hand or a bias would spoil what a pre-flash measures.
    const bool regular = purpose == Purpose::regular, hold = regular && Holds();
    if (hold && IsDue()) {
        pCAE->EstimateCurrentBrightness();
        SendDue();
    } else {
        if (hold && !in_fast_focus(meta)) {
            // Who takes the lead gets its second exposure only some frames later.
            const bool hasMore =
                IsCurrent() && meta.ae.sifrSkipRatio != 0 && lock->held.set.sifrOn == 0;
            if (IsSetByHost() || bFirstFrame || hasMore) HoldShown();
        }
        if (bFirstFrame) pCAE->Restart();
        pCAE->Process(frequency, meta, hold, purpose == Purpose::settle);
        if (regular) biasPending = false;
        if (regular && !lock) foundWith = pCAE->GetExposureBias();
        pCAE->GetMetaData(meta, result, frame->hostAE, &meta.flash);
        if (intermediateGain && !bFirstFrame) pCAE->GetIntermediateGain(meta, result);
        PreExposureControlProcess();
        if (hold) result.updateFlags = 0;
    }
    TracePoint(KTRACE_EVENT_E_AE);

    bFirstFrame = false;
    if (std::exchange(resumeReport, false) && !lock) result.updateFlags |= request_all;
    if (purpose == Purpose::regular && in_fast_focus(meta) && result.updateFlags != 0) {
        result.updateFlags = 0;
        pCAE->Restart(); // it counts on that request
    }
    NumberResult();
}

/// In one step: what the host has asked for under a lock, or else the preview's exposure from
/// before a measurement.
void AEChannel::SendDue() {
    const sMetaData& meta = frame->meta;
    sAEMetaDataExt& result = frame->result;
    result.contextSwitchConfig = meta.binningKind;
    pCAE->SetRequestCounter(updatesSent);
    bFirstFrame = false; // whose exposure would be taken for what the host has set
    if (!lock) {
        const u64 eit = pCAE->AmbientParams().set.currentEIT;
        pCAE->GetMetaDataExpBias(meta, eit, result, frame->hostAE, true);
        return PreExposureControlProcess();
    }
    foundWith = pCAE->GetExposureBias();
    pCAE->SetEV0Ratio(lock->held.ev0Ratio); // a measurement has changed it
    if (std::exchange(biasPending, false)) {
        if (lock->asShown && foundWith == lock->bias) {
            pCAE->RestoreAEParams(lock->held);
            pCAE->GetMetaData(meta, result, frame->hostAE, &meta.flash);
            result.updateFlags |= request_all;
        } else {
            pCAE->GetMetaDataExpBias(meta, lock->eit, result, frame->hostAE, true);
            pCAE->StoreAEParams(lock->held);
            lock->byHand.reset();
            lock->asShown = false;
            // The second exposure goes first, and the next result has the time that it took.
            biasPending = result.sifrTurningOff != 0;
        }
    } else {
        lock->asShown = false;
        lock->byHand = std::exchange(manualRequest, {});
        CAEManualExposureGainSet fitted = *lock->byHand; // later streams may allow more
        pCAE->GetMetaDataExpManual(meta, result, fitted, frame->hostAE, chConfig);
        pCAE->StoreAEParams(lock->held);
    }
    PreExposureControlProcess();
}

void AEChannel::NumberResult() {
    sAEMetaDataExt& result = frame->result;
    lastRequest = result.updateFlags;
    result.counter = updatesSent + (lastRequest != 0);
    if (lastRequest != 0)
        updatesSent += result.aeMode == AE_UPDATE_SEQUENCE ? result.bracketFrameCount : 1;
}

void AEChannel::ReportOnly() {
    sAEMetaDataExt& result = frame->result;
    pCAE->GetMetaData(frame->meta, result, frame->hostAE, &frame->meta.flash);
    result.flickerFreq = mains.Detected();
    result.updateFlags = result.flashUpdate = result.bracketFrameCount = 0;
    result.aeMode = AE_UPDATE_REGULAR;
    result.contextSwitchConfig = CONTEXT_SWITCH_CONFIG_NONE;
    result.contextSwitchPending = result.contextSwitchLowLight = 0;
    result.counter = updatesSent;
}

void AEChannel::Skip() {
    if (lockPending && !(masterCam && Measures())) CompleteLock();
    PostExposureControlProcess(true);
    pCAE->EstimateCurrentBrightness();
    if (frame->meta.flash.flashState) pCAE->CalculateFlashLTMAdjustment();
    ReportOnly();
    if (!masterCam) {
        if (lock && !in_fast_focus(frame->meta)) LockFollow();
        owner.EachRecord([&](const AEChannel& other) {
            if (Matches(other) && other.masterCam && !other.stopped)
                frame->result.isStable = other.lastStable;
        });
    }
    ++framesSkipped;
    AE_MESSAGE("%s: Frame (# %d) skipped.", NameGet(), frame->meta.frameCount);
}

// --- cameras that work together ------------------------------------------------------------------

/// A lens that is focused near stands further from the sensor, and spreads its light.
void AEChannel::FollowLens() {
    constexpr float least = 0.9f, most = 1.25f; // beyond them a measurement is wrong
    chConfig.sensitivity = restingSensitivity;
    const CLensService* const lenses = CLensService::instance;
    sApsPositionSample lens;
    if (lenses == nullptr || lenses->GetLatestApsPos(ch, &lens) != 0) return;
    const float ratio = lens.focusPosition / lens.focalLength;
    if (ratio >= least && ratio <= most)
        chConfig.sensitivity *= ratio * ratio;
    else
        AE_ERROR("%s: ch %zu, Out of norm focalLengthRatio %f (efl %f, pfl %f)", NameGet(), ch,
                 double{ratio}, double{lens.focalLength}, double{lens.focusPosition});
}

bool AEChannel::Matches(const AEChannel& other) const {
    return &other != this && syncGroup != no_group && other.syncGroup == syncGroup &&
           other.configured;
}

/// Itself, if there is none.
const AEChannel& AEChannel::FindDefaultSlaveChannel() const {
    for (const auto& other : owner.records_)
        if (other && Matches(*other)) return *other;
    return *this;
}

void AEChannel::ProcessMatchingSlave() {
    sAEMetaDataExt& result = frame->result;
    result.slaveCount = 0;
    if (!frame->meta.masterCam) return;
    owner.EachRecord([&](const AEChannel& other) {
        if (Matches(other) && result.slaveCount < AE_SLAVE_MAX)
            result.slaveChannels[result.slaveCount++] = u8(other.ch);
    });
}
