#include "camera/drivers/Algorithm/3A/focus/Search.h"

#include <utility>

namespace aaa::focus {

void Search::Request(bool flash) {
    run_.blurWaits = 0;
    tapRestartDone_ = false;
    StartSingleAF(AF_ONE_SHOT_REQUESTED, flash);
}

void Search::StartSingleAF(eAFOneShotState state, bool flash) {
    core_.BeginScan();
    core_.settings.scanPos = core_.settings.presetPos;
    run_.state.oneShot = state;
    run_.state.roiRestartEnabled = flash;
    run_.steps = {};
    run_.bestScanPos = 0;
    run_.blurObjectId = BLURM_DEFAULT;
    run_.peak = run_.previous = {};
    progress_ = {};
}

bool Search::IsVisiting() const {
    const eAFOneShotState state = run_.state.oneShot;
    return state == AF_ONE_SHOT_REQUESTED || state == AF_ONE_SHOT_PROBING ||
           state == AF_ONE_SHOT_SCANNING;
}

bool Search::Process(const Modes& modes, const Optics& optics, u32 probeDirection) {
    eAFOneShotState& state = run_.state.oneShot;
    // The filter bank has been switched, blur results have begun or stopped, or they show another
    // place: what comes doesn't continue the curve.
    const Modes before = std::exchange(modes_, modes);
    const bool newTap = !tapRestartDone_ && ShowsNewTap();
    tapRestartDone_ |= newTap;
    const bool breaksOff =
        newTap || before.newStats != modes.newStats || before.blurMMode != modes.blurMMode;
    if (breaksOff && IsVisiting())
        StartSingleAF(AF_ONE_SHOT_REQUESTED, run_.state.roiRestartEnabled);
    if (state == AF_ONE_SHOT_REQUESTED) {
        roiRestartDone_ = false;
        run_.selection.windowID = -1;
        ChooseFirstState(optics);
    } else if (state != AF_ONE_SHOT_IDLE && !roiRestartDone_ &&
               ((run_.state.roiRestartEnabled && run_.roiSnapshot != core_.frame.roi) ||
                BreaksCurve())) {
        RestartSingleAF(optics);
    }
    if (state == AF_ONE_SHOT_FINISHED) Finish();
    if (!IsVisiting()) return false;
    if (state == AF_ONE_SHOT_PROBING && modes.adaptiveSearch && modes.jitterEnable) {
        GetScanDirection(optics, probeDirection);
        if (state == AF_ONE_SHOT_PROBING) return false;
    }

    const int index = progress_.index = progress_.nextIndex;
    if (index < 0) {
        if (modes.newStats && modes.adaptiveSearch && !progress_.jitter.done)
            PlaceScanWithoutProbe(optics);
        progress_.nextIndex = 0;
        return false;
    }
    if (modes.blurMMode) {
        if (!core_.decideBlurMDataValid(optics)) return false;
        core_.SetBlurMObjectIdForAf(false);
    }

    // A scan that goes on from the probe has this position already.
    const bool probed = std::exchange(progress_.jitter.skipFirstUpdate, false);
    const Measurement measured = probed ? StoredAt(index) : UpdateOneShotScanData(index, true);
    const bool stops = Stops(TrackPeak(measured));
    if (modes.adaptiveSearch && !probed) AdaptStep(optics, measured);
    run_.previous = measured;
    if (!probed) {
        run_.log.NotePosition(Position());
        ++run_.log.index;
    }
    if (stops) {
        state = AF_ONE_SHOT_FINISHED;
        ChooseFinalPosition();
    } else {
        Advance();
    }
    return true;
}

/// In poor light, noise would decide a probe by contrast.
void Search::ChooseFirstState(const Optics& optics) {
    run_.roiSnapshot = core_.frame.roi;
    MatrixFocusParameters& params = run_.params;
    if (modes_.blurMMode ||
        (modes_.adaptiveSearch && modes_.jitterEnable && optics.lux >= params.jitterGateLevel)) {
        run_.state.oneShot = AF_ONE_SHOT_PROBING;
        progress_.jitter.scanStartPos = core_.settings.scanPos[0];
    } else {
        run_.state.oneShot = AF_ONE_SHOT_SCANNING;
        params.selectPercent = params.qualityPercentile = 75;
    }
}

void Search::RestartSingleAF(const Optics& optics) {
    roiRestartDone_ = true;
    StartSingleAF(AF_ONE_SHOT_REQUESTED, run_.state.roiRestartEnabled);
    ChooseFirstState(optics);
}

/// A face has come or gone, and its scores are others than the whole picture's. A probe by blur
/// has both, and can go on; one by contrast measures its first position again anyway.
bool Search::BreaksCurve() const {
    const bool probes = run_.state.oneShot == AF_ONE_SHOT_PROBING;
    if (!IsVisiting() || (probes && (modes_.blurMMode || progress_.jitter.step <= 1))) return false;
    if (modes_.blurMMode) return !core_.frame.blurObjects[run_.blurObjectId].enabled;
    return progress_.source != nullptr && progress_.source != &FrameScores();
}

/// Blur results show the tap that has asked for the search some frames later than the request, and
/// until then no tap or the last one. The probe's first position is measured until step 1 is over.
bool Search::ShowsNewTap() const {
    return modes_.blurMMode && IsVisiting() && progress_.tap && progress_.jitter.step != 1 &&
           core_.frame.blurTap.IsElsewhere(*progress_.tap);
}

/// The lens has arrived at the result.
void Search::Finish() {
    const Frame& frame = core_.frame;
    core_.RecordEnd(core_.settings.slaveWindowID != -1 ? frame.slaveAverage : frame.weighted,
                    modes_.newStats, run_.bestScanPos);
    run_.state.oneShot = AF_ONE_SHOT_DONE;
    run_.scanEndTime = core_.services.time_code();
}

/// It starts as the host's list does, unless that leaves no room for three steps.
void Search::PlaceScanWithoutProbe(const Optics& optics) {
    const auto& scanPos = core_.settings.scanPos;
    StepRule& steps = run_.steps;
    if (scanPos[1] != scanPos[0]) steps.scanDirection = scanPos[1] > scanPos[0] ? up : down;
    steps.InitAdaptiveStepSizeParams(optics, run_.params.tensorProfile, modes_.blurMMode,
                                     modes_.referenceScan);
    if (scanPos[0] == 0 || (steps.scanDirection == down && 3 * steps.stepSize > scanPos[0])) {
        steps.blurStepSize = optics.medium;
        RestartFromEnd(optics, up);
    }
    if (steps.scanDirection == up && scanPos[0] > last_code - 3 * steps.stepSize) {
        steps.blurStepSize = optics.medium;
        RestartFromEnd(optics, down);
    }
}

const Scores& Search::FrameScores() const {
    const Frame& frame = core_.frame;
    if (core_.settings.slaveWindowID != -1) return frame.slaveAverage;
    if (frame.hasExcludedWindow && run_.state.pdaf != PDAF::Status::NONE)
        return frame.excludedAverage;
    return frame.roi ? frame.roiAverage : frame.weighted;
}

Measurement Search::UpdateOneShotScanData(int index, bool contrast) {
    auto& scan = core_.history.scan;
    progress_.source = &FrameScores();
    scan.StoreGravity(index, core_.services);
    if (contrast) scan.StoreContrast(index, core_.frame, FrameScores(), modes_);
    if (modes_.blurMMode) scan.StoreBlur(index, core_.frame);
    return StoredAt(index);
}

Measurement Search::StoredAt(int index) const {
    const auto& scan = core_.history.scan;
    Measurement stored = {scan.plain[index].scores};
    if (modes_.blurMMode) stored.blur = scan.detail[index].blur[run_.blurObjectId].average;
    return stored;
}

/// The step rule's flags are still those of the position before.
bool Search::Stops(bool earlyOut) const {
    constexpr int fewest_positions = 6; // for curves whose steps or measures are less even
    const int count = progress_.index + 1;
    const StepRule& steps = run_.steps;
    if (!modes_.adaptiveSearch) {
        return count >= core_.settings.numScanPositions ||
               (earlyOut && !modes_.plintorMode &&
                (!modes_.blurMMode || count >= fewest_positions));
    }
    const bool passed = earlyOut || (!modes_.blurMMode && steps.trail.peakPassed);
    return (passed && count >= fewest_positions && !modes_.plintorMode) ||
           Position() == (steps.scanDirection == up ? last_code : 0) ||
           count == AF_MAX_NUM_SEARCH_POSITIONS;
}

void Search::AdaptStep(const Optics& optics, const Measurement& measured) {
    constexpr std::size_t end_of_fine_range = 4; // in the lens curve
    StepRule& steps = run_.steps;
    if (modes_.blurMMode) {
        steps.GetStepSizeFromBlurMSharpnessCurve(progress_.index, Position(), measured.blur);
        steps.stepSize = steps.blurStepSize;
    } else {
        steps.GetStepSizeFromFocusCurve(progress_.index, Position(), measured);
    }
    if (steps.scanDirection == down && !modes_.referenceScan &&
        optics.lensPosition <= run_.params.lensCurve[end_of_fine_range])
        steps.stepSize = optics.medium;
}

void Search::Advance() {
    progress_.nextIndex = progress_.index + 1;
    if (!modes_.adaptiveSearch) return;
    core_.settings.scanPos[progress_.nextIndex] =
        limited_position(Position() + run_.steps.stepSize * run_.steps.scanDirection);
}

} // namespace aaa::focus
