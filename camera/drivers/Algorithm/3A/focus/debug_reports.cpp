// The host's two debug sections: nearly all that the core knows.

#include "camera/drivers/Algorithm/3A/focus/CAFAFE.h"
#include "camera/drivers/Algorithm/3A/focus/report_rows.h"
#include "camera/records/metadata.h"

#include <cstring>

namespace aaa::focus {

namespace {

using ContrastDebug = sCIspMetaDataSharedCBAFDebug;
using BlurDebug = sCIspMetaDataSharedBlurAFDebug;

// `scanSteps` tells of all logged steps, but the curves end after at most StepLog::scored of them.
// A reader must not take the step count for the length of the curves.
void report_scores(ContrastDebug& out, const Core& core) {
    const Run& run = core.run;
    const Scan scan = logged_scan(core, StepLog::scored);
    out.scanSteps = run.log.index;
    put(out.scanPositions, run.log.positions);
    put(out.weightedScores, core.frame.weighted.filter);
    put(out.lastScores, run.lastFrameScore.filter);
    for (std::size_t filter = 0; filter < AF_FILTERS; ++filter) {
        // The weighted scores of one step lie together in a Scores, so one filter's curve is found
        // by going on by sizeof(Scores) from its place in the first step.
        put(out.weightedHistory[filter],
            Curve(&run.log.weighted[0].filter[filter], scan.positions.size(), sizeof(Scores)));
        // put_windows() hands over the rank among the windows in use, which is how the history
        // counts them, and stores the curve under the window's number. Unused windows get zeros.
        put_windows(out.windowHistory[filter], core.frame,
                    [&](std::size_t rank) { return scan.window(filter, rank); });
    }
    put(out.filterSets, core.frame.stats.header().afFilterSet);

    out.roiRestartEnabled = run.state.roiRestartEnabled;
    out.scanStartTime = run.scanStartTime;
    out.scanEndTime = run.scanEndTime;
    out.scanDurationUs = run.scanDurationUs;
    out.maxScanAngle = run.afMaxScanAngle;
    // The record wants one array for each axis, while the history has one vector for each step, so
    // the samples are turned round here by hand. All AF_MAX_HILL_POS rows are copied, however many
    // steps were logged.
    for (std::size_t i = 0; i < AF_MAX_HILL_POS; ++i) {
        const _sVector3d& gravity = core.history.scan.plain[i].gravity;
        out.gravity[0][i] = gravity.x;
        out.gravity[1][i] = gravity.y;
        out.gravity[2][i] = gravity.z;
    }
}

// Gathers from three places: what the selection noted about itself, the fallback position from the
// settings, and the parameters that the run works with. All of it is copied as it stands, and
// nothing is worked out again.
void report_selection(ContrastDebug& out, const Core& core) {
    const MatrixFocusDebug& debug = core.run.selection.debug;
    out.selectorKind = debug.selectorKind;
    put(out.windowQuality, debug.windowQualityPerFilter);
    put(out.windowFilter, debug.windowFilter);
    put(out.windowList, core.run.selection.windowList);
    put(out.earlyOutFlags, debug.earlyOutFlagPerFilter);
    put(out.earlyOutDropCounts, debug.earlyOutDropCountPerFilter);
    put(out.earlyOutThresholds, debug.earlyOutThresholdPerFilter);
    out.usedDefaultPosition = core.settings.fallback.used;
    out.defaultPositionOverride = core.settings.fallback.position;

    const MatrixFocusParameters& params = core.run.params;
    out.minContrastPercent = params.minContrastPercent;
    out.jitterGateLevel = params.jitterGateLevel;
    out.lensCurveCount = params.lensCurveCount;
    put(out.lensCurve, params.lensCurve);
    put(out.lensCurveSlope, params.lensCurveSlope);
    out.qualityPercentile = params.qualityPercentile;
    out.trackingSpeedSelect = params.trackingSpeedSelect;
    out.farMediumStep = params.farMediumStep;
}

// The state of the probe comes from the search, its slopes and votes from the run, and its scores
// from the history of the probe, which is kept apart from that of the scan.
void report_probe(ContrastDebug& out, const Core& core, const Search::Jitter& jitter) {
    out.jitterStep = jitter.step;
    out.jitterLensPos = jitter.lensPos;
    out.jitterDone = jitter.done;
    // One plan is spread over separate flags. At most one of the three plans named here can hold,
    // and with another plan the flags are all false.
    out.restartFromNear = jitter.plan == Search::Plan::restartFromNear;
    out.restartFromFar = jitter.plan == Search::Plan::restartFromFar;
    out.continueFromJitter = out.keepJitterPositions =
        jitter.plan == Search::Plan::continueFromJitter;
    out.skipFirstUpdate = jitter.skipFirstUpdate;
    out.jitterStepSize = jitter.stepSize;
    out.jitterSpeedSteps = jitter.speedSteps;
    out.jitterDirection = jitter.direction;
    out.scanStartPos = jitter.scanStartPos;

    const Probe& probe = core.run.probe;
    const auto& rows = core.history.probe;
    put(out.jitterPos, probe.positions);
    put(out.jitterSlopes, probe.slopes);
    put(out.jitterWinWeights, core.settings.jitterWinWeight);
    // Joins two series that are kept apart: entry i of the positions belongs to row i of the
    // probe's scores.
    for (std::size_t i = 0; i < probe_positions; ++i) {
        out.jitterResults[i].position = probe.positions[i];
        out.jitterResults[i].score = rows.plain[i].scores.main;
    }
    for (const StepRule::Series series : {StepRule::A, StepRule::B}) {
        // The order is part of the record: the votes against come first, those in favour second.
        put(out.jitterVotes[series],
            std::array{probe.votes[series].against, probe.votes[series].in_favour});
        // Each series stands for one band-pass filter, which `band_pass` looks up. The column
        // starts at that filter's window in the first row and goes through all probe positions.
        put_windows(out.jitterScores[series], core.frame, [&](std::size_t rank) {
            return rows.detail.Column(rows.detail[0].windows[band_pass[series]][rank],
                                      probe_positions);
        });
    }
}

/// Between two frames, the previous slopes and curvatures are the current ones.
void report_steps(ContrastDebug& out, const StepRule& steps) {
    out.minStepSize = steps.minStepSize;
    out.resetStepSize = steps.resetStepSize;
    out.maxStepSize = steps.maxStepSize;
    out.stepSizeDelta = steps.stepSizeDelta;
    out.scanDirection = steps.scanDirection;
    out.stepSize = steps.stepSize;
    out.fallingSlopeCount = s16(steps.fallingSlopeCount);
    out.fallingSlopeLimit = steps.fallingSlopeLimit;
    out.stepShrinking = steps.stepShrinking;
    out.peakPassedTwice = steps.peakPassedTwice;
    put(out.blurRefs, std::array{steps.blurRefA, steps.blurRefB});

    // The trail is what the step rule remembers of its latest samples; the fields above are its
    // settings and its present decision.
    const StepRule::Trail& trail = steps.trail;
    out.stepLastB = trail.contrast[StepRule::B].back();
    out.stepPrevB = trail.stepPrevB;
    out.stepDiffB = trail.stepDiffB;
    out.stepMaxB = trail.stepMaxB;
    // Contrast and positions go out as whole arrays. put() cuts them to the room in the record, or
    // fills the rest with zeros.
    put(out.stepHist, trail.contrast);
    put(out.stepHistPos, trail.positions);
    out.stepDist1 = trail.stepDist1;
    out.stepDist0 = trail.stepDist0;
    for (const StepRule::Series series : {StepRule::A, StepRule::B}) {
        out.previousSlopes[series] = out.slopes[series] = trail.bend[series].slope;
        out.previousCurvatures[series] = out.curvatures[series] = trail.bend[series].curvature;
    }
    out.curvatureNotConcave = trail.curvatureNotConcave;
    out.peakPassed = trail.peakPassed;
}

// Called in tile mode only. It repeats the frame's tile header beside the scores, so that the
// grids can be read without the statistics they came from.
void report_tiles(ContrastDebug& out, const Core& core) {
    const StatsView::Header& head = core.frame.stats.header();
    out.afTileOutSelect = head.afTileOutSelect;
    put(out.afRoiEnable, head.afRoiEnable);
    out.denseGrid = head.denseGrid;
    out.afRoi = head.afRoi;
    // Cut at StepLog::scored like the curves in report_scores(), so that entry i means the same
    // step in both.
    const Scan scan = logged_scan(core, StepLog::scored);
    for (std::size_t grid = 0; grid < tile_grids; ++grid)
        for (std::size_t filter = 0; filter < AF_FILTERS; ++filter)
            put_each(out.tileHistory[grid][filter],
                     [&](std::size_t tile) { return scan.tile(grid, filter, tile); });
}

void report_blur_steps(BlurDebug& out, const StepRule& steps) {
    const StepRule::Trail& trail = steps.trail;
    // Fixes the order in which the record holds the measures: sharpness_L1, then the extent, then
    // the confidence. sharpness_L2 isn't among them.
    const auto three = [](const PerMeasure<double>& blur) {
        return std::array{blur[sharpness_L1], blur[blurExtent], blur[blurConf]};
    };
    put(out.blurLast, three(trail.blurLast));
    put(out.blurPrev, three(trail.blurPrev));
    out.blurMaxL1 = trail.blurMaxL1;
    out.blurDiffL1 = trail.blurDiffL1;
    out.blurStepSize = u16(steps.blurStepSize);
    out.blurCurvNotConcave = trail.blurCurvNotConcave;
    out.blurPeakPassed = trail.blurPeakPassed;
    put(out.blurHist, trail.blur);
    // Previous and current are the same value here for the reason given at report_steps().
    out.prevBlurSlopeEC = out.blurSlopeEC = trail.bend[StepRule::EC].slope;
    out.prevBlurCurvEC = out.blurCurvEC = trail.bend[StepRule::EC].curvature;
    out.blurECLineSlope = trail.blurECLineSlope;
    out.blurECLineOffset = trail.blurECLineOffset;
    out.blurECCrossPos = trail.blurECCrossPos;
    // The same two references as in report_steps(), but turned into doubles for this section.
    put(out.blurRefValues, std::array{double(steps.blurRefA), double(steps.blurRefB)});
}

void report_blur_scores(BlurDebug& out, const Core& core) {
    const MatrixFocusDebug& debug = core.run.selection.debug;
    out.blurObjectId = core.run.blurObjectId;
    // The present tile scores are those of the object in use only, whereas the histories further
    // down cover all objects.
    put(out.tileScores, core.frame.detail.blur[core.run.blurObjectId].tiles);
    put(out.earlyOut, debug.blurEarlyOut);
    put(out.dropCounts, debug.blurDropCountOut);
    // There is a single target, and it fills both places of the record.
    put(out.earlyOutTarget, std::array{debug.blurEarlyOutTarget, debug.blurEarlyOutTarget});
    // The levels are copied as raw bytes, so a change to the size of either array has to stop the
    // build here.
    static_assert(sizeof(out.levels) == sizeof(sBlurMFrame::levels));
    std::memcpy(out.levels, core.frame.blurOutput->frame.levels, sizeof(out.levels));
    out.useLvl = core.frame.blurOutput->frame.useLvl;

    const Scan scan = logged_scan(core, StepLog::scored);
    const auto& probe = core.history.probe.detail;
    for (std::size_t object = 0; object < BLURM_OBJECTS; ++object) {
        // The probe's curves are given for the two sharpness measures only, the scan's below for
        // all measures.
        for (const eAFBlurMeasure measure : {sharpness_L1, sharpness_L2})
            put_each(out.jitterScores[object][measure], [&](std::size_t tile) {
                return probe.Column(probe[0].blur[object].tiles[measure][tile], probe_positions);
            });
        // With a tile, Scan::blur() gives the curve of that tile; without one, the curve that goes
        // into the averages.
        for (std::size_t measure = 0; measure < AF_BLUR_MEASURES; ++measure) {
            put_each(out.tileHistory[object][measure],
                     [&](std::size_t tile) { return scan.blur(object, measure, tile); });
            put(out.averageHistory[object][measure], scan.blur(object, measure));
        }
    }
}

} // namespace

} // namespace aaa::focus

void CAFAFE::GetNewStatsScanHistoryMetaData(Host* host, sCIspMetaDataSharedCBAFDebug* contrast,
                                            sCIspMetaDataSharedBlurAFDebug* blur,
                                            const sAFMetaData& applied, const Modes& modes) const {
    using namespace aaa::focus;
    // Without a host, or before the core has a list of positions, both sections stay as they were.
    // The host serves only for this test, and nothing is written to it.
    if (host == nullptr || core_.historyPositionCount == 0) return;
    if (contrast != nullptr) {
        contrast->newStats = modes.newStats;
        contrast->apsSensitivity = applied.apsSensitivity;
        put(contrast->defaultPositionInfo, applied.defaultPositionInfo);
        report_scores(*contrast, core_);
        report_selection(*contrast, core_);
        report_probe(*contrast, core_, search_.progress().jitter);
        report_steps(*contrast, run_.steps);
        // Outside tile mode the tile fields aren't cleared but keep what they held.
        if (modes.afTileMode) report_tiles(*contrast, core_);
    }
    // Asks what is possible and not just what was requested. report_blur_scores() reads through
    // the frame's `blurOutput` without a test of its own, so it depends on this one.
    if (blur != nullptr && core_.Possible(modes).blurMMode) {
        report_blur_steps(*blur, run_.steps);
        report_blur_scores(*blur, core_);
    }
}
