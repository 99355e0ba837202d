// Where the lens is to go, and from which frame on the metadata says that it is there.

#include "camera/filters/IC/core/common.h"

namespace {

// Masks the three low bits of af.status, which stay set while a requested move is unreported:
// status 13 becomes 8 once the move is told.
constexpr ic::u16 move_requests = 7;
constexpr ic::u32 slow_lens_mode = 4; // it waits a frame longer

} // namespace

void CImageCaptureAbrin::AfControl(const sAFMetaData& result) {
    TracePoint(KTRACE_EVENT_GETAFIRQ);
    if (IsReprocessing() || currSetting == nullptr) return;
    sAFMetaData& af = currSetting->af;
    const u16 target = std::min<u16>(result.lensPosition, 255);
    if (result.focusTargetIndex != af.focusTargetIndex)
        focus.targetIndex[0] = result.focusTargetIndex;
    // The second index catches up only when the result repeats the position already commanded, so
    // a new index that comes with a new position stays behind for now.
    if (af.targetPosition == target) focus.targetIndex[1] = focus.targetIndex[0];
    // Whether a flash lets focus begin is the frame's own, which may not have gone yet.
    IC_COPY_ROWS(af, result, largeMoveThreshold, flashFocusCanStart);
    IC_COPY_ROWS(af, result, flashFocusDone, byte2768);
    ic::copy_bytes(af, result, offsetof(sAFMetaData, lensMoving) + 1,
                   offsetof(sAFMetaData, updatePending));
    // Requests pile up in status, so a later result with request 0 doesn't cancel a move still
    // waiting to be reported.
    af.request = af.status |= result.request;
    flash.afDone |= result.flashFocusDone;
    if (result.request == 0) {
        // With no move on its way nothing is behind, even if the two filters have started apart.
        if (af.status == 0) af.counter = result.counter;
        return;
    }

    // The exchange stands first so that focusMoved is used up even when fastMove alone would
    // decide.
    hFSMFocus.fast = std::exchange(focus.focusMoved, false) || result.fastMove;
    // The host may have sent the lens to a height since.
    const bool isThere =
        af.targetPosition == target &&
        (hAutoFocus == nullptr || hFSMFocus.Active() || hAutoFocus->CurrentPositionGet() == target);
    // No move is started here in these cases, so the request is answered at once. Otherwise its
    // bits would stay set with no update to clear them.
    if (isThere || hFSMFocus.fast || IsStopping()) {
        af.status &= ~move_requests;
        af.counter = result.counter;
        return;
    }
    ProcessAFSensitiveUpdate({0, target, result.counter, result.finalMove != 0});
    PELLUM_MESSAGE(debugLevel_, "%s: AfControl target position = %d", NameGet(), target);
}

// The flag has to be set before the post, because the second pre-flash ignores the event while
// afDone is 0.
void CImageCaptureAbrin::SignalFlashAFDone(bool afDone) {
    flash.afDone |= afDone;
    hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_AF_UPDATED);
}

void CImageCaptureAbrin::FocusPositionUpdate(u16 position) {
    if (hAutoFocus->CurrentPositionGet() == position && FocusIsParked()) return;
    ProcessAFSensitiveUpdate({0, position, currSetting->af.counter, true});
}

// Position 0 is sent only to a parked lens, and never as a final move. Another position is also
// sent when the lens stands elsewhere. Needs hAutoFocus, as does FocusPositionUpdate.
void CImageCaptureAbrin::FocusStart() {
    const u16 position = focus.afMultiStepCtrl.startUpPosition;
    if (FocusIsParked() || (position != 0 && hAutoFocus->CurrentPositionGet() != position))
        ProcessAFSensitiveUpdate({0, position, currSetting->af.counter, position != 0});
}

// Starts the move, then uses the settling time that it returns to choose when the metadata
// follows. Without an actuator the delay stays 0 and the metadata changes at once.
void CImageCaptureAbrin::ProcessAFSensitiveUpdate(ic::sTimeSensitiveUpdate update) {
    if (IsReprocessing()) return;
    sAFMetaData& af = currSetting->af;
    update.finalMove = update.finalMove && focus.afMultiStepCtrl.softLandingEnable;
    focus.afDelayFrames = 0;
    if (hAutoFocus != nullptr)
        update.delayCount = static_cast<u16>(
            FocusDelayCount(update, StartMoveToPosition(update.position, update.finalMove)));
    af.targetPosition = update.position;
    af.updatePending = focus.afDelayFrames != 0;
    if (update.delayCount == 0) {
        focus.queued = 0; // nothing older may come after it
        return UpdateMetaData(update);
    }
    // When maxUpdates entries wait, the newest takes the last one's place. Only counts above 0 get
    // here, since UpdateAFDelayedList decrements before it compares.
    focus.queued = std::min(focus.queued, focus.maxUpdates - 1);
    focus.UpdateQueueAF[focus.queued++] = update;
}

/// Frames until the metadata tells of the move. Sets afDelayFrames, too.
ic::u32 CImageCaptureAbrin::FocusDelayCount(const ic::sTimeSensitiveUpdate& update,
                                            u32 settlingTime) {
    const sAFMetaData& af = currSetting->af;
    // The rate is in 256ths of a frame per second, so 30 fps is 7680 and gives a period of 33333
    // µs.
    const u64 period = ic::quotient(256'000'000, currentFrameRate);
    const bool slow = af.lensMode == slow_lens_mode;
    u64 frames, delay;
    if (slow && std::abs(af.previousPosition - update.position) > af.largeMoveThreshold) {
        // Rounds up to whole frames: 40000 µs at 30 fps gives a delay of 2, and afDelayFrames
        // becomes 3.
        delay = std::max<u64>(ic::quotient(settlingTime + period - 1, period), 1);
        frames = delay + 1;
    } else {
        // In 4096ths of a frame: is the lens still moving when the window's exposure begins?
        const auto share = [](u64 part, u64 whole) { return ic::quotient(part * 4096, whole); };
        // At 30 fps, 20000 µs of exposure is 2457 and a window of half the height 2048. Together
        // they pass 4096 even with no settling time.
        const bool overlaps = share(currSetting->ae.integrationTimeUs, period) +
                                  share(af.windowRows, frameInfo.height) +
                                  share(settlingTime, period) >
                              4096;
        frames = ic::quotient(settlingTime, period) +
                 (focus.afMultiStepCtrl.extraFrameMargin && overlaps) + update.finalMove;
        // A move shorter than a frame would round to none, so it counts as one. A longer move that
        // isn't final leaves delay at 0 here, while frames still holds its length.
        const bool brief = settlingTime != 0 && frames == 0;
        frames += brief;
        delay = brief || update.finalMove ? frames : 0;
        // Both counts grow by one for a slow lens, and by one more when no frame is in progress,
        // unless there is nothing to wait for.
        const u32 more = slow + (frames + slow != 0 && !clock.inProgress);
        frames += more;
        delay += more;
    }
    focus.afDelayFrames = ic::gain16(frames);
    return ic::gain16(delay);
}

// Reports a move as finished, which may be the last thing the main flash is waiting for before its
// pulse can be set up.
void CImageCaptureAbrin::UpdateMetaData(const ic::sTimeSensitiveUpdate& update) {
    sAFMetaData& af = currSetting->af;
    af.lensPosition = update.position;
    af.counter = update.counter;
    af.status &= ~move_requests;
    // A flash waits for its exposure, which may still be on its way.
    if (exposure.aeUpdateQueue.UpdateQueueSize() == 0)
        hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_3A_SETTING_APPLIED);
}

void CImageCaptureAbrin::UpdateAFDelayedList() {
    // One that is due makes those before it pointless.
    std::size_t waiting = 0;
    // Counts of 3, 1, 2 become a single entry of 1: the second is reported and drops the first,
    // and the third stays. Writing in place is sound because waiting never passes the entry being
    // read.
    for (ic::sTimeSensitiveUpdate update : std::span(focus.UpdateQueueAF).first(focus.queued)) {
        if (--update.delayCount != 0) {
            focus.UpdateQueueAF[waiting++] = update;
        } else {
            UpdateMetaData(update);
            waiting = 0;
        }
    }
    focus.queued = waiting;
    // Runs apart from the queue, so updatePending can outlast the last queued update.
    if (focus.afDelayFrames != 0) --focus.afDelayFrames;
}

void CImageCaptureAbrin::FocusDescribe(sMetaData& meta) {
    constexpr u32 fastRate = 60 * 256, firstFrames = 5;
    sAFMetaData& af = meta.af;
    af.updatePending = focus.afDelayFrames != 0;
    af.updateApplied = focus.queued != 0;
    af.lensMoving = af.updatePending;
    af.byte2768 = af.updateApplied;
    if (hAutoFocus == nullptr) return;
    const bool unknown = af.lensPosition == 0 && af.focusDistance < 0 && af.focusState == 2;
    const u16 position = hAutoFocus->CurrentPositionGet();
    // The actuator's own position stands in only while nothing is queued or moving. Otherwise the
    // metadata would run ahead of the delayed report.
    if (currentFrameRate < fastRate && focus.queued == 0 && !hFSMFocus.Active() &&
        position != CAutoFocusDevice::positionUnknown &&
        (clock.frameCount + 1 < firstFrames || unknown))
        af.lensPosition = position;
    if (CLensService::instance == nullptr || !hAutoFocus->HasSensitivity()) return;
    const eLCAbsolutePositionSystemMode mode = CLensService::instance->GetApsRunMode(channel);
    hAutoFocus->GetAFSensitivityUmPerFwDac(mode, &af.apsSensitivity);
    const int efl = hAutoFocus->HasAps() ? hAutoFocus->ApsGetEFL() : hAutoFocus->GetNominalEFL();
    float circle = 0;
    int hyperfocal = 0;
    // Fills circle and hyperfocal, which the two calls below need.
    hAutoFocus->GetHyperFocalObjectDistance(efl, &circle, &hyperfocal);
    hAutoFocus->APSGetZLogicalFocusPosFromObjectDist(hyperfocal, mode, &af.apsLogicalPosition);
    hAutoFocus->GetDefaultFocusPositionInfo(efl, circle, af.apsSensitivity,
                                            &af.defaultPositionInfo[0], &af.defaultPositionInfo[1],
                                            &af.defaultPositionInfo[2]);
}

void CImageCaptureAbrin::FocusInit() { hFSMFocus.SettingsRead(*hAutoFocus); }

void CImageCaptureAbrin::FocusDeinit() {
    // The timer stops before its semaphore is cleared, so that a late expiry doesn't signal it
    // again.
    if (focus.afMultiStepTimer != nullptr) focus.afMultiStepTimer->Stop();
    port::clear(semaArray[ic::afTimerSema]);
    hFSMFocus.Reset();
    hAutoFocus->Standby(true);
}

/// Tells whoever listens of an actuator that hasn't come up.
void CImageCaptureAbrin::FocusDriverInitCheck() {
    if (hAutoFocus != nullptr && hAutoFocus->InitFailed())
        Notify(NOTIFICATION_FOCUS_DRIVER_INIT_FAILED);
}

bool CImageCaptureAbrin::FocusIsParked() const { return hAutoFocus->ResetStatusGet() == 1; }
