#pragma once
// Peak tracking: focus without a whole scan. A run probes next to the lens for the side on which
// the score rises, climbs that hill until it is past the peak, predicts the peak, and settles on it
// in shrinking steps. A run that finds no hill goes back to where the last activity has ended.

#include "camera/drivers/Algorithm/3A/focus/Core.h"

namespace aaa::focus {

struct TrackingOptions {
    Modes modes = {};      ///< newStats, adaptiveSearch, afTileMode and blurMMode count
    bool slowDown = false; ///< shorter steps; more so below a gain level of 16
    u16 gainLevel = 0;
    u16 startPos = 0; ///< where the lens is
    u32 startDir = 0; ///< 1: up; 2: down; else by the position
    u32 speed = 0;    ///< 0 to 10; with any of bits 8 to 11, the low byte is the step
    bool useExcludedWindow = false;
    bool returnToLast = false; ///< give up, unless the run is adaptive: the camera is panning
};

class Tracking {
  public:
    explicit Tracking(Core& core) : core_(core), run_(core.run) {}

    void Start(eAFPeakTrackingType type);
    /// One frame.
    void Process(const TrackingOptions& options, const Optics& optics);

    eAFPeakTrackingType type() const { return type_; }
    u16 LensTarget() const;
    /// Where a round of probes that has only begun starts; else the lens's target.
    u16 ReportedPosition() const {
        const bool begins = roundIsNew_ && run_.state.peakTracking == AF_TRACKING_PROBING;
        return begins ? roundStart_ : LensTarget();
    }

  private:
    void Measure();
    void Step(const Optics& optics);
    void Begin(const Optics& optics);
    s16 FromTable(const Optics& optics, u32 step) const;
    s16 Slowed(s16 step) const;
    std::size_t SpeedIndex() const;
    s16 ProbeStep(const Optics& optics) const;
    void BeginRound(const Optics& optics);
    void TakeProbe();
    void NoteExtremes();
    void EndRound();
    void LeaveProbe(ePeakTrackingAFState next);
    void Reverse();
    void BeginClimb(const Optics& optics);
    s16 AdaptiveStep();
    s16 PlainStep();
    void AddHillPoint();
    void Climb();
    bool SeemsPastPeak();
    bool HasPassedPeak(bool seemsPast) const;
    void CheckForPeakTrackingLimits(int next);
    void SettleOnPeak();
    u16 PredictByContrast(const Selector& selector) const;
    u16 PredictByBlur(const Selector& selector) const;
    void HeadFor(u16 target, ePeakTrackingAFState state);
    void SettleStep();
    void End();
    Selector SelectorOverHill();
    template <std::size_t capacity>
    void Store(Table<capacity>& table, std::size_t position);

    Core& core_;
    Run& run_;
    eAFPeakTrackingType type_ = AF_TRACKING_TYPE_CONTRAST;
    TrackingOptions options_; ///< of the frame
    Modes& modes_ = options_.modes;
    Measurement now_;

    Direction direction_ = up;
    s16 step_ = 3, climbStep_ = 6;
    u8 stepOverride_ = 0;

    // The probe.
    std::size_t probeIndex_ = 0;
    bool roundIsNew_ = false;
    u16 roundStart_ = 0, highestAt_ = 0;
    Measurement highest_, lowest_; ///< since the direction last changed
    u8 flatRounds_ = 0, reversals_ = 0;
    u8 turnsAtEnds_ = 0;

    // The climb.
    std::array<u16, AF_MAX_HILL_POS> hillTrackPos_ = {};
    std::size_t numHillTrackPos_ = 0;
    u32 adaptiveCount_ = 0;
    u16 finalTarget_ = 0;
    bool skipFinalRecord_ = false;
};

} // namespace aaa::focus
