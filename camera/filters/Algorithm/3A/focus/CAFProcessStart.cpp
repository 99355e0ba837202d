// Whether a search starts with this frame, and over which positions.

#include "camera/common/services/CLensService.h"
#include "camera/filters/Algorithm/3A/focus/CAFProcess.h"
#include "camera/records/channels.h"

namespace af {

namespace {

/// By how much the preview magnifies the sensor's frame.
float zoom_of(const sMetaData& meta) {
    const auto part = [](u32 thousandths, u32 size) { return u16(thousandths * size / 1000); };
    const auto length = [](float a, float b) { return std::sqrt(a * a + b * b); };
    return aaa::quotient(length(float(meta.sensorWidth), float(meta.sensorHeight)),
                         length(part(meta.controlROI.width, meta.sensorWidth),
                                part(meta.controlROI.height, meta.sensorHeight)));
}

/// At its limit it won't change either.
bool exposure_rests(const sMetaData& meta) { return meta.ae.isStable || meta.ae.gainCapped; }

} // namespace

// --- the hint ------------------------------------------------------------------------------------

void CAFProcess::Hint() {
    Hinting& hinting = state.hinting;
    const auto forgetPartner = [&] { hinting.toPass = hinting.received = false; };
    if (std::exchange(stream.firstFrame, false)) {
        setupSearchPositions();
        hinting.flashSetUp = false;
        forgetPartner();
    }
    if (Flashes() && hinting.flashStarted && !hinting.flashSetUp) {
        setupSearchPositions();
        hinting.flashSetUp = true;
        stream.trigger = false;
        forgetPartner();
        state.ResetFocusHintParams();
    }
    // A lens that has been focused since needs no search later, nor does one that follows unseen.
    State& lead = state.Lead();
    const bool ledByPhase =
        lead.wishes.continuous && lead.PhaseLeads() && lead.pdaf.rateFactor >= 0;
    if (lead.Searches() || ledByPhase || (state.Follows() && !meta.masterCamPreview))
        hinting.missed = false;
    if (InBracket() || BeforeBracket()) {
        hinting.pauseTime = now;
        hinting.pauseUs = MicrosecondsSince(state.hint.scan.end);
    }
    if (RestsForBracket() || BeforeBracket()) {
        forgetPartner();
        // A search that was nearly due is due behind the burst. One that runs sees for itself.
        if (state.Searches())
            state.ResetFocusHintParams();
        else
            state.hint.Pause();
        // A burst's frames bring no phase detection: that is no loss to make up for by a search.
        // The one that begins a stream stays due.
        if (pdaf.status == Status::NONE && stream.counter != 0) state.request.timing = false;
    }
    if (multi.enabled && (meta.masterCam == 1 || state.channel == WIDE_CAM_CH))
        all.masterExposureStable = exposure_rests(meta);
    // What it sees of a lens that the host holds would be its reference afterwards. And a search
    // that is due while none may start would be forgotten.
    if (RestsForBracket() || SearchesWait()) return;

    hinting.flashSetUp = hinting.flashStarted = false;
    hinting.refocus = AskHint();
    if (hinting.refocus) setupSearchPositions();
    // It won't ask again for what can't start now.
    hinting.missed |= hinting.refocus && !(meta.masterCamPreview && lead.wishes.continuous);
    if (!meta.masterCamPreview) {
        // Its master may have the same request, and give phase detection time for it.
        if (std::exchange(state.request.pending, false) && !lead.request.pending)
            lead.AskForSearch();
        if (meta.masterCam) TimeUnseenPhase();
        return;
    }
    EvaluateHint();
    TimeFocusNow();
    PassToPartner();
}

bool CAFProcess::AskHint() {
    const bool tele = state.channel == TELE_CAM_CH;
    // Before its first step, a search that the host has asked for hasn't measured anything.
    const bool begun = core.IsPeakTrackingFocusInProcess() || !core.CanSetOneShotSearchPositions();
    HintFrame frame = {.version = !switches.hintV2                  ? HintVersion::v1
                                  : switches.blur && stream.hasBlur ? HintVersion::v3
                                                                    : HintVersion::v2,
                       .meta = meta,
                       .stats = stats.header(),
                       .blur = state.blur,
                       .conditions = {.video = wishes.video(),
                                      .focusPixels = wishes.focusNow.focusPixelsEnable != 0,
                                      .muted = pdaf.muteFocusHint != 0,
                                      .lowLightProfile = all.lowLightProfile,
                                      .tele = tele,
                                      .paired = multi.enabled,
                                      .takesOver = tele && multi.enabled && !stream.wasMaster &&
                                                   state.hint.marks.roleChange,
                                      .frameRate = meta.frameRate,
                                      .lux = meta.ae.luxLevel,
                                      .gain = Gain(),
                                      .zoom = zoom_of(meta)},
                       .gravity = services.gravity(),
                       .rear = state.channel <= 1,
                       .searching = state.Searches(),
                       .phaseInProcess = core.IsPDAFInProcess(),
                       .measured = begun && MayStep(),
                       .lock = wishes.focusNow.lock != 0,
                       .panning = stream.panning,
                       .exposureStable =
                           exposure_rests(meta) || (multi.enabled && all.masterExposureStable),
                       .now = now,
                       .scanAngle = core.GetAfMaxScanAngle()};
    u32 duration;
    core.GetAFScanTimes(&frame.scan.start, &frame.scan.end, &duration);
    return state.hint.GetFocusHint(frame);
}

/// Phase detection that has no answer can still mute the hint, and name the positions to search.
void CAFProcess::EvaluateHint() {
    const Hinting& hinting = state.hinting;
    if ((!hinting.refocus && !hinting.delay.seen) || state.request.pending) {
        stream.trigger = false;
        if (pdaf.muteFocusHint && pdaf.searchPosCount != 0 && SearchCanStart() &&
            !wishes.focusNow.lock)
            NewSearch(true);
    } else if (pdaf.muteFocusHint) {
        PutSearchOff();
    } else if (!stream.panning) { // what was put off waits for the pan's end
        NewSearch(false);
    }
}

void CAFProcess::PutSearchOff() {
    Hinting::Delay& delay = state.hinting.delay;
    delay.requestSum = aaa::saturate<s16>(float(delay.requestSum + pdaf.searchPosCount));
    delay.seen = true;
    const bool free = !stream.panning && !wishes.focusNow.lock;
    if (++delay.frames < state.hint.tuning.mutedFrameLimit) {
        stream.trigger = false;
        if (pdaf.searchPosCount != 0 && free) NewSearch(true);
    } else if (free || (delay.requestSum == 0 && !stream.panning)) {
        NewSearch(delay.requestSum != 0);
    }
}

/// Phase detection gets some time for a focus-now, and for a scene that it has lost.
void CAFProcess::TimeFocusNow() {
    Request& request = state.request;
    const auto& before = state.phase.before;
    const bool free = MaySearchForItself();
    const bool unmuted = !pdaf.muteFocusHint && before.muteFocusHint;
    if ((unmuted || request.pending) && free && !request.timing) AwaitPhase(now);
    const bool panning = wishes.video() && stream.panning; // no search would start
    if (request.timing && free && !panning && FocusNowIsOverdue() && NewSearch(false)) {
        if (!wishes.video()) stream.panning = false;
        request.pending = false;
        restart = true;
    }
    if (request.timing && (stream.trigger || (state.PhaseLeads() && PhaseHasMeasured()) ||
                           (pdaf.muteFocusHint && !request.pending)))
        request.timing = request.pending = false;

    if (!SearchCanStart()) return;
    const bool unaided = !wishes.focusNow.focusPixelsEnable || !state.phase.active;
    const bool forced = pdaf.forcedTrigger && !pdaf.muteFocusHint && wishes.continuous;
    if (!forced && !(unaided && wishes.focusNow.lock && request.pending)) return;
    if (NewSearch(false)) restart = false; // the request is pending until it starts
}

/// The previewed camera's hint may not know its sharp picture yet when this one, which measures for
/// it, loses the scene.
void CAFProcess::TimeUnseenPhase() {
    bool& timing = state.request.timing;
    if (!timing || !MaySearchForItself()) return;
    const bool overdue = FocusNowIsOverdue();
    if (overdue) state.AskForSearch();
    if (overdue || state.Searches() || (state.PhaseLeads() && PhaseHasMeasured())) timing = false;
}

bool CAFProcess::FocusNowIsOverdue() const {
    const u32 limit = !state.request.pending ? (wishes.video() ? 2'500'000 : 1'000'000)
                      : wishes.video() && state.channel == TELE_CAM_CH ? 500'000
                                                                       : 1'500'000;
    return MicrosecondsSince(state.request.timingSince) > limit;
}

void CAFProcess::PassToPartner() {
    if (!multi.enabled) {
        state.hinting.toPass = state.hinting.received = false;
        return;
    }
    Hinting& partner = state.Paired().hinting;
    const bool together = multi.behavior == CAF_FOCUS_MULTICAM_ALL;
    partner.received = together && (partner.received || partner.toPass);
    partner.toPass = together && stream.trigger;
    // This camera may not search itself. The same reason would then sweep its partner without end.
    if (partner.toPass) state.hint.AcceptLastSearch();
    // A preview that only follows would stay blurred: its master searches for both, unless phase
    // detection leads that.
    if (State& lead = state.Lead(); stream.trigger && &lead != &state) {
        state.request.pending = false; // from now on it is the master's
        if (!lead.PhaseLeads()) lead.AskForSearch();
    }
}

/// False: one is under way, which has begun with another scene or window. What asks for the new one
/// waits for its end.
bool CAFProcess::NewSearch(bool narrowToPhase) {
    if (state.Searches()) return false;
    setupSearchPositions(narrowToPhase);
    state.ResetFocusHintParams();
    return stream.trigger = true;
}

// --- a search's settings -------------------------------------------------------------------------

void CAFProcess::setupSearchPositions(bool narrowToPhase) {
    SearchPlan& plan = state.plan;
    plan.getDefaultFocusScanRange(switches.filterBank ||
                                  state.hint.motion.orientation == Motion::looking_down);
    const bool tuned = switches.filterBank &&
                       plan.computeNewStatsAFSearchPositions(
                           sAFSearchSteps::of(StatsConfig(), filterSet), applied.apsSensitivity);
    if (!tuned) plan.computeAFSearchPositions();
    plan.whole = plan.positions;
    plan.Restrict(switches.rangeRestriction);

    const bool narrows = narrowToPhase && switches.filterBank && !plan.restricted;
    if (narrows && pdaf.searchPosCount > 0) {
        plan.positions.Narrow(pdaf.searchPositions[0],
                              pdaf.searchPositions[pdaf.searchPosCount - 1]);
    }
    state.hinting.narrowToPhase = narrowToPhase && !narrows;
    ConfigureCore();
}

void CAFProcess::ConfigureCore() {
    constexpr u32 nearest_default = 126;
    const FocusHint& hint = state.hint;
    const SearchPlan& plan = state.plan;
    const u16 lux = meta.ae.luxLevel;

    aaa::focus::MatrixSettings& matrix = state.hinting.matrix = {};
    if (switches.adaptiveSearch && lux <= 50) matrix.selectPercent = 50;
    if (switches.adaptiveSearch || switches.adaptiveTracking) matrix.minDropsAfterPeak = 1;
    matrix.minContrastPercent = aaa::saturate<u16>(std::round(21 - hint.totalGain / 6));
    // The lens sags with gravity.
    const auto [offset, down, up] = applied.defaultPositionInfo;
    const float resting =
        std::round((up - down) * 0.5f * (hint.motion.gravity.z + 1) + down + offset);
    if (resting >= 0 && resting <= nearest_default) matrix.defaultPosition = u16(resting);

    if (switches.filterBank) {
        const auto limits = sAFSearchLimits::of(StatsConfig());
        const u16 hyperfocal = u16(applied.apsLogicalPosition);
        if (switches.adaptiveSearch)
            matrix.defaultPosition = hyperfocal == 0 || hyperfocal > nearest_default
                                         ? limits.defaultPosition
                                         : hyperfocal;
        const u32 apsMode =
            CLensService::instance ? u32{CLensService::instance->GetApsRunMode(state.channel)} : 0;
        const bool sensed = apsMode != 0 && apsMode != 2 && apsMode != 4 && apsMode != 9;
        const bool target =
            hint.target.present || (multi.enabled && state.Paired().hint.target.present);
        float floor = limits.qualityFloor;
        if (wishes.video() && !switches.adaptiveTracking) floor = 100;
        if (wishes.video() && switches.adaptiveTracking && !target) {
            floor = 20000;
            matrix.selectPercent = 50;
        }
        core.TensorModeConfigSet({.qualityFloor = state.hinting.qualityFloor = floor,
                                  .roiQualityFloorEnable = target,
                                  .roiQualityFloor = 4250,
                                  .bestPosSelectMode = AF_SELECT_PERCENTILE,
                                  .roiFloorLimit = lux,
                                  .tensorProfile = wishes.video(),
                                  .jitterGateLevel = limits.jitterGateLevel,
                                  .qualityPercentile = 75,
                                  .trackingSpeedSelect = wishes.focusNow.focusPixelsEnable != 0,
                                  .farMediumStep = switches.adaptiveSearch && sensed,
                                  .blurSpreadCheckOff = meta.channel != WIDE_CAM_CH},
                                 plan.whole.span());
        state.hinting.bestPosSelectMode = AF_SELECT_PERCENTILE;
    }
    core.PeakPredictionEnable(plan.spacing.linear);
    core.SetEarlyOutParam({1, plan.IncludesEnd(), 2, u8(matrix.dropRatio64)});
    core.MatrixModeConfigSet(matrix);
    if (core.CanSetOneShotSearchPositions())
        core.SetSearchPosition(plan.positions.table.data(), u16(plan.positions.count));
    if (!switches.adaptiveSearch) return;

    std::array<float, CAF_WINDOWS> votes;
    std::ranges::transform(hint.windows, votes.begin(), &FocusHint::Window::voteWeight);
    if (std::ranges::max(votes) < 1) votes.fill(1);
    core.SetOneShotJitterWinWeights(votes.data(), votes.data(), u16(hint.windowCount));
}

// --- the start -----------------------------------------------------------------------------------

void CAFProcess::Start() {
    // What has waited here until another camera leads is that one's to do.
    if (state.Follows() && std::exchange(stream.oneShotAsked, false)) state.Paired().AskForSearch();
    // Something else can end a slave's search, too: a change of roles, or phase detection.
    if (!core.IsOneShotFocusInProcess()) state.EndSlaveSearch();
    if (state.slave.searching && state.Follows() && SearchesWait()) { // it begins anew behind that
        Abort();
        state.EndSlaveSearch();
        state.slave.AskForSearch(state.slave.window);
        state.slave.astray = true;
    }
    const bool searches = state.Searches();
    // Phase detection hands a lock over only once, and takes the search under way for the answer.
    // While the host holds the lens, a search is in vain.
    if (searches && ((state.request.pending && pdaf.forcedTrigger) ||
                     (wishes.continuousRequested && all.updateSuspended)))
        stream.oneShotAsked = true;
    if (state.PhaseLeads()) {
        // A held lens isn't led anywhere.
        if (PhaseHasMeasured() && !all.updateSuspended)
            stream.oneShotAsked = state.hinting.received = false;
    } else if (!searches && !SearchesWait() && MayStart()) {
        if (std::exchange(stream.oneShotAsked, false)) state.SearchWholeRange();
        state.request.pending = false;
        // It serves its slave, too, whose hint may have seen the same.
        if (State& partner = state.Paired(); partner.Follows()) partner.ResetFocusHintParams();
        if (switches.firmwareHint) {
            state.hinting.startTime = now;
            state.hinting.startUs = MicrosecondsSince(state.hint.triggerTime);
            state.hinting.mutedAtStart = pdaf.muteFocusHint;
        }
        searchStarted = true;
    }
    stream.trigger = false;
    if (!searchStarted) return;

    stream.direction = TrackingDirection();
    SharePhaseRegion();
    if (stream.startMode == AF_CONTINUOUS_PEAK_TRACKING)
        return core.PeakTrackingAFStart(state.phase.active ? AF_TRACKING_TYPE_WITH_PDAF
                                                           : AF_TRACKING_TYPE_CONTRAST);
    stream.settingsChanged = false;
    stream.oneShotFromContinuous = true;
    core.SingleAF(false);
}

bool CAFProcess::MayStart() {
    if (!MayFocusContinuously()) return false;
    const u32 fallback = pdaf.focusNow.secFocus;
    stream.startMode = stream.continuousMode != AF_CONTINUOUS_AUTOMATIC ? stream.continuousMode
                       : fallback == 2 || fallback == 3 ? u8{AF_CONTINUOUS_PEAK_TRACKING}
                                                        : u8{AF_CONTINUOUS_ONE_SHOT};
    Hinting& hinting = state.hinting;
    if (switches.firmwareHint && multi.enabled && std::exchange(hinting.received, false)) {
        NewSearch(false);
        hinting.flashSetUp = false;
        return true;
    }
    return !state.Follows() && !stream.panning &&
           (restart || stream.trigger || stream.oneShotAsked || pdaf.forcedTrigger);
}

/// 1: up; 2: down; 0: unknown.
u32 CAFProcess::TrackingDirection() const {
    if (pdaf.status != Status::NO_DATA) return 0;
    const int way = pdaf.searchPosCount != 0 ? pdaf.searchPositions[1] - pdaf.searchPositions[0]
                                             : s16(pdaf.focusPosGoal) - s16(pdaf.focusPos);
    return way > 0 ? 1 : way < 0 ? 2 : 0;
}

} // namespace af
