#pragma once
// The control model of one channel's focus: up to three controllers, which the module's calibration
// names, and how its lens creeps. One of them computes the drive.

#include "camera/drivers/APS/CApsController.h"
#include "camera/drivers/APS/CApsPARVOModel.h"
#include "pellum/objects/CObject.h"

#include <memory>
#include <optional>

/// What may be switched on beside the feedback.
using APSControlArchTypes = std::uint32_t;

class CApsModelDrv final : public CObject {
  public:
    static constexpr eAbsolutePositionSystemController none = 23;

    CApsModelDrv(const char* name, CObject* parent) : CObject(name, parent) {}

    using CObject::Info;
    int Info() const override;

    void SetCalibrationData(const sApsCalData* cal);
    void SelectController(eAbsolutePositionSystemController version);
    eAbsolutePositionSystemController SelectedControllerVer() const { return selectedVersion_; }
    bool HasController(eAbsolutePositionSystemController version) const {
        return Controller(version) != nullptr;
    }
    /// Whether the module's own choice can close the loop.
    bool HasBaseController() const { return HasController(baseVersion_); }
    bool QueryFFWDEnabled() const { return feedForwardEnabled_; }
    bool QueryUseWithInnerLoop() const { return useWithInnerLoop_; }
    const sInnerLoopParams& QueryInnerLoopParam() const { return innerLoopParams_; }

    void SetMode(eLCAbsolutePositionSystemMode mode);
    void ResetController();
    void InitController(float position);
    void SetGravity(float g);
    void SetControlArch(APSControlArchTypes architecture);
    void SetTemperature(float celsius);
    /// A new target, µm. Answers the gain for the chip's own loop.
    float ModifyControllerForTemperture(float target);

    /// Integers have 8 fraction bits. Without a controller both outputs are 0.
    void Step(int reference, int measurement, int* out, int* second);
    void StepPARVO(int height);

  private:
    std::unique_ptr<CApsController> CreateController(eAbsolutePositionSystemController version);
    void CreateVeModel(eAbsolutePositionSystemController version);
    CApsController* Controller(eAbsolutePositionSystemController version) const;
    CApsController* Selected(const char* caller);

    CApsController* selected_ = nullptr;
    std::unique_ptr<CApsController> base_, innerLoop_, parvo_;
    std::optional<CApsPARVOModel> veModel_;
    eAbsolutePositionSystemController selectedVersion_ = none, baseVersion_ = none;
    bool useWithInnerLoop_ = false, feedForwardEnabled_ = false;
    sInnerLoopParams innerLoopParams_ = {};
    APSControlArchTypes controlArch_ = 1;
    float lastTemperature_ = -200; ///< of the last change of the model
    float refTemperature_ = -200, refTarget_ = -200;
};
