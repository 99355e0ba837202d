#pragma once
// Finds the compass's hard-iron offset while the user turns the device. Every sample that shows a
// new direction leads to a fit; a state machine decides which fits are published.

#include "alwayson/motion/compass/VQCalibrationSelector.h"
#include "alwayson/motion/compass/sphere_fit.h"
#include "alwayson/motion/core/VQLowPass.h"
#include "alwayson/motion/core/VQStatWindow.h"
#include "alwayson/motion/core/VQStateMachine.h"

class VQCompassCalibrator {
  public:
    using Callback = void (*)(void* context, VQCalibrationRecord record);

    /// The compass saturates at so many microtesla.
    VQCompassCalibrator(float limit, Callback publishResult, void* context);

    void addAccel(const VQSample& sample);
    void addField(const VQSample& sample);
    void contextChanged(const VQActivityRecord& activity);

    /// Taken only while there is no calibration.
    void seed(const VQCalibration& calibration);
    void forget(std::uint64_t now);

    float fMagnitude = 48; ///< the field that is expected here, in microtesla

  private:
    enum State : std::uint8_t { none, planar, selected, first };
    enum Event : std::uint8_t { fitted = 1, repeat, saturated, vehicle_changed, forgotten, seeded };
    using Machine = VQStateMachine<VQCompassCalibrator, State, Event>;
    static const Machine::Transition table[24];

    bool isSaturated(const VQSample& sample);
    bool isPlanar() const;
    void fit();

    // Guards.
    float latestResidual(const VQCalibration& calibration) const;
    bool isMounted() const { return fInVehicle && fSteady; }
    bool recentEstimateFits() const;
    bool isConfident() const;
    bool hasLostFit() const;
    bool reachesGoal() const;
    bool fitHolds() const;
    bool isStale(std::uint64_t seconds) const;
    bool isLongStale() const { return isStale(90); }
    bool isWeakAndStale() const { return isStale(20) && fPublished.confidence < 0.05f; }
    bool directionAgrees() const;
    bool isTightAndConfident() const;
    bool entersVehicle() const { return fInVehicle; }

    // Actions.
    void publish(const VQCalibration& calibration);
    void publishFirst();
    void publishPlanar() { publish(VQ_as_planar(fFit)); }
    void publishSelected() { publish(fSelector.current().fit); }
    void beginSelecting();
    void select();
    void relax();
    void reset();
    void resetAndNotify();

    const float fLimit;
    const Callback fCallback;
    void* const fContext;
    Machine fMachine{table};

    // From the accelerometer.
    VQDecimatingLowPass fGravityFilter{0.01f, 0.2f, 0.15915494f};
    VQStatWindow<VQVector, 16> fGravities;
    std::optional<VQSample> fGravityReference;
    bool fStill = false;
    bool fInVehicle = false, fSteady = false;

    // From the compass.
    VQLowPass<VQVector> fFieldFilter{0.007957747f, 0.01f};
    VQRing<std::uint8_t, 3> fSaturatedAxes;
    VQFieldSamples fSamples, fDirections; ///< the second has gravity's for each of the first
    std::uint64_t fHoldOffUntil = 0;
    struct Demands {
        float residual = 4;
        std::size_t samples = 16;
    } fDemands;

    // What an event is about.
    std::uint64_t fNow = 0;
    VQCalibration fFit;
    bool fPlanar = false, fIsMild = false;

    VQCalibrationSelector fSelector;
    VQCalibration fPublished;
    float fGoal = 0; ///< the confidence that a fit has to reach
    std::uint64_t fPublishedAt = 0, fLastPlanarFit = 0;
};
