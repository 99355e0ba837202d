#pragma once
// Tells where a slave camera's lens belongs, given the master's. Not thread-safe: only the task
// that pairs the two cameras calls it.

#include "camera/drivers/Algorithm/ORNAF/MasterSlaveAFEstimator.h"
#include "pellum/objects/CObject.h"

class CORNAFWrapper : public CObject {
  public:
    CORNAFWrapper(const char* name, CObject* parent) : CObject(name, parent) {}

    /// At each start of streaming. Null: the default parameters.
    void Initialize(const MasterSlaveAFEstimatorConfigParams* params) {
        if (params != nullptr)
            estimator_.setConfigParams(params);
        else
            estimator_.setDefaultConfigParams();
        estimator_.reset();
    }
    /// The focus values of both cameras, at so many seconds since the start.
    void Update(float master, float slave, float time) {
        const MasterSlaveAFEstimatorInputs inputs = {master, slave, time};
        estimator_.update(&inputs);
    }

    float GetSlope() const { return estimator_.outputs().slope; }
    float GetOffset() const { return estimator_.outputs().offset; }
    float GetOffsetCovariance() const { return estimator_.outputs().offsetVariance; }
    std::uint32_t GetMeasurementStatus() const { return estimator_.outputs().measurementStatus; }

  private:
    MasterSlaveAFEstimator estimator_;
};
