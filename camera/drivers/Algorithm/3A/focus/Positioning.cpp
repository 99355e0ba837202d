#include "camera/drivers/Algorithm/3A/focus/Positioning.h"

#include "camera/records/focus_pixels/curve.h"

namespace aaa::focus {

void Positioning::UpdatePDAF(const CPDAFResult& result) {
    constexpr float restart = -1;
    const float weight = pdafConfidence = result.rateFactor;
    const bool probes = run_.state.peakTracking == AF_TRACKING_PROBING;
    const u16 lens = probes ? run_.probe.lensTarget : run_.bestScanPos;
    pdafTargetRaw = weight == restart ? lens : result.target;
    // Targets that haven't led the lens don't count: the smoothing begins from where it is.
    if (!drives_lens(run_.state.pdaf)) pdafTargetFiltered = lens;
    // One target that isn't a number must not spoil all that follow.
    if (weight <= 0 || pdafTargetFiltered == restart || !std::isfinite(pdafTargetFiltered))
        pdafTargetFiltered = pdafTargetRaw;
    else
        pdafTargetFiltered = (pdafTargetRaw + pdafTargetFiltered * weight) / (weight + 1);
    pdafTargetPos = s16(drives_lens(result.status)
                            ? limited_position(saturate<s32>(std::round(pdafTargetFiltered)))
                            : result.focusPos);
}

void Positioning::ProcessPDAF(const CPDAFResult& result) {
    const int from = pdafStartPos = run_.bestScanPos, way = pdafTargetPos - from;
    const float gain = PDAF::EstimateCurve(result.outputCurve, std::size(result.outputCurve),
                                           float(std::abs(way)));
    int step = saturate<s16>(gain * pdafTargetPos + (1 - gain) * from) - from;
    if (const int near = result.levelFloor; near > 0) {
        // A step that has been rounded to nothing goes toward the target, too.
        if (std::abs(way) <= near)
            step = way;
        else if (std::abs(step) < near)
            step = (step != 0 ? step : way) < 0 ? -near : near;
    }
    if (result.level > 0) step = std::clamp<int>(step, -result.level, result.level);

    const u16 position = limited_position(from + step);
    if (drives_lens(result.status)) run_.bestScanPos = position;
    // Each step can be the last: a run that starts next comes back here when it finds nothing.
    core_.RecordEnd(core_.frame.excludedAverage, true, position);
    run_.state.pdaf = result.status;
    run_.state.afPDAFFocusStable = result.focusStable != 0;
}

void Positioning::ManualPositionSet(u32 tag, u16 position, bool clearDetails) {
    run_.state = {.manual = AF_MOVE_REQUESTED};
    manualTargetPos = limited_position(position);
    manualTag = tag;
    RestartHistory(clearDetails);
}

void Positioning::FollowPositionSet(u16 position, bool clearDetails) {
    run_.state = {.manual = run_.state.manual, .follow = AF_MOVE_REQUESTED};
    followTargetPos = limited_position(position);
    RestartHistory(clearDetails);
}

void Positioning::ProcessManualPosition(bool perFilter) {
    manualTagReported = manualTag; // not before: it would be taken for reached
    Move(run_.state.manual, manualTargetPos, perFilter, AF_MOVE_IDLE);
}

void Positioning::ProcessFollowPosition(bool perFilter) {
    Move(run_.state.follow, followTargetPos, perFilter, AF_MOVE_FINISHED);
}

void Positioning::RestartHistory(bool details) {
    renew(run_.log);
    core_.history.scan.plain.Clear();
    if (details) core_.history.scan.detail.Clear();
}

/// One frame sends the lens, and the next has its scores, unless something else begins before.
void Positioning::Move(eAFMoveState& state, u16 target, bool perFilter, eAFMoveState last) {
    if (state == AF_MOVE_REQUESTED) {
        run_.bestScanPos = run_.lastFramePos = target;
        state = AF_MOVE_MADE;
    } else if (state == AF_MOVE_MADE) {
        core_.RecordEnd(core_.frame.weighted, perFilter, run_.bestScanPos);
        state = last;
    }
}

} // namespace aaa::focus
