#pragma once
// For modules whose chip closes a loop of its own. Beside the feedback there may be a feed-forward,
// which cancels the lens with that loop, and an observer, which takes off what disturbs the lens.

#include "camera/drivers/APS/CApsController.h"
#include "camera/drivers/APS/CApsPARVOModel.h"
#include "camera/numerics/GelTerms.h"
#include "camera/numerics/filters.h"
#include "camera/numerics/state_space.h"

#include <optional>

struct sBicubePoles;

class CApsControllerPositionStabilizationQ8X final : public CApsController {
  public:
    struct Row {
        eAbsolutePositionSystemController version;
        const char* label;
        const StateSpace& matrices;
        float lowQuality, highQuality;
        float middleGain, lowGain, highGain; ///< of the chip's loop, by the lens's quality
    };
    /// Null for a version that isn't a row.
    static const Row* Find(eAbsolutePositionSystemController version);

    explicit CApsControllerPositionStabilizationQ8X(const Row& row);

    float run(float reference, float measurement) override;
    float run(float reference, float measurement, float* second) override;
    const char* getLabel() const override { return row_.label; }
    void reset() override;
    void setCalibration(const sApsCalData& data) override;
    void setPlantModel(const parvoModel_t& model) override;
    void updatePlantModel(const parvoModel_t& model) override;
    void setZTarget(float micrometres) override;
    void setControlArch(std::uint32_t architecture) override;
    bool feedForwardEnabled() const override { return feedsForward_; }
    sInnerLoopParams getInnerLoopParams() const override { return innerLoop(loopGain_); }
    float getILGain() const override;

    void setFFWDLPF(float corner);
    void setDOBLPF(sLpf1TustinCoeff lowPass);

  private:
    static constexpr unsigned delay = 2; ///< samples until the lens answers

    float Feed(float reference);
    float WithoutDisturbance(float drive, float measurement);
    sBicubePoles Plant() const;
    void DesignFeedForward();
    void DesignObserver();

    const Row& row_;
    StateSpaceMemory memory_;
    float loopGain_;
    std::optional<parvoModel_t> model_; ///< none until the module's is known
    std::uint32_t architecture_ = 0;
    bool feedsForward_ = false, observes_ = false;

    float corner_ = 0, zTarget_ = 0;
    sBiquadFilter smooth_ = {};
    sBicubeFilter inverse_ = {};
    GelTerms creep_;
    float smoothed_[delay] = {}; ///< the newest first

    sLpf1TustinCoeff observerLowPass_;
    sBicubeFilter observerInverse_ = {};
    GelTerms observerCreep_;
    sLpf1Tustin creepLowPass_ = {}, driveLowPass_ = {};
    float driven_[delay] = {};
};
