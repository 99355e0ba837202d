#pragma once
// The autofocus core of one camera. Not thread-safe: only its filter's task calls it.
//
// For each frame the filter calls SetStats(), with blur results SetBlurMStats(), then
// ComputeWeightedAFScore(), one step of the activity that is in process, that activity's getter,
// and last the two getters of the scan's history. The getter's `lensPosition` is where the lens is
// to go. A step takes its frame for one that was exposed with the lens in place.
//
// Null stands for a section that the host's block doesn't have.

#include "camera/drivers/Algorithm/3A/focus/Positioning.h"
#include "camera/drivers/Algorithm/3A/focus/Search.h"
#include "camera/drivers/Algorithm/3A/focus/Tracking.h"
#include "pellum/objects/CObject.h"

struct sAFMetaData;

class CAFAFE : public CObject {
  public:
    using u8 = aaa::u8;
    using u16 = aaa::u16;
    using u32 = aaa::u32;
    using u64 = aaa::u64;
    using s16 = aaa::s16;
    using s32 = aaa::s32;
    using Modes = aaa::focus::Modes;
    using Host = sCIspMetaDataSharedAF;

    CAFAFE(const char* name, CObject* parent, aaa::Services& services);
    int Info() const override;
    using CObject::Info;

    /// All but the speed table and the history's memory go back to their defaults.
    void Reset();
    /// The same, but search positions, weights, early-out, continuous focus and slave window stay.
    void Initialize();
    /// With a count other than 0, the modes become possible. Memory that exists is kept.
    void AllocateAFHistoryBuffers(u32 count);

    // --- settings; those that answer false have refused, and changed nothing ---
    void SetWindowWeight(const aaa::focus::Weights& weights) { settings_.windowWeight = weights; }
    const aaa::focus::Weights& GetWindowWeight() const { return settings_.windowWeight; }
    /// The votes of up to 16 windows in a probe, for the two band-pass filters.
    bool SetOneShotJitterWinWeights(const float* a, const float* b, u16 count);
    /// 1 to 256 lens codes.
    bool SetSearchPosition(const u8* positions, u16 count);
    void GetSearchPosition(u8* positions, u16* count) const;
    bool CanSetOneShotSearchPositions() const {
        return state_.oneShot == AF_ONE_SHOT_IDLE || state_.oneShot == AF_ONE_SHOT_REQUESTED;
    }
    void SetEarlyOutParam(aaa::focus::EarlyOutParam param) { settings_.earlyOutParam = param; }
    aaa::focus::EarlyOutParam GetEarlyOutParam() const { return settings_.earlyOutParam; }
    void PeakPredictionEnable(bool enable) { run_.peakPredictionEnabled = enable; }
    /// Below 256, it stands for the result of every search.
    void FocusPosOverride(u16 position) { run_.focusPosOverride = position; }
    /// 1: matrix mode.
    void FocusModeSet(u16 mode) { run_.focusMode = mode; }
    u16 FocusModeGet() const { return run_.focusMode; }
    void EnableContinuousFocus(bool enable);
    void SetSlaveWindowID(s32 id) { settings_.slaveWindowID = settings_.slaveWindowIDLatched = id; }
    /// The metadata go on showing the last one.
    void ResetSlaveWindowID() { settings_.slaveWindowID = -1; }
    /// The table stays its caller's.
    void SetPeakTrackingSpeedTable(const sFocusPeakTrackingSpeedTable* pSpeedTable);
    /// Where the stream finds the lens, or the host holds it. Peak tracking that gives up before
    /// any result returns there.
    void SetInitialPosition(u16 position) {
        StayAt(position);
        run_.lastFramePos = run_.bestScanPos;
    }
    /// For a lens whose way has been aborted. The last result stays what it was: far from focus,
    /// peak tracking finds nothing, and has to return there.
    void StayAt(u16 position) { run_.bestScanPos = aaa::focus::limited_position(position); }

    // --- the selectors ---
    void MatrixModeConfigSet(const aaa::focus::MatrixSettings& settings);
    aaa::focus::MatrixSettings MatrixModeConfigGet() const { return run_.configured; }
    /// The curve has up to 256 lens codes.
    bool TensorModeConfigSet(const aaa::focus::TensorSettings& settings,
                             std::span<const u8> lensCurve);
    const aaa::focus::MatrixFocusDebug& MatrixModeDebugGet() const { return run_.selection.debug; }
    /// -1: none.
    s32 MatrixModeWindowIDGet() const { return run_.selection.windowID; }
    void MatrixModeWindowIDReset() { run_.selection.windowID = -1; }
    void MatrixModeOverrideDefaultPosition(s16 position) { settings_.fallback.position = position; }
    bool MatrixModeUsedOverrideDefaultPosition() const { return settings_.fallback.used; }

    // --- the frame; its records must stay until its last getter has run ---
    void SetStats(const aaa::StatsView& stats);
    void SetBlurMStats(const sBlurMOutput* pstBlurMOutput);
    virtual void ComputeWeightedAFScore(Host* host, const sMetaData& meta, bool newStats,
                                        sCIspMetaDataSharedCBAFDebug* debug, bool tiles, bool blur);
    eAFRoiType GetSingleAFRoiType() const;

    // --- the activities; the start of one ends the others ---
    /// A search for a flash starts again, once, when the face moves.
    void SingleAF(bool flash) { search_.Request(flash); }
    /// `probeDirection`: 1 is up, 2 is down, anything else goes by the lens's position.
    void ProcessSingleAF(const Modes& modes, const sMetaData& meta, u32 probeDirection);
    bool IsOneShotFocusInProcess() const { return state_.oneShot != AF_ONE_SHOT_IDLE; }

    void PeakTrackingAFStart(eAFPeakTrackingType type) { tracking_.Start(type); }
    void ProcessPeakTrackingAF(const aaa::focus::TrackingOptions& options, const sMetaData& meta) {
        tracking_.Process(options, aaa::focus::Optics(meta));
    }
    bool IsPeakTrackingFocusInProcess() const { return state_.peakTracking != AF_TRACKING_IDLE; }

    /// For each result, whether or not phase detection drives the lens.
    void UpdatePDAF(const CPDAFResult& result);
    void ProcessPDAF(const CPDAFResult& result);
    bool ResetPdafState(PDAF::Status status);
    bool IsPDAFInProcess() const;

    void ManualPositionSet(u32 tag, u16 position, bool clearHistory) {
        positioning_.ManualPositionSet(tag, position, clearHistory);
    }
    void ProcessManualPosition(bool perFilter) { positioning_.ProcessManualPosition(perFilter); }
    bool IsManualPositionInProcess() const { return state_.manual != AF_MOVE_IDLE; }
    /// The lens hasn't been sent there yet.
    bool ManualPositionIsToCome() const { return state_.manual == AF_MOVE_REQUESTED; }

    /// A manual move goes on.
    void FollowPositionSet(u16 position, bool clearHistory) {
        positioning_.FollowPositionSet(position, clearHistory);
    }
    void ProcessFollowPosition(bool perFilter) { positioning_.ProcessFollowPosition(perFilter); }
    bool IsFollowPositionInProcess() const {
        return state_.follow == AF_MOVE_REQUESTED || state_.follow == AF_MOVE_MADE;
    }

    /// The lens is, or will be, where another one has led it: nothing has been measured there.
    bool HasFollowed() const { return state_.follow != AF_MOVE_IDLE; }

    /// Ends all activities but a manual move.
    bool AbortFocus();

    // --- results (reports.cpp, debug_reports.cpp) ---
    /// A search that is done is reported once, and is then idle.
    void GetMetaData(sAFMetaData& out, Host* host, bool adaptiveSearch, bool jitterEnable);
    void GetPeakTrackingMetaData(sAFMetaData& out, Host* host);
    void GetPDAFMetaData(sAFMetaData& out, Host* host);
    /// For following, too.
    void GetManualPositionMetaData(sAFMetaData& out, Host* host);

    void GetScanHistoryMetaData(Host* host) const;
    /// `applied` is the frame's own record. Of the modes, newStats, afTileMode and blurMMode count.
    void GetNewStatsScanHistoryMetaData(Host* host, sCIspMetaDataSharedCBAFDebug* contrast,
                                        sCIspMetaDataSharedBlurAFDebug* blur,
                                        const sAFMetaData& applied, const Modes& modes) const;
    /// `positions` has room for 256.
    void ScanHistoryGet(u32* count, u16* positions, sCIspAFScoreHistory* history) const;
    /// Two time codes, and the microseconds between them.
    void GetAFScanTimes(u64* start, u64* end, u32* duration);
    float GetAfMaxScanAngle() const { return run_.afMaxScanAngle; }

  protected:
    aaa::focus::Scoring ScoringFor(Host* host, sCIspMetaDataSharedCBAFDebug* debug) const;
    void LogScores();

    aaa::focus::Core core_;
    aaa::focus::Search search_{core_};

  private:
    void GetMetaDataCommon(sAFMetaData& out, Host* host, u16 reported, u16 target);
    void ClassifyPDAF(sAFMetaData& out) const;
    void ReportToHost(const sAFMetaData& out, Host& host) const;

    aaa::focus::Settings& settings_ = core_.settings;
    aaa::focus::Run& run_ = core_.run;
    aaa::focus::Activities& state_ = core_.run.state;
    aaa::focus::Tracking tracking_{core_};
    aaa::focus::Positioning positioning_{core_};
    eAFActivity activity_ = AF_ACTIVITY_NONE, previousActivity_ = AF_ACTIVITY_NONE;
};
