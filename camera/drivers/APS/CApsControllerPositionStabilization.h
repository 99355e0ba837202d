#pragma once
// The controllers that are matrices and no more. Some have the same for all modules; the others are
// designed for the module's resonance, between two rows of gains.

#include "camera/drivers/APS/CApsController.h"
#include "camera/numerics/state_space.h"

#include <span>

/// Gains of the estimate of place and speed, and of place, speed, last drive and integrated error.
struct GainPoint {
    float hertz, estimate[2], feedback[4];
};

class CApsControllerPositionStabilization final : public CApsController {
  public:
    struct Row {
        eAbsolutePositionSystemController version;
        const char* label;
        const StateSpace* matrices; ///< null: by resonance
        std::span<const GainPoint> gains = {};
        float quality = 0, sag = 0;    ///< of the lens that the gains expect
        float innerLoopGain = 0;       ///< 0: none
        const float* atRest = nullptr; ///< the state that holds a lens at 1
    };
    /// Null for a version that isn't a row.
    static const Row* Find(eAbsolutePositionSystemController version);

    explicit CApsControllerPositionStabilization(const Row& row);

    using CApsController::run;
    float run(float reference, float measurement) override;
    const char* getLabel() const override { return row_.label; }
    void reset() override;
    void init(float position) override;
    void setF0(float hertz) override;
    void setGravity(float g) override { gravity_ = g - 1; }
    void setGravitySag(float micrometres) override;
    sInnerLoopParams getInnerLoopParams() const override;
    float getILGain() const override { return row_.innerLoopGain; }

    const StateSpace& Matrices() const { return matrices_; }

  private:
    static const Row rows[];

    const Row& row_;
    StateSpace matrices_;
    StateSpaceMemory memory_;
    float offset_ = 0; ///< what the drive was when the loop began
    float gravity_ = 0, sag_, hertz_ = 0;
};
