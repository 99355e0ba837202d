#pragma once
// Whether the device lies still, settles or moves; and while it moves, whether its tilt stays as
// steady as in a holder.

#include "alwayson/motion/activity/spectrum.h"
#include "alwayson/motion/core/VQStateMachine.h"
#include "alwayson/motion/core/records.h"

#include <optional>

class VQRestStateMachine {
  public:
    /// Reads the samples at 50 Hz.
    explicit VQRestStateMachine(const VQWindowSet& samples);

    /// After each chunk, with the speed in metres a second.
    void update(float speed, bool inVehicle);
    /// At each pass.
    void refreshTilt();

    /// Metres a second above which the device can't be said to rest.
    float speedLimit() const { return fMachine.state() == at_rest ? 5.556f : 0.2778f; }
    /// The latest samples show nothing but the gravity that was found at rest.
    bool isUprightAtRest() const { return fAtRest && isUprightStill(); }
    std::uint64_t steadySince() const { return fSteadySince; }
    VQActivityRecord fillActivityRecord() const;

  private:
    enum State : std::uint8_t { unknown, at_rest, settling, moving };
    enum Event : std::uint8_t {
        calm = 3,
        shifted,
        shaken,
        was_resting,
        was_not_resting,
        travelling
    };
    using Machine = VQStateMachine<VQRestStateMachine, State, Event>;
    static const Machine::Transition table[16];

    void summarise();

    bool isQuiet() const;
    bool hasSettled() const { return isQuiet() && fQuietRun > 8; }
    bool isUprightStill() const;
    void clear();
    void mark();
    void leave();
    void count();
    void countAndRest() { count(), rest(); }
    void rest();
    void dropRest() { fAtRest = false; }
    void checkRest();

    void trackTilt(bool inVehicle);
    void compareWithRest(bool inVehicle);
    void seekSteadyTilt(bool inVehicle);
    void becomeSteady() { fSteady = true, fSteadySince = fSamples.time; }
    void becomeUnsteady() { fSteady = false, fSteadyCount = 0, fSteadySince = vq::no_time; }
    void clearTiltWindow() { fWindowCount = 0, fWindowTilt = 0; }

    const VQWindowSet& fSamples;
    Machine fMachine;

    // At rest the samples are turned so that gravity lies along y.
    bool fAtRest = false;
    vq::Matrix fLevelling{};
    float fRestTilt = 0;
    VQStatWindow<VQVector, 256> fLevelled;
    VQVector fMean{}, fVariance{}; ///< of the latest chunk, levelled while at rest
    int fUpdateCount = 0, fQuietRun = 0;

    // The tilt, in radians.
    float fTilt = 0, fTiltVariance = 0, fSmoothedTilt = 0, fWindowTilt = 0, fRestVariance = 0;
    std::optional<float> fTiltAtEntry, fLastTilt;
    bool fSteady = false;
    int fSteadyCount = 0, fUnsteadyCount = 0, fWindowCount = 0, fSteadyRun = 0;
    std::uint64_t fSteadySince = vq::no_time;
};
