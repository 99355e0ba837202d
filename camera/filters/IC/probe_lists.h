#pragma once
// Which sensors a camera module may carry. Discovery tries them in order.

#include <cstdint>

class CImageSensor;
class CObject;
class CSMBusController;
class CSensorTuningParam;
struct sSensorModuleDeviceData;

/// A list ends with two nulls.
struct sSensorProbe {
    CImageSensor* (*IsAttached)(CSMBusController* bus, const char* name, CObject* parent,
                                const sSensorModuleDeviceData* data, std::uint8_t moduleConfig,
                                unsigned long channel);
    CSensorTuningParam* (*Create)(const char* name, CObject* parent);
};

extern const sSensorProbe sensorArray[];
extern const sSensorProbe sensorArrayQ3x_CH2[], sensorArrayQ3x_CH3[], sensorArrayQ5x_CH2[];
extern const sSensorProbe sensorArrayV6x_RCAM[], sensorArrayV6x_FCAM[];
extern const sSensorProbe sensorArrayV7xWide[], sensorArrayV7xFront[], sensorArrayV7xSWide[];
extern const sSensorProbe sensorArrayQ8xQuiven[];
