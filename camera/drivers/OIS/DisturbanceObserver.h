#pragma once
// Finds the force that disturbs a lens: what drive its movement would have needed, less the drive
// that it was given.

#include "camera/drivers/OIS/axis_records.h"
#include "camera/drivers/OIS/parameter_sets.h"
#include "camera/numerics/GelTerms.h"

class DisturbanceObserver {
  public:
    /// Answers the lens with the chip's own loop around it.
    sBicubePoles Design(const sNVMUpdateParams& module, const OisParameterSet& set,
                        const OisBand& band);
    bool IsReady() const { return isReady_; }

    /// The drive without the disturbance. `moved` is how the lens has moved.
    float Step(float moved, float drive);
    void Reset();

  private:
    bool isReady_ = false, isLooped_ = false;
    unsigned delay_ = 0;
    sBiquadFilter inverse_ = {};
    sBicubeFilter loopedInverse_ = {}; ///< with the low pass in it
    sLeadFilter loop_ = {};
    GelTerms gel_;
    sLpf1Tustin lowPass_ = {};
    float driven_[2] = {}; ///< the newest first
};
