#pragma once
// The one-shot search: it visits one position a frame, and ends at the sharpest.
//
// A preset search takes the host's list. An adaptive one makes up its positions with the step rule,
// and may first probe for the direction (search_probe.cpp). Early-out rules end a scan that is well
// past its peak, and a selector makes the result of its curves (search_result.cpp).

#include "camera/drivers/Algorithm/3A/focus/Core.h"

namespace aaa::focus {

/// Watches one curve for the moment at which it has fallen far enough behind its peak.
template <typename T>
struct PeakWatch {
    T threshold = 0;
    u16 peakIndex = 0;
    u8 drops = 0;

    /// Answers whether the score is a new peak.
    bool Rises(T score, T& peak, int index, const EarlyOutParam& param) {
        if (!(score > peak)) return false;
        peak = score;
        peakIndex = u16(index);
        threshold = score / 64 * param.earlyOutDropRatio;
        return true;
    }
    bool HasFallen(T score, T previous, const EarlyOutParam& param) {
        drops = score < previous ? drops + 1 : 0;
        return score < previous && drops >= param.earlyOutMinDrops && score < threshold &&
               (param.earlyOutAtStart != 0 || peakIndex != 0);
    }
};

class Search {
  public:
    /// Where the scan starts after the probe.
    enum class Plan : u8 { fromLastProbe, restartFromNear, restartFromFar, continueFromJitter };
    struct Jitter {
        u32 step = 0; ///< the phase of the probe
        bool done = false, skipFirstUpdate = false;
        Plan plan = Plan::fromLastProbe;
        Direction direction = up;
        u16 lensPos = 0, scanStartPos = 0;
        s16 stepSize = 20;
        u16 speedSteps = 20; ///< only reported
    };
    struct Progress {
        /// Which position this frame has measured, and which is next. -1: none yet.
        int index = -1, nextIndex = -1;
        const Scores* source = nullptr; ///< which of a frame's scores the last position has
        std::optional<TapRegion> tap;   ///< as it was when a probe by blur began
        PeakWatch<u64> main;
        PerFilter<PeakWatch<u64>> filters;
        std::array<PeakWatch<double>, 2> sharpness;
        Jitter jitter;
    };

    explicit Search(Core& core) : core_(core), run_(core.run) {}

    /// A search starts again, once, when a face comes or goes; for a flash, also when it moves. By
    /// blur it does so once for a new tap, too.
    void Request(bool flash);
    /// One frame. Answers whether it has measured a position.
    bool Process(const Modes& modes, const Optics& optics, u32 probeDirection);

    bool IsVisiting() const;
    const Progress& progress() const { return progress_; }
    /// Whether the frame's scores may begin the curve. All later ones have to be of their kind.
    bool BeginsCurve() const { return run_.log.index == 0 && progress_.jitter.step <= 1; }
    bool restarted() const { return roiRestartDone_; }

  private:
    void StartSingleAF(eAFOneShotState state, bool flash);
    void ChooseFirstState(const Optics& optics);
    void RestartSingleAF(const Optics& optics);
    bool BreaksCurve() const;
    bool ShowsNewTap() const;
    void Finish();
    void PlaceScanWithoutProbe(const Optics& optics);
    const Scores& FrameScores() const;
    Measurement UpdateOneShotScanData(int index, bool contrast);
    Measurement StoredAt(int index) const;
    bool Stops(bool earlyOut) const;
    void AdaptStep(const Optics& optics, const Measurement& measured);
    void Advance();

    void GetScanDirection(const Optics& optics, u32 probeDirection);
    void BeginProbe(const Optics& optics, u32 probeDirection);
    void MeasureProbe(int index);
    void DecideDirection(const Optics& optics);
    void InitScanAfterJitter(const Optics& optics, Plan plan, Direction direction);
    void RestartFromEnd(const Optics& optics, Direction direction);

    bool TrackPeak(const Measurement& measured);
    bool matrixEarlyOut();
    bool peakPredictTensorEarlyOut(const Measurement& measured);
    bool peakPredictTensorBlurMEarlyOut(const Measurement& measured);
    void ChooseFinalPosition();
    u16 MatrixPosition(const Selector& selector);
    u16 FacePosition(const Selector& selector);
    u16 BlurPosition(const Selector& selector);
    u16 OrDefault(const Selector& selector, u16 position);
    Selector SelectorSoFar();
    u16 Position() const { return core_.settings.scanPos[progress_.index]; }

    Core& core_;
    Run& run_;
    Modes modes_; ///< of the frame
    Progress progress_;
    bool roiRestartDone_ = false, tapRestartDone_ = false;
};

} // namespace aaa::focus
