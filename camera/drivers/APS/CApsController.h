#pragma once
// What computes the focus coil's drive from where the lens should be and where it is, a thousand
// times a second. Positions and drives have 8 fraction bits, as floats; those that only tune a
// controller are µm.

#include "camera/records/lens/actuator.h"

#include <cstdint>

struct sApsCalData;
struct parvoModel_t;

/// 23 and above: none.
using eAbsolutePositionSystemController = std::uint32_t;

class CApsController {
  public:
    virtual ~CApsController() = default;

    virtual float run(float reference, float measurement) = 0;
    /// `second` is where the lens should go by feed-forward; a controller without leaves it alone.
    virtual float run(float reference, float measurement, float* /*second*/) {
        return run(reference, measurement);
    }
    virtual const char* getLabel() const = 0;
    virtual void reset() = 0;
    virtual void init(float /*position*/) {}

    // What is known of the module.
    virtual void setF0(float /*hertz*/) {}
    virtual void setGravitySag(float /*micrometres*/) {}
    virtual void setCalibration(const sApsCalData&) {}
    virtual void setPlantModel(const parvoModel_t&) {}
    virtual void updatePlantModel(const parvoModel_t&) {}

    virtual void setGravity(float /*g*/) {} ///< 1 when the lens looks up
    virtual void setZTarget(float /*micrometres*/) {}
    virtual void setControlArch(std::uint32_t) {}
    virtual bool feedForwardEnabled() const { return false; }
    /// The chip's own loop that this one expects; `used` is 0 if it expects none.
    virtual sInnerLoopParams getInnerLoopParams() const { return {}; }
    virtual float getILGain() const { return 0; }

  protected:
    /// With notches that change nothing.
    static constexpr sInnerLoopParams innerLoop(float gain) {
        return {1, gain, -0.5095f, {{0, {1, 0, 0, 0}}, {0, {1, 0, 0, 0}}}};
    }
};
