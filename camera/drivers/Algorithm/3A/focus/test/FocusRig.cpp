/*
 * Drives a focus core against a simulated scene until its command has run its course. Finish
 * repeats Step, which shows the scene at the current lens position, runs the core for one frame
 * and puts the lens where the core sent it. Search and Track only leave their command for the
 * first step to issue, while MoveTo gives it to the core at once.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"

#include <utility>

namespace aaa::test {

FocusRig::FocusRig(focus::Modes wanted) : modes(wanted) {
    core.AllocateAFHistoryBuffers(AF_MAX_NUM_SEARCH_POSITIONS);
    core.PeakPredictionEnable(true);
}

void FocusRig::UseDebugSections() {
    contrast_debug = std::make_unique<sCIspMetaDataSharedCBAFDebug>();
    blur_debug = std::make_unique<sCIspMetaDataSharedBlurAFDebug>();
}

// The core gets this result again at each step, so changes through the returned reference take
// effect later. Another call replaces the object, and the old reference must not be used after
// that.
CPDAFResult& FocusRig::ExpectPhase(float target, float gain, s16 near) {
    phase = std::make_unique<CPDAFResult>();
    phase->status = PDAF::Status::TRACKING;
    phase->target = target;
    phase->levelFloor = near;
    std::ranges::fill(phase->outputCurve, PDAF::CurvePoint{0, gain});
    return *phase;
}

int FocusRig::Search(bool flash) {
    start_ = [=, this] { core.SingleAF(flash); };
    return Finish();
}

int FocusRig::Track() {
    start_ = [this] { core.PeakTrackingAFStart(AF_TRACKING_TYPE_CONTRAST); };
    return Finish();
}

int FocusRig::MoveTo(u16 position) {
    core.ManualPositionSet(position, position, modes.newStats);
    return Finish();
}

// A waiting command counts as busy: the core may be idle until the first step issues it, and
// Finish would stop before that.
bool FocusRig::Busy() const {
    return start_ || core.IsOneShotFocusInProcess() || core.IsPeakTrackingFocusInProcess() ||
           core.IsManualPositionInProcess() || core.IsFollowPositionInProcess();
}

int FocusRig::Finish(int most) {
    path.clear();
    steps = 0;
    // The step that reports done is still counted, later ones aren't: done at step 5 and idle
    // after step 7 gives 5.
    for (bool done = false; Busy() && most-- > 0; done = done || out.done) {
        Step();
        steps += !done;
    }
    return lens;
}

void FocusRig::Step() {
    scene.LookAt(lens);
    around([this] { RunCore(); });
    if (out.lensPosition != lens) path.push_back(out.lensPosition);
    lens = out.lensPosition;
}

void FocusRig::RunCore() {
    // Emptied before the call, so that the command is issued once.
    if (start_) std::exchange(start_, nullptr)();
    if (phase) core.UpdatePDAF(*phase);
    core.SetStats(scene.Stats());
    if (modes.blurMMode) core.SetBlurMStats(&scene.blur);
    core.ComputeWeightedAFScore(&host, scene.meta, modes.newStats, contrast_debug.get(),
                                modes.afTileMode, modes.blurMMode);
    if (core.IsManualPositionInProcess()) {
        core.ProcessManualPosition(modes.newStats);
        core.GetManualPositionMetaData(out, &host);
    } else if (core.IsFollowPositionInProcess()) {
        core.ProcessFollowPosition(modes.newStats);
        core.GetManualPositionMetaData(out, &host);
    } else if (core.IsPeakTrackingFocusInProcess()) {
        tracking.modes = modes;
        tracking.startPos = lens;
        core.ProcessPeakTrackingAF(tracking, scene.meta);
        core.GetPeakTrackingMetaData(out, &host);
    } else if (phase && !core.IsOneShotFocusInProcess()) {
        core.ProcessPDAF(*phase);
        core.GetPDAFMetaData(out, &host);
    } else {
        core.ProcessSingleAF(modes, scene.meta, probe_direction);
        core.GetMetaData(out, &host, modes.adaptiveSearch, modes.jitterEnable);
    }
    core.GetScanHistoryMetaData(&host);
    core.GetNewStatsScanHistoryMetaData(&host, contrast_debug.get(), blur_debug.get(),
                                        scene.meta.af, modes);
}

} // namespace aaa::test
