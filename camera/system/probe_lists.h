#pragma once
// Which chips a camera module may carry. Discovery tries them in order; a probe returns a new
// driver, or null when its chip doesn't answer. Every list ends with nulls.

#include <cstdint>

class CAutoFocusDevice;
class CImageSensor;
class CNVStorage;
class CObject;
class CSMBusController;
class CSensorTuningParam;
class CStrobeDriver;
struct sCImageSensorInfo;
struct sSensorModuleDeviceData;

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

/// Drivers that run without their chip. These probes take the wanted sensor's id for the channel.
using sSensorFakeProbe = sSensorProbe;
extern const sSensorFakeProbe fakeSensorArray[3];

using FocusProbe = CAutoFocusDevice* (*)(CSMBusController* bus, const char* name, CObject* parent,
                                         const sCImageSensorInfo* sensor, unsigned long channel);
extern const FocusProbe focusArray[];
extern const FocusProbe oisArray[]; ///< actuators that stabilise, too

using StrobeProbe = CStrobeDriver* (*)(CSMBusController* bus, const char* name, CObject* parent,
                                       unsigned long channel);
/// Only that there are any: the system configurator chooses the strobe by the sensor.
extern const StrobeProbe strobeArray[];

using NVStorageProbe = CNVStorage* (*)(CSMBusController* bus, const char* name, CObject* parent);
extern const NVStorageProbe nvStorageArray[];
