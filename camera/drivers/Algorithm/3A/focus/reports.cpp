// What the focus core says of each frame: in the filter's result, and in the host's AF section.

#include "camera/drivers/Algorithm/3A/focus/CAFAFE.h"
#include "camera/drivers/Algorithm/3A/focus/report_rows.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"

using namespace aaa::focus;

namespace {

// `unmeasured` is what the host hears as the position while a search has yet to visit its first
// one.
constexpr aaa::u16 move_request = 3, unmeasured = 0xffff;

// Settling comes before all else, and the comparison counts on the states from
// AF_TRACKING_SETTLING onwards being the last of their enumeration. A follow move that has
// finished is as good as idle, but a manual move must be back at AF_MOVE_IDLE.
eAFStatus contrast_status(const Activities& state) {
    if (state.peakTracking >= AF_TRACKING_SETTLING) return AF_STATUS_SETTLING;
    const bool idle = state.peakTracking == AF_TRACKING_IDLE && state.oneShot == AF_ONE_SHOT_IDLE &&
                      state.manual == AF_MOVE_IDLE &&
                      (state.follow == AF_MOVE_IDLE || state.follow == AF_MOVE_FINISHED);
    return idle ? AF_STATUS_IDLE : AF_STATUS_BUSY;
}

// The first match wins: a one-shot search over peak tracking, that over PDAF, and that over a
// follow move. A manual move has no activity of its own and gives AF_ACTIVITY_NONE.
eAFActivity activity_of(const Activities& state, eAFPeakTrackingType type, bool pdafContinuous) {
    if (state.oneShot != AF_ONE_SHOT_IDLE) return AF_ACTIVITY_ONE_SHOT;
    if (state.peakTracking != AF_TRACKING_IDLE)
        return type == AF_TRACKING_TYPE_CONTRAST || type == AF_TRACKING_TYPE_WITH_PDAF
                   ? AF_ACTIVITY_TRACKING
                   : AF_ACTIVITY_OTHER_TRACKING;
    if (pdafContinuous) return AF_ACTIVITY_PDAF;
    return state.follow != AF_MOVE_IDLE ? AF_ACTIVITY_FOLLOW : AF_ACTIVITY_NONE;
}

} // namespace

// `out` is input as well: its lensPosition still holds the target of the last report, which
// GetMetaDataCommon() overwrites. What is read from it must be read before that call.
void CAFAFE::GetMetaData(sAFMetaData& out, Host* host, bool adaptiveSearch, bool jitterEnable) {
    const Search::Progress& progress = search_.progress();
    // When a search has ended, the lens goes on, and the list may be another.
    const bool rests = state_.oneShot == AF_ONE_SHOT_IDLE || state_.oneShot == AF_ONE_SHOT_DONE;
    u16 measured = progress.index < 0 ? unmeasured
                   : rests            ? out.lensPosition
                                      : settings_.scanPos[progress.index];
    // An override counts only while it is below no_position; otherwise the best position of the
    // scan is the target. Both give way to the search while it is visiting positions.
    u16 target = run_.focusPosOverride < no_position ? run_.focusPosOverride : run_.bestScanPos;
    // During the probe the list doesn't matter yet, so the host hears of the very position the
    // lens is sent to.
    if (adaptiveSearch && jitterEnable && state_.oneShot == AF_ONE_SHOT_PROBING)
        measured = target = run_.probe.lensTarget;
    else if (search_.IsVisiting())
        target = settings_.scanPos[std::max(progress.nextIndex, 0)];
    GetMetaDataCommon(out, host, measured, target);

    // Must follow GetMetaDataCommon(), which sets finalMove to 0.
    out.finalMove = state_.oneShot == AF_ONE_SHOT_FINISHED;
    out.done = state_.oneShot == AF_ONE_SHOT_DONE;
    // The end of a search is reported once. This frame still says done, and its activity was
    // already settled as one-shot; the state shown below is idle again, and the next report starts
    // from there.
    if (out.done) state_.oneShot = AF_ONE_SHOT_IDLE;
    // While the first position of the list is still ahead, the host sees the search as requested
    // and not as scanning.
    const bool starts = search_.IsVisiting() && progress.nextIndex == 0;
    out.oneShotState = starts ? AF_ONE_SHOT_REQUESTED : state_.oneShot;
}

void CAFAFE::GetPeakTrackingMetaData(sAFMetaData& out, Host* host) {
    const bool running = IsPeakTrackingFocusInProcess();
    // Taken before GetMetaDataCommon() replaces lensPosition, so a tracker at rest reports where
    // the lens was last sent.
    const u16 reported = running ? tracking_.ReportedPosition() : out.lensPosition;
    GetMetaDataCommon(out, host, reported, tracking_.LensTarget());
    out.done = state_.peakTracking == AF_TRACKING_DONE;
    if (running) run_.log.NotePosition(reported);
}

void CAFAFE::GetPDAFMetaData(sAFMetaData& out, Host* host) {
    // Behind a search, say, it has yet to take a step.
    const bool drives = drives_lens(state_.pdaf);
    GetMetaDataCommon(out, host, drives ? positioning_.pdafStartPos : out.lensPosition,
                      run_.bestScanPos);
    // ClassifyPDAF() fills pdafStable from within GetMetaDataCommon(), so this line can't move
    // above that call.
    out.done = out.pdafStable;
    if (drives) run_.log.NotePosition(positioning_.pdafStartPos);
}

void CAFAFE::GetManualPositionMetaData(sAFMetaData& out, Host* host) {
    // A follow move takes precedence over a manual one, yet only the manual one can set `done`
    // below.
    const u16 reported =
        IsFollowPositionInProcess() ? positioning_.followTargetPos : positioning_.manualTargetPos;
    GetMetaDataCommon(out, host, reported, run_.bestScanPos);
    out.done = state_.manual == AF_MOVE_MADE;
}

/// The host hears of `reported`; the lens is to go to `target`.
void CAFAFE::GetMetaDataCommon(sAFMetaData& out, Host* host, u16 reported, u16 target) {
    out.request = move_request;
    out.valid = 1;
    // Has to come before the next line, which overwrites the old target.
    out.previousPosition = out.lensPosition;
    out.lensPosition = target;
    out.finalMove = 0;
    out.firstScanPosition = settings_.scanPos[0];
    out.focusTargetIndex = positioning_.manualTagReported;

    const Frame& frame = core_.frame;
    put(out.windowScores, frame.windowScores);
    // Entry i is a band-pass series, not a filter number; `band_pass` gives the filter whose
    // window scores belong to it.
    put_each(out.bandPassScores, [&](std::size_t i) { return frame.detail.windows[band_pass[i]]; });
    put(out.windowMeans, frame.light.means);
    put(out.windowWeights, settings_.windowWeight);
    put(out.roiSnapshot, words_of(run_.roiSnapshot));
    out.windowRows = frame.tallestWindow;
    out.excludedWindowIndex = frame.excludedWindowIndex;
    out.excludedWindowScore = frame.excludedWindowScore;
    out.slaveWindow = settings_.slaveWindowIDLatched;
    out.reserved = -1;

    out.oneShotState = state_.oneShot;
    // A search that is only requested, or already done, isn't busy.
    out.oneShotBusy = state_.oneShot == AF_ONE_SHOT_SCANNING ||
                      state_.oneShot == AF_ONE_SHOT_FINISHED ||
                      state_.oneShot == AF_ONE_SHOT_PROBING;
    out.roiRestartDone = search_.restarted();
    out.peakTrackingState = state_.peakTracking;
    out.peakTrackingActive = IsPeakTrackingFocusInProcess();
    out.manualState = state_.manual;
    out.manualActive = IsManualPositionInProcess();
    // Before the activity is worked out, because activity_of() needs the pdafContinuous that this
    // call sets.
    ClassifyPDAF(out);

    const eAFActivity activity = activity_of(state_, tracking_.type(), out.pdafContinuous != 0);
    // Changes only together with the activity, so it holds the last one that differed: after
    // tracking, tracking, none it says tracking. This comes before the test for a host, so the
    // record has no gaps when there is none.
    if (activity != activity_) previousActivity_ = activity_;
    out.lensMode = activity_ = activity;
    if (host == nullptr) return;
    host->reportedPosition = reported;
    ReportToHost(out, *host);
}

// Only TRACKING and LOCKED count as a result. The checks state the rules: no stable flag without a
// result, and always one when locked. While tracking, the flag may have either value.
void CAFAFE::ClassifyPDAF(sAFMetaData& out) const {
    const bool afPDAFFocusStable = state_.afPDAFFocusStable;
    const bool has_result = state_.pdaf >= PDAF::Status::TRACKING;
    PELLUM_CHECK_TEXT(ASSERT, "false", state_.pdaf <= PDAF::Status::LOCKED);
    if (!has_result) PELLUM_CHECK(ASSERT, !afPDAFFocusStable);
    if (state_.pdaf == PDAF::Status::LOCKED) PELLUM_CHECK(ASSERT, afPDAFFocusStable);

    out.pdafState = u32(state_.pdaf);
    out.pdafStable = afPDAFFocusStable;
    out.pdafContinuous = has_result && !afPDAFFocusStable && settings_.continuousFocusEnabled;
    // The contrast side decides only while PDAF has no result. With one, the status is busy just
    // as long as PDAF goes on moving the lens; with continuousFocusEnabled off, it is idle even
    // before it is stable.
    out.focusStatus = !has_result          ? contrast_status(state_)
                      : out.pdafContinuous ? AF_STATUS_BUSY
                                           : AF_STATUS_IDLE;
    out.pdafConfidence = positioning_.pdafConfidence;
    out.pdafTargetRaw = positioning_.pdafTargetRaw;
    out.pdafTargetFiltered = positioning_.pdafTargetFiltered;
    out.lensGoal = positioning_.pdafTargetPos;
}

// Repeats much of `out` and the activity, so it must run last, when GetMetaDataCommon() has filled
// both.
void CAFAFE::ReportToHost(const sAFMetaData& out, Host& host) const {
    const MatrixSettings& matrix = run_.params;
    host.scoresValid = host.metaDataValid = 1;
    host.weightedScore = core_.frame.weighted.main;
    host.bestPosition = run_.bestScanPos;
    host.earlyOutThreshold = search_.progress().main.threshold;
    host.earlyOutEnable = settings_.earlyOutParam.earlyOutEnable;
    host.coreFocusMode = run_.focusMode;
    put(host.matrixSettings,
        std::array{matrix.selectPercent, matrix.minDropsAfterPeak, matrix.dropRatio64});
    host.oneShotBusy = out.oneShotBusy;
    host.peakTrackingActive = out.peakTrackingActive;
    host.pdafContinuous = out.pdafContinuous;
    host.manualActive = out.manualActive;
    host.focusStatus = out.focusStatus;
    host.activity = activity_;
    host.previousActivity = previousActivity_;
    host.roiRestartDone = out.roiRestartDone;
    put(host.roiSnapshot, out.roiSnapshot);
    host.excludedWindowScore = out.excludedWindowScore;
    host.excludedWindowIndex = core_.frame.excludedWindowIndex;
    host.slaveWindow = out.slaveWindow;
    host.lastPosition = run_.lastFramePos;
    host.lastScore = run_.lastFrameScore.main;
}

void CAFAFE::GetScanHistoryMetaData(Host* host) const {
    if (host == nullptr) return;
    const StepLog& log = run_.log;
    // At most StepLog::scored steps have curves, though scanSteps below gives the full number of
    // steps.
    const Scan scan = logged_scan(core_, StepLog::scored);
    host->scanSteps = log.index;
    put(host->scanPositions, log.positions);
    put_windows(host->windowHistory, core_.frame,
                [&](std::size_t rank) { return scan.window(rank); });
    put(host->weightedHistory, Curve(&log.weighted[0].main, scan.positions.size(), sizeof(Scores)));

    const MatrixFocusDebug& debug = run_.selection.debug;
    put(host->windowPeakPositions, debug.windowPeakPos);
    host->finalPosition = debug.finalPosition;
    host->numWindows = debug.numWindowsOut;
    host->selectedWindow = debug.selectedWindow;
    put(host->windowIndices, debug.windowIndexOut);
    put(host->windowWeights, debug.windowWeightOut);
    put(host->windowValid, debug.windowValid);
}

// All three pointers must be valid, and `positions` needs room for up to
// AF_MAX_NUM_SEARCH_POSITIONS entries. Scores past the logged steps aren't touched, so a reader
// has to go by `count`.
void CAFAFE::ScanHistoryGet(u32* count, u16* positions, sCIspAFScoreHistory* history) const {
    const Scan scan = logged_scan(core_, AF_MAX_NUM_SEARCH_POSITIONS);
    *count = u32(scan.positions.size());
    std::ranges::copy(scan.positions, positions);
    std::size_t rank = 0;
    for (std::size_t window = 0; window < max_places; ++window) {
        auto& record = history->window[window];
        record.valid = core_.frame.windowUsed[window];
        for (std::size_t step = 0; step < scan.positions.size(); ++step)
            record.score[step] = core_.frame.windowUsed[window] ? scan.window(rank)[step] : 0;
        // Goes on only after a window in use. With windows 0 and 2 in use, window 2 reads rank 1
        // of the history.
        rank += core_.frame.windowUsed[window];
    }
}

// Not a mere getter: it works out the duration anew and stores it in the run, from where
// report_scores() passes it to the host.
void CAFAFE::GetAFScanTimes(u64* start, u64* end, u32* duration) {
    *start = run_.scanStartTime;
    *end = run_.scanEndTime;
    *duration = run_.scanDurationUs =
        core_.services.microseconds(run_.scanEndTime - run_.scanStartTime);
}
