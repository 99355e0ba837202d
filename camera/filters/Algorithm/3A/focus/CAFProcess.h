#pragma once
// One frame of one camera, from its inputs to its result. It lives on the filter's stack for that
// long; Run() shows the order of the steps.

#include "camera/filters/Algorithm/3A/focus/state.h"
#include "camera/records/host/sections_3a.h"

class CSensorTuningParam;

namespace af {

class CAFProcess {
  public:
    CAFProcess(const CObject& filter, sCAFCameraFocusState& state, sAFMetaData& result);
    void Run();

  private:
    static constexpr int same_focus = 4; ///< lens codes; no reason to search again
    using State = sCAFCameraFocusState;
    using Status = PDAF::Status;

    // --- CAFProcess.cpp: the inputs, flash and bracket ---
    void BeginResult();
    void TakeResults();
    void TakePhase(const CPDAFResult& result);
    void DropOldPhase();
    void AwaitPhase(u64 since);
    void FocusAfterRest();
    void TakeRoles();
    void Abort();
    void DetectPanning();
    void ReportSwitches();
    void Flash();
    void FlashStart(State& camera);
    void Bracket();
    bool TakesBracket() const;
    bool LensRestsForBracket() const;
    bool StatisticsAreUsable() const;
    void Score();

    // --- CAFProcessStart.cpp: the hint, and whether a search starts ---
    void Hint();
    bool AskHint();
    void EvaluateHint();
    void PutSearchOff();
    void TimeFocusNow();
    void TimeUnseenPhase();
    bool FocusNowIsOverdue() const;
    void PassToPartner();
    bool NewSearch(bool narrowToPhase);
    void setupSearchPositions(bool narrowToPhase = false);
    void ConfigureCore();
    void Start();
    bool MayStart();
    u32 TrackingDirection() const;

    // --- CAFProcessDrive.cpp: one step of whatever moves the lens ---
    void Drive();
    void DriveSlave();
    void CatchUp();
    void TakeFocusSync();
    bool StartSlaveSearch();
    void DriveSlaveOneShot();
    bool AsksToFollow();
    bool DriveFollow();
    void DriveManual();
    void DrivePhase();
    void PhaseHandOver();
    bool IsHandedOver(int position) const;
    void DriveTracking();
    void DriveOneShot();
    void StepOneShot();
    void ReportOneShot();
    void EndOneShot(bool settingsChanged);
    void HandOver();
    void Report(bool running, bool moves);
    void SharePhaseRegion();
    void MarkGuided(eAFActivity activity);
    bool HasPositionSensor() const;

    // --- CAFProcessReport.cpp ---
    void ReportRegions();
    void CompleteFlash();
    void CompleteFocusNow();
    void FinishResult();
    void ReportToHost();
    void ReportPhaseToHost();

    // --- what the frame says ---
    /// A bracket's frames, and the one before them, are no basis for a decision.
    bool InBracket() const { return meta.ae.bracketingCapture || meta.ae.pdafInhibitA; }
    bool BeforeBracket() const { return meta.ae.preBracket || meta.ae.pdafInhibitB; }
    bool Flashes() const { return meta.flash.active != 0; }
    bool RestsForBracket() const { return stream.suspended || InBracket(); }
    bool MayFocusContinuously() const { return wishes.continuous && !RestsForBracket(); }
    bool MaySearchForItself() const { return !wishes.focusNow.lock && wishes.continuous; }
    /// Whatever asks with each frame until a search starts waits for this. The partner is asked,
    /// too, and would sweep over and over.
    bool SearchCanStart() const { return state.Lead().wishes.continuous && !stream.panning; }
    /// No search starts: the host holds the lens, or a flash is near.
    bool SearchesWait() const { return Flashes() || all.hold.frames != 0 || all.updateSuspended; }
    /// What phase detection had found before it rested is no answer yet.
    bool PhaseHasMeasured() const { return pdaf.rateFactor >= 0; }
    /// The last move that was asked for has been made.
    bool MoveApplied() const {
        return (applied.request & applied.status) == 0 && applied.counter == stream.counter;
    }
    /// Where the lens rests, or will. A frame from before the last move doesn't know of that.
    u16 LensTarget() const { return MoveApplied() ? applied.targetPosition : *stream.lensTarget; }
    /// The frame was taken with the lens in place, and with the filters that are wanted.
    bool LensReady() const {
        return MoveApplied() && !applied.updatePending &&
               (applied.newStats[0] != 0) == (switches.filterBank != 0);
    }
    /// A burst has exposures and windows of its own, and its photographs want a lens at rest. A
    /// flash waits for its search.
    bool MayStep() const {
        return LensReady() && (stream.bInFlash || !(InBracket() || BeforeBracket()));
    }
    bool Leads() const { return multi.enabled && meta.masterCam; }
    /// Less than it is from some twelve minutes on, when it is long for any purpose.
    u32 MicrosecondsSince(u64 time) const {
        return services.microseconds(std::min<u64>(now - time, ~u32{}));
    }
    CSensorTuningParam* Tuning() const;
    const sAFStatsConfig& StatsConfig() const;
    /// With 8 fraction bits, and within the sensor's and the exposure's limits.
    u32 Gain() const;

    const CObject& filter;
    State& state;
    Cameras& all = state.all;
    const Switches& switches = all.switches;
    MultiCamera& multi = all.multi;
    Wishes& wishes = state.wishes;
    Stream& stream = state.stream;
    CPDAFResult& pdaf = state.pdaf;
    CAFAFE& core = state.core;
    aaa::Services& services = all.services;

    const sMetaData& meta;
    const sAFMetaData& applied = meta.af;
    sAFMetaData& out;
    const HostBlock block;
    sCIspMetaDataSharedAF* const host = block.section<sCIspMetaDataSharedAF>();
    sCIspMetaDataSharedCBAFDebug* const contrastDebug =
        block.section<sCIspMetaDataSharedCBAFDebug>();
    sCIspMetaDataSharedBlurAFDebug* const blurDebug =
        block.section<sCIspMetaDataSharedBlurAFDebug>();
    aaa::StatsView stats;
    std::size_t filterSet = 0; ///< of the statistics' configuration
    const u64 now = services.time_code();

    bool blurFocus = false, referenceScan = false;
    bool restart = false;       ///< this frame's search is the second for one cause
    bool searchStarted = false; ///< by continuous focus, in this frame
};

} // namespace af
