// When a scan has seen enough, and which selector makes its result.

#include "camera/drivers/Algorithm/3A/focus/Search.h"

namespace aaa::focus {

// The position being measured counts too: at index 4 the selector sees five positions. It is never
// given an empty list, which OrDefault relies on.
Selector Search::SelectorSoFar() {
    return core_.SelectorOver(Positions(core_.settings.scanPos).first(progress_.index + 1),
                              modes_.adaptiveSearch);
}

/// Keeps the best position so far. Answers whether the scan may end early.
bool Search::TrackPeak(const Measurement& measured) {
    const bool blurPassed = modes_.blurMMode && run_.steps.trail.blurPeakPassed;
    // In matrix mode the current position is only a placeholder. ChooseFinalPosition replaces it,
    // unless the scan still stands at index 0.
    if (core_.InMatrixMode()) {
        run_.bestScanPos = Position();
        return matrixEarlyOut() || blurPassed;
    }
    const EarlyOutParam& param = core_.settings.earlyOutParam;
    const int index = progress_.index;
    Measurement& peak = run_.peak;
    if (modes_.blurMMode) {
        // Rises comes before the test for L1 so that it runs for L2 too; the other way round, &&
        // would skip it. Only L1 moves the best position.
        for (const eAFBlurMeasure measure : {sharpness_L1, sharpness_L2})
            if (progress_.sharpness[measure].Rises(measured.blur[measure], peak.blur[measure],
                                                   index, param) &&
                measure == sharpness_L1)
                run_.bestScanPos = Position();
    } else {
        if (progress_.main.Rises(measured.main, peak.main, index, param))
            run_.bestScanPos = Position();
        // The answers are dropped: the calls keep each filter's watch and peak up to date for
        // peakPredictTensorEarlyOut.
        for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
            progress_.filters[filter].Rises(measured.filter[filter], peak.filter[filter], index,
                                            param);
    }
    // A best position of 0 counts as none yet, so falling scores can't end the scan then. The blur
    // trail still can.
    if (param.earlyOutEnable == 0 || run_.bestScanPos == 0) return blurPassed;
    if (modes_.blurMMode) return peakPredictTensorBlurMEarlyOut(measured) || blurPassed;
    if (modes_.newStats) return peakPredictTensorEarlyOut(measured);
    return progress_.main.HasFallen(measured.main, run_.previous.main, param);
}

bool Search::matrixEarlyOut() {
    const Selector selector = SelectorSoFar();
    if (!modes_.newStats) return selector.matrixFocusEarlyOut();
    return modes_.blurMMode ? selector.tensorBlurMSharpnessEarlyOut(run_.blurObjectId)
                            : selector.tensorFocusEarlyOut();
}

/// Only the band-pass filters can end a scan; the others are watched for the host.
bool Search::peakPredictTensorEarlyOut(const Measurement& measured) {
    MatrixFocusDebug& debug = run_.selection.debug;
    PerFilter<bool> fallen;
    for (std::size_t filter = 0; filter < AF_FILTERS; ++filter) {
        PeakWatch<u64>& watch = progress_.filters[filter];
        fallen[filter] = watch.HasFallen(measured.filter[filter], run_.previous.filter[filter],
                                         core_.settings.earlyOutParam);
        // A flag that was set stays while its watch still counts drops. With one drop and nothing
        // fallen, the earlier value is left alone; at 0 drops it is cleared.
        if (fallen[filter] || watch.drops == 0)
            debug.earlyOutFlagPerFilter[filter] = fallen[filter];
        debug.earlyOutDropCountPerFilter[filter] = watch.drops;
        debug.earlyOutThresholdPerFilter[filter] = watch.threshold;
    }
    return fallen[bayerY_15x3_bpf_f0] || (modes_.adaptiveSearch && fallen[bayerY_15x3_bpf_f1]);
}

bool Search::peakPredictTensorBlurMEarlyOut(const Measurement& measured) {
    bool fallen = false;
    // Unlike ||, |= asks L2 even after L1 has fallen, so both watches see the same steps. Either
    // one ends the scan.
    for (const eAFBlurMeasure measure : {sharpness_L1, sharpness_L2})
        fallen |= progress_.sharpness[measure].HasFallen(
            measured.blur[measure], run_.previous.blur[measure], core_.settings.earlyOutParam);
    return fallen;
}

// Outside matrix mode, the position that TrackPeak kept stands, unless the run is set to
// matrix_mode or peak prediction is on; then it is worked out anew from the whole curve. The
// gravity angle is noted in all cases.
void Search::ChooseFinalPosition() {
    const Selector selector = SelectorSoFar();
    const Scan& scan = selector.scan;
    run_.afMaxScanAngle = GetMaxGravityAngle(scan.gravity());
    u16& best = run_.bestScanPos;
    if (core_.InMatrixMode()) {
        if (progress_.index != 0) best = MatrixPosition(selector);
    } else if (run_.focusMode == Run::matrix_mode || run_.peakPredictionEnabled) {
        if (!modes_.newStats)
            best = PeakPredict(scan.main(), scan.positions);
        else
            best = OrDefault(selector,
                             modes_.blurMMode ? BlurPosition(selector) : FacePosition(selector));
    }
}

u16 Search::MatrixPosition(const Selector& selector) {
    if (!modes_.newStats) return selector.matrixFocusLensPosition();
    const u16 position = OrDefault(
        selector, modes_.blurMMode ? selector.tensorFocusLensPositionBlurM(run_.blurObjectId)
                                   : selector.tensorFocusLensPosition());
    if (!modes_.plintorMode) return position;
    const u16 byEdges = selector.plintorFocusLensPosition();
    return is_found(byEdges) ? byEdges : position;
}

/// The face's tiles or the one window that is followed; failing that, all of the frame. A scan ends
/// soon behind a face's peak, so that its curve hardly falls as far there as a good quality asks.
u16 Search::FacePosition(const Selector& selector) {
    constexpr u16 clear_change = 10; ///< percent; in poor light, a blank face changes by less
    const bool clear = core_.FollowedWindow() && selector.SeesChange(clear_change);
    // A clear change or the median rule lifts the fallback mark from a position that was found, if
    // the face grid had tiles. That has to happen before IsBacked judges the position; if it is
    // refused, grid 0 is searched.
    if (modes_.afTileMode && core_.frame.FaceHasTiles()) {
        const u16 position = selector.tensorFocusLensPositionAFTiles(face_grid);
        const bool decides = clear || run_.params.bestPosSelectMode == AF_SELECT_MEDIAN;
        if (is_found(position) && decides && core_.frame.grids[face_grid].tiles != 0)
            selector.fallback.used = false;
        return selector.IsBacked(position) ? position : selector.tensorFocusLensPositionAFTiles(0);
    }
    const u16 position = selector.tensorSingleWinFocusLensPos();
    if (is_found(position) && clear) selector.fallback.used = false;
    return selector.IsBacked(position) ? position : selector.tensorFocusLensPosition();
}

// The limits are set before the selector is asked, and override those of a far scan: the floor of
// 20000 becomes 250, the median a percentile. They stay in run_.params. A followed object's
// position is then steadied against the default object's.
u16 Search::BlurPosition(const Selector& selector) {
    MatrixFocusParameters& params = run_.params;
    params.qualityFloor = 250;
    params.qualityPercentile = 75;
    params.selectPercent = 50;
    params.bestPosSelectMode = AF_SELECT_PERCENTILE;
    const u16 followed = selector.tensorFocusLensPositionBlurM(run_.blurObjectId);
    if (run_.blurObjectId == BLURM_DEFAULT) return followed;
    return steadied(followed, selector.tensorFocusLensPositionBlurM(BLURM_DEFAULT));
}

/// A list of the host's may have its peak at 0, or a narrow one with scores of 0 beside it. No
/// selector finds these, but the highest score tells.
u16 Search::OrDefault(const Selector& selector, u16 position) {
    if (is_found(position)) return position;
    if (!modes_.adaptiveSearch) {
        const Curve scores = selector.scan.main();
        std::size_t lowest = 0, highest = 0;
        // Strict comparisons keep the first of equal scores: for 0, 9, 9, 0 the second position is
        // taken. A flat curve shows no peak and goes on to the default position, as an adaptive
        // search does at once.
        for (std::size_t i = 1; i < scores.size(); ++i) {
            if (scores[i] < scores[lowest]) lowest = i;
            if (scores[i] > scores[highest]) highest = i;
        }
        if (scores[lowest] != scores[highest]) return selector.scan.positions[highest];
    }
    return selector.DefaultPosition();
}

} // namespace aaa::focus
