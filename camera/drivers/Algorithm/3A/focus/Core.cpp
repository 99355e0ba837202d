/*
 * Holds the steps that focus activities share: cutting the wanted modes down to what the data
 * allow, starting and closing a scan, and letting a probe's three positions vote on a direction.
 * BeginScan() clears the probe and its history, so it has to run before the rows are filled that
 * Vote() reads.
 */
#include "camera/drivers/Algorithm/3A/focus/Core.h"

#include "camera/records/focus/peak_tracking_speeds.h"

namespace aaa::focus {

Core::Core(Services& world) : services(world), speedTable(&default_peak_tracking_speeds) {}

Modes Core::Possible(Modes wanted) const {
    // Keeps an activity from waiting for blur results without end: a blurWaits of 29 still leaves
    // blur on, 30 turns it off.
    constexpr u32 longest_wait = 30;
    if (historyPositionCount == 0) return {.referenceScan = wanted.referenceScan};
    // Without the filter bank nothing scores tiles or blur, steps don't adapt, and no probe votes.
    if (!wanted.newStats)
        return {.plintorMode = wanted.plintorMode, .referenceScan = wanted.referenceScan};
    wanted.blurMMode =
        wanted.blurMMode && frame.blurOutput != nullptr && run.blurWaits < longest_wait;
    return wanted;
}

void Core::BeginScan() {
    // This clears the caller's own state too, so an activity can mark itself as running only after
    // this call.
    run.state = {};
    run.params = run.configured;
    run.scanStartTime = services.time_code();
    run.afMaxScanAngle = 0; // a scan that gives up finds none
    renew(run.log);
    renew(run.probe);
    history.scan.Clear();
    history.probe.Clear();
}

void Core::RecordEnd(const Scores& scores, bool filters, u16 position) {
    run.lastFrameScore.main = scores.main;
    // Without `filters`, the filter scores of an earlier end stay beside the new main score.
    if (filters) run.lastFrameScore.filter = scores.filter;
    run.lastFramePos = position;
}

Selector Core::SelectorOver(Positions visited, bool adaptive) {
    return {.scan = {history, visited},
            .frame = frame,
            .weights = settings.windowWeight,
            .params = run.params,
            .adaptive = adaptive,
            .flash = run.state.roiRestartEnabled,
            .selection = run.selection,
            .fallback = settings.fallback};
}

std::optional<std::size_t> Core::FollowedWindow() const {
    const s64 window = settings.slaveWindowID != -1 ? settings.slaveWindowID
                       : frame.roi                  ? frame.roi.index
                                                    : -1;
    const auto& used = frame.windowUsed;
    if (window < 0 || window >= s64(used.size()) || !used[window]) return std::nullopt;
    // Scores are stored by rank among the used windows, not by number: with 0, 2 and 5 in use,
    // window 5 gives 2.
    return std::count(used.begin(), used.begin() + window, true);
}

void Core::Vote(s16 step, bool blur, bool followedAlone) {
    const std::size_t places =
        blur ? frame.blurObjects[run.blurObjectId].tiles : frame.numValidWindows;
    // Also empty when the window to follow isn't in use; then all places vote.
    const auto only = !blur && followedAlone ? FollowedWindow() : std::nullopt;
    Probe& probe = run.probe;
    probe.votes = {};
    for (std::size_t series = 0; series < probe.votes.size(); ++series) {
        for (std::size_t place = 0; place < places; ++place) {
            const auto score = [&](std::size_t position) {
                const Detail& row = history.probe.detail[position];
                return blur ? row.blur[run.blurObjectId].tiles[series][place]
                            : double(row.windows[band_pass[series]][place]);
            };
            probe.slopes[series][place] =
                Bend::through(score(0), score(1), score(2), step, step).slope;
            if (only && place != *only) continue;
            // A white sky reads 0 wherever the lens stands, as does what the filters leave out.
            const double first = score(0), last = score(2);
            // The middle position only shapes the slope. Scores of 10, 50, 12 count in favour, as
            // does a tie other than 0, while 0, 9, 0 abstains.
            Probe::Votes& votes = probe.votes[series];
            (first == 0 && last == 0 ? votes.abstained
             : last < first          ? votes.against
                                     : votes.in_favour) += settings.jitterWinWeight[series][place];
        }
    }
}

} // namespace aaa::focus
