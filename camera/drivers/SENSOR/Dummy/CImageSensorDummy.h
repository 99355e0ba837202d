#pragma once
// The sensor that a channel has until a real one is found. Its frames come from its fake core.

#include "camera/drivers/SENSOR/Dummy/CImageSensorDummyBase.h"

class CImageSensorDummy final : public CImageSensorDummyBase {
  public:
    CImageSensorDummy(const char* name, CObject* parent)
        : CImageSensorDummyBase(name, parent, true, 672, 512) {}

    using CImageSensor::StreamingStart;
    int StreamingStart() override {
        isStreaming_ = true;
        return 0;
    }
    int StreamingStop() override { return 0; }
};
