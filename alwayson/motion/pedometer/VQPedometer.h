#pragma once
// Counts steps and measures their way, in a pass every 128 samples at 50 Hz.

#include "alwayson/motion/core/VQStateMachine.h"
#include "alwayson/motion/core/records.h"
#include "alwayson/motion/pedometer/VQPaceTracker.h"
#include "alwayson/motion/pedometer/VQStepDetector.h"

/// The energy of the motion between 0.8 and 8 Hz.
struct VQBandEnergyFeature final : VQSpectrumConsumer {
    void consume(const VQWindowSet& source, const VQSpectra& spectra) override;
    float energy = 0;
};

class VQPedometer {
  public:
    /// The activity types that it tells apart.
    static constexpr std::int32_t usual_type = 0, session_type = 17;

    VQPedometer(const VQWindowSet& samples, const VQSpectralPeaks& peaks,
                const VQBandEnergyFeature& energy);

    /// False, and nothing changes, for a profile whose values are out of range.
    bool setProfile(const vq::UserProfile& profile);
    void setActivityType(std::int32_t type);
    /// The samples are `period` microseconds apart.
    void pass(std::uint32_t period);

    std::uint32_t count() const { return fRecord.count; }
    const VQStepRecord& record() const { return fRecord; }
    VQStepState state() const { return {fWalkingCode, fDetector.fWalkState}; }

    /// The host's switch: any rhythm is taken for a walk, as with the profile's forced mode.
    bool stepCountingForceCodeTransition = false;

  private:
    // In a session the host is told at once when the user stops and starts.
    enum State : std::uint8_t { no_session, standing, pausing, striding };
    enum Event : std::uint8_t { session_begins, session_ends, passed };
    using Machine = VQStateMachine<VQPedometer, State, Event>;
    static const Machine::Transition table[13];

    void reset();
    void followVertical(std::uint64_t time);
    float gaitValue() const;
    unsigned corrected(unsigned steps, float seconds);
    float stepLength() const;
    void makeRecord(unsigned steps, float seconds);
    void runWalkingMachine();

    bool isStill() const { return fStill; }
    bool stepsOut() const { return fRecord.steps >= 2 && !fStill && fEnergy.energy > 2.25f; }
    bool stormsOut() const {
        return !hasSteps() && fDetector.fCandidates >= 2 && fEnergy.energy > 324;
    }
    bool hasSteps() const { return fRecord.steps != 0; }
    bool hasNoSteps() const { return !hasSteps(); }
    bool hasFaded() const { return !hasSteps() && fEnergy.energy < 2.25f; }
    bool hasLongPaused() const { return !hasSteps() && fIdlePasses > 5; }
    template <std::uint8_t code>
    void output() {
        fWalkingCode = code;
        if (fMachine.state() == striding) fIdlePasses = 0;
    }

    const VQWindowSet& fSamples;
    const VQBandEnergyFeature& fEnergy;
    vq::UserProfile fProfile;
    VQGaitAnalysis::Options fOptions;
    VQGaitAnalysis fGait;
    VQStepDetector fDetector{fGait};
    VQPaceTracker fPaceTracker;
    VQStepRecord fRecord;
    unsigned fHalves = 0, fThirds = 0; ///< of steps, left over from corrections

    std::array<float, 129> fGravityTaps;
    std::array<float, 33> fVerticalTaps;
    VQRing<float, 33> fRawVertical;
    VQRing<float, 256> fVertical; ///< in g, without gravity

    Machine fMachine;
    std::uint8_t fWalkingCode = 0;
    unsigned fIdlePasses = 0;
    bool fStill = false;
};
