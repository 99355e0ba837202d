#pragma once
// Decides after each frame whether phase detection leads the lens, and where to. If it can't, the
// autofocus filter searches for the best contrast instead.

#include "camera/filters/Algorithm/PDAF/control/FocusNow.h"
#include "camera/filters/Algorithm/PDAF/control/SweepTrigger.h"
#include "camera/records/focus_pixels/FocusTuning.h"

namespace PDAF {

class Controller {
  public:
    void reset();
    /// Times are in milliseconds.
    void focusNow(std::uint64_t time, const PDAFCommandFocusNow& command);

    /// To a flash's search, amid which phase detection rests. A lock would ask for another behind
    /// it, without light.
    void yielded() { lock_.didYieldToFallback = true; }

    /// `newRequest`: the first frame after a request. `cells` and `profiles` are the scene's two
    /// results, `tiles` how many the frame has measured.
    Output run(const FocusTuning& tuning, bool newRequest, Intent intent,
               const FrameInfo& frameInfo, const SceneDefocus& cells, const SceneDefocus& profiles,
               int tiles, std::uint64_t time);

    std::uint32_t logFlags = 0;
    bool forced = false; ///< another camera decides that phase detection has no data
    const SweepTrigger& sweepTrigger() const { return sweepTrigger_; }

  private:
    /// Up to `enter` a search takes over; one that runs is left above `abort`.
    struct Threshold {
        int enter, abort;
        bool missedBy(int value, bool searches) const {
            return value <= enter || (searches && value <= abort);
        }
    };
    struct Trust {
        Threshold confidence, valid;
        bool lowConf = false, lowTiles = false, useFallback = false;
    };
    /// A request to focus once, and then to stay there.
    struct Lock {
        std::uint64_t requestTime = 0;
        int scanGoal = 0, scanRemaining = 0; ///< tiles to look at before
        bool yieldToFallback = false, didYieldToFallback = false, completed = false;
    };

    void aim(const FocusTuning::Control& control, Intent intent, float defocus, std::uint64_t time,
             Output& output);
    void countWork(Intent intent, const FrameInfo& frame, bool newRequest, int tiles,
                   std::uint64_t time);
    Trust judge(Intent intent, bool searches, const SceneDefocus& cells) const;
    void followLock(bool useFallback, std::uint64_t time, Output& output);
    void update(Intent intent, const SceneDefocus& cells, std::uint64_t time, Output& output);

    void logTrust(const Trust& trust, const SceneDefocus& cells, const Output& output) const;
    void logState(std::uint64_t onTarget, std::uint64_t time, bool dutyCycle,
                  const Output& output) const;
    void logResult(std::uint64_t onTarget, std::uint64_t time, bool dutyCycle,
                   const Output& output) const;

    PDAFCommandFocusNow request_;
    Lock lock_;
    std::uint64_t inFocusStartTime_ = 0;           ///< 0: the lens isn't on target
    std::uint64_t workCount_ = 0, workBudget_ = 0; ///< tiles measured since a search, and to be
    float smoothedConfidence_ = -1, smoothedValid_ = -1;
    SweepTrigger sweepTrigger_;
};

} // namespace PDAF
