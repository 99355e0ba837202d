#pragma once
// Feed-forward: what drive takes the lens along a smoothed reference, its creep included.

#include "camera/drivers/APS/CApsController.h"
#include "camera/drivers/APS/CApsPARVOModel.h"
#include "camera/numerics/filters.h"

class CApsControllerPARVO final : public CApsController {
  public:
    CApsControllerPARVO();

    using CApsController::run;
    float run(float reference, float) override;
    const char* getLabel() const override { return "PARVO Controller"; }
    void reset() override;
    void init(float position) override; ///< where the lens has been long enough to creep no more
    void setPlantModel(const parvoModel_t& model) override;
    void updatePlantModel(const parvoModel_t& model) override { setPlantModel(model); }

  private:
    sBiquadFilter smooth_ = {};
    sBiquadFilter inverse_ = {{1, 0, 0, 0, 0}, 0, 0, 0, 0};
    sLeadFilter creep1_ = {}, creep2_ = {};
};
