#pragma once
// The controller of one axis of the stabiliser that is loaded with a set of parameters and fitted
// to the module. A thousand times a second it gets where the lens should be and where it is, and
// answers the drive. Places and drives have 8 fraction bits, as floats.

#include "camera/drivers/OIS/DisturbanceObserver.h"
#include "camera/drivers/OIS/OscillationFilter.h"
#include "camera/drivers/OIS/TargetFeedForward.h"
#include "camera/drivers/OIS/axis_matrices.h"
#include "pellum/objects/CObject.h"

/// How often the always-on processor tells the attitude: 0 is the slow rate.
using eZephMotionRate = std::uint32_t;

class COisControllerLoad final : public CObject {
  public:
    enum State : std::uint32_t { empty, loaded, running, runningBlocks, safe, ramp };
    // They stay until the next reset, or for good.
    enum StatusFlag : std::uint32_t {
        f0Rejected = 0x1,
        QRejected = 0x2,
        f1Rejected = 0x4,
        Q1Rejected = 0x8,
        f0Unsupported = 0x10,
        QUnsupported = 0x20,
        f1Unsupported = 0x40,
        Q1Unsupported = 0x80,
        loadWhileRunning = 0x100,
        safeStateEntered = 0x200,
        decayOutOfRange = 0x400,
        safeStateWithoutParams = 0x800,
        plantImplausible = 0x1000
    };
    enum ErrorFlag : std::uint32_t {
        updateOutOfPlace = 0x1,
        runBeforeLoad = 0x2,
        runBlocksBeforeLoad = 0x4,
        slotOutOfRange = 0x8,
        otherStepRunning = 0x10
    };

    COisControllerLoad(const char* name, CObject* parent) : CObject(name, parent) {}

    void reset();
    /// Without `module` a set for several bands takes the first.
    void setDefaultControlParams(unsigned slot, const sNVMUpdateParams* module);
    /// Once after the load, before the first step.
    void updateControlParamsWithNVM(const sNVMUpdateParams* module);

    float run(float target, float measured);
    float runBlocks(float target, float measured);
    /// Which of the two a set wants.
    bool queryUseRunBlocksStepMethod() const {
        return observer_.IsReady() || feedForward_.IsReady();
    }

    // Without sensors the drive fades.
    void setSafeStateParams(sControllerSafeModeParams params);
    float safeState();
    float getSafeStatePosEstimate() const { return positionFilter_.y1; }

    // The oscillation at the stops, and the ramp out of it.
    int esFilterUpdateAndCheck(int target, int error, int position, const sLCOisEsDetection& params,
                               int upper, int lower, bool withBuffer) {
        return oscillation_.UpdateAndCheck(target, error, position, params, upper, lower,
                                           withBuffer);
    }
    void esFilterReset() { oscillation_.Restart(); }
    void esFilterClearStatesAndReset() { oscillation_.Reset(); }
    void setEsdRecoveryModeParmas(int start, int goal);
    bool IsRamping() const { return state_ == ramp; }
    void EndRamp() { state_ = loaded; }

    void updateTemperatureModel(float celsius) { feedForward_.TemperatureChanged(celsius); }
    void setUseFFWOverride(bool on) {
        if (set_ != nullptr && set_->feedForward.enable) useFeedForward_ = on;
    }
    void setMotionRate(eZephMotionRate rate) { feedForward_.SetMotionRate(rate); }
    void getInnerLoopParam(sInnerLoopParams* params) const;

    const char* getLabel() const { return set_ != nullptr ? set_->label : nullptr; }
    State ControllerState() const { return state_; }
    std::uint32_t StatusFlags() const { return statusFlags_; }
    std::uint32_t ErrorFlags() const { return errorFlags_; }
    /// The resonances that the estimate expects.
    const sGaldrinObserverModalParams& ObserverModal() const { return modal_; }

  private:
    static constexpr float rampFactor = 0.02f;

    void computeControllerMatrices();
    struct Fit;
    void Map(OisMapping::Parameter parameter, const Fit& fit);
    void Refuse(std::uint32_t flag) { statusFlags_ |= flag; }

    float Target(float target);
    float Feedback(float error, float observed);
    float Answer(float measured, float drive);

    const OisParameterSet* set_ = nullptr;
    const OisBand* band_ = nullptr; ///< null for an empty set
    State state_ = empty;
    bool isFitted_ = false;
    std::uint32_t statusFlags_ = 0, errorFlags_ = 0;
    sGaldrinObserverModalParams modal_ = {};

    ois::AxisMatrices matrices_;
    StateSpace whole_;
    StateSpaceMemory memory_;
    float integral_ = 0, estimate_[4] = {};
    sBiquadFilter notch_ = {};
    DisturbanceObserver observer_;
    TargetFeedForward feedForward_;
    bool useFeedForward_ = true;

    OscillationFilter oscillation_;
    int rampValue_ = 0, rampGoal_ = 0;

    sBiquadFilter positionFilter_ = {{0.1358f, 0.1358f, 0, 0.7285f, 0}, 0, 0, 0, 0};
    float lastOutput_ = 0, safeStep_ = 0;
    bool safeParamsValid_ = false;
    sControllerSafeModeParams safe_ = {.decay = 0.99f, .mode = 0, .start = 0, .end = 0};
};
