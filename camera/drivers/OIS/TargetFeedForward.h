#pragma once
// Takes the lens along its target by itself, so that the feedback has only the rest to do: smooths
// the target, and knows what drive such a movement needs. The lens and its gel change with the
// temperature.

#include "camera/drivers/OIS/axis_records.h"
#include "camera/drivers/OIS/parameter_sets.h"
#include "camera/numerics/GelTerms.h"

class TargetFeedForward {
  public:
    void Design(const sNVMUpdateParams& module, const OisParameterSet& set, const OisBand& band);
    bool IsReady() const { return config_ != nullptr; }

    /// Only where a change matters.
    void TemperatureChanged(float celsius);
    void FollowTemperature(float celsius);
    void SetMotionRate(std::uint32_t rate) { isFast_ = rate != 0; }
    bool IsFast() const { return isFast_; }

    /// Answers the target that the feedback is to reach now.
    float Smooth(float target);
    /// For the target that was smoothed last.
    float Drive();
    void Reset();

  private:
    static constexpr float warmest = 70, coldest = 0;
    void Resonance(double omega, double zeta);
    void Rebase(const sNVMUpdateParams& module, double omega, double zeta);

    const OisFeedForwardConfig* config_ = nullptr;
    OisTemperatureModel temperature_ = {}; ///< with the module's own values
    bool followsTemperature_ = false;
    float lastTemperature_ = 0;

    GelTerms gel_;
    sLeadFilter loop_ = {};
    float speedShare_ = 0, accelerationShare_ = 0;

    bool isFast_ = false, hasTarget_ = false;
    float limited_ = 0;
    sBiquadFilter smoothing_[2] = {};
    float place_ = 0, speed_ = 0, acceleration_ = 0; ///< of the target, a sample ago
    float earlier_[3] = {};                          ///< smoothed targets, the newest first
};
