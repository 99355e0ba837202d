#pragma once
// In the dark a sensor may bin its pixels, which collects more light. This decides when, and
// carries the EIT over to the other configuration.

#include "camera/drivers/Algorithm/3A/exposure/State.h"

namespace aaa::exposure {

class ContextSwitch {
  public:
    explicit ContextSwitch(State& state) : s(state) {}

    /// Answers the EIT to aim at, in the configuration that is in use afterwards.
    u64 AdjustTargetEIT(u64 eit, bool keepConfiguration);
    /// Undoes what binning does to speeds and targets.
    void RestoreTuning();
    bool Settling() const { return csState == switching; }

    u32 contextSwitchTransitionPoint = 50; ///< a brightness; all ones: the EIT decides instead
    bool csSwitching = false;              ///< for five frames at most

  private:
    enum Phase { normal, low_light, switching };

    u64 HandOverGainFactor(u64 eit);
    u64 WhileBinning(u64 eit);
    u64 WhileNormal(u64 eit);
    bool SwitchTo(eContextSwitchConfiguration context);
    void Settle(Phase done);
    void TuneForLowLight();
    u64 EstimateBrightnessForCS(u64 eit) const;
    const sEITParams& Boundaries(s32 context) const { return s.calibration.eitBoundaries[context]; }
    /// How much more light binning collects, and that times how much more gain it allows.
    u64 BinningGain() const;
    u64 Reach() const;

    State& s;
    Phase csState = normal;
    u16 csFrameCount = 0;
};

} // namespace aaa::exposure
