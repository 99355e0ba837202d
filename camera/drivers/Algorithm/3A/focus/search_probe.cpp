// The direction probe: where the lens stands, and two small steps from there. Its outcome is a
// direction, and a plan for where the scan starts.

#include "camera/drivers/Algorithm/3A/focus/Search.h"

namespace aaa::focus {

namespace {

constexpr u16 middle_code = 127;
constexpr int reference_reach = 32; ///< of a reference scan, before the reference position

/// A scan that comes down from the last code takes the median of all windows: no quality reaches
/// this floor. A subject that is followed has to reach the usual one, or the others would decide.
void tune_for_far_scan(MatrixFocusParameters& params, bool follows) {
    if (!follows) params.qualityFloor = 20000;
    params.qualityPercentile = 75;
    params.selectPercent = 50;
    params.bestPosSelectMode = AF_SELECT_MEDIAN;
}

} // namespace

/// The first position is measured twice: the first frame may be older than the request.
void Search::GetScanDirection(const Optics& optics, u32 probeDirection) {
    Jitter& jitter = progress_.jitter;
    jitter.lensPos = optics.lensPosition;
    if (modes_.blurMMode) {
        core_.SetBlurMObjectIdForAf(jitter.step <= 1);
        if (jitter.step <= 1) progress_.tap = core_.frame.blurTap;
    }
    if (jitter.step == 0) return BeginProbe(optics, probeDirection);

    // Even for the first position: blur isn't measured while phase detection leads, so that the
    // last results can be of another place and scene.
    const u32 index = jitter.step - 1;
    if (modes_.blurMMode && !core_.decideBlurMDataValid(optics)) return;
    MeasureProbe(index);
    if (jitter.step == probe_positions) return DecideDirection(optics);
    run_.probe.lensTarget = run_.probe.positions[jitter.step++];
}

void Search::BeginProbe(const Optics& optics, u32 probeDirection) {
    Jitter& jitter = progress_.jitter;
    StepRule& steps = run_.steps;
    steps.InitAdaptiveStepSizeParams(optics, run_.params.tensorProfile, modes_.blurMMode,
                                     modes_.referenceScan);
    jitter.speedSteps = optics.Scaled(std::rbegin(core_.speedTable->speed)->climbStep);
    jitter.stepSize = steps.minStepSize;
    jitter.direction = hinted(probeDirection, jitter.lensPos < middle_code ? up : down);
    Probe& probe = run_.probe;
    probe.lensTarget = probe.positions[0] = jitter.lensPos;
    if (modes_.referenceScan)
        return RestartFromEnd(optics, jitter.lensPos < optics.reference ? up : down);

    const int step = jitter.direction * jitter.stepSize, end = jitter.lensPos + 2 * step;
    if (end < 0 || end >= last_code) {
        if (modes_.blurMMode) steps.blurStepSize = optics.medium;
        return RestartFromEnd(optics, end < 0 ? up : down);
    }
    probe.positions = {jitter.lensPos, u16(jitter.lensPos + step), u16(end)};
    MeasureProbe(0);
    jitter.step = 1;
}

/// Into the scan's history as well, in case the scan goes on from here.
void Search::MeasureProbe(int index) {
    const u16 position = run_.probe.positions[index];
    run_.probe.weighted[index] = core_.frame.weighted;
    run_.previous = UpdateOneShotScanData(index, !modes_.blurMMode);
    if (modes_.blurMMode) {
        core_.history.probe.StoreBlur(index, core_.frame);
        run_.steps.GetStepSizeFromBlurMSharpnessCurve(index, position, run_.previous.blur);
    } else {
        core_.history.probe.StoreContrast(index, core_.frame, FrameScores(),
                                          {.newStats = modes_.newStats});
        run_.steps.GetStepSizeFromFocusCurve(index, position, run_.previous);
    }
}

void Search::DecideDirection(const Optics& optics) {
    const Jitter& jitter = progress_.jitter;
    core_.Vote(jitter.stepSize, modes_.blurMMode, true);
    const bool falls = run_.probe.falls();
    if (!falls && !run_.probe.rises())
        return RestartFromEnd(optics, jitter.lensPos < middle_code ? up : down);

    // Without room for three steps, the scan comes from that end instead.
    const Direction better = falls ? opposite(jitter.direction) : jitter.direction;
    const int room = better == up ? last_code - jitter.lensPos : jitter.lensPos;
    if (room < 3 * run_.steps.stepSize) return RestartFromEnd(optics, opposite(better));
    InitScanAfterJitter(optics, falls ? Plan::fromLastProbe : Plan::continueFromJitter, better);
}

void Search::RestartFromEnd(const Optics& optics, Direction direction) {
    InitScanAfterJitter(optics, direction == up ? Plan::restartFromNear : Plan::restartFromFar,
                        direction);
}

void Search::InitScanAfterJitter(const Optics& optics, Plan plan, Direction direction) {
    Jitter& jitter = progress_.jitter;
    StepRule& steps = run_.steps;
    auto& scanPos = core_.settings.scanPos;
    run_.state.oneShot = AF_ONE_SHOT_SCANNING;
    jitter.step = 0;
    jitter.done = true;
    jitter.plan = plan;
    steps.scanDirection = direction;

    const bool restarts = plan == Plan::restartFromNear || plan == Plan::restartFromFar;
    const u16 far_from = run_.state.roiRestartEnabled ? 79 : 100;
    if (direction == down && (restarts ? !modes_.referenceScan : optics.lensPosition >= far_from))
        tune_for_far_scan(run_.params, core_.FollowedWindow().has_value());

    if (plan == Plan::continueFromJitter) {
        std::ranges::copy(run_.probe.positions, scanPos.begin());
        std::ranges::copy(run_.probe.positions, run_.log.positions.begin());
        std::ranges::copy(run_.probe.weighted, run_.log.weighted.begin());
        run_.log.index = probe_positions;
        progress_.nextIndex = probe_positions - 1;
        jitter.skipFirstUpdate = true;
        if (modes_.blurMMode) steps.stepSize = steps.blurStepSize;
        return;
    }
    const s16 far_step = run_.params.farMediumStep ? optics.medium : optics.coarse;
    if (!restarts) {
        scanPos[0] = run_.probe.positions.back();
        steps.stepSize = optics.lensPosition <= middle_code ? optics.fine : far_step;
    } else if (modes_.referenceScan) {
        scanPos[0] = limited_position(s64{optics.reference} - direction * reference_reach);
        steps.stepSize = StepRule::reference_step;
    } else {
        scanPos[0] = direction == up ? 0 : last_code;
        steps.stepSize = direction == up ? optics.fine : far_step;
    }
    core_.history.scan.Clear();
    run_.previous = {};
    steps.Forget();
}

} // namespace aaa::focus
