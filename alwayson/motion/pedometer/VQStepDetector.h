#pragma once
// Finds single steps in the axis that the gait's analysis has chosen: each is a swing of the
// low-passed signal through its mean. A walk counts only once it has lasted for some steps.

#include "alwayson/motion/pedometer/VQGaitAnalysis.h"

class VQStepDetector {
  public:
    enum WalkState : std::uint8_t { idle, collecting, confirmed, walking };
    /// So many samples before the first one that is examined are needed.
    static constexpr std::size_t taps = 64;

    explicit VQStepDetector(VQGaitAnalysis& gait) : fGait(gait) { chooseFilter(2); }

    /// Examines the newest `count` samples, which are `period` microseconds apart. Answers the
    /// steps.
    unsigned detect(const VQWindowSet& samples, std::size_t count, std::uint32_t period,
                    const VQGaitAnalysis::Options& options);
    void abandonWalk();
    void reset();

    WalkState fWalkState = idle;
    unsigned fCandidates = 0;
    std::uint64_t fLastCounted = 0;
    /// What the steps of the latest pass took, without the pauses between walks.
    std::uint64_t fTimeOfSteps = 0;
    VQStatWindow<float, 16> fStepAmplitudes;

  private:
    static constexpr float base_threshold = 0.15f; ///< g; as tuned

    void followBand();
    void chooseFilter(float key);
    void examine(float value, float mean);
    bool isAccepted(float swing, std::uint64_t interval);
    bool isInTime(float& elapsed, float swing);
    void countStep(float elapsed);
    unsigned stepsIn(float elapsed);
    bool isSlowAndSure() const { return fAgrees && fGait.step().frequency < 1.2f; }

    VQGaitAnalysis& fGait;
    VQGaitAnalysis::Options fOptions;
    bool fAgrees = false;
    std::optional<std::size_t> fBand;
    VQStatWindow<float, 4> fFrequencies;
    float fKey = 0;
    std::array<float, taps / 2> fCoefficients{}; ///< from the outside in

    std::uint64_t fNow = 0, fLastExtreme = 0, fStepStart = 0, fWalkStart = 0;
    float fStepPeriod = 0, fPatience = 0; ///< seconds
    float fLow = 0, fHigh = 0, fAmplitudeThreshold = base_threshold;
    bool fRising = false;
    float fEarly = 0, fLateness = 0; ///< the time of merged swings; what late steps add up to
    unsigned fSteps = 0;
};
