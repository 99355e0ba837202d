#pragma once
// Adds up the height that is gained on foot. A rise counts once it stands two metres above a
// baseline that follows the weather.

#include "alwayson/motion/core/geometry.h"

#include <optional>

class VQElevationGain {
  public:
    /// Metres, and the step count, every 2.56 s.
    void update(float elevation, std::uint32_t steps);

    std::uint32_t gain() const; ///< centimetres

  private:
    enum class Climb { idle, candidate, ascending };
    static constexpr float sure_rise = 2; ///< metres; less may be the weather

    void followClimb(float elevation);
    void followWalk(float elevation, std::uint32_t steps);
    void addGain(float elevation);
    void rebase(float elevation) { fBaseline = elevation, fArmed = false; }

    std::optional<float> fPrevious;
    float fBaseline = 0, fPeak = 0;
    Climb fClimb = Climb::idle;
    unsigned fWithoutRise = 0;

    bool fWalking = false;
    unsigned fIdle = 0;
    std::uint32_t fSteps = 0;
    float fStepElevation = 0, fStepBaseline = 0; ///< at the last step

    bool fArmed = false; ///< a rise has counted, and so will the rest of it
    float fPending = 0;
    unsigned fPendingAge = 0;
    double fGain = 0;
};
