// One step of whatever moves the lens. A step needs a frame that was taken with the lens in place;
// on the others the state is only reported.

#include "camera/common/services/CLensService.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/Algorithm/3A/focus/CAFProcess.h"
#include "camera/records/channels.h"

namespace af {

namespace {

bool has_range(const sFocusSyncMeta& sync) { return sync.upperLimit > sync.lowerLimit; }

/// One of the block's three positions as a lens code.
int logical_position(const sFocusSyncMeta& sync, std::size_t which) {
    const double from = sync.lowerLimit;
    return aaa::saturate<u8>((sync.position[which] - from) * 255 / (sync.upperLimit - from) + 0.5);
}

/// Around the predicted position, as far as its bounds reach, but one to six steps each way.
PositionList slave_positions(const sFocusSyncMeta& sync) {
    constexpr int step = 16, last = aaa::focus::last_code;
    const int centre = std::clamp(logical_position(sync, 0), step, last - step);
    const auto steps = [](int way) { return std::clamp((way + step - 1) / step, 1, 6); };
    const int up = steps(logical_position(sync, 1) - centre);
    const int down = steps(centre - logical_position(sync, 2));
    PositionList list;
    for (int i = -down; i <= up; ++i) {
        const auto position = u8(std::clamp(centre + step * i, 0, last));
        if (list.count == 0 || list.table[list.count - 1] != position)
            list.table[list.count++] = position;
    }
    return list;
}

/// A place that the slave has found by itself is sharper than a prediction that agrees with it.
bool agrees(const sFocusSyncMeta& sync, u16 lens) {
    const PositionList near = slave_positions(sync);
    return lens >= near.table[0] && lens <= near.table[near.count - 1];
}

} // namespace

void CAFProcess::Drive() {
    const bool guided = MayFocusContinuously() && state.phase.active;
    stream.singleRoiType = AF_ROI_UNKNOWN;
    if (guided && core.IsPeakTrackingFocusInProcess() && pdaf.status != Status::NO_DATA &&
        PhaseHasMeasured() &&
        std::abs(s16(pdaf.focusPosGoal) - s16(pdaf.focusPos)) > state.phase.abortDistance) {
        Abort();
        stream.flashFocusDone = false;
    }
    const bool ownOrder = stream.manualRunning || (state.Searches() && !state.slave.searching);
    const bool follows = state.Follows() && !ownOrder;
    if (ownOrder || meta.masterCam) { // its place is another
        state.slave.Forget();
        state.Paired().phase.handedOver = Phase::none;
    }
    // Else the core would stay busy with the last target, and the hint silent.
    if (!state.phase.active || follows) core.ResetPdafState(Status::NONE);
    if (follows) return DriveSlave();
    // It leads now, or sees for itself. Phase detection would take a follow, even one that has
    // arrived, for a search.
    if (core.HasFollowed()) Abort();

    if (stream.manualRunning)
        DriveManual();
    else if (guided && !state.Searches())
        DrivePhase();
    else if (!core.IsOneShotFocusInProcess())
        DriveTracking();
    else
        DriveOneShot();
    // Phase detection asks for a position with each frame, if only for the one that the lens has.
    // Its slave stays with what it has found.
    if (!Leads() || !multi.slaveFollows || out.request == 0) return;
    const bool arrives =
        std::exchange(stream.ledFrom, applied.lensPosition) != applied.lensPosition;
    if (IsHandedOver(out.lensPosition)) return;
    state.phase.handedOver = Phase::none;
    // Only now does a frame say where the slave belongs.
    Slave::Task& task = state.Paired().slave.task;
    if (arrives) task = std::max(task, Slave::move);
}

/// After the core's getter. While it is `running`, a camera that follows sends all its frames. A
/// step that `moves` asks for its position, unless the host holds that.
void CAFProcess::Report(bool running, bool moves) {
    out.focusRunning = running;
    if (host != nullptr) host->focusRunning = running;
    if (moves && !all.updateSuspended) {
        ++stream.counter;
        stream.lensTarget = out.lensPosition;
    } else {
        out.request = 0;
    }
    // The host may have moved the lens without the core. What a burst moves comes back.
    if (!running && !InBracket()) core.StayAt(LensTarget());
    // What has ended hasn't led the held lens anywhere.
    if (all.updateSuspended && !state.Searches()) core.SetInitialPosition(LensTarget());
}

/// While the host holds the lens, a move waits.
void CAFProcess::DriveManual() {
    const bool running = core.IsManualPositionInProcess();
    const bool waits = all.updateSuspended && core.ManualPositionIsToCome();
    const bool steps = running && !waits && LensReady();
    if (steps) core.ProcessManualPosition(switches.filterBank);
    stream.manualRunning = running;
    core.GetManualPositionMetaData(out, host);
    Report(running, steps);
}

// --- contrast ------------------------------------------------------------------------------------

void CAFProcess::DriveTracking() {
    // When a tile's brightness leaps there is something new to focus on, and the search is quick.
    constexpr u32 large_change = 26, top_speed = 10;
    const bool steps = core.IsPeakTrackingFocusInProcess() && (MayStep() || all.updateSuspended);
    if (steps)
        core.ProcessPeakTrackingAF(
            {.modes = {.newStats = switches.filterBank != 0,
                       .adaptiveSearch = switches.adaptiveTracking != 0,
                       .afTileMode = switches.tiles != 0,
                       .blurMMode = switches.blur && stream.hasBlur},
             .slowDown = pdaf.muteFocusHint != 0,
             .gainLevel = meta.ae.luxLevel,
             .startPos = applied.lensPosition,
             .startDir = stream.direction,
             .speed = meta.ae.maxTileLumaChange >= large_change ? top_speed : stream.speed,
             .useExcludedWindow = wishes.continuous && state.phase.active,
             .returnToLast = wishes.continuous && stream.panning},
            meta);
    const bool running = core.IsPeakTrackingFocusInProcess();
    core.GetPeakTrackingMetaData(out, host);
    Report(steps || running, steps);
    if (steps && !running) HandOver();
    MarkGuided(AF_ACTIVITY_TRACKING);
}

void CAFProcess::DriveOneShot() {
    const bool steps = MayStep() || all.updateSuspended;
    if (steps) StepOneShot();
    ReportOneShot();
    Report(true, steps);
    if (!core.IsOneShotFocusInProcess()) {
        EndOneShot(false);
        HandOver();
    }
    MarkGuided(AF_ACTIVITY_ONE_SHOT);
}

void CAFProcess::StepOneShot() {
    core.ProcessSingleAF({.newStats = switches.filterBank != 0,
                          .plintorMode = switches.plintor != 0,
                          .adaptiveSearch = switches.adaptiveSearch != 0,
                          .jitterEnable = switches.probe != 0,
                          .afTileMode = switches.tiles != 0,
                          .blurMMode = switches.blur && stream.hasBlur,
                          .referenceScan = referenceScan},
                         meta, stream.settingsChanged);
}

void CAFProcess::ReportOneShot() {
    core.GetMetaData(out, host, switches.adaptiveSearch, switches.probe);
}

void CAFProcess::EndOneShot(bool settingsChanged) {
    const bool own = std::exchange(stream.oneShotFromContinuous, false) &&
                     stream.startMode == AF_CONTINUOUS_ONE_SHOT;
    if (!own && !(wishes.continuousRequested && stream.bInFlash)) return;
    state.ContinuousSet(true);
    stream.settingsChanged = settingsChanged;
}

void CAFProcess::MarkGuided(eAFActivity activity) {
    if (host != nullptr && pdaf.muteFocusHint && wishes.continuous && out.lensMode == activity)
        host->activity = AF_ACTIVITY_GUIDED_BY_PDAF;
}

/// The master has found focus: now the slave looks for its own.
void CAFProcess::HandOver() {
    if (!Leads() || !multi.HelpsSlave()) return;
    if (multi.behavior != CAF_FOCUS_MULTICAM_MASTER_ONLY) return;
    state.Paired().slave.AskForSearch(-1);
    state.phase.handedOver = out.lensPosition;
    state.Paired().core.ResetPdafState(Status::NONE);
}

// --- phase ---------------------------------------------------------------------------------------

void CAFProcess::SharePhaseRegion() {
    const auto [x, y, width, height] = pdaf.inFocusRoi.roi;
    state.phase.region = {u16(x), u16(y), u16(width), u16(height)};
    State& other = state.Paired();
    if (!Leads() || !other.started || other.phase.active) return; // that one sees for itself
    CProcWindowService::MapRawNormalizedRect(meta.msFovRatio[state.channel == WIDE_CAM_CH],
                                             &state.phase.region, &other.phase.region);
}

void CAFProcess::DrivePhase() {
    SharePhaseRegion();
    const bool steps = LensReady();
    if (steps) core.ProcessPDAF(pdaf);
    core.GetPDAFMetaData(out, host);
    Report(true, steps);
    if (!steps) {
        PELLUM_MESSAGE(filter.DbgLevelGet(), "%s: Frame skipped.", filter.NameGet());
        return;
    }
    // That may have been before the lens's last move, or when this camera led before.
    const bool settled = std::exchange(state.phase.settled, false) && pdaf.focusStable;
    const bool found = settled || (multi.flashOneShot && out.done);
    if (found && Leads()) PhaseHandOver();
}

void CAFProcess::PhaseHandOver() {
    if (multi.behavior != CAF_FOCUS_MULTICAM_MASTER_ONLY) return;
    State& other = state.Paired();
    // Or it has led until now, and its next frame is still to come.
    if (!other.PhaseLeads() || other.stream.wasMaster) {
        if (IsHandedOver(s16(pdaf.focusPosGoal))) {
            other.request.slaveSearched = true;
        } else {
            other.slave.AskForSearch(other.phase.active ? -1 : s32(pdaf.inFocusRoi.window));
            state.phase.handedOver = pdaf.focusPosGoal;
        }
    }
    other.core.ResetPdafState(Status::NONE);
    multi.flashOneShot = false;
}

bool CAFProcess::IsHandedOver(int position) const {
    const u16 before = state.phase.handedOver;
    return before != Phase::none && std::abs(before - position) <= same_focus;
}

// --- a slave -------------------------------------------------------------------------------------

bool CAFProcess::HasPositionSensor() const {
    if (!multi.positional || CLensService::instance == nullptr) return false;
    const u32 mode = CLensService::instance->GetApsRunMode(state.channel);
    return mode == LC_APS_MODE_CLOSED_LOOP || mode == LC_APS_MODE_GCOL ||
           mode == LC_APS_MODE_VELOCITY;
}

void CAFProcess::DriveSlave() {
    Slave& slave = state.slave;
    if (HasPositionSensor()) TakeFocusSync();
    stream.singleRoiType = core.GetSingleAFRoiType();
    if (stream.counter == 0) CatchUp();
    if (state.Paired().Searches()) slave.frames = 0; // there will be another place
    if (slave.frames == 0) slave.astray |= core.HasFollowed();
    // The first frame after the master's end doesn't know yet where that has been. A burst's or a
    // flash's photographs would be taken amid the search.
    const bool due = !RestsForBracket() && slave.task == Slave::search && ++slave.frames >= 2;
    const bool starts = due && !SearchesWait() && StartSlaveSearch();
    if (!starts && slave.searching && MayStep()) return DriveSlaveOneShot();
    if (!starts && !all.updateSuspended && multi.slaveFollows && DriveFollow()) return;
    ReportOneShot();
    Report(core.IsOneShotFocusInProcess(), false);
}

/// Since its stream began the lens has been where it was parked, and a master that has come to rest
/// before then asks for nothing any more.
void CAFProcess::CatchUp() {
    const State& master = state.Paired();
    Slave& slave = state.slave;
    if (master.Searches() || slave.task == Slave::search || slave.searching) return;
    if (master.phase.handedOver == Phase::none) {
        if (master.stream.counter != 0) slave.task = Slave::move;
    } else if (!HasPositionSensor() || has_range(slave.sync)) { // not yet in its first frames
        slave.AskForSearch(-1);
    }
}

void CAFProcess::TakeFocusSync() {
    sFocusSyncMeta& sync = state.slave.sync = meta.focusSync;
    for (s32& position : sync.position)
        position = std::min(std::max(position, sync.lowerLimit), sync.upperLimit);
}

/// False: the master's position means nothing to this lens.
bool CAFProcess::StartSlaveSearch() {
    Slave& slave = state.slave;
    slave.Forget();
    if (HasPositionSensor() && !has_range(slave.sync)) return false;
    if (HasPositionSensor()) {
        core.MatrixModeOverrideDefaultPosition(s16(logical_position(slave.sync, 0)));
        // A search that starts anew must not take the last one's positions for the camera's own.
        if (u16 count; slave.saved.count == 0) {
            core.GetSearchPosition(slave.saved.table.data(), &count);
            slave.saved.count = count;
        }
        const PositionList near = slave_positions(slave.sync);
        core.SetSearchPosition(near.table.data(), u16(near.count));
    }
    slave.searching = true;
    core.SetSlaveWindowID(slave.window);
    state.request.slaveSearched = stream.oneShotFromContinuous = true;
    state.request.pending = state.request.timing = false; // this is the search that was asked for
    stream.settingsChanged = false;
    core.SingleAF(false);
    return true;
}

void CAFProcess::DriveSlaveOneShot() {
    StepOneShot();
    ReportOneShot();
    Report(true, true);
    if (core.IsOneShotFocusInProcess()) return;
    EndOneShot(true);
    multi.flashOneShot = false;
    restart = state.EndSlaveSearch() && !core.MatrixModeUsedOverrideDefaultPosition();
}

bool CAFProcess::AsksToFollow() {
    Slave& slave = state.slave;
    const bool busy = slave.searching || core.IsFollowPositionInProcess();
    if (RestsForBracket() || busy || !has_range(slave.sync)) return false;
    // Between its master's search and a flash photograph there is time for one move.
    if (slave.task == Slave::search)
        return SearchesWait() && slave.frames >= 2 &&
               (std::exchange(slave.astray, false) || !agrees(slave.sync, applied.lensPosition));
    // A master that has come to rest won't ask again.
    return !Flashes() && std::exchange(slave.task, Slave::none) == Slave::move;
}

/// While the master's lens moves. False: there is nothing to follow.
bool CAFProcess::DriveFollow() {
    if (AsksToFollow())
        core.FollowPositionSet(u16(logical_position(state.slave.sync, 0)), switches.filterBank);
    if (!core.IsFollowPositionInProcess()) return false;
    const bool steps = LensReady();
    if (steps) {
        core.ProcessFollowPosition(switches.filterBank);
        ReportOneShot();
    } else {
        core.GetManualPositionMetaData(out, host);
    }
    Report(true, steps);
    return true;
}

} // namespace af
