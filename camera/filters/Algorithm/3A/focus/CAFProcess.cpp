// The order of a frame's steps, and those that come before any decision.

#include "camera/filters/Algorithm/3A/focus/CAFProcess.h"

#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/common/trace.h"
#include "camera/filters/Algorithm/3A/common/frame_statistics.h"

namespace af {

namespace {

/// What measures beside the statistics may fall silent in a stream.
constexpr u32 oldest_result_us = 1'000'000;

const sMetaData& metadata_of(const sCAFCameraFocusState& state) {
    const HeldBuffer& buffer = state.m_stReceivedMsg.metadata;
    PELLUM_CHECK_TEXT(PRE, "m_stReceivedMsg[CAF_INPUT_0].ref[1] != 0", bool(buffer));
    const sMetaData* const pMetaData = buffer.as<sMetaData>();
    PELLUM_CHECK(ASSERT, pMetaData != 0);
    return *pMetaData;
}

} // namespace

CAFProcess::CAFProcess(const CObject& owner, State& camera, sAFMetaData& result)
    : filter(owner), state(camera), meta(metadata_of(camera)), out(result),
      block(camera.m_stReceivedMsg.host.get()) {
    const auto& received = state.m_stReceivedMsg;
    CBuffer* const buffer = received.statistics.get();
    const bool fromHost = camera::has_host_statistics(meta, buffer, block);
    // The host sends no partner's statistics along.
    if (fromHost && received.secondary && camera::is_reprocessed(meta)) return;
    if (!fromHost && buffer != nullptr) buffer->Invalidate();
    stats = camera::statistics_of(meta, buffer, block);
    filterSet = stats.header().afFilterSet[2];
}

void CAFProcess::Run() {
    stream.seen = now;
    const bool usable = StatisticsAreUsable();
    BeginResult();
    TakeResults();
    TakeRoles();
    DetectPanning();
    ReportSwitches();
    Flash();
    TracePoint(KTRACE_EVENT_B_AF);
    state.phase.active = state.phase.requested && pdaf.status != Status::NONE;
    Bracket();
    out.continuousFocus = wishes.continuous;
    out.pdafActive = state.phase.active;
    out.suspended = stream.suspended;
    if (usable) {
        Score();
        if (switches.firmwareHint) Hint();
        Start();
        Drive();
        ReportRegions();
    }
    CompleteFlash();
    CompleteFocusNow();
    FinishResult();
    if (usable && host != nullptr) ReportToHost();
}

// --- inputs --------------------------------------------------------------------------------------

/// They may be the host's. A frame without usable ones is reported, but nothing moves.
bool CAFProcess::StatisticsAreUsable() const {
    const auto exists = [](u16 window) {
        return window < CAF_WINDOWS || window == FE_STATS_NO_WINDOW;
    };
    const aaa::StatsView::Header& head = stats.header();
    return !stats.focus_windows().empty() &&
           filterSet < std::extent_v<decltype(sAFStatsConfig::bandPassA)> &&
           exists(head.faceAFWindow) && exists(head.floatingAFWindow);
}

/// What no step writes stays as the frame has it.
void CAFProcess::BeginResult() {
    out = applied;
    out.request = out.status = 0;
    out.done = out.fastMove = 0;
    out.flashFocusCanStart = out.flashFocusHold = out.flashFocusDone = 0;
    out.focusMapRequest = !block.bytes(CISP_META_DATA_FOCUS_MAP).empty();
    out.hasContrastDebug = contrastDebug != nullptr;
    out.hasBlurDebug = blurDebug != nullptr;
    if (!stream.lensTarget)
        core.SetInitialPosition(stream.lensTarget.emplace(applied.lensPosition));
}

void CAFProcess::TakeResults() {
    const auto& received = state.m_stReceivedMsg;
    if (received.blur) {
        state.blur = *received.blur.as<sBlurMOutput>();
        stream.hasBlur = true;
        stream.blurHeardAt = now;
    } else if (!state.Searches() && MicrosecondsSince(stream.blurHeardAt) > oldest_result_us) {
        // A search under way has its own limit; it would start anew with each result that comes
        // late.
        stream.hasBlur = false;
    }
    if (const CPDAFResult* const result = received.pdaf.as<CPDAFResult>())
        TakePhase(*result);
    else
        DropOldPhase();
    // Before the target is smoothed, which begins from where the lens is.
    if (MayFocusContinuously() && !BeforeBracket() && !pdaf.marginal && state.phase.active &&
        pdaf.status == Status::TRACKING && PhaseHasMeasured() && !stream.bInFlash &&
        core.IsOneShotFocusInProcess())
        Abort();
    // What was measured while the lens moved is off by its way, and later targets would be smoothed
    // with that: the lens would leave where it has just arrived. A result that lets the smoothing
    // begin anew has measured nothing, and counts at once.
    if (LensReady() || !PhaseHasMeasured()) core.UpdatePDAF(pdaf);
    std::ranges::copy(pdaf.afeWindow, out.afeWindow);
    out.afeVerticalMode = pdaf.afeVerticalMode;
    out.pdafControlFlag = pdaf.controlFlag;

    if (wishes.video() && meta.frameRate >= 240 * 256) {
        pdaf.muteFocusHint = 0;
        pdaf.searchPosCount = 0;
    }
}

void CAFProcess::TakePhase(const CPDAFResult& result) {
    Phase& phase = state.phase;
    if (!pdaf.focusStable && result.focusStable) phase.settled = true;
    // Also amid a burst, or while the host holds the lens. The search can wait, the news can't. A
    // lock that is over may have left a result that was taken for the answer to a new request.
    const bool lost = result.status == Status::NO_DATA && pdaf.status >= Status::TRACKING &&
                      !pdaf.marginal && MaySearchForItself();
    const bool counts = meta.masterCam || meta.masterCamPreview;
    if (lost && counts && !state.request.timing) AwaitPhase(now);
    state.hinting.missed |= lost && !counts;
    phase.noContinuousFocus = result.status == Status::NO_DATA && result.muteFocusHint;
    phase.before = {pdaf.status, pdaf.muteFocusHint != 0, pdaf.marginal != 0};
    phase.heardAt = now;
    pdaf = result;
    pdaf.searchPosCount = std::clamp<s16>(pdaf.searchPosCount, 0, std::size(pdaf.searchPositions));
}

/// Its data can end in a stream: the host has switched the focus pixels off, say. What was true
/// then must not hold the lens for ever.
void CAFProcess::DropOldPhase() {
    if (pdaf.status == Status::NONE || MicrosecondsSince(state.phase.heardAt) <= oldest_result_us)
        return;
    state.phase.noContinuousFocus = false;
    state.phase.before = {};
    pdaf.status = Status::NONE;
    pdaf.muteFocusHint = pdaf.marginal = pdaf.forcedTrigger = pdaf.focusStable = 0;
    pdaf.searchPosCount = 0;
    // The picture may have blurred since, and the hint would take it for its reference.
    AwaitPhase(state.phase.heardAt);
}

/// A search starts if it finds nothing in time.
void CAFProcess::AwaitPhase(u64 since) {
    state.request.timing = true;
    state.request.timingSince = since;
}

/// Phase detection may have rested until now, and need no search. Before the lens's first move, the
/// host may just have switched it on.
void CAFProcess::FocusAfterRest() {
    State& lead = state.Lead();
    const bool heard = MicrosecondsSince(lead.phase.heardAt) <= oldest_result_us;
    if (lead.phase.requested && (heard || lead.stream.counter == 0)) {
        lead.request.timing = true;
        lead.request.timingSince = now;
    } else {
        lead.AskForSearch();
    }
}

void CAFProcess::TakeRoles() {
    const bool master = meta.masterCam != 0, previewMaster = meta.masterCamPreview != 0;
    // Frames of another camera that streams beside that one would end it too early.
    const State& flashes = *all.state[all.hold.camera];
    const State& lead = flashes.stream.wasMaster ? flashes : flashes.Paired();
    const bool counts = &state == &lead || lead.Rests();
    if (u8& left = all.hold.frames; counts && left != 0) left = Flashes() ? 1 : left - 1;
    if (std::exchange(all.hold.requested, false)) all.hold.frames = Hold::longest_wait;

    const bool changed = !stream.firstFrame &&
                         (master != stream.wasMaster || previewMaster != stream.wasPreviewMaster);
    const bool followed = !std::exchange(stream.wasMaster, master), takesLead = followed && master;
    stream.wasPreviewMaster = previewMaster;
    if (takesLead) stream.ledFrom = applied.lensPosition;
    // A lens that follows catches up with its master's, which needs no search for that.
    if (stream.firstFrame && state.Lead().stream.counter != 0) state.hinting.missed = false;
    if (!switches.firmwareHint)
        stream.firstFrame = false;
    else if (previewMaster && state.Lead().wishes.continuous &&
             std::exchange(state.hinting.missed, false))
        FocusAfterRest();
    if (!changed || !multi.enabled) return;
    // Its old master's search won't be followed by one of its own any more. Where both search for
    // themselves, it has one.
    const bool led = takesLead && (state.slave.task != Slave::none || core.HasFollowed() ||
                                   (multi.SlaveWaits() && state.Paired().Searches()));
    if (switches.firmwareHint) {
        state.hint.marks.roleChange = true;
        // Its partner passes a search on only while it is previewed.
        state.hinting.received |= std::exchange(state.hinting.toPass, false);
        if (led) FocusAfterRest();
        return;
    }
    // Another preview is nothing to a camera that follows on. Its lens would stay amid its search.
    if (!master && followed && state.Follows()) return;
    core.SetSlaveWindowID(-1);
    if (!stream.bInFlash) Abort(); // the light burns until its search has ended
}

/// What comes next goes on from where the lens is, not from the search's best so far.
void CAFProcess::Abort() {
    core.AbortFocus();
    core.StayAt(LensTarget());
    stream.oneShotFromContinuous = false;
}

void CAFProcess::DetectPanning() {
    constexpr float pixels_a_frame = 0.5f; // as tuned
    const CMotionService* const motion = CMotionService::instance;
    const CLensService* const lens = CLensService::instance;
    _sVector3d gravity;
    _sQuaternion attitude;
    float focalPixels;
    stream.panning = false;
    if (motion == nullptr || lens == nullptr || motion->GetGravityByTs(0, &gravity, false) != 0 ||
        motion->GetQuaternionByTs(0, &attitude, false) != 0 ||
        lens->GetLenPosition(&focalPixels, meta.channel, applied.lensPosition, gravity.z) != 0)
        return;
    stream.panning = GVSDetectPanningSimple(&stream.turns, &stream.attitude, &attitude, focalPixels,
                                            pixels_a_frame);
    stream.turns.index = (stream.turns.index + 1) % stream.turns.length;
    stream.attitude = attitude;
}

CSensorTuningParam* CAFProcess::Tuning() const {
    return CTuningParamService::OfSensor(meta.sensorId);
}

const sAFStatsConfig& CAFProcess::StatsConfig() const {
    CSensorTuningParam* const tuning = Tuning();
    const sAFStatsConfig* const pAfStatsConfigParams =
        tuning ? tuning->GetAfStatsConfig() : nullptr;
    PELLUM_CHECK(ASSERT, pAfStatsConfigParams != 0);
    return *pAfStatsConfigParams;
}

u32 CAFProcess::Gain() const {
    const sAEMetaData& ae = meta.ae;
    unsigned int cap = 256;
    if (CSensorTuningParam* const tuning = Tuning()) tuning->MaxGainCap(meta.configIndex, &cap);
    const u64 gain = u64{ae.gainAnalog} * ae.gainSensor * ae.gainDigi >> 16;
    return u32(std::min<u64>(gain, std::max<u32>(cap, ae.gainCap)));
}

/// The statistics and the core learn of them from the frames that carry this result.
void CAFProcess::ReportSwitches() {
    constexpr s16 longest_step = 25;
    constexpr float darkest_gain = 512; // as tuned
    const Phase& phase = state.phase;
    blurFocus = switches.blur && state.historyCount != 0 &&
                (!wishes.continuous || phase.before.marginal || pdaf.marginal ||
                 phase.before.status == Status::NO_DATA || pdaf.status < Status::TRACKING);
    // Only what is previewed is measured. The hint would take what is left for a picture that never
    // changes.
    const bool measured = blurFocus && meta.masterCamPreview && !InBracket();
    if (!measured && !state.Searches()) stream.hasBlur = false;
    referenceScan = pdaf.status == Status::NO_DATA && all.referenceScanEnable &&
                    meta.ae.luxLevel == 0 &&
                    float(Gain()) / 256 * (float(meta.ae.gainFactor32) / 256) > darkest_gain;
    const u8 reported[] = {switches.filterBank != 0,
                           switches.adaptiveTracking ? switches.adaptiveSearch : u8{0},
                           switches.adaptiveTracking != 0,
                           switches.probe,
                           switches.hintV2,
                           switches.tiles,
                           blurFocus,
                           referenceScan};
    std::ranges::copy(reported, out.newStats);
    out.plintor = switches.plintor;
    if (!switches.filterBank) return;

    const auto steps = sAFSearchSteps::of(StatsConfig(), StatisticsAreUsable() ? filterSet : 0);
    // A lens whose calibration lacks it counts as one of 1 µm; codes of 0 would take seconds.
    const float sensitivity = applied.apsSensitivity > 0 ? applied.apsSensitivity : 1;
    const auto codes = [&](u16 size) { return aaa::saturate<s16>(float(size) / sensitivity); };
    out.afStepSizeFine = codes(steps.size[0]);
    out.afStepSizeMedium = codes(steps.size[1]);
    out.afStepSizeCoarse = std::min(codes(steps.size[2]), longest_step);
}

void CAFProcess::Score() {
    core.SetStats(stats);
    // Until a result has come, the core goes by contrast.
    if (switches.blur && stream.hasBlur) core.SetBlurMStats(&state.blur);
    core.ComputeWeightedAFScore(host, meta, switches.filterBank, contrastDebug, switches.tiles,
                                switches.blur);
}

// --- flash ---------------------------------------------------------------------------------------

void CAFProcess::Flash() {
    if (!applied.flashFocusCanStart && !applied.flashFocusHold) return;
    all.flashAnswered = false;
    for (const auto& camera : all.state)
        if (camera) camera->stream.flashFocusDone = false;
    FlashStart(state);
    if (!multi.HelpsSlave()) return;
    if (multi.behavior == CAF_FOCUS_MULTICAM_MASTER_ONLY)
        multi.flashOneShot = true;
    else if (const State& partner = state.Paired(); partner.started && !partner.Rests())
        FlashStart(state.Paired());
}

void CAFProcess::FlashStart(State& camera) {
    if (camera.core.IsOneShotFocusInProcess()) camera.core.AbortFocus();
    camera.stream.bInFlash = true;
    if (!applied.flashFocusCanStart || camera.historyCount == 0) return;
    camera.ContinuousSet(false);
    camera.stream.settingsChanged = camera.stream.trigger = camera.request.timing = false;
    // This is the search that was asked for. Another behind it, without light, would lose
    // the place.
    camera.stream.oneShotAsked = camera.request.pending = false;
    camera.request.searched = true;
    camera.EndSlaveSearch();
    camera.core.SingleAF(true);
    camera.hinting.flashStarted = true;
    PELLUM_MESSAGE(filter.DbgLevelGet(), "%s: One shot AF has been kicked off.\n",
                   filter.NameGet());
}

// --- bracket -------------------------------------------------------------------------------------

/// Others may stream, or rest, beside the camera that takes it and the one in step with that.
bool CAFProcess::TakesBracket() const {
    State& taker = *all.state[all.bracket.camera];
    const bool together = all.bracket.everyCamera || meta.syncTag.chInSync != 0;
    return &state == &taker || (together && &state == &taker.Paired());
}

bool CAFProcess::LensRestsForBracket() const {
    const u32 waited = MicrosecondsSince(all.bracket.since);
    return MoveApplied() &&
           (applied.focusStatus != AF_STATUS_BUSY || waited > af::Bracket::hard_limit_us ||
            (waited > all.bracket.focusWaitUs && !applied.oneShotBusy));
}

void CAFProcess::Bracket() {
    af::Bracket& bracket = all.bracket;
    const bool takes = TakesBracket();
    // Its last frame may have no statistics. Then the next one tells of it.
    const u32 taken = meta.ae.bracketsTaken;
    const bool ends = std::exchange(stream.bracketsTaken, taken) != taken && takes &&
                      bracket.state == bracket.running;
    if (takes && bracket.state == bracket.waitingForLens && LensRestsForBracket()) {
        stream.suspended = true;
        if (!bracket.everyCamera && meta.masterCamPreview)
            all.EachStarted([](State& it) { it.stream.suspended = true; });
        if (const State& partner = state.Paired(); partner.stream.suspended || !partner.started) {
            bracket.state = bracket.running;
            bracket.since = now;
        }
    }
    if (bracket.state != bracket.running) return;
    const bool overdue = MicrosecondsSince(bracket.since) > bracket.resume_limit_us;
    if (overdue)
        PELLUM_MESSAGE(filter.DbgLevelGet(),
                       "Timed out waiting for focus resume after bracket capture\n");
    if (overdue || ends) all.EndSuspension();
}

} // namespace af
